// bkpages.h - the pages of a book with turning pages: the contents, and the left and right half of each page.
#pragma once
#include "engine/frame/frame.h"

void BkContentsProc(const FrameMsg & msg);
// endPage is not included
enum BkPageSide : u32 {
    BK_LEFT_PAGE,
    BK_RIGHT_PAGE
};
void BkContentsSetRange(FrameId contents, u32 firstPage, u32 endPage, BkPageSide side);
void BkLeftPageProc(const FrameMsg & msg);  // Both halves receive BkSetPage (bkparts.h).
void BkRightPageProc(const FrameMsg & msg);

// An entry of the contents: an icon for the page's state, the title and the number. Receives BkSetPage. Sends the
// requests to show its page, or to insert it.
void BkContentsRowProc(const FrameMsg & msg);
