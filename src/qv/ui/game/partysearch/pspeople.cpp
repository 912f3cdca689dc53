// Two pages of the party search: the player's heroes, and the henchmen in this outpost.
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
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmgrouplist.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/party/ptrows.h"
#include "qv/ui/game/partysearch/pssearch.h"
#include <type_traits>

namespace {

// Tells the row and page templates below how to list, name and check heroes, with the hero id as
// the row's id. Henchmen offers the same three static functions, so a changed signature has to be
// changed in both.
struct Heroes {
    static const CodedChar * FormatName(u32 heroId) {
        const HeroData * const heroData = CharCliHeroDataGet(heroId);
        if (!heroData) return nullptr;
        // A hero with a name of its own has that name escaped, because the row's CtlTextMl would
        // otherwise read markup characters in it. The others take the constant name text for their
        // id.
        return PtFormatMember(
            GmAgentFormatProfessions(heroData->primary, heroData->secondary, heroData->level),
            heroData->hasName ? GmEscapeMarkup(heroData->name) : TextEncode(ConstHeroGet(heroId).nameText));
    }
    static bool IsInParty(u32 heroId) {
        const HeroData * const heroData = CharCliHeroDataGet(heroId);
        // A non-zero agent counts as being in the party. CSearch::GetHeroCommands uses the same
        // test, so the row's label and the buttons agree.
        return heroData && heroData->agent;
    }
    template <class Proc>
    static void ForEachPerson(Proc proc) {  // grouped by profession
        // Runs through the whole pool once per profession with a fresh cursor, so heroes keep
        // their pool order inside a group. A hero whose primary is PROFESSION_NONE gets no row
        // from this loop.
        for (u32 profession = PROFESSION_NONE + 1; profession < CHAR_PROFESSIONS; ++profession) {
            u32 cursor = 0;
            while (const HeroData * const hero = CharCliHeroPoolEnum(&cursor))
                if (hero->primary == profession) proc(hero->heroId);
        }
    }
};

// Here the row id is an agent. The enumeration ends at agent 0, which leaves 0 free to mean "no
// selection" in CPeople.
struct Henchmen {
    static const CodedChar * FormatName(u32 agent) {
        return PtFormatMember(GmAgentGetProfessionText(agent), CharCliAgentGetName(agent));
    }
    static bool IsInParty(u32 agent) { return PartyCliFindHenchman(OWN_PARTY, agent, nullptr); }
    template <class Proc>
    static void ForEachPerson(Proc proc) {
        u32 cursor = 0;
        while (const u32 agent = CharCliHenchmanEnum(&cursor)) proc(agent);
    }
};

template <class People>
class CPersonRow final : public GmRow {  // createParam: const u32 *
public:
    void Refresh();

private:
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_IN_PARTY,
    };
    static constexpr f32 HEIGHT = 24;

    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_IN_PARTY{57760};
        GmRow::OnCreate(param);
        if (!VERIFY(param.Is<u32>())) return;
        // AddRow passes the address of its own parameter, which is gone once it returns, so the
        // row keeps the value and not the pointer.
        m_id = *param.As<u32>();
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_NAME, CtlTextMlProc);
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_IN_PARTY, CtlTextMlProc, TextEncode(TEXT_IN_PARTY));
        // Keeps the two texts from taking clicks that are meant to select or activate the row.
        for (const u32 child : {CHILD_NAME, CHILD_IN_PARTY}) FrameIgnoreMouse(Child(child));
        Refresh();
    }
    void OnSelected(bool) override { Refresh(); }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {msg.limit.x, HEIGHT}; }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 PADDING = 4;
        GmDockLayout layout(msg);
        layout.AddSpace(PADDING, FRAME_MARGIN_LEFT);
        layout.AddSpace(PADDING, FRAME_MARGIN_RIGHT);
        // The label is docked before the name, so it takes its width from the right and the name
        // fills what is left.
        layout.Add(Child(CHILD_IN_PARTY), GM_DOCK_RIGHT);
        layout.Add(Child(CHILD_NAME), FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_CENTRE);
    }

    u32 m_id = 0;
};

// Reads everything again by m_id, so the same call serves creation, selection changes and party
// events, and no copied state can go stale.
template <class People>
void CPersonRow<People>::Refresh() {
    constexpr u32 LIGHT_GREY = 0xFFB4B4B4;
    // [isInParty][isSelected]
    constexpr u32 COLORS[2][2] = {{UI_OFF_WHITE, UI_CREAM}, {UI_GREY, LIGHT_GREY}};
    const bool isInParty = People::IsInParty(m_id);
    CtlTextMlSetCodedText(Child(CHILD_NAME), People::FormatName(m_id));
    // For example, a selected person already in the party gets COLORS[1][1], light grey, and an
    // unselected one outside it gets COLORS[0][0], off-white.
    CtlTextMlSetColor(Child(CHILD_NAME), COLORS[isInParty][IsSelected()]);
    // The label is shown just for party members, so its colour comes from that row of the table
    // whatever isInParty is.
    CtlTextMlSetColor(Child(CHILD_IN_PARTY), COLORS[true][IsSelected()]);
    FrameShow(Child(CHILD_IN_PARTY), isInParty);
    // Showing or hiding the label changes the width left for the name.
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
        People::ForEachPerson([this](u32 id) { AddRow(id); });
        HandleChild(CHILD_LIST, &CPeople::OnActivated);
        HandleChild(CHILD_LIST, &CPeople::OnSelected);
        HandleChild<ListDeselected>(CHILD_LIST, &CPeople::OnDeselected);
        Handle<PsSelectionQuery>(&CPeople::OnSelectionQuery);
        Listen<OwnPartyChanged>(&CPeople::RefreshAllRows);
        // Heroes gain rows but lose none while the page is open. Henchmen can also be withdrawn,
        // so their branch removes rows too.
        if constexpr (std::is_same_v<People, Heroes>) {
            Listen<HeroAddedToPool>(&CPeople::OnHeroAdded);
            Listen<HeroActivated>(&CPeople::RefreshAllRows);
            Listen<HeroDeactivated>(&CPeople::RefreshAllRows);
            Listen<HeroAppearanceChanged>(&CPeople::RefreshAllRows);
        } else {
            Listen<HenchmanOffered>(&CPeople::OnHenchmanOffered);
            Listen<HenchmanWithdrawn>(&CPeople::OnHenchmanWithdrawn);
            Listen<HenchmanAdded>(&CPeople::RefreshAllRows);
            Listen<HenchmanRemoved>(&CPeople::RefreshAllRows);
            Listen<HenchmenCleared>(&CPeople::RefreshAllRows);
            Listen<AgentLevelChanged>(&CPeople::RefreshAllRows);
        }
    }
    void AddRow(u32 id) {
        // Rows are keyed by id, so a person who is announced again keeps the existing row instead
        // of getting a second one.
        if (!CtlFrameListGetItemFrameId(Child(CHILD_LIST), id))
            CtlFrameListAddItem(Child(CHILD_LIST), FRAME_STYLE_NONE, id,
                                UiCtlInstanceProc<CPersonRow<People>>, &id);
    }
    void OnHeroAdded(const HeroAddedToPool & joined) { AddRow(joined.hero->heroId); }
    void OnHenchmanOffered(const HenchmanOffered & offered) { AddRow(offered.agent); }
    void OnHenchmanWithdrawn(const HenchmanWithdrawn & withdrawn) {
        CtlFrameListRemoveItem(Child(CHILD_LIST), withdrawn.agent);
    }
    void RefreshAllRows() {
        const FrameId list = Child(CHILD_LIST);
        // Each step looks up the item after the current code, which works because Refresh adds and
        // removes no rows. An empty list ends the loop at once.
        for (CtlFrameListItem item = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST); item.frame;
             item = CtlFrameListGetItem(list, CTLFRAMELIST_AFTER, item.code))
            CtlCall(item.frame, &CPersonRow<People>::Refresh);
    }

    void OnSelectionQuery(PsSelectionQuery & query) {
        // CSearch reads 0 as "nothing selected", so a failed lookup has to write it explicitly.
        if (!CtlFrameListGetSelection(Child(CHILD_LIST), &query.selection)) query.selection = 0;
    }
    void OnActivated(const ListActivated & activated) { Notify(activated); }
    void OnSelected(const ListSelected & selected) { Notify(selected); }
    // Turned into a selection of 0, so that the window's one ListSelected check also updates the
    // buttons when a selection is lost.
    void OnDeselected() { Notify(ListSelected{0}); }
};

}  // namespace

void PsHeroesProc(const FrameMsg & msg) { UiCtlInstanceProc<CPeople<Heroes>>(msg); }
void PsHenchmenProc(const FrameMsg & msg) { UiCtlInstanceProc<CPeople<Henchmen>>(msg); }
