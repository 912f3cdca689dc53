// gmscore.h - the score boxes of the current mission, and the score summary of cinematics.
#pragma once
#include "engine/frame/frame.h"

void GmScoreBoxProc(const FrameMsg & msg);    // at the edge of the screen. No createParam
void ScoreSummaryProc(const FrameMsg & msg);  // createParam: const ScoreSummary *
