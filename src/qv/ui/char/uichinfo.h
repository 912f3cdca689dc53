// uichinfo.h - a panel with a character's name, professions, level and last location.
#pragma once
#include "engine/frame/frame.h"
#include "qv/char/chsummary.h"

// createParam: const char16_t *, the character's name; may be null.
void UiCharInfoProc(const FrameMsg & msg);

void UiCharInfoSetName(FrameId info, const char16_t * name);
bool UiCharInfoGetSummary(FrameId info, CharSummary * summary);  // false: unknown
