// gmskillcapture.h - the effect over a newly learned skill: rings of light that rotate for three seconds. The frame
// then destroys itself.
#pragma once
#include "engine/frame/frame.h"

void GmSkillCaptureProc(const FrameMsg & msg);  // no createParam
