// gmagentwindows.h - the HUD windows for combat: the target, the skills that damage the player, and the use of
// skills. No window has a createParam.
#pragma once
#include "engine/frame/frame.h"

void GmTargetProc(const FrameMsg & msg);         // the target, with a button to deselect it
void GmDamageMonitorProc(const FrameMsg & msg);  // the skills that have damaged the player
void GmSkillMonitorProc(const FrameMsg & msg);   // the skills that the target uses
void GmSkillWarmupProc(const FrameMsg & msg);    // progress of the player's own skill
