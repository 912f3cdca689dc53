// uichkind.h - asks what kind of character will be made: one for the whole world, or one for fights between players.
#pragma once
#include "engine/frame/frame.h"

enum UiCharKindNotify : u32 {
    UI_CHAR_KIND_BACK = FRAME_NOTIFY_EX,
    UI_CHAR_KIND_CHOSEN,  // param1: bool, for fights between players
};
void UiCharKindProc(const FrameMsg & msg);  // no createParam
