// grtrans.h - transform stacks for the camera's projection, the view, models and texture coordinates.
//
// Game code sets the projection and the view once per frame, then pushes, changes and pops the model and texture
// transforms around each draw. An operation multiplies the current matrix by a factor on the right, so the last
// operation applies first. camera * view * p projects the world point p: x and y are -1 to 1 across the view, z is
// the depth divided by the far distance. The near plane is always at 1/1024 of the far distance.
//
// Operations never change a matrix from before the last push, but add one to the stack. GrTransformPop,
// GrTransformIdentity and GrTransformLoad remove these again. The camera also has a stack of inverse matrices.
//
// A draw refers to the camera and view at that time by a transform state. All draws share one until the camera or the
// view changes. Unreferenced states are recycled.
//
// Only for the rendering thread.
#pragma once
#include "engine/gr/math/grbound.h"
#include "engine/gr/math/grmatrix.h"

enum GrTransform : u32 {
    GR_TRANSFORM_CAMERA,  // the projection
    GR_TRANSFORM_VIEW,    // from world to eye space; never scaled
    GR_TRANSFORM_MODEL,   // from object to world space
    GR_TRANSFORM_TEXTURE,
    GR_TRANSFORM_TEXTURE2,
    GR_TRANSFORMS,
};

void GrTransformPush(GrTransform transform);
void GrTransformPop(GrTransform transform, u32 popCount = 1);
void GrTransformPopPush(GrTransform transform, u32 popCount = 1);  // pops, then pushes again

void GrTransformIdentity(GrTransform transform);

// Sets the given stacks to identity matrices until the end of the scope.
template <GrTransform... STACKS>
class GrTransformScope {
public:
    GrTransformScope() { ((GrTransformPush(STACKS), GrTransformIdentity(STACKS)), ...); }
    ~GrTransformScope() { (GrTransformPop(STACKS), ...); }
    GrTransformScope(const GrTransformScope &) = delete;
    GrTransformScope & operator=(const GrTransformScope &) = delete;
};
using GrSceneScope = GrTransformScope<GR_TRANSFORM_CAMERA, GR_TRANSFORM_VIEW, GR_TRANSFORM_MODEL>;

void GrTransformLoad(GrTransform transform, const GrMatrix & matrix);  // not for the camera
// Camera and view: only rigid transforms.
void GrTransformMultiply(GrTransform transform, const f32 (&rows)[3][4]);
void GrTransformTranslate(GrTransform transform, const Coord3f & offset);
void GrTransformRotate(GrTransform transform, f32 angle, const Coord3f & unitAxis);  // radians
void GrTransformScale(GrTransform transform, const Coord3f & scale);
void GrTransformScaleUniform(GrTransform transform, f32 scale);
void GrTransformScaleTranslate(GrTransform transform, const Coord3f & scale, const Coord3f & offset);
void GrTransformLookAt(GrTransform transform, const Coord3f & eye, const Coord3f & target,
                       const Coord3f & unitUp);
void GrTransformStrip(GrTransform transform, u32 components);  // GR_STRIP_...
void GrTransformPopInverse(GrTransform transform);           // sets the inverse of all changes since the push
void GrTransformMultiplyInverseView(GrTransform transform);  // from eye to world space

const GrMatrix & GrTransformGetMatrix(GrTransform transform);  // valid until the next operation
enum GrTransformDirection : bool {
    GR_FORWARD,
    GR_INVERSE,
};
void GrTransformPoints(GrTransform transform, GrTransformDirection direction, u32 count, Coord3f * points);
void GrTransformVectors(GrTransform transform, GrTransformDirection direction, u32 count, Coord3f * vectors);

// --- Projections ----------------------------------------------------------------------------------

constexpr f32 GR_NEAR_DEPTH = 1.0f / 1024;  // near distance / far distance

enum EGrPerspectiveType : u32 {  // direction in which a field of view is measured
    GR_PERSPECTIVE_DIAGONAL,
    GR_PERSPECTIVE_HORIZONTAL,
    GR_PERSPECTIVE_VERTICAL,
};

// rect: the visible area at the far distance `depth`.
void GrTransformMapRect(GrTransform transform, const Rect2f & rect, f32 depth);
void GrTransformOrtho(GrTransform transform, const Rect2f & rect, f32 depth);
void GrTransformPerspective(GrTransform transform, f32 fov, f32 depth, f32 aspect, EGrPerspectiveType type);
// Uses the aspect ratio of the default device.
void GrTransformPerspectiveDevice(GrTransform transform, f32 fov, f32 depth, EGrPerspectiveType type);
// Moves and scales a part of the view into another rectangle. isProjective: the projection is a perspective one.
void GrTransformMapRectToRect(GrTransform transform, const Rect2f & from, const Rect2f & to,
                              const Coord2f & offset, const Coord2f & scale, bool isProjective);
f32 GrTransformConvertFov(f32 fov, f32 aspect, EGrPerspectiveType from, EGrPerspectiveType to);

// From view coordinates, -1 to 1, to world space
Coord2f GrTransformViewExtent();  // tangents of half the horizontal and vertical angle
enum GrViewPlane : u32 {
    GR_NEAR_PLANE,
    GR_FAR_PLANE
};
Coord3f GrTransformViewToWorldPoint(f32 x, f32 y, GrViewPlane plane);
Coord3f GrTransformViewToWorld(f32 x, f32 y);  // unit direction from the eye through the point

// Converts to the device's format: row vectors, depth 0 to 1.
void GrMatrixToProjection(const GrMatrix & camera, GrMatrix4x4 * out);
void GrMatrixToProjectionOrtho(const GrMatrix & camera, GrMatrix4x4 * out);
void GrTransformProjectPoints(u32 count, GrFloat4 * points);

// --- Transform states -----------------------------------------------------------------------------

class GrTransformState;

GrTransformState * GrTransformCurrentState();  // add a reference to keep it
void GrTransformFlushSpares();                 // call when the last device is destroyed

// Culls objects that are completely behind one of these quads, until the camera or the view changes.
void GrTransformSetOccluders(u32 quadCount, const Coord3f (*quads)[4]);

bool GrCullSphere(const GrSphere & sphere);  // false: not visible

// Finds the visible cells of a horizontal grid. rows: one span per row of rowRange; {0, 0}: none visible. bounds:
// {x0, y0, x1, y1} of all visible cells. Either may be null.
struct GrCullSpan {
    i32 start;
    i32 end;
    bool operator==(const GrCullSpan &) const = default;
};
void GrCullGrid(const Coord2f & gridStep, const GrCullSpan & rowRange, GrCullSpan * rows, i32 (*bounds)[4]);
