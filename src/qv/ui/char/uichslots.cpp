#include "qv/ui/char/uichslots.h"
#include "base/rtl/str.h"
#include "qv/char/chsummary.h"
#include "qv/pref/prapi.h"
#include <algorithm>

static constexpr u32 MAX_SLOTS = 127;  // must fit into a byte of the preference

u32 UiCharSlotsCount() {
    constexpr u32 FEATURE_SLOTS = 1, INITIAL_SLOTS = 2;
    return std::min(GcGetAccountFeatureCount(FEATURE_SLOTS), MAX_SLOTS - INITIAL_SLOTS) + INITIAL_SLOTS;
}

// --- stored slots -------------------------------------------------------------------------------------

namespace {

constexpr i32 NO_SLOT = -1;

struct SlotEntry {
    CharacterSummary character;
    i32 slot = NO_SLOT;
};
using SlotList = std::vector<SlotEntry>;

}  // namespace

static bool IsNameBefore(const SlotEntry & a, const SlotEntry & b) {
    return StrCmp(a.character.name, b.character.name) < 0;
}

static SlotList GetCharactersSortedByName() {
    SlotList list;
    SlotEntry entry;
    for (u32 i = 0; GcGetCharacter(i, &entry.character); ++i)
        if (!entry.character.deletion) list.push_back(entry);  // 0: not being deleted
    std::sort(list.begin(), list.end(), IsNameBefore);
    return list;
}

// Characters without a stored slot get the lowest free ones. Returns whether the stored slots are valid.
static bool LoadSlots(SlotList * list, u32 slotCount) {
    std::vector<bool> isTaken(std::max<usize>(slotCount, list->size()));
    bool isValid = true;
    const char16_t * packedSlots = PrefGetString(PREF_STRING_SLOT_ORDER);
    // Each character of the string contains the bytes of two entries.
    for (usize i = 0; i < list->size(); ++i) {
        const u32 slotPlusOne = packedSlots[i / 2] >> i % 2 * 8 & 255;
        if (!slotPlusOne) break;
        if (slotPlusOne > isTaken.size() || slotPlusOne > MAX_SLOTS || isTaken[slotPlusOne - 1]) {
            isValid = false;
            continue;
        }
        (*list)[i].slot = static_cast<i32>(slotPlusOne) - 1;
        isTaken[slotPlusOne - 1] = true;
    }
    usize nextFreeSlot = 0;
    for (SlotEntry & entry : *list) {
        if (entry.slot != NO_SLOT) continue;
        while (nextFreeSlot < isTaken.size() && isTaken[nextFreeSlot]) ++nextFreeSlot;
        entry.slot = static_cast<i32>(nextFreeSlot++);
    }
    return isValid;
}

static void SaveSlots(const SlotList & list) {
    char16_t packedSlots[PREF_STRING_CHARS] = {};
    const usize count = std::min<usize>(list.size(), MAX_SLOTS);
    for (usize i = 0; i < count; ++i)
        packedSlots[i / 2] |=
            static_cast<char16_t>(std::min<u32>(static_cast<u32>(list[i].slot) + 1, MAX_SLOTS) << i % 2 * 8);
    PrefSetString(PREF_STRING_SLOT_ORDER, packedSlots);
}

// --- sorted slots -------------------------------------------------------------------------------------

static bool IsBeforeWithPvpFirst(const SlotEntry & a, const SlotEntry & b) {
    enum Rank : i32 {
        RANK_PVP,
        RANK_PVE,
        RANK_UNKNOWN
    };
    const auto getRank = [](const SlotEntry & entry) {
        CharSummary summary;
        const bool hasSummary =
            CharSummaryRead(entry.character.summaryBytes, entry.character.summary, &summary);
        return !hasSummary ? RANK_UNKNOWN : summary.isPvp ? RANK_PVP : RANK_PVE;
    };
    const i32 rankA = getRank(a), rankB = getRank(b);
    return rankA != rankB ? rankA < rankB : IsNameBefore(a, b);
}

std::vector<CharacterSummary> UiCharSlotsGetSorted(UiCharSort sort) {
    const u32 slotCount = UiCharSlotsCount();
    SlotList list = GetCharactersSortedByName();
    std::vector<CharacterSummary> slots(std::max<usize>(slotCount, list.size()));
    if (sort == UI_CHAR_SORT_NAME || sort == UI_CHAR_SORT_PVP_FIRST) {
        if (sort == UI_CHAR_SORT_PVP_FIRST) std::sort(list.begin(), list.end(), IsBeforeWithPvpFirst);
        for (usize i = 0; i < list.size(); ++i) slots[i] = list[i].character;
        return slots;
    }
    if (!LoadSlots(&list, slotCount)) SaveSlots(list);
    for (const SlotEntry & entry : list) slots[static_cast<usize>(entry.slot)] = entry.character;
    return slots;
}

u32 UiCharSlotsCountCharacters() { return static_cast<u32>(GetCharactersSortedByName().size()); }

// --- changes ------------------------------------------------------------------------------------------

static auto FindByName(SlotList & list, const char16_t * name) {
    return std::find_if(list.begin(), list.end(),
                        [&](const SlotEntry & entry) { return !StrCmp(entry.character.name, name); });
}
static void SetName(SlotEntry * entry, const char16_t * name) {
    StrCopy(entry->character.name, name, CHARACTER_NAME_CHARS);
}

// The server's list may already contain the change or not. So each function first restores the names to which the
// stored slots belong.

void UiCharSlotsAdd(const char16_t * name, u32 slot) {
    SlotList list = GetCharactersSortedByName();
    if (const auto found = FindByName(list, name); found != list.end()) list.erase(found);
    LoadSlots(&list, UiCharSlotsCount());
    const auto isTaken = [&] {
        return std::ranges::any_of(
            list, [&](const SlotEntry & entry) { return entry.slot == static_cast<i32>(slot); });
    };
    if (isTaken() || slot >= MAX_SLOTS) {  // use the lowest free slot instead
        slot = 0;
        while (isTaken()) ++slot;
    }
    SlotEntry & newEntry = list.emplace_back();
    SetName(&newEntry, name);
    newEntry.slot = static_cast<i32>(slot);
    std::sort(list.begin(), list.end(), IsNameBefore);
    SaveSlots(list);
}

void UiCharSlotsRename(const char16_t * oldName, const char16_t * newName) {
    // The stored slots are still sorted by the old name, so read them with the old name in the list.
    SlotList list = GetCharactersSortedByName();
    if (const auto found = FindByName(list, newName); found != list.end()) SetName(&*found, oldName);
    std::sort(list.begin(), list.end(), IsNameBefore);
    LoadSlots(&list, UiCharSlotsCount());
    if (const auto found = FindByName(list, oldName); found != list.end()) SetName(&*found, newName);
    std::sort(list.begin(), list.end(), IsNameBefore);
    SaveSlots(list);
}

void UiCharSlotsRemove(const char16_t * name) {
    // The stored slots still include the character, even if the account's list no longer does.
    SlotList list = GetCharactersSortedByName();
    if (FindByName(list, name) == list.end()) SetName(&list.emplace_back(), name);
    std::sort(list.begin(), list.end(), IsNameBefore);
    LoadSlots(&list, UiCharSlotsCount());
    list.erase(FindByName(list, name));
    SaveSlots(list);
}
