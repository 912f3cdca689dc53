// uicountries.h - a drop list of countries. Those with most players come first, the others by their names.
#pragma once
#include "engine/frame/frame.h"

constexpr uptr UI_NO_COUNTRY = ~uptr{0};  // item data; else rows of constaccount.h
void UiCountriesFill(FrameId dropList);   // nobody has chosen yet
