// gmagentwindows.h - what is seen of fights: whom the player aims at, what acts on him, who uses which skill.
//
// Parts of the head-up display. None has a createParam.
#pragma once
#include "engine/frame/frame.h"

void GmTargetProc(const FrameMsg & msg);         // the target, and a button that lets it go
void GmDamageMonitorProc(const FrameMsg & msg);  // the skills that have hurt the player
void GmSkillMonitorProc(const FrameMsg & msg);   // the skills that his target uses
void GmSkillWarmupProc(const FrameMsg & msg);    // how far his own one is
