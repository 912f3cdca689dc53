// ctleditint.h - the edit control itself. ctledit.cpp has its messages and what changes the text, ctleditmove.cpp keys,
// mouse and the clipboard, ctleditdraw.cpp what is seen, ctleditime.cpp the input method.
//
// Whoever changes something says what with a Refresh; lines are broken anew, and the caret brought into view, when
// somebody next needs to know where something stands. So any number of keys may come between two pictures.
#pragma once
#include "engine/controls/ctlcaption.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/edit/ctleditlines.h"
#include "engine/controls/edit/ctledittext.h"

class CtlEdit : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query);
    void OnMessage(const FrameMsg & msg);

    void SetText(const char16_t * text);
    void CopyText(char16_t * text, u32 chars) const;
    u32 Length() const;  // as the program sees it
    void SetMaxChars(u32 chars);
    void SetSelection(u32 caret, u32 anchor);
    void SetHint(const CodedChar * text);
    void SetHighlights(u32 count, const u32 * marks);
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
        CHANGED_LOOK,
        CHANGED_CARET,
        CHANGED_TEXT,
    };
    struct Place {
        u32 at;
        bool isBehind = false;  // CtlEditLines::LineOf
    };
    struct Mark {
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
    void Type(char16_t character);
    bool Changed();  // by the player; false: the frame is gone
    void ShowCapsLock();
    void HideCapsLock();
    void PlaceCapsLock(const Rect2f & outer);

    // --- ctleditmove.cpp

    void OnKey(const FrameKey & key);
    void OnCommand(u32 letter);  // with Ctrl
    void OnPress(const FrameMouse & mouse);
    void OnMove(const FrameMouse & mouse);
    void OnWheel(const FrameMouse & mouse);
    void OnScroll(const FrameNotifyMsg & notify);
    void MoveTo(const Place & place, bool isSelecting);
    void MoveLeft(u32 modifiers);
    void MoveRight(u32 modifiers);
    void MoveToLineEnd(u32 modifiers);
    void MoveToLineStart(u32 modifiers);
    void MoveByLine(i32 lines, u32 modifiers);
    void MoveByPage(i32 pages, u32 modifiers);
    void Delete(u32 place);
    bool Copy();
    void Cut();
    void Paste();

    // --- ctleditdraw.cpp

    struct Shown {
        const char16_t * text;
        u32 chars;
    };
    Shown GetShown();  // the text, asterisks, or the hint
    bool IsHintShown() const { return !m_text.Length() && !m_isComposing && m_hint.Chars(); }
    Rect2f TextArea() const;
    Coord2f Measure(const Coord2f & limit);
    void Draw(const FrameMsgDraw & draw);
    void DrawLine(u32 line);
    void DrawMark(const Mark & mark, const FrameInsets & outset, FrameLayer layer);
    void DrawMarks(const FrameMsgDraw & draw);
    void DrawCaret(const FrameMsgDraw & draw);
    void DrawPart(u32 part, const Rect2f & rect, FrameLayer layer) const;
    bool OnContent(const FrameMsgContentRequest & content) const;

    const CtlEditLines & Lines();
    void ShowCaret();
    void ScrollTo(i32 line);  // becomes the first that is seen
    void TellScroll();
    u32 CountFitting() const;  // lines
    u32 CaretLine() const { return m_lines.LineOf(CaretPlace(), m_isBehind); }
    u32 CaretPlace() const;
    f32 LineTop(u32 line) const;
    Rect2f CaretRect();
    Place PlaceAt(const Coord2f & point);
    Place PlaceIn(u32 line, f32 x);

    // --- ctleditime.cpp

    bool IsImeActive() const { return m_input.language != 0; }
    void OpenIme();
    void CloseIme();
    FrameId OpenWindow(enum Child child, FrameProc proc);
    void CloseWindow(enum Child child);
    void TellIme(bool hasNewText) const;
    void FinishComposing();  // what is composed stays as it is
    void OnComposition(const FrameMsgComposition & msg);
    void OnSelectionByIme(const EventWords & words);
    void OnInputLanguage(const EventInputLanguage & input);
    void OnCandidates(const ImeCandidateList * list, bool isNew);
    void OnReading(const ImeReadingString * reading);
    void PlaceImeWindows();
    Mark FindTarget() const;  // of a composition: the clauses that are being converted

    CtlEditText m_text;
    CtlCaption m_hint;
    TArray<u32> m_highlights;  // by character, or none
    bool m_isReadOnly = false;
    bool m_hasFocus = false;

    TArray<char16_t> m_asterisks;
    CtlEditLines m_lines;
    Coord2f m_size = {};
    bool m_isSet = false;          // m_lines are up to date,
    bool m_isCaretWanted = false;  // ... and show the caret
    u32 m_firstLine = 0;           // that is seen
    f32 m_scroll = 0;              // of one line, to the left: never above 0
    bool m_isBehind = false;       // of the caret
    f32 m_column = -1;             // where Up and Down keep to; below 0: where the caret is

    Place m_press = {};     // where the mouse was pressed,
    u32 m_pressAnchor = 0;  // and what it selects from there
    bool m_isDragged = false;

    EventInputLanguage m_input = {};
    bool m_isImeOpen = false;
    bool m_isComposing = false;
    bool m_isInterim = false;  // a syllable that blinks until it is whole
    u32 m_composedCaret = 0;
    TArray<Mark> m_clauses;
};
