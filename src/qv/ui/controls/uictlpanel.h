// uictlpanel.h - parts that structure a window: panels, panels with a title, separator lines.
#pragma once
#include "engine/frame/frame.h"

// The skin of a panel, for any frame: add it by FrameSubclass. Class flags; without one, the panel is sunken. RIM and
// then GLOW take precedence, of the others the lowest.
constexpr u32 UI_PANEL_RIM = 0x1;  // only a border, drawn over the content
constexpr u32 UI_PANEL_RAISED = 0x2;
constexpr u32 UI_PANEL_INPUT = 0x4;  // the window of an input method
constexpr u32 UI_PANEL_GLOW = 0x8;
constexpr u32 UI_PANEL_PLAIN = 0x10;
constexpr u32 UI_PANEL_TRANSPARENT = 0x20;  // half transparent; may be combined with any other flag
void UiCtlPanelSkinProc(const FrameMsg & msg);

void UiCtlTitledPanelProc(const FrameMsg & msg);  // FrameSetTitle sets the title

constexpr u32 UI_SEPARATOR_STRONG = FRAME_STYLE_EX;  // styles
constexpr u32 UI_SEPARATOR_THICK = FRAME_STYLE_EX << 1;
constexpr u32 UI_SEPARATOR_VERTICAL = FRAME_STYLE_EX << 2;
void UiCtlSeparatorProc(const FrameMsg & msg);
