#include "qv/ui/uiapi.h"
#include "base/services/url.h"
#include <algorithm>
#include <cmath>
#include <cstring>

void UiOpenUrl(const char * url) {
    if (VERIFY(url && *url)) FrameBroadcast(UiOpenPage{url});
}

void UiOpenUrlId(u32 urlId) {
    char url[URL_CHARS];
    if (!VERIFY(urlId != URL_ID_NONE && urlId < URL_IDS)) return;
    UrlGet(urlId, ArrayLength(url), url);
    UiOpenUrl(url);
}

bool UiUrlIsWiki(const char * url) { return VERIFY(url) && std::strstr(url, "wiki."); }

static FrameAnchors NearestEdge(f32 position, f32 size, f32 container, bool noCentre, FrameAnchors near,
                                FrameAnchors far) {
    const f32 toNear = std::abs(position), toFar = std::abs(position + size - container);
    const f32 toCentre = std::abs(position + size / 2 - container / 2);
    if (!noCentre && toCentre < std::min(toNear, toFar)) return FRAME_ANCHOR_NONE;
    return toNear > toFar ? far : near;
}

FrameAnchors UiCalcPlacementAnchor(const Coord2f & position, const Coord2f & size, const Coord2f & container,
                                   bool noCentre) {
    return NearestEdge(position.x, size.x, container.x, noCentre, FRAME_ANCHOR_LEFT, FRAME_ANCHOR_RIGHT) |
           NearestEdge(position.y, size.y, container.y, noCentre, FRAME_ANCHOR_BOTTOM, FRAME_ANCHOR_TOP);
}
