// chclilearn.h - learned skills and second professions: what a character may put on his bar.
#pragma once
#include "qv/state/gameevents.h"
