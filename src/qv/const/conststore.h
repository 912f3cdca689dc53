// conststore.h - what the shop sells; prices come from the server.
#pragma once
#include "qv/const/const.h"
#include <array>

constexpr u32 STORE_REGIONS = 6;

// All that it sells or once sold, by index of the table. What differs by region alone stands in a row, a place for each
// region; the first one gives the name.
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
    PRODUCT_CHARACTER_SLOT,  // for another character
    PRODUCT_GIFTS,           // seven
    PRODUCT_FIRST_SKILLS_OLD = PRODUCT_GIFTS + 7,
    PRODUCT_SECOND_SKILLS_OLD,
    PRODUCT_THIRD_SKILLS_OLD,
    PRODUCT_INVITATION,
    PRODUCT_TRAVELLER_EDITION,  // the first chapter with the goods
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
    PRODUCT_MILLER,  // clothes: two parts, then the pack of both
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
    PRODUCT_STORAGE_PANE,  // of storage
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
    PRODUCT_FESTIVE_PACKS,  // the miller's, the harvest's and the moth's
    STORE_ENTRIES,          // as an index: none
};
constexpr u32 STORE_CATEGORIES = 2;

// Bits of an account's second mask.
constexpr u64 STORE_TRAVELLER_GOODS = 0x3F80, STORE_EXPANSION = 0x20000, STORE_WORKSHOP = 0x10000,
              STORE_TALES = 0x2'0000'0000;

struct ConstStore {
    u8 code = 31;            // the server's name of it, which those of all regions share
    bool isForSale = false;  // others can never be bought
    u8 category = 0;
    u8 place = 0;    // in the list of its category: packs come first, then what is bought most
    u8 maximum = 1;  // of it in the cart
    u32 region = 0;  // 0: everywhere

    // What an account gets with it; the servers of the sandbox grant by it too.
    u8 chapters = 0;  // a bit each
    u64 extras = 0;   // the same of the account's second mask
    u8 feature =
        0;  // 0: none. Each is one product's alone, and the shop's own number (StoreGetAccountFeatures)

    TextId nameText = TEXT_NONE;
    TextId shortNameText = TEXT_NONE;
    u32 layout = 0;  // of its page, 0 to 3
    TextId descriptionText = TEXT_EMPTY;
    u32 files[4] = {};  // three pictures and a banner; 0: none
};
const ConstStore & ConstStoreGet(u32 product);
ConstSpan StoreGetCategory(u32 category);  // its products, by index

// The shop counts what an account has by product, the account by what it can do with it. So a feature of the shop's brings
// some of the account's; most are the same on both sides.
struct StoreAccountFeature {
    u32 feature;  // of the account
    u32 count;
};
using StoreAccountFeatures = std::array<StoreAccountFeature, 2>;  // count 0: none
StoreAccountFeatures StoreGetAccountFeatures(u32 feature);
u32 StoreCountOwned(u32 feature, u32 (*countOf)(u32 accountFeature));  // as the shop counts them

u32 StoreGetBaseProduct(
    u32 product);  // the first of those that differ from it by region alone; none stays none

u32 StoreRegionFromTerritory(u32 territory, TextLanguage language);

// The next skill of a chapter and profession that can be unlocked: start with 0, and give back what it gave. 0: none.
u32 StoreSkillNext(u32 chapter, u32 profession, u32 skill);
