// prapi.h - what the player has chosen, and where the windows stand.
//
// Preferences are read and written by their row in one of five tables (prconst.h). Each change is told to
// the interface at once, and written to where the preference lives within a few seconds: with the account
// or the character on the server, or in the local profile. Window positions may wait half a minute. While a
// recorded session is played back, nothing is written.
//
// Start-up calls PrefInit. After a login PrefResetServerPrefs takes back what belonged to the account
// before, then the new account's and later the character's records arrive (PrefLoad...Record).
//
// All of this belongs to the thread of the interactive event context.
#pragma once
#include "engine/frame/frame.h"

enum PrefEnum : u32 {
    PREF_ENUM_CHAR_SORT_ORDER,
    PREF_ENUM_MULTI_SAMPLE,
    PREF_ENUM_REFLECTIONS,
    PREF_ENUM_SHADER_QUALITY,
    PREF_ENUM_SHADOW_QUALITY,
    PREF_ENUM_TERRAIN_QUALITY,
    PREF_ENUM_UI_SCALE,
    PREF_ENUM_FPS_LIMIT,
};

enum PrefFlag : u32 {
    PREF_FLAG_TOURNAMENT_ACTIVE_CLOSED,  // these two: groups of parties in a tournament
    PREF_FLAG_TOURNAMENT_FINAL_CLOSED,
    PREF_FLAG_CENSOR_ALL = 2,  // with the next: the level of the chat's censor
    PREF_FLAG_CENSOR_NONE = 3,
    PREF_FLAG_HIDE_CHAT_ALLIANCE = 4,
    PREF_FLAG_HIDE_CHAT_LOCAL = 6,
    PREF_FLAG_HIDE_CHAT_GUILD = 7,
    PREF_FLAG_HIDE_CHAT_ALL = 8,
    PREF_FLAG_HIDE_CHAT_TEAM = 9,
    PREF_FLAG_HIDE_CHAT_TRADE = 10,
    PREF_FLAG_DECK_SHOWS_ATTRIBUTES = 11,  // these two: where skills are chosen
    PREF_FLAG_DECK_SHOWS_LIST = 12,        // in place of the bar in words
    PREF_FLAG_WEAPON_SET1 = 13,            // to 4: it is shown
    PREF_FLAG_FLOATER_SKILL_NAMES = 17,    // above who uses one
    PREF_FLAG_SHOW_RATING = 18,            // of the age that the game is for, where that is the law
    PREF_FLAG_LANGUAGE_AUDIO_MATCH_TEXT = 19,
    PREF_FLAG_AUTO_HIDE_UI = 20,
    PREF_FLAG_MOUSE_ACTION = 21,  // a click on a foe attacks him
    PREF_FLAG_MOUSE_INVERT_VERTICAL = 22,
    PREF_FLAG_MOUSE_WALK = 23,
    PREF_FLAG_OBSERVE_DIRECTOR = 24,  // the camera chooses what observers see
    PREF_FLAG_OBSERVE_HIDES_UI = 25,
    PREF_FLAG_OBSERVE_AUTO = 26,     // the next match is watched by itself
    PREF_FLAG_OBSERVE_CLOSED0 = 27,  // to 8: a group of matches
    PREF_FLAG_OBSERVE_PARTY = 36,    // observers see the parties
    PREF_FLAG_OFFER_CONCISE_SKILLS = 37,
    PREF_FLAG_PARTY_SEARCH_CLOSED0 = 38,  // to 4: a category of listings
    PREF_FLAG_PARTY_SEARCH_ALL_LANGUAGES = 43,
    PREF_FLAG_POST_PROCESS = 44,
    PREF_FLAG_EMAIL_ADDRESS = 45,
    PREF_FLAG_WINDOWED = 46,
    PREF_FLAG_FIRST_CHAT = 47,      // the player has not written anything yet
    PREF_FLAG_OPEN_FIRST_BAG = 48,  // with the first thing that is picked up
    PREF_FLAG_POINTS_TO_SPEND = 49,
    PREF_FLAG_CONCISE_SKILLS = 50,
    PREF_FLAG_NO_EFFECT_TIPS = 51,
    PREF_FLAG_NO_SKILL_BAR_TIPS = 52,
    PREF_FLAG_SOUND_EAX = 54,
    PREF_FLAG_SOUND_GLOBAL_FOCUS = 55,
    PREF_FLAG_SOUND_HARDWARE_3D = 56,
    PREF_FLAG_AUTO_TARGET_COMBAT = 57,  // who uses a skill without a target gets one
    PREF_FLAG_AUTO_TARGET_PEACE = 58,
    PREF_FLAG_TARGET_HIGHLIGHT = 59,
    PREF_FLAG_TARGET_TAGS_STAY = 60,  // also from far away
    PREF_FLAG_VENDOR_BAG0 = 61,       // to 3: merchants show what is in it
    PREF_FLAG_VERTICAL_SYNC = 65,
    PREF_FLAG_WALK_DOUBLE_TAP = 66,  // runs on by itself
    PREF_FLAG_WARN_ON_URL_LAUNCH_GENERIC = 67,
    PREF_FLAG_WARN_ON_URL_LAUNCH_WIKI = 68,
    PREF_FLAG_ESCAPE_KEEPS_WINDOWS = 69,
    PREF_FLAG_WORLD_MAP_LOCAL = 70,  // shows the player's own map where the world's has no room for it
    PREF_FLAG_MARKETPLACE_DELIST_WARNING = 71,
    PREF_FLAG_MARKETPLACE_OVERDRAFT_WARNING = 72,
    PREF_FLAG_SEALED_C0 = 73,  // to C4
    PREF_FLAG_SOUND_OPTIMIZE_STEREO = 78,
    PREF_FLAG_VENDOR_BAG4 = 79,
    PREF_FLAG_PORTAL_AUTH = 80,
    PREF_FLAG_DISABLE_PORTAL = 81,
    PREF_FLAG_PLAYER_RESOLUTION = 82,
    PREF_FLAG_WINDOWED_FULLSCREEN = 83,
    PREF_FLAG_NO_LOD = 84,
    PREF_FLAG_IGNORE_STRANGERS = 85,  // whispers of who is no friend
    PREF_FLAG_CHAT_TIMES = 86,
    PREF_FLAG_BAGS_COLLAPSED = 87,
    PREF_FLAG_BAGS_RARITY = 88,
    PREF_FLAG_PLATES_OF_OTHERS = 89,
    PREF_FLAG_PLATES_OF_TARGETS = 90,
    PREF_FLAG_CAMERA_STAYS = 91,  // it turns by the player's hand alone
    PREF_FLAG_COMPASS_LOCKED = 92,
};

enum PrefString : u32 {
    PREF_STRING_EMAIL,
    PREF_STRING_SLOT_ORDER,
    PREF_STRING_SECURITY_CHARACTER_NAME,
};
constexpr u32 PREF_STRING_CHARS = 256;  // with the terminator

enum PrefValue : u32 {
    PREF_VALUE_AUTO_TOURN_PARTY_SORT,
    PREF_VALUE_CHAT_STATE,
    PREF_VALUE_CHAT_TAB,
    PREF_VALUE_DISTRICT_LANGUAGE,
    PREF_VALUE_DISTRICT_LANGUAGE_2,
    PREF_VALUE_DISTRICT_OWN_LANGUAGE,
    PREF_VALUE_DISTRICT_OWN_LANGUAGE_2,
    PREF_VALUE_FLOATER_SCALE,
    PREF_VALUE_FULLSCREEN_GAMMA,
    PREF_VALUE_INVENTORY_BAG,
    PREF_VALUE_LANGUAGE,
    PREF_VALUE_LANGUAGE_AUDIO,
    PREF_VALUE_LAST_DEVICE,
    PREF_VALUE_REFRESH,
    PREF_VALUE_SCREEN_SIZE_X,
    PREF_VALUE_SCREEN_SIZE_Y,
    PREF_VALUE_SKILL_LIST_FILTER_RARITY,
    PREF_VALUE_SKILL_LIST_SORT_METHOD,
    PREF_VALUE_SKILL_LIST_VIEW_MODE,
    PREF_VALUE_SOUND_QUALITY,
    PREF_VALUE_STORAGE_BAG_PAGE,
    PREF_VALUE_TERRITORY,
    PREF_VALUE_TEXTURE_LOD,
    PREF_VALUE_TEX_FILTER_MODE,
    PREF_VALUE_VOL_BACKGROUND,
    PREF_VALUE_VOL_DIALOG,
    PREF_VALUE_VOL_EFFECT,
    PREF_VALUE_VOL_MUSIC,
    PREF_VALUE_VOL_UI,
    PREF_VALUE_VOTE,
    PREF_VALUE_WINDOW_POS_X,
    PREF_VALUE_WINDOW_POS_Y,
    PREF_VALUE_WINDOW_SIZE_X,
    PREF_VALUE_WINDOW_SIZE_Y,
    PREF_VALUE_SEALED_SEED,
    PREF_VALUE_SEALED_COUNT,
    PREF_VALUE_CAMERA_FOV,
    PREF_VALUE_CAMERA_ROTATION_SPEED,
    PREF_VALUE_SCREEN_BORDERLESS,
    PREF_VALUE_VOL_MASTER,
    PREF_VALUE_CLOCK_MODE,
};

// Where a window stands, and whether it is shown. PREF_WINDOWS: nothing remembers it.
enum : u32 {
    // The parts of the display
    PREF_WINDOW_SPEECH = 0,
    PREF_WINDOW_SPEECH_MINOR = 1,
    PREF_WINDOW_BLURB = 2,
    PREF_WINDOW_BUNDLE = 3,
    PREF_WINDOW_CHAT = 4,
    PREF_WINDOW_OBSERVE_CHAT = 5,
    PREF_WINDOW_CLOCK = 6,
    PREF_WINDOW_COMPASS = 7,
    PREF_WINDOW_DAMAGE_MONITOR = 8,
    PREF_WINDOW_OBSERVE_DAMAGE_MONITOR = 9,
    PREF_WINDOW_DISTRICT = 10,
    PREF_WINDOW_DOWNLOADS = 11,
    PREF_WINDOW_EFFECTS = 12,
    PREF_WINDOW_HINTS = 13,
    PREF_WINDOW_MISSION_PROGRESS = 14,
    PREF_WINDOW_MISSION_STATUS = 15,
    PREF_WINDOW_OBSERVE_MISSION_STATUS = 16,
    PREF_WINDOW_NOTICES = 17,
    PREF_WINDOW_OBSERVE_AUTO = 18,
    PREF_WINDOW_OBSERVED_PARTIES = 19,
    PREF_WINDOW_SKILL_BAR = 20,
    PREF_WINDOW_SKILL_MONITOR = 21,
    PREF_WINDOW_OBSERVE_SKILL_MONITOR = 22,
    PREF_WINDOW_SKILL_UPKEEP = 23,
    PREF_WINDOW_SKILL_WARMUP = 24,
    PREF_WINDOW_OBSERVE_SKILL_WARMUP = 25,
    PREF_WINDOW_START_MENU = 26,
    PREF_WINDOW_OBSERVE_START_MENU = 27,
    PREF_WINDOW_ENERGY = 28,
    PREF_WINDOW_LEVEL_PROGRESS = 29,
    PREF_WINDOW_HEALTH = 30,
    PREF_WINDOW_TARGET = 31,
    PREF_WINDOW_OBSERVE_TARGET = 32,
    PREF_WINDOW_TRADE_BUTTON = 33,
    PREF_WINDOW_WEAPON_BAR = 34,
    // The icons that may lie outside the start menu
    PREF_WINDOW_ICON_ALL_BAGS = 35,
    PREF_WINDOW_ICON_ATTRIBUTES = 36,
    PREF_WINDOW_ICON_SKILLS = 37,
    PREF_WINDOW_ICON_LOG_OUT = 38,
    PREF_WINDOW_ICON_FRIENDS = 39,
    PREF_WINDOW_ICON_GUILD = 40,
    PREF_WINDOW_ICON_HELP = 41,
    PREF_WINDOW_ICON_INVENTORY = 42,
    PREF_WINDOW_ICON_WORLD_MAP = 43,
    PREF_WINDOW_ICON_MAP = 44,
    PREF_WINDOW_ICON_OBSERVE = 45,
    PREF_WINDOW_ICON_OPTIONS = 46,
    PREF_WINDOW_ICON_PARTY = 47,
    PREF_WINDOW_UNUSED_48 = 48,
    PREF_WINDOW_ICON_QUESTS = 49,
    PREF_WINDOW_ICON_SCORES = 50,
    // What opens and closes
    PREF_WINDOW_COMMANDER0 = 51,
    PREF_WINDOW_COMMANDER1 = 52,
    PREF_WINDOW_COMMANDER2 = 53,
    PREF_WINDOW_ATTRIBUTES = 54,
    PREF_WINDOW_TOURNAMENT = 55,
    PREF_WINDOW_DECK_BUILDER = 56,
    PREF_WINDOW_DYE = 57,
    PREF_WINDOW_FRIENDS = 58,
    PREF_WINDOW_GUILD = 59,
    PREF_WINDOW_STYLIST = 60,
    PREF_WINDOW_HELP = 61,
    PREF_WINDOW_INVENTORY = 62,
    PREF_WINDOW_STORAGE = 63,
    PREF_WINDOW_ALL_BAGS = 64,
    PREF_WINDOW_EXTRA_BAG = 65,
    PREF_WINDOW_MAP = 66,
    PREF_WINDOW_UNUSED_67 = 67,
    PREF_WINDOW_OBSERVE = 68,
    PREF_WINDOW_OPTIONS = 69,
    PREF_WINDOW_OPTIONS_PREGAME = 70,
    PREF_WINDOW_BATTLE = 71,
    PREF_WINDOW_PARTY = 72,
    PREF_WINDOW_PARTY_SEARCH = 73,
    PREF_WINDOW_PET_PLAYER = 74,
    PREF_WINDOW_PET_HERO0 = 75,
    PREF_WINDOW_PET_HERO1 = 76,
    PREF_WINDOW_PET_HERO2 = 77,
    PREF_WINDOW_PVP_ITEMS = 78,
    PREF_WINDOW_QUESTS = 79,
    PREF_WINDOW_SALVAGE = 80,
    PREF_WINDOW_SCORES = 81,
    PREF_WINDOW_UNUSED_82 = 82,
    PREF_WINDOW_MISSIONS = 83,
    PREF_WINDOW_TOME = 84,
    PREF_WINDOW_TEMPLATE_LOAD = 85,
    PREF_WINDOW_UNUSED_86 = 86,
    PREF_WINDOW_TEMPLATE_MANAGE = 87,
    PREF_WINDOW_TEMPLATE_SAVE_EQUIP = 88,
    PREF_WINDOW_TEMPLATE_SAVE_SKILL = 89,
    PREF_WINDOW_TRADE = 90,
    PREF_WINDOW_UPGRADE = 91,
    PREF_WINDOW_TALK = 92,
    PREF_WINDOW_MINIONS = 93,
    PREF_WINDOW_COMMANDER3 = 94,
    PREF_WINDOW_COMMANDER4 = 95,
    PREF_WINDOW_COMMANDER5 = 96,
    PREF_WINDOW_COMMANDER6 = 97,
    PREF_WINDOW_PET_HERO3 = 98,
    PREF_WINDOW_PET_HERO4 = 99,
    PREF_WINDOW_PET_HERO5 = 100,
    PREF_WINDOW_PET_HERO6 = 101,
    PREF_WINDOWS,
};

void PrefInit();
void PrefFlushNow();  // before the program, an account or a character goes: writes what still waits

// --- Choices. Each change is broadcast to the frames.

struct PrefChange {
    u32 pref;
    uptr value;
};
struct PrefMsgEnum : PrefChange {  // the option's index
    static constexpr u32 ID = 0x1000013E;
};
struct PrefMsgFlag : PrefChange {
    static constexpr u32 ID = 0x1000013F;
};
struct PrefMsgValue : PrefChange {
    static constexpr u32 ID = 0x10000140;
};
struct PrefMsgWindow : PrefChange {  // a const PrefWindow *
    static constexpr u32 ID = 0x10000141;
};

i32 PrefGetEnum(u32 pref);
void PrefSetEnum(u32 pref, i32 option);  // the first option when there is no such one
u32 PrefGetFlag(u32 pref);
void PrefSetFlag(u32 pref, u32 value);  // only a change between zero and the rest is one

const char16_t * PrefGetString(u32 pref);
void PrefSetString(u32 pref, const char16_t * text);
u32 PrefGetValue(u32 pref);
void PrefSetValue(u32 pref, u32 value);

u32 PrefGetChatFilter();  // how much the chat is censored: 0 to 2, or 3 where the territory decides
void PrefSetChatFilter(u32 level);

const u32 * PrefGetKeyMap();  // OS_KEYS of them
void PrefSetKeyMap(u32 count, const u32 * keyMap);

// --- Windows

constexpr u32 PREF_WINDOW_SHOWN = 1;
constexpr u32 PREF_WINDOW_DEFAULT = 2;  // where the interface puts it; the rectangle says nothing
constexpr u32 PREF_WINDOW_LEFT = 4;     // the edges that the rectangle counts from
constexpr u32 PREF_WINDOW_TOP = 8;
constexpr u32 PREF_WINDOW_RIGHT = 0x10;
constexpr u32 PREF_WINDOW_BOTTOM = 0x20;

struct PrefWindow {
    u32 flags;
    f32 x1;
    f32 y1;
    f32 x2;
    f32 y2;
};

void PrefGetWindow(u32 pref, PrefWindow * window);
bool PrefGetWindowVisible(u32 pref);
bool PrefIsWindowDefault(u32 pref);
void PrefSetWindow(u32 pref, const PrefWindow & window);
void PrefSetWindowVisible(u32 pref, bool isShown);
void PrefResetWindow(u32 pref);

// Between a frame's own words for its place and the record.
void PrefWindowFromPlacement(u32 pref, const FramePlacement & placement, PrefWindow * window);
void PrefWindowToPlacement(const PrefWindow & window, FramePlacement * placement);

// --- Records of the servers

void PrefResetServerPrefs();
void PrefLoadAccountRecord(u32 bytes, const void * data);
void PrefForgetCharacter();  // another one plays from now on
void PrefLoadCharacterRecord(u32 bytes, const void * data);

// --- What this machine can draw well

struct PrefGraphics {
    u32 hasBestEffects;
    u32 postProcess;
    u32 reflections;
    u32 shadowQuality;
    u32 terrainQuality;
    u32 textureLod;
};
void PrefDetectGraphicsDefaults(bool fromDevice, PrefGraphics * graphics);  // else from the adapter
