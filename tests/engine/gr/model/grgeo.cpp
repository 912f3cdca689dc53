// Vertex formats, static and dynamic geometry.
#include "engine/gr/math/grfvf.h"
#include "engine/gr/model/grdynint.h"
#include "engine/gr/model/grgeoint.h"
#include "engine/gr/view/grtrans.h"
#include "engine/gr/view/grtransstate.h"
#include "testlib/fakeddi.h"
#include "testlib/test.h"
#include <cmath>
#include <vector>

static GrMatrix MakeRandomMatrix(TestRandom & random) {
    GrMatrix matrix = GR_MATRIX_IDENTITY;
    for (auto & row : matrix.m)
        for (f32 & value : row) value = random.Unit() * 4 - 2;
    matrix.flags = GR_MATRIX_ROTATION | GR_MATRIX_SCALE;
    return matrix;
}

struct FullVertex {  // a vertex with every possible component
    Coord3f position, vectors[3];
    u32 group, diffuse, frame[3];
    Coord2f uv[8];
};

static FullVertex ReadVertex(const u8 * data, GrFvf fvf) {
    FullVertex v = {};
    const auto read = [&](auto & value, GrFvf bit) {
        if (!(fvf & bit)) return;
        std::memcpy(&value, data, sizeof(value));
        data += sizeof(value);
    };
    read(v.position, GR_FVF_POSITION);
    read(v.group, GR_FVF_GROUP);
    read(v.vectors[0], GR_FVF_NORMAL);
    read(v.diffuse, GR_FVF_DIFFUSE);
    read(v.vectors[1], GR_FVF_TANGENT);
    read(v.vectors[2], GR_FVF_BITANGENT);
    read(v.frame, GR_FVF_TANGENT_FRAME);
    for (u32 set = 0; set < 8; ++set) read(v.uv[set], 0x100u << set);
    return v;
}

static u32 ReferencePack(const Coord3f & v) {
    const auto byte = [](f32 value) {
        const f32 shifted = value * (0.5f - 0x1p-21f) + 1.5f;
        u32 bits;
        std::memcpy(&bits, &shifted, 4);
        return bits >> 15 & 0xFF;
    };
    return byte(v.x) << 16 | byte(v.y) << 8 | byte(v.z);
}

TEST(GrFvf, ConversionsMatchReference) {
    TestRandom random;
    std::vector<GrMatrix> palette;
    for (u32 i = 0; i < 256; ++i) palette.push_back(MakeRandomMatrix(random));
    static constexpr GrFvf COMMON[] = {0x0001, 0x0101, 0x0301, 0x0701, 0x0F01, 0x0F05, 0x0005, 0x0105,
                                       0x0305, 0x0705, 0x0107, 0x0307, 0x0707, 0x0F07, 0x0337, 0x0737,
                                       0x0F37, 0x0341, 0x0741, 0x0F41, 0x0343, 0x0743};
    for (u32 round = 0; round < 3000; ++round) {
        const bool isCommon = random.OneIn(2);
        const GrFvf from = isCommon ? COMMON[random.Below(ArrayLength(COMMON))]
                                    : GR_FVF_POSITION | (random.Below(0x10000) & 0xFF7F);
        const GrFvf to = isCommon ? COMMON[random.Below(ArrayLength(COMMON))]
                                  : GR_FVF_POSITION | (random.Below(0x10000) & 0xFF7F);
        const bool transform = random.OneIn(2) && !(to & GR_FVF_GROUP);
        const u32 count = random.Below(random.OneIn(4) ? 100 : 9);
        const u32 fromStride = GrFvfGetStride(from), toStride = GrFvfGetStride(to);
        std::vector<u8> source(count * fromStride), dest((count + 1) * toStride, 0xCD);
        for (u32 i = 0; i < count * fromStride / 4; ++i) {
            const f32 value = random.Unit() * 2 - 1;
            std::memcpy(&source[i * 4], &value, 4);
        }
        ConvertFvf(dest.data(), 1, to, source.data(), from, count, palette.data(),
                   transform ? GR_APPLY_MATRICES : GR_KEEP_VERTEX_SPACE);
        for (u32 i = 0; i < toStride; ++i) ASSERT_EQ(dest[i], 0xCD);
        const bool moves = transform || (from & GR_FVF_GROUP && !(to & GR_FVF_GROUP));
        for (u32 i = 0; i < count; ++i) {
            const FullVertex in = ReadVertex(&source[i * fromStride], from),
                             out = ReadVertex(&dest[(i + 1) * toStride], to);
            const GrMatrix & m = palette[from & GR_FVF_GROUP ? in.group & 0xFF : 0];
            const auto same = [](const auto & a, const auto & b) { return !std::memcmp(&a, &b, sizeof(a)); };
            ASSERT_TRUE(same(out.position, moves ? GrMatrixTransformPoint(m, in.position) : in.position))
                << std::hex << from << " " << to;
            if (!moves) ASSERT_EQ(out.group, to & GR_FVF_GROUP ? in.group : 0u);
            static constexpr GrFvf BITS[] = {GR_FVF_NORMAL, GR_FVF_TANGENT, GR_FVF_BITANGENT};
            for (u32 n = 0; n < 3; ++n) {
                const Coord3f turned = moves ? GrMatrixTransformVector(m, in.vectors[n]) : in.vectors[n];
                if (to & BITS[n])
                    ASSERT_TRUE(same(out.vectors[n], from & BITS[n] ? turned : Coord3f{}))
                        << std::hex << from << " " << to;
                if (!(to & GR_FVF_TANGENT_FRAME)) continue;
                const bool hasAll = (from & 0x34) == 0x34;
                ASSERT_EQ(out.frame[n], from & GR_FVF_TANGENT_FRAME ? in.frame[n]
                                        : hasAll                    ? ReferencePack(turned)
                                                                    : 0)
                    << std::hex << from << " " << to;
            }
            if (to & GR_FVF_DIFFUSE) ASSERT_EQ(out.diffuse, in.diffuse);
            for (u32 set = 0; set < 8; ++set)
                if (to & 0x100u << set) ASSERT_TRUE(same(out.uv[set], in.uv[set]));
        }
    }
    EXPECT_EQ(GrVectorPack({1, 0, -1}), 0x00FF8000u);
    EXPECT_EQ(GrVectorPack({-0.5f, 0.5f, 2}), 0x0040BF3Fu);
}

// An uneven ceiling of triangles that face down, towards -z.
struct Ceiling {
    static constexpr u32 SIDE = 24;
    std::vector<Coord3f> vertices;
    std::vector<u16> indices;
    explicit Ceiling(TestRandom & random) {
        for (u32 y = 0; y < SIDE; ++y)
            for (u32 x = 0; x < SIDE; ++x)
                vertices.push_back({static_cast<f32>(x), static_cast<f32>(y), random.Unit() * 3});
        for (u32 y = 0; y + 1 < SIDE; ++y)
            for (u32 x = 0; x + 1 < SIDE; ++x) {
                const u16 first = static_cast<u16>(y * SIDE + x);
                const u16 quad[] = {first,
                                    static_cast<u16>(first + SIDE),
                                    static_cast<u16>(first + 1),
                                    static_cast<u16>(first + 1),
                                    static_cast<u16>(first + SIDE),
                                    static_cast<u16>(first + SIDE + 1)};
                indices.insert(indices.end(), quad, quad + 6);
            }
    }
    HGrGeoset CreateGeoset() const {
        return GrGeosetCreate({static_cast<u32>(vertices.size()), GR_FVF_POSITION, vertices.data(),
                               static_cast<u32>(indices.size()), indices.data()});
    }
    // The distance along a ray in double precision, from all triangles that face it. `margin` is how clear the result
    // is: close to 0 near an edge.
    f64 RayDistance(const Coord3f & origin, const Coord3f & direction, f64 * margin) const {
        f64 nearest = INFINITY;
        *margin = INFINITY;
        for (usize i = 0; i < indices.size(); i += 3) {
            const Coord3f &a = vertices[indices[i]], &b = vertices[indices[i + 1]],
                          &c = vertices[indices[i + 2]];
            const f64 e1[3] = {b.x - a.x, b.y - a.y, f64{b.z} - a.z},
                      e2[3] = {c.x - a.x, c.y - a.y, f64{c.z} - a.z};
            const f64 n[3] = {e1[1] * e2[2] - e1[2] * e2[1], e1[2] * e2[0] - e1[0] * e2[2],
                              e1[0] * e2[1] - e1[1] * e2[0]};
            const f64 slope = n[0] * direction.x + n[1] * direction.y + n[2] * direction.z;
            const f64 t =
                (n[0] * (f64{a.x} - origin.x) + n[1] * (f64{a.y} - origin.y) + n[2] * (f64{a.z} - origin.z)) /
                slope;
            const f64 p[3] = {origin.x + t * direction.x - a.x, origin.y + t * direction.y - a.y,
                              origin.z + t * direction.z - a.z};
            const f64 d11 = e1[0] * e1[0] + e1[1] * e1[1] + e1[2] * e1[2],
                      d12 = e1[0] * e2[0] + e1[1] * e2[1] + e1[2] * e2[2],
                      d22 = e2[0] * e2[0] + e2[1] * e2[1] + e2[2] * e2[2];
            const f64 p1 = p[0] * e1[0] + p[1] * e1[1] + p[2] * e1[2],
                      p2 = p[0] * e2[0] + p[1] * e2[1] + p[2] * e2[2];
            const f64 det = d11 * d22 - d12 * d12, u = (d22 * p1 - d12 * p2) / det,
                      v = (d11 * p2 - d12 * p1) / det;
            const f64 edge = std::min({u, v, 1 - u - v});
            if (t > 0) *margin = std::min({*margin, std::abs(edge), std::abs(slope)});
            if (edge >= 0 && t > 0 && slope < 0) nearest = std::min(nearest, t);
        }
        return nearest;
    }
};

TEST(GrGeoset, RaysMatchDoublePrecision) {
    TestRandom random;
    const Ceiling ceiling(random);
    HGrGeoset geoset = ceiling.CreateGeoset();
    f64 margin;
    u32 hits = 0;
    for (u32 round = 0; round < 2000; ++round) {
        const Coord3f from = {random.Unit() * 24, random.Unit() * 24, -20};
        const Coord3f slanted = {random.Unit() - 0.5f, random.Unit() - 0.5f, 1};
        const Coord3f toward = slanted * (1 / std::sqrt(MathDot3(slanted, slanted)));
        const f64 expected = ceiling.RayDistance(from, toward, &margin);
        if (margin < 1e-4) continue;  // too close to an edge: rounding decides
        f32 distance = 1000;
        const bool isHit = GrGeosetIntersectCone(geoset, from, toward, 0, &distance);
        ASSERT_EQ(isHit, std::isfinite(expected)) << round;
        if (!isHit) continue;
        ASSERT_NEAR(distance, expected, 2e-3) << round;
        ++hits;
        TArray<Coord3f> corners;
        GrGeosetCollectTriangles(geoset, from, toward, 0.3f, &corners);
        ASSERT_GE(corners.Count(), 3u);
    }
    EXPECT_GT(hits, 1000u);
    HandleClose(geoset);
}

// A cylinder or cone must hit at the distance of the nearest of the many rays that fill it.
TEST(GrGeoset, BeamsMatchTheirRays) {
    static constexpr f32 RADIUS = 0.6f, SLOPE = 0.03f, FAR_AWAY = 1000;
    // So dense that the surface hardly changes between two rays.
    static constexpr u32 RINGS = 16, SPOKES = 96;
    TestRandom random;
    const Ceiling ceiling(random);
    HGrGeoset geoset = ceiling.CreateGeoset();
    for (u32 round = 0; round < 30; ++round) {
        // Away from the ceiling's border.
        const Coord3f from = {6 + random.Unit() * 11, 6 + random.Unit() * 11, -20};
        const Coord3f slanted = {random.Unit() * 0.4f - 0.2f, random.Unit() * 0.4f - 0.2f, 1};
        const Coord3f toward = slanted * (1 / std::sqrt(MathDot3(slanted, slanted)));
        const Coord3f aside = MathVecCross(toward, {0, 1, 0}), across = MathVecCross(toward, aside);
        f32 cylinder = FAR_AWAY, cone = FAR_AWAY, byRays = FAR_AWAY, byFan = FAR_AWAY;
        GrGeosetIntersectCylinder(geoset, from, toward, RADIUS, &cylinder);
        GrGeosetIntersectCone(geoset, from, toward, SLOPE, &cone);
        for (u32 i = 0; i < RINGS * SPOKES; ++i) {
            const f32 out = static_cast<f32>(i / SPOKES + 1) / RINGS,
                      angle = static_cast<f32>(i % SPOKES) * 6.2831853f / SPOKES;
            const Coord3f offset = (aside * std::cos(angle) + across * std::sin(angle)) * out;
            GrGeosetIntersectCone(geoset, from + offset * RADIUS, toward, 0, &byRays);
            const Coord3f fan = toward + offset * SLOPE;
            const f32 length = std::sqrt(MathDot3(fan, fan));
            f32 distance = byFan * length;
            GrGeosetIntersectCone(geoset, from, fan * (1 / length), 0, &distance);
            byFan = std::min(byFan, distance / length);
        }
        EXPECT_NEAR(cylinder, byRays, 0.15f) << round;
        EXPECT_LE(cylinder, byRays + 1e-3f) << round;
        EXPECT_NEAR(cone, byFan, 0.15f) << round;
        EXPECT_LE(cone, byFan + 1e-3f) << round;
    }
    HandleClose(geoset);
}

// The cylinder has radius 1 and runs along z. Triangles may be much larger than it, or fit inside.
TEST(GrGeoset, CylindersHitLargeAndTinyTriangles) {
    static constexpr f32 MISSED = 100;
    static constexpr struct {
        const char * what;
        Coord3f corners[3];
        f32 distance;
    } CASES[] = {
        {"a wall that ends inside the cylinder", {{0.5f, 0, 7}, {0.5f, 0, 3}, {9, 0, 7}}, 3},
        {"a wall whose bounding box contains the cylinder", {{10, 0, 7}, {10, 0, 3}, {0, 10, 7}}, MISSED},
        {"a wall that crosses the cylinder", {{4, 0, 6}, {4, 0, 2}, {-4, 0, 6}}, 3.5f},
        {"a triangle inside the cylinder", {{0, 0, 5}, {0, 0.5f, 4}, {0.5f, 0, 6}}, 4},
    };
    const u16 indices[] = {0, 1, 2};
    for (const auto & each : CASES) {
        const HGrGeoset geoset = GrGeosetCreate({3, GR_FVF_POSITION, each.corners, 3, indices});
        f32 distance = MISSED;
        GrGeosetIntersectCylinder(geoset, {0, 0, 0}, {0, 0, 1}, 1, &distance);
        EXPECT_NEAR(distance, each.distance, 1e-3f) << each.what;
        HandleClose(geoset);
    }
}

// A ray that starts below a floor must not hit this floor behind it.
TEST(GrGeoset, TrianglesBehindOriginAreNotHit) {
    static constexpr Coord3f FLOOR[] = {{-300, -300, -120}, {-300, 300, -120}, {300, -300, -120}};
    const u16 indices[] = {0, 1, 2};
    const HGrGeoset geoset = GrGeosetCreate({3, GR_FVF_POSITION, FLOOR, 3, indices});
    const Coord3f down = {0.6f, 0, 0.8f};
    f32 distance = 1000;
    EXPECT_TRUE(GrGeosetIntersectCone(geoset, {0, -200, -200}, down, 0, &distance));
    distance = 1000;
    EXPECT_FALSE(GrGeosetIntersectCone(geoset, {0, -200, 0}, down, 0, &distance));
    EXPECT_FALSE(GrGeosetIntersectCone(geoset, {0, -200, 0}, down, 0.1f, &distance));
    EXPECT_FALSE(GrGeosetIntersectCylinder(geoset, {0, -200, 0}, down, 20, &distance));
    HandleClose(geoset);
}

// A steep ramp. Within the cylinder, it begins above the origin and ends below it.
TEST(GrGeoset, CollectsTrianglesOnBothSidesOfOrigin) {
    static constexpr Coord3f RAMP[] = {{-300, -300, -300}, {-300, 300, -300}, {300, -300, 300}};
    const u16 indices[] = {0, 1, 2};
    const HGrGeoset geoset = GrGeosetCreate({3, GR_FVF_POSITION, RAMP, 3, indices});
    TArray<Coord3f> corners;
    GrGeosetCollectTriangles(geoset, {-100, -100, -136}, {0, 0, 1}, 60, &corners);
    EXPECT_EQ(corners.Count(), 3u);
    HandleClose(geoset);
}

TEST(GrGeoset, RejectsInvalidIndicesAndGroups) {
    struct Vertex {
        Coord3f position;
        u32 group;
    } vertices[3] = {{{0, 0, 0}, 0}, {{1, 0, 0}, 1}, {{0, 1, 0}, 1}};
    const u16 indices[] = {0, 1, 2}, outside[] = {0, 1, 3};
    const u32 counts[] = {2, 1};
    u32 transforms[] = {3, 4, 0};
    GrGeosetDesc desc = {3, GR_FVF_POSITION | GR_FVF_GROUP, vertices, 3, indices, 2, counts, 3, transforms};
    GrGeoset * geoset = GrGeoset::Create(desc, 0);
    ASSERT_TRUE(geoset);
    EXPECT_EQ(geoset->Data().transforms.range, 5u);
    EXPECT_EQ(geoset->Data().groupVertexCounts[1], 2u);
    HGrGeoset handle = GrGeosetMakeHandle(geoset);
    GrGeosetSetIndices(handle, 3, indices, 2, 0);  // rejected: index 2 needs 3 vertices
    EXPECT_EQ(geoset->Data().vertexCount, 3u);
    HandleClose(handle);

    desc.indices = outside;
    EXPECT_FALSE(GrGeosetCreate(desc));
    desc.indices = indices;
    vertices[2].group = 2;
    EXPECT_FALSE(GrGeosetCreate(desc));
    vertices[2].group = 1;
    desc.transformIndexCount = 2;
    EXPECT_FALSE(GrGeosetCreate(desc));
    const u32 five[] = {5, 1}, six[6] = {};
    EXPECT_FALSE(GrGeosetCreate({3, desc.fvf, vertices, 3, indices, 2, five, 6, six}));
    desc.transformIndexCount = 3;
    for (const u32 absurd : {0xFFFFFFFFu, 100000u}) {  // far above the limit
        transforms[1] = absurd;
        EXPECT_FALSE(GrGeosetCreate(desc));
        EXPECT_VERIFY(HandleClose(GrDynasetCreate(GR_FVF_POSITION, absurd)));
    }
    EXPECT_EQ(IdMgrCountLive(DDI_ID_GEOSET), 0u);
}

// Lower detail levels only use the first vertices. Transform groups that only the other vertices use are dropped
// together with these vertices.
TEST(GrGeoset, RemovesUnusedGroups) {
    struct Vertex {
        Coord3f position;
        u32 group;
    } vertices[30] = {};
    for (u32 i = 0; i < 30; ++i) vertices[i].group = i / 10;
    const u16 indices[] = {0, 14, 1}, more[] = {0, 14, 19}, outOfRange[] = {0, 14, 20};
    const GrGeosetDesc desc = {30, GR_FVF_POSITION | GR_FVF_GROUP, vertices, 3, indices, 3};
    GrGeoset * geoset = GrGeoset::Create(desc, 0);
    HGrGeoset handle = GrGeosetMakeHandle(geoset);
    GrGeosetSetIndices(handle, 3, indices, 20, 0);
    EXPECT_EQ(geoset->Data().GroupCount(), 3u);
    GrGeosetSetIndices(handle, 3, indices, 15, 0);
    EXPECT_EQ(geoset->Data().GroupCount(), 2u);
    GrGeosetSetIndices(handle, 3, more, 30, 0);
    EXPECT_EQ(geoset->Data().vertexCount, 20u);
    // Vertices without a transform group must not be accessible.
    EXPECT_EQ(geoset->Data().storedVertexCount, 20u);
    GrGeosetSetIndices(handle, 3, outOfRange, 30, 0);
    EXPECT_EQ(geoset->Data().indices[2], 19);
    EXPECT_FALSE(GrGeosetCreateWithIndices(handle, 3, outOfRange, 0));
    const HGrGeoset copy = GrGeosetCreateWithIndices(handle, 3, indices, 0);
    EXPECT_EQ(GrIdDeref<GrGeoset>(copy)->Data().GroupCount(), 2u);
    EXPECT_EQ(GrIdDeref<GrGeoset>(copy)->Data().indices[2], 1);
    EXPECT_EQ(geoset->Data().indices[2], 19);
    HandleClose(copy);
    HandleClose(handle);

    std::swap(vertices[3].group, vertices[29].group);  // vertices are no longer ordered by group
    handle = GrGeosetCreate(desc);
    GrGeosetSetIndices(handle, 3, indices, 15, 0);
    EXPECT_EQ(GrIdDeref<GrGeoset>(handle)->Data().vertexCount, 30u);
    HandleClose(handle);
}

TEST(GrDynaset, DeviceReadsLastState) {
    HGrDynaset set = GrDynasetCreate(0x109);
    struct Vertex {
        Coord3f position;
        u32 color;
        Coord2f uv;
    };
    auto * vertices = static_cast<Vertex *>(GrDynasetLockVertices(set, 4));
    for (u32 i = 0; i < 4; ++i) vertices[i] = {{static_cast<f32>(i), 0, 0}, i, {0, 1}};
    GrDynasetUnlockVertices(set, {0, 0, 0}, {3, 0, 0});
    const u16 indices[] = {0, 1, 2, 2, 1, 3};
    GrDynasetSetIndices(set, 6, indices);
    auto * geometry = GrIdDeref<GrDynamicGeometry>(set);
    EXPECT_GT(geometry->Bound().sphereRadius, 1);
    EXPECT_VERIFY(EXPECT_FALSE(GrGeosetCreateWithIndices(set, 0, nullptr, 0)));  // a handle of the wrong type

    Coord3f positions[4];
    u16 written[6];
    GrDynasetOutput out = {4, positions, GR_FVF_POSITION, 6, written, nullptr, nullptr, 0, false};
    EXPECT_TRUE(geometry->OutputVertices(&out));
    EXPECT_EQ(positions[3], (Coord3f{3, 0, 0}));
    EXPECT_EQ(written[5], 3);
    out.vertexCount = 3;
    EXPECT_VERIFY(EXPECT_FALSE(geometry->OutputVertices(&out)));

    GrDynasetLockVertices(set, 1);
    GrDynasetUnlockVertices(set, {0, 0, 0}, {2e6f, 0, 0});
    EXPECT_EQ(geometry->Bound().sphereRadius, 0);
    HandleClose(set);
}

// Devices do not check indices, so invalid ones must not reach them.
TEST(GrDynaset, InvalidIndicesAreNotDrawn) {
    const FakeDdi ddi;
    const HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);
    const HGrDynaset set = GrDynasetCreate(GR_FVF_POSITION);
    GrDynasetLockVertices(set, 3);
    GrDynasetUnlockVertices(set, {0, 0, 0}, {1, 1, 1});
    const auto draws = [&](u16 last) {
        const u16 triangle[] = {0, 1, last};
        GrDynasetSetIndices(set, 3, triangle);
        Coord3f positions[3];
        u16 indices[3];
        bool isTransformed;
        return DdiDynasetOutputVertices(3, positions, GR_FVF_POSITION, 3, indices,
                                        GrIdDeref<GrDynamicGeometry>(set)->Id(),
                                        GrTransformCurrentState()->Id(), nullptr, &isTransformed, 0);
    };
    EXPECT_TRUE(draws(2));
    EXPECT_VERIFY(EXPECT_FALSE(draws(3)));
    HandleClose(set);
    HandleClose(device);
}
