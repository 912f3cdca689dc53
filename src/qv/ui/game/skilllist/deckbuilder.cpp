// The deck builder: here the player chooses the skills, secondary profession and attributes of their character and
// heroes.
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctldroplist.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclihero.h"
#include "qv/char/chclilearn.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constchar.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlgroup.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/game/attributes/attriblist.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/hero/gmposse.h"
#include "qv/ui/game/skilllist/gmdeckarea.h"
#include "qv/ui/game/templates/tmplmenu.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"

namespace {

// --- attributes: a header with the unspent points, and the list below it

class CAttributes final : public GmDockPanel {
public:
    void SetAgent(u32 agent) {
        if (!CtlSetIfChanged(&m_agent, agent)) return;
        AttribListSetAgent(Child(CHILD_LIST), m_agent);
        RefreshTitle();
    }

private:
    enum : u32 {
        CHILD_LIST,
        CHILD_HEADER,
    };

    void OnCreate(FrameParam) override {
        const bool isOpen = PrefGetFlag(PREF_FLAG_DECK_SHOWS_ATTRIBUTES);
        FrameCreate(Id(), FRAME_STYLE_SIZED | ATTRIB_LIST_NO_FRAME | (isOpen ? 0 : FRAME_STYLE_HIDDEN),
                    CHILD_LIST, AttribListProc);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_HEADER, UiCtlGroupHeaderProc);
        UiCtlGroupHeaderSetOpen(Child(CHILD_HEADER), isOpen);
        HandleChild(CHILD_HEADER, &CAttributes::OnOpened);
        Listen<AttribPointsChanged>(&CAttributes::OnPointsChanged<AttribPointsChanged>);
        Listen<AttribTotalChanged>(&CAttributes::OnPointsChanged<AttribTotalChanged>);
        Listen<PrefMsgFlag>(&CAttributes::OnPrefFlag);
        RefreshTitle();
    }
    void OnOpened(const GroupOpened & opened) { PrefSetFlag(PREF_FLAG_DECK_SHOWS_ATTRIBUTES, opened.isOpen); }
    template <class Event>
    void OnPointsChanged(const Event & event) {
        if (event.agent == m_agent) RefreshTitle();
    }
    void OnPrefFlag(const PrefMsgFlag & changed) {
        if (changed.pref != PREF_FLAG_DECK_SHOWS_ATTRIBUTES) return;
        UiCtlGroupHeaderSetOpen(Child(CHILD_HEADER), changed.value != 0);
        FrameShow(Child(CHILD_LIST), changed.value != 0);
        FrameRelayout(Id());
    }
    void RefreshTitle() {
        constexpr TextId TEXT_POINTS{57737};  // %num1% of %num2% points are unspent
        UiCtlGroupHeaderSetName(
            Child(CHILD_HEADER),
            m_agent ? TextEncode(TEXT_POINTS, {{TEXT_NUM1, CharCliAttribGetPointsAvail(m_agent)},
                                               {TEXT_NUM2, CharCliAttribGetTotal(m_agent)}})
                    : TextEncode(TEXT_UNKNOWN));
    }
    void OnLayout(GmDockLayout & layout) override {
        layout.Add(Child(CHILD_HEADER), GM_DOCK_TOP_ROW);
        // The list scrolls if it is higher.
        const GmDockLayout::Params remainingHeight =
            GmDockLayout::MaxHeight(layout.FreeArea().y1 - layout.FreeArea().y0);
        layout.Add(Child(CHILD_LIST), GM_DOCK_TOP_LEFT,
                   layout.IsMeasuring() ? GmDockLayout::Params() : remainingHeight);
    }

    u32 m_agent = 0;
};

// --- window

class CDeckBuilder final : public UiCtlInstance {
    enum : u32 {
        CHILD_ATTRIBUTES,
        CHILD_PROFESSION,
        CHILD_LINE,
        CHILD_LABEL,
        CHILD_POSSE,
        CHILD_AREA,
        CHILD_TEMPLATES,
    };

    void OnCreate(FrameParam param) override;
    void OnDestroy() override {
        m_agent = 0;
        FrameBroadcast(DeckBuilderAgentChanged{0});
    }
    void OnSize(const FrameMsgSize & msg) override;

    void SetAgent(u32 agent);
    void OnAgentChosen(const AgentChosen & chosen) { SetAgent(chosen.agent); }
    void OnProfessionSelected(const ListSelected & selected) {
        CharCliAgentSetSecondary(
            m_agent, static_cast<u32>(CtlDropListGetItemData(Child(CHILD_PROFESSION), selected.item)));
    }
    void RefreshProfessionList();
    template <class Event>
    void OnProfessionsChanged(const Event & event) {
        if (event.agent == m_agent) RefreshProfessionList();
    }
    void OnAgentQuery(DeckBuilderQuery & query) { query.agent = m_agent; }
    void OnDragOver(FrameMsgDragOver & drag) {  // Skills dropped on the window are removed from the bar.
        if (drag.type != GM_DRAG_SKILL || MissionCliGetMap() != MISSION_MAP_OUTPOST) return;
        if (reinterpret_cast<const GmDragSkill *>(drag.data)->slot != GM_DRAG_FROM_LIST)
            drag.result = GM_DROP_TAKE;
    }

    u32 m_agent = 0;
};

}  // namespace

void DeckBuilderProc(const FrameMsg & msg) { UiCtlInstanceProc<CDeckBuilder>(msg); }

void CDeckBuilder::OnCreate(FrameParam param) {
    constexpr TextId TEXT_PROFESSION{44161};
    constexpr u32 RELAYOUT_STYLE = FRAME_STYLE_RELAYOUT_PARENT;
    const u32 editStyles = MissionCliIsChapter5Map() ? FRAME_STYLE_HIDDEN : 0;  // Chapter 5 has fixed bars.
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
    FrameSubclass(
        FrameCreate(Id(), RELAYOUT_STYLE | editStyles, CHILD_ATTRIBUTES, UiCtlInstanceProc<CAttributes>),
        UiCtlPanelSkinProc);
    FrameCreate(Id(), RELAYOUT_STYLE | editStyles, CHILD_PROFESSION, UiCtlDropListProc);
    TmplMenuSetType(FrameCreate(Id(), RELAYOUT_STYLE | editStyles, CHILD_TEMPLATES, TmplMenuProc),
                    TEMPLATE_SKILLS);
    FrameCreate(Id(), RELAYOUT_STYLE | editStyles, CHILD_LINE, UiCtlSeparatorProc);
    const FrameId label =
        FrameCreate(Id(), RELAYOUT_STYLE | editStyles, CHILD_LABEL, CtlTextProc, TextEncode(TEXT_PROFESSION));
    CtlTextSetColor(label, UI_CREAM);
    CtlTextSetTextFlags(label, GR_FONT_SHADOW);
    FrameSetTextStyle(label, CONST_STYLE_HEADER_2);
    FrameCreate(Id(), RELAYOUT_STYLE | editStyles, CHILD_POSSE, GmPosseProc);
    FrameCreate(Id(), RELAYOUT_STYLE, CHILD_AREA, GmDeckAreaProc);
    HandleChild(CHILD_POSSE, &CDeckBuilder::OnAgentChosen);
    HandleChild(CHILD_PROFESSION, &CDeckBuilder::OnProfessionSelected);
    Handle<FrameMsgDragOver>(&CDeckBuilder::OnDragOver);

    const auto * toggle = param.As<DeckBuilderToggle>();
    const u32 requestedAgent = toggle ? toggle->agent : 0;
    if (requestedAgent) GmPosseSetAgent(Child(CHILD_POSSE), requestedAgent);
    const u32 selectedAgent = GmPosseGetAgent(Child(CHILD_POSSE));
    SetAgent(selectedAgent ? selectedAgent : requestedAgent ? requestedAgent : CharCliAgentGetControlled());
    if (!editStyles) PrefSetFlag(PREF_FLAG_POINTS_TO_SPEND, false);
    Listen<SecondaryChoicesChanged>(&CDeckBuilder::OnProfessionsChanged<SecondaryChoicesChanged>);
    Listen<ProfessionsChanged>(&CDeckBuilder::OnProfessionsChanged<ProfessionsChanged>);
    Listen<DeckBuilderQuery>(&CDeckBuilder::OnAgentQuery);
}

void CDeckBuilder::SetAgent(u32 agent) {
    // %str1%: %str2%
    constexpr TextId TEXT_TITLE{35886}, TEXT_TITLE_FIXED{78942}, TEXT_TITLE_WITH_NAME{51772};
    if (std::exchange(m_agent, agent) == agent) return;
    CtlCall(Child(CHILD_ATTRIBUTES), &CAttributes::SetAgent, agent);
    GmDeckAreaSetAgent(Child(CHILD_AREA), agent);
    TmplMenuSetAgent(Child(CHILD_TEMPLATES), agent);
    RefreshProfessionList();
    const bool isFixed = MissionCliIsChapter5Map();
    const CodedChar * title = TextEncode(isFixed ? TEXT_TITLE_FIXED : TEXT_TITLE);
    const CodedChar * name = agent && !isFixed ? CharCliAgentGetName(agent) : nullptr;
    FrameSetTitle(Id(), name ? TextEncode(TEXT_TITLE_WITH_NAME, {{TEXT_CODED1, title}, {TEXT_CODED2, name}})
                             : title);
    FrameBroadcast(DeckBuilderAgentChanged{agent});
}

static const CodedChar * FormatProfessionChoice(u32 agent, u32 primary, u32 profession) {
    constexpr TextId TEXT_BOTH{44162};  // %str1% / %str2%
    const auto formatName = [](u32 id) {
        return TextEncode(id ? ConstCharGetProfessionName(id) : TEXT_UNKNOWN);
    };
    const CodedChar * text = profession ? TextEncode(TEXT_BOTH, {{TEXT_CODED1, formatName(primary)},
                                                                 {TEXT_CODED2, formatName(profession)}})
                                        : formatName(primary);
    // Some languages have other names for female professions. Only female heroes have flags.
    const ActiveHero * hero = CharCliHeroGetByAgent(agent);
    const HeroData * heroData = hero ? CharCliHeroDataGet(hero->heroId) : nullptr;
    return heroData ? TextConcat(TextEncode(heroData->flags ? TEXT_SUBJECT_FEMALE : TEXT_SUBJECT_MALE), text)
                    : text;
}

void CDeckBuilder::RefreshProfessionList() {
    constexpr u32 ALL_PROFESSIONS = (1u << CHAR_PROFESSIONS) - 1;
    const FrameId list = Child(CHILD_PROFESSION);
    const u32 primary = CharCliAgentGetProfessionPrimary(m_agent);
    const u32 reportedSecondary = CharCliAgentGetProfessionSecondary(m_agent),
              secondary = reportedSecondary < CHAR_PROFESSIONS ? reportedSecondary : 0;
    const u32 offeredMask =
        CharCliHeroGetByAgent(m_agent) ? ALL_PROFESSIONS : CharCliAgentGetSecondaryBits(m_agent);
    CtlDropListClear(list);
    u32 listedCount = 0, selectedIndex = 0;
    for (u32 profession = 0; m_agent && profession < CHAR_PROFESSIONS; ++profession) {
        const bool isOffered = profession && profession != primary && (offeredMask >> profession & 1);
        if (profession != secondary && !isOffered) continue;
        if (profession == secondary) selectedIndex = listedCount;
        CtlDropListAddItem(list, FormatProfessionChoice(m_agent, primary, profession), profession);
        ++listedCount;
    }
    if (listedCount) CtlDropListSetSelection(list, selectedIndex);
    FrameEnable(list, listedCount > 1 && MissionCliGetMap() == MISSION_MAP_OUTPOST);
}

void CDeckBuilder::OnSize(const FrameMsgSize & msg) {
    GmDockLayout layout(msg);
    layout.Add(Child(CHILD_POSSE), GM_DOCK_TOP_ROW);
    if (FrameIsShown(Child(CHILD_LINE))) {
        layout.AddSpace(3, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_LINE), GM_DOCK_TOP_ROW);
        // One row: template menu, label, professions.
        constexpr u32 ROW_CHILDREN[] = {CHILD_TEMPLATES, CHILD_LABEL, CHILD_PROFESSION};
        constexpr f32 ROW_GAPS[] = {1, 10, 5};
        f32 height = 0, x = 0;
        for (const u32 child : ROW_CHILDREN) height = std::max(height, FrameCalcSize(Child(child)).y);
        const f32 top = layout.FreeArea().y1;
        for (u32 i = 0; i < ArrayLength(ROW_CHILDREN); ++i) {
            const Coord2f size = FrameCalcSize(Child(ROW_CHILDREN[i]));
            x += ROW_GAPS[i];
            const f32 width = ROW_CHILDREN[i] == CHILD_PROFESSION ? std::max(msg.size.x - x, 1.0f) : size.x;
            FrameSetRect(Child(ROW_CHILDREN[i]), {x, top - (height + size.y) / 2}, {width, size.y});
            x += width;
        }
        layout.AddSpace(height, FRAME_MARGIN_TOP);
    }
    if (FrameIsShown(Child(CHILD_ATTRIBUTES))) {
        constexpr f32 MIN_AREA_HEIGHT = 250, MIN_ATTRIBUTES_HEIGHT = 115;
        const f32 maxHeight =
            std::max(layout.FreeArea().y1 - layout.FreeArea().y0 - MIN_AREA_HEIGHT, MIN_ATTRIBUTES_HEIGHT);
        layout.Add(Child(CHILD_ATTRIBUTES), GM_DOCK_TOP_ROW, GmDockLayout::MaxHeight(maxHeight));
        layout.AddSpace(6, FRAME_MARGIN_TOP);
    }
    layout.Add(Child(CHILD_AREA), GM_DOCK_FILL);
}
