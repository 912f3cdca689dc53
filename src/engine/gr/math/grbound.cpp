#include "engine/gr/math/grbound.h"
#include "base/rtl/mem.h"
#include "base/rtl/rtlmath.h"
#include "engine/gr/math/grvec.h"
#include <algorithm>

static f32 Root(f32 value) { return value > 0 ? MathFastSqrt(value) : 0; }

static Coord3f Min(const Coord3f & a, const Coord3f & b) {
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)};
}
static Coord3f Max(const Coord3f & a, const Coord3f & b) {
    return {std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z)};
}

GrBound GrBoundFromBox(const Coord3f & min, const Coord3f & max) {
    const Coord3f extent = (max - min) * 0.5f;
    return {(min + max) * 0.5f, Root(MathLengthSq3(extent)), extent};
}

GrBound GrBoundFromPoints(u32 count, const void * positions, u32 stride) {
    if (!count) return {};
    const u8 * const source = static_cast<const u8 *>(positions);
    Coord3f min = MemLoad<Coord3f>(source);
    Coord3f max = min;
    for (u32 i = 1; i < count; ++i) {
        const auto point = MemLoad<Coord3f>(source + usize{i} * stride);
        min = Min(min, point);
        max = Max(max, point);
    }
    const Coord3f center = (min + max) * 0.5f;
    f32 farthest = 0;
    for (u32 i = 0; i < count; ++i)
        farthest = std::max(farthest, MathLengthSq3(MemLoad<Coord3f>(source + usize{i} * stride) - center));
    return {center, Root(farthest), max - center};
}

GrBound GrSphereBox::Bound() const {
    f32 low[4], high[4];
    _mm_storeu_ps(low, m_low);
    _mm_storeu_ps(high, m_high);
    const Coord3f top = {high[0], high[1], high[2]};
    const Coord3f center = (Coord3f{low[0], low[1], low[2]} + top) * 0.5f;
    const Coord3f extent = top - center;
    return {center, Root(MathLengthSq3(extent)), extent};
}

GrBound GrBoundFromSpheres(u32 count, const GrSphere * spheres) {
    if (!VERIFY(count)) return {};
    GrSphereBox box;
    for (u32 i = 0; i < count; ++i) box.Add(_mm_loadu_ps(&spheres[i].center.x));
    return box.Bound();
}

f32 GrBoundPlaneDistance(const GrBound & bound, const GrPlane & plane) {
    return MathDot3(plane.n, bound.center) + plane.d;
}

bool GrBoundOverlapsBox(const GrBound & bound, const Coord3f & min, const Coord3f & max) {
    const Coord3f low = Max(min, bound.center - bound.boxExtent);
    const Coord3f high = Min(max, bound.center + bound.boxExtent);
    return low.x < high.x && low.y < high.y && low.z < high.z;
}

struct RayMiss {
    f32 along;       // where the ray passes the centre, not before its start
    f32 distanceSq;  // from there to the centre
};

static RayMiss MeasureRay(const GrBound & bound, const Coord3f & origin, const Coord3f & direction) {
    const Coord3f toCenter = bound.center - origin;
    const f32 along = MathDot3(toCenter, direction);
    if (along <= 0) return {0, MathLengthSq3(toCenter)};
    return {along, MathLengthSq3(toCenter - direction * along)};
}

f32 GrBoundRayDistance(const GrBound & bound, const Coord3f & origin, const Coord3f & direction) {
    const RayMiss miss = MeasureRay(bound, origin, direction);
    const f32 halfSq = bound.sphereRadius * bound.sphereRadius - miss.distanceSq;
    if (!(halfSq >= 0)) return std::numeric_limits<f32>::infinity();
    return std::max(0.0f, miss.along - Root(halfSq));
}

bool GrBoundIntersectCone(const GrBound & bound, const Coord3f & origin, const Coord3f & direction,
                          f32 slope) {
    const RayMiss miss = MeasureRay(bound, origin, direction);
    return miss.along * slope + bound.sphereRadius >= Root(miss.distanceSq);
}

// The corner of the box that lies farthest inside the plane decides.
static bool IsBoxOutside(const GrBound & bound, const GrPlane & plane) {
    const Coord3f & n = plane.n;
    const Coord3f & e = bound.boxExtent;
    const Coord3f corner =
        bound.center + Coord3f{n.x > 0 ? -e.x : e.x, n.y > 0 ? -e.y : e.y, n.z > 0 ? -e.z : e.z};
    return MathDot3(n, corner) + plane.d > 0;
}

static bool IsHidden(const GrBound & bound, const GrFrustum & frustum) {
    static constexpr u32 PLANES = 5;
    for (u32 i = 0; i + PLANES <= frustum.occluderPlaneCount; i += PLANES) {
        const GrPlane * planes = frustum.occluderPlanes + i;
        if (std::all_of(planes, planes + PLANES, [&](const GrPlane & plane) {
                return GrBoundPlaneDistance(bound, plane) <= -bound.sphereRadius;
            }))
            return true;
    }
    return false;
}

static __m128 SideDistances(const Coord3f & p, const GrPlane * planes) {  // of four planes
    __m128 x = _mm_loadu_ps(&planes[0].n.x), y = _mm_loadu_ps(&planes[1].n.x),
           z = _mm_loadu_ps(&planes[2].n.x), d = _mm_loadu_ps(&planes[3].n.x);
    _MM_TRANSPOSE4_PS(x, y, z, d);
    const __m128 xy = _mm_add_ps(_mm_mul_ps(x, _mm_set1_ps(p.x)), _mm_mul_ps(y, _mm_set1_ps(p.y)));
    return _mm_add_ps(_mm_add_ps(xy, _mm_mul_ps(z, _mm_set1_ps(p.z))), d);
}

bool GrBoundCull(const GrBound & bound, const GrFrustum & frustum, f32 * depth) {
    static constexpr u32 FAR_PLANE = 4;
    const f32 radius = bound.sphereRadius;
    const f32 minExtent = std::min({bound.boxExtent.x, bound.boxExtent.y, bound.boxExtent.z});
    u32 straddled = 0;  // planes that cut the sphere: the box must be looked at
    *depth = 0;

    const f32 toFar = GrBoundPlaneDistance(bound, frustum.planes[FAR_PLANE]);
    if (toFar > radius || toFar < -frustum.depth - radius) return false;
    if (toFar > minExtent) straddled |= 1u << FAR_PLANE;
    f32 toSides[4];
    _mm_storeu_ps(toSides, SideDistances(bound.center, frustum.planes));
    for (u32 side = 0; side < 2; ++side) {
        // Wholly inside one of them, only the opposite one can cut it.
        const u32 plane = toSides[side] < -radius ? side + 2 : side;
        const f32 distance = toSides[plane];
        if (distance > radius) return false;
        if (distance > minExtent) straddled |= 1u << plane;
    }
    for (; straddled; straddled &= straddled - 1) {
        if (IsBoxOutside(bound, frustum.planes[__builtin_ctz(straddled)])) return false;
    }
    if (IsHidden(bound, frustum)) return false;

    const f32 nearest = toFar + frustum.depth - radius;
    const f32 mapped = static_cast<f32>(nearest * (1023.0 / 1024) / frustum.depth + 1.0 / 1024);
    *depth = mapped == mapped ? mapped : 1.0f / 1024;
    return true;
}
