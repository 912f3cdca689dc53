// ctltextselectable.h - a line of a list that can be chosen, with a number before its text if it has one.
//
// It does not choose itself: it asks its parent, mostly a frame list, which answers with Select and Deselect.
#pragma once
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLTEXTSELECTABLE_STYLE_ON_RELEASE = 0x2000;   // acts when the button goes up, not down
constexpr u32 CTLTEXTSELECTABLE_STYLE_SINGLE_LINE = 0x4000;  // one line high even without a text
constexpr u32 CTLTEXTSELECTABLE_STYLE_HOVER = 0x8000;        // the pointer selects

void CtlTextSelectableProc(const FrameMsg & msg);  // createParam: a CodedChar string, or null

void CtlTextSelectableSelect(FrameId item);
void CtlTextSelectableDeselect(FrameId item);
bool CtlTextSelectableIsSelected(FrameId item);
void CtlTextSelectableSetSelectable(FrameId item, bool isSelectable);
bool CtlTextSelectableIsSelectable(FrameId item);
void CtlTextSelectableSetCodedText(FrameId item, const CodedChar * codedText);  // null: none
void CtlTextSelectableSetText(FrameId item, const char16_t * literal);
const char16_t * CtlTextSelectableGetText(FrameId item);  // empty while it is not there

struct CtlTextNumber {
    i32 number = -1;  // none
    f32 width = 0;    // of its column
    bool operator==(const CtlTextNumber &) const = default;
};
void CtlTextSelectableSetNumber(FrameId item, const CtlTextNumber & number);
CtlTextNumber CtlTextSelectableGetNumber(FrameId item);

// "Build 9" comes before "Build 10". Below 0: a does.
i32 CtlTextSelectableCompareNatural(const char16_t * a, const char16_t * b);
bool CtlTextSelectableSortProc(FrameId a, FrameId b);  // true: a belongs behind b

// --- for skins

struct CtlTextSelectableMsgText {
    static constexpr u32 ID = 80;
    FrameText text;
};
struct CtlTextSelectableMsgNumber {
    static constexpr u32 ID = 81;
    FrameText text;
};
struct CtlTextSelectableMsgBackground {
    static constexpr u32 ID = 82;
    FrameMsgDraw draw;
};
