// ctltextbtn.h - a text that can be clicked, such as a link. It has one colour, and another under the pointer.
#pragma once
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLTEXTBTN_STYLE_ON_PRESS = 0x2000;  // acts when a button or key goes down, not up
constexpr u32 CTLTEXTBTN_STYLE_MODEL = 0x4000;     // its colour changes without painting anew

void CtlTextBtnProc(const FrameMsg & msg);  // createParam: a CodedChar string, or null

void CtlTextBtnClick(FrameId btn);
void CtlTextBtnSetCodedText(FrameId btn, const CodedChar * codedText);
void CtlTextBtnSetText(FrameId btn, const char16_t * literal, u32 chars = ~0u);
const char16_t * CtlTextBtnGetText(FrameId btn);  // empty while it is not there
void CtlTextBtnSetColor(FrameId btn, u32 color);
void CtlTextBtnSetHoverColor(FrameId btn, u32 color);
u32 CtlTextBtnGetColor(FrameId btn);
u32 CtlTextBtnGetHoverColor(FrameId btn);
void CtlTextBtnSetTextFlags(FrameId btn, u32 fontFlags);  // GR_FONT_...
void CtlTextBtnSetModelColor(FrameId btn, u32 color);     // over the text's own
