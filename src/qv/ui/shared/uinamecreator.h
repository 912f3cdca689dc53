// uinamecreator.h - a text field for a new name, with the rules for names and whether each is fulfilled.
#pragma once
#include "engine/frame/frame.h"
#include "net/gamelib/gmname.h"

void UiNameCreatorProc(const FrameMsg & msg);  // createParam: a const GmNameKind *

struct NameChecked {};  // after each change

void UiNameCreatorGetText(FrameId creator, char16_t * text, u32 chars);
u32 UiNameCreatorGetTextLength(FrameId creator);
bool UiNameCreatorIsValid(FrameId creator);
