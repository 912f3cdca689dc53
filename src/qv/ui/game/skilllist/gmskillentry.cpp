#include "qv/ui/game/skilllist/gmskillentry.h"
#include "engine/controls/ctltext.h"
#include "qv/const/constskill.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/game/skill/gmskillstat.h"
#include "qv/ui/game/skill/gmskilltext.h"
#include "qv/ui/game/skill/gmskilltip.h"
#include "qv/ui/game/skilllist/gmskillcard.h"
#include <string>

namespace {

class CEntry final : public UiCtlInstance {
public:
    GmSkillEntry Entry() const { return m_own.entry; }
    const char16_t * Name() const { return m_name.c_str(); }
    void SetAgent(u32 agent) {
        m_own.agent = agent;
        ShowTip();
    }
    void SetView(GmSkillView view) {
        if (!CtlSetIfChanged(&m_own.view, view)) return;
        FrameDestroyChildren(Id());
        m_isBuilt = false;
        FrameContentClear(Id());
        FrameRelayout(Id());
    }
    void SetSelected(bool isSelected) {
        m_isSelected = isSelected;
        ShowSelected();
    }

private:
    enum ChildCode : u32 {
        CHILD_IMAGE,
        CHILD_LIGHT,
        CHILD_NAME,
        CHILD_TAG,
        CHILD_COST,  // from here on the stats
        CHILD_ACTIVATION,
        CHILD_RECHARGE,
        CHILD_OTHER,
    };

    void OnCreate(FrameParam param) override;
    void OnDraw(const FrameMsgDraw &) override {
        if (!m_isBuilt) Build();
    }
    void OnText(const FrameMsgDecodedText & text) override;
    void OnLanguage(const FrameMsgLanguage & language) override { Decode(language.isTemporary); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override;
    void OnDragEnd() { GmDragEnd(Id()); }
    void OnMeasure(FrameMsgMeasure & msg) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMoved(const FrameMsgMoved &) override { PlaceTip(); }

    void Build();
    void BuildRow();
    void ShowName();
    void ShowSelected();
    void ShowTip();
    void PlaceTip();
    void Decode(bool isTemporary) {
        FrameDecodeText(Id(), TextEncode(ConstSkillGet(m_own.entry.skill).nameText), isTemporary);
    }
    bool IsRow() const { return m_own.view == GM_SKILL_VIEW_ROWS; }

    GmSkillListEntry m_own = {};
    std::u16string m_name;
    bool m_isBuilt = false;  // a list has a thousand of these, most of them in closed groups
    bool m_isSelected = false;
};

}  // namespace

void GmSkillEntryProc(const FrameMsg & msg) { UiCtlInstanceProc<CEntry>(msg); }
const char16_t * GmSkillEntryGetName(FrameId entry) { return CtlCallOr(u"", entry, &CEntry::Name); }
GmSkillEntry GmSkillEntryGet(FrameId entry) { return CtlCall(entry, &CEntry::Entry); }
void GmSkillEntrySetAgent(FrameId entry, u32 agent) { CtlCall(entry, &CEntry::SetAgent, agent); }
void GmSkillEntrySetView(FrameId entry, GmSkillView view) { CtlCall(entry, &CEntry::SetView, view); }
void GmSkillEntrySetSelected(FrameId entry, bool isSelected) {
    CtlCall(entry, &CEntry::SetSelected, isSelected);
}

void CEntry::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<GmSkillListEntry>())) return;
    m_own = *param.As<GmSkillListEntry>();
    Handle<FrameMsgDragEnd>(&CEntry::OnDragEnd);
    FrameSubscribe<FrameMsgLanguage>(Id());
    ShowTip();
    Decode(false);
}

// --- what it shows ------------------------------------------------------------------------------------------

// Also for the drag image.
static void ShowAvailability(FrameId image, const GmSkillEntry & entry) {
    GmSkillImageSetDimmed(image, !GmSkillIsAvailable(entry.skill));
    GmSkillImageSetGrey(image, (entry.flags & GM_SKILL_DIMMED) != 0);
}

void CEntry::Build() {
    m_isBuilt = true;
    const GmSkillEntry & entry = m_own.entry;
    const FrameId image = FrameCreate(Id(), 0, CHILD_IMAGE, GmSkillImageProc);
    FrameIgnoreMouse(image);
    GmSkillImageSetSkill(image, entry.skill);
    ShowAvailability(image, entry);
    if (IsRow()) BuildRow();
    ShowSelected();
    PlaceTip();
    FrameInvalidateLayout(Id());
}

void CEntry::BuildRow() {
    constexpr u32 ELITE_COLOR = 0xFFE6B932, SPECIAL_COLOR = 0xFFB932E6;
    const GmSkillEntry entry = m_own.entry;
    const u32 flags = ConstSkillGet(entry.skill).flags;
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_LIGHT, GmSelectionProc), -1);
    FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_NAME, CtlTextProc);
    CtlTextSetColor(Child(CHILD_NAME), flags & SKILL_NOT_FOR_HEROES ? SPECIAL_COLOR
                                       : flags & SKILL_ELITE        ? ELITE_COLOR
                                                                    : 0);
    ShowName();
    if ((entry.flags & GM_SKILL_DIMMED) && GmSkillGetTag(entry.flags) != TEXT_EMPTY) {
        const FrameId tag = FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_RIGHT, CHILD_TAG,
                                        CtlTextProc, TextEncode(GmSkillGetTag(entry.flags)));
        FrameSetTextStyle(tag, CONST_STYLE_DEEMPHASIS);
        return;
    }
    GmSkillStatsCreate(Id(), CHILD_COST, entry.skill);
    for (u32 stat = CHILD_COST; stat <= CHILD_OTHER; ++stat)
        if (Child(stat)) FrameIgnoreMouse(Child(stat));
}

void CEntry::OnText(const FrameMsgDecodedText & text) {
    m_name = text.text;
    ShowName();
    if (!text.param) GmSkillListResort(m_own.list, Id());
}

void CEntry::ShowName() {
    constexpr TextId TEXT_TAGGED{31485};  // %str1% its name, %str2% what is said beside it
    const FrameId name = Child(CHILD_NAME);
    const TextId tag = GmSkillGetTag(m_own.entry.flags);
    if (!name) return;
    if (tag == TEXT_EMPTY || (m_own.entry.flags & GM_SKILL_DIMMED))
        return CtlTextSetText(name, m_name.c_str());
    CtlTextSetCodedText(
        name, TextEncode(TEXT_TAGGED, {{TEXT_STR1, m_name.c_str()}, {TEXT_CODED2, TextEncode(tag)}}));
}

void CEntry::ShowSelected() {
    if (!m_isBuilt) return;
    if (IsRow())
        GmSelectionSetSelected(Child(CHILD_LIGHT), m_isSelected);
    else
        GmSkillImageSetSelected(Child(CHILD_IMAGE), m_isSelected);
}

void CEntry::ShowTip() {
    const GmSkillTip tip = {.skill = m_own.entry.skill,
                            .power =
                                m_own.agent ? GmSkillTip::POWER_AT_AGENT_RANK : GmSkillTip::POWER_ALL_RANKS,
                            .agent = m_own.agent};
    FrameSetTip(Id(), 0, GmSkillTipProc, &tip, sizeof(tip));
}

void CEntry::PlaceTip() {
    if (IsRow()) return GmTipPlaceBeside(Id());
    FrameSetTipPlacement(Id(), FRAME_TIP_RIGHT | FRAME_TIP_TOP, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM);
}

// --- the pointer ----------------------------------------------------------------------------------------------

void CEntry::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    const GmSkillListEntry own = m_own;
    GmSkillListPress(own.list, Id());
    if (IsDestroyed()) return;
    const FrameId image = GmSkillDrag(own.list, Id(), own.entry, own.agent);
    if (image) ShowAvailability(image, own.entry);
}

void CEntry::OnMouseFocus(const FrameMsgMouseFocus & focus) {
    if (!m_isBuilt) return;
    if (IsRow())
        GmSelectionSetHovered(Child(CHILD_LIGHT), focus.hasFocus);
    else
        GmSkillImageSetHovered(Child(CHILD_IMAGE), focus.hasFocus);
}

// --- place ------------------------------------------------------------------------------------------------------

void CEntry::OnMeasure(FrameMsgMeasure & msg) {
    constexpr f32 LARGE = 84, SMALL = 44, ROW = 26;
    const f32 side = m_own.view == GM_SKILL_VIEW_LARGE ? LARGE : SMALL;
    msg.size = IsRow() ? Coord2f{msg.limit.x, ROW} : Coord2f{side, side};
}

void CEntry::OnSize(const FrameMsgSize & msg) {
    constexpr f32 LEAST = 35, SIGN = 16, DIGITS = 1.25f;  // two are as wide as so many lines are high
    const f32 column = std::max(LEAST, SIGN + DIGITS * FrameGetFontHeight(Id()));
    GmDockLayout place(msg);
    if (!IsRow()) {
        place.AddSpace(2, FRAME_MARGIN_EDGES);
        place.Add(Child(CHILD_IMAGE), GM_DOCK_FILL);
        return;
    }
    const f32 side = std::max(msg.size.y - 2, 0.0f);
    place.AddSpace(1, FRAME_MARGIN_LEFT | FRAME_MARGIN_BOTTOM);
    place.Add(Child(CHILD_IMAGE), GM_DOCK_LEFT, Coord2f{side, side});
    place.AddSpace(2, FRAME_MARGIN_RIGHT);
    if (Child(CHILD_TAG))
        place.Add(Child(CHILD_TAG), GM_DOCK_RIGHT);
    else
        for (const u32 stat : {CHILD_RECHARGE, CHILD_ACTIVATION, CHILD_COST, CHILD_OTHER}) {
            if (Child(stat))
                place.Add(Child(stat), GM_DOCK_RIGHT,
                          stat == CHILD_OTHER ? GmDockLayout::MinWidth(column)  // it may have percent
                                              : GmDockLayout::Width(column));
            else if (stat != CHILD_OTHER)
                place.AddSpace(column, FRAME_MARGIN_RIGHT);
        }
    place.AddSpace(5, FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT);
    place.Add(Child(CHILD_NAME), FRAME_MARGIN_LEFT | FRAME_MARGIN_CENTRE);
}
