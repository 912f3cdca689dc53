// gmscore.h - the scores of the mission that runs, and those that a scene shows.
#pragma once
#include "engine/frame/frame.h"

void GmScoreBoxProc(const FrameMsg & msg);    // at the upper edge of the screen. No createParam
void ScoreSummaryProc(const FrameMsg & msg);  // createParam: const ScoreSummary *
