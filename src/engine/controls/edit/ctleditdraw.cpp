// Layout and drawing of an edit control.
#include "engine/controls/ctlscroll.h"
#include "engine/controls/edit/ctleditint.h"
#include <cmath>

// --- lines --------------------------------------------------------------------------------------------

CtlEdit::DisplayedText CtlEdit::GetDisplayedText() {
    // The result points into buffers of the control. For passwords, each call fills m_asterisks
    // again and may move it, so an older pointer must not be used after another call.
    if (IsHintShown()) return {m_hint.Text(), m_hint.Chars()};
    if (!Has(CTL_EDIT_STYLE_PASSWORD)) return {m_text.Data(), m_text.Length()};
    // One asterisk per UTF-16 unit, so that indexes are the same in the text and on the screen.
    // "abc" needs four elements: three asterisks and the terminator.
    m_asterisks.SetCount(m_text.Length() + 1);
    std::fill(m_asterisks.begin(), m_asterisks.end(), u'*');
    m_asterisks.Top() = 0;
    return {m_asterisks.Data(), m_text.Length()};
}

// The icon of the input method is at the left, the scroll bar at the right.
Rect2f CtlEdit::TextArea() const {
    constexpr f32 IME_ICON_WIDTH = 1.2f, GAP = 0.25f;  // relative to the line height
    const f32 lineHeight = FrameGetFontHeight(Id());
    const FrameId scroll = Child(CHILD_SCROLL);
    const bool hasScroll = scroll && FrameIsShown(scroll);
    // The limits keep the area's width from becoming negative in a narrow field. With a line
    // height of 20, a field of 200 and a scroll bar of 12, the area extends from 24 to 183.
    const f32 left = IsImeActive() ? std::min(IME_ICON_WIDTH * lineHeight, m_size.x) : 0;
    const f32 scrollWidth = hasScroll ? FrameCalcSize(scroll, m_size).x + GAP * lineHeight : 0;
    return {left, 0, std::max(left, m_size.x - scrollWidth), m_size.y};
}

const CtlEditLines & CtlEdit::UpdateLines() {
    if (!m_areLinesValid) {
        const bool isMultiLine = Has(CTL_EDIT_STYLE_MULTILINE);
        const Rect2f area = TextArea();
        // Remembers the first character in view before the layout replaces the lines. If the width
        // changes, the line that contains this character becomes the first one again.
        const u32 topIndex = m_firstVisibleLine < m_lines.Count() ? m_lines[m_firstVisibleLine].start : 0;
        const DisplayedText displayed = GetDisplayedText();
        m_lines.LayOutText(Id(), displayed.text, displayed.chars, area.x1 - area.x0, !isMultiLine);
        m_areLinesValid = true;
        // The text may have become shorter than the remembered index.
        ScrollTo(static_cast<i32>(m_lines.FindLine(std::min(topIndex, displayed.chars))));
    }
    // Comes after the layout, because the position of the caret depends on the lines. The flag is
    // reset before the call, so one request scrolls once.
    if (std::exchange(m_isScrollToCaretPending, false)) ScrollToCaret();
    return m_lines;
}

u32 CtlEdit::CountVisibleLines() const {
    constexpr f32 ROUNDING_TOLERANCE = 0.01f;
    // The first line needs its height, each further one the line distance. With a height of 50,
    // lines of 14 and a distance of 18, 36 / 18 = 2 lines are added to the first. The tolerance
    // keeps a result such as 1.999 from losing a line.
    const f32 additionalLines =
        m_lines.LineDistance() > 0 ? (m_size.y - m_lines.LineHeight()) / m_lines.LineDistance() : 0;
    return 1 + static_cast<u32>(std::max(0.0f, additionalLines + ROUNDING_TOLERANCE));
}

void CtlEdit::ScrollTo(i32 line) {
    const i32 maxFirstLine = static_cast<i32>(m_lines.Count()) - static_cast<i32>(CountVisibleLines());
    const u32 firstLine = static_cast<u32>(std::clamp(line, 0, std::max(0, maxFirstLine)));
    if (CtlSetIfChanged(&m_firstVisibleLine, firstLine)) FrameContentClear(Id());  // causes a redraw
    // Also necessary if the position is the same, since the number of lines or the height may have
    // changed.
    UpdateScrollBar();
}

void CtlEdit::UpdateScrollBar() {
    const FrameId scroll = Child(CHILD_SCROLL);
    if (!scroll) return;
    CtlScrollSetRange(scroll, {0, static_cast<i32>(m_lines.Count()) - 1});
    CtlScrollSetPage(scroll, CountVisibleLines());
    CtlScrollSetPos(scroll, static_cast<i32>(m_firstVisibleLine));
}

// --- the caret ----------------------------------------------------------------------------------------

u32 CtlEdit::CaretIndex() const {
    // An index into the displayed text, which is the hint, the composition or the plain text.
    return IsHintShown() ? 0 : m_isComposing ? m_composedCaret : m_text.Caret();
}

// Scrolls a single line in larger steps, so that the text does not move with each character.
static f32 CalcVisibleScrollX(f32 scrollX, f32 x, f32 width) {
    constexpr f32 STEP = 80;
    // The step is at most half the width, so a jump does not push the caret out at the other side.
    // With a width of 200, the step is 80: a caret at 230 is 30 too far right, and scrollX goes
    // from 0 to -80. The lower limit of 1 prevents a division by zero.
    const f32 step = std::max(1.0f, std::min(STEP, width / 2));
    if (scrollX + x > width) return scrollX - step * std::ceil((scrollX + x - width) / step);
    if (scrollX + x < 0) return scrollX + step * std::ceil(-(scrollX + x) / step);
    return scrollX;
}

void CtlEdit::ScrollToCaret() {
    if (!Has(CTL_EDIT_STYLE_MULTILINE)) {
        const Rect2f area = TextArea();
        const f32 width = area.x1 - area.x0, textWidth = m_lines.IndexToX(0, m_lines[0].end);
        const f32 scrollX = CalcVisibleScrollX(m_scrollX, m_lines.IndexToX(0, CaretIndex()), width);
        // Leaves no gap behind the end of the text. A text of 300 in a width of 200 scrolls to
        // -100 at most, although the steps would lead to -160 for a caret at its end. A text that
        // fits stays at 0.
        m_scrollX = std::clamp(scrollX, std::min(0.0f, width - textWidth), 0.0f);
        return;
    }
    const i32 line = static_cast<i32>(CaretLine()), first = static_cast<i32>(m_firstVisibleLine),
              visibleLines = static_cast<i32>(CountVisibleLines());
    if (line >= first && line < first + visibleLines) return;
    const bool isNextLine = line == first - 1 || line == first + visibleLines;
    ScrollTo(!isNextLine ? line - visibleLines / 2 : line < first ? line : line - visibleLines + 1);
}

f32 CtlEdit::LineTop(u32 line) const {
    // A single line is centred: in a height of 30, a line of 20 has its top at 25, as y points
    // upwards.
    if (!Has(CTL_EDIT_STYLE_MULTILINE)) return (m_size.y + m_lines.LineHeight()) / 2;
    // The difference of unsigned numbers wraps for lines above the visible ones; the cast makes it
    // negative again.
    return m_size.y - static_cast<f32>(static_cast<i32>(line - m_firstVisibleLine)) * m_lines.LineDistance();
}

Rect2f CtlEdit::CaretRect() {
    // Must come first, since a pending scroll to the caret changes m_scrollX and the first visible
    // line.
    UpdateLines();
    const f32 halfWidth = FrameGetPixelSize();
    const Rect2f area = TextArea();
    const u32 line = CaretLine();
    const f32 x = area.x0 + m_scrollX + m_lines.IndexToX(line, CaretIndex()), top = LineTop(line);
    // Keeps the full width of the caret inside the area, for example at the end of a scrolled
    // text. The inner maximum keeps the bounds of the clamp in order if the area is narrower than
    // the caret.
    const f32 centre = std::clamp(x, area.x0 + halfWidth, std::max(area.x0 + halfWidth, area.x1 - halfWidth));
    return {centre - halfWidth, top - m_lines.LineHeight(), centre + halfWidth, top};
}

// --- position of the pointer ----------------------------------------------------------------------------

CtlEdit::Position CtlEdit::PositionInLine(u32 line, f32 x) {
    const u32 index = m_lines.XToIndex(line, x);
    // At a wrap, one index can be both the end of a line and the start of the next. The second
    // value marks the end of this line; the last line has no such ambiguity.
    return {index, line + 1 < m_lines.Count() && index == m_lines[line].end};
}

// Above and below the field, returns the next hidden line, so that dragging a selection there scrolls the text.
CtlEdit::Position CtlEdit::PointToPosition(const Coord2f & point) {
    UpdateLines();
    if (IsHintShown()) return {0};
    // Reverses the offsets that DrawLine adds, so that a click finds the character drawn there.
    const f32 x = point.x - TextArea().x0 - m_scrollX;
    if (!Has(CTL_EDIT_STYLE_MULTILINE)) return PositionInLine(0, x);
    // Rounds down, so that a point just above the field gives row -1 and not 0. Rows count from
    // the top: with a height of 100 and a distance of 20, y = 95 is row 0 and y = 105 is row -1.
    const i32 row = MathFloorToInt((m_size.y - point.y) / std::max(1.0f, m_lines.LineDistance()));
    const i32 line =
        static_cast<i32>(m_firstVisibleLine) + std::clamp(row, -1, static_cast<i32>(CountVisibleLines()));
    return PositionInLine(static_cast<u32>(std::clamp(line, 0, static_cast<i32>(m_lines.Count()) - 1)), x);
}

// --- drawing ------------------------------------------------------------------------------------------

Coord2f CtlEdit::Measure(const Coord2f & limit) {
    const f32 lineHeight = FrameGetFontHeight(Id());
    const DisplayedText displayed = GetDisplayedText();
    m_areLinesValid = false;  // GetDisplayedText may have reallocated the asterisks
    // An empty field still needs the height of a line.
    if (!displayed.chars) return {lineHeight, lineHeight};
    const bool isMultiLine = Has(CTL_EDIT_STYLE_MULTILINE);
    return FrameMeasureText(Id(), {.text = displayed.text,
                                   .chars = displayed.chars,
                                   .rect = {0, 0, limit.x, limit.y},
                                   .layout = isMultiLine ? FRAME_TEXT_PLAIN : FRAME_TEXT_SINGLE_LINE});
}

// Only the visible part of a long single line is drawn: a long pasted text would need too much graphics memory.
void CtlEdit::DrawLine(u32 line) {
    const Rect2f area = TextArea();
    const CtlEditLine & editLine = m_lines[line];
    const f32 top = LineTop(line);
    u32 first = editLine.start, end = editLine.visibleEnd;
    f32 x = area.x0 + m_scrollX;
    if (!Has(CTL_EDIT_STYLE_MULTILINE)) {
        first = m_lines.FindFittingEnd(line, -m_scrollX);
        // The additional character is the one cut off by the right edge.
        end = std::min(end, m_lines.FindFittingEnd(line, area.x1 - area.x0 - m_scrollX) + 1);
        // Aligns the end of the part with its place in the whole line. Its start is found by
        // subtracting the part's own measured width, as characters measured without their
        // neighbours can have another width.
        x += m_lines.IndexToX(line, end) - m_lines.MeasureWidth(first, end);
    }
    if (first >= end) return;
    const DisplayedText displayed = GetDisplayedText();
    FrameSend(Id(), CtlEditMsgText{{.text = displayed.text + first,
                                    .chars = end - first,
                                    .rect = {x, top - m_lines.LineHeight(), std::max(x, area.x1), top},
                                    .layout = FRAME_TEXT_SINGLE_LINE},
                                   IsHintShown()});
}

void CtlEdit::DrawPart(u32 part, const Rect2f & rect, FrameLayer layer) const {
    FrameContentRequest(Id(), part, rect, layer);
}

// Draws the background of a text range, line by line.
void CtlEdit::DrawRange(const MarkedRange & range, const FrameInsets & outset, FrameLayer layer) {
    const Rect2f area = TextArea();
    const f32 textLeft = area.x0 + m_scrollX;
    const u32 endLine = std::min(m_lines.Count(), m_firstVisibleLine + CountVisibleLines());
    for (u32 line = m_firstVisibleLine; line < endLine; ++line) {
        // Limits the range to this line. A selection over several lines gives one rectangle per
        // line.
        const u32 first = std::max(range.first, m_lines[line].start),
                  end = std::min(range.end, m_lines[line].visibleEnd);
        if (first >= end) continue;
        const f32 x0 = std::max(area.x0, textLeft + m_lines.IndexToX(line, first)) - outset.left;
        const f32 x1 = std::min(area.x1, textLeft + m_lines.IndexToX(line, end)) + outset.right;
        const f32 top = LineTop(line);
        // Parts scrolled out of the area give a reversed rectangle: in an area up to 200, a range
        // from 250 to 300 has x0 = 250 and x1 = 200.
        if (x0 < x1)
            DrawPart(range.part, {x0, top - m_lines.LineHeight() - outset.bottom, x1, top + outset.top},
                     layer);
    }
}

void CtlEdit::DrawHighlights(const FrameMsgDraw & draw) {
    // The negative insets make clauses narrower, which leaves a gap between neighbours.
    constexpr FrameInsets HIGHLIGHT_OUTSET = {.bottom = 1, .top = 1},
                          CLAUSE_OUTSET = {.left = -1, .bottom = 1, .right = -1, .top = 1};
    if (!draw.Has(FRAME_LAYER_FACE) || IsHintShown()) return;
    // The array can be longer than the text, for instance after characters were deleted.
    const u32 count = std::min(m_highlights.Count(), m_text.Length());
    // Neighbours with the same value share a rectangle: {1, 1, 0, 1} gives the ranges 0 to 2 and 3
    // to 4.
    for (u32 first = 0, end; first < count; first = end) {
        end = first + 1;
        while (end < count && m_highlights[end] == m_highlights[first]) ++end;
        // The values 1 and 2 become the parts 3 and 4. A value of 3 would reach the parts for
        // clauses, and is not drawn.
        const u32 part = CTL_EDIT_PART_HIGHLIGHT + m_highlights[first];
        if (m_highlights[first] && part < CTL_EDIT_PART_CLAUSE)
            DrawRange({first, end, part}, HIGHLIGHT_OUTSET, FRAME_LAYER_FACE);
    }
    for (const MarkedRange & clause : m_clauses) DrawRange(clause, CLAUSE_OUTSET, FRAME_LAYER_FACE);
}

void CtlEdit::DrawSelectionAndCaret(const FrameMsgDraw & draw) {
    const bool isHint = IsHintShown();
    MarkedRange selected = {m_text.SelectionStart(), m_text.SelectionEnd(), CTL_EDIT_PART_SELECTION};
    // With the focus, the whole hint looks selected, and the caret is still drawn at its start.
    if (isHint) selected.end = m_hasFocus ? m_hint.Chars() : 0;
    if (m_isComposing && !m_isInterim) selected = FindTargetClauses();
    // An interim composition keeps the selection of the text, and draws it on the caret's layer in
    // place of the caret.
    const auto layer = m_isInterim ? FRAME_LAYER_CARET : FRAME_LAYER_OVERLAY;
    const bool isSelected = selected.first < selected.end;
    if (isSelected && draw.Has(layer)) DrawRange(selected, {}, layer);

    const u32 line = CaretLine();
    if (m_isReadOnly || (isSelected && !isHint) || !draw.Has(FRAME_LAYER_CARET) ||
        line < m_firstVisibleLine || line >= m_firstVisibleLine + CountVisibleLines())
        return;
    DrawPart(CTL_EDIT_PART_CARET, CaretRect(), FRAME_LAYER_CARET);
}

void CtlEdit::Draw(const FrameMsgDraw & draw) {
    constexpr f32 MIN_ICON_SIZE = 16;  // pixels
    // The drawing below reads the lines and the scroll position, so both must be up to date.
    UpdateLines();
    const u32 endLine = std::min(m_lines.Count(), m_firstVisibleLine + CountVisibleLines());
    for (u32 line = m_firstVisibleLine; line < endLine && draw.Has(FRAME_LAYER_TEXT); ++line) DrawLine(line);
    DrawHighlights(draw);
    DrawSelectionAndCaret(draw);
    if (!IsImeActive()) return;
    const f32 iconSize = std::max(MIN_ICON_SIZE * FrameGetPixelSize(), m_lines.LineHeight());
    const f32 bottom = (m_size.y - iconSize) / 2;
    if (draw.Has(FRAME_LAYER_TOP))
        DrawPart(CTL_EDIT_PART_INPUT_LANGUAGE, {0, bottom, iconSize, bottom + iconSize}, FRAME_LAYER_TOP);
    LayOutImeWindows();
}

bool CtlEdit::OnContentRequest(const FrameMsgContentRequest & request) const {
    constexpr u32 FOCUSED_COLOR = 0xFF555555;
    // Indexed by CtlEditPart.
    static constexpr u32 COLORS[CTL_EDIT_PARTS] = {0xFF464646, 0xFFF0F0F0, 0,          0x80FA3232, 0,
                                                   0x80C8C832, 0xFF64C864, 0x8064C864, 0xFF32C8C8, 0x80FA3232,
                                                   0x4032C8C8, 0x40C8C832, 0,          0x60A096DC};
    // Also protects the access to COLORS. An unknown part counts as answered, but draws nothing.
    if (!VERIFY(request.part < CTL_EDIT_PARTS)) return true;
    const bool isBackground = request.part == CTL_EDIT_PART_BACKGROUND;
    const Rect2f rect = isBackground ? MathRectAdd(request.rect, {1, 1, -1, -1}) : request.rect;
    const u32 color = isBackground && m_hasFocus && !m_isReadOnly ? FOCUSED_COLOR : COLORS[request.part];
    // Parts with the colour 0 remain invisible unless a skin draws them, such as the input
    // language and highlights with the value 2.
    if (color) FrameContentAddColor(Id(), rect, color, request.layer, request.model);
    return true;
}
