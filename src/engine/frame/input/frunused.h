// frunused.h - keys that a control got because it has the focus, and has no use for.
//
// Whoever registered for such a key gets it after all: who has moved a slider or ticked a box still walks, closes the
// window and opens others by his keys. Fields for text keep all keys.
#pragma once
#include "engine/frame/framemsg.h"

// Not Tab, which leads the focus on, and nothing when the focus has gone.
void FrameForwardKey(FrameId frame, const FrameKey & key);
