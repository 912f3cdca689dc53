// itclipvp.h - equipment for matches, which the player puts together from what his account has unlocked.
#pragma once
#include "qv/state/gameevents.h"

constexpr u32 ITEM_PVP_ITEMS = 340;

bool ItemCliGetPvpDescription(u32 pvpItem, u32 flags, const CodedChar ** title, const CodedChar ** text);
