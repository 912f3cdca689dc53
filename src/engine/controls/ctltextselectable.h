// ctltextselectable.h - a selectable list item with a text, and optionally a number before it.
//
// The item does not select itself. It notifies its parent, usually a frame list, which calls Select and Deselect.
#pragma once
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLTEXTSELECTABLE_STYLE_ON_RELEASE = 0x2000;   // activated by the release, not the press
constexpr u32 CTLTEXTSELECTABLE_STYLE_SINGLE_LINE = 0x4000;  // one line high even if empty
constexpr u32 CTLTEXTSELECTABLE_STYLE_HOVER = 0x8000;        // selected when the pointer is over it

void CtlTextSelectableProc(const FrameMsg & msg);  // createParam: a CodedChar string, or null

void CtlTextSelectableSelect(FrameId item);
void CtlTextSelectableDeselect(FrameId item);
bool CtlTextSelectableIsSelected(FrameId item);
void CtlTextSelectableSetSelectable(FrameId item, bool isSelectable);
bool CtlTextSelectableIsSelectable(FrameId item);
void CtlTextSelectableSetCodedText(FrameId item, const CodedChar * codedText);  // null: no text
void CtlTextSelectableSetText(FrameId item, const char16_t * literal);
const char16_t * CtlTextSelectableGetText(FrameId item);  // empty until it is decoded

struct CtlTextNumber {
    i32 number = -1;  // -1: none
    f32 width = 0;    // width of the number's column
    bool operator==(const CtlTextNumber &) const = default;
};
void CtlTextSelectableSetNumber(FrameId item, const CtlTextNumber & number);
CtlTextNumber CtlTextSelectableGetNumber(FrameId item);

// Compares numbers by value: "Build 9" is before "Build 10". Returns a negative value if `a` is first.
i32 CtlTextSelectableCompareNatural(const char16_t * a, const char16_t * b);
bool CtlTextSelectableSortProc(FrameId a, FrameId b);  // returns true if `a` belongs after `b`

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
