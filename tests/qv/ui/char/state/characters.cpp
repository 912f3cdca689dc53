// Stored data of characters: their slots on the select screen, and their summaries.
#include "base/rtl/str.h"
#include "qv/char/chsummary.h"
#include "qv/const/constchar.h"
#include "qv/pref/prapi.h"
#include "qv/ui/char/uichslots.h"
#include "testlib/fuzz.h"
#include <algorithm>
#include <map>

// Fakes of the login server and the preference.
static std::vector<CharacterSummary> s_characters;
// Each byte is a one-based slot, and the low byte of a unit belongs to the earlier character:
// u"\x0206" puts the first character in slot 5 and the second in slot 1, counted from zero.
static std::u16string s_order;
static u32 s_slotCount = 10;

// An index past the end still overwrites the summary with an empty one, so only the return value
// tells a missing character from a stored one.
bool GcGetCharacter(u32 index, CharacterSummary * summary) {
    *summary = index < s_characters.size() ? s_characters[index] : CharacterSummary{};
    return index < s_characters.size();
}
u32 GcGetAccountFeatureCount(u32) { return s_slotCount; }
// The pointer leads into s_order itself and is valid only until the next PrefSetString assigns to
// it.
const char16_t * PrefGetString(PrefString) { return s_order.c_str(); }
void PrefSetString(PrefString, const char16_t * text) { s_order = text; }

// Skips characters marked as deleted. Their entries stay in the list, so a name can be added again
// after its removal. The returned pointer must not be kept across a push_back, which may move the
// elements.
static CharacterSummary * Find(const std::u16string & name) {
    for (CharacterSummary & each : s_characters)
        if (!each.deletion && name == each.name) return &each;
    return nullptr;
}

// The position in the sorted list is the slot, and an entry without a name is a free slot.
// Comparing by name makes the result independent of the order of s_characters.
static std::map<std::u16string, u32> GetSlotsByName() {
    std::map<std::u16string, u32> slotsByName;
    const std::vector<CharacterSummary> slots = UiCharSlotsGetSorted(UI_CHAR_SORT_SLOT);
    for (u32 i = 0; i < slots.size(); ++i)
        if (slots[i].name[0]) slotsByName[slots[i].name] = i;
    return slotsByName;
}

TEST(CharSlots, ChangesKeepSlotsOfOtherCharacters) {
    TestRandom random;
    // Names are short so that they repeat: about a third have one letter, with just 26 possible
    // values. Existing and previously removed names therefore come up often.
    const auto makeRandomName = [&] {
        std::u16string name(1 + random.Below(3), u'A');
        for (char16_t & letter : name) letter = static_cast<char16_t>(u'A' + random.Below(26));
        return name;
    };
    // The model that the real slots are compared with; each operation below is applied to both.
    std::map<std::u16string, u32> expectedSlots;
    for (u32 i = 0; i < 4000; ++i) {
        const std::u16string name = makeRandomName();
        // Goes up to 11 with 10 slots, so characters are also placed beyond the slots of the
        // account and must stay there.
        const u32 slot = random.Below(s_slotCount + 2);
        const bool isFree =
            std::ranges::none_of(expectedSlots, [&](const auto & each) { return each.second == slot; });
        const bool isServerFirst = random.OneIn(2);  // its list has changed before the answer arrives
        // A taken name, a taken slot or the coin leads to the other branch, which removes or
        // renames an existing character.
        if (!Find(name) && isFree && random.OneIn(2)) {
            CharacterSummary added = {};
            StrCopy(added.name, name.c_str(), CHARACTER_NAME_CHARS);
            // Exactly one of the two push_back calls runs, so the character is listed once
            // whichever side is first.
            if (isServerFirst) s_characters.push_back(added);
            UiCharSlotsAdd(name.c_str(), slot);
            if (!isServerFirst) s_characters.push_back(added);
            expectedSlots[name] = slot;
        } else if (!expectedSlots.empty()) {
            const auto changed =
                std::next(expectedSlots.begin(), random.Below(static_cast<u32>(expectedSlots.size())));
            // Copies the pair instead of referring to it, because the entry is erased from the map
            // below while both values are still needed.
            const auto [oldName, oldSlot] = *changed;
            // Never null: each name in the model has an entry in s_characters that is not deleted.
            CharacterSummary * character = Find(oldName);
            if (random.OneIn(2)) {
                if (isServerFirst) character->deletion = 1;
                UiCharSlotsRemove(oldName.c_str());
                character->deletion = 1;
                expectedSlots.erase(oldName);
            } else if (!Find(name)) {
                if (isServerFirst) StrCopy(character->name, name.c_str(), CHARACTER_NAME_CHARS);
                UiCharSlotsRename(oldName.c_str(), name.c_str());
                // Goes through the pointer, since a search for the old name would fail if the
                // server has already renamed the character. Repeating the copy does no harm.
                StrCopy(character->name, name.c_str(), CHARACTER_NAME_CHARS);
                expectedSlots.erase(oldName);
                expectedSlots[name] = oldSlot;
            }
        }
        // Stops at the first difference, because every later comparison would fail as well; the
        // printed index tells which step caused it.
        ASSERT_EQ(GetSlotsByName(), expectedSlots) << i;
    }
}

TEST(CharSlots, RepairsInvalidSlotOrder) {
    // The list is shared by the tests of this program and may still hold the random characters.
    s_characters.clear();
    for (const char16_t * name : {u"Anna", u"Bert", u"Cora"}) {
        CharacterSummary & added = s_characters.emplace_back();
        StrCopy(added.name, name, CHARACTER_NAME_CHARS);
    }
    // Covers slots used twice, as in u"\x0101", slots far beyond the count, as the 255 in
    // u"\xFF02", and more entries than there are characters.
    for (const std::u16string & order : {u"", u"\x0101", u"\xFF02", u"\x7F7F\x7F", u"\x0203\x0101\x0404"}) {
        s_order = order;
        EXPECT_EQ(GetSlotsByName().size(), 3u);
        // Reading may write a repaired order back. A second read must then leave the string alone,
        // or the preference would change on each visit.
        const std::u16string repaired = s_order;
        EXPECT_EQ(GetSlotsByName().size(), 3u);
        EXPECT_EQ(s_order, repaired);
    }
    s_order = u"\x0206";  // slots 6 and 2; none for the third character
    // The stored 6 and 2 become 5 and 1, and Cora, who has no entry, gets the free slot 0.
    EXPECT_EQ(GetSlotsByName(), (std::map<std::u16string, u32>{{u"Anna", 5}, {u"Bert", 1}, {u"Cora", 0}}));
}

// --- summaries

static CharSummary CreateTestSummary() {
    // itemCount must match the items listed. The second item has values with all 16 and all 8 bits
    // set, so a field stored with fewer bits would not survive the round trip.
    CharSummary summary = {.appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, 3),
                           .chapter = 2,
                           .itemCount = 2,
                           .items = {{11, 3, 43}, {3802, 0xFFFF, 255}},
                           .level = 20,
                           .lastMap = 5,
                           .location = 7,
                           .secondaryProfession = 10,
                           .isCostumeShown = true};
    summary.hallKey.bytes[3] = 9;
    return summary;
}

TEST(CharSummary, ReadReturnsWrittenValues) {
    const CharSummary summary = CreateTestSummary();
    u8 bytes[CHARACTER_SUMMARY_BYTES];
    const u32 count = CharSummaryWrite(summary, bytes);
    CharSummary read;
    ASSERT_TRUE(CharSummaryRead(count, bytes, &read));
    // The update serves as the comparison here: it returns false when the summary just read has no
    // reportable difference from the original.
    EXPECT_FALSE(CharSummaryUpdate(&read, summary, true)) << "nothing differs";
    EXPECT_FALSE(CharSummaryRead(count - 1, bytes, &read)) << "truncated item";
    // The successful read above left two items in the same object, so a failed read has to clear
    // the count.
    EXPECT_EQ(read.itemCount, 0u);
    bytes[36] = 6;  // items
    // Six items are refused even though the whole buffer is offered.
    EXPECT_FALSE(CharSummaryRead(CHARACTER_SUMMARY_BYTES, bytes, &read));

    // Short data is valid, too: 8 bytes with the appearance and a zero are enough.
    const u32 appearanceAlone[] = {summary.appearance, 0};
    EXPECT_TRUE(CharSummaryRead(8, appearanceAlone, &read));
    EXPECT_EQ(read.appearance, summary.appearance);
    EXPECT_TRUE(CharSummaryRead(1, "", &read));
    EXPECT_FALSE(CharSummaryRead(0, "", &read));
}

TEST(CharSummary, UpdateReportsChanges) {
    // Moving lastMap from 5 to 6 counts only if hasLocation is set. The values 64 and 7 do not
    // count even then; 7 is also the location of the test summary.
    const struct {
        const char * description;
        void (*change)(CharSummary *);
        bool hasLocation, isChange;
    } CASES[] = {
        {"level", [](CharSummary * summary) { ++summary->level; }, true, true},
        {"costume", [](CharSummary * summary) { summary->isCostumeShown = false; }, true, true},
        {"dye", [](CharSummary * summary) { summary->items[1].color = 1; }, true, true},
        {"map", [](CharSummary * summary) { summary->lastMap = 6; }, true, true},
        {"mission", [](CharSummary * summary) { summary->lastMap = 64; }, true, false},
        {"match", [](CharSummary * summary) { summary->lastMap = 7; }, true, false},
        {"map without location", [](CharSummary * summary) { summary->lastMap = 6; }, false, false},
    };
    for (const auto & each : CASES) {
        CharSummary storedSummary = CreateTestSummary(), summary = storedSummary;
        each.change(&summary);
        EXPECT_EQ(CharSummaryUpdate(&storedSummary, summary, each.hasLocation), each.isChange)
            << each.description;
        // The first call must have stored a reported change, so the same summary is no news the
        // second time. Ignored changes stay ignored.
        EXPECT_FALSE(CharSummaryUpdate(&storedSummary, summary, each.hasLocation)) << each.description;
    }
}

FUZZ_TARGET(CharSummaryRead) {
    CharSummary summary;
    // Every input is parsed, but shorter ones are accepted with fields left out and could grow
    // when written again. 37 bytes reach just past the item count at index 36.
    if (!CharSummaryRead(static_cast<u32>(bytes), data, &summary) || bytes < 37) return;
    u8 rewrittenBytes[CHARACTER_SUMMARY_BYTES];
    // The input may have unused bytes at its end, so the rewritten summary may be shorter but not
    // longer.
    EXPECT_LE(CharSummaryWrite(summary, rewrittenBytes), bytes);
}
