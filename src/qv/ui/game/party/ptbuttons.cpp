#include "qv/ui/game/party/ptbuttons.h"
#include "engine/controls/ctltext.h"
#include "qv/char/chclihero.h"
#include "qv/const/constchar.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/party/ptart.h"
#include "qv/ui/game/party/ptroster.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"
#include <utility>

static void SetTip(FrameId frame, TextId id) { UiTipSet(frame, TextEncode(id)); }

namespace {

// --- kick, leave, look for others

constexpr struct {
    TextId label, tip;
} ACTIONS[PT_ACTIONS] = {{TextId{1209}, TextId{1209}},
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
        query.baseParam = TextEncode(ACTIONS[action].label);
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
        SetTip(Id(), ACTIONS[m_action].tip);
        Refresh();
    }

    void Refresh() {
        const bool isLocked = PartyCliIsMembershipLocked(), wasShown = FrameIsShown(Id());
        const u32 count = PartyCliGetPlayerCount() + PartyCliGetHenchmanCount() + PartyCliGetHeroCount();
        switch (m_action) {
        case PT_ACTION_KICK:
            FrameShow(Id(), !isLocked);
            FrameEnable(Id(), !isLocked && CanKick());
            SetTip(Id(), KickTip());
            break;
        case PT_ACTION_LEAVE: FrameShow(Id(), !isLocked && count > 1); break;
        default: return;
        }
        if (FrameIsShown(Id()) != wasShown) Notify(PtSizeChanged{});
    }
    u32 HeroOwner() const {
        u32 owner = 0;
        PtSplitHeroSelectionId(m_selection.id, &owner, nullptr);
        return owner;
    }
    bool CanKick() const {
        const u32 self = MissionCliGetPlayerId();
        switch (m_selection.memberType) {
        case PT_MEMBER_NONE: return false;
        case PT_MEMBER_HERO: return HeroOwner() == self;
        case PT_MEMBER_PLAYER: return m_selection.id != self && PartyCliIsLeader();
        default: return PartyCliIsLeader();
        }
    }
    TextId KickTip() const {
        constexpr TextId KICK{1209}, WITHDRAW{1211}, HERO_OF_OTHER{51805}, LEADER_ALONE{51806};
        const PtMemberType type = m_selection.memberType;
        if (FrameIsEnabled(Id())) return type == PT_MEMBER_INVITE_OUT ? WITHDRAW : KICK;
        if (type == PT_MEMBER_NONE) return KICK;
        if (type == PT_MEMBER_HERO) return HERO_OF_OTHER;
        return type == PT_MEMBER_PLAYER && PartyCliIsLeader() ? KICK : LEADER_ALONE;
    }

    void Kick() {
        const PtMemberSelection selection = std::exchange(m_selection, {});
        switch (selection.memberType) {
        case PT_MEMBER_HENCHMAN: PartyCliKickHenchman(selection.id); break;
        case PT_MEMBER_INVITE_OUT: PartyCliCancelInvite(selection.id); break;
        case PT_MEMBER_PLAYER: PartyCliKickPlayer(PlayerId{selection.id}); break;
        case PT_MEMBER_HERO: {
            u32 agent = 0;
            PtSplitHeroSelectionId(selection.id, nullptr, &agent);
            const ActiveHero * const hero = CharCliHeroGetByAgent(agent);
            if (hero) CharCliHeroKickFromParty(hero->hero);
            break;
        }
        default: return;
        }
        if (!IsDestroyed()) Refresh();
    }
    void OnNotifyParent(FrameMsgNotify & msg) override {
        const auto * clicked = msg.notify.As<BtnClicked>();
        if (!clicked || clicked->isDouble) return;
        switch (m_action) {
        case PT_ACTION_KICK: return Kick();
        case PT_ACTION_LEAVE:
            PartyCliLeave();
            CharCliHeroKickFromParty(HEROES);
            return;
        case PT_ACTION_ASK_LEAVE: return FrameBroadcast(PartyLeaveRequest{});
        case PT_ACTION_SEARCH: return FrameBroadcast(PartySearchToggle{});
        case PT_ACTIONS: return;
        }
    }

    PtAction m_action = PT_ACTION_SEARCH;
    PtMemberSelection m_selection;
};

// --- invites whoever is named beside it

class CInviteBtn final : public GmIconBtn<PT_ART_INVITE> {
    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_INVITE{68602};
        SetTip(Id(), TEXT_INVITE);
    }
    u32 Cell() override { return !FrameIsEnabledInTree(Id()) ? 2 : m_isPressed; }
    void Press() override { m_isPressed = true, Refresh(); }
    void OnMouseUp(const FrameMsgMouseUp & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT || !std::exchange(m_isPressed, false)) return;
        Refresh();
        if (mouse.isInside) Notify(BtnClicked{});
    }

    bool m_isPressed = false;
};

// --- how hard it is

constexpr TextId TEXTS_MODE[] = {TextId{64897}, TextId{61769}};

class CModeBtn final : public GmIconBtn<PT_ART_MODE> {
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<bool>())) return;
        m_mode = *param.As<bool>();
        SetTip(Id(), TEXTS_MODE[m_mode]);
    }
    u32 Cell() override {
        constexpr u32 FREE = 0, CHOSEN = 1, FIXED = 2, OF_ONE_MODE = 3;
        const bool isMine = PartyCliIsLeader() && !PartyCliIsMembershipLocked();
        return m_mode * OF_ONE_MODE + (PartyCliGetModeFlag() == m_mode ? CHOSEN : isMine ? FREE : FIXED);
    }
    void Press() override { PartyCliSetMode(m_mode); }

    bool m_mode = false;
};

class CModeRow final : public GmDockPanel {
    enum ChildCode : u32 {
        CHILD_PLAIN,
        CHILD_HARD,
        CHILD_NAME,
    };

    void OnCreate(FrameParam) override {
        for (const bool mode : {false, true})
            FrameCreate(Id(), FRAME_STYLE_SIZED, mode ? CHILD_HARD : CHILD_PLAIN, UiCtlInstanceProc<CModeBtn>,
                        &mode);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAME, CtlTextProc);
        Listen<PartyModeChanged>(&CModeRow::Refresh);
        Listen<PartyLeaderChanged>(&CModeRow::Refresh);
        Listen<PartyMembersLocked>(&CModeRow::Refresh);
        Refresh();
    }
    void Refresh() {
        FrameEnable(Id(), PartyCliIsLeader() && !PartyCliIsMembershipLocked());
        CtlTextSetCodedText(Child(CHILD_NAME), TextEncode(TEXTS_MODE[PartyCliGetModeFlag()]));
        for (const u32 child : {CHILD_PLAIN, CHILD_HARD}) FrameContentClear(Child(child));
    }
    void Place(GmDockLayout & place) override {
        constexpr f32 GAP = 4;
        for (const u32 child : {CHILD_PLAIN, CHILD_HARD}) place.Add(Child(child), GM_DOCK_LEFT);
        place.AddSpace(GAP, FRAME_MARGIN_LEFT);
        place.Add(Child(CHILD_NAME), GM_DOCK_LEFT);
    }
};

// --- who wants to join

class CJoin final : public GmDockPanel {
    enum ChildCode : u32 {
        CHILD_LIST,
        CHILD_ACCEPT,
        CHILD_DECLINE,
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_ACCEPT{1219}, TEXT_DECLINE{1220};
        constexpr u32 OWN = 0;
        const CtlViewPage page = {PT_ROSTER_INCOMING_INVITES, PtRosterProc, &OWN};
        constexpr u32 STYLES = FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_IGNORE_EARLY_CLICKS;
        FrameCreate(Id(), STYLES, CHILD_ACCEPT, UiCtlBtnProc, TextEncode(TEXT_ACCEPT));
        FrameCreate(Id(), STYLES, CHILD_DECLINE, UiCtlBtnProc, TextEncode(TEXT_DECLINE));
        HandleChild(CHILD_LIST, &CJoin::OnFilled);
        HandleChild<PtMemberSelection>(CHILD_LIST, &CJoin::Refresh);
        HandleChild<ViewChanged>(CHILD_LIST, &CJoin::OnListSize);
        HandleChild(CHILD_ACCEPT, &CJoin::Accept);
        HandleChild(CHILD_DECLINE, &CJoin::Decline);
        Listen<PartyLeaderChanged>(&CJoin::Refresh);
        Listen<PartyRefused>(&CJoin::Refresh);
        Listen(UiEvents<PartyInvited, PartyInviteRemoved>(), &CJoin::OnInvites);
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LIST, UiCtlViewProc, &page);
        Refresh();
    }
    void OnFilled(const PtRosterFilled & filled) { Notify(filled); }
    void OnListSize() {
        if (PtRosterTakeChanged(Child(CHILD_LIST))) Notify(PtSizeChanged{});
    }
    u32 Selected() const {
        const FrameId list = Child(CHILD_LIST);
        const PtMemberSelection selection = list ? PtRosterGetSelection(list) : PtMemberSelection{};
        return selection.memberType == PT_MEMBER_INVITE_IN ? selection.id : 0;
    }
    void OnInvites() {  // another one may have taken the place of the chosen one
        for (const u32 btn : {CHILD_ACCEPT, CHILD_DECLINE}) CtlBtnRestartEarlyClickTimer(Child(btn));
        Refresh();
    }
    void Enable(bool isEnabled) {
        for (const u32 btn : {CHILD_ACCEPT, CHILD_DECLINE}) FrameEnable(Child(btn), isEnabled);
    }
    void Refresh() {
        for (const u32 btn : {CHILD_ACCEPT, CHILD_DECLINE}) FrameShow(Child(btn), PartyCliIsLeader());
        Enable(Selected() != 0);
    }
    void Accept() {  // once: the answer chooses the next one
        const u32 party = Selected();
        Enable(false);
        PartyCliAcceptInvite(party);
    }
    void Decline() {
        const u32 party = Selected();
        Enable(false);
        PartyCliDeclineInvite(party);
    }

    void Place(GmDockLayout & place) override {
        const GmDockLayout::Params WIDE = GmDockLayout::MinWidth(100);
        place.Add(Child(CHILD_DECLINE), GM_DOCK_BOTTOM, WIDE);
        place.Add(Child(CHILD_ACCEPT), GM_DOCK_BOTTOM, WIDE);
        place.Add(Child(CHILD_LIST), place.IsMeasuring() ? GM_DOCK_BOTTOM_ROW : GM_DOCK_FILL);
    }
};

}  // namespace

void PtActionButtonProc(const FrameMsg & msg) { UiCtlInstanceProc<CActionBtn>(msg); }
void PtActionSetSelection(FrameId btn, const PtMemberSelection & selection) {
    CtlCall(btn, &CActionBtn::SetSelection, selection);
}
void PtInviteButtonProc(const FrameMsg & msg) { UiCtlInstanceProc<CInviteBtn>(msg); }
void PtModeRowProc(const FrameMsg & msg) { UiCtlInstanceProc<CModeRow>(msg); }
void PtJoinProc(const FrameMsg & msg) { UiCtlInstanceProc<CJoin>(msg); }
