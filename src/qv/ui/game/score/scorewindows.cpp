#include "qv/ui/game/score/gmscorebox.h"
#include "qv/ui/game/view/gmwindows.h"

void ScoreBindWindows() {}

void GmScoreBoxProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
