#include "engine/map/services/viewfade.h"
#include "engine/gr/model/grmodel.h"
#include <algorithm>
#include <cmath>

ViewLine ViewLineBetween(const Coord3f & eye, const Coord3f & target) {
    const Coord3f way = MathSub3(target, eye);
    return {eye, way, std::sqrt(MathDot3(way, way))};
}

bool ViewIsBlocked(const ViewLine & view, const Circle2f & circle, u32 count, const HGrModel * models) {
    f32 enter, leave;
    if (!(view.length > 0) ||
        !MathSegmentCircle(circle, {view.eye.x, view.eye.y}, {view.way.x, view.way.y}, &enter, &leave))
        return false;
    const Coord3f direction = {view.way.x / view.length, view.way.y / view.length, view.way.z / view.length};
    return std::any_of(models, models + count, [&](HGrModel model) {
        f32 distance = view.length;
        return GrModelIntersectRay(model, view.eye, direction, 0, &distance, 0);
    });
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
