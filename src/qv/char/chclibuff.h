// chclibuff.h - effects on characters, what they keep up themselves, their morale, and counters.
#pragma once
#include "qv/state/gameevents.h"
