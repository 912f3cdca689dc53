#include "qv/pref/prdata.h"
#include "base/archive/file.h"
#include "fakes.h"
#include "host/system/file.h"
#include "qv/pref/prconst.h"
#include "qv/pref/prstore.h"
#include "testlib/fuzz.h"
#include "testlib/path.h"

using Bytes = std::vector<u8>;

static Bytes Build(PrefLocation location) {
    TArray<u8> record;
    PrefDataBuild(location, &record);
    return {record.begin(), record.end()};
}

static void Load(PrefLocation location, const Bytes & record) {
    PrefDataLoad(location, static_cast<u32>(record.size()), record.data());
}

// A window comes back as the player left it: in its default place or not, open or closed.
static PrefPlacement RandomPlace(TestRandom * random) {
    PrefPlacement place = {random->Below(2), 0, 0, 0, 0};
    if (random->OneIn(3)) {
        place.flags |= PREF_PLACEMENT_DEFAULT;
        return place;
    }
    place.flags |= random->Below(16) << 2;
    const bool isOnlyMoved = place.flags > PREF_PLACEMENT_SHOWN && random->OneIn(3);  // it keeps its own size
    // Each axis: two edges from one side, or one from each.
    const auto edges = [&](bool fromFirst, bool fromSecond, f32 * first, f32 * second) {
        const f32 position = static_cast<f32>(random->Below(400)) - 100,
                  size = isOnlyMoved ? 0 : static_cast<f32>(1 + random->Below(500));
        *first = !fromFirst && fromSecond ? position + size : position;
        *second = fromFirst ? position + size : fromSecond ? position : size - position;
    };
    edges(place.flags & PREF_PLACEMENT_LEFT, place.flags & PREF_PLACEMENT_RIGHT, &place.x1, &place.x2);
    edges(place.flags & PREF_PLACEMENT_TOP, place.flags & PREF_PLACEMENT_BOTTOM, &place.y1, &place.y2);
    return place;
}

static void ChangeAtRandom(TestRandom * random) {
    PrefForEach<PrefFlag>([&](PrefFlag pref, const auto &) { PrefSetFlag(pref, random->Below(2)); });
    PrefForEach<PrefValue>([&](PrefValue pref, const PrefValueInfo & info) {
        const auto & [minimum, maximum, clampProc] = info.range;
        const u32 value = info.flags & PREF_VALUE_MAPPED
                              ? 1 + random->Below(3)
                              : static_cast<u32>(random->Next()) >> random->Below(32);
        if (!clampProc) PrefSetValue(pref, minimum + value % (u64{maximum} - minimum + 1));
    });
    PrefForEach<PrefWindow>([&](PrefWindow pref, const auto &) { PrefSetWindow(pref, RandomPlace(random)); });
    u32 keyMap[OS_KEYS];
    for (u32 & key : keyMap)
        key = random->OneIn(4) ? random->Below(0x10000) : static_cast<u32>(&key - keyMap);
    PrefSetKeyMap(OS_KEYS, keyMap);
    std::u16string order;
    for (u32 length = random->Below(255); length; --length)
        order += static_cast<char16_t>(1 + random->Below(0xFFFF));
    PrefSetString(PREF_STRING_SLOT_ORDER, order.c_str());
}

static std::vector<u32> State(PrefLocation location) {  // of everything that lives there
    std::vector<u32> state;
    PrefForEachAt<PrefFlag>(location,
                            [&](PrefFlag pref, const auto &) { state.push_back(PrefGetFlag(pref)); });
    PrefForEachAt<PrefValue>(location,
                             [&](PrefValue pref, const auto &) { state.push_back(PrefGetValue(pref)); });
    PrefForEachAt<PrefWindow>(location, [&](PrefWindow pref, const auto &) {
        PrefPlacement place;
        PrefGetWindow(pref, &place);
        for (const f32 edge : {static_cast<f32>(place.flags), place.x1, place.y1, place.x2, place.y2})
            state.push_back(static_cast<u32>(static_cast<i32>(edge)));
    });
    if (location == PREF_LOCATION_ACCT) {
        state.insert(state.end(), PrefGetKeyMap(), PrefGetKeyMap() + OS_KEYS);
        const std::u16string order = PrefGetString(PREF_STRING_SLOT_ORDER);
        state.insert(state.end(), order.begin(), order.end());
    }
    return state;
}

TEST(PrefData, RecordsRoundTrip) {
    FakeClockStart(0);
    PrefInit(KEEPER);
    TestRandom random;
    for (u32 round = 0; round < 200; ++round)
        for (const PrefLocation location : {PREF_LOCATION_ACCT, PREF_LOCATION_CHAR}) {
            ChangeAtRandom(&random);
            const auto state = State(location);
            const Bytes record = Build(location);
            ASSERT_LE(record.size(), location == PREF_LOCATION_ACCT ? 2048u : 256u);
            PrefResetServerPrefs();
            if (location == PREF_LOCATION_ACCT)
                PrefLoadAccountRecord(static_cast<u32>(record.size()), record.data());
            else
                PrefLoadCharacterRecord(static_cast<u32>(record.size()), record.data());
            ASSERT_EQ(State(location), state) << "round " << round;
        }
}

// Written out by hand, byte by byte.
TEST(PrefData, KnownRecord) {
    FakeClockStart(0);
    PrefInit(KEEPER);
    const Bytes record = {
        8,   0,                                                      // version
        'z', 5,  0, 1, 2,   3,   4,   5,                             // of a later program
        'f', 3,  0, 1, 8,   0,                                       // id 3, off
        'K', 6,  0, 1, 0,   116, 0,   0x34, 0x12,                    // the last key
        's', 5,  0, 2, 'a', 0,   'b', 0,                             // no terminator
        'v', 7,  0, 4, 0,   0,   0,   0x20, 0x21, 1,                 // id 29: width 1, then 0x48 in 8 bits
        'w', 10, 0, 4, 1,   0,   0,   0,    0x63, 10, 100, 20, 110,  // id 0
    };
    Load(PREF_LOCATION_ACCT, record);
    EXPECT_EQ(PrefGetFlag(PREF_FLAG_MOUSE_WALK), 0u);
    EXPECT_EQ(PrefGetKeyMap()[116], 0x1234u);
    EXPECT_EQ(std::u16string(PrefGetString(PREF_STRING_SLOT_ORDER)), u"ab");
    EXPECT_EQ(PrefGetValue(PREF_VALUE_DISTRICT_LANGUAGE), 0x48u);
    PrefPlacement place;
    PrefGetWindow(PREF_WINDOW_COMPASS, &place);
    EXPECT_EQ(place.flags, 5u);
    EXPECT_EQ(place.x1, 10);
    EXPECT_EQ(place.y1, 20);
    EXPECT_EQ(place.x2, 110);
    EXPECT_EQ(place.y2, 90);

    Bytes later = record;
    later[0] = 9;
    later[15] = 8;  // id 3, on
    Load(PREF_LOCATION_ACCT, later);
    EXPECT_EQ(PrefGetFlag(PREF_FLAG_MOUSE_WALK), 0u);
}

// The servers keep these bytes for other programs to read: a round trip cannot tell whether they are right.
TEST(PrefData, WritesKnownRecords) {
    FakeClockStart(0);
    PrefInit(KEEPER);
    PrefSetWindow(PREF_WINDOW_MINIONS, {PREF_PLACEMENT_SHOWN | PREF_PLACEMENT_LEFT, -200, 20, -100, 90});
    const Bytes character[] = {
        {5, 0},
        {'f', 17, 0, 8},
        {0xC0, 0x3C, 0, 0, 0x10, 0, 0, 4},  // ids 6, 7, 10 to 13, 36, 58
        {0x40, 0x3C, 0, 0, 0x10, 0, 0, 4},  // all on but 7
        {'s', 0, 0},
        {'v', 1, 0, 0},
        {'w', 20, 0, 12, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x40},  // id 94
        {0x43, 0x38, 0xFF, 100, 0, 20, 110},                      // a long pair and a short one
    };
    Bytes expected;
    for (const Bytes & part : character) expected.insert(expected.end(), part.begin(), part.end());
    EXPECT_EQ(Build(PREF_LOCATION_CHAR), expected);

    // A value takes the least of 4, 8, 16 and 32 bits that leaves its top one free. Four take whole bytes.
    const auto accountBytes = [](u32 value) {
        for (const PrefValue pref : {PREF_VALUE_DISTRICT_LANGUAGE, PREF_VALUE_DISTRICT_LANGUAGE_2,
                                     PREF_VALUE_DISTRICT_OWN_LANGUAGE, PREF_VALUE_DISTRICT_OWN_LANGUAGE_2})
            PrefSetValue(pref, value);
        return Build(PREF_LOCATION_ACCT).size();
    };
    const usize least = accountBytes(0);
    const std::pair<u32, u32> WIDTHS[] = {{7, 4}, {8, 8}, {127, 8}, {128, 16}, {32767, 16}, {32768, 32}};
    for (const auto & [value, bits] : WIDTHS) EXPECT_EQ(accountBytes(value) - least, (bits - 4) / 2) << value;
}

TEST(PrefData, LargestRecordFitsMessage) {
    FakeClockStart(0);
    PrefInit(KEEPER);
    u32 keyMap[OS_KEYS];
    std::fill_n(keyMap, OS_KEYS, 0xFFFF);
    PrefSetKeyMap(OS_KEYS, keyMap);
    PrefSetString(PREF_STRING_SLOT_ORDER, std::u16string(PREF_STRING_CHARS - 1, 'x').c_str());
    PrefForEach<PrefValue>([](PrefValue pref, const PrefValueInfo & info) {
        if (!info.flags) PrefSetValue(pref, 0xFFFFFFFF);
    });
    PrefForEach<PrefWindow>(
        [](PrefWindow pref, const auto &) { PrefSetWindow(pref, {0, 1000, 1000, 1000, 1000}); });
    const Bytes record = Build(PREF_LOCATION_ACCT);
    EXPECT_LE(record.size(), 2048u);
    Load(PREF_LOCATION_ACCT, record);
    EXPECT_EQ(std::u16string(PrefGetString(PREF_STRING_SLOT_ORDER)), std::u16string(254, 'x'));
}

TEST(PrefData, UpgradesOldRecords) {
    FakeClockStart(0);
    PrefInit(KEEPER);
    const auto flag = [](PrefLocation location, u32 id) {
        return PrefGetFlag(PrefFindById<PrefFlag>(location, id));
    };

    // Version 1: flags 3 to 5 as they are, 6 the other way round; keys of one byte.
    Load(PREF_LOCATION_ACCT, {1, 0, 'f', 0x10, 0, 'k', 1, 116, 7});
    EXPECT_EQ(flag(PREF_LOCATION_ACCT, 3), 0u);
    EXPECT_EQ(flag(PREF_LOCATION_ACCT, 4), 1u);
    EXPECT_EQ(flag(PREF_LOCATION_ACCT, 5), 0u);
    EXPECT_EQ(PrefGetKeyMap()[116], 7u);

    // Version 3: window id 17 was open, and is closed from now on.
    Load(PREF_LOCATION_ACCT, {3, 0, 'w', 4, 0, 0, 2, 0, 0x63, 10, 100, 20, 110});
    PrefPlacement place;
    PrefGetWindow(PREF_WINDOW_TOURNAMENT, &place);
    EXPECT_EQ(place.flags, PREF_PLACEMENT_LEFT);
    EXPECT_EQ(place.x2, 110);

    // Version 4: window id 57 changed its shape since.
    Bytes record = {4, 0, 'w', 13, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0x63, 10, 100, 20, 110};
    record[6 + 57 / 8] = 1u << 57 % 8;
    Load(PREF_LOCATION_ACCT, record);
    EXPECT_TRUE(PrefIsWindowDefault(PREF_WINDOW_OBSERVE_AUTO));
    record[0] = 5;
    Load(PREF_LOCATION_ACCT, record);
    EXPECT_FALSE(PrefIsWindowDefault(PREF_WINDOW_OBSERVE_AUTO));

    // The character's version 4: keys and windows that nobody reads any more, then id 6 off and id 7 on.
    Load(PREF_LOCATION_CHAR, {4, 0, 'k', 1, 2, 3, 'w', 1, 94, 0x21, 1, 2, 3, 0, 4, 0, 'f', 0xC0, 0, 0x80, 0});
    EXPECT_EQ(flag(PREF_LOCATION_CHAR, 6), 0u);
    EXPECT_EQ(flag(PREF_LOCATION_CHAR, 7), 1u);
    EXPECT_TRUE(PrefIsWindowDefault(PREF_WINDOW_MINIONS));

    // Version 3 names only the flags that are on. With an item that it never had, nothing of it is read.
    Load(PREF_LOCATION_CHAR, {3, 0, 'f', 0x40, 0, 'w', 0});
    EXPECT_EQ(flag(PREF_LOCATION_CHAR, 6), 0u);
    Load(PREF_LOCATION_CHAR, {3, 0, 'f', 0x40, 0});
    EXPECT_EQ(flag(PREF_LOCATION_CHAR, 6), 1u);
    EXPECT_EQ(flag(PREF_LOCATION_CHAR, 7), 1u);
}

static HArchive OpenArchive(const TestFolder & folder) {
    const HArchive archive =
        FileOpenArchive(ToProgramPath(folder.File("Qv.dat")).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
    FileSetDefaultArchive(archive);
    return archive;
}

TEST(PrefData, LocalProfile) {
    FakeClockStart(0);
    PrefInit(KEEPER);
    TestRandom random;
    ChangeAtRandom(&random);
    PrefSetEnum(PREF_ENUM_FPS_LIMIT, 3);
    PrefSetString(PREF_STRING_EMAIL, u" \"a, b\" ; c");
    const auto state = State(PREF_LOCATION_LOCAL);
    FakeClockAdvance(3000);  // there is nowhere to write to yet

    // What could not be written is written later, without another change.
    const TestFolder folder;
    HArchive archive = OpenArchive(folder);
    FakeClockAdvance(30000);
    HandleClose(archive);

    archive = OpenArchive(folder);
    ChangeAtRandom(&random);
    PrefSetEnum(PREF_ENUM_FPS_LIMIT, 1);
    PrefSetString(PREF_STRING_EMAIL, u"");
    PrefLoadLocal();
    PrefStoreDefaultWindow(PREF_WINDOW_OPTIONS_PREGAME);  // the one local window is not stored
    EXPECT_EQ(PrefGetEnum(PREF_ENUM_FPS_LIMIT), 3);
    EXPECT_EQ(std::u16string(PrefGetString(PREF_STRING_EMAIL)), u" a, b ; c");
    auto loaded = State(PREF_LOCATION_LOCAL);
    EXPECT_TRUE(std::equal(loaded.begin(), loaded.end() - 5, state.begin()));

    // An option that does not exist leaves what is chosen.
    const std::u16string text = u"\uFEFF[Prefs]\nFpsLimit=4\nUiScale=2\nVolMusic=101\n";
    const HFile file = FileOpenId(3, FILE_OPEN_WRITE);
    FileWrite(file, text.data(), static_cast<u32>(text.size() * 2));
    HandleClose(file);
    PrefLoadLocal();
    EXPECT_EQ(PrefGetEnum(PREF_ENUM_FPS_LIMIT), 3);
    EXPECT_EQ(PrefGetEnum(PREF_ENUM_UI_SCALE), 1);
    EXPECT_EQ(PrefGetValue(PREF_VALUE_VOL_MUSIC), 0u);
    FileSetDefaultArchive(nullptr);
    HandleClose(archive);
}

template <PrefLocation LOCATION>
static void FuzzRecord(const u8 * data, usize bytes) {
    static const bool s_isReady = (FakeClockStart(0), PrefInit(KEEPER), true);
    if (s_isReady) PrefDataLoad(LOCATION, static_cast<u32>(bytes), bytes ? data : nullptr);
}
FUZZ_TARGET(PrefDataLoadAccount) { FuzzRecord<PREF_LOCATION_ACCT>(data, bytes); }
FUZZ_TARGET(PrefDataLoadCharacter) { FuzzRecord<PREF_LOCATION_CHAR>(data, bytes); }
