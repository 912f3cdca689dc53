// chclimap.h - the map: explored area, markers, flags at which the party or a hero waits, and lines that players draw
// on the compass.
//
// Positions are in map units. The knots of drawn lines are in units of 96, one pixel of the world map each. The
// explored area consists of blocks of 32 x 32 such pixels.
#pragma once
#include "qv/state/topictypes.h"

constexpr u32 MAP_MARKER_SHOWN_UNEXPLORED = 1;  // also in unexplored areas
constexpr u32 MAP_MARKER_SHOWN = 2;

struct MapMarker {
    u32 markerId;
    MapPoint point;
    f32 altitude;
    u32 color;               // a team's colour
    u32 flags;               // MAP_MARKER_...
    u32 imageFile;           // a file id
    const CodedChar * name;  // valid until the marker changes; may be null
};
constexpr u32 MAP_MARKERS = 4096;  // upper limit of marker ids
constexpr u32 MAX_DRAW_KNOTS = 16;
constexpr u32 MAP_BLOCK_PIXELS = 32;

Coord2u CharCliMapGetDims();                     // in blocks of the world; 0: not received yet
const u32 * CharCliMapGetBits(u32 * wordCount);  // one bit per block, at x + y * width; may be null
bool CharCliMarkerGet(u32 marker, MapMarker * mapMarker);
bool CharCliMarkerEnum(u32 * cursor, MapMarker * mapMarker);  // start with cursor 0
bool CharCliMarkerSelect(u32 marker);                         // for observers: travels to the marker

// Flags exist only on explorable maps. An infinite point means no flag.
MapPoint CharCliPartyFlagGet();
MapPoint CharCliHeroFlagGet(u32 agent);
bool CharCliPartyFlagSet(const MapPoint & point);
bool CharCliHeroFlagSet(u32 agent, const MapPoint & point);

bool CharCliDrawMinimapSend(u32 lineNumber, u32 count, const Coord2i * knots);  // at most MAX_DRAW_KNOTS

// --- events ---

struct ExploredChanged {};
struct MarkerChanged {  // changed or removed
    u32 marker;
};
struct MinimapDrawn {
    u32 agent, lineNumber, count;
    const Coord2i * knots;
};
struct MinimapPinged {
    i32 x, y;
    u32 color;
};
struct HeroFlagMoved {
    u32 agent;
    MapPoint point;
};
struct PartyFlagMoved {
    MapPoint point;
};
