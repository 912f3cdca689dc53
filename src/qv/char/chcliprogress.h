// chcliprogress.h - missions that the character has done, and places that he may travel to.
#pragma once
#include "qv/state/gameevents.h"
