// Numbers and words that rise over an agent and fade: harm, healing, names of skills. A new one steps aside of those that
// are there.
#include "base/rtl/owner.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/agentview/avchar.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/agenttext/agenttextart.h"
#include "qv/ui/game/agenttext/atbase.h"
#include "qv/ui/game/agenttext/atcurve.h"
#include "qv/ui/game/agenttext/attexts.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/shared/uiicon.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitext.h"
#include <algorithm>
#include <cmath>
#include <string>

namespace {

class CFloat : public CAgentText {
public:
    CFloat() { ++s_count; }
    ~CFloat() override {
        --s_count;
        std::erase(s_floats, this);
    }
    bool MakesRoom() const override { return false; }
    bool Place() override;
    void Apply() override;

protected:
    // lower: than the motion says, at any scale.
    void Begin(u32 agent, const AtMotion & motion, f32 spacing, Height height, f32 lower = 0);
    void OnTick(const FrameMsgTick & tick) override;
    void OnDraw(const FrameMsgDraw & draw) override { Paint(draw, m_scale); }

    virtual Coord2f Size() = 0;  // at a scale of 1; {0, 0}: not known yet
    virtual void Paint(const FrameMsgDraw & draw, f32 scale) = 0;
    Coord2f BoxSize() override {
        const Coord2f size = Size();
        return {size.x * m_scale, size.y * m_scale};
    }
    f32 BaseScale() const;

private:
    void StepAside();

    static inline std::vector<CFloat *> s_floats;  // that have their place
    static inline u32 s_count = 0;                 // of all
    static inline bool s_goesLeft = false;

    const AtMotion * m_motion = nullptr;
    f32 m_spacing = 0, m_lower = 0, m_elapsed = 0, m_baseScale = 1, m_scale = 1;
    bool m_hasPlace = false;
};

}  // namespace

void CFloat::Begin(u32 agent, const AtMotion & motion, f32 spacing, Height height, f32 lower) {
    m_agent = agent;
    m_motion = &motion;
    m_spacing = spacing;
    m_lower = lower;
    m_height = height;
    m_baseScale = motion.isScaled ? BaseScale() : 1;
    m_scale = m_baseScale * AtCurveEvaluate(motion.scale, 0);
    FrameIgnoreMouse(Id());
    FrameSetOpacity(Id(), 0);
    SetSeen(false);
    FrameSubscribe<FrameMsgTick>(Id());
    constexpr u32 MOST = 256;  // whatever a server tells: each looks for a place among all others
    if (s_count > MOST) FrameDestroy(Id());
}

// Smaller when it is far away, and as the player likes it.
f32 CFloat::BaseScale() const {
    constexpr f32 LEAST = 0.5f, RANGE = 3000 * 1000;
    const f32 wish = static_cast<f32>(std::min(PrefGetValue(PREF_VALUE_FLOATER_SCALE), 100u)) / 100;
    const f32 scale = std::min(1.0f, UiTextGetScreenScale() / FrameFontGetScale()) * (wish * 0.8f + 0.7f);
    const f32 far = AvValidate(m_agent) ? 1.1f - 0.3f * CameraDistanceSquared() / RANGE : 1;
    return std::max(LEAST, scale * far);  // also when it is nowhere
}

void CFloat::OnTick(const FrameMsgTick & tick) {
    m_elapsed += tick.seconds;
    if (!(m_elapsed <= m_motion->seconds)) return FrameDestroy(Id());
    const f32 scale = m_baseScale * std::max(AtCurveEvaluate(m_motion->scale, m_elapsed), 0.0f);
    m_offset.y = m_baseScale * AtCurveEvaluate(m_motion->rise, m_elapsed) - m_lower;
    FrameSetOpacity(Id(), std::clamp(AtCurveEvaluate(m_motion->alpha, m_elapsed), 0.0f, 1.0f));
    if (std::exchange(m_scale, scale) != scale) FrameContentClear(Id());
}

bool CFloat::Place() {
    const Coord2f size = Size();
    const bool isSeen = size.x > 0 && Project();
    SetSeen(isSeen);
    if (!isSeen) return false;
    if (!m_hasPlace) {  // it has room to grow
        PlaceBox({size.x * m_baseScale, size.y * m_baseScale});
        StepAside();
    }
    PlaceBox(BoxSize());
    return true;
}
void CFloat::Apply() {
    FrameSetRect(Id(), {m_rect.x0, m_rect.y0}, {m_rect.x1 - m_rect.x0, m_rect.y1 - m_rect.y0});
}

void CFloat::StepAside() {
    const auto covers = [this](const CFloat * other) {
        const Rect2f &a = m_rect, &b = other->m_rect;
        return std::min(a.x1, b.x1) > std::max(a.x0, b.x0) && std::min(a.y1, b.y1) > std::max(a.y0, b.y0);
    };
    const auto step = [this](f32 by) { m_offset.x += by, m_rect.x0 += by, m_rect.x1 += by; };
    s_goesLeft = !s_goesLeft;
    bool hasMoved = false;
    for (usize tries = 0; tries <= s_floats.size(); ++tries) {  // each is passed once
        const auto other = std::ranges::find_if(s_floats, covers);
        if (other == s_floats.end()) break;
        step(s_goesLeft ? (*other)->m_rect.x0 - m_rect.x1 : (*other)->m_rect.x1 - m_rect.x0);
        hasMoved = true;
    }
    if (hasMoved) step(s_goesLeft ? -m_spacing : m_spacing);
    m_hasPlace = true;
    s_floats.push_back(this);
}

// --- Words ----------------------------------------------------------------------------------------------

namespace {

class CWords : public CFloat {
protected:
    void Write(const CodedChar * text, u32 color, u32 style) {
        m_color = color;
        m_style = style;
        FrameDecodeText(Id(), text);
    }
    void OnText(const FrameMsgDecodedText & text) override {
        m_text = text.text;
        m_size = m_text.empty() ? Coord2f{0, 0} : FrameMeasureText(Id(), Text());
        FrameContentClear(Id());
    }
    Coord2f Size() override { return m_size; }
    void Paint(const FrameMsgDraw & draw, f32 scale) override {
        if (draw.Has(FRAME_LAYER_TEXT) && !m_text.empty()) PaintText({0, 0}, scale);
    }
    void PaintText(const Coord2f & at, f32 scale) const {
        FrameText text = Text();
        text.rect = {at.x, at.y, at.x + m_size.x + 1, at.y + m_size.y};
        AtPaintScaled(Id(), text, scale);
    }
    FrameText Text() const {
        constexpr f32 WIDEST = 1000;
        return {.text = m_text.c_str(),
                .rect = {0, 0, WIDEST, WIDEST},
                .layout = FRAME_TEXT_SINGLE_LINE,
                .style = m_style,
                .fontFlags = GR_FONT_SHADOW,
                .color = m_color};
    }

    std::u16string m_text;
    Coord2f m_size = {};

private:
    u32 m_color = 0, m_style = 0;
};

class CFloatText final : public CWords {
    void OnCreate(FrameParam param) override {
        constexpr f32 SPACING = 4;
        if (!VERIFY(param.Is<FloatText>())) return;
        const auto & text = *param.As<FloatText>();
        Begin(text.agent, text.variant ? AT_MOTION_QUICK : AT_MOTION_SLOW, SPACING, ABOVE_HEAD);
        Write(text.text, text.color, text.style);
    }
};

class CFloatModelText final : public CWords {
    void OnCreate(FrameParam param) override {
        constexpr f32 SPACING = 10;
        if (!VERIFY(param.Is<FloatModelText>())) return;
        const auto & text = *param.As<FloatModelText>();
        Begin(text.agent, AT_MOTION_WORDS, SPACING, AT_BREAST);
        Write(text.text, text.color, text.style);
    }
};

// --- Numbers: digits, with the icon or the name of the skill that did it ------------------------------------

class CFloatNumber final : public CWords {
public:
    static void OnClassInit() {
        for (UiArtList & digits : s_digits) digits.Open();
    }
    static void OnClassShutdown() {
        for (UiArtList & digits : s_digits) digits.Close();
    }

private:
    enum Look : u32 {
        HEALED,
        GAINED,
        HURT_BY_FOE,
        HURT,
        PLAIN,
        LOOKS,
    };
    static inline UiArtList s_digits[LOOKS] = {UiArtList(AT_ART_HEALED), UiArtList(AT_ART_GAINED),
                                               UiArtList(AT_ART_DAMAGE_BY_FOE), UiArtList(AT_ART_DAMAGE),
                                               UiArtList(AT_ART_PLAIN)};
    static constexpr f32 ADVANCE = 16, CELL = 32, ICON = 32, ICON_GAP = 2;

    void OnCreate(FrameParam param) override;
    Coord2f Size() override {
        const f32 width = DigitsWidth() + (m_icon ? ICON_GAP + ICON : 0);
        return {std::max(width, m_size.x), CELL + m_size.y};
    }
    f32 DigitsWidth() const { return ADVANCE * static_cast<f32>(m_cells.size()); }
    void Paint(const FrameMsgDraw & draw, f32 scale) override;

    std::vector<u32> m_cells;
    Look m_look = PLAIN;
    HandleOwner<HFrameImageList> m_icon;  // none: without one
};

}  // namespace

void CFloatNumber::OnCreate(FrameParam param) {
    constexpr u32 MOST_DIGITS = 5, GAIN = 2, WITH_ICON = 1, WITH_NAME = 2;
    constexpr u32 YELLOW = 0xFFFFFF00, RED = 0xFFFF8080;
    constexpr f32 SPACING = 10, LOWER = 20;
    if (!VERIFY(param.Is<FloatNumber>())) return;
    const auto & event = *param.As<FloatNumber>();
    const bool isByOthers = !AvValidate(event.source) || AvGetAllegiance(event.source) == CHAR_ENEMY;
    if (event.kind == 0) m_look = event.number > 0 ? HEALED : isByOthers ? HURT_BY_FOE : HURT;
    if (event.kind == GAIN) m_look = GAINED;

    u32 rest = event.number < 0 ? 0u - static_cast<u32>(event.number) : static_cast<u32>(event.number);
    do m_cells.insert(m_cells.begin(), rest % 10);
    while ((rest /= 10) && m_cells.size() < MOST_DIGITS);
    if (event.number) m_cells.insert(m_cells.begin(), event.number < 0 ? AT_DIGIT_MINUS : AT_DIGIT_PLUS);

    if (event.skill && event.extra == WITH_ICON) {
        m_icon = UiIconCreate(1);
        UiIconDrawSkill(m_icon, 0, event.skill);
    }
    Begin(event.agent, event.number > 0 ? AT_MOTION_GAIN : AT_MOTION_LOSS, SPACING, AT_BREAST, LOWER);
    if (event.skill && event.extra == WITH_NAME && event.caption)
        Write(event.caption, isByOthers ? RED : YELLOW, event.style);
}

void CFloatNumber::Paint(const FrameMsgDraw & draw, f32 scale) {
    const f32 width = Size().x, icon = m_icon ? ICON_GAP + ICON : 0;
    f32 x = (width - DigitsWidth() - icon) / 2;
    const auto square = [&](f32 left) {
        return Rect2f{left * scale, m_size.y * scale, (left + CELL) * scale, (m_size.y + CELL) * scale};
    };
    for (usize i = 0; draw.Has(FRAME_LAYER_IMAGE) && i < m_cells.size(); ++i)
        s_digits[m_look].Draw(Id(), square(x + ADVANCE * static_cast<f32>(i) - (CELL - ADVANCE) / 2),
                              m_cells[i], FRAME_LAYER_IMAGE);
    x += DigitsWidth() + ICON_GAP;
    if (m_icon && draw.Has(FRAME_LAYER_FACE))
        FrameContentAddImage(Id(), square(x), m_icon, 0, FRAME_LAYER_FACE);
    if (!m_text.empty() && draw.Has(FRAME_LAYER_TEXT)) PaintText({(width - m_size.x) / 2, 0}, scale);
}

void AtFloatTextProc(const FrameMsg & msg) { UiCtlInstanceProc<CFloatText>(msg); }
void AtFloatNumberProc(const FrameMsg & msg) { UiCtlInstanceProc<CFloatNumber>(msg); }
void AtFloatModelTextProc(const FrameMsg & msg) { UiCtlInstanceProc<CFloatModelText>(msg); }
