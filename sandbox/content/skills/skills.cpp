#include "sandbox/content/skills/skills.h"

void ContentMake() {
    SkillsWriteIcons();
    SkillsWriteFrames();
    SkillsWriteOverlays();
}
