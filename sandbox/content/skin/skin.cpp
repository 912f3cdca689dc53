#include "sandbox/content/skin/skin.h"

void ContentMake() {
    SkinWriteWindows();
    SkinWriteButtons();
    SkinWriteFields();
    SkinWriteBars();
    SkinWriteMarks();
    SkinWriteCursors();
}
