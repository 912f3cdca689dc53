// gmmap.h - the picture of a world: where maps and places lie on it, what of it is known, and where the player may
// travel from there.
//
// A point of the picture counts in its pixels, 96 units of the game each, from the world's upper left corner; y grows
// downwards. What has no place there has an infinite point.
#pragma once
#include "base/rtl/rtlmath.h"
#include "qv/const/constmission.h"
#include <cmath>
#include <vector>

constexpr f32 GM_MAP_UNITS = 96;  // a pixel
constexpr Coord2f GM_MAP_NOWHERE = {INFINITY, INFINITY};
inline bool GmMapIsValidPoint(const Coord2f & point) {
    return point.x - point.x == 0 && point.y - point.y == 0;  // finite
}
inline bool GmMapIsValidRect(const ConstRect & rect) { return rect.x0 < rect.x1 && rect.y0 < rect.y1; }
inline Coord2f GmMapRectMiddle(const ConstRect & rect) {
    return {static_cast<f32>(rect.x0 + rect.x1) / 2, static_cast<f32>(rect.y0 + rect.y1) / 2};
}

// --- Places -----------------------------------------------------------------------------------------

// What a map covers. Some have one part for the town and one for the game around it; a map that is only marked gives
// an empty rectangle at its mark.
ConstRect GmMapGetMissionRect(u32 map);
Coord2f GmMapGetMissionPoint(u32 map);  // its mark, or the middle of what it covers

// Where the player's own map stands in the picture is `rect`.
Coord2f GmMapWorldToMapPoint(const ConstRect & rect, const Coord2f & place);
Coord2f GmMapPointToWorld(const ConstRect & rect, const Coord2f & point);
bool GmMapIsOnMap(const Coord2f & place);                         // of the player
Coord2f GmMapGetMissionIconPos(const ConstRect & rect, u32 map);  // in this world

u32 GmMapGetActiveQuestMap();  // or MISSIONS
bool GmMapShowsTrail();        // where the player has walked, on this map
bool GmMapUsesMissionImage();  // this map has a picture of its own; all of it is known
bool GmMapIsExplored(const Coord2f & point);

// --- Travel -----------------------------------------------------------------------------------------

enum GmMapTravelFlag : u32 {
    GM_MAP_TRAVEL_FLAG_TRAVEL = 0x1,  // one can go there from the world's map
    GM_MAP_TRAVEL_FLAG_IMAGE = 0x2,   // what marks it there
    GM_MAP_TRAVEL_FLAG_NAME = 0x4,
};
u32 GmMapGetTravelFlags(u32 map);
u32 GmMapGetTravelTarget(u32 map);  // some rows stand for another one
std::vector<u32> GmMapGetPortList(u32 sourceWorld);

// --- Contested towns --------------------------------------------------------------------------------

constexpr u32 GM_MAP_FACTIONS = 2;
constexpr u32 GM_MAP_FACTION_NONE = 4;
u32 GmMapGetMissionFaction(u32 map);
u32 GmMapFactionTeamColor(u32 faction);
