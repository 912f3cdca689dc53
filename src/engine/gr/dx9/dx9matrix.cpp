#include "engine/gr/dx9/dx9matrix.h"

const f64 MIN_DETERMINANT = 1e-8;

DxMatrix DxMatrixMul(const DxMatrix & a, const DxMatrix & b) {
    DxMatrix out;
    for (u32 i = 0; i < 4; i++) {
        __m128 sum = _mm_mul_ps(_mm_set1_ps(a.m[i][0]), _mm_load_ps(b.m[0]));
        for (u32 k = 1; k < 4; k++)
            sum = _mm_add_ps(sum, _mm_mul_ps(_mm_set1_ps(a.m[i][k]), _mm_load_ps(b.m[k])));
        _mm_store_ps(out.m[i], sum);
    }
    return out;
}

// Signed determinant of the matrix without row i and column j.
static f64 Cofactor(const DxMatrix & matrix, u32 removedRow, u32 removedColumn) {
    f64 m[3][3];
    for (u32 row = 0, r = 0; row < 4; row++) {
        if (row == removedRow) continue;
        for (u32 column = 0, c = 0; column < 4; column++)
            if (column != removedColumn) m[r][c++] = matrix.m[row][column];
        r++;
    }
    const f64 determinant = m[0][0] * (m[1][1] * m[2][2] - m[1][2] * m[2][1]) -
                            m[0][1] * (m[1][0] * m[2][2] - m[1][2] * m[2][0]) +
                            m[0][2] * (m[1][0] * m[2][1] - m[1][1] * m[2][0]);
    return (removedRow + removedColumn) % 2 ? -determinant : determinant;
}

DxMatrix DxMatrixInverse(const DxMatrix & matrix) {
    DxMatrix out = {};
    f64 determinant = 0;
    for (u32 j = 0; j < 4; j++) determinant += matrix.m[0][j] * Cofactor(matrix, 0, j);
    if (!(determinant > MIN_DETERMINANT)) return out;
    for (u32 i = 0; i < 4; i++)
        for (u32 j = 0; j < 4; j++) out.m[i][j] = static_cast<f32>(Cofactor(matrix, j, i) / determinant);
    return out;
}
