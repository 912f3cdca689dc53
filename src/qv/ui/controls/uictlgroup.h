// uictlgroup.h - heads a part of a window that can be opened and closed; and a panel that is pale while nobody needs it.
#pragma once
#include "engine/controls/ctlnotify.h"
#include "engine/text/text.h"

constexpr u32 UI_GROUP_ALWAYS_OPEN = FRAME_STYLE_EX;           // styles: no arrow,
constexpr u32 UI_GROUP_TOGGLE_BY_ARROW = FRAME_STYLE_EX << 1;  // or only the arrow opens it

struct GroupOpened {  // by the player
    bool isOpen;      // or it was closed
};
void UiCtlGroupHeaderProc(const FrameMsg & msg);  // createParam: its name, coded

bool UiCtlGroupHeaderIsOpen(FrameId header);
void UiCtlGroupHeaderSetOpen(FrameId header, bool isOpen);  // tells nobody
void UiCtlGroupHeaderSetName(FrameId header, const CodedChar * name);
const char16_t * UiCtlGroupHeaderGetName(FrameId header);  // empty while it is not there

void UiCtlFadePanelProc(const FrameMsg & msg);
