// figure.h - builds model files for tests from single parts.
#pragma once
#include "engine/gr/math/grvec.h"
#include "engine/model/mdlfile.h"
#include "testlib/test.h"
#include "tools/compile/mdlwrite.h"
#include <cmath>

// Collects the parts of a model in an MdlFile and turns them into file bytes for the tests. Bones,
// textures and materials come first, because the meshes refer to them by the index that the adding
// methods return. Box and Cards append vertices, indices and transform groups together with the
// mesh that counts them. Events and tracks are added to the last sequence, so they must follow
// their Sequence call and precede the next one. Bytes writes out the result.
class Figure {
public:
    static constexpr GrFvf FVF = GR_FVF_POSITION | GR_FVF_GROUP | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(1);

    MdlFile file;

    Figure() {
        file.header.linkScale = 1;
        for (ModelCylinder & cylinder : file.header.cylinders) cylinder = {14, 72, 0};
    }

    u32 Bone(u32 parent, const Coord3f & position) { return file.bones.Add({parent, position}); }
    u32 Material(GrTexOp blend = GR_TEXOP_LOAD, u32 texture = MDL_NONE, u32 blit = MDL_NONE,
                 bool isLit = true) {
        // Each material uses one layer, so the layer and the material are added as a pair and stay
        // in step.
        file.layers.Add({texture, blit, GR_TEXOP_LOAD, 0, 0, 0, {}});
        return file.materials.Add({blend, 0, GR_SORT_DEFAULT, isLit, MDL_NONE, 1});
    }

    // A box whose lower vertices follow one bone and whose upper vertices another.
    u32 Box(const Coord3f & min, const Coord3f & max, u32 lowerBone, u32 upperBone, u32 material) {
        struct Vertex {
            Coord3f position;
            u32 group;
            Coord3f normal;
            Coord2f texture;
        };
        std::vector<Vertex> vertices[2];  // by transform group: the upper end comes first, as z points down
        std::vector<u16> corners[6];
        // Each side has its own 4 vertices, as corners shared by three sides need three different
        // normals. That makes 24 vertices.
        for (u32 side = 0; side < 6; ++side) {
            const u32 axis = side / 2, u = (axis + 1) % 3, v = (axis + 2) % 3;
            for (u32 corner = 0; corner < 4; ++corner) {
                // The first entry tells which end of the axis this side is on, the other two walk
                // the corner across the remaining axes.
                const u32 high[3] = {side & 1, corner & 1, corner >> 1};
                f32 position[3], normal[3] = {};
                for (u32 i = 0; i < 3; ++i) {
                    const u32 component = (axis + i) % 3;
                    position[component] = high[i] ? (&max.x)[component] : (&min.x)[component];
                }
                normal[axis] = side & 1 ? 1 : -1;
                (void)u, (void)v;
                const u32 group = position[2] > (min.z + max.z) / 2;
                // The final place of a vertex in group 1 depends on how many are in group 0, which
                // is not known yet. Bit 15 keeps the group until then.
                corners[side].push_back(static_cast<u16>(vertices[group].size() | group << 15));
                vertices[group].push_back({{position[0], position[1], position[2]},
                                           group,
                                           {normal[0], normal[1], normal[2]},
                                           {static_cast<f32>(corner & 1), static_cast<f32>(corner >> 1)}});
            }
        }
        for (const auto & group : vertices)
            file.vertices.AddArray(reinterpret_cast<const u8 *>(group.data()),
                                   static_cast<u32>(group.size() * sizeof(Vertex)));
        for (u32 side = 0; side < 6; ++side) {
            // The two orders are mirrored, so that on opposite sides the triangles still wind
            // outwards, matching the normals.
            static constexpr u32 ORDERS[2][6] = {{0, 2, 1, 1, 2, 3}, {0, 1, 2, 1, 3, 2}};
            for (const u32 corner : ORDERS[side & 1]) {
                const u16 index = corners[side][corner];
                // Group 0 gets 4 vertices from the top and 2 from each of the 4 upright sides, 12
                // in all. So 0x8005, vertex 5 of group 1, becomes 5 + 12 = 17. Indices start at 0
                // for each mesh.
                file.indices.Add(static_cast<u16>((index & 0x7FFF) + (index >> 15) * vertices[0].size()));
            }
        }
        // The order must match the group numbers in the vertices: 0 is the upper end, 1 the lower.
        file.groups.Add({1, {upperBone}});
        file.groups.Add({1, {lowerBone}});
        return file.meshes.Add({material, 0, FVF, 24, 36, 2});
    }

    // Two crossed upright quads, as used for grass.
    u32 Cards(f32 halfWidth, f32 height, u32 material) {
        struct Vertex {
            Coord3f position;
            Coord3f normal;
            Coord2f texture;
        };
        for (u32 i = 0; i < 8; ++i) {
            const f32 side = i % 2 ? halfWidth : -halfWidth, top = i / 2 % 2 ? height : 0;
            // With a half width of 1 and a height of 9, i = 3 gives {1, 0, -9} and i = 6 gives {0,
            // -1, -9}.
            const Vertex vertex = {{i < 4 ? side : 0, i < 4 ? 0 : side, -top},
                                   {0, 0, -1},
                                   {static_cast<f32>(i % 2), top ? 0.0f : 1.0f}};
            file.vertices.AddArray(reinterpret_cast<const u8 *>(&vertex), sizeof(vertex));
        }
        for (const u16 corner : {0, 1, 2, 2, 1, 3, 4, 5, 6, 6, 5, 7}) file.indices.Add(corner);
        // The whole mesh follows bone 0, so its vertices carry no group and the format leaves that
        // field out.
        file.groups.Add({1, {0}});
        return file.meshes.Add({material, 0, FVF & ~GR_FVF_GROUP, 8, 12, 1});
    }

    void Sequence(u32 id, f32 seconds) { file.sequences.Add({id, seconds, 0, 0, 0}); }
    void Event(u32 key, f32 time) {
        file.events.Add({key, time});
        ++file.sequences.Top().eventCount;
    }
    // Adds a track to the last sequence.
    void Track(u32 type, u32 target, std::initializer_list<std::pair<f32, MdlValue>> keys) {
        // The start of the track's keys is the current count of times, so it must be read before
        // the keys are added.
        file.tracks.Add({type, target, file.times.Count(), static_cast<u32>(keys.size())});
        for (const auto & [time, value] : keys) {
            file.times.Add(time);
            file.values.Add(value);
        }
        ++file.sequences.Top().trackCount;
    }

    TArray<u8> Bytes() const {
        TArray<u8> bytes;
        const char * error = MdlFileWrite(file, &bytes);
        EXPECT_EQ(error, nullptr) << error;
        return bytes;
    }
};

inline MdlValue Turn(const Coord3f & unitAxis, f32 angle) {
    // A quaternion with w last. It holds half the angle, and the axis must have length 1 or the
    // rotation does too not.
    const f32 s = std::sin(angle / 2);
    return {{unitAxis.x * s, unitAxis.y * s, unitAxis.z * s, std::cos(angle / 2)}};
}
