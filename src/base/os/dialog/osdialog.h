// osdialog.h - native dialogs with labels, buttons, check boxes, text fields and trees.
//
// A table defines the positions of the controls, in dialog units: a quarter of the average character width, and an
// eighth of the line height. So the texts fit with any font. The keyboard works as in other dialogs: Tab and the
// arrow keys move the focus, Space and Enter press buttons, Escape cancels, Alt with a mnemonic selects a control.
// Text fields support selection, clipboard and input methods.
//
// A dialog derives from OsDialog, calls Create, and runs until End is called or the player closes it.
#pragma once
#include "base/os/dialog/oswindow.h"
#include <memory>
#include <vector>

enum DialogControlType : u8 {
    DIALOG_LABEL,
    DIALOG_BUTTON,
    DIALOG_CHECK,
    DIALOG_EDIT,
    DIALOG_TREE,
    DIALOG_LINK,  // a button that looks like a web link
};
enum DialogControlFlag : u8 {
    DIALOG_MULTILINE = 1,  // Enter starts a new line
    DIALOG_READ_ONLY = 2,
    DIALOG_FIXED_WIDTH = 4,
    DIALOG_HIDDEN = 8,
};
struct DialogControl {
    u16 id;
    DialogControlType type;
    u8 flags;
    i16 x, y, width, height;
};
constexpr u32 DIALOG_OK = 1;      // id of the button that Enter presses
constexpr u32 DIALOG_CANCEL = 2;  // id of the button that Escape presses

struct DialogTreeItem;
class CDialogControl;

class OsDialog : public OsWindow {
public:
    OsDialog();
    ~OsDialog() override;

    // Controls are listed in Tab order. The mnemonic of a label selects the control after it.
    void Create(const char * title, Coord2u units, const DialogControl * controls, u32 count);
    u32 Run();                   // returns the result; 0: closed, no screen, or the program was asked to quit
    void End(u32 result = 0);    // Run then returns this result
    void GrowHeight(i32 units);  // increases the height by dialog units

    void SetText(u32 id, const char * text);  // UTF-8; "&" precedes the mnemonic letter
    void SetText(u32 id, const char16_t * text);
    void GetText(u32 id, char16_t * dest, u32 chars) const;
    void SetMaxChars(u32 id, u32 chars);  // for text fields
    void SetVisible(u32 id, bool isVisible);
    void SetEnabled(u32 id, bool isEnabled);
    void SetChecked(u32 id, bool isChecked);
    bool IsChecked(u32 id) const;
    void FocusControl(u32 id);       // also selects the content of a single-line text field
    HostRect GetRect(u32 id) const;  // in client coordinates

    // Tree items are loaded when they are expanded: OnExpand adds the children. parent: null for the root item.
    DialogTreeItem * AddItem(u32 id, DialogTreeItem * parent, const char16_t * text, uptr value = 0,
                             bool hasChildren = true);
    void Expand(u32 id, DialogTreeItem * item);
    void Select(u32 id, DialogTreeItem * item);

    virtual void OnCommand(u32 /*id*/) {}  // a button was pressed, or a check box toggled
    // Called once per item, before it is expanded for the first time.
    virtual void OnExpand(u32 /*id*/, DialogTreeItem *, uptr /*value*/) {}
    virtual void OnSelect(u32 /*id*/, uptr /*value*/) {}
    virtual void OnTick() {}  // called about 20 times per second

    void OnIdle() final;
    void OnInput(const OsInputEvent & event) final;
    void OnPaint(u8 * bits, u32 width) final;

private:
    friend class CDialogControl;
    CDialogControl * FindControl(u32 id) const;
    u32 HitTest(Coord2i point) const;
    void SetFocus(u32 index);
    enum FocusTarget : bool {
        ALL_CONTROLS,
        ONLY_BUTTONS
    };
    void MoveFocus(i32 step, FocusTarget target = ALL_CONTROLS);
    void PressControl(u32 id);
    void OnKey(u32 key);
    bool OnMnemonic(u32 key);
    void CommitComposition();
    void OnMouse(const OsInputEvent & event);
    void UpdateImeCaret();

    const u32 m_initialEndAllCount;  // OsDialogGetEndAllCount() when the dialog was created
    const bool m_wasQuitRequested;
    std::vector<std::unique_ptr<CDialogControl>> m_controls;
    Coord2u m_size = {};
    u32 m_focus = ~0u;  // index in m_controls, like the next two; ~0: none
    u32 m_hovered = ~0u;
    u32 m_pressed = ~0u;  // receives mouse events until the button is released
    u32 m_modifiers = 0;  // DialogModifier
    u32 m_blinkStartMs = 0;
    u32 m_result = 0;
    bool m_isEnded = false;
    bool m_isDirty = true;
    bool m_isCaretShown = true;
    HostRect m_caret = {};  // last position reported to the input method
};

void OsDialogEndAll();         // thread-safe; ends all dialogs that exist now, as if they were closed
u32 OsDialogGetEndAllCount();  // number of calls of OsDialogEndAll, for code that waits without a dialog

// Both functions wait for the player's answer. Without a screen the text is written to standard error, and the result
// is true.
void OsMessageBox(const char * title, const char * text);
// no: label of the second button; null: there is only one. url: a web page with help, shown as a link; may be null.
bool OsConfirmBox(const char * title, const char * text, const char * yes, const char * no,
                  const char * url = nullptr);
