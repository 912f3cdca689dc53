#include "qv/ui/game/party/ptroster.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/party/ptrows.h"
#include "qv/ui/uiapi.h"
#include <utility>
#include <vector>

namespace {

enum Group : u32 {  // also child codes, from the top
    GROUP_PLAYERS,
    GROUP_HENCHMEN,
    GROUP_INVITES_IN,
    GROUP_PETS,
    GROUP_ALLIES,
    GROUP_MINIONS,
    GROUP_SPIRITS,
    GROUP_INVITES_OUT,
    GROUPS,
    CHILD_NAME,
};
struct GroupRow {
    FrameProc row;
    PtMemberType type = PT_MEMBER_NONE;  // of what can be chosen there
    TextId name = TEXT_NONE;             // above it, while there is anybody
};
constexpr GroupRow ROWS[GROUPS] = {
    {PtPlayerProc, PT_MEMBER_PLAYER},
    {PtHenchmanProc, PT_MEMBER_HENCHMAN},
    {PtPartyEntryProc, PT_MEMBER_INVITE_IN},
    {PtTeamAgentProc, PT_MEMBER_NONE, TextId{51862}},
    {PtTeamAgentProc, PT_MEMBER_NONE, TextId{56559}},
    {PtTeamAgentProc, PT_MEMBER_NONE, TextId{88052}},
    {PtTeamAgentProc, PT_MEMBER_NONE, TextId{94075}},
    {PtPartyEntryProc, PT_MEMBER_INVITE_OUT},
};

class CRoster final : public GmDockPanel {
public:
    PtMemberSelection Selection() const { return m_selection; }
    bool TakeChanged() {
        const f32 height = FrameCalcSize(Id(), {0, 0}).y;
        return std::exchange(m_height, height) != height;
    }

private:
    void OnCreate(FrameParam param) override;
    void MakeParty();
    void MakeGroup(Group group);
    void FillInvites(Group group, const u32 * (*get)(u32 * count));

    // --- rows
    FrameId List(u32 group) const {
        return ROWS[group].name == TEXT_NONE || !Child(group) ? Child(group) : GmGroupGetList(Child(group));
    }
    FrameId Row(u32 group, u32 id) const {
        return List(group) ? CtlFrameListGetItemFrameId(List(group), id) : FRAME_NONE;
    }
    void Add(Group group, u32 id);
    void Remove(Group group, u32 id);
    void AfterChange(u32 group);
    Group GroupOf(u32 teamAgent) const;  // GROUPS: it is not shown

    // --- the chosen one
    bool IsSelected(PtMemberType type, u32 id) const {
        return m_selection.memberType == type && m_selection.id == id;
    }
    void Tell(const PtMemberSelection & selection);
    void Select(const PtMemberSelection & selection);
    void Deselect() { Select({m_selection.memberType, false, m_selection.id}); }
    void SelectNextInvite();

    // --- what happens to the party
    void OnPlayer(const PartyPlayerAdded & it) { OnAdded(it.party, GROUP_PLAYERS, it.player->player); }
    void OnPlayerGone(const PartyPlayerRemoved & it) { OnRemoved(it.party, GROUP_PLAYERS, it.player); }
    void OnHenchman(const HenchmanAdded & it) { OnAdded(it.party, GROUP_HENCHMEN, it.henchman->agent); }
    void OnHenchmanGone(const HenchmanRemoved & it) { OnRemoved(it.party, GROUP_HENCHMEN, it.agent); }
    void OnHenchmenCleared(const HenchmenCleared & it);
    void OnInvited(const PartyInvited & it) {
        constexpr u32 SOUND_ASKED = 134899;
        UiPlaySound(SOUND_ASKED);
        AddInvite(GROUP_INVITES_IN, it.party), SelectFirstInvite();
    }
    void OnInviteSent(const PartyInviteSent & it) { AddInvite(GROUP_INVITES_OUT, it.party); }
    void AddInvite(Group group, u32 party) {
        Add(group, party);
        if (PtIsMember(party, AvSelectGetTarget()))  // the next button means whom he has chosen
            Select({ROWS[group].type, true, party});
    }
    void OnInviteGone(const PartyInviteRemoved & it) {
        Remove(it.kind % 2 ? GROUP_INVITES_OUT : GROUP_INVITES_IN, it.party);
    }
    void OnTeamAgent(const TeamAgentAdded & it) { OnAdded(it.party, GroupOf(it.agent), it.agent); }
    void OnTeamAgentGone(const TeamAgentRemoved & it) {  // what it was may be unknown by now
        for (const Group group : {GROUP_PETS, GROUP_ALLIES, GROUP_MINIONS, GROUP_SPIRITS})
            OnRemoved(it.party, group, it.agent);
    }
    void OnAdded(u32 party, Group group, u32 id) {
        if (party == m_party && group < GROUPS) Add(group, id);
    }
    void OnRemoved(u32 party, Group group, u32 id) {
        if (party == m_party) Remove(group, id);
    }
    void SelectFirstInvite() {
        if (m_selection.memberType == PT_MEMBER_NONE) SelectNextInvite();
    }

    void OnNotify(const FrameNotifyMsg & notify) override;

    void Place(GmDockLayout & place) override;
    void OnMeasure(FrameMsgMeasure & msg) override {
        GmDockPanel::OnMeasure(msg);
        msg.size.x = msg.limit.x;
    }

    u32 m_party = 0;
    PtMemberSelection m_selection;
    f32 m_height = 0;         // that it needed when it was asked last
    bool m_isFilled = false;  // as it was told last
};

}  // namespace

// --- life -----------------------------------------------------------------------------------------------

void CRoster::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<u32>())) return;
    m_party = *param.As<u32>();
    const bool isOutpost = MissionCliGetMap() == MISSION_MAP_OUTPOST;
    if (FrameTestStyles(Id(), PT_ROSTER_INCOMING_INVITES)) {
        MakeGroup(GROUP_INVITES_IN);
        Listen<PartyInvited>(&CRoster::OnInvited);
        Listen<PartyInviteRemoved>(&CRoster::OnInviteGone);
        FillInvites(GROUP_INVITES_IN, PartyCliGetInvitesIn);
        return SelectNextInvite();
    }
    Listen<TeamAgentAdded>(&CRoster::OnTeamAgent);
    Listen<TeamAgentRemoved>(&CRoster::OnTeamAgentGone);
    if (FrameTestStyles(Id(), PT_ROSTER_MINIONS)) {
        MakeGroup(GROUP_MINIONS);
        MakeGroup(GROUP_SPIRITS);
    } else {
        MakeParty();
    }
    if (isOutpost && !m_party && !FrameTestStyles(Id(), PT_ROSTER_MINIONS)) {
        MakeGroup(GROUP_INVITES_OUT);
        Listen<PartyInviteSent>(&CRoster::OnInviteSent);
        Listen<PartyInviteRemoved>(&CRoster::OnInviteGone);
        FillInvites(GROUP_INVITES_OUT, PartyCliGetInvitesOut);
    }
    for (u32 i = 0; const u32 agent = PartyCliGetTeamAgent(m_party, i); ++i)
        OnAdded(m_party, GroupOf(agent), agent);
}

void CRoster::MakeParty() {
    constexpr f32 PALE = 0.7f;
    if (FrameTestStyles(Id(), PT_ROSTER_NAME)) {
        const FrameId name =
            FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME, CtlTextMlProc, PtGetTeamPartyName(m_party));
        if (FrameTestStyles(Id(), PT_ROSTER_OTHER_BARS)) FrameSetOpacity(name, PALE);
    }
    for (const Group group : {GROUP_PLAYERS, GROUP_HENCHMEN, GROUP_PETS, GROUP_ALLIES}) MakeGroup(group);
    Listen<PartyPlayerAdded>(&CRoster::OnPlayer);
    Listen<PartyPlayerRemoved>(&CRoster::OnPlayerGone);
    Listen<HenchmanAdded>(&CRoster::OnHenchman);
    Listen<HenchmanRemoved>(&CRoster::OnHenchmanGone);
    Listen<HenchmenCleared>(&CRoster::OnHenchmenCleared);
    for (u32 i = 0; const PartyPlayer * const player = PartyCliGetPlayer(m_party, i); ++i)
        Add(GROUP_PLAYERS, player->player);
    for (u32 i = 0; const PartyHenchman * const henchman = PartyCliGetHenchman(m_party, i); ++i)
        Add(GROUP_HENCHMEN, henchman->agent);
}

void CRoster::MakeGroup(Group group) {
    const TextId name = ROWS[group].name;
    if (name == TEXT_NONE) {
        FrameCreate(Id(), FRAME_STYLE_SIZED, group, CtlFrameListProc);
        return;
    }
    const GmGroup header = {TextEncode(name)};
    FrameCreate(Id(), GM_GROUP_FLUSH | GM_GROUP_TOGGLE_BY_ARROW | FRAME_STYLE_HIDDEN, group, GmGroupProc,
                &header);
}

void CRoster::FillInvites(Group group, const u32 * (*get)(u32 * count)) {
    u32 count = 0;
    const u32 * const invites = get(&count);
    const std::vector<u32> parties(invites, invites + count);
    for (const u32 party : parties) Add(group, party);
}

// --- rows -----------------------------------------------------------------------------------------------

void CRoster::Add(Group group, u32 id) {
    const FrameId list = List(group);
    if (!list || Row(group, id)) return;
    const PtRow row = {m_party, id};
    const u32 styles = group == GROUP_INVITES_IN    ? PT_ENTRY_INVITES
                       : group == GROUP_INVITES_OUT ? 0
                                                    : FrameTestStyles(Id(), PT_ROW_STYLES);
    CtlFrameListAddItem(list, styles, id, ROWS[group].row, &row);
    if (!IsDestroyed()) AfterChange(group);
}

void CRoster::Remove(Group group, u32 id) {
    if (!Row(group, id)) return;
    if (ROWS[group].type && IsSelected(ROWS[group].type, id)) {
        SelectNextInvite();
        if (IsDestroyed()) return;
        if (IsSelected(ROWS[group].type, id)) Deselect();
    }
    if (u32 owner = 0; group == GROUP_PLAYERS && m_selection.memberType == PT_MEMBER_HERO) {
        PtSplitHeroSelectionId(m_selection.id, &owner, nullptr);
        if (owner == id) Deselect();
    }
    if (IsDestroyed() || !Row(group, id)) return;
    CtlFrameListRemoveItem(List(group), id);
    AfterChange(group);
}

void CRoster::AfterChange(u32 group) {
    if (ROWS[group].name != TEXT_NONE) FrameShow(Child(group), !CtlFrameListIsEmpty(List(group)));
    FrameRelayout(Id());
    bool isFilled = false;
    for (u32 each = 0; each < GROUPS; ++each)
        isFilled |= ROWS[each].type && List(each) && !CtlFrameListIsEmpty(List(each));
    if (std::exchange(m_isFilled, isFilled) != isFilled) Notify(PtRosterFilled{isFilled});
}

Group CRoster::GroupOf(u32 teamAgent) const {
    constexpr u32 IS_FOR_OBSERVERS = 0x400, IS_SPIRIT = 0x4000;
    const CharClass * const data = CharCliAgentGetClassData(teamAgent);
    const u32 flags = data ? data->flags : 0;
    if (FrameTestStyles(Id(), PT_ROSTER_FEWER_AGENTS) && !(flags & IS_FOR_OBSERVERS)) return GROUPS;
    return CharCliPetGet(teamAgent)    ? GROUP_PETS
           : flags & IS_SPIRIT         ? GROUP_SPIRITS
           : flags & CHAR_CLASS_MINION ? GROUP_MINIONS
                                       : GROUP_ALLIES;
}

void CRoster::OnHenchmenCleared(const HenchmenCleared & it) {
    if (it.party != m_party) return;
    if (m_selection.memberType == PT_MEMBER_HENCHMAN) Deselect();
    if (IsDestroyed()) return;
    CtlFrameListClear(List(GROUP_HENCHMEN));
    AfterChange(GROUP_HENCHMEN);
}

// --- the chosen one -------------------------------------------------------------------------------------

void CRoster::Tell(const PtMemberSelection & selection) {
    u32 group = 0, id = selection.id;
    if (selection.memberType == PT_MEMBER_HERO)
        PtSplitHeroSelectionId(selection.id, &id, nullptr);  // his player's row knows him
    else
        while (group < GROUPS && ROWS[group].type != selection.memberType) ++group;
    if (const FrameId row = group < GROUPS ? Row(group, id) : FRAME_NONE) FrameSend(row, PtSelect{selection});
}

void CRoster::Select(const PtMemberSelection & selection) {
    const bool isChosen = IsSelected(selection.memberType, selection.id);
    if (!selection.isSelected && !isChosen) return;
    if (!selection.isSelected || !isChosen) {  // his row knows it already, and would say so again
        PtMemberSelection previous =
            std::exchange(m_selection, selection.isSelected ? selection : PtMemberSelection{});
        previous.isSelected = false;
        if (previous.memberType) Tell(previous);
        if (!IsDestroyed() && m_selection.memberType) Tell(m_selection);
        if (IsDestroyed()) return;
    }
    Notify(PtMemberSelection(m_selection));
}

// The one behind the chosen one, else the one before it; the first when none is chosen.
void CRoster::SelectNextInvite() {
    const FrameId list = List(GROUP_INVITES_IN);
    if (!list) return;
    CtlFrameListItem next;
    if (m_selection.memberType == PT_MEMBER_INVITE_IN) {
        next = CtlFrameListGetItem(list, CTLFRAMELIST_AFTER, m_selection.id);
        if (!next.frame) next = CtlFrameListGetItem(list, CTLFRAMELIST_BEFORE, m_selection.id);
    } else {
        next = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST);
    }
    if (next.frame) Select({PT_MEMBER_INVITE_IN, true, next.code});
}

// --- what its parts say ---------------------------------------------------------------------------------

void CRoster::OnNotify(const FrameNotifyMsg & notify) {
    if (const auto * item = notify.As<ItemNotified>())
        if (const auto * selection = item->what.As<PtMemberSelection>()) Select(*selection);
    const auto * row = notify.As<RowNotified>();
    if (!row || !row->what.Is<PtPetFound>() || row->group != GROUP_ALLIES) return;
    const u32 agent = row->row;
    Remove(GROUP_ALLIES, agent);
    Add(GROUP_PETS, agent);
}

void CRoster::Place(GmDockLayout & place) {
    constexpr f32 BELOW_NAME = 2;
    if (Child(CHILD_NAME)) {
        place.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        place.AddSpace(BELOW_NAME, FRAME_MARGIN_TOP);
    }
    for (u32 group = 0; group < GROUPS; ++group) place.Add(Child(group), GM_DOCK_TOP_ROW);
}

void PtRosterProc(const FrameMsg & msg) { UiCtlInstanceProc<CRoster>(msg); }
PtMemberSelection PtRosterGetSelection(FrameId roster) { return CtlCall(roster, &CRoster::Selection); }
bool PtRosterTakeChanged(FrameId roster) { return CtlCall(roster, &CRoster::TakeChanged); }
