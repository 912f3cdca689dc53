// gmviewint.h - the game view itself, as its own files see it. gmview.h tells which does what.
#pragma once
#include "engine/text/text.h"
#include "qv/account/acctcliunlock.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chclidialog.h"
#include "qv/char/chclilearn.h"
#include "qv/char/chclireward.h"
#include "qv/char/chclistat.h"
#include "qv/char/chclivendor.h"
#include "qv/comm/comm.h"
#include "qv/item/itclibook.h"
#include "qv/mission/msclifeat.h"
#include "qv/mission/mscliscore.h"
#include "qv/mission/msclistatus.h"
#include "qv/party/pycli.h"
#include "qv/pref/prapi.h"
#include "qv/trade/trdcli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/game/hud/startmenu.h"
#include "qv/ui/game/view/gmview.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"

enum GmChild : u32 {  // codes of the view's children
    GM_CHILD_CAMERA,  // these five listen, and have no picture
    GM_CHILD_PEOPLE,
    GM_CHILD_SKILL_GROUPS,
    GM_CHILD_TARGETS,
    GM_CHILD_MASTER,
    GM_CHILD_AGENT_TEXTS,
    GM_CHILD_ANIM_MONITOR,
    GM_CHILD_CINEMATIC,
    GM_CHILD_CREDITS,
    GM_CHILD_CREDITS_WINDOW,
    GM_CHILD_ERROR,
    GM_CHILD_PERFORMANCE,
    GM_CHILD_QUEST_DONE,
    GM_CHILD_FLASH,
    GM_CHILD_BOOK,
    GM_CHILD_BUNDLE,
    GM_CHILD_CHAT,
    GM_CHILD_COMPASS,
    GM_CHILD_DAMAGE_MONITOR,
    GM_CHILD_CLOCK,
    GM_CHILD_DEV_SOUND,
    GM_CHILD_DEV_TEXT,
    GM_CHILD_WINDOWS,  // one for each GmWindow
    GM_CHILD_EFFECTS = GM_CHILD_WINDOWS + GM_WINDOWS,
    GM_CHILD_DISTRICT,
    GM_CHILD_DOWNLOADS,
    GM_CHILD_LEVEL_PROGRESS,
    GM_CHILD_PARTY_REFUSED,
    GM_CHILD_MISSION_PROGRESS,
    GM_CHILD_MISSION_STATUS,
    GM_CHILD_OBSERVE_AUTO,
    GM_CHILD_ASK_LEAVE,
    GM_CHILD_OBSERVED_PARTIES,
    GM_CHILD_PARTY,
    GM_CHILD_REDIRECT,
    GM_CHILD_THINGS,  // these two as well; what they ask is hidden with the rest
    GM_CHILD_NEWS,
    GM_CHILD_SPEECH,
    GM_CHILD_REMARKS,
    GM_CHILD_BLURB,
    GM_CHILD_HINTS,
    GM_CHILD_NOTICES,
    GM_CHILD_UNLOCKS,
    GM_CHILD_SCORE_SUMMARY,
    GM_CHILD_SKILL_BAR,
    GM_CHILD_SKILL_MONITOR,
    GM_CHILD_SKILL_UPKEEP,
    GM_CHILD_SKILL_WARMUP,
    GM_CHILD_ENERGY,
    GM_CHILD_HEALTH,
    GM_CHILD_START_MENU,
    GM_CHILD_TARGET,
    GM_CHILD_TRADE_BUTTON,
    GM_CHILD_WEAPON_BAR,
    GM_CHILD_START_ICONS,  // one for each StartMenuItem
    GM_CHILD_WORLD_MAP = GM_CHILD_START_ICONS + START_MENU_ITEMS,
    GM_CHILD_MAPPED_TERM,                           // those before can be hidden for several reasons at once
    GM_CHILD_PARTY_SPAWNED = GM_CHILD_MAPPED_TERM,  // observers: several
    GM_CHILD_HINT,
    GM_CHILD_LABEL,
    GM_CHILD_MATCH,
    GM_CHILD_PLACE_HANDLES,  // one for each window that the player may place
};

constexpr u32 GmWindowCode(GmWindow window) { return u32{GM_CHILD_WINDOWS} + window; }
constexpr u32 GmStartIconCode(StartMenuItem item) { return u32{GM_CHILD_START_ICONS} + item; }

void GmThingsProc(const FrameMsg & msg);         // gmthings.cpp
void GmThingsDrop(FrameId things, u32 item);     // on the world; 0: gold
void GmNewsProc(const FrameMsg & msg);           // gmnews.cpp
void GmNewsEchoSkills(FrameId news, bool isOn);  // who uses which skill: game masters
void GmMasterProc(const FrameMsg & msg);         // gmmaster.cpp
void GmTargetsProc(const FrameMsg & msg);        // gmtargets.cpp
bool GmTargetsTakeKey(FrameId targets, const FrameKey & key);
void GmTargetsShowNames(FrameId targets);

enum GmHide : u32 {  // why a child is not shown
    GM_HIDE_OWN,
    GM_HIDE_CINEMATIC,
    GM_HIDE_WORLD_MAP,
    GM_HIDE_PLAYER,  // he wants to
    GM_HIDES,
};

const InterfaceLayout & GmLayoutGet(bool isObserving);  // without its parent
void GmViewRegisterKeys(FrameId view);                  // the free camera has some of its own
Coord2f GmViewGetCursor(FrameId view);                  // for rays: the eye is set, too

// How the world looks to somebody who is dazed, poisoned, drunk...
constexpr u32 GM_POST_EFFECTS = 9;
void GmPostEffectShow(u32 effect, f32 amount);  // 0 to 1; 0: no longer

constexpr TextId TEXT_NO_FIGHTS_HERE{2243};

class CGmView final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_VIEWPORT; }

    // Windows, for gmwindows.h
    FrameId OpenWindow(GmWindow window, FrameParam param);
    void CloseWindow(GmWindow window);
    void Remember(const GmWindowRow & row, bool isOpen) const;
    void ToggleWindow(GmWindow window, FrameParam param = nullptr);
    FrameId Window(GmWindow window) const { return LiveChild(GmWindowCode(window)); }

    // For gmmaster.cpp
    void RegisterKeys();
    const Coord2f & AimAtCursor() {
        ApplyView();
        return m_cursor;
    }

protected:
    void OnCreate(FrameParam connectFlags) override;
    void OnDestroy() override;
    void OnTick(const FrameMsgTick & tick) override;
    void OnTime(const FrameMsgTime & time) override;
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;
    void OnRender(const FrameMsgRender &) override;
    void OnSize(const FrameMsgSize & size) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnKeyRemap() override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnKeyDown(const FrameMsgKeyDown & msg) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseUp(const FrameMsgMouseUp & mouse) override;
    void OnMouseMove(const FrameMsgMouseMove & mouse) override;

private:
    enum Timer : u32 {
        TIMER_ERROR,
        TIMER_WORLD_MAP,
    };
    enum WorldMap : u32 {  // its frame's user data
        WORLD_MAP_OPENING,
        WORLD_MAP_CLOSING,
        WORLD_MAP_SHOWN,
    };
    // --- small things
    template <class M>
        requires std::is_class_v<std::remove_cvref_t<M>>
    void Tell(u32 code, M && msg) {
        if (const FrameId child = LiveChild(code)) FrameSend(child, static_cast<M &&>(msg));
    }
    template <class... Args>
    void Tell(u32 code, void (*tell)(FrameId, Args...), const std::type_identity_t<Args> &... args) {
        if (const FrameId child = LiveChild(code)) tell(child, args...);
    }
    FrameId Make(FrameProc proc, u32 code, u32 styles, FrameParam param = nullptr,
                 const char16_t * name = nullptr) {
        return FrameCreate(Id(), styles, code, proc, param, name);
    }
    bool IsHiddenBy(u32 code, GmHide why) const { return m_hidden[code] >> why & 1; }
    bool IsWorldSeen() const { return !m_isUnseen && (!m_isCovered || m_hidden[GM_CHILD_WORLD_MAP]); }
    bool IsWorldMapShown() const;

    // --- gmview.cpp: the frame
    void ReadMapInfo();
    void CreateHud();
    void SetUpHud(u32 code, FrameId frame);
    void ReopenWindows();
    void ListenToAll();
    void ApplyView();
    void CheckFrustum() const;
    void Pick(f32 seconds);
    void ShowChild(u32 code, bool isShown, GmHide why);
    void ShowAll(bool isShown, GmHide why);
    void OpenWorldMap();
    void CloseWorldMap();
    void ToggleWorldMap();

    // --- gmviewwindows.cpp: windows and what they notify
    void OnWindowNotify(GmWindow window, const FrameNotifyMsg & notify);
    void OnStartIcon(StartMenuItem item, const FrameNotifyMsg & notify);
    void OnButton(u32 code);
    void OnPartyClosing(u32 code, ChildClosing & closing);
    void CloseNpcWindows();
    void CloseAllWindows();
    void ApplyLayout(const InterfaceWindow & window);
    void OnPlaced(const struct UiDlgPlacementChanged & placed);
    void TellLayout(InterfaceLayoutQuery & ask);
    void OnWindowPref(const PrefMsgWindow & pref);
    void CreateStartIcons();
    void Activate(StartMenuItem item);
    void ConfirmLeave();
    void ShowPartyWindow(bool isShown);
    void TogglePartyWindow();
    void SpawnPartyWindow(const GmPartyWindowRequest & party, FrameId asker);
    void OnService(const ServiceOffered & offered);
    void OnTradeStart(const TradeStart & ask);
    void OnTradeAsked(const TradeRequested & asked);
    void RefreshTradeButton();
    void OnTemplateClose(const TemplateClose & close);
    void TellTemplate(IsTemplateOpen & ask);
    void OnTemplateLoad(const TemplateLoad & load);
    void OnTemplateManage(const TemplateManage & manage);
    void OnTemplateSave(const TemplateSave & save);
    void OnTemplateCode(const TemplateCode & code);

    // --- gmviewevents.cpp: events of the game
    template <GmWindow WINDOW>
    void Open() {
        OpenWindow(WINDOW, nullptr);
    }
    template <GmWindow WINDOW, class M>
    void OpenWith(const M & event) {
        OpenWindow(WINDOW, &event);
    }
    template <GmWindow WINDOW>
    void Toggle() {
        ToggleWindow(WINDOW);
    }
    template <class M>
    void OnReward(const M & reward);
    template <GmUnlock::Kind KIND>
    void ShowUnlock(u32 id);

    void ListenToScenes();
    void ListenToWindows();
    void ListenToNotices();
    void ListenToParty();
    void OnCinematicBegan();
    void OnCinematicEnded();
    void ShowWorld();
    void OnGuildKnown();
    void ShowMapName();
    void OnTitleLabel(const TitleLabelShow & label);
    void OnDied();
    void OnRose();
    void OnSomebodyRose();
    void OnPostEffect(const PostEffect & effect) { GmPostEffectShow(effect.effect, effect.amount); }
    void OnFlash(const ScreenFlash & flash);
    void OnPlayerDamaged(const PlayerDamaged &);
    void OnFocus(const FocusChanged & focus);
    void OnTargetChanged(const TargetChanged & target);
    void OnStopped();
    void OnHoverPin(const HoverPin & pin);
    void OnPrefFlag(const PrefMsgFlag & pref);
    void OnPlayerFlags();

    void OnAnnouncement(const Announcement & announcement);
    void OnTournament(const TournamentOpen & open);
    void OnFeats(const FeatBoardOpened & opened);
    void OnDeckBuilder(const DeckBuilderToggle & toggle) { ToggleWindow(GM_WINDOW_DECK_BUILDER, &toggle); }
    void OnStat(const StatChanged & changed);
    void OnTome(const TomeOffered & offered);
    void OnSkillPlace(const SkillPlacementOffered & offered);
    void OnDialog(const DialogOpened & dialog);
    void OnBook(const BookOpened & opened);
    void OnBattleGuide(const BattleGuideShow & show);
    void OnAnimMonitor(const AnimMonitorAdd & add);
    void OnScoreSummary(const ScoreSummaryShow & show);
    void OnCredits(const CreditsRequested & show);
    void OnCreditsWindow();
    void OnRedirect();
    void OnDistrict();
    void OnCommanderClose(const HeroCommanderClose & close);
    void OnCommanderOpen(const HeroCommanderOpen & open);
    void OnCommanderToggle(const HeroCommanderToggle & toggle);
    FrameId FindPetWindow(u32 pet) const;
    void OnPetClose(const PetCommanderClose & close);
    void OnPetOpen(const PetCommanderOpen & open);
    void OnPetToggle(const PetCommanderToggle & toggle);

    void OnAgentSpoke(const AgentSpoke & spoke);
    void OnNotice(const ChatNotice & notice);
    void OnNotifyText(const NotifyText & notice);
    void OnWhisper(const WhisperStart & whisper) { Tell(GM_CHILD_CHAT, GmChatWhisper, whisper.name); }
    void OnHint(const HintShow & hint);
    void OnHintClear(const HintClear & clear);
    void OnHintCenter(const HintCenter & hint) { ShowHint(hint.popup, true); }
    void OnHintCorner(const HintCorner & hint) { ShowHint(hint.popup, false); }
    void OnHintQuiet(const HintCornerQuiet & hint) { ShowHint(hint.popup, false); }
    void ShowHint(const HintPopup & hint, bool isCentred);
    void OnHeroUnlocked(const HeroUnlocked & unlocked) { ShowUnlock<GmUnlock::HERO>(unlocked.hero); }
    void OnItemUnlocked(const ItemUnlocked & unlocked) { ShowUnlock<GmUnlock::ITEM>(unlocked.unlock); }
    void OnSkillUnlocked(const SkillUnlocked & unlocked) { ShowUnlock<GmUnlock::SKILL>(unlocked.skill); }
    void OnMissionUnlocked(const MissionUnlocked & unlocked);

    void OnPartySet();
    void OnPartyHero(const PartyHeroAdded & added);
    void OnPartyHeroRemoved(const PartyHeroRemoved & removed);
    void OnPartyLocked(const PartyLocked & locked);
    void OnMembersLocked(const PartyMembersLocked & locked);
    void OnPartyWaiting(const PartyWaitingChanged & waits);
    void OnObservedParties();
    void OnFormationRefused(const FormationRefused & refused);

    // --- gmviewinput.cpp: keys and the mouse
    void OnKeyUp(const FrameMsgKeyUp & msg);
    void OnMouseDrag(const FrameMsgMouseDrag & mouse);
    void OnMouseWheel(const FrameMsgMouseWheel & mouse);
    void OnSteer(const GmViewSteer & steer);
    void OnDragOver(FrameMsgDragOver & drag);
    void OnDrop(const FrameMsgDrop & drop);
    bool TakesWindowKey(u32 action);
    bool TakesPlayerKey(u32 action, bool isBackward);
    void Act(const FrameKey & key);
    void MoveCursor(const Coord2f & point, bool isOver);
    void PressWorld(const FrameMouse & mouse);
    bool CommandKey(u32 action);
    void CancelLesson();
    void UseHeroSkill(u32 position, u32 slot);  // among the player's heroes
    void ToggleTemplate(u32 action);
    void StartChat(bool isWhisper);

    // --- what it knows
    CamView m_camera = {{0, 0, 0}, {0, 0, 0}, 0};
    bool m_hasView = false;                  // the camera has stood somewhere
    Coord2f m_cursor = {0, 0};               // -1 to 1 each way
    u8 m_hidden[GM_CHILD_MAPPED_TERM] = {};  // a bit a GmHide

    TArray<HGrModel> m_models;  // of this frame: handles stay with their owners
    TArray<HGrModel> m_extraModels;
    bool m_isCleared = false;
    u32 m_clearColor = 0;
    f32 m_sincePick = 1;      // seconds
    u32 m_cursorPicture = 0;  // a file; 0: the usual one

    bool m_isObserver = false;
    bool m_isGameMap = false;
    bool m_mirrorsAgents = false;  // water shows them

    bool m_hasCursorMoved = false;
    bool m_isCursorOver = false;  // the world, and no window
    bool m_isDragOver = false;
    bool m_isHoverPinned = false;
    u32 m_named = 0;  // on whose name the pointer is, also as it is pressed

    bool m_isInScene = false;
    bool m_isUnseen = false;       // entered without a loading screen: a scene comes first
    bool m_holdsLabel = false;     // until that is over
    bool m_waitsForGuild = false;  // its hall is called after it
    bool m_hasMatchStarted = false;
    bool m_isCovered = false;  // by the world's map

    u32 m_npc = 0;  // whose windows are open
    u32 m_spawnedParties = 0;
    FrameId m_writing = FRAME_NONE;  // where he wrote when the scene began
};
