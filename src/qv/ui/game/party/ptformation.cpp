// The party window's content in an outpost: members, invitations, and the button to start the mission.
#include "qv/ui/game/party/ptformation.h"
#include "base/os/system/exetime.h"
#include "net/gamelib/gmname.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliprogress.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/party/pyclisearch.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/hud/startmenu.h"
#include "qv/ui/game/party/ptbuttons.h"
#include "qv/ui/game/party/ptroster.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uimessage.h"

namespace {

const ConstMission & GetCurrentMission() { return ConstMissionGet(MissionCliGetMapId()); }

// --- list of members, and the field to invite players

class CMembers final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_LIST,
        CHILD_INVITE,
        CHILD_NAME,
    };
    static constexpr u32 NAME_CHARS = 20;

    void OnCreate(FrameParam) override {
        const CtlViewPage page = {FRAME_STYLE_NONE, PtRosterProc, &OWN_PARTY};
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LIST, UiCtlViewProc, &page);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_INVITE, PtInviteButtonProc, nullptr, u"BtnInvite");
        constexpr u32 NAME_STYLES = CTL_EDIT_STYLE_ALPHA | CTL_EDIT_STYLE_NUMERIC | CTL_EDIT_STYLE_MULTIWORD |
                                    CTL_EDIT_STYLE_LOWER_CASE | CTL_EDIT_STYLE_UPPER_CASE |
                                    CTL_EDIT_STYLE_ENABLE_IME;
        const FrameId nameField = FrameCreate(Id(), FRAME_STYLE_SIZED | CTL_STYLE_TAB_STOP | NAME_STYLES,
                                              CHILD_NAME, GmEditProc, nullptr, u"EdtInvite");
        FrameSubclassFlags(nameField, GmEditProc, GM_EDIT_KEEP_FOCUS_ON_ENTER);
        CtlEditSetMaxChars(nameField, NAME_CHARS);
        HandleChild(CHILD_LIST, &CMembers::OnMemberSelected);
        HandleChild<ViewChanged>(CHILD_LIST, &CMembers::OnListSizeChanged);
        HandleChild(CHILD_INVITE, &CMembers::SendInvitation);
        HandleChild<EditChanged>(CHILD_NAME, &CMembers::Refresh);
        HandleChild(CHILD_NAME, &CMembers::OnNameFocusChanged);
        HandleChild<EditEnter>(CHILD_NAME, &CMembers::SendInvitation);
        Listen<TargetChanged>(&CMembers::OnTargetChanged);
        Listen(PT_SIZE_EVENTS, &CMembers::OnPartyChanged);
        Listen(UiEvents<PartyInviteSent, PartyInviteRemoved, PartyLeaderChanged, PartyMembersLocked>(),
               &CMembers::OnPartyChanged);
        SetTarget(AvSelectGetTarget());
    }
    void OnTargetChanged(const TargetChanged & changed) { SetTarget(changed.target); }
    void OnPartyChanged() { SetTarget(AvSelectGetTarget()); }  // the target may have joined or left the party

    void SetTarget(u32 agent) {
        const bool isInvitable = PtIsInvitable(agent, &m_targetPlayer);
        m_targetAgent = isInvitable && !m_targetPlayer ? agent : 0;
        if (!isInvitable) m_targetPlayer = {};
        Refresh();
    }
    static bool CanInvite() {
        if (!PartyCliIsLeader() || PartyCliIsMembershipLocked()) return false;
        return MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL ||
               (PtGetMemberCount() < PtGetMaxPartySize() &&
                PartyCliGetPlayerCount() < GetCurrentMission().maxPlayers);
    }
    const CodedChar * GetTargetName() const {
        constexpr TextId TEXT_NO_NAME{704};
        if (!m_targetAgent && !m_targetPlayer) return nullptr;
        const char16_t * const player = m_targetPlayer ? CharCliPlayerGetName(m_targetPlayer) : nullptr;
        const CodedChar * const name =
            player ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, player}}) : CharCliAgentGetName(m_targetAgent);
        return name ? name : TextEncode(TEXT_NO_NAME);
    }
    void Refresh() {
        const bool canInvite = CanInvite();
        if (canInvite != FrameIsShown(Child(CHILD_INVITE))) {
            FrameShow(Child(CHILD_INVITE), canInvite);
            FrameShow(Child(CHILD_NAME), canInvite);
            FrameRelayout(Id());
        }
        FrameEnable(Child(CHILD_INVITE),
                    m_targetAgent || m_targetPlayer || CtlEditGetTextLength(Child(CHILD_NAME)));
        CtlEditSetHintText(Child(CHILD_NAME), GetTargetName());
    }
    void OnNameFocusChanged(const EditFocusChanged & name) {
        if (!name.hasFocus) ClearName();
    }
    void ClearName() {
        CtlEditSetText(Child(CHILD_NAME), u"");
        Refresh();
    }
    void SendInvitation() {
        constexpr i32 MIN_INTERVAL_MS = 1000;
        const u32 nowMs = ExeTimeGetMs();
        if (m_hasInvited && ExeTimeDiff(nowMs, m_lastInviteMs) < MIN_INTERVAL_MS) return;
        m_hasInvited = true;
        m_lastInviteMs = nowMs;
        char16_t name[NAME_CHARS];
        CtlEditGetText(Child(CHILD_NAME), name, NAME_CHARS);
        GmNameNormalize(name);
        if (*name)
            PartyCliInviteByName(name);
        else if (m_targetPlayer)
            PartyCliInvitePlayer(m_targetPlayer);
        else if (m_targetAgent)
            PartyCliInviteAgent(m_targetAgent);
        if (IsDestroyed()) return;
        if (FrameHasFocus(Child(CHILD_NAME))) FrameSetFocus(FRAME_NONE);
        ClearName();
    }

    void OnMemberSelected(const PtMemberSelection & selection) { Notify(selection); }
    void OnListSizeChanged() {
        if (PtRosterUpdateHeight(Child(CHILD_LIST))) Notify(PtSizeChanged{});
    }

    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 GAP = 2;
        f32 y = 0;
        if (FrameIsShown(Child(CHILD_INVITE))) {
            const Coord2f btnSize = FrameCalcSize(Child(CHILD_INVITE));
            const f32 nameHeight = FrameCalcSize(Child(CHILD_NAME), {msg.size.x - btnSize.x, 0}).y;
            const f32 height = std::max(btnSize.y, nameHeight);
            FrameSetRect(Child(CHILD_INVITE), {0, (height - btnSize.y) / 2}, btnSize);
            FrameSetRect(Child(CHILD_NAME), {btnSize.x + GAP, (height - nameHeight) / 2},
                         {std::max(msg.size.x - btnSize.x - GAP, 1.0f), nameHeight});
            y = height + GAP;
        }
        FrameSetRect(Child(CHILD_LIST), {0, y}, {msg.size.x, std::max(msg.size.y - y, 1.0f)});
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 GAP = 2;
        msg.size = {msg.limit.x, FrameCalcSize(Child(CHILD_LIST), {msg.limit.x, 0}).y};
        if (FrameIsShown(Child(CHILD_INVITE)))
            msg.size.y += GAP + std::max(FrameCalcSize(Child(CHILD_INVITE)).y,
                                         FrameCalcSize(Child(CHILD_NAME), {msg.limit.x, 0}).y);
    }

    // Invited if no name was typed. At most one of both is set.
    PlayerId m_targetPlayer = {};
    u32 m_targetAgent = 0;
    u32 m_lastInviteMs = 0;
    bool m_hasInvited = false;
};

// --- window content

class CFormation final : public GmDockPanel {
public:
    void StartMission(const GmMissionChosen & mission) {
        BeginRequest();
        PartyCliEnterMission(mission.map, mission.foe);
    }
    void SetMissionChoiceOpen(bool isOpen) {
        SetRequestState({.isChoosingMission = isOpen, .isPending = m_request.isPending});
    }

private:
    enum ChildCode : u32 {
        CHILD_ENTER,
        CHILD_KICK,
        CHILD_LEAVE,
        CHILD_SEARCH = 4,
        CHILD_SEPARATOR = 6,
        CHILD_MODE,
        CHILD_MEMBERS,
        CHILD_JOIN,
        CHILD_CONFIRM_REFUSED,
        CHILD_CONFIRM_SIZE,
    };

    void OnCreate(FrameParam) override;
    void CreatePartyControls();
    void CreateActionButton(u32 child, PtAction action) {
        FrameCreate(Id(), FRAME_STYLE_SIZED, child, PtActionButtonProc, &action);
    }

    // --- start of the mission
    void RefreshEnterButton();
    void OnEnterClicked();
    enum EnterMode : bool {
        ALREADY_CONFIRMED,
        NEEDS_CONFIRMATION
    };
    void SendEnterRequest(EnterMode mode);
    void RetryEnterRequest() { SendEnterRequest(ALREADY_CONFIRMED); }
    void ConfirmEnterRequest() { SendEnterRequest(NEEDS_CONFIRMATION); }
    struct RequestState {
        bool isChoosingMission = false;
        bool isPending = false;  // until the server answers, or PARTY_TIMEOUT_MS
    };
    void BeginRequest() { SetRequestState({.isPending = true}); }
    void EndRequest() { SetRequestState({.isChoosingMission = m_request.isChoosingMission}); }
    void SetRequestState(const RequestState & request) {
        constexpr f32 MS_PER_SECOND = 1000;
        constexpr u32 TIMER_TIMEOUT = 0;
        m_request = request;
        m_request.isPending
            ? FrameSetTimer(Id(), TIMER_TIMEOUT, static_cast<f32>(PARTY_TIMEOUT_MS) / MS_PER_SECOND)
            : FrameKillTimer(Id(), TIMER_TIMEOUT);
        RefreshEnterButton();
    }
    void OnTimer(const FrameMsgTimer &) override { EndRequest(); }
    void OnPartyLocked(const PartyLocked & locked);
    void OnPartyRefused() {
        m_pendingBattle = 0;
        EndRequest();
    }
    void OnFormationRefused(const FormationRefused & refused);
    void OnMembersLocked(const PartyMembersLocked & locked) {
        EndRequest();
        if (Child(CHILD_SEARCH)) FrameShow(Child(CHILD_SEARCH), !locked.isLocked);
    }
    void OnMissionsOffered(const MissionsOffered & offered) {
        SetRequestState({.isChoosingMission = true});
        if (offered.missions) Notify(*offered.missions);
    }
    void OnBattleChosen(const BattleChosen & chosen);

    // --- children
    void UpdateModeRow() {
        const bool isNeeded = PtMapAllowsParty() && CharCliHasPartyModes();
        if (isNeeded && !Child(CHILD_MODE)) FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_MODE, PtModeRowProc);
        if (!isNeeded) DestroyChild(CHILD_MODE);
    }
    void OnJoinRequestsFilled(const PtRosterFilled & join) { ShowJoinRequests(join.isFilled); }
    void ShowJoinRequests(bool isShown) {
        if (!Child(CHILD_JOIN) || FrameIsShown(Child(CHILD_JOIN)) == isShown) return;
        FrameShow(Child(CHILD_JOIN), isShown);
        FrameShow(Child(CHILD_SEPARATOR), isShown);
        NotifySizeChanged();
    }
    void OnMemberSelected(const PtMemberSelection & selection) {
        PtActionSetSelection(Child(CHILD_KICK), selection);
    }
    void NotifySizeChanged() {
        FrameRelayout(Id());
        Notify(PtSizeChanged{});
    }
    void OnListHeightQuery(PtListHeightQuery & query) {
        query.height = Child(CHILD_MEMBERS) ? FrameCalcSize(Child(CHILD_MEMBERS)).y : 0;
    }

    void OnMeasure(FrameMsgMeasure & msg) override {
        GmDockPanel::OnMeasure(msg);
        msg.size.x = std::max(msg.size.x, msg.limit.x);
    }
    void OnLayout(GmDockLayout & layout) override;

    u32 m_pendingBattle = 0;  // starts as soon as the party is locked
    RequestState m_request;
};

}  // namespace

void CFormation::OnCreate(FrameParam) {
    Handle<PtListHeightQuery>(&CFormation::OnListHeightQuery);
    if (PtMapHasEnterButton()) {
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN, CHILD_ENTER, UiCtlBtnProc);
        FrameSubclassFlags(Child(CHILD_ENTER), UiCtlBtnProc, UI_BTN_LIGHT | UI_BTN_WIDE);
        HandleChild(CHILD_ENTER, &CFormation::OnEnterClicked);
        HandleChild<DlgYes>(CHILD_CONFIRM_SIZE, &CFormation::ConfirmEnterRequest);
        HandleChild<DlgYes>(CHILD_CONFIRM_REFUSED, &CFormation::RetryEnterRequest);
        Listen<PartyLocked>(&CFormation::OnPartyLocked);
        Listen<PartyRefused>(&CFormation::OnPartyRefused);
        Listen<PartyMembersLocked>(&CFormation::OnMembersLocked);
        Listen<FormationRefused>(&CFormation::OnFormationRefused);
        Listen<MissionsOffered>(&CFormation::OnMissionsOffered);
        Listen<BattleChosen>(&CFormation::OnBattleChosen);
        Listen<PartyLeaderChanged>(&CFormation::RefreshEnterButton);
        RefreshEnterButton();
    }
    if (StartMenuItemIsUsable(START_MENU_PARTY_SEARCH)) {
        CreateActionButton(CHILD_SEARCH, PT_ACTION_SEARCH);
        FrameShow(Child(CHILD_SEARCH), !PartyCliIsMembershipLocked());
    }
    if (PtMapAllowsParty()) CreatePartyControls();
}

void CFormation::CreatePartyControls() {
    const FrameId members = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_MEMBERS, UiCtlInstanceProc<CMembers>);
    FrameSubclass(members, UiCtlPanelSkinProc);
    CreateActionButton(CHILD_KICK, PT_ACTION_KICK);
    CreateActionButton(CHILD_LEAVE, PT_ACTION_LEAVE);
    HandleChild(CHILD_MEMBERS, &CFormation::OnMemberSelected);
    for (const u32 child : {CHILD_MEMBERS, CHILD_KICK, CHILD_LEAVE, CHILD_JOIN})
        HandleChild<PtSizeChanged>(child, &CFormation::NotifySizeChanged);
    HandleChild(CHILD_JOIN, &CFormation::OnJoinRequestsFilled);
    Listen<PartyModesChanged>(&CFormation::UpdateModeRow);

    u32 joinRequestCount = 0;
    PartyCliGetInvitesIn(&joinRequestCount);
    FrameCreate(Id(), FRAME_STYLE_SIZED | FRAME_STYLE_HIDDEN, CHILD_SEPARATOR, UiCtlSeparatorProc);
    const FrameId joinPanel =
        FrameCreate(Id(), FRAME_STYLE_SIZED | FRAME_STYLE_HIDDEN, CHILD_JOIN, PtJoinProc);
    FrameSubclass(joinPanel, UiCtlPanelSkinProc);
    UpdateModeRow();
    ShowJoinRequests(joinRequestCount != 0);
}

// --- start of the mission -------------------------------------------------------------------------------

static TextId GetEnterButtonText() {
    constexpr TextId TEXT_FIND_OPPONENTS{1214}, TEXT_BEGIN_CHALLENGE{36701}, TEXT_ENTER_MATCH{31436},
        TEXT_ENTER_MISSION{26946}, TEXT_SELECT_BATTLE{61768}, TEXT_SELECT_MATCH{61767};
    const u32 type = MissionCliGetMapType(), flags = MissionCliGetMapFlags();
    if (PartyCliIsMembershipLocked()) return TEXT_CANCEL;
    if (flags & MISSION_HAS_MATCHMAKING) return TEXT_FIND_OPPONENTS;
    if (PtIsLeaderLockMap())
        return type == MISSION_TYPE_BATTLE_OUTPOST ? TEXT_SELECT_BATTLE : TEXT_SELECT_MATCH;
    if (type == MISSION_TYPE_COMPETITION) return TEXT_BEGIN_CHALLENGE;
    return flags & MISSION_IS_TEAM_MAP ? TEXT_ENTER_MATCH : TEXT_ENTER_MISSION;
}

void CFormation::RefreshEnterButton() {
    const FrameId btn = Child(CHILD_ENTER);
    if (!btn) return;
    const bool isShown = PartyCliIsLeader() && !PartyCliIsMembershipLocked();
    FrameEnable(btn, !m_request.isChoosingMission && !m_request.isPending);
    CtlBtnSetCodedText(btn, TextEncode(GetEnterButtonText()));
    if (FrameIsShown(btn) == isShown) return;
    FrameShow(btn, isShown);
    NotifySizeChanged();
}

void CFormation::OnEnterClicked() {
    constexpr TextId TEXT_TOO_FEW_MEMBERS{1223};
    const u32 memberCount = PtGetMemberCount();
    const bool needsPartySize = MissionCliGetMapFlags() & MISSION_KIND_BY_QUEST && PtMapAllowsParty();
    if (!needsPartySize || memberCount >= GetCurrentMission().recommendedPartySize)
        return SendEnterRequest(NEEDS_CONFIRMATION);
    UiMessageCreate(Id(), CHILD_CONFIRM_SIZE, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    TextEncode(TEXT_TOO_FEW_MEMBERS, {{TEXT_CODED1, TextEncode(GetCurrentMission().nameText)},
                                                      {TEXT_NUM1, GetCurrentMission().partySize},
                                                      {TEXT_NUM2, memberCount}}));
}

// Sets the state before each request, because a refusal can arrive within the call and destroy the window.
void CFormation::SendEnterRequest(EnterMode mode) {
    if (PtIsLeaderLockMap()) {
        BeginRequest();
        PartyCliIsLocked() ? PartyCliUnlock() : PartyCliLock();
    } else if (PartyCliHasState()) {
        BeginRequest();
        PartyCliSendStateRequest();
    } else if (MissionCliGetMapFlags() & MISSION_HAS_MATCHMAKING) {
        BeginRequest();
        PartyCliRequestParty();
    } else {
        BeginRequest();
        PartyCliEnterMap(mode == NEEDS_CONFIRMATION);
    }
}

void CFormation::OnPartyLocked(const PartyLocked & locked) {
    const u32 battle = std::exchange(m_pendingBattle, 0);
    EndRequest();
    if (battle)
        PartyCliStartBattle(battle);
    else if (locked.isLocked)
        FrameBroadcast(BattleGuideShow{.isShown = true});
}

void CFormation::OnFormationRefused(const FormationRefused & refused) {
    EndRequest();
    if (!PartyCliIsLeader() || refused.reason == FORMATION_ERROR || !refused.text) return;
    UiMessageCreate(Id(), CHILD_CONFIRM_REFUSED, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    refused.text);
}

void CFormation::OnBattleChosen(const BattleChosen & chosen) {
    if (PartyCliIsLocked()) {
        PartyCliStartBattle(chosen.battle);
        return FrameBroadcast(BattleGuideShow{.isShown = false});
    }
    m_pendingBattle = chosen.battle;
    CtlBtnClick(Child(CHILD_ENTER));
}

// --- layout ---------------------------------------------------------------------------------------------

void CFormation::OnLayout(GmDockLayout & layout) {
    const GmDockLayout::Params BTN_WIDTH = GmDockLayout::MinWidth(120);
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    if (Child(CHILD_MODE)) {
        layout.AddSpace(gap, FRAME_MARGIN_TOP);
        layout.Add(Child(CHILD_MODE), GM_DOCK_TOP_LEFT);
    }
    if (Child(CHILD_JOIN) && FrameIsShown(Child(CHILD_JOIN))) {
        layout.AddSpace(gap, FRAME_MARGIN_BOTTOM);
        layout.Add(Child(CHILD_JOIN), GM_DOCK_BOTTOM_ROW);
        layout.AddSpace(gap, FRAME_MARGIN_BOTTOM);
        layout.Add(Child(CHILD_SEPARATOR), GM_DOCK_BOTTOM_ROW);
    }
    for (const u32 btn : {CHILD_SEARCH, CHILD_ENTER, CHILD_LEAVE, CHILD_KICK})
        layout.Add(Child(btn), GM_DOCK_BOTTOM, BTN_WIDTH);
    layout.Add(Child(CHILD_MEMBERS), layout.IsMeasuring() ? GM_DOCK_TOP_ROW : GM_DOCK_FILL);
}

void PtFormationProc(const FrameMsg & msg) { UiCtlInstanceProc<CFormation>(msg); }
void PtFormationStart(FrameId formation, const GmMissionChosen & mission) {
    CtlCall(formation, &CFormation::StartMission, mission);
}
void PtFormationSetMissionChoiceOpen(FrameId formation, bool isOpen) {
    CtlCall(formation, &CFormation::SetMissionChoiceOpen, isOpen);
}
