/*
 * Connects the edit control to its frame: it checks the styles, creates the scroll bar, handles
 * focus and the Caps Lock warning, applies text changes from typing and from the exported
 * functions, and dispatches the messages. The characters and the selection are in m_text. After
 * changing them, a method updates the IME and calls Refresh, whose argument tells how much has
 * become invalid. Typing ends in NotifyChange, which also tells the parent. Notify may destroy the
 * control, so its result must be checked before a member is used again.
 */
#include "base/os/input/osinput.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlscroll.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/edit/ctleditint.h"
#include "engine/controls/edit/ctlime.h"

namespace {

constexpr f32 CAPS_LOCK_SECONDS = 0.15f;  // duration of the fades

}  // namespace

void CtlEdit::OnClass(FrameMsgClassQuery & query) {
    const u32 styles = *query.styles;
    const auto hasStyle = [styles](u32 checkedStyles) { return (styles & checkedStyles) != 0; };
    // Three rules for the creator: a password field cannot use the IME, several words need the
    // alphabetic or numeric style, and they cannot be combined with a ban on whitespace, since
    // blanks separate them.
    VERIFY(!hasStyle(CTL_EDIT_STYLE_ENABLE_IME) || !hasStyle(CTL_EDIT_STYLE_PASSWORD));
    VERIFY(!hasStyle(CTL_EDIT_STYLE_MULTIWORD) || hasStyle(CTL_EDIT_STYLE_ALPHA | CTL_EDIT_STYLE_NUMERIC));
    VERIFY(!hasStyle(CTL_EDIT_STYLE_MULTIWORD) || !hasStyle(CTL_EDIT_STYLE_NO_WHITESPACE));
    query.baseProc = CtlDefProc;
    *query.styles |= CTL_STYLE_TAB_STOP;
}

// OnMessage leaves this query unchanged, so the procedures given here are used unless a
// subclassing procedure replaces them.
CtlEditMsgProcs CtlEdit::QueryProcs() const {
    return FrameQuery(Id(), CtlEditMsgProcs{CtlImeCandProc, CtlImeReadingProc, CtlScrollProc});
}

void CtlEdit::OnCreated() {
    m_text.SetStyles(FrameTestStyles(Id(), FRAME_ALL_STYLES));
    if (!Has(CTL_EDIT_STYLE_MULTILINE)) return;
    // The scroll bar is hidden and not left out, so a multi-line edit has this child with either
    // style.
    const u32 hiddenStyle = Has(CTL_EDIT_STYLE_NO_SCROLLBAR) ? FRAME_STYLE_HIDDEN : 0;
    FrameCreate(Id(), hiddenStyle, CHILD_SCROLL, QueryProcs().scroll);
    FrameAnchorChild(Id(), CHILD_SCROLL,
                     FRAME_LAYOUT_ANCHORED | FRAME_LAYOUT_RIGHT | FRAME_LAYOUT_FILL_HEIGHT |
                         FRAME_LAYOUT_NO_MEASURE_HEIGHT | FRAME_LAYOUT_NO_MEASURE_WIDTH);
    FrameSetMouseFlags(Id(), FRAME_MOUSE_WHEEL);
}

void CtlEdit::Refresh(Change change) {
    // The line breaks depend on the text but not on the caret, so moving the caret keeps them.
    if (change == CHANGED_TEXT) m_areLinesValid = false;
    // The scrolling is only noted here. A change of appearance leaves it out, so the view does not
    // jump back to the caret.
    if (change != CHANGED_APPEARANCE) m_isScrollToCaretPending = true;
    FrameContentClear(Id());
    if (change == CHANGED_CARET) FrameShowCaret(Id());
    if (change == CHANGED_TEXT) {
        FrameShowCaret(Id());
        FrameRecalcSize(Id());
    }
}

void CtlEdit::OnFocus(bool hasFocus) {
    const bool isMultiLine = Has(CTL_EDIT_STYLE_MULTILINE);
    if (isMultiLine) UpdateLines();  // keeps the scroll position, although selecting all moves the caret
    m_hasFocus = hasFocus;
    if (hasFocus) {
        ShowCapsLockWarning();
        // The caret goes to the end and the anchor to the start. A read-only edit keeps its
        // selection, as does one with CTL_EDIT_STYLE_KEEP_SELECTION.
        if (!m_isReadOnly && !Has(CTL_EDIT_STYLE_KEEP_SELECTION)) m_text.Select(m_text.Length(), 0);  // all
    } else {
        HideCapsLockWarning();
        // Read before CloseIme, after which it could no longer be told whether the IME had been
        // open.
        const bool wasOpen = m_isImeOpen;
        CloseIme();
        if (wasOpen && !Notify(EditChanged{})) return;  // the control was destroyed
        if (!Has(CTL_EDIT_STYLE_KEEP_SELECTION)) m_text.MoveTo(m_text.Caret(), CLEAR_SELECTION);
    }
    // A single-line edit scrolls to its caret, while a multi-line edit keeps the position that
    // UpdateLines settled above.
    Refresh(isMultiLine ? CHANGED_APPEARANCE : CHANGED_CARET);
    // The handler may move the focus, which runs this method again and clears m_hasFocus. That is
    // why the member is tested and not the parameter, and only after Notify has shown that the
    // control still exists.
    if (Notify(EditFocusChanged{hasFocus}) && m_hasFocus) OpenIme();
}

// --- the text -----------------------------------------------------------------------------------------

bool CtlEdit::NotifyChange() {
    m_isCaretAtLineEnd = false;
    m_targetX = NO_TARGET_X;
    UpdateIme(IME_TEXT_AND_CARET);
    Refresh(CHANGED_TEXT);
    return Notify(EditChanged{});
}

void CtlEdit::TypeChar(char16_t character) {
    if (m_isReadOnly) return;
    HideCapsLockWarning();
    // The composition has to end before the character goes in, as both change the same text.
    FinishComposing();
    if (m_text.TypeChar(character)) NotifyChange();
}

// Sends no EditChanged of its own, so a parent can correct the text from its EditChanged handler
// without starting a loop.
void CtlEdit::SetText(const char16_t * text) {
    if (!VERIFY(text)) return;
    FinishComposing();
    m_text.SetText(text, StrLen(text));
    // A long text is shown from its beginning, so the caret goes there too; otherwise the pending
    // scroll would follow it elsewhere.
    if (Has(CTL_EDIT_STYLE_MULTILINE)) m_text.Select(0, 0);
    m_firstVisibleLine = 0;
    m_isCaretAtLineEnd = false;
    m_targetX = NO_TARGET_X;
    UpdateIme(IME_TEXT_AND_CARET);
    Refresh(CHANGED_TEXT);
}

// With CTL_EDIT_STYLE_MULTIWORD, a trailing space is only typed to begin the next word, so it does not count.
u32 CtlEdit::Length() const {
    const u32 length = m_text.Length();
    const bool hasTrailingSpace =
        Has(CTL_EDIT_STYLE_MULTIWORD) && length && CtlEditIsBlank(m_text.Data()[length - 1]);
    // The bool counts as 0 or 1, so at most one blank is dropped: "ab " has length 2, and "ab"
    // followed by two blanks has length 3.
    return length - hasTrailingSpace;
}

void CtlEdit::CopyText(char16_t * text, u32 chars) const {
    // The count includes the terminator. For "ab " with MULTIWORD, Length() is 2, so at most 3 are
    // copied: "ab" and the terminator, without the blank. A smaller buffer cuts the text further.
    if (VERIFY(text) && chars) StrCopy(text, m_text.Data(), std::min(chars, Length() + 1));
}

void CtlEdit::SetMaxChars(u32 chars) {
    if (!VERIFY(chars) || !m_text.SetMaxChars(chars)) return;
    UpdateIme(IME_TEXT_AND_CARET);
    Refresh(CHANGED_TEXT);
}

void CtlEdit::SetSelection(u32 caret, u32 anchor) {
    // Positions lie between characters, so the length itself is valid: a text of 5 characters
    // allows 0 to 5. A trailing blank that Length() leaves out still counts here.
    if (!VERIFY(caret <= m_text.Length()) || !VERIFY(anchor <= m_text.Length())) return;
    m_text.Select(caret, anchor);
    UpdateIme(IME_CARET_ONLY);
    Refresh(CHANGED_CARET);
}

void CtlEdit::SetReadOnly(bool isReadOnly) {
    // Done first, so that the composition ends while the edit can still be changed.
    if (isReadOnly) FinishComposing();
    m_isReadOnly = isReadOnly;
    Refresh(CHANGED_APPEARANCE);
}

void CtlEdit::SetHint(const CodedChar * text) {
    // An empty string is treated like null, so it neither subscribes to language changes nor
    // counts as a hint.
    if (text && *text == CodedChar{0}) text = nullptr;
    if (text) FrameSubscribe<FrameMsgLanguage>(Id());
    if (m_hint.SetCoded(Id(), text)) Refresh(CHANGED_TEXT);
}

void CtlEdit::SetHighlights(u32 count, const u32 * highlights) {
    // There is one highlight per character; 0: none.
    if (!VERIFY(!count || highlights)) return;
    // The counts are compared first, so std::equal cannot read past the end of m_highlights.
    // Unchanged highlights cause no redraw.
    if (count == m_highlights.Count() && std::equal(highlights, highlights + count, m_highlights.begin()))
        return;
    m_highlights.Clear();
    m_highlights.AddArray(highlights, count);
    Refresh(CHANGED_APPEARANCE);
}

// --- Caps Lock warning of password fields -------------------------------------------------------------

void CtlEdit::ShowCapsLockWarning() {
    // Also called when Caps Lock may be off, in which case a warning that is still there is faded
    // out.
    if (!Has(CTL_EDIT_STYLE_PASSWORD)) return;
    if (!EventIsKeyToggled(OS_KEY_CAPS_LOCK)) return HideCapsLockWarning();
    FrameId warning = Child(CHILD_CAPS_LOCK);
    if (!warning) {
        const auto params = FrameQuery<CtlEditMsgCapsLock>(Id());
        // The text comes from a subclassing procedure that answers the query. OnMessage adds
        // nothing to it, so without such a procedure there is no warning.
        if (!params.text) return;
        warning = FrameCreate(Id(), FRAME_STYLE_POPUP | FRAME_STYLE_RELAYOUT_PARENT, CHILD_CAPS_LOCK,
                              CtlTextProc, params.text);
        if (!warning) return;
        if (params.proc) FrameSubclass(warning, params.proc);
        // Starts invisible, so that the new warning does not flash before the fade begins.
        FrameSetOpacity(warning, 0);
    }
    FrameFadeOpacity(warning, 0, 1, CAPS_LOCK_SECONDS);
}

void CtlEdit::HideCapsLockWarning() {
    // FRAME_FADE_DESTROY removes the child at the end of the fade, so until then Child still finds
    // it.
    if (const FrameId warning = Child(CHILD_CAPS_LOCK))
        FrameFadeOpacity(warning, 1, 0, CAPS_LOCK_SECONDS, FRAME_FADE_DESTROY);
}

void CtlEdit::LayOutCapsLockWarning(const Rect2f & outer) {
    constexpr f32 MAX_WIDTH = 200, GAP = 16;
    const FrameId warning = Child(CHILD_CAPS_LOCK);
    if (!warning) return;
    const Coord2f size = FrameCalcSize(warning, {.x = MAX_WIDTH});
    // The warning ends 16 units left of the edit, and its bottom is at the edit's y0. For an edit
    // at 300, 100 and a warning of 120 by 20, it is placed at 164, 80.
    FrameSetRect(warning, {outer.x0 - size.x - GAP, outer.y0 - size.y}, size);
}

// --- messages -----------------------------------------------------------------------------------------

void CtlEdit::OnMessage(const FrameMsg & msg) {
    constexpr FrameInsets INSETS = {4, 4, 4, 4};
    switch (msg.id) {
    case FrameMsgCreated::ID: OnCreated(); break;
    case FrameMsgDestroy::ID: CloseIme(); break;
    case FrameMsgFocus::ID: OnFocus(msg.Data<FrameMsgFocus>().hasFocus); break;

    case FrameMsgContentRequest::ID:
        if (OnContentRequest(msg.Data<FrameMsgContentRequest>())) return;
        break;
    case FrameMsgDraw::ID: Draw(msg.Data<FrameMsgDraw>()); break;
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = INSETS; return;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        break;
    case FrameMsgSize::ID:
        m_size = msg.Data<FrameMsgSize>().size;
        // The new width can break the lines elsewhere, so they must be worked out again.
        m_areLinesValid = false;
        LayOutCapsLockWarning(msg.Data<FrameMsgSize>().outerRect);
        LayOutImeWindows();
        break;
    case FrameMsgTextStyle::ID: Refresh(CHANGED_TEXT); break;
    case FrameMsgDecodedText::ID:
        // The hint must take the message first, even while there is text, or it would be lacking
        // later when the text is deleted. Only an empty edit has to be redrawn and measured for
        // it.
        if (m_hint.OnDecodedText(msg.Data<FrameMsgDecodedText>()) && !m_text.Length()) Refresh(CHANGED_TEXT);
        break;
    case FrameMsgLanguage::ID: m_hint.OnLanguage(Id(), msg.Data<FrameMsgLanguage>()); break;

    case FrameMsgChar::ID: TypeChar(msg.Data<FrameMsgChar>().character); break;
    case FrameMsgKeyDown::ID: OnKey(msg.Data<FrameMsgKeyDown>().key); break;
    case FrameMsgMouseDown::ID: OnPress(msg.Data<FrameMsgMouseDown>()); break;
    case FrameMsgMouseMove::ID: OnMove(msg.Data<FrameMsgMouseMove>()); break;
    case FrameMsgMouseWheel::ID: OnWheel(msg.Data<FrameMsgMouseWheel>()); break;
    case FrameMsgChildNotify::ID: OnScroll(msg.Data<FrameMsgChildNotify>().notify); break;

    case FrameMsgInputLanguage::ID: OnInputLanguage(msg.Data<FrameMsgInputLanguage>().input); break;
    case FrameMsgCandidatesOpen::ID: ShowCandidates(*msg.Data<FrameMsgCandidatesOpen>().list); break;
    case FrameMsgCandidates::ID:
        // An update only refreshes a window that is already open; opening it is left to
        // FrameMsgCandidatesOpen.
        if (Child(CHILD_CANDIDATES)) ShowCandidates(*msg.Data<FrameMsgCandidates>().list);
        break;
    case FrameMsgCandidatesClose::ID: CloseWindow(CHILD_CANDIDATES); break;
    case FrameMsgReading::ID: OnReading(msg.Data<FrameMsgReading>().reading); break;
    case FrameMsgReadingClose::ID: CloseWindow(CHILD_READING); break;
    case FrameMsgImeReserved::ID: OnSelectionByIme(msg.Data<FrameMsgImeReserved>().words); break;
    case FrameMsgComposition::ID: OnComposition(msg.Data<FrameMsgComposition>()); break;
    // The default drawing, which a subclassing procedure can replace; a hint gets the disabled
    // colour to set it apart from typed text.
    case CtlEditMsgText::ID: {
        FrameText text = msg.Data<CtlEditMsgText>().text;
        if (msg.Data<CtlEditMsgText>().isHint) text.color = CTL_COLOR_DISABLED;
        return FrameContentAddText(Id(), text);
    }
    case CtlEditMsgCapsLock::ID:
    case CtlEditMsgProcs::ID: return;
    }
    FrameCallBaseProc(msg);
}

void CtlEditProc(const FrameMsg & msg) { CtlInstanceProc<CtlEdit>(msg); }

void CtlEditSetText(FrameId edit, const char16_t * text) { CtlCall(edit, &CtlEdit::SetText, text); }
void CtlEditGetText(FrameId edit, char16_t * text, u32 chars) {
    // Written before the call, so the caller has an empty string even if CtlCall does not reach a
    // control. With chars 0, nothing is written.
    if (chars && VERIFY(text)) *text = 0;
    CtlCall(edit, &CtlEdit::CopyText, text, chars);
}
u32 CtlEditGetTextLength(FrameId edit) { return CtlCall(edit, &CtlEdit::Length); }
void CtlEditSetMaxChars(FrameId edit, u32 chars) { CtlCall(edit, &CtlEdit::SetMaxChars, chars); }
void CtlEditSetSelection(FrameId edit, u32 caret, u32 anchor) {
    CtlCall(edit, &CtlEdit::SetSelection, caret, anchor);
}
void CtlEditSetHintText(FrameId edit, const CodedChar * codedText) {
    CtlCall(edit, &CtlEdit::SetHint, codedText);
}
void CtlEditSetHighlights(FrameId edit, u32 count, const u32 * highlights) {
    CtlCall(edit, &CtlEdit::SetHighlights, count, highlights);
}
void CtlEditSetReadOnly(FrameId edit, bool isReadOnly) { CtlCall(edit, &CtlEdit::SetReadOnly, isReadOnly); }
bool CtlEditIsReadOnly(FrameId edit) { return CtlCall(edit, &CtlEdit::IsReadOnly); }
bool CtlEditIsComposing(FrameId edit) { return CtlCall(edit, &CtlEdit::IsComposing); }
