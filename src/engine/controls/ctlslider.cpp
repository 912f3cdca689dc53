/*
 * Runs a slider whose state is a fraction from 0 to 1 along the track; the integer value is
 * derived from it by rounding. Dragging, key presses and timed steps towards a press beside the
 * thumb all go through SetFraction, which moves the thumb and notifies the parent only if the
 * integer changes. Draw stores the thumb and travel sizes that the mouse handlers need later. As
 * the parent may destroy the control while it handles a notification, the result of SetFraction
 * and Notify must be checked before going on.
 */
#include "engine/controls/ctlslider.h"
#include "engine/controls/ctlinstance.h"
#include "engine/frame/input/frunused.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr u32 STEP_TIMER = 0;
constexpr f32 FIRST_STEP_SECONDS = 0.25f;

class CtlSlider : public CtlInstance {
public:
    // The slider owns the model that it receives from FrameContentRequest and has to close it,
    // here and before each replacement in Draw.
    ~CtlSlider() { HandleCloseSafe(m_thumbModel); }
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);

    void SetRange(const CtlRange & range);
    i32 Value() const;
    // Values outside the range are refused, not clamped, so the range has to be set first.
    void SetValue(i32 value) {
        if (VERIFY(value >= m_range.min && value <= m_range.max))
            SetFraction(ValueToFraction(value), CTL_SILENT);
    }

private:
    bool OnContentRequest(const FrameMsgContentRequest & request) const;
    void OnKey(const FrameKey & key);
    void OnPress(const Coord2f & point);
    void OnMove(const FrameMouse & mouse);
    void OnRelease(const Coord2f & point);
    void OnTimer();

    void Draw(const FrameMsgDraw & draw);
    void UpdateThumb();
    Coord2f Measure() const;

    // Returns false if the frame has been destroyed.
    bool SetFraction(f32 fraction, CtlNotification notification);
    // True also tells the caller to set the timer for another step.
    bool StepToTarget();  // returns true if it has moved and the frame still exists
    f32 ValueToFraction(i32 value) const;
    f32 CoordToFraction(f32 coord) const;  // for a thumb with its centre there

    bool IsVertical() const { return FrameTestStyles(Id(), CTLSLIDER_STYLE_VERTICAL) != 0; }
    f32 GetCoordAlongTrack(const Coord2f & point) const { return IsVertical() ? point.y : point.x; }
    // Calculated in f64, since the difference of two i32 values can overflow an i32. It is 0 if
    // the range has a single value, so it must be tested before dividing.
    f64 StepCount() const { return static_cast<f64>(m_range.max) - m_range.min; }

    CtlRange m_range;
    f32 m_fraction = 0;        // 0 to 1 along the track
    f32 m_targetFraction = 0;  // the fraction at a press on the track beside the thumb
    bool m_isDragged = false;
    f32 m_grabOffset = 0;  // from the centre of the thumb to the pointer that drags it
    Coord2f m_thumbSize = {};
    Coord2f m_travelSize = {};  // how far the thumb can move
    HGrModel m_thumbModel = nullptr;
};

}  // namespace

// --- fractions and values -----------------------------------------------------------------------------

i32 CtlSlider::Value() const {
    // With the range 10 to 20, a fraction of 0.26 is 2.6 steps, rounded to 3, which gives 13. The
    // minimum is added in 64 bits.
    return static_cast<i32>(static_cast<i64>(std::nearbyint(m_fraction * StepCount())) + m_range.min);
}

f32 CtlSlider::ValueToFraction(i32 value) const {
    const f64 steps = StepCount();
    // With a single value there is nothing to divide by, and the thumb stays at the start.
    if (!(steps > 0)) return 0;
    return static_cast<f32>(std::clamp((static_cast<f64>(value) - m_range.min) / steps, 0.0, 1.0));
}

f32 CtlSlider::CoordToFraction(f32 coord) const {
    const f32 travel = GetCoordAlongTrack(m_travelSize);
    // The centre of the thumb can only be half a thumb from either end. On a track of 100 with a
    // thumb of 8 the travel is 92, so the coordinate 50 gives (50 - 4) / 92 = 0.5. Before the
    // first draw the travel is 0, and so is the result.
    return travel > 0 ? std::clamp((coord - GetCoordAlongTrack(m_thumbSize) / 2) / travel, 0.0f, 1.0f) : 0;
}

bool CtlSlider::SetFraction(f32 fraction, CtlNotification notification) {
    // Taken before the change, to tell whether the integer differs afterwards. In the range 0 to
    // 10, going from 0.31 to 0.33 changes the fraction but sends nothing, as both round to 3.
    const i32 oldValue = Value();
    if (!CtlSetIfChanged(&m_fraction, std::clamp(fraction, 0.0f, 1.0f))) return true;
    UpdateThumb();
    return notification == CTL_SILENT || Value() == oldValue || Notify(SliderChanged{Value()});
}

void CtlSlider::SetRange(const CtlRange & range) {
    if (!VERIFY(range.min <= range.max)) return;
    // The fraction is kept, so the value moves with the range: 5 of 0 to 10 becomes 50 of 0 to
    // 100, without a notification. Set the value after the range. The size is recalculated because
    // Measure depends on the number of steps.
    m_range = range;
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_IMAGE));  // causes a redraw
    FrameRecalcSize(Id());
}

bool CtlSlider::StepToTarget() {
    if (!(StepCount() > 0)) return false;
    const f32 step = static_cast<f32>(1 / StepCount());
    const f32 next = m_fraction + (m_targetFraction > m_fraction ? step : -step);
    // Stops as soon as another step would not bring the thumb closer. In the range 0 to 10, from
    // 0.3 towards 0.52, it goes to 0.4 and 0.5; 0.6 would be farther away. Without this test it
    // would swing around the target for ever.
    if (std::abs(next - m_targetFraction) >= std::abs(m_fraction - m_targetFraction))
        return false;  // arrived
    return SetFraction(next, CTL_NOTIFY) && !IsDestroyed();
}

// --- appearance ---------------------------------------------------------------------------------------

static CtlSliderMsgMetrics QueryMetrics(FrameId slider) { return FrameQuery<CtlSliderMsgMetrics>(slider); }

// The thumb is only drawn at integer values, even while it is dragged.
void CtlSlider::UpdateThumb() {
    // Without a model there is nothing to move, so the image layer is cleared, which makes Draw
    // request the thumb again.
    if (!m_thumbModel) return FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_IMAGE));
    const f32 offset = ValueToFraction(Value()) * GetCoordAlongTrack(m_travelSize);
    const GrTransformScope<GR_TRANSFORM_MODEL> scope;
    GrTransformTranslate(GR_TRANSFORM_MODEL, IsVertical() ? Coord3f{0, offset, 0} : Coord3f{offset, 0, 0});
    GrModelSetTransform(m_thumbModel);
}

void CtlSlider::Draw(const FrameMsgDraw & draw) {
    const CtlSliderMsgMetrics metrics = QueryMetrics(Id());
    const Coord2f size = draw.size, middle = {size.x / 2, size.y / 2};
    m_thumbSize = metrics.thumbSize;
    // A frame smaller than the thumb leaves no travel, never a negative one.
    m_travelSize = {std::max(0.0f, size.x - m_thumbSize.x), std::max(0.0f, size.y - m_thumbSize.y)};
    const bool isVertical = IsVertical();
    if (draw.Has(FRAME_LAYER_IMAGE)) {
        const Coord2f half = {m_thumbSize.x / 2, m_thumbSize.y / 2};
        // Requested at the start of the track; the transform in UpdateThumb then moves it to its
        // value. So a change of value needs no new model.
        const Rect2f thumb = isVertical ? Rect2f{middle.x - half.x, 0, middle.x + half.x, m_thumbSize.y}
                                        : Rect2f{0, middle.y - half.y, m_thumbSize.x, middle.y + half.y};
        // The old model is closed first, and the member is null if the request provides none.
        HandleCloseSafe(std::exchange(m_thumbModel, nullptr));
        FrameContentRequest(Id(), CTLSLIDER_PART_THUMB, thumb, FRAME_LAYER_IMAGE, &m_thumbModel);
        // The test is needed: without a model, UpdateThumb would clear the layer that is being
        // drawn and so ask for the next redraw.
        if (m_thumbModel) UpdateThumb();
    }
    if (draw.Has(FRAME_LAYER_FACE)) {
        const f32 half = metrics.trackThickness / 2;
        const Rect2f track = isVertical ? Rect2f{middle.x - half, 0, middle.x + half, size.y}
                                        : Rect2f{0, middle.y - half, size.x, middle.y + half};
        FrameContentRequest(Id(), CTLSLIDER_PART_TRACK, track, FRAME_LAYER_FACE);
    }
}

bool CtlSlider::OnContentRequest(const FrameMsgContentRequest & request) const {
    constexpr u32 LIGHT_COLOR = 0xFFC8C8C8, DARK_COLOR = 0xFF808080;
    if (request.part != CTLSLIDER_PART_TRACK && request.part != CTLSLIDER_PART_THUMB) return false;
    // The thumb of a disabled slider gets the colour of the track, so it no longer stands out.
    const bool isLight = request.part == CTLSLIDER_PART_TRACK || !FrameIsEnabled(Id());
    FrameContentAddColor(Id(), request.rect, isLight ? LIGHT_COLOR : DARK_COLOR, request.layer,
                         request.model);
    return true;
}

Coord2f CtlSlider::Measure() const {
    // Each step takes half the slider's thickness.
    const CtlSliderMsgMetrics metrics = QueryMetrics(Id());
    // With the default metrics and the range 0 to 10, a horizontal slider is 10 * 16 / 2 = 80 long
    // and 16 high.
    const f32 steps = static_cast<f32>(StepCount());
    if (IsVertical()) {
        const f32 width = std::max(metrics.trackThickness, metrics.thumbSize.x);
        return {width, steps * width / 2};
    }
    const f32 height = std::max(metrics.trackThickness, metrics.thumbSize.y);
    return {steps * height / 2, height};
}

// --- mouse and keys -----------------------------------------------------------------------------------

void CtlSlider::OnPress(const Coord2f & point) {
    if (!Notify(SliderPressed{})) return;  // the control was destroyed
    const f32 coord = GetCoordAlongTrack(point), thumbLength = GetCoordAlongTrack(m_thumbSize);
    // Uses the rounded value and not m_fraction, because that is where the thumb is drawn.
    const f32 thumbStart = ValueToFraction(Value()) * GetCoordAlongTrack(m_travelSize);
    if (coord >= thumbStart && coord < thumbStart + thumbLength) {
        m_isDragged = true;
        // Measured from the centre, which is what CoordToFraction expects. Without it, the thumb
        // would jump to the pointer at the first movement.
        m_grabOffset = coord - (thumbStart + thumbLength / 2);
        return;
    }
    m_targetFraction = CoordToFraction(coord);
    // The first step is immediate. The timer continues only if the thumb moved and the frame still
    // exists.
    if (StepToTarget()) FrameSetTimer(Id(), STEP_TIMER, FIRST_STEP_SECONDS);
}

void CtlSlider::OnMove(const FrameMouse & mouse) {
    constexpr u32 LEFT_BUTTON_BIT = 1u << FRAME_BUTTON_LEFT;
    // While the button is held beside the thumb, the pointer only moves the target; the timer
    // steps read it.
    if (m_isDragged)
        SetFraction(CoordToFraction(GetCoordAlongTrack(mouse.point) - m_grabOffset), CTL_NOTIFY);
    else if (mouse.buttons & LEFT_BUTTON_BIT)
        m_targetFraction = CoordToFraction(GetCoordAlongTrack(mouse.point));
}

void CtlSlider::OnRelease(const Coord2f & point) {
    if (std::exchange(m_isDragged, false)) {
        // Silent, because SliderReleased below carries the final value. A parent must therefore
        // take that value too and not rely on SliderChanged alone.
        SetFraction(CoordToFraction(GetCoordAlongTrack(point) - m_grabOffset), CTL_SILENT);
        SetFraction(ValueToFraction(Value()), CTL_SILENT);  // snaps to the nearest value
    } else {
        FrameKillTimer(Id(), STEP_TIMER);
    }
    Notify(SliderReleased{Value()});
}

void CtlSlider::OnTimer() {
    // The delay makes the whole track take one second: 0.1 seconds for each step of the range 0 to
    // 10.
    if (StepToTarget()) FrameSetTimer(Id(), STEP_TIMER, static_cast<f32>(1 / StepCount()));
}

void CtlSlider::OnKey(const FrameKey & key) {
    const bool isIncrease = key.key == OS_KEY_DOWN || key.key == OS_KEY_RIGHT,
               isDecrease = key.key == OS_KEY_LEFT || key.key == OS_KEY_UP;
    if (!isIncrease && !isDecrease) return FrameForwardKey(Id(), key);
    if (!(StepCount() > 0)) return;
    // In 64 bits, so that one more than the largest i32 does not overflow before the clamp. At an
    // end of the range the clamped value is the old one, so nothing is sent.
    const i64 value = i64{Value()} + (isIncrease ? 1 : -1);
    SetFraction(ValueToFraction(static_cast<i32>(std::clamp(value, i64{m_range.min}, i64{m_range.max}))),
                CTL_NOTIFY);
}

// --- messages -----------------------------------------------------------------------------------------

void CtlSlider::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgContentRequest::ID:
        if (OnContentRequest(msg.Data<FrameMsgContentRequest>())) return;
        break;
    case FrameMsgCreate::ID:
        // Without a CtlRange the slider keeps its default range of 0 to 0 and cannot move until
        // one is set.
        if (const auto * range = msg.Data<FrameMsgCreate>().param.As<CtlRange>()) SetRange(*range);
        break;
    case FrameMsgDraw::ID: Draw(msg.Data<FrameMsgDraw>()); break;
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = Measure(); break;
    case FrameMsgTextStyle::ID: FrameRecalcSize(Id()); break;
    case FrameMsgKeyDown::ID: OnKey(msg.Data<FrameMsgKeyDown>().key); break;
    case FrameMsgMouseDown::ID:
        if (msg.Data<FrameMsgMouseDown>().button == FRAME_BUTTON_LEFT)
            OnPress(msg.Data<FrameMsgMouseDown>().point);
        break;
    case FrameMsgMouseMove::ID: OnMove(msg.Data<FrameMsgMouseMove>()); break;
    case FrameMsgMouseUp::ID:
        if (msg.Data<FrameMsgMouseUp>().button == FRAME_BUTTON_LEFT)
            OnRelease(msg.Data<FrameMsgMouseUp>().point);
        break;
    case FrameMsgTimer::ID:
        if (msg.Data<FrameMsgTimer>().code == STEP_TIMER) OnTimer();
        break;
    case CtlSliderMsgMetrics::ID: return;  // the default values apply
    }
    FrameCallBaseProc(msg);
}

void CtlSliderProc(const FrameMsg & msg) { CtlInstanceProc<CtlSlider>(msg); }

void CtlSliderSetRange(FrameId slider, const CtlRange & range) {
    CtlCall(slider, &CtlSlider::SetRange, range);
}
void CtlSliderSetValue(FrameId slider, i32 value) { CtlCall(slider, &CtlSlider::SetValue, value); }
i32 CtlSliderGetValue(FrameId slider) { return CtlCall(slider, &CtlSlider::Value); }
