// pvpcreate.h - the window in which a character for matches, or one of his heroes, gets his equipment.
#pragma once
#include "engine/frame/frame.h"

void PvpCreateProc(const FrameMsg & msg);  // no createParam
