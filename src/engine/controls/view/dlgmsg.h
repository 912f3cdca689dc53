// dlgmsg.h - a modal message box with a text, an icon, up to four buttons and a check box.
//
//     FrameId box = FrameCreate(window, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO, CHILD_QUESTION, DlgMsgProc, question);
//     DlgMsgSetBtnText(box, DLGMSG_BTN_YES, TextEncode(TEXT_YES));
//     DlgMsgSetBtnText(box, DLGMSG_BTN_NO, TextEncode(TEXT_NO));
//
// It is in the centre of the screen, and closes when the player clicks on a button.
#pragma once
#include "engine/controls/ctlimg.h"

// Buttons: CANCEL (default), OK, OK | CANCEL, YES | NO, or YES | NO | CANCEL.
constexpr u32 DLGMSG_STYLE_CANCEL = 0x1000;
constexpr u32 DLGMSG_STYLE_NO = 0x4000;
constexpr u32 DLGMSG_STYLE_OK = 0x8000;
constexpr u32 DLGMSG_STYLE_YES = 0x10000;
constexpr u32 DLGMSG_STYLE_CHECK = 0x2000;
constexpr u32 DLGMSG_STYLE_WARNING = 0x20000;     // warning icon
constexpr u32 DLGMSG_STYLE_QUESTION = 0x40000;    // question icon
constexpr u32 DLGMSG_STYLE_NOTICE = 0x80000;      // notice icon
constexpr u32 DLGMSG_STYLE_KEEP_OPEN = 0x100000;  // the buttons do not close it
constexpr u32 DLGMSG_STYLE_WIDE = 0x400000;

struct DlgYes {};  // the player's answers; links in the text (LinkClicked) close the box, too
struct DlgNo {};
struct DlgOk {};
struct DlgCancel {};
void DlgMsgProc(const FrameMsg & msg);  // createParam: a CodedChar string with markup, or null

enum DlgMsgBtn : u32 {      // also the child codes of the buttons
    DLGMSG_BTN_CANCEL = 2,  // Escape presses the last button, Enter and Space the first one
    DLGMSG_BTN_CHECK,
    DLGMSG_BTN_NO,
    DLGMSG_BTN_OK,
    DLGMSG_BTN_YES,
};
// Does nothing if the box does not have this button.
void DlgMsgSetBtnText(FrameId dialog, DlgMsgBtn btn, const CodedChar * text);
void DlgMsgSetText(FrameId dialog, const CodedChar * text);
void DlgMsgSetImage(FrameId dialog, const CtlImage & image);  // replaces the icon, if there is one
void DlgMsgSetChecked(FrameId dialog, bool isChecked);
bool DlgMsgIsChecked(FrameId dialog);

// Sets the icons of all message boxes: notice, question, warning. Adds a reference to the list until the shutdown.
void DlgMsgSetImageList(HFrameImageList list);

// --- for skins

struct DlgMsgMsgClasses {  // classes on top of the children; null: none
    static constexpr u32 ID = 70;
    FrameProc button;
    FrameProc text;  // for the CtlView that contains the text
};
