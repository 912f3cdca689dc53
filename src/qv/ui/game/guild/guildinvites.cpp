// Received invitations with their answers, and the text field for inviting others.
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
#include <map>

// --- Row of an invitation ---------------------------------------------------------------------------

namespace {

class CInvitationRow final : public GmRow {
private:
    enum ChildCode : u32 {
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
    void OnTimer(const FrameMsgTimer &) override { UpdateRemainingTime(); }
    void UpdateRemainingTime();

    u32 m_index = 0;
};

}  // namespace

void CInvitationRow::OnCreate(FrameParam param) {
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
    CtlTextMlSetCodedText(Child(CHILD_GUILD), GuildFormatName(invitation->guildName, invitation->guildTag));
    CtlTextMlSetCodedText(Child(CHILD_INVITER),
                          TextEncode(TEXT_INVITER, {{TEXT_CODED1, GmEscapeMarkup(invitation->inviter)},
                                                    {TEXT_CODED2, ConstTimeFormatDate(invitation->sentTime,
                                                                                      CONST_DATE_LONG)}}));
    if (invitation->kind == GUILD_INVITE_GUEST) UpdateRemainingTime();
}

// Shows the remaining time of an invitation for guests.
void CInvitationRow::UpdateRemainingTime() {
    constexpr u32 LIFETIME_MINUTES = 480, MINUTES_PER_HOUR = 60, MS_PER_MINUTE = 60000;
    constexpr TextId TEXT_HOURS{519}, TEXT_MINUTES{520};
    constexpr f32 UPDATE_SECONDS = 30;
    const GuildInvitation * invitation = GuildCliGetInvitation(m_index);
    if (!invitation) return;
    const u32 ageMinutes = invitation->ageMinutes + (TimeGetMs() - invitation->receivedMs) / MS_PER_MINUTE;
    const u32 remainingMinutes = ageMinutes < LIFETIME_MINUTES ? LIFETIME_MINUTES - ageMinutes : 0;
    CtlTextMlSetCodedText(
        Child(CHILD_TIME),
        remainingMinutes >= MINUTES_PER_HOUR
            ? TextEncode(TEXT_HOURS,
                         {{TEXT_NUM1, (remainingMinutes + MINUTES_PER_HOUR - 1) / MINUTES_PER_HOUR}})
            : TextEncode(TEXT_MINUTES, {{TEXT_NUM1, remainingMinutes}}));
    constexpr u32 TIMER_UPDATE = 0;
    FrameSetTimer(Id(), TIMER_UPDATE, UPDATE_SECONDS);
}

// --- Invitations of one kind ------------------------------------------------------------------------

namespace {

class CInviteList final : public UiCtlInstance {
private:
    enum ChildCode : u32 {
        CHILD_HEADER,
        CHILD_LIST,
        CHILD_ACCEPT,
        CHILD_DECLINE
    };

    void OnCreate(FrameParam param) override;
    void AddInvitation(u32 index) {
        CtlFrameListAddItem(Child(CHILD_LIST), FRAME_STYLE_NONE, index, UiCtlInstanceProc<CInvitationRow>,
                            &index);
    }
    void RemoveInvitation(u32 index) {
        if (CtlFrameListGetItemFrameId(Child(CHILD_LIST), index))
            CtlFrameListRemoveItem(Child(CHILD_LIST), index);
    }
    void OnInvited(const GuildInvited & invited) {
        if (invited.invitation->kind != m_kind) return;
        RemoveInvitation(invited.invitation->index);
        AddInvitation(invited.invitation->index);
        UpdateButtons();
    }
    void OnInviteRemoved(const GuildInviteRemoved & removed) {
        m_answers.erase(removed.index);
        RemoveInvitation(removed.index);
        UpdateButtons();
    }
    void OnRequestCompleted(const GuildRequestCompleted & completed) {
        std::erase_if(m_answers, [&](const auto & answer) { return answer.second == completed.transaction; });
        if (completed.transaction == m_acceptTransaction) m_acceptTransaction = 0;
        UpdateButtons();
    }
    void AcceptIfEnabled() {
        if (FrameIsEnabled(Child(CHILD_ACCEPT))) AcceptInvitation();
    }
    const GuildInvitation * GetSelectedInvitation() const {
        u32 index = 0;
        return CtlFrameListGetSelection(Child(CHILD_LIST), &index) ? GuildCliGetInvitation(index) : nullptr;
    }
    void UpdateButtons();
    void AcceptInvitation();
    void DeclineInvitation() {
        SendAnswer(m_kind == GUILD_INVITE_MEMBER ? GUILD_DECLINE_MEMBERSHIP : GUILD_DECLINE_ALLIANCE);
    }
    void SendAnswer(GuildRequest request);

    u32 m_kind = GUILD_INVITE_ALLIANCE;
    std::map<u32, u32> m_answers;  // pending transactions by the index of their invitation
    u32 m_acceptTransaction = 0;   // the one that accepts an invitation
    const char16_t * m_formName = nullptr;
};

}  // namespace

void CInviteList::OnCreate(FrameParam param) {
    constexpr u32 HEADERS[GUILD_INVITE_KINDS] = {517, 530, 27727};
    constexpr TextId TEXT_ACCEPT{528}, TEXT_VISIT{518}, TEXT_DECLINE{529};
    // No automatic selection after an answer: a double click on the button would also answer the next invitation.
    static constexpr CtlViewPage PAGE = {.styles = CTLFRAMELIST_STYLE_AUTO_SELECT,
                                         .proc = CtlFrameListSelProc};
    if (!VERIFY(param.Is<GuildInviteKind>())) return;
    m_kind = *param.As<GuildInviteKind>();
    if (!VERIFY(m_kind < GUILD_INVITE_KINDS)) return;
    const UiChild CHILDREN[] = {
        {CHILD_HEADER, u"TxtHeader", CtlTextProc, TextId{HEADERS[m_kind]}},
        {.code = CHILD_LIST,
         .name = u"ListInvites",
         .proc = UiCtlViewProc,
         .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
         .param = &PAGE},
        {CHILD_ACCEPT, u"BtnAccept", UiCtlBtnProc, m_kind == GUILD_INVITE_GUEST ? TEXT_VISIT : TEXT_ACCEPT,
         CTLBTN_STYLE_PLAIN},
        {CHILD_DECLINE, u"BtnDecline", UiCtlBtnProc, TEXT_DECLINE, CTLBTN_STYLE_PLAIN}};
    if (!CreateChildren(CHILDREN)) return;
    FrameSetTextStyle(Child(CHILD_HEADER), CONST_STYLE_HEADER_2);
    FrameSubclass(Child(CHILD_LIST), UiCtlPanelSkinProc);
    HandleChild<ListSelected>(CHILD_LIST, &CInviteList::UpdateButtons);
    HandleChild<ListDeselected>(CHILD_LIST, &CInviteList::UpdateButtons);
    HandleChild<ListActivated>(CHILD_LIST, &CInviteList::AcceptIfEnabled);
    HandleChild(CHILD_ACCEPT, &CInviteList::AcceptInvitation);
    HandleChild(CHILD_DECLINE, &CInviteList::DeclineInvitation);
    Listen<GuildRankChanged>(&CInviteList::UpdateButtons);
    Listen<GuildInvited>(&CInviteList::OnInvited);
    Listen<GuildInviteRemoved>(&CInviteList::OnInviteRemoved);
    Listen<GuildRequestCompleted>(&CInviteList::OnRequestCompleted);
    u32 cursor = 0;
    while (const GuildInvitation * invitation = GuildCliNextInvitation(&cursor))
        if (invitation->kind == m_kind) AddInvitation(invitation->index);
    UpdateButtons();
}

void CInviteList::UpdateButtons() {
    if (!Child(CHILD_ACCEPT) || !Child(CHILD_DECLINE))
        return;  // the list still notifies while the window closes
    const bool isLeader = GuildCliGetPlayerRank() == GUILD_LEADER;
    const bool canAccept = m_kind == GUILD_INVITE_ALLIANCE ? isLeader
                           : m_kind == GUILD_INVITE_GUEST
                               ? MissionCliGetMapWorld() != WORLD_WITHOUT_HALL_TRAVEL
                               : true;
    const bool canDecline = m_kind == GUILD_INVITE_ALLIANCE ? isLeader : m_kind == GUILD_INVITE_MEMBER;
    const GuildInvitation * invitation = GetSelectedInvitation();
    const bool isEnabled = invitation && !m_answers.contains(invitation->index);
    FrameShow(Child(CHILD_ACCEPT), canAccept), FrameShow(Child(CHILD_DECLINE), canDecline);
    FrameEnable(Child(CHILD_ACCEPT), canAccept && isEnabled && !m_acceptTransaction),
        FrameEnable(Child(CHILD_DECLINE), canDecline && isEnabled);
    const char16_t * form = canDecline  ? u"GuildInvitationList-AcceptDecline"
                            : canAccept ? u"GuildInvitationList-Accept"
                                        : u"GuildInvitationList";
    if (std::exchange(m_formName, form) != form) FrameSetForm(Id(), form);
}

void CInviteList::AcceptInvitation() {
    const GuildInvitation * invitation = GetSelectedInvitation();
    if (!invitation || m_acceptTransaction) return;
    if (invitation->isForGuest) return GuildTravelToHall(invitation->hallKey.bytes);
    SendAnswer(m_kind == GUILD_INVITE_MEMBER ? GUILD_ACCEPT_MEMBERSHIP : GUILD_ACCEPT_ALLIANCE);
}

void CInviteList::SendAnswer(GuildRequest request) {
    const GuildInvitation * invitation = GetSelectedInvitation();
    if (!invitation || m_answers.contains(invitation->index)) return;
    const GuildInvitation answeredInvitation = *invitation;
    const u32 newTransaction =
        GuildRequestStart(request, answeredInvitation.guildName, answeredInvitation.index);
    if (IsDestroyed()) return;
    if (newTransaction) m_answers[answeredInvitation.index] = newTransaction;
    if (request == GUILD_ACCEPT_MEMBERSHIP || request == GUILD_ACCEPT_ALLIANCE)
        m_acceptTransaction = newTransaction;
    UpdateButtons();
}

void GuildInviteListProc(const FrameMsg & msg) { UiCtlInstanceProc<CInviteList>(msg); }

// --- Page of invitations ----------------------------------------------------------------------------

namespace {

class CInvitesPage final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_CREATE_TITLE,
        CHILD_CREATE,
        CHILD_MEMBER,
        CHILD_GUEST
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_CREATE_TITLE{526}, TEXT_CREATE{527};
        static constexpr GuildInviteKind GUEST = GUILD_INVITE_GUEST, MEMBER = GUILD_INVITE_MEMBER;
        static constexpr UiChild COMMON_CHILDREN[] = {
            {.code = CHILD_GUEST, .name = u"InviteGuest", .proc = GuildInviteListProc, .param = &GUEST}};
        static constexpr UiChild CHILDREN_WITHOUT_GUILD[] = {
            {CHILD_CREATE_TITLE, u"TxtCreateTitle", CtlTextProc, TEXT_CREATE_TITLE},
            {CHILD_CREATE, u"TxtCreate", CtlTextProc, TEXT_CREATE},
            {.code = CHILD_MEMBER, .name = u"InviteMember", .proc = GuildInviteListProc, .param = &MEMBER}};
        const bool hasGuild = GuildCliGetPlayerGuildId() != 0;
        if (!CreateChildren(COMMON_CHILDREN) || (!hasGuild && !CreateChildren(CHILDREN_WITHOUT_GUILD)))
            return;
        if (const FrameId title = Child(CHILD_CREATE_TITLE)) {
            FrameSetTextStyle(title, CONST_STYLE_HEADER_2);
            CtlTextSetColor(title, UI_CREAM);
        }
        FrameSetForm(Id(), hasGuild ? u"GuildInviteIncoming-Guilded" : u"GuildInviteIncoming-Unguilded");
    }
};

}  // namespace

void GuildInvitesProc(const FrameMsg & msg) { UiCtlInstanceProc<CInvitesPage>(msg); }

// --- Text field for inviting others -----------------------------------------------------------------

namespace {

struct InviteKind {
    GuildRequest request;
    u32 price;  // gold
    u32 notEnoughGoldText, confirmText;
    u32 maxNameChars;
};
constexpr InviteKind INVITE_KINDS[] = {{GUILD_INVITE_GUILD, 1000, 28231, 523, GUILD_NAME_CHARS},
                                       {GUILD_INVITE_AS_MEMBER, 100, 28232, 524, GUILD_MEMBER_NAME_CHARS},
                                       {GUILD_INVITE_AS_GUEST, 100, 28233, 525, GUILD_MEMBER_NAME_CHARS}};

class CInviteEdit final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_SIZED; }

private:
    enum ChildCode : u32 {
        CHILD_INVITE,
        CHILD_NAME,
        CHILD_GOLD,
        CHILD_CONFIRM,
        CHILD_ERROR
    };

    void OnCreate(FrameParam param) override;
    void OnNameChanged() { FrameEnable(Child(CHILD_INVITE), CtlEditGetTextLength(Child(CHILD_NAME)) != 0); }
    void OnEnter() {
        if (FrameIsEnabled(Child(CHILD_INVITE))) ConfirmInvite();
    }
    void ConfirmInvite();
    void SendInvite();

    const InviteKind * m_inviteKind = &INVITE_KINDS[0];
    char16_t m_name[GUILD_NAME_CHARS] = {};
};

}  // namespace

void CInviteEdit::OnCreate(FrameParam param) {
    constexpr TextId TEXT_INVITE{521};
    if (!VERIFY(param.Is<GuildRequest>())) return;
    const auto request = *param.As<GuildRequest>();
    const InviteKind * inviteKind = std::ranges::find(INVITE_KINDS, request, &InviteKind::request);
    if (!VERIFY(inviteKind != std::end(INVITE_KINDS))) return;
    m_inviteKind = inviteKind;
    static constexpr UiChild CHILDREN[] = {
        {CHILD_INVITE, u"BtnInvite", UiCtlBtnProc, TEXT_INVITE, CTLBTN_STYLE_PLAIN},
        {CHILD_NAME, u"EditInvite", GmEditProc, TEXT_EMPTY,
         CTL_EDIT_STYLE_NO_NEWLINE | CTL_EDIT_STYLE_ENABLE_IME},
        {CHILD_GOLD, u"Gold", GmGoldProc, TEXT_EMPTY, GM_GOLD_NO_DRAG | GM_GOLD_AFFORDABLE}};
    if (!CreateChildren(CHILDREN, u"GuildInviteEdit")) return;
    CtlEditSetMaxChars(Child(CHILD_NAME), m_inviteKind->maxNameChars);
    GmGoldSetAmount(Child(CHILD_GOLD), m_inviteKind->price);
    HandleChild<EditChanged>(CHILD_NAME, &CInviteEdit::OnNameChanged);
    HandleChild<EditEnter>(CHILD_NAME, &CInviteEdit::OnEnter);
    HandleChild(CHILD_INVITE, &CInviteEdit::ConfirmInvite);
    HandleChild<DlgYes>(CHILD_CONFIRM, &CInviteEdit::SendInvite);
    OnNameChanged();
}

void CInviteEdit::ConfirmInvite() {
    for (const u32 child : {CHILD_CONFIRM, CHILD_ERROR}) DestroyChild(child);
    CtlEditGetText(Child(CHILD_NAME), m_name, m_inviteKind->maxNameChars);
    if (m_inviteKind->request != GUILD_INVITE_GUILD) GmNameNormalize(m_name);
    const u32 gold = ItemCliGetGold();
    const CodedChar * name = GmEscapeMarkup(m_name);
    if (gold < m_inviteKind->price) {
        const CodedChar * missingGold = ItemCliFormatGold(m_inviteKind->price - gold);
        UiErrorCreateDialog(Id(), CHILD_ERROR,
                            TextEncode(TextId{m_inviteKind->notEnoughGoldText},
                                       {{TEXT_CODED1, missingGold}, {TEXT_CODED2, name}}));
        return;
    }
    GuildCreateConfirmDialog(
        Id(), CHILD_CONFIRM,
        TextEncode(TextId{m_inviteKind->confirmText},
                   {{TEXT_CODED1, ItemCliFormatGold(m_inviteKind->price)}, {TEXT_CODED2, name}}));
}

void CInviteEdit::SendInvite() {
    const GuildRequest request = m_inviteKind->request;
    char16_t name[GUILD_NAME_CHARS];
    std::ranges::copy(m_name, name);
    CtlEditSetText(Child(CHILD_NAME), u"");
    OnNameChanged();
    GuildRequestStart(request, name);
}

void GuildInviteEditProc(const FrameMsg & msg) { UiCtlInstanceProc<CInviteEdit>(msg); }
