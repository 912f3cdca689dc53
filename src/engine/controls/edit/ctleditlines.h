// ctleditlines.h - the lines of an edit control's text, and the positions of its characters.
//
// Indexes refer to the whole text, x to the start of a line. There is always a last line, which can be empty: the
// caret may be there.
#pragma once
#include "base/rtl/array.h"
#include "engine/frame/frame.h"

struct CtlEditLine {  // character indexes
    u32 start;
    u32 visibleEnd;  // without the spaces at the line break
    u32 end;         // start of the next line
};

class CtlEditLines {
public:
    // The caller owns the text, which must stay valid and unchanged until the next call.
    void LayOutText(FrameId frame, const char16_t * text, u32 chars, f32 width, bool isSingleLine);

    u32 Count() const { return m_lines.Count(); }
    const CtlEditLine & operator[](u32 line) const { return m_lines[line]; }
    f32 LineHeight() const { return m_lineHeight; }
    f32 LineDistance() const { return m_lineDistance; }  // from one line to the next

    // If a line breaks within a word, its end is also the start of the next line. isAtLineEnd selects the first of
    // both lines.
    u32 FindLine(u32 index, bool isAtLineEnd = false) const;
    f32 IndexToX(u32 line, u32 index) const;
    u32 XToIndex(u32 line, f32 x) const;  // the nearest position between two characters
    u32 LastIndex(u32 line) const;
    f32 MeasureWidth(u32 first, u32 end) const;     // width of a part of one line
    u32 FindFittingEnd(u32 line, f32 width) const;  // returns the index after the last character that fits

private:
    void BreakLines(f32 width);

    FrameId m_frame = FRAME_NONE;
    const char16_t * m_text = nullptr;
    u32 m_length = 0;
    f32 m_lineHeight = 0;
    f32 m_lineDistance = 0;
    TArray<CtlEditLine> m_lines;
};
