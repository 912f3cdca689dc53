#include "engine/map/services/viewfade.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/model/grmodel.h"
#include "engine/model/mdlfile.h"
#include <algorithm>
#include <cmath>

// The camera looks at his head. Over a wall that hides the rest of him there would be little to see.
ViewLine ViewLineBetween(const Coord3f & eye, const Coord3f & target) {
    constexpr f32 CHEST = 25;  // below it
    const Coord3f way = {target.x - eye.x, target.y - eye.y, target.z + CHEST - eye.z};
    return {eye, way, std::sqrt(MathDot3(way, way))};
}

void ViewOccluderRead(HModel model, ViewOccluder * body) {
    if (body->isKnown || !ModelIsLoaded(model)) return;
    body->isKnown = true;
    body->bounds = ModelGetAxisBounds(model, 0);
    body->neverFades = ModelGetFlags(model) & MDL_FLAG_NEVER_FADES;
}

// Two parts of him must be hidden. One alone can be behind a twig, and one can be seen between two boughs.
bool ViewIsBlocked(const ViewLine & view, const ViewOccluder & body, const Coord3f & position, f32 scale,
                   u32 count, const HGrModel * models) {
    constexpr f32 LOWEST = 36;  // one looks over what is smaller
    static constexpr struct {
        f32 aside;
        f32 below;
    } PARTS[] = {{0, 0}, {0, -25}, {-10, -12}, {10, -12}, {0, 20}};  // chest, head, shoulders, hips
    const Circle2f circle = {{position.x, position.y}, body.bounds.radius * scale};
    f32 enter, leave;
    if (body.neverFades || body.bounds.top <= LOWEST || !(view.length > 0) ||
        !MathSegmentCircle(circle, {view.eye.x, view.eye.y}, {view.way.x, view.way.y}, &enter, &leave))
        return false;
    const f32 flat = std::hypot(view.way.x, view.way.y);
    const Coord2f side = flat > 0 ? Coord2f{view.way.y / flat, -view.way.x / flat} : Coord2f{1, 0};
    u32 hidden = 0;
    for (const auto & part : PARTS) {
        const Coord3f way = view.way + Coord3f{side.x * part.aside, side.y * part.aside, part.below};
        const f32 length = std::sqrt(MathDot3(way, way));
        hidden += std::any_of(models, models + count, [&](HGrModel model) {
            f32 distance = length;
            return GrModelIntersectRay(model, view.eye, way * (1 / length), 0, &distance, 0);
        });
        if (hidden == 2) return true;
    }
    return false;
}

void ViewFade::Update(bool isInTheWay, f32 seconds) {
    constexpr f32 RETURNS_AFTER = 0.5f, LEAST = 0.2f, FADES = 2, RETURNS = 4;  // seconds, a second
    if (isInTheWay) {
        if (m_holdTime > 0)
            m_holdTime = std::max(m_holdTime - seconds, 0.0f);
        else
            m_opacity = std::max(m_opacity - FADES * seconds, LEAST);
    } else if (m_holdTime < RETURNS_AFTER) {
        m_holdTime = std::min(m_holdTime + seconds, RETURNS_AFTER);
    } else {
        m_opacity = std::min(m_opacity + RETURNS * seconds, 1.0f);
        if (m_opacity == 1) m_holdTime = STAYS;
    }
}
