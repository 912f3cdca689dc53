// ctlslider.h - a slider that selects an integer.
//
// Skins answer FrameMsgContentRequest for the two parts, and CtlSliderMsgMetrics.
#pragma once
#include "engine/controls/ctldef.h"

constexpr u32 CTLSLIDER_STYLE_VERTICAL = 0x2000;

struct SliderPressed {};
struct SliderChanged {
    i32 value;
};
struct SliderReleased {
    i32 value;
};
struct CtlRange {  // both ends included
    i32 min = 0;
    i32 max = 0;
    bool operator==(const CtlRange &) const = default;
};

void CtlSliderProc(const FrameMsg & msg);  // createParam: a CtlRange, or null

void CtlSliderSetRange(FrameId slider, const CtlRange & range);
void CtlSliderSetValue(FrameId slider, i32 value);  // sends no notification
i32 CtlSliderGetValue(FrameId slider);

// --- for skins

enum CtlSliderPart : u32 {  // FrameMsgContentRequest::kind
    CTLSLIDER_PART_TRACK = 1,
    CTLSLIDER_PART_THUMB,
};
struct CtlSliderMsgMetrics {
    static constexpr u32 ID = 73;
    f32 trackThickness = 4;
    Coord2f thumbSize = {8, 16};
};
