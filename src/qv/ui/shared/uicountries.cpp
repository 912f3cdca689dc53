/*
 * Each country is added with its table row as item data, and the comparison looks up the code of
 * that row again to rank the entry.
 */
#include "qv/ui/shared/uicountries.h"
#include "base/rtl/str.h"
#include "engine/controls/list/ctldroplist.h"
#include "engine/text/text.h"
#include "qv/const/constaccount.h"
#include <algorithm>

// Rank decides first: -1 for UI_NO_COUNTRY, 0 (CA) to 6 (US) for the listed codes, and 7 for all
// others, since the search then ends at the end of the array. Entries of equal rank are compared
// by their text.
static bool IsSortedAfter(const char16_t * textA, uptr countryA, const char16_t * textB, uptr countryB) {
    static constexpr const char16_t * FIRST_COUNTRIES[] = {u"CA", u"FR", u"DE", u"IT", u"ES", u"GB", u"US"};
    const auto getRank = [](uptr country) {
        // This must come before the lookup, as UI_NO_COUNTRY is not a table row.
        if (country == UI_NO_COUNTRY) return -1;
        const char16_t * code = ConstCountryGetCode(static_cast<u32>(country));
        const auto it = std::find_if(std::begin(FIRST_COUNTRIES), std::end(FIRST_COUNTRIES),
                                     [=](const char16_t * firstCode) { return !StrCmp(firstCode, code); });
        return static_cast<i32>(it - std::begin(FIRST_COUNTRIES));
    };
    const i32 rankA = getRank(countryA), rankB = getRank(countryB);
    return rankA != rankB ? rankA > rankB : StrCmpI(textA, textB) > 0;
}

void UiCountriesFill(FrameId dropList) {
    constexpr TextId TEXT_CHOOSE{79};
    CtlDropListSetSortHandler(dropList, IsSortedAfter);
    CtlDropListAddItem(dropList, TextEncode(TEXT_CHOOSE), UI_NO_COUNTRY);
    for (u32 i = 0; const char16_t * name = ConstCountryGetName(i); ++i)
        CtlDropListAddItem(dropList, TextEncode(TEXT_PLAIN, {{TEXT_STR1, name}}), i);
    CtlDropListSetSelection(dropList, 0);
}
