#include "base/os/dialog/dlgcontrol.h"
#include "base/rtl/str.h"

void CDialogControl::SetText(const char16_t * text) {
    m_text.Clear();
    m_text.AddArray(text, StrLen(text) + 1);
}

// --- what they share ---

LabelText::LabelText(const char16_t * marked) {
    for (; *marked; ++marked) {
        if (*marked == '&' && marked[1]) {
            ++marked;
            if (*marked != '&') letter = text.Count();
        }
        text.Add(*marked);
    }
}

u32 LabelText::Width(const HostFont & font) const {
    return HostFontGetWidth(font, text.Data(), text.Count());
}

void LabelText::Draw(const OsBitmap & picture, i32 x, i32 top, u32 color, bool underlined,
                     const HostFont & font) const {
    OsDrawText(picture, font, x, top, text.Data(), text.Count(), color);
    if (!underlined || letter >= text.Count()) return;
    const i32 left = x + static_cast<i32>(HostFontGetWidth(font, text.Data(), letter));
    const i32 right = left + static_cast<i32>(HostFontGetWidth(font, &text[letter], 1));
    const i32 under = top + HostFontGetLine(font).ascent + 1;
    OsDrawFill(picture, {left, under, right, under + 1}, color);
}

void DrawField(const OsBitmap & picture, const HostRect & rect, bool isEnabled, bool isFocused) {
    OsDrawRound(picture, rect, isEnabled ? look::FIELD : look::FIELD_DISABLED,
                isFocused ? look::ACCENT : look::FRAME);
}

void ScrollBar::ScrollTo(i64 line) {
    const i64 last = IsNeeded() ? i64{total} - page : 0;
    top = static_cast<u32>(std::clamp(line, i64{0}, last));
}

void ScrollBar::Show(u32 line) {
    if (line < top) ScrollTo(line);
    if (line >= top + page) ScrollTo(i64{line} - page + 1);
}

static HostRect TrackOf(const HostRect & field) {
    return {field.right - ScrollBar::WIDTH, field.top + 2, field.right - 2, field.bottom - 2};
}

HostRect ScrollBar::GetThumb(const HostRect & field) const {
    constexpr i64 SMALLEST = 16;
    const HostRect track = TrackOf(field);
    const i64 height = track.Height();
    const i64 size = std::min(height, std::max(SMALLEST, height * page / total));
    const i32 y = track.top + static_cast<i32>((height - size) * top / (total - page));
    return {track.left + 2, y, track.right - 2, y + static_cast<i32>(size)};
}

void ScrollBar::Paint(const OsBitmap & picture, const HostRect & field) const {
    if (!IsNeeded()) return;
    OsDrawFill(picture, TrackOf(field), 0xF4F4F4);
    const HostRect thumb = GetThumb(field);
    OsDrawRound(picture, thumb, isHeld ? 0x8A8A8A : 0xBEBEBE, isHeld ? 0x8A8A8A : 0xBEBEBE);
}

bool ScrollBar::OnMouse(DialogMouse action, Coord2i at, const HostRect & field) {
    if (isHeld) {
        const HostRect track = TrackOf(field), thumb = GetThumb(field);
        const i64 room = std::max(1, track.Height() - thumb.Height());
        ScrollTo((i64{at.y} - m_grip - track.top) * (total - page) / room);
        isHeld = action == DialogMouse::DRAG;
        return true;
    }
    if (!IsNeeded() || at.x < TrackOf(field).left || action == DialogMouse::DRAG || action == DialogMouse::UP)
        return false;
    const HostRect thumb = GetThumb(field);
    if (at.y < thumb.top)
        ScrollTo(i64{top} - page);
    else if (at.y >= thumb.bottom)
        ScrollTo(i64{top} + page);
    else
        isHeld = true;
    m_grip = at.y - thumb.top;
    return true;
}

// --- label, button, check box ---

namespace {

class CLabel final : public CDialogControl {
public:
    using CDialogControl::CDialogControl;
    bool TakesFocus() const override { return false; }
    void Paint(const OsBitmap & picture, const State & state) override {
        const LabelText label(Text());
        const u32 chars = label.text.Count();
        const u32 color = m_isEnabled ? look::TEXT : look::TEXT_DISABLED;
        if (label.letter < chars) {
            label.Draw(picture, m_rect.left, m_rect.top, color, state.isAltHeld);
            return;
        }
        i32 y = m_rect.top;
        for (u32 at = 0; at < chars; y += look::LINE) {
            const char16_t * line = label.text.Data() + at;
            const u32 fits = OsTextFit(look::FONT, line, chars - at, m_rect.Width());
            OsDrawText(picture, look::FONT, m_rect.left, y, line, fits, color);
            at += fits + OsTextSkipBreak(line + fits, chars - at - fits);
        }
    }
};

class CButton : public CDialogControl {
public:
    using CDialogControl::CDialogControl;
    void OnPress() override { Report(DialogReport::PRESSED); }
    void OnMouse(DialogMouse action, Coord2i at, u32) override {
        if (action == DialogMouse::UP && RectContains(m_rect, at.x, at.y)) OnPress();
    }
    void Paint(const OsBitmap & picture, const State & state) override {
        const bool isMarked = state.isFocused || state.isDefault;
        const u32 fill = state.isPressed   ? look::ACCENT_LIGHT
                         : state.isHovered ? look::ACCENT_PALE
                                           : look::FIELD;
        OsDrawRound(picture, m_rect, m_isEnabled ? fill : look::FIELD_DISABLED,
                    m_isEnabled && isMarked ? look::ACCENT : look::FRAME);
        if (state.isFocused) OsDrawFrame(picture, RectInset(m_rect, 1), look::ACCENT);
        // Some languages need more room than there is.
        constexpr i32 MARGIN = 3;
        constexpr u32 SMALLEST = 8;
        const LabelText label(Text());
        HostFont font = look::FONT;
        while (font.size > SMALLEST && static_cast<i32>(label.Width(font)) > m_rect.Width() - 2 * MARGIN)
            --font.size;
        const i32 x = m_rect.left + (m_rect.Width() - static_cast<i32>(label.Width(font))) / 2;
        const i32 y = m_rect.top + (m_rect.Height() - HostFontGetLine(font).height) / 2;
        label.Draw(picture, x, y, m_isEnabled ? look::TEXT : look::TEXT_DISABLED, state.isAltHeld, font);
    }
};

class CLink final : public CButton {
public:
    using CButton::CButton;
    void Paint(const OsBitmap & picture, const State & state) override {
        const LabelText label(Text());
        const i32 under = m_rect.top + look::LINE;
        const i32 right = m_rect.left + static_cast<i32>(label.Width());
        label.Draw(picture, m_rect.left, m_rect.top, look::ACCENT, false);
        OsDrawFill(picture, {m_rect.left, under, right, under + (state.isFocused ? 2 : 1)},
                   state.isFocused || state.isHovered ? look::ACCENT : look::SELECTION);
    }
};

class CCheck final : public CDialogControl {
public:
    using CDialogControl::CDialogControl;
    void OnPress() override {
        m_isChecked = !m_isChecked;
        Report(DialogReport::PRESSED);
    }
    void OnMouse(DialogMouse action, Coord2i at, u32) override {
        if (action == DialogMouse::UP && RectContains(m_rect, at.x, at.y)) OnPress();
    }
    void Paint(const OsBitmap & picture, const State & state) override {
        constexpr i32 BOX = 15, GAP = 6;
        const i32 top = m_rect.top + (m_rect.Height() - BOX) / 2;
        const HostRect box = {m_rect.left, top, m_rect.left + BOX, top + BOX};
        const u32 accent = m_isEnabled ? look::ACCENT : look::TEXT_DISABLED;
        const u32 empty = state.isHovered && m_isEnabled ? look::ACCENT_PALE : look::FIELD;
        OsDrawRound(picture, box, m_isChecked ? accent : empty,
                    m_isChecked || state.isFocused ? accent : look::FRAME);
        if (m_isChecked)
            OsDrawText(picture, {HOST_FONT_SANS, 13}, box.left + 2, top, u"\u2713", 1, look::FIELD);
        const LabelText label(Text());
        const i32 x = box.right + GAP, y = m_rect.top + (m_rect.Height() - look::LINE) / 2;
        label.Draw(picture, x, y, m_isEnabled ? look::TEXT : look::TEXT_DISABLED, state.isAltHeld);
        if (!state.isFocused) return;
        const i32 under = y + look::LINE;
        OsDrawFill(picture, {x, under, x + static_cast<i32>(label.Width()), under + 1}, look::ACCENT);
    }
};

}  // namespace

std::unique_ptr<CDialogControl> DialogCreateSimple(OsDialog * dialog, const DialogControl & desc,
                                                   const HostRect & rect) {
    if (desc.type == DIALOG_BUTTON) return std::make_unique<CButton>(dialog, desc, rect);
    if (desc.type == DIALOG_LINK) return std::make_unique<CLink>(dialog, desc, rect);
    if (desc.type == DIALOG_CHECK) return std::make_unique<CCheck>(dialog, desc, rect);
    return std::make_unique<CLabel>(dialog, desc, rect);
}
