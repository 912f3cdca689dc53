// scoreint.h - the procedures of this folder, which the game view makes by their slots.
#pragma once
#include "engine/frame/frame.h"

void ScoreChartProc(const FrameMsg & msg);
void ScoreSummaryProc(const FrameMsg & msg);
