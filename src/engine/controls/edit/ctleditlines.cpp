#include "engine/controls/edit/ctleditlines.h"
#include "engine/controls/edit/ctledittext.h"

static constexpr f32 ENDLESS = 4e6f;  // wider than any line

void CtlEditLines::Set(FrameId frame, const char16_t * text, u32 chars, f32 width, bool isSingle) {
    m_frame = frame;
    m_text = text;
    m_chars = chars;
    m_height = FrameGetFontHeight(frame);
    m_step = FrameMeasureText(frame, {.text = u"x\nx", .rect = {0, 0, ENDLESS, ENDLESS}}).y - m_height;
    m_lines.Clear();
    if (isSingle)
        m_lines.Add({0, chars, chars});
    else
        Break(width);
}

// The frame system sets a thousand lines at a time.
void CtlEditLines::Break(f32 width) {
    static TArray<FrameTextLine> s_lines;
    u32 at = 0;
    while (at < m_chars) {
        s_lines.Clear();
        FrameTextLayoutParams params = {.lines = &s_lines};
        FrameTextLayout(m_frame,
                        {.text = m_text + at, .chars = m_chars - at, .rect = {0, -2 * ENDLESS, width, 0}},
                        &params, nullptr);
        const u32 before = at;
        for (const FrameTextLine & line : s_lines) {
            if (!line.consumed) break;
            m_lines.Add({at, at + line.chars, at + line.consumed});
            at += line.consumed;
        }
        if (at != before) continue;
        m_lines.Add({at, m_chars, m_chars});  // there is no room for a letter
        break;
    }
    if (!m_chars || m_text[m_chars - 1] == '\n') m_lines.Add({m_chars, m_chars, m_chars});
}

u32 CtlEditLines::LineOf(u32 place, bool isBehind) const {
    const auto next = std::upper_bound(m_lines.begin(), m_lines.end(), place,
                                       [](u32 at, const CtlEditLine & line) { return at < line.start; });
    const u32 line = static_cast<u32>(next - m_lines.begin()) - 1;
    return isBehind && line && m_lines[line].start == place ? line - 1 : line;
}

f32 CtlEditLines::Width(u32 first, u32 end) const {
    if (first >= end) return 0;
    return FrameMeasureText(m_frame, {.text = m_text + first,
                                      .chars = end - first,
                                      .rect = {0, 0, ENDLESS, m_height},
                                      .layout = FRAME_TEXT_SINGLE_LINE})
        .x;
}

f32 CtlEditLines::XAt(u32 line, u32 place) const {
    const CtlEditLine & at = m_lines[line];
    return Width(at.start, std::min(place, at.shown));
}

u32 CtlEditLines::Fitting(u32 line, f32 width) const {
    const CtlEditLine & at = m_lines[line];
    if (!(width > 0) || at.start == at.shown) return at.start;
    u32 fitting = 0;
    FrameTextLayoutParams params = {.chars = &fitting};
    FrameTextLayout(m_frame,
                    {.text = m_text + at.start,
                     .chars = at.shown - at.start,
                     .rect = {0, 0, width, m_height},
                     .layout = FRAME_TEXT_SINGLE_LINE},
                    &params, nullptr);
    return at.start + fitting;
}

u32 CtlEditLines::PlaceAt(u32 line, f32 x) const {
    const u32 end = LastPlaceOf(line), left = Fitting(line, x);
    if (left >= m_lines[line].shown) return end;
    const u32 right = left + (left + 1 < end && CtlEditIsSecondHalf(m_text[left + 1]) ? 2 : 1);
    return x - XAt(line, left) > XAt(line, right) - x ? right : left;
}

u32 CtlEditLines::LastPlaceOf(u32 line) const {
    return line + 1 == m_lines.Count() ? m_lines[line].end : m_lines[line].shown;
}
