// uiapi.h - small services that windows all over the client call.
#pragma once
#include "engine/frame/frame.h"

// --- Pages of the web. The root frame asks the player, as he likes it, and opens them.

struct UiOpenPage {  // broadcast
    static constexpr u32 ID = FRAME_EVENTS + 0x17B;
    const char *         url;
};
void UiOpenUrl(const char * url);
void UiOpenUrlId(u32 urlId);  // of base/services/url.h
bool UiUrlIsWiki(const char * url);

// --- Which edges a window keeps to: the nearest ones, or the middle when that is nearer still.
FrameAnchors UiCalcPlacementAnchor(const Coord2f & position, const Coord2f & size, const Coord2f & container,
                                   bool noCentre);
