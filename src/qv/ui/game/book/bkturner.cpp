/*
 * Moves the edge of one turning sheet between the left and right end of the book and keeps track
 * of the current page meanwhile. GoToPage or a drag (Press, DragPageEdge, Release) sets a target
 * page and a target for the edge; Tick, called repeatedly, moves the edge there. m_currentPage
 * advances only when the sheet has landed, so it differs from m_targetPage as long as a turn is
 * due. The returned sounds are left to the caller to play.
 */
#include "qv/ui/game/book/bkturner.h"
#include "base/os/system/exetime.h"
#include <algorithm>
#include <cmath>
#include <utility>

constexpr f32 LEFT_END = 0, RIGHT_END = BkTurner::BOOK_SIZE.x;
// seconds; larger values make the sheet follow more slowly
constexpr f32 DRAG_SMOOTH_SECONDS = 0.15f, AUTO_SMOOTH_SECONDS = 0.1f;

void BkTurner::Open(u32 pageCount) {
    m_pageCount = pageCount;
    StopAt(0);
}

void BkTurner::SetPageCount(u32 pageCount) {
    m_pageCount = pageCount;
    // If either page is gone, the book falls back to page 0 and any turn is dropped.
    if (m_currentPage >= pageCount || m_targetPage >= pageCount) StopAt(0);
}

void BkTurner::StopAt(u32 page) {
    m_pageEdge = {.smoothTime = AUTO_SMOOTH_SECONDS, .value = LEFT_END, .target = LEFT_END, .velocity = 0};
    m_currentPage = m_targetPage = page;
    m_turningPage = NO_PAGE;
    m_direction = NO_DIRECTION;
    m_pressedArea = OUTSIDE;
}

// Starts to turn the next sheet from its resting position.
void BkTurner::StartTurning(Direction direction) {
    m_direction = direction;
    m_pageEdge.value = direction == FORWARD ? RIGHT_END : LEFT_END;
    m_pageEdge.target = direction == FORWARD ? LEFT_END : RIGHT_END;
    // The caller must have checked that this page exists; going back from page 0 would wrap
    // around.
    m_turningPage = direction == FORWARD ? m_currentPage + 1 : m_currentPage - 1;
}

// --- automatic turning

BkSound BkTurner::GoToPage(u32 page) {
    constexpr u32 MAX_TURNS = 3;
    if (page >= m_pageCount) return BkSound::NONE;
    const bool isForward = page > m_currentPage;
    // Long ways are shortened: from page 2 to 10 the book jumps to 7 and turns three sheets; from
    // 10 to 2 it jumps to 5.
    if ((isForward ? page - m_currentPage : m_currentPage - page) > MAX_TURNS)
        StopAt(isForward ? page - MAX_TURNS : page + MAX_TURNS);
    const u32 turnCount = isForward ? page - m_currentPage : m_currentPage - page;
    m_pageEdge.smoothTime = AUTO_SMOOTH_SECONDS;
    m_pressedArea = OUTSIDE;
    m_targetPage = page;
    // One or two sheets each get their own sound. Three get a single RIFFLE at the start, and Tick
    // stays silent.
    m_playsTurnSounds = turnCount < MAX_TURNS;
    if (!turnCount) {
        if (!IsAtRest())
            m_pageEdge.target = m_direction == FORWARD ? RIGHT_END : LEFT_END;  // the page falls back
        return BkSound::TURN;
    }
    const bool wasAtRest = IsAtRest();
    // Saved because StartTurning puts the edge back to its resting position, which would make a
    // moving sheet jump.
    const f32 previousEdge = m_pageEdge.value;
    StartTurning(isForward ? FORWARD : BACK);
    if (!wasAtRest) m_pageEdge.value = previousEdge;  // continues from the current position
    return m_playsTurnSounds ? BkSound::TURN : BkSound::RIFFLE;
}

BkSound BkTurner::Tick(f32 seconds) {
    if (!IsAtRest()) {
        MathSmoothDamp(&m_pageEdge, seconds);
        m_pageEdge.value = std::clamp(m_pageEdge.value, LEFT_END, RIGHT_END);
        // Snaps the last unit, so that the sheet comes to rest instead of creeping closer.
        if (std::fabs(m_pageEdge.value - m_pageEdge.target) < 1) m_pageEdge.value = m_pageEdge.target;
    }
    // A held sheet never completes a turn, even if it lies still at its target.
    if (m_targetPage == m_currentPage || m_pressedArea != OUTSIDE || !IsAtRest()) return BkSound::NONE;
    const Direction direction = m_targetPage > m_currentPage ? FORWARD : BACK;
    m_currentPage = direction == FORWARD ? m_currentPage + 1 : m_currentPage - 1;
    if (m_currentPage == m_targetPage) {
        m_turningPage = NO_PAGE;
        return BkSound::NONE;
    }
    StartTurning(direction);
    return m_playsTurnSounds ? BkSound::TURN : BkSound::NONE;
}

// --- dragging

BkTurner::Area BkTurner::GetAreaAt(const Coord2f & point) {
    constexpr f32 CORNER_SIZE = 64;
    if (point.x < 0 || point.y < 0 || point.x >= BOOK_SIZE.x || point.y >= BOOK_SIZE.y) return OUTSIDE;
    const bool isRight = point.x >= BOOK_SIZE.x / 2;
    if (point.x >= CORNER_SIZE && point.x < BOOK_SIZE.x - CORNER_SIZE) return isRight ? RIGHT : LEFT;
    // y grows upwards, so small values are the bottom corners.
    if (point.y < CORNER_SIZE) return isRight ? RIGHT_BOTTOM : LEFT_BOTTOM;
    if (point.y >= BOOK_SIZE.y - CORNER_SIZE) return isRight ? RIGHT_TOP : LEFT_TOP;
    return isRight ? RIGHT : LEFT;
}

bool BkTurner::Press(const Coord2f & point, u32 ms) {
    const Area area = GetAreaAt(point);
    if (m_targetPage != m_currentPage || area == OUTSIDE || !m_pageCount) return false;
    // With 5 pages, page 4 has no next sheet (4 + 1 >= 5), and page 0 has none before it.
    if (IsRight(area) ? m_currentPage + 1 >= m_pageCount : !m_currentPage) return false;
    StartTurning(IsRight(area) ? FORWARD : BACK);
    m_pageEdge.smoothTime = DRAG_SMOOTH_SECONDS;
    m_pressedArea = area;
    m_pressMs = ms;
    // Works only after m_pressedArea is set, since DragPageEdge ignores calls without a press.
    DragPageEdge(point.x);
    return true;
}

void BkTurner::DragPageEdge(f32 x) {
    if (m_pressedArea != OUTSIDE) m_pageEdge.target = std::clamp(x, LEFT_END, RIGHT_END);
}

BkSound BkTurner::Release(const Coord2f & point, u32 ms) {
    constexpr f32 MIN_X_TO_TURN_BACK = 0.35f * BOOK_SIZE.x, MAX_X_TO_TURN_FORWARD = 0.65f * BOOK_SIZE.x;
    constexpr i32 MAX_QUICK_TURN_MS = 1000;
    const Area pressedArea = std::exchange(m_pressedArea, OUTSIDE);
    if (pressedArea == OUTSIDE) return BkSound::NONE;
    const bool isForward = m_direction == FORWARD;
    // A click on a corner turns the page wherever the sheet is; otherwise a forward sheet must be
    // let go left of 65% of the width, a backward one right of 35%.
    const bool isClick = IsCorner(pressedArea) && GetAreaAt(point) == pressedArea;
    const bool isTurning =
        isClick || (isForward ? point.x < MAX_X_TO_TURN_FORWARD : point.x > MIN_X_TO_TURN_BACK);
    if (isTurning) m_targetPage = isForward ? m_currentPage + 1 : m_currentPage - 1;
    // Forward and turning, or back and falling back, both end on the left; the two mixed cases end
    // on the right.
    m_pageEdge.target = isForward == isTurning ? LEFT_END : RIGHT_END;
    return isTurning && ExeTimeDiff(ms, m_pressMs) < MAX_QUICK_TURN_MS ? BkSound::TURN : BkSound::FALL;
}
