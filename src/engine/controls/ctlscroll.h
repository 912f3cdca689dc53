// ctlscroll.h - a scroll bar: two arrows, a track, and a thumb as long as the part that is seen.
//
// It never moves by itself. It says what the player wants, its parent moves what it scrolls, and answers with
// CtlScrollSetPos. A skin answers FrameMsgContentRequest with the parts, and CtlScrollMsgMetrics.
#pragma once
#include "engine/controls/ctlslider.h"

constexpr u32 CTLSCROLL_STYLE_HORIZONTAL = 0x2000;
constexpr u32 CTLSCROLL_STYLE_REVERSE = 0x4000;  // positions count from the other end
constexpr u32 CTLSCROLL_STYLE_ARROWS_ONLY = 0x8000;

struct ScrollStepped {  // by an arrow or the track. Forward, down or to the right, is above 0
    i32 lines = 0;
    i32 pages = 0;
};
struct ScrollMoved {  // by the thumb, or as CtlScrollAnimate says
    i32 pos;
};
void CtlScrollProc(const FrameMsg & msg);

void CtlScrollSetRange(FrameId scroll, const CtlRange & range);  // of what can be seen, both ends included
void CtlScrollSetPage(FrameId scroll, u32 page);                 // how much of it is seen at a time
void CtlScrollSetPos(FrameId scroll, i32 pos);                   // the first that is seen; tells nobody
CtlRange CtlScrollGetRange(FrameId scroll);
u32 CtlScrollGetPage(FrameId scroll);
i32 CtlScrollGetPos(FrameId scroll);
bool CtlScrollIsNeeded(FrameId scroll);  // not all is seen

// Both ask the parent to move.
void CtlScrollAnimate(FrameId scroll, i32 delta);                 // in a quarter of a second
void CtlScrollEnsureVisible(FrameId scroll, i32 first, i32 end);  // `end` lies behind the last one

// --- for skins

enum CtlScrollElement : u32 {
    CTLSCROLL_ELEMENT_NONE,
    CTLSCROLL_ELEMENT_FORWARD,
    CTLSCROLL_ELEMENT_BACK,
    CTLSCROLL_ELEMENT_PAGE_FORWARD,
    CTLSCROLL_ELEMENT_PAGE_BACK,
    CTLSCROLL_ELEMENT_THUMB,
};
CtlScrollElement CtlScrollGetElement(FrameId scroll);  // that is pressed

enum CtlScrollPart : u32 {  // FrameMsgContentRequest::kind
    CTLSCROLL_PART_FORWARD = 1,
    CTLSCROLL_PART_BACK,
    CTLSCROLL_PART_TRACK,
    CTLSCROLL_PART_THUMB,
};
struct CtlScrollMsgMetrics {  // 0: as the scroll bar likes it
    static constexpr u32 ID = 70;
    f32 thickness;
    f32 arrow;  // its length
};
