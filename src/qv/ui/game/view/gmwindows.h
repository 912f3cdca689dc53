// gmwindows.h - the windows over the world: which there are, how they move in, and what they and the game view tell each
// other.
//
// The game view makes every window and every part of the head-up display, but knows none of their headers. It knows
// slots. Each folder of windows has one function that says which procedure fills which slot. The functions stand in one
// list (gmbind.cpp) that start-up walks; whoever builds a window writes into his own folder's function alone:
//
//     void InvBindWindows() {
//         GmBind(GM_SLOT_INVENTORY, InventoryProc);
//         GmBind(GM_SLOT_SPLIT_ITEM, GmItemSplitProc);
//         GmHooksGet().equipItem = GmItemEquipOnAgent;
//     }
//
// A slot that nobody has filled makes no window, and what is said to a window that is not there is dropped. The messages
// below are the whole of what the view says to its windows; their numbers count for each kind of window by itself. What a
// window notifies stands with its slot.
#pragma once
#include "engine/frame/frame.h"
#include "qv/state/gameevents.h"

// --- Windows that the player opens, moves and closes ------------------------------------------------

enum GmWindow : u32 {
    GM_WINDOW_COMMANDER,  // of heroes: seven
    GM_WINDOW_ANNOUNCEMENT = 7,
    GM_WINDOW_ATTRIBUTES,
    GM_WINDOW_TOURNAMENT,
    GM_WINDOW_DECK_BUILDER,
    GM_WINDOW_DYE,
    GM_WINDOW_FEATS,
    GM_WINDOW_FRIENDS,
    GM_WINDOW_GUILD,
    GM_WINDOW_STYLIST,
    GM_WINDOW_HELP,
    GM_WINDOW_INVENTORY,
    GM_WINDOW_STORAGE,
    GM_WINDOW_ALL_BAGS,
    GM_WINDOW_EXTRA_BAG,  // what did not fit into the others
    GM_WINDOW_WEAPON_SETS,
    GM_WINDOW_UPGRADE,
    GM_WINDOW_MAP,
    GM_WINDOW_MERCENARIES,
    GM_WINDOW_TALK,
    GM_WINDOW_OBSERVE,
    GM_WINDOW_BATTLE,
    GM_WINDOW_MINIONS,
    GM_WINDOW_PARTY_SEARCH,
    GM_WINDOW_PET,       // the player's own
    GM_WINDOW_HERO_PET,  // seven
    GM_WINDOW_PVP_ITEMS = 38,
    GM_WINDOW_QUESTS,
    GM_WINDOW_SALVAGE,
    GM_WINDOW_SCORES,
    GM_WINDOW_MISSIONS,
    GM_WINDOW_SKILL_CAPTURE,
    GM_WINDOW_SKILL_PLACE,
    GM_WINDOW_TOME,
    GM_WINDOW_TEMPLATE,  // seven: the code of equipment, of skills, load both, manage, save both
    GM_WINDOW_TEMPLATE_LOAD = 48,
    GM_WINDOW_TEMPLATE_MANAGE = 50,
    GM_WINDOW_TEMPLATE_SAVE,
    GM_WINDOW_TRADE = 53,
    GM_WINDOW_VENDOR,
    GM_WINDOW_FACTION_VENDOR,
    GM_WINDOW_VOTE,
    GM_WINDOWS,
};
constexpr u32 GM_HEROES = 7;  // with windows of their own
constexpr u32 GM_TEMPLATE_WINDOWS = 7;

// The frame, or none: it was closed, or nobody has built it. An open one comes to the front; with a param it is made anew.
FrameId GmViewOpenWindow(FrameId view, GmWindow window, const void * param = nullptr);
void GmViewCloseWindow(FrameId view, GmWindow window);
void GmViewToggleWindow(FrameId view, GmWindow window, const void * param = nullptr);
FrameId GmViewGetWindow(FrameId view, GmWindow window);  // or none

// --- Slots ------------------------------------------------------------------------------------------

// What a procedure gets as its createParam stands beside the slot; nothing where nothing stands.
enum GmSlot : u32 {
    // Windows, in the order of GmWindow
    GM_SLOT_COMMANDER,
    GM_SLOT_ANNOUNCEMENT,     // const CodedChar *, the text
    GM_SLOT_ATTRIBUTES,       //
    GM_SLOT_TOURNAMENT,       // const TournamentOpened *, or null
    GM_SLOT_DECK_BUILDER,     // const DeckBuilderToggle *, or null: the player's own
    GM_SLOT_DYE,              // const DyeOpen *
    GM_SLOT_FEATS,            // hears FeatBoardOpened once it is there
    GM_SLOT_FRIENDS,          //
    GM_SLOT_GUILD,            //
    GM_SLOT_STYLIST,          //
    GM_SLOT_HELP,             //
    GM_SLOT_INVENTORY,        // notifies GM_INVENTORY_NOTIFY_...
    GM_SLOT_STORAGE,          // const StorageOpened *
    GM_SLOT_ALL_BAGS,         //
    GM_SLOT_EXTRA_BAG,        //
    GM_SLOT_WEAPON_SETS,      //
    GM_SLOT_UPGRADE,          // const GmUpgrade *
    GM_SLOT_MAP,              // notifies GM_MAP_NOTIFY_DROP
    GM_SLOT_MERCENARIES,      //
    GM_SLOT_TALK,             // const DialogOpened *
    GM_SLOT_OBSERVE,          //
    GM_SLOT_BATTLE,           //
    GM_SLOT_MINIONS,          //
    GM_SLOT_PARTY_SEARCH,     //
    GM_SLOT_PET,              // const u32 *, the pet
    GM_SLOT_PVP_ITEMS,        //
    GM_SLOT_QUESTS,           //
    GM_SLOT_SALVAGE,          // const GmSalvage *
    GM_SLOT_SCORES,           //
    GM_SLOT_MISSIONS,         // const MissionChoice *; notifies GM_MISSIONS_NOTIFY_...
    GM_SLOT_SKILL_CAPTURE,    // const SkillCaptureOffered *
    GM_SLOT_SKILL_PLACE,      // const SkillPlaceOffered *
    GM_SLOT_TOME,             // const TomeOffered *
    GM_SLOT_TEMPLATE_CODE,    // const TemplateCode *
    GM_SLOT_TEMPLATE_LOAD,    // const TemplateLoad *
    GM_SLOT_TEMPLATE_MANAGE,  // const TemplateManage *
    GM_SLOT_TEMPLATE_SAVE,    // const TemplateSave *
    GM_SLOT_TRADE,            // const TradeAsked *; notifies GM_TRADE_NOTIFY_...
    GM_SLOT_VENDOR,           // const ServiceOffered *; hears GmVendorOffer
    GM_SLOT_VOTE,             // const VoteOpened *

    // The head-up display
    GM_SLOT_OBSERVE_AUTO,
    GM_SLOT_OBSERVED_PARTIES,
    GM_SLOT_BUNDLE,
    GM_SLOT_COMPASS,           // compass.h
    GM_SLOT_EFFECTS,           // hears GmSetAgent; also for what the player keeps up (FRAME_STYLE_EX << 1)
    GM_SLOT_LEVEL_PROGRESS,    // FRAME_NOTIFY_EX: the player wants to spend his points
    GM_SLOT_MISSION_PROGRESS,  //
    GM_SLOT_SKILL_BAR,         // hears GmSkillBarSetAgent
    GM_SLOT_SKILL_WARMUP,      //
    GM_SLOT_STATUS_BAR,        // gmagentstatus.h
    GM_SLOT_WEAPON_BAR,        // hears GmWeaponBar...
    GM_SLOT_BUNDLE_BLURB,  // the first item of its queue (uiframequeue.h), as are those below that end in _ITEM
    GM_SLOT_CHAT,          // gmchat.h
    GM_SLOT_DAMAGE_MONITOR,  //
    GM_SLOT_MISSION_STATUS,  // in a container; hears GmStatusWait
    GM_SLOT_PERFORMANCE,     //
    GM_SLOT_SKILL_MONITOR,   //
    GM_SLOT_START_MENU_BAR,  // notifies START_MENU_BAR_NOTIFY_... (startmenu.h)
    GM_SLOT_TARGET,          //

    // What events bring
    GM_SLOT_ANIM_MONITOR,   // hears AnimMonitorAdd
    GM_SLOT_SCENE,          // bars, words and colours of scenes; always there
    GM_SLOT_CREDITS,        // hears GmCreditsShow. FRAME_STYLE_EX: in a window
    GM_SLOT_QUEST_DONE,     // hears the events of rewards
    GM_SLOT_SCREEN_FLASH,   // const ScreenFlash *
    GM_SLOT_BOOK,           // hears BookOpened as GmBookShow
    GM_SLOT_PARTY,          // hears GmParty..., notifies GM_PARTY_NOTIFY_...
    GM_SLOT_REDIRECT,       //
    GM_SLOT_SCORE_SUMMARY,  // const ScoreSummary *; hears GmScoreSummaryShow
    GM_SLOT_WORLD_MAP,      // const u32 *, the world; hears GmWorldMapShow, notifies FRAME_NOTIFY_EX to close
    GM_SLOT_AGENT_SPEECH_ITEM,  // const AgentSpoke *
    GM_SLOT_HINT_ITEM,          // const HintShow *
    GM_SLOT_NOTIFY_ITEM,        // const NotifyText *
    GM_SLOT_UNLOCK_ITEM,        // const GmUnlock *
    GM_SLOT_FLOAT_TEXT,         // const FloatText *; these six stand over agents (agenttext.h)
    GM_SLOT_FLOAT_NUMBER,       // const FloatNumber *
    GM_SLOT_FLOAT_MODEL_TEXT,   // const FloatModelText *
    GM_SLOT_BUBBLE,             // const BubbleShow *
    GM_SLOT_NAME_PLATE,         // const NamePlate *; hears NamePlateUpdate and AgentFlagsChanged
    GM_SLOT_PARTY_TEXT,         // const GmPartyText *
    GM_SLOT_SPLIT_ITEM,         // const GmSplit *; hears GmSplit..., notifies GM_SPLIT_NOTIFY_DONE
    GM_SLOT_SPLIT_GOLD,         // const GmSplit *; notifies GM_SPLIT_NOTIFY_DONE
    GM_SLOT_DEV_SOUND,          // these two: game masters
    GM_SLOT_DEV_TEXT,
    GM_SLOTS,
};

void GmBind(GmSlot slot, FrameProc proc);
FrameProc GmSlotGetProc(GmSlot slot);  // null: nobody has built it yet

void GmBindWindows();         // start-up: fills the slots, and logs those that stay empty
u32 GmCountUnboundWindows();  // with hooks

// One function a folder.
void ChatBindWindows();
void AgentTextBindWindows();
void CompassBindWindows();
void HudBindWindows();
void PanelsBindWindows();
void SkillBindWindows();
void SkillListBindWindows();
void AgentBindWindows();
void InvBindWindows();
void ItemBindWindows();
void HeroBindWindows();
void SocialBindWindows();
void MapBindWindows();
void WorldMapBindWindows();
void PartyBindWindows();
void PartySearchBindWindows();
void ObserveBindWindows();
void GuildBindWindows();
void VendorBindWindows();
void TemplatesBindWindows();
void PvpItemBindWindows();
void QuestBindWindows();
void AttributesBindWindows();
void FeatBindWindows();
void ScoreBindWindows();
void TournamentBindWindows();
void BookBindWindows();
void DevBindWindows();

// --- Calls into larger modules ----------------------------------------------------------------------

struct GmContextHooks {  // of what some windows keep from one map to the next
    void (*create)() = nullptr;
    void (*destroy)() = nullptr;
    void (*reset)() = nullptr;
};

enum GmAction : u32 {  // what the player does to a target when nothing else is said
    GM_ACTION_ATTACK,
    GM_ACTION_GO,  // there, or after him
    GM_ACTION_TALK,
    GM_ACTION_PICK_UP,
    GM_ACTION_TRADE,
    GM_ACTION_USE,
    GM_ACTION_NONE,
};

struct GmHooks {
    bool (*useSkill)(u32 agent, u32 slot) = nullptr;

    void (*skillListAttribute)(u32 agent,
                               u32 attrib) = nullptr;  // the groups of skill lists follow attributes
    void (*skillListHero)(const PartyHero & hero) = nullptr;
    void (*skillListSync)() = nullptr;
    void (*skillListClear)() = nullptr;

    GmAction (*getAction)(u32 agent) = nullptr;
    void (*act)(GmAction action, u32 agent, bool isSingleClick) = nullptr;

    bool (*equipItem)(u32 item, u32 agent) = nullptr;
    void (*moveItem)(u32 item, u32 quantity, u32 bag, u32 slot) = nullptr;

    void (*commanderAdd)(u32 hero) = nullptr;  // GmContext::heroCommanderSlot
    void (*commanderRemove)(u32 hero) = nullptr;
    void (*commanderSync)() = nullptr;

    void (*personFriend)(bool hasCome, const char16_t * friendName, const char16_t * character) = nullptr;
    void (*personGuildMember)(bool hasCome, const char16_t * member, const char16_t * character) = nullptr;
    void (*personTick)(f32 seconds) = nullptr;

    GmContextHooks tournament;  // in this order
    GmContextHooks guild;
    GmContextHooks help;
    GmContextHooks observe;
    GmContextHooks person;
};
GmHooks & GmHooksGet();

template <class R, class... Params, class... Args>
R GmCall(R (*hook)(Params...),
         Args &&... args) {  // nothing, or what stands for it, while nobody has built it
    return hook ? hook(static_cast<Args &&>(args)...) : R();
}

// --- What the view gives to its windows -------------------------------------------------------------

struct GmSetAgent {  // GM_SLOT_EFFECTS, COMMANDER
    static constexpr u32 ID = 70;
    u32 agent;
};
struct GmSkillBarSetAgent {
    static constexpr u32 ID = 71;
    u32 agent;
};
struct GmWeaponBarSelect {
    static constexpr u32 ID = 70;
    u32 set;  // 0 to 3
};
struct GmWeaponBarCycle {
    static constexpr u32 ID = 71;
    bool isForward;
};
struct GmStatusWait {  // the party waits for its leader, or no longer
    static constexpr u32 ID = 70;
    bool isWaiting;
};
struct GmCreditsShow {
    static constexpr u32 ID = 70;
    u32 chapter;
};
struct GmBookShow {
    static constexpr u32 ID = 70;
    u32 item;
    u32 sound;
};
struct GmScoreSummaryShow {
    static constexpr u32 ID = 70;
    const ScoreSummary * summary;
};
struct GmWorldMapShow {
    static constexpr u32 ID = 70;
    bool isOpen;
};
struct GmTournamentShow {
    static constexpr u32 ID = 70;
    u32 tournament;
};
struct GmPetIs {  // GM_SLOT_PET: whose window is it?
    static constexpr u32 ID = 70;
    u32 pet = 0;
};
struct GmUnlock {
    enum Kind : u32 {
        ITEM,
        HERO,
        SKILL,
        MISSION
    };
    Kind kind;
    u32 id;  // as its event tells
};
struct GmPartyText {  // over the leader of a party, in towns
    u32 player;
    u32 size;
    u32 color;
};

// Items.
struct GmUpgrade {
    u32 item;
    u32 component;  // what is put on it
    u32 present;    // what gives way
    u32 kind;
};
struct GmSalvage {
    u32 item;
    u32 components[3];
    u32 salvaged;  // these two as the player began it
    u32 tool;
};
struct GmSplit {
    u32 item;  // or 0: gold
    const CodedChar * title;
    const CodedChar * button;
};
constexpr u32 GM_SPLIT_NOTIFY_DONE =
    FRAME_NOTIFY_EX;      // param1: the number, param2: the item. The dialog goes by itself
struct GmSplitSetPlace {  // remembers where the player wants the part
    static constexpr u32 ID = 71;
    u32 bag;
    u32 slot;
};
struct GmSplitGetPlace {
    static constexpr u32 ID = 70;
    u32 bag = 0;
    u32 slot = 0;
};
struct GmInventoryAllBagsCame {  // the window with all bags was opened: only one of the two shows them
    static constexpr u32 ID = 70;
};
struct GmInventoryAllBagsWent {
    static constexpr u32 ID = 71;
};
struct GmInventoryOpenBag {
    static constexpr u32 ID = 72;
    u32 bag;
};
enum GmInventoryNotify : u32 {
    GM_INVENTORY_NOTIFY_BAG_ASKED = 7,
    GM_INVENTORY_NOTIFY_HAS_ALL_BAGS,  // Answer<bool>
    GM_INVENTORY_NOTIFY_WEAPON_SETS,
    GM_INVENTORY_NOTIFY_PVP_ITEMS,
};

// Trade and merchants.
struct GmTradeShow {  // it was asked for: as if the player pressed View
    static constexpr u32 ID = 70;
};
struct GmTradeIsBusy {
    static constexpr u32 ID = 71;
    bool answer = false;
};
struct GmTradeGetPartner {
    static constexpr u32 ID = 72;
    u32 player = 0;
};
enum GmTradeNotify : u32 {
    GM_TRADE_NOTIFY_DONE = FRAME_NOTIFY_EX,
    GM_TRADE_NOTIFY_OPENED,  // an offer that was asked for
};
struct GmVendorOffer {
    static constexpr u32 ID = 70;
    const ServiceOffer * offer;
};

// Parties. param1 of all notifications: a pointer to the named thing.
constexpr u32 GM_MISSIONS_NOTIFY_CHOSEN = FRAME_NOTIFY_EX;  // a const GmMissionChosen *
struct GmMissionChosen {
    u32 map;
    u32 foe;
};
struct GmPartyStart {
    static constexpr u32 ID = 71;
    GmMissionChosen mission;
};
struct GmPartyObserve {
    static constexpr u32 ID = 72;
    u32 party;
};
struct GmPartyMissionsOpen {  // the window to choose a mission in
    static constexpr u32 ID = 73;
    bool isOpen;
};
enum GmPartyNotify : u32 {
    GM_PARTY_NOTIFY_CLOSE = FRAME_NOTIFY_EX,  // Answer<bool>: true refuses
    GM_PARTY_NOTIFY_ANOTHER,                  // observers: a const GmPartyWindow *
    GM_PARTY_NOTIFY_MISSIONS,                 // a const MissionChoice *
};
struct GmPartyWindow {
    Rect2f beside;  // in the notifying window
    u32 party;
};

constexpr u32 GM_MAP_NOTIFY_DROP = FRAME_NOTIFY_EX;  // GM_SLOT_MAP. param1: a const Coord2f *, in the world
