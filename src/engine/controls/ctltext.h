// ctltext.h - a text, in the frame's text style.
//
// It takes coded text at its creation, ignores the mouse, and is as large as its text. A text that is to be coloured
// from moment to moment has CTLTEXT_STYLE_MODEL: its colour changes without painting anew.
#pragma once
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLTEXT_STYLE_CENTRE = 0x4000;
constexpr u32 CTLTEXT_STYLE_RIGHT = 0x8000;
constexpr u32 CTLTEXT_STYLE_BOTTOM = 0x10000;
constexpr u32 CTLTEXT_STYLE_MIDDLE = 0x20000;       // from top to bottom
constexpr u32 CTLTEXT_STYLE_SINGLE_LINE = 0x80000;  // one line high even without a text
constexpr u32 CTLTEXT_STYLE_MODEL = 0x100000;

void CtlTextProc(const FrameMsg & msg);  // createParam: a CodedChar string, or null

void CtlTextSetCodedText(FrameId text, const CodedChar * codedText);
void CtlTextSetText(FrameId text, const char16_t * literal);
void CtlTextSetColor(FrameId text, u32 color);          // ARGB; 0: that of the text style
void CtlTextSetTextFlags(FrameId text, u32 fontFlags);  // GR_FONT_...
void CtlTextSetModelColor(FrameId text, u32 color);     // over the text's own
u32 CtlTextGetColor(FrameId text);
const CodedChar * CtlTextGetCodedText(FrameId text);   // null without one; both until it changes
const char16_t * CtlTextGetDecodedText(FrameId text);  // empty while it is not there
