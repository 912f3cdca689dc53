// dx9window.h - the device's window: size, position, messages and cursor.
//
// The core sets the mode (full screen, windowed, hidden) and the position. WindowUpdateRect computes the rectangle
// before a reset, and WindowMove moves the window there after it. When the player moves or resizes the window, the
// core's metrics are updated. A full-screen window covers the monitor, without changing its resolution.
#pragma once
#include "engine/gr/ddi.h"
#include "host/window/window.h"

struct DxDeviceContext;

bool WindowCreate(DxDeviceContext * context);
void WindowReadDesktop(DxDeviceContext * context);
void WindowSetTitle(DxDeviceContext * context);
void WindowSetStyle(DxDeviceContext * context);
void WindowUpdateRect(DxDeviceContext * context, u32 dirtyFlags);  // also updates the core's metrics
void WindowMove(DxDeviceContext * context, u32 dirtyFlags);
// Handles a resize by the player during an update, when messages are ignored. previous: client area before that.
void WindowSyncSize(DxDeviceContext * context, const HostRect & previous);
void WindowBuildCursor(DxDeviceContext * context);
void WindowSetGamma(DxDeviceContext * context);
DdiResult WindowControlIme(DxDeviceContext * context, const DdiCmdIme & command);
void WindowAddVisibleCount(i32 change);  // closing the last visible window ends the program
