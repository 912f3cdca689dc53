// dlgoptions.h - the options dialog. Each change is applied and stored immediately.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 DLG_OPTIONS_PREGAME = FRAME_STYLE_EX;  // pre-game: without key bindings and window layout
constexpr u32 DLG_OPTIONS_CUSTOMIZE = FRAME_STYLE_EX << 1;  // opens the page for the window layout

// The root's form "UiOptions" has its position.
FrameId DlgOptionsCreate(FrameId root, u32 childCode, u32 styles);
