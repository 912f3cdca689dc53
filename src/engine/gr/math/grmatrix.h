// grmatrix.h - products, inverses and builders of the renderer's matrices.
//
// A GrMatrix places things: object in the world, world before the eye, the eye's space in the unit box of
// the projection. Its flags say which terms can differ from the identity, so that the common cases stay
// cheap. They only grow in a product; what they promise (no scale, for example) always holds.
//
// Functions of their arguments alone. Outputs may be inputs.
#pragma once
#include "engine/gr/grtypes.h"
#include "engine/gr/math/grvec.h"

constexpr GrMatrix GR_MATRIX_IDENTITY = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}, 0};

inline Coord3f GrMatrixTransformVector(const GrMatrix & m,
                                       const Coord3f & v) {  // a direction: without the translation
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

GrMatrix GrMatrixMultiply(const GrMatrix & a, const GrMatrix & b);            // b first
GrMatrix GrMatrixTranslateLocal(const GrMatrix & m, const Coord3f & offset);  // m * translation

// What a point or direction was before a rigid or uniformly scaled matrix.
Coord3f GrMatrixUntransformPoint(const GrMatrix & m, const Coord3f & p);
Coord3f GrMatrixUntransformVector(const GrMatrix & m, const Coord3f & v);

GrMatrix GrMatrixInvert(const GrMatrix & m);         // all zero for a mirror or a flat matrix
GrMatrix GrMatrixInvertUniform(const GrMatrix & m);  // rigid or uniformly scaled ones
f32 GrMatrixMaxScale(const GrMatrix & m);

constexpr u32 GR_STRIP_TRANSLATION = 0x1;
constexpr u32 GR_STRIP_ROTATION = 0x2;
constexpr u32 GR_STRIP_SCALE = 0x4;
void GrMatrixStrip(GrMatrix * m, u32 what);

// Builders that find out the flags
GrMatrix GrMatrixFromRows(const f32 (&rows)[3][4]);
GrMatrix GrMatrixFromTexAxes(const Coord3f & u, const Coord3f & v);  // factors of u and v, then the offset

// The space of a ray: x and y are the distances from it, z runs along it in units of the direction.
GrMatrix GrMatrixRayFrame(const Coord3f & origin, const Coord3f & direction, const Coord3f & up);
