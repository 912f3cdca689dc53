/*
 * Stores the text of an edit control with its caret and anchor, and applies the character rules
 * and the length limit. New text enters through ReplaceRange; ReapplyRules then filters the
 * complete text again, because a change can also affect the characters after it. Only an
 * unfinished composition stays unfiltered and may exceed the limit, until FinishComposition. The
 * array includes a terminator, and so does m_maxChars, so a limit of 16 allows 15 characters.
 */
#include "engine/controls/edit/ctledittext.h"
#include "base/os/system/splice.h"
#include "base/rtl/str.h"
#include "engine/controls/edit/ctledit.h"

// --- indexes ------------------------------------------------------------------------------------------

u32 CtlEditText::SnapToCharacter(u32 index) const {
    index = std::min(index, Length());
    // With a surrogate pair at 3 and 4, index 4 becomes 3. Index 0 is tested first, as it has no
    // character before it.
    return index && CtlEditIsLowSurrogate(CharAt(index)) && CtlEditIsHighSurrogate(CharAt(index - 1))
               ? index - 1
               : index;
}

u32 CtlEditText::PreviousIndex(u32 index) const { return index ? SnapToCharacter(index - 1) : 0; }

u32 CtlEditText::NextIndex(u32 index) const {
    // At the end of the text, the terminator is not a high surrogate, so the character behind it
    // is not read.
    const bool isSurrogatePair =
        CtlEditIsHighSurrogate(CharAt(index)) && CtlEditIsLowSurrogate(CharAt(index + 1));
    return std::min(index + (isSurrogatePair ? 2 : 1), Length());
}

// Skips blanks first, then the word before them: in "one two ", index 8 gives 4.
u32 CtlEditText::PreviousWordStart(u32 index) const {
    while (index && CtlEditIsBlank(CharAt(index - 1))) --index;
    while (index && !CtlEditIsBlank(CharAt(index - 1))) --index;
    return index;
}

// Skips the rest of the word, then the blanks: in "one two", index 0 gives 4.
u32 CtlEditText::NextWordStart(u32 index) const {
    while (index < Length() && !CtlEditIsBlank(CharAt(index))) ++index;
    while (index < Length() && CtlEditIsBlank(CharAt(index))) ++index;
    return index;
}

void CtlEditText::Select(u32 caret, u32 anchor) {
    m_caret = SnapToCharacter(caret);
    m_anchor = SnapToCharacter(anchor);
}

// --- rules --------------------------------------------------------------------------------------------

static char16_t ApplyCaseRules(u32 styles, char16_t c, char16_t previous) {
    const bool isLower = styles & CTL_EDIT_STYLE_LOWER_CASE, isUpper = styles & CTL_EDIT_STYLE_UPPER_CASE;
    const bool isWordStart = !previous || CtlEditIsBlank(previous);
    // Both styles together capitalize each word: "jOHN sMITH" becomes "John Smith". A previous
    // character of 0 means the start of the text.
    if (isUpper && (!isLower || isWordStart)) return CharToUpperAscii(c);
    return isLower ? CharToLowerAscii(c) : c;
}

char16_t CtlEditText::FilterChar(char16_t c, char16_t previous, char16_t next) const {
    constexpr char16_t DELETE_CHAR = 127, NO_BREAK_SPACE = 0xA0, NARROW_NO_BREAK_SPACE = 0x202F;
    const auto has = [this](u32 styles) { return (m_styles & styles) != 0; };
    // Tabs and other control characters become spaces, as does a line feed in a single-line field.
    // A result of 0 further below means that the character is dropped.
    if ((c < ' ' && !(c == '\n' && has(CTL_EDIT_STYLE_MULTILINE))) || c == DELETE_CHAR) c = ' ';
    // Many keyboard layouts produce these if AltGr is released late. They look like spaces, but chat and names refuse
    // them.
    if ((c == NO_BREAK_SPACE || c == NARROW_NO_BREAK_SPACE) && !has(CTL_EDIT_STYLE_PASSWORD)) c = ' ';
    c = ApplyCaseRules(m_styles, c, previous);
    if (c == '\n' && has(CTL_EDIT_STYLE_NO_NEWLINE)) return 0;
    if (CtlEditIsBlank(c) && has(CTL_EDIT_STYLE_NO_WHITESPACE)) return 0;
    if (CtlEditIsBlank(c) && has(CTL_EDIT_STYLE_MULTIWORD)) {
        // Keeps one blank between words. In "a  b" the first blank is dropped because another
        // follows, and the second is kept.
        const bool isSuperfluous = !previous || CtlEditIsBlank(previous) || CtlEditIsBlank(next);
        return isSuperfluous ? u'\0' : u' ';
    }
    if (!has(CTL_EDIT_STYLE_ALPHA | CTL_EDIT_STYLE_NUMERIC)) return c;
    const bool isDigit = c >= '0' && c <= '9';
    return (isDigit && has(CTL_EDIT_STYLE_NUMERIC)) || (CharIsLetter(c) && has(CTL_EDIT_STYLE_ALPHA)) ? c
                                                                                                      : u'\0';
}

void CtlEditText::ReapplyRules() {
    u32 keptChars = 0, caret = 0, anchor = 0;
    for (u32 i = 0; i < Length(); ++i) {
        // The previous character is the last one kept, but the next one is still unfiltered. For
        // the last character, it is the terminator.
        const char16_t c = FilterChar(m_text[i], keptChars ? m_text[keptChars - 1] : u'\0', m_text[i + 1]);
        if (!c) continue;
        m_text[keptChars++] = c;
        // The caret and anchor count the kept characters before them: if one of the first four is
        // dropped, caret 4 becomes 3.
        caret += i < m_caret;
        anchor += i < m_anchor;
    }
    ShrinkTo(keptChars);
    Select(caret, anchor);
}

void CtlEditText::TruncateTo(u32 length) {
    if (Length() <= length) return;
    // Snapping drops a whole surrogate pair rather than leaving its first half at the end.
    ShrinkTo(SnapToCharacter(length));
    Select(m_caret, m_anchor);
}

bool CtlEditText::SetMaxChars(u32 chars) {
    m_maxChars = chars;
    const u32 oldLength = Length();
    // chars includes the terminator and must be at least 1, otherwise the subtraction wraps.
    TruncateTo(chars - 1);
    return Length() != oldLength;
}

u32 CtlEditText::RemainingChars() const {
    const u32 keptChars = Length() - (SelectionEnd() - SelectionStart());
    // The selection counts as free space. With a limit of 16, a length of 12 and 4 selected, 7
    // characters fit. The comparison avoids wrapping if a composition exceeds the limit.
    return m_maxChars - 1 > keptChars ? m_maxChars - 1 - keptChars : 0;
}

// --- changes ------------------------------------------------------------------------------------------

// The text may be a password, so removed characters are also cleared in memory.

static void WipeText(TArray<char16_t> * text) { MemWipe(text->Data(), text->Capacity() * sizeof(char16_t)); }

CtlEditText::~CtlEditText() { WipeText(&m_text); }

void CtlEditText::ShrinkTo(u32 length) {
    // Also clears the place at length, which becomes the new terminator.
    MemWipe(m_text.Data() + length, (m_text.Count() - length) * sizeof(char16_t));
    m_text.SetCount(length + 1);
}

void CtlEditText::ReplaceRange(u32 first, u32 end, const char16_t * text, u32 chars) {
    const u32 oldLength = Length(), newLength = oldLength - (end - first) + chars;
    // Grows the array here, because its own growth would release the old memory without clearing
    // it. After the swap, newText has the old memory, which is cleared before it is released. The
    // inserted text must therefore not point into m_text.
    if (newLength >= m_text.Capacity()) {
        TArray<char16_t> newText;
        newText.Reserve(newLength + 1);
        newText.SetCount(m_text.Count());
        MemCopy(newText.Data(), m_text.Data(), m_text.Count() * sizeof(char16_t));
        m_text.Swap(newText);
        WipeText(&newText);
    }
    ArraySplice(&m_text, first, end - first, text, chars);
    // The splice moves the rest down and leaves old characters behind the new end. From length 10
    // to 7, this clears indexes 7 to 10, with the terminator.
    if (newLength < oldLength)
        MemWipe(m_text.Data() + newLength, (oldLength + 1 - newLength) * sizeof(char16_t));
    m_caret = m_anchor = first + chars;
}

void CtlEditText::SetText(const char16_t * text, u32 chars) {
    ReplaceRange(0, Length(), text, chars);
    ReapplyRules();
    // Comes after the rules, so that dropped characters do not use up the limit: with a limit of
    // 5, "12-34" in a numeric field keeps all four digits.
    TruncateTo(m_maxChars - 1);
}

bool CtlEditText::TypeChar(char16_t character) {
    const char16_t previous = SelectionStart() ? CharAt(SelectionStart() - 1) : u'\0',
                   next = CharAt(SelectionEnd());
    // The halves of a surrogate pair are typed one after the other, so the first is refused unless
    // both fit.
    if (RemainingChars() < (CtlEditIsHighSurrogate(character) ? 2u : 1u)) return false;
    if (CtlEditIsLowSurrogate(character) && !CtlEditIsHighSurrogate(previous)) return false;
    character = FilterChar(character, previous, next);
    // A refused character leaves the selection as it was.
    if (!character) return false;
    ReplaceRange(SelectionStart(), SelectionEnd(), &character, 1);
    ReapplyRules();  // the next character may now be at the start of a word
    return true;
}

bool CtlEditText::Insert(const char16_t * text, u32 chars) {
    const u32 remainingChars = RemainingChars();
    if (!remainingChars) return false;
    // Does not cut a surrogate pair: with space for 5, and a high surrogate as the fifth, only 4
    // are inserted.
    if (chars > remainingChars) chars = remainingChars - CtlEditIsHighSurrogate(text[remainingChars - 1]);
    ReplaceRange(SelectionStart(), SelectionEnd(), text, chars);
    ReapplyRules();
    return true;
}

void CtlEditText::DeleteSelectionOrTo(u32 index) {
    // Without a selection, the range from the caret to the index becomes one, so both cases delete
    // the same way.
    if (!HasSelection()) m_anchor = SnapToCharacter(index);
    ReplaceRange(SelectionStart(), SelectionEnd(), nullptr, 0);
    // Characters that were apart are now neighbours, such as two blanks around a deleted word.
    ReapplyRules();
}

void CtlEditText::SetComposition(const char16_t * text, u32 chars, u32 caret, u32 anchor, bool isFinished) {
    ReplaceRange(0, Length(), text, chars);
    Select(caret, anchor);
    if (isFinished) FinishComposition();
}

void CtlEditText::FinishComposition() {
    ReapplyRules();
    if (Length() < m_maxChars) return;
    // Removes the end of the composed text, not the text after it.
    const u32 end = m_caret, excessChars = std::min(Length() + 1 - m_maxChars, end);
    // With a limit of 11, a length of 13 and the caret at 8, there are 3 characters too many, and
    // 5 to 8 is removed.
    ReplaceRange(SnapToCharacter(end - excessChars), end, nullptr, 0);
    // Needed if there were fewer characters before the caret than had to go.
    TruncateTo(m_maxChars - 1);
}
