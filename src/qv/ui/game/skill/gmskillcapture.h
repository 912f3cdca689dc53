// gmskillcapture.h - rings of light that turn over a skill for three seconds: it is new. Then the frame goes by itself.
#pragma once
#include "engine/frame/frame.h"

void GmSkillCaptureProc(const FrameMsg & msg);  // no createParam
