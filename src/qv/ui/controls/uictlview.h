// uictlview.h - views, tabbed pages and message boxes in the game's skin. ctlview.h, ctlpage.h and dlgmsg.h have
// their functions.
#pragma once
#include "engine/controls/view/ctlpage.h"
#include "engine/controls/view/ctlview.h"
#include "engine/controls/view/dlgmsg.h"

void UiCtlViewProc(const FrameMsg & msg);
// For a view whose page is a CtlTextMl. Scrolls to the top if the text has changed.
void UiCtlViewSetText(FrameId view, const CodedChar * text);
void UiCtlPageProc(const FrameMsg & msg);
void UiCtlDlgMsgProc(const FrameMsg & msg);  // add UiCtlDlgProc by FrameSubclass for a window frame
