// conststore.h - what the shop sells; prices come from the server.
#pragma once
#include "qv/const/const.h"

constexpr u32 STORE_ENTRIES = 100;  // as an index: none
constexpr u32 STORE_CATEGORIES = 2;

struct ConstStore {
    u8 category = 0;
    u8 maximum = 1;  // of it in the cart
    u32 region = 0;  // 0: everywhere
    TextId nameText = TEXT_NONE;
    TextId shortNameText = TEXT_NONE;
    u32 layout = 0;  // of its page, 0 to 3
    TextId descriptionText = TEXT_EMPTY;
    u32 files[4] = {};  // three pictures and a banner; 0: none
};
const ConstStore & ConstStoreGet(u32 entry);
ConstSpan StoreGetCategory(u32 category);  // its entries, by index

// Bits of an account's second mask.
constexpr u64 STORE_GOODS = 0x3F80, STORE_ADDITION = 0x20000, STORE_WORKSHOP = 0x10000,
              STORE_TALES = 0x2'0000'0000;

// What an account gets with an entry; the servers of the sandbox grant by it too.
struct StoreRule {
    u8 code;              // the server's name of the product
    bool isSold = false;  // others can never be bought
    u8 chapters = 0;      // that it opens, a bit each
    u64 extras = 0;       // the same of the account's second mask
    u8 feature = 0;       // that it grants; 0: none
};
const StoreRule & StoreRuleGet(u32 product);

u32 StoreRegionFromTerritory(u32 territory, TextLanguage language);

// The next skill of a chapter and profession that can be unlocked: start with 0, and give back what it gave. 0: none.
u32 StoreSkillNext(u32 chapter, u32 profession, u32 skill);
