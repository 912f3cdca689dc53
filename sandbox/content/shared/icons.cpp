#include "sandbox/content/shared/icons.h"

void ContentWriteAll() {
    WriteStartMenuIcons();
    WriteSkillIconFrames();
    WriteSelectionCardSprites();
    WriteDragAndAttackCursors();
    WriteWorldMapImage();
}
