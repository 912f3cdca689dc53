// What of an edit is seen, and where.
#include "engine/controls/ctlscroll.h"
#include "engine/controls/edit/ctleditint.h"
#include <cmath>

// --- lines --------------------------------------------------------------------------------------------

CtlEdit::Shown CtlEdit::GetShown() {
    if (IsHintShown()) return {m_hint.Text(), m_hint.Chars()};
    if (!Has(CTL_EDIT_STYLE_PASSWORD)) return {m_text.Data(), m_text.Length()};
    m_asterisks.SetCount(m_text.Length() + 1);
    std::fill(m_asterisks.begin(), m_asterisks.end(), u'*');
    m_asterisks.Top() = 0;
    return {m_asterisks.Data(), m_text.Length()};
}

// At its left stands the sign of the input method, at its right the scroll bar.
Rect2f CtlEdit::TextArea() const {
    constexpr f32 SIGN = 1.2f, GAP = 0.25f;  // lines
    const f32 line = FrameGetFontHeight(Id());
    const FrameId scroll = Child(CHILD_SCROLL);
    const bool hasScroll = scroll && FrameIsShown(scroll);
    const f32 left = IsImeActive() ? std::min(SIGN * line, m_size.x) : 0;
    const f32 taken = hasScroll ? FrameCalcSize(scroll, m_size).x + GAP * line : 0;
    return {left, 0, std::max(left, m_size.x - taken), m_size.y};
}

const CtlEditLines & CtlEdit::Lines() {
    if (!m_isSet) {
        const bool isMulti = Has(CTL_EDIT_STYLE_MULTILINE);
        const Rect2f area = TextArea();
        const u32 top = m_firstLine < m_lines.Count() ? m_lines[m_firstLine].start : 0;
        const Shown shown = GetShown();
        m_lines.Set(Id(), shown.text, shown.chars, area.x1 - area.x0, !isMulti);
        m_isSet = true;
        ScrollTo(static_cast<i32>(m_lines.LineOf(std::min(top, shown.chars), false)));
    }
    if (std::exchange(m_isCaretWanted, false)) ShowCaret();
    return m_lines;
}

u32 CtlEdit::CountFitting() const {
    const f32 more = m_lines.Step() > 0 ? (m_size.y - m_lines.Height()) / m_lines.Step() : 0;
    return 1 + static_cast<u32>(std::max(0.0f, more + 0.01f));
}

void CtlEdit::ScrollTo(i32 line) {
    const i32 last = static_cast<i32>(m_lines.Count()) - static_cast<i32>(CountFitting());
    const u32 first = static_cast<u32>(std::clamp(line, 0, std::max(0, last)));
    if (CtlSetIfChanged(&m_firstLine, first)) FrameContentClear(Id());
    TellScroll();
}

void CtlEdit::TellScroll() {
    const FrameId scroll = Child(CHILD_SCROLL);
    if (!scroll) return;
    CtlScrollSetRange(scroll, {0, static_cast<i32>(m_lines.Count()) - 1});
    CtlScrollSetPage(scroll, CountFitting());
    CtlScrollSetPos(scroll, static_cast<i32>(m_firstLine));
}

// --- the caret ----------------------------------------------------------------------------------------

u32 CtlEdit::CaretPlace() const {
    return IsHintShown() ? 0 : m_isComposing ? m_composedCaret : m_text.Caret();
}

// One line goes by steps, so that the text does not run under the caret.
static f32 Shift(f32 scroll, f32 x, f32 width) {
    constexpr f32 STEP = 80;
    const f32 step = std::max(1.0f, std::min(STEP, width / 2));
    if (scroll + x > width) return scroll - step * std::ceil((scroll + x - width) / step);
    if (scroll + x < 0) return scroll + step * std::ceil(-(scroll + x) / step);
    return scroll;
}

void CtlEdit::ShowCaret() {
    if (!Has(CTL_EDIT_STYLE_MULTILINE)) {
        const Rect2f area = TextArea();
        const f32 width = area.x1 - area.x0, text = m_lines.XAt(0, m_lines[0].end);
        const f32 scroll = Shift(m_scroll, m_lines.XAt(0, CaretPlace()), width);
        m_scroll = std::clamp(scroll, std::min(0.0f, width - text), 0.0f);
        return;
    }
    const i32 line = static_cast<i32>(CaretLine()), first = static_cast<i32>(m_firstLine),
              page = static_cast<i32>(CountFitting());
    if (line >= first && line < first + page) return;
    const bool isNear = line == first - 1 || line == first + page;
    ScrollTo(!isNear ? line - page / 2 : line < first ? line : line - page + 1);
}

f32 CtlEdit::LineTop(u32 line) const {
    if (!Has(CTL_EDIT_STYLE_MULTILINE)) return (m_size.y + m_lines.Height()) / 2;
    return m_size.y - static_cast<f32>(static_cast<i32>(line - m_firstLine)) * m_lines.Step();
}

Rect2f CtlEdit::CaretRect() {
    Lines();
    const f32 half = FrameGetPixelSize();
    const Rect2f area = TextArea();
    const u32 line = CaretLine();
    const f32 x = area.x0 + m_scroll + m_lines.XAt(line, CaretPlace()), top = LineTop(line);
    const f32 middle = std::clamp(x, area.x0 + half, std::max(area.x0 + half, area.x1 - half));
    return {middle - half, top - m_lines.Height(), middle + half, top};
}

// --- places under the pointer ---------------------------------------------------------------------------

CtlEdit::Place CtlEdit::PlaceIn(u32 line, f32 x) {
    const u32 at = m_lines.PlaceAt(line, x);
    return {at, line + 1 < m_lines.Count() && at == m_lines[line].end};
}

// Above and below the field lies the next line that is not seen: so a selection goes on there.
CtlEdit::Place CtlEdit::PlaceAt(const Coord2f & point) {
    Lines();
    if (IsHintShown()) return {0};
    const f32 x = point.x - TextArea().x0 - m_scroll;
    if (!Has(CTL_EDIT_STYLE_MULTILINE)) return PlaceIn(0, x);
    const i32 row = MathFloorToInt((m_size.y - point.y) / std::max(1.0f, m_lines.Step()));
    const i32 line = static_cast<i32>(m_firstLine) + std::clamp(row, -1, static_cast<i32>(CountFitting()));
    return PlaceIn(static_cast<u32>(std::clamp(line, 0, static_cast<i32>(m_lines.Count()) - 1)), x);
}

// --- painting -----------------------------------------------------------------------------------------

Coord2f CtlEdit::Measure(const Coord2f & limit) {
    const f32 line = FrameGetFontHeight(Id());
    const Shown shown = GetShown();
    m_isSet = false;  // asterisks may have moved
    if (!shown.chars) return {line, line};
    const bool isMulti = Has(CTL_EDIT_STYLE_MULTILINE);
    return FrameMeasureText(Id(), {.text = shown.text,
                                   .chars = shown.chars,
                                   .rect = {0, 0, limit.x, limit.y},
                                   .layout = isMulti ? FRAME_TEXT_PLAIN : FRAME_TEXT_SINGLE_LINE});
}

// Of a line that is wider than the field only what is seen: a long paste would fill the graphics memory.
void CtlEdit::DrawLine(u32 line) {
    const Rect2f area = TextArea();
    const CtlEditLine & at = m_lines[line];
    const f32 top = LineTop(line);
    u32 first = at.start, end = at.shown;
    f32 x = area.x0 + m_scroll;
    if (!Has(CTL_EDIT_STYLE_MULTILINE)) {
        first = m_lines.Fitting(line, -m_scroll);
        end = std::min(end, m_lines.Fitting(line, area.x1 - area.x0 - m_scroll) + 1);
        x += m_lines.XAt(line, end) - m_lines.Width(first, end);
    }
    if (first >= end) return;
    const Shown shown = GetShown();
    FrameSend(Id(), CtlEditMsgText{{.text = shown.text + first,
                                    .chars = end - first,
                                    .rect = {x, top - m_lines.Height(), std::max(x, area.x1), top},
                                    .layout = FRAME_TEXT_SINGLE_LINE},
                                   IsHintShown()});
}

void CtlEdit::DrawPart(u32 part, const Rect2f & rect, FrameLayer layer) const {
    FrameContentRequest(Id(), part, 0, rect, layer);
}

// A part of the text, line by line.
void CtlEdit::DrawMark(const Mark & mark, const FrameInsets & outset, FrameLayer layer) {
    const Rect2f area = TextArea();
    const f32 left = area.x0 + m_scroll;
    const u32 lines = std::min(m_lines.Count(), m_firstLine + CountFitting());
    for (u32 line = m_firstLine; line < lines; ++line) {
        const u32 first = std::max(mark.first, m_lines[line].start),
                  end = std::min(mark.end, m_lines[line].shown);
        if (first >= end) continue;
        const f32 x0 = std::max(area.x0, left + m_lines.XAt(line, first)) - outset.left;
        const f32 x1 = std::min(area.x1, left + m_lines.XAt(line, end)) + outset.right;
        const f32 top = LineTop(line);
        if (x0 < x1)
            DrawPart(mark.part, {x0, top - m_lines.Height() - outset.bottom, x1, top + outset.top}, layer);
    }
}

void CtlEdit::DrawMarks(const FrameMsgDraw & draw) {
    constexpr FrameInsets OVER_AND_UNDER = {0, 1, 0, 1}, APART = {-1, 1, -1, 1};
    if (!draw.Has(FRAME_LAYER_FACE) || IsHintShown()) return;
    const u32 count = std::min(m_highlights.Count(), m_text.Length());
    for (u32 first = 0, end; first < count; first = end) {
        end = first + 1;
        while (end < count && m_highlights[end] == m_highlights[first]) ++end;
        const u32 part = CTL_EDIT_PART_HIGHLIGHT + m_highlights[first];
        if (m_highlights[first] && part < CTL_EDIT_PART_CLAUSE)
            DrawMark({first, end, part}, OVER_AND_UNDER, FRAME_LAYER_FACE);
    }
    for (const Mark & clause : m_clauses) DrawMark(clause, APART, FRAME_LAYER_FACE);
}

void CtlEdit::DrawCaret(const FrameMsgDraw & draw) {
    const bool isHint = IsHintShown();
    Mark selected = {m_text.First(), m_text.End(), CTL_EDIT_PART_SELECTION};
    if (isHint) selected.end = m_hasFocus ? m_hint.Chars() : 0;
    if (m_isComposing && !m_isInterim) selected = FindTarget();
    const auto layer = m_isInterim ? FRAME_LAYER_CARET : FRAME_LAYER_OVERLAY;
    const bool isSelected = selected.first < selected.end;
    if (isSelected && draw.Has(layer)) DrawMark(selected, {}, layer);

    const u32 line = CaretLine();
    if (m_isReadOnly || (isSelected && !isHint) || !draw.Has(FRAME_LAYER_CARET) || line < m_firstLine ||
        line >= m_firstLine + CountFitting())
        return;
    DrawPart(CTL_EDIT_PART_CARET, CaretRect(), FRAME_LAYER_CARET);
}

void CtlEdit::Draw(const FrameMsgDraw & draw) {
    constexpr f32 LEAST_SIGN = 16;  // pixels
    Lines();
    const u32 lines = std::min(m_lines.Count(), m_firstLine + CountFitting());
    for (u32 line = m_firstLine; line < lines && draw.Has(FRAME_LAYER_TEXT); ++line) DrawLine(line);
    DrawMarks(draw);
    DrawCaret(draw);
    if (!IsImeActive()) return;
    const f32 side = std::max(LEAST_SIGN * FrameGetPixelSize(), m_lines.Height());
    const f32 bottom = (m_size.y - side) / 2;
    if (draw.Has(FRAME_LAYER_TOP))
        DrawPart(CTL_EDIT_PART_INPUT_LANGUAGE, {0, bottom, side, bottom + side}, FRAME_LAYER_TOP);
    PlaceImeWindows();
}

bool CtlEdit::OnContent(const FrameMsgContentRequest & content) const {
    constexpr u32 FOCUS = 0xFF555555;
    static constexpr u32 COLORS[CTL_EDIT_PARTS] = {0xFF464646, 0xFFF0F0F0, 0,          0x80FA3232, 0,
                                                   0x80C8C832, 0xFF64C864, 0x8064C864, 0xFF32C8C8, 0x80FA3232,
                                                   0x4032C8C8, 0x40C8C832, 0,          0x60A096DC};
    if (!VERIFY(content.kind < CTL_EDIT_PARTS)) return true;
    const bool isGround = content.kind == CTL_EDIT_PART_BACKGROUND;
    const Rect2f rect = isGround ? MathRectAdd(content.rect, {1, 1, -1, -1}) : content.rect;
    const u32 color = isGround && m_hasFocus && !m_isReadOnly ? FOCUS : COLORS[content.kind];
    if (color) FrameContentAddColor(Id(), rect, color, content.layer, content.model);
    return true;
}
