// The input method of an edit control. The composition is part of the text while it is not finished: the input method
// sends the complete text after each step.
#include "base/os/input/ime.h"
#include "base/rtl/str.h"
#include "engine/controls/edit/ctleditint.h"
#include "engine/controls/edit/ctlime.h"
#include "engine/gr/core/grdev.h"

void CtlEdit::UpdateIme(ImeUpdate update) const {
    if (!m_hasFocus || !Has(CTL_EDIT_STYLE_ENABLE_IME)) return;
    // The count includes the terminator that m_text keeps after its characters.
    if (update == IME_TEXT_AND_CARET) OsImeSetText(m_text.Data(), m_text.Length() + 1);
    // The caret also serves as the start and the anchor as the end, so the start can be the
    // greater one: caret 7 and anchor 3 are sent as 7, 7, 3.
    OsImeSetSelection(m_text.Caret(), m_text.Caret(), m_text.Anchor());  // caret, start, end
}

void CtlEdit::OpenIme() {
    constexpr u32 DEFAULT_LANGUAGE_ICON = 5;  // used until the input method reports its language
    // The style is tested first, so a field without it never sets m_isImeOpen and CloseIme returns
    // at once. A second call while open also stops here.
    if (!Has(CTL_EDIT_STYLE_ENABLE_IME) || std::exchange(m_isImeOpen, true)) return;
    GrDeviceImeCommand(GR_DEFAULT_DEVICE, GR_IME_ENABLE);
    EventSetInputLanguage({.status = m_input.status, .language = DEFAULT_LANGUAGE_ICON});
    // Sends nothing unless m_hasFocus is already set.
    UpdateIme(IME_TEXT_AND_CARET);
}

// Cancels the composition in the input method, and sends it the complete text.
void CtlEdit::FinishComposing() {
    // Callers run this before almost any edit or caret move, so without a composition it must have
    // no effect.
    if (!m_isComposing) return;
    m_isComposing = m_isInterim = false;
    m_clauses.Clear();
    // FinishComposition removes excess characters in front of the caret, so the caret must first
    // be at the end of the selection.
    m_text.MoveTo(m_text.SelectionEnd(), CLEAR_SELECTION);
    m_text.FinishComposition();
    GrDeviceImeCommand(GR_DEFAULT_DEVICE, GR_IME_CANCEL);
    // The rules and the length limit may have changed the text, so the input method needs the
    // complete text again and not just the caret.
    UpdateIme(IME_TEXT_AND_CARET);
    Refresh(CHANGED_TEXT);
}

void CtlEdit::CloseIme() {
    if (!std::exchange(m_isImeOpen, false)) return;
    // Runs while m_input still has its language, and before the windows go, so the composed text
    // is kept as normal text.
    FinishComposing();
    if (Child(CHILD_CANDIDATES)) GrDeviceImeCommand(GR_DEFAULT_DEVICE, GR_IME_CLOSE_CANDIDATES);
    CloseWindow(CHILD_CANDIDATES);
    CloseWindow(CHILD_READING);
    GrDeviceImeCommand(GR_DEFAULT_DEVICE, GR_IME_DISABLE);
    EventSetInputLanguage({.status = m_input.status, .language = 0});
    // From here IsImeActive is false: OnComposition ignores late messages, and LayOutImeWindows
    // does nothing. The status is kept.
    m_input.language = 0;
}

// The input method has changed the selection.
void CtlEdit::OnSelectionByIme(const EventWords & selection) {
    const auto [caret, start, end] = selection.words;
    // Caret 6 with the range 2 to 6 gives anchor 2, and caret 2 with the same range gives anchor
    // 6.
    m_text.Select(caret, end == caret ? start : end);  // the anchor is at the other end
    Refresh(CHANGED_CARET);
}

void CtlEdit::OnInputLanguage(const EventInputLanguage & input) {
    if (input.status == m_input.status && input.language == m_input.language) return;
    m_input = input;
    Refresh(CHANGED_TEXT);  // its icon takes space from the text
}

void CtlEdit::OnComposition(const FrameMsgComposition & msg) {
    const ImeComposition & composition = msg.composition;
    if (m_isReadOnly || !IsImeActive()) return;
    m_isComposing = composition.isComposing;
    m_isInterim = m_isComposing && composition.isInterim;
    // The text ends at the first null character, or after msg.chars if there is none.
    const u32 chars = static_cast<u32>(std::find(msg.text, msg.text + msg.chars, u'\0') - msg.text);
    m_text.SetComposition(msg.text, chars, composition.start, composition.end, !m_isComposing);
    // Limited only after SetComposition, because a finished composition is filtered and can get
    // shorter.
    m_composedCaret = std::min(composition.caret, m_text.Length());
    m_clauses.Clear();
    // Reads whole ImeRun records only and ignores a partial one at the end. A finished composition
    // leaves m_clauses empty.
    for (u32 offset = 0; m_isComposing && msg.runs && offset + sizeof(ImeRun) <= msg.runBytes;
         offset += sizeof(ImeRun)) {
        const auto run = MemLoad<ImeRun>(msg.runs + offset);
        // The part number is the base plus the attribute, and FindTargetClauses subtracts the base
        // again, so the clause parts must stay in the order of the attributes. Runs with a greater
        // attribute are skipped.
        if (run.attribute <= ATTR_OTHER)
            m_clauses.Add(
                {run.start, std::min(run.end, m_text.Length()), CTL_EDIT_PART_CLAUSE + run.attribute});
    }
    // Must stay last: the frame may be destroyed when it returns.
    NotifyChange();
}

CtlEdit::MarkedRange CtlEdit::FindTargetClauses() const {
    // Without a target clause, the result keeps first above end, which marks an empty range.
    MarkedRange target = {.first = ~0u, .end = 0, .part = CTL_EDIT_PART_SELECTION};
    for (const MarkedRange & clause : m_clauses) {
        const u32 attribute = clause.part - CTL_EDIT_PART_CLAUSE;
        if (attribute != ATTR_TARGET_CONVERTED && attribute != ATTR_TARGET_NOTCONVERTED) continue;
        target.first = std::min(target.first, clause.first);
        // The last target clause sets the end, which relies on clauses in text order. Targets 2 to
        // 4 and 4 to 7 give 2 to 7.
        target.end = clause.end;
    }
    return target;
}

// --- IME windows --------------------------------------------------------------------------------------

FrameId CtlEdit::OpenWindow(enum Child child, FrameProc proc) {
    // An open window is reused, so a new list or reading string replaces the content of the one on
    // screen.
    const FrameId window = Child(child);
    return window ? window : FrameCreate(Id(), FRAME_STYLE_POPUP | FRAME_STYLE_RELAYOUT_PARENT, child, proc);
}

void CtlEdit::CloseWindow(enum Child child) {
    if (const FrameId window = Child(child)) FrameDestroy(window);
}

void CtlEdit::ShowCandidates(const ImeCandidateList & list) {
    if (const FrameId window = OpenWindow(CHILD_CANDIDATES, QueryProcs().candidates))
        CtlImeCandSet(window, list);
}

void CtlEdit::OnReading(const ImeReadingString * reading) {
    if (const FrameId window = OpenWindow(CHILD_READING, QueryProcs().reading))
        CtlImeReadingSet(window, *reading);
}

// The windows are side by side below the caret. The input method also gets the caret's position, for its own windows.
void CtlEdit::LayOutImeWindows() {
    if (!IsImeActive()) return;
    const Rect2f caret = CaretRect();
    f32 x = caret.x0;
    for (const enum Child child : {CHILD_READING, CHILD_CANDIDATES}) {
        const FrameId window = Child(child);
        if (!window) continue;
        const Coord2f size = FrameCalcSize(window, {});
        // Keeps the window inside the field: with a field width of 200, a window of 80 at x 150
        // moves to 120. The inner maximum keeps the upper bound from falling below 0 for a window
        // wider than the field, as std::clamp requires.
        x = std::clamp(x, 0.0f, std::max(0.0f, m_size.x - size.x));
        FrameSetRect(window, {x, caret.y0 - size.y}, size);
        x += size.x;
    }
    if (!m_hasFocus || !Has(CTL_EDIT_STYLE_ENABLE_IME)) return;
    const f32 pixelSize = FrameGetPixelSize(), rootHeight = FrameGetGeometry(FRAME_ROOT).size.y;
    const Coord2f bottomLeft = FrameMapPoint(Id(), {caret.x0, caret.y0}, FRAME_ROOT);
    const Coord2f topRight = FrameMapPoint(Id(), {caret.x1, caret.y1}, FRAME_ROOT);
    // Frame coordinates grow upwards in units, these grow downwards in pixels, so the top comes
    // from y1. With a root height of 600, a pixel size of 0.5 and a caret from y 100 to 120, top
    // is 960 and bottom 1000.
    OsImeSetRect(
        {MathRoundToInt(bottomLeft.x / pixelSize), MathRoundToInt((rootHeight - topRight.y) / pixelSize),
         MathRoundToInt(topRight.x / pixelSize), MathRoundToInt((rootHeight - bottomLeft.y) / pixelSize)});
}
