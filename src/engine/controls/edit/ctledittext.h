// ctledittext.h - the text, caret and selection of an edit control, without its frame.
//
// All changes follow the rules of the control's styles: which characters are accepted, and how many. The caret is
// never inside of a surrogate pair, and no change splits one.
#pragma once
#include "base/rtl/array.h"

constexpr bool CtlEditIsBlank(char16_t c) { return c == ' ' || (c >= 9 && c <= 13); }
constexpr bool CtlEditIsHighSurrogate(char16_t c) { return (c & 0xFC00) == 0xD800; }
constexpr bool CtlEditIsLowSurrogate(char16_t c) { return (c & 0xFC00) == 0xDC00; }

enum CtlEditSelection : bool {  // what happens to it when the caret moves
    CLEAR_SELECTION,
    EXTEND_SELECTION,
};

class CtlEditText {
public:
    CtlEditText() { m_text.Add(0); }
    ~CtlEditText();
    CtlEditText(const CtlEditText &) = delete;
    CtlEditText & operator=(const CtlEditText &) = delete;

    void SetStyles(u32 styles) { m_styles = styles; }
    bool SetMaxChars(u32 chars);  // including the terminator; returns whether the text was cut off

    const char16_t * Data() const { return m_text.Data(); }
    u32 Length() const { return m_text.Count() - 1; }
    u32 Caret() const { return m_caret; }
    u32 Anchor() const { return m_anchor; }  // other end of the selection
    u32 SelectionStart() const { return std::min(m_caret, m_anchor); }
    u32 SelectionEnd() const { return std::max(m_caret, m_anchor); }
    bool HasSelection() const { return m_caret != m_anchor; }

    void Select(u32 caret, u32 anchor);
    void MoveTo(u32 index, CtlEditSelection selection) {
        Select(index, selection == EXTEND_SELECTION ? m_anchor : index);
    }

    void SetText(const char16_t * text, u32 chars);  // moves the caret to the end
    bool TypeChar(char16_t character);  // replaces the selection; returns whether the character was accepted
    // Replaces the selection; returns false if the text is full.
    bool Insert(const char16_t * text, u32 chars);
    // Deletes the selection; without one, the characters between the caret and this index.
    void DeleteSelectionOrTo(u32 index);
    u32 RemainingChars() const;  // including the selected ones, which would be replaced
    // Returns 0 if the character is refused.
    char16_t FilterChar(char16_t character, char16_t previous, char16_t next) const;

    // Replaces the whole text with an input method's. The rules only apply when the composition is finished.
    void SetComposition(const char16_t * text, u32 chars, u32 caret, u32 anchor, bool isFinished);
    void FinishComposition();  // moves the caret to the end of the composed text

    u32 PreviousIndex(u32 index) const;
    u32 NextIndex(u32 index) const;
    u32 PreviousWordStart(u32 index) const;  // start of the current or previous word
    u32 NextWordStart(u32 index) const;      // start of the next word

private:
    char16_t CharAt(u32 index) const { return index < m_text.Count() ? m_text[index] : u'\0'; }
    u32 SnapToCharacter(u32 index) const;  // never inside of a surrogate pair
    void ReplaceRange(u32 first, u32 end, const char16_t * text, u32 chars);
    void ReapplyRules();
    void TruncateTo(u32 length);
    void ShrinkTo(u32 length);  // also clears the removed characters in memory

    TArray<char16_t> m_text;  // including the terminator
    u32 m_caret = 0;
    u32 m_anchor = 0;
    u32 m_maxChars = 0xFFFF;
    u32 m_styles = 0;
};
