#include "engine/controls/ctlscroll.h"
#include "engine/controls/ctlinstance.h"
#include "engine/frame/input/frunused.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr u32 REPEAT_TIMER = 0;
constexpr f32 FIRST_REPEAT_SECONDS = 0.5f, REPEAT_SECONDS = 0.1f;

// Distances along the bar, counted from its back end: the top of an upright one, the left of the other. So both are
// one, and only rectangles and points from outside are turned.
struct Geometry {
    f32 length;     // of the whole bar
    f32 arrow;      // of one
    f32 thumb;      // its length
    f32 step;       // that the thumb moves for a position
    f32 thumbBack;  // where it begins
};

class CtlScroll : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);

    CtlScrollElement Element() const { return m_element; }
    u32 Page() const { return m_page; }
    i32 Pos() const { return m_pos; }
    CtlRange Range() const { return m_range; }
    void SetPage(u32 page) { Set(m_range, std::max(1u, page), m_pos); }
    void SetPos(i32 pos) { Set(m_range, m_page, pos); }
    void SetRange(const CtlRange & range) {
        Set(VERIFY(range.min <= range.max) ? range : m_range, m_page, m_pos);
    }
    void ShowRange(i64 first, i64 end);
    void Animate(i32 delta);

private:
    void Set(const CtlRange & range, u32 page, i32 pos);
    bool OnContent(const FrameMsgContentRequest & content) const;
    void OnKey(const FrameKey & key);
    void OnPress(const FrameMouse & mouse);
    void OnMove(const FrameMouse & mouse);
    void OnRelease();
    void Repeat(f32 seconds);
    void Advance(f32 seconds);

    void Draw(const FrameMsgDraw & draw);
    void DrawPart(CtlScrollPart part, f32 begin, f32 end, FrameLayer layer) const;
    Coord2f Measure(const Coord2f & limit) const;

    Geometry CalcGeometry() const;
    CtlScrollElement ElementAt(f32 place) const;
    i32 PosOfThumb(f32 thumbBack) const;
    i32 Clamp(i64 pos) const;
    i64 LastPos() const { return std::max<i64>(m_range.min, i64{m_range.max} - m_page + 1); }
    i64 Positions() const { return i64{m_range.max} - m_range.min + 1; }

    bool Ask(CtlScrollElement element);  // tells the parent what it stands for; false: the frame is gone
    bool AskToMove(i64 pos);
    void Refresh();  // the thumb lies elsewhere

    f32 Place(const Coord2f & point) const { return IsUpright() ? m_size.y - point.y : point.x; }
    bool IsUpright() const { return !Has(CTLSCROLL_STYLE_HORIZONTAL); }
    bool Has(u32 styles) const { return FrameTestStyles(Id(), styles) != 0; }

    CtlRange m_range;
    u32 m_page = 1;
    i32 m_pos = 0;
    Coord2f m_size = {};  // as it was last painted
    CtlScrollElement m_element = CTLSCROLL_ELEMENT_NONE;
    f32 m_mouse = 0;    // where it was last while an element was pressed
    f32 m_grip = 0;     // from the thumb's back end to the pointer that drags it
    i32 m_delta = 0;    // to move by in all, of a movement under way
    i32 m_moved = 0;    // of that
    f32 m_elapsed = 0;  //
};

}  // namespace

// --- positions ----------------------------------------------------------------------------------------

i32 CtlScroll::Clamp(i64 pos) const { return static_cast<i32>(std::clamp<i64>(pos, m_range.min, LastPos())); }

Geometry CtlScroll::CalcGeometry() const {
    constexpr f32 LEAST_THUMB = 32;
    const auto metrics = FrameQuery<CtlScrollMsgMetrics>(Id());
    const f32 length = IsUpright() ? m_size.y : m_size.x, thickness = IsUpright() ? m_size.x : m_size.y;
    const f32 arrow = std::min(metrics.arrow > 0 ? metrics.arrow : thickness, length / 2);
    const f32 track = length - 2 * arrow;
    Geometry geometry = {length, arrow, track, 0, arrow};
    const i64 positions = Positions();
    if (m_page >= positions) return geometry;
    geometry.thumb = track * static_cast<f32>(m_page) / static_cast<f32>(positions);
    if (geometry.thumb < LEAST_THUMB) geometry.thumb = std::min(track / 2, LEAST_THUMB);
    geometry.step = (track - geometry.thumb) / static_cast<f32>(positions - m_page);
    const i64 steps = Has(CTLSCROLL_STYLE_REVERSE) ? LastPos() - m_pos : i64{m_pos} - m_range.min;
    geometry.thumbBack = arrow + static_cast<f32>(steps) * geometry.step;
    if (m_element == CTLSCROLL_ELEMENT_THUMB)
        geometry.thumbBack = std::clamp(m_mouse - m_grip, arrow, arrow + track - geometry.thumb);
    return geometry;
}

i32 CtlScroll::PosOfThumb(f32 thumbBack) const {
    const Geometry geometry = CalcGeometry();
    const f64 steps = geometry.step > 0 ? std::nearbyint((thumbBack - geometry.arrow) / geometry.step) : 0;
    const i64 count = static_cast<i64>(std::clamp(steps, 0.0, static_cast<f64>(Positions())));
    return Clamp(Has(CTLSCROLL_STYLE_REVERSE) ? LastPos() - count : m_range.min + count);
}

CtlScrollElement CtlScroll::ElementAt(f32 place) const {
    const Geometry geometry = CalcGeometry();
    if (place < 0 || place > geometry.length) return CTLSCROLL_ELEMENT_NONE;
    if (place < geometry.arrow) return CTLSCROLL_ELEMENT_BACK;
    if (place > geometry.length - geometry.arrow) return CTLSCROLL_ELEMENT_FORWARD;
    if (place < geometry.thumbBack) return CTLSCROLL_ELEMENT_PAGE_BACK;
    if (place > geometry.thumbBack + geometry.thumb) return CTLSCROLL_ELEMENT_PAGE_FORWARD;
    return CTLSCROLL_ELEMENT_THUMB;
}

// --- what it looks like -------------------------------------------------------------------------------

void CtlScroll::Refresh() { FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_IMAGE)); }

void CtlScroll::DrawPart(CtlScrollPart part, f32 begin, f32 end, FrameLayer layer) const {
    const Rect2f rect =
        IsUpright() ? Rect2f{0, m_size.y - end, m_size.x, m_size.y - begin} : Rect2f{begin, 0, end, m_size.y};
    if (!MathRectIsEmpty(rect)) FrameContentRequest(Id(), part, 0, rect, layer);
}

void CtlScroll::Draw(const FrameMsgDraw & draw) {
    m_size = draw.size;
    const Geometry geometry = CalcGeometry();
    const f32 trackEnd = geometry.length - geometry.arrow;
    const bool hasTrack = !Has(CTLSCROLL_STYLE_ARROWS_ONLY);
    if (draw.Has(FRAME_LAYER_IMAGE) && hasTrack)
        DrawPart(CTLSCROLL_PART_THUMB, geometry.thumbBack, geometry.thumbBack + geometry.thumb,
                 FRAME_LAYER_IMAGE);
    if (!draw.Has(FRAME_LAYER_FACE)) return;
    if (hasTrack) DrawPart(CTLSCROLL_PART_TRACK, geometry.arrow, trackEnd, FRAME_LAYER_FACE);
    DrawPart(CTLSCROLL_PART_BACK, 0, geometry.arrow, FRAME_LAYER_FACE);
    DrawPart(CTLSCROLL_PART_FORWARD, trackEnd, geometry.length, FRAME_LAYER_FACE);
}

bool CtlScroll::OnContent(const FrameMsgContentRequest & content) const {
    static constexpr u32 COLORS[] = {0, 0xFF606060, 0xFF606060, 0xFFC8C8C8, 0xFF808080};  // by part
    if (!content.kind || content.kind >= ArrayLength(COLORS)) return false;
    FrameContentAddColor(Id(), content.rect, COLORS[content.kind], content.layer, content.model);
    return true;
}

Coord2f CtlScroll::Measure(const Coord2f & limit) const {
    constexpr f32 THICKNESS = 12, ARROWS = 24;
    const auto metrics = FrameQuery<CtlScrollMsgMetrics>(Id());
    const f32 thickness = metrics.thickness > 0 ? metrics.thickness : THICKNESS;
    f32 length = metrics.arrow > 0 ? 2 * metrics.arrow : ARROWS;
    if (!Has(CTLSCROLL_STYLE_ARROWS_ONLY)) length = std::max(length, IsUpright() ? limit.y : limit.x);
    return IsUpright() ? Coord2f{thickness, length} : Coord2f{length, thickness};
}

// --- what the player wants ----------------------------------------------------------------------------

bool CtlScroll::Ask(CtlScrollElement element) {
    static constexpr ScrollStepped STEPS[] = {{}, {1, 0}, {-1, 0}, {0, 1}, {0, -1}};  // by element
    const i32 forward = Has(CTLSCROLL_STYLE_REVERSE) ? -1 : 1;
    return Notify(ScrollStepped{forward * STEPS[element].lines, forward * STEPS[element].pages});
}

bool CtlScroll::AskToMove(i64 pos) { return Notify(ScrollMoved{Clamp(pos)}); }

// An arrow, or the track, goes on while it is held and the pointer stays on it.
void CtlScroll::Repeat(f32 seconds) {
    if (m_element == CTLSCROLL_ELEMENT_NONE || m_element == CTLSCROLL_ELEMENT_THUMB) return;
    if (ElementAt(m_mouse) == m_element && !Ask(m_element)) return;
    if (m_element != CTLSCROLL_ELEMENT_NONE) FrameSetTimer(Id(), REPEAT_TIMER, seconds);
}

void CtlScroll::OnPress(const FrameMouse & mouse) {
    constexpr u32 LEFT_ALONE = 1u << FRAME_BUTTON_LEFT;
    if (mouse.buttons != LEFT_ALONE) return;
    m_delta = 0;
    m_mouse = Place(mouse.point);
    const CtlScrollElement element = ElementAt(m_mouse);
    m_grip = m_mouse - CalcGeometry().thumbBack;
    m_element = element;
    FrameContentClear(Id());
    Repeat(FIRST_REPEAT_SECONDS);
}

void CtlScroll::OnMove(const FrameMouse & mouse) {
    constexpr u32 LEFT = 1u << FRAME_BUTTON_LEFT;
    if (!(mouse.buttons & LEFT) || m_element == CTLSCROLL_ELEMENT_NONE) return;
    const f32 before = std::exchange(m_mouse, Place(mouse.point));
    if (m_element != CTLSCROLL_ELEMENT_THUMB) return;
    Refresh();
    const i32 pos = PosOfThumb(m_mouse - m_grip);
    if (pos != PosOfThumb(before - m_grip)) AskToMove(pos);
}

void CtlScroll::OnRelease() {
    m_element = CTLSCROLL_ELEMENT_NONE;
    FrameContentClear(Id());
    FrameKillTimer(Id(), REPEAT_TIMER);
}

void CtlScroll::OnKey(const FrameKey & key) {
    switch (key.key) {
    case OS_KEY_PAGE_DOWN: Ask(CTLSCROLL_ELEMENT_PAGE_FORWARD); return;
    case OS_KEY_PAGE_UP: Ask(CTLSCROLL_ELEMENT_PAGE_BACK); return;
    case OS_KEY_DOWN:
    case OS_KEY_RIGHT: Ask(CTLSCROLL_ELEMENT_FORWARD); return;
    case OS_KEY_UP:
    case OS_KEY_LEFT: Ask(CTLSCROLL_ELEMENT_BACK); return;
    }
    FrameForwardKey(Id(), key);
}

// What does not fit into the page shows its near end.
void CtlScroll::ShowRange(i64 first, i64 end) {
    if (!VERIFY(first <= end)) return;
    const i64 pageEnd = i64{m_pos} + m_page;
    const bool isBefore = first<m_pos, isBehind = end> pageEnd, fits = end - first <= m_page;
    if (isBefore == isBehind) return;
    AskToMove(isBefore == fits ? first : end - m_page);
}

// It begins fast and comes to rest. What is told are the differences of rounded totals, so that nothing is lost
// however short the steps are.
void CtlScroll::Advance(f32 seconds) {
    constexpr f32 DURATION = 0.25f;
    if (!m_delta) return;
    m_elapsed = std::min(m_elapsed + seconds, DURATION);
    const f32 left = 1 - m_elapsed / DURATION;
    const i32 total = static_cast<i32>(std::nearbyint((1 - left * left) * m_delta));
    const i32 step = total - std::exchange(m_moved, total);
    if (m_elapsed >= DURATION) m_delta = 0;
    if (step) AskToMove(i64{m_pos} + step);
}

// --- messages -----------------------------------------------------------------------------------------

void CtlScroll::Set(const CtlRange & range, u32 page, i32 pos) {
    m_range = range;
    m_page = page;
    m_pos = Clamp(pos);
    Refresh();
}

void CtlScroll::Animate(i32 delta) {
    const i32 left = m_delta ? m_delta - m_moved : 0;
    m_delta = (left > 0) == (delta > 0) ? delta + left : delta;  // who turns back turns back at once
    m_moved = 0;
    m_elapsed = 0;
    FrameSubscribe<FrameMsgTime>(Id());
}

void CtlScroll::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgContentRequest::ID:
        if (OnContent(msg.Data<FrameMsgContentRequest>())) return;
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
        if (msg.Data<FrameMsgTimer>().code == REPEAT_TIMER) Repeat(REPEAT_SECONDS);
        break;
    case FrameMsgTime::ID: Advance(msg.Data<FrameMsgTime>().seconds); break;
    case CtlScrollMsgMetrics::ID: return;  // as they come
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
bool CtlScrollIsNeeded(FrameId scroll) {
    const CtlRange range = CtlScrollGetRange(scroll);
    return CtlScrollGetPage(scroll) < i64{range.max} - range.min + 1;
}
void CtlScrollAnimate(FrameId scroll, i32 delta) { CtlCall(scroll, &CtlScroll::Animate, delta); }
void CtlScrollEnsureVisible(FrameId scroll, i32 first, i32 end) {
    CtlCall(scroll, &CtlScroll::ShowRange, first, end);
}
CtlScrollElement CtlScrollGetElement(FrameId scroll) { return CtlCall(scroll, &CtlScroll::Element); }
