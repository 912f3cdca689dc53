// ctlview.h - shows a part of something larger, its page, with scroll bars where the page does not fit.
//
//     static const CtlViewPage PAGE = {0, CtlFrameListProc};
//     FrameId view = FrameCreate(window, CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LINES, CtlViewProc, &PAGE);
//     CtlFrameListAddItem(view, 0, code, LineProc);    // the view stands for its page
//
// Messages of controls that the view does not know go to its page, and what the page notifies comes from the view. The
// page is as large as it likes in the directions that scroll, and as the view in the others.
#pragma once
#include "engine/controls/ctlslider.h"

constexpr u32 CTLVIEW_STYLE_ALIGN_BOTTOM = 0x2000;   // a page lower than the view; else it stands on top
constexpr u32 CTLVIEW_STYLE_ALIGN_RIGHT = 0x4000;    // a narrower one
constexpr u32 CTLVIEW_STYLE_SCROLL_BOTTOM = 0x8000;  // scrolls to the sides; where the bar is
constexpr u32 CTLVIEW_STYLE_SCROLL_LEFT = 0x10000;   // scrolls up and down
constexpr u32 CTLVIEW_STYLE_SCROLL_RIGHT = 0x20000;
constexpr u32 CTLVIEW_STYLE_SCROLL_TOP = 0x40000;
constexpr u32 CTLVIEW_STYLE_BARS_ALWAYS = 0x80000;  // also while all of the page is seen

struct CtlViewPage {
    u32 styles;
    FrameProc proc;
    FrameParam param = nullptr;
};
void CtlViewProc(const FrameMsg & msg);  // createParam: a CtlViewPage, or null

struct CtlViewScroll {  // of one direction; all 0 while it has no bar
    u32 page;           // how much is seen
    CtlRange range;
    i32 pos;  // the first that is seen, from the left or the top
};
struct CtlViewState {
    Coord2f pageSize;
    CtlViewScroll horizontal;
    CtlViewScroll vertical;
};
struct ViewChanged {  // told when the page has another size, or another part of it is seen
    CtlViewState before;
    CtlViewState now;
};
FrameId CtlViewSetPage(FrameId view, u32 styles, FrameProc proc, FrameParam param = nullptr);
FrameId CtlViewGetPage(FrameId view);
// A frame above the page that does not scroll up and down with it.
FrameId CtlViewSetHeader(FrameId view, u32 styles, FrameProc proc, FrameParam param = nullptr);
FrameId CtlViewGetHeader(FrameId view);
void CtlViewShowHeader(FrameId view, bool isShown);
void CtlViewShowBars(FrameId view, bool areShown);

CtlViewScroll CtlViewGetScrollDataH(FrameId view);
CtlViewScroll CtlViewGetScrollDataV(FrameId view);
void CtlViewSetScrollPosH(FrameId view, i32 pos);
void CtlViewSetScrollPosV(FrameId view, i32 pos);
void CtlViewSetLineStep(FrameId view, i32 units);            // of an arrow and the wheel; 32 at first
void CtlViewMakeVisible(FrameId view, const Rect2f & rect);  // of the page

// --- for skins

struct CtlViewMsgScrollClass {  // which class stands on the scroll bars?
    static constexpr u32 ID = 0x7FFFFFFD;
    FrameProc proc;
};
