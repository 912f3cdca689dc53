#include "qv/ui/char/uichslots.h"
#include "base/rtl/str.h"
#include "qv/char/chsummary.h"
#include "qv/pref/prapi.h"
#include <algorithm>

static constexpr u32 MOST_PLACES = 127;  // a byte of the preference names one

u32 UiCharSlotsCount() {
    constexpr u32 FEATURE_SLOTS = 1, FIRST = 2;
    return std::min(GcGetAccountFeatureCount(FEATURE_SLOTS), MOST_PLACES - FIRST) + FIRST;
}

// --- the stored order ---------------------------------------------------------------------------------

namespace {

constexpr i32 NOWHERE = -1;

struct Placed {
    CharacterSummary character;
    i32 place = NOWHERE;
};
using PlacedList = std::vector<Placed>;

}  // namespace

static bool IsByName(const Placed & a, const Placed & b) {
    return StrCmp(a.character.name, b.character.name) < 0;
}

static PlacedList Characters() {
    PlacedList list;
    Placed each;
    for (u32 i = 0; GcGetCharacter(i, &each.character); ++i)
        if (!each.character.deletion) list.push_back(each);
    std::sort(list.begin(), list.end(), IsByName);
    return list;
}

// Those who have no place of their own get the lowest free ones. False: what was stored makes no sense.
static bool AssignPlaces(PlacedList * list, u32 places) {
    std::vector<bool> isTaken(std::max<usize>(places, list->size()));
    bool isValid = true;
    const char16_t * order = PrefGetString(PREF_STRING_SLOT_ORDER);
    for (usize i = 0; i < list->size(); ++i) {
        const u32 byte = order[i / 2] >> i % 2 * 8 & 255;
        if (!byte) break;
        if (byte > isTaken.size() || byte > MOST_PLACES || isTaken[byte - 1]) {
            isValid = false;
            continue;
        }
        (*list)[i].place = static_cast<i32>(byte) - 1;
        isTaken[byte - 1] = true;
    }
    usize next = 0;
    for (Placed & each : *list) {
        if (each.place != NOWHERE) continue;
        while (next < isTaken.size() && isTaken[next]) ++next;
        each.place = static_cast<i32>(next++);
    }
    return isValid;
}

static void SavePlaces(const PlacedList & list) {
    char16_t order[PREF_STRING_CHARS] = {};
    const usize count = std::min<usize>(list.size(), MOST_PLACES);
    for (usize i = 0; i < count; ++i)
        order[i / 2] |= static_cast<char16_t>(std::min<u32>(static_cast<u32>(list[i].place) + 1, MOST_PLACES)
                                              << i % 2 * 8);
    PrefSetString(PREF_STRING_SLOT_ORDER, order);
}

// --- what the screen shows ----------------------------------------------------------------------------

static bool IsPvpFirst(const Placed & a, const Placed & b) {
    const auto rank = [](const Placed & each) {
        CharSummary summary;
        const bool isKnown = CharSummaryRead(each.character.summaryBytes, each.character.summary, &summary);
        return !isKnown ? 2 : summary.isPvp ? 0 : 1;
    };
    const i32 rankA = rank(a), rankB = rank(b);
    return rankA != rankB ? rankA < rankB : IsByName(a, b);
}

std::vector<CharacterSummary> UiCharSlotsGetSorted(UiCharSort sort) {
    const u32 places = UiCharSlotsCount();
    PlacedList list = Characters();
    std::vector<CharacterSummary> slots(std::max<usize>(places, list.size()));
    if (sort == UI_CHAR_SORT_NAME || sort == UI_CHAR_SORT_PVP_FIRST) {
        if (sort == UI_CHAR_SORT_PVP_FIRST) std::sort(list.begin(), list.end(), IsPvpFirst);
        for (usize i = 0; i < list.size(); ++i) slots[i] = list[i].character;
        return slots;
    }
    if (!AssignPlaces(&list, places)) SavePlaces(list);
    for (const Placed & each : list) slots[static_cast<usize>(each.place)] = each.character;
    return slots;
}

u32 UiCharSlotsCountCharacters() { return static_cast<u32>(Characters().size()); }

// --- who comes and goes -------------------------------------------------------------------------------

static auto Find(PlacedList & list, const char16_t * name) {
    return std::find_if(list.begin(), list.end(),
                        [&](const Placed & each) { return !StrCmp(each.character.name, name); });
}
static void SetName(Placed * placed, const char16_t * name) {
    StrCopy(placed->character.name, name, CHARACTER_NAME_CHARS);
}

// Each starts from the names that the stored order was made for, whether the server's list has changed already or
// not.

void UiCharSlotsAdd(const char16_t * name, u32 place) {
    PlacedList list = Characters();
    if (const auto found = Find(list, name); found != list.end()) list.erase(found);
    AssignPlaces(&list, UiCharSlotsCount());
    const bool isTaken = std::any_of(
        list.begin(), list.end(), [&](const Placed & each) { return each.place == static_cast<i32>(place); });
    if (isTaken || place >= MOST_PLACES) {  // then the lowest free one
        place = 0;
        while (std::any_of(list.begin(), list.end(),
                           [&](const Placed & each) { return each.place == static_cast<i32>(place); }))
            ++place;
    }
    Placed & added = list.emplace_back();
    SetName(&added, name);
    added.place = static_cast<i32>(place);
    std::sort(list.begin(), list.end(), IsByName);
    SavePlaces(list);
}

void UiCharSlotsRename(const char16_t * oldName, const char16_t * newName) {
    PlacedList list = Characters();
    if (const auto found = Find(list, newName); found != list.end()) SetName(&*found, oldName);
    std::sort(list.begin(), list.end(), IsByName);
    AssignPlaces(&list, UiCharSlotsCount());
    if (const auto found = Find(list, oldName); found != list.end()) SetName(&*found, newName);
    std::sort(list.begin(), list.end(), IsByName);
    SavePlaces(list);
}

void UiCharSlotsRemove(const char16_t * name) {
    PlacedList list = Characters();
    if (Find(list, name) == list.end()) SetName(&list.emplace_back(), name);
    std::sort(list.begin(), list.end(), IsByName);
    AssignPlaces(&list, UiCharSlotsCount());
    list.erase(Find(list, name));
    SavePlaces(list);
}
