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

enum PrefFlag : u32 {          // the named ones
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
    PREF_FLAG_OBSERVE_PARTY = 36,     // ... and they see the parties
    PREF_FLAG_OFFER_CONCISE_SKILLS = 37,
    PREF_FLAG_POST_PROCESS = 44,
    PREF_FLAG_EMAIL_ADDRESS = 45,
    PREF_FLAG_WINDOWED = 46,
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
