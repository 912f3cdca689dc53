// What the player does in an edit with keys, mouse and the clipboard.
#include "base/os/system/clipboard.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/edit/ctleditint.h"
#include "engine/frame/input/frunused.h"
#include <algorithm>

void CtlEdit::MoveTo(const Place & place, bool isSelecting) {
    FinishComposing();
    m_text.MoveTo(place.at, isSelecting);
    m_isBehind = place.isBehind;
    m_column = -1;
    TellIme(false);
    Refresh(CHANGED_CARET);
}

// --- keys ---------------------------------------------------------------------------------------------

static bool IsSelecting(u32 modifiers) { return modifiers & FRAME_MODIFIER_SHIFT; }
static bool IsByWord(u32 modifiers) { return modifiers & FRAME_MODIFIER_CTRL; }

void CtlEdit::MoveLeft(u32 modifiers) {
    FinishComposing();
    const u32 caret = m_text.Caret();
    const bool isLeaving = m_text.IsSelected() && !IsSelecting(modifiers);
    const u32 place = IsByWord(modifiers) ? m_text.WordLeft(caret)
                      : isLeaving         ? m_text.First()
                                          : m_text.Left(caret);
    MoveTo({place}, IsSelecting(modifiers));
}

void CtlEdit::MoveRight(u32 modifiers) {
    FinishComposing();
    const u32 caret = m_text.Caret();
    const bool isLeaving = m_text.IsSelected() && !IsSelecting(modifiers);
    const u32 place = IsByWord(modifiers) ? m_text.WordRight(caret)
                      : isLeaving         ? m_text.End()
                                          : m_text.Right(caret);
    MoveTo({place}, IsSelecting(modifiers));
}

void CtlEdit::MoveToLineStart(u32 modifiers) {
    FinishComposing();
    Lines();
    const bool isText = modifiers & FRAME_MODIFIER_CTRL || IsHintShown();
    MoveTo({isText ? 0 : m_lines[CaretLine()].start}, IsSelecting(modifiers));
    m_column = 0;
}

void CtlEdit::MoveToLineEnd(u32 modifiers) {
    constexpr f32 FAR = 1e6f;
    FinishComposing();
    Lines();
    const bool isText = modifiers & FRAME_MODIFIER_CTRL || IsHintShown();
    MoveTo(isText ? Place{m_text.Length()} : PlaceIn(CaretLine(), FAR), IsSelecting(modifiers));
    m_column = FAR;
}

// The caret keeps to its column, also across lines that are too short for it. At both ends it stays in its line.
void CtlEdit::MoveByLine(i32 lines, u32 modifiers) {
    FinishComposing();
    Lines();
    const u32 line = CaretLine(), last = m_lines.Count() - 1;
    const f32 column = m_column < 0 ? m_lines.XAt(line, CaretPlace()) : m_column;
    if (IsHintShown()) return;
    const bool isAtEnd = line == (lines < 0 ? 0 : last);
    MoveTo(PlaceIn(isAtEnd ? line : line + static_cast<u32>(lines), column), IsSelecting(modifiers));
    m_column = column;
}

// To the first line that was not seen; behind the last one lies the end of the text.
void CtlEdit::MoveByPage(i32 pages, u32 modifiers) {
    FinishComposing();
    Lines();
    if (IsHintShown()) return;
    const u32 page = CountFitting(), first = m_firstLine;
    const u32 line = pages > 0 ? first + page : first - std::min(first, page);
    const u32 place = line < m_lines.Count() ? m_lines[line].start : m_text.Length();
    ScrollTo(static_cast<i32>(line));
    MoveTo({place}, IsSelecting(modifiers));
}

void CtlEdit::Delete(u32 place) {
    if (m_isReadOnly) return;
    FinishComposing();
    m_text.Delete(place);
    Changed();
}

void CtlEdit::OnCommand(u32 letter) {
    switch (letter) {
    case 'A':
        MoveTo({0}, false);
        MoveTo({m_text.Length()}, true);
        break;
    case 'C': Copy(); break;
    case 'V': Paste(); break;
    case 'X': Cut(); break;
    }
}

void CtlEdit::OnKey(const FrameKey & key) {
    const u32 modifiers = key.modifiers;
    const bool isMulti = Has(CTL_EDIT_STYLE_MULTILINE);
    if (modifiers & FRAME_MODIFIER_ALT) return;
    switch (key.key) {
    case OS_KEY_CAPS_LOCK: ShowCapsLock(); break;
    case OS_KEY_ESCAPE: Notify(EditEscape{}); break;
    case OS_KEY_TAB: Notify(EditTab{}); break;
    case OS_KEY_ENTER:
    case OS_KEY_PAD_ENTER:
        if (isMulti) Type('\n');
        if (!IsDestroyed()) Notify(EditEnter{});
        break;
    case OS_KEY_BACKSPACE: Delete(m_text.Left(m_text.Caret())); break;
    case OS_KEY_DELETE: Delete(m_text.Right(m_text.Caret())); break;
    case OS_KEY_LEFT: MoveLeft(modifiers); break;
    case OS_KEY_RIGHT: MoveRight(modifiers); break;
    case OS_KEY_HOME: MoveToLineStart(modifiers); break;
    case OS_KEY_END: MoveToLineEnd(modifiers); break;
    case OS_KEY_UP:
        if (isMulti) MoveByLine(-1, modifiers);
        break;
    case OS_KEY_DOWN:
        if (isMulti) MoveByLine(1, modifiers);
        break;
    case OS_KEY_PAGE_UP:
        if (isMulti) MoveByPage(-1, modifiers);
        break;
    case OS_KEY_PAGE_DOWN:
        if (isMulti) MoveByPage(1, modifiers);
        break;
    default: {  // where the keys type another alphabet, their places count
        if (m_isReadOnly && !(modifiers & FRAME_MODIFIER_CTRL)) return FrameForwardKey(Id(), key);
        const char16_t letter = OsKeyToChar(key.key);
        if (modifiers & FRAME_MODIFIER_CTRL) OnCommand(letter && letter < 0x80 ? letter : key.key);
    }
    }
}

// --- the mouse ----------------------------------------------------------------------------------------

void CtlEdit::OnPress(const FrameMouse & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    const bool wasComposing = m_isComposing;
    FinishComposing();
    m_press = PlaceAt(mouse.point);
    m_isDragged = false;
    if (wasComposing) {  // the press meant the composition, and no place
    } else if (mouse.isDouble) {
        const bool isBehindWord = m_press.at == m_text.Length() || CtlEditIsBlank(m_text.Data()[m_press.at]);
        const u32 start = m_text.WordLeft(isBehindWord ? m_press.at : m_press.at + 1);
        MoveTo({start}, false);
        MoveTo({m_text.WordRight(start)}, true);
    } else {
        MoveTo(m_press, IsSelecting(mouse.modifiers));
    }
    m_pressAnchor = m_text.Anchor();
}

// The press may have brought the focus, which selects all: that lasts until the pointer comes over another character.
void CtlEdit::OnMove(const FrameMouse & mouse) {
    if (!(mouse.buttons & 1u << FRAME_BUTTON_LEFT) || m_isComposing) return;
    const Place place = PlaceAt(mouse.point);
    if (place.at == (m_isDragged ? m_text.Caret() : m_press.at)) return;
    m_isDragged = true;
    m_text.Select(m_pressAnchor, m_pressAnchor);
    MoveTo(place, true);
}

void CtlEdit::OnWheel(const FrameMouse & mouse) {
    if (!Has(CTL_EDIT_STYLE_MULTILINE)) return;
    Lines();
    ScrollTo(static_cast<i32>(m_firstLine) + (mouse.wheel < 0 ? 1 : -1));
}

void CtlEdit::OnScroll(const FrameNotifyMsg & notify) {
    const i32 first = static_cast<i32>(m_firstLine), page = static_cast<i32>(CountFitting());
    if (const auto * step = notify.As<ScrollStepped>()) ScrollTo(first + step->lines + step->pages * page);
    if (const auto * moved = notify.As<ScrollMoved>()) ScrollTo(moved->pos);
}

// --- the clipboard ------------------------------------------------------------------------------------

bool CtlEdit::Copy() {
    if (Has(CTL_EDIT_STYLE_PASSWORD)) return false;
    if (IsHintShown()) {
        OsClipboardSetText(m_hint.Text());
        return true;
    }
    if (!m_text.IsSelected()) return false;
    TArray<char16_t> text;
    text.AddArray(m_text.Data() + m_text.First(), m_text.End() - m_text.First());
    text.Add(0);
    OsClipboardSetText(text.Data());
    return true;
}

void CtlEdit::Cut() {
    if (!m_isReadOnly && Copy()) Delete(m_text.Caret());
}

// Other systems end a line with two characters.
static void JoinLineEnds(TArray<char16_t> * text) {
    u32 kept = 0;
    for (u32 i = 0; i < text->Count(); ++i) {
        const bool isFirst = (*text)[i] == '\r';
        (*text)[kept++] = isFirst ? u'\n' : (*text)[i];
        if (isFirst && i + 1 < text->Count() && (*text)[i + 1] == '\n') ++i;
    }
    text->SetCount(kept);
}

void CtlEdit::Paste() {
    if (m_isReadOnly || Has(CTL_EDIT_STYLE_NO_PASTE)) return;
    FinishComposing();
    TArray<char16_t> text;
    OsClipboardGetText(m_text.Room() + 1, &text);
    JoinLineEnds(&text);
    u32 chars = text.Count() - 1;
    if (Has(CTL_EDIT_STYLE_MULTILINE) && Has(CTL_EDIT_STYLE_NO_NEWLINE))
        std::replace(text.begin(), text.end(), u'\n', u' ');
    // A line that was copied with its end is that line.
    while (chars && text[chars - 1] == '\n' && !Has(CTL_EDIT_STYLE_MULTILINE)) --chars;
    if (chars && m_text.Insert(text.Data(), chars)) Changed();
}
