// grmatrix.h - multiplies, inverts and builds the renderer's matrices.
//
// A GrMatrix transforms from object to world space, from world to view space, or from view space to the unit box of
// the projection. Its flags tell which terms may differ from the identity, so that common cases can be computed
// faster. A product has the flags of both factors: a missing flag is a guarantee, a set one is not.
//
// All functions are pure. An output may also be an input.
#pragma once
#include "engine/gr/grtypes.h"
#include "engine/gr/math/grvec.h"

constexpr GrMatrix GR_MATRIX_IDENTITY = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}, 0};

// Transforms a direction: ignores the translation.
inline Coord3f GrMatrixTransformVector(const GrMatrix & m, const Coord3f & v) {
    return {m.m[0][0] * v.x + m.m[0][1] * v.y + m.m[0][2] * v.z,
            m.m[1][0] * v.x + m.m[1][1] * v.y + m.m[1][2] * v.z,
            m.m[2][0] * v.x + m.m[2][1] * v.y + m.m[2][2] * v.z};
}
inline Coord3f GrMatrixGetTranslation(const GrMatrix & m) { return {m.m[0][3], m.m[1][3], m.m[2][3]}; }
inline Coord3f GrMatrixTransformPoint(const GrMatrix & m, const Coord3f & p) {
    return GrMatrixTransformVector(m, p) + GrMatrixGetTranslation(m);
}
inline void GrMatrixSetTranslation(GrMatrix * m, const Coord3f & t) {
    m->m[0][3] = t.x;
    m->m[1][3] = t.y;
    m->m[2][3] = t.z;
}

GrMatrix GrMatrixMultiply(const GrMatrix & a, const GrMatrix & b);  // the result applies b first, then a
GrMatrix GrMatrixTranslateLocal(const GrMatrix & m, const Coord3f & offset);  // m * translation

// Inverse transform of a point or direction, for rigid or uniformly scaled matrices.
Coord3f GrMatrixUntransformPoint(const GrMatrix & m, const Coord3f & p);
Coord3f GrMatrixUntransformVector(const GrMatrix & m, const Coord3f & v);

GrMatrix GrMatrixInvert(const GrMatrix & m);         // all zero if the determinant is not positive
GrMatrix GrMatrixInvertUniform(const GrMatrix & m);  // only for rigid or uniformly scaled matrices
f32 GrMatrixMaxScale(const GrMatrix & m);

// Replaces the components by those of the identity.
constexpr u32 GR_STRIP_TRANSLATION = 0x1;
constexpr u32 GR_STRIP_ROTATION = 0x2;
constexpr u32 GR_STRIP_SCALE = 0x4;
void GrMatrixStrip(GrMatrix * m, u32 components);

// Builders that compute the flags.
GrMatrix GrMatrixFromRows(const f32 (&rows)[3][4]);
// u, v: factors of u and v, then the offset.
GrMatrix GrMatrixFromTexAxes(const Coord3f & u, const Coord3f & v);

// World to ray space: x and y are the offsets from the ray, z is the distance along it.
GrMatrix GrMatrixRayFrame(const Coord3f & origin, const Coord3f & direction, const Coord3f & up);
