// mapfrontier.h - the frontier between the towns of two factions, drawn as a soft band along each side.
//
// The influence of a town decreases with the distance. Each point belongs to the faction with more influence; the
// frontier runs where both are equal. A band is only visible where the other faction has some influence, so there is
// no frontier between towns far from each other.
#pragma once
#include "qv/ui/game/map/mapdraw.h"
#include <vector>

struct FrontierTown {
    Coord2f point;  // on the map
    u32 faction;
};
struct FrontierKnot {
    Coord2f point;
    Coord2f inward;    // unit vector towards the side of faction 0
    f32 influence[2];  // by faction
};
struct FrontierLine {
    std::vector<FrontierKnot> knots;
    bool isClosed;  // the last knot is connected to the first one
};
std::vector<FrontierLine> TraceFrontier(const std::vector<FrontierTown> & towns);

class GmMapFrontier {
public:
    explicit GmMapFrontier(u32 world);
    void Rebuild();  // must be called when a town changes its faction
    void CollectModels(TArray<HGrModel> * models) const;

private:
    u32 m_world;
    std::vector<FrontierTown> m_towns;
    MapMaterial m_materials[GM_MAP_FACTIONS];
    MapModel m_bands[GM_MAP_FACTIONS];
};
