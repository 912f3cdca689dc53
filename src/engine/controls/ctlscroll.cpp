/*
 * Runs a scroll bar that reports what the user wants and leaves the scrolling to its parent.
 * Mouse, key, timer and time messages enter through OnMessage and lead to ScrollStepped or
 * ScrollMoved; the stored position changes only in SetState, which the public setters call.
 * Drawing, hit tests and dragging share CalcGeometry, which works with the size kept by the last
 * Draw, so mouse offsets mean nothing before the first one. A notification can destroy the
 * control, so code that continues after one must look at its result first.
 */
#include "engine/controls/ctlscroll.h"
#include "engine/controls/ctlinstance.h"
#include "engine/frame/input/frunused.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr u32 REPEAT_TIMER = 0;
// With the pointer held on an arrow, steps come at once, after half a second, and then every tenth
// of a second.
constexpr f32 FIRST_REPEAT_SECONDS = 0.5f, NEXT_REPEAT_SECONDS = 0.1f;

// Lengths and offsets along the bar, from the top of a vertical bar or the left of a horizontal one. So most
// functions need not distinguish the two.
struct BarGeometry {
    f32 length;       // length of the whole bar
    f32 arrowLength;  // length of one arrow
    f32 thumbLength;
    // Stays 0 if everything fits into the page, so it must be tested before dividing by it.
    f32 offsetPerPos;  // thumb offset per scroll position
    f32 thumbStart;
};

class CtlScroll : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);

    CtlScrollElement Element() const { return m_pressedElement; }
    u32 Page() const { return m_pageSize; }
    i32 Pos() const { return m_pos; }
    CtlRange Range() const { return m_range; }
    // A page of 0 would let MaxPos go one beyond the end of the range, hence the minimum of 1.
    void SetPage(u32 pageSize) { SetState(m_range, std::max(1u, pageSize), m_pos); }
    void SetPos(i32 pos) { SetState(m_range, m_pageSize, pos); }
    // A reversed range is refused and the old one stays, since PositionCount would otherwise be
    // zero or negative. The current position is clamped to the new range without a notification.
    void SetRange(const CtlRange & range) {
        SetState(VERIFY(range.min <= range.max) ? range : m_range, m_pageSize, m_pos);
    }
    void EnsureVisible(i64 first, i64 end);
    void Animate(i32 delta);

private:
    void SetState(const CtlRange & range, u32 pageSize, i32 pos);
    bool OnContentRequest(const FrameMsgContentRequest & request) const;
    void OnKey(const FrameKey & key);
    void OnPress(const FrameMouse & mouse);
    void OnMove(const FrameMouse & mouse);
    void OnRelease();
    void RepeatStep(f32 seconds);
    void AdvanceAnimation(f32 seconds);

    void Draw(const FrameMsgDraw & draw);
    void DrawPart(CtlScrollPart part, f32 begin, f32 end, FrameLayer layer) const;
    Coord2f Measure(const Coord2f & limit) const;

    BarGeometry CalcGeometry() const;
    CtlScrollElement FindElementAt(f32 offset) const;
    i32 GetPosAtThumb(f32 thumbStart) const;
    i32 ClampPos(i64 pos) const;
    // The last position that still fills the page. With the range 0 to 99 and a page of 20 it is
    // 80; with a page of 200 it is 0, the start of the range.
    i64 MaxPos() const { return std::max<i64>(m_range.min, i64{m_range.max} - m_pageSize + 1); }
    // Needs 64 bits: the widest CtlRange holds 2^32 positions.
    i64 PositionCount() const { return i64{m_range.max} - m_range.min + 1; }

    bool NotifyStep(CtlScrollElement element);  // returns false if the frame has been destroyed
    // Sends the clamped position but leaves m_pos alone; the parent has to call CtlScrollSetPos
    // for the bar to follow.
    bool NotifyMove(i64 pos);
    void Refresh();  // redraws the thumb

    // The y coordinates of the frame grow upwards while offsets along the bar grow downwards, so
    // the vertical case is mirrored here. DrawPart does the reverse.
    f32 GetOffsetAlongBar(const Coord2f & point) const { return IsVertical() ? m_size.y - point.y : point.x; }
    bool IsVertical() const { return !Has(CTLSCROLL_STYLE_HORIZONTAL); }
    bool Has(u32 styles) const { return FrameTestStyles(Id(), styles) != 0; }

    CtlRange m_range;
    u32 m_pageSize = 1;
    i32 m_pos = 0;
    Coord2f m_size = {};  // size when the bar was last drawn
    CtlScrollElement m_pressedElement = CTLSCROLL_ELEMENT_NONE;
    f32 m_mouseOffset = 0;        // offset of the last mouse event while an element was pressed
    f32 m_grabOffset = 0;         // from the start of the thumb to the pointer that drags it
    i32 m_animationDistance = 0;  // total distance of the running animation; 0: none
    i32 m_animatedDistance = 0;   // part of it that is done
    f32 m_animationSeconds = 0;
};

}  // namespace

// --- positions ----------------------------------------------------------------------------------------

i32 CtlScroll::ClampPos(i64 pos) const {
    // MaxPos is never below m_range.min, as std::clamp requires, and never above m_range.max, so
    // the result fits into an i32.
    return static_cast<i32>(std::clamp<i64>(pos, m_range.min, MaxPos()));
}

// Example: a vertical bar of 12 by 200 without skin metrics has arrows of 12 and a track of 176.
// With the range 0 to 99, a page of 20 and position 40, the thumb is 176 * 20 / 100 = 35.2 long,
// each position moves it by (176 - 35.2) / 80 = 1.76, and it starts at 12 + 40 * 1.76 = 82.4.
BarGeometry CtlScroll::CalcGeometry() const {
    constexpr f32 MIN_THUMB_LENGTH = 32;
    const auto metrics = FrameQuery<CtlScrollMsgMetrics>(Id());
    const f32 length = IsVertical() ? m_size.y : m_size.x, thickness = IsVertical() ? m_size.x : m_size.y;
    // Arrows are square unless the skin gives a length. Half the bar is the limit, so on a short
    // bar the two cannot overlap and the track length cannot become negative.
    const f32 arrowLength = std::min(metrics.arrowLength > 0 ? metrics.arrowLength : thickness, length / 2);
    const f32 trackLength = length - 2 * arrowLength;
    BarGeometry geometry = {.length = length,
                            .arrowLength = arrowLength,
                            .thumbLength = trackLength,
                            .offsetPerPos = 0,
                            .thumbStart = arrowLength};
    const i64 positions = PositionCount();
    // Everything is visible: the thumb fills the track and cannot move. Returning here also keeps
    // the divisor below above zero.
    if (m_pageSize >= positions) return geometry;
    geometry.thumbLength = trackLength * static_cast<f32>(m_pageSize) / static_cast<f32>(positions);
    // A long range would make the thumb too small to grab. On a track shorter than 64 it gets half
    // the track, so that it still has room to move. offsetPerPos must be computed after this, from
    // the final length.
    if (geometry.thumbLength < MIN_THUMB_LENGTH)
        geometry.thumbLength = std::min(trackLength / 2, MIN_THUMB_LENGTH);
    geometry.offsetPerPos = (trackLength - geometry.thumbLength) / static_cast<f32>(positions - m_pageSize);
    // Counts positions from the upper or left end. In a reversed bar that end is MaxPos, so
    // position 80 of 0 to 80 gives 0 steps.
    const i64 steps = Has(CTLSCROLL_STYLE_REVERSE) ? MaxPos() - m_pos : i64{m_pos} - m_range.min;
    geometry.thumbStart = arrowLength + static_cast<f32>(steps) * geometry.offsetPerPos;
    // A dragged thumb follows the pointer smoothly and ignores m_pos, so calls of CtlScrollSetPos
    // by the parent do not make it jump during the drag.
    if (m_pressedElement == CTLSCROLL_ELEMENT_THUMB)
        geometry.thumbStart = std::clamp(m_mouseOffset - m_grabOffset, arrowLength,
                                         arrowLength + trackLength - geometry.thumbLength);
    return geometry;
}

// The inverse of the thumbStart calculation, rounded to the nearest position. With the numbers
// above, a thumb at 100 gives (100 - 12) / 1.76 = 50 steps. It uses only arrowLength and
// offsetPerPos, which do not depend on the drag, so it can also be asked about an earlier pointer
// offset.
i32 CtlScroll::GetPosAtThumb(f32 thumbStart) const {
    const BarGeometry geometry = CalcGeometry();
    const f64 steps = geometry.offsetPerPos > 0
                          ? std::nearbyint((thumbStart - geometry.arrowLength) / geometry.offsetPerPos)
                          : 0;
    // Limited while still floating point, so that the cast cannot overflow when the pointer is far
    // outside the bar. ClampPos then applies the tighter limit of MaxPos.
    const i64 clampedSteps = static_cast<i64>(std::clamp(steps, 0.0, static_cast<f64>(PositionCount())));
    return ClampPos(Has(CTLSCROLL_STYLE_REVERSE) ? MaxPos() - clampedSteps : m_range.min + clampedSteps);
}

// The arrows are tested before the track, so what is left lies between them and only has to be
// compared with the thumb.
CtlScrollElement CtlScroll::FindElementAt(f32 offset) const {
    const BarGeometry geometry = CalcGeometry();
    if (offset < 0 || offset > geometry.length) return CTLSCROLL_ELEMENT_NONE;
    if (offset < geometry.arrowLength) return CTLSCROLL_ELEMENT_BACK;
    if (offset > geometry.length - geometry.arrowLength) return CTLSCROLL_ELEMENT_FORWARD;
    if (offset < geometry.thumbStart) return CTLSCROLL_ELEMENT_PAGE_BACK;
    if (offset > geometry.thumbStart + geometry.thumbLength) return CTLSCROLL_ELEMENT_PAGE_FORWARD;
    return CTLSCROLL_ELEMENT_THUMB;
}

// --- appearance ---------------------------------------------------------------------------------------

void CtlScroll::Refresh() { FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_IMAGE)); }

// Takes offsets along the bar and spans its full thickness. Empty parts, such as a track without
// length, are not requested.
void CtlScroll::DrawPart(CtlScrollPart part, f32 begin, f32 end, FrameLayer layer) const {
    const Rect2f rect = IsVertical() ? Rect2f{0, m_size.y - end, m_size.x, m_size.y - begin}
                                     : Rect2f{begin, 0, end, m_size.y};
    if (!MathRectIsEmpty(rect)) FrameContentRequest(Id(), part, rect, layer);
}

void CtlScroll::Draw(const FrameMsgDraw & draw) {
    // Must come first: CalcGeometry reads m_size, and so do the mouse handlers until the next
    // draw.
    m_size = draw.size;
    const BarGeometry geometry = CalcGeometry();
    const f32 trackEnd = geometry.length - geometry.arrowLength;
    const bool hasTrack = !Has(CTLSCROLL_STYLE_ARROWS_ONLY);
    // The thumb has the image layer to itself, so Refresh can renew it without requesting the
    // arrows and the track again.
    if (draw.Has(FRAME_LAYER_IMAGE) && hasTrack)
        DrawPart(CTLSCROLL_PART_THUMB, geometry.thumbStart, geometry.thumbStart + geometry.thumbLength,
                 FRAME_LAYER_IMAGE);
    if (!draw.Has(FRAME_LAYER_FACE)) return;
    if (hasTrack) DrawPart(CTLSCROLL_PART_TRACK, geometry.arrowLength, trackEnd, FRAME_LAYER_FACE);
    DrawPart(CTLSCROLL_PART_BACK, 0, geometry.arrowLength, FRAME_LAYER_FACE);
    DrawPart(CTLSCROLL_PART_FORWARD, trackEnd, geometry.length, FRAME_LAYER_FACE);
}

bool CtlScroll::OnContentRequest(const FrameMsgContentRequest & request) const {
    // Indexed by CtlScrollPart.
    static constexpr u32 COLORS[] = {0, 0xFF606060, 0xFF606060, 0xFFC8C8C8, 0xFF808080};
    // Part 0 and unknown parts are left to the base procedure: on false, OnMessage passes the
    // request on.
    if (!request.part || request.part >= ArrayLength(COLORS)) return false;
    FrameContentAddColor(Id(), request.rect, COLORS[request.part], request.layer, request.model);
    return true;
}

Coord2f CtlScroll::Measure(const Coord2f & limit) const {
    constexpr f32 DEFAULT_THICKNESS = 12, DEFAULT_ARROWS_LENGTH = 24;
    const auto metrics = FrameQuery<CtlScrollMsgMetrics>(Id());
    const f32 thickness = metrics.thickness > 0 ? metrics.thickness : DEFAULT_THICKNESS;
    f32 length = metrics.arrowLength > 0 ? 2 * metrics.arrowLength : DEFAULT_ARROWS_LENGTH;
    // A bar with a track takes all the length it is offered; one with arrows only stays as long as
    // its two arrows.
    if (!Has(CTLSCROLL_STYLE_ARROWS_ONLY)) length = std::max(length, IsVertical() ? limit.y : limit.x);
    return IsVertical() ? Coord2f{thickness, length} : Coord2f{length, thickness};
}

// --- input --------------------------------------------------------------------------------------------

bool CtlScroll::NotifyStep(CtlScrollElement element) {
    // Lines and pages, indexed by CtlScrollElement.
    static constexpr ScrollStepped STEPS[] = {{}, {1, 0}, {-1, 0}, {0, 1}, {0, -1}};
    // In a reversed bar positions fall towards the forward end, so the forward arrow sends -1
    // lines instead of 1. STEPS has no entry for the thumb, so callers must not pass
    // CTLSCROLL_ELEMENT_THUMB.
    const i32 direction = Has(CTLSCROLL_STYLE_REVERSE) ? -1 : 1;
    return Notify(ScrollStepped{direction * STEPS[element].lines, direction * STEPS[element].pages});
}

bool CtlScroll::NotifyMove(i64 pos) { return Notify(ScrollMoved{ClampPos(pos)}); }

// Arrows and the track repeat while they are held and the pointer is over them.
void CtlScroll::RepeatStep(f32 seconds) {
    // Called for the press itself and then by the timer. While paging, the thumb finally arrives
    // under the pointer, FindElementAt no longer returns the pressed element, and the steps pause.
    if (m_pressedElement == CTLSCROLL_ELEMENT_NONE || m_pressedElement == CTLSCROLL_ELEMENT_THUMB) return;
    // NotifyStep returns false if the control was destroyed.
    if (FindElementAt(m_mouseOffset) == m_pressedElement && !NotifyStep(m_pressedElement)) return;
    // Read again because the handler of the notification may have ended the press. The timer is
    // also set when no step was sent, so stepping resumes once the pointer returns to the element.
    if (m_pressedElement != CTLSCROLL_ELEMENT_NONE) FrameSetTimer(Id(), REPEAT_TIMER, seconds);
}

void CtlScroll::OnPress(const FrameMouse & mouse) {
    constexpr u32 ONLY_LEFT_BUTTON = 1u << FRAME_BUTTON_LEFT;
    if (mouse.buttons != ONLY_LEFT_BUTTON) return;
    // Stops a running animation, which would otherwise keep moving the content against the user.
    m_animationDistance = 0;
    m_mouseOffset = GetOffsetAlongBar(mouse.point);
    const CtlScrollElement element = FindElementAt(m_mouseOffset);
    // Must be computed before m_pressedElement is set. Once that is the thumb, CalcGeometry
    // derives thumbStart from m_grabOffset, the very value needed here.
    m_grabOffset = m_mouseOffset - CalcGeometry().thumbStart;
    m_pressedElement = element;
    FrameContentClear(Id());  // causes a redraw
    RepeatStep(FIRST_REPEAT_SECONDS);
}

void CtlScroll::OnMove(const FrameMouse & mouse) {
    constexpr u32 LEFT_BUTTON_BIT = 1u << FRAME_BUTTON_LEFT;
    if (!(mouse.buttons & LEFT_BUTTON_BIT) || m_pressedElement == CTLSCROLL_ELEMENT_NONE) return;
    // Stored for arrows and track too, since RepeatStep checks whether the pointer is still over
    // the pressed element.
    const f32 oldOffset = std::exchange(m_mouseOffset, GetOffsetAlongBar(mouse.point));
    if (m_pressedElement != CTLSCROLL_ELEMENT_THUMB) return;
    Refresh();
    const i32 pos = GetPosAtThumb(m_mouseOffset - m_grabOffset);
    // Compares two pointer offsets and not m_pos, so each change of position is sent once, even if
    // the parent has not followed yet. The redraw above is needed anyway, as the thumb also moves
    // between positions.
    if (pos != GetPosAtThumb(oldOffset - m_grabOffset)) NotifyMove(pos);
}

// With no element pressed, CalcGeometry uses m_pos again, so a dragged thumb settles on the
// position that the parent has set.
void CtlScroll::OnRelease() {
    m_pressedElement = CTLSCROLL_ELEMENT_NONE;
    FrameContentClear(Id());  // causes a redraw
    FrameKillTimer(Id(), REPEAT_TIMER);
}

void CtlScroll::OnKey(const FrameKey & key) {
    switch (key.key) {
    case OS_KEY_PAGE_DOWN: NotifyStep(CTLSCROLL_ELEMENT_PAGE_FORWARD); return;
    case OS_KEY_PAGE_UP: NotifyStep(CTLSCROLL_ELEMENT_PAGE_BACK); return;
    case OS_KEY_DOWN:
    case OS_KEY_RIGHT: NotifyStep(CTLSCROLL_ELEMENT_FORWARD); return;
    case OS_KEY_UP:
    case OS_KEY_LEFT: NotifyStep(CTLSCROLL_ELEMENT_BACK); return;
    }
    FrameForwardKey(Id(), key);
}

// If the range does not fit into the page, the end that is nearer is shown.
void CtlScroll::EnsureVisible(i64 first, i64 end) {
    if (!VERIFY(first <= end)) return;
    // 64 bits, because the sum can exceed an i32 near the upper end of the range.
    const i64 pageEnd = i64{m_pos} + m_pageSize;
    const bool startsBefore = (first < m_pos), endsAfter = (end > pageEnd),
               fitsPage = end - first <= m_pageSize;
    // Both false: the range is already visible. Both true: it covers the whole page, and scrolling
    // would show no more of it.
    if (startsBefore == endsAfter) return;
    // Example with position 10 and a page of 5, so 10 to 14 are visible. First 13 and end 17 fit
    // and give 17 - 5 = 12. First 12 and end 18 do not fit, so the start is shown: 12. First 4 and
    // end 12 do not fit either and give 12 - 5 = 7.
    NotifyMove(startsBefore == fitsPage ? first : end - m_pageSize);  // scrolls as little as possible
}

// The animation slows down towards its end. Each step is the difference of rounded totals, so rounding errors do not
// add up.
void CtlScroll::AdvanceAnimation(f32 seconds) {
    constexpr f32 DURATION_SECONDS = 0.25f;
    if (!m_animationDistance) return;
    m_animationSeconds = std::min(m_animationSeconds + seconds, DURATION_SECONDS);
    const f32 remainingFraction = 1 - m_animationSeconds / DURATION_SECONDS;
    const i32 distance =
        static_cast<i32>(std::nearbyint((1 - remainingFraction * remainingFraction) * m_animationDistance));
    // With a distance of 100 and a message every 0.05 seconds, the totals are 36, 64, 84, 96 and
    // 100, so the steps are 36, 28, 20, 12 and 4.
    const i32 step = distance - std::exchange(m_animatedDistance, distance);
    // Cleared before the notification, so that an animation started by its handler is not wiped
    // out afterwards.
    if (m_animationSeconds >= DURATION_SECONDS) m_animationDistance = 0;
    // Relative to m_pos: the parent must have applied the previous step with CtlScrollSetPos, or
    // that step is lost. Nothing may touch members after this call, as it can destroy the control.
    if (step) NotifyMove(i64{m_pos} + step);
}

// --- messages -----------------------------------------------------------------------------------------

void CtlScroll::SetState(const CtlRange & range, u32 pageSize, i32 pos) {
    m_range = range;
    m_pageSize = pageSize;
    // Comes after the range and the page, since both determine the limits. Shrinking the range
    // from 99 to 49 with a page of 20 moves position 80 to 30.
    m_pos = ClampPos(pos);
    Refresh();
}

void CtlScroll::Animate(i32 delta) {
    // What the running animation still owes. If 64 of 100 are done, a further 30 gives a new
    // animation over 66, while -30 drops the rest and goes back 30 from here.
    const i32 remaining = m_animationDistance ? m_animationDistance - m_animatedDistance : 0;
    // A reversal starts immediately.
    m_animationDistance = (remaining > 0) == (delta > 0) ? delta + remaining : delta;
    m_animatedDistance = 0;
    m_animationSeconds = 0;
    FrameSubscribe<FrameMsgTime>(Id());
}

void CtlScroll::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgContentRequest::ID:
        if (OnContentRequest(msg.Data<FrameMsgContentRequest>())) return;
        break;
    case FrameMsgDraw::ID: Draw(msg.Data<FrameMsgDraw>()); break;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        break;
    case FrameMsgKeyDown::ID: OnKey(msg.Data<FrameMsgKeyDown>().key); break;
    case FrameMsgMouseDown::ID: OnPress(msg.Data<FrameMsgMouseDown>()); break;
    case FrameMsgMouseMove::ID: OnMove(msg.Data<FrameMsgMouseMove>()); break;
    case FrameMsgMouseUp::ID:
        if (msg.Data<FrameMsgMouseUp>().button == FRAME_BUTTON_LEFT) OnRelease();
        break;
    case FrameMsgTimer::ID:
        if (msg.Data<FrameMsgTimer>().code == REPEAT_TIMER) RepeatStep(NEXT_REPEAT_SECONDS);
        break;
    case FrameMsgTime::ID: AdvanceAnimation(msg.Data<FrameMsgTime>().seconds); break;
    case CtlScrollMsgMetrics::ID: return;  // the default values apply
    }
    FrameCallBaseProc(msg);
}

void CtlScrollProc(const FrameMsg & msg) { CtlInstanceProc<CtlScroll>(msg); }

void CtlScrollSetRange(FrameId scroll, const CtlRange & range) {
    CtlCall(scroll, &CtlScroll::SetRange, range);
}
void CtlScrollSetPage(FrameId scroll, u32 page) { CtlCall(scroll, &CtlScroll::SetPage, page); }
void CtlScrollSetPos(FrameId scroll, i32 pos) { CtlCall(scroll, &CtlScroll::SetPos, pos); }
CtlRange CtlScrollGetRange(FrameId scroll) { return CtlCall(scroll, &CtlScroll::Range); }
u32 CtlScrollGetPage(FrameId scroll) { return CtlCall(scroll, &CtlScroll::Page); }
i32 CtlScrollGetPos(FrameId scroll) { return CtlCall(scroll, &CtlScroll::Pos); }
// The range 0 to 99 with a page of 100 gives false, with a page of 99 true. The sum is in 64 bits,
// as in PositionCount.
bool CtlScrollIsNeeded(FrameId scroll) {
    const CtlRange range = CtlScrollGetRange(scroll);
    return CtlScrollGetPage(scroll) < i64{range.max} - range.min + 1;
}
void CtlScrollAnimate(FrameId scroll, i32 delta) { CtlCall(scroll, &CtlScroll::Animate, delta); }
void CtlScrollEnsureVisible(FrameId scroll, i32 first, i32 end) {
    CtlCall(scroll, &CtlScroll::EnsureVisible, first, end);
}
CtlScrollElement CtlScrollGetElement(FrameId scroll) { return CtlCall(scroll, &CtlScroll::Element); }
