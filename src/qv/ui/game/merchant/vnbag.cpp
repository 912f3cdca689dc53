/*
 * Looks up the preference flag of bags 0 to 4 in a table; higher numbers give PREF_FLAGS.
 */
#include "qv/ui/game/merchant/vnbag.h"

PrefFlag VnBagGetPrefFlag(u32 bag) {
    constexpr PrefFlag FLAGS[] = {PREF_FLAG_VENDOR_BAG0, PREF_FLAG_VENDOR_BAG1, PREF_FLAG_VENDOR_BAG2,
                                  PREF_FLAG_VENDOR_BAG3, PREF_FLAG_VENDOR_BAG4};
    return bag < ArrayLength(FLAGS) ? FLAGS[bag] : PREF_FLAGS;  // none
}
