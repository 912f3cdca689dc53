// ctlpage.h - several pages with a row of tabs to select one.
//
// Pages are identified by codes from 0 on. The first page is selected by default.
#pragma once
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLPAGE_STYLE_HIDE_SINGLE = 0x2000;  // hides the tabs if there is only one page
constexpr u32 CTLPAGE_STYLE_OWN_HEIGHT = 0x8000;   // as high as the current page; default: as the highest
constexpr u32 CTLPAGE_STYLE_OWN_WIDTH = 0x10000;
// Several rows of tabs if they do not fit; default: narrower tabs.
constexpr u32 CTLPAGE_STYLE_MULTI_ROW = 0x20000;

struct PageSelected {  // the player selected a page
    i32 page;
};
struct PageNotified {  // passes on a notification from a page
    i32 page;
    const FrameNotifyMsg & notification;
};
void CtlPageProc(const FrameMsg & msg);

FrameId CtlPageAddPage(FrameId control, const CodedChar * caption, u32 styles, i32 page, FrameProc proc,
                       FrameParam param = nullptr);
FrameId CtlPageGetPageFrame(FrameId control, i32 page);
void CtlPageSelectPage(FrameId control, i32 page);  // sends no notification
i32 CtlPageGetCurrent(FrameId control);             // negative: none
void CtlPageEnablePage(FrameId control, i32 page);  // allows the player to select it
void CtlPageDisablePage(FrameId control, i32 page);
bool CtlPageIsPageEnabled(FrameId control, i32 page);

// --- for skins

struct CtlPageMsgMetrics {
    static constexpr u32 ID = 78;
    bool isTabRowHidden;  // the suggested value, for a single page
    // Answers
    FrameProc pageClass = nullptr;  // class on top of each page
    FrameProc tabClass = nullptr;   // class on top of each tab
    f32 left = 0;                   // space before the first tab
    f32 gap = 1;                    // space between tabs
    f32 gapBelow = 0;               // between the tabs and the page
    f32 height = 20;                // height of a row of tabs
    f32 minWidth = 0;               // minimum width of a tab
};
