// gmherowindows.h - windows that change who goes along, or how one looks. herowindows.cpp binds them to their slots.
#pragma once
#include "engine/frame/frame.h"

void GmStylistProc(const FrameMsg & msg);      // GM_SLOT_STYLIST
void GmMercenariesProc(const FrameMsg & msg);  // GM_SLOT_MERCENARIES
