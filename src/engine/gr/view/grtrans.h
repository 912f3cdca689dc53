// grtrans.h - the transform stacks: where the eye stands, what it sees, and where the next thing is drawn.
//
// Game code sets the projection and the view once a frame, then pushes, changes and pops the model and
// texture transforms around each thing it draws. An operation composes its factor on the right of the
// current matrix: what is written last applies first. A world point p reaches the projection's space as
// camera * view * p; there x and y run from -1 to 1 across the picture, and z is the depth divided by the
// far distance. The near plane always lies at 1/1024 of it.
//
// An operation never changes a matrix that a push protects, so a pop is a step back and computes nothing.
// Each one takes a slot; slots come back with a pop, an identity or a load. The camera keeps its inverse
// beside it.
//
// When a model is drawn it remembers the camera and the view of that moment: a transform state. States are
// shared as long as neither changes, and used again when nobody holds them.
//
// The stacks belong to the thread that draws.
#pragma once
#include "engine/gr/math/grbound.h"
#include "engine/gr/math/grmatrix.h"

enum GrTransform : u32 {
    GR_TRANSFORM_CAMERA,  // the projection
    GR_TRANSFORM_VIEW,    // the eye in the world; never scaled
    GR_TRANSFORM_MODEL,   // the object in the world
    GR_TRANSFORM_TEXTURE,
    GR_TRANSFORM_TEXTURE2,
    GR_TRANSFORMS,
};

void GrTransformPush(GrTransform transform);
void GrTransformPop(GrTransform transform, u32 popCount = 1);
void GrTransformPopPush(GrTransform transform, u32 popCount = 1);  // back to that push, which stays

void GrTransformIdentity(GrTransform transform);

// While it lives, these stacks stand at an identity of their own.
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
// On the camera and the view: rigid.
void GrTransformMultiply(GrTransform transform, const f32 (&rows)[3][4]);
void GrTransformTranslate(GrTransform transform, const Coord3f & offset);
void GrTransformRotate(GrTransform transform, f32 angle, const Coord3f & unitAxis);  // radians
void GrTransformScale(GrTransform transform, const Coord3f & scale);
void GrTransformScaleUniform(GrTransform transform, f32 scale);
void GrTransformScaleTranslate(GrTransform transform, const Coord3f & scale, const Coord3f & offset);
void GrTransformLookAt(GrTransform transform, const Coord3f & eye, const Coord3f & target,
                       const Coord3f & unitUp);
void GrTransformStrip(GrTransform transform, u32 what);      // GR_STRIP_...
void GrTransformPopInverse(GrTransform transform);           // the inverse of all since the push
void GrTransformMultiplyInverseView(GrTransform transform);  // from the eye's space back to the world

const GrMatrix & GrTransformGetMatrix(GrTransform transform);  // until the next operation on it
void GrTransformPoints(GrTransform transform, bool inverse, u32 count, Coord3f * points);
void GrTransformVectors(GrTransform transform, bool inverse, u32 count, Coord3f * vectors);

// --- Projections ----------------------------------------------------------------------------------

constexpr f32 GR_NEAR_DEPTH = 1.0f / 1024;  // of the far distance

enum EGrPerspectiveType : u32 {  // what a field of view spans
    GR_PERSPECTIVE_DIAGONAL,
    GR_PERSPECTIVE_HORIZONTAL,
    GR_PERSPECTIVE_VERTICAL,
};

// `rect` is what is seen at the far distance.
void GrTransformMapRect(GrTransform transform, const Rect2f & rect, f32 depth);
void GrTransformOrtho(GrTransform transform, const Rect2f & rect, f32 depth);
void GrTransformPerspective(GrTransform transform, f32 fov, f32 depth, f32 aspect, EGrPerspectiveType type);
// Its aspect.
void GrTransformPerspectiveDevice(GrTransform transform, f32 fov, f32 depth, EGrPerspectiveType type);
// Shows a part of the picture in another place. projective: behind a perspective.
void GrTransformMapRectToRect(GrTransform transform, const Rect2f & from, const Rect2f & to,
                              const Coord2f & offset, const Coord2f & scale, bool projective);
f32 GrTransformConvertFov(f32 fov, f32 aspect, EGrPerspectiveType from, EGrPerspectiveType to);

// From the picture, -1 to 1 each way, back to the world
Coord2f GrTransformViewExtent();                              // the tangents of half the angles
Coord3f GrTransformViewToWorldPoint(f32 x, f32 y, bool far);  // on the near or far plane
Coord3f GrTransformViewToWorld(f32 x, f32 y);                 // the unit direction of its ray

// What devices take: row vectors, depth from 0 to 1.
void GrMatrixToProjection(const GrMatrix & camera, GrMatrix4x4 * out);
void GrMatrixToProjectionOrtho(const GrMatrix & camera, GrMatrix4x4 * out);
void GrTransformProjectPoints(u32 count, GrFloat4 * points);

// --- Transform states -----------------------------------------------------------------------------

class GrTransformState;

GrTransformState * GrTransformCurrentState();  // take a reference to keep it
void GrTransformFlushSpares();                 // the last device is gone

// Hides what lies behind these quads, for everything drawn with the current state.
void GrTransformSetOccluders(u32 quadCount, const Coord3f (*quads)[4]);

bool GrCullSphere(const GrSphere & sphere);  // false: the camera sees nothing of it

// Cells of a grid on the ground that the camera sees. rows: one span {start, end} a row of the range, {0, 0}
// for one not reached; bounds: {x0, y0, x1, y1} of all. Either may be null.
struct GrCullSpan {
    i32 start;
    i32 end;
    bool operator==(const GrCullSpan &) const = default;
};
void GrCullGrid(const Coord2f & gridStep, const GrCullSpan & rowRange, GrCullSpan * rows, i32 (*bounds)[4]);
