// ctledittext.h - the text of an edit, the caret in it and what is selected, without the frame around them.
//
// Every change goes through the rules of the edit's styles: which characters it takes, and how many. The caret never
// stands between the two halves of a character outside of the first plane, and no change leaves one half behind.
#pragma once
#include "base/rtl/array.h"

constexpr bool CtlEditIsBlank(char16_t c) { return c == ' ' || (c >= 9 && c <= 13); }
constexpr bool CtlEditIsFirstHalf(char16_t c) { return (c & 0xFC00) == 0xD800; }
constexpr bool CtlEditIsSecondHalf(char16_t c) { return (c & 0xFC00) == 0xDC00; }

class CtlEditText {
public:
    CtlEditText() { m_text.Add(0); }
    ~CtlEditText();
    CtlEditText(const CtlEditText &) = delete;
    CtlEditText & operator=(const CtlEditText &) = delete;

    void SetStyles(u32 styles) { m_styles = styles; }
    bool SetMaxChars(u32 chars);  // with the terminator; false: the text fits

    const char16_t * Data() const { return m_text.Data(); }
    u32 Length() const { return m_text.Count() - 1; }
    u32 Caret() const { return m_caret; }
    u32 Anchor() const { return m_anchor; }  // the other end of what is selected
    u32 First() const { return std::min(m_caret, m_anchor); }
    u32 End() const { return std::max(m_caret, m_anchor); }
    bool IsSelected() const { return m_caret != m_anchor; }

    void Select(u32 caret, u32 anchor);
    void MoveTo(u32 place, bool isSelecting) { Select(place, isSelecting ? m_anchor : place); }

    void Set(const char16_t * text, u32 chars);     // the caret stands behind it
    bool Type(char16_t character);                  // in place of what is selected; false: refused
    bool Insert(const char16_t * text, u32 chars);  // false: there is no room
    void Delete(u32 place);                         // what is selected, else up to there
    u32 Room() const;                               // for characters in place of what is selected
    char16_t Filter(char16_t character, char16_t before, char16_t behind) const;  // 0: refused

    // What an input method makes of the whole. While it is not finished no rule holds.
    void SetComposed(const char16_t * text, u32 chars, u32 caret, u32 anchor, bool isFinished);
    void FinishComposed();  // the caret stands behind it

    u32 Left(u32 place) const;
    u32 Right(u32 place) const;
    u32 WordLeft(u32 place) const;   // to the start of a word
    u32 WordRight(u32 place) const;  // behind the blanks that follow it

private:
    char16_t At(u32 place) const { return place < m_text.Count() ? m_text[place] : u'\0'; }
    u32 Whole(u32 place) const;  // never within a character
    void Replace(u32 first, u32 end, const char16_t * text, u32 chars);
    void Refilter();
    void Cut(u32 length);
    void Shorten(u32 length);  // to no more than it has

    TArray<char16_t> m_text;  // with its terminator
    u32 m_caret = 0;
    u32 m_anchor = 0;
    u32 m_maxChars = 0xFFFF;
    u32 m_styles = 0;
};
