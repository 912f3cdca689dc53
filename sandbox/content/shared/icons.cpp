#include "sandbox/content/shared/icons.h"

void ContentWriteAll() {
    IconsWriteStartMenu();
    IconsWriteSkillFrames();
    IconsWriteCards();
    IconsWriteCursors();
    IconsWriteMaps();
}
