/*
 * Answers questions about the store's products from a table and category lists that are both built
 * at compile time and use the row index as product number. Ownership is worked out in two steps: a
 * store feature is translated into account features, and the caller's callback then supplies the
 * count of each. The other functions find the base row of a regional product, the region, and a
 * chapter's skills.
 */
#include "qv/const/conststore.h"
#include "net/gamelib/gmterritory.h"
#include "qv/const/constskill.h"
#include <algorithm>

static constexpr ConstStore STORE_ROWS[STORE_ENTRIES] = {
#include <table/store.inc>
};
const ConstStore & ConstStoreGet(u32 product) { return ConstGetRow(STORE_ROWS, product); }

static constexpr ConstGroups<STORE_CATEGORIES, STORE_ENTRIES> CATEGORIES([](u32 entry) {
    return u32{STORE_ROWS[entry].category};
});

ConstSpan StoreGetCategory(u32 category) { return CATEGORIES.Get(category); }

// --- features of the account ---

StoreAccountFeatures StoreGetAccountFeatures(u32 shopFeature) {
    constexpr u32 FEATURE_NAME_CHANGES = 89, FEATURE_STORAGE_PANES = 100, FEATURE_MAKEOVERS = 101,
                  FEATURE_FULL_MAKEOVERS = 102, FEATURE_MERCENARIES = 119;
    constexpr u32 MAX_PANES = 9, CLOTHES_OFFSET = 100;
    switch (shopFeature) {  // account features with their counts
    // Array elements that are not listed become zero, so the unused second one has count 0 and
    // StoreCountOwned skips it.
    case STORE_FEATURE_NAME_CHANGE_AND_MAKEOVER: return {{{FEATURE_NAME_CHANGES, 1}, {FEATURE_MAKEOVERS, 1}}};
    case STORE_FEATURE_MERCENARY: return {{{FEATURE_MERCENARIES, 1}}};
    case STORE_FEATURE_NAME_CHANGE: return {{{FEATURE_NAME_CHANGES, 1}}};
    case STORE_FEATURE_MAKEOVER: return {{{FEATURE_MAKEOVERS, 1}}};
    case STORE_FEATURE_FULL_MAKEOVER: return {{{FEATURE_FULL_MAKEOVERS, 1}}};
    case STORE_FEATURE_STORAGE_PANE: return {{{FEATURE_STORAGE_PANES, 1}}};
    case STORE_FEATURE_THREE_STORAGE_PANES: return {{{FEATURE_STORAGE_PANES, 3}}};
    case STORE_FEATURE_ALL_STORAGE_PANES: return {{{FEATURE_STORAGE_PANES, MAX_PANES}}};
    default:
        // Clothes are shifted past the account's own numbers: store feature 100 becomes 200, while
        // 100 in the account means storage panes.
        return {
            {{shopFeature < STORE_FEATURE_FIRST_CLOTHES ? shopFeature : shopFeature + CLOTHES_OFFSET, 1}}};
    }
}

u32 StoreCountOwned(u32 shopFeature, u32 (*countAccountFeature)(u32 accountFeature)) {
    if (shopFeature == STORE_FEATURE_THREE_STORAGE_PANES) return 0;  // panes are counted individually
    // The scarcest part decides: with two name changes and one makeover, the combined product is
    // owned once. Division rounds down, so eight of nine panes count as no full set.
    u32 timesOwned = ~0u;
    for (const StoreAccountFeature & accountFeature : StoreGetAccountFeatures(shopFeature))
        if (accountFeature.count)
            timesOwned =
                std::min(timesOwned, countAccountFeature(accountFeature.feature) / accountFeature.count);
    return timesOwned;
}

u32 StoreGetBaseProduct(u32 product) {
    // STORE_ENTRIES means no product and has no row to read.
    if (product >= STORE_ENTRIES) return product;
    // Variants of a product have the same code, and follow it.
    while (product && STORE_ROWS[product - 1].code == STORE_ROWS[product].code) --product;
    return product;
}

u32 StoreRegionFromTerritory(u32 territory, TextLanguage language) {
    constexpr u32 EUROPE = TERRITORY_EUROPE;
    enum : u32 {
        REGION_WORLD = 1,
        REGION_EUROPE,
        REGION_FRENCH,
        REGION_ITALIAN,
        REGION_GERMAN,
        REGION_SPANISH,
    };
    if (territory != EUROPE) return REGION_WORLD;
    switch (language) {
    case TEXT_FRENCH: return REGION_FRENCH;
    case TEXT_ITALIAN: return REGION_ITALIAN;
    case TEXT_GERMAN: return REGION_GERMAN;
    case TEXT_SPANISH: return REGION_SPANISH;
    default: return REGION_EUROPE;
    }
}

u32 StoreSkillNext(u32 chapter, u32 profession, u32 skill) {
    // The increment comes first, so passing the last result continues behind it, and skill 0 is
    // never returned. That keeps 0 free as the end mark.
    while (++skill < SKILLS) {
        const ConstSkill & row = ConstSkillGet(skill);
        if (row.isUnlockable && row.chapter == chapter && row.profession == profession) return skill;
    }
    return 0;
}
