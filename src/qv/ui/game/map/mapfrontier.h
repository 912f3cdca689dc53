// mapfrontier.h - the frontier between the towns of two factions, as soft bands along both of its sides.
//
// Each town has influence, less with each step away from it. A place belongs to the faction with more of it; the frontier
// runs where both have the same. A band is seen only where the other faction is strong enough to matter, so that two
// towns far from each other have none between them.
#pragma once
#include "qv/ui/game/map/mapdraw.h"
#include <vector>

struct FrontierTown {
    Coord2f point;  // of the map
    u32 faction;
};
struct FrontierKnot {
    Coord2f point;
    Coord2f inward;   // of length 1, to where faction 0 is stronger
    f32 strength[2];  // of each faction
};
struct FrontierLine {
    std::vector<FrontierKnot> knots;
    bool isRing;
};
std::vector<FrontierLine> FrontierTrace(const std::vector<FrontierTown> & towns);

class GmMapFrontier {
public:
    explicit GmMapFrontier(u32 world);
    void Rebuild();  // who holds which town may have changed
    void Collect(TArray<HGrModel> * models) const;

private:
    u32 m_world;
    std::vector<FrontierTown> m_towns;
    MapMaterial m_materials[GM_MAP_FACTIONS];
    MapModel m_bands[GM_MAP_FACTIONS];
};
