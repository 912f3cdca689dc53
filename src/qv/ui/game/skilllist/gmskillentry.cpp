#include "qv/ui/game/skilllist/gmskillentry.h"
#include "engine/controls/ctltext.h"
#include "qv/const/constskill.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/controls/gmhud.h"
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
    GmSkillEntry GetEntry() const { return m_params.entry; }
    const char16_t * GetName() const { return m_name.c_str(); }
    void SetAgent(u32 agent) {
        m_params.agent = agent;
        RefreshTip();
    }
    void SetView(GmSkillView view) {
        if (!CtlSetIfChanged(&m_params.view, view)) return;
        FrameDestroyChildren(Id());
        m_hasChildren = false;
        FrameContentClear(Id());
        FrameRelayout(Id());
    }
    void SetSelected(bool isSelected) {
        m_isSelected = isSelected;
        RefreshSelection();
    }

private:
    enum ChildCode : u32 {
        CHILD_IMAGE,
        CHILD_SELECTION,
        CHILD_NAME,
        CHILD_TAG,
        CHILD_COST,  // first of the stats
        CHILD_ACTIVATION,
        CHILD_RECHARGE,
        CHILD_OTHER,
    };

    void OnCreate(FrameParam param) override;
    void OnDraw(const FrameMsgDraw &) override {
        if (!m_hasChildren) CreateChildFrames();
    }
    void OnDecodedText(const FrameMsgDecodedText & text) override;
    void OnLanguage(const FrameMsgLanguage & language) override { DecodeName(language.isTemporary); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override;
    void OnDragEnd() { GmDragEnd(Id()); }
    void OnMeasure(FrameMsgMeasure & msg) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMoved(const FrameMsgMoved &) override { UpdateTipPlacement(); }

    void CreateChildFrames();
    void CreateRowChildren();
    void RefreshName();
    void RefreshSelection();
    void RefreshTip();
    void UpdateTipPlacement();
    void DecodeName(bool isTemporary = false) {
        FrameDecodeText(Id(), TextEncode(ConstSkillGet(m_params.entry.skill).nameText), isTemporary);
    }
    bool IsRowView() const { return m_params.view == GM_SKILL_VIEW_ROWS; }

    GmSkillListEntry m_params = {};
    std::u16string m_name;
    // Children are created on the first draw: a list has up to a thousand entries, most of them in closed groups.
    bool m_hasChildren = false;
    bool m_isSelected = false;
};

}  // namespace

void GmSkillEntryProc(const FrameMsg & msg) { UiCtlInstanceProc<CEntry>(msg); }
const char16_t * GmSkillEntryGetName(FrameId entry) { return CtlCallOr(u"", entry, &CEntry::GetName); }
GmSkillEntry GmSkillEntryGet(FrameId entry) { return CtlCall(entry, &CEntry::GetEntry); }
void GmSkillEntrySetAgent(FrameId entry, u32 agent) { CtlCall(entry, &CEntry::SetAgent, agent); }
void GmSkillEntrySetView(FrameId entry, GmSkillView view) { CtlCall(entry, &CEntry::SetView, view); }
void GmSkillEntrySetSelected(FrameId entry, bool isSelected) {
    CtlCall(entry, &CEntry::SetSelected, isSelected);
}

void CEntry::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<GmSkillListEntry>())) return;
    m_params = *param.As<GmSkillListEntry>();
    Handle<FrameMsgDragEnd>(&CEntry::OnDragEnd);
    FrameSubscribe<FrameMsgLanguage>(Id());
    RefreshTip();
    DecodeName();
}

// --- display

// Also used for the drag image.
static void ApplyAvailability(FrameId image, const GmSkillEntry & entry) {
    GmSkillImageSetUnavailable(image, !GmSkillIsAvailable(entry.skill));
    GmSkillImageSetGrey(image, (entry.flags & GM_SKILL_DIMMED) != 0);
}

void CEntry::CreateChildFrames() {
    m_hasChildren = true;
    const GmSkillEntry & entry = m_params.entry;
    const FrameId image = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_IMAGE, GmSkillImageProc);
    FrameIgnoreMouse(image);
    GmSkillImageSetSkill(image, entry.skill);
    ApplyAvailability(image, entry);
    if (IsRowView()) CreateRowChildren();
    RefreshSelection();
    UpdateTipPlacement();
    FrameInvalidateLayout(Id());
}

void CEntry::CreateRowChildren() {
    constexpr u32 ELITE_COLOR = 0xFFE6B932, SPECIAL_COLOR = 0xFFB932E6;
    const GmSkillEntry entry = m_params.entry;
    const u32 flags = ConstSkillGet(entry.skill).flags;
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_SELECTION, GmSelectionProc),
                  FRAME_DEPTH_BELOW);
    FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_NAME, CtlTextProc);
    CtlTextSetColor(Child(CHILD_NAME), flags & SKILL_NOT_FOR_HEROES ? SPECIAL_COLOR
                                       : flags & SKILL_ELITE        ? ELITE_COLOR
                                                                    : 0);
    RefreshName();
    if ((entry.flags & GM_SKILL_DIMMED) && GmSkillGetTagText(entry.flags) != TEXT_EMPTY) {
        const FrameId tag = FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_RIGHT, CHILD_TAG,
                                        CtlTextProc, TextEncode(GmSkillGetTagText(entry.flags)));
        FrameSetTextStyle(tag, CONST_STYLE_DEEMPHASIS);
        return;
    }
    GmSkillStatsCreate(Id(), CHILD_COST, entry.skill);
    for (u32 stat = CHILD_COST; stat <= CHILD_OTHER; ++stat)
        if (Child(stat)) FrameIgnoreMouse(Child(stat));
}

void CEntry::OnDecodedText(const FrameMsgDecodedText & text) {
    m_name = text.text;
    RefreshName();
    // DecodeName passes isTemporary as param.
    if (!text.param) GmSkillListOnNameDecoded(m_params.list, Id());
}

void CEntry::RefreshName() {
    constexpr TextId TEXT_NAME_WITH_TAG{31485};  // %str1%: the name, %str2%: the tag
    const FrameId name = Child(CHILD_NAME);
    const TextId tag = GmSkillGetTagText(m_params.entry.flags);
    if (!name) return;
    if (tag == TEXT_EMPTY || (m_params.entry.flags & GM_SKILL_DIMMED))
        return CtlTextSetText(name, m_name.c_str());
    CtlTextSetCodedText(
        name, TextEncode(TEXT_NAME_WITH_TAG, {{TEXT_STR1, m_name.c_str()}, {TEXT_CODED2, TextEncode(tag)}}));
}

void CEntry::RefreshSelection() {
    if (!m_hasChildren) return;
    if (IsRowView())
        GmSelectionSetSelected(Child(CHILD_SELECTION), m_isSelected);
    else
        GmSkillImageSetSelected(Child(CHILD_IMAGE), m_isSelected);
}

void CEntry::RefreshTip() {
    const GmSkillTip tip = {.skill = m_params.entry.skill,
                            .rankMode = m_params.agent ? GmSkillTip::RANK_OF_AGENT : GmSkillTip::ALL_RANKS,
                            .agent = m_params.agent};
    FrameSetTip(Id(), FRAME_STYLE_NONE, GmSkillTipProc, &tip, sizeof(tip));
}

void CEntry::UpdateTipPlacement() {
    if (IsRowView()) return GmTipPlaceBeside(Id());
    FrameSetTipPlacement(Id(), FRAME_TIP_RIGHT | FRAME_TIP_TOP, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM);
}

// --- pointer

void CEntry::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    const GmSkillListEntry params = m_params;
    GmSkillListOnPressed(params.list, Id());
    if (IsDestroyed()) return;
    const FrameId dragImage = GmSkillStartDrag(params.list, Id(), params.entry, params.agent);
    if (dragImage) ApplyAvailability(dragImage, params.entry);
}

void CEntry::OnMouseFocus(const FrameMsgMouseFocus & focus) {
    if (!m_hasChildren) return;
    if (IsRowView())
        GmSelectionSetHovered(Child(CHILD_SELECTION), focus.hasFocus);
    else
        GmSkillImageSetHovered(Child(CHILD_IMAGE), focus.hasFocus);
}

// --- layout

void CEntry::OnMeasure(FrameMsgMeasure & msg) {
    constexpr f32 LARGE_SIZE = 84, SMALL_SIZE = 44, ROW_HEIGHT = 26;
    const f32 size = m_params.view == GM_SKILL_VIEW_LARGE ? LARGE_SIZE : SMALL_SIZE;
    msg.size = IsRowView() ? Coord2f{msg.limit.x, ROW_HEIGHT} : Coord2f{size, size};
}

void CEntry::OnSize(const FrameMsgSize & msg) {
    constexpr f32 MIN_COLUMN_WIDTH = 35, ICON_WIDTH = 16;
    constexpr f32 TWO_DIGITS_LINES = 1.25f;  // width of two digits in line heights
    const f32 columnWidth =
        std::max(MIN_COLUMN_WIDTH, ICON_WIDTH + TWO_DIGITS_LINES * FrameGetFontHeight(Id()));
    GmDockLayout layout(msg);
    if (!IsRowView()) {
        layout.AddSpace(2, FRAME_MARGIN_EDGES);
        layout.Add(Child(CHILD_IMAGE), GM_DOCK_FILL);
        return;
    }
    const f32 iconSize = std::max(msg.size.y - 2, 0.0f);
    layout.AddSpace(1, FRAME_MARGIN_LEFT | FRAME_MARGIN_BOTTOM);
    layout.Add(Child(CHILD_IMAGE), GM_DOCK_LEFT, Coord2f{iconSize, iconSize});
    layout.AddSpace(2, FRAME_MARGIN_RIGHT);
    if (Child(CHILD_TAG))
        layout.Add(Child(CHILD_TAG), GM_DOCK_RIGHT);
    else
        for (const u32 stat : {CHILD_RECHARGE, CHILD_ACTIVATION, CHILD_COST, CHILD_OTHER}) {
            if (Child(stat))
                layout.Add(Child(stat), GM_DOCK_RIGHT,
                           // wider, if it is a percentage
                           stat == CHILD_OTHER ? GmDockLayout::MinWidth(columnWidth)
                                               : GmDockLayout::Width(columnWidth));
            else if (stat != CHILD_OTHER)
                layout.AddSpace(columnWidth, FRAME_MARGIN_RIGHT);
        }
    layout.AddSpace(5, FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT);
    layout.Add(Child(CHILD_NAME), FRAME_MARGIN_LEFT | FRAME_MARGIN_CENTRE);
}
