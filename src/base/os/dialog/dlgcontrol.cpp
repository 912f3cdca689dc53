/*
 * Draws and operates labels, buttons, links and check boxes, and provides the label text and
 * scroll bar that controls share. Mouse clicks on buttons and check boxes end in OnPress, which
 * tells the dialog through NotifyDialog. Painting parses the control's text anew with LabelText,
 * so a changed text leaves no stale layout behind. ScrollBar stores lines, not pixels: its track
 * and thumb are computed from the field's rectangle when needed.
 */
#include "base/os/dialog/dlgcontrol.h"
#include "base/rtl/str.h"

void CDialogControl::SetText(const char16_t * text) {
    // The array is emptied before the copy, so the source must not point into m_text. The
    // terminator is stored as well, which keeps the count at 1 or more.
    m_text.Clear();
    m_text.AddArray(text, StrLen(text) + 1);
}

// --- shared by several controls ---

LabelText::LabelText(const char16_t * source) {
    for (; *source; ++source) {
        // "Save && E&xit" becomes "Save & Exit" with mnemonicIndex 8, the place where 'x' is about
        // to be added. If several letters are marked, the last one wins. A single '&' at the very
        // end stays as text.
        if (*source == '&' && source[1]) {
            ++source;
            if (*source != '&') mnemonicIndex = text.Count();
        }
        // No terminator is added, so Count() is the number of visible characters.
        text.Add(*source);
    }
}

u32 LabelText::Width(const HostFont & font) const {
    return HostFontGetWidth(font, text.Data(), text.Count());
}

void LabelText::Draw(const OsBitmap & bitmap, i32 x, i32 top, u32 color, bool isMnemonicUnderlined,
                     const HostFont & font) const {
    OsDrawText(bitmap, font, x, top, text.Data(), text.Count(), color);
    // The value ~0 for "none" is also caught by the comparison with the count.
    if (!isMnemonicUnderlined || mnemonicIndex >= text.Count()) return;
    // The width of the text before the mnemonic gives the left end of the underline.
    const i32 left = x + static_cast<i32>(HostFontGetWidth(font, text.Data(), mnemonicIndex));
    const i32 right = left + static_cast<i32>(HostFontGetWidth(font, &text[mnemonicIndex], 1));
    const i32 underlineY = top + HostFontGetLineMetrics(font).ascent + 1;
    OsDrawFill(bitmap, {left, underlineY, right, underlineY + 1}, color);
}

void DrawField(const OsBitmap & bitmap, const HostRect & rect, bool isFocused, bool isEnabled) {
    OsDrawRoundedRect(bitmap, rect, isEnabled ? style::FIELD : style::FIELD_DISABLED,
                      isFocused ? style::ACCENT : style::FRAME);
}

void ScrollBar::ScrollTo(i64 line) {
    // With 10 lines of which 4 are visible, the last possible first line is 6. Callers may pass
    // negative or too large lines; both are clamped.
    const i64 lastFirstLine = IsNeeded() ? i64{lineCount} - visibleLines : 0;
    firstLine = static_cast<u32>(std::clamp(line, i64{0}, lastFirstLine));
}

void ScrollBar::ScrollIntoView(u32 line) {
    if (line < firstLine) ScrollTo(line);
    if (line >= firstLine + visibleLines) ScrollTo(i64{line} - visibleLines + 1);
}

static constexpr i32 SCROLL_BAR_MARGIN = 2;

static HostRect GetTrack(const HostRect & field) {
    // The margin is left out on the left side, so the track is 12 - 2 = 10 wide and the thumb in
    // it 6.
    return {field.right - ScrollBar::WIDTH, field.top + SCROLL_BAR_MARGIN, field.right - SCROLL_BAR_MARGIN,
            field.bottom - SCROLL_BAR_MARGIN};
}

// Call it only if IsNeeded: otherwise the divisors can be zero. With a track of 100, 20 of 80
// lines visible and firstLine 30, the thumb is 100 * 20 / 80 = 25 high and starts 75 * 30 / 60 =
// 37 below the top of the track. Very long texts still get a thumb of 16, unless the track itself
// is smaller.
HostRect ScrollBar::GetThumb(const HostRect & field) const {
    constexpr i64 MIN_THUMB_HEIGHT = 16;
    const HostRect track = GetTrack(field);
    const i64 trackHeight = track.Height();
    const i64 thumbHeight =
        std::min(trackHeight, std::max(MIN_THUMB_HEIGHT, trackHeight * visibleLines / lineCount));
    const i32 y =
        track.top + static_cast<i32>((trackHeight - thumbHeight) * firstLine / (lineCount - visibleLines));
    return {track.left + SCROLL_BAR_MARGIN, y, track.right - SCROLL_BAR_MARGIN,
            y + static_cast<i32>(thumbHeight)};
}

void ScrollBar::Paint(const OsBitmap & bitmap, const HostRect & field) const {
    if (!IsNeeded()) return;
    constexpr u32 TRACK_COLOR = 0xF4F4F4, THUMB_COLOR = 0xBEBEBE, DRAGGED_COLOR = 0x8A8A8A;
    OsDrawFill(bitmap, GetTrack(field), TRACK_COLOR);
    const HostRect thumb = GetThumb(field);
    OsDrawRoundedRect(bitmap, thumb, isDragged ? DRAGGED_COLOR : THUMB_COLOR,
                      isDragged ? DRAGGED_COLOR : THUMB_COLOR);
}

bool ScrollBar::OnMouse(DialogMouse action, Coord2i point, const HostRect & field) {
    // During a drag the pointer's position is not tested, so the thumb follows even when the
    // pointer leaves the bar.
    if (isDragged) {
        const HostRect track = GetTrack(field), thumb = GetThumb(field);
        // At least 1, because a thumb that fills the track would cause a division by zero below.
        const i64 trackSpace = std::max(1, track.Height() - thumb.Height());
        ScrollTo((i64{point.y} - m_grabOffset - track.top) * (lineCount - visibleLines) / trackSpace);
        // An event other than DRAG ends the drag, after its position has been applied.
        isDragged = action == DialogMouse::DRAG;
        return true;
    }
    // A drag that began in the text is not taken over here when it reaches the bar, so the field
    // can go on selecting.
    if (!IsNeeded() || point.x < GetTrack(field).left || action == DialogMouse::DRAG ||
        action == DialogMouse::UP)
        return false;
    const HostRect thumb = GetThumb(field);
    if (point.y < thumb.top)
        ScrollTo(i64{firstLine} - visibleLines);
    else if (point.y >= thumb.bottom)
        ScrollTo(i64{firstLine} + visibleLines);
    else
        isDragged = true;
    // Remembers where the thumb was grabbed, so that it does not jump to the pointer when the drag
    // starts.
    m_grabOffset = point.y - thumb.top;
    return true;
}

// --- label, button, check box ---

namespace {

class CLabel final : public CDialogControl {
public:
    using CDialogControl::CDialogControl;
    bool CanTakeFocus() const override { return false; }
    void Paint(const OsBitmap & bitmap, const State & state) override {
        const LabelText label(Text());
        const u32 chars = label.text.Count();
        const u32 color = m_isEnabled ? style::TEXT : style::TEXT_DISABLED;
        // A label with a mnemonic is drawn as a single line; only labels without one are wrapped.
        if (label.mnemonicIndex < chars) {
            label.Draw(bitmap, m_rect.left, m_rect.top, color, state.isAltHeld);
            return;
        }
        i32 y = m_rect.top;
        for (u32 lineStart = 0; lineStart < chars; y += style::LINE_HEIGHT) {
            const char16_t * line = label.text.Data() + lineStart;
            const u32 fitCount = OsTextCountFitting(style::FONT, line, chars - lineStart, m_rect.Width());
            OsDrawText(bitmap, style::FONT, m_rect.left, y, line, fitCount, color);
            // The break characters are skipped without being drawn, so the next line does not
            // start with them. The loop relies on the two counts together being above zero while
            // text remains.
            lineStart += fitCount + OsTextCountBreakChars(line + fitCount, chars - lineStart - fitCount);
        }
    }
};

class CButton : public CDialogControl {
public:
    using CDialogControl::CDialogControl;
    void OnPress() override { NotifyDialog(DialogReport::PRESSED); }
    void OnMouse(DialogMouse action, Coord2i point, u32) override {
        // Acts on release, and only inside the button, so the user can still change their mind by
        // moving the pointer away.
        if (action == DialogMouse::UP && RectContains(m_rect, point.x, point.y)) OnPress();
    }
    void Paint(const OsBitmap & bitmap, const State & state) override {
        const bool isHighlighted = state.isFocused || state.isDefault;
        // Pressed is tested first because a pressed button is usually hovered, too.
        const u32 fill = state.isPressed   ? style::ACCENT_LIGHT
                         : state.isHovered ? style::ACCENT_PALE
                                           : style::FIELD;
        OsDrawRoundedRect(bitmap, m_rect, m_isEnabled ? fill : style::FIELD_DISABLED,
                          m_isEnabled && isHighlighted ? style::ACCENT : style::FRAME);
        if (state.isFocused) OsDrawOutline(bitmap, RectInset(m_rect, 1), style::ACCENT);
        // Labels that are too wide, as in some languages, use a smaller font.
        constexpr i32 MARGIN = 3;
        constexpr u32 MIN_FONT_SIZE = 8;
        const LabelText label(Text());
        HostFont font = style::FONT;
        // A button 70 wide leaves 64 for the text. At size 8 the loop stops even if the text is
        // still too wide; it then stays centred and overlaps the margins.
        while (font.size > MIN_FONT_SIZE && static_cast<i32>(label.Width(font)) > m_rect.Width() - 2 * MARGIN)
            --font.size;
        const i32 x = m_rect.left + (m_rect.Width() - static_cast<i32>(label.Width(font))) / 2;
        const i32 y = m_rect.top + (m_rect.Height() - HostFontGetLineMetrics(font).height) / 2;
        label.Draw(bitmap, x, y, m_isEnabled ? style::TEXT : style::TEXT_DISABLED, state.isAltHeld, font);
    }
};

class CLink final : public CButton {
public:
    using CButton::CButton;
    void Paint(const OsBitmap & bitmap, const State & state) override {
        const LabelText label(Text());
        const i32 underlineY = m_rect.top + style::LINE_HEIGHT;
        const i32 right = m_rect.left + static_cast<i32>(label.Width());
        // Leaves out the mnemonic's own underline, as the whole text is underlined below.
        label.Draw(bitmap, m_rect.left, m_rect.top, style::ACCENT);
        OsDrawFill(bitmap, {m_rect.left, underlineY, right, underlineY + (state.isFocused ? 2 : 1)},
                   state.isFocused || state.isHovered ? style::ACCENT : style::SELECTION);
    }
};

class CCheck final : public CDialogControl {
public:
    using CDialogControl::CDialogControl;
    void OnPress() override {
        // Changes the state before notifying, so the dialog already reads the new one.
        m_isChecked = !m_isChecked;
        NotifyDialog(DialogReport::PRESSED);
    }
    void OnMouse(DialogMouse action, Coord2i point, u32) override {
        if (action == DialogMouse::UP && RectContains(m_rect, point.x, point.y)) OnPress();
    }
    void Paint(const OsBitmap & bitmap, const State & state) override {
        constexpr i32 BOX_SIZE = 15, GAP = 6;
        constexpr u32 CHECK_MARK_FONT_SIZE = 13;
        const i32 top = m_rect.top + (m_rect.Height() - BOX_SIZE) / 2;
        const HostRect box = {m_rect.left, top, m_rect.left + BOX_SIZE, top + BOX_SIZE};
        const u32 accent = m_isEnabled ? style::ACCENT : style::TEXT_DISABLED;
        const u32 empty = state.isHovered && m_isEnabled ? style::ACCENT_PALE : style::FIELD;
        // A checked box is filled with the accent colour, and the mark is drawn on it in the
        // colour of an empty field.
        OsDrawRoundedRect(bitmap, box, m_isChecked ? accent : empty,
                          m_isChecked || state.isFocused ? accent : style::FRAME);
        if (m_isChecked)
            OsDrawText(bitmap, {HOST_FONT_SANS, CHECK_MARK_FONT_SIZE}, box.left + 2, top, u"\u2713", 1,
                       style::FIELD);
        const LabelText label(Text());
        const i32 x = box.right + GAP, y = m_rect.top + (m_rect.Height() - style::LINE_HEIGHT) / 2;
        label.Draw(bitmap, x, y, m_isEnabled ? style::TEXT : style::TEXT_DISABLED, state.isAltHeld);
        // A checked box has the same frame with and without the focus, so the line under the label
        // is what shows it.
        if (!state.isFocused) return;
        const i32 underlineY = y + style::LINE_HEIGHT;
        OsDrawFill(bitmap, {x, underlineY, x + static_cast<i32>(label.Width()), underlineY + 1},
                   style::ACCENT);
    }
};

}  // namespace

std::unique_ptr<CDialogControl> DialogCreateSimple(OsDialog * dialog, const DialogControl & desc,
                                                   const HostRect & rect) {
    if (desc.type == DIALOG_BUTTON) return std::make_unique<CButton>(dialog, desc, rect);
    if (desc.type == DIALOG_LINK) return std::make_unique<CLink>(dialog, desc, rect);
    if (desc.type == DIALOG_CHECK) return std::make_unique<CCheck>(dialog, desc, rect);
    // Also reached by types not named above, so edit and tree controls must be created by their
    // own functions.
    return std::make_unique<CLabel>(dialog, desc, rect);
}
