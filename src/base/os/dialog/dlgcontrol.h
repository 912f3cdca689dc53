// dlgcontrol.h - the base class of controls in native dialogs, and what they share. Only used by osdialog.cpp and the
// controls.
//
// A control draws itself, and handles keys and mouse while it has the focus. It notifies its dialog only through
// DialogReport.
#pragma once
#include "base/os/dialog/osdialog.h"
#include "base/os/dialog/osdraw.h"
#include "base/rtl/array.h"

namespace style {  // colours and sizes of all native windows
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
constexpr i32 LINE_HEIGHT = 15;
constexpr i32 MARGIN = 4;  // between the frame of a field and its text
}  // namespace style

enum DialogModifier : u32 {
    DIALOG_SHIFT = 1,
    DIALOG_CTRL = 2,
    DIALOG_ALT = 4,
};

enum class DialogMouse {
    DOWN,
    DOUBLE_CLICK,
    DRAG,  // the mouse was moved while the button is pressed
    UP,
};

enum class DialogReport {
    PRESSED,
    EXPANDED,  // value: the tree item
    SELECTED,  // value: the tree item
};

class CDialogControl {
public:
    CDialogControl(OsDialog * dialog, const DialogControl & desc, const HostRect & rect)
        : m_dialog(dialog), m_desc(desc), m_rect(rect), m_isHidden(desc.flags & DIALOG_HIDDEN) {
        SetText(u"");
    }
    virtual ~CDialogControl() = default;
    CDialogControl(const CDialogControl &) = delete;

    struct State {  // the control's state, as passed by the dialog for painting
        bool isFocused;
        bool isHovered;
        bool isPressed;
        bool isAltHeld;  // mnemonics are underlined
        bool isCaretShown;
        bool isDefault;  // activated by Enter
        const HostComposition * composition;
    };
    virtual void Paint(const OsBitmap & bitmap, const State & state) = 0;
    virtual bool CanTakeFocus() const { return true; }
    virtual bool OnKey(u32 /*key*/, u32 /*modifiers*/) { return false; }  // false: the dialog handles the key
    virtual void OnChar(char16_t) {}
    virtual void OnMouse(DialogMouse, Coord2i, u32 /*modifiers*/) {}
    virtual void OnWheel(i32 /*lines*/) {}
    virtual void OnPress() {}          // activated by its mnemonic, Space or Enter
    virtual void OnKeyboardFocus() {}  // the control has received the focus through the keyboard
    virtual HostRect GetCaretRect() const { return {}; }
    virtual void SetText(const char16_t * text);

    const char16_t * Text() const { return m_text.Data(); }
    bool IsUsable() const { return !m_isHidden && m_isEnabled; }
    bool IsButton() const { return IsPushButton() || m_desc.type == DIALOG_CHECK; }
    bool IsPushButton() const { return m_desc.type == DIALOG_BUTTON || m_desc.type == DIALOG_LINK; }

protected:
    void NotifyDialog(DialogReport report, void * value = nullptr);

public:
    OsDialog * m_dialog;
    DialogControl m_desc;
    HostRect m_rect;
    TArray<char16_t> m_text;  // including the terminator
    bool m_isHidden;
    bool m_isEnabled = true;
    bool m_isChecked = false;
};

// The text of a label with its mnemonic: "&" precedes the mnemonic letter, and "&&" stands for "&".
struct LabelText {
    TArray<char16_t> text;
    u32 mnemonicIndex = ~0u;  // ~0: none
    explicit LabelText(const char16_t * source);
    void Draw(const OsBitmap & bitmap, i32 x, i32 top, u32 color, bool isMnemonicUnderlined = false,
              const HostFont & font = style::FONT) const;
    u32 Width(const HostFont & font = style::FONT) const;
};

// The vertical scroll bar of a multi-line field.
struct ScrollBar {
    static constexpr i32 WIDTH = 12;

    u32 firstLine = 0;  // index of the first visible line
    u32 visibleLines = 1;
    u32 lineCount = 0;
    bool isDragged = false;

    bool IsNeeded() const { return lineCount > visibleLines; }
    void ScrollTo(i64 line);
    void ScrollIntoView(u32 line);  // scrolls as little as necessary
    void Paint(const OsBitmap & bitmap, const HostRect & field) const;
    bool OnMouse(DialogMouse action, Coord2i point, const HostRect & field);  // true: the event was handled

private:
    HostRect GetThumb(const HostRect & field) const;
    i32 m_grabOffset = 0;  // distance from the top of the thumb to the pointer
};

void DrawField(const OsBitmap & bitmap, const HostRect & rect, bool isFocused, bool isEnabled = true);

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
