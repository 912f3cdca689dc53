#include "engine/map/services/viewfade.h"
#include "engine/gr/fx/grclothray.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/model/collide/mdlcollide.h"
#include <algorithm>
#include <cmath>

// The camera targets the character's head. Aim at the chest instead: otherwise a wall could hide everything below.
ViewLine ViewGetLine(const Coord3f & eye, const Coord3f & target) {
    constexpr f32 CHEST_OFFSET = 25;  // below the head
    const Coord3f toTarget = {target.x - eye.x, target.y - eye.y, target.z + CHEST_OFFSET - eye.z};
    return {eye, toTarget, std::sqrt(MathDot3(toTarget, toTarget))};
}

void ViewOccluderReadModel(HModel model, ViewOccluder * occluder) {
    if (occluder->isModelRead || !ModelIsLoaded(model)) return;
    constexpr u32 VISIBLE_CYLINDER = 0;  // contains everything visible
    occluder->isModelRead = true;
    occluder->bounds = ModelGetAxisBounds(model, VISIBLE_CYLINDER);
    occluder->trunkHeight = ModelGetTrunkHeight(model);
    occluder->neverFades = ModelGetFlags(model) & MDL_FLAG_NEVER_FADES;
}

static bool IsInTreetop(const Coord3f & eye, const ViewOccluder & occluder, const Coord3f & position,
                        f32 scale) {
    constexpr f32 MARGIN = 25;  // lets the tree fade out before the eye reaches the leaves
    if (!occluder.trunkHeight) return false;
    const f32 height = position.z - eye.z;  // z points down
    return height > occluder.trunkHeight * scale && height < occluder.bounds.top * scale + MARGIN &&
           std::hypot(eye.x - position.x, eye.y - position.y) < occluder.bounds.radius * scale + MARGIN;
}

static bool HitsRay(const Coord3f & start, const Coord3f & offset, u32 count, const HGrModel * models) {
    const f32 length = std::sqrt(MathDot3(offset, offset));
    return length > 0 && std::any_of(models, models + count, [&](HGrModel model) {
               f32 distance = length;
               return GrModelIntersectRay(model, start, offset * (1 / length), &distance) ||
                      GrClothIntersectRay(model, start, offset * (1 / length), length);
           });
}

// Rays only hit faces from outside. So the eye is inside if a ray from it hits nothing, but the ray back to it does.
static bool IsInside(const ViewLine & view, u32 count, const HGrModel * models) {
    if (!(view.length > 0)) return false;
    const auto getFreeDistance = [&](const Coord3f & start, const Coord3f & direction, f32 distance) {
        for (u32 i = 0; i < count; ++i) GrModelIntersectRay(models[i], start, direction, &distance);
        return distance;
    };
    constexpr f32 CLEARANCE = 0.5f;
    const Coord3f direction = view.toTarget * (1 / view.length);
    const f32 distance = getFreeDistance(view.eye, direction, view.length) - CLEARANCE;
    return distance > 0 && getFreeDistance(view.eye + direction * distance, -direction, distance) < distance;
}

// Whether the near plane of the current camera cuts the object, which would show its inside, or the eye is inside.
static bool IsCutOpen(const ViewLine & view, const ViewOccluder & occluder, const Coord3f & position,
                      f32 scale, u32 count, const HGrModel * models) {
    const auto getNearPlaneOffset = [&](f32 x, f32 y) {
        return GrTransformViewToWorldPoint(x, y, GR_NEAR_PLANE) - view.eye;
    };
    const Coord3f corner = getNearPlaneOffset(1, 1);
    if (std::hypot(view.eye.x - position.x, view.eye.y - position.y) >
        occluder.bounds.radius * scale + std::sqrt(MathDot3(corner, corner)))
        return false;
    for (const f32 x : {0.0f, -0.5f, 0.5f, -1.0f, 1.0f})
        for (const f32 y : {-1.0f, 0.0f, 1.0f})
            if (HitsRay(view.eye, getNearPlaneOffset(x, y), count, models)) return true;
    return IsInside(view, count, models);
}

// An object blocks the view if it hides the character's head, which the camera targets, or two other points of the
// body. Testing only one of those would also react to twigs. A trunk that hides one side hides a shoulder and a hip.
static bool IsBlocked(const ViewLine & view, const ViewOccluder & occluder, const Coord3f & position,
                      f32 scale, u32 count, const HGrModel * models) {
    constexpr u32 MIN_HIDDEN_WEIGHT = 2;
    static constexpr struct {
        f32 offsetX;  // from the chest
        f32 offsetZ;
        u32 weight;
    } BODY_POINTS[] = {{0, -25, 2},  {0, 0, 1},   {-10, -12, 1},
                       {10, -12, 1}, {-8, 20, 1}, {8, 20, 1}};  // head, chest, shoulders, hips
    const Circle2f circle = {{position.x, position.y}, occluder.bounds.radius * scale};
    f32 enter, leave;
    if (!(view.length > 0) || !MathSegmentCircle(circle, {view.eye.x, view.eye.y},
                                                 {view.toTarget.x, view.toTarget.y}, &enter, &leave))
        return false;
    const f32 horizontalLength = std::hypot(view.toTarget.x, view.toTarget.y);
    const Coord2f sideDirection = horizontalLength > 0 ? Coord2f{view.toTarget.y / horizontalLength,
                                                                 -view.toTarget.x / horizontalLength}
                                                       : Coord2f{1, 0};
    u32 hiddenWeight = 0;
    for (const auto & point : BODY_POINTS) {
        const Coord3f toTarget = view.toTarget + Coord3f{sideDirection.x * point.offsetX,
                                                         sideDirection.y * point.offsetX, point.offsetZ};
        if (HitsRay(view.eye, toTarget, count, models)) hiddenWeight += point.weight;
        if (hiddenWeight >= MIN_HIDDEN_WEIGHT) return true;
    }
    return false;
}

ViewObstruction ViewGetObstruction(const ViewLine & view, const ViewOccluder & occluder,
                                   const Coord3f & position, f32 scale, u32 count, const HGrModel * models) {
    constexpr f32 MIN_HEIGHT = 36;  // lower objects do not block the view
    if (occluder.neverFades || occluder.bounds.top <= MIN_HEIGHT) return VIEW_FREE;
    if (IsInTreetop(view.eye, occluder, position, scale) ||
        IsCutOpen(view, occluder, position, scale, count, models))
        return VIEW_AT_EYE;
    return IsBlocked(view, occluder, position, scale, count, models) ? VIEW_BLOCKED : VIEW_FREE;
}

void ViewFade::Update(ViewObstruction obstruction, f32 seconds) {
    // m_delaySeconds counts down before the object fades out, and up before it fades in again.
    constexpr f32 FADE_IN_DELAY_SECONDS = 0.5f, MIN_OPACITY = 0.2f, FADE_OUT_RATE = 2, NEAR_FADE_OUT_RATE = 5,
                  FADE_IN_RATE = 4;  // opacity per second
    if (obstruction == VIEW_AT_EYE) {
        m_delaySeconds = 0;
        m_opacity = std::max(m_opacity - NEAR_FADE_OUT_RATE * seconds, 0.0f);
    } else if (obstruction == VIEW_BLOCKED) {
        if (m_delaySeconds > 0)
            m_delaySeconds = std::max(m_delaySeconds - seconds, 0.0f);
        else if (m_opacity > MIN_OPACITY)
            m_opacity = std::max(m_opacity - FADE_OUT_RATE * seconds, MIN_OPACITY);
    } else if (m_delaySeconds < FADE_IN_DELAY_SECONDS) {
        m_delaySeconds = std::min(m_delaySeconds + seconds, FADE_IN_DELAY_SECONDS);
    } else {
        m_opacity = std::min(m_opacity + FADE_IN_RATE * seconds, 1.0f);
        if (m_opacity == 1) m_delaySeconds = FADE_OUT_DELAY_SECONDS;
    }
}
