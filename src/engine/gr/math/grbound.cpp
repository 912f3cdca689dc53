/*
 * Builds bounds from boxes, points and spheres, and tests them against planes, boxes, rays, cones
 * and the camera's frustum. The builders find the limits on the three axes first and derive centre
 * and half-size from them. The ray and cone tests use only the sphere and share one search for the
 * closest approach. Frustum culling goes from coarse to fine: the sphere against planes, the box
 * against planes still in doubt, then the sphere against occluders.
 */
#include "engine/gr/math/grbound.h"
#include "base/rtl/mem.h"
#include "base/rtl/rtlmath.h"
#include "engine/gr/math/grvec.h"
#include <algorithm>

static f32 SqrtOrZero(f32 value) { return value > 0 ? MathFastSqrt(value) : 0; }

static Coord3f Min(const Coord3f & a, const Coord3f & b) {
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)};
}
static Coord3f Max(const Coord3f & a, const Coord3f & b) {
    return {std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z)};
}

// The sphere passes through the box's corners: min (0, 0, 0) and max (2, 4, 4) give extent (1, 2,
// 2) and, apart from rounding, radius 3.
GrBound GrBoundFromBox(const Coord3f & min, const Coord3f & max) {
    const Coord3f extent = (max - min) * 0.5f;
    return {(min + max) * 0.5f, SqrtOrZero(MathLengthSq3(extent)), extent};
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
    // A second pass is needed because the centre is only known now. The farthest point can give a
    // smaller radius than the box's corner would.
    f32 maxDistanceSq = 0;
    for (u32 i = 0; i < count; ++i)
        maxDistanceSq =
            std::max(maxDistanceSq, MathLengthSq3(MemLoad<Coord3f>(source + usize{i} * stride) - center));
    return {center, SqrtOrZero(maxDistanceSq), max - center};
}

// Needs at least one added sphere: the limits start as infinities of opposite sign, whose sum is
// NaN. One sphere of radius 1 yields a radius of about 1.73, because the result encloses the box.
GrBound GrSphereBox::GetBound() const {
    f32 low[4], high[4];
    _mm_storeu_ps(low, m_low);
    _mm_storeu_ps(high, m_high);
    const Coord3f top = {high[0], high[1], high[2]};
    const Coord3f center = (Coord3f{low[0], low[1], low[2]} + top) * 0.5f;
    const Coord3f extent = top - center;
    return {center, SqrtOrZero(MathLengthSq3(extent)), extent};
}

GrBound GrBoundFromSpheres(u32 count, const GrSphere * spheres) {
    if (!VERIFY(count)) return {};
    GrSphereBox box;
    for (u32 i = 0; i < count; ++i) box.Add(_mm_loadu_ps(&spheres[i].center.x));
    return box.GetBound();
}

f32 GrBoundPlaneDistance(const GrBound & bound, const GrPlane & plane) {
    return MathDot3(plane.n, bound.center) + plane.d;
}

bool GrBoundOverlapsBox(const GrBound & bound, const Coord3f & min, const Coord3f & max) {
    const Coord3f low = Max(min, bound.center - bound.boxExtent);
    const Coord3f high = Min(max, bound.center + bound.boxExtent);
    // Boxes that only touch, such as 0 to 1 and 1 to 2, do not overlap.
    return low.x < high.x && low.y < high.y && low.z < high.z;
}

struct ClosestApproach {
    // Distance from the ray's start to the point nearest to the centre, at least 0.
    f32 rayDistance;
    f32 centerDistanceSq;
};

static ClosestApproach FindClosestApproach(const GrBound & bound, const Coord3f & origin,
                                           const Coord3f & direction) {
    const Coord3f toCenter = bound.center - origin;
    const f32 rayDistance = MathDot3(toCenter, direction);
    if (rayDistance <= 0) return {0, MathLengthSq3(toCenter)};
    return {rayDistance, MathLengthSq3(toCenter - direction * rayDistance)};
}

f32 GrBoundRayDistance(const GrBound & bound, const Coord3f & origin, const Coord3f & direction) {
    const ClosestApproach closest = FindClosestApproach(bound, origin, direction);
    // Pythagoras gives half the chord that the ray cuts from the sphere. With the centre 10 ahead
    // and 3 to the side, radius 5 gives 25 - 9 = 16, so the ray enters at 10 - 4 = 6.
    const f32 halfChordSq = bound.sphereRadius * bound.sphereRadius - closest.centerDistanceSq;
    if (!(halfChordSq >= 0)) return std::numeric_limits<f32>::infinity();
    return std::max(0.0f, closest.rayDistance - SqrtOrZero(halfChordSq));
}

bool GrBoundIntersectCone(const GrBound & bound, const Coord3f & origin, const Coord3f & direction,
                          f32 slope) {
    const ClosestApproach closest = FindClosestApproach(bound, origin, direction);
    // slope is the cone's radius per unit of distance. At distance 10 with slope 0.5, a sphere of
    // radius 1 may be up to 6 from the axis.
    return closest.rayDistance * slope + bound.sphereRadius >= SqrtOrZero(closest.centerDistanceSq);
}

// If the corner farthest inside the plane is outside, the whole box is.
static bool IsBoxOutside(const GrBound & bound, const GrPlane & plane) {
    const Coord3f & normal = plane.n;
    const Coord3f & extent = bound.boxExtent;
    const Coord3f corner =
        bound.center + Coord3f{normal.x > 0 ? -extent.x : extent.x, normal.y > 0 ? -extent.y : extent.y,
                               normal.z > 0 ? -extent.z : extent.z};
    return MathDot3(normal, corner) + plane.d > 0;
}

static bool IsOccluded(const GrBound & bound, const GrFrustum & frustum) {
    static constexpr u32 PLANES_PER_OCCLUDER = 5;
    // A single occluder must hide the whole sphere; partial cover by several does not add up. An
    // incomplete group of planes at the end is ignored.
    for (u32 i = 0; i + PLANES_PER_OCCLUDER <= frustum.occluderPlaneCount; i += PLANES_PER_OCCLUDER) {
        const GrPlane * planes = frustum.occluderPlanes + i;
        if (std::all_of(planes, planes + PLANES_PER_OCCLUDER, [&](const GrPlane & plane) {
                return GrBoundPlaneDistance(bound, plane) <= -bound.sphereRadius;
            }))
            return true;
    }
    return false;
}

// Distances of a point from the four side planes.
static __m128 GetSidePlaneDistances(const Coord3f & point, const GrPlane * planes) {
    __m128 x = _mm_loadu_ps(&planes[0].n.x), y = _mm_loadu_ps(&planes[1].n.x),
           z = _mm_loadu_ps(&planes[2].n.x), d = _mm_loadu_ps(&planes[3].n.x);
    _MM_TRANSPOSE4_PS(x, y, z, d);
    const __m128 xy = _mm_add_ps(_mm_mul_ps(x, _mm_set1_ps(point.x)), _mm_mul_ps(y, _mm_set1_ps(point.y)));
    return _mm_add_ps(_mm_add_ps(xy, _mm_mul_ps(z, _mm_set1_ps(point.z))), d);
}

bool GrBoundCull(const GrBound & bound, const GrFrustum & frustum, f32 * depth) {
    static constexpr u32 FAR_PLANE = 4;
    const f32 radius = bound.sphereRadius;
    const f32 minExtent = std::min({bound.boxExtent.x, bound.boxExtent.y, bound.boxExtent.z});
    u32 crossedPlanes = 0;  // a bit for each plane that the sphere crosses: test the box, too
    *depth = 0;

    const f32 farDistance = GrBoundPlaneDistance(bound, frustum.planes[FAR_PLANE]);
    // The near plane is not stored: it lies frustum.depth inside the far plane. With depth 100 and
    // radius 5, distances from -105 to 5 pass.
    if (farDistance > radius || farDistance < -frustum.depth - radius) return false;
    // With a unit normal, the box reaches inwards by at least its smallest extent. Up to that
    // distance it cannot be completely outside, so the box test is skipped.
    if (farDistance > minExtent) crossedPlanes |= 1u << FAR_PLANE;
    f32 sideDistances[4];
    _mm_storeu_ps(sideDistances, GetSidePlaneDistances(bound.center, frustum.planes));
    for (u32 side = 0; side < 2; ++side) {
        // If the sphere is completely inside one side plane, it can only cross the opposite one.
        const u32 plane = sideDistances[side] < -radius ? side + 2 : side;
        const f32 distance = sideDistances[plane];
        if (distance > radius) return false;
        if (distance > minExtent) crossedPlanes |= 1u << plane;
    }
    // Clears the lowest set bit each round: binary 10010 tests plane 1, then plane 4.
    for (; crossedPlanes; crossedPlanes &= crossedPlanes - 1) {
        if (IsBoxOutside(bound, frustum.planes[__builtin_ctz(crossedPlanes)])) return false;
    }
    if (IsOccluded(bound, frustum)) return false;

    const f32 frontDistance = farDistance + frustum.depth - radius;
    // A sphere whose front is 30 behind the near plane, at depth 100, gets about 0.301. The
    // comparison below replaces NaN, which 0 / 0 yields if the frustum has no depth.
    const f32 normalizedDepth =
        static_cast<f32>(frontDistance * (1023.0 / 1024) / frustum.depth + 1.0 / 1024);
    *depth = normalizedDepth == normalizedDepth ? normalizedDepth : 1.0f / 1024;
    return true;
}
