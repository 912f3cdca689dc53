/*
 * Implements a bar that shows a value as part of a maximum and can count up or down at a given
 * rate. The functions at the end call methods of the CtlProgress instance behind a frame. Changes
 * send a clear message to the frame, which clears only the affected layers. Drawing passes through
 * messages, too: OnDraw prepares the text and sends it with the values, DrawBar requests the fill
 * and sends the text on, and OnMessage adds it to the frame. With a rate set, time messages
 * advance the value until it reaches its end.
 */
#include "engine/controls/ctlprogress.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlcaption.h"
#include "engine/controls/ctlinstance.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include <algorithm>
#include <cmath>

namespace {

// With either style, the text is made from the numbers, and SetText refuses a caption.
constexpr u32 AUTO_TEXT_STYLES = CTLPROGRESS_STYLE_PERCENT | CTLPROGRESS_STYLE_VALUES;

class CtlProgress : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);

    u32 Value() const { return m_value; }
    u32 Max() const { return m_max; }
    void SetValue(u32 value) { StoreValue(&m_value, value); }
    void SetMax(u32 max) { StoreValue(&m_max, max); }
    // Uses the current maximum, so call SetMax first; a later SetMax does not rescale the value.
    // The result is rounded down, so 33 percent of 10 is 3, and is capped at the largest u32.
    void SetPercent(u32 percent) {
        SetValue(static_cast<u32>(std::min(u64{percent} * m_max / 100, u64{~0u})));
    }
    void SetRate(f32 perSecond);
    void SetText(const CodedChar * codedText);

private:
    void OnDraw(const FrameMsgDraw & draw);
    void DrawBar(const CtlProgressMsgDraw & bar) const;
    void AdvanceValue(f32 seconds);
    void StoreValue(u32 * stored, u32 value);
    void InvalidateParts(u32 parts) const { FrameSend(Id(), CtlProgressMsgClear{parts}); }
    bool HasAutoText() const { return FrameTestStyles(Id(), AUTO_TEXT_STYLES) != 0; }

    u32 m_value = 0;
    u32 m_max = 100;
    // Positive counts up to m_max, negative down to 0; 0 stops.
    f32 m_ratePerSecond = 0;
    f64 m_partialStep = 0;  // fraction of the next step
    CtlCaption m_caption;
};

}  // namespace

// --- appearance ---------------------------------------------------------------------------------------

bool CtlProgressRectIsVertical(const Rect2f & rect) { return rect.y1 - rect.y0 > rect.x1 - rect.x0; }
// Turns clockwise: {10, 20, 30, 120}, 20 wide and 100 high, becomes {20, -30, 120, -10}, 100 wide
// and 20 high. The lower edge becomes the left one, so a fill that grows to the right grows
// upwards once it is turned back.
Rect2f CtlProgressTurnRect(const Rect2f & rect) { return {rect.y0, -rect.x1, rect.y1, -rect.x0}; }

void CtlProgressTurnModels(u32 count, const HGrModel * models) {
    // Maps (x, y) to (-y, x), the reverse of CtlProgressTurnRect: (20, -10) returns to (10, 20).
    static constexpr f32 QUARTER_TURN[3][4] = {{0, -1, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}};
    const GrTransformScope<GR_TRANSFORM_MODEL> scope;
    GrTransformMultiply(GR_TRANSFORM_MODEL, QUARTER_TURN);
    for (u32 i = 0; i < count; ++i) GrModelSetTransform(models[i]);
}

void CtlProgress::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 MAX_CHARS = 64;
    char16_t text[MAX_CHARS] = u"";
    // A maximum of 0 gives 0 percent instead of a division by zero. Rounded down, so 199 of 200
    // still shows 99%.
    const u32 percent = m_max ? static_cast<u32>(u64{m_value} * 100 / m_max) : 0;
    if (FrameTestStyles(Id(), CTLPROGRESS_STYLE_PERCENT))
        StrPrintf(text, MAX_CHARS, u"%u%%", percent);
    else if (FrameTestStyles(Id(), CTLPROGRESS_STYLE_VALUES))
        StrPrintf(text, MAX_CHARS, u"%u / %u", m_value, m_max);
    const char16_t * displayedText = HasAutoText() ? text : m_caption.Text();
    // The text may be in the local buffer, so receivers can use the pointer only until FrameSend
    // returns. An empty text becomes null, which DrawBar tests.
    FrameSend(Id(), CtlProgressMsgDraw{.draw = draw,
                                       .text = *displayedText ? displayedText : nullptr,
                                       .value = m_value,
                                       .max = m_max});
}

void CtlProgress::DrawBar(const CtlProgressMsgDraw & bar) const {
    constexpr f32 MIN_TEXT_HEIGHT = 0.85f;  // relative to the line height
    const Rect2f client = bar.draw.clientRect;
    const bool isVertical = CtlProgressRectIsVertical(client);
    if (bar.draw.Has(FRAME_LAYER_FACE)) {
        const f32 fraction =
            bar.max ? std::min(1.0f, static_cast<f32>(bar.value) / static_cast<f32>(bar.max)) : 0;
        // A vertical bar is drawn as a horizontal one and then turned.
        Rect2f rect = isVertical ? CtlProgressTurnRect(client) : client;
        // In a turned rectangle, x1 is the upper end: at 25 of 100, 20 to 120 becomes 20 to 45, a
        // quarter from the bottom.
        rect.x1 = rect.x0 + (rect.x1 - rect.x0) * fraction;
        HGrModel model = nullptr;
        if (!MathRectIsEmpty(rect))
            FrameContentRequest(Id(), CTLPROGRESS_PART_FILL, rect, FRAME_LAYER_FACE,
                                isVertical ? &model : nullptr);
        if (model) CtlProgressTurnModels(1, &model);
        HandleCloseSafe(model);
    }
    // With a font height of 20, the bar must be at least 17 high to show text.
    const bool hasSpace = client.y1 - client.y0 >= MIN_TEXT_HEIGHT * FrameGetFontHeight(Id());
    if (bar.draw.Has(FRAME_LAYER_TEXT) && bar.text && !isVertical && hasSpace)
        FrameSend(Id(), CtlProgressMsgText{
                            {.text = bar.text,
                             .rect = client,
                             .layout = FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE | FRAME_TEXT_SINGLE_LINE,
                             .fontFlags = GR_FONT_SHADOW}});
}

static void ClearParts(FrameId progress, u32 clearFlags) {
    u32 layers = 0;
    if (clearFlags & CTLPROGRESS_CLEAR_FILL) layers |= FrameLayerBit(FRAME_LAYER_FACE);
    if (clearFlags & CTLPROGRESS_CLEAR_TEXT) layers |= FrameLayerBit(FRAME_LAYER_TEXT);
    if (layers) FrameContentClearLayers(progress, layers);
}

// --- values -------------------------------------------------------------------------------------------

void CtlProgress::StoreValue(u32 * stored, u32 value) {
    // An unchanged number clears nothing. A caption does not depend on the numbers, so only
    // automatic text is cleared with the fill.
    if (CtlSetIfChanged(stored, value))
        InvalidateParts(CTLPROGRESS_CLEAR_FILL | (HasAutoText() ? u32{CTLPROGRESS_CLEAR_TEXT} : 0));
}

void CtlProgress::SetRate(f32 perSecond) {
    // Setting the same rate again returns here and keeps the fraction of a step gained so far. NaN
    // must not get through: it would fail the comparison in AdvanceValue and reach the conversion
    // to u32.
    if (!VERIFY(std::isfinite(perSecond)) || !CtlSetIfChanged(&m_ratePerSecond, perSecond)) return;
    m_partialStep = 0;
    // Never unsubscribes, because a skin may have subscribed, too.
    if (m_ratePerSecond) FrameSubscribe<FrameMsgTime>(Id());
}

void CtlProgress::AdvanceValue(f32 seconds) {
    // Time messages still arrive after the rate has returned to 0, because the subscription stays.
    if (!m_ratePerSecond) return;
    // At a rate of 2.5, half a second adds 1.25: one step is taken now and 0.25 is kept for the
    // next message.
    m_partialStep += f64{seconds} * std::abs(m_ratePerSecond);
    // A value above the maximum is cut to it first: 120 of 100 counting up has 0 remaining, is
    // stored as 100 and ends at once.
    const u32 value = std::min(m_value, m_max), remaining = m_ratePerSecond > 0 ? m_max - value : value;
    // Cannot overflow, whatever rate a server sends.
    const u32 steps = m_partialStep >= remaining ? remaining : static_cast<u32>(m_partialStep);
    m_partialStep -= steps;
    if (steps || value != m_value) StoreValue(&m_value, m_ratePerSecond > 0 ? value + steps : value - steps);
    if (steps != remaining) return;
    // Stops before notifying, so that a new rate set in response to ProgressDone is not
    // overwritten.
    SetRate(0);
    Notify(ProgressDone{});
}

void CtlProgress::SetText(const CodedChar * codedText) {
    if (!VERIFY(!HasAutoText()) || TextIsSame(codedText, m_caption.Coded())) return;
    if (m_caption.SetCoded(Id(), codedText)) InvalidateParts(CTLPROGRESS_CLEAR_TEXT);
}

// --- messages -----------------------------------------------------------------------------------------

void CtlProgress::OnMessage(const FrameMsg & msg) {
    constexpr f32 HEIGHT_IN_LINES = 1.5f;
    switch (msg.id) {
    // Cases that break go on to the base procedure below; those that return do not.
    case FrameMsgCreate::ID:
        FrameIgnoreMouse(Id());
        FrameSubscribe<FrameMsgLanguage>(Id());
        break;
    case FrameMsgDraw::ID: OnDraw(msg.Data<FrameMsgDraw>()); return;
    case FrameMsgMeasure::ID: {
        auto & measure = msg.Data<FrameMsgMeasure>();
        // Takes the whole width offered. A font height of 20 gives a height of 30.
        measure.size = {measure.limit.x, HEIGHT_IN_LINES * FrameGetFontHeight(Id())};
        return;
    }
    case FrameMsgTextStyle::ID:
        // The height and the room needed for text depend on the font, so both layers and the size
        // are renewed.
        InvalidateParts(CTLPROGRESS_CLEAR_FILL | CTLPROGRESS_CLEAR_TEXT);
        FrameRecalcSize(Id());
        return;
    case FrameMsgDecodedText::ID:
        if (m_caption.OnDecodedText(msg.Data<FrameMsgDecodedText>())) InvalidateParts(CTLPROGRESS_CLEAR_TEXT);
        return;
    case FrameMsgTime::ID: AdvanceValue(msg.Data<FrameMsgTime>().seconds); return;
    case FrameMsgLanguage::ID: m_caption.OnLanguage(Id(), msg.Data<FrameMsgLanguage>()); return;
    case CtlProgressMsgText::ID: return FrameContentAddText(Id(), msg.Data<CtlProgressMsgText>().text);
    case CtlProgressMsgDraw::ID: return DrawBar(msg.Data<CtlProgressMsgDraw>());
    case CtlProgressMsgClear::ID: return ClearParts(Id(), msg.Data<CtlProgressMsgClear>().parts);
    }
    FrameCallBaseProc(msg);
}

void CtlProgressProc(const FrameMsg & msg) { CtlInstanceProc<CtlProgress>(msg); }

void CtlProgressSetValue(FrameId progress, u32 value) { CtlCall(progress, &CtlProgress::SetValue, value); }
void CtlProgressSetMax(FrameId progress, u32 max) { CtlCall(progress, &CtlProgress::SetMax, max); }
void CtlProgressSetPercent(FrameId progress, u32 percent) {
    CtlCall(progress, &CtlProgress::SetPercent, percent);
}
// Counted in units of the value, not percent: with a maximum of 500, a rate of 50 fills the bar in
// 10 seconds.
void CtlProgressSetRate(FrameId progress, f32 perSecond) {
    CtlCall(progress, &CtlProgress::SetRate, perSecond);
}
void CtlProgressSetCodedText(FrameId progress, const CodedChar * codedText) {
    CtlCall(progress, &CtlProgress::SetText, codedText);
}
// Can be above the maximum, because SetValue does not cap it.
u32 CtlProgressGetValue(FrameId progress) { return CtlCall(progress, &CtlProgress::Value); }
u32 CtlProgressGetMax(FrameId progress) { return CtlCall(progress, &CtlProgress::Max); }
