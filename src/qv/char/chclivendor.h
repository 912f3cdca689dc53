// chclivendor.h - merchants: what they offer, what they ask, and deals with them.
#pragma once
#include "qv/state/gameevents.h"
