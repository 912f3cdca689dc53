// pssearch.h - the pages of the party search window: other parties, the player's heroes, and henchmen.
//
// The pages are lists. The window has the buttons, and decides which of them are enabled. Pages notify in the same
// way as gmgrouplist.h. The items are listings, heroes, or agents of henchmen.
#pragma once
#include "engine/frame/frame.h"

enum PsPage : i32 {
    PS_PAGE_PARTIES,
    PS_PAGE_HEROES,
    PS_PAGE_HENCHMEN,
    PS_PAGES,
};
void PsPartiesProc(const FrameMsg & msg);
void PsHeroesProc(const FrameMsg & msg);
void PsHenchmenProc(const FrameMsg & msg);

struct PsSelectionQuery {  // sent to a page
    static constexpr u32 ID = 70;
    u32 selection = 0;
};
