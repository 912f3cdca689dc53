// ctlview.h - a scrollable view of a larger frame, its page.
//
//     static const CtlViewPage PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlFrameListProc};
//     FrameId view = FrameCreate(window, CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_LINES, CtlViewProc, &PAGE);
//     CtlFrameListAddItem(view, FRAME_STYLE_NONE, code, LineProc);    // functions of the page accept the view
//
// The view forwards unknown messages of controls to its page, and the page's notifications to its parent. In
// directions that scroll, the page has its preferred size; in others, the size of the view.
#pragma once
#include "engine/controls/ctlslider.h"

constexpr u32 CTLVIEW_STYLE_ALIGN_BOTTOM = 0x2000;  // for pages that are smaller than the view; default: top
constexpr u32 CTLVIEW_STYLE_ALIGN_RIGHT = 0x4000;   // for pages that are smaller than the view; default: left
constexpr u32 CTLVIEW_STYLE_SCROLL_BOTTOM = 0x8000;  // horizontal scroll bar at the bottom
constexpr u32 CTLVIEW_STYLE_SCROLL_LEFT = 0x10000;   // vertical scroll bar at the left
constexpr u32 CTLVIEW_STYLE_SCROLL_RIGHT = 0x20000;  // vertical scroll bar at the right
constexpr u32 CTLVIEW_STYLE_SCROLL_TOP = 0x40000;    // horizontal scroll bar at the top
constexpr u32 CTLVIEW_STYLE_BARS_ALWAYS = 0x80000;   // also if the whole page is visible

struct CtlViewPage {
    u32 styles;
    FrameProc proc;
    FrameParam param = nullptr;
};
void CtlViewProc(const FrameMsg & msg);  // createParam: a CtlViewPage, or null

struct CtlViewScroll {  // for one direction; all values are 0 without a scroll bar
    u32 page;           // visible length in units
    CtlRange range;
    i32 pos;  // first visible unit from the left or the top
};
struct CtlViewState {
    Coord2f pageSize;
    CtlViewScroll horizontal;
    CtlViewScroll vertical;
};
struct ViewChanged {  // the page's size or the visible part has changed
    CtlViewState before;
    CtlViewState now;
};
FrameId CtlViewSetPage(FrameId view, u32 styles, FrameProc proc, FrameParam param = nullptr);
FrameId CtlViewGetPage(FrameId view);
// The header is above the page, and does not scroll vertically.
FrameId CtlViewSetHeader(FrameId view, u32 styles, FrameProc proc, FrameParam param = nullptr);
FrameId CtlViewGetHeader(FrameId view);
void CtlViewShowHeader(FrameId view, bool isShown);
void CtlViewShowBars(FrameId view, bool areShown);

CtlViewScroll CtlViewGetScrollDataH(FrameId view);
CtlViewScroll CtlViewGetScrollDataV(FrameId view);
void CtlViewSetScrollPosH(FrameId view, i32 pos);
void CtlViewSetScrollPosV(FrameId view, i32 pos);
void CtlViewSetLineStep(FrameId view, i32 units);            // for arrows and the mouse wheel; default: 32
void CtlViewMakeVisible(FrameId view, const Rect2f & rect);  // in page coordinates

// --- for skins

struct CtlViewMsgScrollClass {  // asks for the class on top of the scroll bars
    static constexpr u32 ID = 0x7FFFFFFD;
    FrameProc proc;
};
