// prlist.h - the list of all preferences.
//
// Each row defines the name of a preference, such as PREF_FLAG_CHAT_TIMES, and its properties (prconst.h). Server
// records identify it by its id, the local profile by its name there. The meaning of an id or a name never changes,
// and the row of an unused id stays as UNUSED. New preferences are added at the end of their kind, with the next free
// id.
//
// A preference is stored with the account (ACCT) or the character (CHAR) on the server, or in the local profile
// (LOCAL). KEEP as default: the value depends on the machine, or on the first entry of its value map.
#pragma once
#include "host/types.h"

// clang-format off

// Flags. Columns: name, id, location, default; local flags: name in the profile
#define PREF_FLAG_ROWS(ROW)                                                                                    \
    ROW(TOURNAMENT_ACTIVE_CLOSED,      72,  ACCT,  0)  /* collapsed groups in the tournament window */         \
    ROW(TOURNAMENT_FINAL_CLOSED,       73,  ACCT,  0)                                                          \
    ROW(CENSOR_ALL,                    17,  ACCT,  0)  /* with CENSOR_NONE: level of the profanity filter */   \
    ROW(CENSOR_NONE,                   16,  ACCT,  0)                                                          \
    ROW(HIDE_CHAT_ALLIANCE,            31,  ACCT,  0)                                                          \
    ROW(UNUSED_35,                     35,  ACCT,  0)                                                          \
    ROW(HIDE_CHAT_LOCAL,               18,  ACCT,  0)                                                          \
    ROW(HIDE_CHAT_GUILD,               19,  ACCT,  0)                                                          \
    ROW(HIDE_CHAT_ALL,                 20,  ACCT,  0)                                                          \
    ROW(HIDE_CHAT_TEAM,                21,  ACCT,  0)                                                          \
    ROW(HIDE_CHAT_TRADE,               22,  ACCT,  0)                                                          \
    ROW(DECK_SHOWS_ATTRIBUTES,         36,  CHAR,  1)  /* in the deck builder */                               \
    ROW(DECK_SHOWS_LIST,               58,  CHAR,  1)  /* list view instead of the skill bar with texts */     \
    ROW(WEAPON_SET1,                   10,  CHAR,  1)  /* the weapon set is shown */                           \
    ROW(WEAPON_SET2,                   11,  CHAR,  1)                                                          \
    ROW(WEAPON_SET3,                   12,  CHAR,  1)                                                          \
    ROW(WEAPON_SET4,                   13,  CHAR,  1)                                                          \
    ROW(FLOATER_SKILL_NAMES,           48,  ACCT,  0)  /* floating above the agent that uses the skill */      \
    ROW(SHOW_RATING,                   76,  ACCT,  1)  /* age rating, where the law requires it */             \
    ROW(LANGUAGE_AUDIO_MATCH_TEXT,     49,  LOCAL, 1,    u"LanguageAudioMatchText")                            \
    ROW(AUTO_HIDE_UI,                  40,  LOCAL, KEEP, u"AutoHideUi")                                        \
    ROW(MOUSE_ACTION,                  9,   ACCT,  1)  /* clicking a foe attacks it */                         \
    ROW(MOUSE_INVERT_VERTICAL,         5,   ACCT,  0)                                                          \
    ROW(MOUSE_WALK,                    3,   ACCT,  1)                                                          \
    ROW(OBSERVE_DIRECTOR,              47,  ACCT,  1)  /* the camera selects what observers see */             \
    ROW(OBSERVE_HIDES_UI,              38,  ACCT,  0)                                                          \
    ROW(OBSERVE_AUTO,                  37,  ACCT,  0)  /* observe the next match automatically */              \
    ROW(OBSERVE_CLOSED0,               63,  ACCT,  0)  /* collapsed groups of matches */                       \
    ROW(OBSERVE_CLOSED1,               64,  ACCT,  0)                                                          \
    ROW(OBSERVE_CLOSED2,               65,  ACCT,  0)                                                          \
    ROW(OBSERVE_CLOSED3,               66,  ACCT,  0)                                                          \
    ROW(OBSERVE_CLOSED4,               67,  ACCT,  0)                                                          \
    ROW(OBSERVE_CLOSED5,               68,  ACCT,  0)                                                          \
    ROW(OBSERVE_CLOSED6,               69,  ACCT,  0)                                                          \
    ROW(OBSERVE_CLOSED7,               70,  ACCT,  0)                                                          \
    ROW(OBSERVE_CLOSED8,               71,  ACCT,  0)                                                          \
    ROW(OBSERVE_PARTY,                 30,  ACCT,  0)  /* observers see the parties */                         \
    ROW(OFFER_CONCISE_SKILLS,          79,  ACCT,  0)                                                          \
    ROW(PARTY_SEARCH_CLOSED4,          53,  ACCT,  0)  /* collapsed categories of listings */                  \
    ROW(PARTY_SEARCH_CLOSED0,          54,  ACCT,  0)                                                          \
    ROW(PARTY_SEARCH_CLOSED1,          55,  ACCT,  0)                                                          \
    ROW(PARTY_SEARCH_CLOSED2,          56,  ACCT,  0)                                                          \
    ROW(PARTY_SEARCH_CLOSED3,          57,  ACCT,  0)                                                          \
    ROW(PARTY_SEARCH_ALL_LANGUAGES,    52,  ACCT,  0)                                                          \
    ROW(POST_PROCESS,                  1,   LOCAL, KEEP, u"PostProcess")                                       \
    ROW(EMAIL_ADDRESS,                 15,  LOCAL, 1,    u"EmailAddress")                                      \
    ROW(WINDOWED,                      2,   LOCAL, 1,    u"Windowed")                                          \
    ROW(FIRST_CHAT,                    4,   ACCT,  1)  /* the player has never used the chat */                \
    ROW(OPEN_FIRST_BAG,                6,   CHAR,  1)  /* when the first item is picked up */                  \
    ROW(POINTS_TO_SPEND,               7,   CHAR,  0)                                                          \
    ROW(CONCISE_SKILLS,                77,  ACCT,  1)                                                          \
    ROW(NO_EFFECT_TIPS,                43,  ACCT,  0)                                                          \
    ROW(NO_SKILL_BAR_TIPS,             42,  ACCT,  0)                                                          \
    ROW(UNUSED_50,                     50,  ACCT,  0)                                                          \
    ROW(SOUND_EAX,                     34,  LOCAL, 0,    u"SoundEax")                                          \
    ROW(SOUND_GLOBAL_FOCUS,            39,  LOCAL, 0,    u"SoundGlobalFocus")                                  \
    ROW(SOUND_HARDWARE_3D,             33,  LOCAL, 0,    u"SoundHardware3d")                                   \
    ROW(AUTO_TARGET_COMBAT,            60,  ACCT,  1)  /* skills without a target select one */                \
    ROW(AUTO_TARGET_PEACE,             75,  ACCT,  1)                                                          \
    ROW(TARGET_HIGHLIGHT,              14,  ACCT,  1)                                                          \
    ROW(TARGET_TAGS_STAY,              78,  ACCT,  0)  /* visible at any distance */                           \
    ROW(VENDOR_BAG0,                   25,  ACCT,  1)  /* merchants list the items of this bag */              \
    ROW(VENDOR_BAG1,                   26,  ACCT,  1)                                                          \
    ROW(VENDOR_BAG2,                   27,  ACCT,  1)                                                          \
    ROW(VENDOR_BAG3,                   28,  ACCT,  1)                                                          \
    ROW(VERTICAL_SYNC,                 29,  LOCAL, 1,    u"VerticalSync")                                      \
    ROW(WALK_DOUBLE_TAP,               8,   ACCT,  0)  /* a double tap starts automatic running */             \
    ROW(WARN_ON_URL_LAUNCH_GENERIC,    61,  LOCAL, 1,    u"WarnOnUrlLaunchGeneric")                            \
    ROW(WARN_ON_URL_LAUNCH_WIKI,       62,  LOCAL, 1,    u"WarnOnUrlLaunchWiki")                               \
    ROW(ESCAPE_KEEPS_WINDOWS,          41,  ACCT,  0)                                                          \
    ROW(WORLD_MAP_LOCAL,               74,  ACCT,  1)  /* opens with the local map if there is one */          \
    ROW(MARKETPLACE_DELIST_WARNING,    80,  LOCAL, 1,    u"MarketplaceDelistWarning")                          \
    ROW(MARKETPLACE_OVERDRAFT_WARNING, 81,  LOCAL, 1,    u"MarketplaceOverdraftWarning")                       \
    ROW(SEALED_C0,                     82,  LOCAL, 1,    u"SealedC0")  /* of a sealed deck */                  \
    ROW(SEALED_C1,                     83,  LOCAL, 1,    u"SealedC1")                                          \
    ROW(SEALED_C2,                     84,  LOCAL, 1,    u"SealedC2")                                          \
    ROW(SEALED_C3,                     85,  LOCAL, 1,    u"SealedC3")                                          \
    ROW(SEALED_C4,                     86,  LOCAL, 1,    u"SealedC4")                                          \
    ROW(SOUND_OPTIMIZE_STEREO,         87,  LOCAL, 0,    u"SoundOptimizeStereo")                               \
    ROW(VENDOR_BAG4,                   88,  ACCT,  1)                                                          \
    ROW(PORTAL_AUTH,                   89,  LOCAL, KEEP, u"PortalAuth")                                        \
    ROW(DISABLE_PORTAL,                90,  LOCAL, KEEP, u"DisablePortal")                                     \
    ROW(PLAYER_RESOLUTION,             91,  LOCAL, 0,    u"PlayerResolution")                                  \
    ROW(WINDOWED_FULLSCREEN,           92,  LOCAL, 0,    u"WindowedFullscreen")                                \
    ROW(NO_LOD,                        93,  LOCAL, 0,    u"NoLod")                                             \
    ROW(IGNORE_STRANGERS,              94,  ACCT,  0)  /* whispers from players who are not friends */         \
    ROW(CHAT_TIMES,                    95,  ACCT,  0)                                                          \
    ROW(BAGS_COLLAPSED,                96,  ACCT,  0)                                                          \
    ROW(BAGS_RARITY,                   97,  ACCT,  0)                                                          \
    ROW(PLATES_OF_OTHERS,              98,  ACCT,  0)                                                          \
    ROW(PLATES_OF_TARGETS,             99,  ACCT,  0)                                                          \
    ROW(CAMERA_MANUAL_ONLY,            100, ACCT,  0)  /* the camera never turns automatically */              \
    ROW(COMPASS_LOCKED,                101, ACCT,  0)

// Enumerations. Columns: name, id, location, default (index of the option), name in the profile, first option, number
// of options
#define PREF_ENUM_ROWS(ROW)                                        \
    ROW(CHAR_SORT_ORDER, 7, LOCAL, 0,    u"CharSortOrder",  0,  3) \
    ROW(MULTI_SAMPLE,    3, LOCAL, 0,    u"MultiSample",    0,  5) \
    ROW(REFLECTIONS,     0, LOCAL, KEEP, u"Reflections",    0,  4) \
    ROW(SHADER_QUALITY,  6, LOCAL, 3,    u"ShaderQuality",  0,  4) \
    ROW(SHADOW_QUALITY,  2, LOCAL, KEEP, u"ShadowQuality",  0,  5) \
    ROW(TERRAIN_QUALITY, 1, LOCAL, KEEP, u"TerrainQuality", 0,  5) \
    ROW(UI_SCALE,        5, LOCAL, 1,    u"UiScale",        -1, 4) \
    ROW(FPS_LIMIT,       8, LOCAL, 0,    u"FpsLimit",       0,  4)

// Values. Columns: name, id, location, default; name in the profile, range, PREF_VALUE_...
#define PREF_VALUE_ROWS(ROW)                                                                          \
    ROW(AUTO_TOURN_PARTY_SORT,    27, ACCT,  KEEP,  nullptr,                ANY,             MAPPED)  \
    ROW(CHAT_STATE,               16, LOCAL, 0,     u"ChatState")                                     \
    ROW(CHAT_TAB,                 14, LOCAL, 0,     u"ChatTab")                                       \
    ROW(DISTRICT_LANGUAGE,        29, ACCT,  18)                                                      \
    ROW(DISTRICT_TERRITORY,      30, ACCT,  7)                                                       \
    ROW(DISTRICT_OWN_LANGUAGE,    31, ACCT,  18)                                                      \
    ROW(DISTRICT_OWN_TERRITORY,  32, ACCT,  7)                                                       \
    ROW(FLOATER_SCALE,            21, LOCAL, 50,    u"FloaterScale",        {0, 100},        CHECKED) \
    ROW(FULLSCREEN_GAMMA,         15, LOCAL, 0,     u"FullscreenGamma",     {0, 229376})              \
    ROW(INVENTORY_BAG,            12, LOCAL, 1,     u"InventoryBag",        {0, 5},          CHECKED) \
    ROW(LANGUAGE,                 0,  LOCAL, USERS, u"Language",            TEXT_LANGUAGES,  CHECKED) \
    ROW(LANGUAGE_AUDIO,           20, LOCAL, USERS, u"LanguageAudio",       AUDIO_LANGUAGES, CHECKED) \
    ROW(LAST_DEVICE,              13, LOCAL, KEEP,  u"LastDevice",          {0, 65535},      CHECKED) \
    ROW(REFRESH,                  1,  LOCAL, 0,     u"Refresh")             /* Hz; 0: the desktop's */   \
    ROW(SCREEN_SIZE_X,            2,  LOCAL, 0,     u"ScreenSizeX")         /* 0: the desktop's */    \
    ROW(SCREEN_SIZE_Y,            3,  LOCAL, 0,     u"ScreenSizeY")                                   \
    ROW(SKILL_LIST_FILTER_RARITY, 24, ACCT,  KEEP,  nullptr,                ANY,             MAPPED)  \
    ROW(SKILL_LIST_SORT_METHOD,   25, ACCT,  KEEP,  nullptr,                ANY,             MAPPED)  \
    ROW(SKILL_LIST_VIEW_MODE,     26, ACCT,  KEEP,  nullptr,                ANY,             MAPPED)  \
    ROW(SOUND_QUALITY,            17, LOCAL, 2,     u"SoundQuality",        {0, 4},          CHECKED) \
    ROW(STORAGE_BAG_PAGE,         23, LOCAL, KEEP,  u"StorageBagPage",      {0, 14})                  \
    ROW(TERRITORY,                22, LOCAL, KEEP,  u"Territory",           {0, 6})                   \
    ROW(TEXTURE_LOD,              4,  LOCAL, KEEP,  u"TextureLod",          {0, 2})                   \
    ROW(TEX_FILTER_MODE,          28, LOCAL, 0,     u"TexFilterMode")                                 \
    ROW(VOL_BACKGROUND,           9,  LOCAL, 75,    u"VolBackground",       {0, 100},        CHECKED) \
    ROW(VOL_DIALOG,               18, LOCAL, 75,    u"VolDialog",           {0, 100},        CHECKED) \
    ROW(VOL_EFFECT,               10, LOCAL, 75,    u"VolEffect",           {0, 100},        CHECKED) \
    ROW(VOL_MUSIC,                11, LOCAL, 75,    u"VolMusic",            {0, 100},        CHECKED) \
    ROW(VOL_UI,                   19, LOCAL, 75,    u"VolUi",               {0, 100},        CHECKED) \
    ROW(VOTE,                     33, ACCT,  0)                                                       \
    ROW(WINDOW_POS_X,             5,  LOCAL, 0,     u"WindowPosX",          {0, INT32_MAX})           \
    ROW(WINDOW_POS_Y,             6,  LOCAL, 0,     u"WindowPosY",          {0, INT32_MAX})           \
    ROW(WINDOW_SIZE_X,            7,  LOCAL, 1024,  u"WindowSizeX",         {20, MAX})                \
    ROW(WINDOW_SIZE_Y,            8,  LOCAL, 768,   u"WindowSizeY",         {20, MAX})                \
    ROW(SEALED_SEED,              34, LOCAL, 0,     u"SealedSeed")                                    \
    ROW(SEALED_COUNT,             35, LOCAL, 0,     u"SealedCount")                                   \
    ROW(CAMERA_FOV,               36, LOCAL, 75,    u"CameraFov",           {50, 100})                \
    ROW(CAMERA_ROTATION_SPEED,    37, LOCAL, 100,   u"CameraRotationSpeed", {25, 175})                \
    ROW(SCREEN_BORDERLESS,        38, LOCAL, 2,     u"ScreenBorderless")                              \
    ROW(VOL_MASTER,               39, LOCAL, 100,   u"VolMaster",           ANY,             CHECKED) \
    ROW(CLOCK_MODE,               40, ACCT,  0,     nullptr,                {0, 2},          CHECKED)

// Texts, empty by default. Columns: name, id, location, name in the profile, case-sensitive
#define PREF_STRING_ROWS(ROW)                                               \
    ROW(EMAIL,                   0, LOCAL, u"Email",                 false) \
    ROW(SLOT_ORDER,              1, ACCT,  nullptr,                  true)  \
    ROW(SECURITY_CHARACTER_NAME, 2, LOCAL, u"SecurityCharacterName", true)

// Window placements. Columns: name, id, location, default visibility
#define PREF_WINDOW_ROWS(ROW)                       \
    ROW(SPEECH,                 49,  ACCT,  SHOWN)  \
    ROW(REMARKS,                50,  ACCT,  SHOWN)  \
    ROW(BLURB,                  55,  ACCT,  SHOWN)  \
    ROW(BUNDLE,                 44,  ACCT,  SHOWN)  \
    ROW(CHAT,                   3,   ACCT,  SHOWN)  \
    ROW(OBSERVE_CHAT,           58,  ACCT,  SHOWN)  \
    ROW(CLOCK,                  103, ACCT,  SHOWN)  \
    ROW(COMPASS,                0,   ACCT,  SHOWN)  \
    ROW(DAMAGE_MONITOR,         77,  ACCT,  SHOWN)  \
    ROW(OBSERVE_DAMAGE_MONITOR, 78,  ACCT,  SHOWN)  \
    ROW(DISTRICT,               7,   ACCT,  SHOWN)  \
    ROW(DOWNLOADS,              82,  ACCT,  SHOWN)  \
    ROW(EFFECTS,                5,   ACCT,  SHOWN)  \
    ROW(HINTS,                  48,  ACCT,  SHOWN)  \
    ROW(MISSION_PROGRESS,       56,  ACCT,  SHOWN)  \
    ROW(MISSION_STATUS,         76,  ACCT,  SHOWN)  \
    ROW(OBSERVE_MISSION_STATUS, 54,  ACCT,  SHOWN)  \
    ROW(NOTICES,                53,  ACCT,  SHOWN)  \
    ROW(OBSERVE_AUTO,           57,  ACCT,  SHOWN)  \
    ROW(OBSERVED_PARTIES,       59,  ACCT,  SHOWN)  \
    ROW(SKILL_BAR,              10,  ACCT,  SHOWN)  \
    ROW(SKILL_MONITOR,          6,   ACCT,  SHOWN)  \
    ROW(OBSERVE_SKILL_MONITOR,  60,  ACCT,  SHOWN)  \
    ROW(SKILL_UPKEEP,           4,   ACCT,  SHOWN)  \
    ROW(SKILL_WARMUP,           45,  ACCT,  SHOWN)  \
    ROW(OBSERVE_SKILL_WARMUP,   61,  ACCT,  SHOWN)  \
    ROW(START_MENU,             29,  ACCT,  SHOWN)  \
    ROW(OBSERVE_START_MENU,     62,  ACCT,  SHOWN)  \
    ROW(ENERGY,                 11,  ACCT,  SHOWN)  \
    ROW(LEVEL_PROGRESS,         13,  ACCT,  SHOWN)  \
    ROW(HEALTH,                 12,  ACCT,  SHOWN)  \
    ROW(TARGET,                 8,   ACCT,  SHOWN)  \
    ROW(OBSERVE_TARGET,         63,  ACCT,  SHOWN)  \
    ROW(TRADE_BUTTON,           9,   ACCT,  SHOWN)  \
    ROW(WEAPON_BAR,             1,   ACCT,  SHOWN)  \
    ROW(ICON_ALL_BAGS,          14,  ACCT,  SHOWN)  \
    ROW(ICON_ATTRIBUTES,        15,  ACCT,  SHOWN)  \
    ROW(ICON_SKILLS,            28,  ACCT,  SHOWN)  \
    ROW(ICON_LOG_OUT,           18,  ACCT,  SHOWN)  \
    ROW(ICON_FRIENDS,           19,  ACCT,  SHOWN)  \
    ROW(ICON_GUILD,             20,  ACCT,  SHOWN)  \
    ROW(ICON_HELP,              90,  ACCT,  SHOWN)  \
    ROW(ICON_INVENTORY,         21,  ACCT,  SHOWN)  \
    ROW(ICON_WORLD_MAP,         22,  ACCT,  SHOWN)  \
    ROW(ICON_MAP,               23,  ACCT,  SHOWN)  \
    ROW(ICON_OBSERVE,           47,  ACCT,  SHOWN)  \
    ROW(ICON_OPTIONS,           24,  ACCT,  SHOWN)  \
    ROW(ICON_PARTY,             25,  ACCT,  SHOWN)  \
    ROW(UNUSED_80,              80,  ACCT,  SHOWN)  \
    ROW(ICON_QUESTS,            26,  ACCT,  SHOWN)  \
    ROW(ICON_SCORES,            27,  ACCT,  SHOWN)  \
    ROW(COMMANDER0,             68,  ACCT,  HIDDEN) \
    ROW(COMMANDER1,             69,  ACCT,  HIDDEN) \
    ROW(COMMANDER2,             70,  ACCT,  HIDDEN) \
    ROW(ATTRIBUTES,             31,  ACCT,  HIDDEN) \
    ROW(TOURNAMENT,             17,  ACCT,  HIDDEN) \
    ROW(DECK_BUILDER,           39,  ACCT,  HIDDEN) \
    ROW(DYE,                    81,  ACCT,  HIDDEN) \
    ROW(FRIENDS,                32,  ACCT,  HIDDEN) \
    ROW(GUILD,                  33,  ACCT,  HIDDEN) \
    ROW(STYLIST,                93,  ACCT,  HIDDEN) \
    ROW(HELP,                   89,  ACCT,  HIDDEN) \
    ROW(INVENTORY,              34,  ACCT,  HIDDEN) \
    ROW(STORAGE,                42,  ACCT,  HIDDEN) \
    ROW(ALL_BAGS,               35,  ACCT,  HIDDEN) \
    ROW(EXTRA_BAG,              46,  ACCT,  HIDDEN) \
    ROW(MAP,                    36,  ACCT,  HIDDEN) \
    ROW(UNUSED_91,              91,  ACCT,  HIDDEN) \
    ROW(OBSERVE,                51,  ACCT,  HIDDEN) \
    ROW(OPTIONS,                65,  ACCT,  HIDDEN) \
    ROW(OPTIONS_PREGAME,        66,  LOCAL, HIDDEN) \
    ROW(BATTLE,                 85,  ACCT,  HIDDEN) \
    ROW(PARTY,                  30,  ACCT,  HIDDEN) \
    ROW(PARTY_SEARCH,           16,  ACCT,  HIDDEN) \
    ROW(PET_PLAYER,             84,  ACCT,  HIDDEN) \
    ROW(PET_HERO0,              86,  ACCT,  HIDDEN) \
    ROW(PET_HERO1,              87,  ACCT,  HIDDEN) \
    ROW(PET_HERO2,              88,  ACCT,  HIDDEN) \
    ROW(PVP_ITEMS,              79,  ACCT,  HIDDEN) \
    ROW(QUESTS,                 37,  ACCT,  HIDDEN) \
    ROW(SALVAGE,                64,  ACCT,  HIDDEN) \
    ROW(SCORES,                 38,  ACCT,  HIDDEN) \
    ROW(UNUSED_92,              92,  ACCT,  HIDDEN) \
    ROW(MISSIONS,               52,  ACCT,  HIDDEN) \
    ROW(TOME,                   83,  ACCT,  HIDDEN) \
    ROW(TEMPLATE_LOAD,          71,  ACCT,  HIDDEN) \
    ROW(UNUSED_72,              72,  ACCT,  HIDDEN) \
    ROW(TEMPLATE_MANAGE,        73,  ACCT,  HIDDEN) \
    ROW(TEMPLATE_SAVE_EQUIP,    74,  ACCT,  HIDDEN) \
    ROW(TEMPLATE_SAVE_SKILL,    75,  ACCT,  HIDDEN) \
    ROW(TRADE,                  40,  ACCT,  HIDDEN) \
    ROW(UPGRADE,                67,  ACCT,  HIDDEN) \
    ROW(VENDOR,                 43,  ACCT,  HIDDEN) \
    ROW(MINIONS,                94,  CHAR,  HIDDEN) \
    ROW(COMMANDER3,             95,  ACCT,  HIDDEN) \
    ROW(COMMANDER4,             96,  ACCT,  HIDDEN) \
    ROW(COMMANDER5,             97,  ACCT,  HIDDEN) \
    ROW(COMMANDER6,             98,  ACCT,  HIDDEN) \
    ROW(PET_HERO3,              99,  ACCT,  HIDDEN) \
    ROW(PET_HERO4,              100, ACCT,  HIDDEN) \
    ROW(PET_HERO5,              101, ACCT,  HIDDEN) \
    ROW(PET_HERO6,              102, ACCT,  HIDDEN)

// clang-format on

// The end value of each enumeration also means "none".
#define ROW(NAME, ...) PREF_FLAG_##NAME,
enum PrefFlag : u32 {
    PREF_FLAG_ROWS(ROW) PREF_FLAGS
};
#undef ROW
#define ROW(NAME, ...) PREF_ENUM_##NAME,
enum PrefEnum : u32 {
    PREF_ENUM_ROWS(ROW) PREF_ENUMS
};
#undef ROW
#define ROW(NAME, ...) PREF_VALUE_##NAME,
enum PrefValue : u32 {
    PREF_VALUE_ROWS(ROW) PREF_VALUES
};
#undef ROW
#define ROW(NAME, ...) PREF_STRING_##NAME,
enum PrefString : u32 {
    PREF_STRING_ROWS(ROW) PREF_STRINGS
};
#undef ROW
#define ROW(NAME, ...) PREF_WINDOW_##NAME,
enum PrefWindow : u32 {
    PREF_WINDOW_ROWS(ROW) PREF_WINDOWS
};
#undef ROW

// Selects one of several consecutive flags; n 0: the first.
constexpr PrefFlag PrefFlagNth(PrefFlag first, u32 n) { return static_cast<PrefFlag>(u32{first} + n); }
