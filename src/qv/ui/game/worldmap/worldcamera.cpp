#include "qv/ui/game/worldmap/worldcamera.h"
#include <algorithm>

WorldCamera::WorldCamera(const ConstRect & bounds)
    : m_bounds{static_cast<f32>(bounds.x0), static_cast<f32>(bounds.y0), static_cast<f32>(bounds.x1),
               static_cast<f32>(bounds.y1)} {}

bool WorldCamera::SetSize(const Coord2f & size) {
    if (size.x == m_size.x && size.y == m_size.y) return false;
    m_size = size;
    SetCentre(m_smooth.target, true);
    return true;
}

void WorldCamera::SetCentre(const Coord2f & point, bool isAtOnce) {
    const auto clamp = [](f32 at, f32 size, f32 low, f32 high) {
        return size < high - low ? std::clamp(at, low + size / 2, high - size / 2) : (low + high) / 2;
    };
    if (!GmMapIsValidPoint(point)) return;
    m_smooth.target = {clamp(point.x, m_size.x, m_bounds.x0, m_bounds.x1),
                       clamp(point.y, m_size.y, m_bounds.y0, m_bounds.y1)};
    if (isAtOnce) m_smooth.value = m_smooth.target, m_smooth.velocity = {0, 0};
}

bool WorldCamera::Advance(f32 seconds) {
    constexpr f32 CLOSE = 0.01f;
    const f32 x = m_smooth.target.x - m_smooth.value.x, y = m_smooth.target.y - m_smooth.value.y;
    if (x == 0 && y == 0) return false;
    if (x * x + y * y < CLOSE * CLOSE)
        m_smooth.value = m_smooth.target, m_smooth.velocity = {0, 0};
    else
        MathSmoothDamp2(&m_smooth, seconds);
    return true;
}

f32 WorldCamera::Scale() const {
    const f32 whole =
        m_size.x < m_size.y ? (m_bounds.x1 - m_bounds.x0) / m_size.x : (m_bounds.y1 - m_bounds.y0) / m_size.y;
    return whole * (1 - m_nearness) + m_nearness;
}

Rect2f WorldCamera::View() const {
    const f32 far = 1 - m_nearness, x = m_size.x * Scale() / 2, y = m_size.y * Scale() / 2;
    const Coord2f middle = {m_smooth.value.x * m_nearness + (m_bounds.x0 + m_bounds.x1) / 2 * far,
                            m_smooth.value.y * m_nearness + (m_bounds.y0 + m_bounds.y1) / 2 * far};
    return {middle.x - x, middle.y - y, middle.x + x, middle.y + y};
}

Coord2f WorldCamera::FrameToMap(const Coord2f & point) const {
    const Rect2f view = View();
    return {view.x0 + point.x * Scale(), view.y1 - point.y * Scale()};
}
Coord2f WorldCamera::MapToFrame(const Coord2f & point) const {
    const Rect2f view = View();
    return {(point.x - view.x0) / Scale(), (view.y1 - point.y) / Scale()};
}
