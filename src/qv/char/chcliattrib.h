// chcliattrib.h - attributes: points spent on what a character is good at.
//
// A change shows at once, and is applied again to whatever the server answers meanwhile.
#pragma once
#include "qv/state/gameevents.h"

u32 CharCliAttribGetPointsAvail(u32 agent);
u32 CharCliAttribGetTotal(u32 agent);
