// grbound.h - bounding volumes, for culling and hit tests.
//
// A bound is a sphere and an axis-aligned box around the same centre. The sphere decides most cases with one dot
// product per plane; the box refines the rest. The fast square root never rounds down, so a bound always contains
// everything that it was built from.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"
#include <limits>
#include <smmintrin.h>

GrBound GrBoundFromBox(const Coord3f & min, const Coord3f & max);
GrBound GrBoundFromPoints(u32 count, const void * positions, u32 stride);  // stride: in bytes
GrBound GrBoundFromSpheres(u32 count, const GrSphere * spheres);

// Builds the bound of a sequence of spheres.
class GrSphereBox {
public:
    void Add(__m128 sphere) {  // x, y, z, radius
        const __m128 radius = _mm_shuffle_ps(sphere, sphere, _MM_SHUFFLE(3, 3, 3, 3));
        m_low = _mm_min_ps(_mm_sub_ps(sphere, radius), m_low);
        m_high = _mm_max_ps(_mm_add_ps(sphere, radius), m_high);
    }
    GrBound GetBound() const;

private:
    __m128 m_low = _mm_set1_ps(std::numeric_limits<f32>::infinity());
    __m128 m_high = _mm_set1_ps(-std::numeric_limits<f32>::infinity());
};

f32 GrBoundPlaneDistance(const GrBound & bound, const GrPlane & plane);  // signed distance of the centre
bool GrBoundOverlapsBox(const GrBound & bound, const Coord3f & min, const Coord3f & max);

// Distance along a unit direction to the sphere: 0 if the origin is inside, infinity if the ray misses.
f32 GrBoundRayDistance(const GrBound & bound, const Coord3f & origin, const Coord3f & direction);
bool GrBoundIntersectCone(const GrBound & bound, const Coord3f & origin, const Coord3f & direction,
                          f32 slope);

// The view frustum of a camera.
struct GrFrustum {
    // Four sides (0 opposite 2, 1 opposite 3), then the far plane. All point outwards.
    const GrPlane * planes;
    f32 depth;  // distance from the near plane to the far plane
    u32 occluderPlaneCount;
    const GrPlane * occluderPlanes;  // five per occluder
};

// False if the bound is outside or hidden by an occluder. depth: of the sphere's front, from 1/1024 at the near plane
// to 1 at the far plane.
bool GrBoundCull(const GrBound & bound, const GrFrustum & frustum, f32 * depth);
