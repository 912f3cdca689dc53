// ctltext.h - a text in the frame's text style.
//
// The coded text is passed to FrameCreate. The control ignores the mouse, and is as large as its text. For frequent
// colour changes, CTLTEXT_STYLE_MODEL avoids the redraws.
#pragma once
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLTEXT_STYLE_CENTRE = 0x4000;
constexpr u32 CTLTEXT_STYLE_RIGHT = 0x8000;
constexpr u32 CTLTEXT_STYLE_BOTTOM = 0x10000;
constexpr u32 CTLTEXT_STYLE_MIDDLE = 0x20000;       // centred vertically
constexpr u32 CTLTEXT_STYLE_SINGLE_LINE = 0x80000;  // one line high even if empty
constexpr u32 CTLTEXT_STYLE_MODEL = 0x100000;

void CtlTextProc(const FrameMsg & msg);  // createParam: a CodedChar string, or null

void CtlTextSetCodedText(FrameId text, const CodedChar * codedText);
void CtlTextSetText(FrameId text, const char16_t * literal);
void CtlTextSetColor(FrameId text, u32 color);          // ARGB; 0: the text style's
void CtlTextSetTextFlags(FrameId text, u32 fontFlags);  // GR_FONT_...
void CtlTextSetModelColor(FrameId text, u32 color);     // multiplied with the text's colour
u32 CtlTextGetColor(FrameId text);
const CodedChar * CtlTextGetCodedText(FrameId text);  // null if there is none; valid until the text changes
// Empty until it is decoded; valid until the text changes.
const char16_t * CtlTextGetDecodedText(FrameId text);
