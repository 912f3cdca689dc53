// Outside: what starts the mission, what one does with members, who wants to join. Inside: the members, and whom to invite.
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
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/hud/startmenu.h"
#include "qv/ui/game/party/ptbuttons.h"
#include "qv/ui/game/party/ptroster.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uimessage.h"

namespace {

const ConstMission & Here() { return ConstMissionGet(MissionCliGetMapId()); }

// --- the members, and whom to invite

class CInner final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_LIST,
        CHILD_INVITE,
        CHILD_NAME,
    };
    static constexpr u32 NAME_CHARS = 20;

    void OnCreate(FrameParam) override {
        constexpr u32 OWN = 0;
        const CtlViewPage page = {0, PtRosterProc, &OWN};
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LIST, UiCtlViewProc, &page);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_INVITE, PtInviteButtonProc, nullptr, u"BtnInvite");
        constexpr u32 NAME = CTL_EDIT_STYLE_ALPHA | CTL_EDIT_STYLE_NUMERIC | CTL_EDIT_STYLE_MULTIWORD |
                             CTL_EDIT_STYLE_LOWER_CASE | CTL_EDIT_STYLE_UPPER_CASE |
                             CTL_EDIT_STYLE_ENABLE_IME;
        const FrameId name = FrameCreate(Id(), FRAME_STYLE_SIZED | CTL_STYLE_TAB_STOP | NAME, CHILD_NAME,
                                         GmEditProc, nullptr, u"EdtInvite");
        FrameSubclassFlags(name, GmEditProc, GM_EDIT_KEEPS_ENTER, 0);  // until he is invited
        CtlEditSetMaxChars(name, NAME_CHARS);
        HandleChild(CHILD_LIST, &CInner::OnSelected);
        HandleChild<ViewChanged>(CHILD_LIST, &CInner::OnListSize);
        HandleChild(CHILD_INVITE, &CInner::Invite);
        HandleChild<EditChanged>(CHILD_NAME, &CInner::Refresh);
        HandleChild(CHILD_NAME, &CInner::OnNameFocus);
        HandleChild<EditEnter>(CHILD_NAME, &CInner::Invite);
        Listen<TargetChanged>(&CInner::OnTarget);
        Listen(PT_SIZE_EVENTS, &CInner::OnParty);
        Listen(UiEvents<PartyInviteSent, PartyInviteRemoved, PartyLeaderChanged, PartyMembersLocked>(),
               &CInner::OnParty);
        SetTarget(AvSelectGetTarget());
    }
    void OnTarget(const TargetChanged & changed) { SetTarget(changed.target); }
    void OnParty() { SetTarget(AvSelectGetTarget()); }  // whoever it is may have joined, or left

    void SetTarget(u32 agent) {
        const bool isInvitable = PtIsInvitable(agent, &m_player);
        m_agent = isInvitable && !m_player ? agent : 0;
        if (!isInvitable) m_player = {};
        Refresh();
    }
    static bool CanInvite() {
        if (!PartyCliIsLeader() || PartyCliIsMembershipLocked()) return false;
        return MissionCliGetMapType() == MISSION_TYPE_GUILD_HALL ||
               (PtGetMemberCount(0) < PtGetMaxPartySize() && PartyCliGetPlayerCount() < Here().players);
    }
    const CodedChar * TargetName() const {
        constexpr TextId TEXT_NAMELESS{704};
        if (!m_agent && !m_player) return nullptr;
        const char16_t * const player = m_player ? CharCliPlayerGetName(m_player) : nullptr;
        const CodedChar * const name =
            player ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, player}}) : CharCliAgentGetName(m_agent);
        return name ? name : TextEncode(TEXT_NAMELESS);
    }
    void Refresh() {
        const bool canInvite = CanInvite();
        if (canInvite != FrameIsShown(Child(CHILD_INVITE))) {
            FrameShow(Child(CHILD_INVITE), canInvite);
            FrameShow(Child(CHILD_NAME), canInvite);
            FrameRelayout(Id());
        }
        FrameEnable(Child(CHILD_INVITE), m_agent || m_player || CtlEditGetTextLength(Child(CHILD_NAME)));
        CtlEditSetHintText(Child(CHILD_NAME), TargetName());
    }
    void OnNameFocus(const EditFocusChanged & name) {
        if (!name.hasFocus) ForgetName();
    }
    void ForgetName() {
        CtlEditSetText(Child(CHILD_NAME), u"");
        Refresh();
    }
    void Invite() {  // one click, one invitation
        constexpr i32 PAUSE_MS = 1000;
        const u32 now = ExeTimeGetMs();
        if (m_hasInvited && ExeTimeDiff(now, m_invitedMs) < PAUSE_MS) return;
        m_hasInvited = true;
        m_invitedMs = now;
        char16_t name[NAME_CHARS];
        CtlEditGetText(Child(CHILD_NAME), name, NAME_CHARS);
        GmNameNormalize(name);
        if (*name)
            PartyCliInviteByName(name);
        else if (m_player)
            PartyCliInvitePlayer(m_player);
        else if (m_agent)
            PartyCliInviteAgent(m_agent);
        if (IsDestroyed()) return;
        if (FrameHasFocus(Child(CHILD_NAME))) FrameSetFocus(FRAME_NONE);
        ForgetName();
    }

    void OnSelected(const PtMemberSelection & selection) { Notify(selection); }
    void OnListSize() {
        if (PtRosterTakeChanged(Child(CHILD_LIST))) Notify(PtSizeChanged{});
    }

    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 GAP = 2;
        f32 y = 0;
        if (FrameIsShown(Child(CHILD_INVITE))) {
            const Coord2f btn = FrameCalcSize(Child(CHILD_INVITE), {0, 0});
            const f32 name = FrameCalcSize(Child(CHILD_NAME), {msg.size.x - btn.x, 0}).y;
            const f32 height = std::max(btn.y, name);
            FrameSetRect(Child(CHILD_INVITE), {0, (height - btn.y) / 2}, btn);
            FrameSetRect(Child(CHILD_NAME), {btn.x + GAP, (height - name) / 2},
                         {std::max(msg.size.x - btn.x - GAP, 1.0f), name});
            y = height + GAP;
        }
        FrameSetRect(Child(CHILD_LIST), {0, y}, {msg.size.x, std::max(msg.size.y - y, 1.0f)});
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 GAP = 2;
        msg.size = {msg.limit.x, FrameCalcSize(Child(CHILD_LIST), {msg.limit.x, 0}).y};
        if (FrameIsShown(Child(CHILD_INVITE)))
            msg.size.y += GAP + std::max(FrameCalcSize(Child(CHILD_INVITE), {0, 0}).y,
                                         FrameCalcSize(Child(CHILD_NAME), {msg.limit.x, 0}).y);
    }

    PlayerId m_player = {};  // whom the button invites without a name: one of the two, or nobody
    u32 m_agent = 0;
    u32 m_invitedMs = 0;
    bool m_hasInvited = false;
};

// --- all of it

class CFormation final : public GmDockPanel {
public:
    void Start(const GmMissionChosen & mission) {
        SetAsked(false, true);
        PartyCliEnterMission(mission.map, mission.foe);
    }
    void MissionsOpen(bool isOpen) { SetAsked(isOpen, m_hasAsked); }

private:
    enum ChildCode : u32 {
        CHILD_ENTER,
        CHILD_KICK,
        CHILD_LEAVE,
        CHILD_SEARCH = 4,
        CHILD_LINE = 6,
        CHILD_MODE,
        CHILD_MEMBERS,
        CHILD_JOIN,
        CHILD_REFUSED,
        CHILD_ASK_SIZE,
    };

    void OnCreate(FrameParam) override;
    void MakeParty();
    void MakeAction(u32 child, PtAction action) {
        FrameCreate(Id(), FRAME_STYLE_SIZED, child, PtActionButtonProc, &action);
    }

    // --- the way out
    void RefreshEnter();
    void Press();
    void Request(bool asksFirst);
    void RequestAgain() { Request(false); }
    void RequestAnyway() { Request(true); }
    void SetAsked(bool isWaiting, bool hasAsked) {
        constexpr f32 MS = 1000;
        m_isWaiting = isWaiting, m_hasAsked = hasAsked;
        hasAsked ? FrameSetTimer(Id(), 0, static_cast<f32>(PARTY_TIMEOUT_MS) / MS) : FrameKillTimer(Id(), 0);
        RefreshEnter();
    }
    void OnTimer(const FrameMsgTimer &) override { SetAsked(m_isWaiting, false); }
    void OnLocked(const PartyLocked & locked);
    void OnRefused() {
        m_battle = 0;
        SetAsked(m_isWaiting, false);
    }
    void OnNotFormed(const FormationRefused & refused);
    void OnMembersLocked(const PartyMembersLocked & locked) {
        SetAsked(m_isWaiting, false);
        if (Child(CHILD_SEARCH)) FrameShow(Child(CHILD_SEARCH), !locked.isLocked);
    }
    void OnMissions(const MissionsOffered & offered) {
        SetAsked(true, false);
        if (offered.missions) Notify(*offered.missions);
    }
    void OnBattle(const BattleChosen & chosen);

    // --- parts
    void ShowMode() {
        const bool isWanted = PtMapAllowsParty() && CharCliHasPartyModes();
        if (isWanted && !Child(CHILD_MODE)) FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_MODE, PtModeRowProc);
        if (!isWanted) DestroyChild(CHILD_MODE);
    }
    void OnJoinFilled(const PtRosterFilled & join) { ShowJoin(join.isFilled); }
    void ShowJoin(bool isShown) {
        if (!Child(CHILD_JOIN) || FrameIsShown(Child(CHILD_JOIN)) == isShown) return;
        FrameShow(Child(CHILD_JOIN), isShown);
        FrameShow(Child(CHILD_LINE), isShown);
        TellSize();
    }
    void OnSelected(const PtMemberSelection & selection) {
        PtActionSetSelection(Child(CHILD_KICK), selection);
    }
    void TellSize() {
        FrameRelayout(Id());
        Notify(PtSizeChanged{});
    }
    void TellListHeight(PtGetListHeight & ask) {
        ask.height = Child(CHILD_MEMBERS) ? FrameCalcSize(Child(CHILD_MEMBERS), {0, 0}).y : 0;
    }

    void OnMeasure(FrameMsgMeasure & msg) override {
        GmDockPanel::OnMeasure(msg);
        msg.size.x = std::max(msg.size.x, msg.limit.x);
    }
    void Place(GmDockLayout & place) override;

    u32 m_battle = 0;  // to be started when the party is locked
    bool m_isWaiting = false;
    bool m_hasAsked = false;  // and the server has not answered yet
};

}  // namespace

void CFormation::OnCreate(FrameParam) {
    Handle<PtGetListHeight>(&CFormation::TellListHeight);
    if (PtMapHasEnterButton()) {
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN, CHILD_ENTER, UiCtlBtnProc);
        FrameSubclassFlags(Child(CHILD_ENTER), UiCtlBtnProc, UI_BTN_LIGHT | UI_BTN_WIDE, 0);
        HandleChild(CHILD_ENTER, &CFormation::Press);
        HandleChild<DlgYes>(CHILD_ASK_SIZE, &CFormation::RequestAnyway);
        HandleChild<DlgYes>(CHILD_REFUSED, &CFormation::RequestAgain);
        Listen<PartyLocked>(&CFormation::OnLocked);
        Listen<PartyRefused>(&CFormation::OnRefused);
        Listen<PartyMembersLocked>(&CFormation::OnMembersLocked);
        Listen<FormationRefused>(&CFormation::OnNotFormed);
        Listen<MissionsOffered>(&CFormation::OnMissions);
        Listen<BattleChosen>(&CFormation::OnBattle);
        Listen<PartyLeaderChanged>(&CFormation::RefreshEnter);
        RefreshEnter();
    }
    if (StartMenuItemIsUsable(START_MENU_PARTY_SEARCH)) {
        MakeAction(CHILD_SEARCH, PT_ACTION_SEARCH);
        FrameShow(Child(CHILD_SEARCH), !PartyCliIsMembershipLocked());
    }
    if (PtMapAllowsParty()) MakeParty();
}

void CFormation::MakeParty() {
    const FrameId members = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_MEMBERS, UiCtlInstanceProc<CInner>);
    FrameSubclass(members, UiCtlPanelSkinProc);
    MakeAction(CHILD_KICK, PT_ACTION_KICK);
    MakeAction(CHILD_LEAVE, PT_ACTION_LEAVE);
    HandleChild(CHILD_MEMBERS, &CFormation::OnSelected);
    for (const u32 child : {CHILD_MEMBERS, CHILD_KICK, CHILD_LEAVE, CHILD_JOIN})
        HandleChild<PtSizeChanged>(child, &CFormation::TellSize);
    HandleChild(CHILD_JOIN, &CFormation::OnJoinFilled);
    Listen<PartyModesChanged>(&CFormation::ShowMode);

    u32 count = 0;
    PartyCliGetInvitesIn(&count);
    FrameCreate(Id(), FRAME_STYLE_SIZED | FRAME_STYLE_HIDDEN, CHILD_LINE, UiCtlSeparatorProc);
    const FrameId join = FrameCreate(Id(), FRAME_STYLE_SIZED | FRAME_STYLE_HIDDEN, CHILD_JOIN, PtJoinProc);
    FrameSubclass(join, UiCtlPanelSkinProc);
    ShowMode();
    ShowJoin(count != 0);
}

// --- the way out ----------------------------------------------------------------------------------------

static TextId EnterText() {
    constexpr TextId TEXT_FIND{1214}, TEXT_CHALLENGE{36701}, TEXT_FIGHT{31436}, TEXT_MISSION{26946},
        TEXT_BATTLE{61768}, TEXT_MATCH{61767};
    const u32 type = MissionCliGetMapType(), flags = MissionCliGetMapFlags();
    if (PartyCliIsMembershipLocked()) return TEXT_CANCEL;
    if (flags & MISSION_HAS_MATCHMAKING) return TEXT_FIND;
    if (PtIsLeaderLockMap()) return type == MISSION_TYPE_BATTLE_OUTPOST ? TEXT_BATTLE : TEXT_MATCH;
    constexpr u32 CHALLENGES = 9;
    if (type == CHALLENGES) return TEXT_CHALLENGE;
    const bool leadsToFight = type == MISSION_TYPE_ARENA || type == MISSION_TYPE_SKIRMISH;
    return leadsToFight || flags & MISSION_IS_TEAM_MAP ? TEXT_FIGHT : TEXT_MISSION;
}

void CFormation::RefreshEnter() {
    const FrameId btn = Child(CHILD_ENTER);
    if (!btn) return;
    const bool isShown = PartyCliIsLeader() && !PartyCliIsMembershipLocked();
    FrameEnable(btn, !m_isWaiting && !m_hasAsked);
    CtlBtnSetCodedText(btn, TextEncode(EnterText()));
    if (FrameIsShown(btn) == isShown) return;
    FrameShow(btn, isShown);
    TellSize();
}

void CFormation::Press() {
    constexpr TextId TEXT_FEW{1223};
    const u32 count = PtGetMemberCount(0);
    const bool asks = MissionCliGetMapFlags() & MISSION_KIND_BY_QUEST && PtMapAllowsParty();
    if (!asks || count >= Here().recommendedPartySize) return Request(true);
    UiMessageCreate(Id(), CHILD_ASK_SIZE, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    TextEncode(TEXT_FEW, {{TEXT_CODED1, TextEncode(Here().nameText)},
                                          {TEXT_NUM1, Here().partySize},
                                          {TEXT_NUM2, count}}));
}

// The flags come first: a request may be refused before it returns, and the window may go.
void CFormation::Request(bool asksFirst) {
    if (PtIsLeaderLockMap()) {
        SetAsked(false, true);
        PartyCliIsLocked() ? PartyCliUnlock() : PartyCliLock();
    } else if (PartyCliHasState()) {
        SetAsked(false, true);
        PartyCliSendStateRequest();
    } else if (MissionCliGetMapFlags() & MISSION_HAS_MATCHMAKING) {
        SetAsked(false, true);
        PartyCliRequestParty();
    } else {
        SetAsked(false, true);
        PartyCliEnterMap(asksFirst);
    }
}

void CFormation::OnLocked(const PartyLocked & locked) {
    const u32 battle = std::exchange(m_battle, 0);
    SetAsked(m_isWaiting, false);
    if (battle)
        PartyCliStartBattle(battle);
    else if (locked.isLocked)
        FrameBroadcast(BattleGuideShow{true});
}

void CFormation::OnNotFormed(const FormationRefused & refused) {
    SetAsked(m_isWaiting, false);
    if (!PartyCliIsLeader() || refused.reason == FORMATION_ERROR || !refused.text) return;
    UiMessageCreate(Id(), CHILD_REFUSED, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                    refused.text);
}

void CFormation::OnBattle(const BattleChosen & chosen) {
    if (PartyCliIsLocked()) {
        PartyCliStartBattle(chosen.battle);
        return FrameBroadcast(BattleGuideShow{false});
    }
    m_battle = chosen.battle;
    CtlBtnClick(Child(CHILD_ENTER));
}

// --- places ---------------------------------------------------------------------------------------------

void CFormation::Place(GmDockLayout & place) {
    const GmDockLayout::Params WIDE = GmDockLayout::MinWidth(120);
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    if (Child(CHILD_MODE)) {
        place.AddSpace(gap, FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_MODE), GM_DOCK_TOP_LEFT);
    }
    if (Child(CHILD_JOIN) && FrameIsShown(Child(CHILD_JOIN))) {
        place.AddSpace(gap, FRAME_MARGIN_BOTTOM);
        place.Add(Child(CHILD_JOIN), GM_DOCK_BOTTOM_ROW);
        place.AddSpace(gap, FRAME_MARGIN_BOTTOM);
        place.Add(Child(CHILD_LINE), GM_DOCK_BOTTOM_ROW);
    }
    for (const u32 btn : {CHILD_SEARCH, CHILD_ENTER, CHILD_LEAVE, CHILD_KICK})
        place.Add(Child(btn), GM_DOCK_BOTTOM, WIDE);
    place.Add(Child(CHILD_MEMBERS), place.IsMeasuring() ? GM_DOCK_TOP_ROW : GM_DOCK_FILL);
}

void PtFormationProc(const FrameMsg & msg) { UiCtlInstanceProc<CFormation>(msg); }
void PtFormationStart(FrameId formation, const GmMissionChosen & mission) {
    CtlCall(formation, &CFormation::Start, mission);
}
void PtFormationMissionsOpen(FrameId formation, bool isOpen) {
    CtlCall(formation, &CFormation::MissionsOpen, isOpen);
}
