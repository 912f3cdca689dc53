// chclireward.h - rewards and announcements: events alone.
#pragma once
#include "qv/state/gameevents.h"
