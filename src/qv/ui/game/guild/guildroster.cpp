// Who belongs to the guild, by rank: each with what the player may do about him.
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

constexpr u32 WHISPER = GUILD_REQUESTS;  // in the menu, beside the requests

static const CodedChar * Named(u32 text, const char16_t * name) {
    return TextEncode(TextId{text}, {{TEXT_STR1, name}});
}
static bool IsPlayer(const GuildMember & member) {
    return std::u16string_view(member.characterName) == MissionCliGetCharacterName();
}
constexpr u32 A_MINUTE = 60;
static u32 SecondsAway(const GuildMember & member) {
    constexpr u32 MS = 1000;
    return member.minutes * A_MINUTE + (TimeGetMs() - member.receivedMs) / MS;
}

// --- One of them ------------------------------------------------------------------------------------

namespace {

class CMenuIcon final : public GmMenuIcon<GUILD_ART_MENU> {
    u32 GetCell(uptr, bool isOpen) override { return isOpen; }
};

class CMember final : public GmDockPanel {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

    void Show();  // also when time has passed, or he has changed

private:
    enum Part : u32 {
        CHILD_MENU,
        CHILD_NAME,
        CHILD_STATUS,
        CHILD_QUESTION
    };

    void OnCreate(FrameParam param) override;
    void OnLayout(GmDockLayout & place) override {
        constexpr f32 GAP = 6, STATUS = 150;
        place.Add(Child(CHILD_MENU), GM_DOCK_LEFT);
        place.AddSpace(GAP, FRAME_MARGIN_LEFT);
        place.Add(Child(CHILD_STATUS), GM_DOCK_RIGHT, GmDockLayout::MinWidth(STATUS));
        place.Add(Child(CHILD_NAME), FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_CENTRE);
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.isDouble && mouse.button == FRAME_BUTTON_LEFT) Whisper();
    }
    void ShowTip(const GuildMember & member, const CodedChar * status);
    void FillMenu();
    void AddEntry(u32 action, const CodedChar * text, bool isEnabled = true) {
        UiCtlDropMenuAddEntry(Child(CHILD_MENU), {.value = action, .text = text}, isEnabled);
    }
    void AddOwnEntries(const GuildMember & member);
    void AddOthersEntries(const GuildMember & member);
    void OnChosen(const MenuChosen & notify);
    void OnConfirmed();
    void Whisper() const;

    u32 m_member = 0;
    u32 m_asked = 0;  // a GuildRequest that he has still to confirm
};

}  // namespace

void CMember::OnCreate(FrameParam param) {
    static constexpr UiDropMenuIcon MENU = {UiCtlInstanceProc<CMenuIcon>, 0};
    const UiChild CHILDREN[] = {
        {CHILD_MENU, nullptr, UiCtlDropMenuProc, TEXT_EMPTY, 0, 0, &MENU},
        {CHILD_NAME, nullptr, CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_SINGLE_LINE},
        {CHILD_STATUS, nullptr, CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_RIGHT}};
    if (!VERIFY(param.Is<u32>())) return;
    m_member = *param.As<u32>();
    if (!CreateChildren(CHILDREN)) return;
    Listen<GuildRankChanged>(&CMember::Show);
    HandleChild<MenuOpened>(CHILD_MENU, &CMember::FillMenu);
    HandleChild(CHILD_MENU, &CMember::OnChosen);
    HandleChild<DlgYes>(CHILD_QUESTION, &CMember::OnConfirmed);
    Show();
}

void CMember::Show() {
    static constexpr u32 STATUS[] = {493, 494, 492, 491};
    constexpr TextId TEXT_STATUS{557}, TEXT_AWAY{38395};
    const GuildMember * member = GuildCliGetMember(m_member);
    if (!member) return;
    const u32 rank = GuildCliGetPlayerRank();
    const bool isHere = member->status != FRIEND_OFFLINE;
    const bool isGuest = member->rank == GUILD_GUEST;
    const u32 color = isHere || isGuest ? UI_CREAM : UI_GREY;
    const CodedChar * status =
        TextEncode(TextId{STATUS[std::min<u32>(member->status, ArrayLength(STATUS) - 1)]});
    const CodedChar * away =
        isHere || !SecondsAway(*member) ? nullptr : ConstTimeFormatElapsed(SecondsAway(*member));
    CtlTextSetText(Child(CHILD_NAME), member->accountName);
    CtlTextSetCodedText(Child(CHILD_STATUS), isGuest ? TextEncode(TEXT_EMPTY) : away ? away : status);
    CtlTextSetColor(Child(CHILD_NAME), isGuest ? 0 : color);
    CtlTextSetColor(Child(CHILD_STATUS), color);
    FrameEnable(Child(CHILD_MENU),
                isHere || IsPlayer(*member) || (rank > GUILD_MEMBER && rank > member->rank));
    ShowTip(*member, away ? TextEncode(TEXT_AWAY, {{TEXT_CODED1, status}, {TEXT_CODED2, away}})
                          : TextEncode(TEXT_STATUS, {{TEXT_CODED1, status}}));
}

void CMember::ShowTip(const GuildMember & member, const CodedChar * status) {
    constexpr u32 TEXT_PLAYS = 559, TEXT_INVITED = 553, TEXT_JOINED = 554, TEXT_BY = 555;
    constexpr TextId TEXT_LINE{2};
    const bool isFull = member.rank >= GUILD_MEMBER;
    const CodedChar * tip = GmEscapeMarkup(member.accountName);
    const auto add = [&tip](const CodedChar * line) {
        if (line) tip = tip ? TextConcat(TextAppend(tip, TEXT_LINE), line) : line;
    };
    const auto quoted = [](u32 text, const char16_t * name) {
        return *name ? TextEncode(TextId{text}, {{TEXT_CODED1, GmEscapeMarkup(name)}}) : nullptr;
    };
    if (std::u16string_view(member.characterName) != member.accountName)
        add(quoted(TEXT_PLAYS, member.characterName));
    if (member.since)
        add(TextEncode(TextId{isFull ? TEXT_JOINED : TEXT_INVITED},
                       {{TEXT_CODED1, ConstTimeFormatDate(member.since, CONST_DATE_LONG)}}));
    add(quoted(TEXT_BY, member.inviter));
    if (isFull) add(GmEscapeMarkup(member.note)), add(status);
    UiTipSet(Id(), tip);
}

// --- What the player may do about him ---------------------------------------------------------------

void CMember::AddOwnEntries(const GuildMember & member) {
    constexpr u32 TEXT_LEAVE = 564, TEXT_DISBAND = 567, TEXT_LEADS_OTHERS = 1852, TEXT_HAS_MEMBERS = 641;
    const char16_t * guild = GuildCliGetName(0);
    const GuildRecord * leader = GuildCliGetAllianceLeader();
    if (member.rank == GUILD_MEMBER || member.rank == GUILD_OFFICER)
        return AddEntry(GUILD_LEAVE, Named(TEXT_LEAVE, guild));
    if (member.rank != GUILD_LEADER) return;
    u32 cursor = 0, allies = 0;
    while (GuildCliNextAllianceGuild(&cursor)) ++allies;
    if (leader && leader->guild == GuildCliGetPlayerGuildId() && allies > 1)
        return AddEntry(GUILD_DISBAND, Named(TEXT_LEADS_OTHERS, guild), false);
    if (GuildCliCountFullMembers() > 1) return AddEntry(GUILD_DISBAND, Named(TEXT_HAS_MEMBERS, guild), false);
    AddEntry(GUILD_DISBAND, Named(TEXT_DISBAND, guild));
}

void CMember::AddOthersEntries(const GuildMember & member) {
    constexpr u32 TEXT_CANCEL_GUEST = 548, TEXT_PROMOTE = 568, TEXT_CANCEL = 563, TEXT_KICK = 562,
                  TEXT_SET_LEADER = 561, TEXT_DEMOTE = 560;
    const u32 rank = GuildCliGetPlayerRank();
    const char16_t * name = member.accountName;
    if (rank < GUILD_OFFICER) return;
    if (member.rank == GUILD_GUEST) AddEntry(GUILD_CANCEL_GUEST, Named(TEXT_CANCEL_GUEST, name));
    if (member.rank == GUILD_MEMBER) AddEntry(GUILD_PROMOTE, Named(TEXT_PROMOTE, name));
    if (member.rank == GUILD_INVITED) AddEntry(GUILD_CANCEL_INVITE, Named(TEXT_CANCEL, name));
    if (member.rank >= GUILD_MEMBER && member.rank < rank) AddEntry(GUILD_KICK, Named(TEXT_KICK, name));
    if (rank != GUILD_LEADER || member.rank < GUILD_MEMBER) return;
    UiCtlDropMenuAddRow(Child(CHILD_MENU));
    AddEntry(GUILD_SET_LEADER, Named(TEXT_SET_LEADER, name));
    if (member.rank == GUILD_OFFICER) AddEntry(GUILD_DEMOTE, Named(TEXT_DEMOTE, name));
}

void CMember::FillMenu() {
    constexpr u32 TEXT_WHISPER = 443;
    const GuildMember * member = GuildCliGetMember(m_member);
    if (!member) return;
    if (member->status != FRIEND_OFFLINE) AddEntry(WHISPER, Named(TEXT_WHISPER, member->accountName));
    if (IsPlayer(*member))
        AddOwnEntries(*member);
    else
        AddOthersEntries(*member);
}

void CMember::OnChosen(const MenuChosen & chosen) {
    constexpr struct {
        GuildRequest request;
        u32 question;
    } QUESTIONS[] = {{GUILD_DEMOTE, 608},        {GUILD_SET_LEADER, 609},  {GUILD_DISBAND, 640},
                     {GUILD_CANCEL_INVITE, 611}, {GUILD_KICK, 613},        {GUILD_LEAVE, 614},
                     {GUILD_PROMOTE, 615},       {GUILD_CANCEL_GUEST, 616}};
    const GuildMember * member = GuildCliGetMember(m_member);
    if (chosen.value == WHISPER) return Whisper();
    const auto * row =
        std::ranges::find(QUESTIONS, chosen.value, [](const auto & each) { return uptr{each.request}; });
    if (!member || row == std::end(QUESTIONS) || Child(CHILD_QUESTION)) return;
    m_asked = row->request;
    GuildAskPlayer(Id(), CHILD_QUESTION,
                   TextEncode(TextId{row->question}, {{TEXT_CODED1, GmEscapeMarkup(member->accountName)}}));
}

void CMember::OnConfirmed() {
    const GuildMember * member = GuildCliGetMember(m_member);
    const auto request = static_cast<GuildRequest>(std::exchange(m_asked, 0));
    const bool isOwn = request == GUILD_DISBAND || request == GUILD_LEAVE;
    if (request && member) GuildRequestStart(request, isOwn ? GuildCliGetName(0) : member->accountName);
}

void CMember::Whisper() const {
    const GuildMember * member = GuildCliGetMember(m_member);
    if (member && member->status != FRIEND_OFFLINE)
        FrameBroadcast(WhisperStart{member->characterName[0] ? member->characterName : member->accountName});
}

// --- All of them ------------------------------------------------------------------------------------

namespace {

class CRoster final : public UiCtlInstance {
private:
    enum Part : u32 {
        CHILD_MEMBERS,
        CHILD_TABARD
    };

    void OnCreate(FrameParam) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    FrameId List() const { return Child(CHILD_MEMBERS); }
    void Add(const GuildMember & member);
    void ShowName(u32 rank);
    void OfferInvites();
    void ShowTabard() { FrameShow(Child(CHILD_TABARD), GuildCliGetTabard(0) != nullptr); }

    void OnOpened(const ListGroupOpened & opened) {
        const u32 bit = 1u << opened.group;
        u32 & closed = GuildContextGet().closedRanks;
        closed = opened.isOpen ? closed & ~bit : closed | bit;
    }
    void OnAdded(const GuildMemberAdded & added) { Add(*added.member), OfferInvites(); }
    void OnRemoved(const GuildMemberRemoved & removed) {
        const u32 rank = GmGroupListGetItemGroup(List(), removed.member);
        GmGroupListRemoveItem(List(), removed.member);
        OfferInvites(), ShowName(rank);
    }
    void OnChanged(const GuildMemberChanged & changed);
    void OnTabard(const GuildTabardChanged &) { ShowTabard(); }
    void OnStatus(const GuildStatusChanged &) { OfferInvites(), ShowTabard(); }
};

u32 PlaceOf(u32 rank) {
    constexpr u32 PLACES[GUILD_RANKS] = {5, 3, 4, 2, 1, 0};
    return PLACES[rank];
}
bool IsGroupBehind(FrameId a, FrameId b) { return PlaceOf(FrameGetChildId(a)) > PlaceOf(FrameGetChildId(b)); }

// Who is there first, by name; then who was there last, as far as it is shown; then those of whom nobody knows.
bool IsMemberBehind(FrameId a, FrameId b) {
    const u32 first = FrameGetChildId(a), second = FrameGetChildId(b);
    const GuildMember * left = GuildCliGetMember(first);
    const GuildMember * right = GuildCliGetMember(second);
    if (!left || !right) return !left && (right || first > second);
    const auto away = [](const GuildMember & member) -> std::array<u32, 3> {
        if (member.status != FRIEND_OFFLINE) return {};
        const TimeUnitCount time = TimeToUnitCount(SecondsAway(member));
        return {time.count ? 1u : 2u, time.unit, time.count};
    };
    const std::array leftAway = away(*left), rightAway = away(*right);
    return leftAway != rightAway ? leftAway > rightAway
                                 : std::u16string_view(left->accountName) > right->accountName;
}

const CodedChar * NameOf(u32 rank) {  // with how many there are
    constexpr u32 NAMES[GUILD_RANKS] = {3, 35881, 36692, 36696, 36699, 36697};
    constexpr TextId WITH_TOTAL{33692}, WITH_ONLINE{35880};
    u32 cursor = 0, total = 0, online = 0;
    while (const GuildMember * member = GuildCliNextMember(&cursor))
        if (member->rank == rank) ++total, online += member->status != FRIEND_OFFLINE;
    const CodedChar * name = TextEncode(TextId{NAMES[rank]});
    if (rank == GUILD_LEADER || !total) return name;
    if (rank == GUILD_GUEST) return TextEncode(WITH_TOTAL, {{TEXT_CODED1, name}, {TEXT_NUM1, total}});
    return TextEncode(WITH_ONLINE, {{TEXT_CODED1, name}, {TEXT_NUM1, online}, {TEXT_NUM2, total}});
}
GmGroupDesc GroupOf(u32 rank) {
    return {rank, {NameOf(rank), !(GuildContextGet().closedRanks >> rank & 1), IsMemberBehind}};
}

}  // namespace

void CRoster::OnCreate(FrameParam) {
    static constexpr CtlFrameListSortProc SORT = IsGroupBehind;
    const UiChild CHILDREN[] = {{CHILD_MEMBERS, u"Members", GmGroupListProc, TEXT_EMPTY,
                                 GM_GROUP_LIST_NO_PANEL | GM_GROUP_LIST_INDENTED, 0, &SORT},
                                {CHILD_TABARD, u"Tabard", UiCtlTabardProc, TEXT_EMPTY,
                                 UI_TABARD_OWN | UI_TABARD_SMALL | UI_TABARD_CLOTH}};
    if (!CreateChildren(CHILDREN, u"GuildRoster")) return;
    FrameSetDepth(Child(CHILD_TABARD), -1);
    HandleChild(CHILD_MEMBERS, &CRoster::OnOpened);
    Listen<GuildMemberAdded>(&CRoster::OnAdded);
    Listen<GuildMemberRemoved>(&CRoster::OnRemoved);
    Listen<GuildMemberChanged>(&CRoster::OnChanged);
    Listen<GuildRankChanged>(&CRoster::OfferInvites);
    Listen<GuildStatusChanged>(&CRoster::OnStatus);
    Listen<GuildTabardChanged>(&CRoster::OnTabard);
    u32 cursor = 0;
    while (const GuildMember * member = GuildCliNextMember(&cursor)) Add(*member);
    OfferInvites();
    ShowTabard();
    FrameSetTimer(Id(), 0, A_MINUTE);
}

void CRoster::ShowName(u32 rank) {
    if (const FrameId group = GmGroupListGetGroup(List(), rank)) GmGroupSetName(group, NameOf(rank));
}

void CRoster::Add(const GuildMember & member) {
    GmGroupListAddItem(List(), GroupOf(member.rank), member.member, UiCtlInstanceProc<CMember>,
                       &member.member);
    ShowName(member.rank);
}

void CRoster::OnChanged(const GuildMemberChanged & changed) {
    const GuildMember & member = *changed.member;
    if (GmGroupListGetItemGroup(List(), member.member) != member.rank) {
        OnRemoved({member.member});
        Add(member);
        return OfferInvites();
    }
    CtlCall(GmGroupListGetItem(List(), member.member), &CMember::Show);
    GmGroupListResortItem(List(), member.member);
    ShowName(member.rank);
}

// Officers invite guests, and new members once there is a hall for them. Others see only who is there.
void CRoster::OfferInvites() {
    constexpr u32 MAY_NOT[] = {36693, 36694}, NOT_YET = 36695, MAY[] = {516, 515};
    constexpr GuildRequest REQUESTS[] = {GUILD_INVITE_AS_GUEST, GUILD_INVITE_AS_MEMBER};
    const bool isObserver = MissionCliIsObserver();
    const bool canInvite = GuildCliGetPlayerRank() >= GUILD_OFFICER && !isObserver;
    for (const u32 rank : {GUILD_GUEST, GUILD_INVITED}) {
        const u32 row = rank == GUILD_INVITED;
        const bool isPossible = rank == GUILD_GUEST || GuildCliGetStatus(0) >= GUILD_STATUS_HALL;
        const u32 hint = isObserver ? 0 : !canInvite ? MAY_NOT[row] : isPossible ? MAY[row] : NOT_YET;
        GuildListOffer(List(), GroupOf(rank),
                       {hint, canInvite, canInvite && isPossible ? &REQUESTS[row] : nullptr});
    }
}

void CRoster::OnTimer(const FrameMsgTimer & timer) {
    FrameSetTimer(Id(), timer.code, A_MINUTE);
    u32 cursor = 0;
    while (const GuildMember * member = GuildCliNextMember(&cursor)) {
        const FrameId row = GmGroupListGetItem(List(), member->member);
        if (!row) continue;
        CtlCall(row, &CMember::Show);
        GmGroupListResortItem(List(), member->member);  // who had left just now has a time
    }
}

void GuildRosterProc(const FrameMsg & msg) { UiCtlInstanceProc<CRoster>(msg); }
