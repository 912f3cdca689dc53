// deckbuilder.h - the window in which the player chooses the skills of his character and his heroes, his second profession,
// and what he is good at.
#pragma once
#include "engine/frame/frame.h"

void DeckBuilderProc(const FrameMsg & msg);  // createParam: const DeckBuilderToggle *, or null
