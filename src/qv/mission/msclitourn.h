// msclitourn.h - tournaments: when they are, who takes part, and how they stand.
#pragma once
#include "qv/state/gameevents.h"
