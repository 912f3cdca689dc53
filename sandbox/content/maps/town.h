// town.h - towns by the sea, described by a TownPlan. Defaults are those of Hollow Quay.
//
// A new town needs a plan in its own source file, its props in townprops.h, an id and a row each in files.h, a line in
// maps.cpp, and in sandbox/peer/game townspeople (people/gametownspeople.h), henchmen and strangers (party/*/all.csv).
#pragma once
#include "sandbox/content/maps/settle.h"
#include "sandbox/content/maps/townprops.h"

struct TownTerrace {  // the ground rises by `rise` at y, held by a wall with a stair
    f32 y, rise;
};
struct TownShoreTrace {  // parameters of TraceShore
    Coord2f centre;
    f32 fromDegrees, toDegrees;
};
constexpr f32 TOWN_SHORE = -1480;

struct TownPlan {
    u32 file;
    std::vector<Coord2f> road = {{0, -1300}, {0, 1500}, {60, 2000}, {-120, 2600}, {40, 3300}, {0, 3900}};
    f32 roadHalfWidth = 100, pavedUntilY = TOWN_WALL_Y + 60;
    std::vector<std::vector<Coord2f>> lanes = {};
    f32 groundHeight = 72, shoreY = TOWN_SHORE, quayHalfWidth = 460;
    Coord2f squareCentre = {0, 0};
    f32 squareRadius = 430;
    // changes the height of the land at a position
    std::function<f32(f32 x, f32 y, f32 land)> adjustHeight = {};
    bool hasSurf = true;
    // of towns surrounded by the sea; empty: the shore is in the south
    std::vector<TownShoreTrace> shoreTraces = {};
    std::vector<TownTerrace> terraces = {};
    PropFile wall = PROP_WALL, stair = PROP_STAIR;  // at terraces
    PropFile quay = PROP_QUAY;                      // used if the quay is wide enough
    PropFile bush = PROP_BUSH;                      // scattered over the land
    PropFile exitMarker = PROP_BANNER;
    bool hasHedges = true;  // on top of the terrace walls
    f32 hillHeightFactor = 1;
    f32 windHeightBonus = 0;   // makes vegetation as sparse as at this additional height
    u32 paving = TILE_PAVING;  // texture of the paving
    // replaces the first type of ground by the second
    std::vector<std::pair<Ground, Ground>> groundReplacements = {};
    std::vector<std::pair<PropFile, PropFile>> propReplacements = {};  // the same for props
    std::vector<MapPlant> plants = MakeMeadowPlants(0.15f);
    PropFile tree = PROP_PINE, otherTree = PROP_OAK;  // every fourth tree is of the other type
    u32 treeCount = 225;
    std::function<void(MapFile *)> addProps = {};  // adds everything that is not in townprops.h
    MapWeather weather = {};
    std::function<Color(const Coord3f &)> reflection = {};
};
void WriteTownMap(const TownPlan & plan, const std::function<void(const MapFile &)> & renderImages);

TownPlan HollowPlan();
TownPlan AmberPlan();
TownPlan TarnPlan();
TownPlan HeronPlan();
TownPlan TideturnPlan();
TownPlan ReedgatePlan();
TownPlan CurlewPlan();
