// msclifeat.h - boards of feats: who was best at something.
#pragma once
#include "qv/state/gameevents.h"
