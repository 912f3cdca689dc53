#include "qv/pref/prconst.h"

static constexpr u32 ACCT = PREF_LOCATION_ACCT;
static constexpr u32 CHAR = PREF_LOCATION_CHAR;
static constexpr u32 LOCAL = PREF_LOCATION_LOCAL;
static constexpr u32 KEEP = PREF_KEEP;

static constexpr u32 MAX = 0xFFFFFFFF;
static constexpr PrefRange ANY = {0, MAX};
static constexpr u32 CHECKED = PREF_VALUE_CHECKED;
static constexpr u32 MAPPED = PREF_VALUE_MAPPED;

// No language: the clamp procedure puts the user's in its place.
static constexpr u32 USERS_LANGUAGE = 0xFFFFFFFE;

constexpr PrefEnumInfo s_enumInfo[PREF_ENUMS] = {
    {u"CharSortOrder", 7, LOCAL, 0, 3, 0},    {u"MultiSample", 3, LOCAL, 0, 5, 0},
    {u"Reflections", 0, LOCAL, 0, 4, KEEP},   {u"ShaderQuality", 6, LOCAL, 0, 4, 3},
    {u"ShadowQuality", 2, LOCAL, 0, 5, KEEP}, {u"TerrainQuality", 1, LOCAL, 0, 5, KEEP},
    {u"UiScale", 5, LOCAL, -1, 4, 1},         {u"FpsLimit", 8, LOCAL, 0, 4, 0},
};

constexpr PrefStringInfo s_stringInfo[PREF_STRINGS] = {
    {u"Email", 0, LOCAL, false},
    {u"SlotOrder", 1, ACCT, true},
    {u"SecurityCharacterName", 2, LOCAL, true},
};

constexpr PrefValueInfo s_valueInfo[PREF_VALUES] = {
    {u"AutoTournPartySort", 27, ACCT, KEEP, ANY, MAPPED},  // 0
    {u"ChatState", 16, LOCAL, 0},
    {u"ChatTab", 14, LOCAL, 0},
    {u"DistrictLastVisitedLanguage", 29, ACCT, 18},
    {u"DistrictLastVisitedLanguage", 30, ACCT, 7},
    {u"DistrictLastVisitedNonInternationalLanguage", 31, ACCT, 18},
    {u"DistrictLastVisitedNonInternationalLanguage", 32, ACCT, 7},
    {u"FloaterScale", 21, LOCAL, 50, {0, 100}, CHECKED},
    {u"FullscreenGamma", 15, LOCAL, 0, {0, 229376}},
    {u"InventoryBag", 12, LOCAL, 1, {0, 5}, CHECKED},
    {u"Language", 0, LOCAL, USERS_LANGUAGE, ANY, CHECKED, PrefClampLanguage},  // 10
    {u"LanguageAudio", 20, LOCAL, USERS_LANGUAGE, ANY, CHECKED, PrefClampLanguageAudio},
    {u"LastDevice", 13, LOCAL, KEEP, {0, 65535}, CHECKED},
    {u"Refresh", 1, LOCAL, 0},
    {u"ScreenSizeX", 2, LOCAL, 1024, {640, MAX}},
    {u"ScreenSizeY", 3, LOCAL, 768, {480, MAX}},
    {u"SkillListFilterRarity", 24, ACCT, KEEP, ANY, MAPPED},
    {u"SkillListSortMethod", 25, ACCT, KEEP, ANY, MAPPED},
    {u"SkillListViewMode", 26, ACCT, KEEP, ANY, MAPPED},
    {u"SoundQuality", 17, LOCAL, 2, {0, 4}, CHECKED},
    {u"StorageBagPage", 23, LOCAL, KEEP, {0, 14}},  // 20
    {u"Territory", 22, LOCAL, KEEP, {0, 6}},
    {u"TextureLod", 4, LOCAL, KEEP, {0, 2}},
    {u"TexFilterMode", 28, LOCAL, 0},
    {u"VolBackground", 9, LOCAL, 75, {0, 100}, CHECKED},
    {u"VolDialog", 18, LOCAL, 75, {0, 100}, CHECKED},
    {u"VolEffect", 10, LOCAL, 75, {0, 100}, CHECKED},
    {u"VolMusic", 11, LOCAL, 75, {0, 100}, CHECKED},
    {u"VolUi", 19, LOCAL, 75, {0, 100}, CHECKED},
    {u"Vote", 33, ACCT, KEEP},
    {u"WindowPosX", 5, LOCAL, 0, {0, 2147483647}},  // 30
    {u"WindowPosY", 6, LOCAL, 0, {0, 2147483647}},
    {u"WindowSizeX", 7, LOCAL, 1024, {20, MAX}},
    {u"WindowSizeY", 8, LOCAL, 768, {20, MAX}},
    {u"SealedSeed", 34, LOCAL, 0},
    {u"SealedCount", 35, LOCAL, 0},
    {u"CameraFov", 36, LOCAL, 75, {50, 100}},
    {u"CameraRotationSpeed", 37, LOCAL, 100, {25, 175}},
    {u"ScreenBorderless", 38, LOCAL, 2},
    {u"VolMaster", 39, LOCAL, 100, ANY, CHECKED},
    {u"ClockMode", 40, ACCT, 0, {0, 2}, CHECKED},  // 40
};

constexpr PrefFlagInfo s_flagInfo[PREF_FLAGS] = {
    {72, ACCT, 0},  // 0
    {73, ACCT, 0},
    {17, ACCT, 0},
    {16, ACCT, 0},
    {31, ACCT, 0},
    {35, ACCT, 0},
    {18, ACCT, 0},
    {19, ACCT, 0},
    {20, ACCT, 0},
    {21, ACCT, 0},
    {22, ACCT, 0},  // 10
    {36, CHAR, 1},
    {58, CHAR, 1},
    {10, CHAR, 1},
    {11, CHAR, 1},
    {12, CHAR, 1},
    {13, CHAR, 1},
    {48, ACCT, KEEP},
    {76, ACCT, 1},
    {49, LOCAL, 1, u"LanguageAudioMatchText"},
    {40, LOCAL, KEEP, u"AutoHideUi"},  // 20
    {9, ACCT, 1},
    {5, ACCT, 0},
    {3, ACCT, 1},
    {47, ACCT, 1},
    {38, ACCT, KEEP},
    {37, ACCT, KEEP},
    {63, ACCT, KEEP},
    {64, ACCT, KEEP},
    {65, ACCT, KEEP},
    {66, ACCT, KEEP},  // 30
    {67, ACCT, KEEP},
    {68, ACCT, KEEP},
    {69, ACCT, KEEP},
    {70, ACCT, KEEP},
    {71, ACCT, KEEP},
    {30, ACCT, 0},
    {79, ACCT, 0},
    {53, ACCT, 0},
    {54, ACCT, 0},
    {55, ACCT, 0},  // 40
    {56, ACCT, 0},
    {57, ACCT, 0},
    {52, ACCT, 0},
    {1, LOCAL, KEEP, u"PostProcess"},
    {15, LOCAL, 1, u"EmailAddress"},
    {2, LOCAL, 1, u"Windowed"},
    {4, ACCT, 1},
    {6, CHAR, 1},
    {7, CHAR, 0},
    {77, ACCT, 1},  // 50
    {43, ACCT, 0},
    {42, ACCT, 0},
    {50, ACCT, 0},
    {34, LOCAL, 0, u"SoundEax"},
    {39, LOCAL, 0, u"SoundGlobalFocus"},
    {33, LOCAL, 0, u"SoundHardware3d"},
    {60, ACCT, 1},
    {75, ACCT, 1},
    {14, ACCT, 1},
    {78, ACCT, 0},  // 60
    {25, ACCT, 1},
    {26, ACCT, 1},
    {27, ACCT, 1},
    {28, ACCT, 1},
    {29, LOCAL, 1, u"VerticalSync"},
    {8, ACCT, 0},
    {61, LOCAL, 1, u"WarnOnUrlLaunchGeneric"},
    {62, LOCAL, 1, u"WarnOnUrlLaunchWiki"},
    {41, ACCT, KEEP},
    {74, ACCT, 1},  // 70
    {80, LOCAL, 1, u"MarketplaceDelistWarning"},
    {81, LOCAL, 1, u"MarketplaceOverdraftWarning"},
    {82, LOCAL, 1, u"SealedC0"},
    {83, LOCAL, 1, u"SealedC1"},
    {84, LOCAL, 1, u"SealedC2"},
    {85, LOCAL, 1, u"SealedC3"},
    {86, LOCAL, 1, u"SealedC4"},
    {87, LOCAL, 0, u"SoundOptimizeStereo"},
    {88, ACCT, 1},
    {89, LOCAL, KEEP, u"PortalAuth"},  // 80
    {90, LOCAL, KEEP, u"DisablePortal"},
    {91, LOCAL, 0, u"PlayerResolution"},
    {92, LOCAL, 0, u"WindowedFullscreen"},
    {93, LOCAL, 0, u"NoLod"},
    {94, ACCT, 0},
    {95, ACCT, 0},
    {96, ACCT, 0},
    {97, ACCT, 0},
    {98, ACCT, 0},
    {99, ACCT, 0},  // 90
    {100, ACCT, 0},
    {101, ACCT, KEEP},
};

// Windows differ in little but their ids.
static constexpr u8 WINDOW_IDS[] = {
    49, 50, 55, 44, 3,  58, 103, 0,  77, 78, 7,  82, 5,  48, 56, 76, 54, 53, 57, 59, 10, 6,   60,  4,  45, 61,
    29, 62, 11, 13, 12, 8,  63,  9,  1,  14, 15, 28, 18, 19, 20, 90, 21, 22, 23, 47, 24, 25,  80,  26, 27, 68,
    69, 70, 31, 17, 39, 81, 32,  33, 93, 89, 34, 42, 35, 46, 36, 91, 51, 65, 66, 85, 30, 16,  84,  86, 87, 88,
    79, 37, 64, 38, 92, 52, 83,  71, 72, 73, 74, 75, 40, 67, 43, 94, 95, 96, 97, 98, 99, 100, 101, 102};
static constexpr u32 FIRST_HIDDEN_WINDOW = 51;
static constexpr u32 LOCAL_WINDOW = 70;

constexpr std::array<PrefWindowInfo, PREF_WINDOWS> s_windowInfo = [] {
    std::array<PrefWindowInfo, PREF_WINDOWS> info = {};
    static_assert(ArrayLength(WINDOW_IDS) == PREF_WINDOWS);
    for (u32 pref = 0; pref < PREF_WINDOWS; ++pref)
        info[pref] = {WINDOW_IDS[pref], ACCT, pref < FIRST_HIDDEN_WINDOW};
    info[PREF_WINDOW_OF_CHARACTER].location = CHAR;
    info[LOCAL_WINDOW].location = LOCAL;
    return info;
}();
