// ctleditlines.h - the lines that an edit's text is broken into, and where in them each character stands.
//
// Places are those of the text, x counts from a line's own beginning. A text always has a last line, which may be
// empty: there the caret stands.
#pragma once
#include "base/rtl/array.h"
#include "engine/frame/frame.h"

struct CtlEditLine {  // places in the text
    u32 start;
    u32 shown;  // the blanks behind it, at which the line was broken, are not drawn
    u32 end;    // where the next line starts
};

class CtlEditLines {
public:
    // The text stays the caller's, and stays as it is until the next call.
    void Set(FrameId frame, const char16_t * text, u32 chars, f32 width, bool isSingle);

    u32 Count() const { return m_lines.Count(); }
    const CtlEditLine & operator[](u32 line) const { return m_lines[line]; }
    f32 Height() const { return m_height; }  // of one,
    f32 Step() const { return m_step; }      // and from one to the next

    // Where a line ends within a word, the place behind it is also where the next one begins: it is that one's, unless
    // isBehind says otherwise.
    u32 LineOf(u32 place, bool isBehind) const;
    f32 XAt(u32 line, u32 place) const;
    u32 PlaceAt(u32 line, f32 x) const;  // the nearest one between two characters
    u32 LastPlaceOf(u32 line) const;
    f32 Width(u32 first, u32 end) const;     // of a part of one line
    u32 Fitting(u32 line, f32 width) const;  // the place behind the last character that fits

private:
    void Break(f32 width);

    FrameId m_frame = FRAME_NONE;
    const char16_t * m_text = nullptr;
    u32 m_chars = 0;
    f32 m_height = 0;
    f32 m_step = 0;
    TArray<CtlEditLine> m_lines;
};
