// Intersects rays, cones and cylinders ("beams") with triangles.
//
// Vertices are transformed into beam space, where the beam runs along z. Each vertex gets an outcode with a bit for
// each side of the beam that it is beyond. A triangle whose corners share a bit is outside. Neighbouring triangles
// mostly use neighbouring vertices, so that most runs of triangles are rejected at once.
#include "engine/gr/model/grgeoint.h"
#include "engine/gr/view/grtrans.h"
#include <cmath>
#include <limits>
#include <smmintrin.h>

static constexpr f32 INFINITE = std::numeric_limits<f32>::infinity();

namespace {

struct Beam {
    f32 slope;   // radius per unit of depth; 0 for cylinders
    f32 radius;  // radius of a cylinder; 0 for cones
    bool IsRay() const { return slope == 0 && radius == 0; }
    bool IsCone() const { return slope != 0; }
    f32 Width(f32 depth) const { return IsCone() ? slope * depth : radius; }
};

enum Outcode : u8 {
    LEFT = 1,
    RIGHT = 2,
    BELOW = 4,
    ABOVE = 8,
    BEHIND = 0x10,
    FAR = 0x20,
};

enum MatrixCount : bool {
    MATRIX_PER_GROUP,
    SINGLE_MATRIX,
};

constexpr u32 LANES = 4;
constexpr u32 BLOCK_VERTICES = 64;     // vertices per block, for which common outcode bits are stored
constexpr u32 MAX_CHECKED_BLOCKS = 8;  // vertex blocks checked per run of triangles

// The vertices of the current set in beam space, padded to complete blocks. Reused, because only one thread calls
// this.
struct Scratch {
    TArray<f32> x, y, z;
    TArray<u8> outcodes;
    TArray<u8> blockOutcodes;  // common bits of all vertices of a block

    Coord3f Point(u32 i) const { return {x.Data()[i], y.Data()[i], z.Data()[i]}; }
};

Scratch & GetScratch() {
    static Scratch s_scratch;
    return s_scratch;
}

// Four points: one register per coordinate.
struct PointLanes {
    __m128 x, y, z;
};

PointLanes LoadPoints(const u8 * points, u32 stride) {
    __m128 a = _mm_loadu_ps(reinterpret_cast<const f32 *>(points));
    __m128 b = _mm_loadu_ps(reinterpret_cast<const f32 *>(points + stride));
    __m128 c = _mm_loadu_ps(reinterpret_cast<const f32 *>(points + 2 * stride));
    __m128 d = _mm_loadu_ps(reinterpret_cast<const f32 *>(points + 3 * stride));
    _MM_TRANSPOSE4_PS(a, b, c, d);
    return {a, b, c};
}

__m128 TransformRow(const f32 (&m)[4], const PointLanes & p) {
    const __m128 x = _mm_mul_ps(_mm_set1_ps(m[0]), p.x);
    const __m128 y = _mm_mul_ps(_mm_set1_ps(m[1]), p.y);
    const __m128 z = _mm_mul_ps(_mm_set1_ps(m[2]), p.z);
    return _mm_add_ps(_mm_add_ps(_mm_add_ps(x, y), z), _mm_set1_ps(m[3]));
}

// Calculates the outcodes of four points. A ray has no width: its sides meet in the centre, and a triangle that it
// hits has corners on both sides.
__m128i CalcOutcodes(const Beam & beam, const PointLanes & points, f32 maxDepth) {
    const __m128 zero = _mm_setzero_ps();
    const auto toOutcode = [](__m128 mask, u32 value) {
        return _mm_and_si128(_mm_castps_si128(mask), _mm_set1_epi32(static_cast<i32>(value)));
    };
    const __m128 isBehind = _mm_cmplt_ps(points.z, zero);
    const __m128 isNotAhead = _mm_cmple_ps(points.z, zero);
    __m128 width = beam.IsCone() ? _mm_mul_ps(_mm_set1_ps(beam.slope), points.z) : _mm_set1_ps(beam.radius);
    if (beam.IsCone()) width = _mm_andnot_ps(isNotAhead, width);
    const __m128 negativeWidth = _mm_sub_ps(zero, width);
    // Where the sides meet, the centre counts as beyond one of them.
    const __m128 includesCenter = beam.IsRay()    ? _mm_castsi128_ps(_mm_set1_epi32(-1))
                                  : beam.IsCone() ? isNotAhead
                                                  : zero;
    const auto isAbove = [&](__m128 v) {
        return _mm_or_ps(_mm_cmpgt_ps(v, width), _mm_and_ps(includesCenter, _mm_cmpge_ps(v, zero)));
    };
    __m128i outcodes = toOutcode(_mm_cmplt_ps(points.x, negativeWidth), LEFT);
    outcodes = _mm_or_si128(outcodes, toOutcode(isAbove(points.x), RIGHT));
    outcodes = _mm_or_si128(outcodes, toOutcode(_mm_cmplt_ps(points.y, negativeWidth), BELOW));
    outcodes = _mm_or_si128(outcodes, toOutcode(isAbove(points.y), ABOVE));
    outcodes = _mm_or_si128(outcodes, toOutcode(beam.IsCone() ? isNotAhead : isBehind, BEHIND));
    return _mm_or_si128(outcodes, toOutcode(_mm_cmpgt_ps(points.z, _mm_set1_ps(maxDepth)), FAR));
}

// Transforms the vertices of a group into beam space. May write up to three elements too many, which the next group
// overwrites.
void TransformVertices(const GrMatrix & matrix, const u8 * vertices, u32 stride, u32 first, u32 count,
                       const Beam & beam, f32 maxDepth) {
    Scratch & scratch = GetScratch();
    f32 * x = scratch.x.Data() + first;
    f32 * y = scratch.y.Data() + first;
    f32 * z = scratch.z.Data() + first;
    u8 * outcodes = scratch.outcodes.Data() + first;
    for (u32 i = 0; i < count; i += LANES, vertices += LANES * stride) {
        // Copies the last vertices first, because loading four floats would read beyond them.
        f32 lastVertices[LANES][4] = {};
        if (i + LANES >= count)
            for (u32 lane = 0; lane < LANES; ++lane)
                std::memcpy(lastVertices[lane], vertices + std::min(lane, count - i - 1) * stride,
                            sizeof(Coord3f));
        const PointLanes p = i + LANES >= count ? LoadPoints(reinterpret_cast<const u8 *>(lastVertices),
                                                             sizeof(lastVertices[0]))
                                                : LoadPoints(vertices, stride);
        const PointLanes transformed = {TransformRow(matrix.m[0], p), TransformRow(matrix.m[1], p),
                                        TransformRow(matrix.m[2], p)};
        _mm_storeu_ps(x + i, transformed.x);
        _mm_storeu_ps(y + i, transformed.y);
        _mm_storeu_ps(z + i, transformed.z);
        const __m128i packed =
            _mm_packs_epi32(CalcOutcodes(beam, transformed, maxDepth), _mm_setzero_si128());
        MemStore(outcodes + i, _mm_cvtsi128_si32(_mm_packus_epi16(packed, packed)));
    }
}

// Returns false if all vertices are beyond the same side.
bool CombineOutcodes(u32 vertexCount) {
    Scratch & scratch = GetScratch();
    u8 * outcodes = scratch.outcodes.Data();
    std::memset(outcodes + vertexCount, 0xFF, scratch.outcodes.Count() - vertexCount);
    scratch.blockOutcodes.SetCount(scratch.outcodes.Count() / BLOCK_VERTICES);
    u64 commonBits = ~u64{0};
    for (u8 & blockOutcodes : scratch.blockOutcodes) {
        u64 bits = ~u64{0};
        for (u32 i = 0; i < BLOCK_VERTICES; i += 8, outcodes += 8) bits &= MemLoad<u64>(outcodes);
        bits &= bits >> 32;
        bits &= bits >> 16;
        bits &= bits >> 8;
        blockOutcodes = static_cast<u8>(bits);
        commonBits &= bits;
    }
    constexpr u32 ALL_SIDES = 0x3F;
    return !(commonBits & ALL_SIDES);
}

GrMatrix GetBeamMatrix(const Coord3f & origin, const Coord3f & direction) {
    const bool isSteep = std::abs(direction.y) > std::abs(direction.x);
    return GrMatrixRayFrame(origin, direction, isSteep ? Coord3f{1, 0, 0} : Coord3f{0, 1, 0});
}

// Returns false if all vertices are beyond the same side.
bool TransformToBeam(const GrGeosetData & data, const GrMatrix * groupMatrices, MatrixCount matrixCount,
                     const Coord3f & origin, const Coord3f & direction, const Beam & beam, f32 maxDepth) {
    const GrMatrix toBeam = GetBeamMatrix(origin, direction);
    Scratch & scratch = GetScratch();
    const u32 capacity = (data.vertexCount + LANES + BLOCK_VERTICES - 1) / BLOCK_VERTICES * BLOCK_VERTICES;
    for (TArray<f32> * axis : {&scratch.x, &scratch.y, &scratch.z}) axis->SetCount(capacity);
    scratch.outcodes.SetCount(capacity);
    u32 firstVertex = 0;
    for (u32 group = 0; group < data.GroupCount() && firstVertex < data.vertexCount; ++group) {
        const u32 count = std::min(data.groupVertexCounts[group], data.vertexCount - firstVertex);
        const GrMatrix matrix =
            GrMatrixMultiply(toBeam, groupMatrices[matrixCount == SINGLE_MATRIX ? 0 : group]);
        TransformVertices(matrix, data.vertices.Data() + usize{firstVertex} * data.stride, data.stride,
                          firstVertex, count, beam, maxDepth);
        firstVertex += count;
    }
    return CombineOutcodes(data.vertexCount);
}

// On which side of an edge a point is, seen along z.
f32 GetEdgeSide(const Coord3f & from, const Coord3f & to, f32 x, f32 y) {
    return (to.x - from.x) * (y - from.y) - (to.y - from.y) * (x - from.x);
}

bool IsInside(const Coord3f & a, const Coord3f & b, const Coord3f & c, f32 x, f32 y) {
    return GetEdgeSide(a, b, x, y) <= 0 && GetEdgeSide(b, c, x, y) <= 0 && GetEdgeSide(c, a, x, y) <= 0;
}

bool FacesOrigin(const Coord3f & a, const Coord3f & b, const Coord3f & c) {
    return (a.y - b.y) * (c.x - b.x) - (c.y - b.y) * (a.x - b.x) <= 0;
}

void IntersectRayTriangle(const Coord3f & a, const Coord3f & b, const Coord3f & c, f32 * distance) {
    if (!IsInside(a, b, c, 0, 0)) return;
    const f32 minDepth = std::min({a.z, b.z, c.z});
    const Coord3f cross = MathVecCross(c - b, a - b);
    const Coord3f normal = cross * MathFastRecipSqrt(MathDot3(cross, cross));
    f32 depth = minDepth;
    if (normal.z != 0)
        depth = std::min(std::max(MathDot3(normal, a) / normal.z, minDepth), std::max({a.z, b.z, c.z}));
    // Triangles behind the start are not hit. Degenerate triangles have a depth of NaN, which fails the comparison.
    if (depth >= 0 && depth < *distance) *distance = depth;
}

// Reduces *distance to the smallest depth at which the line from `start` to `start + edge` is inside the beam.
void IntersectBeamEdge(const Beam & beam, const Coord3f & start, const Coord3f & edge, f32 * distance) {
    const f64 slopeSq = f64{beam.slope} * beam.slope;
    const f64 radiusSq = f64{beam.radius} * beam.radius;
    const f64 px = start.x, py = start.y, pz = start.z, ex = edge.x, ey = edge.y, ez = edge.z;
    // The edge crosses the surface of the beam where a * t * t + b * t + c = 0.
    const f64 a = ex * ex + ey * ey - slopeSq * ez * ez;
    const f64 b = 2 * (px * ex + py * ey - slopeSq * pz * ez);
    const f64 c = px * px + py * py - (beam.IsCone() ? slopeSq * pz * pz : radiusSq);
    const f64 discriminant = b * b - 4 * a * c;
    if (discriminant < 0) return;
    const f64 root = static_cast<f32>(std::sqrt(discriminant));
    if (a == 0 && !beam.IsCone()) {  // parallel to the beam: completely inside or outside
        if (c <= 0) *distance = std::min(*distance, start.z + std::min(edge.z, 0.0f));
        return;
    }
    const f64 first = a == 0 ? 2 * c / ((b > 0 ? -root : root) - b) : (-b - root) / (2 * a);
    const f64 second = a == 0 ? first : (root - b) / (2 * a);
    const f64 low = std::min(first, second), high = std::max(first, second);
    const bool hasLow = low >= 0 && low <= 1, hasHigh = high >= 0 && high <= 1;
    f64 edgePosition;
    if (hasLow && hasHigh)
        edgePosition = edge.z > 0 ? low : high;
    else if (hasLow)
        edgePosition = edge.z >= 0 ? low : 1;  // the end of the edge is inside
    else if (hasHigh)
        edgePosition = edge.z >= 0 ? 0 : high;
    else
        return;
    *distance = std::min(*distance, static_cast<f32>(start.z + edgePosition * edge.z));
}

// Finds the point of a triangle's plane that has the smallest depth within the beam. Returns false if there is none.
bool FindNearestOnPlane(const Beam & beam, const Plane3f & plane, Coord2f * point, f32 * depth) {
    const Coord3f normal = {plane.a, plane.b, plane.c};
    if (normal.z == 0) return false;
    *point = {0, 0};
    *depth = -plane.d / normal.z;
    if (normal.x == 0 && normal.y == 0) return true;
    const f32 horizontalLength = std::sqrt(normal.x * normal.x + normal.y * normal.y);
    const Coord2f toward = {-normal.x / horizontalLength, -normal.y / horizontalLength};
    if (beam.IsCone()) {
        const f32 depthPerUnit = horizontalLength / normal.z;
        const f32 centerDistance = beam.slope * *depth / (1 - beam.slope * depthPerUnit);
        *point = {centerDistance * toward.x, centerDistance * toward.y};
        *depth += depthPerUnit * centerDistance;
    } else {
        *point = {beam.radius * toward.x, beam.radius * toward.y};
        *depth = -(normal.x * point->x + normal.y * point->y + plane.d) / normal.z;
    }
    return true;
}

void IntersectBeamTriangle(const Beam & beam, const Coord3f & a, const Coord3f & b, const Coord3f & c,
                           f32 * distance) {
    const f32 minDepth = std::min({a.z, b.z, c.z});
    if (*distance <= minDepth) return;
    const auto isWithin = [&](const Coord3f & p) {
        const f32 width = beam.Width(p.z);
        return p.x * p.x + p.y * p.y <= width * width;
    };
    if (isWithin(a) && isWithin(b) && isWithin(c)) {
        *distance = minDepth;
        return;
    }
    const Coord3f cross = MathVecCross(c - b, a - b);
    if (MathDot3(cross, cross) == 0) return;  // degenerate triangle
    Coord2f point;
    f32 depth;
    if (FindNearestOnPlane(beam, MathPlaneFromPoints(a, b, c), &point, &depth)) {
        if (depth >= *distance) return;
        if (IsInside(a, b, c, point.x, point.y)) {
            *distance = std::max(depth, minDepth);
            return;
        }
    }
    IntersectBeamEdge(beam, a, b - a, distance);
    IntersectBeamEdge(beam, b, c - b, distance);
    IntersectBeamEdge(beam, c, a - c, distance);
}

// Whether the vertices from first to last are all beyond the same side.
bool AreVerticesOutside(const Scratch & scratch, u32 first, u32 last) {
    if (last / BLOCK_VERTICES - first / BLOCK_VERTICES >= MAX_CHECKED_BLOCKS) return false;
    u8 commonBits = 0xFF;
    for (u32 block = first / BLOCK_VERTICES; block <= last / BLOCK_VERTICES; ++block)
        commonBits &= scratch.blockOutcodes.Data()[block];
    return commonBits;
}

// Visits triangles that face the origin. isTwoSided: also the others, with reversed corners.
template <class F>
void ForEachTriangleInBeam(const GrGeosetData & data, const F & visit, bool isTwoSided = false) {
    const Scratch & scratch = GetScratch();
    const u8 * outcodes = scratch.outcodes.Data();
    const u16 * indices = data.indices.Data();
    for (const GrGeosetData::Run & run : data.runs) {
        const u32 end = std::min(run.firstIndex + GrGeosetData::RUN_INDICES, data.indices.Count());
        if (AreVerticesOutside(scratch, run.minVertex, run.maxVertex)) continue;
        for (u32 i = run.firstIndex; i + 3 <= end; i += 3) {
            const u32 a = indices[i], b = indices[i + 1], c = indices[i + 2];
            if (outcodes[a] & outcodes[b] & outcodes[c]) continue;
            const Coord3f corners[] = {scratch.Point(a), scratch.Point(b), scratch.Point(c)};
            if (FacesOrigin(corners[0], corners[1], corners[2]))
                visit(i, corners[0], corners[1], corners[2]);
            else if (isTwoSided)
                visit(i, corners[2], corners[1], corners[0]);
        }
    }
}

void IntersectTriangle(const Beam & beam, const Coord3f & a, const Coord3f & b, const Coord3f & c,
                       f32 * distance) {
    if (beam.IsRay()) return IntersectRayTriangle(a, b, c, distance);
    f32 minDepth = *distance;
    IntersectBeamTriangle(beam, a, b, c, &minDepth);
    if (minDepth >= 0) *distance = minDepth;  // the formula also describes the mirrored cone behind the start
}

bool Intersect(const GrGeosetData & data, const GrMatrix * groupMatrices, MatrixCount matrixCount,
               const Coord3f & origin, const Coord3f & direction, const Beam & beam, f32 * distance,
               bool isTwoSided = false) {
    if (!TransformToBeam(data, groupMatrices, matrixCount, origin, direction, beam, *distance)) return false;
    const f32 previousDistance = *distance;
    const auto intersect = [&](u32, const Coord3f & a, const Coord3f & b, const Coord3f & c) {
        IntersectTriangle(beam, a, b, c, distance);
    };
    ForEachTriangleInBeam(data, intersect, isTwoSided);
    return *distance != previousDistance;
}

}  // namespace

bool GrGeoset::Intersect(const GrMatrix * groupMatrices, const Coord3f & origin, const Coord3f & direction,
                         f32 slope, f32 * distance, bool isTwoSided) const {
    return ::Intersect(m_data, groupMatrices, MATRIX_PER_GROUP, origin, direction,
                       {.slope = slope, .radius = 0}, distance, isTwoSided);
}

bool GrGeosetIntersectCone(HGrGeoset handle, const Coord3f & origin, const Coord3f & direction, f32 slope,
                           f32 * distance) {
    const GrGeoset * geoset = GrIdDeref<GrGeoset>(handle);
    return geoset && Intersect(geoset->Data(), &GrTransformGetMatrix(GR_TRANSFORM_MODEL), SINGLE_MATRIX,
                               origin, direction, {.slope = slope, .radius = 0}, distance);
}

bool GrGeosetIntersectCylinder(HGrGeoset handle, const Coord3f & origin, const Coord3f & direction,
                               f32 radius, f32 * distance) {
    const GrGeoset * geoset = GrIdDeref<GrGeoset>(handle);
    return geoset && Intersect(geoset->Data(), &GrTransformGetMatrix(GR_TRANSFORM_MODEL), SINGLE_MATRIX,
                               origin, direction, {.slope = 0, .radius = radius}, distance);
}

void GrGeosetCollectTriangles(HGrGeoset handle, const Coord3f & origin, const Coord3f & direction, f32 radius,
                              TArray<Coord3f> * corners) {
    const GrGeoset * geoset = GrIdDeref<GrGeoset>(handle);
    if (!geoset) return;
    const GrGeosetData & data = geoset->Data();
    const Beam beam = {.slope = 0, .radius = radius};
    if (!TransformToBeam(data, &GrTransformGetMatrix(GR_TRANSFORM_MODEL), SINGLE_MATRIX, origin, direction,
                         beam, INFINITE))
        return;
    ForEachTriangleInBeam(data, [&](u32 first, const Coord3f & a, const Coord3f & b, const Coord3f & c) {
        f32 distance = INFINITE;  // negative if the triangle begins behind the origin
        beam.IsRay() ? IntersectRayTriangle(a, b, c, &distance)
                     : IntersectBeamTriangle(beam, a, b, c, &distance);
        for (u32 i = 0; distance != INFINITE && i < 3; ++i)
            corners->Add(
                MemLoad<Coord3f>(data.vertices.Data() + usize{data.indices[first + i]} * data.stride));
    });
}
