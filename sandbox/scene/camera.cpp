/*
 * Keeps a point on the island and an orbit around it (two angles and a distance), and makes the
 * view out of them. The event handlers are static and reach the object through s_camera, so Listen
 * sets that before it hands them over. They change angles and distance at once, while Update moves
 * the point frame by frame.
 */
#include "sandbox/scene/camera.h"
#include "engine/gr/view/grtrans.h"
#include "sandbox/builder/paint.h"
#include "sandbox/scene/island.h"
#include "sandbox/scene/mesh.h"
#include <algorithm>

static Camera * s_camera;  // of the program's one interactive context

void Camera::Listen() {
    s_camera = this;
    EventSetHandler(EVENT_MOUSE_DOWN, OnPress);
    EventSetHandler(EVENT_MOUSE_DRAG, OnDrag);
    EventSetHandler(EVENT_MOUSE_MOVE, OnMove);
    EventSetHandler(EVENT_MOUSE_WHEEL, OnWheel);
}

void Camera::Turn(f32 x, f32 y) {
    m_around -= x * 4;
    // 1.4 stays short of a right angle (1.57): looking straight down, the up vector in LoadView
    // would have no length.
    m_up = std::clamp(m_up - y * 2.5f, -0.1f, 1.4f);
}

void Camera::OnPress(const EventHdr *, const void * data) {
    const auto * mouse = static_cast<const EventMouse *>(data);
    s_camera->m_isDrifting = false;
    s_camera->m_mouse = {mouse->x, mouse->y};
    EventCaptureMouse(mouse->button);
}

void Camera::OnDrag(const EventHdr *, const void * data) {
    const auto * mouse = static_cast<const EventMouse *>(data);
    s_camera->Turn(mouse->x, mouse->y);
}

// The mouse is not captured in a window without the focus; its way is as good.
void Camera::OnMove(const EventHdr *, const void * data) {
    const auto * mouse = static_cast<const EventMouse *>(data);
    // The way is the difference to the last place, which OnPress and each move write down.
    if (mouse->buttons) s_camera->Turn(mouse->x - s_camera->m_mouse.x, mouse->y - s_camera->m_mouse.y);
    s_camera->m_mouse = {mouse->x, mouse->y};
}

void Camera::OnWheel(const EventHdr *, const void * data) {
    // The wheel's way comes in the button field, negative in one direction, hence the signed cast.
    // One notch of 120 takes 22 to 22 * 0.88 = 19.36.
    const f32 notches =
        static_cast<f32>(static_cast<i32>(static_cast<const EventMouse *>(data)->button)) / 120;
    s_camera->m_away = std::clamp(s_camera->m_away * std::pow(0.88f, notches), 4.0f, 60.0f);
}

Coord3f Camera::Direction() const {
    return {std::cos(m_around) * std::cos(m_up), std::sin(m_around) * std::cos(m_up), std::sin(m_up)};
}

void Camera::Update(f32 seconds) {
    static constexpr struct {
        u32 keys[2];
        f32 forward;
        f32 right;
    } WALK[] = {{{'W', OS_KEY_UP}, 1, 0},
                {{'S', OS_KEY_DOWN}, -1, 0},
                {{'A', OS_KEY_LEFT}, 0, -1},
                {{'D', OS_KEY_RIGHT}, 0, 1}};
    constexpr f32 SPEED = 9, DRIFT = 0.035f;
    const Coord3f forward = Unit({-std::cos(m_around), -std::sin(m_around), 0}),
                  right = {-forward.y, forward.x, 0};
    for (const auto & way : WALK) {
        if (!EventIsKeyDown(way.keys[0]) && !EventIsKeyDown(way.keys[1])) continue;
        m_target = m_target + (forward * way.forward + right * way.right) * (SPEED * seconds);
        m_isDrifting = false;
    }
    const f32 away = std::hypot(m_target.x, m_target.y), reach = 45;
    // Past 45 the point is drawn back along its radius: (60, 0) becomes (45, 0).
    if (away > reach) m_target = {m_target.x * reach / away, m_target.y * reach / away, m_target.z};
    const f32 height = std::max(IslandHeight(m_target.x, m_target.y), 0.0f) + 2.1f;
    // Closes a part of the gap each frame, 8% in 0.02 s; the limit of 1 keeps a frame longer than
    // 0.25 s from overshooting.
    m_target.z += (height - m_target.z) * std::min(seconds * 4, 1.0f);
    if (m_isDrifting) m_around += DRIFT * seconds;
}

Coord3f Camera::Eye() const {
    const Coord3f eye = m_target + Direction() * m_away;
    return {eye.x, eye.y, std::max(eye.z, std::max(IslandHeight(eye.x, eye.y), 0.0f) + 0.8f)};
}

void Camera::LoadView(bool isMirrored) const {
    Coord3f eye = Eye(), target = m_target;
    if (isMirrored) {
        // Water lies at z = 0, so both heights are negated; up is worked out afterwards and fits
        // the mirrored direction.
        eye.z = -eye.z;
        target.z = -target.z;
    }
    const Coord3f forward = Unit(target - eye), up = Unit(Coord3f{0, 0, 1} - forward * forward.z);
    GrTransformIdentity(GR_TRANSFORM_VIEW);
    GrTransformLookAt(GR_TRANSFORM_VIEW, eye, target, up);
}
