// ctleditint.h - the class of the edit control. ctledit.cpp has its messages and changes of the text, ctleditmove.cpp
// keyboard, mouse and clipboard, ctleditdraw.cpp layout and drawing, ctleditime.cpp the input method.
//
// Each change calls Refresh. Line breaks and scrolling are updated later, when they are next needed, so several key
// presses per tick cost only one update.
#pragma once
#include "engine/controls/ctlcaption.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/edit/ctleditlines.h"
#include "engine/controls/edit/ctledittext.h"
#include <optional>

class CtlEdit : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query);
    void OnMessage(const FrameMsg & msg);

    void SetText(const char16_t * literal);
    void CopyText(char16_t * text, u32 chars) const;
    u32 Length() const;  // length without a trailing space
    void SetMaxChars(u32 chars);
    void SetSelection(u32 caret, u32 anchor);
    void SetHint(const CodedChar * text);
    void SetHighlights(u32 count, const u32 * highlights);
    void SetReadOnly(bool isReadOnly);
    bool IsReadOnly() const { return m_isReadOnly; }
    bool IsComposing() const { return m_isComposing; }

private:
    enum Child : u32 {
        CHILD_SCROLL,
        CHILD_CANDIDATES,
        CHILD_READING,
        CHILD_CAPS_LOCK,
    };
    enum Change {
        CHANGED_APPEARANCE,
        CHANGED_CARET,
        CHANGED_TEXT,
    };
    struct Position {
        u32 index;
        // At a line break: at the end of the line, not at the start of the next one.
        bool isAtLineEnd = false;
    };
    static constexpr f32 NO_TARGET_X = -1;
    struct MarkedRange {
        u32 first;
        u32 end;
        u32 part;
    };

    bool Has(u32 styles) const { return FrameTestStyles(Id(), styles) != 0; }
    FrameId Child(enum Child child) const { return FrameGetChild(Id(), child); }
    CtlEditMsgProcs QueryProcs() const;
    void Refresh(Change change);

    // --- ctledit.cpp

    void OnCreated();
    void OnFocus(bool hasFocus);
    void TypeChar(char16_t character);
    bool NotifyChange();  // returns false if the frame has been destroyed
    void ShowCapsLockWarning();
    void HideCapsLockWarning();
    void LayOutCapsLockWarning(const Rect2f & outer);

    // --- ctleditmove.cpp

    void OnKey(const FrameKey & key);
    void OnCtrlLetter(u32 letter);  // Ctrl and this key
    void OnPress(const FrameMouse & mouse);
    bool IsThirdClick() const;
    void OnMove(const FrameMouse & mouse);
    void OnWheel(const FrameMouse & mouse);
    void OnScroll(const FrameNotifyMsg & notify);
    void MoveTo(const Position & position, CtlEditSelection selection);
    void MoveLeft(u32 modifiers);
    void MoveRight(u32 modifiers);
    void MoveToLineEnd(u32 modifiers);
    void MoveToLineStart(u32 modifiers);
    void MoveByLine(i32 lines, u32 modifiers);
    void MoveByPage(i32 pages, u32 modifiers);
    void DeleteSelectionOrTo(u32 index);
    bool Copy();
    void Cut();
    void Paste();

    // --- ctleditdraw.cpp

    struct DisplayedText {
        const char16_t * text;
        u32 chars;
    };
    DisplayedText GetDisplayedText();  // the text, asterisks, or the hint
    bool IsHintShown() const { return !m_text.Length() && !m_isComposing && m_hint.Chars(); }
    Rect2f TextArea() const;
    Coord2f Measure(const Coord2f & limit);
    void Draw(const FrameMsgDraw & draw);
    void DrawLine(u32 line);
    void DrawRange(const MarkedRange & range, const FrameInsets & outset, FrameLayer layer);
    void DrawHighlights(const FrameMsgDraw & draw);
    void DrawSelectionAndCaret(const FrameMsgDraw & draw);
    void DrawPart(u32 part, const Rect2f & rect, FrameLayer layer) const;
    bool OnContentRequest(const FrameMsgContentRequest & request) const;

    const CtlEditLines & UpdateLines();
    void ScrollToCaret();
    void ScrollTo(i32 line);  // makes it the first visible line
    void UpdateScrollBar();
    u32 CountVisibleLines() const;
    u32 CaretLine() const { return m_lines.FindLine(CaretIndex(), m_isCaretAtLineEnd); }
    u32 CaretIndex() const;
    f32 LineTop(u32 line) const;
    Rect2f CaretRect();
    Position PointToPosition(const Coord2f & point);
    Position PositionInLine(u32 line, f32 x);

    // --- ctleditime.cpp

    bool IsImeActive() const { return m_input.language != 0; }
    void OpenIme();
    void CloseIme();
    FrameId OpenWindow(enum Child child, FrameProc proc);
    void CloseWindow(enum Child child);
    enum ImeUpdate : bool {
        IME_CARET_ONLY,
        IME_TEXT_AND_CARET,
    };
    void UpdateIme(ImeUpdate update) const;
    void FinishComposing();  // keeps the composed text
    void OnComposition(const FrameMsgComposition & msg);
    void OnSelectionByIme(const EventWords & words);
    void OnInputLanguage(const EventInputLanguage & input);
    void ShowCandidates(const ImeCandidateList & list);
    void OnReading(const ImeReadingString * reading);
    void LayOutImeWindows();
    MarkedRange FindTargetClauses() const;  // the clauses that are being converted

    CtlEditText m_text;
    CtlCaption m_hint;
    TArray<u32> m_highlights;  // one highlight per character; can be empty
    bool m_isReadOnly = false;
    bool m_hasFocus = false;

    TArray<char16_t> m_asterisks;
    CtlEditLines m_lines;
    Coord2f m_size = {};
    bool m_areLinesValid = false;           // false: Lines() must break the text again
    bool m_isScrollToCaretPending = false;  // Lines() must scroll to the caret
    u32 m_firstVisibleLine = 0;
    f32 m_scrollX = 0;                // scroll offset of single-line fields; 0 or negative
    bool m_isCaretAtLineEnd = false;  // see Position::isAtLineEnd
    f32 m_targetX = NO_TARGET_X;      // kept by Up and Down across short lines; negative: the caret's own

    Position m_pressPosition = {};
    u32 m_pressAnchor = 0;  // start of the selection by the mouse
    bool m_isDragged = false;
    std::optional<u32> m_doubleClickMs;  // time of the last press, if it was a double click

    EventInputLanguage m_input = {};
    bool m_isImeOpen = false;
    bool m_isComposing = false;
    bool m_isInterim = false;  // an incomplete syllable; drawn blinking
    u32 m_composedCaret = 0;
    TArray<MarkedRange> m_clauses;
};
