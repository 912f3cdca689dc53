/*
 * Puts triangle meshes together in two lists, vertices and 16-bit indices, and hands both over as
 * a geoset at the end. Face, Box and Turned make vertices with Add and join them with Triangle or
 * Grid, counting from what the lists already hold, so one mesh can take several shapes in turn.
 * SmoothNormals, where it is used, belongs after the last triangle and before Build, as it
 * replaces the normals the shapes gave.
 */
#include "sandbox/scene/mesh.h"
#include "engine/gr/model/grgeo.h"
#include <cmath>

Coord3f Cross(const Coord3f & a, const Coord3f & b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
Coord3f Unit(const Coord3f & v) {
    const f32 length = std::sqrt(MathLengthSq3(v));
    // A vector without length gives straight up instead of a division by zero, as for a face that
    // has shrunk to a point.
    return length > 0 ? v * (1 / length) : Coord3f{0, 0, 1};
}

u32 Mesh::Add(const MeshVertex & vertex) {
    m_vertices.push_back(vertex);
    return static_cast<u32>(m_vertices.size()) - 1;
}

void Mesh::Triangle(u32 a, u32 b, u32 c) {
    // Indices are cut to 16 bits, so a mesh must stay within 65536 vertices.
    for (const u32 index : {a, b, c}) m_indices.push_back(static_cast<u16>(index));
}

void Mesh::Grid(u32 first, u32 columns, u32 rows) {
    for (u32 row = 0; row + 1 < rows; ++row) {
        for (u32 column = 0; column + 1 < columns; ++column) {
            const u32 at = first + row * columns + column;
            // With 3 columns and 2 rows from 0, the first cell gives (0, 1, 3) and (1, 4, 3).
            Triangle(at, at + 1, at + columns);
            Triangle(at + 1, at + columns + 1, at + columns);
        }
    }
}

void Mesh::Face(const Coord3f (&corners)[4], const Coord2f & repeat, bool hasDetail) {
    static constexpr Coord2f PLACES[4] = {{0, 1}, {1, 1}, {1, 0}, {0, 0}};
    const Coord3f            normal = Unit(Cross(corners[1] - corners[0], corners[3] - corners[0]));
    u32                      at[4];
    // Each face gets four vertices of its own, so that neighbours with other normals meet in a
    // hard edge.
    for (u32 i = 0; i < 4; ++i)
        at[i] = Add({corners[i],
                     normal,
                     {PLACES[i].x * repeat.x, PLACES[i].y * repeat.y},
                     hasDetail ? PLACES[i] : Coord2f{}});
    Triangle(at[0], at[1], at[2]);
    Triangle(at[0], at[2], at[3]);
}

void Mesh::Box(const Coord3f & min, const Coord3f & max, f32 topShare, bool hasDetail) {
    const Coord2f middle = {(min.x + max.x) / 2, (min.y + max.y) / 2};
    const auto    corner = [&](u32 x, u32 y, u32 z) {
        // Top corners move towards the middle: from x 0 to 4 with a topShare of 0.5, they stand at
        // 1 and 3.
        const f32 share = z ? topShare : 1;
        return Coord3f{middle.x + ((x ? max.x : min.x) - middle.x) * share,
                       middle.y + ((y ? max.y : min.y) - middle.y) * share, z ? max.z : min.z};
    };
    const f32 width = max.x - min.x, depth = max.y - min.y, height = max.z - min.z;
    const f32 scale = 0.4f;  // of the art, to a unit of the world
    Face({corner(0, 0, 0), corner(1, 0, 0), corner(1, 0, 1), corner(0, 0, 1)},
         {width * scale, height * scale}, hasDetail);
    Face({corner(1, 1, 0), corner(0, 1, 0), corner(0, 1, 1), corner(1, 1, 1)},
         {width * scale, height * scale});
    Face({corner(1, 0, 0), corner(1, 1, 0), corner(1, 1, 1), corner(1, 0, 1)},
         {depth * scale, height * scale});
    Face({corner(0, 1, 0), corner(0, 0, 0), corner(0, 0, 1), corner(0, 1, 1)},
         {depth * scale, height * scale});
    Face({corner(0, 0, 1), corner(1, 0, 1), corner(1, 1, 1), corner(0, 1, 1)},
         {width * scale, depth * scale});
}

void Mesh::Turned(const std::vector<Coord2f> & profile, u32 sides, const Coord2f & repeat) {
    const u32 first = static_cast<u32>(m_vertices.size());
    const f32 rings = static_cast<f32>(profile.size() - 1);
    for (u32 ring = 0; ring < profile.size(); ++ring) {
        const Coord2f & here = profile[ring];
        const Coord2f & below = profile[ring ? ring - 1 : 0];
        const Coord2f & above = profile[std::min<usize>(ring + 1, profile.size() - 1)];
        // One vertex more than there are sides: the last lies on the first but carries the far end
        // of the art, which would otherwise run backwards across the last side.
        for (u32 side = 0; side <= sides; ++side) {
            const f32 share = static_cast<f32>(side) / static_cast<f32>(sides), angle = share * 6.2831853f;
            const Coord3f out = {std::cos(angle), std::sin(angle), 0};
            // The slope from the ring below to the one above, turned by a right angle: from {2, 0}
            // to {0, 2} it points equally outwards and up.
            const Coord3f normal = Unit(out * (above.y - below.y) + Coord3f{0, 0, below.x - above.x});
            Add({{out.x * here.x, out.y * here.x, here.y},
                 normal,
                 {share * repeat.x, (1 - static_cast<f32>(ring) / rings) * repeat.y},
                 {}});
        }
    }
    Grid(first, sides + 1, static_cast<u32>(profile.size()));
}

void Mesh::SmoothNormals() {
    for (MeshVertex & vertex : m_vertices) vertex.normal = {};
    for (usize i = 0; i + 2 < m_indices.size(); i += 3) {
        MeshVertex *  corners[3] = {&m_vertices[m_indices[i]], &m_vertices[m_indices[i + 1]],
                                    &m_vertices[m_indices[i + 2]]};
        // Left at full length, twice the triangle's area, so that large triangles weigh more in
        // the sum.
        const Coord3f normal = Cross(corners[1]->at - corners[0]->at, corners[2]->at - corners[0]->at);
        for (MeshVertex * corner : corners) corner->normal = corner->normal + normal;
    }
    for (MeshVertex & vertex : m_vertices) vertex.normal = Unit(vertex.normal);
}

HGrGeoset Mesh::Build() const {
    return GrGeosetCreate({static_cast<u32>(m_vertices.size()), MESH_FVF, m_vertices.data(),
                           static_cast<u32>(m_indices.size()), m_indices.data()},
                          0);
}
