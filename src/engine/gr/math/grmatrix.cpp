/*
 * Multiplies, inverts, strips and builds 3 x 4 matrices whose fourth column is the translation,
 * and keeps their flags in step with the values. The builders set the flags, the product merges
 * them, the inverses pass them on and stripping clears them. Untransforming and GrMatrixMaxScale
 * take shortcuts on the strength of these flags, so a term that is present but not flagged yields
 * a wrong result without an error.
 */
#include "engine/gr/math/grmatrix.h"
#include "base/rtl/rtlmath.h"
#include <cmath>
#include <smmintrin.h>

// Applies to squared lengths: a row of length 1.004 (squared 1.008) still counts as unscaled, one
// of 1.006 (squared 1.012) as scaled.
static constexpr f32 SCALE_TOLERANCE = 0.01f;

static Coord3f GetRow(const GrMatrix & m, u32 row) { return {m.m[row][0], m.m[row][1], m.m[row][2]}; }
static Coord3f GetColumn(const GrMatrix & m, u32 column) {
    return {m.m[0][column], m.m[1][column], m.m[2][column]};
}
// Leaves the fourth column alone, so the translation has to be set separately.
static void SetRow(GrMatrix * m, u32 row, const Coord3f & values) {
    m->m[row][0] = values.x;
    m->m[row][1] = values.y;
    m->m[row][2] = values.z;
}

GrMatrix GrMatrixMultiply(const GrMatrix & a, const GrMatrix & b) {
    // The rows of b are loaded with their translation in lane 3, so the sums below also rotate and
    // scale b's translation by a.
    const __m128 b0 = _mm_loadu_ps(b.m[0]);
    const __m128 b1 = _mm_loadu_ps(b.m[1]);
    const __m128 b2 = _mm_loadu_ps(b.m[2]);
    GrMatrix out;
    for (u32 row = 0; row < 3; ++row) {
        const __m128 a0 = _mm_loadu_ps(a.m[row]);
        const __m128 product = _mm_add_ps(_mm_add_ps(_mm_mul_ps(_mm_shuffle_ps(a0, a0, 0x00), b0),
                                                     _mm_mul_ps(_mm_shuffle_ps(a0, a0, 0x55), b1)),
                                          _mm_mul_ps(_mm_shuffle_ps(a0, a0, 0xAA), b2));
        // Only lane 3 of a's row is kept. If a moves x by 5 and b by 1, and neither rotates, the
        // product's lane 3 holds 1 and this adds 5, giving 6.
        const __m128 translation = _mm_blend_ps(_mm_setzero_ps(), a0, 0x8);
        _mm_storeu_ps(out.m[row], _mm_add_ps(product, translation));
    }
    out.flags = a.flags | b.flags;
    return out;
}

GrMatrix GrMatrixTranslateLocal(const GrMatrix & m, const Coord3f & offset) {
    GrMatrix out = m;
    // Multiplying by a pure translation changes only the fourth column, which becomes the image of
    // the offset under m.
    GrMatrixSetTranslation(&out, GrMatrixTransformPoint(m, offset));
    return out;
}

Coord3f GrMatrixUntransformVector(const GrMatrix & m, const Coord3f & v) {
    VERIFY(!(m.flags & GR_MATRIX_NON_UNIFORM_SCALE));
    if (!m.flags) return v;
    // Multiplies by the transpose, which inverts a rotation. With a uniform scale s the result is
    // too large by s * s, the squared length of a column. For s = 2, the image (2, 0, 0) of (1, 0,
    // 0) becomes (4, 0, 0) and is then multiplied by 1/4.
    const Coord3f rotated = {MathDot3(GetColumn(m, 0), v), MathDot3(GetColumn(m, 1), v),
                             MathDot3(GetColumn(m, 2), v)};
    return m.flags & GR_MATRIX_SCALE ? rotated * (1 / MathLengthSq3(GetColumn(m, 0))) : rotated;
}

Coord3f GrMatrixUntransformPoint(const GrMatrix & m, const Coord3f & p) {
    return GrMatrixUntransformVector(m, p - GrMatrixGetTranslation(m));
}

GrMatrix GrMatrixInvert(const GrMatrix & m) {
    static constexpr f32 MIN_DETERMINANT = 1e-8f;
    // Inverts by cofactors: these cross products, divided by the determinant, are the columns of
    // the inverse, hence the transposed reads below.
    const Coord3f cofactors[3] = {MathVecCross(GetRow(m, 1), GetRow(m, 2)),
                                  MathVecCross(GetRow(m, 2), GetRow(m, 0)),
                                  MathVecCross(GetRow(m, 0), GetRow(m, 1))};
    const f32 determinant = MathDot3(GetRow(m, 0), cofactors[0]);
    GrMatrix out = {{}, m.flags};
    // The negated comparison also rejects NaN. The limit applies to volume, so a uniform scale of
    // 0.002 (determinant 8e-9) already gives the zero matrix. The flags are still those of m.
    if (!(determinant > MIN_DETERMINANT)) return out;
    const f32 scale = 1 / determinant;
    SetRow(&out, 0, Coord3f{cofactors[0].x, cofactors[1].x, cofactors[2].x} * scale);
    SetRow(&out, 1, Coord3f{cofactors[0].y, cofactors[1].y, cofactors[2].y} * scale);
    SetRow(&out, 2, Coord3f{cofactors[0].z, cofactors[1].z, cofactors[2].z} * scale);
    // Needs the finished rows: the inverse moves by the original translation, transformed by the
    // inverse and negated.
    GrMatrixSetTranslation(&out, -GrMatrixTransformVector(out, GrMatrixGetTranslation(m)));
    return out;
}

GrMatrix GrMatrixInvertUniform(const GrMatrix & m) {
    VERIFY(!(m.flags & (GR_MATRIX_NON_UNIFORM_SCALE | GR_MATRIX_SHEAR)));
    // The inverse is the transpose divided by the squared scale. For a scale of 2, an entry of 2
    // becomes 2 * 1/4 = 0.5.
    const f32 scale = 1 / MathLengthSq3(GetRow(m, 0));
    GrMatrix out = {{}, m.flags};
    for (u32 row = 0; row < 3; ++row) SetRow(&out, row, GetColumn(m, row) * scale);
    GrMatrixSetTranslation(&out, -GrMatrixTransformVector(out, GrMatrixGetTranslation(m)));
    return out;
}

f32 GrMatrixMaxScale(const GrMatrix & m) {
    if (!(m.flags & GR_MATRIX_SCALE)) return 1;
    // Under a uniform scale the rows are equally long, so the first one suffices.
    f32 maxLengthSq = MathLengthSq3(GetRow(m, 0));
    if (m.flags & GR_MATRIX_NON_UNIFORM_SCALE)
        maxLengthSq =
            std::fmax(maxLengthSq, std::fmax(MathLengthSq3(GetRow(m, 1)), MathLengthSq3(GetRow(m, 2))));
    return MathFastSqrt(maxLengthSq);
}

void GrMatrixStrip(GrMatrix * m, u32 components) {
    if (components & GR_STRIP_TRANSLATION) GrMatrixSetTranslation(m, {});
    if (components & GR_STRIP_ROTATION) {
        for (u32 row = 0; row < 3; ++row) {
            // The length has to be read before the row is cleared. It stays on the diagonal as the
            // scale, unless the scale is stripped too.
            const f32 length = components & GR_STRIP_SCALE ? 1 : MathFastSqrt(MathLengthSq3(GetRow(*m, row)));
            SetRow(m, row, {});
            m->m[row][row] = length;
        }
        m->flags &= ~GR_MATRIX_ROTATION;
    } else if (components & GR_STRIP_SCALE) {
        // Normalizing each row removes its scale but keeps its direction.
        for (u32 row = 0; row < 3; ++row)
            SetRow(m, row, GetRow(*m, row) * MathFastRecipSqrt(MathLengthSq3(GetRow(*m, row))));
    }
    if (components & GR_STRIP_SCALE) m->flags &= ~(GR_MATRIX_SCALE | GR_MATRIX_NON_UNIFORM_SCALE);
}

static bool Differ(f32 a, f32 b) { return std::fabs(a - b) > SCALE_TOLERANCE; }

GrMatrix GrMatrixFromRows(const f32 (&rows)[3][4]) {
    GrMatrix out = {};
    // `rows` is a reference to an array, so sizeof covers all twelve values.
    __builtin_memcpy(out.m, rows, sizeof(rows));
    if (rows[0][1] || rows[0][2] || rows[1][0] || rows[1][2] || rows[2][0] || rows[2][1])
        out.flags = GR_MATRIX_ROTATION;
    const f32 xLengthSq = MathLengthSq3(GetRow(out, 0));
    const f32 yLengthSq = MathLengthSq3(GetRow(out, 1));
    const f32 zLengthSq = MathLengthSq3(GetRow(out, 2));
    if (Differ(xLengthSq, 1) || Differ(yLengthSq, 1) || Differ(zLengthSq, 1)) {
        out.flags |= GR_MATRIX_SCALE;
        if (Differ(xLengthSq, yLengthSq) || Differ(xLengthSq, zLengthSq))
            out.flags |= GR_MATRIX_NON_UNIFORM_SCALE;
    }
    return out;
}

GrMatrix GrMatrixFromTexAxes(const Coord3f & u, const Coord3f & v) {
    // The third component of each axis is an offset and goes into the translation column; z passes
    // through unchanged.
    GrMatrix out = {{{u.x, u.y, 0, u.z}, {v.x, v.y, 0, v.z}, {0, 0, 1, 0}}, 0};
    if (u.y || v.x) out.flags = GR_MATRIX_ROTATION;
    const f32 uLengthSq = u.x * u.x + u.y * u.y;
    const f32 vLengthSq = v.x * v.x + v.y * v.y;
    if (Differ(uLengthSq, 1) || Differ(vLengthSq, 1)) {
        out.flags |= GR_MATRIX_SCALE;
        // Uniform refers to u and v alone: if both have length 2, only GR_MATRIX_SCALE is set.
        if (Differ(uLengthSq, vLengthSq)) out.flags |= GR_MATRIX_NON_UNIFORM_SCALE;
    }
    return out;
}

GrMatrix GrMatrixRayFrame(const Coord3f & origin, const Coord3f & direction, const Coord3f & up) {
    // `up` must not be parallel to the direction, or the cross product is zero. Looking along +z
    // with +y up gives x = (1, 0, 0) and y = (0, 1, 0).
    const Coord3f x = MathNormalizeCopy(MathVecCross(up, direction));
    const Coord3f y = MathNormalizeCopy(MathVecCross(direction, x));
    GrMatrix out = {{}, GR_MATRIX_ROTATION};
    SetRow(&out, 0, x);
    SetRow(&out, 1, y);
    // The direction is stored as passed, so it must have unit length for z to be a distance.
    SetRow(&out, 2, direction);
    GrMatrixSetTranslation(&out, GrMatrixTransformVector(out, -origin));
    return out;
}
