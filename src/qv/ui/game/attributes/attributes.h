// attributes.h - the window about the player's character: who he is, how he stands with others, what he is known for.
#pragma once
#include "engine/frame/frame.h"

void AttributesProc(const FrameMsg & msg);
