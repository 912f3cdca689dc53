// dlgmsg.h - asks the player something, or tells him: a text, an icon, up to four buttons and a check box.
//
//     FrameId box = FrameCreate(window, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO, CHILD_QUESTION, DlgMsgProc, question);
//     DlgMsgSetBtnText(box, DLGMSG_BTN_YES, TextEncode(TEXT_YES));
//     DlgMsgSetBtnText(box, DLGMSG_BTN_NO, TextEncode(TEXT_NO));
//
// It lies in the middle of the screen, and nothing else gets input. With the player's answer it closes.
#pragma once
#include "engine/controls/ctlimg.h"

constexpr u32 DLGMSG_STYLE_CANCEL = 0x1000;  // the buttons are: none of these, CANCEL; OK; OK and CANCEL;
constexpr u32 DLGMSG_STYLE_NO = 0x4000;      // YES and NO; YES, NO and CANCEL
constexpr u32 DLGMSG_STYLE_OK = 0x8000;
constexpr u32 DLGMSG_STYLE_YES = 0x10000;
constexpr u32 DLGMSG_STYLE_CHECK = 0x2000;
constexpr u32 DLGMSG_STYLE_WARNING = 0x20000;  // the icon
constexpr u32 DLGMSG_STYLE_QUESTION = 0x40000;
constexpr u32 DLGMSG_STYLE_NOTICE = 0x80000;
constexpr u32 DLGMSG_STYLE_KEEP_OPEN = 0x100000;  // it does not close by itself
constexpr u32 DLGMSG_STYLE_WIDE = 0x400000;

struct DlgYes {};  // what the player answers; a link of the text (LinkClicked) closes it too
struct DlgNo {};
struct DlgOk {};
struct DlgCancel {};
void DlgMsgProc(const FrameMsg & msg);  // createParam: a CodedChar string with markup, or null

enum DlgMsgBtn : u32 {      // also the buttons' child codes
    DLGMSG_BTN_CANCEL = 2,  // Escape presses the last one, Enter and Space the first
    DLGMSG_BTN_CHECK,
    DLGMSG_BTN_NO,
    DLGMSG_BTN_OK,
    DLGMSG_BTN_YES,
};
// One that is not there: nothing.
void DlgMsgSetBtnText(FrameId dialog, DlgMsgBtn btn, const CodedChar * text);
void DlgMsgSetText(FrameId dialog, const CodedChar * text);
void DlgMsgSetImage(FrameId dialog, const CtlImage & image);  // the icon, if it has one
void DlgMsgSetChecked(FrameId dialog, bool isChecked);
bool DlgMsgIsChecked(FrameId dialog);

// The icons of all boxes: notice, question, warning. Keeps a handle of its own until the interface ends.
void DlgMsgSetImageList(HFrameImageList list);

// --- for skins

struct DlgMsgMsgClasses {  // which classes stand on its parts? Null: none
    static constexpr u32 ID = 70;
    FrameProc button;
    FrameProc text;  // on the view of it
};
