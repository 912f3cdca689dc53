#include "sandbox/content/skin/skin.h"

void ContentWriteAll() {
    SkinWriteWindows();
    SkinWriteButtons();
    SkinWriteFields();
    SkinWriteBars();
    SkinWriteDecorations();
    SkinWriteCursors();
}
