// groundshadow.h - computes where the ground of a map lies in shadow, while the map is made.
//
// Light falls toward +x, down at the ground's sun angle. Things are put on the ground as rough shapes first:
//
//     GroundShadows shadows(ground);       // with the heights as they will come back (TrnDataRoundHeights)
//     shadows.AddCone(tree, 60, -420);
//     shadows.Bake(&ground);
#pragma once
#include "engine/map/terrain/data/trndata.h"
#include <vector>

class GroundShadows {
public:
    explicit GroundShadows(const TrnData & ground);

    // Places as corners count: in tiles from the upper left. Tops are z.
    void AddCone(const Coord2f & centre, f32 radius, f32 top);  // down to the ground at its rim
    void AddBox(const Coord2f & centre, const Coord2f & half, f32 radians, f32 top);  // turned

    void Bake(TrnData * ground) const;

private:
    template <class F>
    void Raise(const Coord2f & centre, f32 reach, const F & topAt);
    f32 & Top(u32 x, u32 y) { return m_tops[usize{y} * m_width + x]; }

    u32 m_width;
    u32 m_height;
    std::vector<f32> m_ground;  // z in the middle of each bit
    std::vector<f32> m_tops;    // ... of what stands there
};
