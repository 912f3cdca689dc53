// uiclock.h - the time of day: the player's own or the server's, as he likes it, or none.
#pragma once
#include "engine/frame/frame.h"

void StClockProc(const FrameMsg & msg);
