#include "qv/ui/game/party/ptbuttons.h"
#include "engine/controls/ctltext.h"
#include "qv/char/chclihero.h"
#include "qv/const/constchar.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/party/ptart.h"
#include "qv/ui/game/party/ptroster.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"
#include <utility>

static void SetTip(FrameId frame, TextId id) { UiTipSet(frame, TextEncode(id)); }

namespace {

// --- buttons to kick members, leave the party, and search for a party

constexpr struct {
    TextId label, tip;
} ACTION_TEXTS[PT_ACTIONS] = {{TextId{1209}, TextId{1209}},
                              {TextId{1212}, TextId{39942}},
                              {TextId{79358}, TextId{79355}},
                              {TextId{57810}, TextId{52266}}};

class CActionBtn final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        if (!VERIFY(query.createParam.Is<PtAction>())) return;
        const PtAction action = *query.createParam.As<PtAction>();
        *query.styles |=
            CTLBTN_STYLE_PLAIN | (action == PT_ACTION_LEAVE ? CTLBTN_STYLE_IGNORE_EARLY_CLICKS : 0);
        query.baseProc = UiCtlBtnProc;
        query.baseFlags = UI_BTN_LIGHT | UI_BTN_WIDE;
        query.baseParam = TextEncode(ACTION_TEXTS[action].label);
    }
    void SetSelection(const PtMemberSelection & selection) {
        m_selection = selection;
        Refresh();
    }

private:
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<PtAction>())) return;
        m_action = *param.As<PtAction>();
        Listen(PT_SIZE_EVENTS, &CActionBtn::Refresh);
        Listen<PartyLeaderChanged>(&CActionBtn::Refresh);
        Listen<PartyMembersLocked>(&CActionBtn::Refresh);
        SetTip(Id(), ACTION_TEXTS[m_action].tip);
        Refresh();
    }

    void Refresh() {
        const bool isLocked = PartyCliIsMembershipLocked(), wasShown = FrameIsShown(Id());
        const u32 memberCount =
            PartyCliGetPlayerCount() + PartyCliGetHenchmanCount() + PartyCliGetHeroCount();
        switch (m_action) {
        case PT_ACTION_KICK:
            FrameShow(Id(), !isLocked);
            FrameEnable(Id(), !isLocked && CanKick());
            SetTip(Id(), GetKickTip());
            break;
        case PT_ACTION_LEAVE: FrameShow(Id(), !isLocked && memberCount > 1); break;
        default: return;
        }
        if (FrameIsShown(Id()) != wasShown) Notify(PtSizeChanged{});
    }
    u32 GetHeroOwner() const {
        u32 owner = 0;
        PtSplitHeroSelectionId(m_selection.id, &owner, nullptr);
        return owner;
    }
    bool CanKick() const {
        const u32 ownPlayer = MissionCliGetPlayerId();
        switch (m_selection.memberType) {
        case PT_MEMBER_NONE: return false;
        case PT_MEMBER_HERO: return GetHeroOwner() == ownPlayer;
        case PT_MEMBER_PLAYER: return m_selection.id != ownPlayer && PartyCliIsLeader();
        default: return PartyCliIsLeader();
        }
    }
    TextId GetKickTip() const {
        constexpr TextId TEXT_KICK{1209}, TEXT_WITHDRAW{1211}, TEXT_NOT_YOUR_HERO{51805},
            TEXT_LEADER_ONLY{51806};
        const PtMemberType memberType = m_selection.memberType;
        if (FrameIsEnabled(Id())) return memberType == PT_MEMBER_OUTGOING_INVITE ? TEXT_WITHDRAW : TEXT_KICK;
        if (memberType == PT_MEMBER_NONE) return TEXT_KICK;
        if (memberType == PT_MEMBER_HERO) return TEXT_NOT_YOUR_HERO;
        return memberType == PT_MEMBER_PLAYER && PartyCliIsLeader() ? TEXT_KICK : TEXT_LEADER_ONLY;
    }

    void KickSelectedMember() {
        const PtMemberSelection selection = std::exchange(m_selection, {});
        switch (selection.memberType) {
        case PT_MEMBER_HENCHMAN: PartyCliKickHenchman(selection.id); break;
        case PT_MEMBER_OUTGOING_INVITE: PartyCliCancelInvite(selection.id); break;
        case PT_MEMBER_PLAYER: PartyCliKickPlayer(PlayerId{selection.id}); break;
        case PT_MEMBER_HERO: {
            u32 agent = 0;
            PtSplitHeroSelectionId(selection.id, nullptr, &agent);
            const ActiveHero * const hero = CharCliHeroGetByAgent(agent);
            if (hero) CharCliHeroKickFromParty(hero->heroId);
            break;
        }
        default: return;
        }
        if (!IsDestroyed()) Refresh();
    }
    void OnNotifyParent(FrameMsgNotify & msg) override {
        const auto * clicked = msg.notify.As<BtnClicked>();
        if (!clicked || clicked->isDoubleClick) return;
        switch (m_action) {
        case PT_ACTION_KICK: return KickSelectedMember();
        case PT_ACTION_LEAVE: {
            constexpr u32 ALL_HEROES = HEROES;
            PartyCliLeave();
            CharCliHeroKickFromParty(ALL_HEROES);
            return;
        }
        case PT_ACTION_REQUEST_LEAVE: return FrameBroadcast(PartyLeaveRequest{});
        case PT_ACTION_SEARCH: return FrameBroadcast(PartySearchToggle{});
        case PT_ACTIONS: return;
        }
    }

    PtAction m_action = PT_ACTION_SEARCH;
    PtMemberSelection m_selection;
};

// --- invite button

class CInviteBtn final : public GmIconBtn<PT_ART_INVITE> {
    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_INVITE{68602};
        SetTip(Id(), TEXT_INVITE);
    }
    u32 GetCell() override { return !FrameIsEnabledInTree(Id()) ? 2 : m_isPressed; }
    void Press() override { m_isPressed = true, Refresh(); }
    void OnMouseUp(const FrameMsgMouseUp & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT || !std::exchange(m_isPressed, false)) return;
        Refresh();
        if (mouse.isInside) Notify(BtnClicked{});
    }

    bool m_isPressed = false;
};

// --- mode: normal or hard

constexpr TextId MODE_TEXTS[] = {TextId{64897}, TextId{61769}};

class CModeBtn final : public GmIconBtn<PT_ART_MODE> {
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<bool>())) return;
        m_isHardMode = *param.As<bool>();
        SetTip(Id(), MODE_TEXTS[m_isHardMode]);
    }
    u32 GetCell() override {
        constexpr u32 SELECTABLE = 0, SELECTED = 1, DISABLED = 2, CELLS_PER_MODE = 3;
        const bool canChange = PartyCliIsLeader() && !PartyCliIsMembershipLocked();
        return m_isHardMode * CELLS_PER_MODE + (PartyCliGetModeFlag() == m_isHardMode ? SELECTED
                                                : canChange                           ? SELECTABLE
                                                                                      : DISABLED);
    }
    void Press() override { PartyCliSetMode(m_isHardMode); }

    bool m_isHardMode = false;
};

class CModeRow final : public GmDockPanel {
    enum ChildCode : u32 {
        CHILD_NORMAL,
        CHILD_HARD,
        CHILD_NAME,
    };

    void OnCreate(FrameParam) override {
        for (const bool isHardMode : {false, true})
            FrameCreate(Id(), FRAME_STYLE_SIZED, isHardMode ? CHILD_HARD : CHILD_NORMAL,
                        UiCtlInstanceProc<CModeBtn>, &isHardMode);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME, CtlTextProc);
        Listen<PartyModeChanged>(&CModeRow::Refresh);
        Listen<PartyLeaderChanged>(&CModeRow::Refresh);
        Listen<PartyMembersLocked>(&CModeRow::Refresh);
        Refresh();
    }
    void Refresh() {
        FrameEnable(Id(), PartyCliIsLeader() && !PartyCliIsMembershipLocked());
        CtlTextSetCodedText(Child(CHILD_NAME), TextEncode(MODE_TEXTS[PartyCliGetModeFlag()]));
        for (const u32 child : {CHILD_NORMAL, CHILD_HARD}) FrameContentClear(Child(child));
    }
    void OnLayout(GmDockLayout & layout) override {
        constexpr f32 GAP = 4;
        for (const u32 child : {CHILD_NORMAL, CHILD_HARD}) layout.Add(Child(child), GM_DOCK_LEFT);
        layout.AddSpace(GAP, FRAME_MARGIN_LEFT);
        layout.Add(Child(CHILD_NAME), GM_DOCK_LEFT);
    }
};

// --- parties that want to join

class CJoinRequests final : public GmDockPanel {
    enum ChildCode : u32 {
        CHILD_LIST,
        CHILD_ACCEPT,
        CHILD_DECLINE,
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_ACCEPT{1219}, TEXT_DECLINE{1220};
        const CtlViewPage page = {PT_ROSTER_INCOMING_INVITES, PtRosterProc, &OWN_PARTY};
        constexpr u32 STYLES = FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_IGNORE_EARLY_CLICKS;
        FrameCreate(Id(), STYLES, CHILD_ACCEPT, UiCtlBtnProc, TextEncode(TEXT_ACCEPT));
        FrameCreate(Id(), STYLES, CHILD_DECLINE, UiCtlBtnProc, TextEncode(TEXT_DECLINE));
        HandleChild(CHILD_LIST, &CJoinRequests::OnRosterFilled);
        HandleChild<PtMemberSelection>(CHILD_LIST, &CJoinRequests::Refresh);
        HandleChild<ViewChanged>(CHILD_LIST, &CJoinRequests::OnListSizeChanged);
        HandleChild(CHILD_ACCEPT, &CJoinRequests::AcceptSelectedParty);
        HandleChild(CHILD_DECLINE, &CJoinRequests::DeclineSelectedParty);
        Listen<PartyLeaderChanged>(&CJoinRequests::Refresh);
        Listen<PartyRefused>(&CJoinRequests::Refresh);
        Listen(UiEvents<PartyInvited, PartyInviteRemoved>(), &CJoinRequests::OnInvitesChanged);
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LIST, UiCtlViewProc, &page);
        Refresh();
    }
    void OnRosterFilled(const PtRosterFilled & filled) { Notify(filled); }
    void OnListSizeChanged() {
        if (PtRosterUpdateHeight(Child(CHILD_LIST))) Notify(PtSizeChanged{});
    }
    u32 GetSelectedParty() const {
        const FrameId list = Child(CHILD_LIST);
        const PtMemberSelection selection = list ? PtRosterGetSelection(list) : PtMemberSelection{};
        return selection.memberType == PT_MEMBER_INCOMING_INVITE ? selection.id : 0;
    }
    // The selection may have changed: ignore clicks that were meant for the previous party.
    void OnInvitesChanged() {
        for (const u32 btn : {CHILD_ACCEPT, CHILD_DECLINE}) CtlBtnRestartEarlyClickTimer(Child(btn));
        Refresh();
    }
    void EnableButtons(bool isEnabled) {
        for (const u32 btn : {CHILD_ACCEPT, CHILD_DECLINE}) FrameEnable(Child(btn), isEnabled);
    }
    void Refresh() {
        for (const u32 btn : {CHILD_ACCEPT, CHILD_DECLINE}) FrameShow(Child(btn), PartyCliIsLeader());
        EnableButtons(GetSelectedParty() != 0);
    }
    void AcceptSelectedParty() {  // the answer selects the next party and enables the buttons again
        const u32 party = GetSelectedParty();
        EnableButtons(false);
        PartyCliAcceptInvite(party);
    }
    void DeclineSelectedParty() {
        const u32 party = GetSelectedParty();
        EnableButtons(false);
        PartyCliDeclineInvite(party);
    }

    void OnLayout(GmDockLayout & layout) override {
        const GmDockLayout::Params BTN_WIDTH = GmDockLayout::MinWidth(100);
        layout.Add(Child(CHILD_DECLINE), GM_DOCK_BOTTOM, BTN_WIDTH);
        layout.Add(Child(CHILD_ACCEPT), GM_DOCK_BOTTOM, BTN_WIDTH);
        layout.Add(Child(CHILD_LIST), layout.IsMeasuring() ? GM_DOCK_BOTTOM_ROW : GM_DOCK_FILL);
    }
};

}  // namespace

void PtActionButtonProc(const FrameMsg & msg) { UiCtlInstanceProc<CActionBtn>(msg); }
void PtActionSetSelection(FrameId btn, const PtMemberSelection & selection) {
    CtlCall(btn, &CActionBtn::SetSelection, selection);
}
void PtInviteButtonProc(const FrameMsg & msg) { UiCtlInstanceProc<CInviteBtn>(msg); }
void PtModeRowProc(const FrameMsg & msg) { UiCtlInstanceProc<CModeRow>(msg); }
void PtJoinProc(const FrameMsg & msg) { UiCtlInstanceProc<CJoinRequests>(msg); }
