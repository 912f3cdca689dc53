/*
 * Runs dialogs whose controls live in one vector, and builds message boxes on them. The window
 * layer delivers events to OnInput, which routes them by index to the focused, hovered or pressed
 * control; controls report back through NotifyDialog, which calls the dialog's virtual handlers.
 * Input other than timer events marks the dialog dirty, and OnIdle later repaints once for the
 * changes collected so far. Create must come before Run and before calls that name a control. Run
 * then pumps messages until End, OsDialogEndAll, a quit request or the closing of the window stops
 * it.
 */
#include "base/os/dialog/osdialog.h"
#include "base/os/dialog/dlgcontrol.h"
#include "base/os/exe/ops.h"
#include "base/os/system/ansi.h"
#include "base/os/system/exetime.h"
#include "base/rtl/str.h"
#include "base/services/url.h"
#include "host/system/process.h"
#include <atomic>

static constexpr u32 NONE = ~0u;
static constexpr i32 FORWARD = 1, BACKWARD = -1;  // directions of MoveFocus
static constexpr u32 TICK_MS = 50;
static constexpr u32 BLINK_MS = 530;

void CDialogControl::NotifyDialog(DialogReport report, void * value) {
    auto * item = static_cast<DialogTreeItem *>(value);
    switch (report) {
    case DialogReport::PRESSED: m_dialog->OnCommand(m_desc.id); break;
    case DialogReport::EXPANDED: m_dialog->OnExpand(m_desc.id, item, DialogTreeGetValue(item)); break;
    case DialogReport::SELECTED: m_dialog->OnSelect(m_desc.id, DialogTreeGetValue(item)); break;
    }
}

// A counter needs no reset, unlike a flag. A dialog constructed at 3 ends when a call makes it 4,
// while one constructed afterwards starts from 4 and runs.
static std::atomic<u32> s_endAllCount;

void OsDialogEndAll() { ++s_endAllCount; }
u32 OsDialogGetEndAllCount() { return s_endAllCount; }

// Initialised before the window opens, which takes some time: OsDialogEndAll may be called meanwhile, and then ends
// this dialog, too.
OsDialog::OsDialog() : m_initialEndAllCount(s_endAllCount), m_wasQuitRequested(ExeIsQuitRequested()) {}
OsDialog::~OsDialog() = default;

// --- creating and running ---

// Convert dialog units to pixels.
static i32 ConvertUnitsToPixelsX(i32 units) {
    static constexpr char16_t LETTERS[] = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    constexpr i32 LETTER_COUNT = 52, UNITS_PER_LETTER = 4;
    // Measured once. If the 52 letters are 364 pixels wide, 250 units are 250 * 364 / 208 = 437
    // pixels; multiplying first keeps the fractions until the end.
    static const i32 s_width = static_cast<i32>(HostFontGetWidth(style::FONT, LETTERS, LETTER_COUNT));
    return units * s_width / (LETTER_COUNT * UNITS_PER_LETTER);
}
static i32 ConvertUnitsToPixelsY(i32 units) { return units * style::LINE_HEIGHT / 8; }

void OsDialog::Create(const char * title, Coord2u units, const DialogControl * controls, u32 count) {
    m_size = units;
    for (u32 i = 0; i < count; ++i) {
        const DialogControl & desc = controls[i];
        // The far edges are converted from the sums, so controls that touch in units also touch in
        // pixels. At 1.75 pixels per unit, x = 1 and width = 1 end at pixel 3, whereas converting
        // them separately would give 1 + 1 = 2.
        const HostRect rect = {ConvertUnitsToPixelsX(desc.x), ConvertUnitsToPixelsY(desc.y),
                               ConvertUnitsToPixelsX(desc.x + desc.width),
                               ConvertUnitsToPixelsY(desc.y + desc.height)};
        m_controls.push_back(desc.type == DIALOG_EDIT   ? DialogCreateEdit(this, desc, rect)
                             : desc.type == DIALOG_TREE ? DialogCreateTree(this, desc, rect)
                                                        : DialogCreateSimple(this, desc, rect));
    }
    // Controls and focus must be ready before the window exists, because OsWindowCreate shows it
    // at once and its messages lead to OnInput and OnPaint.
    MoveFocus(FORWARD);
    OsWindowCreate(this, title, static_cast<u32>(ConvertUnitsToPixelsX(static_cast<i32>(units.x))),
                   static_cast<u32>(ConvertUnitsToPixelsY(static_cast<i32>(units.y))));
}

u32 OsDialog::Run() {
    OsWindow * previous = OsWindowSetModal(this);
    OsWindowSetTimer(this, TICK_MS);
    // The quit and end-all conditions compare with the state at construction, so a dialog opened
    // while the program is already quitting still runs until something changes.
    const auto shouldContinue = [&] {
        return !m_isEnded && ExeIsQuitRequested() == m_wasQuitRequested &&
               s_endAllCount == m_initialEndAllCount;
    };
    while (shouldContinue() && OsWindowGetHandle(this) && OsWindowPump()) {
    }
    OsWindowClose(this);
    OsWindowSetModal(previous);
    return m_result;
}

void OsDialog::End(u32 result) {
    // The window stays open until the current handler returns and Run checks its condition, so a
    // handler can still use the controls after calling End.
    m_isEnded = true;
    m_result = result;
}

void OsDialog::GrowHeight(i32 units) {
    // m_size must change first: OsWindowResize paints immediately, and OnPaint derives its clip
    // rectangle from m_size.
    m_size.y += static_cast<u32>(units);
    OsWindowResize(this, static_cast<u32>(ConvertUnitsToPixelsX(static_cast<i32>(m_size.x))),
                   static_cast<u32>(ConvertUnitsToPixelsY(static_cast<i32>(m_size.y))));
}

// --- access to controls ---

CDialogControl * OsDialog::FindControl(u32 id) const {
    for (const auto & control : m_controls)
        if (control->m_desc.id == id) return control.get();
    ASSERT_NO_CASE(id);
}

void OsDialog::SetText(u32 id, const char16_t * text) {
    FindControl(id)->SetText(text);
    m_isDirty = true;
}
void OsDialog::SetText(u32 id, const char * text) { SetText(id, StrAnsiToWide(text).Data()); }
void OsDialog::GetText(u32 id, char16_t * dest, u32 chars) const {
    StrCopy(dest, FindControl(id)->Text(), chars);
}
void OsDialog::SetMaxChars(u32 id, u32 chars) { DialogEditSetMaxChars(FindControl(id), chars); }

void OsDialog::SetVisible(u32 id, bool isVisible) {
    FindControl(id)->m_isHidden = !isVisible;
    if (m_focus != NONE && !m_controls[m_focus]->IsUsable()) MoveFocus(FORWARD);
    m_isDirty = true;
}
void OsDialog::SetEnabled(u32 id, bool isEnabled) {
    FindControl(id)->m_isEnabled = isEnabled;
    if (m_focus != NONE && !m_controls[m_focus]->IsUsable()) MoveFocus(FORWARD);
    m_isDirty = true;
}
void OsDialog::SetChecked(u32 id, bool isChecked) { FindControl(id)->m_isChecked = isChecked; }
bool OsDialog::IsChecked(u32 id) const { return FindControl(id)->m_isChecked; }

void OsDialog::FocusControl(u32 id) {
    for (u32 i = 0; i < m_controls.size(); ++i)
        if (m_controls[i]->m_desc.id == id) SetFocus(i);
    FindControl(id)->OnKeyboardFocus();
}

HostRect OsDialog::GetRect(u32 id) const { return FindControl(id)->m_rect; }

DialogTreeItem * OsDialog::AddItem(u32 id, DialogTreeItem * parent, const char16_t * text, uptr value,
                                   bool hasChildren) {
    return DialogTreeAdd(FindControl(id), parent, text, value, hasChildren);
}
void OsDialog::Expand(u32 id, DialogTreeItem * item) { DialogTreeExpand(FindControl(id), item); }
void OsDialog::Select(u32 id, DialogTreeItem * item) { DialogTreeSelect(FindControl(id), item); }

// --- focus ---

void OsDialog::SetFocus(u32 index) {
    m_focus = index;
    m_blinkStartMs = ExeTimeGetMs();
    m_isDirty = true;
}

void OsDialog::MoveFocus(i32 step, FocusTarget target) {
    const u32 count = static_cast<u32>(m_controls.size());
    const u32 start = m_focus == NONE ? count - 1 : m_focus;
    for (u32 i = 1; i <= count; ++i) {
        // Adding count - i instead of subtracting i keeps the unsigned sum from wrapping. With 4
        // controls and the focus on 0, stepping back tries 3, 2, 1 and finally 0 itself, so a sole
        // candidate keeps the focus.
        const u32 index = (start + (step > 0 ? i : count - i)) % count;
        const CDialogControl & control = *m_controls[index];
        if (!control.IsUsable() || !control.CanTakeFocus() || (target == ONLY_BUTTONS && !control.IsButton()))
            continue;
        SetFocus(index);
        m_controls[index]->OnKeyboardFocus();
        return;
    }
    m_focus = NONE;
}

// --- keys ---

void OsDialog::PressControl(u32 id) {
    // Does not use FindControl, since a dialog may lack either button. A control that exists but
    // is not usable absorbs the key; without a cancel control Escape ends the dialog with 0, and
    // without an OK control Enter does nothing.
    for (const auto & control : m_controls) {
        if (control->m_desc.id != id) continue;
        if (control->IsUsable()) control->OnPress();
        return;
    }
    if (id == DIALOG_CANCEL) End();
}

// Handles Alt with a letter: presses the button with that mnemonic, or focuses the field after the label.
bool OsDialog::OnMnemonic(u32 key) {
    const char16_t letter = CharToLower(OsKeyToChar(key));
    for (u32 i = 0; letter && i < m_controls.size(); ++i) {
        // A field's text is the player's input, where "&" marks no mnemonic, so an empty label
        // replaces it. An index beyond the text means that there is no mnemonic.
        const LabelText label(m_controls[i]->m_desc.type == DIALOG_EDIT ? u"" : m_controls[i]->Text());
        if (!m_controls[i]->IsUsable() || label.mnemonicIndex >= label.text.Count()) continue;
        if (CharToLower(label.text[label.mnemonicIndex]) != letter) continue;
        // For a label this is just the starting point from which MoveFocus searches onwards to the
        // field behind it.
        SetFocus(i);
        if (m_controls[i]->IsButton())
            m_controls[i]->OnPress();
        else
            MoveFocus(FORWARD);
        return true;
    }
    return false;
}

void OsDialog::OnKey(u32 key) {
    CDialogControl * focus = m_focus == NONE ? nullptr : m_controls[m_focus].get();
    // The order decides who gets a key: mnemonics first, then the focused control, which returns
    // true to consume it, and finally the dialog. Tab bypasses the control, so the focus can leave
    // a field that accepts other keys.
    if (m_modifiers & DIALOG_ALT && OnMnemonic(key)) return;
    if (key != OS_KEY_TAB && focus && focus->OnKey(key, m_modifiers)) return;
    const bool isButton = focus && focus->IsButton();
    switch (key) {
    case OS_KEY_TAB: MoveFocus(m_modifiers & DIALOG_SHIFT ? BACKWARD : FORWARD); break;
    case OS_KEY_LEFT:
    case OS_KEY_UP:
        if (isButton) MoveFocus(BACKWARD, ONLY_BUTTONS);
        break;
    case OS_KEY_RIGHT:
    case OS_KEY_DOWN:
        if (isButton) MoveFocus(FORWARD, ONLY_BUTTONS);
        break;
    case OS_KEY_SPACE:
        if (isButton) focus->OnPress();
        break;
    case OS_KEY_ENTER:
    case OS_KEY_PAD_ENTER:
        // A focused push button takes Enter itself; otherwise it goes to the OK button. OnPaint
        // chooses the default button by the same rule.
        if (focus && focus->IsPushButton())
            focus->OnPress();
        else
            PressControl(DIALOG_OK);
        break;
    case OS_KEY_ESCAPE: PressControl(DIALOG_CANCEL); break;
    default: break;
    }
}

static u32 GetModifierFlag(u32 key) {
    switch (key) {
    case OS_KEY_SHIFT: return DIALOG_SHIFT;
    case OS_KEY_CTRL:
    case OS_KEY_RIGHT_CTRL: return DIALOG_CTRL;
    case OS_KEY_ALT: return DIALOG_ALT;
    default: return 0;
    }
}

// --- the mouse ---

u32 OsDialog::HitTest(Coord2i point) const {
    for (u32 i = 0; i < m_controls.size(); ++i)
        if (m_controls[i]->IsUsable() && RectContains(m_controls[i]->m_rect, point.x, point.y)) return i;
    return NONE;
}

// A composition belongs to the field in which it was typed, so it is inserted there before a click moves the focus.
void OsDialog::CommitComposition() {
    HostComposition composition;
    HostImeGetComposition(OsWindowGetHandle(this), &composition);
    if (!composition.length || m_focus == NONE) return;
    // The text has already been copied to `composition`, so it can be discarded here and inserted
    // through OnChar like typed characters.
    HostImeFinish(OsWindowGetHandle(this), HOST_IME_DISCARD_TEXT);
    for (u32 i = 0; i < composition.length; ++i) m_controls[m_focus]->OnChar(composition.text[i]);
}

void OsDialog::OnMouse(const OsInputEvent & event) {
    const Coord2i point = {event.x, event.y};
    m_hovered = HitTest(point);
    if (event.type == OS_INPUT_MOUSE_MOVE) {
        if (m_pressed != NONE) m_controls[m_pressed]->OnMouse(DialogMouse::DRAG, point, m_modifiers);
        return;
    }
    if (event.code) return;  // only the left button
    if (event.type == OS_INPUT_BUTTON_UP) {
        if (m_pressed == NONE) return;
        // Cleared before the call, so this control no longer counts as pressed while it runs
        // whatever the release triggers.
        m_controls[std::exchange(m_pressed, NONE)]->OnMouse(DialogMouse::UP, point, m_modifiers);
        return;
    }
    if (m_hovered == NONE || !m_controls[m_hovered]->CanTakeFocus()) return;
    CommitComposition();
    m_pressed = m_hovered;
    SetFocus(m_hovered);
    m_controls[m_pressed]->OnMouse(event.flag ? DialogMouse::DOUBLE_CLICK : DialogMouse::DOWN, point,
                                   m_modifiers);
}

// --- events and painting ---

void OsDialog::OnInput(const OsInputEvent & event) {
    constexpr i32 WHEEL_STEP = 120, WHEEL_LINES = 3;
    // The timer decides for itself below; otherwise the dialog would be repainted about 20 times
    // per second.
    m_isDirty |= event.type != OS_INPUT_TIMER;
    switch (event.type) {
    case OS_INPUT_KEY_DOWN:
        m_blinkStartMs = ExeTimeGetMs();
        m_modifiers |= GetModifierFlag(event.code);
        OnKey(event.code);
        break;
    case OS_INPUT_KEY_UP: m_modifiers &= ~GetModifierFlag(event.code); break;
    case OS_INPUT_CHAR:
        if (m_focus != NONE) m_controls[m_focus]->OnChar(static_cast<char16_t>(event.code));
        break;
    case OS_INPUT_BUTTON_DOWN:
    case OS_INPUT_BUTTON_UP:
    case OS_INPUT_MOUSE_MOVE: OnMouse(event); break;
    case OS_INPUT_WHEEL:
        // The wheel goes to the control under the pointer, not to the focused one. A value of 120
        // gives 3 lines, 60 gives 1, and -120 gives -3 through the signed cast.
        if (const u32 index = HitTest({event.x, event.y}); index != NONE)
            m_controls[index]->OnWheel(static_cast<i32>(event.code) * WHEEL_LINES / WHEEL_STEP);
        break;
    case OS_INPUT_MOUSE_LEAVE: m_hovered = NONE; break;
    case OS_INPUT_CAPTURE_LOST: m_pressed = NONE; break;
    // Key releases go to whichever window has the focus. After Alt+Tab, the Alt flag would
    // otherwise stay set.
    case OS_INPUT_FOCUS_LOST:
    case OS_INPUT_FOCUS_GAINED: m_modifiers = 0; break;
    case OS_INPUT_TIMER: {
        // After 600 ms, 600 / 530 = 1 is odd and the caret is hidden; after 1100 ms the quotient
        // is 2 and it is shown again.
        const bool isShown = (ExeTimeGetMs() - m_blinkStartMs) / BLINK_MS % 2 == 0;
        m_isDirty |= isShown != m_isCaretShown;
        m_isCaretShown = isShown;
        OnTick();
        break;
    }
    default: break;
    }
}

void OsDialog::OnIdle() {
    // The flag is cleared before painting, so a change made during the repaint survives until the
    // next idle call.
    if (!std::exchange(m_isDirty, false)) return;
    OsWindowRedraw(this);
    UpdateImeCaret();
}

// Tells the input method where the caret is, since it shows its candidates there.
void OsDialog::UpdateImeCaret() {
    const HostRect caret = m_focus == NONE ? HostRect{} : m_controls[m_focus]->GetCaretRect();
    if (caret == m_caret) return;
    m_caret = caret;
    HostImeSetCaret(OsWindowGetHandle(this), caret);
}

void OsDialog::OnPaint(u8 * pixels, u32 width) {
    const HostRect clientRect = {0, 0, ConvertUnitsToPixelsX(static_cast<i32>(m_size.x)),
                                 ConvertUnitsToPixelsY(static_cast<i32>(m_size.y))};
    // `width` may exceed the client width, as the window rounds it up to a multiple of 4. Rows are
    // addressed with `width`, but drawing is clipped to the unrounded size.
    const OsBitmap bitmap = {pixels, width, clientRect};
    HostComposition composition;
    HostImeGetComposition(OsWindowGetHandle(this), &composition);
    const bool isButtonFocused = m_focus != NONE && m_controls[m_focus]->IsPushButton();
    for (u32 i = 0; i < m_controls.size(); ++i) {
        CDialogControl & control = *m_controls[i];
        if (control.m_isHidden) continue;
        // A pressed control looks released while the pointer is dragged off it, although it still
        // receives the mouse events.
        control.Paint(bitmap, {.isFocused = m_focus == i,
                               .isHovered = m_hovered == i,
                               .isPressed = m_pressed == i && m_hovered == i,
                               .isAltHeld = (m_modifiers & DIALOG_ALT) != 0,
                               .isCaretShown = m_isCaretShown,
                               .isDefault = control.m_desc.id == DIALOG_OK && !isButtonFocused,
                               .composition = &composition});
    }
}

// --- message boxes ---

namespace {

class CMessageBox final : public OsDialog {
public:
    CMessageBox(const char * title, const char * text, const char * yes, const char * no, const char * url)
        : m_url(url) {
        constexpr i16 LINE_HEIGHT = 8, LINK_HEIGHT = 10, BUTTON_HEIGHT = 14;
        constexpr u32 TEXT_ID = 100;

        TArray<char16_t> wideText = StrAnsiToWide(text);
        const u32 length = wideText.Count() - 1;
        const i16 width = url ? WIDTH_WITH_LINK : WIDTH;
        const i16 innerWidth = static_cast<i16>(width - 2 * MARGIN);
        i32 lines = 0;
        // Each pass consumes one line and the characters that end it: "ab\ncd" gives 2 lines.
        // Where a line starts with a break, 0 characters fit, but the second call skips 1, so the
        // loop still advances.
        for (u32 lineStart = 0; lineStart < length; ++lines) {
            lineStart += OsTextCountFitting(style::FONT, &wideText[lineStart], length - lineStart,
                                            ConvertUnitsToPixelsX(innerWidth));
            lineStart += OsTextCountBreakChars(&wideText[lineStart], length - lineStart);
        }
        const i16 textHeight = static_cast<i16>(lines * LINE_HEIGHT);
        // There is one margin above the text and one below. Three lines give textHeight = 24 and
        // linkY = 44. Without a link the buttons are at 44 and the box is 68 units high; with one,
        // 64 and 88.
        const i16 linkY = static_cast<i16>(textHeight + 2 * MARGIN);
        const i16 buttonY = static_cast<i16>(url ? linkY + LINK_HEIGHT + MARGIN : linkY);
        const i16 yesWidth = GetButtonWidth(yes), noWidth = GetButtonWidth(no ? no : "");
        const i16 noX = static_cast<i16>(width - MARGIN - noWidth);
        const i16 yesX = static_cast<i16>(no ? noX - GAP - yesWidth : width - MARGIN - yesWidth);
        const u8 noFlags = no ? 0 : DIALOG_HIDDEN, linkFlags = url ? 0 : DIALOG_HIDDEN;
        const u16 noId = no ? DIALOG_CANCEL : UNUSED_ID;
        const DialogControl controls[] = {
            {TEXT_ID, DIALOG_LABEL, 0, MARGIN, MARGIN, innerWidth, textHeight},
            {DIALOG_OK, DIALOG_BUTTON, 0, yesX, buttonY, yesWidth, BUTTON_HEIGHT},
            {noId, DIALOG_BUTTON, noFlags, noX, buttonY, noWidth, BUTTON_HEIGHT},
            {LINK_ID, DIALOG_LINK, linkFlags, MARGIN, linkY, innerWidth, LINK_HEIGHT},
        };
        const u32 height = static_cast<u32>(buttonY + BUTTON_HEIGHT + MARGIN);
        Create(title, {static_cast<u32>(width), height}, controls, ArrayLength(controls));
        SetText(TEXT_ID, EscapeAmpersands(wideText.Data()).Data());
        SetText(DIALOG_OK, yes);
        if (no) SetText(DIALOG_CANCEL, no);
        if (url) SetText(LINK_ID, EscapeAmpersands(StrAnsiToWide(url).Data()).Data());
    }
    void OnCommand(u32 id) override {
        // The link leaves the box open. Closing the window gives 0, the same result as the second
        // button.
        if (id == LINK_ID)
            UrlOpenString(m_url);
        else
            End(id == DIALOG_OK);
    }

private:
    static constexpr i16 WIDTH = 250, WIDTH_WITH_LINK = 340, MARGIN = 10, GAP = 5;
    // Replaces DIALOG_CANCEL when there is no such button: a hidden one would swallow Escape.
    static constexpr u32 LINK_ID = 101, UNUSED_ID = 102;

    static TArray<char16_t> EscapeAmpersands(const char16_t * text) {  // the text has no mnemonics
        TArray<char16_t> escaped;
        for (; *text; ++text) {
            if (*text == '&') escaped.Add('&');
            escaped.Add(*text);
        }
        escaped.Add(0);
        return escaped;
    }

    static i16 GetButtonWidth(const char * text) {
        constexpr i32 MIN_WIDTH = 50, MAX_WIDTH = (WIDTH - 2 * MARGIN - GAP) / 2, PADDING = 8;
        const i32 neededWidth = static_cast<i32>(LabelText(StrAnsiToWide(text).Data()).Width());
        // If a unit is 1.75 pixels, a text of 91 pixels needs 52 units, and the padding of 8 makes
        // the button 60 wide.
        i32 width = MIN_WIDTH;
        while (width < MAX_WIDTH && ConvertUnitsToPixelsX(width - PADDING) < neededWidth) ++width;
        return static_cast<i16>(width);
    }

    // Not copied, so the string must outlive the box. OsConfirmBox constructs and runs it within
    // one expression.
    const char * const m_url;
};

}  // namespace

void OsMessageBox(const char * title, const char * text) { OsConfirmBox(title, text, "OK", nullptr); }

bool OsConfirmBox(const char * title, const char * text, const char * yes, const char * no,
                  const char * url) {
    if (HostScreenExists()) return CMessageBox(title, text, yes, no, url).Run();
    HostProcessWriteError(text);
    if (url) HostProcessWriteError(url);
    return true;
}
