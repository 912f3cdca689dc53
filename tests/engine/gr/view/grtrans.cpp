/*
 * Checks the transform stacks against a slow model in double precision, and the projection and
 * culling that depend on them against single points. The stacks are shared state: each call names
 * a stack and changes its current matrix, so tests reset the stacks they use with
 * GrTransformIdentity() before or after a scene. The random tests set up a camera with
 * SetRandomCamera() and repeat the arithmetic of a device in Project(), with the matrices that the
 * driver interface returns for the current state. The remaining tests use small fixed scenes with
 * results that can be worked out by hand.
 */
#include "engine/gr/view/grtrans.h"
#include "engine/gr/view/grtransstate.h"
#include "testlib/fakeddi.h"
#include <cmath>

class GrTransformTest : public ::testing::Test {
protected:
    ~GrTransformTest() override { HandleClose(m_device); }

private:
    // Declared before the device, so it already exists when the device is created. The destructor
    // body closes the device while this member is still alive.
    FakeDdi m_ddi;
    HGrDevice m_device = GrDeviceCreate(GR_INTERFACE_DX9);  // frees the transform states
};

// Reference implementation in double precision.
struct Matrix64 {
    // Rows first, for column vectors: a translation is in m[0][3], m[1][3] and m[2][3]. GrMatrix
    // has only the upper three rows, and the conversion below takes the fourth from the identity.
    f64 m[4][4];
    static Matrix64 Identity() { return Matrix64({{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}); }
    explicit Matrix64(const f64 (&values)[4][4]) { std::memcpy(m, values, sizeof(m)); }
    explicit Matrix64(const GrMatrix & source) : Matrix64(Identity().m) {
        for (u32 i = 0; i < 12; ++i) m[i / 4][i % 4] = source.m[i / 4][i % 4];
    }
    Matrix64 operator*(const Matrix64 & b) const {
        Matrix64 out({});
        // One loop over all 64 products: i / 16 is the row, i / 4 % 4 the column and i % 4 the
        // index summed over. For i = 27 these are 1, 2 and 3, so m[1][3] * b.m[3][2] is added to
        // out.m[1][2].
        for (u32 i = 0; i < 64; ++i) out.m[i / 16][i / 4 % 4] += m[i / 16][i % 4] * b.m[i % 4][i / 4 % 4];
        return out;
    }
};

// Returns the largest difference of two elements, divided by the largest element of a, but at
// least by 1. Small matrices are thus compared absolutely and large ones relatively: 2000 against
// 2001 gives 0.0005. The reference belongs in a, because only a sets the scale.
static f64 CalcDistance(const Matrix64 & a, const Matrix64 & b) {
    f64 largest = 0;
    f64 scale = 1;
    for (u32 i = 0; i < 16; ++i) {
        largest = std::max(largest, std::fabs(a.m[i / 4][i % 4] - b.m[i / 4][i % 4]));
        scale = std::max(scale, std::fabs(a.m[i / 4][i % 4]));
    }
    return largest / scale;
}

// Whether the matrix is too close to a singular one to be inverted in single precision.
static bool IsNearlyFlat(const Matrix64 & a) {
    constexpr f64 SMALLEST_VOLUME = 0.003;  // determinant, relative to the longest row cubed
    const auto & m = a.m;
    f64 volume = 0, longest = 0;
    for (u32 i = 0; i < 3; ++i) {
        const u32 j = (i + 1) % 3, k = (i + 2) % 3;
        // Determinant of the upper left 3x3 part. As j and k follow i in a cycle (0 1 2, 1 2 0, 2
        // 0 1), all three terms are added and no sign has to alternate.
        volume += m[0][i] * (m[1][j] * m[2][k] - m[1][k] * m[2][j]);
        longest = std::max(longest, std::hypot(m[i][0], m[i][1], m[i][2]));
    }
    // Cubing the length makes the test independent of size. A diagonal of 1, 1, 0.002 has the
    // volume 0.002, below 0.003, and is flat. Ten times as large, it has the volume 2, below 3,
    // and still is.
    return std::fabs(volume) < SMALLEST_VOLUME * longest * longest * longest;
}

static Coord3f MakeRandomVector(TestRandom & random, f32 size) {
    return {(random.Unit() * 2 - 1) * size, (random.Unit() * 2 - 1) * size, (random.Unit() * 2 - 1) * size};
}
static Coord3f MakeRandomUnit(TestRandom & random) {
    for (;;) {
        const Coord3f v = MakeRandomVector(random, 1);
        // Short vectors are drawn again, since normalizing them would magnify their rounding
        // errors.
        if (MathLengthSq3(v) > 0.1f) return MathNormalizeCopy(v);
    }
}

// The axis must have length 1. With the z axis and 90 degrees, c is 0 and s is 1, so the first two
// rows are (0, 1, 0) and (-1, 0, 0), and the point (1, 0, 0) goes to (0, -1, 0).
static Matrix64 MakeRotation(const Coord3f & a, f64 angle) {
    const f64 c = std::cos(angle), s = std::sin(angle), k = 1 - c;
    return Matrix64({{c + k * a.x * a.x, k * a.x * a.y + s * a.z, k * a.x * a.z - s * a.y, 0},
                     {k * a.x * a.y - s * a.z, c + k * a.y * a.y, k * a.y * a.z + s * a.x, 0},
                     {k * a.x * a.z + s * a.y, k * a.y * a.z - s * a.x, c + k * a.z * a.z, 0},
                     {0, 0, 0, 1}});
}

// Compares random operations on all stacks with a vector of matrices. Also checks the camera's inverse after each
// one.
TEST_F(GrTransformTest, StackOperationsMatchReference) {
    TestRandom random;
    for (const GrTransform transform : {GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW, GR_TRANSFORM_MODEL,
                                        GR_TRANSFORM_TEXTURE, GR_TRANSFORM_TEXTURE2}) {
        std::vector<std::vector<Matrix64>> levels = {
            {Matrix64::
                 Identity()}};  // a vector per push; the last matrix of the last vector is the current one
        const bool scales = transform != GR_TRANSFORM_VIEW;
        for (u32 step = 0; step < 20000; ++step) {
            // Refers to an element inside levels, so it must not be used once an operation has
            // added or removed a level. The checks after the switch therefore go through
            // levels.back().back() again.
            Matrix64 & current = levels.back().back();
            u32 operation = random.Below(12);
            if (GrTransformGetMatrix(transform).flags & GR_MATRIX_SCALE && random.OneIn(8)) operation = 4;
            if (step % 40 == 39 || IsNearlyFlat(current)) operation = 4;  // avoids a stack overflow
            switch (operation) {
            case 0:
                // At most 20 levels are pushed, fewer than the 29 that fit according to
                // StackOverflowIsReported.
                if (levels.size() > 20) break;
                GrTransformPush(transform);
                levels.push_back({current});
                break;
            case 1:
                if (levels.size() < 3) break;
                GrTransformPop(transform, 2);
                levels.resize(levels.size() - 2);
                break;
            case 2: {
                const Coord3f v = MakeRandomVector(random, 10);
                GrTransformTranslate(transform, v);
                // New operations are multiplied from the right, so they apply to a point before
                // those already in the matrix. The reference has to keep this order for each
                // operation that multiplies.
                current = current * Matrix64({{1, 0, 0, v.x}, {0, 1, 0, v.y}, {0, 0, 1, v.z}, {0, 0, 0, 1}});
                break;
            }
            case 3: {
                const Coord3f axis = MakeRandomUnit(random);
                const f32 angle = random.Unit() * 6;
                GrTransformRotate(transform, angle, axis);
                current = current * MakeRotation(axis, angle);
                break;
            }
            case 4:
                while (levels.size() > 1) {
                    GrTransformPop(transform);
                    levels.pop_back();
                }
                GrTransformIdentity(transform);
                levels = {{Matrix64::Identity()}};
                break;
            case 5: {
                if (!scales) break;
                Coord3f s = {0.5f + random.Unit(), 0.5f + random.Unit(), 0.5f + random.Unit()};
                // Factors this close count as one uniform scale in the library. Without the same
                // step here, the reference would keep differences of up to about 0.01, more than
                // the tolerance of 1e-3.
                if (std::hypot(s.x - s.y, s.y - s.z) < 0.011f)
                    s = {s.x, s.x, s.x};  // treated as a uniform scale
                const Coord3f v = random.OneIn(2) ? MakeRandomVector(random, 3) : Coord3f{};
                if (v == Coord3f{})
                    GrTransformScale(transform, s);
                else
                    GrTransformScaleTranslate(transform, s, v);
                current =
                    current * Matrix64({{s.x, 0, 0, v.x}, {0, s.y, 0, v.y}, {0, 0, s.z, v.z}, {0, 0, 0, 1}});
                break;
            }
            case 6: {
                const Coord3f eye = MakeRandomVector(random, 5);
                const Coord3f up = MakeRandomUnit(random);
                const Coord3f target = eye + MakeRandomUnit(random) * 3;
                // The target is 3 away, so 2.8 means an angle of about 21 degrees between up and
                // the line of sight. Closer than that, the cross product gets short and the side
                // vector inexact.
                if (std::fabs(MathDot3(up, target - eye)) > 2.8f) break;
                GrTransformLookAt(transform, eye, target, up);
                // The rows are side, up and forward, and the last column moves the eye to the
                // origin. With up (0, 1, 0) and forward (0, 0, 1) the side is (1, 0, 0), so the
                // view looks along positive z.
                const Coord3f f = MathNormalizeCopy(target - eye), s = MathNormalizeCopy(MathVecCross(up, f));
                const Coord3f u = MathVecCross(f, s);
                current = current * Matrix64({{s.x, s.y, s.z, -MathDot3(s, eye)},
                                              {u.x, u.y, u.z, -MathDot3(u, eye)},
                                              {f.x, f.y, f.z, -MathDot3(f, eye)},
                                              {0, 0, 0, 1}});
                break;
            }
            case 7:
                if (levels.size() < 2) break;
                GrTransformPopPush(transform);
                levels.back() = {levels[levels.size() - 2].back()};
                break;
            case 8: {
                if (levels.size() < 2 || step % 3) break;
                // The current matrix K is P * X since the push; the new one is the inverse of X, so K times it is P.
                const Matrix64 previous = current;
                GrTransformPopInverse(transform);
                levels.pop_back();
                // The reference has no inversion of its own, so the result is checked by
                // multiplying it back and then taken over as the reference for the next steps.
                const Matrix64 inverse(GrTransformGetMatrix(transform));
                ASSERT_LT(CalcDistance(levels.back().back(), previous * inverse), 1e-3) << "at " << step;
                levels.back().back() = inverse;
                break;
            }
            case 9: {
                Matrix64 factor = MakeRotation(MakeRandomUnit(random), random.Unit() * 6);
                f32 rows[3][4];
                for (u32 i = 0; i < 3; ++i) factor.m[i][3] = random.Unit() * 8 - 4;
                for (u32 i = 0; i < 12; ++i) rows[i / 4][i % 4] = static_cast<f32>(factor.m[i / 4][i % 4]);
                GrTransformMultiply(transform, rows);
                current = current * factor;
                break;
            }
            case 10: {  // doubles the width, halves the height, and moves (by the depth after a perspective)
                if (!scales) break;
                const f64 x = random.Unit(), y = random.Unit();
                const bool projective = random.OneIn(2);
                GrTransformMapRectToRect(transform, {0, 0, 1, 2}, {0, 0, 2, 1},
                                         {static_cast<f32>(x), static_cast<f32>(y)}, {1, 1}, projective);
                Matrix64 factor({{2, 0, 0, 0}, {0, 0.5, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}});
                // Column 3 is multiplied by 1 and column 2 by the depth of the point. With x =
                // 0.25 the shift is 0.75 everywhere in the first case, but 1.5 at depth 2 in the
                // projective one.
                factor.m[0][projective ? 2 : 3] = x + 0.5;
                factor.m[1][projective ? 2 : 3] = y - 0.5;
                current = current * factor;
                break;
            }
            case 11:
                GrTransformStrip(transform, GR_STRIP_TRANSLATION);
                for (u32 i = 0; i < 3; ++i) current.m[i][3] = 0;
                break;
            }
            ASSERT_LT(CalcDistance(levels.back().back(), Matrix64(GrTransformGetMatrix(transform))), 1e-3)
                << transform << " operation " << operation << " at " << step;
            if (transform == GR_TRANSFORM_CAMERA) {
                const Coord3f p = MakeRandomVector(random, 1);
                Coord3f back = p;
                GrTransformPoints(transform, GR_FORWARD, 1, &back);
                GrTransformPoints(transform, GR_INVERSE, 1, &back);
                ASSERT_LT(MathLengthSq3(back - p), 1e-4f) << operation << " at " << step;
            }
        }
        // Removes all remaining pushes with one call, so that the stack is left as it was found.
        if (levels.size() > 1) GrTransformPop(transform, static_cast<u32>(levels.size()) - 1);
        GrTransformIdentity(transform);
    }
}

// A transform with scale 2, a rotation by 90 degrees and a translation, after each kind of strip.
TEST_F(GrTransformTest, StripRemovesPartsOfTheTransform) {
    // With the matrix loaded below, the point (1, 0, 0) goes to (0 + 10, 2, 0). Without the
    // rotation it is 2 + 10 = 12 along x, and without the scale (10, 1, 0). Vectors ignore the
    // translation, so their results lack the 10.
    static constexpr struct {
        u32 what;
        Coord3f point, vector;  // results for (1, 0, 0)
    } CASES[] = {
        {0, {10, 2, 0}, {0, 2, 0}},
        {GR_STRIP_ROTATION, {12, 0, 0}, {2, 0, 0}},
        {GR_STRIP_SCALE, {10, 1, 0}, {0, 1, 0}},
        {GR_STRIP_ROTATION | GR_STRIP_SCALE, {11, 0, 0}, {1, 0, 0}},
        {GR_STRIP_ROTATION | GR_STRIP_TRANSLATION, {2, 0, 0}, {2, 0, 0}},
    };
    static constexpr Coord3f X_AXIS = {1, 0, 0};
    for (const auto & each : CASES) {
        GrTransformLoad(GR_TRANSFORM_MODEL, GrMatrixFromRows({{0, -2, 0, 10}, {2, 0, 0, 0}, {0, 0, 2, 0}}));
        GrTransformStrip(GR_TRANSFORM_MODEL, each.what);
        Coord3f point = X_AXIS, vector = X_AXIS;
        // Forward comes first and the inverse is applied to its result, so the second pass must
        // lead back to the x axis.
        for (const auto direction : {GR_FORWARD, GR_INVERSE}) {
            const bool back = direction == GR_INVERSE;
            GrTransformPoints(GR_TRANSFORM_MODEL, direction, 1, &point);
            GrTransformVectors(GR_TRANSFORM_MODEL, direction, 1, &vector);
            EXPECT_LT(MathLengthSq3(point - (back ? X_AXIS : each.point)), 1e-3f) << each.what << back;
            EXPECT_LT(MathLengthSq3(vector - (back ? X_AXIS : each.vector)), 1e-3f) << each.what << back;
        }
    }
    GrTransformIdentity(GR_TRANSFORM_MODEL);
}

TEST_F(GrTransformTest, StackOverflowIsReported) {
    // Translations take up no room: after 95 of them, 94 rotations still fit, even though an angle
    // of 0 changes nothing. The next rotation is refused, and the matrix keeps the 95 steps along
    // x.
    for (u32 i = 0; i < 95; ++i)
        GrTransformTranslate(GR_TRANSFORM_MODEL, {1, 0, 0});  // changes the matrix in place
    for (u32 i = 0; i < 94; ++i) GrTransformRotate(GR_TRANSFORM_MODEL, 0, {0, 0, 1});
    EXPECT_VERIFY(GrTransformRotate(GR_TRANSFORM_MODEL, 1, {0, 0, 1}));
    EXPECT_EQ(GrTransformGetMatrix(GR_TRANSFORM_MODEL).m[0][3], 95.0f);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    // 29 pushes fit after the reset. The refused one adds no level, so exactly 29 pops lead back
    // to the bottom, and one more is an error.
    for (u32 i = 0; i < 29; ++i) GrTransformPush(GR_TRANSFORM_MODEL);
    EXPECT_VERIFY(GrTransformPush(GR_TRANSFORM_MODEL));
    GrTransformPop(GR_TRANSFORM_MODEL, 29);
    EXPECT_VERIFY(GrTransformPop(GR_TRANSFORM_MODEL));
    EXPECT_VERIFY(GrTransformIdentity(GR_TRANSFORMS));
}

// Sets a random camera: perspective or orthographic, centred or not. Returns its far distance.
static f32 SetRandomCamera(TestRandom & random) {
    const f32 depth = 100 + random.Unit() * 5000;
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    const f32 x = (random.Unit() - 0.5f) * depth, y = (random.Unit() - 0.5f) * depth;
    const Rect2f rect = {x - depth * 0.6f, y - depth * 0.4f, x + depth * 0.6f, y + depth * 0.4f};
    switch (random.Below(3)) {
    case 0:
        GrTransformPerspective(GR_TRANSFORM_CAMERA, 0.5f + random.Unit(), depth, 1.6f,
                               GR_PERSPECTIVE_DIAGONAL);
        break;
    case 1: GrTransformMapRect(GR_TRANSFORM_CAMERA, rect, depth); break;
    case 2: GrTransformOrtho(GR_TRANSFORM_CAMERA, rect, depth); break;
    }
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    const Coord3f eye = MakeRandomVector(random, 1000);
    Coord3f up = MakeRandomUnit(random), forward = MakeRandomUnit(random);
    while (std::fabs(MathDot3(up, forward)) > 0.9f) forward = MakeRandomUnit(random);
    GrTransformLookAt(GR_TRANSFORM_VIEW, eye, eye + forward * 10, up);
    return depth;
}

static Coord3f Project(const Coord3f & p) {  // like the device: x and y are -1 to 1, z is 0 to 1
    GrMatrix4x4 view, projection;
    Coord3f eye;
    DdiGetViewProjection(GrTransformCurrentState()->Id(), &view, &projection, &eye);
    f64 point[4] = {p.x, p.y, p.z, 1};
    for (const GrMatrix4x4 * m : {&view, &projection}) {
        f64 next[4] = {};
        // Multiplies a row vector by the matrix, so the translation is expected in the last row
        // here, unlike in Matrix64. Each result is copied back to point, as the projection needs
        // the output of the view.
        for (u32 i = 0; i < 16; ++i) next[i % 4] += point[i / 4] * m->m[i / 4][i % 4];
        std::copy(next, next + 4, point);
    }
    return {static_cast<f32>(point[0] / point[3]), static_cast<f32>(point[1] / point[3]),
            static_cast<f32>(point[2] / point[3])};
}

// Converts random view positions to the world, and projects them back like the device.
TEST_F(GrTransformTest, ViewToWorldInvertsProjection) {
    // At the largest distance of the eye, floats have a resolution of 1/8000, and rounding errors add up. The visible
    // part of the near plane may be only 0.01 wide.
    constexpr f32 ROUNDING = 5e-4f, RELATIVE_ERROR = 1e-5f;
    TestRandom random;
    for (u32 i = 0; i < 3000; ++i) {
        const f32 depth = SetRandomCamera(random);
        const bool isOrtho = GrTransformGetMatrix(GR_TRANSFORM_CAMERA).flags & GR_MATRIX_ORTHOGRAPHIC;
        const Coord2f extent = GrTransformViewExtent();
        const f32 x = random.Unit() * 2 - 1, y = random.Unit() * 2 - 1;
        for (const GrViewPlane plane : {GR_NEAR_PLANE, GR_FAR_PLANE}) {
            const Coord3f back = Project(GrTransformViewToWorldPoint(x, y, plane));
            // Rounding happens in world units, while x and y run from -1 to 1. Dividing by the
            // visible size at the plane converts the error: a size of 0.01 allows 5e-4 / 0.01 =
            // 0.05. An orthographic view has the same size at both planes, so depth is used for
            // both.
            const f32 distance = plane == GR_FAR_PLANE || isOrtho ? depth : depth * GR_NEAR_DEPTH;
            ASSERT_NEAR(back.x, x, ROUNDING / (extent.x * distance) + RELATIVE_ERROR) << i << plane;
            ASSERT_NEAR(back.y, y, ROUNDING / (extent.y * distance) + RELATIVE_ERROR) << i << plane;
            if (plane == GR_FAR_PLANE) ASSERT_NEAR(back.z, 1, 1e-3f);
        }
        if (isOrtho) continue;
        // The same with the functions for game code: along the ray from the eye, to eye space, and to the view.
        const Coord3f world = GrTransformCurrentState()->Eye() + GrTransformViewToWorld(x, y) * 50;
        Coord3f p = world;
        GrTransformPoints(GR_TRANSFORM_VIEW, GR_FORWARD, 1, &p);
        GrFloat4 projected = {{p.x, p.y, p.z, 1}};
        GrTransformProjectPoints(1, &projected);
        ASSERT_NEAR(projected.v[0] / projected.v[3], x, 1e-3f);
        ASSERT_NEAR(projected.v[1] / projected.v[3], y, 1e-3f);
        GrTransformIdentity(GR_TRANSFORM_TEXTURE);
        // The point is in eye space since the call with GR_TRANSFORM_VIEW, so the inverse of the
        // view has to bring it back to where it started.
        GrTransformMultiplyInverseView(GR_TRANSFORM_TEXTURE);
        GrTransformPoints(GR_TRANSFORM_TEXTURE, GR_FORWARD, 1, &p);
        ASSERT_LT(MathLengthSq3(p - world), 1e-4f);
    }
}

static bool IsInside(const Coord3f & projected) {
    return std::fabs(projected.x) < 1 && std::fabs(projected.y) < 1 && projected.z > 0 && projected.z < 1;
}

// Neither bounds that contain a visible point nor the grid cell below it may be culled.
TEST_F(GrTransformTest, CullingKeepsVisibleObjects) {
    TestRandom random;
    u32 visible = 0, culled = 0;
    for (u32 i = 0; i < 400; ++i) {
        const f32 depth = SetRandomCamera(random);
        static constexpr i32 ROWS = 400;
        const Coord2f step = {20 + random.Unit() * 100, 20 + random.Unit() * 100};
        GrCullSpan rows[ROWS];
        i32 bounds[4];
        GrCullGrid(step, {-ROWS / 2, ROWS / 2}, rows, &bounds);
        for (u32 sample = 0; sample < 40; ++sample) {
            const Coord3f center =
                GrTransformViewToWorldPoint(random.Unit() * 2.5f - 1.25f, random.Unit() * 2.5f - 1.25f,
                                            random.OneIn(2) ? GR_FAR_PLANE : GR_NEAR_PLANE) +
                MakeRandomVector(random, depth * 0.3f);
            const Coord3f extent = {random.Unit() * 200, random.Unit() * 200, random.Unit() * 200};
            const GrBound bound = GrBoundFromBox(center - extent, center + extent);
            f32 near;
            const bool isVisible = GrBoundCull(bound, GrTransformCurrentState()->Frustum(), &near);
            culled += !isVisible;
            // Each random point of the box that projects into the view proves that the box is
            // visible. The reverse is not checked: a box that is kept without a visible point is
            // no error here.
            for (u32 j = 0; j < 20; ++j) {
                const Coord3f offset = MakeRandomVector(random, 1);
                const Coord3f p =
                    center + Coord3f{offset.x * extent.x, offset.y * extent.y, offset.z * extent.z};
                if (!IsInside(Project(p))) continue;
                ++visible;
                ASSERT_TRUE(isVisible) << i << ' ' << sample;
                // Rounds down also below zero: with a step of 20, y = -5 belongs to row -1,
                // whereas a plain cast would give row 0.
                const i32 row = static_cast<i32>(std::floor(p.y / step.y)),
                          column = static_cast<i32>(std::floor(p.x / step.x));
                ASSERT_TRUE(row >= bounds[1] && row < bounds[3] && column >= bounds[0] && column < bounds[2]);
                // The spans cover only rows -200 to 199, stored from index 0. The bounds are
                // checked before this line, so they must also hold for rows outside that range.
                if (row < -ROWS / 2 || row >= ROWS / 2) continue;
                const GrCullSpan & span = rows[row + ROWS / 2];
                ASSERT_TRUE(column >= span.start && column < span.end)
                    << i << " row " << row << " column " << column << " span " << span.start << ' '
                    << span.end;
            }
        }
    }
    // Makes sure the checks above were reached often enough, out of 320000 points and 16000 boxes.
    // Otherwise the test would also pass with cameras that see nothing, or if nothing were ever
    // culled.
    EXPECT_GT(visible, 10000u);
    EXPECT_GT(culled, 4000u);
}

// A horizontal camera at (7, 5) looks along y, with a field of view of 90 degrees. The visible area is a triangle.
TEST_F(GrTransformTest, GridCullingReturnsExactSpans) {
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformMapRect(GR_TRANSFORM_CAMERA, {-31, -10, 31, 10}, 31);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, {7, 5, 0}, {7, 6, 0}, {0, 0, 1});
    std::vector<GrCullSpan> rows(6);
    i32 bounds[4];
    // At a given y, the triangle reaches from 7 - (y - 5) to 7 + (y - 5), and it ends at y = 5 +
    // 31 = 36. Row 0 ends at y = 10, where x is 2 to 12, so columns 0 and 1 give {0, 2}. Row 3 is
    // cut off at 36, where x is -24 to 38, which gives {-3, 4}. Rows -1 and 4 are outside, and
    // their spans are empty.
    GrCullGrid({10, 10}, {-1, 5}, rows.data(), &bounds);
    EXPECT_EQ(rows, (std::vector<GrCullSpan>{{0, 0}, {0, 2}, {-1, 3}, {-2, 4}, {-3, 4}, {0, 0}}));
    EXPECT_EQ(std::vector<i32>(bounds, bounds + 4), (std::vector<i32>{-3, 0, 4, 4}));

    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformPerspective(GR_TRANSFORM_CAMERA, 1, 100, 0,
                           GR_PERSPECTIVE_HORIZONTAL);  // a window without width
    EXPECT_VERIFY(GrCullGrid({10, 10}, {-1, 5}, rows.data(), &bounds));
    // The spans of the first call are still in rows before the second one, so a refused call must
    // also clear them.
    EXPECT_EQ(rows, std::vector<GrCullSpan>(6));
}

TEST_F(GrTransformTest, OccludersCullHiddenObjects) {
    GrTransformPerspective(GR_TRANSFORM_CAMERA, 1, 1000, 1, GR_PERSPECTIVE_VERTICAL);
    GrTransformLookAt(GR_TRANSFORM_VIEW, {0, 0, 0}, {0, 0, 1}, {0, 1, 0});
    const Coord3f quads[2][4] = {
        {{-10, -10, 20}, {10, -10, 20}, {10, 10, 20}, {-10, 10, 20}},
        {{-10, 10, 500}, {10, 10, 500}, {10, -10, 500}, {-10, -10, 500}}};  // opposite winding
    GrTransformSetOccluders(2, quads);
    const auto isVisible = [](const Coord3f & center) {
        f32 depth;
        return GrBoundCull(GrBoundFromBox(center - Coord3f{1, 1, 1}, center + Coord3f{1, 1, 1}),
                           GrTransformCurrentState()->Frustum(), &depth);
    };
    EXPECT_TRUE(isVisible({0, 0, 10}));
    // Behind the first quad, the hidden area grows with the distance: at depth 29 it reaches to x
    // = 10 * 29 / 20 = 14.5. A box from -1 to 1 is covered, but the one below, from 14 to 16,
    // sticks out and must be kept.
    EXPECT_FALSE(isVisible({0, 0, 30}));
    EXPECT_TRUE(isVisible({15, 0, 30}));  // only partly hidden
    EXPECT_FALSE(isVisible({0, 0, 600}));
    GrTransformSetOccluders(0, nullptr);
    EXPECT_TRUE(isVisible({0, 0, 30}));
}

// A state exists while it is referenced. Afterwards it is reused, with the same id.
TEST_F(GrTransformTest, TransformStatesAreSharedAndReused) {
    GrRef<GrTransformState> held(GrTransformCurrentState());
    GrTransformPush(GR_TRANSFORM_MODEL);
    EXPECT_EQ(GrTransformCurrentState(), held.Get());
    GrTransformPush(GR_TRANSFORM_VIEW);
    GrTransformState * other = GrTransformCurrentState();
    EXPECT_NE(other, held.Get());
    EXPECT_EQ(IdMgrCountLive(DDI_ID_TRANSFORM_STATE), 2u);
    const u32 id = other->Id();
    // Nothing refers to the second state after this pop, so it is reused for the view that is
    // current again: same object, same id. The first state is still held and is not touched.
    GrTransformPop(GR_TRANSFORM_VIEW);
    EXPECT_EQ(GrTransformCurrentState(), other);
    EXPECT_EQ(other->Id(), id);
    // A state that is still referenced is not a spare one, so this has to come before the flush
    // for the count to reach 0.
    held.Clear();
    GrTransformPop(GR_TRANSFORM_MODEL);
    GrTransformFlushSpares();
    EXPECT_EQ(IdMgrCountLive(DDI_ID_TRANSFORM_STATE), 0u);
}

TEST_F(GrTransformTest, EquivalentFieldsOfViewMatch) {
    for (u32 from = 0; from < 3; ++from) {
        for (u32 to = 0; to < 3; ++to) {
            const auto a = static_cast<EGrPerspectiveType>(from), b = static_cast<EGrPerspectiveType>(to);
            // Converts the angle of 1.2 from one kind to another and back. The aspect ratio of 1.6
            // is below 16:9, so the special case for wider views, tested at the end, plays no
            // part.
            const f32 fov = GrTransformConvertFov(1.2f, 1.6f, a, b);
            EXPECT_NEAR(GrTransformConvertFov(fov, 1.6f, b, a), 1.2f, 1e-5f);
            GrMatrix cameras[2];
            for (u32 i = 0; i < 2; ++i) {  // both describe the same view
                GrTransformIdentity(GR_TRANSFORM_CAMERA);
                GrTransformPerspective(GR_TRANSFORM_CAMERA, i ? fov : 1.2f, 100, 1.6f, i ? b : a);
                cameras[i] = GrTransformGetMatrix(GR_TRANSFORM_CAMERA);
            }
            EXPECT_LT(CalcDistance(Matrix64(cameras[0]), Matrix64(cameras[1])), 1e-5);
        }
    }
    // Views wider than 16:9 have the same height as one of 16:9.
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    // With an aspect ratio of 2 the view only gets wider: its height equals that of the 16:9 view
    // below, and its width is twice that height.
    GrTransformPerspective(GR_TRANSFORM_CAMERA, 1, 100, 2, GR_PERSPECTIVE_DIAGONAL);
    const Coord2f wide = GrTransformViewExtent();
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
    GrTransformPerspective(GR_TRANSFORM_CAMERA, 1, 100, 1.777778f, GR_PERSPECTIVE_DIAGONAL);
    EXPECT_NEAR(GrTransformViewExtent().y, wide.y, 1e-6f);
    EXPECT_NEAR(wide.x, wide.y * 2, 1e-6f);
    GrTransformIdentity(GR_TRANSFORM_CAMERA);
}
