/*
 * Shows the attributes of one agent as a list of rows, with level, name and two step buttons in
 * each. The list decides which rows exist: it is refilled when the agent or its professions
 * change, and adds or removes single rows as attributes appear or go. A row keeps its own contents
 * current by listening for changes of its attribute and of the agent's points. Pressing a button
 * only calls the character client; the new numbers reach the row through those events. Agent and
 * attribute together identify a row and are packed into a single number for its tips, which read
 * the attribute record again whenever their text is built.
 */
#include "qv/ui/game/attributes/attriblist.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliattrib.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/attributes/attribart.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uitip.h"
#include <algorithm>

namespace {

// Identifies one row. It is passed as the row's createParam and packed into the source of its
// tips.
struct AttribKey {
    u32 agent;
    u32 attribute;
};

// --- tips

enum TipKind : u32 {
    TIP_NAME,
    TIP_LEVEL,
    TIP_DECREASE,
    TIP_INCREASE,
};

// Ranks can be raised in outposts on any map, and elsewhere only on maps without the team flag.
bool CanIncreaseOnMap() {
    return MissionCliGetMap() == MISSION_MAP_OUTPOST || !(MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP);
}
// Where ranks can be given back, it must also be possible to spend the points again.
bool CanDecreaseOnMap() {
    // In an outpost this is true. Elsewhere the map must be a PvP map and must also lack the team
    // flag, as CanIncreaseOnMap demands.
    return CanIncreaseOnMap() && (MissionCliGetMap() == MISSION_MAP_OUTPOST || MissionCliIsPvpMap());
}

// The tip for one part of a row. It holds no attribute values, just the kind and the key, so the
// text reflects the record at the time it is built.
class CAttribTip final : public UiTipContent {
public:
    // Reverses Pack; the masks and shifts here must match it.
    explicit CAttribTip(uptr packed)
        : m_kind(static_cast<TipKind>(packed & 0xFF)),
          m_key{static_cast<u32>(packed >> 16), static_cast<u32>(packed >> 8 & 0xFF)} {}
    // Puts the kind in bits 0 to 7, the attribute in bits 8 to 15 and the agent above them. Agent
    // 5, attribute 17 and TIP_LEVEL give 0x51101. Attributes must stay below 256, or they would
    // run into the agent's bits. The agent is widened to uptr before it is shifted.
    static uptr Pack(TipKind kind, const AttribKey & key) {
        return uptr{key.agent} << 16 | key.attribute << 8 | kind;
    }

    const CodedChar * GetCodedText() override;
    void Subscribe(FrameId tip) override {
        FrameSubscribe<AttribPointsChanged>(tip);
        FrameSubscribe<AttribChanged>(tip);
    }
    bool OnMsg(const FrameMsg & msg) override {  // returns whether the text has changed
        // Points are shared by all attributes of the agent, so the attribute is not compared here.
        // The missing points in the increase tip depend on them.
        if (msg.Is<AttribPointsChanged>()) return msg.Data<AttribPointsChanged>().agent == m_key.agent;
        if (!msg.Is<AttribChanged>()) return false;
        const auto & changed = msg.Data<AttribChanged>();
        return changed.agent == m_key.agent && changed.attrib->attribute == m_key.attribute;
    }

private:
    TipKind m_kind;
    AttribKey m_key;
};

const CodedChar * CAttribTip::GetCodedText() {
    constexpr TextId TEXT_LEVEL{707}, TEXT_LEVEL_CHANGED{708}, TEXT_DECREASE{709}, TEXT_NOT_ALLOWED_HERE{710},
        TEXT_INCREASE{711}, TEXT_MISSING_POINTS{712};
    const CodedChar * name = TextEncode(ConstAttribGetName(m_key.attribute));
    const AttribRecord * foundRecord = CharCliAttribGet(m_key.agent, m_key.attribute);
    // Without a record there are no numbers to show, so tips of every kind fall back to the name
    // and description.
    if (m_kind == TIP_NAME || !foundRecord)
        return TextAppend(TextAppend(name, TEXT_LINE_BREAK), ConstAttribGetDescription(m_key.attribute));
    const AttribRecord & record = *foundRecord;
    // The level can be negative. Without the clamp, -2 would turn into a huge unsigned number.
    const u32 level = static_cast<u32>(std::max(record.level, 0));
    // A second text is used when the effective level differs from the base level, for example base
    // 12 with effective level 14.
    if (m_kind == TIP_LEVEL)
        return TextEncode(level == record.baseLevel ? TEXT_LEVEL : TEXT_LEVEL_CHANGED,
                          {{TEXT_NUM1, record.baseLevel}, {TEXT_NUM2, level}, {TEXT_CODED1, name}});
    if (m_kind == TIP_DECREASE) {
        // At base level 0 the target level is given as 0, because subtracting 1 would wrap around.
        const CodedChar * text =
            TextEncode(TEXT_DECREASE, {{TEXT_NUM1, record.refundedPoints},
                                       {TEXT_NUM2, record.baseLevel},
                                       {TEXT_NUM3, record.baseLevel ? record.baseLevel - 1 : 0},
                                       {TEXT_CODED1, name}});
        // The numbers are shown even where the step is not allowed; the reason is added as a
        // paragraph of its own.
        return CanDecreaseOnMap() ? text
                                  : TextAppend(TextAppend(text, TEXT_PARAGRAPH), TEXT_NOT_ALLOWED_HERE);
    }
    const CodedChar * text = TextEncode(TEXT_INCREASE, {{TEXT_NUM1, record.nextCost},
                                                        {TEXT_NUM2, record.baseLevel},
                                                        {TEXT_NUM3, record.baseLevel + 1},
                                                        {TEXT_CODED1, name}});
    // With a cost of 7 and 3 points available, the tip adds that 4 are missing. The subtraction is
    // reached only when the cost is higher, so it cannot wrap.
    const u32 available = CharCliAttribGetPointsAvail(m_key.agent);
    return available >= record.nextCost
               ? text
               : TextAppend(TextAppend(text, TEXT_PARAGRAPH), TEXT_MISSING_POINTS,
                            {{TEXT_CODED1, name}, {TEXT_NUM1, record.nextCost - available}});
}

// Callers pass offsetX as a positive distance; it is negated for the placement.
void SetTip(FrameId owner, TipKind kind, const AttribKey & key, FrameTipAnchor tipAnchor, f32 offsetX) {
    const UiTipSource source = {
        [](uptr packed) -> std::unique_ptr<UiTipContent> { return std::make_unique<CAttribTip>(packed); },
        CAttribTip::Pack(kind, key)};
    FrameSetTip(owner, FRAME_STYLE_NONE, UiTipFactoryProc, &source, sizeof source);
    FrameSetTipPlacement(owner, FRAME_TIP_LEFT | FRAME_TIP_TOP, tipAnchor, {-offsetX, 0});
}

// --- step buttons: the arrow with the points that the step costs or refunds

constexpr u32 IS_INCREASE_BUTTON = 0x1;  // class flag: the button increases

// Shared by all step buttons. StepBtnProc opens it when the class is set up and closes it at
// shutdown.
UiArtList s_stepIcons(ATTRIB_ART_STEPS);

// Keyboard focus counts like the mouse. The icon and the cost both use this test, so they light up
// together.
bool IsHighlighted(FrameId btn) { return FrameHasMouseFocus(btn) || FrameHasFocus(btn); }

void DrawStepIcon(const FrameMsg & msg, const FrameMsgContentRequest & request) {
    constexpr Coord2f ICON_SIZE = {32, 32};
    const Rect2f & rect = request.rect;
    // Centres the icon in the face: in a rect from 0 to 40, x becomes 4.
    const f32 x = (rect.x0 + rect.x1 - ICON_SIZE.x) / 2, y = (rect.y0 + rect.y1 - ICON_SIZE.y) / 2;
    // The order of the tests sets the priority: a disabled button never looks pressed or hovered,
    // and a pressed one does not look hovered. A hovered increase button draws cell 4 + 1 = 5, a
    // hovered decrease button cell 1.
    const AttribStepState state = !FrameIsEnabled(msg.frame)  ? ATTRIB_STEP_DISABLED
                                  : CtlBtnIsPushed(msg.frame) ? ATTRIB_STEP_PRESSED
                                  : IsHighlighted(msg.frame)  ? ATTRIB_STEP_HOVERED
                                                              : ATTRIB_STEP;
    // In the image, the cells of increase buttons follow those of decrease buttons.
    s_stepIcons.Draw(msg.frame, {x, y, x + ICON_SIZE.x, y + ICON_SIZE.y},
                     (msg.classFlags & IS_INCREASE_BUTTON ? u32{ATTRIB_STEP_STATES} : 0) + state,
                     request.layer, request.model);
}

// Takes the text by value, so the changes to its rect, colour and layout stay local to this call.
void DrawCost(const FrameMsg & msg, FrameText text) {
    constexpr u32 HIGHLIGHT_COLOR = 0xFFFFF5DF;
    const bool isEnabled = FrameIsEnabled(msg.frame), isIncreaseButton = msg.classFlags & IS_INCREASE_BUTTON;
    // Aligns the number with the arrow, which moves with the button's state.
    const f32 offsetX = (IsHighlighted(msg.frame) ? -1.0f : 0) - (isEnabled ? 0 : 1);
    // Decrease buttons use a fixed -1. Increase buttons use -2, or -3 while pushed, and one less
    // when disabled, so a disabled one that is not pushed gets -3.
    const f32 offsetY =
        !isIncreaseButton ? -1.0f : (CtlBtnIsPushed(msg.frame) ? -3.0f : -2.0f) - (isEnabled ? 0 : 1);
    text.rect = {text.rect.x0 + offsetX, text.rect.y0 + offsetY, text.rect.x1 + offsetX,
                 text.rect.y1 + offsetY};
    text.layout = FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE | FRAME_TEXT_SINGLE_LINE;
    text.fontFlags |= GR_FONT_GLOW;
    // Disabled is tested first, so a grey number stays grey under the mouse.
    text.color = !isEnabled ? UI_GREY : IsHighlighted(msg.frame) ? HIGHLIGHT_COLOR : UI_OFF_WHITE;
    FrameContentAddText(msg.frame, text);
}

// Builds on the standard button and takes over just two things: the face, replaced by the arrow,
// and the drawing of the caption. Clicks, focus and the rest are left to CtlBtnProc.
void StepBtnProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlBtnProc; return;
    case FrameMsgClassInit::ID: s_stepIcons.Open(); return;
    case FrameMsgClassShutdown::ID: s_stepIcons.Close(); return;
    case FrameMsgContentRequest::ID:
        // Other parts of the button go on to the base.
        if (msg.Data<FrameMsgContentRequest>().part != CTLBTN_PART_FACE) break;
        return DrawStepIcon(msg, msg.Data<FrameMsgContentRequest>());
    }
    // Returning here keeps the base from handling the caption as well, which would bypass the
    // offsets and colours of DrawCost.
    if (const auto * caption = msg.As<CtlBtnMsgText>()) return DrawCost(msg, caption->text);
    FrameCallBaseProc(msg);
}

// --- row

class CAttribRow final : public UiCtlInstance {
    enum : u32 {
        CHILD_DECREASE,
        CHILD_INCREASE,
        CHILD_LEVEL,
        CHILD_NAME,
    };

public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

private:
    void OnCreate(FrameParam param) override;
    void Refresh();
    void OnAttribChanged(const AttribChanged & changed) {
        if (changed.agent == m_key.agent && changed.attrib->attribute == m_key.attribute) Refresh();
    }
    // Affects every row of the agent, since spending points on one attribute can make the next
    // rank of another too expensive.
    void OnPointsChanged(const AttribPointsChanged & changed) {
        if (changed.agent == m_key.agent) Refresh();
    }
    // Nothing is redrawn here. The row changes when AttribChanged or AttribPointsChanged arrives.
    void Decrease() { CharCliAttribDecrease(m_key.agent, m_key.attribute); }
    void Increase() { CharCliAttribIncrease(m_key.agent, m_key.attribute); }

    AttribKey m_key = {};
};

void CAttribRow::OnCreate(FrameParam param) {
    constexpr FrameTipAnchor TIP_BOTTOM_RIGHT = FRAME_TIP_RIGHT | FRAME_TIP_BOTTOM;
    constexpr f32 LEVEL_TIP_OFFSET = 79, DECREASE_TIP_OFFSET = 13, INCREASE_TIP_OFFSET = 46;
    // Both buttons share StepBtnProc; the class flag alone tells it which arrow and offsets to
    // use.
    static constexpr UiChild CHILDREN[] = {
        {CHILD_DECREASE, u"BtnDec", StepBtnProc, TEXT_EMPTY, CTLBTN_STYLE_PLAIN},
        {CHILD_INCREASE, u"BtnInc", StepBtnProc, TEXT_EMPTY, CTLBTN_STYLE_PLAIN, IS_INCREASE_BUTTON},
        {CHILD_LEVEL, u"Level", UiCtlStatValueProc},
        {CHILD_NAME, u"Name", CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_MIDDLE | CTLTEXT_STYLE_SINGLE_LINE}};
    if (!VERIFY(param.Is<AttribKey>())) return;
    // The key must be stored before the tips are set and Refresh is called, as both use it.
    m_key = *param.As<AttribKey>();
    if (!CreateChildren(CHILDREN, u"Attributes-ListItem")) return;
    for (const u32 child : {CHILD_LEVEL, CHILD_NAME}) FrameSetMouseFlags(Child(child), FRAME_MOUSE_HOVER);
    CtlTextSetColor(Child(CHILD_NAME), UI_CREAM);
    CtlTextSetCodedText(Child(CHILD_NAME), TextEncode(ConstAttribGetName(m_key.attribute)));
    SetTip(Child(CHILD_NAME), TIP_NAME, m_key, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM, 0);
    SetTip(Child(CHILD_LEVEL), TIP_LEVEL, m_key, TIP_BOTTOM_RIGHT, LEVEL_TIP_OFFSET);
    SetTip(Child(CHILD_DECREASE), TIP_DECREASE, m_key, TIP_BOTTOM_RIGHT, DECREASE_TIP_OFFSET);
    SetTip(Child(CHILD_INCREASE), TIP_INCREASE, m_key, TIP_BOTTOM_RIGHT, INCREASE_TIP_OFFSET);
    HandleChild(CHILD_DECREASE, &CAttribRow::Decrease);
    HandleChild(CHILD_INCREASE, &CAttribRow::Increase);
    Listen<AttribChanged>(&CAttribRow::OnAttribChanged);
    Listen<AttribPointsChanged>(&CAttribRow::OnPointsChanged);
    Refresh();
}

// Brings buttons and level in line with the record. If there is none, the row keeps what it last
// showed; removing the row is up to the list, on AttribRemoved.
void CAttribRow::Refresh() {
    constexpr u32 LOWERED_COLOR = 0xFFE65046, RAISED_COLOR = 0xFF4BB3F6;
    const AttribRecord * foundRecord = CharCliAttribGet(m_key.agent, m_key.attribute);
    if (!foundRecord) return;
    // Works on a copy, so the values stay the same throughout the calls below.
    const AttribRecord record = *foundRecord;
    const auto formatNumber = [](u32 value) { return TextEncode(TEXT_NUMBER, {{TEXT_NUM1, value}}); };

    // At base level 0 there is nothing to give back and the button is hidden. Where the map
    // forbids the step, it is merely disabled, and its tip gives the reason.
    FrameShow(Child(CHILD_DECREASE), record.baseLevel != 0);
    FrameEnable(Child(CHILD_DECREASE), CanDecreaseOnMap());
    CtlBtnSetCodedText(Child(CHILD_DECREASE), formatNumber(record.refundedPoints));

    // ATTRIB_NO_COST marks an attribute without a further step, so the button is hidden rather
    // than showing that value as a price.
    FrameShow(Child(CHILD_INCREASE), record.nextCost != ATTRIB_NO_COST);
    FrameEnable(Child(CHILD_INCREASE),
                CanIncreaseOnMap() && record.nextCost <= CharCliAttribGetPointsAvail(m_key.agent));
    CtlBtnSetCodedText(Child(CHILD_INCREASE), formatNumber(record.nextCost));

    // Clamped like in the tip, so that number and tip agree.
    const u32 level = static_cast<u32>(std::max(record.level, 0));
    CtlTextSetCodedText(Child(CHILD_LEVEL), formatNumber(level));
    // Compares the effective level with the base level: base 12 and level 14 use the raised
    // colour, level 11 the lowered one.
    CtlTextSetColor(Child(CHILD_LEVEL), level < record.baseLevel   ? LOWERED_COLOR
                                        : level > record.baseLevel ? RAISED_COLOR
                                                                   : UI_OFF_WHITE);
}

// --- list

class CAttribList final : public UiCtlInstance {
public:
    // Setting the same agent again does nothing, which keeps the existing rows.
    void SetAgent(u32 agent) {
        if (CtlSetIfChanged(&m_agent, agent)) RefillList();
    }

private:
    static constexpr u32 CHILD_LIST = 0;

    void OnCreate(FrameParam) override {
        constexpr u32 STYLES = CTLVIEW_STYLE_SCROLL_RIGHT | FRAME_STYLE_FILL_PARENT | FRAME_STYLE_SIZE_PARENT;
        static constexpr CtlViewPage PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc};
        const FrameId list = FrameCreate(Id(), STYLES, CHILD_LIST, UiCtlViewProc, &PAGE);
        // The panel border is the default; ATTRIB_LIST_NO_FRAME leaves it out.
        if (!FrameTestStyles(Id(), ATTRIB_LIST_NO_FRAME)) FrameSubclass(list, UiCtlPanelSkinProc);
        Listen<AttribRemoved>(&CAttribList::OnAttribRemoved);
        Listen<AttribChanged>(&CAttribList::OnAttribChanged);
        Listen<ProfessionsChanged>(&CAttribList::OnProfessionsChanged);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = FrameCalcSize(Child(CHILD_LIST), msg.limit); }

    void OnProfessionsChanged(const ProfessionsChanged & changed) {
        if (changed.agent == m_agent) RefillList();
    }
    // Here attrib is the attribute number itself, whereas in AttribChanged it points to a record.
    // The lookup first makes sure that the row exists.
    void OnAttribRemoved(const AttribRemoved & removed) {
        if (removed.agent == m_agent && CtlFrameListGetItemFrameId(Child(CHILD_LIST), removed.attrib))
            CtlFrameListRemoveItem(Child(CHILD_LIST), removed.attrib);
    }
    // Adds a row for an attribute that has none yet. Existing rows are left alone, since they
    // listen for the same event themselves.
    void OnAttribChanged(const AttribChanged & changed) {
        if (changed.agent == m_agent &&
            !CtlFrameListGetItemFrameId(Child(CHILD_LIST), changed.attrib->attribute))
            AddRow(changed.attrib->attribute);
    }

    // Clears first, then walks the agent's records with the cursor until null is returned. With
    // agent 0 the loop does not start and the list stays empty.
    void RefillList() {
        CtlFrameListClear(Child(CHILD_LIST));
        u32 cursor = 0;
        while (const AttribRecord * record = m_agent ? CharCliAgentAttribNext(m_agent, &cursor) : nullptr)
            AddRow(record->attribute);
    }
    // The attribute is used as the item code, which is how the handlers above find the row again.
    void AddRow(u32 attribute) {
        const AttribKey key = {m_agent, attribute};
        CtlFrameListAddItem(Child(CHILD_LIST), FRAME_STYLE_NONE, attribute, UiCtlInstanceProc<CAttribRow>,
                            &key);
    }

    u32 m_agent = 0;
};

}  // namespace

void AttribListProc(const FrameMsg & msg) { UiCtlInstanceProc<CAttribList>(msg); }
// The frame must have been created with AttribListProc, because the call goes to its CAttribList.
void AttribListSetAgent(FrameId list, u32 agent) { CtlCall(list, &CAttribList::SetAgent, agent); }
