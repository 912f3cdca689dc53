#include "qv/const/conststore.h"
#include "qv/const/constskill.h"
#include <array>

static constexpr ConstStore STORE_ROWS[STORE_ENTRIES] = {
#include <table/store.inc>
};
const ConstStore & ConstStoreGet(u32 entry) { return ConstRow(STORE_ROWS, entry); }

struct StoreOrder {
    std::array<u32, STORE_ENTRIES>        entries = {};
    std::array<u32, STORE_CATEGORIES + 1> starts = {};
};
static constexpr StoreOrder ORDER = [] {
    StoreOrder order;
    u32        count = 0;
    for (u32 category = 0; category < STORE_CATEGORIES; ++category) {
        order.starts[category] = count;
        for (u32 entry = 0; entry < STORE_ENTRIES; ++entry)
            if (STORE_ROWS[entry].category == category) order.entries[count++] = entry;
    }
    order.starts[STORE_CATEGORIES] = count;
    return order;
}();

ConstSpan StoreGetCategory(u32 category) {
    if (!VERIFY(category < STORE_CATEGORIES)) return {};
    return {&ORDER.entries[ORDER.starts[category]], ORDER.starts[category + 1] - ORDER.starts[category]};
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
