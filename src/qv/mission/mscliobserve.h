// mscliobserve.h - matches of others, and watching them.
#pragma once
#include "qv/state/gameevents.h"

bool CharCliSetObserveFollow(bool follows);
