#include "qv/const/conststore.h"
#include "qv/const/constskill.h"

static constexpr ConstStore STORE_ROWS[STORE_ENTRIES] = {
#include <table/store.inc>
};
const ConstStore & ConstStoreGet(u32 entry) { return ConstRow(STORE_ROWS, entry); }

static constexpr ConstGroups<STORE_CATEGORIES, STORE_ENTRIES> CATEGORIES([](u32 entry) {
    return u32{STORE_ROWS[entry].category};
});

ConstSpan StoreGetCategory(u32 category) { return CATEGORIES.Get(category); }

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

// --- what an account gets

// clang-format off
static constexpr StoreRule RULES[] = {
    /*  0 */ {1, true, 1, 0}, {1, true, 1, 0}, {1, true, 1, 0}, {1, true, 1, 0}, {1, true, 1, 0},
    /*  5 */ {1, true, 1, 0}, {15, true, 1, 0}, {2, true, 2, 0}, {2, true, 2, 0}, {2, true, 2, 0},
    /* 10 */ {2, true, 2, 0}, {2, true, 2, 0}, {2, true, 2, 0}, {16, true, 2, 0}, {13, true, 4, 0},
    /* 15 */ {17, true, 4, 0}, {23, true, 0, STORE_WORKSHOP}, {21, true, 0, STORE_ADDITION}, {32, true, 1, STORE_ADDITION}, {3, true, 0, 0, 1},
    /* 20 */ {4}, {5}, {6}, {7}, {8},
    /* 25 */ {9}, {10}, {11, true, 0, 0, 15}, {12, true, 0, 0, 17}, {14, true, 0, 0, 18},
    /* 30 */ {22}, {18, true, 1, STORE_GOODS}, {18, true, 1, STORE_GOODS}, {18, true, 1, STORE_GOODS}, {18, true, 1, STORE_GOODS},
    /* 35 */ {18, true, 1, STORE_GOODS}, {18, true, 1, STORE_GOODS}, {19, true, 0, STORE_GOODS}, {19, true, 0, STORE_GOODS}, {19, true, 0, STORE_GOODS},
    /* 40 */ {19, true, 0, STORE_GOODS}, {19, true, 0, STORE_GOODS}, {19, true, 0, STORE_GOODS}, {20, true, 1, STORE_GOODS}, {20, true, 1, STORE_GOODS},
    /* 45 */ {20, true, 1, STORE_GOODS}, {20, true, 1, STORE_GOODS}, {20, true, 1, STORE_GOODS}, {20, true, 1, STORE_GOODS}, {24, true, 0, 0, 28},
    /* 50 */ {25, true, 0, 0, 29}, {26, true, 0, 0, 30}, {27, true, 0, 0, 31}, {28, true, 0, 0, 32}, {29, true, 0, 0, 88},
    /* 55 */ {30, true, 0, 0, 33}, {33, true, 0, STORE_TALES}, {35, true, 0, 0, 87}, {38, true, 0, 0, 91}, {39, true, 0, 0, 92},
    /* 60 */ {36, true, 0, 0, 89}, {37, true, 0, 0, 90}, {41, true, 0, 0, 93}, {40, true, 7, 0}, {42, true, 1, STORE_ADDITION},
    /* 65 */ {43, true, 2, STORE_ADDITION}, {44, true, 4, STORE_ADDITION}, {45, true, 7, STORE_ADDITION}, {46, true, 0, 0, 98}, {47, true, 0, 0, 99},
    /* 70 */ {48, true, 0, 0, 101}, {50, true, 0, 0, 102}, {49, true, 0, 0, 103}, {51, true, 0, 0, 104}, {52, true, 0, 0, 105},
    /* 75 */ {53, true, 0, 0, 106}, {54, true, 0, 0, 107}, {55, true, 0, 0, 108}, {56, true, 0, 0, 109}, {57, true, 0, 0, 110},
    /* 80 */ {59, true, 0, 0, 112}, {61, true, 0, 0, 114}, {62, true, 0, 0, 115}, {64, true, 0, 0, 117}, {58},
    /* 85 */ {60}, {63}, {65, true, 0, 0, 118}, {66, true, 0, 0, 119}, {67, true, 0, 0, 120},
    /* 90 */ {68, true, 0, 0, 121}, {69, true, 0, 0, 122}, {70, true, 0, 0, 123}, {71, true, 0, 0, 124}, {72, true, 0, 0, 125},
    /* 95 */ {73, true, 0, 0, 126}, {75, true, 0, 0, 129}, {74, true, 0, 0, 130}, {76, true, 0, 0, 131}, {77, true, 0, 0, 132},
};
// clang-format on
static_assert(ArrayLength(RULES) == STORE_ENTRIES);

const StoreRule & StoreRuleGet(u32 product) {
    static constexpr StoreRule UNKNOWN = {31};
    return VERIFY(product < STORE_ENTRIES) ? RULES[product] : UNKNOWN;
}
