// ctltextbtn.h - a text that can be clicked, such as a link. Its colour changes while the pointer is over it.
#pragma once
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlnotify.h"

constexpr u32 CTLTEXTBTN_STYLE_ON_PRESS = 0x2000;  // activated by the press, not the release
constexpr u32 CTLTEXTBTN_STYLE_MODEL = 0x4000;     // CtlTextBtnSetModelColor needs no redraw

void CtlTextBtnProc(const FrameMsg & msg);  // createParam: a CodedChar string, or null

void CtlTextBtnClick(FrameId btn);
void CtlTextBtnSetCodedText(FrameId btn, const CodedChar * codedText);
void CtlTextBtnSetText(FrameId btn, const char16_t * literal, u32 chars = ~0u);
const char16_t * CtlTextBtnGetText(FrameId btn);  // empty until it is decoded
void CtlTextBtnSetColor(FrameId btn, u32 color);
void CtlTextBtnSetHoverColor(FrameId btn, u32 color);
u32 CtlTextBtnGetColor(FrameId btn);
u32 CtlTextBtnGetHoverColor(FrameId btn);
void CtlTextBtnSetTextFlags(FrameId btn, u32 fontFlags);  // GR_FONT_...
void CtlTextBtnSetModelColor(FrameId btn, u32 color);     // multiplied with the text's colour
