// Names of agents, and over leaders of parties how many they are. Both can be clicked in the place of the agent: whom the
// pointer means they tell the view, which gets all presses.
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
    CHILD_MORE,
};
constexpr u32 LETTERS = GR_FONT_OUTLINE | GR_FONT_SHADOW;  // they lie over the world

class CClickableText : public CAgentText {
protected:
    void OnCreate(FrameParam) override {
        Handle<FrameMsgHitTestClient>(&CClickableText::OnHit);
        FrameSetMouseFlags(Id(), FRAME_MOUSE_NONE, FRAME_MOUSE_LEFT);
    }
    void OnDestroy() override { Pin(false); }
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override { Pin(focus.hasFocus && m_isClickable); }
    virtual bool IsOnName(const Coord2f &, const Coord2f &) const { return true; }

    bool m_isClickable = true;

private:
    void OnHit(FrameMsgHitTestClient & hit) {
        if (!m_isClickable || !IsOnName(hit.point, hit.size)) hit.element = FRAME_ELEMENT_NONE;
    }
    void Pin(bool isPinned) {
        if (std::exchange(m_isPinned, isPinned) != isPinned) FrameBroadcast(HoverPin{isPinned ? m_agent : 0});
    }

    bool m_isPinned = false;
};

// --- Names ----------------------------------------------------------------------------------------------

class CNamePlate final : public CClickableText {
    void OnCreate(FrameParam param) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & size) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnNotify(const FrameNotifyMsg &) override { m_isSizeOld = true; }

    Coord2f BoxSize() override;
    bool Place() override;
    void Apply() override;
    bool IsOnName(const Coord2f & point, const Coord2f & size) const override {
        constexpr f32 AROUND = 10;
        return !HasMore() || (point.y > size.y - m_nameSize.y - AROUND && point.x < m_nameSize.x + AROUND);
    }

    void OnUpdate(const NamePlateUpdate & update) { Show(update.plate); }
    void OnFlags(const AgentFlagsChanged & flags) { Mark(flags.flags); }
    void Show(const NamePlate & plate);
    void Mark(u32 flags) {
        constexpr u32 IS_MARKED = 0x80000000;
        const bool isMarked = (flags & IS_MARKED) != 0;
        if (std::exchange(m_isMarked, isMarked) != isMarked) FrameContentClear(Id());
    }
    bool HasMore() const { return FrameIsShown(Child(CHILD_MORE)); }
    Coord2f SizeOf(u32 child, f32 width) const { return FrameCalcSize(Child(child), {width, 0}); }

    bool m_hasGround = false, m_isMarked = false, m_isSizeOld = true;
    Coord2f m_nameSize = {};
    f32 m_below = 0;  // of the name: what else is there
};

constexpr f32 NAME_WIDTH = 400, GAP = 5;

}  // namespace

void CNamePlate::OnCreate(FrameParam param) {
    CClickableText::OnCreate(param);
    for (const u32 child : {CHILD_NAME, CHILD_MORE})
        FrameIgnoreMouse(FrameCreate(Id(), FRAME_STYLE_SIZED, child, CtlTextMlProc));
    if (!VERIFY(param.Is<NamePlate>())) return;
    const NamePlate & plate = *param.As<NamePlate>();
    m_agent = plate.agent;
    SetSeen(false);
    Handle<NamePlateUpdate>(&CNamePlate::OnUpdate);
    Handle<AgentFlagsChanged>(&CNamePlate::OnFlags);
    Show(plate);
    Mark(AvGetCharFlags(m_agent));
}

void CNamePlate::Show(const NamePlate & plate) {
    constexpr u32 OPAQUE = 0xFF000000;
    if (!VERIFY(plate.agent == m_agent && plate.text)) return;
    const auto set = [&](u32 child, const CodedChar * text, u32 color, u32 style, u32 fontFlags) {
        FrameSetTextStyle(Child(child), style);
        CtlTextMlSetTextFlags(Child(child), LETTERS | fontFlags);
        CtlTextMlSetColor(Child(child), color & OPAQUE ? color : 0);
        CtlTextMlSetCodedText(Child(child), text);
    };
    m_hasGround = plate.isShown;
    // Whoever reads a name in the town clicks it to talk; in a fight those of the near ones are in nobody's way.
    m_isClickable = plate.isShown || AvGetAllegiance(m_agent) == CHAR_NEUTRAL;
    FrameShow(Child(CHILD_MORE), plate.text2 != nullptr);
    set(CHILD_NAME, plate.text, plate.color, plate.extra, plate.isTarget ? GR_FONT_UNDERLINE : 0);
    set(CHILD_MORE, plate.text2, plate.color2, plate.extra2, 0);
    FrameSetDepth(Id(), plate.depth);
    FrameRelayout(Id());
    FrameContentClear(Id());
    m_isSizeOld = true;
}

void CNamePlate::OnMeasure(FrameMsgMeasure & measure) {
    const f32 width = measure.limit.x > 0 ? std::min(measure.limit.x, NAME_WIDTH) : NAME_WIDTH;
    const Coord2f name = SizeOf(CHILD_NAME, width),
                  more = HasMore() ? SizeOf(CHILD_MORE, width) : Coord2f{0, 0};
    measure.size = {std::max(name.x, more.x) + 2, name.y + more.y + 1 + (more.y > 0 ? GAP : 0)};
}
void CNamePlate::OnSize(const FrameMsgSize & size) {
    const f32 width = std::min(size.size.x - 2, NAME_WIDTH);
    const Coord2f name = SizeOf(CHILD_NAME, width);
    const f32 y = size.size.y - name.y - 1;
    FrameSetRect(Child(CHILD_NAME), {1, y}, name);
    if (HasMore()) FrameSetRect(Child(CHILD_MORE), {1, 1}, {width, std::max(y - GAP, 0.0f)});
}

Coord2f CNamePlate::BoxSize() {
    if (HaveLettersCome()) m_isSizeOld = true;
    if (std::exchange(m_isSizeOld, false)) {
        m_nameSize = SizeOf(CHILD_NAME, NAME_WIDTH);
        m_below = HasMore() ? SizeOf(CHILD_MORE, NAME_WIDTH).y + GAP : 0;
    }
    return m_nameSize;
}

// Who is far away is named faintly.
bool CNamePlate::Place() {
    constexpr f32 NEAR = 1000 * 1000, RANGE = 8000 * 1000, LEAST = 0.55f;
    constexpr f32 STEPS = 32;  // nobody sees finer ones, and each costs
    if (!CAgentText::Place()) return false;
    const f32 far = PrefGetFlag(PREF_FLAG_TARGET_TAGS_STAY)
                        ? 0
                        : std::clamp((CameraDistanceSquared() - NEAR) / RANGE, 0.0f, 1.0f);
    FrameSetOpacity(Id(), LEAST + (1 - LEAST) * (1 - std::round(far * STEPS) / STEPS));
    return true;
}
void CNamePlate::Apply() { FrameMove(Id(), {m_rect.x0, m_rect.y0 - m_below}); }

void CNamePlate::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 GROUND = 0x80000000;
    constexpr f32 BESIDE = 7, ABOVE = 9;
    const Rect2f & r = draw.client;
    if (m_isMarked && draw.Has(FRAME_LAYER_IMAGE))
        UiArtDraw(Id(), {r.x1 - 2, r.y0 - 3, r.x1 + r.y1 - r.y0 + 8, r.y1 + 7}, AT_ART_MARKER,
                  FRAME_LAYER_IMAGE);
    if (!m_hasGround || !draw.Has(FRAME_LAYER_BACKGROUND)) return;
    if (HasMore())
        UiArtDraw(Id(), {r.x0 - BESIDE, r.y0 - ABOVE, r.x1 + BESIDE, r.y1 + ABOVE}, SKIN_TIP,
                  FRAME_LAYER_BACKGROUND);
    else
        FrameContentAddColor(Id(), r, GROUND, FRAME_LAYER_BACKGROUND);
}

// --- Parties --------------------------------------------------------------------------------------------

namespace {

class CPartyText final : public CClickableText {
public:
    static void OnClassInit() { s_icons.Open(); }
    static void OnClassShutdown() { s_icons.Close(); }

private:
    static inline UiArtList s_icons{AT_ART_PARTY};
    static constexpr f32 ICON = 16, ICON_GAP = 1, AROUND = 2;

    void OnCreate(FrameParam param) override;
    void OnNotify(const FrameNotifyMsg &) override { m_size = {0, 0}; }
    void OnMeasure(FrameMsgMeasure & measure) override { measure.size = BoxSize(); }
    void OnSize(const FrameMsgSize & size) override {
        if (const FrameId name = Child(CHILD_NAME))
            FrameSetRect(name, {AROUND, AROUND}, {size.size.x - 2 * AROUND, size.size.y - 2 * AROUND});
    }
    void OnDraw(const FrameMsgDraw & draw) override;
    Coord2f BoxSize() override;

    FrameText Number() const {
        return {.text = m_number.c_str(),
                .rect = {0, 0, NAME_WIDTH, NAME_WIDTH},
                .layout = FRAME_TEXT_SINGLE_LINE,
                .fontFlags = LETTERS,
                .color = m_color};
    }

    std::u16string m_number;  // empty: he is alone, and his name stands there
    u32 m_color = 0;
    Coord2f m_size = {};
};

}  // namespace

void CPartyText::OnCreate(FrameParam param) {
    CClickableText::OnCreate(param);
    if (!VERIFY(param.Is<AtPartyText>())) return;
    const auto & party = *param.As<AtPartyText>();
    m_agent = CharCliPlayerGetAgent(party.player);
    m_height = ABOVE_HEAD;
    m_color = party.color;
    if (party.size > 1) {
        char16_t number[12];
        StrPrintf(number, ArrayLength(number), u"%u", party.size);
        m_number = number;
    } else {
        constexpr u32 STYLES = FRAME_STYLE_SIZED | GM_AGENT_NAME_CHARACTER;
        const FrameId name = FrameCreate(Id(), STYLES, CHILD_NAME, GmAgentNameProc);
        GmAgentNameSetPlayer(name, party.player);
        GmAgentNameSetColor(name, party.color);
        GmAgentNameSetTextFlags(name, LETTERS);
    }
    SetSeen(false);
}

Coord2f CPartyText::BoxSize() {
    if (HaveLettersCome()) m_size = {0, 0};
    if (m_size.x > 0) return m_size;
    const FrameId name = Child(CHILD_NAME);
    const Coord2f text = name ? FrameCalcSize(name, {0, 0}) : FrameMeasureText(Id(), Number());
    if (!(text.x > 0)) return {0, 0};
    const f32 icon = name ? 0 : ICON_GAP + ICON;
    return m_size = {text.x + icon + 2 * AROUND, std::max(text.y, ICON) + 2 * AROUND};
}

void CPartyText::OnDraw(const FrameMsgDraw & draw) {
    if (m_number.empty()) return;
    const f32 left = draw.size.x - AROUND - ICON, y = (draw.size.y - ICON) / 2;
    FrameText text = Number();
    text.rect = {AROUND, 0, left, draw.size.y};
    text.layout = text.layout | FRAME_TEXT_MIDDLE;
    if (draw.Has(FRAME_LAYER_TEXT)) FrameContentAddText(Id(), text);
    if (draw.Has(FRAME_LAYER_IMAGE))
        s_icons.Draw(Id(), {left, y, left + ICON, y + ICON}, 0, FRAME_LAYER_IMAGE);
}

void AtNamePlateProc(const FrameMsg & msg) { UiCtlInstanceProc<CNamePlate>(msg); }
void AtPartyTextProc(const FrameMsg & msg) { UiCtlInstanceProc<CPartyText>(msg); }
