// conststore.h - what the shop sells; prices come from the server.
#pragma once
#include "qv/const/const.h"

constexpr u32 STORE_ENTRIES = 100;  // as an index: none
constexpr u32 STORE_CATEGORIES = 2;

struct ConstStore {
    u8     category = 0;
    u8     maximum = 1;  // of it in the cart
    u32    region = 0;   // 0: everywhere
    TextId nameText = TEXT_NONE;
    TextId shortNameText = TEXT_NONE;
    u32    layout = 0;  // of its page, 0 to 3
    TextId descriptionText = TEXT_EMPTY;
    u32    files[4] = {};  // three pictures and a banner; 0: none
};
const ConstStore & ConstStoreGet(u32 entry);
ConstSpan          StoreGetCategory(u32 category);  // its entries, by index

u32 StoreRegionFromTerritory(u32 territory, TextLanguage language);

// The next skill of a chapter and profession that can be unlocked: start with 0, and give back what it gave. 0: none.
u32 StoreSkillNext(u32 chapter, u32 profession, u32 skill);
