// locationtag.h - a place on the world's map: its signs, and its name below them.
//
// The signs take the mouse; the name lets it through.
#pragma once
#include "engine/frame/frame.h"

void LocationTagProc(const FrameMsg & msg);  // createParam: a map's id, a const u32 *. Tells BtnClicked

// The whole world is shown: signs are seals then, and nothing has a name.
void LocationTagSetFar(FrameId tag, bool isFar);
