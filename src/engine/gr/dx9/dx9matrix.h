// dx9matrix.h - matrices in the layout that vertex programs expect.
//
// Each row of a DxMatrix is the content of one register. These are the columns of the core's matrices, which
// transform row vectors, so products have the order for column vectors: clip = projection * view.
#pragma once
#include "engine/gr/ddi.h"
#include <smmintrin.h>

struct alignas(16) DxMatrix {
    f32 m[4][4];
};

inline DxMatrix DxMatrixFromRows(const GrMatrix4x4 & rows) {  // transposes
    __m128 a = _mm_loadu_ps(rows.m[0]), b = _mm_loadu_ps(rows.m[1]), c = _mm_loadu_ps(rows.m[2]),
           d = _mm_loadu_ps(rows.m[3]);
    _MM_TRANSPOSE4_PS(a, b, c, d);
    DxMatrix out;
    _mm_store_ps(out.m[0], a);
    _mm_store_ps(out.m[1], b);
    _mm_store_ps(out.m[2], c);
    _mm_store_ps(out.m[3], d);
    return out;
}

// Returns a * b. `rows` are the first three rows of b; the fourth one is (0, 0, 0, 1).
inline DxMatrix DxMatrixMulAffine(const DxMatrix & a, const f32 (*rows)[4]) {
    const __m128 b0 = _mm_loadu_ps(rows[0]), b1 = _mm_loadu_ps(rows[1]), b2 = _mm_loadu_ps(rows[2]);
    const __m128 b3 = _mm_setr_ps(0, 0, 0, 1);
    DxMatrix out;
    for (u32 i = 0; i < 4; i++) {
        const __m128 row = _mm_load_ps(a.m[i]);
        const __m128 xy = _mm_add_ps(_mm_mul_ps(_mm_shuffle_ps(row, row, 0x00), b0),
                                     _mm_mul_ps(_mm_shuffle_ps(row, row, 0x55), b1));
        const __m128 zw = _mm_add_ps(_mm_mul_ps(_mm_shuffle_ps(row, row, 0xAA), b2),
                                     _mm_mul_ps(_mm_shuffle_ps(row, row, 0xFF), b3));
        _mm_store_ps(out.m[i], _mm_add_ps(xy, zw));
    }
    return out;
}

DxMatrix DxMatrixMul(const DxMatrix & a, const DxMatrix & b);
DxMatrix DxMatrixInverse(const DxMatrix & matrix);  // zero if the determinant is not positive
