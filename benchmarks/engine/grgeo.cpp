/*
 * Measures work on vertices in memory: changing their format, skinning them and finding where a
 * ray meets a terrain. The first two run on 4096 made-up vertices and are compared with a plain
 * copy and with Eigen. Vertex formats are written as bit masks here, and the byte offsets in the
 * reference code follow from them, so a change of format needs a change of offsets. The ray is
 * judged by a fixed time and also checked for having hit the ground.
 */
#include "engine/gr/model/grgeo.h"
#include "base/rtl/prop.h"
#include "bench.h"
#include "engine/gr/math/grfvf.h"
#include "engine/gr/view/grtrans.h"
#include <chrono>
#include <cmath>
#include <cstring>
#include <eigen3/Eigen/Core>
#include <vector>

static constexpr u32 VERTICES = 4096;

// Fills packed vertices with small floats, four bytes at a time, since the components are made of
// units of that size.
static std::vector<u8> MakeVertices(GrFvf fvf, u32 groups) {
    const u32 stride = GrFvfGetStride(fvf);
    std::vector<u8> vertices(VERTICES * stride);
    for (u32 i = 0; i < VERTICES; ++i)
        for (u32 offset = 0; offset < stride; offset += 4) {
            const f32 value = static_cast<f32>(i * 7 + offset) / VERTICES;
            // Groups come in rising runs of about equal length. With 40 groups, vertices 0 to 102
            // are in group 0 and vertex 103 is the first in group 1, since 103 * 40 / 4096 is 1.
            const u32 group = i * groups / VERTICES;
            std::memcpy(&vertices[i * stride + offset],
                        fvf & GR_FVF_GROUP && offset == 12 ? static_cast<const void *>(&group) : &value, 4);
        }
    return vertices;
}

// Conversions that only move components. Reference: copying the larger array.
BENCH(VertexCopies) {
    // The conversions read these bytes as various other formats, so the buffer has to be at least
    // as large as the largest layout used below. The values themselves do not matter.
    const std::vector<u8> source = MakeVertices(0x0F05, 1);
    std::vector<u8> dest(source.size()), copy(source.size());
    const auto compare = [&](const char * name, GrFvf to, GrFvf from, f64 target) {
        BenchCompare(
            name, target,
            [&] {
                ConvertFvf(dest.data(), 0, to, source.data(), from, VERTICES, nullptr, GR_KEEP_VERTEX_SPACE);
                DoNotOptimize(dest[0]);
            },
            [&] {
                std::memcpy(copy.data(), source.data(),
                            VERTICES * std::max(GrFvfGetStride(to), GrFvfGetStride(from)));
                DoNotOptimize(copy[0]);
            });
    };
    // A target of 0.7 allows about 1.43 times the time of the copy, and 0.05 allows 20 times.
    compare("vertices_drop_normal", 0x0101, 0x0105, 0.7);
    compare("vertices_add_normal", 0x0305, 0x0301, 0.7);
    compare("vertices_drop_texcoords", 0x0105, 0x0305, 0.7);
    compare("vertices_uncommon", 0x010D, 0x0305, 0.05);  // not used in every frame
}

// Transforms positions and normals by the matrices of their groups.
BENCH(Skinning) {
    static constexpr u32 GROUPS = 40;
    static constexpr GrFvf FROM = 0x0307, TO = 0x0305;
    const std::vector<u8> source = MakeVertices(FROM, GROUPS);
    std::vector<u8> dest(source.size());
    const std::vector<GrMatrix> palette(GROUPS, GrMatrixRayFrame({1, 2, 3}, {0, 0.6f, 0.8f}, {1, 0, 0}));
    using Matrix = Eigen::Matrix4f;  // with 3 rows, Eigen uses no vector instructions
    std::vector<Matrix, Eigen::aligned_allocator<Matrix>> matrices(GROUPS, Matrix::Identity());
    // Fills the upper three rows from the palette. The fourth row stays 0, 0, 0, 1 from the
    // identity. The aligned allocator is there because Eigen's vector code expects aligned
    // matrices.
    for (Matrix & matrix : matrices)
        for (u32 i = 0; i < 12; ++i) matrix(i / 4, i % 4) = palette[0].m[i / 4][i % 4];
    BenchCompare(
        "vertices_skinned", 1,
        [&] {
            ConvertFvf(dest.data(), 0, TO, source.data(), FROM, VERTICES, palette.data(), GR_APPLY_MATRICES);
            DoNotOptimize(dest[0]);
        },
        [&] {
            const u8 * in = source.data();
            u8 * out = dest.data();
            for (u32 i = 0; i < VERTICES; ++i, in += GrFvfGetStride(FROM), out += GrFvfGetStride(TO)) {
                // Reads the lowest byte of the group, which is the whole number as long as there
                // are at most 256 groups and the byte order is little-endian.
                const Matrix & m = matrices[in[12]];
                // The normal starts at byte 16, four floats in, after the position and the group.
                const f32 *p = reinterpret_cast<const f32 *>(in), *n = p + 4;
                const Eigen::Vector4f position =
                    m.col(0) * p[0] + m.col(1) * p[1] + m.col(2) * p[2] + m.col(3);
                // Leaves out column 3, because a direction is turned but not moved.
                const Eigen::Vector4f normal = m.col(0) * n[0] + m.col(1) * n[1] + m.col(2) * n[2];
                std::memcpy(out, position.data(), 16);  // the next component overwrites the fourth float
                std::memcpy(out + 12, normal.data(), 16);
                // These copies must run in rising order, as each repairs what the one before
                // spilled. The last covers bytes 24 to 39 and so ends exactly with the 40-byte
                // vertex.
                std::memcpy(out + 24, in + 28, 16);
            }
            DoNotOptimize(dest[0]);
        });
}

// Finds the ground height in a piece of terrain, in at most 10 us.
BENCH(GroundRay) {
    static constexpr f64 TARGET = 1 / 10e-6;
    static constexpr u32 SIDE = 64;
    if (!PropIsInteractive()) PropContextSet(PropContextCreate(PROP_CONTEXT_INTERACTIVE));
    std::vector<Coord3f> vertices;
    std::vector<u16> indices;
    for (u32 i = 0; i < SIDE * SIDE; ++i) {
        const f32 x = static_cast<f32>(i % SIDE), y = static_cast<f32>(i / SIDE);
        vertices.push_back({x, y, std::sin(x * 0.3f) * std::cos(y * 0.2f) * 4});
        // The last column and row start no cell, since their right or lower neighbours do not
        // exist. That leaves 63 * 63 cells with two triangles each; the first cell gives 0, 64, 1
        // and 1, 64, 65.
        if (i % SIDE == SIDE - 1 || i / SIDE == SIDE - 1) continue;
        for (const u32 corner : {i, i + SIDE, i + 1, i + 1, i + SIDE, i + SIDE + 1})
            indices.push_back(static_cast<u16>(corner));
    }
    const HGrGeoset ground = GrGeosetCreate(
        {SIDE * SIDE, GR_FVF_POSITION, vertices.data(), static_cast<u32>(indices.size()), indices.data()});
    // The model transform is shared state that an earlier benchmark may have left moved.
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    f64 best = 1e9;
    for (u32 round = 0; round < 2000; ++round) {
        // Set anew each round, because a hit overwrites it. The ray starts at z = -50 and the
        // ground lies between -4 and 4, so a hit is at about 46 to 54, and a remaining 1000 means
        // a miss.
        f32 distance = 1000;
        const auto start = std::chrono::steady_clock::now();
        DoNotOptimize(GrGeosetIntersectCone(ground, {30.3f, 20.7f, -50}, {0, 0, 1}, 0, &distance));
        best = std::min(best, std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
        if (distance == 1000) std::abort();
    }
    BenchReport("ground_rays_per_second", 1 / best, TARGET, 1);
}
