// What the view does about events of the game.
#include "base/archive/filepath.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/frame/frstack.h"
#include "engine/model/post/postproc.h"
#include "engine/sound/sound.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chclihero.h"
#include "qv/char/chclimove.h"
#include "qv/char/chclistat.h"
#include "qv/cinematic/cicli.h"
#include "qv/comm/comm.h"
#include "qv/const/constmission.h"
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

static void Queue(FrameId queue, FrameProc proc, FrameParam param, u32 childCode = 0, u32 styles = 0) {
    if (queue) UiFrameQueueAdd(queue, {styles, childCode, proc, param});
}

static void PlayUi(u32 file) { SndPlay(FilePath(file), SND_TYPE_UI | SND_FLAG_NO_HANDLE); }

// --- scenes, the camera, and how the world looks ------------------------------------------------------

void CGmView::ListenToScenes() {
    Listen<CinematicBegan>(&CGmView::OnCinematicBegan);
    Listen<CinematicEnded>(&CGmView::OnCinematicEnded);
    Listen<GuildLoaded>(&CGmView::OnGuildKnown);
    Listen<GuildCleared>(&CGmView::OnGuildKnown);
    Listen<TitleLabelShow>(&CGmView::OnTitleLabel);
    Listen<PlayerDied>(&CGmView::OnDied);
    Listen<PlayerDamaged>(&CGmView::OnPlayerDamaged);
    Listen<PlayerResurrected>(&CGmView::OnSomebodyRose);
    Listen<PostEffect>(&CGmView::OnPostEffect);
    Listen<ScreenFlash>(&CGmView::OnFlash);
    Listen<FocusChanged>(&CGmView::OnFocus);
    Listen<TargetChanged>(&CGmView::OnTargetChanged);
    Listen<MoveInputSuspended>(&CGmView::OnStopped);
    Listen<HoverPin>(&CGmView::OnHoverPin);
    Listen<PrefMsgFlag>(&CGmView::OnPrefFlag);
    Listen<PlayerFlagsChanged>(&CGmView::OnPlayerFlags);
}

void CGmView::ShowWorld() {
    if (std::exchange(m_isUnseen, false)) FrameInvalidateLayout(Id());
}

void CGmView::OnCinematicBegan() {
    ShowWorld();
    const FrameId focus = FrameGetFocus(), chat = LiveChild(GM_CHILD_CHAT);
    if (!m_isInScene) m_writing = focus && chat && FrameIsDescendant(chat, focus) ? focus : FRAME_NONE;
    CamSetMode(CAM_MODE_CINEMATIC, true);
    GmWalkMouseUp();
    if (!m_isObserver) GmWalkSuspend();
    ShowAll(false, GM_HIDE_CINEMATIC);
    if (!std::exchange(m_isInScene, true)) AvHide();
    LabelClearAll();
}

void CGmView::OnCinematicEnded() {
    ShowWorld();  // also when the scene began before he came
    CamSetMode(CAM_MODE_CINEMATIC, false);
    ShowAll(true, GM_HIDE_CINEMATIC);
    if (const FrameId writing = std::exchange(m_writing, FRAME_NONE);
        FrameIsValid(writing) && !FrameGetFocus())
        FrameSetFocus(writing);
    if (!m_hasMatchStarted) MatchDisplayStart(Id(), GM_CHILD_MATCH);
    m_hasMatchStarted = true;
    if (std::exchange(m_isInScene, false)) AvShow();
    if (!m_isObserver) GmWalkApplyHeldKeys();
    if (!m_holdsLabel) return;
    m_holdsLabel = false;
    ShowMapName();
}

void CGmView::OnGuildKnown() {
    if (!m_waitsForGuild) return;
    m_waitsForGuild = false;
    ShowMapName();
}

void CGmView::ShowMapName() {
    if (!m_holdsLabel && !m_waitsForGuild) LabelShowMapName(Id(), GM_CHILD_LABEL);
}

void CGmView::OnTitleLabel(const TitleLabelShow & label) {
    LabelShow(Id(), GM_CHILD_LABEL,
              {label.title, label.subtitle, label.isSubtitleLarge,
               std::isfinite(label.seconds) ? label.seconds : 0, label.color});
}

static constexpr u32 SOUND_DEAD = 265625, SOUND_RISEN = 265626;

void CGmView::OnFocus(const FocusChanged & focus) {
    CamFollowAgent(focus.agent);
    // Already, or no longer: nobody tells of that. Who looks through a friend's eyes is as dead as before.
    const bool isDead =
        focus.agent && CharCliAgentIsDead(m_isObserver ? focus.agent : CharCliAgentGetControlled());
    if (isDead != CamGetMode(CAM_MODE_DEAD)) isDead ? OnDied() : OnRose();
}

void CGmView::OnDied() {
    constexpr f32 FADE = 4, PALE = 0.4f;
    constexpr u32 WHITE = 0xFFFFFFFF;
    if (CamGetMode(CAM_MODE_DEAD)) return;
    CamSetMode(CAM_MODE_DEAD, true);
    if (m_isObserver) return;
    PostProcSetColor(0, WHITE, PALE);
    PostProcEffectsBegin(FADE);
    PlayUi(SOUND_DEAD);
}

void CGmView::OnSomebodyRose() {  // a friend, if he still lies there himself
    if (m_isObserver || !CharCliAgentIsDead(CharCliAgentGetControlled())) OnRose();
}

void CGmView::OnRose() {
    constexpr f32 FADE = 1;
    CamSetMode(CAM_MODE_DEAD, false);
    GmWalkStopAutoRun();
    if (m_isObserver) return;
    // He may have got up far from whom he fought: the next press would lead him back into the pack.
    const u32 chosen = AvSelectGetManualTarget(), side = chosen ? AvGetAllegiance(chosen) : 0;
    if (side == CHAR_ANIMAL || side == CHAR_ENEMY) AvSelectSetTarget(0);
    PostProcEffectsEnd(FADE);
    PlayUi(SOUND_RISEN);
}

void GmPostEffectShow(u32 effect, f32 amount) {
    struct Row {
        f32 lingering, growth;  // of the last picture
        f32 sway, speed, ratio;
        f32 tint;
        u32 color;
    };
    static constexpr Row ROWS[GM_POST_EFFECTS] = {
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
    constexpr f32 FADE = 1;
    if (!PostProcIsInitialized()) return;
    if (effect >= GM_POST_EFFECTS || !(amount > 0)) return PostProcEffectsEnd(FADE);
    amount = std::min(amount, 1.0f);
    const Row & row = ROWS[effect];
    const f32 share = effect ? amount * amount : amount;
    PostProcSetTone(share * row.lingering, 1 + share * (row.growth - 1));
    PostProcSetColor(share * row.tint, row.color, 1);
    PostProcSetSway(share * row.sway, row.speed, row.ratio);
    PostProcEffectsBegin(FADE);
}

void CGmView::OnFlash(const ScreenFlash & flash) {
    constexpr f32 FROM = 0.5f, SECONDS = 0.25f;
    const FrameId frame =
        Make(HudFlashProc, GM_CHILD_FLASH, FRAME_STYLE_FILL_PARENT | FRAME_STYLE_POPUP, &flash);
    if (!frame) return;
    FrameSetDepth(frame, 1);
    FrameFadeOpacity(frame, FROM, 0, SECONDS, FRAME_FADE_DESTROY | FRAME_FADE_FROM_SOURCE);
}

void CGmView::OnPlayerDamaged(const PlayerDamaged &) {  // the world's map hides all else that tells him
    constexpr u32 PAIN = 0xFFFF8080;
    if (IsWorldMapShown()) OnFlash({PAIN, true});
}

void CGmView::OnTargetChanged(const TargetChanged & target) {
    RefreshTradeButton();
    // Whom he has chosen is singled out until the pointer moves. What is taken for him is not: its tip would lie over him.
    if (!target.hasManualChanged) return;
    m_hasCursorMoved = false;
    AvSelectSetHover(AvValidate(target.manual) ? target.manual : 0);
    CamSetLookAtAgent(0);
}

void CGmView::OnStopped() {
    if (AvSelectGetTarget() != m_npc) CloseNpcWindows();
    GmWalkSuspend();
}

void CGmView::OnHoverPin(const HoverPin & pin) {
    m_isHoverPinned = AvValidate(pin.agent);
    if (m_isHoverPinned) AvSelectSetHover(m_named = pin.agent);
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

void CGmView::OnPlayerFlags() {
    RegisterKeys();
    CreateStartIcons();
}

// --- windows ------------------------------------------------------------------------------------------

void CGmView::ListenToWindows() {
    Listen<Announcement>(&CGmView::OnAnnouncement);
    Listen<StorageOpened>(&CGmView::OpenWith<GM_WINDOW_STORAGE, StorageOpened>);
    Listen<TournamentOpened>(&CGmView::OpenWith<GM_WINDOW_TOURNAMENT, TournamentOpened>);
    Listen<TournamentOpen>(&CGmView::OnTournament);
    Listen<TournamentToggle>(&CGmView::Toggle<GM_WINDOW_TOURNAMENT>);
    Listen<FeatBoardOpened>(&CGmView::OnFeats);
    Listen<StylistOpened>(&CGmView::Open<GM_WINDOW_STYLIST>);
    Listen<StylistOpen>(&CGmView::Open<GM_WINDOW_STYLIST>);
    Listen<MercenariesOpened>(&CGmView::Open<GM_WINDOW_MERCENARIES>);
    Listen<SkillCaptureOffered>(&CGmView::OpenWith<GM_WINDOW_SKILL_CAPTURE, SkillCaptureOffered>);
    Listen<VoteOpened>(&CGmView::OpenWith<GM_WINDOW_VOTE, VoteOpened>);
    Listen<StatChanged>(&CGmView::OnStat);
    Listen<DeckBuilderToggle>(&CGmView::OnDeckBuilder);
    Listen<DyeOpen>(&CGmView::OpenWith<GM_WINDOW_DYE, DyeOpen>);
    Listen<HelpOpen>(&CGmView::Open<GM_WINDOW_HELP>);
    Listen<BattleGuideShow>(&CGmView::OnBattleGuide);
    Listen<PartySearchToggle>(&CGmView::Toggle<GM_WINDOW_PARTY_SEARCH>);
    Listen<TomeOffered>(&CGmView::OnTome);
    Listen<SkillPlacementOffered>(&CGmView::OnSkillPlace);
    Listen<DialogOpened>(&CGmView::OnDialog);
    Listen<BookOpened>(&CGmView::OnBook);
    Listen<RedirectChanged>(&CGmView::OnRedirect);
    Listen<ScoreSummaryShow>(&CGmView::OnScoreSummary);
    Listen<RewardEarned>(&CGmView::OnReward<RewardEarned>);
    Listen<RewardEarnedLogged>(&CGmView::OnReward<RewardEarnedLogged>);
    Listen<MissionMedal>(&CGmView::OnReward<MissionMedal>);
    Listen<MissionDone>(&CGmView::OnReward<MissionDone>);
    Listen<ProgressReward>(&CGmView::OnReward<ProgressReward>);
    Listen<CreditsRequested>(&CGmView::OnCredits);
    Listen<CreditsOpen>(&CGmView::OnCreditsWindow);
    Listen<AnimMonitorAdd>(&CGmView::OnAnimMonitor);
    Listen<InterfaceLayoutQuery>(&CGmView::TellLayout);
    Listen<PrefMsgWindow>(&CGmView::OnWindowPref);
    Listen<UiDlgPlacementChanged>(&CGmView::OnPlaced);
    Listen<TemplateClose>(&CGmView::OnTemplateClose);
    Listen<IsTemplateOpen>(&CGmView::TellTemplate);
    Listen<TemplateLoad>(&CGmView::OnTemplateLoad);
    Listen<TemplateManage>(&CGmView::OnTemplateManage);
    Listen<TemplateSave>(&CGmView::OnTemplateSave);
    Listen<TemplateCode>(&CGmView::OnTemplateCode);
    Listen<HeroCommanderClose>(&CGmView::OnCommanderClose);
    Listen<HeroCommanderOpen>(&CGmView::OnCommanderOpen);
    Listen<HeroCommanderToggle>(&CGmView::OnCommanderToggle);
    Listen<CommanderRenumbered>(&CGmView::OnKeyRemap);
    Listen<PetCommanderClose>(&CGmView::OnPetClose);
    Listen<PetCommanderOpen>(&CGmView::OnPetOpen);
    Listen<PetCommanderToggle>(&CGmView::OnPetToggle);
    Listen<DistrictChanged>(&CGmView::OnDistrict);
    Listen<ServiceOffered>(&CGmView::OnService);
    Listen<TradeStart>(&CGmView::OnTradeStart);
    Listen<TradeRequested>(&CGmView::OnTradeAsked);
}

void CGmView::OnAnnouncement(const Announcement & announcement) {
    if (announcement.text) OpenWindow(GM_WINDOW_ANNOUNCEMENT, announcement.text);
}

void CGmView::OnTournament(const TournamentOpen & open) {
    if (const FrameId frame = OpenWindow(GM_WINDOW_TOURNAMENT, nullptr))
        GmTournamentShow(frame, open.tournament);
}

void CGmView::OnFeats(const FeatBoardOpened & opened) {
    if (Window(GM_WINDOW_FEATS)) return;
    if (const FrameId frame = OpenWindow(GM_WINDOW_FEATS, nullptr)) FrameSend(frame, opened);
}

// The first levels teach what skills are for.
void CGmView::OnStat(const StatChanged & changed) {
    constexpr u32 FIRST_LEVEL_UP = 2, TRAINING_MAP = 212;
    const bool isMatch = MissionCliGetMapFlags() & MISSION_IS_TEAM_MAP;
    if (changed.stat != CHAR_STAT_LEVEL || isMatch || MissionCliGetMapId() == TRAINING_MAP) return;
    if (CharCliStatGet(CHAR_STAT_LEVEL) == FIRST_LEVEL_UP) OpenWindow(GM_WINDOW_DECK_BUILDER, nullptr);
}

void CGmView::OnTome(const TomeOffered & offered) {
    if (!ItemCliValidate(offered.item)) return CloseWindow(GM_WINDOW_TOME);
    const FrameId frame = OpenWindow(GM_WINDOW_TOME, &offered);
    const CodedChar * const name = ItemCliGetName(offered.item);
    if (frame && name) FrameSetTitle(frame, name);
}

void CGmView::OnSkillPlace(const SkillPlacementOffered & offered) {
    CloseNpcWindows();
    OpenWindow(GM_WINDOW_SKILL_PLACE, &offered);
    m_npc = offered.agent;
}

void CGmView::OnDialog(const DialogOpened & dialog) {
    if (!TextCodedLen(dialog.text)) return CloseWindow(GM_WINDOW_TALK);
    CloseNpcWindows();
    OpenWindow(GM_WINDOW_TALK, &dialog);
    m_npc = dialog.agent;
}

void CGmView::OnBook(const BookOpened & opened) {
    CloseNpcWindows();
    if (!LiveChild(GM_CHILD_BOOK)) {
        Make(BookProc, GM_CHILD_BOOK, FRAME_STYLE_POPUP, nullptr, u"Book");
        FrameSetForm(Id(), u"GmView");
    }
    Tell(GM_CHILD_BOOK, GmBookShow, opened.item, opened.sound);
}

void CGmView::OnBattleGuide(const BattleGuideShow & show) {
    if (!PartyCliIsLeader()) return;
    if (show.isShown)
        OpenWindow(GM_WINDOW_BATTLE, nullptr);
    else
        CloseWindow(GM_WINDOW_BATTLE);
}

void CGmView::OnRedirect() {
    DestroyChild(GM_CHILD_REDIRECT);
    if (!PartyCliIsRedirectPending()) return;
    const FrameId frame = Make(PtRedirectProc, GM_CHILD_REDIRECT, 0, nullptr, u"DlgRedirect");
    if (!frame) return;
    FrameSubclass(frame, UiCtlTipProc);
    FrameSetDepth(frame, 2);
    FrameSetForm(Id(), u"GmView-Popup");
}

void CGmView::OnScoreSummary(const ScoreSummaryShow & show) {
    constexpr i32 DEPTH = 3;
    if (!VERIFY(show.summary)) return;
    if (LiveChild(GM_CHILD_SCORE_SUMMARY))
        return Tell(GM_CHILD_SCORE_SUMMARY, GmScoreSummaryShow, *show.summary);
    const FrameId frame =
        Make(ScoreSummaryProc, GM_CHILD_SCORE_SUMMARY, FRAME_STYLE_RELAYOUT_PARENT, show.summary);
    if (frame) FrameSetDepth(frame, DEPTH);
}

template <class M>
void CGmView::OnReward(const M & reward) {
    constexpr i32 DEPTH = 6;
    if (LiveChild(GM_CHILD_QUEST_DONE)) return;  // it has heard of it itself
    const FrameId frame = Make(QuestDoneProc, GM_CHILD_QUEST_DONE, FRAME_STYLE_FILL_PARENT);
    if (!frame) return;
    FrameSetDepth(frame, DEPTH);
    FrameSend(frame, reward);
}

void CGmView::OnCredits(const CreditsRequested & show) {
    constexpr i32 BEHIND_ALL = -4;
    if (LiveChild(GM_CHILD_CREDITS)) return;
    const FrameId frame = Make(CreditsProc, GM_CHILD_CREDITS, FRAME_STYLE_FILL_PARENT);
    if (!frame) return;
    FrameSetDepth(frame, BEHIND_ALL);
    GmCreditsShow(frame, show.chapter);
}

void CGmView::OnCreditsWindow() {
    constexpr Coord2f SIZE = {300, 300}, PLACE = {362, 234};
    constexpr u32 LAST_CHAPTER = 5;
    if (LiveChild(GM_CHILD_CREDITS_WINDOW)) return;
    const FrameId frame = Make(CreditsProc, GM_CHILD_CREDITS_WINDOW, FRAME_STYLE_POPUP | FRAME_STYLE_EX);
    if (!frame) return;
    FrameSubclass(frame, UiCtlDlgProc, UI_DLG_CLOSE | UI_DLG_TITLE | UI_DLG_RESIZE);
    FrameSetMinSize(frame, SIZE);
    FrameSetRect(frame, PLACE, SIZE);
    GmCreditsShow(frame, LAST_CHAPTER);
}

void CGmView::OnAnimMonitor(const AnimMonitorAdd & add) {
    if (LiveChild(GM_CHILD_ANIM_MONITOR)) return;
    const FrameId frame =
        Make(AnimMonitorProc, GM_CHILD_ANIM_MONITOR, FRAME_STYLE_POPUP, nullptr, u"AnimMonitor");
    if (!frame) return;
    FrameSetForm(Id(), u"GmView");
    FrameSend(frame, add);
}

void CGmView::OnDistrict() {
    const FrameId control = LiveChild(GM_CHILD_DISTRICT);
    if (control)
        UiCtlDistrictSet(control, {MissionCliGetMapId(), GcGetTerritory(), MissionCliGetDistrictLanguage(),
                                   MissionCliGetDistrict()});
}

// --- heroes and pets: whose window it is ----------------------------------------------------------------

static GmWindow CommanderOf(u32 hero) {
    const GmContext * context = GmContextGet();
    for (u32 slot = 0; context && hero && slot < GM_HEROES; ++slot)
        if (context->heroCommanderSlot[slot] == hero)
            return static_cast<GmWindow>(GM_WINDOW_COMMANDER1 + slot);
    return GM_WINDOWS;
}

void CGmView::OnCommanderClose(const HeroCommanderClose & close) {
    const GmWindow window = CommanderOf(close.hero);
    if (const FrameId frame = window < GM_WINDOWS ? Window(window) : FRAME_NONE) FrameClose(frame);
}

void CGmView::OnCommanderOpen(const HeroCommanderOpen & open) {
    const GmWindow window = CommanderOf(open.hero);
    const HeroData * hero = CharCliHeroDataGet(open.hero);
    if (window >= GM_WINDOWS || !hero || !hero->agent) return;
    if (const FrameId frame = OpenWindow(window, nullptr)) FrameSend(frame, GmSetAgent{hero->agent});
}

void CGmView::OnCommanderToggle(const HeroCommanderToggle & toggle) {
    const GmWindow window = CommanderOf(toggle.hero);
    if (window >= GM_WINDOWS) return;
    if (Window(window))
        OnCommanderClose({toggle.hero});
    else
        OnCommanderOpen({toggle.hero});
}

FrameId CGmView::FindPetWindow(u32 pet) const {
    for (u32 i = GM_WINDOW_PET; i <= GM_WINDOW_HERO_PET7; ++i) {
        const FrameId frame = Window(static_cast<GmWindow>(i));
        if (frame && GmPetCommanderGetPet(frame) == pet) return frame;
    }
    return FRAME_NONE;
}

void CGmView::OnPetClose(const PetCommanderClose & close) {
    if (const FrameId frame = FindPetWindow(close.pet)) FrameClose(frame);
}

void CGmView::OnPetOpen(const PetCommanderOpen & open) {
    const PetData * pet = CharCliPetGet(open.pet);
    if (!pet) return;
    if (pet->owner == CharCliAgentGetControlled()) {
        OpenWindow(GM_WINDOW_PET, &open.pet);
        return;
    }
    const ActiveHero * hero = CharCliHeroGetByAgent(pet->owner);
    const GmWindow window = hero ? CommanderOf(hero->hero) : GM_WINDOWS;
    if (window >= GM_WINDOWS) return;
    OpenWindow(static_cast<GmWindow>(GM_WINDOW_HERO_PET1 + window - GM_WINDOW_COMMANDER1), &open.pet);
}

void CGmView::OnPetToggle(const PetCommanderToggle & toggle) {
    if (FrameQueryAll(IsPetCommanderOpen{toggle.pet}).answer)
        OnPetClose({toggle.pet});
    else
        OnPetOpen({toggle.pet});
}

// --- notices ------------------------------------------------------------------------------------------

void CGmView::ListenToNotices() {
    Listen<AgentSpoke>(&CGmView::OnAgentSpoke);
    Listen<ChatNotice>(&CGmView::OnNotice);
    Listen<NotifyText>(&CGmView::OnNotifyText);
    Listen<WhisperStart>(&CGmView::OnWhisper);
    Listen<HintShow>(&CGmView::OnHint);
    Listen<HintClear>(&CGmView::OnHintClear);
    Listen<HintCenter>(&CGmView::OnHintCenter);
    Listen<HintCorner>(&CGmView::OnHintCorner);
    Listen<HintCornerQuiet>(&CGmView::OnHintQuiet);
    Listen<HeroUnlocked>(&CGmView::OnHeroUnlocked);
    Listen<ItemUnlocked>(&CGmView::OnItemUnlocked);
    Listen<SkillUnlocked>(&CGmView::OnSkillUnlocked);
    Listen<MissionUnlocked>(&CGmView::OnMissionUnlocked);
}

void CGmView::OnAgentSpoke(const AgentSpoke & spoke) {
    const u32 code = spoke.isSpeech ? GM_CHILD_SPEECH : GM_CHILD_REMARKS;
    if (!LiveChild(code) || IsHiddenBy(code, GM_HIDE_PLAYER))
        return FrameBroadcast(ChatAgentLine{CHAT_TEAM, spoke.text, spoke.speaker, spoke.agent, false});
    Queue(LiveChild(code), SpeechProc, &spoke, spoke.agent, spoke.isSpeech ? 0 : FRAME_STYLE_EX);
}

// What went wrong stands in the middle of the screen for a moment.
void CGmView::OnNotice(const ChatNotice & notice) {
    constexpr u32 STYLE = 8, SHADOW = 8, SOUND = 230194;
    constexpr f32 SHOWN_SECONDS = 1.5f;
    if (notice.channel != CHAT_ERROR) return;
    DestroyChild(GM_CHILD_ERROR);
    FrameKillTimer(Id(), TIMER_ERROR);
    constexpr u32 STYLES = CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE | FRAME_STYLE_POPUP;
    const FrameId text = FrameCreate(Id(), STYLES, GM_CHILD_ERROR, CtlTextProc, notice.text, u"TxtError");
    if (!text) return;
    FrameIgnoreMouse(text);
    FrameSetDepth(text, 1);
    FrameSetTextStyle(text, STYLE);
    CtlTextSetColor(text, UI_RED);
    CtlTextSetTextFlags(text, SHADOW);
    FrameSetTimer(Id(), TIMER_ERROR, SHOWN_SECONDS);
    FrameSetForm(Id(), u"GmView-Popup");
    PlayUi(SOUND);
}

void CGmView::OnNotifyText(const NotifyText & notice) {
    Queue(LiveChild(GM_CHILD_NOTICES), HudNoticeProc, &notice);
}

void CGmView::OnHint(const HintShow & hint) {
    const FrameId queue = LiveChild(GM_CHILD_HINTS);
    if (!queue || IsHiddenBy(GM_CHILD_HINTS, GM_HIDE_PLAYER) || UiFrameQueueGetItem(queue, hint.hint)) return;
    Queue(queue, HudHintProc, &hint, hint.hint);
}

void CGmView::OnHintClear(const HintClear & clear) {
    const FrameId queue = LiveChild(GM_CHILD_HINTS);
    if (queue && !IsHiddenBy(GM_CHILD_HINTS, GM_HIDE_PLAYER)) UiFrameQueueDismiss(queue, clear.hint);
}

// It has been read: the time is over, or the player has clicked on it or pressed Escape.
static void HintGoesProc(const FrameMsg & msg) {
    constexpr f32 FADE = 0.5f;
    const bool isKey = msg.id == FrameMsgKeyDown::ID && msg.Data<FrameMsgKeyDown>().key.key == OS_KEY_ESCAPE;
    if (msg.id == FrameMsgTimer::ID || msg.id == FrameMsgMouseDown::ID || isKey)
        return FrameFadeOpacity(msg.frame, 1, 0, FADE, FRAME_FADE_DESTROY);
    FrameCallBaseProc(msg);
}

void CGmView::ShowHint(const HintPopup & hint, bool isCentred) {
    constexpr f32 FADE = 0.5f, LEFT = 25, FROM_TOP = 198, USUAL_SECONDS = 10, MS = 1000;
    constexpr Coord2f SIZE = {350, 128};
    const bool isFirst = !LiveChild(GM_CHILD_HINT);
    DestroyChild(GM_CHILD_HINT);
    if (!hint.text) return;
    const u32 styles = FRAME_STYLE_POPUP | (isCentred ? FRAME_STYLE_MODAL : 0);
    const FrameId popup = FrameCreate(Id(), styles, GM_CHILD_HINT, CtlTextMlProc, hint.text);
    if (!popup) return;
    FrameSubclass(popup, UiCtlHintProc, UI_HINT_MINOR | (isCentred ? 0 : UI_HINT_CLOSE));
    FrameSubclass(popup, HintGoesProc);
    if (isCentred)
        FrameRegisterKey(popup, OS_KEY_ESCAPE);  // it may lie below a window, where no click reaches it
    FrameSetTimer(popup, 0, hint.ms ? static_cast<f32>(hint.ms) / MS : USUAL_SECONDS);
    const Coord2f screen = FrameGetGeometry(FRAME_ROOT).size;
    FrameSetRect(popup,
                 isCentred ? Coord2f{(screen.x - SIZE.x) / 2, (screen.y - SIZE.y) / 2}
                           : Coord2f{LEFT, screen.y - FROM_TOP},
                 {SIZE.x, 0});
    if (isFirst) FrameFadeOpacity(popup, 0, 1, FADE, FRAME_FADE_FROM_SOURCE);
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
    Queue(LiveChild(GM_CHILD_UNLOCKS), UnlockBlurbProc, &unlock);
}

void CGmView::OnMissionUnlocked(const MissionUnlocked & unlocked) {
    if (unlocked.isNew) ShowUnlock<GmUnlock::MISSION>(unlocked.feature);
}

// --- the party and other people -----------------------------------------------------------------------

void CGmView::ListenToParty() {
    if (m_isObserver)
        Listen<ObservedPartiesReady>(&CGmView::OnObservedParties);
    else
        Listen<OwnPartyChanged>(&CGmView::OnPartySet);
    Listen<PartyHeroAdded>(&CGmView::OnPartyHero);
    Listen<PartyHeroRemoved>(&CGmView::OnPartyHeroRemoved);
    Listen<PartyLocked>(&CGmView::OnPartyLocked);
    Listen<PartyMembersLocked>(&CGmView::OnMembersLocked);
    Listen<PartyWaitingChanged>(&CGmView::OnPartyWaiting);
    Listen<FormationRefused>(&CGmView::OnFormationRefused);
}

void CGmView::OnPartySet() {
    DestroyChild(GM_CHILD_PARTY);
    ShowPartyWindow(true);
    const FrameId party =
        LiveChild(GM_CHILD_PARTY);  // it comes by itself: beneath what the player has opened
    for (u32 window = 0; party && window < GM_WINDOWS; ++window)
        if (const FrameId frame = Window(static_cast<GmWindow>(window))) FrameLowerBelow(party, frame);
    GmHeroCommanderSync();
}

void CGmView::OnPartyHero(const PartyHeroAdded & added) {
    if (added.hero && !added.party && added.hero->owner == MissionCliGetPlayerId())
        GmHeroCommanderAddPartyHero(added.hero->hero);
}

void CGmView::OnPartyHeroRemoved(const PartyHeroRemoved & removed) {
    if (removed.party || removed.owner != MissionCliGetPlayerId()) return;
    FrameBroadcast(HeroCommanderClose{removed.hero});
    GmHeroCommanderRemove(removed.hero);
}

void CGmView::OnPartyLocked(const PartyLocked & locked) {
    if (!locked.isLocked && PartyCliIsLeader()) CloseWindow(GM_WINDOW_BATTLE);
}

void CGmView::OnMembersLocked(const PartyMembersLocked & locked) {
    if (locked.isLocked) CloseWindow(GM_WINDOW_PARTY_SEARCH);
}

void CGmView::OnPartyWaiting(const PartyWaitingChanged & waits) {
    if (m_isGameMap || !(MissionCliGetMapFlags() & MISSION_IS_ONE_PARTY)) return;
    ShowChild(GM_CHILD_PARTY, !waits.isWaiting, GM_HIDE_OWN);
    if (!waits.isWaiting && PartyCliIsLocked() && PartyCliIsLeader()) OpenWindow(GM_WINDOW_BATTLE, nullptr);
}

void CGmView::OnObservedParties() {
    DestroyChild(GM_CHILD_PARTY);
    ShowChild(GM_CHILD_PARTY, PrefGetFlag(PREF_FLAG_OBSERVE_PARTY), GM_HIDE_OWN);
    ShowPartyWindow(true);
    OpenWindow(GM_WINDOW_MAP, nullptr);
}

void CGmView::OnFormationRefused(const FormationRefused & refused) {
    if (refused.reason == FORMATION_ERROR && refused.text && PartyCliIsLeader())
        UiErrorCreateDialog(Id(), GM_CHILD_PARTY_REFUSED, refused.text);
}
