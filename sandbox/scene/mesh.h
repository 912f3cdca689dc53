// mesh.h - geometry that is put together from points, rings and boxes.
//
// The world has z upwards. Faces are seen from the side where their corners run clockwise.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"
#include "engine/gr/math/grvec.h"
#include <vector>

struct MeshVertex {
    Coord3f at;
    Coord3f normal;
    Coord2f art;     // coordinate set 0
    Coord2f detail;  // coordinate set 1
};
constexpr GrFvf MESH_FVF = GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(2);

class Mesh {
public:
    u32  Add(const MeshVertex & vertex);
    void Triangle(u32 a, u32 b, u32 c);
    void Grid(u32 first, u32 columns, u32 rows);  // joins vertices that were added row by row

    // Four corners around a face; its normal follows. The art covers it `repeat` times.
    void Face(const Coord3f (&corners)[4], const Coord2f & repeat, bool hasDetail = false);
    // A box that may grow thinner towards its top. The detail is on its front, towards -y.
    void Box(const Coord3f & min, const Coord3f & max, f32 topShare, bool hasDetail = true);
    // A ring around the z axis, to which the next one is joined: {radius, z} from the bottom up.
    void Turned(const std::vector<Coord2f> & profile, u32 sides, const Coord2f & repeat);

    void      SmoothNormals();  // from the faces around each vertex
    HGrGeoset Build() const;

private:
    std::vector<MeshVertex> m_vertices;
    std::vector<u16>        m_indices;
};

Coord3f Unit(const Coord3f & v);
Coord3f Cross(const Coord3f & a, const Coord3f & b);
