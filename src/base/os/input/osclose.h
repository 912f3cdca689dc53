// osclose.h - the input that asks for a window to be closed. Whoever takes it closes the window, or asks the player first.
#pragma once
#include "base/os/input/osinput.h"

constexpr auto OS_INPUT_CLOSE = static_cast<OsInputType>(28);
