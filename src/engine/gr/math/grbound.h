// grbound.h - what encloses a thing, and the quick answers it gives: seen or not, hit or not.
//
// A bound is a sphere and an axis-aligned box around one centre. The sphere decides most cases with one
// product a plane; the box refines the others. Square roots are the quick ones, which never come out too
// small, so that a bound holds all it was made of.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"
#include <limits>
#include <smmintrin.h>

GrBound GrBoundFromBox(const Coord3f & min, const Coord3f & max);
GrBound GrBoundFromPoints(u32 count, const void * positions, u32 stride);  // bytes from one to the next
GrBound GrBoundFromSpheres(u32 count, const GrSphere * spheres);

class GrSphereBox {  // around spheres that come one after the other, each a centre with its radius behind it
public:
    void Add(__m128 sphere) {
        const __m128 radius = _mm_shuffle_ps(sphere, sphere, _MM_SHUFFLE(3, 3, 3, 3));
        m_low = _mm_min_ps(_mm_sub_ps(sphere, radius), m_low);
        m_high = _mm_max_ps(_mm_add_ps(sphere, radius), m_high);
    }
    GrBound Bound() const;

private:
    __m128 m_low = _mm_set1_ps(std::numeric_limits<f32>::infinity());
    __m128 m_high = _mm_set1_ps(-std::numeric_limits<f32>::infinity());
};

f32 GrBoundPlaneDistance(const GrBound & bound, const GrPlane & plane);  // of the centre
bool GrBoundOverlapsBox(const GrBound & bound, const Coord3f & min, const Coord3f & max);

// Along a unit direction: how far the sphere is, 0 from inside, infinity when it is missed.
f32 GrBoundRayDistance(const GrBound & bound, const Coord3f & origin, const Coord3f & direction);
bool GrBoundIntersectCone(const GrBound & bound, const Coord3f & origin, const Coord3f & direction,
                          f32 slope);

// What a camera sees: planes that point outwards (two opposite pairs of sides, then the far plane), the
// distance from the near end to the far plane, and things that hide others, five planes each.
struct GrFrustum {
    const GrPlane * planes;
    f32 depth;
    u32 occluderPlaneCount;
    const GrPlane * occluderPlanes;
};

// depth: of the front of the sphere, from 1/1024 at the near end to 1 at the far plane.
bool GrBoundCull(const GrBound & bound, const GrFrustum & frustum, f32 * depth);
