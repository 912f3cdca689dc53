// ctlnotify.h - notifications that several kinds of controls send to their windows. Other controls declare theirs in
// their own headers.
//
//     if (const auto * selected = notify.As<ListSelected>()) Show(selected->item);
#pragma once
#include "engine/frame/frame.h"

// --- Controls that can be clicked

struct BtnClicked {
    bool isDoubleClick = false;  // second press of a double click
};
struct BtnChecked {  // the player changed a check box or radio button; BtnClicked follows
    bool isChecked;
};
struct HoverChanged {  // the pointer entered or left the control
    bool isHovered;
};
struct MousePressed {
    const FrameMouse & mouse;
};
struct DragEnded {
    const FrameDrag & drag;
};

// --- Controls with text

struct TextDecoded {   // the text is available now
    bool isTemporary;  // in another language, while the player holds a key
};
struct LinkClicked {  // a link in the text
    u32 linkId;       // link id
    bool isDoubleClick = false;
};

// --- Forms

struct FormChanged {
    bool isComplete;  // all required fields are filled in
};

// --- Lists

struct ListSelected {  // the player selected an item
    u32 item;          // the item's code, or its index in lists without codes
};
struct ListDeselected {
    u32 item;
};
struct ListActivated {  // by a click, a double click or Enter
    u32 item;
    bool isDoubleClick;  // double click
};
struct ItemNotified {  // passes on another notification of an item
    u32 item;
    const FrameNotifyMsg & notification;
};
struct RowNotified {  // the same for a row in a group, which is itself an item of the list (gmgroup.h)
    u32 group;
    u32 row;
    const FrameNotifyMsg & notification;  // sent by the row, or about it by the group's own list
};

// --- From an item to its list
struct ItemSelecting {};    // asks the list to select it
struct ItemDeselecting {};  // the item can no longer be selected
struct ItemActivated {
    bool isDoubleClick;
};
