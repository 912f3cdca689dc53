/*
 * Computes the visible rectangle of the map from the frame size, the zoom and a centre that can
 * glide to its target. New centres go through SetCentre, which ignores invalid points and clamps
 * the rest; SetSize sends the old target through it again, because the limits depend on the size.
 * Smooth motion needs regular calls of Advance. The scale, rectangle and conversions are
 * calculated on demand and stored nowhere.
 */
#include "qv/ui/game/worldmap/worldcamera.h"
#include <algorithm>

WorldCamera::WorldCamera(const ConstRect & bounds)
    : m_bounds{static_cast<f32>(bounds.x0), static_cast<f32>(bounds.y0), static_cast<f32>(bounds.x1),
               static_cast<f32>(bounds.y1)} {}

bool WorldCamera::SetSize(const Coord2f & size) {
    if (size.x == m_size.x && size.y == m_size.y) return false;
    m_size = size;
    SetCentre(m_centre.target, IMMEDIATE);
    return true;
}

void WorldCamera::SetCentre(const Coord2f & point, Motion motion) {
    const auto clampAxis = [](f32 centre, f32 size, f32 minEdge, f32 maxEdge) {
        // Keeps the view inside the world at zoom 1. With edges 0 and 4096, a size of 1000 allows
        // centres from 500 to 3596; a size of 5000 does not fit, so the centre is fixed at 2048.
        return size < maxEdge - minEdge ? std::clamp(centre, minEdge + size / 2, maxEdge - size / 2)
                                        : (minEdge + maxEdge) / 2;
    };
    if (!GmMapIsValidPoint(point)) return;
    m_centre.target = {clampAxis(point.x, m_size.x, m_bounds.x0, m_bounds.x1),
                       clampAxis(point.y, m_size.y, m_bounds.y0, m_bounds.y1)};
    if (motion == IMMEDIATE) m_centre.value = m_centre.target, m_centre.velocity = {0, 0};
}

bool WorldCamera::Advance(f32 seconds) {
    constexpr f32 SNAP_DISTANCE = 0.01f;
    const f32 deltaX = m_centre.target.x - m_centre.value.x, deltaY = m_centre.target.y - m_centre.value.y;
    if (deltaX == 0 && deltaY == 0) return false;  // the view does not change
    if (deltaX * deltaX + deltaY * deltaY < SNAP_DISTANCE * SNAP_DISTANCE)
        m_centre.value = m_centre.target, m_centre.velocity = {0, 0};
    else
        MathSmoothDamp2(&m_centre, seconds);
    return true;
}

f32 WorldCamera::Scale() const {
    // From the scale that shows the whole world (zoom 0) to 1 (zoom 1).
    const f32 worldScale =
        m_size.x < m_size.y ? (m_bounds.x1 - m_bounds.x0) / m_size.x : (m_bounds.y1 - m_bounds.y0) / m_size.y;
    // A frame of 1024 by 512 and a world 4096 high give a world scale of 8, and at zoom 0.5 a
    // scale of 4.5.
    return worldScale * (1 - m_zoom) + m_zoom;
}

Rect2f WorldCamera::ViewRect() const {
    const f32 worldWeight = 1 - m_zoom, halfWidth = m_size.x * Scale() / 2,
              halfHeight = m_size.y * Scale() / 2;
    // At zoom 0 the middle of the world counts alone, at zoom 1 the camera's centre alone.
    const Coord2f viewCentre = {m_centre.value.x * m_zoom + (m_bounds.x0 + m_bounds.x1) / 2 * worldWeight,
                                m_centre.value.y * m_zoom + (m_bounds.y0 + m_bounds.y1) / 2 * worldWeight};
    return {viewCentre.x - halfWidth, viewCentre.y - halfHeight, viewCentre.x + halfWidth,
            viewCentre.y + halfHeight};
}

Coord2f WorldCamera::FrameToMap(const Coord2f & point) const {
    const Rect2f view = ViewRect();
    // The y axis is flipped: it points up in the frame and down on the map, so y 0 in the frame is
    // view.y1.
    return {view.x0 + point.x * Scale(), view.y1 - point.y * Scale()};
}
Coord2f WorldCamera::MapToFrame(const Coord2f & point) const {
    const Rect2f view = ViewRect();
    return {(point.x - view.x0) / Scale(), (view.y1 - point.y) / Scale()};
}
