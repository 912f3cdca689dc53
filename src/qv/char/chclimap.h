// chclimap.h - what is known of the map: where the character has been, markers, flags that tell where somebody shall stand,
// and lines that players draw for each other.
//
// Places lie in units of the game. Knots of lines count 96 units each, as the pixels of the world's map do; the blocks of
// what is explored have 32 x 32 of them.
#pragma once
#include "qv/state/topictypes.h"

constexpr u32 MAP_MARKER_SHOWN_UNEXPLORED = 1;  // also where nobody has been
constexpr u32 MAP_MARKER_SHOWN = 2;

struct MapMarker {
    u32 marker;
    MapPoint point;
    f32 altitude;
    u32 color;               // of a team
    u32 flags;               // MAP_MARKER_...
    u32 image;               // a file
    const CodedChar * name;  // until the marker changes; may be null
};
constexpr u32 MAP_MARKERS = 4096;  // their numbers are below it
constexpr u32 MAX_DRAW_KNOTS = 16;
constexpr u32 MAP_BLOCK_PIXELS = 32;

Coord2u CharCliMapGetDims();                 // in blocks of the world; 0: nobody has said anything yet
const u32 * CharCliMapGetBits(u32 * words);  // bit x + y * width; may be null
bool CharCliMarkerGet(u32 marker, MapMarker * out);
bool CharCliMarkerEnum(u32 * cursor, MapMarker * out);  // begins with a cursor of 0
bool CharCliMarkerSelect(u32 marker);                   // an observer goes there

// Flags stand on game maps alone. An infinite point takes one away.
MapPoint CharCliPartyFlagGet();
MapPoint CharCliHeroFlagGet(u32 agent);
bool CharCliPartyFlagSet(const MapPoint & point);
bool CharCliHeroFlagSet(u32 agent, const MapPoint & point);

bool CharCliDrawMinimapSend(u32 path, u32 count, const Coord2i * knots);  // at most MAX_DRAW_KNOTS

// --- Events

struct ExploredChanged {};
struct MarkerChanged {  // or removed
    u32 marker;
};
struct MinimapDrawn {
    u32 agent, path, count;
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
