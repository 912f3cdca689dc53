// skin.h - paints the interface's skin, as listed in constskin.h. One file per kind of control.
#pragma once
#include "sandbox/builder/brush.h"

void SkinWriteWindows();
void SkinWriteButtons();
void SkinWriteFields();
void SkinWriteBars();
void SkinWriteDecorations();
void SkinWriteCursors();
