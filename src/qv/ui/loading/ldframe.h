// ldframe.h - the loading screen: shows the destination and the progress of downloads while the player travels.
//
// Its background is a view of the current map, or an image of the destination's region. Only one exists at a time.
#pragma once
#include "engine/frame/frame.h"

struct LdFrameParam {
    u32 map;
    bool showsMapImage;  // shows a still image of the current map
};
void LdFrameProc(const FrameMsg & msg);  // createParam: const LdFrameParam *
void LdFrameFadeOut(FrameId frame);      // after the player's arrival; then destroys it

// Only the image of a map's region, behind all other children of `parent`.
void LdShowRegion(FrameId parent, u32 childCode, u32 map);
