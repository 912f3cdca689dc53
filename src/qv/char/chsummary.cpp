#include "qv/char/chsummary.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include <algorithm>
#include <cstring>
#include <tuple>

// --- stored format --------------------------------------------------------------------------------------

namespace {

constexpr u32 VERSION = 6;
constexpr u32 APPEARANCE_ONLY_BYTES = 8;  // characters who have never left a map
constexpr u32 EMPTY_SUMMARY_BYTES = 1;    // a single 0: no data yet

#pragma pack(push, 1)
struct StoredItem {
    u16 compositeId;
    u16 color;
    u8 material;
};
struct StoredSummary {
    u32 version;
    u32 appearance;
    NetKey hallKey;
    u32 map;
    u32 location;
    u32 flags;  // IS_PVP_FLAG, COSTUME_SHOWN_FLAG and the shifted values below
    u8 itemCount;
};
#pragma pack(pop)
static_assert(sizeof(StoredSummary) == 37 && sizeof(StoredItem) == 5);
static_assert(sizeof(StoredSummary) + CpsSummary::ITEMS * sizeof(StoredItem) <= CHARACTER_SUMMARY_BYTES);

constexpr u32 IS_PVP_FLAG = 0x1, COSTUME_SHOWN_FLAG = 0x2;
constexpr u32 CHAPTER_SHIFT = 4, SECONDARY_SHIFT = 8, LEVEL_SHIFT = 16;
constexpr u32 CHAPTER_MASK = 15, SECONDARY_MASK = 15, LEVEL_MASK = 255;

}  // namespace

static u32 GetProfession(u32 appearance) {
    return CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, appearance);
}

static bool DecodeSummary(const u8 * data, u32 bytes, CharSummary * summary) {
    StoredSummary stored;
    if (bytes < sizeof stored || bytes > CHARACTER_SUMMARY_BYTES) return false;
    std::memcpy(&stored, data, sizeof stored);
    if (stored.version != VERSION || stored.itemCount > CpsSummary::ITEMS ||
        bytes < sizeof stored + stored.itemCount * sizeof(StoredItem))
        return false;
    summary->appearance = stored.appearance;
    summary->hallKey = stored.hallKey;
    summary->lastMap = stored.map;
    summary->location = stored.location;
    summary->isPvp = (stored.flags & IS_PVP_FLAG) != 0;
    summary->isCostumeShown = (stored.flags & COSTUME_SHOWN_FLAG) != 0;
    summary->chapter = stored.flags >> CHAPTER_SHIFT & CHAPTER_MASK;
    summary->secondaryProfession = stored.flags >> SECONDARY_SHIFT & SECONDARY_MASK;
    summary->level = stored.flags >> LEVEL_SHIFT & LEVEL_MASK;
    summary->itemCount = stored.itemCount;
    for (u32 i = 0; i < stored.itemCount; ++i) {
        StoredItem item;
        std::memcpy(&item, data + sizeof stored + i * sizeof item, sizeof item);
        summary->items[i] = {item.compositeId, item.color, item.material};
    }
    return true;
}

bool CharSummaryRead(u32 bytes, const void * data, CharSummary * summary) {
    *summary = {};
    const u8 * storedBytes = static_cast<const u8 *>(data);
    if (!bytes) return false;
    if (bytes == EMPTY_SUMMARY_BYTES) return !*storedBytes;  // a single zero: no details are known
    CharSummary newSummary;
    if (bytes == APPEARANCE_ONLY_BYTES)
        std::memcpy(&newSummary.appearance, storedBytes, sizeof newSummary.appearance);
    else if (!DecodeSummary(storedBytes, bytes, &newSummary))
        return false;
    if (GetProfession(newSummary.appearance) >= CHAR_PROFESSIONS ||
        newSummary.secondaryProfession >= CHAR_PROFESSIONS)
        return false;
    *summary = newSummary;
    return true;
}

u32 CharSummaryWrite(const CharSummary & summary, u8 (&data)[CHARACTER_SUMMARY_BYTES]) {
    const auto packBits = [](u32 value, u32 max, u32 shift) { return std::min(value, max) << shift; };
    const u32 count = std::min(summary.itemCount, CpsSummary::ITEMS);
    const StoredSummary stored = {
        .version = VERSION,
        .appearance = summary.appearance,
        .hallKey = summary.hallKey,
        .map = summary.lastMap,
        .location = summary.location,
        .flags = (summary.isPvp ? IS_PVP_FLAG : 0) | (summary.isCostumeShown ? COSTUME_SHOWN_FLAG : 0) |
                 packBits(summary.chapter, CHAPTER_MASK, CHAPTER_SHIFT) |
                 packBits(summary.secondaryProfession, SECONDARY_MASK, SECONDARY_SHIFT) |
                 packBits(summary.level, LEVEL_MASK, LEVEL_SHIFT),
        .itemCount = static_cast<u8>(count)};
    std::memcpy(data, &stored, sizeof stored);
    for (u32 i = 0; i < count; ++i) {
        const CpsSummaryItem & item = summary.items[i];
        const StoredItem storedItem = {static_cast<u16>(item.compositeId), static_cast<u16>(item.color),
                                       static_cast<u8>(item.material)};
        std::memcpy(data + sizeof stored + i * sizeof storedItem, &storedItem, sizeof storedItem);
    }
    return static_cast<u32>(sizeof stored + count * sizeof(StoredItem));
}

// --- updates --------------------------------------------------------------------------------------------

static bool HasSameItems(const CharSummary & a, const CharSummary & b) {
    return std::equal(a.items, a.items + a.itemCount, b.items, b.items + b.itemCount,
                      [](const CpsSummaryItem & itemA, const CpsSummaryItem & itemB) {
                          return itemA.compositeId == itemB.compositeId && itemA.color == itemB.color &&
                                 itemA.material == itemB.material;
                      });
}

bool CharSummaryUpdate(CharSummary * summary, const CharSummary & current, bool hasLocation) {
    CharSummary newSummary = current;
    newSummary.itemCount = std::min(current.itemCount, CpsSummary::ITEMS);
    if (current.isPvp && current.chapter == 1) newSummary.chapter = 0;  // none
    const bool isRemembered =
        current.lastMap >= MAP_COUNT || !(ConstMissionGet(current.lastMap).flags & MISSION_NOT_REMEMBERED);
    if (!hasLocation || !isRemembered) {
        newSummary.hallKey = summary->hallKey;
        newSummary.lastMap = summary->lastMap;
        newSummary.location = summary->location;
    }
    const auto toTuple = [](const CharSummary & s) {
        return std::tuple(s.appearance, s.chapter, s.level, s.isPvp, s.secondaryProfession, s.isCostumeShown,
                          s.lastMap, s.location);
    };
    if (toTuple(*summary) == toTuple(newSummary) && summary->hallKey == newSummary.hallKey &&
        HasSameItems(*summary, newSummary))
        return false;
    *summary = newSummary;
    return true;
}
