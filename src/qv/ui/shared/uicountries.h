// uicountries.h - fills a drop list with countries: first those with most players, then the others by name.
#pragma once
#include "engine/frame/frame.h"

constexpr uptr UI_NO_COUNTRY = ~uptr{0};  // item data of the first entry; all others: rows of constaccount.h
void UiCountriesFill(FrameId dropList);
