// pssearch.h - the window in which a party finds members: others that look for some, the player's heroes, and henchmen.
//
// Its pages are lists; the window has the buttons, and knows what may be done with whom. A page notifies as a list in
// groups does (gmgrouplist.h), with what its items are named by: a listing, a hero, a henchman's agent.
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

struct PsGetSelection {  // to a page
    static constexpr u32 ID = 70;
    u32 selection = 0;
};
