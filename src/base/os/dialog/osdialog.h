// osdialog.h - a native window of labels, buttons, check boxes, text fields and trees.
//
// A table says what stands where, in dialog units: a quarter of a letter's width, an eighth of a line's
// height; so texts fit whatever the font. The controls work as people know them: Tab and the arrows move,
// Space and Enter press, Escape cancels, Alt with the letter behind "&" goes there, text is selected, copied
// and composed.
//
// A dialog derives from OsDialog, creates itself, and runs until somebody calls End or the player closes it.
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
    DIALOG_LINK,  // a button that looks like what it opens
};
enum DialogControlFlag : u8 {
    DIALOG_MULTILINE = 1,  // a text field with as many lines as one likes; Enter begins another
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
constexpr u32 DIALOG_OK = 1;      // the button that Enter presses
constexpr u32 DIALOG_CANCEL = 2;  // the one that Escape presses

struct DialogTreeItem;
class CDialogControl;

class OsDialog : public OsWindow {
public:
    OsDialog();
    ~OsDialog() override;

    // Controls come in the order in which Tab walks them. A label's letter leads to the control behind it.
    void Create(const char * title, Coord2u units, const DialogControl * controls, u32 count);
    u32 Run();  // what End was given; 0: closed, there is no screen, or the program is asked to quit
    void End(u32 result);
    void Grow(i32 units);  // by so many rows

    void SetText(u32 id, const char * text);  // UTF-8; a "&" stands before the letter for Alt
    void SetText(u32 id, const char16_t * text);
    void GetText(u32 id, char16_t * dest, u32 chars) const;
    void SetMaxChars(u32 id, u32 chars);  // of a text field
    void Show(u32 id, bool show);
    void Enable(u32 id, bool enable);
    void Check(u32 id, bool check);
    bool IsChecked(u32 id) const;
    void Focus(u32 id);              // as by Tab: a line of text is selected, so that typing replaces it
    HostRect GetRect(u32 id) const;  // in the client area

    // A tree fills itself as it is opened: OnExpand adds the children. Null: the root's own parent.
    DialogTreeItem * AddItem(u32 id, DialogTreeItem * parent, const char16_t * text, uptr value,
                             bool hasChildren);
    void Expand(u32 id, DialogTreeItem * item);
    void Select(u32 id, DialogTreeItem * item);

    virtual void OnCommand(u32 /*id*/) {}  // a button was pressed or a box ticked
    virtual void OnExpand(u32 /*id*/, DialogTreeItem *, uptr /*value*/) {}  // for the first time
    virtual void OnSelect(u32 /*id*/, uptr /*value*/) {}
    virtual void OnTick() {}  // about twenty times a second

    void OnIdle() final;
    void OnInput(const OsInputEvent & event) final;
    void OnPaint(u8 * bits, u32 width) final;

private:
    friend class CDialogControl;
    CDialogControl * Find(u32 id) const;
    u32 HitTest(Coord2i at) const;
    void SetFocus(u32 index);
    void MoveFocus(i32 step, bool amongButtons);
    void Press(u32 id);
    void OnKey(u32 key);
    bool OnLetter(u32 key);
    void KeepComposition();
    void OnMouse(const OsInputEvent & event);
    void FollowCaret();

    const u32 m_endsBefore;  // calls of OsDialogEndAll
    const bool m_hadQuit;
    std::vector<std::unique_ptr<CDialogControl>> m_controls;
    Coord2u m_size = {};
    u32 m_focus = ~0u;  // indexes into the controls; ~0: none
    u32 m_hovered = ~0u;
    u32 m_grabbed = ~0u;  // has the mouse until its button is let go
    u32 m_modifiers = 0;  // DialogModifier
    u32 m_blinkStart = 0;
    u32 m_result = 0;
    bool m_isEnded = false;
    bool m_isDirty = true;
    bool m_isCaretShown = true;
    HostRect m_caret = {};  // as the input method knows it
};

void OsDialogEndAll();         // any thread: those that exist now end as if closed
u32 OsDialogGetEndAllCount();  // how often that was asked: for who waits without a dialog

// Both wait for the player. Without a screen the text goes to the standard error output, and the answer is yes.
void OsMessageBox(const char * title, const char * text);
// no: null: one button. url: of a page that helps; the player can open it from there.
bool OsConfirmBox(const char * title, const char * text, const char * yes, const char * no,
                  const char * url = nullptr);
