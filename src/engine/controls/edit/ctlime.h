// ctlime.h - the windows of an input method, shown below the text field: the candidates, and the reading (the keys
// typed so far).
//
// The text field (ctledit.h) creates, updates and closes them. A click on a candidate is sent to the input method.
#pragma once
#include "engine/controls/ctldef.h"

void CtlImeCandProc(const FrameMsg & msg);
void CtlImeReadingProc(const FrameMsg & msg);

void CtlImeCandSet(FrameId window, const ImeCandidateList & list);
void CtlImeReadingSet(FrameId window, const ImeReadingString & reading);

// --- for skins

struct CtlImeCandMsgParts {  // classes and sizes of the window's parts
    static constexpr u32 ID = 71;
    FrameProc next;  // button for the next page
    FrameProc back;  // button for the previous page
    FrameProc entry;
    FrameProc scroll;
    FrameProc page;              // displays "2/5"
    f32 backGap = 2;             // space to the left of the back button
    f32 scrollGap = 0;           // space to the left of the scroll bar
    f32 pageGap = 6;             // space to the left of the page number
    f32 rowNumberWidth = 16;     // width of a candidate's number in a horizontal list
    f32 minWidth = 60;           // minimum width of a vertical list
    f32 columnNumberWidth = 24;  // width of a candidate's number in a vertical list
};
void CtlImeCandNextBtnProc(const FrameMsg & msg);
void CtlImeCandBackBtnProc(const FrameMsg & msg);
void CtlImeCandEntryProc(const FrameMsg & msg);

enum CtlImeReadingPart : u32 {  // FrameMsgContentRequest::kind
    CTL_IME_READING_PART_BACKGROUND,
    CTL_IME_READING_PART_ERROR,
};
struct CtlImeReadingMsgText {
    static constexpr u32 ID = 71;
    FrameText text;
};
