#include "qv/ui/game/book/bkturner.h"
#include "base/os/system/exetime.h"
#include <algorithm>
#include <cmath>
#include <utility>

constexpr f32 LEFT_END = 0, RIGHT_END = BkTurner::BOOK.x;
constexpr f32 BY_HAND = 0.15f, BY_ITSELF = 0.1f;  // how slowly the sheet follows, seconds

void BkTurner::Open(u32 pageCount) {
    m_pageCount = pageCount;
    Settle(0);
}

void BkTurner::SetPageCount(u32 pageCount) {
    m_pageCount = pageCount;
    if (m_front >= pageCount || m_target >= pageCount) Settle(0);
}

void BkTurner::Settle(u32 page) {
    m_edge = {BY_ITSELF, LEFT_END, LEFT_END, 0};
    m_front = m_target = page;
    m_turning = NO_PAGE;
    m_way = NOWHERE;
    m_pressed = PARTS;
}

// The next sheet on the way to the target, from its other end.
void BkTurner::Begin(Way way) {
    m_way = way;
    m_edge.value = way == FORWARD ? RIGHT_END : LEFT_END;
    m_edge.target = way == FORWARD ? LEFT_END : RIGHT_END;
    m_turning = way == FORWARD ? m_front + 1 : m_front - 1;
}

// --- by itself

BkSound BkTurner::GoTo(u32 page) {
    constexpr u32 TURNS = 3;
    if (page >= m_pageCount) return BkSound::NONE;
    const bool isForward = page > m_front;
    if ((isForward ? page - m_front : m_front - page) > TURNS)
        Settle(isForward ? page - TURNS : page + TURNS);
    const u32 distance = isForward ? page - m_front : m_front - page;
    m_edge.smoothTime = BY_ITSELF;
    m_pressed = PARTS;
    m_target = page;
    m_isHeard = distance < TURNS;
    if (!distance) {
        if (!IsAtRest()) m_edge.target = m_way == FORWARD ? RIGHT_END : LEFT_END;  // it turns back
        return BkSound::TURN;
    }
    const bool wasAtRest = IsAtRest();
    const f32 edge = m_edge.value;
    Begin(isForward ? FORWARD : BACK);
    if (!wasAtRest) m_edge.value = edge;  // it goes on from where it is
    return m_isHeard ? BkSound::TURN : BkSound::RIFFLE;
}

BkSound BkTurner::Tick(f32 seconds) {
    if (!IsAtRest()) {
        MathSmoothDamp(&m_edge, seconds);
        m_edge.value = std::clamp(m_edge.value, LEFT_END, RIGHT_END);
        if (std::fabs(m_edge.value - m_edge.target) < 1) m_edge.value = m_edge.target;
    }
    if (m_target == m_front || m_pressed != PARTS || !IsAtRest()) return BkSound::NONE;
    const Way way = m_target > m_front ? FORWARD : BACK;
    m_front = way == FORWARD ? m_front + 1 : m_front - 1;
    if (m_front == m_target) {
        m_turning = NO_PAGE;
        return BkSound::NONE;
    }
    Begin(way);
    return m_isHeard ? BkSound::TURN : BkSound::NONE;
}

// --- by hand

BkTurner::Part BkTurner::PartAt(const Coord2f & point) {
    constexpr f32 CORNER = 64;
    if (point.x < 0 || point.y < 0 || point.x >= BOOK.x || point.y >= BOOK.y) return PARTS;
    const bool isRight = point.x >= BOOK.x / 2;
    if (point.x >= CORNER && point.x < BOOK.x - CORNER) return isRight ? RIGHT : LEFT;
    if (point.y < CORNER) return isRight ? RIGHT_BOTTOM : LEFT_BOTTOM;
    if (point.y >= BOOK.y - CORNER) return isRight ? RIGHT_TOP : LEFT_TOP;
    return isRight ? RIGHT : LEFT;
}

bool BkTurner::Press(const Coord2f & point, u32 ms) {
    const Part part = PartAt(point);
    if (m_target != m_front || part == PARTS || !m_pageCount) return false;
    if (IsRight(part) ? m_front + 1 >= m_pageCount : !m_front) return false;
    Begin(IsRight(part) ? FORWARD : BACK);
    m_edge.smoothTime = BY_HAND;
    m_pressed = part;
    m_pressMs = ms;
    Drag(point.x);
    return true;
}

void BkTurner::Drag(f32 x) {
    if (m_pressed != PARTS) m_edge.target = std::clamp(x, LEFT_END, RIGHT_END);
}

BkSound BkTurner::Release(const Coord2f & point, u32 ms) {
    constexpr f32 FAR_BACK = 0.35f * BOOK.x, FAR_FORWARD = 0.65f * BOOK.x;
    constexpr i32 QUICK_MS = 1000;
    const Part pressed = std::exchange(m_pressed, PARTS);
    if (pressed == PARTS) return BkSound::NONE;
    const bool isForward = m_way == FORWARD;
    const bool isClick = IsCorner(pressed) && PartAt(point) == pressed;
    const bool turns = isClick || (isForward ? point.x < FAR_FORWARD : point.x > FAR_BACK);
    if (turns) m_target = isForward ? m_front + 1 : m_front - 1;
    m_edge.target = isForward == turns ? LEFT_END : RIGHT_END;
    return turns && ExeTimeDiff(ms, m_pressMs) < QUICK_MS ? BkSound::TURN : BkSound::SETTLES;
}
