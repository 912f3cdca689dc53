// How far along a beam the first triangle lies.
//
// All questions are asked in the space of the beam, where it runs along z: each vertex gets a bit for every
// side of the beam it lies beyond, and a triangle whose corners share one is out without any arithmetic.
// Neighbouring triangles mostly use neighbouring vertices, so most are out a run at a time.
#include "engine/gr/model/grgeoint.h"
#include "engine/gr/view/grtrans.h"
#include <cmath>
#include <limits>
#include <smmintrin.h>

static constexpr f32 INFINITE = std::numeric_limits<f32>::infinity();

namespace {

struct Beam {
    f32 slope;   // half the width a unit of depth
    f32 radius;  // or all along
    bool IsRay() const { return slope == 0 && radius == 0; }
    bool IsCone() const { return slope != 0; }
    f32 Width(f32 depth) const { return IsCone() ? slope * depth : radius; }
};

enum Beyond : u8 {
    LEFT = 1,
    RIGHT = 2,
    BELOW = 4,
    ABOVE = 8,
    BEHIND = 0x10,
    FAR = 0x20,
};

constexpr u32 LANES = 4;
constexpr u32 BLOCK = 64;         // vertices whose common bits are kept
constexpr u32 BLOCKS_LOOKED = 8;  // at most for a run of triangles

// The vertices of the set at hand, in the space of the beam, with room for whole blocks. One thread asks.
struct Scratch {
    TArray<f32> x, y, z;
    TArray<u8> beyond;
    TArray<u8> shared;  // by all vertices of a block

    Coord3f Point(u32 i) const { return {x.Data()[i], y.Data()[i], z.Data()[i]}; }
};

Scratch & GetScratch() {
    static Scratch s_scratch;
    return s_scratch;
}

// Four points at a time, a coordinate a register.
struct Lanes {
    __m128 x, y, z;
};

Lanes LoadPoints(const u8 * at, u32 stride) {
    __m128 a = _mm_loadu_ps(reinterpret_cast<const f32 *>(at));
    __m128 b = _mm_loadu_ps(reinterpret_cast<const f32 *>(at + stride));
    __m128 c = _mm_loadu_ps(reinterpret_cast<const f32 *>(at + 2 * stride));
    __m128 d = _mm_loadu_ps(reinterpret_cast<const f32 *>(at + 3 * stride));
    _MM_TRANSPOSE4_PS(a, b, c, d);
    return {a, b, c};
}

__m128 Row(const f32 (&m)[4], const Lanes & p) {
    const __m128 x = _mm_mul_ps(_mm_set1_ps(m[0]), p.x);
    const __m128 y = _mm_mul_ps(_mm_set1_ps(m[1]), p.y);
    const __m128 z = _mm_mul_ps(_mm_set1_ps(m[2]), p.z);
    return _mm_add_ps(_mm_add_ps(_mm_add_ps(x, y), z), _mm_set1_ps(m[3]));
}

// Sides of the beam that the points lie beyond. A ray has no width: its sides meet in the middle, and a
// triangle that it hits has corners on both.
__m128i Beyonds(const Beam & beam, const Lanes & p, f32 farthest) {
    const __m128 zero = _mm_setzero_ps();
    const auto bit = [](__m128 mask, u32 value) {
        return _mm_and_si128(_mm_castps_si128(mask), _mm_set1_epi32(static_cast<i32>(value)));
    };
    const __m128 behind = _mm_cmplt_ps(p.z, zero);
    const __m128 notAhead = _mm_cmple_ps(p.z, zero);
    __m128 width = beam.IsCone() ? _mm_mul_ps(_mm_set1_ps(beam.slope), p.z) : _mm_set1_ps(beam.radius);
    if (beam.IsCone()) width = _mm_andnot_ps(notAhead, width);
    const __m128 opposite = _mm_sub_ps(zero, width);
    // Where the sides meet, the middle counts as beyond one of them.
    const __m128 meets = beam.IsRay()    ? _mm_castsi128_ps(_mm_set1_epi32(-1))
                         : beam.IsCone() ? notAhead
                                         : zero;
    const auto above = [&](__m128 v) {
        return _mm_or_ps(_mm_cmpgt_ps(v, width), _mm_and_ps(meets, _mm_cmpge_ps(v, zero)));
    };
    __m128i beyond = bit(_mm_cmplt_ps(p.x, opposite), LEFT);
    beyond = _mm_or_si128(beyond, bit(above(p.x), RIGHT));
    beyond = _mm_or_si128(beyond, bit(_mm_cmplt_ps(p.y, opposite), BELOW));
    beyond = _mm_or_si128(beyond, bit(above(p.y), ABOVE));
    beyond = _mm_or_si128(beyond, bit(beam.IsCone() ? notAhead : behind, BEHIND));
    return _mm_or_si128(beyond, bit(_mm_cmpgt_ps(p.z, _mm_set1_ps(farthest)), FAR));
}

// Moves the vertices of a group into the beam's space. The last lanes may write past the group: the next one
// writes there again.
void MoveVertices(const GrMatrix & matrix, const u8 * vertices, u32 stride, u32 first, u32 count,
                  const Beam & beam, f32 farthest) {
    Scratch & scratch = GetScratch();
    f32 * x = scratch.x.Data() + first;
    f32 * y = scratch.y.Data() + first;
    f32 * z = scratch.z.Data() + first;
    u8 * beyond = scratch.beyond.Data() + first;
    for (u32 i = 0; i < count; i += LANES, vertices += LANES * stride) {
        // The last vertices go through a copy: a load of four floats would read past them.
        f32 last[LANES][4] = {};
        if (i + LANES >= count)
            for (u32 lane = 0; lane < LANES; ++lane)
                std::memcpy(last[lane], vertices + std::min(lane, count - i - 1) * stride, sizeof(Coord3f));
        const Lanes p = i + LANES >= count ? LoadPoints(reinterpret_cast<const u8 *>(last), sizeof(last[0]))
                                           : LoadPoints(vertices, stride);
        const Lanes moved = {Row(matrix.m[0], p), Row(matrix.m[1], p), Row(matrix.m[2], p)};
        _mm_storeu_ps(x + i, moved.x);
        _mm_storeu_ps(y + i, moved.y);
        _mm_storeu_ps(z + i, moved.z);
        const __m128i words = _mm_packs_epi32(Beyonds(beam, moved, farthest), _mm_setzero_si128());
        MemStore(beyond + i, _mm_cvtsi128_si32(_mm_packus_epi16(words, words)));
    }
}

// False: all vertices lie beyond one side.
bool ShareBeyonds(u32 vertexCount) {
    Scratch & scratch = GetScratch();
    u8 * beyond = scratch.beyond.Data();
    std::memset(beyond + vertexCount, 0xFF, scratch.beyond.Count() - vertexCount);
    scratch.shared.SetCount(scratch.beyond.Count() / BLOCK);
    u64 ofAll = ~u64{0};
    for (u8 & shared : scratch.shared) {
        u64 bits = ~u64{0};
        for (u32 i = 0; i < BLOCK; i += 8, beyond += 8) bits &= MemLoad<u64>(beyond);
        bits &= bits >> 32;
        bits &= bits >> 16;
        bits &= bits >> 8;
        shared = static_cast<u8>(bits);
        ofAll &= bits;
    }
    return !(ofAll & 0x3F);
}

GrMatrix BeamSpace(const Coord3f & origin, const Coord3f & direction) {
    const bool isSteep = std::abs(direction.y) > std::abs(direction.x);
    return GrMatrixRayFrame(origin, direction, isSteep ? Coord3f{1, 0, 0} : Coord3f{0, 1, 0});
}

// False: all vertices lie beyond one side.
bool MoveIntoBeam(const GrGeosetData & data, const GrMatrix * placements, bool isOneForAll,
                  const Coord3f & origin, const Coord3f & direction, const Beam & beam, f32 farthest) {
    const GrMatrix space = BeamSpace(origin, direction);
    Scratch & scratch = GetScratch();
    const u32 room = (data.vertexCount + LANES + BLOCK - 1) / BLOCK * BLOCK;
    for (TArray<f32> * axis : {&scratch.x, &scratch.y, &scratch.z}) axis->SetCount(room);
    scratch.beyond.SetCount(room);
    u32 done = 0;
    for (u32 group = 0; group < data.GroupCount() && done < data.vertexCount; ++group) {
        const u32 count = std::min(data.groupVertexCounts[group], data.vertexCount - done);
        const GrMatrix matrix = GrMatrixMultiply(space, placements[isOneForAll ? 0 : group]);
        MoveVertices(matrix, data.vertices.Data() + usize{done} * data.stride, data.stride, done, count, beam,
                     farthest);
        done += count;
    }
    return ShareBeyonds(data.vertexCount);
}

f32 EdgeSide(const Coord3f & from, const Coord3f & to, f32 x, f32 y) {  // of a point seen along z
    return (to.x - from.x) * (y - from.y) - (to.y - from.y) * (x - from.x);
}

bool IsInside(const Coord3f & a, const Coord3f & b, const Coord3f & c, f32 x, f32 y) {
    return EdgeSide(a, b, x, y) <= 0 && EdgeSide(b, c, x, y) <= 0 && EdgeSide(c, a, x, y) <= 0;
}

bool FacesOrigin(const Coord3f & a, const Coord3f & b, const Coord3f & c) {
    return (a.y - b.y) * (c.x - b.x) - (c.y - b.y) * (a.x - b.x) <= 0;
}

void RayTriangle(const Coord3f & a, const Coord3f & b, const Coord3f & c, f32 * distance) {
    if (!IsInside(a, b, c, 0, 0)) return;
    const f32 nearest = std::min({a.z, b.z, c.z});
    const Coord3f cross = MathVecCross(c - b, a - b);
    const Coord3f normal = cross * MathFastRecipSqrt(MathDot3(cross, cross));
    f32 depth = nearest;
    if (normal.z != 0)
        depth = std::min(std::max(MathDot3(normal, a) / normal.z, nearest), std::max({a.z, b.z, c.z}));
    // What lies behind its start is not hit. A triangle without a surface has no depth: NaN is not less.
    if (depth >= 0 && depth < *distance) *distance = depth;
}

// Where a line from `start` along `edge` is inside the beam, the nearest depth.
void BeamEdge(const Beam & beam, const Coord3f & start, const Coord3f & edge, f32 * distance) {
    const f64 k2 = f64{beam.slope} * beam.slope;
    const f64 r2 = f64{beam.radius} * beam.radius;
    const f64 px = start.x, py = start.y, pz = start.z, ex = edge.x, ey = edge.y, ez = edge.z;
    const f64 a = ex * ex + ey * ey - k2 * ez * ez;
    const f64 b = 2 * (px * ex + py * ey - k2 * pz * ez);
    const f64 c = px * px + py * py - (beam.IsCone() ? k2 * pz * pz : r2);
    const f64 discriminant = b * b - 4 * a * c;
    if (discriminant < 0) return;
    const f64 root = static_cast<f32>(std::sqrt(discriminant));
    if (a == 0 && !beam.IsCone()) {  // along the beam: wholly inside or wholly outside
        if (c <= 0) *distance = std::min(*distance, start.z + std::min(edge.z, 0.0f));
        return;
    }
    const f64 first = a == 0 ? 2 * c / ((b > 0 ? -root : root) - b) : (-b - root) / (2 * a);
    const f64 second = a == 0 ? first : (root - b) / (2 * a);
    const f64 low = std::min(first, second), high = std::max(first, second);
    const bool hasLow = low >= 0 && low <= 1, hasHigh = high >= 0 && high <= 1;
    f64 at;
    if (hasLow && hasHigh)
        at = edge.z > 0 ? low : high;
    else if (hasLow)
        at = edge.z >= 0 ? low : 1;  // it stays inside up to its end
    else if (hasHigh)
        at = edge.z >= 0 ? 0 : high;
    else
        return;
    *distance = std::min(*distance, static_cast<f32>(start.z + at * edge.z));
}

// Where the plane of a triangle comes nearest within the beam. False: it does not.
bool BeamPlane(const Beam & beam, const Plane3f & plane, Coord2f * at, f32 * depth) {
    const Coord3f n = {plane.a, plane.b, plane.c};
    if (n.z == 0) return false;
    *at = {0, 0};
    *depth = -plane.d / n.z;
    if (n.x == 0 && n.y == 0) return true;
    const f32 tilt = std::sqrt(n.x * n.x + n.y * n.y);
    const Coord2f toward = {-n.x / tilt, -n.y / tilt};
    if (beam.IsCone()) {
        const f32 rise = tilt / n.z;
        const f32 reach = beam.slope * *depth / (1 - beam.slope * rise);
        *at = {reach * toward.x, reach * toward.y};
        *depth += rise * reach;
    } else {
        *at = {beam.radius * toward.x, beam.radius * toward.y};
        *depth = -(n.x * at->x + n.y * at->y + plane.d) / n.z;
    }
    return true;
}

void BeamTriangle(const Beam & beam, const Coord3f & a, const Coord3f & b, const Coord3f & c,
                  f32 * distance) {
    const f32 nearest = std::min({a.z, b.z, c.z});
    if (*distance <= nearest) return;
    const auto isWithin = [&](const Coord3f & p) {
        const f32 width = beam.Width(p.z);
        return p.x * p.x + p.y * p.y <= width * width;
    };
    if (isWithin(a) && isWithin(b) && isWithin(c)) {
        *distance = nearest;
        return;
    }
    const Coord3f cross = MathVecCross(c - b, a - b);
    if (MathDot3(cross, cross) == 0) return;  // no surface
    Coord2f at;
    f32 depth;
    if (BeamPlane(beam, MathPlaneFromPoints(a, b, c), &at, &depth)) {
        if (depth >= *distance) return;
        if (IsInside(a, b, c, at.x, at.y)) {
            *distance = std::max(depth, nearest);
            return;
        }
    }
    BeamEdge(beam, a, b - a, distance);
    BeamEdge(beam, b, c - b, distance);
    BeamEdge(beam, c, a - c, distance);
}

// Whether the vertices from first to last all lie beyond one side.
bool AreBeyond(const Scratch & scratch, u32 first, u32 last) {
    if (last / BLOCK - first / BLOCK >= BLOCKS_LOOKED) return false;
    u8 shared = 0xFF;
    for (u32 block = first / BLOCK; block <= last / BLOCK; ++block) shared &= scratch.shared.Data()[block];
    return shared;
}

// Those whose front is seen; with `hasBacks` also the others, turned over.
template <class F>
void ForTrianglesInBeam(const GrGeosetData & data, bool hasBacks, const F & visit) {
    const Scratch & scratch = GetScratch();
    const u8 * beyond = scratch.beyond.Data();
    const u16 * indices = data.indices.Data();
    for (const GrGeosetData::Run & run : data.runs) {
        const u32 end = std::min(run.firstIndex + GrGeosetData::RUN_INDICES, data.indices.Count());
        if (AreBeyond(scratch, run.lowest, run.highest)) continue;
        for (u32 i = run.firstIndex; i + 3 <= end; i += 3) {
            const u32 a = indices[i], b = indices[i + 1], c = indices[i + 2];
            if (beyond[a] & beyond[b] & beyond[c]) continue;
            const Coord3f corners[] = {scratch.Point(a), scratch.Point(b), scratch.Point(c)};
            if (FacesOrigin(corners[0], corners[1], corners[2]))
                visit(i, corners[0], corners[1], corners[2]);
            else if (hasBacks)
                visit(i, corners[2], corners[1], corners[0]);
        }
    }
}

void TestTriangle(const Beam & beam, const Coord3f & a, const Coord3f & b, const Coord3f & c,
                  f32 * distance) {
    if (beam.IsRay()) return RayTriangle(a, b, c, distance);
    f32 nearest = *distance;
    BeamTriangle(beam, a, b, c, &nearest);
    if (nearest >= 0) *distance = nearest;  // behind its start a cone is one again
}

bool Intersect(const GrGeosetData & data, const GrMatrix * placements, bool isOneForAll,
               const Coord3f & origin, const Coord3f & direction, const Beam & beam, f32 * distance,
               bool hasBacks = false) {
    if (!MoveIntoBeam(data, placements, isOneForAll, origin, direction, beam, *distance)) return false;
    const f32 previous = *distance;
    ForTrianglesInBeam(data, hasBacks, [&](u32, const Coord3f & a, const Coord3f & b, const Coord3f & c) {
        TestTriangle(beam, a, b, c, distance);
    });
    return *distance != previous;
}

}  // namespace

bool GrGeoset::Intersect(const GrMatrix * groupMatrices, const Coord3f & origin, const Coord3f & direction,
                         f32 slope, f32 * distance, bool hasBacks) const {
    return ::Intersect(m_data, groupMatrices, false, origin, direction, {slope, 0}, distance, hasBacks);
}

bool GrGeosetIntersectCone(HGrGeoset handle, const Coord3f & origin, const Coord3f & direction, f32 slope,
                           f32 * distance) {
    const GrGeoset * geoset = GrIdDeref<GrGeoset>(handle);
    return geoset && Intersect(geoset->Data(), &GrTransformGetMatrix(GR_TRANSFORM_MODEL), true, origin,
                               direction, {slope, 0}, distance);
}

bool GrGeosetIntersectCylinder(HGrGeoset handle, const Coord3f & origin, const Coord3f & direction,
                               f32 radius, f32 * distance) {
    const GrGeoset * geoset = GrIdDeref<GrGeoset>(handle);
    return geoset && Intersect(geoset->Data(), &GrTransformGetMatrix(GR_TRANSFORM_MODEL), true, origin,
                               direction, {0, radius}, distance);
}

void GrGeosetCollectTriangles(HGrGeoset handle, const Coord3f & origin, const Coord3f & direction, f32 radius,
                              TArray<Coord3f> * corners) {
    const GrGeoset * geoset = GrIdDeref<GrGeoset>(handle);
    if (!geoset) return;
    const GrGeosetData & data = geoset->Data();
    const Beam beam = {0, radius};
    if (!MoveIntoBeam(data, &GrTransformGetMatrix(GR_TRANSFORM_MODEL), true, origin, direction, beam,
                      INFINITE))
        return;
    ForTrianglesInBeam(data, false, [&](u32 first, const Coord3f & a, const Coord3f & b, const Coord3f & c) {
        f32 distance = INFINITE;
        TestTriangle(beam, a, b, c, &distance);
        for (u32 i = 0; distance != INFINITE && i < 3; ++i)
            corners->Add(
                MemLoad<Coord3f>(data.vertices.Data() + usize{data.indices[first + i]} * data.stride));
    });
}
