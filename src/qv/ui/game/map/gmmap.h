// gmmap.h - rules for the map image of a world: where its maps are, what the character has explored, and where the
// player can travel.
//
// "Map points" are pixels of that image, from its upper left corner; y points down. "World" positions are coordinates
// in the current map, where y points up.
#pragma once
#include "base/rtl/rtlmath.h"
#include "qv/const/constmission.h"
#include <cmath>
#include <vector>

constexpr f32 GM_MAP_PIXEL_SIZE = 96;                     // world units per map pixel
constexpr Coord2f GM_MAP_NOWHERE = {INFINITY, INFINITY};  // the point of what is not on the map image
inline bool GmMapIsValidPoint(const Coord2f & point) {
    return point.x - point.x == 0 && point.y - point.y == 0;  // finite
}
inline bool GmMapIsValidRect(const ConstRect & rect) { return rect.x0 < rect.x1 && rect.y0 < rect.y1; }
inline Coord2f GmMapRectCentre(const ConstRect & rect) {
    return {static_cast<f32>(rect.x0 + rect.x1) / 2, static_cast<f32>(rect.y0 + rect.y1) / 2};
}

// --- Locations --------------------------------------------------------------------------------------

// The area of a map. Maps with an outpost and a surrounding game map have two: the one that the player is in counts.
// A map with only an icon has an empty rectangle at the icon.
ConstRect GmMapGetMissionRect(u32 map);
Coord2f GmMapGetMissionPoint(u32 map);  // its icon, or the middle of its area

// mapRect: the area of the player's current map.
Coord2f GmMapWorldToMapPoint(const ConstRect & mapRect, const Coord2f & position);
Coord2f GmMapPointToWorld(const ConstRect & mapRect, const Coord2f & point);
bool GmMapIsOnCurrentMap(const Coord2f & position);
// GM_MAP_NOWHERE: the map is in another world
Coord2f GmMapGetMissionIconPoint(const ConstRect & currentMapRect, u32 map);

u32 GmMapGetActiveQuestMap();  // NO_MAP: no active quest
bool GmMapShowsTrail();        // the player's footprints are shown on the current map
bool GmMapUsesMissionImage();  // the current map has its own image, completely explored
bool GmMapIsExplored(const Coord2f & point);

// --- Travel -----------------------------------------------------------------------------------------

enum GmMapTravelFlag : u32 {
    GM_MAP_TRAVEL_FLAG_TRAVEL = 0x1,  // the player can travel there from the world map
    GM_MAP_TRAVEL_FLAG_IMAGE = 0x2,   // the world map shows its icon
    GM_MAP_TRAVEL_FLAG_NAME = 0x4,    // the world map shows its name
};
u32 GmMapGetTravelFlags(u32 map);
u32 GmMapGetTravelTarget(u32 map);  // the map itself, or the one that has replaced it
std::vector<u32> GmMapGetPortList(u32 sourceWorld);

// --- Contested towns --------------------------------------------------------------------------------

constexpr u32 GM_MAP_FACTIONS = 2;
constexpr u32 GM_MAP_FACTION_NONE = 4;
u32 GmMapGetMissionFaction(u32 map);
u32 GmMapGetFactionTeamColor(u32 faction);
