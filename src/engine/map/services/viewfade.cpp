#include "engine/map/services/viewfade.h"
#include "base/rtl/owner.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/model/grmodel.h"
#include "engine/model/collide/mdlcollide.h"
#include <algorithm>
#include <cmath>

// The camera looks at his head. Over a wall that hides the rest of him there would be little to see.
ViewLine ViewLineBetween(const Coord3f & eye, const Coord3f & target) {
    constexpr f32 CHEST = 25;  // below it
    const Coord3f way = {target.x - eye.x, target.y - eye.y, target.z + CHEST - eye.z};
    return {eye, way, std::sqrt(MathDot3(way, way))};
}

void ViewBodyRead(HModel model, const char16_t * file, ViewBody * body) {
    if (body->isKnown || !ModelIsLoaded(model)) return;
    body->isKnown = true;
    const HandleOwner<HFile> collision(ModelOpenCollision(file));
    body->bounds = ModelGetAxisBounds(model, 0);
    body->neverFades = ModelGetFlags(model) & MDL_FLAG_NEVER_FADES;
    body->holdsCamera = !collision || ModelStopsSight(collision);
}

// Whether something within an upright cylinder hides him: two parts of him, by any of its models. One alone can be
// behind a twig, and one can be seen between two boughs.
static bool IsBlocked(const ViewLine & view, const Circle2f & circle, u32 count, const HGrModel * models) {
    static constexpr struct {
        f32 aside;
        f32 below;
    } PARTS[] = {{0, 0}, {0, -25}, {-10, -12}, {10, -12}, {0, 20}};  // chest, head, shoulders, hips
    f32 enter, leave;
    if (!(view.length > 0) ||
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

// Whether the eye is in, or next to, what a standing model draws.
static bool IsWithin(const ViewLine & view, const Coord3f & position, const ModelCylinder & bounds,
                     f32 scale) {
    constexpr f32 MARGIN = 50;  // a bough as near as this fills a corner of the picture
    const f32 reach = bounds.radius * scale + MARGIN, height = position.z - view.eye.z;
    const f32 x = view.eye.x - position.x, y = view.eye.y - position.y;
    return x * x + y * y < reach * reach && height < bounds.top * scale + MARGIN &&
           height > bounds.bottom * scale - MARGIN;
}

ViewCover ViewFindCover(const ViewLine & view, const ViewBody & body, const Coord3f & position, f32 scale,
                        u32 count, const HGrModel * models) {
    constexpr f32 LOWEST = 36;    // one looks over what is smaller
    constexpr f32 OWN_EYES = 60;  // nearer he looks with his own, and walks up to things to see them
    if (body.neverFades || body.bounds.top <= LOWEST) return VIEW_COVER_NONE;
    if (!body.holdsCamera && view.length > OWN_EYES && IsWithin(view, position, body.bounds, scale))
        return VIEW_COVER_AROUND;
    const Circle2f circle = {{position.x, position.y}, body.bounds.radius * scale};
    return IsBlocked(view, circle, count, models) ? VIEW_COVER_BEFORE : VIEW_COVER_NONE;
}

void ViewFade::Update(ViewCover cover, f32 seconds) {
    constexpr f32 RETURNS_AFTER = 0.5f, LEAST = 0.2f, FADES = 2, RETURNS = 4,
                  VANISHES = 5;  // seconds, a second
    if (cover == VIEW_COVER_AROUND) {
        m_opacity = std::max(m_opacity - VANISHES * seconds, 0.0f);
    } else if (cover == VIEW_COVER_BEFORE) {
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
