// Whom a player can take along besides others: his heroes, and those who offer themselves in this town.
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/const/constchar.h"
#include "qv/party/pycli.h"
#include "qv/party/pyclisearch.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/agent/gmagentname.h"
#include "qv/ui/game/controls/gmgrouplist.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/party/ptrows.h"
#include "qv/ui/game/partysearch/pssearch.h"
#include <type_traits>

namespace {

struct Heroes {  // known by their numbers
    static const CodedChar * Name(u32 id) {
        const HeroData * const data = CharCliHeroDataGet(id);
        if (!data) return nullptr;
        return PtMemberLine(GmAgentProfessionText(data->primary, data->secondary, data->level),
                            data->hasName ? GmEscapeMarkup(data->name)
                                          : TextEncode(ConstHeroGet(id).nameText));
    }
    static bool IsWithUs(u32 id) {
        const HeroData * const data = CharCliHeroDataGet(id);
        return data && data->agent;
    }
    template <class Proc>
    static void ForEach(Proc proc) {  // those of one profession together
        for (u32 profession = PROFESSION_NONE + 1; profession < CHAR_PROFESSIONS; ++profession) {
            u32 cursor = 0;
            while (const HeroData * const hero = CharCliHeroPoolEnum(&cursor))
                if (hero->primary == profession) proc(hero->hero);
        }
    }
};

struct Henchmen {  // by their agents
    static const CodedChar * Name(u32 id) {
        return PtMemberLine(GmAgentGetProfessionText(id, true), CharCliAgentGetName(id));
    }
    static bool IsWithUs(u32 id) { return PartyCliFindHenchman(0, id, nullptr); }
    template <class Proc>
    static void ForEach(Proc proc) {
        u32 cursor = 0;
        while (const u32 agent = CharCliHenchmanEnum(&cursor)) proc(agent);
    }
};

template <class People>
class CPerson final : public GmRow {  // createParam: const u32 *
public:
    void Show();  // also when he has come along, or no longer does, or has another level

private:
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_WITH_US,
    };
    static constexpr f32 HEIGHT = 24;

    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_WITH_US{57760};
        GmRow::OnCreate(param);
        if (!VERIFY(param.Is<u32>())) return;
        m_id = *param.As<u32>();
        FrameCreate(Id(), 0, CHILD_NAME, CtlTextMlProc);
        FrameCreate(Id(), 0, CHILD_WITH_US, CtlTextMlProc, TextEncode(TEXT_WITH_US));
        for (const u32 child : {CHILD_NAME, CHILD_WITH_US}) FrameIgnoreMouse(Child(child));
        Show();
    }
    void OnSelected(bool) override { Show(); }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {msg.limit.x, HEIGHT}; }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout place(msg);
        place.AddSpace(4, FRAME_MARGIN_LEFT);
        place.AddSpace(4, FRAME_MARGIN_RIGHT);
        place.Add(Child(CHILD_WITH_US), GM_DOCK_RIGHT);
        place.Add(Child(CHILD_NAME), FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_CENTRE);
    }

    u32 m_id = 0;
};

template <class People>
void CPerson<People>::Show() {
    constexpr u32 NAME[2][2] = {{UI_OFF_WHITE, UI_CREAM}, {UI_GREY, 0xFFB4B4B4}};
    const bool isWithUs = People::IsWithUs(m_id);
    CtlTextMlSetCodedText(Child(CHILD_NAME), People::Name(m_id));
    CtlTextMlSetColor(Child(CHILD_NAME), NAME[isWithUs][IsSelected()]);
    CtlTextMlSetColor(Child(CHILD_WITH_US), NAME[true][IsSelected()]);
    FrameShow(Child(CHILD_WITH_US), isWithUs);
    FrameInvalidateLayout(Id());
}

template <class People>
class CPeople final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_LIST
    };

    void OnCreate(FrameParam) override {
        const CtlViewPage PAGE = {CTLFRAMELIST_STYLE_KEEP_SELECTION | CTLFRAMELIST_STYLE_AUTO_SELECT,
                                  CtlFrameListSelProc};
        const FrameId view = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | CTLVIEW_STYLE_SCROLL_RIGHT,
                                         CHILD_LIST, UiCtlViewProc, &PAGE);
        FrameSubclass(view, UiCtlPanelSkinProc);
        People::ForEach([this](u32 id) { Add(id); });
        HandleChild(CHILD_LIST, &CPeople::OnActed);
        HandleChild(CHILD_LIST, &CPeople::OnSelected);
        HandleChild<ListDeselected>(CHILD_LIST, &CPeople::OnDeselected);
        Handle<PsGetSelection>(&CPeople::TellSelection);
        Listen<OwnPartyChanged>(&CPeople::RefreshAll);
        if constexpr (std::is_same_v<People, Heroes>) {
            Listen<HeroAddedToPool>(&CPeople::OnHero);
            Listen<HeroActivated>(&CPeople::RefreshAll);
            Listen<HeroDeactivated>(&CPeople::RefreshAll);
            Listen<HeroAppearanceChanged>(&CPeople::RefreshAll);
        } else {
            Listen<HenchmanOffered>(&CPeople::OnOffered);
            Listen<HenchmanWithdrawn>(&CPeople::OnWithdrawn);
            Listen<HenchmanAdded>(&CPeople::RefreshAll);
            Listen<HenchmanRemoved>(&CPeople::RefreshAll);
            Listen<HenchmenCleared>(&CPeople::RefreshAll);
            Listen<AgentLevelChanged>(&CPeople::RefreshAll);
        }
    }
    void Add(u32 id) {
        if (!CtlFrameListGetItemFrameId(Child(CHILD_LIST), id))
            CtlFrameListAddItem(Child(CHILD_LIST), 0, id, UiCtlInstanceProc<CPerson<People>>, &id);
    }
    void OnHero(const HeroAddedToPool & joined) { Add(joined.hero->hero); }
    void OnOffered(const HenchmanOffered & offered) { Add(offered.agent); }
    void OnWithdrawn(const HenchmanWithdrawn & gone) {
        CtlFrameListRemoveItem(Child(CHILD_LIST), gone.agent);
    }
    void RefreshAll() {
        const FrameId list = Child(CHILD_LIST);
        for (CtlFrameListItem item = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST); item.frame;
             item = CtlFrameListGetItem(list, CTLFRAMELIST_AFTER, item.code))
            CtlCall(item.frame, &CPerson<People>::Show);
    }

    void TellSelection(PsGetSelection & ask) {
        if (!CtlFrameListGetSelection(Child(CHILD_LIST), &ask.selection)) ask.selection = 0;
    }
    void OnActed(const ListActivated & acted) { Notify(acted); }
    void OnSelected(const ListSelected & selected) { Notify(selected); }
    void OnDeselected() { Notify(ListSelected{0}); }
};

}  // namespace

void PsHeroesProc(const FrameMsg & msg) { UiCtlInstanceProc<CPeople<Heroes>>(msg); }
void PsHenchmenProc(const FrameMsg & msg) { UiCtlInstanceProc<CPeople<Henchmen>>(msg); }
