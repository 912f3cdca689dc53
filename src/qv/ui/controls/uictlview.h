// uictlview.h - the engine's views, pages and message boxes (ctlview.h, ctlpage.h, dlgmsg.h, which have their functions)
// in the game's skin.
#pragma once
#include "engine/controls/view/ctlpage.h"
#include "engine/controls/view/ctlview.h"
#include "engine/controls/view/dlgmsg.h"

void UiCtlViewProc(const FrameMsg & msg);
// Its page is a CtlTextMl. Another text is seen from its beginning, the same one where he has scrolled to.
void UiCtlViewSetText(FrameId view, const CodedChar * text);
void UiCtlPageProc(const FrameMsg & msg);
void UiCtlDlgMsgProc(const FrameMsg & msg);  // for its own frame, put UiCtlDlgProc on top
