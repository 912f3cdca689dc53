#include "engine/gr/view/grtrans.h"
#include "base/rtl/mem.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/view/grtransstate.h"
#include <cmath>

static constexpr u32 PUSH_COUNT = 30;
static constexpr u32 MATRIX_COUNT = 96;
static constexpr u32 CAMERA_INVERSE = GR_TRANSFORMS;  // in step with the camera's stack, slot by slot

struct GrTransformStack {
    u32 marks[PUSH_COUNT];  // the slot that each push protects, with all below it
    u32 pushIndex;
    u32 matrixIndex;
    GrMatrix matrices[MATRIX_COUNT];

    const GrMatrix & Current() const { return matrices[matrixIndex]; }
    bool IsProtected() const { return matrixIndex == marks[pushIndex]; }

    bool Append(const GrMatrix & matrix) {
        if (!VERIFY(matrixIndex + 1 < MATRIX_COUNT)) return false;
        matrices[++matrixIndex] = matrix;
        return true;
    }
    void Change(const GrMatrix & matrix) {  // in place unless a push protects it
        if (IsProtected())
            Append(matrix);
        else
            matrices[matrixIndex] = matrix;
    }
    void Load(const GrMatrix & matrix) {
        if (!VERIFY(marks[pushIndex] + 1 < MATRIX_COUNT)) return;
        matrixIndex = marks[pushIndex] + 1;
        matrices[matrixIndex] = matrix;
    }
    void Push() {
        if (!VERIFY(pushIndex + 1 < PUSH_COUNT)) return;
        marks[++pushIndex] = matrixIndex;
    }
    void Pop(u32 count) {
        if (!VERIFY(count && count <= pushIndex)) return;
        pushIndex -= count;
        matrixIndex = marks[pushIndex + 1];
    }
    void PopPush(u32 count) {
        if (!count) return Push();
        if (!VERIFY(count <= pushIndex + 1)) return;
        pushIndex += 1 - count;
        matrixIndex = marks[pushIndex];
    }
};

struct GrTransformStacks {
    GrTransformStack stack[GR_TRANSFORMS + 1];
    constexpr GrTransformStacks() : stack() {
        for (GrTransformStack & each : stack) each.matrices[0] = GR_MATRIX_IDENTITY;
    }
};
static GrTransformStacks s_stacks;
static GrTransformState * s_state;  // of the current camera and view, or null

static GrTransformStack * Stack(GrTransform transform) {
    return VERIFY(transform < GR_TRANSFORMS) ? &s_stacks.stack[transform] : nullptr;
}

static GrTransformStack & CameraInverse() { return s_stacks.stack[CAMERA_INVERSE]; }

static void DropState() {
    if (s_state) std::exchange(s_state, nullptr)->Release();
}

// Does the same to the camera's inverse, and forgets the state that no longer holds.
template <class F>
static void Change(GrTransform transform, const F & change) {
    GrTransformStack * stack = Stack(transform);
    if (!stack) return;
    change(*stack);
    if (transform == GR_TRANSFORM_CAMERA) change(CameraInverse());
    if (transform <= GR_TRANSFORM_VIEW) DropState();
}

// current := current * factor. `invert` gives the factor's inverse; only the camera asks.
template <class F>
static void Compose(GrTransform transform, const GrMatrix & factor, const F & invert) {
    GrTransformStack * stack = Stack(transform);
    if (!stack || !stack->Append(GrMatrixMultiply(stack->Current(), factor))) return;
    if (transform == GR_TRANSFORM_CAMERA) {
        GrMatrix inverse = invert();
        inverse.flags = factor.flags;
        CameraInverse().Append(GrMatrixMultiply(inverse, CameraInverse().Current()));
    }
    if (transform <= GR_TRANSFORM_VIEW) DropState();
}

static GrMatrix Rigid(const Coord3f & x, const Coord3f & y, const Coord3f & z, const Coord3f & translation) {
    return {{{x.x, x.y, x.z, translation.x}, {y.x, y.y, y.z, translation.y}, {z.x, z.y, z.z, translation.z}},
            GR_MATRIX_ROTATION};
}

static GrMatrix ScaleAndOffset(const Coord3f & scale, const Coord3f & offset, u32 flags) {
    return {{{scale.x, 0, 0, offset.x}, {0, scale.y, 0, offset.y}, {0, 0, scale.z, offset.z}}, flags};
}

void GrTransformPush(GrTransform transform) {
    Change(transform, [](GrTransformStack & stack) { stack.Push(); });
}
void GrTransformPop(GrTransform transform, u32 popCount) {
    Change(transform, [=](GrTransformStack & stack) { stack.Pop(popCount); });
}
void GrTransformPopPush(GrTransform transform, u32 popCount) {
    Change(transform, [=](GrTransformStack & stack) { stack.PopPush(popCount); });
}
void GrTransformIdentity(GrTransform transform) {
    Change(transform, [](GrTransformStack & stack) { stack.Load(GR_MATRIX_IDENTITY); });
}

void GrTransformLoad(GrTransform transform, const GrMatrix & matrix) {
    GrTransformStack * stack = VERIFY(transform != GR_TRANSFORM_CAMERA) ? Stack(transform) : nullptr;
    if (!stack) return;
    stack->Load(matrix);
    if (transform == GR_TRANSFORM_VIEW) DropState();
}

void GrTransformMultiply(GrTransform transform, const f32 (&rows)[3][4]) {
    GrMatrix factor = {{}, GR_MATRIX_ROTATION};
    MemCopy(factor.m, rows, sizeof(rows));
    Compose(transform, factor, [&] { return GrMatrixInvertUniform(factor); });
}

void GrTransformTranslate(GrTransform transform, const Coord3f & offset) {
    GrTransformStack * stack = Stack(transform);
    if (!stack) return;
    stack->Change(GrMatrixTranslateLocal(stack->Current(), offset));
    if (transform == GR_TRANSFORM_CAMERA) {
        GrMatrix inverse = CameraInverse().Current();
        GrMatrixSetTranslation(&inverse, GrMatrixGetTranslation(inverse) - offset);
        CameraInverse().Change(inverse);
    }
    if (transform <= GR_TRANSFORM_VIEW) DropState();
}

void GrTransformRotate(GrTransform transform, f32 angle, const Coord3f & axis) {
    VERIFY(std::fabs(MathLengthSq3(axis) - 1) < 0.02f);
    const f32 c = static_cast<f32>(std::cos(f64{angle}));
    const f32 s = static_cast<f32>(std::sin(f64{angle}));
    const Coord3f k = axis * (1 - c);
    const Coord3f rows[] = {{c + k.x * axis.x, k.x * axis.y + s * axis.z, k.x * axis.z - s * axis.y},
                            {k.x * axis.y - s * axis.z, c + k.y * axis.y, k.y * axis.z + s * axis.x},
                            {k.x * axis.z + s * axis.y, k.y * axis.z - s * axis.x, c + k.z * axis.z}};
    const GrMatrix factor = Rigid(rows[0], rows[1], rows[2], {});
    Compose(transform, factor, [&] {
        return Rigid({rows[0].x, rows[1].x, rows[2].x}, {rows[0].y, rows[1].y, rows[2].y},
                     {rows[0].z, rows[1].z, rows[2].z}, {});
    });
}

static void ComposeScale(GrTransform transform, const Coord3f & scale, const Coord3f & offset, u32 flags) {
    VERIFY(transform != GR_TRANSFORM_VIEW);
    if (transform == GR_TRANSFORM_CAMERA && !VERIFY(scale.x && scale.y && scale.z)) return;  // has no inverse
    Compose(transform, ScaleAndOffset(scale, offset, flags), [&] {
        const Coord3f inverse = {1 / scale.x, 1 / scale.y, 1 / scale.z};
        return ScaleAndOffset(inverse, {-offset.x * inverse.x, -offset.y * inverse.y, -offset.z * inverse.z},
                              0);
    });
}

static u32 ScaleFlags(const Coord3f & scale) {
    static constexpr f32 TOLERANCE_SQ = 0.0001f;
    const f32 xy = scale.x - scale.y;
    const f32 yz = scale.y - scale.z;
    return xy * xy + yz * yz < TOLERANCE_SQ ? GR_MATRIX_SCALE : GR_MATRIX_SCALE | GR_MATRIX_NON_UNIFORM_SCALE;
}

void GrTransformScale(GrTransform transform, const Coord3f & scale) {
    // Textures may be mirrored or squeezed to nothing.
    VERIFY(transform >= GR_TRANSFORM_TEXTURE || (scale.x > 0 && scale.y > 0 && scale.z > 0));
    ComposeScale(transform, scale, {}, ScaleFlags(scale));
}

void GrTransformScaleUniform(GrTransform transform, f32 scale) {
    static constexpr f32 LARGEST = 10000;
    VERIFY(transform == GR_TRANSFORM_TEXTURE || (scale > 0 && scale < LARGEST));
    ComposeScale(transform, {scale, scale, scale}, {}, GR_MATRIX_SCALE);
}

void GrTransformScaleTranslate(GrTransform transform, const Coord3f & scale, const Coord3f & offset) {
    VERIFY(transform == GR_TRANSFORM_TEXTURE || (scale.x > 0 && scale.y > 0 && scale.z > 0));
    ComposeScale(transform, scale, offset, ScaleFlags(scale));
}

void GrTransformLookAt(GrTransform transform, const Coord3f & eye, const Coord3f & target,
                       const Coord3f & up) {
    VERIFY(std::fabs(std::sqrt(MathLengthSq3(up)) - 1) < 0.01f);
    const Coord3f forward = MathNormalizeCopy(target - eye);
    const Coord3f side = MathNormalizeCopy(MathVecCross(up, forward));
    const Coord3f top = MathNormalizeCopy(MathVecCross(forward, side));
    const Coord3f offset = {-MathDot3(side, eye), -MathDot3(top, eye), -MathDot3(forward, eye)};
    Compose(transform, Rigid(side, top, forward, offset), [&] {
        return Rigid({side.x, top.x, forward.x}, {side.y, top.y, forward.y}, {side.z, top.z, forward.z}, eye);
    });
}

void GrTransformStrip(GrTransform transform, u32 what) {
    Change(transform, [=](GrTransformStack & stack) {
        GrMatrix matrix = stack.Current();
        GrMatrixStrip(&matrix, what);
        stack.Change(matrix);
    });
}

static GrMatrix Invert(const GrMatrix & m) {
    return m.flags & (GR_MATRIX_NON_UNIFORM_SCALE | GR_MATRIX_SHEAR) ? GrMatrixInvert(m)
                                                                     : GrMatrixInvertUniform(m);
}

void GrTransformPopInverse(GrTransform transform) {
    GrTransformStack * stack = Stack(transform);
    if (!stack || !VERIFY(stack->pushIndex)) return;
    const GrMatrix previous = stack->Current();
    if (transform == GR_TRANSFORM_CAMERA) {
        const GrMatrix inverse = CameraInverse().Current();
        stack->Pop(1);
        stack->Append(GrMatrixMultiply(inverse, stack->Current()));
        CameraInverse().Pop(1);
        CameraInverse().Append(GrMatrixMultiply(CameraInverse().Current(), previous));
    } else {
        stack->Pop(1);
        stack->Append(GrMatrixMultiply(Invert(previous), stack->Current()));
    }
    if (transform <= GR_TRANSFORM_VIEW) DropState();
}

void GrTransformMultiplyInverseView(GrTransform transform) {
    const GrMatrix view = GrTransformGetMatrix(GR_TRANSFORM_VIEW);
    Compose(transform, GrMatrixInvertUniform(view), [&] { return view; });
}

const GrMatrix & GrTransformGetMatrix(GrTransform transform) {
    const GrTransformStack * stack = Stack(transform);
    return stack ? stack->Current() : GR_MATRIX_IDENTITY;
}

// Through the matrix or, with inverse, back: the camera has a matrix for that, the others are undone.
static void Transform(GrTransform transform, bool inverse, u32 count, Coord3f * values,
                      Coord3f (*apply)(const GrMatrix &, const Coord3f &),
                      Coord3f (*undo)(const GrMatrix &, const Coord3f &)) {
    const bool isCamera = transform == GR_TRANSFORM_CAMERA;
    const GrMatrix & matrix =
        inverse && isCamera ? CameraInverse().Current() : GrTransformGetMatrix(transform);
    const auto change = inverse && !isCamera ? undo : apply;
    for (u32 i = 0; i < count; ++i) values[i] = change(matrix, values[i]);
}

void GrTransformPoints(GrTransform transform, bool inverse, u32 count, Coord3f * points) {
    Transform(transform, inverse, count, points, GrMatrixTransformPoint, GrMatrixUntransformPoint);
}

void GrTransformVectors(GrTransform transform, bool inverse, u32 count, Coord3f * vectors) {
    Transform(transform, inverse, count, vectors, GrMatrixTransformVector, GrMatrixUntransformVector);
}

// --- Projections ----------------------------------------------------------------------------------

void GrTransformMapRect(GrTransform transform, const Rect2f & r, f32 depth) {
    VERIFY(transform != GR_TRANSFORM_VIEW);
    const f32 a = 2 / (r.x1 - r.x0);
    const f32 b = 2 / (r.y1 - r.y0);
    const f32 q = 1 / depth;
    const f32 ox = -(r.x0 + r.x1) * q / (r.x1 - r.x0);
    const f32 oy = -(r.y0 + r.y1) * q / (r.y1 - r.y0);
    const u32 shear = ox || oy ? GR_MATRIX_SHEAR : 0;
    Compose(
        transform,
        {{{a, 0, ox, 0}, {0, b, oy, 0}, {0, 0, q, 0}}, GR_MATRIX_SCALE | GR_MATRIX_NON_UNIFORM_SCALE | shear},
        [&] {
            return GrMatrix{{{1 / a, 0, -ox / (a * q), 0}, {0, 1 / b, -oy / (b * q), 0}, {0, 0, 1 / q, 0}},
                            0};
        });
}

void GrTransformOrtho(GrTransform transform, const Rect2f & r, f32 depth) {
    const Coord3f scale = {2 / (r.x1 - r.x0), 2 / (r.y1 - r.y0), 1 / depth};
    const Coord3f offset = {-(r.x0 + r.x1) / (r.x1 - r.x0), -(r.y0 + r.y1) / (r.y1 - r.y0), 0};
    Compose(
        transform,
        ScaleAndOffset(scale, offset, GR_MATRIX_SCALE | GR_MATRIX_NON_UNIFORM_SCALE | GR_MATRIX_ORTHOGRAPHIC),
        [&] {
            return ScaleAndOffset({1 / scale.x, 1 / scale.y, 1 / scale.z},
                                  {-offset.x / scale.x, -offset.y / scale.y, 0}, 0);
        });
}

void GrTransformMapRectToRect(GrTransform transform, const Rect2f & from, const Rect2f & to,
                              const Coord2f & offset, const Coord2f & scale, bool projective) {
    VERIFY(transform != GR_TRANSFORM_VIEW);
    const f32 sx = scale.x * (to.x1 - to.x0) / (from.x1 - from.x0);
    const f32 sy = scale.y * (to.y1 - to.y0) / (from.y1 - from.y0);
    const f32 tx = offset.x + ((to.x0 + to.x1) - (from.x0 + from.x1)) * 0.5f;
    const f32 ty = offset.y + ((to.y0 + to.y1) - (from.y0 + from.y1)) * 0.5f;

    u32 flags = 0;
    if (sx != 1 || sy != 1) flags = GR_MATRIX_SCALE;
    if (sx != sy) flags |= GR_MATRIX_NON_UNIFORM_SCALE;
    if (projective && (tx || ty)) flags |= GR_MATRIX_SHEAR;

    // Behind a perspective the offset grows with the depth: it stands in the third column.
    const u32 column = projective ? 2 : 3;
    GrMatrix factor = ScaleAndOffset({sx, sy, 1}, {}, flags);
    factor.m[0][column] = tx;
    factor.m[1][column] = ty;
    Compose(transform, factor, [&] {
        GrMatrix inverse = ScaleAndOffset({1 / sx, 1 / sy, 1}, {}, 0);
        inverse.m[0][column] = -tx / sx;
        inverse.m[1][column] = -ty / sy;
        return inverse;
    });
}

void GrTransformPerspective(GrTransform transform, f32 fov, f32 depth, f32 aspect, EGrPerspectiveType type) {
    // Wider pictures keep the height of this one and show more at the sides.
    static constexpr f32 WIDEST = 1.777778f;
    const f32 reach = depth * static_cast<f32>(std::tan(f64{fov} * 0.5));
    f32 height = reach;
    switch (type) {
    case GR_PERSPECTIVE_DIAGONAL: {
        const f32 clamped = std::fmin(aspect, WIDEST);
        height = reach / std::sqrt(clamped * clamped + 1);
        break;
    }
    case GR_PERSPECTIVE_HORIZONTAL: height = reach / aspect; break;
    case GR_PERSPECTIVE_VERTICAL: break;
    default: ASSERT_NO_CASE(type);
    }
    const f32 width = height * aspect;
    GrTransformMapRect(transform, {-width, -height, width, height}, depth);
}

void GrTransformPerspectiveDevice(GrTransform transform, f32 fov, f32 depth, EGrPerspectiveType type) {
    const u32 width = GrDeviceGetMetric(nullptr, GR_METRIC_CX);
    const u32 height = GrDeviceGetMetric(nullptr, GR_METRIC_CY);
    const f32 aspect = width && height ? static_cast<f32>(width) / static_cast<f32>(height) : 1;
    GrTransformPerspective(transform, fov, depth, aspect, type);
}

f32 GrTransformConvertFov(f32 fov, f32 aspect, EGrPerspectiveType from, EGrPerspectiveType to) {
    if (from == to) return fov;
    const auto span = [&](EGrPerspectiveType type) -> f64 {
        switch (type) {
        case GR_PERSPECTIVE_DIAGONAL: return std::sqrt(f64{aspect} * aspect + 1);
        case GR_PERSPECTIVE_HORIZONTAL: return aspect;
        case GR_PERSPECTIVE_VERTICAL: return 1;
        default: ASSERT_NO_CASE(type);
        }
    };
    return static_cast<f32>(2 * std::atan2(span(to), span(from) / std::tan(f64{fov} * 0.5)));
}

Coord2f GrTransformViewExtent() {
    const GrMatrix & camera = GrTransformGetMatrix(GR_TRANSFORM_CAMERA);
    return {camera.m[2][2] / camera.m[0][0], camera.m[2][2] / camera.m[1][1]};
}

Coord3f GrTransformViewToWorldPoint(f32 x, f32 y, bool far) {
    const f32 depth = far ? 1 : GR_NEAR_DEPTH;
    // The sides of an orthographic picture do not close in towards the eye.
    const bool isOrtho = GrTransformGetMatrix(GR_TRANSFORM_CAMERA).flags & GR_MATRIX_ORTHOGRAPHIC;
    const f32 spread = isOrtho ? 1 : depth;
    return GrMatrixUntransformPoint(
        GrTransformGetMatrix(GR_TRANSFORM_VIEW),
        GrMatrixTransformPoint(CameraInverse().Current(), {x * spread, y * spread, depth}));
}

Coord3f GrTransformViewToWorld(f32 x, f32 y) {
    return MathNormalize3(
        GrMatrixUntransformVector(GrTransformGetMatrix(GR_TRANSFORM_VIEW),
                                  GrMatrixTransformVector(CameraInverse().Current(), {x, y, 1})));
}

void GrMatrixToProjection(const GrMatrix & camera, GrMatrix4x4 * out) {
    static constexpr f32 DEPTH_SCALE = 1.0009775f;  // 1024 / 1023: depth 0 lies on the near plane
    for (u32 row = 0; row < 4; ++row) {
        out->m[row][0] = camera.m[0][row];
        out->m[row][1] = camera.m[1][row];
        out->m[row][2] = (camera.m[2][row] - (row == 3 ? GR_NEAR_DEPTH : 0)) * DEPTH_SCALE;
        out->m[row][3] = camera.m[2][row];
    }
    if (!VERIFY(out->m[2][3])) return;
    const f32 scale = 1 / out->m[2][3];
    for (auto & row : out->m) {
        for (f32 & value : row) value *= scale;
    }
    out->m[2][3] = 1;
    VERIFY(out->m[0][3] == 0 && out->m[1][3] == 0 && out->m[3][3] == 0);
}

void GrMatrixToProjectionOrtho(const GrMatrix & camera, GrMatrix4x4 * out) {
    *out = GrMatrixToRowVectors(camera);
}

void GrTransformProjectPoints(u32 count, GrFloat4 * points) {
    GrMatrix4x4 projection;
    GrMatrixToProjection(GrTransformGetMatrix(GR_TRANSFORM_CAMERA), &projection);
    for (u32 i = 0; i < count; ++i) {
        GrFloat4 out = {};
        for (u32 row = 0; row < 4; ++row) {
            for (u32 column = 0; column < 4; ++column)
                out.v[column] += points[i].v[row] * projection.m[row][column];
        }
        points[i] = out;
    }
}

// --- Transform states -----------------------------------------------------------------------------

GrTransformState * GrTransformCurrentState() {
    if (!s_state) {
        VERIFY(IGrDeviceGetCount());  // the last one that goes frees the states
        s_state = GrTransformStateCreate();
        s_state->Build(GrTransformGetMatrix(GR_TRANSFORM_VIEW), GrTransformGetMatrix(GR_TRANSFORM_CAMERA),
                       CameraInverse().Current());
    }
    return s_state;
}

void GrTransformFlushSpares() {
    DropState();
    GrTransformStateFreeSpares();
}

void GrTransformSetOccluders(u32 quadCount, const Coord3f (*quads)[4]) {
    GrTransformCurrentState()->SetOccluders(quadCount, quads);
}
