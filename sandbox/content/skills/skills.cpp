/*
 * Writes the icons of skills, then their frames, then their overlays.
 */
#include "sandbox/content/skills/skills.h"

void ContentWriteAll() {
    WriteSkillIcons();
    WriteSkillFrames();
    WriteSkillOverlays();
}
