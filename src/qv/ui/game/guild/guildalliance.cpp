// The allied guilds, by their part in the alliance, and what their leaders may do.
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/const/consttext.h"
#include "qv/const/consttime.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/guild/guildint.h"
#include "qv/ui/game/guild/guildrequests.h"
#include "qv/ui/shared/uitabard.h"
#include "qv/ui/uievents.h"
#include <string_view>

constexpr u32 PALE = 0xFFFFEAB8, LIGHT = 0xFFF0F0F0;

// --- One guild --------------------------------------------------------------------------------------

namespace {

class CAlly final : public GmRow {
public:
    struct Refresh {
        static constexpr u32 ID = 0x50;
    };

private:
    enum Part : u32 {
        CHILD_TABARD,
        CHILD_FACTION,
        CHILD_TITLE,
        CHILD_DATE
    };

    void OnCreate(const void * param) override;
    void OnSelected(bool isSelected) override {
        CtlTextMlSetColor(Child(CHILD_TITLE), isSelected ? PALE : LIGHT);
    }
    void Show();

    u32 m_guild = 0;
};

}  // namespace

void CAlly::OnCreate(const void * param) {
    static constexpr UiChild CHILDREN[] = {
        {CHILD_TABARD, u"Tabard", UiCtlTabardProc, TEXT_EMPTY, UI_TABARD_SMALL},
        {CHILD_FACTION, u"TxtFaction", CtlTextProc},
        {CHILD_TITLE, u"TxtTitle", CtlTextMlProc},
        {CHILD_DATE, u"TxtJoinDate", CtlTextProc}};
    GmRow::OnCreate(param);
    m_guild = *static_cast<const u32 *>(param);
    FrameSetUserData(Id(), m_guild);
    if (!CreateChildren(CHILDREN, u"GuildAllianceMember")) return;
    for (const UiChild & child : CHILDREN) FrameIgnoreMouse(Child(child.code));
    FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_HEADER_1);
    Handle<Refresh>(&CAlly::Show);
    Show();
}

void CAlly::Show() {
    constexpr TextId TEXT_FACTION{34456}, TEXT_JOINED{566}, TEXT_INVITED{31678};
    const GuildRecord * guild = GuildCliGet(m_guild);
    if (!guild) return;
    const GuildTabard * tabard = GuildCliGetTabard(m_guild);
    CtlTextMlSetCodedText(Child(CHILD_TITLE), GuildNameText(guild->name, guild->tag));
    CtlTextSetCodedText(Child(CHILD_FACTION), TextEncode(TEXT_FACTION, {{TEXT_NUM1, guild->faction}}));
    FrameShow(Child(CHILD_DATE), guild->joined != 0);
    if (guild->joined)
        CtlTextSetCodedText(Child(CHILD_DATE),
                            TextEncode(guild->role == GUILD_ALLY_INVITED ? TEXT_INVITED : TEXT_JOINED,
                                       {{TEXT_CODED1, ConstTimeFormatDate(guild->joined, CONST_DATE_LONG)}}));
    if (tabard) UiCtlTabardSet(Child(CHILD_TABARD), {0, tabard});
    FrameShow(Child(CHILD_TABARD), tabard != nullptr);
}

// --- All of them ------------------------------------------------------------------------------------

namespace {

constexpr u32 ROLES = GUILD_ALLY_LEADER + 1;
constexpr u32 ITEM_HINT = ~0u - 1, ITEM_INVITE = ~0u;  // behind those who are invited

class CAlliance final : public UiCtlInstance {
private:
    enum Part : u32 {
        CHILD_GUILDS,
        CHILD_TABARD,
        CHILD_INVITATIONS,
        CHILD_REMOVE,
        CHILD_LEAVE,
        CHILD_LEAVE_HALL,
        CHILD_CANCEL_INVITE,
        CHILD_VISIT,
        CHILD_QUESTION,
    };

    void OnCreate(const void *) override;
    void OnSize(const FrameMsgSize & size) override;
    void OnGroup(const ItemNotified & group);
    void OnGuild(const RowNotified & guild);

    FrameId List() const { return Child(CHILD_GUILDS); }
    FrameId GroupOf(u32 role) const { return CtlFrameListGetItemFrameId(List(), role); }
    FrameId Group(u32 role);
    void Add(const GuildRecord & guild);
    void Remove(u32 guild);
    void Count(u32 role);
    void Select(u32 guild, u32 role);
    void OfferInvite();
    void ShowButtons();
    void ShowTabard();
    void ShowInvitations();

    void OnAlly(const AllyChanged & changed);
    void OnAllyGone(const AllyRemoved & removed) { Remove(removed.guild); }
    void OnCleared() {
        for (u32 role = GUILD_ALLY_INVITED; role < ROLES; ++role) GuildListRemove(List(), role);
        m_selected = 0;
        OfferInvite(), ShowButtons();
    }
    void OnGuild(u32 guild);
    void OnData(const GuildDataChanged & changed) { OnGuild(changed.guild); }
    void OnTabard(const GuildTabardChanged & changed) { OnGuild(changed.guild); }
    void OnRank() { OfferInvite(), ShowButtons(); }
    void OnAnswered(const GuildAnswered & answered) {
        if (answered.transaction == m_pending) m_pending = 0, ShowButtons();
    }

    void Ask(GuildRequest request);
    void AskRemove() { Ask(GUILD_REMOVE_GUILD); }
    void AskLeave() { Ask(GUILD_LEAVE_ALLIANCE); }
    void AskCancel() { Ask(GUILD_CANCEL_GUILD_INVITE); }
    void OnConfirmed();
    void Visit() {
        if (const GuildRecord * guild = m_selected ? GuildCliGet(m_selected) : nullptr)
            GuildTravelToHall(guild->key.bytes);
    }
    void LeaveHall() { FrameBroadcast(TravelFromGuildHall{}); }

    u32 m_selected = 0, m_pending = 0, m_asked = 0;
};

bool IsGroupBehind(FrameId a, FrameId b) {
    return FrameGetUserData(a) < FrameGetUserData(b);
}  // the leader first
bool IsGuildBehind(FrameId a, FrameId b) {
    const uptr first = FrameGetUserData(a), second = FrameGetUserData(b);
    const GuildRecord * left = first < ITEM_HINT ? GuildCliGet(static_cast<u32>(first)) : nullptr;
    const GuildRecord * right = second < ITEM_HINT ? GuildCliGet(static_cast<u32>(second)) : nullptr;
    if (!left || !right) return !left && (right || first > second);
    return std::u16string_view(left->name) > right->name;
}

}  // namespace

void CAlliance::OnCreate(const void *) {
    static constexpr CtlViewPage PAGE = {0, CtlFrameListProc};
    static constexpr UiChild CHILDREN[] = {
        {CHILD_GUILDS, nullptr, UiCtlViewProc, TEXT_EMPTY, CTLVIEW_STYLE_SCROLL_RIGHT, 0, &PAGE},
        {CHILD_TABARD, nullptr, UiCtlTabardProc, TEXT_EMPTY, UI_TABARD_SMALL},
        {CHILD_REMOVE, nullptr, UiCtlBtnProc, TextId{507}, CTLBTN_STYLE_PLAIN},
        {CHILD_LEAVE, nullptr, UiCtlBtnProc, TextId{565}, CTLBTN_STYLE_PLAIN},
        {CHILD_LEAVE_HALL, nullptr, UiCtlBtnProc, TextId{512}, CTLBTN_STYLE_PLAIN},
        {CHILD_CANCEL_INVITE, nullptr, UiCtlBtnProc, TextId{509}, CTLBTN_STYLE_PLAIN},
        {CHILD_VISIT, nullptr, UiCtlBtnProc, TextId{508}, CTLBTN_STYLE_PLAIN}};
    if (!CreateChildren(CHILDREN)) return;
    CtlFrameListSetSortHandler(List(), IsGroupBehind);
    FrameSubclass(List(), UiCtlPanelSkinProc);
    u32 cursor = 0;
    while (const GuildRecord * guild = GuildCliNextAllianceGuild(&cursor)) Add(*guild);
    OfferInvite(), ShowInvitations(), ShowTabard(), ShowButtons();
    When(CHILD_GUILDS, &CAlliance::OnGroup);
    When(CHILD_GUILDS, &CAlliance::OnGuild);
    When(CHILD_REMOVE, &CAlliance::AskRemove);
    When(CHILD_LEAVE, &CAlliance::AskLeave);
    When(CHILD_CANCEL_INVITE, &CAlliance::AskCancel);
    When(CHILD_LEAVE_HALL, &CAlliance::LeaveHall);
    When(CHILD_VISIT, &CAlliance::Visit);
    When<DlgYes>(CHILD_QUESTION, &CAlliance::OnConfirmed);
    Listen<AllyChanged>(&CAlliance::OnAlly);
    Listen<AllyRemoved>(&CAlliance::OnAllyGone);
    Listen<AlliesCleared>(&CAlliance::OnCleared);
    Listen<GuildRankChanged>(&CAlliance::OnRank);
    Listen<GuildTabardChanged>(&CAlliance::OnTabard);
    Listen<GuildDataChanged>(&CAlliance::OnData);
    Listen<GuildInvited>(&CAlliance::ShowInvitations);
    Listen<GuildInviteGone>(&CAlliance::ShowInvitations);
    Listen<GuildAnswered>(&CAlliance::OnAnswered);
}

// The tabard and the buttons stand beside the list; what guilds offer the player's own lies above both.
void CAlliance::OnSize(const FrameMsgSize & size) {
    constexpr f32 WIDTH = 150, GAP = 6, INVITATIONS = 130;
    constexpr u32 BUTTONS[] = {CHILD_VISIT, CHILD_LEAVE_HALL, CHILD_LEAVE, CHILD_REMOVE, CHILD_CANCEL_INVITE};
    GmPlace place(size);
    if (const FrameId invitations = Child(CHILD_INVITATIONS)) {
        place.Add(invitations, GM_PLACE_TOP_ROW, GmPlace::Height(INVITATIONS));
        place.AddSpace(GAP, FRAME_MARGIN_TOP);
    }
    const Rect2f free = place.Free();
    const f32 left = free.x1 - WIDTH;
    f32 top = free.y1;
    if (const FrameId tabard = Child(CHILD_TABARD); FrameIsShown(tabard)) {
        FrameSetRect(tabard, {left, top - WIDTH / 2}, {WIDTH, WIDTH / 2});
        top -= WIDTH / 2 + GAP;
    }
    for (const u32 code : BUTTONS) {
        const FrameId button = Child(code);
        if (!FrameIsShown(button)) continue;
        const f32 height = FrameCalcSize(button, {0, 0}).y;
        FrameSetRect(button, {left, top - height}, {WIDTH, height});
        top -= height + GAP;
    }
    FrameSetRect(List(), {free.x0, free.y0}, {left - GAP - free.x0, free.y1 - free.y0});
}

// --- The list ---------------------------------------------------------------------------------------

FrameId CAlliance::Group(u32 role) {
    if (const FrameId there = GroupOf(role)) return there;
    const bool isOpen = !(GuildContextGet().closedRoles >> role & 1);
    const GmGroup group = {TextEncode(TEXT_EMPTY), isOpen, IsGuildBehind, CtlFrameListSelProc};
    const FrameId made = CtlFrameListAddItem(List(), 0, role, GmGroupProc, &group);
    FrameSetUserData(made, role);
    CtlFrameListResortItem(List(), role);
    return made;
}

void CAlliance::Count(u32 role) {
    constexpr u32 NAMES[ROLES] = {3, 506, 505, 504};
    constexpr TextId WITH_TOTAL{33692};
    u32 cursor = 0, total = 0;
    while (const GuildRecord * guild = GuildCliNextAllianceGuild(&cursor)) total += guild->role == role;
    const CodedChar * name = TextEncode(TextId{NAMES[role]});
    if (const FrameId group = GroupOf(role))
        GmGroupSetName(group,
                       total > 1 ? TextEncode(WITH_TOTAL, {{TEXT_CODED1, name}, {TEXT_NUM1, total}}) : name);
}

void CAlliance::Add(const GuildRecord & guild) {
    const FrameId list = GmGroupGetList(Group(guild.role));
    CtlFrameListAddItem(list, 0, guild.guild, UiCtlInstanceProc<CAlly>, &guild.guild);
    CtlFrameListResortItem(list, guild.guild);
    Count(guild.role);
}

void CAlliance::Remove(u32 guild) {
    if (m_selected == guild) m_selected = 0;
    for (u32 role = GUILD_ALLY_INVITED; role < ROLES; ++role) {
        const FrameId group = GroupOf(role), list = group ? GmGroupGetList(group) : FRAME_NONE;
        if (!list || !CtlFrameListGetItemFrameId(list, guild)) continue;
        CtlFrameListRemoveItem(list, guild);
        if (CtlFrameListIsEmpty(list)) CtlFrameListRemoveItem(List(), role);
        Count(role);
    }
    ShowButtons();
}

void CAlliance::OnAlly(const AllyChanged & changed) {
    const GuildRecord & guild = *changed.guild;
    const FrameId group = GroupOf(guild.role), list = group ? GmGroupGetList(group) : FRAME_NONE;
    const FrameId item = list ? CtlFrameListGetItemFrameId(list, guild.guild) : FRAME_NONE;
    if (item) {
        FrameSend(item, CAlly::Refresh{});
    } else {
        Remove(guild.guild);
        Add(guild);
    }
    if (guild.role == GUILD_ALLY_LEADER) ShowTabard();
    if (guild.guild == GuildCliGetPlayerGuildId()) OfferInvite();
    ShowButtons();
}

void CAlliance::OnGuild(u32 guild) {
    const GuildRecord * record = GuildCliGet(guild);
    if (!record || !record->role) return;
    if (record->role == GUILD_ALLY_LEADER) ShowTabard();
    if (const FrameId group = GroupOf(record->role))
        if (const FrameId item = CtlFrameListGetItemFrameId(GmGroupGetList(group), guild))
            FrameSend(item, CAlly::Refresh{});
}

// One guild is chosen among all groups.
void CAlliance::Select(u32 guild, u32 role) {
    m_selected = guild;
    for (u32 other = GUILD_ALLY_INVITED; other < ROLES; ++other)
        if (const FrameId group = GroupOf(other); group && other != role)
            CtlFrameListClearSelection(GmGroupGetList(group));
    ShowButtons();
}

void CAlliance::OnGroup(const ItemNotified & group) {
    const u32 bit = 1u << (group.item & 31);
    u32 & closed = GuildContextGet().closedRoles;
    if (const auto * opened = group.what.As<GroupOpened>())
        closed = opened->isOpen ? closed & ~bit : closed | bit;
}

void CAlliance::OnGuild(const RowNotified & guild) {
    if (guild.what.Is<ListSelected>()) Select(guild.row, guild.group);
    if (!guild.what.Is<ListActed>()) return;
    for (const u32 button : {CHILD_LEAVE_HALL, CHILD_VISIT})
        if (FrameIsShown(Child(button)) && FrameIsEnabled(Child(button))) return CtlBtnClick(Child(button));
}

void CAlliance::OfferInvite() {
    enum Hint {
        NOT_LEADER,
        TOO_SMALL,
        NO_FACTION,
        OPEN
    };
    constexpr u32 HINTS[] = {33164, 33165, 33162, 514};
    const bool isLeader = GuildCliIsAllianceLeader();
    if (MissionCliIsObserver() || (!isLeader && !GroupOf(GUILD_ALLY_INVITED))) return;
    const Hint hint = !isLeader                                          ? NOT_LEADER
                      : GuildCliGetStatus(0) < GUILD_HAS_TABARD          ? TOO_SMALL
                      : GuildCliGetSummary().faction >= GUILD_NO_FACTION ? NO_FACTION
                                                                         : OPEN;
    const FrameId list = GmGroupGetList(Group(GUILD_ALLY_INVITED));
    GuildListRemove(list, ITEM_HINT), GuildListRemove(list, ITEM_INVITE);
    const auto add = [=](u32 code, FrameProc proc, const void * param) {
        FrameSetUserData(CtlFrameListAddItem(list, 0, code, proc, param), code);
        CtlFrameListResortItem(list, code);
    };
    static constexpr GuildRequest INVITE = GUILD_INVITE_GUILD;
    add(ITEM_HINT, CtlTextMlProc, TextEncode(TextId{HINTS[hint]}));
    if (hint == OPEN) add(ITEM_INVITE, GuildInviteEditProc, &INVITE);
    Count(GUILD_ALLY_INVITED);
}

// --- Beside it --------------------------------------------------------------------------------------

void CAlliance::ShowTabard() {
    const GuildRecord * leader = GuildCliGetAllianceLeader();
    const GuildTabard * tabard = leader ? GuildCliGetTabard(leader->guild) : nullptr;
    if (tabard) UiCtlTabardSet(Child(CHILD_TABARD), {0, tabard});
    FrameShow(Child(CHILD_TABARD), tabard != nullptr);
    FrameInvalidateLayout(Id());
}

void CAlliance::ShowInvitations() {
    static constexpr GuildInviteKind KIND = GUILD_INVITE_ALLIANCE;
    u32 cursor = 0;
    bool hasAny = false;
    while (const GuildInvitation * invitation = GuildCliNextInvitation(&cursor))
        hasAny |= invitation->kind == KIND;
    const FrameId there = Child(CHILD_INVITATIONS);
    if (hasAny == (there != FRAME_NONE)) return;
    if (there)
        FrameDestroy(there);
    else
        FrameCreate(Id(), 0, CHILD_INVITATIONS, GuildInviteListProc, &KIND);
    FrameInvalidateLayout(Id());
}

void CAlliance::ShowButtons() {
    constexpr u32 HOMELESS_WORLD = 1;
    const GuildRecord * guild = m_selected ? GuildCliGet(m_selected) : nullptr;
    const bool isOwn = guild && guild->guild == GuildCliGetPlayerGuildId();
    const bool isFree = guild && !m_pending, leads = GuildCliIsAllianceLeader();
    const bool isInvited = guild && guild->role == GUILD_ALLY_INVITED;
    const bool isLeader = GuildCliGetPlayerRank() == GUILD_LEADER, isAtHome = GuildIsInHall();
    const auto show = [this](u32 code, bool isShown, bool isEnabled) {
        FrameShow(Child(code), isShown), FrameEnable(Child(code), isShown && isEnabled);
    };
    show(CHILD_VISIT, MissionCliGetMapWorld() != HOMELESS_WORLD && !(isOwn && isAtHome),
         isFree && guild->status >= GUILD_HAS_HALL && !isInvited);
    show(CHILD_REMOVE, guild && leads && !isOwn && !isInvited, isFree);
    show(CHILD_LEAVE, isOwn && isLeader, isFree && guild->role != GUILD_ALLY_LEADER);
    show(CHILD_LEAVE_HALL, isOwn && isAtHome, isFree);
    show(CHILD_CANCEL_INVITE, leads && isInvited, isFree);
    FrameInvalidateLayout(Id());
}

void CAlliance::Ask(GuildRequest request) {
    const GuildRecord * guild = m_selected ? GuildCliGet(m_selected) : nullptr;
    if (!guild || m_pending || Child(CHILD_QUESTION)) return;
    const u32 question = request == GUILD_REMOVE_GUILD ? 612 : request == GUILD_LEAVE_ALLIANCE ? 597 : 1850;
    m_asked = request;
    GuildAskPlayer(Id(), CHILD_QUESTION, TextEncode(TextId{question}, {{TEXT_CODED1, GmQuote(guild->name)}}));
}

void CAlliance::OnConfirmed() {
    const GuildRecord * guild = m_selected ? GuildCliGet(m_selected) : nullptr;
    const GuildRecord * leader = GuildCliGetAllianceLeader();
    const auto request = static_cast<GuildRequest>(std::exchange(m_asked, 0));
    if (!request || !guild) return;
    const GuildRecord named = request == GUILD_LEAVE_ALLIANCE && leader ? *leader : *guild;
    const u32 pending = GuildRequestStart(request, named.name, named.guild);
    if (IsGone()) return;
    m_pending = pending;
    ShowButtons();
}

void GuildAllianceProc(const FrameMsg & msg) { UiCtlInstanceProc<CAlliance>(msg); }
