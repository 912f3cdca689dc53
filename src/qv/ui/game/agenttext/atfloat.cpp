// Floating numbers and texts: damage, healing, names of skills. They rise over an agent and fade. New ones are moved
// sideways so that they do not cover existing ones.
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

class CFloater : public CAgentText {
public:
    CFloater() { ++s_floaterCount; }
    ~CFloater() override {
        --s_floaterCount;
        std::erase(s_placedFloaters, this);
    }
    bool AvoidsOverlap() const override { return false; }
    bool UpdatePlacement() override;
    void ApplyPlacement() override;

protected:
    // downwardOffset: offset below the motion's height, not scaled.
    void StartMotion(u32 agent, const AtMotion & motion, f32 spacing, AnchorHeight height,
                     f32 downwardOffset = 0);
    void OnTick(const FrameMsgTick & tick) override;
    void OnDraw(const FrameMsgDraw & draw) override { DrawContent(draw, m_scale); }

    virtual Coord2f GetUnscaledSize() = 0;  // at a scale of 1; {0, 0}: not known yet
    virtual void DrawContent(const FrameMsgDraw & draw, f32 scale) = 0;
    Coord2f GetBoxSize() override {
        const Coord2f size = GetUnscaledSize();
        return {size.x * m_scale, size.y * m_scale};
    }
    f32 CalcBaseScale() const;

private:
    void AvoidOverlaps();

    static inline std::vector<CFloater *> s_placedFloaters;  // those with a final position
    static inline u32 s_floaterCount = 0;                    // all
    static inline bool s_movesLeft = false;

    const AtMotion * m_motion = nullptr;
    f32 m_spacing = 0, m_downwardOffset = 0, m_elapsedSeconds = 0, m_baseScale = 1, m_scale = 1;
    bool m_hasFinalOffset = false;
};

}  // namespace

void CFloater::StartMotion(u32 agent, const AtMotion & motion, f32 spacing, AnchorHeight anchorHeight,
                           f32 downwardOffset) {
    m_agent = agent;
    m_motion = &motion;
    m_spacing = spacing;
    m_downwardOffset = downwardOffset;
    m_anchorHeight = anchorHeight;
    m_baseScale = motion.isScaled ? CalcBaseScale() : 1;
    m_scale = m_baseScale * AtCurveEvaluate(motion.scale, 0);
    FrameIgnoreMouse(Id());
    FrameSetOpacity(Id(), 0);
    SetVisible(false);
    FrameSubscribe<FrameMsgTick>(Id());
    // Limits the cost if a server sends too many: each new text is compared with all others.
    constexpr u32 MAX_FLOATERS = 256;
    if (s_floaterCount > MAX_FLOATERS) FrameDestroy(Id());
}

// Smaller at a distance; scaled by the player's preference.
f32 CFloater::CalcBaseScale() const {
    constexpr f32 MIN_SCALE = 0.5f, LOWEST_PREFERENCE_SCALE = 0.7f, PREFERENCE_SCALE_RANGE = 0.8f;
    constexpr f32 NEAR_FACTOR = 1.1f, FACTOR_LOSS = 0.3f, DISTANCE_RANGE_SQ = 3000 * 1000;
    const f32 preference = static_cast<f32>(std::min(PrefGetValue(PREF_VALUE_FLOATER_SCALE), 100u)) / 100;
    const f32 scale = std::min(1.0f, UiTextGetScreenScale() / FrameFontGetScale()) *
                      (preference * PREFERENCE_SCALE_RANGE + LOWEST_PREFERENCE_SCALE);
    const f32 distanceFactor =
        AvValidate(m_agent) ? NEAR_FACTOR - FACTOR_LOSS * CameraDistanceSquared() / DISTANCE_RANGE_SQ : 1;
    return std::max(MIN_SCALE, scale * distanceFactor);  // also if the distance is invalid
}

void CFloater::OnTick(const FrameMsgTick & tick) {
    m_elapsedSeconds += tick.seconds;
    if (!(m_elapsedSeconds <= m_motion->seconds)) return FrameDestroy(Id());
    const f32 scale = m_baseScale * std::max(AtCurveEvaluate(m_motion->scale, m_elapsedSeconds), 0.0f);
    m_offset.y = m_baseScale * AtCurveEvaluate(m_motion->rise, m_elapsedSeconds) - m_downwardOffset;
    FrameSetOpacity(Id(), std::clamp(AtCurveEvaluate(m_motion->alpha, m_elapsedSeconds), 0.0f, 1.0f));
    if (std::exchange(m_scale, scale) != scale) FrameContentClear(Id());
}

bool CFloater::UpdatePlacement() {
    const Coord2f size = GetUnscaledSize();
    const bool isVisible = size.x > 0 && ProjectAnchor();
    SetVisible(isVisible);
    if (!isVisible) return false;
    if (!m_hasFinalOffset) {  // reserves space for its growth
        UpdateRect({size.x * m_baseScale, size.y * m_baseScale});
        AvoidOverlaps();
    }
    UpdateRect(GetBoxSize());
    return true;
}
void CFloater::ApplyPlacement() {
    FrameSetRect(Id(), {m_rect.x0, m_rect.y0}, {m_rect.x1 - m_rect.x0, m_rect.y1 - m_rect.y0});
}

void CFloater::AvoidOverlaps() {
    const auto overlaps = [this](const CFloater * other) {
        const Rect2f &a = m_rect, &b = other->m_rect;
        return std::min(a.x1, b.x1) > std::max(a.x0, b.x0) && std::min(a.y1, b.y1) > std::max(a.y0, b.y0);
    };
    const auto moveBy = [this](f32 distance) {
        m_offset.x += distance, m_rect.x0 += distance, m_rect.x1 += distance;
    };
    s_movesLeft = !s_movesLeft;  // new texts move to the left and right by turns
    bool hasMoved = false;
    for (usize i = 0; i <= s_placedFloaters.size(); ++i) {  // each existing text is avoided once
        const auto other = std::ranges::find_if(s_placedFloaters, overlaps);
        if (other == s_placedFloaters.end()) break;
        moveBy(s_movesLeft ? (*other)->m_rect.x0 - m_rect.x1 : (*other)->m_rect.x1 - m_rect.x0);
        hasMoved = true;
    }
    if (hasMoved) moveBy(s_movesLeft ? -m_spacing : m_spacing);
    m_hasFinalOffset = true;
    s_placedFloaters.push_back(this);
}

// --- texts

namespace {

class CTextFloater : public CFloater {
protected:
    void SetTextAndStyle(const CodedChar * text, u32 color, u32 style) {
        m_color = color;
        m_style = style;
        FrameDecodeText(Id(), text);
    }
    void OnDecodedText(const FrameMsgDecodedText & text) override {
        m_text = text.text;
        m_size = m_text.empty() ? Coord2f{0, 0} : FrameMeasureText(Id(), GetText());
        FrameContentClear(Id());
    }
    Coord2f GetUnscaledSize() override { return m_size; }
    void DrawContent(const FrameMsgDraw & draw, f32 scale) override {
        if (draw.Has(FRAME_LAYER_TEXT) && !m_text.empty()) DrawText({0, 0}, scale);
    }
    void DrawText(const Coord2f & position, f32 scale) const {
        FrameText text = GetText();
        text.rect = {position.x, position.y, position.x + m_size.x + 1, position.y + m_size.y};
        AtDrawScaledText(Id(), text, scale);
    }
    FrameText GetText() const {
        constexpr f32 MAX_SIZE = 1000;
        return {.text = m_text.c_str(),
                .rect = {0, 0, MAX_SIZE, MAX_SIZE},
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

class CFloatText final : public CTextFloater {
    void OnCreate(FrameParam param) override {
        constexpr f32 SPACING = 4;
        if (!VERIFY(param.Is<FloatText>())) return;
        const auto & event = *param.As<FloatText>();
        StartMotion(event.agent, event.variant ? AT_MOTION_QUICK : AT_MOTION_SLOW, SPACING, AT_ABOVE_HEAD);
        SetTextAndStyle(event.text, event.color, event.style);
    }
};

class CFloatModelText final : public CTextFloater {
    void OnCreate(FrameParam param) override {
        constexpr f32 SPACING = 10;
        if (!VERIFY(param.Is<FloatModelText>())) return;
        const auto & event = *param.As<FloatModelText>();
        StartMotion(event.agent, AT_MOTION_SKILL_NAME, SPACING, AT_CHEST);
        SetTextAndStyle(event.text, event.color, event.style);
    }
};

// --- numbers: digits, with the icon or name of the skill

class CFloatNumber final : public CTextFloater {
public:
    static void OnClassInit() {
        for (UiArtList & digits : s_digits) digits.Open();
    }
    static void OnClassShutdown() {
        for (UiArtList & digits : s_digits) digits.Close();
    }

private:
    enum DigitStyle : u32 {
        HEALED,
        GAINED,
        DAMAGE_BY_FOE,
        DAMAGE,
        PLAIN,
        DIGIT_STYLES,
    };
    static inline UiArtList s_digits[DIGIT_STYLES] = {UiArtList(AT_ART_HEALED), UiArtList(AT_ART_GAINED),
                                                      UiArtList(AT_ART_DAMAGE_BY_FOE),
                                                      UiArtList(AT_ART_DAMAGE), UiArtList(AT_ART_PLAIN)};
    static constexpr f32 DIGIT_ADVANCE = 16, DIGIT_SIZE = 32, ICON_SIZE = 32, ICON_GAP = 2;
    static constexpr u32 ICON_COUNT = 1, ICON_INDEX = 0;  // in m_icon

    void OnCreate(FrameParam param) override;
    Coord2f GetUnscaledSize() override {
        const f32 width = CalcDigitsWidth() + (m_icon ? ICON_GAP + ICON_SIZE : 0);
        return {std::max(width, m_size.x), DIGIT_SIZE + m_size.y};
    }
    f32 CalcDigitsWidth() const { return DIGIT_ADVANCE * static_cast<f32>(m_digits.size()); }
    void DrawContent(const FrameMsgDraw & draw, f32 scale) override;

    std::vector<u32> m_digits;
    DigitStyle m_digitStyle = PLAIN;
    HandleOwner<HFrameImageList> m_icon;  // null: no icon
};

}  // namespace

void CFloatNumber::OnCreate(FrameParam param) {
    constexpr u32 MAX_DIGITS = 5, KIND_HEALTH = 0, KIND_GAIN = 2, SHOW_ICON = 1, SHOW_CAPTION = 2;
    constexpr u32 YELLOW = 0xFFFFFF00, RED = 0xFFFF8080;
    constexpr f32 SPACING = 10, DOWNWARD_OFFSET = 20;
    if (!VERIFY(param.Is<FloatNumber>())) return;
    const auto & event = *param.As<FloatNumber>();
    const bool isByFoe = !AvValidate(event.source) || AvGetAllegiance(event.source) == CHAR_ENEMY;
    if (event.kind == KIND_HEALTH)
        m_digitStyle = event.number > 0 ? HEALED : isByFoe ? DAMAGE_BY_FOE : DAMAGE;
    if (event.kind == KIND_GAIN) m_digitStyle = GAINED;

    u32 remaining = event.number < 0 ? 0u - static_cast<u32>(event.number) : static_cast<u32>(event.number);
    do m_digits.insert(m_digits.begin(), remaining % 10);
    while ((remaining /= 10) && m_digits.size() < MAX_DIGITS);
    if (event.number) m_digits.insert(m_digits.begin(), event.number < 0 ? AT_DIGIT_MINUS : AT_DIGIT_PLUS);

    if (event.skill && event.shownParts == SHOW_ICON) {
        m_icon = UiIconCreate(ICON_COUNT);
        UiIconDrawSkill(m_icon, ICON_INDEX, event.skill);
    }
    StartMotion(event.agent, event.number > 0 ? AT_MOTION_GAIN : AT_MOTION_LOSS, SPACING, AT_CHEST,
                DOWNWARD_OFFSET);
    if (event.skill && event.shownParts == SHOW_CAPTION && event.caption)
        SetTextAndStyle(event.caption, isByFoe ? RED : YELLOW, event.captionStyle);
}

void CFloatNumber::DrawContent(const FrameMsgDraw & draw, f32 scale) {
    const f32 width = GetUnscaledSize().x, iconWidth = m_icon ? ICON_GAP + ICON_SIZE : 0;
    f32 x = (width - CalcDigitsWidth() - iconWidth) / 2;
    const auto getSquare = [&](f32 left) {
        return Rect2f{left * scale, m_size.y * scale, (left + DIGIT_SIZE) * scale,
                      (m_size.y + DIGIT_SIZE) * scale};
    };
    for (usize i = 0; draw.Has(FRAME_LAYER_IMAGE) && i < m_digits.size(); ++i)
        s_digits[m_digitStyle].Draw(
            Id(), getSquare(x + DIGIT_ADVANCE * static_cast<f32>(i) - (DIGIT_SIZE - DIGIT_ADVANCE) / 2),
            m_digits[i], FRAME_LAYER_IMAGE);
    x += CalcDigitsWidth() + ICON_GAP;
    if (m_icon && draw.Has(FRAME_LAYER_FACE))
        FrameContentAddImage(Id(), getSquare(x), m_icon, ICON_INDEX, FRAME_LAYER_FACE);
    if (!m_text.empty() && draw.Has(FRAME_LAYER_TEXT)) DrawText({(width - m_size.x) / 2, 0}, scale);
}

void AtFloatTextProc(const FrameMsg & msg) { UiCtlInstanceProc<CFloatText>(msg); }
void AtFloatNumberProc(const FrameMsg & msg) { UiCtlInstanceProc<CFloatNumber>(msg); }
void AtFloatModelTextProc(const FrameMsg & msg) { UiCtlInstanceProc<CFloatModelText>(msg); }
