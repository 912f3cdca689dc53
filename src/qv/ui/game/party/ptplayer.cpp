// A party member's row: status bar, called target, and heroes. In an outpost, the local player's row also has the
// ready menu and the list to add heroes.
#include "engine/controls/ctlbtn.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/const/constchar.h"
#include "qv/const/constkey.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/game/agent/gmagentname.h"
#include "qv/ui/game/agent/gmagentstatus.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/party/ptart.h"
#include "qv/ui/game/party/ptrows.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"
#include <algorithm>

namespace {

constexpr f32 HERO_INDENT = 20;  // of heroes below their player

// --- hero

class CHero final : public GmDockPanel {
public:
    void SetIndex(u32 index) {  // among the player's heroes, from 0
        if (Child(CHILD_COMMANDER)) PtAgentCommanderBtnSetNumber(Child(CHILD_COMMANDER), index + 1);
    }

private:
    enum ChildCode : u32 {
        CHILD_STATUS,
        CHILD_COMMANDER,
    };

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<PtRow>())) return;
        const PtRow & row = *param.As<PtRow>();
        u32 index = 0;
        if (!VERIFY(PartyCliFindHero(row.party, row.id, &index))) return;
        const PartyHero hero = *PartyCliGetHero(row.party, index);
        m_agent = hero.agent, m_hero = hero.heroId, m_owner = hero.owner;
        const bool isOutpost = MissionCliGetMap() == MISSION_MAP_OUTPOST;
        const u32 styles = PtGetStatusStyles(Id()) & ~(isOutpost ? GM_AGENT_STATUS_DIM_IF_ABSENT : 0);
        FrameCreate(Id(), styles, CHILD_STATUS, PtStatusBarProc, &m_agent);
        HandleChild<AgentPicked>(CHILD_STATUS, &CHero::OnAgentPicked);
        Handle<PtSelect>(&CHero::ShowSelection);
        if (m_owner == MissionCliGetPlayerId()) CreateCommanderBtn();
    }
    void CreateCommanderBtn() {
        const FrameId btn = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_COMMANDER, PtAgentCommanderBtnProc);
        HandleChild(CHILD_COMMANDER, &CHero::ToggleCommander);
        Listen<CommanderOpened>(&CHero::OnCommanderOpened);
        Listen<CommanderClosed>(&CHero::OnCommanderClosed);
        CtlBtnSetChecked(btn, FrameQueryAll(CommanderOpenQuery{m_agent}).isOpen);
    }
    void ToggleCommander(const BtnChecked & button) {
        button.isChecked ? FrameBroadcast(HeroCommanderOpen{m_hero})
                         : FrameBroadcast(HeroCommanderClose{m_hero});
    }
    void OnCommanderOpened(const CommanderOpened & opened) {
        if (opened.agent == m_agent) CtlBtnSetChecked(Child(CHILD_COMMANDER), true);
    }
    void OnCommanderClosed(const CommanderClosed & closed) {
        if (closed.agent == m_agent) CtlBtnSetChecked(Child(CHILD_COMMANDER), false);
    }

    void OnAgentPicked() {
        Notify(PtMemberSelection{
            .memberType = PT_MEMBER_HERO, .isSelected = true, .id = PtMakeHeroSelectionId(m_owner, m_agent)});
    }
    void ShowSelection(const PtSelect & msg) {
        if (msg.selection.memberType == PT_MEMBER_HERO &&
            msg.selection.id == PtMakeHeroSelectionId(m_owner, m_agent))
            GmAgentStatusSetSelected(Child(CHILD_STATUS), msg.selection.isSelected);
    }

    void OnLayout(GmDockLayout & layout) override {
        constexpr f32 GAP = 2;
        if (Child(CHILD_COMMANDER))
            layout.Add(Child(CHILD_COMMANDER), GM_DOCK_LEFT);
        else
            layout.AddSpace(HERO_INDENT, FRAME_MARGIN_LEFT);
        layout.AddSpace(GAP, FRAME_MARGIN_LEFT);
        layout.Add(Child(CHILD_STATUS), layout.IsMeasuring() ? GM_DOCK_TOP_ROW : GM_DOCK_FILL);
    }

    u32 m_agent = 0, m_hero = HEROES;
    PlayerId m_owner = {};
};

// --- called target: an arrow beside the row, in front of all windows

class CCalledTargetBtn final : public GmBareBtn {
public:
    static void OnClassInit() { s_arrows.Open(); }
    static void OnClassShutdown() { s_arrows.Close(); }

    void SetSide(bool isRight) { m_isRight = isRight, FrameContentClear(Id()); }
    void SetLatest(bool isLatest) { m_isLatest = isLatest, FrameContentClear(Id()); }

private:
    void OnCreate(FrameParam) override {
        constexpr f32 BLINK_SECONDS = 0.5f;
        CtlBtnSetBlink(Id(), BLINK_SECONDS);
        Handle<CtlBtnMsgText>(&CCalledTargetBtn::OnDrawCaption);
        FrameSubscribe<FrameMsgKeyRemap>(Id());
        OnKeyRemap();
    }
    void OnKeyRemap() override {
        const u32 key = GmGetActionKey(CONST_KEY_TARGET_CALLED);
        CtlBtnSetCodedText(Id(), key < OS_KEYS ? ConstKeyGetName(key) : nullptr);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {32, 16};
        SkipBaseProc();
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 HOVER_GROWTH = 0.1f;
        if (!draw.Has(FRAME_LAYER_BACKGROUND)) return;
        const Coord2f growth = FrameHasMouseFocus(Id())
                                   ? Coord2f{HOVER_GROWTH * draw.size.x, HOVER_GROWTH * draw.size.y}
                                   : Coord2f{0, 0};
        s_arrows.Draw(Id(), MathRectAdd(draw.clientRect, {-growth.x, -growth.y, growth.x, growth.y}),
                      2 * m_isLatest + m_isRight, FRAME_LAYER_BACKGROUND);
    }
    void OnDrawCaption(const CtlBtnMsgText & caption) {  // there is only space for short key names
        constexpr u32 MAX_CHARS = 2;
        FrameText text = caption.text;
        const usize chars = std::char_traits<char16_t>::length(text.text);
        if (!m_isLatest || caption.isHidden || !chars || chars > MAX_CHARS) return;
        text.rect = m_isRight ? Rect2f{12, 0, 32, 13} : Rect2f{0, 0, 18, 13};  // beside the arrow's tip
        FrameContentAddText(Id(), text);
    }
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        if (focus.hasFocus) FrameActivate(Id());
    }

    static inline UiArtList s_arrows{PT_ART_CALLED_TARGET};

    bool m_isRight = false, m_isLatest = false;
};

// --- list to add heroes

// Subclass of the drop list: when open, it is wide enough for the longest name.
void HeroListProc(const FrameMsg & msg) {
    FrameCallBaseProc(msg);
    if (auto * popup = msg.As<CtlDropListMsgPopup>())
        popup->right += std::max(0.0f, FrameCalcSize(msg.frame).x - FrameGetGeometry(msg.frame).size.x);
}

class CAddHero final : public GmDockPanel {
    enum ChildCode : u32 {
        CHILD_LIST
    };

    void OnCreate(FrameParam) override {
        constexpr f32 LIST_HEIGHT = 150;
        const FrameId list = FrameCreate(Id(), FRAME_STYLE_SIZED | CTLDROPLIST_STYLE_SINGLE_LINE, CHILD_LIST,
                                         UiCtlDropListProc, nullptr, u"LstHeroes");
        FrameSubclass(list, HeroListProc);
        CtlDropListSetListExtent(list, LIST_HEIGHT);
        HandleChild(CHILD_LIST, &CAddHero::OnHeroSelected);
        HandleChild<DropListClosed>(CHILD_LIST, &CAddHero::FillList);
        Listen<HeroActivated>(&CAddHero::Refresh);
        Listen<HeroAddedToPool>(&CAddHero::Refresh);
        Listen<HeroDeactivated>(&CAddHero::Refresh);
        Listen<HeroDisabled>(&CAddHero::FillList);
        Listen<HeroEnabled>(&CAddHero::FillList);
        Listen<HeroAppearanceChanged>(&CAddHero::FillList);
        Listen(PT_SIZE_EVENTS, &CAddHero::UpdateVisibility);
        Refresh();
    }
    void Refresh() {
        FillList();
        UpdateVisibility();
    }
    void FillList() {  // grouped by profession
        constexpr TextId TEXT_ADD{50539};
        const FrameId list = Child(CHILD_LIST);
        if (CtlDropListIsOpen(list)) return;  // do not change the list while the player selects
        CtlDropListClear(list);
        CtlDropListAddItem(list, TextEncode(TEXT_ADD), HEROES);
        for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession) {
            u32 cursor = 0;
            while (const HeroData * const hero = CharCliHeroPoolEnum(&cursor)) {
                if (hero->agent || hero->primary != profession) continue;
                const auto addItem =
                    CharCliHeroIsDisabled(hero->heroId) ? CtlDropListAddItemDisabled : CtlDropListAddItem;
                addItem(list,
                        PtFormatMember(GmAgentFormatProfessions(hero->primary, hero->secondary, hero->level),
                                       hero->hasName ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, hero->name}})
                                                     : TextEncode(ConstHeroGet(hero->heroId).nameText)),
                        hero->heroId);
            }
        }
        CtlDropListSetSelection(list, 0);
    }
    void UpdateVisibility() {
        const bool canAddHero = PtGetMemberCount() < PtGetMaxPartySize() &&
                                CharCliHeroGetCount() < std::min(CharCliHeroLimit(), GM_MAX_COMMANDERS);
        if (FrameIsShown(Child(CHILD_LIST)) == canAddHero) return;
        CtlDropListClose(Child(CHILD_LIST));
        FrameShow(Child(CHILD_LIST), canAddHero);
        FrameRecalcSize(Id());
    }
    void OnHeroSelected(const ListSelected & selected) {
        const uptr hero = CtlDropListGetItemData(Child(CHILD_LIST), selected.item);
        CtlDropListSetSelection(Child(CHILD_LIST), 0);
        if (hero < HEROES) CharCliHeroAddToParty(static_cast<u32>(hero));
    }

    void OnLayout(GmDockLayout & layout) override {
        if (!FrameIsShown(Child(CHILD_LIST))) return;
        layout.AddSpace(HERO_INDENT, FRAME_MARGIN_LEFT);
        layout.Add(Child(CHILD_LIST), GM_DOCK_TOP_ROW);
    }
};

// --- player

constexpr TextId READY_TEXTS[] = {TextId{68603}, TextId{65933}};  // [isReady]

class CReadyIcon final : public GmMenuIcon<PT_ART_READY> {
    u32 GetCell(uptr isReady, bool) override { return isReady != 0; }
};

class CPlayer final : public GmDockPanel {
    enum ChildCode : u32 {
        CHILD_STATUS,
        CHILD_READY,
        CHILD_CALLED_TARGET,
        CHILD_ADD_HERO,
        CHILD_HEROES,  // child code of a hero: CHILD_HEROES + agent
    };

    void OnCreate(FrameParam param) override;

    bool IsLocalPlayerInOutpost() const {
        return !m_party && m_player == MissionCliGetPlayerId() && MissionCliGetMap() == MISSION_MAP_OUTPOST &&
               !MissionCliIsObserver();
    }
    bool IsThisPlayer(u32 party, PlayerId player) const { return party == m_party && player == m_player; }

    template <class Proc>
    void ForEachHero(Proc proc) const {
        for (u32 i = 0; const PartyHero * const hero = PartyCliGetHero(m_party, i); ++i)
            if (const FrameId row = hero->owner == m_player ? Child(CHILD_HEROES + hero->agent) : FRAME_NONE)
                proc(row);
    }
    void AddHero(const PartyHero & hero) {
        if (hero.owner != m_player || Child(CHILD_HEROES + hero.agent)) return;
        const PtRow row = {m_party, hero.agent};
        FrameCreate(Id(), FRAME_STYLE_SIZED | FrameTestStyles(Id(), PT_ROW_STYLES), CHILD_HEROES + hero.agent,
                    PtHeroProc, &row);
        RenumberHeroes();
    }
    void RenumberHeroes() {
        u32 index = 0;
        ForEachHero([&](FrameId row) { CtlCall(row, &CHero::SetIndex, index++); });
        FrameRecalcSize(Id());
    }
    void OnHeroAdded(const PartyHeroAdded & added) {
        if (added.party == m_party) AddHero(*added.hero);
    }
    void OnHeroRemoved(const PartyHeroRemoved & removed);

    void OnPlayerPresent(const PartyPlayerPresent & event) {
        if (IsThisPlayer(event.party, event.player->player))
            GmAgentStatusSetPlayer(Child(CHILD_STATUS), m_player);
    }
    void OnPlayerAbsent(const PartyPlayerAbsent & event) {
        if (!IsThisPlayer(event.party, event.player->player)) return;
        GmAgentStatusEnable(Child(CHILD_STATUS), false);
        FrameShow(Child(CHILD_CALLED_TARGET), false);
    }

    void OnCalledTargetChanged(const CalledTargetChanged & called) {
        if (m_party) return;
        if (called.player == m_player) FrameShow(Child(CHILD_CALLED_TARGET), called.target != 0);
        UpdateLatestCall();
        PositionCalledTargetBtn();  // the window can have moved since the last layout of this row
    }
    void UpdateLatestCall() {
        CtlCall(Child(CHILD_CALLED_TARGET), &CCalledTargetBtn::SetLatest, PartyCliGetCaller() == m_player);
    }
    void SelectCalledTarget() {
        u32 index = 0;
        if (!PartyCliFindPlayer(m_party, m_player, &index)) return;
        const u32 target = PartyCliGetPlayer(m_party, index)->calledTarget;
        if (AvValidate(target)) AvSelectSetTarget(target);
    }

    void UpdateAddHeroList() {
        u32 cursor = 0;
        const bool isNeeded = IsLocalPlayerInOutpost() &&
                              !(MissionCliGetMapFlags() & MISSION_HAS_NO_HEROES) &&
                              CharCliHeroPoolEnum(&cursor);
        if (isNeeded && !Child(CHILD_ADD_HERO))
            FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_ADD_HERO, UiCtlInstanceProc<CAddHero>);
        if (!isNeeded) DestroyChild(CHILD_ADD_HERO);
        if (Child(CHILD_ADD_HERO)) FrameShow(Child(CHILD_ADD_HERO), !PartyCliIsMembershipLocked());
        FrameRecalcSize(Id());
    }

    void UpdateReadyMenu() {
        const bool isReady = PartyCliGetPlayerFlag(OWN_PARTY, m_player);
        const CodedChar * const tip = TextEncode(READY_TEXTS[isReady]);
        UiCtlDropMenuSetValue(Child(CHILD_READY), isReady);
        UiTipSet(UiCtlDropMenuGetBtn(Child(CHILD_READY)), tip);
    }
    void OnPlayerReady(const PartyPlayerReady & event) {
        if (IsThisPlayer(event.party, event.player->player) && Child(CHILD_READY)) UpdateReadyMenu();
    }
    void FillReadyMenu() {
        for (const u32 isReady : {1, 0})
            UiCtlDropMenuAddEntry(
                Child(CHILD_READY),
                {isReady, {UiCtlInstanceProc<CReadyIcon>, isReady}, TextEncode(READY_TEXTS[isReady])});
    }
    void OnReadyChosen(const MenuChosen & chosen) {
        const bool isReady = chosen.value != 0;
        if (isReady != PartyCliGetPlayerFlag(OWN_PARTY, m_player)) PartyCliSetReady(isReady);
    }

    void OnAgentPicked() {
        Notify(PtMemberSelection{.memberType = PT_MEMBER_PLAYER, .isSelected = true, .id = m_player});
    }
    void OnNotify(const FrameNotifyMsg & notify) override {  // from heroes
        if (notify.Is<PtMemberSelection>()) Forward(notify);
    }
    void ShowSelection(const PtSelect & msg) {
        const PtMemberSelection & selection = msg.selection;
        if (selection.memberType == PT_MEMBER_PLAYER && selection.id == m_player)
            GmAgentStatusSetSelected(Child(CHILD_STATUS), selection.isSelected);
        if (selection.memberType != PT_MEMBER_HERO) return;
        u32 agent = 0;
        PtSplitHeroSelectionId(selection.id, nullptr, &agent);
        if (const FrameId row = Child(CHILD_HEROES + agent)) FrameSend(row, msg);
    }

    void OnLayout(GmDockLayout & layout) override {
        layout.Add(Child(CHILD_READY), GM_DOCK_LEFT_TOP);
        layout.Add(Child(CHILD_STATUS), GM_DOCK_TOP_ROW);
        ForEachHero([&](FrameId row) { layout.Add(row, GM_DOCK_TOP_ROW); });
        if (Child(CHILD_ADD_HERO)) layout.Add(Child(CHILD_ADD_HERO), GM_DOCK_TOP_ROW);
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockPanel::OnSize(msg);
        PositionCalledTargetBtn();
    }
    void OnMoved(const FrameMsgMoved &) override { PositionCalledTargetBtn(); }
    // On the side of the window that has more space on the screen.
    void PositionCalledTargetBtn() {
        const FrameGeometry status = FrameGetGeometry(Child(CHILD_STATUS)),
                            rowGeometry = FrameGetGeometry(Id());
        const Coord2f size = FrameCalcSize(Child(CHILD_CALLED_TARGET));
        const bool isRight = !GmGetScreenQuadrant(Id()).isRight;
        CtlCall(Child(CHILD_CALLED_TARGET), &CCalledTargetBtn::SetSide, isRight);
        FrameSetRect(
            Child(CHILD_CALLED_TARGET),
            {isRight ? rowGeometry.size.x : -size.x, status.position.y + (status.size.y - size.y) / 2}, size);
    }

    u32 m_party = 0;
    PlayerId m_player = {};
};

void CPlayer::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<PtRow>())) return;
    m_party = param.As<PtRow>()->party;
    m_player = PlayerId{param.As<PtRow>()->id};
    u32 index = 0;
    if (!VERIFY(PartyCliFindPlayer(m_party, m_player, &index))) return;
    const PartyPlayer player = *PartyCliGetPlayer(m_party, index);
    const FrameId status = FrameCreate(Id(), PtGetStatusStyles(Id()), CHILD_STATUS, PtStatusBarProc);
    GmAgentStatusSetPlayer(status, m_player);
    if (!(player.flags & PARTY_PLAYER_PRESENT)) GmAgentStatusEnable(status, false);
    if (IsLocalPlayerInOutpost()) {
        const UiDropMenuIcon icon = {UiCtlInstanceProc<CReadyIcon>, 0};
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_READY, UiCtlDropMenuProc, &icon, u"MnuReady");
        UpdateReadyMenu();
    }
    FrameCreate(Id(), FRAME_STYLE_POPUP | (player.calledTarget ? 0 : FRAME_STYLE_HIDDEN), CHILD_CALLED_TARGET,
                UiCtlInstanceProc<CCalledTargetBtn>);
    UpdateLatestCall();

    HandleChild<AgentPicked>(CHILD_STATUS, &CPlayer::OnAgentPicked);
    HandleChild<MenuOpened>(CHILD_READY, &CPlayer::FillReadyMenu);
    HandleChild(CHILD_READY, &CPlayer::OnReadyChosen);
    HandleChild(CHILD_CALLED_TARGET, &CPlayer::SelectCalledTarget);
    Handle<PtSelect>(&CPlayer::ShowSelection);
    Listen<PartyHeroAdded>(&CPlayer::OnHeroAdded);
    Listen<PartyHeroRemoved>(&CPlayer::OnHeroRemoved);
    Listen<PartyPlayerPresent>(&CPlayer::OnPlayerPresent);
    Listen<PartyPlayerAbsent>(&CPlayer::OnPlayerAbsent);
    Listen<PartyPlayerReady>(&CPlayer::OnPlayerReady);
    Listen<CalledTargetChanged>(&CPlayer::OnCalledTargetChanged);
    Listen<PartyPlayerRemoved>(&CPlayer::UpdateLatestCall);
    Listen<HeroAddedToPool>(&CPlayer::UpdateAddHeroList);
    Listen<PartyMembersLocked>(&CPlayer::UpdateAddHeroList);
    for (u32 i = 0; const PartyHero * const hero = PartyCliGetHero(m_party, i); ++i) AddHero(*hero);
    UpdateAddHeroList();
}

void CPlayer::OnHeroRemoved(const PartyHeroRemoved & removed) {
    const FrameId row =
        IsThisPlayer(removed.party, removed.owner) ? Child(CHILD_HEROES + removed.agent) : FRAME_NONE;
    if (!row) return;
    Notify(PtMemberSelection{.memberType = PT_MEMBER_HERO,
                             .isSelected = false,
                             .id = PtMakeHeroSelectionId(removed.owner, removed.agent)});
    if (IsDestroyed()) return;
    FrameDestroy(row);
    RenumberHeroes();
}

}  // namespace

void PtPlayerProc(const FrameMsg & msg) { UiCtlInstanceProc<CPlayer>(msg); }
void PtHeroProc(const FrameMsg & msg) { UiCtlInstanceProc<CHero>(msg); }
