// uichinfo.h - a panel with a character's name, professions, level and last location.
#pragma once
#include "engine/frame/frame.h"
#include "qv/char/chsummary.h"

void UiCharInfoProc(
    const FrameMsg & msg);  // createParam: const char16_t *, the character's name; may be null

void UiCharInfoSetName(FrameId info, const char16_t * name);
bool UiCharInfoGetSummary(FrameId info, CharSummary * summary);  // false: unknown
