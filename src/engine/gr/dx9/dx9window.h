// dx9window.h - the device's window: where it stands, what the player does to it, its pointer.
//
// The core says which mode it wants (full screen, window, hidden) and where; WindowPlace works out the
// rectangle before a reset, WindowMove puts the window there after it. What the player does to the
// window comes back as new values for the core. Full screen is a window over the whole monitor: it can
// always be left, and the desktop's mode never changes.
#pragma once
#include "engine/gr/ddi.h"
#include "host/window/window.h"

struct DxDeviceContext;

bool WindowCreate(DxDeviceContext * context);
void WindowReadDesktop(DxDeviceContext * context);
void WindowSetTitle(DxDeviceContext * context);
void WindowSetStyle(DxDeviceContext * context);
void WindowPlace(DxDeviceContext * context, u32 dirty);  // computes windowRect and tells the core
void WindowMove(DxDeviceContext * context, u32 dirty);
// The player has sized it while nobody listened. previous: where it was before.
void WindowFollow(DxDeviceContext * context, const HostRect & previous);
void WindowBuildCursor(DxDeviceContext * context);
void WindowSetGamma(DxDeviceContext * context);
DdiResult WindowControlIme(DxDeviceContext * context, const DdiCmdIme & command);
void WindowCountVisible(i32 change);  // the program ends with the last visible window
