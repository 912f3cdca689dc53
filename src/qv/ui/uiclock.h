// uiclock.h - a clock with the local or the server's time, or hidden, as the player has chosen.
#pragma once
#include "engine/frame/frame.h"

void StClockProc(const FrameMsg & msg);
