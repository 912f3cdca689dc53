// A text field: one line that scrolls sideways, or many that break between words.
#include "base/os/dialog/dlgcontrol.h"
#include "base/os/system/clipboard.h"
#include "base/os/system/splice.h"
#include "base/rtl/str.h"

namespace {

enum class Change {
    NONE,
    TYPING,  // letters one after the other are taken back together
    DELETING,
    OTHER,
};

struct Line {
    u32 start;
    u32 end;  // of what is shown; the spaces it broke at lie behind
};

bool IsWord(char16_t character) {
    return character > ' ' &&
           (character >= 0x80 || CharIsLetter(character) || (character >= '0' && character <= '9'));
}

class CEdit final : public CDialogControl {
public:
    CEdit(OsDialog * dialog, const DialogControl & desc, const HostRect & rect)
        : CDialogControl(dialog, desc, rect), m_isMultiline(desc.flags & DIALOG_MULTILINE),
          m_isReadOnly(desc.flags & DIALOG_READ_ONLY),
          m_font(desc.flags & DIALOG_FIXED_WIDTH ? look::FIXED_FONT : look::FONT) {
        Layout();
    }

    void SetText(const char16_t * text) override;
    void Paint(const OsBitmap & picture, const State & state) override;
    bool OnKey(u32 key, u32 modifiers) override;
    void OnChar(char16_t character) override { Replace(&character, 1, Change::TYPING); }
    void OnMouse(DialogMouse action, Coord2i at, u32 modifiers) override;
    void OnWheel(i32 lines) override { m_bar.ScrollTo(i64{m_bar.top} - lines); }
    void OnTabbed() override;
    HostRect GetCaret() const override;

    u32 m_limit = 0x7FFFFFFF;

private:
    u32 Length() const { return m_text.Count() - 1; }
    HostRect Inner() const;
    void Layout();
    u32 LineOf(u32 at) const;
    i32 XAt(const Line & line, u32 at) const;
    u32 At(Coord2i point) const;
    u32 AtX(const Line & line, i32 x) const;
    u32 Step(u32 at, i32 direction, bool byWord) const;
    void MoveTo(u32 at, bool selects);
    void MoveLines(i32 lines, bool selects);
    void ShowCaret();
    void Replace(const char16_t * text, u32 chars, Change change);
    void Delete(i32 direction, bool byWord);
    void Remember(Change change);
    void Undo();
    void Copy() const;
    bool OnShortcut(u32 key);
    void PaintLine(const OsBitmap & picture, const Line & line, i32 x, i32 y, bool isFocused) const;
    void PaintCaret(const OsBitmap & picture, const HostComposition & composition) const;

    u32 SelectionStart() const { return std::min(m_caret, m_anchor); }
    u32 SelectionEnd() const { return std::max(m_caret, m_anchor); }

    const bool m_isMultiline;
    const bool m_isReadOnly;
    const HostFont m_font;
    TArray<Line> m_lines;
    ScrollBar m_bar;
    i32 m_scrollX = 0;
    u32 m_caret = 0;
    u32 m_anchor = 0;    // the selection lies between the two
    i32 m_columnX = -1;  // where moves over lines try to stay

    TArray<char16_t> m_formerText;  // before the last change
    u32 m_formerCaret = 0;
    Change m_lastChange = Change::NONE;
};

// What a field takes of text from outside. A single line ends where the first one does.
void Clean(const char16_t * text, u32 chars, bool isMultiline, TArray<char16_t> * clean) {
    constexpr char16_t DELETE_CHARACTER = 0x7F;
    for (const char16_t * end = text + chars; text < end && *text; ++text) {
        if (*text == '\n' && !isMultiline) return;
        if (*text == '\t')
            clean->Add(' ');
        else if (*text == '\n' || (*text >= ' ' && *text != DELETE_CHARACTER))
            clean->Add(*text);
    }
}

void CEdit::SetText(const char16_t * text) {
    m_text.Clear();
    Clean(text, StrLen(text), m_isMultiline, &m_text);
    m_text.Add(0);
    m_formerText.Clear();
    m_caret = m_anchor = m_isMultiline ? 0 : Length();
    m_lastChange = Change::NONE;
    Layout();
    ShowCaret();
}

// --- where things are ---

HostRect CEdit::Inner() const {
    HostRect inner = RectInset(m_rect, look::MARGIN);
    if (m_isMultiline)
        inner.right -= ScrollBar::WIDTH;
    else
        inner.top = m_rect.top + (m_rect.Height() - look::LINE) / 2;
    return inner;
}

void CEdit::Layout() {
    const u32 length = Length();
    const i32 width = m_isMultiline ? Inner().Width() : INT32_MAX;
    m_lines.Clear();
    for (u32 at = 0;;) {
        const u32 end = at + OsTextFit(m_font, m_text.Data() + at, length - at, width);
        const u32 next = end + OsTextSkipBreak(m_text.Data() + end, length - end);
        m_lines.Add({at, end});
        // Behind a last line's end there is one more, for the caret.
        if (next == length && (end == next || m_text[length - 1] != '\n')) break;
        at = next;
    }
    m_bar.total = m_lines.Count();
    m_bar.page = static_cast<u32>(std::max(1, Inner().Height() / look::LINE));
    m_bar.ScrollTo(m_bar.top);
}

u32 CEdit::LineOf(u32 at) const {
    const auto starts = [](u32 position, const Line & line) { return position < line.start; };
    return static_cast<u32>(std::upper_bound(m_lines.begin(), m_lines.end(), at, starts) - m_lines.begin()) -
           1;
}

i32 CEdit::XAt(const Line & line, u32 at) const {
    return static_cast<i32>(HostFontGetWidth(m_font, m_text.Data() + line.start, at - line.start));
}

u32 CEdit::AtX(const Line & line, i32 x) const {
    i32 left = 0;
    for (u32 at = line.start; at < line.end;) {
        const u32 next = Step(at, 1, false);
        const i32 right = left + static_cast<i32>(HostFontGetWidth(m_font, m_text.Data() + at, next - at));
        if (x < (left + right) / 2) return at;
        left = right;
        at = next;
    }
    return line.end;
}

u32 CEdit::At(Coord2i point) const {
    const HostRect inner = Inner();
    const i32 row = std::max(point.y - inner.top, -look::LINE);
    const i64 line = i64{m_bar.top} + (row < 0 ? -1 : row / look::LINE);
    const i64 last = m_lines.Count() - 1;
    return AtX(m_lines[static_cast<u32>(std::clamp(line, i64{0}, last))], point.x - inner.left + m_scrollX);
}

u32 CEdit::Step(u32 at, i32 direction, bool byWord) const {
    const u32 length = Length();
    const auto before = [&](u32 i) { return m_text[i - 1]; };
    if (direction < 0) {
        if (byWord) {
            while (at && !IsWord(before(at))) --at;
            while (at && IsWord(before(at))) --at;
            return at;
        }
        if (at) --at;
        return at && (m_text[at] & 0xFC00) == 0xDC00 ? at - 1 : at;  // no half characters
    }
    if (byWord) {
        while (at < length && IsWord(m_text[at])) ++at;
        while (at < length && !IsWord(m_text[at])) ++at;
        return at;
    }
    if (at < length) ++at;
    return at < length && (m_text[at] & 0xFC00) == 0xDC00 ? at + 1 : at;
}

// --- moving ---

void CEdit::ShowCaret() {
    const u32 line = LineOf(m_caret);
    m_bar.Show(line);
    if (m_isMultiline) return;
    const i32 x = XAt(m_lines[line], m_caret), width = Inner().Width();
    const i32 whole = XAt(m_lines[line], Length());
    m_scrollX = std::clamp(m_scrollX, x - width + 1, x);
    m_scrollX = std::clamp(m_scrollX, 0, std::max(0, whole - width + 1));
}

void CEdit::MoveTo(u32 at, bool selects) {
    m_caret = at;
    if (!selects) m_anchor = at;
    m_columnX = -1;
    m_lastChange = Change::NONE;
    ShowCaret();
}

void CEdit::MoveLines(i32 lines, bool selects) {
    const i64 line = LineOf(m_caret);
    const i32 x = m_columnX >= 0 ? m_columnX : XAt(m_lines[static_cast<u32>(line)], m_caret);
    const i64 last = m_lines.Count() - 1, wanted = line + lines;
    if (wanted < 0)
        MoveTo(0, selects);
    else if (wanted > last)
        MoveTo(Length(), selects);
    else
        MoveTo(AtX(m_lines[static_cast<u32>(wanted)], x), selects);
    m_columnX = x;
}

void CEdit::OnTabbed() {
    if (m_isMultiline) return;
    m_anchor = 0;
    m_caret = Length();
    ShowCaret();
}

void CEdit::OnMouse(DialogMouse action, Coord2i at, u32 modifiers) {
    if (m_isMultiline && m_bar.OnMouse(action, at, m_rect)) return;
    if (action == DialogMouse::UP) return;
    MoveTo(At(at), action == DialogMouse::DRAG || modifiers & DIALOG_SHIFT);
    if (action != DialogMouse::DOUBLE) return;
    while (m_anchor && IsWord(m_text[m_anchor - 1])) --m_anchor;
    while (m_caret < Length() && IsWord(m_text[m_caret])) ++m_caret;
}

bool CEdit::OnKey(u32 key, u32 modifiers) {
    const bool ctrl = modifiers & DIALOG_CTRL, shift = modifiers & DIALOG_SHIFT;
    const Line line = m_lines[LineOf(m_caret)];
    const i32 page = static_cast<i32>(m_bar.page);
    switch (key) {
    case OS_KEY_LEFT:
        MoveTo(m_caret != m_anchor && !shift ? SelectionStart() : Step(m_caret, -1, ctrl), shift);
        return true;
    case OS_KEY_RIGHT:
        MoveTo(m_caret != m_anchor && !shift ? SelectionEnd() : Step(m_caret, 1, ctrl), shift);
        return true;
    case OS_KEY_HOME: MoveTo(ctrl ? 0 : line.start, shift); return true;
    case OS_KEY_END: MoveTo(ctrl ? Length() : line.end, shift); return true;
    case OS_KEY_UP: MoveLines(-1, shift); return true;
    case OS_KEY_DOWN: MoveLines(1, shift); return true;
    case OS_KEY_PAGE_UP: MoveLines(-page, shift); return true;
    case OS_KEY_PAGE_DOWN: MoveLines(page, shift); return true;
    case OS_KEY_BACKSPACE: Delete(-1, ctrl); return true;
    case OS_KEY_DELETE:
        if (shift) Copy();
        Delete(1, ctrl);
        return true;
    case OS_KEY_INSERT: return (ctrl && OnShortcut('C')) || (shift && OnShortcut('V'));
    case OS_KEY_ENTER:
    case OS_KEY_PAD_ENTER:
        if (!m_isMultiline || m_isReadOnly || ctrl) return false;
        Replace(u"\n", 1, Change::OTHER);
        return true;
    default: {
        // Where the keys type another alphabet, their places count.
        const char16_t letter = OsKeyToChar(key);
        return ctrl && !(modifiers & DIALOG_ALT) && OnShortcut(letter < 0x80 ? letter : key);
    }
    }
}

// --- changing ---

void CEdit::Remember(Change change) {
    if (change == m_lastChange && change != Change::OTHER) return;
    m_formerText.Clear();
    m_formerText.AddArray(m_text.Data(), m_text.Count());
    m_formerCaret = m_caret;
    m_lastChange = change;
}

void CEdit::Undo() {
    if (m_formerText.IsEmpty()) return;
    m_text.Swap(m_formerText);
    std::swap(m_caret, m_formerCaret);
    m_anchor = m_caret;
    m_lastChange = Change::NONE;
    Layout();
    ShowCaret();
}

void CEdit::Replace(const char16_t * text, u32 chars, Change change) {
    TArray<char16_t> clean;
    Clean(text, chars, m_isMultiline, &clean);
    const u32 start = SelectionStart(), selected = SelectionEnd() - start;
    const u32 room = m_limit - std::min(m_limit, Length() - selected);
    if (m_isReadOnly || (clean.IsEmpty() && !selected)) return;
    Remember(change);
    const u32 count = std::min(clean.Count(), room);
    ArraySplice(&m_text, start, selected, clean.Data(), count);
    Layout();
    m_caret = m_anchor = start + count;
    m_columnX = -1;
    ShowCaret();
}

void CEdit::Delete(i32 direction, bool byWord) {
    if (m_caret == m_anchor) m_anchor = Step(m_caret, direction, byWord);
    Replace(u"", 0, Change::DELETING);
    if (m_isReadOnly) m_anchor = m_caret;
}

void CEdit::Copy() const {
    if (m_caret == m_anchor) return;
    TArray<char16_t> selected;
    selected.AddArray(m_text.Data() + SelectionStart(), SelectionEnd() - SelectionStart());
    selected.Add(0);
    OsClipboardSetText(selected.Data());
}

bool CEdit::OnShortcut(u32 key) {
    constexpr u32 PASTE_LIMIT = 1 << 16;
    TArray<char16_t> pasted;
    switch (key) {
    case 'A':
        m_anchor = 0;
        m_caret = Length();
        return true;
    case 'C': Copy(); return true;
    case 'X':
        Copy();
        Replace(u"", 0, Change::OTHER);
        return true;
    case 'V':
        OsClipboardGetText(PASTE_LIMIT, &pasted);
        Replace(pasted.Data(), pasted.Count(), Change::OTHER);
        return true;
    case 'Z': Undo(); return true;
    default: return false;
    }
}

// --- drawing ---

HostRect CEdit::GetCaret() const {
    const HostRect inner = Inner();
    const u32 line = LineOf(m_caret);
    const i32 x = inner.left + XAt(m_lines[line], m_caret) - m_scrollX;
    const i32 y = inner.top + (static_cast<i32>(line) - static_cast<i32>(m_bar.top)) * look::LINE;
    return {x, y, x + 1, y + look::LINE};
}

void CEdit::PaintLine(const OsBitmap & picture, const Line & line, i32 x, i32 y, bool isFocused) const {
    const u32 from = std::clamp(SelectionStart(), line.start, line.end);
    const u32 to = std::clamp(SelectionEnd(), line.start, line.end);
    if (from < to && isFocused)
        OsDrawFill(picture, {x + XAt(line, from), y, x + XAt(line, to), y + look::LINE}, look::SELECTION);
    OsDrawText(picture, m_font, x, y, m_text.Data() + line.start, line.end - line.start,
               m_isEnabled ? look::TEXT : look::TEXT_DISABLED);
}

// Text that is being composed lies over the field until it is finished.
void CEdit::PaintCaret(const OsBitmap & picture, const HostComposition & composition) const {
    HostRect caret = GetCaret();
    if (composition.length) {
        const i32 width = static_cast<i32>(HostFontGetWidth(m_font, composition.text, composition.length));
        const i32 left = std::max(Inner().left, std::min(caret.left, Inner().right - width));
        OsDrawFill(picture, {left, caret.top, left + width, caret.bottom}, look::ACCENT_LIGHT);
        OsDrawText(picture, m_font, left, caret.top, composition.text, composition.length, look::TEXT);
        OsDrawFill(picture, {left, caret.bottom - 1, left + width, caret.bottom}, look::ACCENT);
        const u32 cursor = std::min(composition.cursor, composition.length);
        caret.left = left + static_cast<i32>(HostFontGetWidth(m_font, composition.text, cursor));
    }
    OsDrawFill(picture, {caret.left, caret.top, caret.left + 1, caret.bottom}, look::TEXT);
}

void CEdit::Paint(const OsBitmap & picture, const State & state) {
    DrawField(picture, m_rect, m_isEnabled && !m_isReadOnly, state.isFocused);
    const HostRect inner = Inner();
    OsBitmap text = picture;
    text.clip = RectIntersect(picture.clip, {inner.left, m_rect.top + 1, inner.right + 1, m_rect.bottom - 1});
    const u32 end = std::min(m_bar.top + m_bar.page + 1, m_lines.Count());
    for (u32 i = m_bar.top; i < end; ++i) {
        const i32 y = inner.top + static_cast<i32>(i - m_bar.top) * look::LINE;
        if (y + look::LINE <= m_rect.bottom)
            PaintLine(text, m_lines[i], inner.left - m_scrollX, y, state.isFocused);
    }
    const bool isComposing = state.composition->length;  // what is being typed does not blink
    if (state.isFocused && !m_isReadOnly && (state.isCaretShown || isComposing))
        PaintCaret(text, *state.composition);
    if (m_isMultiline) m_bar.Paint(picture, m_rect);
}

}  // namespace

std::unique_ptr<CDialogControl> DialogCreateEdit(OsDialog * dialog, const DialogControl & desc,
                                                 const HostRect & rect) {
    return std::make_unique<CEdit>(dialog, desc, rect);
}

void DialogEditSetMaxChars(CDialogControl * edit, u32 chars) { static_cast<CEdit *>(edit)->m_limit = chars; }
