#include "sandbox/content/shared/icons.h"

void ContentMake() {
    IconsWriteStartMenu();
    IconsWriteSkillFrames();
    IconsWriteCards();
    IconsWriteCursors();
    IconsWriteMaps();
}
