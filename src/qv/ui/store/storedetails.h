// storedetails.h - parts of the catalogue page: product details, the product list, and the skills in a skill pack.
#pragma once
#include "qv/ui/store/storemsg.h"

// Notifies with a StoreFlight, without its end, when a product is added to the cart.
void StoreDetailsProc(const FrameMsg & msg);
void StoreDetailsShowProduct(FrameId details, u32 product);
// The skill list is a popup, which does not fade out with the page.
void StoreDetailsHideSkills(FrameId details);

void StoreProductListProc(const FrameMsg & msg);

struct StoreSkillCounts {
    u32 core;  // available in all chapters
    u32 chapter;
};
void StoreSkillListProc(const FrameMsg & msg);
StoreSkillCounts StoreSkillListShowPack(FrameId list, u32 product);
