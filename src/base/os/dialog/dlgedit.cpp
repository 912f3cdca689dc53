// A text field, either with a single line that scrolls horizontally, or with multiple lines and word wrap.
#include "base/os/dialog/dlgcontrol.h"
#include "base/os/system/clipboard.h"
#include "base/os/system/splice.h"
#include "base/rtl/str.h"

namespace {

// SaveUndoState compares the kind of a new change with that of the last one to decide whether both
// share an undo step.
enum class Change {
    NONE,
    TYPING,  // consecutive letters are undone together
    DELETING,
    OTHER,
};

// Indices into m_text, with the end excluded. If "ab cd" is broken at the space, the lines are {0,
// 2} and {3, 5}, and index 2 is the space between them.
struct Line {
    u32 start;
    u32 end;  // end of the visible text; spaces at a line break follow it
};

constexpr i32 FORWARD = 1, BACKWARD = -1;  // directions of StepIndex

// The mask keeps the upper six bits, so it matches 0xDC00 to 0xDFFF, the second half of a
// surrogate pair.
bool IsLowSurrogate(char16_t unit) { return (unit & 0xFC00) == 0xDC00; }

bool IsWordChar(char16_t character) {
    return character > ' ' &&
           (character >= 0x80 || CharIsLetter(character) || (character >= '0' && character <= '9'));
}

// m_text holds the content, and m_lines is derived from it: code that changes the text must call
// BreakLines before ShowCaret or other methods that look up lines. Typing, pasting and deleting go
// through ReplaceSelection, which applies the filter, the length limit and the read-only state.
// m_caret and m_anchor are character indices from 0 to GetLength().
class CEdit final : public CDialogControl {
public:
    CEdit(OsDialog * dialog, const DialogControl & desc, const HostRect & rect)
        : CDialogControl(dialog, desc, rect), m_isMultiline(desc.flags & DIALOG_MULTILINE),
          m_isReadOnly(desc.flags & DIALOG_READ_ONLY),
          m_font(desc.flags & DIALOG_FIXED_WIDTH ? style::FIXED_FONT : style::FONT) {
        // The base constructor sets an empty text through its own SetText, not the one of this
        // class, so the first line must be created here.
        BreakLines();
    }

    void SetText(const char16_t * text) override;
    void Paint(const OsBitmap & bitmap, const State & state) override;
    bool OnKey(u32 key, u32 modifiers) override;
    void OnChar(char16_t character) override { ReplaceSelection(&character, 1, Change::TYPING); }
    void OnMouse(DialogMouse action, Coord2i point, u32 modifiers) override;
    void OnWheel(i32 lines) override { m_scrollBar.ScrollTo(i64{m_scrollBar.firstLine} - lines); }
    void OnKeyboardFocus() override;
    HostRect GetCaretRect() const override;

    // Excludes the terminator. It limits edits by the user; SetText does not apply it.
    u32 m_maxChars = 0x7FFFFFFF;

private:
    // The terminator is always stored, so the count is at least 1 and this cannot wrap.
    u32 GetLength() const { return m_text.Count() - 1; }
    HostRect GetTextRect() const;
    void BreakLines();
    u32 GetLineIndex(u32 charIndex) const;
    i32 IndexToX(const Line & line, u32 charIndex) const;
    u32 HitTest(Coord2i point) const;
    u32 FindIndexAtX(const Line & line, i32 x) const;
    u32 StepIndex(u32 charIndex, i32 direction, bool byWord = false) const;
    void MoveCaret(u32 charIndex, bool extendSelection);
    void MoveCaretByLines(i32 lines, bool extendSelection);
    void ShowCaret();
    void ReplaceSelection(const char16_t * text, u32 chars, Change change);
    void DeleteSelection(Change change) { ReplaceSelection(u"", 0, change); }
    void Delete(i32 direction, bool byWord);
    void SaveUndoState(Change change);
    void Undo();
    void CopySelection() const;
    bool OnShortcut(u32 key);
    void PaintLine(const OsBitmap & bitmap, const Line & line, i32 x, i32 y, bool isFocused) const;
    void PaintCaret(const OsBitmap & bitmap, const HostComposition & composition) const;

    u32 GetSelectionStart() const { return std::min(m_caret, m_anchor); }
    u32 GetSelectionEnd() const { return std::max(m_caret, m_anchor); }

    const bool m_isMultiline;
    const bool m_isReadOnly;
    const HostFont m_font;
    TArray<Line> m_lines;
    ScrollBar m_scrollBar;
    i32 m_scrollX = 0;
    u32 m_caret = 0;
    u32 m_anchor = 0;    // the other end of the selection; equal to m_caret: no selection
    i32 m_targetX = -1;  // horizontal position that moving by lines tries to keep; -1: that of the caret

    // Includes the terminator, so a saved empty text has one element, and no elements mean that
    // there is nothing to undo.
    TArray<char16_t> m_undoText;  // text before the last change
    u32 m_undoCaret = 0;
    Change m_lastChange = Change::NONE;
};

// Removes characters that a field does not accept. A single-line field takes only the first line.
void FilterText(const char16_t * text, u32 chars, bool isMultiline, TArray<char16_t> * filtered) {
    constexpr char16_t DELETE_CHARACTER = 0x7F;
    // Also stops at a terminator inside the range, so a caller may count it in.
    for (const char16_t * end = text + chars; text < end && *text; ++text) {
        if (*text == '\n' && !isMultiline) return;
        // In a multi-line field "a\r\n\tb" becomes "a\n b": the tab turns into a space, and '\r'
        // is dropped as a control character.
        if (*text == '\t')
            filtered->Add(' ');
        else if (*text == '\n' || (*text >= ' ' && *text != DELETE_CHARACTER))
            filtered->Add(*text);
    }
}

void CEdit::SetText(const char16_t * text) {
    m_text.Clear();
    FilterText(text, StrLen(text), m_isMultiline, &m_text);
    m_text.Add(0);
    // Undo must not bring back a text from before the one set here.
    m_undoText.Clear();
    // Long texts are shown from their beginning, while a single line is ready for typing at its
    // end.
    m_caret = m_anchor = m_isMultiline ? 0 : GetLength();
    m_lastChange = Change::NONE;
    BreakLines();
    ShowCaret();
}

// --- positions ---

HostRect CEdit::GetTextRect() const {
    HostRect inner = RectInset(m_rect, style::MARGIN);
    // The scroll bar's space is reserved even while no bar is shown. Otherwise its appearance
    // would narrow the text and change the line breaks that decide whether it is needed.
    if (m_isMultiline)
        inner.right -= ScrollBar::WIDTH;
    else
        inner.top = m_rect.top + (m_rect.Height() - style::LINE_HEIGHT) / 2;
    return inner;
}

void CEdit::BreakLines() {
    const u32 length = GetLength();
    // The unlimited width keeps a single-line field from wrapping; it scrolls horizontally
    // instead.
    const i32 width = m_isMultiline ? GetTextRect().Width() : INT32_MAX;
    m_lines.Clear();
    // For "a\n" the first pass adds {0, 1} and the second {2, 2}, the empty line after the break.
    // An empty text gives {0, 0}, so m_lines is never empty, which the other methods rely on. In
    // that case end == next also keeps the exit test from reading before the start of the text.
    for (u32 charIndex = 0;;) {
        const u32 end =
            charIndex + OsTextCountFitting(m_font, m_text.Data() + charIndex, length - charIndex, width);
        const u32 next = end + OsTextCountBreakChars(m_text.Data() + end, length - end);
        m_lines.Add({charIndex, end});
        // After a final line break there is another, empty line for the caret.
        if (next == length && (end == next || m_text[length - 1] != '\n')) break;
        charIndex = next;
    }
    m_scrollBar.lineCount = m_lines.Count();
    // At least 1, even for a very low field, so that moving by pages still moves.
    m_scrollBar.visibleLines = static_cast<u32>(std::max(1, GetTextRect().Height() / style::LINE_HEIGHT));
    // Scrolls to the same line again to clamp it, as the text may now have fewer lines.
    m_scrollBar.ScrollTo(m_scrollBar.firstLine);
}

u32 CEdit::GetLineIndex(u32 charIndex) const {
    const auto isBefore = [](u32 position, const Line & line) { return position < line.start; };
    return static_cast<u32>(std::upper_bound(m_lines.begin(), m_lines.end(), charIndex, isBefore) -
                            m_lines.begin()) -
           1;
}

i32 CEdit::IndexToX(const Line & line, u32 charIndex) const {
    // The index must not lie before the line's start, or the unsigned difference would wrap. It
    // may lie after the line's end, among the break characters.
    return static_cast<i32>(HostFontGetWidth(m_font, m_text.Data() + line.start, charIndex - line.start));
}

u32 CEdit::FindIndexAtX(const Line & line, i32 x) const {
    i32 left = 0;
    for (u32 charIndex = line.start; charIndex < line.end;) {
        const u32 next = StepIndex(charIndex, FORWARD);
        const i32 right =
            left + static_cast<i32>(HostFontGetWidth(m_font, m_text.Data() + charIndex, next - charIndex));
        // The middle of a character decides: for one that is 10 wide, x = 4 puts the caret before
        // it and x = 5 after it.
        if (x < (left + right) / 2) return charIndex;
        left = right;
        charIndex = next;
    }
    return line.end;
}

u32 CEdit::HitTest(Coord2i point) const {
    const HostRect inner = GetTextRect();
    const i32 offsetY = std::max(point.y - inner.top, -style::LINE_HEIGHT);
    // Division rounds towards zero, so -5 / 15 would give the first visible line. The separate -1
    // selects the line above it, and dragging above the field thus scrolls up line by line.
    const i64 line = i64{m_scrollBar.firstLine} + (offsetY < 0 ? -1 : offsetY / style::LINE_HEIGHT);
    const i64 lastLine = m_lines.Count() - 1;
    return FindIndexAtX(m_lines[static_cast<u32>(std::clamp(line, i64{0}, lastLine))],
                        point.x - inner.left + m_scrollX);
}

// Returns the next caret position in the direction, staying within 0 and the length. By words, it
// goes back to the start of a word or forward to the start of the next: in "foo bar", 0 goes
// forward to 4, and 7 goes back to 4.
u32 CEdit::StepIndex(u32 charIndex, i32 direction, bool byWord) const {
    const u32 length = GetLength();
    const auto getPreviousChar = [&](u32 i) { return m_text[i - 1]; };
    if (direction < 0) {
        if (byWord) {
            while (charIndex && !IsWordChar(getPreviousChar(charIndex))) --charIndex;
            while (charIndex && IsWordChar(getPreviousChar(charIndex))) --charIndex;
            return charIndex;
        }
        if (charIndex) --charIndex;
        return charIndex && IsLowSurrogate(m_text[charIndex]) ? charIndex - 1
                                                              : charIndex;  // skips complete surrogate pairs
    }
    if (byWord) {
        while (charIndex < length && IsWordChar(m_text[charIndex])) ++charIndex;
        while (charIndex < length && !IsWordChar(m_text[charIndex])) ++charIndex;
        return charIndex;
    }
    if (charIndex < length) ++charIndex;
    // If the step ends between the two halves of a surrogate pair, it goes on past the second
    // half.
    return charIndex < length && IsLowSurrogate(m_text[charIndex]) ? charIndex + 1 : charIndex;
}

// --- moving the caret ---

void CEdit::ShowCaret() {
    const u32 line = GetLineIndex(m_caret);
    m_scrollBar.ScrollIntoView(line);
    if (m_isMultiline) return;
    const i32 x = IndexToX(m_lines[line], m_caret), width = GetTextRect().Width();
    const i32 textWidth = IndexToX(m_lines[line], GetLength());
    // Moves the view just far enough to show the caret: with a width of 100, a caret at 250 and no
    // scrolling so far, m_scrollX becomes 250 - 100 + 1 = 151. The 1 leaves room for the caret
    // itself.
    m_scrollX = std::clamp(m_scrollX, x - width + 1, x);
    // After deletions this pulls the text back, so that no needless empty space remains at its
    // right.
    m_scrollX = std::clamp(m_scrollX, 0, std::max(0, textWidth - width + 1));
}

void CEdit::MoveCaret(u32 charIndex, bool extendSelection) {
    m_caret = charIndex;
    if (!extendSelection) m_anchor = charIndex;
    m_targetX = -1;
    // Moving the caret ends a run of typing, so that letters typed afterwards are undone
    // separately.
    m_lastChange = Change::NONE;
    ShowCaret();
}

void CEdit::MoveCaretByLines(i32 lines, bool extendSelection) {
    const i64 line = GetLineIndex(m_caret);
    const i32 x = m_targetX >= 0 ? m_targetX : IndexToX(m_lines[static_cast<u32>(line)], m_caret);
    const i64 lastLine = m_lines.Count() - 1, targetLine = line + lines;
    // Beyond the first or last line, the caret goes to the start or end of the whole text. In a
    // single-line field, Up and Down therefore act as jumps to its ends.
    if (targetLine < 0)
        MoveCaret(0, extendSelection);
    else if (targetLine > lastLine)
        MoveCaret(GetLength(), extendSelection);
    else
        MoveCaret(FindIndexAtX(m_lines[static_cast<u32>(targetLine)], x), extendSelection);
    // Must follow MoveCaret, which resets it. A caret at x = 80 thus returns to 80 after passing a
    // shorter line.
    m_targetX = x;
}

void CEdit::OnKeyboardFocus() {
    if (m_isMultiline) return;
    // Selects everything, so that typing replaces the old content.
    m_anchor = 0;
    m_caret = GetLength();
    ShowCaret();
}

void CEdit::OnMouse(DialogMouse action, Coord2i point, u32 modifiers) {
    // The bar lies outside the text rectangle, so it gets the whole field, and it comes first so
    // that using it does not move the caret.
    if (m_isMultiline && m_scrollBar.OnMouse(action, point, m_rect)) return;
    if (action == DialogMouse::UP) return;
    MoveCaret(HitTest(point), action == DialogMouse::DRAG || modifiers & DIALOG_SHIFT);
    // MoveCaret has put both ends at the click, unless Shift is held. The loops below then spread
    // them to the borders of the word; on a space next to no word, nothing is selected.
    if (action != DialogMouse::DOUBLE_CLICK) return;
    while (m_anchor && IsWordChar(m_text[m_anchor - 1])) --m_anchor;
    while (m_caret < GetLength() && IsWordChar(m_text[m_caret])) ++m_caret;
}

bool CEdit::OnKey(u32 key, u32 modifiers) {
    const bool hasCtrl = modifiers & DIALOG_CTRL, hasShift = modifiers & DIALOG_SHIFT;
    const Line line = m_lines[GetLineIndex(m_caret)];
    const i32 page = static_cast<i32>(m_scrollBar.visibleLines);
    switch (key) {
    case OS_KEY_LEFT:
        // With a selection and no Shift, the caret goes to the selection's edge instead of making
        // a step: for 2 to 5, Left gives 2 and Right gives 5.
        MoveCaret(m_caret != m_anchor && !hasShift ? GetSelectionStart()
                                                   : StepIndex(m_caret, BACKWARD, hasCtrl),
                  hasShift);
        return true;
    case OS_KEY_RIGHT:
        MoveCaret(m_caret != m_anchor && !hasShift ? GetSelectionEnd() : StepIndex(m_caret, FORWARD, hasCtrl),
                  hasShift);
        return true;
    case OS_KEY_HOME: MoveCaret(hasCtrl ? 0 : line.start, hasShift); return true;
    case OS_KEY_END: MoveCaret(hasCtrl ? GetLength() : line.end, hasShift); return true;
    case OS_KEY_UP: MoveCaretByLines(-1, hasShift); return true;
    case OS_KEY_DOWN: MoveCaretByLines(1, hasShift); return true;
    case OS_KEY_PAGE_UP: MoveCaretByLines(-page, hasShift); return true;
    case OS_KEY_PAGE_DOWN: MoveCaretByLines(page, hasShift); return true;
    case OS_KEY_BACKSPACE: Delete(BACKWARD, hasCtrl); return true;
    case OS_KEY_DELETE:
        // Shift+Delete cuts. Without a selection nothing is copied, and the next character is
        // deleted as usual.
        if (hasShift) CopySelection();
        Delete(FORWARD, hasCtrl);
        return true;
    // Ctrl+Insert copies and Shift+Insert pastes; otherwise the key is left to the dialog.
    case OS_KEY_INSERT: return (hasCtrl && OnShortcut('C')) || (hasShift && OnShortcut('V'));
    case OS_KEY_ENTER:
    case OS_KEY_PAD_ENTER:
        // False leaves Enter to the dialog. In an editable multi-line field, Ctrl+Enter is the way
        // to reach it.
        if (!m_isMultiline || m_isReadOnly || hasCtrl) return false;
        ReplaceSelection(u"\n", 1, Change::OTHER);
        return true;
    default: {
        // If the layout has no Latin letters, shortcuts use the keys of the US layout.
        const char16_t letter = OsKeyToChar(key);
        // Alt is excluded because AltGr can arrive as Ctrl+Alt, and it types characters on many
        // layouts.
        return hasCtrl && !(modifiers & DIALOG_ALT) && OnShortcut(letter < 0x80 ? letter : key);
    }
    }
}

// --- editing ---

void CEdit::SaveUndoState(Change change) {
    // Keeps the older text during a run of equal changes: typing "abc" into an empty field saves
    // once, before "a", so one Undo removes all three letters. Changes of kind OTHER are saved one
    // by one.
    if (change == m_lastChange && change != Change::OTHER) return;
    m_undoText.Clear();
    m_undoText.AddArray(m_text.Data(), m_text.Count());
    m_undoCaret = m_caret;
    m_lastChange = change;
}

void CEdit::Undo() {
    if (m_undoText.IsEmpty()) return;
    // Swapping also saves the current text, so a second Undo in a row restores what the first one
    // took back. A read-only field never gets here, since its edits return before they save
    // anything.
    m_text.Swap(m_undoText);
    std::swap(m_caret, m_undoCaret);
    m_anchor = m_caret;
    // Makes the next edit save its own state instead of joining the run before the undo.
    m_lastChange = Change::NONE;
    BreakLines();
    ShowCaret();
}

void CEdit::ReplaceSelection(const char16_t * text, u32 chars, Change change) {
    TArray<char16_t> filtered;
    FilterText(text, chars, m_isMultiline, &filtered);
    const u32 start = GetSelectionStart(), selectedChars = GetSelectionEnd() - start;
    // With a limit of 512, a length of 510 and 3 characters selected, 512 - 507 = 5 may be
    // inserted. The inner minimum prevents wrapping if SetText has stored more than the limit.
    const u32 freeChars = m_maxChars - std::min(m_maxChars, GetLength() - selectedChars);
    // Leaves before SaveUndoState, so that an edit without effect does not replace the saved text.
    if (m_isReadOnly || (filtered.IsEmpty() && !selectedChars)) return;
    SaveUndoState(change);
    const u32 count = std::min(filtered.Count(), freeChars);
    ArraySplice(&m_text, start, selectedChars, filtered.Data(), count);
    BreakLines();
    m_caret = m_anchor = start + count;
    m_targetX = -1;
    ShowCaret();
}

void CEdit::Delete(i32 direction, bool byWord) {
    // Without a selection, selects what the step covers and then deletes that. At the edge of the
    // text the step is empty, and nothing happens.
    if (m_caret == m_anchor) m_anchor = StepIndex(m_caret, direction, byWord);
    DeleteSelection(Change::DELETING);
    // A read-only field has kept its text, so the selection made above must be dropped again.
    if (m_isReadOnly) m_anchor = m_caret;
}

void CEdit::CopySelection() const {
    // Without a selection, the clipboard keeps its content.
    if (m_caret == m_anchor) return;
    TArray<char16_t> selected;
    selected.AddArray(m_text.Data() + GetSelectionStart(), GetSelectionEnd() - GetSelectionStart());
    selected.Add(0);
    OsClipboardSetText(selected.Data());
}

bool CEdit::OnShortcut(u32 key) {
    constexpr u32 MAX_PASTE_CHARS = 1 << 16;
    TArray<char16_t> pasted;
    switch (key) {
    // Sets both ends directly, without ShowCaret, so the view does not jump to the end of the
    // text.
    case 'A':
        m_anchor = 0;
        m_caret = GetLength();
        return true;
    case 'C': CopySelection(); return true;
    case 'X':
        // In a read-only field only the copy takes effect.
        CopySelection();
        DeleteSelection(Change::OTHER);
        return true;
    case 'V':
        OsClipboardGetText(MAX_PASTE_CHARS, &pasted);
        // The count includes the terminator, at which FilterText stops.
        ReplaceSelection(pasted.Data(), pasted.Count(), Change::OTHER);
        return true;
    case 'Z': Undo(); return true;
    default: return false;
    }
}

// --- drawing ---

HostRect CEdit::GetCaretRect() const {
    const HostRect inner = GetTextRect();
    const u32 line = GetLineIndex(m_caret);
    const i32 x = inner.left + IndexToX(m_lines[line], m_caret) - m_scrollX;
    const i32 y =
        inner.top + (static_cast<i32>(line) - static_cast<i32>(m_scrollBar.firstLine)) * style::LINE_HEIGHT;
    return {x, y, x + 1, y + style::LINE_HEIGHT};
}

void CEdit::PaintLine(const OsBitmap & bitmap, const Line & line, i32 x, i32 y, bool isFocused) const {
    // Limits the selection to this line: a selection from 1 to 4 over lines {0, 2} and {3, 5} is
    // drawn as 1 to 2 and 3 to 4.
    const u32 selectedStart = std::clamp(GetSelectionStart(), line.start, line.end);
    const u32 selectedEnd = std::clamp(GetSelectionEnd(), line.start, line.end);
    if (selectedStart < selectedEnd && isFocused)
        OsDrawFill(
            bitmap,
            {x + IndexToX(line, selectedStart), y, x + IndexToX(line, selectedEnd), y + style::LINE_HEIGHT},
            style::SELECTION);
    OsDrawText(bitmap, m_font, x, y, m_text.Data() + line.start, line.end - line.start,
               m_isEnabled ? style::TEXT : style::TEXT_DISABLED);
}

// The current composition is drawn over the text until it is finished.
void CEdit::PaintCaret(const OsBitmap & bitmap, const HostComposition & composition) const {
    HostRect caret = GetCaretRect();
    if (composition.length) {
        const i32 width = static_cast<i32>(HostFontGetWidth(m_font, composition.text, composition.length));
        // Shifts the composition left if it would cross the right edge. If it is wider than the
        // field, its beginning stays visible.
        const i32 left = std::max(GetTextRect().left, std::min(caret.left, GetTextRect().right - width));
        OsDrawFill(bitmap, {left, caret.top, left + width, caret.bottom}, style::ACCENT_LIGHT);
        OsDrawText(bitmap, m_font, left, caret.top, composition.text, composition.length, style::TEXT);
        OsDrawFill(bitmap, {left, caret.bottom - 1, left + width, caret.bottom}, style::ACCENT);
        const u32 cursor = std::min(composition.cursor, composition.length);
        caret.left = left + static_cast<i32>(HostFontGetWidth(m_font, composition.text, cursor));
    }
    OsDrawFill(bitmap, {caret.left, caret.top, caret.left + 1, caret.bottom}, style::TEXT);
}

void CEdit::Paint(const OsBitmap & bitmap, const State & state) {
    DrawField(bitmap, m_rect, state.isFocused, m_isEnabled && !m_isReadOnly);
    const HostRect inner = GetTextRect();
    // The copy differs only in its clip rectangle, which keeps scrolled text off the frame and the
    // scroll bar. The extra 1 at the right leaves room for a caret at the very end.
    OsBitmap textBitmap = bitmap;
    textBitmap.clip =
        RectIntersect(bitmap.clip, {inner.left, m_rect.top + 1, inner.right + 1, m_rect.bottom - 1});
    // Tries one line more than visibleLines, since it may fit into the lower margin: a field 82
    // high has 74 for text, thus 4 lines, but a fifth ends at 4 + 75 = 79 and is drawn, too.
    const u32 end = std::min(m_scrollBar.firstLine + m_scrollBar.visibleLines + 1, m_lines.Count());
    for (u32 i = m_scrollBar.firstLine; i < end; ++i) {
        const i32 y = inner.top + static_cast<i32>(i - m_scrollBar.firstLine) * style::LINE_HEIGHT;
        if (y + style::LINE_HEIGHT <= m_rect.bottom)
            PaintLine(textBitmap, m_lines[i], inner.left - m_scrollX, y, state.isFocused);
    }
    const bool isComposing = state.composition->length;  // the caret does not blink during a composition
    if (state.isFocused && !m_isReadOnly && (state.isCaretShown || isComposing))
        PaintCaret(textBitmap, *state.composition);
    // Uses the bitmap with its original clip, as the bar lies to the right of the text.
    if (m_isMultiline) m_scrollBar.Paint(bitmap, m_rect);
}

}  // namespace

std::unique_ptr<CDialogControl> DialogCreateEdit(OsDialog * dialog, const DialogControl & desc,
                                                 const HostRect & rect) {
    return std::make_unique<CEdit>(dialog, desc, rect);
}

void DialogEditSetMaxChars(CDialogControl * edit, u32 chars) {
    // The cast is unchecked, so the control must come from DialogCreateEdit. A text that is
    // already longer is not cut.
    static_cast<CEdit *>(edit)->m_maxChars = chars;
}
