// itcliset.h - weapon sets: four pairs of what a character holds.
#pragma once
#include "qv/state/gameevents.h"
