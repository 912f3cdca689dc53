#include "qv/const/conststore.h"
#include "qv/const/constskill.h"

static constexpr ConstStore STORE_ROWS[STORE_ENTRIES] = {
#include <table/store.inc>
};
const ConstStore & ConstStoreGet(u32 product) { return ConstRow(STORE_ROWS, product); }

static constexpr ConstGroups<STORE_CATEGORIES, STORE_ENTRIES> CATEGORIES([](u32 entry) {
    return u32{STORE_ROWS[entry].category};
});

ConstSpan StoreGetCategory(u32 category) { return CATEGORIES.Get(category); }

u32 StoreKindOf(u32 product) {
    if (product >= STORE_ENTRIES) return product;
    while (product && STORE_ROWS[product - 1].code == STORE_ROWS[product].code) --product;
    return product;
}

u32 StoreRegionFromTerritory(u32 territory, TextLanguage language) {
    if (territory != 2) return 1;
    switch (language) {
    case TEXT_FRENCH: return 3;
    case TEXT_ITALIAN: return 4;
    case TEXT_GERMAN: return 5;
    case TEXT_SPANISH: return 6;
    default: return 2;
    }
}

u32 StoreSkillNext(u32 chapter, u32 profession, u32 skill) {
    while (++skill < SKILLS) {
        const ConstSkill & row = ConstSkillGet(skill);
        if (row.isUnlockable && row.chapter == chapter && row.profession == profession) return skill;
    }
    return 0;
}
