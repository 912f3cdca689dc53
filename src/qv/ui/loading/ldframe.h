// ldframe.h - covers everything while the player travels: where he goes, and how far his files are.
//
// It shows the place that he leaves, or a picture of the region ahead. There is one at a time.
#pragma once
#include "engine/frame/frame.h"

struct LdFrameParam {
    u32 map;
    bool showsMapStill;  // the map stays: a still of it is shown
};
void LdFrameProc(const FrameMsg & msg);  // createParam: a LdFrameParam
void LdFrameFadeOut(FrameId frame);      // the player is there: it goes by itself

// The picture of a map's region alone, behind all else of its parent.
void LdShowRegion(FrameId parent, u32 childCode, u32 map);
