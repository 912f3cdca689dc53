// ctlpage.h - several pages in one place, and a row of tabs to choose from.
//
// A page is known by its code, 0 or above. The first one is shown until another is selected.
#pragma once
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLPAGE_STYLE_HIDE_SINGLE = 0x2000;  // no row of tabs for one page
constexpr u32 CTLPAGE_STYLE_OWN_HEIGHT = 0x8000;   // as high as the page that is shown, not as the highest
constexpr u32 CTLPAGE_STYLE_OWN_WIDTH = 0x10000;
constexpr u32 CTLPAGE_STYLE_MULTI_ROW =
    0x20000;  // tabs that do not fit begin another row; else they get narrower

struct PageSelected {  // by the player
    i32 page;
};
struct PageNotified {  // a page told something
    i32 page;
    const FrameNotifyMsg & what;
};
void CtlPageProc(const FrameMsg & msg);

FrameId CtlPageAddPage(FrameId control, const CodedChar * tab, u32 styles, i32 page, FrameProc proc,
                       FrameParam param = nullptr);
FrameId CtlPageGetPageFrame(FrameId control, i32 page);
void CtlPageSelectPage(FrameId control, i32 page);  // tells nobody
i32 CtlPageGetCurrent(FrameId control);             // below 0: none
void CtlPageEnablePage(FrameId control, i32 page);  // whether the player can choose it
void CtlPageDisablePage(FrameId control, i32 page);
bool CtlPageIsPageEnabled(FrameId control, i32 page);

// --- for skins

struct CtlPageMsgMetrics {
    static constexpr u32 ID = 78;
    bool isRowHidden;               // asks for a single page without a row
    FrameProc pageClass = nullptr;  // from here on the answer; these two stand on pages and tabs
    FrameProc tabClass = nullptr;
    f32 left = 0;      // before the first tab
    f32 gap = 1;       // between tabs
    f32 gapBelow = 0;  // between them and the page
    f32 height = 20;   // of a row
    f32 minWidth = 0;  // of a tab
};
