// ctlime.h - the two small windows of an input method, below the field that is typed into: what the player can choose
// from, and the keys that he has pressed so far.
//
// The field (ctledit.h) makes them, hands them what the input method says, and closes them. A click on a candidate
// goes back to the input method.
#pragma once
#include "engine/controls/ctldef.h"

void CtlImeCandProc(const FrameMsg & msg);
void CtlImeReadingProc(const FrameMsg & msg);

void CtlImeCandSet(FrameId window, const ImeCandidateList & list);
void CtlImeReadingSet(FrameId window, const ImeReadingString & reading);

// --- for skins

struct CtlImeCandMsgParts {  // what is the window made of?
    static constexpr u32 ID = 71;
    FrameProc next;  // the buttons that turn the page
    FrameProc back;
    FrameProc entry;
    FrameProc scroll;
    FrameProc page;   // "2/5"
    f32 backGap = 2;  // what is free at the left of each
    f32 scrollGap = 0;
    f32 pageGap = 6;
    f32 rowNumber = 16;  // the width of a candidate's number, in a row
    f32 minWidth = 60;   // these two: one below the other
    f32 columnNumber = 24;
};
void CtlImeCandNextBtnProc(const FrameMsg & msg);
void CtlImeCandBackBtnProc(const FrameMsg & msg);
void CtlImeCandEntryProc(const FrameMsg & msg);

enum CtlImeReadingPart : u32 {  // FrameMsgContentRequest::kind
    CTL_IME_READING_PART_BACKGROUND,
    CTL_IME_READING_PART_FAULT,
};
struct CtlImeReadingMsgText {
    static constexpr u32 ID = 71;
    FrameText text;
};
