// skin.h - paints the interface's skin, as listed in constskin.h. One file per kind of control.
#pragma once
#include "sandbox/builder/brush.h"

void WriteWindowSprites();
void WriteButtonSprites();
void WriteInputControlSprites();
void WriteProgressBarSprites();
void WriteDecorationSprites();
void WriteCursorSprites();
