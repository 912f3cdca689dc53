// Keyboard, mouse and clipboard of an edit control.
#include "base/os/system/clipboard.h"
#include "base/rtl/time.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/edit/ctleditint.h"
#include "engine/frame/input/frunused.h"
#include <algorithm>

void CtlEdit::MoveTo(const Position & position, CtlEditSelection selection) {
    // This can move the caret and shorten the text, so callers that compute an index from the text
    // finish the composition themselves first. The call here then does nothing.
    FinishComposing();
    m_text.MoveTo(position.index, selection);
    m_isCaretAtLineEnd = position.isAtLineEnd;
    // Any move forgets the x position for Up and Down. Methods that want to keep one set m_targetX
    // after this call.
    m_targetX = NO_TARGET_X;
    UpdateIme(IME_CARET_ONLY);
    Refresh(CHANGED_CARET);
}

// --- keys ---------------------------------------------------------------------------------------------

static CtlEditSelection GetSelectionChange(u32 modifiers) {
    return modifiers & FRAME_MODIFIER_SHIFT ? EXTEND_SELECTION : CLEAR_SELECTION;
}
static bool IsMovingByWord(u32 modifiers) { return modifiers & FRAME_MODIFIER_CTRL; }

void CtlEdit::MoveLeft(u32 modifiers) {
    FinishComposing();
    const u32 caret = m_text.Caret();
    const bool isClearingSelection =
        m_text.HasSelection() && GetSelectionChange(modifiers) == CLEAR_SELECTION;
    // Ctrl has priority and moves by a word from the caret. Otherwise a selection from 3 to 8
    // collapses to 3, wherever the caret is, and only without a selection to clear does the caret
    // move by one character.
    const u32 index = IsMovingByWord(modifiers) ? m_text.PreviousWordStart(caret)
                      : isClearingSelection     ? m_text.SelectionStart()
                                                : m_text.PreviousIndex(caret);
    MoveTo({index}, GetSelectionChange(modifiers));
}

void CtlEdit::MoveRight(u32 modifiers) {
    FinishComposing();
    const u32 caret = m_text.Caret();
    const bool isClearingSelection =
        m_text.HasSelection() && GetSelectionChange(modifiers) == CLEAR_SELECTION;
    // Mirrors MoveLeft: a selection from 3 to 8 collapses to 8.
    const u32 index = IsMovingByWord(modifiers) ? m_text.NextWordStart(caret)
                      : isClearingSelection     ? m_text.SelectionEnd()
                                                : m_text.NextIndex(caret);
    MoveTo({index}, GetSelectionChange(modifiers));
}

void CtlEdit::MoveToLineStart(u32 modifiers) {
    FinishComposing();
    UpdateLines();
    // While the hint is shown the text is empty, so 0 is the only valid index, whatever the lines
    // contain.
    const bool movesToTextStart = modifiers & FRAME_MODIFIER_CTRL || IsHintShown();
    MoveTo({movesToTextStart ? 0 : m_lines[CaretLine()].start}, GetSelectionChange(modifiers));
    // Set after MoveTo, which resets it. As 0 is not negative, Up and Down then stay at the start
    // of each line.
    m_targetX = 0;
}

void CtlEdit::MoveToLineEnd(u32 modifiers) {
    // Far to the right of any usual line, so PositionInLine returns the end of the line. As the
    // target, it makes Up and Down go from line end to line end.
    constexpr f32 RIGHT_END = 1e6f;
    FinishComposing();
    UpdateLines();
    const bool movesToTextEnd = modifiers & FRAME_MODIFIER_CTRL || IsHintShown();
    MoveTo(movesToTextEnd ? Position{m_text.Length()} : PositionInLine(CaretLine(), RIGHT_END),
           GetSelectionChange(modifiers));
    m_targetX = RIGHT_END;
}

// The caret keeps its x position across shorter lines. In the first and last line, it stays in the line.
void CtlEdit::MoveByLine(i32 lines, u32 modifiers) {
    FinishComposing();
    UpdateLines();
    const u32 line = CaretLine(), lastLine = m_lines.Count() - 1;
    // A negative target means that the last move was not vertical, so the caret's own x is used.
    const f32 targetX = m_targetX < 0 ? m_lines.IndexToX(line, CaretIndex()) : m_targetX;
    if (IsHintShown()) return;
    // Only the first and the last line are checked, so lines must be 1 or -1, as OnKey passes
    // them.
    const bool isAtEnd = line == (lines < 0 ? 0 : lastLine);
    MoveTo(PositionInLine(isAtEnd ? line : line + static_cast<u32>(lines), targetX),
           GetSelectionChange(modifiers));
    // Restores what MoveTo reset. From x 80 through a line that is only 30 wide, the next step
    // aims at 80 again.
    m_targetX = targetX;
}

// Scrolls by a page, and moves the caret to the first line there, or to the end of the text.
void CtlEdit::MoveByPage(i32 pages, u32 modifiers) {
    FinishComposing();
    UpdateLines();
    if (IsHintShown()) return;
    const u32 visibleLines = CountVisibleLines(), first = m_firstVisibleLine;
    const u32 line = pages > 0 ? first + visibleLines : first - std::min(first, visibleLines);
    const u32 index = line < m_lines.Count() ? m_lines[line].start : m_text.Length();
    ScrollTo(static_cast<i32>(line));
    MoveTo({index}, GetSelectionChange(modifiers));
}

void CtlEdit::DeleteSelectionOrTo(u32 index) {
    if (m_isReadOnly) return;
    FinishComposing();
    // The index counts only if nothing is selected.
    m_text.DeleteSelectionOrTo(index);
    NotifyChange();
}

void CtlEdit::OnCtrlLetter(u32 letter) {
    switch (letter) {
    case 'A':
        // The first move puts the anchor at 0, the second extends the selection from there, so the
        // caret ends up behind the text.
        MoveTo({0}, CLEAR_SELECTION);
        MoveTo({m_text.Length()}, EXTEND_SELECTION);
        break;
    case 'C': Copy(); break;
    case 'V': Paste(); break;
    case 'X': Cut(); break;
    }
}

void CtlEdit::OnKey(const FrameKey & key) {
    const u32 modifiers = key.modifiers;
    const bool isMultiLine = Has(CTL_EDIT_STYLE_MULTILINE);
    if (modifiers & FRAME_MODIFIER_ALT) return;
    switch (key.key) {
    case OS_KEY_CAPS_LOCK: ShowCapsLockWarning(); break;
    case OS_KEY_ESCAPE: Notify(EditEscape{}); break;
    case OS_KEY_TAB: Notify(EditTab{}); break;
    case OS_KEY_ENTER:
    case OS_KEY_PAD_ENTER:
        if (isMultiLine) TypeChar('\n');
        // Typing notifies the owner, which may destroy the frame, so this is checked before the
        // next notification.
        if (!IsDestroyed()) Notify(EditEnter{});
        break;
    // PreviousIndex and NextIndex treat a surrogate pair as one character, so one key press
    // deletes both halves.
    case OS_KEY_BACKSPACE: DeleteSelectionOrTo(m_text.PreviousIndex(m_text.Caret())); break;
    case OS_KEY_DELETE: DeleteSelectionOrTo(m_text.NextIndex(m_text.Caret())); break;
    case OS_KEY_LEFT: MoveLeft(modifiers); break;
    case OS_KEY_RIGHT: MoveRight(modifiers); break;
    case OS_KEY_HOME: MoveToLineStart(modifiers); break;
    case OS_KEY_END: MoveToLineEnd(modifiers); break;
    case OS_KEY_UP:
        if (isMultiLine) MoveByLine(-1, modifiers);
        break;
    case OS_KEY_DOWN:
        if (isMultiLine) MoveByLine(1, modifiers);
        break;
    case OS_KEY_PAGE_UP:
        if (isMultiLine) MoveByPage(-1, modifiers);
        break;
    case OS_KEY_PAGE_DOWN:
        if (isMultiLine) MoveByPage(1, modifiers);
        break;
    default: {  // for layouts with another alphabet, the physical key counts
        // A read-only field passes on keys that it has no use for, but keeps those with Ctrl, so
        // that copying still works.
        if (m_isReadOnly && !(modifiers & FRAME_MODIFIER_CTRL)) return FrameForwardKey(Id(), key);
        const char16_t letter = OsKeyToChar(key.key);
        // The character counts if it is ASCII, so the shortcuts follow the labels of a Latin
        // layout. No character, or one from 0x80 up, falls back to the key code.
        if (modifiers & FRAME_MODIFIER_CTRL) OnCtrlLetter(letter && letter < 0x80 ? letter : key.key);
    }
    }
}

// --- the mouse ----------------------------------------------------------------------------------------

// A triple click arrives as a double click and a single press, which would clear the selection.
bool CtlEdit::IsThirdClick() const {
    constexpr u32 MAX_DELAY_MS = 500;
    // Needs the position of the current press but the time of the earlier one, so OnPress calls it
    // between updating the two. The click must also hit the selection that the double click made.
    return m_doubleClickMs && TimeGetMs() - *m_doubleClickMs < MAX_DELAY_MS && m_text.HasSelection() &&
           m_pressPosition.index >= m_text.SelectionStart() && m_pressPosition.index <= m_text.SelectionEnd();
}

void CtlEdit::OnPress(const FrameMouse & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    // Must be read before FinishComposing clears it.
    const bool wasComposing = m_isComposing;
    FinishComposing();
    // Found only after the composition is finished, since that may shorten the text and shift its
    // characters.
    m_pressPosition = PointToPosition(mouse.point);
    m_isDragged = false;
    const bool selectsWord = mouse.isDoubleClick || IsThirdClick();
    // A third click clears the time, so a fourth one counts as a single press again.
    m_doubleClickMs = mouse.isDoubleClick ? std::optional(TimeGetMs()) : std::nullopt;
    if (wasComposing) {  // the click only ends the composition
    } else if (selectsWord) {
        const bool isAfterWord =
            m_pressPosition.index == m_text.Length() || CtlEditIsBlank(m_text.Data()[m_pressPosition.index]);
        // The extra 1 makes the search start inside the word. In "one two", a press at 4 searches
        // from 5 and finds 4; from 4 itself, it would skip the blank and find 0. On a blank or at
        // the end, the word before is meant.
        const u32 start =
            m_text.PreviousWordStart(isAfterWord ? m_pressPosition.index : m_pressPosition.index + 1);
        MoveTo({start}, CLEAR_SELECTION);
        // NextWordStart also skips the blanks after the word, so these are selected too.
        MoveTo({m_text.NextWordStart(start)}, EXTEND_SELECTION);
    } else {
        MoveTo(m_pressPosition, GetSelectionChange(mouse.modifiers));
    }
    // After a press with Shift or on a word, this is the anchor of that selection and not the
    // pressed position, so dragging extends from there.
    m_pressAnchor = m_text.Anchor();
}

// The press may have given the focus to the field, which selects all. This selection is kept until the pointer
// reaches another character.
void CtlEdit::OnMove(const FrameMouse & mouse) {
    if (!(mouse.buttons & 1u << FRAME_BUTTON_LEFT) || m_isComposing) return;
    const Position position = PointToPosition(mouse.point);
    // Before the drag starts, the pointer is compared with the press, because the caret may be
    // elsewhere after everything was selected. Later the caret follows the pointer.
    if (position.index == (m_isDragged ? m_text.Caret() : m_pressPosition.index)) return;
    m_isDragged = true;
    // Drops any other selection and puts the anchor back, so that MoveTo extends from the start of
    // the press.
    m_text.Select(m_pressAnchor, m_pressAnchor);
    MoveTo(position, EXTEND_SELECTION);
}

void CtlEdit::OnWheel(const FrameMouse & mouse) {
    if (!Has(CTL_EDIT_STYLE_MULTILINE)) return;
    UpdateLines();
    ScrollTo(static_cast<i32>(m_firstVisibleLine) + (mouse.wheel < 0 ? 1 : -1));
}

void CtlEdit::OnScroll(const FrameNotifyMsg & notify) {
    const i32 first = static_cast<i32>(m_firstVisibleLine),
              visibleLines = static_cast<i32>(CountVisibleLines());
    // Computed with signs, since a page up near the top gives a negative line: 2 minus 10 visible
    // lines is -8.
    if (const auto * step = notify.As<ScrollStepped>())
        ScrollTo(first + step->lines + step->pages * visibleLines);
    if (const auto * moved = notify.As<ScrollMoved>()) ScrollTo(moved->pos);
}

// --- the clipboard ------------------------------------------------------------------------------------

bool CtlEdit::Copy() {
    // Returning false also stops Cut, so a password cannot be removed by a cut that copied
    // nothing.
    if (Has(CTL_EDIT_STYLE_PASSWORD)) return false;
    if (IsHintShown()) {
        OsClipboardSetText(m_hint.Text());
        return true;
    }
    if (!m_text.HasSelection()) return false;
    TArray<char16_t> text;
    text.AddArray(m_text.Data() + m_text.SelectionStart(), m_text.SelectionEnd() - m_text.SelectionStart());
    // The clipboard call gets no length, so the text needs a terminator.
    text.Add(0);
    OsClipboardSetText(text.Data());
    return true;
}

void CtlEdit::Cut() {
    if (!m_isReadOnly && Copy()) DeleteSelectionOrTo(m_text.Caret());
}

// Converts \r\n and \r to \n.
static void NormalizeLineEnds(TArray<char16_t> * text) {
    // Converts in place: count never passes i, so no character is overwritten before it is read.
    // "a\r\nb" becomes "a\nb", and the terminator moves along with the text.
    u32 count = 0;
    for (u32 i = 0; i < text->Count(); ++i) {
        const bool isCarriageReturn = (*text)[i] == '\r';
        (*text)[count++] = isCarriageReturn ? u'\n' : (*text)[i];
        if (isCarriageReturn && i + 1 < text->Count() && (*text)[i + 1] == '\n') ++i;
    }
    text->SetCount(count);
}

void CtlEdit::Paste() {
    if (m_isReadOnly || Has(CTL_EDIT_STYLE_NO_PASTE)) return;
    FinishComposing();
    TArray<char16_t> text;
    // Selected text counts as free space because the paste replaces it. One more is for the
    // terminator, which the next count leaves out again.
    OsClipboardGetText(m_text.RemainingChars() + 1, &text);
    NormalizeLineEnds(&text);
    u32 chars = text.Count() - 1;
    // FilterChar would drop the line feeds here, and the words on both sides would run together.
    // In a single-line field it turns them into spaces itself.
    if (Has(CTL_EDIT_STYLE_MULTILINE) && Has(CTL_EDIT_STYLE_NO_NEWLINE))
        std::replace(text.begin(), text.end(), u'\n', u' ');
    // A copied line may include its line feed.
    while (chars && text[chars - 1] == '\n' && !Has(CTL_EDIT_STYLE_MULTILINE)) --chars;
    // The owner is notified only if there was space for the text.
    if (chars && m_text.Insert(text.Data(), chars)) NotifyChange();
}
