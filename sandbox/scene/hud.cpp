#include "sandbox/scene/hud.h"
#include "base/rtl/str.h"
#include "engine/gr/grfont.h"
#include "engine/gr/grmodel.h"

Hud::Hud() : m_font(GrFontCreateDefault()) {}

Hud::~Hud() {
    Clear();
    HandleCloseSafe(m_font);
}

void Hud::Clear() {
    for (HGrModel model : m_models) HandleCloseSafe(model);
    m_models.clear();
}

void Hud::Build() {
    const f32 width = static_cast<f32>(m_screen.x), height = static_cast<f32>(m_screen.y), line = 21,
              margin = 16;
    const Rect2f screen = {0, 0, width, height};
    char16_t     rate[32];
    StrPrintf(rate, ArrayLength(rate), u"%u frames a second", m_rate);
    const struct {
        const char16_t * text;
        f32              size;
        f32              fromTop;
        u32              color;
        u32              flags;
    } LINES[] = {
        {u"Thalvenar", 42, margin + 42, 0xFFFFEAB8, GR_FONT_SHADOW},
        {rate, line, margin + 42 + line, 0xFFDCDCDC, GR_FONT_SHADOW},
        {u"Drag to look around, wheel to come near, W A S D to walk. F1: measurements. F11: full screen.",
         line, height - margin, 0xFFF0F0F0, GR_FONT_SHADOW},
    };
    Clear();
    for (const auto & row : LINES) {
        const u32 length = static_cast<u32>(StrLen(row.text));
        m_models.push_back(GrFontBuildModel(m_font, row.text, length, row.size,
                                            {margin, height - row.fromTop, 0}, screen, row.color, row.flags));
    }
}

void Hud::Update(f32 seconds, const Coord2u & screen) {
    constexpr f32 PERIOD = 0.5f;
    m_seconds += seconds;
    ++m_frames;
    const bool isDue = m_seconds >= PERIOD, isResized = screen.x != m_screen.x || screen.y != m_screen.y;
    if (!isDue && !isResized) return;
    if (isDue) {
        m_rate = static_cast<u32>(static_cast<f32>(m_frames) / m_seconds + 0.5f);
        m_seconds = 0;
        m_frames = 0;
    }
    m_screen = screen;
    Build();
}
