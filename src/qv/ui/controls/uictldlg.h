// uictldlg.h - the frame around a window: its art, title, close box, and how the player moves and sizes it.
//
// A window stands on UiCtlDlgProc and says with its flags what it wants:
//
//     static void OnClass(FrameMsgClassQuery & query) {
//         query.baseProc = UiCtlDlgProc;
//         query.baseFlags = UI_DLG_TITLE | UI_DLG_CLOSE | UI_DLG_RESIZE;
//     }
//
// FrameSetTitle gives the title, UiDlgShowActionKey the key that stands behind it. Escape closes what has a close box,
// unless the player does not want that.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 UI_DLG_CLOSE = 0x1;
constexpr u32 UI_DLG_NO_ESCAPE = 0x2;
constexpr u32 UI_DLG_NO_PLACEMENT_EVENT = 0x4;  // no UiDlgPlacementChanged
constexpr u32 UI_DLG_RESIZE_WIDTH = 0x8;        // by the player; these two have a title bar
constexpr u32 UI_DLG_RESIZE_HEIGHT = 0x10;
constexpr u32 UI_DLG_RESIZE = UI_DLG_RESIZE_WIDTH | UI_DLG_RESIZE_HEIGHT;
constexpr u32 UI_DLG_THIN_BORDER = 0x20;  // its content comes near to the rim
constexpr u32 UI_DLG_TITLE = 0x40;
constexpr u32 UI_DLG_FADED = 0x80;  // without a title bar alone

void UiCtlDlgProc(const FrameMsg & msg);
void UiDlgShowActionKey(FrameId dlg, u32 action);  // anew at each FrameMsgKeyRemap; there may be none
f32 UiDlgGetTitleWidth(FrameId dlg);               // of a window in which no letter of its title is cut

struct UiDlgPlacementChanged {  // broadcast: the player moved or sized a window
    FrameId frame;
};

// The ground of a window or a tip in a colour of its own, ARGB; without alpha it has none.
struct UiMsgSetTint {
    static constexpr u32 ID = 0x7FFFFFFF;
    u32 color;
};
inline void UiCtlSetTint(FrameId frame, u32 color) { FrameSend(frame, UiMsgSetTint{color}); }
void UiCtlOnTint(const FrameMsg & msg);  // for classes that have one: it is the class's own word
inline bool UiCtlHasTint(const FrameMsg & msg) { return (*msg.param >> 24 & 0xFF) != 0; }
