/*
 * Keeps one matrix stack per transform plus a stack of inverses for the camera, and derives
 * projections, view rays and the culling state from the matrices on top. Most operations go
 * through ModifyStack or MultiplyWithInverse, which step both camera stacks together so that their
 * indices stay equal. The projection functions work out a factor and its inverse by formula and
 * pass both on. Any operation on the camera or the view drops the snapshot in s_state, and
 * GrTransformCurrentState builds a new one at the next request.
 */
#include "engine/gr/view/grtrans.h"
#include "base/rtl/mem.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/view/grtransstate.h"
#include <cmath>

// Entry 0 stands for the bottom of the stack, so at most 29 pushes can be open at once.
static constexpr u32 PUSH_COUNT = 30;
static constexpr u32 MATRIX_COUNT = 96;
static constexpr u32 CAMERA_INVERSE = GR_TRANSFORMS;  // stack with the inverse of each matrix on the camera's

// Pushes only record an index and copy no matrix. After a push at matrixIndex 4, the first change
// writes slot 5, and a pop goes back to slot 4, which still has its old value.
struct GrTransformStack {
    // matrixIndex at each push; that matrix and those below it must not change.
    u32 pushedMatrixIndices[PUSH_COUNT];
    u32 pushIndex;
    u32 matrixIndex;
    GrMatrix matrices[MATRIX_COUNT];

    const GrMatrix & Current() const { return matrices[matrixIndex]; }
    // With no push open, entry 0 holds index 0, so the identity in slot 0 is protected like a
    // pushed matrix.
    bool IsProtected() const { return matrixIndex == pushedMatrixIndices[pushIndex]; }

    // Takes a new slot even if the current matrix is unprotected, so repeated multiplications
    // without a pop or load fill the stack. A full stack is left unchanged, and the result tells
    // the caller not to touch the inverse stack either.
    bool AppendMatrix(const GrMatrix & matrix) {
        if (!VERIFY(matrixIndex + 1 < MATRIX_COUNT)) return false;
        matrices[++matrixIndex] = matrix;
        return true;
    }
    void SetCurrent(const GrMatrix & matrix) {  // adds a matrix if a push protects the current one
        if (IsProtected())
            AppendMatrix(matrix);
        else
            matrices[matrixIndex] = matrix;
    }
    // Drops all matrices since the last push and reuses the first slot above it, so repeated loads
    // do not make the stack grow.
    void Load(const GrMatrix & matrix) {
        if (!VERIFY(pushedMatrixIndices[pushIndex] + 1 < MATRIX_COUNT)) return;
        matrixIndex = pushedMatrixIndices[pushIndex] + 1;
        matrices[matrixIndex] = matrix;
    }
    void Push() {
        if (!VERIFY(pushIndex + 1 < PUSH_COUNT)) return;
        pushedMatrixIndices[++pushIndex] = matrixIndex;
    }
    void Pop(u32 count) {
        if (!VERIFY(count && count <= pushIndex)) return;
        pushIndex -= count;
        // The entry above the new top belongs to the oldest push removed. With 3 open pushes,
        // Pop(2) leaves 1 and returns to the matrix that was current at the second push.
        matrixIndex = pushedMatrixIndices[pushIndex + 1];
    }
    // Same result as Pop(count) and Push(), but the entry of the oldest popped push can stay as it
    // is, because the new push would record the same index.
    void PopAndPush(u32 count) {
        if (!count) return Push();
        if (!VERIFY(count <= pushIndex + 1)) return;
        // For counts above 1 the unsigned difference wraps around, and the addition wraps back: 3
        // + (1 - 2) is 2.
        pushIndex += 1 - count;
        matrixIndex = pushedMatrixIndices[pushIndex];
    }
};

struct GrTransformStacks {
    GrTransformStack stack[GR_TRANSFORMS + 1];
    // All indices start at 0, so each stack begins with the identity as its current and protected
    // matrix.
    constexpr GrTransformStacks() : stack() {
        for (GrTransformStack & each : stack) each.matrices[0] = GR_MATRIX_IDENTITY;
    }
};
static GrTransformStacks s_stacks;
static GrTransformState * s_state;  // snapshot of the current camera and view; null: must be rebuilt

static GrTransformStack * GetStack(GrTransform transform) {
    return VERIFY(transform < GR_TRANSFORMS) ? &s_stacks.stack[transform] : nullptr;
}

static GrTransformStack & CameraInverseStack() { return s_stacks.stack[CAMERA_INVERSE]; }

static void InvalidateState() {
    // s_state holds a reference of its own. It is cleared before the release, so it never points
    // to a state that was given up.
    if (s_state) std::exchange(s_state, nullptr)->Release();
}

// Applies `modify` to the stack and, for the camera, to the stack of its inverse.
template <class F>
static void ModifyStack(GrTransform transform, const F & modify) {
    GrTransformStack * stack = GetStack(transform);
    if (!stack) return;
    modify(*stack);
    // Suits only operations that are the same for a matrix and its inverse, such as push, pop and
    // loading the identity.
    if (transform == GR_TRANSFORM_CAMERA) modify(CameraInverseStack());
    // Camera and view are the first two enum values. Even a push, which changes no matrix, ends
    // the snapshot and the occluders set on it.
    if (transform <= GR_TRANSFORM_VIEW) InvalidateState();
}

// current = current * factor. getInverse returns the factor's inverse; it is only called for the camera.
template <class F>
static void MultiplyWithInverse(GrTransform transform, const GrMatrix & factor, const F & getInverse) {
    GrTransformStack * stack = GetStack(transform);
    // If the stack is full, this returns before the inverse is touched; otherwise the camera's two
    // stacks would get different indices and later pops would pair the wrong matrices.
    if (!stack || !stack->AppendMatrix(GrMatrixMultiply(stack->Current(), factor))) return;
    if (transform == GR_TRANSFORM_CAMERA) {
        GrMatrix inverse = getInverse();
        // The inverse has the same kinds of scale and shear as the factor, so callers may leave
        // the flags of their inverse at 0.
        inverse.flags = factor.flags;
        // The order is reversed, as the inverse of current * factor is inverse(factor) *
        // inverse(current).
        CameraInverseStack().AppendMatrix(GrMatrixMultiply(inverse, CameraInverseStack().Current()));
    }
    if (transform <= GR_TRANSFORM_VIEW) InvalidateState();
}

// x, y and z become the rows, so a point's new coordinates are its dot products with these axes,
// plus the translation.
static GrMatrix MakeRigidMatrix(const Coord3f & x, const Coord3f & y, const Coord3f & z,
                                const Coord3f & translation) {
    return {{{x.x, x.y, x.z, translation.x}, {y.x, y.y, y.z, translation.y}, {z.x, z.y, z.z, translation.z}},
            GR_MATRIX_ROTATION};
}

static GrMatrix MakeScaleOffsetMatrix(const Coord3f & scale, const Coord3f & offset, u32 flags) {
    return {{{scale.x, 0, 0, offset.x}, {0, scale.y, 0, offset.y}, {0, 0, scale.z, offset.z}}, flags};
}

void GrTransformPush(GrTransform transform) {
    ModifyStack(transform, [](GrTransformStack & stack) { stack.Push(); });
}
void GrTransformPop(GrTransform transform, u32 popCount) {
    ModifyStack(transform, [=](GrTransformStack & stack) { stack.Pop(popCount); });
}
void GrTransformPopPush(GrTransform transform, u32 popCount) {
    ModifyStack(transform, [=](GrTransformStack & stack) { stack.PopAndPush(popCount); });
}
void GrTransformIdentity(GrTransform transform) {
    // The identity is its own inverse, so the same load is right for both camera stacks.
    ModifyStack(transform, [](GrTransformStack & stack) { stack.Load(GR_MATRIX_IDENTITY); });
}

void GrTransformLoad(GrTransform transform, const GrMatrix & matrix) {
    // The camera is refused because its inverse stack would not follow the loaded matrix.
    GrTransformStack * stack = VERIFY(transform != GR_TRANSFORM_CAMERA) ? GetStack(transform) : nullptr;
    if (!stack) return;
    stack->Load(matrix);
    if (transform == GR_TRANSFORM_VIEW) InvalidateState();
}

void GrTransformMultiply(GrTransform transform, const f32 (&rows)[3][4]) {
    // The flags declare the rows a pure rotation with translation. Scale or shear in them would go
    // unnoticed by code that picks its method from the flags, such as InvertMatrix.
    GrMatrix factor = {{}, GR_MATRIX_ROTATION};
    MemCopy(factor.m, rows, sizeof(rows));
    MultiplyWithInverse(transform, factor, [&] { return GrMatrixInvertUniform(factor); });
}

void GrTransformTranslate(GrTransform transform, const Coord3f & offset) {
    GrTransformStack * stack = GetStack(transform);
    if (!stack) return;
    // Unlike a multiplication, this overwrites an unprotected current matrix, so many translations
    // in a row need only one slot.
    stack->SetCurrent(GrMatrixTranslateLocal(stack->Current(), offset));
    if (transform == GR_TRANSFORM_CAMERA) {
        GrMatrix inverse = CameraInverseStack().Current();
        // The inverse must undo the offset last, after its other parts, so a plain subtraction
        // from its translation is enough. Both stacks have equal indices, so SetCurrent makes the
        // same choice for each.
        GrMatrixSetTranslation(&inverse, GrMatrixGetTranslation(inverse) - offset);
        CameraInverseStack().SetCurrent(inverse);
    }
    if (transform <= GR_TRANSFORM_VIEW) InvalidateState();
}

void GrTransformRotate(GrTransform transform, f32 angle, const Coord3f & axis) {
    // The axis length may be off by about 1%. The formula below gives a rotation only for a unit
    // axis, and only then is the transposed matrix its inverse.
    VERIFY(std::fabs(MathLengthSq3(axis) - 1) < 0.02f);
    const f32 cosine = static_cast<f32>(std::cos(f64{angle}));
    const f32 sine = static_cast<f32>(std::sin(f64{angle}));
    const Coord3f scaledAxis = axis * (1 - cosine);
    // Positive angles turn from y towards x: 90 degrees about the z axis gives the rows (0, 1, 0)
    // and (-1, 0, 0), which take the point (1, 0, 0) to (0, -1, 0).
    const Coord3f rows[] = {{cosine + scaledAxis.x * axis.x, scaledAxis.x * axis.y + sine * axis.z,
                             scaledAxis.x * axis.z - sine * axis.y},
                            {scaledAxis.x * axis.y - sine * axis.z, cosine + scaledAxis.y * axis.y,
                             scaledAxis.y * axis.z + sine * axis.x},
                            {scaledAxis.x * axis.z + sine * axis.y, scaledAxis.y * axis.z - sine * axis.x,
                             cosine + scaledAxis.z * axis.z}};
    const GrMatrix factor = MakeRigidMatrix(rows[0], rows[1], rows[2], {});
    MultiplyWithInverse(transform, factor, [&] {
        // The inverse of a rotation is its transpose, so the columns are passed as rows.
        return MakeRigidMatrix({rows[0].x, rows[1].x, rows[2].x}, {rows[0].y, rows[1].y, rows[2].y},
                               {rows[0].z, rows[1].z, rows[2].z}, {});
    });
}

static void ComposeScale(GrTransform transform, const Coord3f & scale, const Coord3f & offset, u32 flags) {
    VERIFY(transform != GR_TRANSFORM_VIEW);
    // Other stacks accept a scale of 0, because no reciprocal is computed for them.
    if (transform == GR_TRANSFORM_CAMERA && !VERIFY(scale.x && scale.y && scale.z)) return;  // not invertible
    MultiplyWithInverse(transform, MakeScaleOffsetMatrix(scale, offset, flags), [&] {
        // Undoes p * scale + offset. With scale 2 and offset 6, the inverse has scale 0.5 and
        // offset -3, so 5 becomes 16 and then 5 again.
        const Coord3f inverse = {1 / scale.x, 1 / scale.y, 1 / scale.z};
        return MakeScaleOffsetMatrix(
            inverse, {-offset.x * inverse.x, -offset.y * inverse.y, -offset.z * inverse.z}, 0);
    });
}

// Differences up to about 0.01 still count as uniform: (1, 1, 1.005) gives 0.000025 and passes,
// (1, 1, 1.02) gives 0.0004 and does not. The tolerance is absolute, whatever the size of the
// scale.
static u32 GetScaleFlags(const Coord3f & scale) {
    static constexpr f32 TOLERANCE_SQ = 0.0001f;
    const f32 xy = scale.x - scale.y;
    const f32 yz = scale.y - scale.z;
    return xy * xy + yz * yz < TOLERANCE_SQ ? GR_MATRIX_SCALE : GR_MATRIX_SCALE | GR_MATRIX_NON_UNIFORM_SCALE;
}

void GrTransformScale(GrTransform transform, const Coord3f & scale) {
    // Texture coordinates may be mirrored or scaled to 0.
    VERIFY(transform >= GR_TRANSFORM_TEXTURE || (scale.x > 0 && scale.y > 0 && scale.z > 0));
    ComposeScale(transform, scale, {}, GetScaleFlags(scale));
}

void GrTransformScaleUniform(GrTransform transform, f32 scale) {
    static constexpr f32 MAX_SCALE = 10000;
    VERIFY(transform == GR_TRANSFORM_TEXTURE || (scale > 0 && scale < MAX_SCALE));
    ComposeScale(transform, {scale, scale, scale}, {}, GR_MATRIX_SCALE);
}

void GrTransformScaleTranslate(GrTransform transform, const Coord3f & scale, const Coord3f & offset) {
    VERIFY(transform == GR_TRANSFORM_TEXTURE || (scale.x > 0 && scale.y > 0 && scale.z > 0));
    ComposeScale(transform, scale, offset, GetScaleFlags(scale));
}

void GrTransformLookAt(GrTransform transform, const Coord3f & eye, const Coord3f & target,
                       const Coord3f & up) {
    VERIFY(std::fabs(std::sqrt(MathLengthSq3(up)) - 1) < 0.01f);
    // target must differ from eye, and up must not be parallel to the line between them; otherwise
    // a vector of length 0 would be normalized.
    const Coord3f forward = MathNormalizeCopy(target - eye);
    const Coord3f side = MathNormalizeCopy(MathVecCross(up, forward));
    const Coord3f top = MathNormalizeCopy(MathVecCross(forward, side));
    // Moves the eye to the origin. For an eye at (0, 0, -5) looking at the origin with y up, the
    // offset is (0, 0, 5), so the origin ends up 5 units ahead.
    const Coord3f offset = {-MathDot3(side, eye), -MathDot3(top, eye), -MathDot3(forward, eye)};
    MultiplyWithInverse(transform, MakeRigidMatrix(side, top, forward, offset), [&] {
        // The transposed axes turn back to world space, and the translation is simply the eye's
        // position.
        return MakeRigidMatrix({side.x, top.x, forward.x}, {side.y, top.y, forward.y},
                               {side.z, top.z, forward.z}, eye);
    });
}

void GrTransformStrip(GrTransform transform, u32 components) {
    ModifyStack(transform, [=](GrTransformStack & stack) {
        // Works on a copy, since the current matrix may be protected by a push.
        GrMatrix matrix = stack.Current();
        GrMatrixStrip(&matrix, components);
        stack.SetCurrent(matrix);
    });
}

// Relies on the flags alone, so each factor must declare its non-uniform scale and shear.
static GrMatrix InvertMatrix(const GrMatrix & m) {
    return m.flags & (GR_MATRIX_NON_UNIFORM_SCALE | GR_MATRIX_SHEAR) ? GrMatrixInvert(m)
                                                                     : GrMatrixInvertUniform(m);
}

// With P the matrix at the push and D the changes since, the current matrix is P * D. The result
// is inverse(P * D) * P, which is inverse(D): P itself cancels out and is not part of the new
// matrix.
void GrTransformPopInverse(GrTransform transform) {
    GrTransformStack * stack = GetStack(transform);
    if (!stack || !VERIFY(stack->pushIndex)) return;
    // A copy is needed, because the append after the pop can overwrite the slot of this matrix.
    const GrMatrix previousMatrix = stack->Current();
    if (transform == GR_TRANSFORM_CAMERA) {
        const GrMatrix inverse = CameraInverseStack().Current();
        stack->Pop(1);
        stack->AppendMatrix(GrMatrixMultiply(inverse, stack->Current()));
        CameraInverseStack().Pop(1);
        // Here inverse(P) * (P * D) leaves D, the inverse of the new camera matrix.
        CameraInverseStack().AppendMatrix(GrMatrixMultiply(CameraInverseStack().Current(), previousMatrix));
    } else {
        stack->Pop(1);
        stack->AppendMatrix(GrMatrixMultiply(InvertMatrix(previousMatrix), stack->Current()));
    }
    if (transform <= GR_TRANSFORM_VIEW) InvalidateState();
}

void GrTransformMultiplyInverseView(GrTransform transform) {
    const GrMatrix view = GrTransformGetMatrix(GR_TRANSFORM_VIEW);
    // The view is rigid, so the simpler inversion is enough, and the view itself serves as the
    // inverse of the factor.
    MultiplyWithInverse(transform, GrMatrixInvertUniform(view), [&] { return view; });
}

const GrMatrix & GrTransformGetMatrix(GrTransform transform) {
    const GrTransformStack * stack = GetStack(transform);
    return stack ? stack->Current() : GR_MATRIX_IDENTITY;
}

// Applies the current matrix or its inverse. Only the camera has an inverse matrix; for the others, applyInverse
// computes the inverse transform.
static void TransformValues(GrTransform transform, bool isInverse, u32 count, Coord3f * values,
                            Coord3f (*apply)(const GrMatrix &, const Coord3f &),
                            Coord3f (*applyInverse)(const GrMatrix &, const Coord3f &)) {
    const bool isCamera = transform == GR_TRANSFORM_CAMERA;
    // For the camera, the stored inverse is used with the forward function, so no matrix has to be
    // inverted here.
    const GrMatrix & matrix =
        isInverse && isCamera ? CameraInverseStack().Current() : GrTransformGetMatrix(transform);
    const auto transformValue = isInverse && !isCamera ? applyInverse : apply;
    for (u32 i = 0; i < count; ++i) values[i] = transformValue(matrix, values[i]);
}

void GrTransformPoints(GrTransform transform, GrTransformDirection direction, u32 count, Coord3f * points) {
    TransformValues(transform, direction == GR_INVERSE, count, points, GrMatrixTransformPoint,
                    GrMatrixUntransformPoint);
}

void GrTransformVectors(GrTransform transform, GrTransformDirection direction, u32 count, Coord3f * vectors) {
    TransformValues(transform, direction == GR_INVERSE, count, vectors, GrMatrixTransformVector,
                    GrMatrixUntransformVector);
}

// --- Projections ----------------------------------------------------------------------------------

void GrTransformMapRect(GrTransform transform, const Rect2f & rect, f32 depth) {
    VERIFY(transform != GR_TRANSFORM_VIEW);
    // The rectangle must have a width and height, and depth must not be 0, as all three are
    // divisors.
    const f32 scaleX = 2 / (rect.x1 - rect.x0);
    const f32 scaleY = 2 / (rect.y1 - rect.y0);
    const f32 inverseDepth = 1 / depth;
    // Shifts the view in proportion to the depth, so the later division by depth makes it
    // constant. For x from -1 to 3 at depth 100, scaleX is 0.5 and shearX is -0.005: at that
    // depth, x = 3 gives 1.5 - 0.5 = 1, and x = -1 gives -1.
    const f32 shearX = -(rect.x0 + rect.x1) * inverseDepth / (rect.x1 - rect.x0);
    const f32 shearY = -(rect.y0 + rect.y1) * inverseDepth / (rect.y1 - rect.y0);
    // A rectangle centered on the axis has no shear and keeps the flag clear.
    const u32 shearFlag = shearX || shearY ? GR_MATRIX_SHEAR : 0;
    MultiplyWithInverse(transform,
                        {{{scaleX, 0, shearX, 0}, {0, scaleY, shearY, 0}, {0, 0, inverseDepth, 0}},
                         GR_MATRIX_SCALE | GR_MATRIX_NON_UNIFORM_SCALE | shearFlag},
                        [&] {
                            // Solves x' = scaleX * x + shearX * z for x, with z replaced by z' /
                            // inverseDepth.
                            return GrMatrix{{{1 / scaleX, 0, -shearX / (scaleX * inverseDepth), 0},
                                             {0, 1 / scaleY, -shearY / (scaleY * inverseDepth), 0},
                                             {0, 0, 1 / inverseDepth, 0}},
                                            0};
                        });
}

void GrTransformOrtho(GrTransform transform, const Rect2f & rect, f32 depth) {
    const Coord3f scale = {2 / (rect.x1 - rect.x0), 2 / (rect.y1 - rect.y0), 1 / depth};
    // No division by depth follows, so the center is shifted by a translation instead of a shear.
    // For x from 0 to 640, the scale is 1/320 and the offset -1; the inverse has scale 320 and
    // offset 320.
    const Coord3f offset = {-(rect.x0 + rect.x1) / (rect.x1 - rect.x0),
                            -(rect.y0 + rect.y1) / (rect.y1 - rect.y0), 0};
    MultiplyWithInverse(
        transform,
        MakeScaleOffsetMatrix(scale, offset,
                              GR_MATRIX_SCALE | GR_MATRIX_NON_UNIFORM_SCALE | GR_MATRIX_ORTHOGRAPHIC),
        [&] {
            return MakeScaleOffsetMatrix({1 / scale.x, 1 / scale.y, 1 / scale.z},
                                         {-offset.x / scale.x, -offset.y / scale.y, 0}, 0);
        });
}

// The factor applies after those multiplied later, so this call has to come before the one that
// sets the projection.
void GrTransformMapRectToRect(GrTransform transform, const Rect2f & from, const Rect2f & to,
                              const Coord2f & offset, const Coord2f & scale, bool isProjective) {
    VERIFY(transform != GR_TRANSFORM_VIEW);
    const f32 scaleX = scale.x * (to.x1 - to.x0) / (from.x1 - from.x0);
    const f32 scaleY = scale.y * (to.y1 - to.y0) / (from.y1 - from.y0);
    // The offset is the distance between the two centers plus the caller's offset. Mapping -1 to 1
    // onto 0 to 1 gives scale 0.5 and offset 0.5.
    const f32 offsetX = offset.x + ((to.x0 + to.x1) - (from.x0 + from.x1)) * 0.5f;
    const f32 offsetY = offset.y + ((to.y0 + to.y1) - (from.y0 + from.y1)) * 0.5f;

    u32 flags = 0;
    if (scaleX != 1 || scaleY != 1) flags = GR_MATRIX_SCALE;
    if (scaleX != scaleY) flags |= GR_MATRIX_NON_UNIFORM_SCALE;
    if (isProjective && (offsetX || offsetY)) flags |= GR_MATRIX_SHEAR;

    // After a perspective projection, the offset must be proportional to the depth, so it is in the third column.
    const u32 column = isProjective ? 2 : 3;
    GrMatrix factor = MakeScaleOffsetMatrix({scaleX, scaleY, 1}, {}, flags);
    factor.m[0][column] = offsetX;
    factor.m[1][column] = offsetY;
    MultiplyWithInverse(transform, factor, [&] {
        GrMatrix inverse = MakeScaleOffsetMatrix({1 / scaleX, 1 / scaleY, 1}, {}, 0);
        // Uses the same column as the factor. This works for the depth column too, because the
        // factor leaves z unchanged.
        inverse.m[0][column] = -offsetX / scaleX;
        inverse.m[1][column] = -offsetY / scaleY;
        return inverse;
    });
}

void GrTransformPerspective(GrTransform transform, f32 fov, f32 depth, f32 aspect, EGrPerspectiveType type) {
    // Wider views have the same vertical field of view as this one, and show more at the sides.
    static constexpr f32 MAX_DIAGONAL_ASPECT = 1.777778f;
    // Half the size of the visible area at the far distance, in the direction in which fov is
    // measured.
    const f32 halfExtent = depth * static_cast<f32>(std::tan(f64{fov} * 0.5));
    f32 height = halfExtent;
    switch (type) {
    case GR_PERSPECTIVE_DIAGONAL: {
        const f32 clampedAspect = std::fmin(aspect, MAX_DIAGONAL_ASPECT);
        // The half diagonal is height * sqrt(aspect * aspect + 1). With 90 degrees, depth 100 and
        // aspect 4:3, the height is 100 / 1.6667 = 60 and the width 80.
        height = halfExtent / std::sqrt(clampedAspect * clampedAspect + 1);
        break;
    }
    case GR_PERSPECTIVE_HORIZONTAL: height = halfExtent / aspect; break;
    case GR_PERSPECTIVE_VERTICAL: break;
    default: ASSERT_NO_CASE(type);
    }
    // Uses the unclamped aspect, which is what makes wider views show more at the sides.
    const f32 width = height * aspect;
    GrTransformMapRect(transform, {-width, -height, width, height}, depth);
}

void GrTransformPerspectiveDevice(GrTransform transform, f32 fov, f32 depth, EGrPerspectiveType type) {
    const u32 width = GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CX);
    const u32 height = GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CY);
    // Falls back to a square view if either size is 0, since the aspect would otherwise be 0 or a
    // division by 0.
    const f32 aspect = width && height ? static_cast<f32>(width) / static_cast<f32>(height) : 1;
    GrTransformPerspective(transform, fov, depth, aspect, type);
}

f32 GrTransformConvertFov(f32 fov, f32 aspect, EGrPerspectiveType from, EGrPerspectiveType to) {
    if (from == to) return fov;
    // Size of the view in the given direction, as a multiple of its height.
    const auto extentPerHeight = [&](EGrPerspectiveType type) -> f64 {
        switch (type) {
        case GR_PERSPECTIVE_DIAGONAL: return std::sqrt(f64{aspect} * aspect + 1);
        case GR_PERSPECTIVE_HORIZONTAL: return aspect;
        case GR_PERSPECTIVE_VERTICAL: return 1;
        default: ASSERT_NO_CASE(type);
        }
    };
    // The tangents of the half angles relate like these extents. At aspect 4:3, a vertical 90
    // degrees becomes a diagonal 2 * atan(1.6667), about 118 degrees. For fov 0 the second
    // argument is infinite, and the result is 0.
    return static_cast<f32>(
        2 * std::atan2(extentPerHeight(to), extentPerHeight(from) / std::tan(f64{fov} * 0.5)));
}

Coord2f GrTransformViewExtent() {
    const GrMatrix & camera = GrTransformGetMatrix(GR_TRANSFORM_CAMERA);
    // The ratio cancels the far distance: a half width of 80 at depth 100 gives (1/100) / (1/80) =
    // 0.8.
    return {camera.m[2][2] / camera.m[0][0], camera.m[2][2] / camera.m[1][1]};
}

Coord3f GrTransformViewToWorldPoint(f32 x, f32 y, GrViewPlane plane) {
    const f32 depth = plane == GR_FAR_PLANE ? 1 : GR_NEAR_DEPTH;
    // An orthographic view is equally wide at all depths.
    const bool isOrtho = GrTransformGetMatrix(GR_TRANSFORM_CAMERA).flags & GR_MATRIX_ORTHOGRAPHIC;
    // Projecting divides x and y by the depth, so this multiplies them back before the inverse
    // camera is applied. On the near plane, x = 1 becomes 1/1024.
    const f32 sizeAtDepth = isOrtho ? 1 : depth;
    return GrMatrixUntransformPoint(
        GrTransformGetMatrix(GR_TRANSFORM_VIEW),
        GrMatrixTransformPoint(CameraInverseStack().Current(), {x * sizeAtDepth, y * sizeAtDepth, depth}));
}

Coord3f GrTransformViewToWorld(f32 x, f32 y) {
    return MathNormalize3(
        GrMatrixUntransformVector(GrTransformGetMatrix(GR_TRANSFORM_VIEW),
                                  GrMatrixTransformVector(CameraInverseStack().Current(), {x, y, 1})));
}

void GrMatrixToProjection(const GrMatrix & camera, GrMatrix4x4 * out) {
    static constexpr f32 DEPTH_SCALE = 1.0009775f;  // 1024 / 1023: maps near to far plane to 0 to 1
    for (u32 row = 0; row < 4; ++row) {
        out->m[row][0] = camera.m[0][row];
        out->m[row][1] = camera.m[1][row];
        // The fourth column holds the depth by which the device divides. A depth of 1/1024 gives 0
        // here, and a depth of 1 gives 1023/1024 * 1024/1023 = 1.
        out->m[row][2] = (camera.m[2][row] - (row == 3 ? GR_NEAR_DEPTH : 0)) * DEPTH_SCALE;
        out->m[row][3] = camera.m[2][row];
    }
    if (!VERIFY(out->m[2][3])) return;
    // Multiplying the whole matrix does not change the projected points, but makes w the distance
    // in eye space instead of a fraction of the far distance.
    const f32 scale = 1 / out->m[2][3];
    for (auto & row : out->m) {
        for (f32 & value : row) value *= scale;
    }
    // Replaces a result that rounding may have left slightly off 1.
    out->m[2][3] = 1;
    VERIFY(out->m[0][3] == 0 && out->m[1][3] == 0 && out->m[3][3] == 0);
}

void GrMatrixToProjectionOrtho(const GrMatrix & camera, GrMatrix4x4 * out) {
    *out = GrMatrixToRowVectors(camera);
}

// Expects points in eye space, as the view is not applied. The results are homogeneous: the caller
// still has to divide by w.
void GrTransformProjectPoints(u32 count, GrFloat4 * points) {
    GrMatrix4x4 projection;
    GrMatrixToProjection(GrTransformGetMatrix(GR_TRANSFORM_CAMERA), &projection);
    for (u32 i = 0; i < count; ++i) {
        // Collects the sums separately, because each output component needs all four input values.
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
        VERIFY(IGrDeviceGetCount());  // without a device, nothing would free the state
        s_state = GrTransformStateCreate();
        s_state->Build(GrTransformGetMatrix(GR_TRANSFORM_VIEW), GrTransformGetMatrix(GR_TRANSFORM_CAMERA),
                       CameraInverseStack().Current());
    }
    // s_state keeps the reference, so without one of its own the caller may use the pointer only
    // until the next camera or view operation.
    return s_state;
}

void GrTransformFlushSpares() {
    // Must come first: a state released here can become a spare, which the next call then frees
    // too.
    InvalidateState();
    GrTransformStateFreeSpares();
}

void GrTransformSetOccluders(u32 quadCount, const Coord3f (*quads)[4]) {
    // The quads belong to the current snapshot, so set the camera and the view before calling
    // this.
    GrTransformCurrentState()->SetOccluders(quadCount, quads);
}
