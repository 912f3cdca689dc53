#include "qv/ui/game/party/ptroster.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/game/party/ptrows.h"
#include <utility>
#include <vector>

namespace {

enum Group : u32 {  // from top to bottom; also child codes
    GROUP_PLAYERS,
    GROUP_HENCHMEN,
    GROUP_INCOMING_INVITES,
    GROUP_PETS,
    GROUP_ALLIES,
    GROUP_MINIONS,
    GROUP_SPIRITS,
    GROUP_OUTGOING_INVITES,
    GROUPS,
    CHILD_NAME,
};
struct GroupInfo {
    FrameProc rowProc;
    PtMemberType memberType = PT_MEMBER_NONE;  // PT_MEMBER_NONE: rows cannot be selected
    TextId name = TEXT_NONE;                   // heading
};
constexpr GroupInfo GROUP_INFOS[GROUPS] = {
    {PtPlayerProc, PT_MEMBER_PLAYER},
    {PtHenchmanProc, PT_MEMBER_HENCHMAN},
    {PtPartyEntryProc, PT_MEMBER_INCOMING_INVITE},
    {PtTeamAgentProc, PT_MEMBER_NONE, TextId{51862}},
    {PtTeamAgentProc, PT_MEMBER_NONE, TextId{56559}},
    {PtTeamAgentProc, PT_MEMBER_NONE, TextId{88052}},
    {PtTeamAgentProc, PT_MEMBER_NONE, TextId{94075}},
    {PtPartyEntryProc, PT_MEMBER_OUTGOING_INVITE},
};

class CRoster final : public GmDockPanel {
public:
    PtMemberSelection GetSelection() const { return m_selection; }
    bool UpdateHeight() {
        const f32 height = FrameCalcSize(Id()).y;
        return std::exchange(m_height, height) != height;
    }

private:
    void OnCreate(FrameParam param) override;
    void CreatePartyGroups();
    void CreateGroup(Group group);
    void AddInviteRows(Group group, const u32 * (*get)(u32 * count));

    // --- rows
    FrameId GetList(u32 group) const {
        return GROUP_INFOS[group].name == TEXT_NONE || !Child(group) ? Child(group)
                                                                     : GmGroupGetList(Child(group));
    }
    FrameId FindRow(u32 group, u32 id) const {
        return GetList(group) ? CtlFrameListGetItemFrameId(GetList(group), id) : FRAME_NONE;
    }
    void AddRow(Group group, u32 id);
    void RemoveRow(Group group, u32 id);
    void OnGroupChanged(u32 group);
    Group GetTeamAgentGroup(u32 teamAgent) const;  // GROUPS: not shown

    // --- selection
    bool IsSelected(PtMemberType memberType, u32 id) const {
        return m_selection.memberType == memberType && m_selection.id == id;
    }
    void SendSelectionToRow(const PtMemberSelection & selection);
    void UpdateSelection(const PtMemberSelection & selection);
    void ClearSelection() {
        UpdateSelection({.memberType = m_selection.memberType, .isSelected = false, .id = m_selection.id});
    }
    void SelectNextInvite();

    // --- party events
    void OnPlayerAdded(const PartyPlayerAdded & event) {
        OnMemberAdded(event.party, GROUP_PLAYERS, event.player->player);
    }
    void OnPlayerRemoved(const PartyPlayerRemoved & event) {
        OnMemberRemoved(event.party, GROUP_PLAYERS, event.player);
    }
    void OnHenchmanAdded(const HenchmanAdded & event) {
        OnMemberAdded(event.party, GROUP_HENCHMEN, event.henchman->agent);
    }
    void OnHenchmanRemoved(const HenchmanRemoved & event) {
        OnMemberRemoved(event.party, GROUP_HENCHMEN, event.agent);
    }
    void OnHenchmenCleared(const HenchmenCleared & event);
    void OnInvited(const PartyInvited & event) {
        AddInvite(GROUP_INCOMING_INVITES, event.party), SelectFirstInvite();
    }
    void OnInviteSent(const PartyInviteSent & event) { AddInvite(GROUP_OUTGOING_INVITES, event.party); }
    void AddInvite(Group group, u32 party) {
        AddRow(group, party);
        if (PtIsMember(party, AvSelectGetTarget()))  // the buttons then act on the current target
            UpdateSelection({.memberType = GROUP_INFOS[group].memberType, .isSelected = true, .id = party});
    }
    void OnInviteRemoved(const PartyInviteRemoved & event) {
        RemoveRow(event.kind % 2 ? GROUP_OUTGOING_INVITES : GROUP_INCOMING_INVITES, event.party);
    }
    void OnTeamAgentAdded(const TeamAgentAdded & event) {
        OnMemberAdded(event.party, GetTeamAgentGroup(event.agent), event.agent);
    }
    void OnTeamAgentRemoved(const TeamAgentRemoved & event) {  // its group can no longer be determined
        for (const Group group : {GROUP_PETS, GROUP_ALLIES, GROUP_MINIONS, GROUP_SPIRITS})
            OnMemberRemoved(event.party, group, event.agent);
    }
    void OnMemberAdded(u32 party, Group group, u32 id) {
        if (party == m_party && group < GROUPS) AddRow(group, id);
    }
    void OnMemberRemoved(u32 party, Group group, u32 id) {
        if (party == m_party) RemoveRow(group, id);
    }
    void SelectFirstInvite() {
        if (m_selection.memberType == PT_MEMBER_NONE) SelectNextInvite();
    }

    void OnNotify(const FrameNotifyMsg & notify) override;

    void OnLayout(GmDockLayout & layout) override;
    void OnMeasure(FrameMsgMeasure & msg) override {
        GmDockPanel::OnMeasure(msg);
        msg.size.x = msg.limit.x;
    }

    u32 m_party = 0;
    PtMemberSelection m_selection;
    f32 m_height = 0;         // at the last call of UpdateHeight
    bool m_isFilled = false;  // as last sent with PtRosterFilled
};

}  // namespace

// --- creation -------------------------------------------------------------------------------------------

void CRoster::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<u32>())) return;
    m_party = *param.As<u32>();
    const bool isOutpost = MissionCliGetMap() == MISSION_MAP_OUTPOST;
    if (FrameTestStyles(Id(), PT_ROSTER_INCOMING_INVITES)) {
        CreateGroup(GROUP_INCOMING_INVITES);
        Listen<PartyInvited>(&CRoster::OnInvited);
        Listen<PartyInviteRemoved>(&CRoster::OnInviteRemoved);
        AddInviteRows(GROUP_INCOMING_INVITES, PartyCliGetInvitesIn);
        return SelectNextInvite();
    }
    Listen<TeamAgentAdded>(&CRoster::OnTeamAgentAdded);
    Listen<TeamAgentRemoved>(&CRoster::OnTeamAgentRemoved);
    if (FrameTestStyles(Id(), PT_ROSTER_MINIONS)) {
        CreateGroup(GROUP_MINIONS);
        CreateGroup(GROUP_SPIRITS);
    } else {
        CreatePartyGroups();
    }
    if (isOutpost && !m_party && !FrameTestStyles(Id(), PT_ROSTER_MINIONS)) {
        CreateGroup(GROUP_OUTGOING_INVITES);
        Listen<PartyInviteSent>(&CRoster::OnInviteSent);
        Listen<PartyInviteRemoved>(&CRoster::OnInviteRemoved);
        AddInviteRows(GROUP_OUTGOING_INVITES, PartyCliGetInvitesOut);
    }
    for (u32 i = 0; const u32 agent = PartyCliGetTeamAgent(m_party, i); ++i)
        OnMemberAdded(m_party, GetTeamAgentGroup(agent), agent);
}

void CRoster::CreatePartyGroups() {
    constexpr f32 DIMMED_OPACITY = 0.7f;
    if (FrameTestStyles(Id(), PT_ROSTER_NAME)) {
        const FrameId name =
            FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME, CtlTextMlProc, PtGetTeamPartyName(m_party));
        if (FrameTestStyles(Id(), PT_ROSTER_OTHER_BARS)) FrameSetOpacity(name, DIMMED_OPACITY);
    }
    for (const Group group : {GROUP_PLAYERS, GROUP_HENCHMEN, GROUP_PETS, GROUP_ALLIES}) CreateGroup(group);
    Listen<PartyPlayerAdded>(&CRoster::OnPlayerAdded);
    Listen<PartyPlayerRemoved>(&CRoster::OnPlayerRemoved);
    Listen<HenchmanAdded>(&CRoster::OnHenchmanAdded);
    Listen<HenchmanRemoved>(&CRoster::OnHenchmanRemoved);
    Listen<HenchmenCleared>(&CRoster::OnHenchmenCleared);
    for (u32 i = 0; const PartyPlayer * const player = PartyCliGetPlayer(m_party, i); ++i)
        AddRow(GROUP_PLAYERS, player->player);
    for (u32 i = 0; const PartyHenchman * const henchman = PartyCliGetHenchman(m_party, i); ++i)
        AddRow(GROUP_HENCHMEN, henchman->agent);
}

void CRoster::CreateGroup(Group group) {
    const TextId name = GROUP_INFOS[group].name;
    if (name == TEXT_NONE) {
        FrameCreate(Id(), FRAME_STYLE_SIZED, group, CtlFrameListProc);
        return;
    }
    const GmGroup header = {TextEncode(name)};
    FrameCreate(Id(), GM_GROUP_NO_INDENT | GM_GROUP_TOGGLE_BY_ARROW | FRAME_STYLE_HIDDEN, group, GmGroupProc,
                &header);
}

void CRoster::AddInviteRows(Group group, const u32 * (*getInvites)(u32 * count)) {
    u32 inviteCount = 0;
    const u32 * const invites = getInvites(&inviteCount);
    const std::vector<u32> parties(invites, invites + inviteCount);
    for (const u32 party : parties) AddRow(group, party);
}

// --- rows -----------------------------------------------------------------------------------------------

void CRoster::AddRow(Group group, u32 id) {
    const FrameId list = GetList(group);
    if (!list || FindRow(group, id)) return;
    const PtRow row = {m_party, id};
    const u32 styles = group == GROUP_INCOMING_INVITES   ? PT_ENTRY_INVITES
                       : group == GROUP_OUTGOING_INVITES ? 0
                                                         : FrameTestStyles(Id(), PT_ROW_STYLES);
    CtlFrameListAddItem(list, styles, id, GROUP_INFOS[group].rowProc, &row);
    if (!IsDestroyed()) OnGroupChanged(group);
}

void CRoster::RemoveRow(Group group, u32 id) {
    if (!FindRow(group, id)) return;
    if (GROUP_INFOS[group].memberType && IsSelected(GROUP_INFOS[group].memberType, id)) {
        SelectNextInvite();
        if (IsDestroyed()) return;
        if (IsSelected(GROUP_INFOS[group].memberType, id)) ClearSelection();
    }
    if (u32 owner = 0; group == GROUP_PLAYERS && m_selection.memberType == PT_MEMBER_HERO) {
        PtSplitHeroSelectionId(m_selection.id, &owner, nullptr);
        if (owner == id) ClearSelection();
    }
    if (IsDestroyed() || !FindRow(group, id)) return;
    CtlFrameListRemoveItem(GetList(group), id);
    OnGroupChanged(group);
}

void CRoster::OnGroupChanged(u32 group) {
    if (GROUP_INFOS[group].name != TEXT_NONE) FrameShow(Child(group), !CtlFrameListIsEmpty(GetList(group)));
    FrameRelayout(Id());
    bool isFilled = false;
    for (u32 otherGroup = 0; otherGroup < GROUPS; ++otherGroup)
        isFilled |= GROUP_INFOS[otherGroup].memberType && GetList(otherGroup) &&
                    !CtlFrameListIsEmpty(GetList(otherGroup));
    if (std::exchange(m_isFilled, isFilled) != isFilled) Notify(PtRosterFilled{isFilled});
}

Group CRoster::GetTeamAgentGroup(u32 teamAgent) const {
    constexpr u32 IS_FOR_OBSERVERS = 0x400, IS_SPIRIT = 0x4000;
    const CharClass * const classData = CharCliAgentGetClassData(teamAgent);
    const u32 flags = classData ? classData->flags : 0;
    if (FrameTestStyles(Id(), PT_ROSTER_FEWER_AGENTS) && !(flags & IS_FOR_OBSERVERS)) return GROUPS;
    return CharCliPetGet(teamAgent)    ? GROUP_PETS
           : flags & IS_SPIRIT         ? GROUP_SPIRITS
           : flags & CHAR_CLASS_MINION ? GROUP_MINIONS
                                       : GROUP_ALLIES;
}

void CRoster::OnHenchmenCleared(const HenchmenCleared & event) {
    if (event.party != m_party) return;
    if (m_selection.memberType == PT_MEMBER_HENCHMAN) ClearSelection();
    if (IsDestroyed()) return;
    CtlFrameListClear(GetList(GROUP_HENCHMEN));
    OnGroupChanged(GROUP_HENCHMEN);
}

// --- selection ------------------------------------------------------------------------------------------

void CRoster::SendSelectionToRow(const PtMemberSelection & selection) {
    u32 group = 0, id = selection.id;
    // Heroes are in the row of their player.
    if (selection.memberType == PT_MEMBER_HERO)
        PtSplitHeroSelectionId(selection.id, &id, nullptr);
    else
        while (group < GROUPS && GROUP_INFOS[group].memberType != selection.memberType) ++group;
    if (const FrameId row = group < GROUPS ? FindRow(group, id) : FRAME_NONE)
        FrameSend(row, PtSelect{selection});
}

void CRoster::UpdateSelection(const PtMemberSelection & selection) {
    const bool wasSelected = IsSelected(selection.memberType, selection.id);
    if (!selection.isSelected && !wasSelected) return;
    if (!selection.isSelected || !wasSelected) {
        PtMemberSelection previous =
            std::exchange(m_selection, selection.isSelected ? selection : PtMemberSelection{});
        previous.isSelected = false;
        if (previous.memberType) SendSelectionToRow(previous);
        if (!IsDestroyed() && m_selection.memberType) SendSelectionToRow(m_selection);
        if (IsDestroyed()) return;
    }
    Notify(PtMemberSelection(m_selection));
}

// Selects the invitation after the current one, or else the one before it. Without a selection, the first one.
void CRoster::SelectNextInvite() {
    const FrameId list = GetList(GROUP_INCOMING_INVITES);
    if (!list) return;
    CtlFrameListItem next;
    if (m_selection.memberType == PT_MEMBER_INCOMING_INVITE) {
        next = CtlFrameListGetItem(list, CTLFRAMELIST_AFTER, m_selection.id);
        if (!next.frame) next = CtlFrameListGetItem(list, CTLFRAMELIST_BEFORE, m_selection.id);
    } else {
        next = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST);
    }
    if (next.frame)
        UpdateSelection({.memberType = PT_MEMBER_INCOMING_INVITE, .isSelected = true, .id = next.code});
}

// --- notifications --------------------------------------------------------------------------------------

void CRoster::OnNotify(const FrameNotifyMsg & notify) {
    if (const auto * item = notify.As<ItemNotified>())
        if (const auto * selection = item->notification.As<PtMemberSelection>()) UpdateSelection(*selection);
    const auto * row = notify.As<RowNotified>();
    if (!row || !row->notification.Is<PtPetFound>() || row->group != GROUP_ALLIES) return;
    const u32 agent = row->row;
    RemoveRow(GROUP_ALLIES, agent);
    AddRow(GROUP_PETS, agent);
}

void CRoster::OnLayout(GmDockLayout & layout) {
    constexpr f32 NAME_SPACING = 2;
    if (Child(CHILD_NAME)) {
        layout.Add(Child(CHILD_NAME), GM_DOCK_TOP_ROW);
        layout.AddSpace(NAME_SPACING, FRAME_MARGIN_TOP);
    }
    for (u32 group = 0; group < GROUPS; ++group) layout.Add(Child(group), GM_DOCK_TOP_ROW);
}

void PtRosterProc(const FrameMsg & msg) { UiCtlInstanceProc<CRoster>(msg); }
PtMemberSelection PtRosterGetSelection(FrameId roster) { return CtlCall(roster, &CRoster::GetSelection); }
bool PtRosterUpdateHeight(FrameId roster) { return CtlCall(roster, &CRoster::UpdateHeight); }
