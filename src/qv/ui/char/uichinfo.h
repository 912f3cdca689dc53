// uichinfo.h - tells who a character is: name, level, professions, and where he was last.
#pragma once
#include "engine/frame/frame.h"
#include "qv/char/chsummary.h"

void UiCharInfoProc(const FrameMsg & msg);  // createParam: const char16_t *, the name; or null

void UiCharInfoSetName(FrameId info, const char16_t * name);
bool UiCharInfoGetSummary(FrameId info, CharSummary * summary);  // false: nothing is known of him
