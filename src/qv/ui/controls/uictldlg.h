// uictldlg.h - the frame around a window, with its title and close button. The player can move and resize it.
//
// A window uses UiCtlDlgProc as its base class, and selects features by flags:
//
//     static void OnClass(FrameMsgClassQuery & query) {
//         query.baseProc = UiCtlDlgProc;
//         query.baseFlags = UI_DLG_TITLE | UI_DLG_CLOSE | UI_DLG_RESIZE;
//     }
//
// FrameSetTitle sets the title, UiDlgShowActionKey the key shown after it. Escape closes a window with a close
// button, unless the player has disabled that.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 UI_DLG_CLOSE = 0x1;
constexpr u32 UI_DLG_NO_ESCAPE = 0x2;
constexpr u32 UI_DLG_NO_PLACEMENT_EVENT = 0x4;  // no UiDlgPlacementChanged
constexpr u32 UI_DLG_RESIZE_WIDTH = 0x8;        // resizable; implies a title bar
constexpr u32 UI_DLG_RESIZE_HEIGHT = 0x10;      // likewise
constexpr u32 UI_DLG_RESIZE = UI_DLG_RESIZE_WIDTH | UI_DLG_RESIZE_HEIGHT;
constexpr u32 UI_DLG_THIN_BORDER = 0x20;  // less space around the content
constexpr u32 UI_DLG_TITLE = 0x40;
constexpr u32 UI_DLG_TRANSPARENT = 0x80;  // only for windows without a title bar

void UiCtlDlgProc(const FrameMsg & msg);
void UiDlgShowActionKey(FrameId dlg, u32 action);  // call it again on FrameMsgKeyRemap
f32 UiDlgGetTitleWidth(FrameId dlg);               // the width at which the window shows its complete title

struct UiDlgPlacementChanged {  // broadcast after the player has moved or resized a window
    FrameId frame;
};

// Sets the background colour of a window or a tip, ARGB. Alpha 0: the skin's own background.
struct UiMsgSetTint {
    static constexpr u32 ID = 0x7FFFFFFF;
    u32 color;
};
inline void UiCtlSetTint(FrameId frame, u32 color) { FrameSend(frame, UiMsgSetTint{color}); }
void UiCtlHandleTintMsg(const FrameMsg & msg);  // for classes with a tint, which is stored in msg.param
inline u32 UiCtlGetTint(const FrameMsg & msg) { return static_cast<u32>(*msg.param); }
inline bool UiCtlHasTint(const FrameMsg & msg) { return (*msg.param >> 24 & 0xFF) != 0; }
