// Name plates of agents, and party texts over party leaders. The view highlights and selects the agent whose name is
// under the cursor, or a person in front of it.
#include "base/rtl/str.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/agentview/avchar.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/agent/gmagentname.h"
#include "qv/ui/game/agenttext/agenttextart.h"
#include "qv/ui/game/agenttext/atbase.h"
#include "qv/ui/game/agenttext/attexts.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <cmath>

namespace {

enum Child : u32 {
    CHILD_NAME,
    CHILD_SECOND_TEXT,
};
constexpr u32 TEXT_FLAGS = GR_FONT_OUTLINE | GR_FONT_SHADOW;  // readable in front of the world

class CClickableText : public CAgentText {
protected:
    void OnCreate(FrameParam) override {
        Handle<FrameMsgHitTestClient>(&CClickableText::OnHitTest);
        FrameSetMouseFlags(Id(), FRAME_MOUSE_NONE, FRAME_MOUSE_LEFT);
    }
    void OnDestroy() override { EndHover(); }
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        if (!focus.hasFocus) EndHover();
    }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override {
        m_isHovered = true;
        FrameBroadcast(HoverPin{m_agent, FrameMapPoint(Id(), mouse.point, FRAME_ROOT)});
    }
    virtual bool IsClickablePoint(const Coord2f &, const Coord2f &) const { return true; }

    bool m_isClickable = true;

private:
    void OnHitTest(FrameMsgHitTestClient & hit) {
        if (!m_isClickable || !IsClickablePoint(hit.point, hit.size)) hit.element = FRAME_ELEMENT_NONE;
    }
    void EndHover() {
        if (std::exchange(m_isHovered, false)) FrameBroadcast(HoverPin{});
    }

    bool m_isHovered = false;
};

// --- name plates

class CNamePlate final : public CClickableText {
    void OnCreate(FrameParam param) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnNotify(const FrameNotifyMsg &) override { m_needsMeasuring = true; }

    Coord2f GetBoxSize() override;
    bool UpdatePlacement() override;
    void ApplyPlacement() override;
    bool IsClickablePoint(const Coord2f & point, const Coord2f & size) const override {
        constexpr f32 PADDING = 10;
        return !HasSecondText() ||
               (point.y > size.y - m_nameSize.y - PADDING && point.x < m_nameSize.x + PADDING);
    }

    void OnUpdate(const NamePlateUpdate & update) { SetPlate(update.plate); }
    void OnFlagsChanged(const AgentFlagsChanged & flags) { UpdateMarker(flags.flags); }
    void SetPlate(const NamePlate & plate);
    void UpdateMarker(u32 flags) {
        constexpr u32 MARKED_FLAG = 0x80000000;
        const bool isMarked = (flags & MARKED_FLAG) != 0;
        if (std::exchange(m_isMarked, isMarked) != isMarked) FrameContentClear(Id());
    }
    bool HasSecondText() const { return FrameIsShown(Child(CHILD_SECOND_TEXT)); }
    Coord2f CalcChildSize(u32 child, f32 width) const { return FrameCalcSize(Child(child), {width, 0}); }

    bool m_hasBackground = false, m_isMarked = false, m_needsMeasuring = true;
    Coord2f m_nameSize = {};
    f32 m_secondTextHeight = 0;  // height of the second text below the name
};

constexpr f32 MAX_NAME_WIDTH = 400, GAP = 5, MARGIN = 1;

// The names of party leaders are dark blue. Thin letters of this colour are hard to read.
u32 GetReadableFontFlags(u32 argb) {
    const u32 red = argb >> 16 & 0xFF, green = argb >> 8 & 0xFF, blue = argb & 0xFF;
    return blue > 2 * std::max(red, green) ? GR_FONT_BOLD : 0;
}

}  // namespace

void CNamePlate::OnCreate(FrameParam param) {
    CClickableText::OnCreate(param);
    for (const u32 child : {CHILD_NAME, CHILD_SECOND_TEXT})
        FrameIgnoreMouse(FrameCreate(Id(), FRAME_STYLE_SIZED, child, CtlTextMlProc));
    if (!VERIFY(param.Is<NamePlate>())) return;
    const NamePlate & plate = *param.As<NamePlate>();
    m_agent = plate.agent;
    SetVisible(false);
    Handle<NamePlateUpdate>(&CNamePlate::OnUpdate);
    Handle<AgentFlagsChanged>(&CNamePlate::OnFlagsChanged);
    SetPlate(plate);
    UpdateMarker(AvGetCharFlags(m_agent));
}

void CNamePlate::SetPlate(const NamePlate & plate) {
    constexpr u32 OPAQUE = 0xFF000000, NO_FONT_FLAGS = 0;
    if (!VERIFY(plate.agent == m_agent && plate.text)) return;
    const auto setText = [&](u32 child, const CodedChar * text, u32 color, u32 style, u32 fontFlags) {
        FrameSetTextStyle(Child(child), style);
        CtlTextMlSetTextFlags(Child(child), TEXT_FLAGS | fontFlags | GetReadableFontFlags(color));
        CtlTextMlSetColor(Child(child), color & OPAQUE ? color : 0);
        CtlTextMlSetCodedText(Child(child), text);
    };
    m_hasBackground = plate.isAlwaysShown;
    // In outposts, players click names to talk to an agent. In a fight, only highlighted plates react, so that others
    // do not block clicks.
    m_isClickable = plate.isAlwaysShown || AvGetAllegiance(m_agent) == CHAR_NEUTRAL;
    FrameShow(Child(CHILD_SECOND_TEXT), plate.text2 != nullptr);
    setText(CHILD_NAME, plate.text, plate.color, plate.textStyle,
            plate.isHovered ? GR_FONT_UNDERLINE : NO_FONT_FLAGS);
    setText(CHILD_SECOND_TEXT, plate.text2, plate.color2, plate.textStyle2, NO_FONT_FLAGS);
    FrameSetDepth(Id(), plate.depth);
    FrameRelayout(Id());
    FrameContentClear(Id());
    m_needsMeasuring = true;
}

void CNamePlate::OnMeasure(FrameMsgMeasure & measure) {
    const f32 width = measure.limit.x > 0 ? std::min(measure.limit.x, MAX_NAME_WIDTH) : MAX_NAME_WIDTH;
    const Coord2f nameSize = CalcChildSize(CHILD_NAME, width),
                  secondTextSize = HasSecondText() ? CalcChildSize(CHILD_SECOND_TEXT, width) : Coord2f{0, 0};
    measure.size = {std::max(nameSize.x, secondTextSize.x) + 2 * MARGIN,
                    nameSize.y + secondTextSize.y + MARGIN + (secondTextSize.y > 0 ? GAP : 0)};
}
void CNamePlate::OnSize(const FrameMsgSize & msg) {
    const f32 width = std::min(msg.size.x - 2 * MARGIN, MAX_NAME_WIDTH);
    const Coord2f nameSize = CalcChildSize(CHILD_NAME, width);
    const f32 y = msg.size.y - nameSize.y - MARGIN;
    FrameSetRect(Child(CHILD_NAME), {MARGIN, y}, nameSize);
    if (HasSecondText())
        FrameSetRect(Child(CHILD_SECOND_TEXT), {MARGIN, MARGIN}, {width, std::max(y - GAP, 0.0f)});
}

Coord2f CNamePlate::GetBoxSize() {
    if (ConsumeGlyphChange()) m_needsMeasuring = true;
    if (std::exchange(m_needsMeasuring, false)) {
        m_nameSize = CalcChildSize(CHILD_NAME, MAX_NAME_WIDTH);
        m_secondTextHeight = HasSecondText() ? CalcChildSize(CHILD_SECOND_TEXT, MAX_NAME_WIDTH).y + GAP : 0;
    }
    return m_nameSize;
}

// Distant names are fainter.
bool CNamePlate::UpdatePlacement() {
    constexpr f32 FADE_START_SQ = 1000 * 1000, FADE_RANGE_SQ = 8000 * 1000, MIN_OPACITY = 0.55f;
    // Limits how often the opacity changes, since each change redraws the plate.
    constexpr f32 OPACITY_STEPS = 32;
    if (!CAgentText::UpdatePlacement()) return false;
    const f32 fadeFraction =
        PrefGetFlag(PREF_FLAG_TARGET_TAGS_STAY)
            ? 0
            : std::clamp((CameraDistanceSquared() - FADE_START_SQ) / FADE_RANGE_SQ, 0.0f, 1.0f);
    FrameSetOpacity(Id(), MIN_OPACITY + (1 - MIN_OPACITY) *
                                            (1 - std::round(fadeFraction * OPACITY_STEPS) / OPACITY_STEPS));
    return true;
}
void CNamePlate::ApplyPlacement() { FrameMove(Id(), {m_rect.x0, m_rect.y0 - m_secondTextHeight}); }

void CNamePlate::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 BACKGROUND_COLOR = 0x80000000;
    constexpr f32 PADDING_X = 7, PADDING_Y = 9;
    const Rect2f & client = draw.clientRect;
    // The marker is a square to the right of the text, and slightly higher.
    if (m_isMarked && draw.Has(FRAME_LAYER_IMAGE))
        UiArtDraw(Id(), {client.x1 - 2, client.y0 - 3, client.x1 + client.y1 - client.y0 + 8, client.y1 + 7},
                  AT_ART_MARKER, FRAME_LAYER_IMAGE);
    if (!m_hasBackground || !draw.Has(FRAME_LAYER_BACKGROUND)) return;
    if (HasSecondText())
        UiArtDraw(
            Id(),
            {client.x0 - PADDING_X, client.y0 - PADDING_Y, client.x1 + PADDING_X, client.y1 + PADDING_Y},
            SKIN_TIP, FRAME_LAYER_BACKGROUND);
    else
        FrameContentAddColor(Id(), client, BACKGROUND_COLOR, FRAME_LAYER_BACKGROUND);
}

// --- party texts

namespace {

class CPartyText final : public CClickableText {
public:
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

private:
    static inline UiArtList s_icons{AT_ART_PARTY};
    static constexpr f32 ICON_SIZE = 16, ICON_GAP = 1, PADDING = 2;
    static constexpr u32 PARTY_ICON = 0;  // in s_icons

    void OnCreate(FrameParam param) override;
    void OnNotify(const FrameNotifyMsg &) override { m_size = {0, 0}; }
    void OnMeasure(FrameMsgMeasure & measure) override { measure.size = GetBoxSize(); }
    void OnSize(const FrameMsgSize & msg) override {
        if (const FrameId name = Child(CHILD_NAME))
            FrameSetRect(name, {PADDING, PADDING}, {msg.size.x - 2 * PADDING, msg.size.y - 2 * PADDING});
    }
    void OnDraw(const FrameMsgDraw & draw) override;
    Coord2f GetBoxSize() override;

    FrameText GetPartySizeText() const {
        return {.text = m_partySizeText.c_str(),
                .rect = {0, 0, MAX_NAME_WIDTH, MAX_NAME_WIDTH},
                .layout = FRAME_TEXT_SINGLE_LINE,
                .fontFlags = TEXT_FLAGS,
                .color = m_color};
    }

    std::u16string m_partySizeText;  // empty for a single player, whose name is shown instead
    u32 m_color = 0;
    Coord2f m_size = {};
};

}  // namespace

void CPartyText::OnCreate(FrameParam param) {
    CClickableText::OnCreate(param);
    if (!VERIFY(param.Is<AtPartyText>())) return;
    const auto & party = *param.As<AtPartyText>();
    m_agent = CharCliPlayerGetAgent(party.player);
    m_anchorHeight = AT_ABOVE_HEAD;
    m_color = party.color;
    if (party.partySize > 1) {
        char16_t number[12];
        StrPrintf(number, ArrayLength(number), u"%u", party.partySize);
        m_partySizeText = number;
    } else {
        constexpr u32 STYLES = FRAME_STYLE_SIZED | GM_AGENT_NAME_CHARACTER;
        const FrameId name = FrameCreate(Id(), STYLES, CHILD_NAME, GmAgentNameProc);
        GmAgentNameSetPlayer(name, party.player);
        GmAgentNameSetColor(name, party.color);
        GmAgentNameSetTextFlags(name, TEXT_FLAGS);
    }
    SetVisible(false);
}

Coord2f CPartyText::GetBoxSize() {
    if (ConsumeGlyphChange()) m_size = {0, 0};
    if (m_size.x > 0) return m_size;
    const FrameId name = Child(CHILD_NAME);
    const Coord2f textSize = name ? FrameCalcSize(name) : FrameMeasureText(Id(), GetPartySizeText());
    if (!(textSize.x > 0)) return {0, 0};
    const f32 iconWidth = name ? 0 : ICON_GAP + ICON_SIZE;
    return m_size = {textSize.x + iconWidth + 2 * PADDING, std::max(textSize.y, ICON_SIZE) + 2 * PADDING};
}

void CPartyText::OnDraw(const FrameMsgDraw & draw) {
    if (m_partySizeText.empty()) return;
    const f32 iconX = draw.size.x - PADDING - ICON_SIZE, iconY = (draw.size.y - ICON_SIZE) / 2;
    FrameText text = GetPartySizeText();
    text.rect = {PADDING, 0, iconX, draw.size.y};
    text.layout = text.layout | FRAME_TEXT_MIDDLE;
    if (draw.Has(FRAME_LAYER_TEXT)) FrameContentAddText(Id(), text);
    if (draw.Has(FRAME_LAYER_IMAGE))
        s_icons.Draw(Id(), {iconX, iconY, iconX + ICON_SIZE, iconY + ICON_SIZE}, PARTY_ICON,
                     FRAME_LAYER_IMAGE);
}

void AtNamePlateProc(const FrameMsg & msg) { UiCtlInstanceProc<CNamePlate>(msg); }
void AtPartyTextProc(const FrameMsg & msg) { UiCtlInstanceProc<CPartyText>(msg); }
