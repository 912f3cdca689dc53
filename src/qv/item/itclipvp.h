// itclipvp.h - equipment for matches, which the player puts together from what his account has unlocked.
#pragma once
#include "qv/const/constitem.h"
#include "qv/state/gameevents.h"

bool ItemCliGetPvpDescription(u32 pvpItem, u32 flags, const CodedChar ** title, const CodedChar ** text);
