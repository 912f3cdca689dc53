// The members of the guild, grouped by rank, each with a menu of actions.
#include "base/rtl/time.h"
#include "engine/controls/view/dlgmsg.h"
#include "qv/const/consttext.h"
#include "qv/const/consttime.h"
#include "qv/friend/friend.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/menu/uictldropmenu.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmgrouplist.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/guild/guildart.h"
#include "qv/ui/game/guild/guildint.h"
#include "qv/ui/game/guild/guildrequests.h"
#include "qv/ui/shared/uitabard.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>

constexpr u32 MENU_WHISPER = GUILD_REQUESTS;  // all other menu entries have the value of a GuildRequest

static const CodedChar * EncodeWithName(u32 text, const char16_t * name) {
    return TextEncode(TextId{text}, {{TEXT_STR1, name}});
}
static bool IsLocalPlayer(const GuildMember & member) {
    return std::u16string_view(member.characterName) == MissionCliGetCharacterName();
}
constexpr u32 SECONDS_PER_MINUTE = 60;
static u32 GetOfflineSeconds(const GuildMember & member) {
    constexpr u32 MS_PER_SECOND = 1000;
    return member.minutesSinceLogin * SECONDS_PER_MINUTE + (TimeGetMs() - member.receivedMs) / MS_PER_SECOND;
}

// --- Row of a member --------------------------------------------------------------------------------

namespace {

class CMenuIcon final : public GmMenuIcon<GUILD_ART_MENU> {
    u32 GetCell(uptr, bool isOpen) override { return isOpen; }
};

class CMemberRow final : public GmDockPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

    // must be called when the member has changed, and regularly to update the time since the last login
    void Refresh();

private:
    enum ChildCode : u32 {
        CHILD_MENU,
        CHILD_NAME,
        CHILD_STATUS,
        CHILD_CONFIRM
    };

    void OnCreate(FrameParam param) override;
    void OnLayout(GmDockLayout & layout) override {
        constexpr f32 SPACING = 6, MIN_STATUS_WIDTH = 150;
        layout.Add(Child(CHILD_MENU), GM_DOCK_LEFT);
        layout.AddSpace(SPACING, FRAME_MARGIN_LEFT);
        layout.Add(Child(CHILD_STATUS), GM_DOCK_RIGHT, GmDockLayout::MinWidth(MIN_STATUS_WIDTH));
        layout.Add(Child(CHILD_NAME), FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_CENTRE);
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.isDoubleClick && mouse.button == FRAME_BUTTON_LEFT) StartWhisper();
    }
    void ShowTip(const GuildMember & member, const CodedChar * status);
    void FillMenu();
    void AddEntry(u32 action, const CodedChar * text) {
        UiCtlDropMenuAddEntry(Child(CHILD_MENU), {.value = action, .text = text});
    }
    void AddDisabledEntry(u32 action, const CodedChar * text) {
        UiCtlDropMenuAddEntry(Child(CHILD_MENU), {.value = action, .text = text, .isEnabled = false});
    }
    void AddOwnEntries(const GuildMember & member);
    void AddOthersEntries(const GuildMember & member);
    void OnMenuChosen(const MenuChosen & notify);
    void OnConfirmed();
    void StartWhisper() const;

    u32 m_member = 0;
    u32 m_unconfirmedRequest = 0;  // GuildRequest for which a confirmation dialog is open
};

}  // namespace

void CMemberRow::OnCreate(FrameParam param) {
    static constexpr UiDropMenuIcon MENU_BUTTON_ICON = {.proc = UiCtlInstanceProc<CMenuIcon>, .value = 0};
    const UiChild CHILDREN[] = {
        {.code = CHILD_MENU, .proc = UiCtlDropMenuProc, .param = &MENU_BUTTON_ICON},
        {CHILD_NAME, nullptr, CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_SINGLE_LINE},
        {CHILD_STATUS, nullptr, CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_RIGHT}};
    if (!VERIFY(param.Is<u32>())) return;
    m_member = *param.As<u32>();
    if (!CreateChildren(CHILDREN)) return;
    Listen<GuildRankChanged>(&CMemberRow::Refresh);
    HandleChild<MenuOpened>(CHILD_MENU, &CMemberRow::FillMenu);
    HandleChild(CHILD_MENU, &CMemberRow::OnMenuChosen);
    HandleChild<DlgYes>(CHILD_CONFIRM, &CMemberRow::OnConfirmed);
    Refresh();
}

void CMemberRow::Refresh() {
    static constexpr u32 STATUS_TEXTS[] = {493, 494, 492, 491};
    constexpr TextId TEXT_STATUS{557}, TEXT_AWAY{38395};
    const GuildMember * member = GuildCliGetMember(m_member);
    if (!member) return;
    const u32 rank = GuildCliGetPlayerRank();
    const bool isOnline = member->status != FRIEND_OFFLINE;
    const bool isGuest = member->rank == GUILD_GUEST;
    const u32 color = isOnline || isGuest ? UI_CREAM : UI_GREY;
    const CodedChar * status =
        TextEncode(TextId{STATUS_TEXTS[std::min<u32>(member->status, ArrayLength(STATUS_TEXTS) - 1)]});
    const CodedChar * offlineTime = isOnline || !GetOfflineSeconds(*member)
                                        ? nullptr
                                        : ConstTimeFormatElapsed(GetOfflineSeconds(*member));
    CtlTextSetText(Child(CHILD_NAME), member->accountName);
    CtlTextSetCodedText(Child(CHILD_STATUS), isGuest       ? TextEncode(TEXT_EMPTY)
                                             : offlineTime ? offlineTime
                                                           : status);
    CtlTextSetColor(Child(CHILD_NAME), isGuest ? 0 : color);
    CtlTextSetColor(Child(CHILD_STATUS), color);
    FrameEnable(Child(CHILD_MENU),
                isOnline || IsLocalPlayer(*member) || (rank > GUILD_MEMBER && rank > member->rank));
    ShowTip(*member, offlineTime ? TextEncode(TEXT_AWAY, {{TEXT_CODED1, status}, {TEXT_CODED2, offlineTime}})
                                 : TextEncode(TEXT_STATUS, {{TEXT_CODED1, status}}));
}

void CMemberRow::ShowTip(const GuildMember & member, const CodedChar * status) {
    constexpr u32 TEXT_CHARACTER = 559, TEXT_INVITED = 553, TEXT_JOINED = 554, TEXT_INVITED_BY = 555;
    constexpr TextId TEXT_LINE{2};
    const bool isFullMember = member.rank >= GUILD_MEMBER;
    const CodedChar * tip = GmEscapeMarkup(member.accountName);
    const auto addLine = [&tip](const CodedChar * line) {
        if (line) tip = tip ? TextConcat(TextAppend(tip, TEXT_LINE), line) : line;
    };
    const auto encodeName = [](u32 text, const char16_t * name) {
        return *name ? TextEncode(TextId{text}, {{TEXT_CODED1, GmEscapeMarkup(name)}}) : nullptr;
    };
    if (std::u16string_view(member.characterName) != member.accountName)
        addLine(encodeName(TEXT_CHARACTER, member.characterName));
    if (member.joinTime)
        addLine(TextEncode(TextId{isFullMember ? TEXT_JOINED : TEXT_INVITED},
                           {{TEXT_CODED1, ConstTimeFormatDate(member.joinTime, CONST_DATE_LONG)}}));
    addLine(encodeName(TEXT_INVITED_BY, member.inviter));
    if (isFullMember) addLine(GmEscapeMarkup(member.note)), addLine(status);
    UiTipSet(Id(), tip);
}

// --- Menu of actions --------------------------------------------------------------------------------

void CMemberRow::AddOwnEntries(const GuildMember & member) {
    constexpr u32 TEXT_LEAVE = 564, TEXT_DISBAND = 567, TEXT_LEADS_OTHERS = 1852, TEXT_HAS_MEMBERS = 641;
    const char16_t * guild = GuildCliGetName(OWN_GUILD);
    const GuildRecord * leader = GuildCliGetAllianceLeader();
    if (member.rank == GUILD_MEMBER || member.rank == GUILD_OFFICER)
        return AddEntry(GUILD_LEAVE, EncodeWithName(TEXT_LEAVE, guild));
    if (member.rank != GUILD_LEADER) return;
    u32 cursor = 0, allianceGuildCount = 0;
    while (GuildCliNextAllianceGuild(&cursor)) ++allianceGuildCount;
    if (leader && leader->guildId == GuildCliGetPlayerGuildId() && allianceGuildCount > 1)
        return AddDisabledEntry(GUILD_DISBAND, EncodeWithName(TEXT_LEADS_OTHERS, guild));
    if (GuildCliCountFullMembers() > 1)
        return AddDisabledEntry(GUILD_DISBAND, EncodeWithName(TEXT_HAS_MEMBERS, guild));
    AddEntry(GUILD_DISBAND, EncodeWithName(TEXT_DISBAND, guild));
}

void CMemberRow::AddOthersEntries(const GuildMember & member) {
    constexpr u32 TEXT_CANCEL_GUEST = 548, TEXT_PROMOTE = 568, TEXT_CANCEL = 563, TEXT_KICK = 562,
                  TEXT_SET_LEADER = 561, TEXT_DEMOTE = 560;
    const u32 rank = GuildCliGetPlayerRank();
    const char16_t * name = member.accountName;
    if (rank < GUILD_OFFICER) return;
    if (member.rank == GUILD_GUEST) AddEntry(GUILD_CANCEL_GUEST, EncodeWithName(TEXT_CANCEL_GUEST, name));
    if (member.rank == GUILD_MEMBER) AddEntry(GUILD_PROMOTE, EncodeWithName(TEXT_PROMOTE, name));
    if (member.rank == GUILD_INVITED) AddEntry(GUILD_CANCEL_INVITE, EncodeWithName(TEXT_CANCEL, name));
    if (member.rank >= GUILD_MEMBER && member.rank < rank)
        AddEntry(GUILD_KICK, EncodeWithName(TEXT_KICK, name));
    if (rank != GUILD_LEADER || member.rank < GUILD_MEMBER) return;
    UiCtlDropMenuAddRow(Child(CHILD_MENU));
    AddEntry(GUILD_SET_LEADER, EncodeWithName(TEXT_SET_LEADER, name));
    if (member.rank == GUILD_OFFICER) AddEntry(GUILD_DEMOTE, EncodeWithName(TEXT_DEMOTE, name));
}

void CMemberRow::FillMenu() {
    constexpr u32 TEXT_WHISPER = 443;
    const GuildMember * member = GuildCliGetMember(m_member);
    if (!member) return;
    if (member->status != FRIEND_OFFLINE)
        AddEntry(MENU_WHISPER, EncodeWithName(TEXT_WHISPER, member->accountName));
    if (IsLocalPlayer(*member))
        AddOwnEntries(*member);
    else
        AddOthersEntries(*member);
}

void CMemberRow::OnMenuChosen(const MenuChosen & chosen) {
    constexpr struct {
        GuildRequest request;
        u32 question;
    } CONFIRMATIONS[] = {{GUILD_DEMOTE, 608},        {GUILD_SET_LEADER, 609},  {GUILD_DISBAND, 640},
                         {GUILD_CANCEL_INVITE, 611}, {GUILD_KICK, 613},        {GUILD_LEAVE, 614},
                         {GUILD_PROMOTE, 615},       {GUILD_CANCEL_GUEST, 616}};
    const GuildMember * member = GuildCliGetMember(m_member);
    if (chosen.value == MENU_WHISPER) return StartWhisper();
    const auto * confirmation = std::ranges::find(CONFIRMATIONS, chosen.value,
                                                  [](const auto & entry) { return uptr{entry.request}; });
    if (!member || confirmation == std::end(CONFIRMATIONS) || Child(CHILD_CONFIRM)) return;
    m_unconfirmedRequest = confirmation->request;
    GuildCreateConfirmDialog(
        Id(), CHILD_CONFIRM,
        TextEncode(TextId{confirmation->question}, {{TEXT_CODED1, GmEscapeMarkup(member->accountName)}}));
}

void CMemberRow::OnConfirmed() {
    const GuildMember * member = GuildCliGetMember(m_member);
    const auto request = static_cast<GuildRequest>(std::exchange(m_unconfirmedRequest, 0));
    const bool isForOwnGuild = request == GUILD_DISBAND || request == GUILD_LEAVE;
    if (request && member)
        GuildRequestStart(request, isForOwnGuild ? GuildCliGetName(OWN_GUILD) : member->accountName);
}

void CMemberRow::StartWhisper() const {
    const GuildMember * member = GuildCliGetMember(m_member);
    if (member && member->status != FRIEND_OFFLINE)
        FrameBroadcast(WhisperStart{member->characterName[0] ? member->characterName : member->accountName});
}

// --- List of all members -------------------------------------------------------------------------------

namespace {

class CRosterPage final : public UiCtlInstance {
private:
    enum ChildCode : u32 {
        CHILD_MEMBERS,
        CHILD_TABARD
    };

    void OnCreate(FrameParam) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    FrameId GetList() const { return Child(CHILD_MEMBERS); }
    void AddMember(const GuildMember & member);
    void UpdateGroupName(u32 rank);
    void UpdateInviteRows();
    void UpdateTabard() { FrameShow(Child(CHILD_TABARD), GuildCliGetTabard(OWN_GUILD) != nullptr); }

    void OnGroupOpened(const ListGroupOpened & opened) {
        const u32 bit = 1u << opened.group;
        u32 & closedMask = GuildContextGet().closedRankMask;
        closedMask = opened.isOpen ? closedMask & ~bit : closedMask | bit;
    }
    void OnMemberAdded(const GuildMemberAdded & added) { AddMember(*added.member), UpdateInviteRows(); }
    void OnMemberRemoved(const GuildMemberRemoved & removed) {
        const u32 rank = GmGroupListGetItemGroup(GetList(), removed.member);
        GmGroupListRemoveItem(GetList(), removed.member);
        UpdateInviteRows(), UpdateGroupName(rank);
    }
    void OnMemberChanged(const GuildMemberChanged & changed);
    void OnGuildTabardChanged(const GuildTabardChanged &) { UpdateTabard(); }
    void OnGuildStatusChanged(const GuildStatusChanged &) { UpdateInviteRows(), UpdateTabard(); }
};

u32 GetGroupPosition(u32 rank) {
    constexpr u32 POSITIONS[GUILD_RANKS] = {5, 3, 4, 2, 1, 0};  // 0: top
    return POSITIONS[rank];
}
bool IsGroupAfter(FrameId a, FrameId b) {
    return GetGroupPosition(FrameGetChildId(a)) > GetGroupPosition(FrameGetChildId(b));
}

bool IsMemberAfter(FrameId a, FrameId b) {
    const u32 idA = FrameGetChildId(a), idB = FrameGetChildId(b);
    const GuildMember * memberA = GuildCliGetMember(idA);
    const GuildMember * memberB = GuildCliGetMember(idB);
    if (!memberA || !memberB) return !memberA && (memberB || idA > idB);
    // Sorts members who are online by name, then the others by the displayed time since their last login, then those
    // whose last login is unknown.
    const auto getSortKey = [](const GuildMember & member) -> std::array<u32, 3> {
        if (member.status != FRIEND_OFFLINE) return {};
        const TimeUnitCount time = TimeToUnitCount(GetOfflineSeconds(member));
        return {time.count ? 1u : 2u, time.unit, time.count};  // count 0: unknown, sorted last
    };
    const std::array leftKey = getSortKey(*memberA), rightKey = getSortKey(*memberB);
    return leftKey != rightKey ? leftKey > rightKey
                               : std::u16string_view(memberA->accountName) > memberB->accountName;
}

// Returns the name of the rank with the number of its members.
const CodedChar * FormatGroupName(u32 rank) {
    constexpr u32 RANK_TEXTS[GUILD_RANKS] = {3, 35881, 36692, 36696, 36699, 36697};
    constexpr TextId TEXT_WITH_TOTAL{33692}, TEXT_WITH_ONLINE{35880};
    u32 cursor = 0, memberCount = 0, onlineCount = 0;
    while (const GuildMember * member = GuildCliNextMember(&cursor))
        if (member->rank == rank) ++memberCount, onlineCount += member->status != FRIEND_OFFLINE;
    const CodedChar * name = TextEncode(TextId{RANK_TEXTS[rank]});
    if (rank == GUILD_LEADER || !memberCount) return name;
    if (rank == GUILD_GUEST)
        return TextEncode(TEXT_WITH_TOTAL, {{TEXT_CODED1, name}, {TEXT_NUM1, memberCount}});
    return TextEncode(TEXT_WITH_ONLINE,
                      {{TEXT_CODED1, name}, {TEXT_NUM1, onlineCount}, {TEXT_NUM2, memberCount}});
}
GmGroupDesc MakeGroupDesc(u32 rank) {
    return {rank, {FormatGroupName(rank), !(GuildContextGet().closedRankMask >> rank & 1), IsMemberAfter}};
}

}  // namespace

void CRosterPage::OnCreate(FrameParam) {
    static constexpr CtlFrameListSortProc SORT = IsGroupAfter;
    const UiChild CHILDREN[] = {{.code = CHILD_MEMBERS,
                                 .name = u"Members",
                                 .proc = GmGroupListProc,
                                 .styles = GM_GROUP_LIST_NO_PANEL | GM_GROUP_LIST_INDENTED,
                                 .param = &SORT},
                                {CHILD_TABARD, u"Tabard", UiCtlTabardProc, TEXT_EMPTY,
                                 UI_TABARD_OWN | UI_TABARD_SMALL | UI_TABARD_CLOTH}};
    if (!CreateChildren(CHILDREN, u"GuildRoster")) return;
    FrameSetDepth(Child(CHILD_TABARD), FRAME_DEPTH_BELOW);
    HandleChild(CHILD_MEMBERS, &CRosterPage::OnGroupOpened);
    Listen<GuildMemberAdded>(&CRosterPage::OnMemberAdded);
    Listen<GuildMemberRemoved>(&CRosterPage::OnMemberRemoved);
    Listen<GuildMemberChanged>(&CRosterPage::OnMemberChanged);
    Listen<GuildRankChanged>(&CRosterPage::UpdateInviteRows);
    Listen<GuildStatusChanged>(&CRosterPage::OnGuildStatusChanged);
    Listen<GuildTabardChanged>(&CRosterPage::OnGuildTabardChanged);
    u32 cursor = 0;
    while (const GuildMember * member = GuildCliNextMember(&cursor)) AddMember(*member);
    UpdateInviteRows();
    UpdateTabard();
    constexpr u32 TIMER_REFRESH = 0;
    FrameSetTimer(Id(), TIMER_REFRESH, SECONDS_PER_MINUTE);
}

void CRosterPage::UpdateGroupName(u32 rank) {
    if (const FrameId group = GmGroupListGetGroup(GetList(), rank))
        GmGroupSetName(group, FormatGroupName(rank));
}

void CRosterPage::AddMember(const GuildMember & member) {
    GmGroupListAddItem(GetList(), MakeGroupDesc(member.rank), member.memberId, UiCtlInstanceProc<CMemberRow>,
                       &member.memberId);
    UpdateGroupName(member.rank);
}

void CRosterPage::OnMemberChanged(const GuildMemberChanged & changed) {
    const GuildMember & member = *changed.member;
    if (GmGroupListGetItemGroup(GetList(), member.memberId) != member.rank) {
        OnMemberRemoved({member.memberId});
        AddMember(member);
        return UpdateInviteRows();
    }
    CtlCall(GmGroupListGetItem(GetList(), member.memberId), &CMemberRow::Refresh);
    GmGroupListResortItem(GetList(), member.memberId);
    UpdateGroupName(member.rank);
}

// Officers can invite guests, and also new members if the guild has a hall. Other players only see a hint.
void CRosterPage::UpdateInviteRows() {
    constexpr u32 HINTS_NO_PERMISSION[] = {36693, 36694}, HINT_NO_HALL = 36695, INVITE_HINTS[] = {516, 515};
    constexpr GuildRequest REQUESTS[] = {GUILD_INVITE_AS_GUEST, GUILD_INVITE_AS_MEMBER};
    const bool isObserver = MissionCliIsObserver();
    const bool canInvite = GuildCliGetPlayerRank() >= GUILD_OFFICER && !isObserver;
    for (const u32 rank : {GUILD_GUEST, GUILD_INVITED}) {
        const u32 rowIndex = rank == GUILD_INVITED;
        const bool allowsInvites = rank == GUILD_GUEST || GuildCliGetStatus(OWN_GUILD) >= GUILD_STATUS_HALL;
        const u32 hint = isObserver      ? 0
                         : !canInvite    ? HINTS_NO_PERMISSION[rowIndex]
                         : allowsInvites ? INVITE_HINTS[rowIndex]
                                         : HINT_NO_HALL;
        GuildListUpdateInviteRows(GetList(), MakeGroupDesc(rank),
                                  {.hint = hint,
                                   .canInvite = canInvite,
                                   .request = canInvite && allowsInvites ? &REQUESTS[rowIndex] : nullptr});
    }
}

void CRosterPage::OnTimer(const FrameMsgTimer & timer) {
    FrameSetTimer(Id(), timer.code, SECONDS_PER_MINUTE);
    u32 cursor = 0;
    while (const GuildMember * member = GuildCliNextMember(&cursor)) {
        const FrameId row = GmGroupListGetItem(GetList(), member->memberId);
        if (!row) continue;
        CtlCall(row, &CMemberRow::Refresh);
        // sorting depends on the time since the last login
        GmGroupListResortItem(GetList(), member->memberId);
    }
}

void GuildRosterProc(const FrameMsg & msg) { UiCtlInstanceProc<CRosterPage>(msg); }
