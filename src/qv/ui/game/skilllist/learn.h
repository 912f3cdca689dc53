// learn.h - three ways to new skills: from the fallen, from a tome, and the place on the bar for what was learned.
//
// Each answers the server once and then closes; when the offer is over, it closes by itself.
#pragma once
#include "engine/frame/frame.h"

void LearnCaptureProc(const FrameMsg & msg);  // createParam: const SkillCaptureOffered *
void LearnPlaceProc(const FrameMsg & msg);    // createParam: const SkillPlaceOffered *
void LearnTomeProc(const FrameMsg & msg);     // createParam: const TomeOffered *
