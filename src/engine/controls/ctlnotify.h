// ctlnotify.h - what controls tell their windows, as far as several tell the same. The rest stands with its control.
//
//     if (const auto * selected = notify.As<ListSelected>()) Show(selected->item);
#pragma once
#include "engine/frame/frame.h"

// --- Whatever can be pressed

struct BtnClicked {
    bool isDouble = false;  // by the second press of a double click
};
struct BtnChecked {  // it has a mark, and the player changed it. BtnClicked follows
    bool isChecked;
};
struct HoverChanged {  // the pointer came over it, or left it
    bool isOver;
};
struct MousePressed {
    const FrameMouse & mouse;
};
struct DragEnded {
    const FrameDrag & drag;
};

// --- Whatever shows a text

struct TextDecoded {   // it is there now
    bool isTemporary;  // in another language, while the player holds a key to see it
};
struct LinkClicked {  // in it
    u32 link;         // its id
    bool isDouble = false;
};

// --- Forms

struct FormChanged {
    bool isComplete;  // all that it asks for is there
};

// --- Lists

struct ListSelected {  // by the player
    u32 item;          // its code, or its place where items have none
};
struct ListDeselected {
    u32 item;
};
struct ListActivated {  // the player wants what the item stands for
    u32 item;
    bool isDouble;  // he pressed twice
};
struct ItemNotified {  // an item told the list something else
    u32 item;
    const FrameNotifyMsg & what;
};
struct RowNotified {  // ... or its group, which is an item of the list (gmgroup.h)
    u32 group;
    u32 row;
    const FrameNotifyMsg & what;  // told by the row, or by the group's own list about it
};

// An item to its list.
struct ItemSelecting {};    // it wants to be selected
struct ItemDeselecting {};  // it is, and can be so no more
struct ItemActivated {
    bool isDouble;
};
