// uimessage.h - a message box (dlgmsg.h) in the game's window frame, whose buttons say what they usually say.
// It takes the place of a previous one with the same code.
//
//     UiMessageCreate(Id(), CHILD_REFUSED, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE, TextEncode(TEXT_REFUSED));
#pragma once
#include "qv/ui/controls/uictlview.h"

FrameId UiMessageCreate(FrameId parent, u32 childCode, u32 styles, const CodedChar * text);
