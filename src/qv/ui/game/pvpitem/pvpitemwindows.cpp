#include "qv/ui/game/view/gmwindows.h"

void PvpItemBindWindows() {}
