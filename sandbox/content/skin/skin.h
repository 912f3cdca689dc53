// skin.h - paints what constskin.h lists, one file a family of shapes.
#pragma once
#include "sandbox/builder/brush.h"

void SkinWriteWindows();
void SkinWriteButtons();
void SkinWriteFields();
void SkinWriteBars();
void SkinWriteMarks();
void SkinWriteCursors();
