/*
 * Checks how preferences are packed into binary records for the account and the character, and how
 * local ones are kept in a text file in an archive. Helpers change preferences at random, flatten
 * them into comparable numbers and move records to and from byte vectors. Round trips show that
 * building and loading agree, while records spelled out in bytes pin down the format and the
 * upgrades. Unless a test resets them, a load works on what the last one left behind.
 */
#include "qv/pref/prdata.h"
#include "base/archive/file.h"
#include "fakes.h"
#include "host/system/file.h"
#include "qv/pref/prconst.h"
#include "qv/pref/prstore.h"
#include "testlib/fuzz.h"
#include "testlib/path.h"

using Bytes = std::vector<u8>;

static Bytes BuildRecord(PrefLocation location) {
    TArray<u8> record;
    PrefDataBuild(location, &record);
    return {record.begin(), record.end()};
}

static void LoadRecord(PrefLocation location, const Bytes & record) {
    PrefDataLoad(location, static_cast<u32>(record.size()), record.data());
}

// Default or custom, shown or hidden.
static PrefPlacement MakeRandomPlacement(TestRandom * random) {
    PrefPlacement placement = {random->Below(2), 0, 0, 0, 0};
    if (random->OneIn(3)) {
        placement.flags |= PREF_PLACEMENT_DEFAULT;
        return placement;
    }
    // Takes one of 16 combinations of the four anchor flags in bits 2 to 5. For example, 5 is
    // shown and anchored to the left.
    placement.flags |= random->Below(16) << 2;
    const bool isOnlyMoved =
        placement.flags > PREF_PLACEMENT_SHOWN && random->OneIn(3);  // without a size of its own
    // On each axis, both edges are relative to one side of the parent, or each to its own.
    const auto setEdges = [&](bool isAnchoredToStart, bool isAnchoredToEnd, f32 * startEdge, f32 * endEdge) {
        // Whole numbers, so that ListValues loses nothing when it turns edges into integers. With
        // position 10 and size 100, the edges are 10 and 110 if anchored to the start, 110 and 10
        // if only to the end, and 10 and 90 if to neither.
        const f32 position = static_cast<f32>(random->Below(400)) - 100,
                  size = isOnlyMoved ? 0 : static_cast<f32>(1 + random->Below(500));
        *startEdge = !isAnchoredToStart && isAnchoredToEnd ? position + size : position;
        *endEdge = isAnchoredToStart ? position + size : isAnchoredToEnd ? position : size - position;
    };
    setEdges(placement.flags & PREF_PLACEMENT_LEFT, placement.flags & PREF_PLACEMENT_RIGHT, &placement.x1,
             &placement.x2);
    setEdges(placement.flags & PREF_PLACEMENT_TOP, placement.flags & PREF_PLACEMENT_BOTTOM, &placement.y1,
             &placement.y2);
    return placement;
}

// Touches all locations, whichever one the caller checks, but no enums and no string other than
// the slot order.
static void ChangeAllRandomly(TestRandom * random) {
    PrefForEach<PrefFlag>([&](PrefFlag pref, const auto &) { PrefSetFlag(pref, random->Below(2)); });
    PrefForEach<PrefValue>([&](PrefValue pref, const PrefValueInfo & info) {
        const auto & [minimum, maximum, clampProc] = info.range;
        // The random shift makes small numbers as likely as large ones, so that records get values
        // of many widths.
        const u32 value = info.flags & PREF_VALUE_MAPPED
                              ? 1 + random->Below(3)
                              : static_cast<u32>(random->Next()) >> random->Below(32);
        // The range is counted in 64 bits: 0 to 0xFFFFFFFF has 2^32 numbers, which would wrap to 0
        // in 32 bits and divide by zero. A range of 10 to 20 turns 25 into 10 + 25 % 11 = 13.
        if (!clampProc) PrefSetValue(pref, minimum + value % (u64{maximum} - minimum + 1));
    });
    PrefForEach<PrefWindow>(
        [&](PrefWindow pref, const auto &) { PrefSetWindow(pref, MakeRandomPlacement(random)); });
    u32 keyMap[OS_KEYS];
    for (u32 & key : keyMap)
        key = random->OneIn(4) ? random->Below(0x10000) : static_cast<u32>(&key - keyMap);
    PrefSetKeyMap(OS_KEYS, keyMap);
    std::u16string slotOrder;
    // At most 254 characters, and none of them is 0, which would end the string early at c_str().
    for (u32 length = random->Below(255); length; --length)
        slotOrder += static_cast<char16_t>(1 + random->Below(0xFFFF));
    PrefSetString(PREF_STRING_SLOT_ORDER, slotOrder.c_str());
}

// The order is fixed, so two lists can be compared directly: flags, values, then five numbers for
// each window. LocalProfile relies on the windows being last.
static std::vector<u32> ListValues(PrefLocation location) {  // all preferences at this location
    std::vector<u32> values;
    PrefForEachIn<PrefFlag>(location,
                            [&](PrefFlag pref, const auto &) { values.push_back(PrefGetFlag(pref)); });
    PrefForEachIn<PrefValue>(location,
                             [&](PrefValue pref, const auto &) { values.push_back(PrefGetValue(pref)); });
    PrefForEachIn<PrefWindow>(location, [&](PrefWindow pref, const auto &) {
        PrefPlacement placement;
        PrefGetWindow(pref, &placement);
        // Goes through i32 because edges can be negative, and converting a negative float straight
        // to an unsigned type is undefined.
        for (const f32 edge :
             {static_cast<f32>(placement.flags), placement.x1, placement.y1, placement.x2, placement.y2})
            values.push_back(static_cast<u32>(static_cast<i32>(edge)));
    });
    if (location == PREF_LOCATION_ACCT) {
        values.insert(values.end(), PrefGetKeyMap(), PrefGetKeyMap() + OS_KEYS);
        const std::u16string slotOrder = PrefGetString(PREF_STRING_SLOT_ORDER);
        values.insert(values.end(), slotOrder.begin(), slotOrder.end());
    }
    return values;
}

TEST(PrefData, RecordsRoundTrip) {
    FakeClockStart(0);
    PrefInit(PREF_CALLBACKS);
    TestRandom random;
    for (u32 round = 0; round < 200; ++round)
        for (const PrefLocation location : {PREF_LOCATION_ACCT, PREF_LOCATION_CHAR}) {
            ChangeAllRandomly(&random);
            const auto values = ListValues(location);
            const Bytes record = BuildRecord(location);
            ASSERT_LE(record.size(), location == PREF_LOCATION_ACCT ? 2048u : 256u);
            // Without the reset, a load that did nothing would pass, as the values would still be
            // there.
            PrefResetServerPrefs();
            if (location == PREF_LOCATION_ACCT)
                PrefLoadAccountRecord(static_cast<u32>(record.size()), record.data());
            else
                PrefLoadCharacterRecord(static_cast<u32>(record.size()), record.data());
            ASSERT_EQ(ListValues(location), values) << "round " << round;
        }
}

// The record is written by hand, byte by byte.
TEST(PrefData, KnownRecord) {
    FakeClockStart(0);
    PrefInit(PREF_CALLBACKS);
    // After the version come chunks: a letter, a length in two bytes, low byte first, and that
    // many bytes of content. For flags, values and windows, this starts with the number of mask
    // bytes and a mask with one bit per id: 0, 0, 0, 0x20 is bit 5 of byte 3, so id 29.
    const Bytes record = {
        8,   0,                                                      // version
        'z', 5,  0, 1, 2,   3,   4,   5,                             // from a newer version
        'f', 3,  0, 1, 8,   0,                                       // id 3, off
        'K', 6,  0, 1, 0,   116, 0,   0x34, 0x12,                    // the last key
        's', 5,  0, 2, 'a', 0,   'b', 0,                             // no terminator
        'v', 7,  0, 4, 0,   0,   0,   0x20, 0x21, 1,                 // id 29: width 1, then 0x48 in 8 bits
        'w', 10, 0, 4, 1,   0,   0,   0,    0x63, 10, 100, 20, 110,  // id 0
    };
    LoadRecord(PREF_LOCATION_ACCT, record);
    EXPECT_EQ(PrefGetFlag(PREF_FLAG_MOUSE_WALK), 0u);
    EXPECT_EQ(PrefGetKeyMap()[116], 0x1234u);
    EXPECT_EQ(std::u16string(PrefGetString(PREF_STRING_SLOT_ORDER)), u"ab");
    // The bytes 0x21 and 1 form 0x121. Its two lowest bits are the width code 1, and 0x121 >> 2 is
    // 0x48.
    EXPECT_EQ(PrefGetValue(PREF_VALUE_DISTRICT_LANGUAGE), 0x48u);
    PrefPlacement placement;
    PrefGetWindow(PREF_WINDOW_COMPASS, &placement);
    // Each axis is stored as position and size. The window is anchored to the left, so x2 is 10 +
    // 100 = 110. Vertically it has no anchor, so y2 is 110 - 20 = 90.
    EXPECT_EQ(placement.flags, 5u);
    EXPECT_EQ(placement.x1, 10);
    EXPECT_EQ(placement.y1, 20);
    EXPECT_EQ(placement.x2, 110);
    EXPECT_EQ(placement.y2, 90);

    // Version 9 is ignored as a whole: byte 15 now turns the flag on, but it stays off from the
    // load before.
    Bytes newerRecord = record;
    newerRecord[0] = 9;
    newerRecord[15] = 8;  // id 3, on
    LoadRecord(PREF_LOCATION_ACCT, newerRecord);
    EXPECT_EQ(PrefGetFlag(PREF_FLAG_MOUSE_WALK), 0u);
}

// Other programs read these records, too, and a round trip cannot verify their format.
TEST(PrefData, WritesKnownRecords) {
    FakeClockStart(0);
    PrefInit(PREF_CALLBACKS);
    PrefSetWindow(PREF_WINDOW_MINIONS, {PREF_PLACEMENT_SHOWN | PREF_PLACEMENT_LEFT, -200, 20, -100, 90});
    // The flags have two masks of 8 bytes: the ids present, then those that are on. This tells a
    // flag that is off from one that is not in the record.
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
    EXPECT_EQ(BuildRecord(PREF_LOCATION_CHAR), expected);

    // A value uses 4, 8, 16 or 32 bits: the smallest size that leaves its top bit free. Four values fill whole bytes.
    const auto accountBytes = [](u32 value) {
        for (const PrefValue pref : {PREF_VALUE_DISTRICT_LANGUAGE, PREF_VALUE_DISTRICT_TERRITORY,
                                     PREF_VALUE_DISTRICT_OWN_LANGUAGE, PREF_VALUE_DISTRICT_OWN_TERRITORY})
            PrefSetValue(pref, value);
        return BuildRecord(PREF_LOCATION_ACCT).size();
    };
    const usize minBytes = accountBytes(0);
    const std::pair<u32, u32> WIDTHS[] = {{7, 4}, {8, 8}, {127, 8}, {128, 16}, {32767, 16}, {32768, 32}};
    // Four values with bits - 4 more bits each add (bits - 4) * 4 / 8 bytes. 128 would set the top
    // bit of 8, so it takes 16 and adds 6 bytes.
    for (const auto & [value, bits] : WIDTHS)
        EXPECT_EQ(accountBytes(value) - minBytes, (bits - 4) / 2) << value;
}

TEST(PrefData, LargestRecordFitsMessage) {
    FakeClockStart(0);
    PrefInit(PREF_CALLBACKS);
    u32 keyMap[OS_KEYS];
    std::fill_n(keyMap, OS_KEYS, 0xFFFF);
    PrefSetKeyMap(OS_KEYS, keyMap);
    PrefSetString(PREF_STRING_SLOT_ORDER, std::u16string(PREF_STRING_CHARS - 1, 'x').c_str());
    PrefForEach<PrefValue>([](PrefValue pref, const PrefValueInfo & info) {
        if (!info.flags) PrefSetValue(pref, 0xFFFFFFFF);
    });
    // Without anchors, the size is 1000 + 1000 = 2000 on each axis. Neither it nor the position
    // fits into one byte.
    PrefForEach<PrefWindow>(
        [](PrefWindow pref, const auto &) { PrefSetWindow(pref, {0, 1000, 1000, 1000, 1000}); });
    const Bytes record = BuildRecord(PREF_LOCATION_ACCT);
    EXPECT_LE(record.size(), 2048u);
    LoadRecord(PREF_LOCATION_ACCT, record);
    EXPECT_EQ(std::u16string(PrefGetString(PREF_STRING_SLOT_ORDER)), std::u16string(254, 'x'));
}

TEST(PrefData, UpgradesOldRecords) {
    FakeClockStart(0);
    PrefInit(PREF_CALLBACKS);
    const auto getFlag = [](PrefLocation location, u32 id) {
        return PrefGetFlag(PrefFindById<PrefFlag>(location, id));
    };

    // Version 1: flag 6 was inverted, and keys had one byte.
    LoadRecord(PREF_LOCATION_ACCT, {1, 0, 'f', 0x10, 0, 'k', 1, 116, 7});
    // Items have no length here. The flags are two bytes of bits, and 0x10 turns on id 4 alone.
    EXPECT_EQ(getFlag(PREF_LOCATION_ACCT, 3), 0u);
    EXPECT_EQ(getFlag(PREF_LOCATION_ACCT, 4), 1u);
    EXPECT_EQ(getFlag(PREF_LOCATION_ACCT, 5), 0u);
    EXPECT_EQ(PrefGetKeyMap()[116], 7u);

    // Version 3: window id 17 was open, and is closed by the upgrade.
    LoadRecord(PREF_LOCATION_ACCT, {3, 0, 'w', 4, 0, 0, 2, 0, 0x63, 10, 100, 20, 110});
    PrefPlacement placement;
    PrefGetWindow(PREF_WINDOW_TOURNAMENT, &placement);
    // 0x63 means shown and left, as in KnownRecord. The upgrade clears only the shown bit, so the
    // edges survive.
    EXPECT_EQ(placement.flags, PREF_PLACEMENT_LEFT);
    EXPECT_EQ(placement.x2, 110);

    // Version 4: the layout of window id 57 has changed since, so its placement is reset.
    Bytes record = {4, 0, 'w', 13, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0x63, 10, 100, 20, 110};
    // The mask starts at byte 6. Id 57 is bit 1 of mask byte 7, so byte 13 becomes 2.
    record[6 + 57 / 8] = 1u << 57 % 8;
    LoadRecord(PREF_LOCATION_ACCT, record);
    EXPECT_TRUE(PrefIsWindowDefault(PREF_WINDOW_OBSERVE_AUTO));
    record[0] = 5;
    LoadRecord(PREF_LOCATION_ACCT, record);
    EXPECT_FALSE(PrefIsWindowDefault(PREF_WINDOW_OBSERVE_AUTO));

    // Version 4 of the character's record: keys and windows are ignored; flag 6 is off, flag 7 on.
    LoadRecord(PREF_LOCATION_CHAR,
               {4, 0, 'k', 1, 2, 3, 'w', 1, 94, 0x21, 1, 2, 3, 0, 4, 0, 'f', 0xC0, 0, 0x80, 0});
    // The ignored items have no length, so the loader must know their layout to find 'f' behind
    // them. 0xC0 names ids 6 and 7, and 0x80 turns on only 7.
    EXPECT_EQ(getFlag(PREF_LOCATION_CHAR, 6), 0u);
    EXPECT_EQ(getFlag(PREF_LOCATION_CHAR, 7), 1u);
    EXPECT_TRUE(PrefIsWindowDefault(PREF_WINDOW_MINIONS));

    // Version 3 lists only set flags. A record with an item that this version did not have is ignored.
    LoadRecord(PREF_LOCATION_CHAR, {3, 0, 'f', 0x40, 0, 'w', 0});
    // The flags precede the item that spoils the record, so they must not take effect before the
    // rest is checked.
    EXPECT_EQ(getFlag(PREF_LOCATION_CHAR, 6), 0u);
    LoadRecord(PREF_LOCATION_CHAR, {3, 0, 'f', 0x40, 0});
    EXPECT_EQ(getFlag(PREF_LOCATION_CHAR, 6), 1u);
    EXPECT_EQ(getFlag(PREF_LOCATION_CHAR, 7), 1u);
}

static HArchive OpenArchive(const TestFolder & folder) {
    const HArchive archive =
        FileOpenArchive(ToProgramPath(folder.File("Qv.dat")).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
    FileSetDefaultArchive(archive);
    return archive;
}

TEST(PrefData, LocalProfile) {
    FakeClockStart(0);
    PrefInit(PREF_CALLBACKS);
    TestRandom random;
    ChangeAllRandomly(&random);
    PrefSetEnum(PREF_ENUM_FPS_LIMIT, 3);
    PrefSetString(PREF_STRING_EMAIL, u" \"a, b\" ; c");
    const auto values = ListValues(PREF_LOCATION_LOCAL);
    FakeClockAdvance(3000);  // there is no archive yet

    // A failed save is repeated later, without another change.
    const TestFolder folder;
    HArchive archive = OpenArchive(folder);
    FakeClockAdvance(30000);
    HandleClose(archive);

    archive = OpenArchive(folder);
    // Gives the load something to restore. The clock is not advanced before PrefLoadLocal, so that
    // no timed save replaces the file first.
    ChangeAllRandomly(&random);
    PrefSetEnum(PREF_ENUM_FPS_LIMIT, 1);
    PrefSetString(PREF_STRING_EMAIL, u"");
    PrefLoadLocal();
    PrefStoreDefaultWindow(PREF_WINDOW_OPTIONS_PREGAME);  // the one local window is not stored
    EXPECT_EQ(PrefGetEnum(PREF_ENUM_FPS_LIMIT), 3);
    EXPECT_EQ(std::u16string(PrefGetString(PREF_STRING_EMAIL)), u" a, b ; c");
    auto loaded = ListValues(PREF_LOCATION_LOCAL);
    // The last five numbers are the flags and edges of the local window, which was not stored.
    EXPECT_TRUE(std::equal(loaded.begin(), loaded.end() - 5, values.begin()));

    // Unknown options leave the current value.
    const std::u16string text = u"\uFEFF[Prefs]\nFpsLimit=4\nUiScale=2\nVolMusic=101\n";
    // PrefLoadLocal reads the profile from the file with id 3, as UTF-16 with two bytes per unit.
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

// Each location has its own static, set up once. Preferences are not reset between inputs, so
// records load on top of earlier ones.
template <PrefLocation LOCATION>
static void FuzzRecord(const u8 * data, usize bytes) {
    static const bool s_isReady = (FakeClockStart(0), PrefInit(PREF_CALLBACKS), true);
    if (s_isReady) PrefDataLoad(LOCATION, static_cast<u32>(bytes), bytes ? data : nullptr);
}
FUZZ_TARGET(PrefDataLoadAccount) { FuzzRecord<PREF_LOCATION_ACCT>(data, bytes); }
FUZZ_TARGET(PrefDataLoadCharacter) { FuzzRecord<PREF_LOCATION_CHAR>(data, bytes); }
