#include "sandbox/content/skills/skills.h"

void ContentWriteAll() {
    SkillsWriteIcons();
    SkillsWriteFrames();
    SkillsWriteOverlays();
}
