// chclimap.h - the explored map, markers on it, flags of the party, and lines that somebody draws.
#pragma once
#include "qv/state/gameevents.h"

struct MapMarker {
    u32               marker;
    MapPoint          point;
    f32               altitude;
    u32               color;  // of a team
    u32               flags;  // 1 also where nobody has been, 2 shown at all
    u32               image;  // a file
    const CodedChar * name;
};
constexpr u32 DRAW_KNOTS = 16;

Coord2u     CharCliMapGetDims();             // in blocks
const u32 * CharCliMapGetBits(u32 * words);  // bit x + y * width; may be null
bool        CharCliMarkerGet(u32 marker, MapMarker * out);
bool        CharCliMarkerEnum(u32 * cursor, MapMarker * out);
MapPoint    CharCliPartyFlagGet();
bool        CharCliPartyFlagSet(const MapPoint & point);  // infinite x and y take it away
bool        CharCliHeroFlagSet(u32 agent, const MapPoint & point);
bool        CharCliDrawMinimapSend(u32 path, u32 count, const Coord2i * knots);  // at most DRAW_KNOTS
