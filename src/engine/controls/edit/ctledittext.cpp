#include "engine/controls/edit/ctledittext.h"
#include "base/os/system/splice.h"
#include "base/rtl/str.h"
#include "engine/controls/edit/ctledit.h"

// --- places -------------------------------------------------------------------------------------------

u32 CtlEditText::Whole(u32 place) const {
    place = std::min(place, Length());
    return place && CtlEditIsSecondHalf(At(place)) && CtlEditIsFirstHalf(At(place - 1)) ? place - 1 : place;
}

u32 CtlEditText::Left(u32 place) const { return place ? Whole(place - 1) : 0; }

u32 CtlEditText::Right(u32 place) const {
    const bool isLong = CtlEditIsFirstHalf(At(place)) && CtlEditIsSecondHalf(At(place + 1));
    return std::min(place + (isLong ? 2 : 1), Length());
}

u32 CtlEditText::WordLeft(u32 place) const {
    while (place && CtlEditIsBlank(At(place - 1))) --place;
    while (place && !CtlEditIsBlank(At(place - 1))) --place;
    return place;
}

u32 CtlEditText::WordRight(u32 place) const {
    while (place < Length() && !CtlEditIsBlank(At(place))) ++place;
    while (place < Length() && CtlEditIsBlank(At(place))) ++place;
    return place;
}

void CtlEditText::Select(u32 caret, u32 anchor) {
    m_caret = Whole(caret);
    m_anchor = Whole(anchor);
}

// --- rules --------------------------------------------------------------------------------------------

static char16_t FoldCase(u32 styles, char16_t c, char16_t before) {
    const bool isLower = styles & CTL_EDIT_STYLE_LOWER_CASE, isUpper = styles & CTL_EDIT_STYLE_UPPER_CASE;
    const bool isFirst = !before || CtlEditIsBlank(before);
    if (isUpper && (!isLower || isFirst)) return CharToUpperAscii(c);
    return isLower ? CharToLowerAscii(c) : c;
}

char16_t CtlEditText::Filter(char16_t c, char16_t before, char16_t behind) const {
    constexpr char16_t DELETED = 127, NO_BREAK = 0xA0, NARROW_NO_BREAK = 0x202F;
    const auto has = [this](u32 styles) { return (m_styles & styles) != 0; };
    if ((c < ' ' && !(c == '\n' && has(CTL_EDIT_STYLE_MULTILINE))) || c == DELETED) c = ' ';
    // Many layouts type these when AltGr is let go late. Nobody sees them, and chat and names refuse them.
    if ((c == NO_BREAK || c == NARROW_NO_BREAK) && !has(CTL_EDIT_STYLE_PASSWORD)) c = ' ';
    c = FoldCase(m_styles, c, before);
    if (c == '\n' && has(CTL_EDIT_STYLE_NO_NEWLINE)) return 0;
    if (CtlEditIsBlank(c) && has(CTL_EDIT_STYLE_NO_WHITESPACE)) return 0;
    if (CtlEditIsBlank(c) && has(CTL_EDIT_STYLE_MULTIWORD)) {
        const bool isExtra = !before || CtlEditIsBlank(before) || CtlEditIsBlank(behind);
        return isExtra ? u'\0' : u' ';
    }
    if (!has(CTL_EDIT_STYLE_ALPHA | CTL_EDIT_STYLE_NUMERIC)) return c;
    const bool isDigit = c >= '0' && c <= '9';
    return (isDigit && has(CTL_EDIT_STYLE_NUMERIC)) || (CharIsLetter(c) && has(CTL_EDIT_STYLE_ALPHA)) ? c
                                                                                                      : u'\0';
}

void CtlEditText::Refilter() {
    u32 kept = 0, caret = 0, anchor = 0;
    for (u32 i = 0; i < Length(); ++i) {
        const char16_t c = Filter(m_text[i], kept ? m_text[kept - 1] : u'\0', m_text[i + 1]);
        if (!c) continue;
        m_text[kept++] = c;
        caret += i < m_caret;
        anchor += i < m_anchor;
    }
    Shorten(kept);
    Select(caret, anchor);
}

void CtlEditText::Cut(u32 length) {
    if (Length() <= length) return;
    Shorten(Whole(length));
    Select(m_caret, m_anchor);
}

bool CtlEditText::SetMaxChars(u32 chars) {
    m_maxChars = chars;
    const u32 before = Length();
    Cut(chars - 1);
    return Length() != before;
}

u32 CtlEditText::Room() const {
    const u32 kept = Length() - (End() - First());
    return m_maxChars - 1 > kept ? m_maxChars - 1 - kept : 0;
}

// --- changes. What is typed may be a password: nothing of it stays in memory when it has gone -----------------------

static void Wipe(TArray<char16_t> * text) { MemWipe(text->Data(), text->Capacity() * sizeof(char16_t)); }

CtlEditText::~CtlEditText() { Wipe(&m_text); }

void CtlEditText::Shorten(u32 length) {
    MemWipe(m_text.Data() + length, (m_text.Count() - length) * sizeof(char16_t));
    m_text.SetCount(length + 1);
}

void CtlEditText::Replace(u32 first, u32 end, const char16_t * text, u32 chars) {
    const u32 before = Length(), after = before - (end - first) + chars;
    if (after >= m_text.Capacity()) {
        TArray<char16_t> larger;
        larger.Reserve(after + 1);
        larger.SetCount(m_text.Count());
        MemCopy(larger.Data(), m_text.Data(), m_text.Count() * sizeof(char16_t));
        m_text.Swap(larger);
        Wipe(&larger);
    }
    ArraySplice(&m_text, first, end - first, text, chars);
    if (after < before) MemWipe(m_text.Data() + after, (before + 1 - after) * sizeof(char16_t));
    m_caret = m_anchor = first + chars;
}

void CtlEditText::Set(const char16_t * text, u32 chars) {
    Replace(0, Length(), text, chars);
    Refilter();
    Cut(m_maxChars - 1);
}

bool CtlEditText::Type(char16_t character) {
    const char16_t before = First() ? At(First() - 1) : u'\0', behind = At(End());
    if (Room() < (CtlEditIsFirstHalf(character) ? 2u : 1u)) return false;
    if (CtlEditIsSecondHalf(character) && !CtlEditIsFirstHalf(before)) return false;
    character = Filter(character, before, behind);
    if (!character) return false;
    Replace(First(), End(), &character, 1);
    Refilter();  // what follows may begin a word now
    return true;
}

bool CtlEditText::Insert(const char16_t * text, u32 chars) {
    const u32 room = Room();
    if (!room) return false;
    if (chars > room) chars = room - CtlEditIsFirstHalf(text[room - 1]);
    Replace(First(), End(), text, chars);
    Refilter();
    return true;
}

void CtlEditText::Delete(u32 place) {
    if (!IsSelected()) m_anchor = Whole(place);
    Replace(First(), End(), nullptr, 0);
    Refilter();
}

void CtlEditText::SetComposed(const char16_t * text, u32 chars, u32 caret, u32 anchor, bool isFinished) {
    Replace(0, Length(), text, chars);
    Select(caret, anchor);
    if (isFinished) FinishComposed();
}

void CtlEditText::FinishComposed() {
    Refilter();
    if (Length() < m_maxChars) return;
    // The last that was composed goes, not what stood behind it.
    const u32 end = m_caret, excess = std::min(Length() + 1 - m_maxChars, end);
    Replace(Whole(end - excess), end, nullptr, 0);
    Cut(m_maxChars - 1);
}
