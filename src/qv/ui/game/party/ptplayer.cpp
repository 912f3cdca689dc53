// A player of a party: his bar, what he wants attacked, his heroes below him. On the row of whoever sits here also what he
// can do in a town: say that he is ready, and take along another hero.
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
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/party/ptart.h"
#include "qv/ui/game/party/ptrows.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"
#include <algorithm>

namespace {

constexpr f32 INDENT = 20;  // of what belongs to a player

// --- a hero

class CHero final : public GmDockPanel {
public:
    void SetIndex(u32 index) {  // among the heroes of his player, from 0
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
        m_agent = hero.agent, m_hero = hero.hero, m_owner = hero.owner;
        const bool isOutpost = MissionCliGetMap() == MISSION_MAP_OUTPOST;
        const u32 styles = PtStatusStyles(Id()) & ~(isOutpost ? GM_AGENT_STATUS_DIM_IF_ABSENT : 0);
        FrameCreate(Id(), styles, CHILD_STATUS, PtStatusBarProc, &m_agent);
        HandleChild<AgentPicked>(CHILD_STATUS, &CHero::OnPicked);
        Handle<PtSelect>(&CHero::OnSelect);
        if (m_owner == MissionCliGetPlayerId()) MakeCommander();
    }
    void MakeCommander() {
        const FrameId btn = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_COMMANDER, PtAgentCommanderBtnProc);
        HandleChild(CHILD_COMMANDER, &CHero::ShowCommander);
        Listen<CommanderOpened>(&CHero::OnOpened);
        Listen<CommanderClosed>(&CHero::OnClosed);
        CtlBtnSetChecked(btn, FrameQueryAll(IsCommanderOpen{m_agent}).answer);
    }
    void ShowCommander(const BtnChecked & set) {
        set.isChecked ? FrameBroadcast(HeroCommanderOpen{m_hero})
                      : FrameBroadcast(HeroCommanderClose{m_hero});
    }
    void OnOpened(const CommanderOpened & opened) {
        if (opened.agent == m_agent) CtlBtnSetChecked(Child(CHILD_COMMANDER), true);
    }
    void OnClosed(const CommanderClosed & closed) {
        if (closed.agent == m_agent) CtlBtnSetChecked(Child(CHILD_COMMANDER), false);
    }

    void OnPicked() {
        Notify(PtMemberSelection{PT_MEMBER_HERO, true, PtMakeHeroSelectionId(m_owner, m_agent)});
    }
    void OnSelect(const PtSelect & select) {
        if (select.selection.memberType == PT_MEMBER_HERO &&
            select.selection.id == PtMakeHeroSelectionId(m_owner, m_agent))
            GmAgentStatusSetSelected(Child(CHILD_STATUS), select.selection.isSelected);
    }

    void Place(GmDockLayout & place) override {
        constexpr f32 GAP = 2;
        if (Child(CHILD_COMMANDER))
            place.Add(Child(CHILD_COMMANDER), GM_DOCK_LEFT);
        else
            place.AddSpace(INDENT, FRAME_MARGIN_LEFT);
        place.AddSpace(GAP, FRAME_MARGIN_LEFT);
        place.Add(Child(CHILD_STATUS), place.IsMeasuring() ? GM_DOCK_TOP_ROW : GM_DOCK_FILL);
    }

    u32 m_agent = 0, m_hero = HEROES;
    PlayerId m_owner = {};
};

// --- what he wants attacked: a mark beside his row, in front of everything

class CCalledBtn final : public GmBareBtn {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

    void SetSide(bool isRight) { m_isRight = isRight, FrameContentClear(Id()); }
    void SetLast(bool isLast) { m_isLast = isLast, FrameContentClear(Id()); }  // nobody has called since

private:
    void OnCreate(FrameParam) override {
        constexpr f32 BLINK_SECONDS = 0.5f;
        CtlBtnSetBlink(Id(), BLINK_SECONDS);
        Handle<CtlBtnMsgText>(&CCalledBtn::OnCaption);
        FrameSubscribe<FrameMsgKeyRemap>(Id());
        OnKeyRemap();
    }
    void OnKeyRemap() override {
        const u32 key = GmGetActionKey(CONST_KEY_TARGET_CALLED);
        CtlBtnSetCodedText(Id(), key < OS_KEYS ? ConstKeyGetName(key) : nullptr);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {32, 16};
        SkipBase();
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 GROWS = 0.1f;
        if (!draw.Has(FRAME_LAYER_BACKGROUND)) return;
        const Coord2f by =
            FrameHasMouseFocus(Id()) ? Coord2f{GROWS * draw.size.x, GROWS * draw.size.y} : Coord2f{0, 0};
        s_art.Draw(Id(), MathRectAdd(draw.client, {-by.x, -by.y, by.x, by.y}), 2 * m_isLast + m_isRight,
                   FRAME_LAYER_BACKGROUND);
    }
    void OnCaption(const CtlBtnMsgText & caption) {  // beside the sign, where a short one has room
        constexpr u32 MOST = 2;
        FrameText text = caption.text;
        const usize chars = std::char_traits<char16_t>::length(text.text);
        if (!m_isLast || caption.isHidden || !chars || chars > MOST) return;
        text.rect = m_isRight ? Rect2f{12, 0, 32, 13} : Rect2f{0, 0, 18, 13};
        FrameContentAddText(Id(), text);
    }
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        if (focus.hasFocus) FrameActivate(Id());
    }

    static inline UiArtList s_art{PT_ART_CALLED_TARGET};

    bool m_isRight = false, m_isLast = false;
};

// --- takes along another hero

class CHeroAdd final : public GmDockPanel {
    enum ChildCode : u32 {
        CHILD_LIST
    };

    void OnCreate(FrameParam) override {
        constexpr f32 LIST_HEIGHT = 150;
        const FrameId list = FrameCreate(Id(), FRAME_STYLE_SIZED | CTLDROPLIST_STYLE_SINGLE_LINE, CHILD_LIST,
                                         UiCtlDropListProc, nullptr, u"LstHeroes");
        CtlDropListSetListExtent(list, LIST_HEIGHT);
        HandleChild(CHILD_LIST, &CHeroAdd::OnChosen);
        HandleChild<DropListClosed>(CHILD_LIST, &CHeroAdd::Fill);
        Listen<HeroActivated>(&CHeroAdd::Refresh);
        Listen<HeroAddedToPool>(&CHeroAdd::Refresh);
        Listen<HeroDeactivated>(&CHeroAdd::Refresh);
        Listen<HeroDisabled>(&CHeroAdd::Fill);
        Listen<HeroEnabled>(&CHeroAdd::Fill);
        Listen<HeroAppearanceChanged>(&CHeroAdd::Fill);
        Listen(PT_SIZE_EVENTS, &CHeroAdd::ShowWhereThereIsRoom);
        Refresh();
    }
    void Refresh() {
        Fill();
        ShowWhereThereIsRoom();
    }
    void Fill() {  // by profession
        constexpr TextId TEXT_ADD{50539};
        const FrameId list = Child(CHILD_LIST);
        if (CtlDropListIsOpen(list)) return;  // he chooses just now
        CtlDropListClear(list);
        CtlDropListAddItem(list, TextEncode(TEXT_ADD), HEROES);
        for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession) {
            u32 cursor = 0;
            while (const HeroData * const hero = CharCliHeroPoolEnum(&cursor)) {
                if (hero->agent || hero->primary != profession) continue;
                const auto add =
                    CharCliHeroIsDisabled(hero->hero) ? CtlDropListAddItemDisabled : CtlDropListAddItem;
                add(list,
                    PtMemberLine(GmAgentProfessionText(hero->primary, hero->secondary, hero->level),
                                 hero->hasName ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, hero->name}})
                                               : TextEncode(ConstHeroGet(hero->hero).nameText)),
                    hero->hero);
            }
        }
        CtlDropListSetSelection(list, 0);
    }
    void ShowWhereThereIsRoom() {
        const bool hasRoom = PtGetMemberCount(0) < PtGetMaxPartySize() &&
                             CharCliHeroGetCount() < std::min(CharCliHeroLimit(), GM_HEROES);
        if (FrameIsShown(Child(CHILD_LIST)) == hasRoom) return;
        CtlDropListClose(Child(CHILD_LIST));
        FrameShow(Child(CHILD_LIST), hasRoom);
        FrameRecalcSize(Id());
    }
    void OnChosen(const ListSelected & selected) {
        const uptr hero = CtlDropListGetItemData(Child(CHILD_LIST), selected.item);
        CtlDropListSetSelection(Child(CHILD_LIST), 0);
        if (hero < HEROES) CharCliHeroAddToParty(static_cast<u32>(hero));
    }

    void Place(GmDockLayout & place) override {
        if (!FrameIsShown(Child(CHILD_LIST))) return;
        place.AddSpace(INDENT, FRAME_MARGIN_LEFT);
        place.Add(Child(CHILD_LIST), GM_DOCK_TOP_ROW);
    }
};

// --- the player

constexpr TextId TEXTS_READY[] = {TextId{68603}, TextId{65933}};  // not yet, ready

class CReadyIcon final : public GmMenuIcon<PT_ART_READY> {
    u32 Cell(uptr isReady, bool) override { return isReady != 0; }
};

class CPlayer final : public GmDockPanel {
    enum ChildCode : u32 {
        CHILD_STATUS,
        CHILD_READY,
        CHILD_CALLED,
        CHILD_HERO_ADD,
        CHILD_HEROES,  // and their agents
    };

    void OnCreate(FrameParam param) override;

    bool IsSelf() const {  // the one who sits here, in a town
        return !m_party && m_player == MissionCliGetPlayerId() && MissionCliGetMap() == MISSION_MAP_OUTPOST &&
               !MissionCliIsObserver();
    }
    bool Is(u32 party, PlayerId player) const { return party == m_party && player == m_player; }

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
        NumberHeroes();
    }
    void NumberHeroes() {
        u32 index = 0;
        ForEachHero([&](FrameId row) { CtlCall(row, &CHero::SetIndex, index++); });
        FrameRecalcSize(Id());
    }
    void OnHero(const PartyHeroAdded & added) {
        if (added.party == m_party) AddHero(*added.hero);
    }
    void OnHeroGone(const PartyHeroRemoved & gone);

    void OnPresent(const PartyPlayerPresent & it) {
        if (Is(it.party, it.player->player)) GmAgentStatusSetPlayer(Child(CHILD_STATUS), m_player);
    }
    void OnAbsent(const PartyPlayerAbsent & it) {
        if (!Is(it.party, it.player->player)) return;
        GmAgentStatusEnable(Child(CHILD_STATUS), false);
        FrameShow(Child(CHILD_CALLED), false);
    }

    void OnCalled(const CalledTargetChanged & called) {
        if (m_party) return;
        if (called.player == m_player) FrameShow(Child(CHILD_CALLED), called.target != 0);
        ShowCaller();
        PlaceCalled();  // when the row got its place, the window may not have had its own
    }
    void ShowCaller() { CtlCall(Child(CHILD_CALLED), &CCalledBtn::SetLast, PartyCliGetCaller() == m_player); }
    void OnCalledPressed() {
        u32 index = 0;
        if (!PartyCliFindPlayer(m_party, m_player, &index)) return;
        const u32 target = PartyCliGetPlayer(m_party, index)->calledTarget;
        if (AvValidate(target)) AvSelectSetTarget(target);
    }

    void ShowHeroAdd() {
        u32 cursor = 0;
        const bool isWanted =
            IsSelf() && !(MissionCliGetMapFlags() & MISSION_HAS_NO_HEROES) && CharCliHeroPoolEnum(&cursor);
        if (isWanted && !Child(CHILD_HERO_ADD))
            FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_HERO_ADD, UiCtlInstanceProc<CHeroAdd>);
        if (!isWanted) DestroyChild(CHILD_HERO_ADD);
        if (Child(CHILD_HERO_ADD)) FrameShow(Child(CHILD_HERO_ADD), !PartyCliIsMembershipLocked());
        FrameRecalcSize(Id());
    }

    void ShowReady() {
        const bool isReady = PartyCliGetPlayerFlag(0, m_player);
        const CodedChar * const tip = TextEncode(TEXTS_READY[isReady]);
        UiCtlDropMenuSetValue(Child(CHILD_READY), isReady);
        UiTipSet(UiCtlDropMenuGetBtn(Child(CHILD_READY)), tip);
    }
    void OnReady(const PartyPlayerReady & it) {
        if (Is(it.party, it.player->player) && Child(CHILD_READY)) ShowReady();
    }
    void FillReady() {
        for (const u32 isReady : {1, 0})
            UiCtlDropMenuAddEntry(
                Child(CHILD_READY),
                {isReady, {UiCtlInstanceProc<CReadyIcon>, isReady}, TextEncode(TEXTS_READY[isReady])});
    }
    void OnReadyChosen(const MenuChosen & chosen) {
        const bool isReady = chosen.value != 0;
        if (isReady != PartyCliGetPlayerFlag(0, m_player)) PartyCliSetReady(isReady);
    }

    void OnPicked() { Notify(PtMemberSelection{PT_MEMBER_PLAYER, true, m_player}); }
    void OnNotify(const FrameNotifyMsg & notify) override {  // of a hero
        if (notify.Is<PtMemberSelection>()) Forward(notify);
    }
    void OnSelect(const PtSelect & select) {
        const PtMemberSelection & selection = select.selection;
        if (selection.memberType == PT_MEMBER_PLAYER && selection.id == m_player)
            GmAgentStatusSetSelected(Child(CHILD_STATUS), selection.isSelected);
        if (selection.memberType != PT_MEMBER_HERO) return;
        u32 agent = 0;
        PtSplitHeroSelectionId(selection.id, nullptr, &agent);
        if (const FrameId row = Child(CHILD_HEROES + agent)) FrameSend(row, select);
    }

    void Place(GmDockLayout & place) override {
        place.Add(Child(CHILD_READY), GM_DOCK_LEFT_TOP);
        place.Add(Child(CHILD_STATUS), GM_DOCK_TOP_ROW);
        ForEachHero([&](FrameId row) { place.Add(row, GM_DOCK_TOP_ROW); });
        if (Child(CHILD_HERO_ADD)) place.Add(Child(CHILD_HERO_ADD), GM_DOCK_TOP_ROW);
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockPanel::OnSize(msg);
        PlaceCalled();
    }
    void OnMoved(const FrameMsgMoved &) override { PlaceCalled(); }
    // On the side of the window where the screen has more room.
    void PlaceCalled() {
        const FrameGeometry status = FrameGetGeometry(Child(CHILD_STATUS)), own = FrameGetGeometry(Id());
        const Coord2f size = FrameCalcSize(Child(CHILD_CALLED), {0, 0});
        const bool isRight = !GmGetScreenQuadrant(Id()).isRight;
        CtlCall(Child(CHILD_CALLED), &CCalledBtn::SetSide, isRight);
        FrameSetRect(Child(CHILD_CALLED),
                     {isRight ? own.size.x : -size.x, status.position.y + (status.size.y - size.y) / 2},
                     size);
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
    const FrameId status = FrameCreate(Id(), PtStatusStyles(Id()), CHILD_STATUS, PtStatusBarProc);
    GmAgentStatusSetPlayer(status, m_player);
    if (!(player.flags & PARTY_PLAYER_PRESENT)) GmAgentStatusEnable(status, false);
    if (IsSelf()) {
        const UiDropMenuIcon icon = {UiCtlInstanceProc<CReadyIcon>, 0};
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_READY, UiCtlDropMenuProc, &icon, u"MnuReady");
        ShowReady();
    }
    FrameCreate(Id(), FRAME_STYLE_POPUP | (player.calledTarget ? 0 : FRAME_STYLE_HIDDEN), CHILD_CALLED,
                UiCtlInstanceProc<CCalledBtn>);
    ShowCaller();

    HandleChild<AgentPicked>(CHILD_STATUS, &CPlayer::OnPicked);
    HandleChild<MenuOpened>(CHILD_READY, &CPlayer::FillReady);
    HandleChild(CHILD_READY, &CPlayer::OnReadyChosen);
    HandleChild(CHILD_CALLED, &CPlayer::OnCalledPressed);
    Handle<PtSelect>(&CPlayer::OnSelect);
    Listen<PartyHeroAdded>(&CPlayer::OnHero);
    Listen<PartyHeroRemoved>(&CPlayer::OnHeroGone);
    Listen<PartyPlayerPresent>(&CPlayer::OnPresent);
    Listen<PartyPlayerAbsent>(&CPlayer::OnAbsent);
    Listen<PartyPlayerReady>(&CPlayer::OnReady);
    Listen<CalledTargetChanged>(&CPlayer::OnCalled);
    Listen<PartyPlayerRemoved>(&CPlayer::ShowCaller);
    Listen<HeroAddedToPool>(&CPlayer::ShowHeroAdd);
    Listen<PartyMembersLocked>(&CPlayer::ShowHeroAdd);
    for (u32 i = 0; const PartyHero * const hero = PartyCliGetHero(m_party, i); ++i) AddHero(*hero);
    ShowHeroAdd();
}

void CPlayer::OnHeroGone(const PartyHeroRemoved & gone) {
    const FrameId row = Is(gone.party, gone.owner) ? Child(CHILD_HEROES + gone.agent) : FRAME_NONE;
    if (!row) return;
    Notify(PtMemberSelection{PT_MEMBER_HERO, false, PtMakeHeroSelectionId(gone.owner, gone.agent)});
    if (IsDestroyed()) return;
    FrameDestroy(row);
    NumberHeroes();
}

}  // namespace

void PtPlayerProc(const FrameMsg & msg) { UiCtlInstanceProc<CPlayer>(msg); }
void PtHeroProc(const FrameMsg & msg) { UiCtlInstanceProc<CHero>(msg); }
