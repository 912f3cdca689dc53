// groundshadow.h - computes the shadows on a map's terrain, for the content builder.
//
// The light shines towards +x, at the terrain's sun angle. Props are added as simple shapes:
//
//     GroundShadows shadows(ground);       // its heights must be rounded already (TrnDataRoundHeights)
//     shadows.AddCone(tree, 60, -420);
//     shadows.Bake(&ground);
#pragma once
#include "engine/map/terrain/data/trndata.h"
#include <vector>

class GroundShadows {
public:
    explicit GroundShadows(const TrnData & ground);

    // centre: in tiles from the upper left corner. top: z.
    void AddCone(const Coord2f & centre, f32 radius, f32 top);  // its edge is at ground level
    void AddBox(const Coord2f & centre, const Coord2f & halfSize, f32 radians, f32 top);  // radians: rotation

    void Bake(TrnData * ground) const;

private:
    template <class F>
    void RaiseTops(const Coord2f & centre, f32 radius, const F & getTop);
    f32 & Top(u32 x, u32 y) { return m_tops[usize{y} * m_width + x]; }

    u32 m_width;
    u32 m_height;
    std::vector<f32> m_ground;  // z at the centre of each bit of the shadow bitmap
    std::vector<f32> m_tops;    // z of the ground or of the highest prop
};
