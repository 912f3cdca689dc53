// chclidialog.h - talks with townsfolk, notices of the server, and votes.
#pragma once
#include "qv/state/gameevents.h"
