// dlgcontrol.h - what the controls of a native dialog have in common. osdialog.cpp alone uses it.
//
// A control draws itself, and does what keys and mouse say while it has the focus. It knows its dialog only by
// the three things it may report.
#pragma once
#include "base/os/dialog/osdialog.h"
#include "base/os/dialog/osdraw.h"
#include "base/rtl/array.h"

namespace look {  // one place for how all native windows look
constexpr HostFont FONT = {HOST_FONT_SANS, 12};
constexpr HostFont FIXED_FONT = {HOST_FONT_MONO, 12};
constexpr u32 TEXT = 0x1B1B1B;
constexpr u32 TEXT_DISABLED = 0x9A9A9A;
constexpr u32 FIELD = 0xFFFFFF;
constexpr u32 FIELD_DISABLED = 0xF7F7F7;
constexpr u32 FRAME = 0xB4B4B4;
constexpr u32 ACCENT = 0x2A66B0;
constexpr u32 ACCENT_LIGHT = 0xDCE8F6;
constexpr u32 ACCENT_PALE = 0xEEF4FB;
constexpr u32 SELECTION = 0xB5D3F3;
constexpr i32 LINE = 15;   // height of a line of text
constexpr i32 MARGIN = 4;  // between a field's frame and its text
}  // namespace look

enum DialogModifier : u32 {
    DIALOG_SHIFT = 1,
    DIALOG_CTRL = 2,
    DIALOG_ALT = 4,
};

enum class DialogMouse {
    DOWN,
    DOUBLE,
    DRAG,  // while the button is down
    UP,
};

enum class DialogReport {
    PRESSED,
    EXPANDED,  // value: the item
    SELECTED,  // value: the item
};

class CDialogControl {
public:
    CDialogControl(OsDialog * dialog, const DialogControl & desc, const HostRect & rect)
        : m_dialog(dialog), m_desc(desc), m_rect(rect), m_isHidden(desc.flags & DIALOG_HIDDEN) {
        SetText(u"");
    }
    virtual ~CDialogControl() = default;
    CDialogControl(const CDialogControl &) = delete;

    struct State {  // what the dialog knows of the control while it paints
        bool isFocused;
        bool isHovered;
        bool isPressed;
        bool isAltHeld;  // the letters for Alt are underlined
        bool isCaretShown;
        bool isDefault;  // Enter presses it
        const HostComposition * composition;
    };
    virtual void Paint(const OsBitmap & picture, const State & state) = 0;
    virtual bool TakesFocus() const { return true; }
    virtual bool OnKey(u32 /*key*/, u32 /*modifiers*/) { return false; }  // false: it is the dialog's
    virtual void OnChar(char16_t) {}
    virtual void OnMouse(DialogMouse, Coord2i, u32 /*modifiers*/) {}
    virtual void OnWheel(i32 /*lines*/) {}
    virtual void OnPress() {}   // by its letter, or with Space or Enter
    virtual void OnTabbed() {}  // has got the focus by a key
    virtual HostRect GetCaret() const { return {}; }
    virtual void SetText(const char16_t * text);

    const char16_t * Text() const { return m_text.Data(); }
    bool IsUsable() const { return !m_isHidden && m_isEnabled; }
    bool IsButton() const { return IsPushed() || m_desc.type == DIALOG_CHECK; }
    bool IsPushed() const { return m_desc.type == DIALOG_BUTTON || m_desc.type == DIALOG_LINK; }

protected:
    void Report(DialogReport report, void * value = nullptr);

public:
    OsDialog * m_dialog;
    DialogControl m_desc;
    HostRect m_rect;
    TArray<char16_t> m_text;  // with its terminator
    bool m_isHidden;
    bool m_isEnabled = true;
    bool m_isChecked = false;
};

// "&" marks the letter behind it, "&&" is a "&".
struct LabelText {
    TArray<char16_t> text;
    u32 letter = ~0u;  // index of the marked one
    explicit LabelText(const char16_t * marked);
    void Draw(const OsBitmap & picture, i32 x, i32 top, u32 color, bool underlined,
              const HostFont & font = look::FONT) const;
    u32 Width(const HostFont & font = look::FONT) const;
};

// The bar at the right of a field with more lines than it shows.
struct ScrollBar {
    static constexpr i32 WIDTH = 12;

    u32 top = 0;  // the first line that is shown
    u32 page = 1;
    u32 total = 0;
    bool isHeld = false;

    bool IsNeeded() const { return total > page; }
    void ScrollTo(i64 line);
    void Show(u32 line);  // as little as is needed
    void Paint(const OsBitmap & picture, const HostRect & field) const;
    bool OnMouse(DialogMouse action, Coord2i at, const HostRect & field);  // true: it was for the bar

private:
    HostRect GetThumb(const HostRect & field) const;
    i32 m_grip = 0;  // where the pointer holds the thumb
};

void DrawField(const OsBitmap & picture, const HostRect & rect, bool isEnabled, bool isFocused);

std::unique_ptr<CDialogControl> DialogCreateEdit(OsDialog * dialog, const DialogControl & desc,
                                                 const HostRect & rect);
std::unique_ptr<CDialogControl> DialogCreateTree(OsDialog * dialog, const DialogControl & desc,
                                                 const HostRect & rect);
std::unique_ptr<CDialogControl> DialogCreateSimple(OsDialog * dialog, const DialogControl & desc,
                                                   const HostRect & rect);  // label, button, check box

void DialogEditSetMaxChars(CDialogControl * edit, u32 chars);
DialogTreeItem * DialogTreeAdd(CDialogControl * tree, DialogTreeItem * parent, const char16_t * text,
                               uptr value, bool hasChildren);
void DialogTreeExpand(CDialogControl * tree, DialogTreeItem * item);
void DialogTreeSelect(CDialogControl * tree, DialogTreeItem * item);
uptr DialogTreeGetValue(const DialogTreeItem * item);
