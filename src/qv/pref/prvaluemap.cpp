/*
 * Gives callers the static table that pairs a preference's values with their stored numbers.
 */
#include "qv/pref/prapi.h"
#include "qv/pref/prconst.h"

// N comes from the array itself, so the count can't drift from the table; only the pointer is
// passed on, so entries must outlive the call.
template <usize N>
static void SetMapping(const PrefMapping (&entries)[N], const PrefMapping ** table, u32 * count) {
    *table = entries;
    *count = N;
}

void UiPrefGetValueMap(PrefValue pref, const PrefMapping ** table, u32 * count) {
    // The first value of each map is the default.
    static constexpr PrefMapping PARTY_SORT_MAP[] = {{.value = 1, .storedValue = 0},
                                                     {.value = 0, .storedValue = 1}};
    static constexpr PrefMapping THREE_OPTIONS_MAP[] = {{2, 2}, {0, 0}, {1, 1}};
    // Not an identity map: value 3 is stored as 7, and 4 to 7 are stored one lower, as 3 to 6.
    static constexpr PrefMapping SKILL_SORT_MAP[] = {{0, 0}, {1, 1}, {2, 2}, {3, 7},
                                                     {4, 3}, {5, 4}, {6, 5}, {7, 6}};
    *table = nullptr;
    *count = 0;
    switch (pref) {
    case PREF_VALUE_AUTO_TOURN_PARTY_SORT: return SetMapping(PARTY_SORT_MAP, table, count);
    case PREF_VALUE_SKILL_LIST_FILTER_RARITY:
    case PREF_VALUE_SKILL_LIST_VIEW_MODE: return SetMapping(THREE_OPTIONS_MAP, table, count);
    case PREF_VALUE_SKILL_LIST_SORT_METHOD: return SetMapping(SKILL_SORT_MAP, table, count);
    // No map: the caller gets null and 0.
    default: return;
    }
}
