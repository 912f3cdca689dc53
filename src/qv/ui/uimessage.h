// uimessage.h - a message box (dlgmsg.h) with the game's window frame and the usual button texts. It replaces a
// previous one with the same child code.
//
//     UiMessageCreate(Id(), CHILD_REFUSED, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE, TextEncode(TEXT_REFUSED));
#pragma once
#include "qv/ui/controls/uictlview.h"

FrameId UiMessageCreate(FrameId parent, u32 childCode, u32 styles, const CodedChar * text);
