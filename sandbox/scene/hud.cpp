/*
 * Makes the lines of text as font models, and hands the pointer's picture to the device. Update
 * counts each call as a frame and rebuilds the whole text when half a second is over or the screen
 * has another size; in between the old models stay. They are closed at each rebuild, so Hud owns
 * them itself: Handles would keep them until the end.
 */
#include "sandbox/scene/hud.h"
#include "base/archive/file.h"
#include "base/rtl/str.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/gr/model/grmodel.h"
#include <algorithm>
#include <cmath>
#include <utility>

Hud::Hud()
    : m_font(GrFontCreateDefault()), m_title(GrFontCreate(false, {TITLE_FONT_HEIGHT, TITLE_FONT_HEIGHT})) {
    char16_t path[FILE_ID_MAX_PATH];
    FileIdToPath(FILE_TITLE_GLYPHS, path);
    GrFontAddRange(m_title, '!', 0x7F, path);
}

Hud::~Hud() {
    // The text was built from the fonts, so it goes first.
    Clear();
    HandleCloseSafe(m_font);
    HandleCloseSafe(m_title);
}

void Hud::Clear() {
    for (HGrModel model : m_models) HandleCloseSafe(model);
    m_models.clear();
}

void Hud::Build() {
    const f32 width = static_cast<f32>(m_screen.x), height = static_cast<f32>(m_screen.y), line = 21,
              margin = 16;
    constexpr f32 HELP_WIDTH = 860;  // of the last line, at its usual size
    // At a width of 640 the line shrinks to 21 * 640 / 860 = 15.6; from 860 on it keeps 21.
    const f32     help = line * std::min(1.0f, width / HELP_WIDTH);
    const Rect2f  screen = {0, 0, width, height};
    char16_t      rate[32];
    StrPrintf(rate, ArrayLength(rate), u"%u frames a second", m_rate);
    const struct {
        HGrFont          font;
        const char16_t * text;
        f32              size;
        f32              fromTop;
        u32              color;
        u32              flags;
    } LINES[] = {
        {m_title, u"Thalvenar", TITLE_FONT_HEIGHT, margin + TITLE_FONT_HEIGHT, 0xFFFFEAB8, GR_FONT_SHADOW},
        {m_font, rate, line, margin + TITLE_FONT_HEIGHT + line, 0xFFDCDCDC, GR_FONT_SHADOW},
        {m_font,
         u"Drag to look around, wheel to come near, W A S D to walk. F1: measurements. F11: full screen.",
         help, height - margin, 0xFFF0F0F0, GR_FONT_SHADOW},
    };
    Clear();
    for (const auto & row : LINES) {
        const u32 length = static_cast<u32>(StrLen(row.text));
        m_models.push_back(GrFontBuildModel(row.font, row.text, length, row.size,
                                            {margin, height - row.fromTop, 0}, screen, row.color, row.flags));
    }
}

// The device copies the picture at once, so it must have been read.
void Hud::ShowPointer() {
    // The exchange empties m_pointer, so the picture is handed over once; m_handles still owns the
    // texture.
    if (m_pointer && AssetIsLoaded(m_pointer))
        GrDeviceSetCursor(nullptr, std::exchange(m_pointer, nullptr), {0, 0});
}

void Hud::Update(f32 seconds, const Coord2u & screen) {
    constexpr f32 PERIOD = 0.5f;
    ShowPointer();
    m_seconds += seconds;
    ++m_frames;
    // m_screen starts at zero, so the first frame counts as resized and brings text at once. A
    // resize alone leaves the counting alone and shows the last rate again.
    const bool isDue = m_seconds >= PERIOD, isResized = screen.x != m_screen.x || screen.y != m_screen.y;
    if (!isDue && !isResized) return;
    if (isDue) {
        m_rate = static_cast<u32>(std::lround(static_cast<f32>(m_frames) / m_seconds));
        m_seconds = 0;
        m_frames = 0;
    }
    m_screen = screen;
    Build();
}
