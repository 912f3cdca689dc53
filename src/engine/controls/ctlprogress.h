// ctlprogress.h - a progress bar. It is vertical if it is higher than wide.
//
// It can advance automatically, forwards or backwards. Skins answer FrameMsgContentRequest for the filled part, or
// the messages below.
#pragma once
#include "engine/controls/ctldef.h"

constexpr u32 CTLPROGRESS_STYLE_PERCENT = 0x2000;  // displays "40%"
constexpr u32 CTLPROGRESS_STYLE_VALUES = 0x4000;   // displays "40 / 100"

struct ProgressDone {};  // an automatic bar has reached its end
void CtlProgressProc(const FrameMsg & msg);

void CtlProgressSetValue(FrameId progress, u32 value);
void CtlProgressSetMax(FrameId progress, u32 max);
void CtlProgressSetPercent(FrameId progress, u32 percent);
void CtlProgressSetRate(FrameId progress, f32 perSecond);  // automatic; negative: backwards, 0: stops
// null: no text. Not allowed with CTLPROGRESS_STYLE_PERCENT or _VALUES.
void CtlProgressSetCodedText(FrameId progress, const CodedChar * codedText);
u32 CtlProgressGetValue(FrameId progress);
u32 CtlProgressGetMax(FrameId progress);

// --- for skins

constexpr u32 CTLPROGRESS_PART_FILL = 1;  // FrameMsgContentRequest::kind
constexpr u32 CTLPROGRESS_CLEAR_FILL = 0x3;
constexpr u32 CTLPROGRESS_CLEAR_TEXT = 0x4;

struct CtlProgressMsgText {
    static constexpr u32 ID = 77;
    FrameText text;
};
struct CtlProgressMsgDraw {
    static constexpr u32 ID = 78;
    FrameMsgDraw draw;
    const char16_t * text;  // can be null
    u32 value;
    u32 max;
};
struct CtlProgressMsgClear {
    static constexpr u32 ID = 79;
    u32 parts;  // CTLPROGRESS_CLEAR_...
};

// Vertical bars are drawn horizontally, then the models are rotated.
bool CtlProgressRectIsVertical(const Rect2f & rect);
Rect2f CtlProgressTurnRect(const Rect2f & rect);
void CtlProgressTurnModels(u32 count, const HGrModel * models);
