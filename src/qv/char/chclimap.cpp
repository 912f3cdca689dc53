#include "qv/char/chclimap.h"
#include "qv/state/topic.h"
#include <cmath>

const TopicMessages CHCLIMAP_MESSAGES = {};

Coord2u     CharCliMapGetDims() { return {}; }
const u32 * CharCliMapGetBits(u32 * words) {
    *words = 0;
    return nullptr;
}
bool     CharCliMarkerGet(u32, MapMarker *) { return false; }
bool     CharCliMarkerEnum(u32 *, MapMarker *) { return false; }
MapPoint CharCliPartyFlagGet() { return {INFINITY, INFINITY, 0}; }
bool     CharCliPartyFlagSet(const MapPoint &) { return false; }
bool     CharCliHeroFlagSet(u32, const MapPoint &) { return false; }
bool     CharCliDrawMinimapSend(u32, u32, const Coord2i *) { return false; }
