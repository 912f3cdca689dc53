// chclidisplay.h - which pieces of his armour the player shows, in towns and outside.
#pragma once
#include "qv/state/gameevents.h"
