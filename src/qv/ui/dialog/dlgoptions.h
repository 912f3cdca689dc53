// dlgoptions.h - the window in which the player sets how the game looks, sounds and is steered.
//
// Every change holds at once, and is stored.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 DLG_OPTIONS_PREGAME = FRAME_STYLE_EX;  // before the game: no keys, and no windows to place
constexpr u32 DLG_OPTIONS_CUSTOMIZE = FRAME_STYLE_EX << 1;  // begins with the places of the windows

FrameId DlgOptionsCreate(FrameId root, u32 childCode, u32 styles);  // placed by the root's form "UiOptions"
