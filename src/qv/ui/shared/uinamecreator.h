// uinamecreator.h - the field for a new name, with the rules that it must keep and a mark beside each.
#pragma once
#include "engine/frame/frame.h"
#include "net/gamelib/gmname.h"

void UiNameCreatorProc(const FrameMsg & msg);  // createParam: a const GmNameKind *

struct NameChecked {};  // after each change

void UiNameCreatorGetText(FrameId creator, char16_t * text, u32 chars);
u32 UiNameCreatorGetTextLength(FrameId creator);
bool UiNameCreatorIsValid(FrameId creator);
