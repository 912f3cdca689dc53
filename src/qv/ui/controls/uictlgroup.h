// uictlgroup.h - the header of a group that can be expanded and collapsed; and a panel that is transparent until the
// mouse is over it.
#pragma once
#include "engine/controls/ctlnotify.h"
#include "engine/text/text.h"

constexpr u32 UI_GROUP_ALWAYS_OPEN = FRAME_STYLE_EX;  // no arrow
constexpr u32 UI_GROUP_TOGGLE_BY_ARROW = FRAME_STYLE_EX
                                         << 1;  // a click on the name does not toggle the group

struct GroupOpened {  // notification after the player has opened or closed the group
    bool isOpen;
};
void UiCtlGroupHeaderProc(const FrameMsg & msg);  // createParam: the name as coded text

bool UiCtlGroupHeaderIsOpen(FrameId header);
void UiCtlGroupHeaderSetOpen(FrameId header, bool isOpen);  // does not notify
void UiCtlGroupHeaderSetName(FrameId header, const CodedChar * name);
const char16_t * UiCtlGroupHeaderGetName(FrameId header);  // empty until the text is translated

void UiCtlFadePanelProc(const FrameMsg & msg);
