// The guilds of the alliance, grouped by role, and the actions of their leaders.
#include "engine/controls/view/ctltextml.h"
#include "engine/controls/view/dlgmsg.h"
#include "qv/const/consttext.h"
#include "qv/const/consttime.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmgrouplist.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/guild/guildint.h"
#include "qv/ui/game/guild/guildrequests.h"
#include "qv/ui/shared/uitabard.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <string_view>

// --- Row of a guild ---------------------------------------------------------------------------------

namespace {

// Holds only the id of its guild and reads the record anew in each Refresh, so the page can call
// that after any change without passing data.
class CAllyRow final : public GmRow {
public:
    void Refresh();

private:
    enum ChildCode : u32 {
        CHILD_TABARD,
        CHILD_FACTION,
        CHILD_TITLE,
        CHILD_DATE
    };

    void OnCreate(FrameParam param) override;
    // Long names take several lines.
    void OnMeasure(FrameMsgMeasure & msg) override {
        // The title is measured at the width that the form leaves for it, and the rest of the
        // form's height is added. At a limit of 300 the title wraps at 252, and if it is then 60
        // high, the row becomes 100 high.
        constexpr Coord2f SPACE_AROUND_TITLE = {48, 40};  // in the form
        msg.size.y = SPACE_AROUND_TITLE.y +
                     FrameCalcSize(Child(CHILD_TITLE), {msg.limit.x - SPACE_AROUND_TITLE.x, 0}).y;
    }
    void OnSelected(bool isSelected) override {
        CtlTextMlSetColor(Child(CHILD_TITLE), isSelected ? UI_CREAM : UI_OFF_WHITE);
    }

    u32 m_guild = 0;
};

}  // namespace

void CAllyRow::OnCreate(FrameParam param) {
    static constexpr UiChild CHILDREN[] = {
        {CHILD_TABARD, u"Tabard", UiCtlTabardProc, TEXT_EMPTY, UI_TABARD_SMALL},
        {CHILD_FACTION, u"TxtFaction", CtlTextProc},
        {CHILD_TITLE, u"TxtTitle", CtlTextMlProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_DATE, u"TxtJoinDate", CtlTextProc}};
    GmRow::OnCreate(param);
    if (!VERIFY(param.Is<u32>())) return;
    // Refresh at the end of this function looks the guild up by this id, and needs the children
    // too, so both steps come before it.
    m_guild = *param.As<u32>();
    if (!CreateChildren(CHILDREN, u"GuildAllianceMember")) return;
    // Clicks must reach the row itself, which is what gets selected, and not the texts and the
    // tabard on it.
    for (const UiChild & child : CHILDREN) FrameIgnoreMouse(Child(child.code));
    FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_HEADER_1);
    Refresh();
}

void CAllyRow::Refresh() {
    constexpr TextId TEXT_FACTION{34456}, TEXT_JOINED{566}, TEXT_INVITED{31678};
    const GuildRecord * guild = GuildCliGet(m_guild);
    // Without a record the row keeps what it showed last.
    if (!guild) return;
    const GuildTabard * tabard = GuildCliGetTabard(m_guild);
    CtlTextMlSetCodedText(Child(CHILD_TITLE), GuildFormatName(guild->name, guild->tag));
    CtlTextSetCodedText(Child(CHILD_FACTION), TextEncode(TEXT_FACTION, {{TEXT_NUM1, guild->factionPoints}}));
    // A time of 0 means that there is no date. The same field holds the date of the invitation or
    // of joining, and the role decides which text goes with it.
    FrameShow(Child(CHILD_DATE), guild->allianceTime != 0);
    if (guild->allianceTime)
        CtlTextSetCodedText(
            Child(CHILD_DATE),
            TextEncode(guild->role == GUILD_ALLY_INVITED ? TEXT_INVITED : TEXT_JOINED,
                       {{TEXT_CODED1, ConstTimeFormatDate(guild->allianceTime, CONST_DATE_LONG)}}));
    if (tabard) UiCtlTabardSet(Child(CHILD_TABARD), {.tabard = tabard});
    // Hiding the control when there is no tabard keeps an earlier one from staying visible.
    FrameShow(Child(CHILD_TABARD), tabard != nullptr);
}

// --- Page -------------------------------------------------------------------------------------------

namespace {

// The leader's role is the highest value, so this is the size of a table indexed by role.
constexpr u32 ROLES = GUILD_ALLY_LEADER + 1;

class CAlliancePage final : public UiCtlInstance {
private:
    enum ChildCode : u32 {
        CHILD_GUILDS,
        CHILD_TABARD,
        CHILD_INVITATIONS,
        CHILD_REMOVE,
        CHILD_LEAVE,
        CHILD_LEAVE_HALL,
        CHILD_CANCEL_INVITE,
        CHILD_VISIT,
        CHILD_CONFIRM,
    };

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnSelected(const ListSelected & selected) { m_selectedGuild = selected.item, UpdateButtons(); }
    void VisitOrLeaveHall();
    void OnGroupOpened(const ListGroupOpened & opened) {
        const u32 bit = 1u << opened.group;
        // The mask lives in the guild context and not in the page, so closed groups stay closed
        // when the page is created again. Closing group 3 sets bit 8, and opening it clears that
        // bit. MakeGroupDesc reads the mask back.
        u32 & closedMask = GuildContextGet().closedRoleMask;
        closedMask = opened.isOpen ? closedMask & ~bit : closedMask | bit;
    }

    FrameId GetList() const { return Child(CHILD_GUILDS); }
    void AddGuild(const GuildRecord & guild);
    void RemoveGuild(u32 guild);
    void UpdateGroupName(u32 role);
    void UpdateInviteRow();
    void UpdateButtons();
    void UpdateTabard();
    void UpdateInvitations();

    void OnAllyChanged(const AllyChanged & changed);
    void OnAllyRemoved(const AllyRemoved & removed) {
        RemoveGuild(removed.guild), UpdateInviteRow(), UpdateButtons();
    }
    void OnAlliesCleared() {
        // The rows for invitations are in the same list and go with it, so UpdateInviteRow has to
        // restore them. The selection is reset before UpdateButtons, which reads it.
        GmGroupListClear(GetList());
        m_selectedGuild = 0;
        UpdateInviteRow(), UpdateButtons();
    }
    void RefreshGuild(u32 guild);
    void OnGuildDataChanged(const GuildDataChanged & changed) { RefreshGuild(changed.guild); }
    void OnGuildTabardChanged(const GuildTabardChanged & changed) { RefreshGuild(changed.guild); }
    // Both the hint in the invite row and the choice of buttons depend on whether the player is a
    // leader.
    void OnGuildRankChanged() { UpdateInviteRow(), UpdateButtons(); }
    void OnRequestCompleted(const GuildRequestCompleted & completed) {
        // Completions of requests made elsewhere are ignored. Only the one this page waits for
        // unlocks the buttons.
        if (completed.transaction == m_pendingTransaction) m_pendingTransaction = 0, UpdateButtons();
    }

    void ConfirmRequest(GuildRequest request);
    void ConfirmRemoveGuild() { ConfirmRequest(GUILD_REMOVE_GUILD); }
    void ConfirmLeaveAlliance() { ConfirmRequest(GUILD_LEAVE_ALLIANCE); }
    void ConfirmCancelInvite() { ConfirmRequest(GUILD_CANCEL_GUILD_INVITE); }
    void OnConfirmed();
    void VisitHall() {
        if (const GuildRecord * guild = m_selectedGuild ? GuildCliGet(m_selectedGuild) : nullptr)
            GuildTravelToHall(guild->hallKey.bytes);
    }
    void LeaveHall() { FrameBroadcast(TravelFromGuildHall{}); }

    // In each of these 0 means none. A pending transaction disables all buttons until it
    // completes. The unconfirmed request carries the action from the opening of the dialog to its
    // answer.
    u32 m_selectedGuild = 0, m_pendingTransaction = 0, m_unconfirmedRequest = 0;
};

// Child codes are roles: the leader has the highest, and is shown first.
bool IsGroupAfter(FrameId a, FrameId b) { return FrameGetChildId(a) < FrameGetChildId(b); }
// Names ascend, and rows without a guild come after all guilds, ordered by id among themselves.
// Reserved ids are not looked up. If only a has a guild the result is false, if only b has one it
// is true, so the order stays consistent whichever way a pair is passed.
bool IsGuildAfter(FrameId a, FrameId b) {
    const u32 idA = FrameGetChildId(a), idB = FrameGetChildId(b);
    const GuildRecord * guildA = idA < GUILD_FIRST_RESERVED_ID ? GuildCliGet(idA) : nullptr;
    const GuildRecord * guildB = idB < GUILD_FIRST_RESERVED_ID ? GuildCliGet(idB) : nullptr;
    // Reserved ids belong to the hint and the text field for invitations.
    if (!guildA || !guildB) return !guildA && (guildB || idA > idB);
    // Compares code units without regard to language, so "Zeta" comes before "alpha".
    return std::u16string_view(guildA->name) > guildB->name;
}

// Returns the name of the role, with the number of guilds if there are several.
const CodedChar * FormatGroupName(u32 role) {
    constexpr u32 ROLE_TEXTS[ROLES] = {3, 506, 505, 504};
    constexpr TextId TEXT_WITH_TOTAL{33692};
    // Counts the client's records, not the rows of the list. One guild gives the plain name, three
    // give the name with the total 3.
    u32 cursor = 0, guildCount = 0;
    while (const GuildRecord * guild = GuildCliNextAllianceGuild(&cursor)) guildCount += guild->role == role;
    const CodedChar * name = TextEncode(TextId{ROLE_TEXTS[role]});
    return guildCount > 1 ? TextEncode(TEXT_WITH_TOTAL, {{TEXT_CODED1, name}, {TEXT_NUM1, guildCount}})
                          : name;
}
GmGroupDesc MakeGroupDesc(u32 role) {
    // Shifts the bit of the role down to test it: with mask 8, role 3 yields 1 and the group
    // starts closed, while role 2 yields 0 and it starts open.
    return {role, {FormatGroupName(role), !(GuildContextGet().closedRoleMask >> role & 1), IsGuildAfter}};
}

}  // namespace

void CAlliancePage::OnCreate(FrameParam) {
    // Static, so the pointer given to the list stays valid after this function returns.
    static constexpr CtlFrameListSortProc SORT = IsGroupAfter;
    const UiChild CHILDREN[] = {
        {.code = CHILD_GUILDS, .proc = GmGroupListProc, .styles = GM_GROUP_LIST_INDENTED, .param = &SORT},
        {CHILD_TABARD, nullptr, UiCtlTabardProc, TEXT_EMPTY, UI_TABARD_SMALL | UI_TABARD_CLOTH},
        {CHILD_REMOVE, nullptr, UiCtlBtnProc, TextId{507}, CTLBTN_STYLE_PLAIN},
        {CHILD_LEAVE, nullptr, UiCtlBtnProc, TextId{565}, CTLBTN_STYLE_PLAIN},
        {CHILD_LEAVE_HALL, nullptr, UiCtlBtnProc, TextId{512}, CTLBTN_STYLE_PLAIN},
        {CHILD_CANCEL_INVITE, nullptr, UiCtlBtnProc, TextId{509}, CTLBTN_STYLE_PLAIN},
        {CHILD_VISIT, nullptr, UiCtlBtnProc, TextId{508}, CTLBTN_STYLE_PLAIN}};
    if (!CreateChildren(CHILDREN)) return;
    // The events below report only later changes, so the guilds that are already in the alliance
    // are added here.
    u32 cursor = 0;
    while (const GuildRecord * guild = GuildCliNextAllianceGuild(&cursor)) AddGuild(*guild);
    UpdateInviteRow(), UpdateInvitations(), UpdateTabard(), UpdateButtons();
    HandleChild(CHILD_GUILDS, &CAlliancePage::OnSelected);
    // Activating a row works like a click on whichever hall button is available.
    HandleChild<ListActivated>(CHILD_GUILDS, &CAlliancePage::VisitOrLeaveHall);
    HandleChild(CHILD_GUILDS, &CAlliancePage::OnGroupOpened);
    HandleChild(CHILD_REMOVE, &CAlliancePage::ConfirmRemoveGuild);
    HandleChild(CHILD_LEAVE, &CAlliancePage::ConfirmLeaveAlliance);
    HandleChild(CHILD_CANCEL_INVITE, &CAlliancePage::ConfirmCancelInvite);
    HandleChild(CHILD_LEAVE_HALL, &CAlliancePage::LeaveHall);
    HandleChild(CHILD_VISIT, &CAlliancePage::VisitHall);
    // Only a yes is handled. After any other answer the stored request stays unused until
    // ConfirmRequest overwrites it.
    HandleChild<DlgYes>(CHILD_CONFIRM, &CAlliancePage::OnConfirmed);
    Listen<AllyChanged>(&CAlliancePage::OnAllyChanged);
    Listen<AllyRemoved>(&CAlliancePage::OnAllyRemoved);
    Listen<AlliesCleared>(&CAlliancePage::OnAlliesCleared);
    Listen<GuildRankChanged>(&CAlliancePage::OnGuildRankChanged);
    Listen<GuildTabardChanged>(&CAlliancePage::OnGuildTabardChanged);
    Listen<GuildDataChanged>(&CAlliancePage::OnGuildDataChanged);
    Listen<GuildInvited>(&CAlliancePage::UpdateInvitations);
    Listen<GuildInviteRemoved>(&CAlliancePage::UpdateInvitations);
    Listen<GuildRequestCompleted>(&CAlliancePage::OnRequestCompleted);
}

// The tabard and the buttons are to the right of the list, invitations from other alliances above both. If the window
// is low, the tabard shrinks to leave space for the buttons, or disappears.
void CAlliancePage::OnSize(const FrameMsgSize & msg) {
    constexpr f32 SIDEBAR_WIDTH = 150, MIN_TABARD_HEIGHT = 24, SPACING = 6, INVITATIONS_HEIGHT = 106;
    // From top to bottom. The tabard goes above them, and hidden buttons leave no gap.
    constexpr u32 BUTTONS[] = {CHILD_VISIT, CHILD_LEAVE_HALL, CHILD_LEAVE, CHILD_REMOVE, CHILD_CANCEL_INVITE};
    GmDockLayout layout(msg);
    if (const FrameId invitations = Child(CHILD_INVITATIONS)) {
        layout.Add(invitations, GM_DOCK_TOP_ROW, GmDockLayout::Height(INVITATIONS_HEIGHT));
        layout.AddSpace(SPACING, FRAME_MARGIN_TOP);
    }
    // Must be read after the invitations are docked, as they reduce the area.
    const Rect2f freeArea = layout.FreeArea();
    const f32 left = freeArea.x1 - SIDEBAR_WIDTH;
    f32 top = freeArea.y1;
    if (const FrameId tabard = Child(CHILD_TABARD); FrameIsShown(tabard)) {
        // Takes the height of the visible buttons from the free height. With 200 free and two
        // buttons of 24, 200 - 2 * 30 = 140 remain, which is cut to 75. With 80 free only 20
        // remain, less than the minimum, so the height becomes 1.
        f32 height = top - freeArea.y0;
        for (const u32 code : BUTTONS)
            if (FrameIsShown(Child(code))) height -= FrameCalcSize(Child(code)).y + SPACING;
        // The tabard is shrunk to 1 and not hidden, because the check above skips hidden tabards:
        // once hidden here it would not come back when the window grows.
        height = height < MIN_TABARD_HEIGHT ? 1 : std::min(height, SIDEBAR_WIDTH / 2);
        FrameSetRect(tabard, {left, top - height}, {SIDEBAR_WIDTH, height});
        top -= height + SPACING;
    }
    for (const u32 code : BUTTONS) {
        const FrameId button = Child(code);
        if (!FrameIsShown(button)) continue;
        const f32 height = FrameCalcSize(button).y;
        FrameSetRect(button, {left, top - height}, {SIDEBAR_WIDTH, height});
        top -= height + SPACING;
    }
    // The list gets what the sidebar leaves: in an area 500 wide, left is at 350 and the list is
    // 344 wide.
    FrameSetRect(GetList(), {freeArea.x0, freeArea.y0},
                 {left - SPACING - freeArea.x0, freeArea.y1 - freeArea.y0});
}

// --- Guilds --------------------------------------------------------------------------------------------

void CAlliancePage::UpdateGroupName(u32 role) {
    if (const FrameId group = GmGroupListGetGroup(GetList(), role))
        GmGroupSetName(group, FormatGroupName(role));
}

void CAlliancePage::AddGuild(const GuildRecord & guild) {
    GmGroupListAddItem(GetList(), MakeGroupDesc(guild.role), guild.guildId, UiCtlInstanceProc<CAllyRow>,
                       &guild.guildId);
    // A second guild turns the plain role name into one with a total, so a group that already
    // exists must be renamed.
    UpdateGroupName(guild.role);
}

void CAlliancePage::RemoveGuild(u32 guild) {
    // Asked before the removal, since the list no longer knows the item afterwards. The role comes
    // from the list because the record may already have the new one.
    const u32 role = GmGroupListGetItemGroup(GetList(), guild);
    GmGroupListRemoveItem(GetList(), guild);
    UpdateGroupName(role);
}

void CAlliancePage::OnAllyChanged(const AllyChanged & changed) {
    const GuildRecord & guild = *changed.guild;
    // With the same role the row is updated in place. A row cannot change its group, so after a
    // change of role, as when an invited guild joins, it is removed from the old group and created
    // in the new one.
    if (GmGroupListGetItemGroup(GetList(), guild.guildId) == guild.role) {
        CtlCall(GmGroupListGetItem(GetList(), guild.guildId), &CAllyRow::Refresh);
    } else {
        RemoveGuild(guild.guildId);
        AddGuild(guild);
    }
    if (guild.role == GUILD_ALLY_LEADER) UpdateTabard();
    UpdateInviteRow(), UpdateButtons();
}

void CAlliancePage::RefreshGuild(u32 guild) {
    const GuildRecord * record = GuildCliGet(guild);
    // These events can name guilds that are not in the alliance. Those without a record or with
    // role 0 are passed over.
    if (!record || !record->role) return;
    if (record->role == GUILD_ALLY_LEADER) UpdateTabard();
    if (const FrameId row = GmGroupListGetItem(GetList(), guild)) CtlCall(row, &CAllyRow::Refresh);
}

void CAlliancePage::VisitOrLeaveHall() {
    // UpdateButtons never shows both buttons at once: one needs the own guild while in its hall,
    // the other excludes exactly that. Going through the button applies its enabled state here
    // too.
    for (const u32 button : {CHILD_LEAVE_HALL, CHILD_VISIT})
        if (FrameIsShown(Child(button)) && FrameIsEnabled(Child(button))) return CtlBtnClick(Child(button));
}

void CAlliancePage::UpdateInviteRow() {
    constexpr u32 HINT_NOT_LEADER = 33164, HINT_NO_TABARD = 33165, HINT_NO_FACTION = 33162,
                  HINT_CAN_INVITE = 514;
    static constexpr GuildRequest INVITE = GUILD_INVITE_GUILD;
    if (MissionCliIsObserver()) return;
    const bool isLeader = GuildCliIsAllianceLeader();
    // The first obstacle found decides the hint, so a player who is no leader is not told about a
    // missing tabard. The request is passed on only if no obstacle remains, while canInvite
    // depends on leadership alone.
    const u32 hint = !isLeader                                            ? HINT_NOT_LEADER
                     : GuildCliGetStatus(OWN_GUILD) < GUILD_STATUS_TABARD ? HINT_NO_TABARD
                     : GuildCliGetSummary().faction >= GUILD_NO_FACTION   ? HINT_NO_FACTION
                                                                          : HINT_CAN_INVITE;
    GuildListUpdateInviteRows(
        GetList(), MakeGroupDesc(GUILD_ALLY_INVITED),
        {.hint = hint, .canInvite = isLeader, .request = hint == HINT_CAN_INVITE ? &INVITE : nullptr});
}

// --- Tabard, invitations, buttons -------------------------------------------------------------------

void CAlliancePage::UpdateTabard() {
    const GuildRecord * leader = GuildCliGetAllianceLeader();
    const GuildTabard * tabard = leader ? GuildCliGetTabard(leader->guildId) : nullptr;
    if (tabard) UiCtlTabardSet(Child(CHILD_TABARD), {.tabard = tabard});
    FrameShow(Child(CHILD_TABARD), tabard != nullptr);
    // OnSize gives the tabard space only if it is shown, so a change of visibility needs a new
    // layout.
    FrameInvalidateLayout(Id());
}

void CAlliancePage::UpdateInvitations() {
    static constexpr GuildInviteKind KIND = GUILD_INVITE_ALLIANCE;
    u32 cursor = 0;
    bool hasInvitations = false;
    while (const GuildInvitation * invitation = GuildCliNextInvitation(&cursor))
        hasInvitations |= invitation->kind == KIND;
    const FrameId invitations = Child(CHILD_INVITATIONS);
    // The child exists exactly while there is an invitation to an alliance. If that already holds,
    // nothing is created, destroyed or laid out again.
    if (hasInvitations == (invitations != FRAME_NONE)) return;
    if (invitations)
        FrameDestroy(invitations);
    else
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_INVITATIONS, GuildInviteListProc, &KIND);
    FrameInvalidateLayout(Id());
}

void CAlliancePage::UpdateButtons() {
    const GuildRecord * guild = m_selectedGuild ? GuildCliGet(m_selectedGuild) : nullptr;
    const bool isOwnGuild = guild && guild->guildId == GuildCliGetPlayerGuildId();
    // Includes the check for a guild, so the conditions below can read guild->status and
    // guild->role after it. It is false while a request is pending, which disables every button.
    const bool canSendRequest = guild && !m_pendingTransaction, leadsAlliance = GuildCliIsAllianceLeader();
    const bool isInvited = guild && guild->role == GUILD_ALLY_INVITED;
    const bool isLeader = GuildCliGetPlayerRank() == GUILD_LEADER, isInOwnHall = GuildIsInHall();
    const auto updateButton = [this](u32 code, bool isVisible, bool isEnabled) {
        // A hidden button is also disabled, whatever the caller passes for isEnabled.
        FrameShow(Child(code), isVisible), FrameEnable(Child(code), isVisible && isEnabled);
    };
    // Stays visible without a selection, but disabled. It is hidden for the own guild while the
    // player is in its hall, where the button to leave takes its place.
    updateButton(CHILD_VISIT,
                 MissionCliGetMapWorld() != WORLD_WITHOUT_HALL_TRAVEL && !(isOwnGuild && isInOwnHall),
                 canSendRequest && guild->status >= GUILD_STATUS_HALL && !isInvited);
    // A guild that is only invited cannot be removed. Its invitation is cancelled with the last
    // button instead.
    updateButton(CHILD_REMOVE, guild && leadsAlliance && !isOwnGuild && !isInvited, canSendRequest);
    // The leader of the alliance's leading guild sees this button, but cannot use it.
    updateButton(CHILD_LEAVE, isOwnGuild && isLeader, canSendRequest && guild->role != GUILD_ALLY_LEADER);
    updateButton(CHILD_LEAVE_HALL, isOwnGuild && isInOwnHall, canSendRequest);
    updateButton(CHILD_CANCEL_INVITE, leadsAlliance && isInvited, canSendRequest);
    FrameInvalidateLayout(Id());
}

void CAlliancePage::ConfirmRequest(GuildRequest request) {
    const GuildRecord * guild = m_selectedGuild ? GuildCliGet(m_selectedGuild) : nullptr;
    // One request at a time: neither a pending transaction nor an open dialog may be joined by
    // another, as there is only one field for each.
    if (!guild || m_pendingTransaction || Child(CHILD_CONFIRM)) return;
    constexpr u32 TEXT_REMOVE_GUILD = 612, TEXT_LEAVE_ALLIANCE = 597, TEXT_CANCEL_INVITE = 1850;
    const u32 question = request == GUILD_REMOVE_GUILD     ? TEXT_REMOVE_GUILD
                         : request == GUILD_LEAVE_ALLIANCE ? TEXT_LEAVE_ALLIANCE
                                                           : TEXT_CANCEL_INVITE;
    m_unconfirmedRequest = request;
    // The name is escaped so that characters in it that look like markup appear as they are in the
    // question.
    GuildCreateConfirmDialog(Id(), CHILD_CONFIRM,
                             TextEncode(TextId{question}, {{TEXT_CODED1, GmEscapeMarkup(guild->name)}}));
}

void CAlliancePage::OnConfirmed() {
    const GuildRecord * guild = m_selectedGuild ? GuildCliGet(m_selectedGuild) : nullptr;
    const GuildRecord * leader = GuildCliGetAllianceLeader();
    // Clears the stored request as it is taken, so a second confirmation finds 0 and does nothing.
    const auto request = static_cast<GuildRequest>(std::exchange(m_unconfirmedRequest, 0));
    if (!request || !guild) return;
    // To leave the alliance, the request names the leading guild, and the other requests name the
    // selected one. The copy stays valid even if the client's records change during the call
    // below.
    const GuildRecord targetGuild = request == GUILD_LEAVE_ALLIANCE && leader ? *leader : *guild;
    const u32 newTransaction = GuildRequestStart(request, targetGuild.name, targetGuild.guildId);
    // Starting the request can destroy this page. Its members and children must not be touched
    // after that.
    if (IsDestroyed()) return;
    m_pendingTransaction = newTransaction;
    UpdateButtons();
}

void GuildAllianceProc(const FrameMsg & msg) { UiCtlInstanceProc<CAlliancePage>(msg); }
