// itclibook.h - books that can be opened, with pages that can be added.
#pragma once
#include "qv/state/gameevents.h"
