// storedetails.h - what the catalogue's page is put together from: a product's own page, the list of a category, and the
// skills that a pack unlocks.
#pragma once
#include "qv/ui/store/storemsg.h"

// Tells a StoreFlight of the picture of what goes into the cart; its end is not known.
void StoreDetailsProc(const FrameMsg & msg);
void StoreDetailsShow(FrameId details, u32 product);
void StoreDetailsLeave(FrameId details);  // what lies open above the page does not fade with it

void StoreProductListProc(const FrameMsg & msg);

struct StoreSkillCounts {
    u32 core;  // of all chapters
    u32 chapter;
};
void StoreSkillListProc(const FrameMsg & msg);
StoreSkillCounts StoreSkillListShow(FrameId list, u32 product);
