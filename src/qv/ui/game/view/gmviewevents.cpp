// How the game view reacts to events of the game.
#include "base/archive/filepath.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/frame/frstack.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/gr/math/grvec.h"
#include "engine/model/post/postproc.h"
#include "engine/sound/sound.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chclihero.h"
#include "qv/char/chclimove.h"
#include "qv/char/chclistat.h"
#include "qv/cinematic/cicli.h"
#include "qv/comm/comm.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcli.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/menu/uictldistrict.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/book/bkbook.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/camera/gmwalk.h"
#include "qv/ui/game/hero/gmcommander.h"
#include "qv/ui/game/hud/gmlabel.h"
#include "qv/ui/game/hud/hudparts.h"
#include "qv/ui/game/panels/gmpanels.h"
#include "qv/ui/game/party/ptwindows.h"
#include "qv/ui/game/score/gmscore.h"
#include "qv/ui/game/social/socialwindows.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/shared/uiframequeue.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uierror.h"
#include <cmath>
#include <utility>

static void AddToQueue(FrameId queue, FrameProc proc, FrameParam param, u32 childCode = 0, u32 styles = 0) {
    if (queue) UiFrameQueueAdd(queue, {styles, childCode, proc, param});
}

static void PlayUiSound(u32 fileId) { SndPlay(FilePath(fileId), SND_TYPE_UI | SND_FLAG_NO_HANDLE); }

// --- cinematics, camera, screen effects ---------------------------------------------------------------

void CGmView::ListenToWorldEvents() {
    Listen<CinematicBegan>(&CGmView::OnCinematicBegan);
    Listen<CinematicEnded>(&CGmView::OnCinematicEnded);
    Listen<GuildLoaded>(&CGmView::OnGuildDataChanged);
    Listen<GuildCleared>(&CGmView::OnGuildDataChanged);
    Listen<TitleLabelShow>(&CGmView::OnTitleLabelShow);
    Listen<PlayerDied>(&CGmView::EnterDeadState);
    Listen<PlayerResurrected>(&CGmView::OnPlayerResurrected);
    Listen<PostEffect>(&CGmView::OnPostEffect);
    Listen<ScreenFlash>(&CGmView::OnScreenFlash);
    Listen<FocusChanged>(&CGmView::OnFocusChanged);
    Listen<TargetChanged>(&CGmView::OnTargetChanged);
    Listen<MoveInputSuspended>(&CGmView::OnMoveInputSuspended);
    Listen<HoverPin>(&CGmView::OnHoverPin);
    Listen<PrefMsgFlag>(&CGmView::OnPrefFlag);
    Listen<PlayerFlagsChanged>(&CGmView::OnPlayerFlagsChanged);
}

void CGmView::RevealWorld() {
    if (std::exchange(m_isWorldHidden, false)) FrameInvalidateLayout(Id());
}

void CGmView::OnCinematicBegan() {
    RevealWorld();
    const FrameId focusedFrame = FrameGetFocus(), chat = LiveChild(GM_CHILD_CHAT);
    if (!m_isInCinematic)
        m_chatFocusToRestore =
            focusedFrame && chat && FrameIsDescendant(chat, focusedFrame) ? focusedFrame : FRAME_NONE;
    CamSetMode(CAM_MODE_CINEMATIC, true);
    GmWalkMouseUp();
    if (!m_isObserver) GmWalkSuspend();
    SetAllChildrenVisible(false, GM_HIDE_CINEMATIC);
    if (!std::exchange(m_isInCinematic, true)) AvHide();
    LabelClearAll();
}

void CGmView::OnCinematicEnded() {
    RevealWorld();  // OnCinematicBegan is not called if the cinematic began before the player arrived
    CamSetMode(CAM_MODE_CINEMATIC, false);
    SetAllChildrenVisible(true, GM_HIDE_CINEMATIC);
    if (const FrameId chatFocus = std::exchange(m_chatFocusToRestore, FRAME_NONE);
        FrameIsValid(chatFocus) && !FrameGetFocus())
        FrameSetFocus(chatFocus);
    if (!m_hasMatchDisplayStarted) MatchDisplayStart(Id(), GM_CHILD_MATCH);
    m_hasMatchDisplayStarted = true;
    if (std::exchange(m_isInCinematic, false)) AvShow();
    if (!m_isObserver) GmWalkApplyHeldKeys();
    if (!m_isMapNameDelayed) return;
    m_isMapNameDelayed = false;
    ShowMapName();
}

void CGmView::OnGuildDataChanged() {
    if (!m_isGuildNameAwaited) return;
    m_isGuildNameAwaited = false;
    ShowMapName();
}

void CGmView::ShowMapName() {
    if (!m_isMapNameDelayed && !m_isGuildNameAwaited) LabelShowMapName(Id(), GM_CHILD_LABEL);
}

void CGmView::OnTitleLabelShow(const TitleLabelShow & label) {
    LabelShow(Id(), GM_CHILD_LABEL,
              {.title = label.title,
               .subtitle = label.subtitle,
               .isSubtitleLarge = label.isSubtitleLarge,
               .seconds = std::isfinite(label.seconds) ? label.seconds : 0,
               .color = label.color});
}

static constexpr u32 DEATH_SOUND = 265625, RESURRECTION_SOUND = 265626;

void CGmView::OnFocusChanged(const FocusChanged & focus) {
    CamFollowAgent(focus.agent);
    // There is no event if the new agent is already dead, or alive again. While a dead player watches a friend, their
    // own state counts.
    const bool isDead =
        focus.agent && CharCliAgentIsDead(m_isObserver ? focus.agent : CharCliAgentGetControlled());
    if (isDead != CamGetMode(CAM_MODE_DEAD)) isDead ? EnterDeadState() : LeaveDeadState();
}

void CGmView::EnterDeadState() {
    constexpr f32 FADE_SECONDS = 4, TINT_AMOUNT = 0, SATURATION = 0.4f;
    if (CamGetMode(CAM_MODE_DEAD)) return;
    CamSetMode(CAM_MODE_DEAD, true);
    if (m_isObserver) return;
    PostProcSetColor(TINT_AMOUNT, UI_WHITE, SATURATION);
    PostProcEffectsBegin(FADE_SECONDS);
    PlayUiSound(DEATH_SOUND);
}

// Also received for party members, while the player is still dead.
void CGmView::OnPlayerResurrected() {
    if (m_isObserver || !CharCliAgentIsDead(CharCliAgentGetControlled())) LeaveDeadState();
}

void CGmView::LeaveDeadState() {
    constexpr f32 FADE_SECONDS = 1;
    CamSetMode(CAM_MODE_DEAD, false);
    GmWalkStopAutoRun();
    if (m_isObserver) return;
    PostProcEffectsEnd(FADE_SECONDS);
    PlayUiSound(RESURRECTION_SOUND);
}

void GmPostEffectShow(u32 effect, f32 amount) {
    struct Row {
        f32 previousFrame, growth;  // PostProcSetTone
        f32 sway, speed, ratio;     // PostProcSetSway
        f32 tint;
        u32 color;
    };
    static constexpr Row ROWS[GM_POST_EFFECTS] = {
        // previousFrame, growth, sway, speed, ratio, tint, color
        {0.6f, 1.01f, 0.015f, 3.4f, 2, 0.75f, 0xFF005CFF},
        {0.8f, 1.02f, 0.04f, 0.75757f, 1, 0, 0xFFFFFFFF},
        {0.6f, 1.01f, 0.01f, 2.5757f, 0.5f, 1, 0xFF439500},
        {0.6f, 1.01f, 0.01f, 1.7575f, 0.5f, 1, 0xFF7878FC},
        {0.8f, 1.02f, 0.04f, 1.2f, 2, 1, 0xFF1CF0F8},
        {0.9f, 1.04f, 0.04f, 0.75757f, 1, 0, 0xFFFFFFFF},
        {0.7f, 1.04f, 0.02f, 1.6f, 1, 0.75f, 0xFF125FED},
        {0.6f, 1.01f, 0.01f, 0.75757f, 0.5f, 1, 0xFF439500},
        {0.6f, 1.01f, 0.01f, 0.75757f, 0.5f, 1, 0xFF7878FC},
    };
    constexpr f32 FADE_SECONDS = 1;
    if (!PostProcIsInitialized()) return;
    if (effect >= GM_POST_EFFECTS || !(amount > 0)) return PostProcEffectsEnd(FADE_SECONDS);
    amount = std::min(amount, 1.0f);
    const Row & row = ROWS[effect];
    const f32 strength = effect ? amount * amount : amount;
    PostProcSetTone(strength * row.previousFrame, 1 + strength * (row.growth - 1));
    PostProcSetColor(strength * row.tint, row.color, 1);
    PostProcSetSway(strength * row.sway, row.speed, row.ratio);
    PostProcEffectsBegin(FADE_SECONDS);
}

void CGmView::OnScreenFlash(const ScreenFlash & flash) {
    constexpr f32 START_OPACITY = 0.5f, FADE_SECONDS = 0.25f;
    const FrameId flashFrame =
        CreateChild(HudFlashProc, GM_CHILD_FLASH, FRAME_STYLE_FILL_PARENT | FRAME_STYLE_POPUP, &flash);
    if (!flashFrame) return;
    FrameSetDepth(flashFrame, FRAME_DEPTH_ABOVE);
    FrameFadeOpacity(flashFrame, START_OPACITY, 0, FADE_SECONDS, FRAME_FADE_DESTROY | FRAME_FADE_FROM_SOURCE);
}

void CGmView::OnTargetChanged(const TargetChanged & target) {
    RefreshTradeButton();
    // A target that the player selected is highlighted until the cursor moves. An automatic target is not: its tip
    // would cover the player's character.
    if (!target.hasManualChanged) return;
    m_hasCursorMoved = false;
    AvSelectSetHover(AvValidate(target.manualTarget) ? target.manualTarget : 0);
    CamSetLookAtAgent(0);
}

void CGmView::OnMoveInputSuspended() {
    if (AvSelectGetTarget() != m_npcAgent) CloseNpcWindows();
    GmWalkSuspend();
}

void CGmView::OnHoverPin(const HoverPin & pin) {
    const bool wasHoverPinned = std::exchange(m_isHoverPinned, AvValidate(pin.agent));
    if (!m_isHoverPinned) return;
    if (!wasHoverPinned) {  // names have no cursor of their own, so the next frame must set the view's again
        m_cursorFile = 0;
        FrameClearCursor(Id());
        m_secondsSincePick = 1;
    }
    m_hoveredNameAgent = pin.agent;
    const Coord2f size = GmViewGetSize();
    MoveCursor({2 * pin.cursor.x / size.x - 1, 2 * pin.cursor.y / size.y - 1}, true);
}

void CGmView::OnPrefFlag(const PrefMsgFlag & pref) {
    const bool isOn = pref.value != 0;
    switch (pref.pref) {
    case PREF_FLAG_FLOATER_SKILL_NAMES: return AvSetSkillTextFlag(isOn);
    case PREF_FLAG_MOUSE_INVERT_VERTICAL: return CamSetInvertY(isOn);
    case PREF_FLAG_WALK_DOUBLE_TAP: return GmWalkSetDoubleTap(isOn);
    default: return;
    }
}

void CGmView::OnPlayerFlagsChanged() {
    RegisterKeys();
    CreateStartMenuIcons();
}

// --- windows ------------------------------------------------------------------------------------------

void CGmView::ListenToWindowEvents() {
    Listen<Announcement>(&CGmView::OnAnnouncement);
    Listen<StorageOpened>(&CGmView::OpenWindowWithEvent<GM_WINDOW_STORAGE, StorageOpened>);
    Listen<TournamentOpened>(&CGmView::OpenWindowWithEvent<GM_WINDOW_TOURNAMENT, TournamentOpened>);
    Listen<TournamentOpen>(&CGmView::OnTournamentOpen);
    Listen<TournamentToggle>(&CGmView::ToggleWindowOnEvent<GM_WINDOW_TOURNAMENT>);
    Listen<FeatBoardOpened>(&CGmView::OnFeatBoardOpened);
    Listen<StylistOpened>(&CGmView::OpenWindowOnEvent<GM_WINDOW_STYLIST>);
    Listen<StylistOpen>(&CGmView::OpenWindowOnEvent<GM_WINDOW_STYLIST>);
    Listen<MercenariesOpened>(&CGmView::OpenWindowOnEvent<GM_WINDOW_MERCENARIES>);
    Listen<SkillCaptureOffered>(&CGmView::OpenWindowWithEvent<GM_WINDOW_SKILL_CAPTURE, SkillCaptureOffered>);
    Listen<VoteOpened>(&CGmView::OpenWindowWithEvent<GM_WINDOW_VOTE, VoteOpened>);
    Listen<StatChanged>(&CGmView::OnStatChanged);
    Listen<DeckBuilderToggle>(&CGmView::OnDeckBuilderToggle);
    Listen<DyeOpen>(&CGmView::OpenWindowWithEvent<GM_WINDOW_DYE, DyeOpen>);
    Listen<HelpOpen>(&CGmView::OpenWindowOnEvent<GM_WINDOW_HELP>);
    Listen<BattleGuideShow>(&CGmView::OnBattleGuideShow);
    Listen<PartySearchToggle>(&CGmView::ToggleWindowOnEvent<GM_WINDOW_PARTY_SEARCH>);
    Listen<TomeOffered>(&CGmView::OnTomeOffered);
    Listen<SkillPlacementOffered>(&CGmView::OnSkillPlacementOffered);
    Listen<DialogOpened>(&CGmView::OnDialogOpened);
    Listen<BookOpened>(&CGmView::OnBookOpened);
    Listen<RedirectChanged>(&CGmView::OnRedirectChanged);
    Listen<ScoreSummaryShow>(&CGmView::OnScoreSummaryShow);
    Listen<RewardEarned>(&CGmView::OnReward<RewardEarned>);
    Listen<RewardEarnedLogged>(&CGmView::OnReward<RewardEarnedLogged>);
    Listen<MissionMedal>(&CGmView::OnReward<MissionMedal>);
    Listen<MissionDone>(&CGmView::OnReward<MissionDone>);
    Listen<ProgressReward>(&CGmView::OnReward<ProgressReward>);
    Listen<CreditsRequested>(&CGmView::OnCreditsRequested);
    Listen<CreditsOpen>(&CGmView::OnCreditsOpen);
    Listen<AnimMonitorAdd>(&CGmView::OnAnimMonitorAdd);
    Listen<InterfaceLayoutQuery>(&CGmView::OnInterfaceLayoutQuery);
    Listen<PrefMsgWindow>(&CGmView::OnWindowPrefChanged);
    Listen<UiDlgPlacementChanged>(&CGmView::OnWindowPlacementChanged);
    Listen<TemplateClose>(&CGmView::OnTemplateClose);
    Listen<IsTemplateOpen>(&CGmView::OnIsTemplateOpen);
    Listen<TemplateLoad>(&CGmView::OnTemplateLoad);
    Listen<TemplateManage>(&CGmView::OnTemplateManage);
    Listen<TemplateSave>(&CGmView::OnTemplateSave);
    Listen<TemplateCode>(&CGmView::OnTemplateCode);
    Listen<HeroCommanderClose>(&CGmView::OnHeroCommanderClose);
    Listen<HeroCommanderOpen>(&CGmView::OnHeroCommanderOpen);
    Listen<HeroCommanderToggle>(&CGmView::OnHeroCommanderToggle);
    Listen<CommanderRenumbered>(&CGmView::OnKeyRemap);
    Listen<PetCommanderClose>(&CGmView::OnPetCommanderClose);
    Listen<PetCommanderOpen>(&CGmView::OnPetCommanderOpen);
    Listen<PetCommanderToggle>(&CGmView::OnPetCommanderToggle);
    Listen<DistrictChanged>(&CGmView::UpdateDistrictSelector);
    Listen<ServiceOffered>(&CGmView::OnServiceOffered);
    Listen<TradeStart>(&CGmView::OnTradeStart);
    Listen<TradeRequested>(&CGmView::OnTradeRequested);
}

void CGmView::OnAnnouncement(const Announcement & announcement) {
    if (announcement.text) OpenWindow(GM_WINDOW_ANNOUNCEMENT, announcement.text);
}

void CGmView::OnTournamentOpen(const TournamentOpen & open) {
    if (const FrameId tournamentWindow = OpenWindow(GM_WINDOW_TOURNAMENT, nullptr))
        GmTournamentShow(tournamentWindow, open.tournament);
}

void CGmView::OnFeatBoardOpened(const FeatBoardOpened & opened) {
    if (GetWindow(GM_WINDOW_FEATS)) return;
    if (const FrameId featBoard = OpenWindow(GM_WINDOW_FEATS, nullptr)) FrameSend(featBoard, opened);
}

// Introduces new players to skills at their first level-up.
void CGmView::OnStatChanged(const StatChanged & changed) {
    constexpr u32 INTRODUCTION_LEVEL = 2, TRAINING_MAP = 212;
    const bool isMatch = MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP;
    if (changed.stat != CHAR_STAT_LEVEL || isMatch || MissionCliGetMapId() == TRAINING_MAP) return;
    if (CharCliStatGet(CHAR_STAT_LEVEL) == INTRODUCTION_LEVEL) OpenWindow(GM_WINDOW_DECK_BUILDER, nullptr);
}

void CGmView::OnTomeOffered(const TomeOffered & offered) {
    if (!ItemCliValidate(offered.item)) return CloseWindow(GM_WINDOW_TOME);
    const FrameId tomeWindow = OpenWindow(GM_WINDOW_TOME, &offered);
    const CodedChar * const tomeName = ItemCliGetName(offered.item);
    if (tomeWindow && tomeName) FrameSetTitle(tomeWindow, tomeName);
}

void CGmView::OnSkillPlacementOffered(const SkillPlacementOffered & offered) {
    CloseNpcWindows();
    OpenWindow(GM_WINDOW_SKILL_PLACE, &offered);
    m_npcAgent = offered.agent;
}

static bool IsOnLeftSide(u32 agent) {  // of the screen
    if (!AvValidate(agent)) return false;
    const Coord3f lookDir = CamGetLookDir(), toAgent = AvGetPosition(agent) - CamGetView().eye;
    return toAgent.x * lookDir.y < toAgent.y * lookDir.x;
}

// At close range, the speaker's face is as high as the window. All pages of a dialogue stay on one side.
void CGmView::SetSpeaker(u32 agent) {
    const bool isSameDialogue =
        agent == m_npcAgent && (GetWindow(GM_WINDOW_TALK) || GetWindow(GM_WINDOW_FACTION_VENDOR));
    if (!isSameDialogue) m_isSpeakerLeft = IsOnLeftSide(agent);
    m_npcAgent = agent;
}

void CGmView::PlaceBesideSpeaker() {
    FrameSetForm(Id(), m_isSpeakerLeft ? u"GmView-Talk-Right" : u"GmView-Talk-Left");
}

void CGmView::OnDialogOpened(const DialogOpened & dialog) {
    if (!TextCodedLen(dialog.text)) return CloseWindow(GM_WINDOW_TALK);
    SetSpeaker(dialog.agent);
    CloseNpcWindows();
    OpenWindow(GM_WINDOW_TALK, &dialog);
    PlaceBesideSpeaker();
}

void CGmView::OnBookOpened(const BookOpened & opened) {
    CloseNpcWindows();
    if (!LiveChild(GM_CHILD_BOOK)) {
        CreateChild(BookProc, GM_CHILD_BOOK, FRAME_STYLE_POPUP, nullptr, u"Book");
        FrameSetForm(Id(), u"GmView");
    }
    CallChild(GM_CHILD_BOOK, GmBookShow, opened.item, opened.soundFile);
}

void CGmView::OnBattleGuideShow(const BattleGuideShow & show) {
    if (!PartyCliIsLeader()) return;
    if (show.isShown)
        OpenWindow(GM_WINDOW_BATTLE, nullptr);
    else
        CloseWindow(GM_WINDOW_BATTLE);
}

void CGmView::OnRedirectChanged() {
    constexpr i32 DEPTH = 2;
    DestroyChild(GM_CHILD_REDIRECT);
    if (!PartyCliIsRedirectPending()) return;
    const FrameId redirectDialog =
        CreateChild(PtRedirectProc, GM_CHILD_REDIRECT, FRAME_STYLE_NONE, nullptr, u"DlgRedirect");
    if (!redirectDialog) return;
    FrameSubclass(redirectDialog, UiCtlTipProc);
    FrameSetDepth(redirectDialog, DEPTH);
    FrameSetForm(Id(), u"GmView-Popup");
}

void CGmView::OnScoreSummaryShow(const ScoreSummaryShow & show) {
    constexpr i32 DEPTH = 3;
    if (!VERIFY(show.summary)) return;
    if (LiveChild(GM_CHILD_SCORE_SUMMARY))
        return CallChild(GM_CHILD_SCORE_SUMMARY, GmScoreSummaryShow, *show.summary);
    const FrameId summaryFrame =
        CreateChild(ScoreSummaryProc, GM_CHILD_SCORE_SUMMARY, FRAME_STYLE_RELAYOUT_PARENT, show.summary);
    if (summaryFrame) FrameSetDepth(summaryFrame, DEPTH);
}

template <class Event>
void CGmView::OnReward(const Event & reward) {
    constexpr i32 DEPTH = 6;
    if (LiveChild(GM_CHILD_QUEST_DONE)) return;  // an open window receives the event itself
    const FrameId rewardFrame = CreateChild(QuestDoneProc, GM_CHILD_QUEST_DONE, FRAME_STYLE_FILL_PARENT);
    if (!rewardFrame) return;
    FrameSetDepth(rewardFrame, DEPTH);
    FrameSend(rewardFrame, reward);
}

void CGmView::OnCreditsRequested(const CreditsRequested & request) {
    constexpr i32 BACKMOST_DEPTH = -4;
    if (LiveChild(GM_CHILD_CREDITS)) return;
    const FrameId credits = CreateChild(CreditsProc, GM_CHILD_CREDITS, FRAME_STYLE_FILL_PARENT);
    if (!credits) return;
    FrameSetDepth(credits, BACKMOST_DEPTH);
    GmCreditsShow(credits, request.chapter);
}

void CGmView::OnCreditsOpen() {
    constexpr Coord2f SIZE = {300, 300}, POSITION = {362, 234};
    constexpr u32 LAST_CHAPTER = 5;
    if (LiveChild(GM_CHILD_CREDITS_WINDOW)) return;
    const FrameId creditsWindow =
        CreateChild(CreditsProc, GM_CHILD_CREDITS_WINDOW, FRAME_STYLE_POPUP | CREDITS_IN_WINDOW);
    if (!creditsWindow) return;
    FrameSubclass(creditsWindow, UiCtlDlgProc, UI_DLG_CLOSE | UI_DLG_TITLE | UI_DLG_RESIZE);
    FrameSetMinSize(creditsWindow, SIZE);
    FrameSetRect(creditsWindow, POSITION, SIZE);
    GmCreditsShow(creditsWindow, LAST_CHAPTER);
}

void CGmView::OnAnimMonitorAdd(const AnimMonitorAdd & add) {
    if (LiveChild(GM_CHILD_ANIM_MONITOR)) return;
    const FrameId animMonitor =
        CreateChild(AnimMonitorProc, GM_CHILD_ANIM_MONITOR, FRAME_STYLE_POPUP, nullptr, u"AnimMonitor");
    if (!animMonitor) return;
    FrameSetForm(Id(), u"GmView");
    FrameSend(animMonitor, add);
}

void CGmView::UpdateDistrictSelector() {
    const FrameId selector = LiveChild(GM_CHILD_DISTRICT);
    if (selector)
        UiCtlDistrictSet(selector, {.map = MissionCliGetMapId(),
                                    .territory = GcGetTerritory(),
                                    .language = MissionCliGetDistrictLanguage(),
                                    .number = MissionCliGetDistrict()});
}

// --- commander windows of heroes and pets ---------------------------------------------------------------

// Returns GM_WINDOW_COUNT if the hero has no commander window.
static GmWindow FindCommanderWindow(u32 hero) {
    const GmContext * context = GmContextGet();
    for (u32 slot = 0; context && hero && slot < GM_MAX_COMMANDERS; ++slot)
        if (context->commanderHeroes[slot] == hero) return static_cast<GmWindow>(GM_WINDOW_COMMANDER1 + slot);
    return GM_WINDOW_COUNT;
}

void CGmView::OnHeroCommanderClose(const HeroCommanderClose & close) {
    const GmWindow window = FindCommanderWindow(close.hero);
    if (const FrameId commanderFrame = window < GM_WINDOW_COUNT ? GetWindow(window) : FRAME_NONE)
        FrameClose(commanderFrame);
}

void CGmView::OnHeroCommanderOpen(const HeroCommanderOpen & open) {
    const GmWindow window = FindCommanderWindow(open.hero);
    const HeroData * hero = CharCliHeroDataGet(open.hero);
    if (window >= GM_WINDOW_COUNT || !hero || !hero->agent) return;
    if (const FrameId commanderFrame = OpenWindow(window, nullptr))
        FrameSend(commanderFrame, GmSetAgent{hero->agent});
}

void CGmView::OnHeroCommanderToggle(const HeroCommanderToggle & toggle) {
    const GmWindow window = FindCommanderWindow(toggle.hero);
    if (window >= GM_WINDOW_COUNT) return;
    if (GetWindow(window))
        OnHeroCommanderClose({toggle.hero});
    else
        OnHeroCommanderOpen({toggle.hero});
}

FrameId CGmView::FindPetWindow(u32 pet) const {
    for (u32 i = GM_WINDOW_PET; i <= GM_WINDOW_HERO_PET7; ++i) {
        const FrameId petWindow = GetWindow(static_cast<GmWindow>(i));
        if (petWindow && GmPetCommanderGetPet(petWindow) == pet) return petWindow;
    }
    return FRAME_NONE;
}

void CGmView::OnPetCommanderClose(const PetCommanderClose & close) {
    if (const FrameId petWindow = FindPetWindow(close.pet)) FrameClose(petWindow);
}

void CGmView::OnPetCommanderOpen(const PetCommanderOpen & open) {
    const PetData * pet = CharCliPetGet(open.pet);
    if (!pet) return;
    if (pet->owner == CharCliAgentGetControlled()) {
        OpenWindow(GM_WINDOW_PET, &open.pet);
        return;
    }
    const ActiveHero * hero = CharCliHeroGetByAgent(pet->owner);
    const GmWindow window = hero ? FindCommanderWindow(hero->heroId) : GM_WINDOW_COUNT;
    if (window >= GM_WINDOW_COUNT) return;
    OpenWindow(static_cast<GmWindow>(GM_WINDOW_HERO_PET1 + window - GM_WINDOW_COMMANDER1), &open.pet);
}

void CGmView::OnPetCommanderToggle(const PetCommanderToggle & toggle) {
    if (FrameQueryAll(PetCommanderOpenQuery{toggle.pet}).isOpen)
        OnPetCommanderClose({toggle.pet});
    else
        OnPetCommanderOpen({toggle.pet});
}

// --- notices ------------------------------------------------------------------------------------------

void CGmView::ListenToNoticeEvents() {
    Listen<AgentSpoke>(&CGmView::OnAgentSpoke);
    Listen<ChatNotice>(&CGmView::OnChatNotice);
    Listen<NotifyText>(&CGmView::OnNotifyText);
    Listen<WhisperStart>(&CGmView::OnWhisperStart);
    Listen<HintShow>(&CGmView::OnHintShow);
    Listen<HintClear>(&CGmView::OnHintClear);
    Listen<HintCenter>(&CGmView::OnHintCenter);
    Listen<HintCorner>(&CGmView::OnHintCorner);
    Listen<HintCornerQuiet>(&CGmView::OnHintCornerQuiet);
    Listen<HeroUnlocked>(&CGmView::OnHeroUnlocked);
    Listen<ItemUnlocked>(&CGmView::OnItemUnlocked);
    Listen<SkillUnlocked>(&CGmView::OnSkillUnlocked);
    Listen<MissionUnlocked>(&CGmView::OnMissionUnlocked);
}

void CGmView::OnAgentSpoke(const AgentSpoke & spoke) {
    const u32 queueCode = spoke.isSpeech ? GM_CHILD_SPEECH : GM_CHILD_REMARKS;
    if (!LiveChild(queueCode) || IsHiddenBy(queueCode, GM_HIDE_PREFERENCE))
        return FrameBroadcast(ChatAgentLine{.channel = CHAT_TEAM,
                                            .text = spoke.text,
                                            .sender = spoke.speaker,
                                            .agent = spoke.agent,
                                            .hasNoBubble = false});
    AddToQueue(LiveChild(queueCode), SpeechProc, &spoke, spoke.agent,
               spoke.isSpeech ? 0 : SPEECH_PORTRAIT_RIGHT);
}

// Errors can appear over a window, whose text would make them unreadable.
static void ErrorTextProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID) {
        msg.Data<FrameMsgClassQuery>().baseProc = CtlTextProc;
        return;
    }
    if (const auto * draw = msg.As<FrameMsgDraw>(); draw && draw->Has(FRAME_LAYER_BACKGROUND)) {
        constexpr u32 BACKGROUND_COLOR = 0xE0000000;
        constexpr f32 PADDING_X = 10, PADDING_Y = 4;
        const Rect2f & client = draw->clientRect;
        const Coord2f text = FrameCalcSize(msg.frame, {client.x1 - client.x0, 0});
        const f32 x = (client.x0 + client.x1) / 2, y = (client.y0 + client.y1) / 2,
                  halfWidth = text.x / 2 + PADDING_X, halfHeight = text.y / 2 + PADDING_Y;
        FrameContentAddColor(msg.frame, {x - halfWidth, y - halfHeight, x + halfWidth, y + halfHeight},
                             BACKGROUND_COLOR, FRAME_LAYER_BACKGROUND);
    }
    FrameCallBaseProc(msg);
    if (msg.Is<FrameMsgDecodedText>())  // The text has another size now.
        FrameContentClearLayers(msg.frame, FrameLayerBit(FRAME_LAYER_BACKGROUND));
}

// Shows error messages in the middle of the screen for a moment.
void CGmView::OnChatNotice(const ChatNotice & notice) {
    constexpr u32 ERROR_SOUND = 230194;
    constexpr f32 SHOWN_SECONDS = 1.5f;
    if (notice.channel != CHAT_ERROR) return;
    DestroyChild(GM_CHILD_ERROR);
    FrameKillTimer(Id(), TIMER_ERROR);
    constexpr u32 FRAME_STYLES = CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE | FRAME_STYLE_POPUP;
    const FrameId errorText =
        FrameCreate(Id(), FRAME_STYLES, GM_CHILD_ERROR, ErrorTextProc, notice.text, u"TxtError");
    if (!errorText) return;
    FrameIgnoreMouse(errorText);
    FrameSetDepth(errorText, FRAME_DEPTH_ABOVE);
    FrameSetTextStyle(errorText, CONST_STYLE_HEADER_2);
    CtlTextSetColor(errorText, UI_RED);
    CtlTextSetTextFlags(errorText, GR_FONT_OUTLINE);
    FrameSetTimer(Id(), TIMER_ERROR, SHOWN_SECONDS);
    FrameSetForm(Id(), u"GmView-Popup");
    PlayUiSound(ERROR_SOUND);
}

void CGmView::OnNotifyText(const NotifyText & notice) {
    AddToQueue(LiveChild(GM_CHILD_NOTICES), HudNoticeProc, &notice);
}

void CGmView::OnHintShow(const HintShow & hint) {
    const FrameId queue = LiveChild(GM_CHILD_HINTS);
    if (!queue || IsHiddenBy(GM_CHILD_HINTS, GM_HIDE_PREFERENCE) || UiFrameQueueGetItem(queue, hint.hint))
        return;
    AddToQueue(queue, HudHintProc, &hint, hint.hint);
}

void CGmView::OnHintClear(const HintClear & clear) {
    const FrameId queue = LiveChild(GM_CHILD_HINTS);
    if (queue && !IsHiddenBy(GM_CHILD_HINTS, GM_HIDE_PREFERENCE)) UiFrameQueueDismiss(queue, clear.hint);
}

// Fades the hint out after its time, on a click or on Escape.
static void FadingHintProc(const FrameMsg & msg) {
    constexpr f32 FADE_SECONDS = 0.5f;
    const bool isEscape =
        msg.id == FrameMsgKeyDown::ID && msg.Data<FrameMsgKeyDown>().key.key == OS_KEY_ESCAPE;
    if (msg.id == FrameMsgTimer::ID || msg.id == FrameMsgMouseDown::ID || isEscape)
        return FrameFadeOpacity(msg.frame, 1, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
    FrameCallBaseProc(msg);
}

void CGmView::ShowHint(const HintPopup & hint, bool isCentred) {
    constexpr f32 FADE_SECONDS = 0.5f, LEFT = 25, DISTANCE_FROM_TOP = 198, DEFAULT_SECONDS = 10,
                  MS_PER_SECOND = 1000;
    constexpr Coord2f SIZE = {350, 128};
    constexpr u32 TIMER_HIDE = 0;
    const bool isFirst = !LiveChild(GM_CHILD_HINT);
    DestroyChild(GM_CHILD_HINT);
    if (!hint.text) return;
    const u32 styles = FRAME_STYLE_POPUP | (isCentred ? FRAME_STYLE_MODAL : 0);
    const FrameId popup = FrameCreate(Id(), styles, GM_CHILD_HINT, CtlTextMlProc, hint.text);
    if (!popup) return;
    FrameSubclass(popup, UiCtlHintProc, UI_HINT_MINOR | (isCentred ? 0 : UI_HINT_CLOSE));
    FrameSubclass(popup, FadingHintProc);
    if (isCentred)
        FrameRegisterKey(popup, OS_KEY_ESCAPE);  // a window may cover it, so that clicks cannot close it
    FrameSetTimer(popup, TIMER_HIDE,
                  hint.displayMs ? static_cast<f32>(hint.displayMs) / MS_PER_SECOND : DEFAULT_SECONDS);
    const Coord2f screen = FrameGetGeometry(FRAME_ROOT).size;
    FrameSetRect(popup,
                 isCentred ? Coord2f{(screen.x - SIZE.x) / 2, (screen.y - SIZE.y) / 2}
                           : Coord2f{LEFT, screen.y - DISTANCE_FROM_TOP},
                 {SIZE.x, 0});
    if (isFirst) FrameFadeOpacity(popup, 0, 1, FADE_SECONDS, FRAME_FADE_FROM_SOURCE);
}

template <GmUnlock::Kind KIND>
void CGmView::ShowUnlock(u32 id) {
    if (!LiveChild(GM_CHILD_UNLOCKS)) {
        constexpr u32 PRIORITY = 1;
        FrameCreate(Id(), UI_FRAME_QUEUE_CLOSE_EMPTY, GM_CHILD_UNLOCKS, UiFrameQueueProc, &PRIORITY,
                    u"UnlockBlurb");
        FrameSetForm(Id(), u"GmView-Popup");
    }
    const GmUnlock unlock = {KIND, id};
    AddToQueue(LiveChild(GM_CHILD_UNLOCKS), UnlockBlurbProc, &unlock);
}

void CGmView::OnMissionUnlocked(const MissionUnlocked & unlocked) {
    if (unlocked.isNew) ShowUnlock<GmUnlock::MISSION>(unlocked.map);
}

// --- party --------------------------------------------------------------------------------------------

void CGmView::ListenToPartyEvents() {
    if (m_isObserver)
        Listen<ObservedPartiesReady>(&CGmView::OnObservedPartiesReady);
    else
        Listen<OwnPartyChanged>(&CGmView::OnOwnPartyChanged);
    Listen<PartyHeroAdded>(&CGmView::OnPartyHeroAdded);
    Listen<PartyHeroRemoved>(&CGmView::OnPartyHeroRemoved);
    Listen<PartyLocked>(&CGmView::OnPartyLocked);
    Listen<PartyMembersLocked>(&CGmView::OnPartyMembersLocked);
    Listen<PartyWaitingChanged>(&CGmView::OnPartyWaitingChanged);
    Listen<FormationRefused>(&CGmView::OnFormationRefused);
}

void CGmView::OnOwnPartyChanged() {
    DestroyChild(GM_CHILD_PARTY);
    OpenPartyWindow();
    // The party window opens automatically, so keep it below the windows that the player has opened.
    const FrameId partyWindow = LiveChild(GM_CHILD_PARTY);
    for (u32 window = 0; partyWindow && window < GM_WINDOW_COUNT; ++window)
        if (const FrameId openWindow = GetWindow(static_cast<GmWindow>(window)))
            FrameLowerBelow(partyWindow, openWindow);
    GmHeroCommanderSync();
}

void CGmView::OnPartyHeroAdded(const PartyHeroAdded & added) {
    if (added.hero && !added.party && added.hero->owner == MissionCliGetPlayerId())
        GmHeroCommanderAddPartyHero(added.hero->heroId);
}

void CGmView::OnPartyHeroRemoved(const PartyHeroRemoved & removed) {
    if (removed.party || removed.owner != MissionCliGetPlayerId()) return;
    FrameBroadcast(HeroCommanderClose{removed.hero});
    GmHeroCommanderRemove(removed.hero);
}

void CGmView::OnPartyLocked(const PartyLocked & locked) {
    if (!locked.isLocked && PartyCliIsLeader()) CloseWindow(GM_WINDOW_BATTLE);
}

void CGmView::OnPartyMembersLocked(const PartyMembersLocked & locked) {
    if (locked.isLocked) CloseWindow(GM_WINDOW_PARTY_SEARCH);
}

void CGmView::OnPartyWaitingChanged(const PartyWaitingChanged & waiting) {
    if (m_isInMission || !(MissionCliGetMapFlags() & MISSION_IS_ONE_PARTY)) return;
    SetChildVisible(GM_CHILD_PARTY, !waiting.isWaiting, GM_HIDE_NOT_NEEDED);
    if (!waiting.isWaiting && PartyCliIsLocked() && PartyCliIsLeader()) OpenWindow(GM_WINDOW_BATTLE, nullptr);
}

void CGmView::OnObservedPartiesReady() {
    DestroyChild(GM_CHILD_PARTY);
    SetChildVisible(GM_CHILD_PARTY, PrefGetFlag(PREF_FLAG_OBSERVE_PARTY), GM_HIDE_NOT_NEEDED);
    OpenPartyWindow();
    OpenWindow(GM_WINDOW_MAP, nullptr);
}

void CGmView::OnFormationRefused(const FormationRefused & refused) {
    if (refused.reason == FORMATION_ERROR && refused.text && PartyCliIsLeader())
        UiErrorCreateDialog(Id(), GM_CHILD_PARTY_REFUSED, refused.text);
}
