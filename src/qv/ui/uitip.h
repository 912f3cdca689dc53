// uitip.h - tips with a text.
//
//     FrameSetTip(button, 0, UiTipTextProc, text, UiTipBytes(text));
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"

constexpr u32 UI_TIP_NARROW = FRAME_STYLE_EX;     // styles: at most 200 wide, in place of 400,
constexpr u32 UI_TIP_WIDE = FRAME_STYLE_EX << 1;  // or 600

void       UiTipTextProc(const FrameMsg & msg);  // createParam: coded text
inline u32 UiTipBytes(const CodedChar * text) { return (TextCodedLen(text) + 1) * sizeof(CodedChar); }
