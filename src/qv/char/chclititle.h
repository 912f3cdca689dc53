// chclititle.h - titles: what a character is known for, and which of them he shows.
#pragma once
#include "qv/state/gameevents.h"

const CodedChar * CharCliTitleTierName(u32 tier, bool isWoman);
u32               CharCliPlayerGetDisplayedTitle(u32 player);  // a tier; 0: none
