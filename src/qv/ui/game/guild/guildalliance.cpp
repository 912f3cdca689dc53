// The allied guilds, by their part in the alliance, and what their leaders may do.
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
#include <string_view>

// --- One guild --------------------------------------------------------------------------------------

namespace {

class CAlly final : public GmRow {
public:
    void Show();

private:
    enum Part : u32 {
        CHILD_TABARD,
        CHILD_FACTION,
        CHILD_TITLE,
        CHILD_DATE
    };

    void OnCreate(FrameParam param) override;
    void OnSelected(bool isSelected) override {
        CtlTextMlSetColor(Child(CHILD_TITLE), isSelected ? UI_CREAM : UI_OFF_WHITE);
    }

    u32 m_guild = 0;
};

}  // namespace

void CAlly::OnCreate(FrameParam param) {
    static constexpr UiChild CHILDREN[] = {
        {CHILD_TABARD, u"Tabard", UiCtlTabardProc, TEXT_EMPTY, UI_TABARD_SMALL},
        {CHILD_FACTION, u"TxtFaction", CtlTextProc},
        {CHILD_TITLE, u"TxtTitle", CtlTextMlProc},
        {CHILD_DATE, u"TxtJoinDate", CtlTextProc}};
    GmRow::OnCreate(param);
    if (!VERIFY(param.Is<u32>())) return;
    m_guild = *param.As<u32>();
    if (!CreateChildren(CHILDREN, u"GuildAllianceMember")) return;
    for (const UiChild & child : CHILDREN) FrameIgnoreMouse(Child(child.code));
    FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_HEADER_1);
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

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & size) override;
    void OnSelected(const ListSelected & selected) { m_selected = selected.item, ShowButtons(); }
    void OnActed();
    void OnOpened(const ListGroupOpened & opened) {
        const u32 bit = 1u << opened.group;
        u32 & closed = GuildContextGet().closedRoles;
        closed = opened.isOpen ? closed & ~bit : closed | bit;
    }

    FrameId List() const { return Child(CHILD_GUILDS); }
    void Add(const GuildRecord & guild);
    void Remove(u32 guild);
    void ShowName(u32 role);
    void OfferInvite();
    void ShowButtons();
    void ShowTabard();
    void ShowInvitations();

    void OnAlly(const AllyChanged & changed);
    void OnAllyGone(const AllyRemoved & removed) { Remove(removed.guild), OfferInvite(), ShowButtons(); }
    void OnCleared() {
        GmGroupListClear(List());
        m_selected = 0;
        OfferInvite(), ShowButtons();
    }
    void OnGuild(u32 guild);
    void OnData(const GuildDataChanged & changed) { OnGuild(changed.guild); }
    void OnTabard(const GuildTabardChanged & changed) { OnGuild(changed.guild); }
    void OnRank() { OfferInvite(), ShowButtons(); }
    void OnAnswered(const GuildRequestCompleted & answered) {
        if (answered.transaction == m_pending) m_pending = 0, ShowButtons();
    }

    void Ask(GuildRequest request);
    void AskRemove() { Ask(GUILD_REMOVE_GUILD); }
    void ConfirmLeave() { Ask(GUILD_LEAVE_ALLIANCE); }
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
    return FrameGetChildId(a) < FrameGetChildId(b);
}  // the leader first
bool IsGuildBehind(FrameId a, FrameId b) {
    const u32 first = FrameGetChildId(a), second = FrameGetChildId(b);
    const GuildRecord * left = first < GUILD_FIRST_RESERVED_ID ? GuildCliGet(first) : nullptr;
    const GuildRecord * right = second < GUILD_FIRST_RESERVED_ID ? GuildCliGet(second) : nullptr;
    if (!left || !right) return !left && (right || first > second);
    return std::u16string_view(left->name) > right->name;
}

const CodedChar * NameOf(u32 role) {  // with how many there are
    constexpr u32 NAMES[ROLES] = {3, 506, 505, 504};
    constexpr TextId WITH_TOTAL{33692};
    u32 cursor = 0, total = 0;
    while (const GuildRecord * guild = GuildCliNextAllianceGuild(&cursor)) total += guild->role == role;
    const CodedChar * name = TextEncode(TextId{NAMES[role]});
    return total > 1 ? TextEncode(WITH_TOTAL, {{TEXT_CODED1, name}, {TEXT_NUM1, total}}) : name;
}
GmGroupDesc GroupOf(u32 role) {
    return {role, {NameOf(role), !(GuildContextGet().closedRoles >> role & 1), IsGuildBehind}};
}

}  // namespace

void CAlliance::OnCreate(FrameParam) {
    static constexpr CtlFrameListSortProc SORT = IsGroupBehind;
    const UiChild CHILDREN[] = {
        {CHILD_GUILDS, nullptr, GmGroupListProc, TEXT_EMPTY, GM_GROUP_LIST_INDENTED, 0, &SORT},
        {CHILD_TABARD, nullptr, UiCtlTabardProc, TEXT_EMPTY, UI_TABARD_SMALL | UI_TABARD_CLOTH},
        {CHILD_REMOVE, nullptr, UiCtlBtnProc, TextId{507}, CTLBTN_STYLE_PLAIN},
        {CHILD_LEAVE, nullptr, UiCtlBtnProc, TextId{565}, CTLBTN_STYLE_PLAIN},
        {CHILD_LEAVE_HALL, nullptr, UiCtlBtnProc, TextId{512}, CTLBTN_STYLE_PLAIN},
        {CHILD_CANCEL_INVITE, nullptr, UiCtlBtnProc, TextId{509}, CTLBTN_STYLE_PLAIN},
        {CHILD_VISIT, nullptr, UiCtlBtnProc, TextId{508}, CTLBTN_STYLE_PLAIN}};
    if (!CreateChildren(CHILDREN)) return;
    u32 cursor = 0;
    while (const GuildRecord * guild = GuildCliNextAllianceGuild(&cursor)) Add(*guild);
    OfferInvite(), ShowInvitations(), ShowTabard(), ShowButtons();
    HandleChild(CHILD_GUILDS, &CAlliance::OnSelected);
    HandleChild<ListActivated>(CHILD_GUILDS, &CAlliance::OnActed);
    HandleChild(CHILD_GUILDS, &CAlliance::OnOpened);
    HandleChild(CHILD_REMOVE, &CAlliance::AskRemove);
    HandleChild(CHILD_LEAVE, &CAlliance::ConfirmLeave);
    HandleChild(CHILD_CANCEL_INVITE, &CAlliance::AskCancel);
    HandleChild(CHILD_LEAVE_HALL, &CAlliance::LeaveHall);
    HandleChild(CHILD_VISIT, &CAlliance::Visit);
    HandleChild<DlgYes>(CHILD_QUESTION, &CAlliance::OnConfirmed);
    Listen<AllyChanged>(&CAlliance::OnAlly);
    Listen<AllyRemoved>(&CAlliance::OnAllyGone);
    Listen<AlliesCleared>(&CAlliance::OnCleared);
    Listen<GuildRankChanged>(&CAlliance::OnRank);
    Listen<GuildTabardChanged>(&CAlliance::OnTabard);
    Listen<GuildDataChanged>(&CAlliance::OnData);
    Listen<GuildInvited>(&CAlliance::ShowInvitations);
    Listen<GuildInviteRemoved>(&CAlliance::ShowInvitations);
    Listen<GuildRequestCompleted>(&CAlliance::OnAnswered);
}

// The tabard and the buttons stand beside the list; what guilds offer the player's own lies above both.
void CAlliance::OnSize(const FrameMsgSize & size) {
    constexpr f32 WIDTH = 150, GAP = 6, INVITATIONS = 130;
    constexpr u32 BUTTONS[] = {CHILD_VISIT, CHILD_LEAVE_HALL, CHILD_LEAVE, CHILD_REMOVE, CHILD_CANCEL_INVITE};
    GmDockLayout place(size);
    if (const FrameId invitations = Child(CHILD_INVITATIONS)) {
        place.Add(invitations, GM_DOCK_TOP_ROW, GmDockLayout::Height(INVITATIONS));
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

void CAlliance::ShowName(u32 role) {
    if (const FrameId group = GmGroupListGetGroup(List(), role)) GmGroupSetName(group, NameOf(role));
}

void CAlliance::Add(const GuildRecord & guild) {
    GmGroupListAddItem(List(), GroupOf(guild.role), guild.guild, UiCtlInstanceProc<CAlly>, &guild.guild);
    ShowName(guild.role);
}

void CAlliance::Remove(u32 guild) {
    const u32 role = GmGroupListGetItemGroup(List(), guild);
    GmGroupListRemoveItem(List(), guild);
    ShowName(role);
}

void CAlliance::OnAlly(const AllyChanged & changed) {
    const GuildRecord & guild = *changed.guild;
    if (GmGroupListGetItemGroup(List(), guild.guild) == guild.role) {
        CtlCall(GmGroupListGetItem(List(), guild.guild), &CAlly::Show);
    } else {
        Remove(guild.guild);
        Add(guild);
    }
    if (guild.role == GUILD_ALLY_LEADER) ShowTabard();
    OfferInvite(), ShowButtons();
}

void CAlliance::OnGuild(u32 guild) {
    const GuildRecord * record = GuildCliGet(guild);
    if (!record || !record->role) return;
    if (record->role == GUILD_ALLY_LEADER) ShowTabard();
    if (const FrameId row = GmGroupListGetItem(List(), guild)) CtlCall(row, &CAlly::Show);
}

void CAlliance::OnActed() {
    for (const u32 button : {CHILD_LEAVE_HALL, CHILD_VISIT})
        if (FrameIsShown(Child(button)) && FrameIsEnabled(Child(button))) return CtlBtnClick(Child(button));
}

void CAlliance::OfferInvite() {
    constexpr u32 NOT_LEADER = 33164, TOO_SMALL = 33165, NO_FACTION = 33162, OPEN = 514;
    static constexpr GuildRequest INVITE = GUILD_INVITE_GUILD;
    if (MissionCliIsObserver()) return;
    const bool isLeader = GuildCliIsAllianceLeader();
    const u32 hint = !isLeader                                          ? NOT_LEADER
                     : GuildCliGetStatus(0) < GUILD_STATUS_TABARD       ? TOO_SMALL
                     : GuildCliGetSummary().faction >= GUILD_NO_FACTION ? NO_FACTION
                                                                        : OPEN;
    GuildListOffer(List(), GroupOf(GUILD_ALLY_INVITED), {hint, isLeader, hint == OPEN ? &INVITE : nullptr});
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
    const GuildRecord * guild = m_selected ? GuildCliGet(m_selected) : nullptr;
    const bool isOwn = guild && guild->guild == GuildCliGetPlayerGuildId();
    const bool isFree = guild && !m_pending, leads = GuildCliIsAllianceLeader();
    const bool isInvited = guild && guild->role == GUILD_ALLY_INVITED;
    const bool isLeader = GuildCliGetPlayerRank() == GUILD_LEADER, isAtHome = GuildIsInHall();
    const auto show = [this](u32 code, bool isShown, bool isEnabled) {
        FrameShow(Child(code), isShown), FrameEnable(Child(code), isShown && isEnabled);
    };
    show(CHILD_VISIT, MissionCliGetMapWorld() != HOMELESS_WORLD && !(isOwn && isAtHome),
         isFree && guild->status >= GUILD_STATUS_HALL && !isInvited);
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
    GuildAskPlayer(Id(), CHILD_QUESTION,
                   TextEncode(TextId{question}, {{TEXT_CODED1, GmEscapeMarkup(guild->name)}}));
}

void CAlliance::OnConfirmed() {
    const GuildRecord * guild = m_selected ? GuildCliGet(m_selected) : nullptr;
    const GuildRecord * leader = GuildCliGetAllianceLeader();
    const auto request = static_cast<GuildRequest>(std::exchange(m_asked, 0));
    if (!request || !guild) return;
    const GuildRecord named = request == GUILD_LEAVE_ALLIANCE && leader ? *leader : *guild;
    const u32 pending = GuildRequestStart(request, named.name, named.guild);
    if (IsDestroyed()) return;
    m_pending = pending;
    ShowButtons();
}

void GuildAllianceProc(const FrameMsg & msg) { UiCtlInstanceProc<CAlliance>(msg); }
