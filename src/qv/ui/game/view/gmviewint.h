// gmviewint.h - the class of the game view, internal to this folder. gmview.h describes the files.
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
    // Invisible frames that handle events.
    GM_CHILD_CAMERA,
    GM_CHILD_PERSON_EVENTS,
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
    GM_CHILD_WINDOWS,  // first of GM_WINDOW_COUNT codes: GmWindowCode
    GM_CHILD_EFFECTS = GM_CHILD_WINDOWS + GM_WINDOW_COUNT,
    GM_CHILD_DISTRICT,
    GM_CHILD_DOWNLOADS,
    GM_CHILD_LEVEL_PROGRESS,
    GM_CHILD_PARTY_REFUSED,
    GM_CHILD_MISSION_PROGRESS,
    GM_CHILD_MISSION_STATUS,
    GM_CHILD_OBSERVE_AUTO,
    GM_CHILD_STOP_OBSERVING,
    GM_CHILD_OBSERVED_PARTIES,
    GM_CHILD_PARTY,
    GM_CHILD_REDIRECT,
    GM_CHILD_ITEM_ACTIONS,  // only its dialogs are visible
    GM_CHILD_CHAT_NOTICES,  // invisible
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
    GM_CHILD_START_ICONS,  // first of START_MENU_ITEMS codes: GmStartIconCode
    GM_CHILD_WORLD_MAP = GM_CHILD_START_ICONS + START_MENU_ITEMS,
    GM_CHILD_HIDEABLE_TERM,  // children before this one have hide reasons (GmHideReason)
    GM_CHILD_EXTRA_PARTY = GM_CHILD_HIDEABLE_TERM,  // observers can open several party windows with this code
    GM_CHILD_HINT,
    GM_CHILD_LABEL,
    GM_CHILD_MATCH,
    GM_CHILD_DRAG_HANDLES,  // first of one code per movable window (InterfaceLayout::firstDragHandle)
};

constexpr u32 GmWindowCode(GmWindow window) { return u32{GM_CHILD_WINDOWS} + window; }
constexpr u32 GmStartIconCode(StartMenuItem item) { return u32{GM_CHILD_START_ICONS} + item; }

void GmItemActionsProc(const FrameMsg & msg);
void GmItemActionsDropItem(FrameId itemActions, u32 item);  // drops an item on the ground; 0: gold
void GmChatNoticesProc(const FrameMsg & msg);
void GmChatNoticesEchoSkills(FrameId chatNotices, bool isOn);  // posts each use of a skill, for game masters
void GmMasterProc(const FrameMsg & msg);
void GmTargetsProc(const FrameMsg & msg);
bool GmTargetsHandleKey(FrameId targets, const FrameKey & key);  // returns true if the key is consumed
void GmTargetsUpdateNames(FrameId targets);

enum GmHideReason : u32 {  // a child is visible only if it has none of them
    GM_HIDE_NOT_NEEDED,    // the child has nothing to show, or an observer has closed it
    GM_HIDE_CINEMATIC,
    GM_HIDE_WORLD_MAP,
    GM_HIDE_PREFERENCE,
    GM_HIDE_REASONS,
};

const InterfaceLayout & GmGetInterfaceLayout(bool isObserving);  // the parent is not set
void GmViewRegisterKeys(FrameId view);  // must be called when the free camera is switched on or off
// Returns the cursor, -1 to 1, and sets the transforms that convert it into a ray through the world.
Coord2f GmViewPrepareCursorRay(FrameId view);

// Screen effects of conditions such as dazed, poisoned or drunk.
constexpr u32 GM_POST_EFFECTS = 9;
void GmPostEffectShow(u32 effect, f32 amount);  // amount: 0 to 1; 0 ends the effect

class CGmView final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { *query.styles |= FRAME_STYLE_VIEWPORT; }

    // Windows, for gmwindows.h
    FrameId OpenWindow(GmWindow window, FrameParam param);
    void CloseWindow(GmWindow window);
    void SaveOpenState(const GmWindowRow & row, bool isOpen) const;
    void ToggleWindow(GmWindow window, FrameParam param = nullptr);
    FrameId GetWindow(GmWindow window) const { return LiveChild(GmWindowCode(window)); }

    // For gmmaster.cpp
    void RegisterKeys();
    const Coord2f & PrepareCursorRay() {
        SetCameraTransforms();
        return m_cursor;
    }

protected:
    void OnCreate(FrameParam connectFlags) override;
    void OnDestroy() override;
    void OnTick(const FrameMsgTick & tick) override;
    void OnTime(const FrameMsgTime & time) override;
    void OnBeforeRender(const FrameMsgBeforeRender & render) override;
    void OnRender(const FrameMsgRender &) override;
    void OnSize(const FrameMsgSize & msg) override;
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
    enum WorldMapState : u32 {  // its frame's user data
        WORLD_MAP_OPENING,
        WORLD_MAP_CLOSING,
        WORLD_MAP_SHOWN,
    };
    // --- helpers
    // Calls function(child, args...) if the child exists.
    template <class... Args>
    void CallChild(u32 code, void (*function)(FrameId, Args...), const std::type_identity_t<Args> &... args) {
        if (const FrameId child = LiveChild(code)) function(child, args...);
    }
    FrameId CreateChild(FrameProc proc, u32 childCode, u32 styles, FrameParam param = nullptr,
                        const char16_t * name = nullptr) {
        return FrameCreate(Id(), styles, childCode, proc, param, name);
    }
    bool IsHiddenBy(u32 childCode, GmHideReason reason) const {
        return m_hideReasons[childCode] >> reason & 1;
    }
    bool IsWorldVisible() const {
        return !m_isWorldHidden && (!m_isCoveredByWorldMap || m_hideReasons[GM_CHILD_WORLD_MAP]);
    }
    bool IsWorldMapShown() const;

    // --- gmview.cpp: creation, frame loop
    void ReadMapInfo();
    void InitCamera();
    void CreateHud();
    void InitHudElement(u32 childCode, FrameId element);
    void ReopenWindows();
    void CreateCinematic();
    void RegisterHandlers();
    void SetCameraTransforms();
    void LogInvalidFrustum() const;
    void UpdateHoveredAgent(f32 seconds);
    void SetChildVisible(u32 childCode, bool isVisible, GmHideReason reason);
    void SetAllChildrenVisible(bool isVisible, GmHideReason reason);
    void OpenWorldMap();
    void CloseWorldMap();
    void ToggleWorldMap();

    // --- gmviewwindows.cpp: windows and their notifications
    void OnWindowNotify(GmWindow window, const FrameNotifyMsg & notify);
    void OnStartIconNotify(StartMenuItem item, const FrameNotifyMsg & notify);
    void OnChildClicked(u32 childCode);
    void OnPartyClosing(u32 childCode, ChildClosing & closing);
    void CloseNpcWindows();
    void SetSpeaker(u32 agent);  // before the windows of the previous dialogue are closed
    void PlaceBesideSpeaker();
    void CloseAllWindows();
    void ApplyWindowPrefs(const InterfaceWindow & window);
    void OnWindowPlacementChanged(const struct UiDlgPlacementChanged & placed);
    void OnInterfaceLayoutQuery(InterfaceLayoutQuery & query);
    void OnWindowPrefChanged(const PrefMsgWindow & pref);
    void CreateStartMenuIcons();
    void ActivateStartMenuItem(StartMenuItem item);
    void ConfirmStopObserving();
    void OpenPartyWindow();
    void TogglePartyWindow();
    void OpenExtraPartyWindow(const GmPartyWindowRequest & request, FrameId requester);
    void OnServiceOffered(const ServiceOffered & offered);
    void OnTradeStart(const TradeStart & start);
    void OnTradeRequested(const TradeRequested & request);
    void RefreshTradeButton();
    void OnTemplateClose(const TemplateClose & close);
    void OnIsTemplateOpen(IsTemplateOpen & query);
    void OnTemplateLoad(const TemplateLoad & load);
    void OnTemplateManage(const TemplateManage & manage);
    void OnTemplateSave(const TemplateSave & save);
    void OnTemplateCode(const TemplateCode & code);

    // --- gmviewevents.cpp: events of the game
    template <GmWindow WINDOW>
    void OpenWindowOnEvent() {
        OpenWindow(WINDOW, nullptr);
    }
    template <GmWindow WINDOW, class Event>
    void OpenWindowWithEvent(const Event & event) {
        OpenWindow(WINDOW, &event);
    }
    template <GmWindow WINDOW>
    void ToggleWindowOnEvent() {
        ToggleWindow(WINDOW);
    }
    template <class Event>
    void OnReward(const Event & reward);
    template <GmUnlock::Kind KIND>
    void ShowUnlock(u32 id);

    void ListenToWorldEvents();
    void ListenToWindowEvents();
    void ListenToNoticeEvents();
    void ListenToPartyEvents();
    void OnCinematicBegan();
    void OnCinematicEnded();
    void RevealWorld();
    void OnGuildDataChanged();
    void ShowMapName();
    void OnTitleLabelShow(const TitleLabelShow & label);
    void EnterDeadState();
    void LeaveDeadState();
    void OnPlayerResurrected();
    void OnPostEffect(const PostEffect & effect) { GmPostEffectShow(effect.effect, effect.amount); }
    void OnScreenFlash(const ScreenFlash & flash);
    void OnFocusChanged(const FocusChanged & focus);
    void OnTargetChanged(const TargetChanged & target);
    void OnMoveInputSuspended();
    void OnHoverPin(const HoverPin & pin);
    void OnPrefFlag(const PrefMsgFlag & pref);
    void OnPlayerFlagsChanged();

    void OnAnnouncement(const Announcement & announcement);
    void OnTournamentOpen(const TournamentOpen & open);
    void OnFeatBoardOpened(const FeatBoardOpened & opened);
    void OnDeckBuilderToggle(const DeckBuilderToggle & toggle) {
        ToggleWindow(GM_WINDOW_DECK_BUILDER, &toggle);
    }
    void OnStatChanged(const StatChanged & changed);
    void OnTomeOffered(const TomeOffered & offered);
    void OnSkillPlacementOffered(const SkillPlacementOffered & offered);
    void OnDialogOpened(const DialogOpened & dialog);
    void OnBookOpened(const BookOpened & opened);
    void OnBattleGuideShow(const BattleGuideShow & show);
    void OnAnimMonitorAdd(const AnimMonitorAdd & add);
    void OnScoreSummaryShow(const ScoreSummaryShow & show);
    void OnCreditsRequested(const CreditsRequested & request);
    void OnCreditsOpen();
    void OnRedirectChanged();
    void UpdateDistrictSelector();
    void OnHeroCommanderClose(const HeroCommanderClose & close);
    void OnHeroCommanderOpen(const HeroCommanderOpen & open);
    void OnHeroCommanderToggle(const HeroCommanderToggle & toggle);
    FrameId FindPetWindow(u32 pet) const;
    void OnPetCommanderClose(const PetCommanderClose & close);
    void OnPetCommanderOpen(const PetCommanderOpen & open);
    void OnPetCommanderToggle(const PetCommanderToggle & toggle);

    void OnAgentSpoke(const AgentSpoke & spoke);
    void OnChatNotice(const ChatNotice & notice);
    void OnNotifyText(const NotifyText & notice);
    void OnWhisperStart(const WhisperStart & whisper) {
        CallChild(GM_CHILD_CHAT, GmChatWhisper, whisper.name);
    }
    void OnHintShow(const HintShow & hint);
    void OnHintClear(const HintClear & clear);
    void OnHintCenter(const HintCenter & hint) { ShowHint(hint.popup, true); }
    void OnHintCorner(const HintCorner & hint) { ShowHint(hint.popup, false); }
    void OnHintCornerQuiet(const HintCornerQuiet & hint) { ShowHint(hint.popup, false); }
    void ShowHint(const HintPopup & hint, bool isCentred);
    void OnHeroUnlocked(const HeroUnlocked & unlocked) { ShowUnlock<GmUnlock::HERO>(unlocked.hero); }
    void OnItemUnlocked(const ItemUnlocked & unlocked) { ShowUnlock<GmUnlock::ITEM>(unlocked.unlock); }
    void OnSkillUnlocked(const SkillUnlocked & unlocked) { ShowUnlock<GmUnlock::SKILL>(unlocked.skill); }
    void OnMissionUnlocked(const MissionUnlocked & unlocked);

    void OnOwnPartyChanged();
    void OnPartyHeroAdded(const PartyHeroAdded & added);
    void OnPartyHeroRemoved(const PartyHeroRemoved & removed);
    void OnPartyLocked(const PartyLocked & locked);
    void OnPartyMembersLocked(const PartyMembersLocked & locked);
    void OnPartyWaitingChanged(const PartyWaitingChanged & waiting);
    void OnObservedPartiesReady();
    void OnFormationRefused(const FormationRefused & refused);

    // --- gmviewinput.cpp: keys and mouse
    void OnKeyUp(const FrameMsgKeyUp & msg);
    void OnMouseDrag(const FrameMsgMouseDrag & mouse);
    void OnMouseWheel(const FrameMsgMouseWheel & mouse);
    void OnSteer(const GmViewSteer & motion);
    void OnDragOver(FrameMsgDragOver & drag);
    void OnDrop(const FrameMsgDrop & drop);
    bool HandleWindowKey(u32 action);
    bool HandlePlayerKey(u32 action, bool isBackward);
    void HandleActionKey(const FrameKey & key);
    void MoveCursor(const Coord2f & point, bool isOverWorld);
    void ClickWorld(const FrameMouse & mouse);
    bool HandlePartyFlagKey(u32 action);
    void CloseSkillCaptureUnlessCasting();
    void UseHeroSkill(u32 heroPosition, u32 slot);
    void ToggleTemplateWindow(u32 action);
    void StartChat(bool isWhisper);

    // --- state
    CamView m_camera = {{0, 0, 0}, {0, 0, 0}, 0};
    bool m_hasCamera = false;                       // false until the camera has something to show
    Coord2f m_cursor = {0, 0};                      // -1 to 1, from the bottom left
    u8 m_hideReasons[GM_CHILD_HIDEABLE_TERM] = {};  // bit n = GmHideReason n

    // Output of the world's update for this frame; the models belong to the map and to the agent views.
    TArray<HGrModel> m_models;
    TArray<HGrModel> m_extraModels;
    bool m_isCleared = false;
    u32 m_clearColor = 0;
    f32 m_secondsSincePick = 1;
    u32 m_cursorFile = 0;  // 0: the default cursor

    bool m_isObserver = false;
    bool m_isInMission = false;
    bool m_reflectsAgents = false;  // in water

    bool m_hasCursorMoved = false;
    bool m_isCursorOverWorld = false;  // false: over a window
    bool m_isDragOver = false;
    bool m_isHoverPinned = false;  // the cursor is over the name of m_hoveredNameAgent
    u32 m_hoveredNameAgent = 0;    // agent whose name plate is under the cursor

    bool m_isInCinematic = false;
    bool m_isWorldHidden = false;       // until the opening cinematic begins
    bool m_isMapNameDelayed = false;    // until the opening cinematic ends
    bool m_isGuildNameAwaited = false;  // guild halls are named after their guild
    bool m_hasMatchDisplayStarted = false;
    bool m_isCoveredByWorldMap = false;

    u32 m_npcAgent = 0;            // whose dialog or merchant window is open
    bool m_isSpeakerLeft = false;  // on the screen, when the dialogue began
    u32 m_extraPartyWindowCount = 0;
    FrameId m_chatFocusToRestore = FRAME_NONE;  // regains the focus after a cinematic
};
