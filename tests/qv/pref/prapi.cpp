#include "fakes.h"
#include "qv/pref/prconst.h"
#include "qv/pref/prdata.h"
#include "qv/pref/prstore.h"

// Preferences are global, and each test runs in its own process.
class PrefTest : public testing::Test {
protected:
    void SetUp() override {
        FakeClockStart(0x7FFFF000);  // the clock wraps during some tests
        PrefInit(PREF_CALLBACKS);
        g_fakes.messageCount = 0;
    }
};

TEST_F(PrefTest, Defaults) {
    EXPECT_EQ(PrefGetEnum(PREF_ENUM_UI_SCALE), 0);
    EXPECT_EQ(PrefGetEnum(PREF_ENUM_SHADER_QUALITY), 3);
    EXPECT_EQ(PrefGetEnum(PREF_ENUM_REFLECTIONS), 2);
    EXPECT_EQ(PrefGetEnum(PREF_ENUM_TERRAIN_QUALITY), 3);
    EXPECT_EQ(PrefGetFlag(PREF_FLAG_WINDOWED), 1u);
    EXPECT_EQ(PrefGetFlag(PREF_FLAG_POST_PROCESS), 1u);
    EXPECT_EQ(PrefGetValue(PREF_VALUE_CAMERA_FOV), 75u);
    EXPECT_EQ(PrefGetValue(PREF_VALUE_AUTO_TOURN_PARTY_SORT), 1u);
    EXPECT_EQ(PrefGetKeyMap()[3], 13u);
    EXPECT_TRUE(PrefGetWindowVisible(PREF_WINDOW_CHAT));
    EXPECT_FALSE(PrefGetWindowVisible(PREF_WINDOW_GUILD));
    EXPECT_TRUE(PrefIsWindowDefault(PREF_WINDOW_CHAT));
}

TEST_F(PrefTest, GraphicsDefaultsFitDevice) {
    constexpr u32 NO_SHADERS = GR_CAP_HARDWARE_TRANSFORM, MIB = 1 << 20,
                  ALL = NO_SHADERS | GR_CAP_PIXEL_SHADER_1_1 | GR_CAP_VERTEX_SHADER_1_1;
    const struct {
        PrefFakes::Device device;
        PrefGraphics expected;  // best effects, post-process, reflections, shadows, terrain, texture level
    } CASES[] = {
        {{ALL, 2, 3, ~0u}, {1, 1, 3, 2, 3, 0}},
        {{ALL, 1, 2, 64 * MIB - 1}, {0, 1, 3, 2, 3, 0}},
        {{ALL, 2, 0, 63 * MIB}, {1, 0, 1, 1, 3, 0}},
        {{ALL, 1, 1, 32 * MIB}, {0, 0, 2, 1, 2, 0}},
        {{NO_SHADERS, 0, 1, 128 * MIB}, {0, 0, 2, 2, 2, 0}},
        {{NO_SHADERS, 0, 0, 16 * MIB}, {0, 0, 0, 1, 1, 1}},
        {{0, 1, 1, 8 * MIB}, {0, 0, 0, 1, 1, 2}},
    };
    for (const auto & test : CASES) {
        PrefGraphics graphics;
        g_fakes.device = test.device;
        PrefDetectGraphicsDefaults(PREF_FROM_DEVICE, &graphics);
        EXPECT_EQ(MemCmp(&graphics, &test.expected, sizeof(graphics)), 0) << "case " << &test - CASES;
    }
}

TEST_F(PrefTest, ChangesAreBroadcast) {
    PrefSetFlag(PREF_FLAG_WINDOWED, 5);  // already set: no change
    EXPECT_EQ(PrefGetFlag(PREF_FLAG_WINDOWED), 1u);
    EXPECT_EQ(g_fakes.messageCount, 0u);
    PrefSetFlag(PREF_FLAG_AUTO_HIDE_UI, 5);
    EXPECT_EQ(PrefGetFlag(PREF_FLAG_AUTO_HIDE_UI), 5u);
    EXPECT_EQ(g_fakes.lastMessage, &FRAME_MSG_TYPE<PrefMsgFlag>);
    EXPECT_EQ(g_fakes.lastValue, 5u);

    PrefSetEnum(PREF_ENUM_UI_SCALE, 2);
    EXPECT_EQ(PrefGetEnum(PREF_ENUM_UI_SCALE), 2);
    EXPECT_EQ(g_fakes.lastValue, 3u);  // the option's index
    PrefSetEnum(PREF_ENUM_UI_SCALE, 7);
    EXPECT_EQ(PrefGetEnum(PREF_ENUM_UI_SCALE), -1);

    PrefSetValue(PREF_VALUE_VOL_MUSIC, 100);
    EXPECT_EQ(g_fakes.lastMessage, &FRAME_MSG_TYPE<PrefMsgValue>);
    const u32 messageCount = g_fakes.messageCount;
    PrefSetValue(PREF_VALUE_VOL_MUSIC, 100);
    EXPECT_EQ(g_fakes.messageCount, messageCount);
    EXPECT_ASSERT(PrefSetValue(PREF_VALUE_VOL_MUSIC, 101));

    const PrefPlacement placement = {PREF_PLACEMENT_SHOWN, 1, 2, 3, 4};
    PrefSetWindow(PREF_WINDOW_CHAT, placement);
    EXPECT_EQ(g_fakes.lastMessage, &FRAME_MSG_TYPE<PrefMsgWindow>);
    EXPECT_EQ(g_fakes.lastPlacement.x2, 3);
    PrefSetWindowVisible(PREF_WINDOW_CHAT, false);
    EXPECT_FALSE(PrefGetWindowVisible(PREF_WINDOW_CHAT));
    EXPECT_EQ(g_fakes.lastPlacement.x2, 3) << "a hidden window keeps its placement";
    PrefResetWindow(PREF_WINDOW_CHAT);
    EXPECT_TRUE(PrefGetWindowVisible(PREF_WINDOW_CHAT) && PrefIsWindowDefault(PREF_WINDOW_CHAT));

    PrefSetString(PREF_STRING_EMAIL, std::u16string(300, 'x').c_str());
    EXPECT_EQ(std::u16string(PrefGetString(PREF_STRING_EMAIL)).size(), 255u);
    PrefSetChatFilter(2);
    EXPECT_EQ(PrefGetChatFilter(), 2u);
    PrefSetChatFilter(0);
    EXPECT_EQ(PrefGetChatFilter(), 0u);
    g_fakes.territory = 5;
    EXPECT_EQ(PrefGetChatFilter(), 3u);
    EXPECT_ASSERT(PrefGetFlag(PREF_FLAGS));
    EXPECT_ASSERT(PrefSetKeyMap(OS_KEYS - 1, PrefGetKeyMap()));
}

TEST_F(PrefTest, InvalidStoredValuesAreCorrected) {
    const struct {
        PrefValue pref;
        u32 stored;
        u32 expected;
    } CASES[] = {
        {PREF_VALUE_CAMERA_FOV, 101, 50},
        {PREF_VALUE_CAMERA_FOV, 100, 100},
        {PREF_VALUE_WINDOW_SIZE_X, 10, 20},
        {PREF_VALUE_VOL_UI, 150, 0},
        {PREF_VALUE_WINDOW_POS_X, 0xFFFFFFF0, 0},
        {PREF_VALUE_STORAGE_BAG_PAGE, 14, 14},
        {PREF_VALUE_STORAGE_BAG_PAGE, 15, 0},
        {PREF_VALUE_LANGUAGE, 17, 17},
        {PREF_VALUE_LANGUAGE, 99, 0},
        {PREF_VALUE_LANGUAGE_AUDIO, 6, 0},
        {PREF_VALUE_SKILL_LIST_VIEW_MODE, 30, 2},  // mapped by UiPrefGetValueMap
        {PREF_VALUE_SKILL_LIST_VIEW_MODE, 99, 1},
    };
    for (const auto & test : CASES) {
        PrefLoadValue(test.pref, test.stored);
        EXPECT_EQ(PrefGetValue(test.pref), test.expected) << test.pref << " " << test.stored;
    }
    PrefStoreEnumIndex(PREF_ENUM_FPS_LIMIT, 4);
    EXPECT_EQ(PrefGetEnum(PREF_ENUM_FPS_LIMIT), 0);
}

// Changes are saved after 3 seconds, window placements after 30.
TEST_F(PrefTest, ChangesAreSavedInTime) {
    const auto secondsUntilSent = [] {
        g_fakes.accountRecord.clear();
        u32 ms = 0;
        for (; g_fakes.accountRecord.empty() && ms < 60000; ms += 100) FakeClockAdvance(100);
        return static_cast<f32>(ms) / 1000;
    };
    const auto moveWindow = [](f32 x) {
        PrefSetWindow(PREF_WINDOW_CHAT, {PREF_PLACEMENT_SHOWN, x, 0, 100, 100});
    };

    PrefSetFlag(PREF_FLAG_CHAT_TIMES, 1);
    FakeClockAdvance(2000);
    PrefSetFlag(PREF_FLAG_BAGS_RARITY, 1);
    EXPECT_EQ(secondsUntilSent(), 1);
    EXPECT_EQ(secondsUntilSent(), 60);  // never

    moveWindow(1);
    FakeClockAdvance(10000);
    moveWindow(2);
    EXPECT_EQ(secondsUntilSent(), 20);

    moveWindow(3);
    FakeClockAdvance(10000);
    PrefSetFlag(PREF_FLAG_CHAT_TIMES, 0);
    FakeClockAdvance(2500);
    moveWindow(4);
    EXPECT_EQ(secondsUntilSent(), 0.5f);

    // Reset when the account logs out.
    constexpr PrefFlag ACCOUNT_FLAGS[] = {PREF_FLAG_CHAT_TIMES, PREF_FLAG_COMPASS_LOCKED};
    for (const PrefFlag flag : ACCOUNT_FLAGS) PrefSetFlag(flag, 1);
    PrefResetServerPrefs();
    for (const PrefFlag flag : ACCOUNT_FLAGS) EXPECT_EQ(PrefGetFlag(flag), 0u) << flag;
    EXPECT_EQ(secondsUntilSent(), 60);

    PrefSetFlag(PREF_FLAG_CHAT_TIMES, 1);
    PrefFlushNow();
    EXPECT_FALSE(g_fakes.accountRecord.empty());
    EXPECT_TRUE(g_fakes.characterRecord.empty());

    g_fakes.isLoggedIn = false;  // the session has expired
    PrefSetFlag(PREF_FLAG_BAGS_RARITY, 1);
    PrefFlushNow();
    g_fakes.isLoggedIn = true;
    EXPECT_EQ(secondsUntilSent(), 30);

    constexpr PrefFlag CHARACTER_FLAG = PREF_FLAG_WEAPON_SET1;  // of a character in creation
    g_fakes.isInWorld = false;
    PrefSetFlag(CHARACTER_FLAG, 0);
    PrefFlushNow();
    g_fakes.isInWorld = true;
    PrefLoadCharacterRecord(0, nullptr);
    EXPECT_EQ(PrefGetFlag(CHARACTER_FLAG), 0u);
    FakeClockAdvance(30000);
    EXPECT_FALSE(g_fakes.characterRecord.empty());

    const std::vector<u8> savedRecord = g_fakes.characterRecord;
    const auto reconnect = [&](bool isOtherCharacter) {
        g_fakes.isInWorld = false;  // disconnected
        PrefSetFlag(CHARACTER_FLAG, 1);
        PrefFlushNow();
        g_fakes.isInWorld = true;
        g_fakes.characterRecord.clear();
        if (isOtherCharacter) PrefForgetCharacter();
        PrefLoadCharacterRecord(static_cast<u32>(savedRecord.size()), savedRecord.data());
        FakeClockAdvance(3000);
        return PrefGetFlag(CHARACTER_FLAG) == 1 && !g_fakes.characterRecord.empty();
    };
    EXPECT_TRUE(reconnect(false)) << "the unsaved change has priority";
    EXPECT_FALSE(reconnect(true)) << "another character has its own preferences";

    g_fakes.isPlayback = true;
    g_fakes.accountRecord.clear();
    PrefSetFlag(PREF_FLAG_CHAT_TIMES, 0);
    PrefFlushNow();
    EXPECT_EQ(secondsUntilSent(), 60);
}

// The record of a new character is empty until the first change.
TEST_F(PrefTest, NewCharacterHasDefaults) {
    PrefLoadCharacterRecord(0, nullptr);
    PrefSetFlag(PREF_FLAG_POINTS_TO_SPEND, 1);
    PrefSetFlag(PREF_FLAG_WEAPON_SET2, 0);
    PrefFlushNow();
    PrefForgetCharacter();
    PrefSetFlag(PREF_FLAG_WEAPON_SET1, 0);  // during character creation
    PrefLoadCharacterRecord(0, nullptr);
    EXPECT_EQ(PrefGetFlag(PREF_FLAG_POINTS_TO_SPEND), 0u);
    EXPECT_EQ(PrefGetFlag(PREF_FLAG_WEAPON_SET1), 0u);
    EXPECT_EQ(PrefGetFlag(PREF_FLAG_WEAPON_SET2), 1u);
    PrefForgetCharacter();
    PrefSetFlag(PREF_FLAG_WEAPON_SET1, 0);
    PrefForgetCharacter();  // the creation was cancelled
    PrefLoadCharacterRecord(0, nullptr);
    EXPECT_EQ(PrefGetFlag(PREF_FLAG_WEAPON_SET1), 1u);
}

TEST_F(PrefTest, Placement) {
    const FramePlacement framePlacement = {0x16, 1, 2, 3, 4};
    FramePlacement convertedBack;
    PrefPlacement placement;
    PrefWindowFromPlacement(PREF_WINDOW_CHAT, framePlacement, &placement);
    EXPECT_EQ(placement.flags,
              PREF_PLACEMENT_SHOWN | PREF_PLACEMENT_LEFT | PREF_PLACEMENT_BOTTOM | PREF_PLACEMENT_TOP);
    EXPECT_EQ(placement.x1, 1);
    EXPECT_EQ(placement.y1, 4);
    PrefWindowToPlacement(placement, &convertedBack);
    EXPECT_EQ(MemCmp(&convertedBack, &framePlacement, sizeof(convertedBack)), 0);
}
