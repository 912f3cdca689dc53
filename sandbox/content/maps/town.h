// town.h - towns by the sea: TownWrite makes one of its plan. What a plan does not say is as in Hollow Quay.
//
// A new town is a plan in a file beside this one, its houses in townthings.h, a number and a row each in files.h, a line in
// maps.cpp, people in sandbox/peer/game/gamefolk.cpp, and party members for hire in COMPANIES (pycli.cpp).
#pragma once
#include "sandbox/content/maps/settle.h"
#include "sandbox/content/maps/townthings.h"

struct TownStep {  // north of here the ground is so much higher: a wall holds it, and a stair leads up
    f32 y, rise;
};
constexpr f32 TOWN_SHORE = -1480;

struct TownPlan {
    u32 file;
    std::vector<Coord2f> road = {{0, -1300}, {0, 1500}, {60, 2000}, {-120, 2600}, {40, 3300}, {0, 3900}};
    f32 roadReach = 100, pavedTo = TOWN_WALL_Y + 60;  // half its width, and where its paving ends
    std::vector<std::vector<Coord2f>> lanes = {};
    f32 ground = 72, shore = TOWN_SHORE, quayHalf = 460;
    Coord2f square = {0, 0};
    f32 squareReach = 430;
    std::function<f32(f32 x, f32 y, f32 land)> shape = {};  // what the ground does there besides
    bool isSpit = false;                                    // with the sea on three sides
    bool hasSurf = true;
    std::vector<TownStep> steps = {};
    PropFile wall = PROP_WALL, stair = PROP_STAIR;  // of the steps
    PropFile quay = PROP_QUAY;                      // its wall, where it is wide enough for one
    PropFile bush = PROP_BUSH;                      // here and there
    bool hasHedges = true;                          // behind the steps' walls
    f32 hills = 1, bare = 0;   // a share of their height; what grows there counts it as so much higher
    u32 paving = TILE_PAVING;  // its picture
    std::vector<std::pair<Ground, Ground>> instead = {};  // of the first one lies the second one there
    std::vector<MapPlant> plants = Meadow(0.15f);
    PropFile tree = PROP_PINE, otherTree = PROP_OAK;  // one of four
    u32 trees = 225;
    std::function<void(MapFile *)> build = {};  // what is no row of townthings.h
    MapWeather light = {};
    std::function<Color(const Coord3f &)> mirror = {};
};
void TownWrite(const TownPlan & plan, const std::function<void(const MapFile &)> & paint);

TownPlan HollowPlan();
TownPlan AmberPlan();
TownPlan TarnPlan();
TownPlan HeronPlan();
TownPlan TideturnPlan();
TownPlan ReedgatePlan();
