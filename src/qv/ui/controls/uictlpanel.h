// uictlpanel.h - what divides a window into parts: panels, panels with a title, lines.
#pragma once
#include "engine/frame/frame.h"

// Put on top of any frame with FrameSubclass; without a flag it is a well, sunk into the window.
constexpr u32 UI_PANEL_RIM = 0x1;     // over what it frames
constexpr u32 UI_PANEL_RAISED = 0x2;  // of these the lowest holds, but for GLOW
constexpr u32 UI_PANEL_INPUT = 0x4;   // an input method's window
constexpr u32 UI_PANEL_GLOW = 0x8;
constexpr u32 UI_PANEL_PLAIN = 0x10;
constexpr u32 UI_PANEL_FADED = 0x20;  // half transparent, with any of them
void UiCtlPanelSkinProc(const FrameMsg & msg);

void UiCtlTitledPanelProc(const FrameMsg & msg);  // FrameSetTitle gives the title

constexpr u32 UI_SEPARATOR_STRONG = FRAME_STYLE_EX;  // styles
constexpr u32 UI_SEPARATOR_THICK = FRAME_STYLE_EX << 1;
constexpr u32 UI_SEPARATOR_VERTICAL = FRAME_STYLE_EX << 2;
void UiCtlSeparatorProc(const FrameMsg & msg);
