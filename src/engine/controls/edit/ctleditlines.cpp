/*
 * Breaks a text into lines and converts between character indexes, lines and x positions.
 * LayOutText comes first: it stores the frame, a pointer to the text and one record per line, and
 * the other methods read these. Positions within a line are not stored; each query measures the
 * text again with the frame's font, from the start of the line.
 */
#include "engine/controls/edit/ctleditlines.h"
#include "engine/controls/edit/ctledittext.h"

static constexpr f32 UNLIMITED = 4e6f;  // units; wider than any line

void CtlEditLines::LayOutText(FrameId frame, const char16_t * text, u32 chars, f32 width, bool isSingleLine) {
    m_frame = frame;
    m_text = text;
    m_length = chars;
    m_lineHeight = FrameGetFontHeight(frame);
    // Height of two lines, less one line.
    m_lineDistance =
        FrameMeasureText(frame, {.text = u"x\nx", .rect = {0, 0, UNLIMITED, UNLIMITED}}).y - m_lineHeight;
    m_lines.Clear();
    if (isSingleLine)
        m_lines.Add({.start = 0, .visibleEnd = chars, .end = chars});
    else
        BreakLines(width);
}

// FrameTextLayout returns at most a thousand lines per call.
void CtlEditLines::BreakLines(f32 width) {
    // Shared by all edit controls to reuse its memory, so this method must not be entered again
    // while it runs.
    static TArray<FrameTextLine> s_lines;
    u32 start = 0;
    while (start < m_length) {
        s_lines.Clear();
        FrameTextLayoutParams params = {.lines = &s_lines};
        // The rectangle has space for any number of lines.
        FrameTextLayout(
            m_frame,
            {.text = m_text + start, .chars = m_length - start, .rect = {0, -2 * UNLIMITED, width, 0}},
            &params, nullptr);
        const u32 oldStart = start;
        for (const FrameTextLine & line : s_lines) {
            // A line without consumed characters would not advance start.
            if (!line.consumedChars) break;
            m_lines.Add(
                {.start = start, .visibleEnd = start + line.chars, .end = start + line.consumedChars});
            start += line.consumedChars;
        }
        // Some text was consumed, so the next call continues behind it. Without progress the loop
        // would never end, so the rest becomes one line.
        if (start != oldStart) continue;
        m_lines.Add({start, m_length, m_length});  // the width is too small for a single character
        break;
    }
    // An empty text or a final line feed needs an empty line for the caret: "ab\n" ends with the
    // record 3, 3, 3.
    if (!m_length || m_text[m_length - 1] == '\n') m_lines.Add({m_length, m_length, m_length});
}

u32 CtlEditLines::FindLine(u32 index, bool isAtLineEnd) const {
    const auto next =
        std::upper_bound(m_lines.begin(), m_lines.end(), index,
                         [](u32 index, const CtlEditLine & line) { return index < line.start; });
    const u32 line = static_cast<u32>(next - m_lines.begin()) - 1;
    // If a line breaks within a word, this index is also the end of the previous line.
    return isAtLineEnd && line && m_lines[line].start == index ? line - 1 : line;
}

f32 CtlEditLines::MeasureWidth(u32 first, u32 end) const {
    if (first >= end) return 0;
    return FrameMeasureText(m_frame, {.text = m_text + first,
                                      .chars = end - first,
                                      .rect = {0, 0, UNLIMITED, m_lineHeight},
                                      .layout = FRAME_TEXT_SINGLE_LINE})
        .x;
}

f32 CtlEditLines::IndexToX(u32 line, u32 index) const {
    const CtlEditLine & editLine = m_lines[line];
    // An index in the spaces at a line break gets the x of the visible end.
    return MeasureWidth(editLine.start, std::min(index, editLine.visibleEnd));
}

u32 CtlEditLines::FindFittingEnd(u32 line, f32 width) const {
    const CtlEditLine & editLine = m_lines[line];
    // Written as a negation so that NaN also returns the start.
    if (!(width > 0) || editLine.start == editLine.visibleEnd) return editLine.start;
    u32 fittingChars = 0;
    FrameTextLayoutParams params = {.chars = &fittingChars};
    FrameTextLayout(m_frame,
                    {.text = m_text + editLine.start,
                     .chars = editLine.visibleEnd - editLine.start,
                     .rect = {0, 0, width, m_lineHeight},
                     .layout = FRAME_TEXT_SINGLE_LINE},
                    &params, nullptr);
    return editLine.start + fittingChars;
}

u32 CtlEditLines::XToIndex(u32 line, f32 x) const {
    const u32 end = LastIndex(line), previousIndex = FindFittingEnd(line, x);
    if (previousIndex >= m_lines[line].visibleEnd) return end;
    // Steps over both halves of a surrogate pair, so the result is never between them.
    const u32 nextIndex =
        previousIndex + (previousIndex + 1 < end && CtlEditIsLowSurrogate(m_text[previousIndex + 1]) ? 2 : 1);
    // The nearer side wins, and a tie goes to the previous index: between x 10 and 18, 15 gives
    // the next index and 14 the previous one.
    return x - IndexToX(line, previousIndex) > IndexToX(line, nextIndex) - x ? nextIndex : previousIndex;
}

u32 CtlEditLines::LastIndex(u32 line) const {
    // Only the last line lets the caret go behind its trailing spaces. In other lines, end already
    // belongs to the next line.
    return line + 1 == m_lines.Count() ? m_lines[line].end : m_lines[line].visibleEnd;
}
