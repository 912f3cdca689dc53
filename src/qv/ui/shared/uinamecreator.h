// uinamecreator.h - the field for a new name, with the rules that it must keep and a mark beside each.
#pragma once
#include "engine/frame/frame.h"

enum UiNameCreatorKind : u32 {
    UI_NAME_CREATOR_CHARACTER,
    UI_NAME_CREATOR_GUILD,
    UI_NAME_CREATOR_GUILD_TAG,
    UI_NAME_CREATOR_KINDS,
};
void UiNameCreatorProc(const FrameMsg & msg);  // createParam: a UiNameCreatorKind *

constexpr u32 UI_NAME_CREATOR_NOTIFY_CHECKED = FRAME_NOTIFY_EX;  // after each change

void UiNameCreatorGetText(FrameId creator, char16_t * text, u32 chars);
u32  UiNameCreatorGetTextLength(FrameId creator);
bool UiNameCreatorIsValid(FrameId creator);
