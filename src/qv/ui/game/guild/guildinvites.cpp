// Invitations: those that came, with what one can answer; and the field in which others are invited.
#include "base/rtl/time.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "net/gamelib/gmname.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/const/consttime.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/guild/guildint.h"
#include "qv/ui/game/guild/guildrequests.h"
#include "qv/ui/game/inventory/gmgold.h"
#include "qv/ui/uierror.h"
#include <algorithm>

// --- One invitation ---------------------------------------------------------------------------------

namespace {

class CInvitation final : public GmRow {
private:
    enum Part : u32 {
        CHILD_GUILD,
        CHILD_INVITER,
        CHILD_TIME
    };

    void OnCreate(FrameParam param) override;
    void OnSelected(bool isSelected) override {
        for (const u32 child : {CHILD_GUILD, CHILD_INVITER, CHILD_TIME})
            if (const FrameId text = Child(child))
                CtlTextMlSetColor(text, isSelected ? UI_CREAM : UI_OFF_WHITE);
    }
    void OnTimer(const FrameMsgTimer &) override { ShowTime(); }
    void ShowTime();

    u32 m_index = 0;
};

}  // namespace

void CInvitation::OnCreate(FrameParam param) {
    constexpr TextId TEXT_INVITER{522};
    GmRow::OnCreate(param);
    if (!VERIFY(param.Is<u32>())) return;
    m_index = *param.As<u32>();
    const GuildInvitation * invitation = GuildCliGetInvitation(m_index);
    static constexpr UiChild CHILDREN[] = {{CHILD_GUILD, u"TxtGuild", CtlTextMlProc},
                                           {CHILD_INVITER, u"TxtInviter", CtlTextMlProc},
                                           {CHILD_TIME, u"TxtTime", CtlTextMlProc}};
    if (!invitation || !CreateChildren(CHILDREN, u"GuildInvitation")) return;
    for (const UiChild & child : CHILDREN) FrameIgnoreMouse(Child(child.code));
    CtlTextMlSetCodedText(Child(CHILD_GUILD), GuildNameText(invitation->guildName, invitation->guildTag));
    CtlTextMlSetCodedText(
        Child(CHILD_INVITER),
        TextEncode(TEXT_INVITER, {{TEXT_CODED1, GmEscapeMarkup(invitation->inviter)},
                                  {TEXT_CODED2, ConstTimeFormatDate(invitation->sent, CONST_DATE_LONG)}}));
    if (invitation->kind == GUILD_INVITE_GUEST) ShowTime();
}

void CInvitation::ShowTime() {  // guests are invited for a while
    constexpr u32 LASTS = 480, HOUR = 60, MINUTE_MS = 60000;
    constexpr TextId TEXT_HOURS{519}, TEXT_MINUTES{520};
    constexpr f32 PERIOD = 30;
    const GuildInvitation * invitation = GuildCliGetInvitation(m_index);
    if (!invitation) return;
    const u32 age = invitation->minutes + (TimeGetMs() - invitation->receivedMs) / MINUTE_MS;
    const u32 left = age < LASTS ? LASTS - age : 0;
    CtlTextMlSetCodedText(Child(CHILD_TIME),
                          left >= HOUR ? TextEncode(TEXT_HOURS, {{TEXT_NUM1, (left + HOUR - 1) / HOUR}})
                                       : TextEncode(TEXT_MINUTES, {{TEXT_NUM1, left}}));
    FrameSetTimer(Id(), 0, PERIOD);
}

// --- Those of one kind ------------------------------------------------------------------------------

namespace {

class CInviteList final : public UiCtlInstance {
private:
    enum Part : u32 {
        CHILD_HEADER,
        CHILD_LIST,
        CHILD_ACCEPT,
        CHILD_DECLINE
    };

    void OnCreate(FrameParam param) override;
    void Add(u32 index) {
        CtlFrameListAddItem(Child(CHILD_LIST), 0, index, UiCtlInstanceProc<CInvitation>, &index);
    }
    void Remove(u32 index) {
        if (CtlFrameListGetItemFrameId(Child(CHILD_LIST), index))
            CtlFrameListRemoveItem(Child(CHILD_LIST), index);
    }
    void OnInvited(const GuildInvited & invited) {
        if (invited.invitation->kind != m_kind) return;
        Remove(invited.invitation->index);
        Add(invited.invitation->index);
        ShowButtons();
    }
    void OnGone(const GuildInviteRemoved & gone) {
        if (gone.index == m_pendingIndex) m_pending = 0;
        Remove(gone.index);
        ShowButtons();
    }
    void OnAnswered(const GuildRequestCompleted & answered) {
        if (answered.transaction == m_pending) m_pending = 0;
        ShowButtons();
    }
    void OnActed() {
        if (FrameIsEnabled(Child(CHILD_ACCEPT))) Accept();
    }
    const GuildInvitation * Selected() const {
        u32 index = 0;
        return CtlFrameListGetSelection(Child(CHILD_LIST), &index) ? GuildCliGetInvitation(index) : nullptr;
    }
    void ShowButtons();
    void Accept();
    void Decline() {
        Answer(m_kind == GUILD_INVITE_MEMBER ? GUILD_DECLINE_MEMBERSHIP : GUILD_DECLINE_ALLIANCE);
    }
    void Answer(GuildRequest request);

    u32 m_kind = GUILD_INVITE_ALLIANCE;
    u32 m_pending = 0, m_pendingIndex = 0;
    const char16_t * m_form = nullptr;
};

}  // namespace

void CInviteList::OnCreate(FrameParam param) {
    constexpr u32 HEADERS[GUILD_INVITE_KINDS] = {517, 530, 27727};
    constexpr TextId TEXT_ACCEPT{528}, TEXT_VISIT{518}, TEXT_DECLINE{529};
    // After an answer nobody is chosen: a second click on the button would answer the next one.
    static constexpr CtlViewPage PAGE = {CTLFRAMELIST_STYLE_AUTO_SELECT, CtlFrameListSelProc};
    if (!VERIFY(param.Is<GuildInviteKind>())) return;
    m_kind = *param.As<GuildInviteKind>();
    if (!VERIFY(m_kind < GUILD_INVITE_KINDS)) return;
    const UiChild CHILDREN[] = {
        {CHILD_HEADER, u"TxtHeader", CtlTextProc, TextId{HEADERS[m_kind]}},
        {CHILD_LIST, u"ListInvites", UiCtlViewProc, TEXT_EMPTY, CTLVIEW_STYLE_SCROLL_RIGHT, 0, &PAGE},
        {CHILD_ACCEPT, u"BtnAccept", UiCtlBtnProc, m_kind == GUILD_INVITE_GUEST ? TEXT_VISIT : TEXT_ACCEPT,
         CTLBTN_STYLE_PLAIN},
        {CHILD_DECLINE, u"BtnDecline", UiCtlBtnProc, TEXT_DECLINE, CTLBTN_STYLE_PLAIN}};
    if (!CreateChildren(CHILDREN)) return;
    FrameSetTextStyle(Child(CHILD_HEADER), CONST_STYLE_HEADER_2);
    FrameSubclass(Child(CHILD_LIST), UiCtlPanelSkinProc);
    HandleChild<ListSelected>(CHILD_LIST, &CInviteList::ShowButtons);
    HandleChild<ListDeselected>(CHILD_LIST, &CInviteList::ShowButtons);
    HandleChild<ListActivated>(CHILD_LIST, &CInviteList::OnActed);
    HandleChild(CHILD_ACCEPT, &CInviteList::Accept);
    HandleChild(CHILD_DECLINE, &CInviteList::Decline);
    Listen<GuildRankChanged>(&CInviteList::ShowButtons);
    Listen<GuildInvited>(&CInviteList::OnInvited);
    Listen<GuildInviteRemoved>(&CInviteList::OnGone);
    Listen<GuildRequestCompleted>(&CInviteList::OnAnswered);
    u32 cursor = 0;
    while (const GuildInvitation * invitation = GuildCliNextInvitation(&cursor))
        if (invitation->kind == m_kind) Add(invitation->index);
    ShowButtons();
}

void CInviteList::ShowButtons() {
    if (!Child(CHILD_ACCEPT) || !Child(CHILD_DECLINE)) return;  // the window closes, and the list empties
    const bool isLeader = GuildCliGetPlayerRank() == GUILD_LEADER;
    const bool mayAccept = m_kind == GUILD_INVITE_ALLIANCE ? isLeader
                           : m_kind == GUILD_INVITE_GUEST  ? MissionCliGetMapWorld() != HOMELESS_WORLD
                                                           : true;
    const bool mayDecline = m_kind == GUILD_INVITE_ALLIANCE ? isLeader : m_kind == GUILD_INVITE_MEMBER;
    const bool isFree = Selected() && !m_pending;
    FrameShow(Child(CHILD_ACCEPT), mayAccept), FrameShow(Child(CHILD_DECLINE), mayDecline);
    FrameEnable(Child(CHILD_ACCEPT), mayAccept && isFree),
        FrameEnable(Child(CHILD_DECLINE), mayDecline && isFree);
    const char16_t * form = mayDecline  ? u"GuildInvitationList-AcceptDecline"
                            : mayAccept ? u"GuildInvitationList-Accept"
                                        : u"GuildInvitationList";
    if (std::exchange(m_form, form) != form) FrameSetForm(Id(), form);
}

void CInviteList::Accept() {
    const GuildInvitation * invitation = Selected();
    if (!invitation || m_pending) return;
    if (invitation->isVisit) return GuildTravelToHall(invitation->key.bytes);
    Answer(m_kind == GUILD_INVITE_MEMBER ? GUILD_ACCEPT_MEMBERSHIP : GUILD_ACCEPT_ALLIANCE);
}

void CInviteList::Answer(GuildRequest request) {
    const GuildInvitation * invitation = Selected();
    if (!invitation || m_pending) return;
    const GuildInvitation answered = *invitation;
    m_pendingIndex = answered.index;
    const u32 pending = GuildRequestStart(request, answered.guildName, answered.index);
    if (IsDestroyed()) return;
    m_pending = pending;
    ShowButtons();
}

void GuildInviteListProc(const FrameMsg & msg) { UiCtlInstanceProc<CInviteList>(msg); }

// --- The page ---------------------------------------------------------------------------------------

namespace {

class CInvites final : public UiCtlInstance {
    enum Part : u32 {
        CHILD_CREATE_TITLE,
        CHILD_CREATE,
        CHILD_MEMBER,
        CHILD_GUEST
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_CREATE_TITLE{526}, TEXT_CREATE{527};
        static constexpr GuildInviteKind GUEST = GUILD_INVITE_GUEST, MEMBER = GUILD_INVITE_MEMBER;
        static constexpr UiChild ALWAYS[] = {
            {CHILD_GUEST, u"InviteGuest", GuildInviteListProc, TEXT_EMPTY, 0, 0, &GUEST}};
        static constexpr UiChild WITHOUT_GUILD[] = {
            {CHILD_CREATE_TITLE, u"TxtCreateTitle", CtlTextProc, TEXT_CREATE_TITLE},
            {CHILD_CREATE, u"TxtCreate", CtlTextProc, TEXT_CREATE},
            {CHILD_MEMBER, u"InviteMember", GuildInviteListProc, TEXT_EMPTY, 0, 0, &MEMBER}};
        const bool hasGuild = GuildCliGetPlayerGuildId() != 0;
        if (!CreateChildren(ALWAYS) || (!hasGuild && !CreateChildren(WITHOUT_GUILD))) return;
        if (const FrameId title = Child(CHILD_CREATE_TITLE)) {
            FrameSetTextStyle(title, CONST_STYLE_HEADER_2);
            CtlTextSetColor(title, UI_CREAM);
        }
        FrameSetForm(Id(), hasGuild ? u"GuildInviteIncoming-Guilded" : u"GuildInviteIncoming-Unguilded");
    }
};

}  // namespace

void GuildInvitesProc(const FrameMsg & msg) { UiCtlInstanceProc<CInvites>(msg); }

// --- Inviting others --------------------------------------------------------------------------------

namespace {

struct Invite {
    GuildRequest request;
    u32 gold;
    u32 tooPoor, question;  // texts
    u32 chars;
};
constexpr Invite INVITES[] = {{GUILD_INVITE_GUILD, 1000, 28231, 523, GUILD_NAME_CHARS},
                              {GUILD_INVITE_AS_MEMBER, 100, 28232, 524, GUILD_MEMBER_NAME_CHARS},
                              {GUILD_INVITE_AS_GUEST, 100, 28233, 525, GUILD_MEMBER_NAME_CHARS}};

class CInviteEdit final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

private:
    enum Part : u32 {
        CHILD_INVITE,
        CHILD_NAME,
        CHILD_GOLD,
        CHILD_QUESTION,
        CHILD_ERROR
    };

    void OnCreate(FrameParam param) override;
    void OnTyped() { FrameEnable(Child(CHILD_INVITE), CtlEditGetTextLength(Child(CHILD_NAME)) != 0); }
    void OnEnter() {
        if (FrameIsEnabled(Child(CHILD_INVITE))) Ask();
    }
    void Ask();
    void Send();

    const Invite * m_invite = &INVITES[0];
    char16_t m_name[GUILD_NAME_CHARS] = {};
};

}  // namespace

void CInviteEdit::OnCreate(FrameParam param) {
    constexpr TextId TEXT_INVITE{521};
    if (!VERIFY(param.Is<GuildRequest>())) return;
    const auto request = *param.As<GuildRequest>();
    const Invite * found = std::ranges::find(INVITES, request, &Invite::request);
    if (!VERIFY(found != std::end(INVITES))) return;
    m_invite = found;
    static constexpr UiChild CHILDREN[] = {
        {CHILD_INVITE, u"BtnInvite", UiCtlBtnProc, TEXT_INVITE, CTLBTN_STYLE_PLAIN},
        {CHILD_NAME, u"EditInvite", GmEditProc, TEXT_EMPTY,
         CTL_EDIT_STYLE_NO_NEWLINE | CTL_EDIT_STYLE_ENABLE_IME},
        {CHILD_GOLD, u"Gold", GmGoldProc, TEXT_EMPTY, GM_GOLD_NO_DRAG | GM_GOLD_AFFORDABLE}};
    if (!CreateChildren(CHILDREN, u"GuildInviteEdit")) return;
    CtlEditSetMaxChars(Child(CHILD_NAME), m_invite->chars);
    GmGoldSetAmount(Child(CHILD_GOLD), m_invite->gold);
    HandleChild<EditChanged>(CHILD_NAME, &CInviteEdit::OnTyped);
    HandleChild<EditEnter>(CHILD_NAME, &CInviteEdit::OnEnter);
    HandleChild(CHILD_INVITE, &CInviteEdit::Ask);
    HandleChild<DlgYes>(CHILD_QUESTION, &CInviteEdit::Send);
    OnTyped();
}

void CInviteEdit::Ask() {
    for (const u32 child : {CHILD_QUESTION, CHILD_ERROR}) DestroyChild(child);
    CtlEditGetText(Child(CHILD_NAME), m_name, m_invite->chars);
    if (m_invite->request != GUILD_INVITE_GUILD) GmNameNormalize(m_name);
    const u32 gold = ItemCliGetGold();
    const CodedChar * name = GmEscapeMarkup(m_name);
    if (gold < m_invite->gold) {
        const CodedChar * missing = ItemCliFormatGold(m_invite->gold - gold);
        UiErrorCreateDialog(
            Id(), CHILD_ERROR,
            TextEncode(TextId{m_invite->tooPoor}, {{TEXT_CODED1, missing}, {TEXT_CODED2, name}}));
        return;
    }
    GuildAskPlayer(Id(), CHILD_QUESTION,
                   TextEncode(TextId{m_invite->question},
                              {{TEXT_CODED1, ItemCliFormatGold(m_invite->gold)}, {TEXT_CODED2, name}}));
}

void CInviteEdit::Send() {
    const GuildRequest request = m_invite->request;
    char16_t name[GUILD_NAME_CHARS];
    std::ranges::copy(m_name, name);
    CtlEditSetText(Child(CHILD_NAME), u"");
    OnTyped();
    GuildRequestStart(request, name);
}

void GuildInviteEditProc(const FrameMsg & msg) { UiCtlInstanceProc<CInviteEdit>(msg); }
