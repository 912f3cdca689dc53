// conststore.h - the products of the store. Their prices come from the server.
#pragma once
#include "qv/const/const.h"
#include <array>

constexpr u32 STORE_REGIONS = 6;

// All products that are or were for sale, as indices of the table. Products that differ only by region have one row
// per region; the first one has the name.
enum StoreProduct : u32 {
    PRODUCT_FIRST_CHAPTER,
    PRODUCT_FIRST_BOXED = PRODUCT_FIRST_CHAPTER + STORE_REGIONS,
    PRODUCT_SECOND_CHAPTER,
    PRODUCT_SECOND_BOXED = PRODUCT_SECOND_CHAPTER + STORE_REGIONS,
    PRODUCT_THIRD_CHAPTER,
    PRODUCT_THIRD_BOXED,
    PRODUCT_WORKSHOP,
    PRODUCT_EXPANSION,
    PRODUCT_FIRST_WITH_EXPANSION,
    PRODUCT_CHARACTER_SLOT,  // allows another character
    PRODUCT_GIFTS,           // seven products
    PRODUCT_FIRST_SKILLS_OLD = PRODUCT_GIFTS + 7,
    PRODUCT_SECOND_SKILLS_OLD,
    PRODUCT_THIRD_SKILLS_OLD,
    PRODUCT_INVITATION,
    PRODUCT_TRAVELLER_EDITION,  // the first chapter with TRAVELLER_GOODS
    PRODUCT_TRAVELLER_GOODS = PRODUCT_TRAVELLER_EDITION + STORE_REGIONS,
    PRODUCT_JUBILEE_EDITION = PRODUCT_TRAVELLER_GOODS + STORE_REGIONS,
    PRODUCT_SHARED_SKILLS = PRODUCT_JUBILEE_EDITION + STORE_REGIONS,
    PRODUCT_FIRST_SKILLS,
    PRODUCT_SECOND_SKILLS,
    PRODUCT_THIRD_SKILLS,
    PRODUCT_EXPANSION_SKILLS,
    PRODUCT_ALL_SKILLS,
    PRODUCT_ALL_UPGRADES,
    PRODUCT_TALES,
    PRODUCT_STARTER,
    PRODUCT_NAME_CHANGE,
    PRODUCT_MAKEOVER,
    PRODUCT_NAME_CHANGE_AND_MAKEOVER,
    PRODUCT_MERCENARY,
    PRODUCT_FULL_MAKEOVER,
    PRODUCT_ALL_CHAPTERS,
    PRODUCT_FIRST_AND_EXPANSION,
    PRODUCT_SECOND_AND_EXPANSION,
    PRODUCT_THIRD_AND_EXPANSION,
    PRODUCT_ALL_AND_EXPANSION,
    PRODUCT_MILLER,  // costumes: two parts, followed by the pack with both
    PRODUCT_MILLER_MASK,
    PRODUCT_MILLER_PACK,
    PRODUCT_TOLLKEEPER,
    PRODUCT_TOLLKEEPER_HAT,
    PRODUCT_TOLLKEEPER_PACK,
    PRODUCT_DIVER,
    PRODUCT_DIVER_HELMET,
    PRODUCT_DIVER_PACK,
    PRODUCT_HARVEST,
    PRODUCT_HARVEST_WREATH,
    PRODUCT_HARVEST_PACK,
    PRODUCT_LANTERN_CLOAK,
    PRODUCT_EMBER_CLOAK,
    PRODUCT_FROST_CLOAK,
    PRODUCT_CLOAK_PACK,
    PRODUCT_CROWN,
    PRODUCT_CROWN_HAT,
    PRODUCT_CROWN_PACK,
    PRODUCT_STORAGE_PANE,  // for the account's storage
    PRODUCT_THREE_STORAGE_PANES,
    PRODUCT_ALL_STORAGE_PANES,
    PRODUCT_FALCONER,
    PRODUCT_FALCONER_HOOD,
    PRODUCT_FALCONER_PACK,
    PRODUCT_BELLFOUNDER,
    PRODUCT_BELLFOUNDER_CAP,
    PRODUCT_BELLFOUNDER_PACK,
    PRODUCT_MOTH,
    PRODUCT_MOTH_MASK,
    PRODUCT_MOTH_PACK,
    PRODUCT_FESTIVE_PACKS,  // MILLER_PACK, HARVEST_PACK and MOTH_PACK
    STORE_ENTRIES,          // as an index: none
};
constexpr u32 STORE_CATEGORIES = 2;

// Bits of the second mask of an account.
constexpr u64 STORE_TRAVELLER_GOODS = 0x3F80, STORE_EXPANSION = 0x20000, STORE_WORKSHOP = 0x10000,
              STORE_TALES = 0x2'0000'0000;

struct ConstStore {
    u8 code = 31;            // the server's code for the product, shared by all regions
    bool isForSale = false;  // false: no longer sold
    u8 category = 0;
    u8 sortIndex = 0;  // in the category's list: packs first, then by popularity
    u8 maxCount = 1;   // in the cart
    u32 region = 0;    // 0: all regions

    // --- what the account receives; also used by the sandbox's servers ---
    u8 chapters = 0;  // one bit each
    u64 extras = 0;   // bits of the account's second mask
    // A feature in the store's own numbering (StoreGetAccountFeatures); 0: none. Each belongs to one product only.
    u8 feature = 0;

    TextId nameText = TEXT_NONE;
    TextId shortNameText = TEXT_NONE;
    u32 layout = 0;  // of the product page, 0 to 3
    TextId descriptionText = TEXT_EMPTY;
    u32 files[4] = {};  // three images and a banner; 0: none
};
const ConstStore & ConstStoreGet(u32 product);
ConstSpan StoreGetCategory(u32 category);  // the category's products, by index

enum StoreFeature : u32 {  // in the store's numbering
    STORE_FEATURE_SLOTS = 1,
    STORE_FEATURE_FIRST_SKILLS_OLD = 15,
    STORE_FEATURE_SECOND_SKILLS_OLD = 17,
    STORE_FEATURE_THIRD_SKILLS_OLD,
    STORE_FEATURE_SHARED_SKILLS = 28,
    STORE_FEATURE_FIRST_SKILLS,
    STORE_FEATURE_SECOND_SKILLS,
    STORE_FEATURE_THIRD_SKILLS,
    STORE_FEATURE_EXPANSION_SKILLS,
    STORE_FEATURE_NAME_CHANGE_AND_MAKEOVER = 89,
    STORE_FEATURE_MERCENARY,
    STORE_FEATURE_NAME_CHANGE,
    STORE_FEATURE_MAKEOVER,
    STORE_FEATURE_FULL_MAKEOVER,
    STORE_FEATURE_FIRST_CLOTHES = 98,
    STORE_FEATURE_STORAGE_PANE = 118,
    STORE_FEATURE_THREE_STORAGE_PANES,
    STORE_FEATURE_ALL_STORAGE_PANES,
};

// The store numbers its features by product, and the account by what they allow. So one feature of the store can grant
// several of the account; most are the same in both.
struct StoreAccountFeature {
    u32 feature;  // in the account's numbering
    u32 count;
};
using StoreAccountFeatures = std::array<StoreAccountFeature, 2>;  // count 0: none
StoreAccountFeatures StoreGetAccountFeatures(u32 shopFeature);
// How many times the account has the store's feature.
u32 StoreCountOwned(u32 shopFeature, u32 (*countAccountFeature)(u32 accountFeature));

// The first of the products that differ only by region. Returns `product` itself if there are no others.
u32 StoreGetBaseProduct(u32 product);

u32 StoreRegionFromTerritory(u32 territory, TextLanguage language);

// The next unlockable skill of a chapter and profession. Start with skill 0; returns 0 at the end.
u32 StoreSkillNext(u32 chapter, u32 profession, u32 skill);
