// ctlscroll.h - a scroll bar with two arrows, a track, and a thumb whose length shows the size of the visible part.
//
// The scroll bar does not move by itself. It notifies its parent, which scrolls its content and calls
// CtlScrollSetPos. Skins answer FrameMsgContentRequest for the parts, and CtlScrollMsgMetrics.
#pragma once
#include "engine/controls/ctlslider.h"

constexpr u32 CTLSCROLL_STYLE_HORIZONTAL = 0x2000;
constexpr u32 CTLSCROLL_STYLE_REVERSE = 0x4000;  // the first position is at the lower or right end
constexpr u32 CTLSCROLL_STYLE_ARROWS_ONLY = 0x8000;

struct ScrollStepped {  // by an arrow or the track; positive: down or right
    i32 lines = 0;
    i32 pages = 0;
};
struct ScrollMoved {  // the player moved the thumb, or CtlScrollAnimate scrolls
    i32 pos;
};
void CtlScrollProc(const FrameMsg & msg);

void CtlScrollSetRange(FrameId scroll,
                       const CtlRange & range);   // range of the positions, including both ends
void CtlScrollSetPage(FrameId scroll, u32 page);  // number of visible positions
void CtlScrollSetPos(FrameId scroll, i32 pos);    // first visible position; sends no notification
CtlRange CtlScrollGetRange(FrameId scroll);
u32 CtlScrollGetPage(FrameId scroll);
i32 CtlScrollGetPos(FrameId scroll);
bool CtlScrollIsNeeded(FrameId scroll);  // false if everything is visible

// Both only send ScrollMoved to the parent.
void CtlScrollAnimate(FrameId scroll, i32 delta);                 // takes a quarter of a second
void CtlScrollEnsureVisible(FrameId scroll, i32 first, i32 end);  // end: after the last position

// --- for skins

enum CtlScrollElement : u32 {
    CTLSCROLL_ELEMENT_NONE,
    CTLSCROLL_ELEMENT_FORWARD,
    CTLSCROLL_ELEMENT_BACK,
    CTLSCROLL_ELEMENT_PAGE_FORWARD,
    CTLSCROLL_ELEMENT_PAGE_BACK,
    CTLSCROLL_ELEMENT_THUMB,
};
CtlScrollElement CtlScrollGetElement(FrameId scroll);  // returns the pressed element

enum CtlScrollPart : u32 {  // FrameMsgContentRequest::kind
    CTLSCROLL_PART_FORWARD = 1,
    CTLSCROLL_PART_BACK,
    CTLSCROLL_PART_TRACK,
    CTLSCROLL_PART_THUMB,
};
struct CtlScrollMsgMetrics {  // 0: default
    static constexpr u32 ID = 70;
    f32 thickness;
    f32 arrowLength;  // length of an arrow
};
