// bkpages.h - what stands on the pages of a book whose pages turn: its contents, and the two halves of each page.
#pragma once
#include "engine/frame/frame.h"

void BkContentsProc(const FrameMsg & msg);
void BkContentsSetRange(FrameId contents, u32 first, u32 term, bool isRight);  // the pages that it lists
void BkLeftPageProc(const FrameMsg & msg);  // these two hear BkSetPage (bkparts.h)
void BkRightPageProc(const FrameMsg & msg);

// A line of any contents: whether the page is there, its title and its number. It hears BkSetPage, and asks for its page
// by itself: to be shown, or to be put in when the player has it.
void BkContentsRowProc(const FrameMsg & msg);
