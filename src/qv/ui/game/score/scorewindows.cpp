#include "qv/ui/game/score/scoreint.h"
#include "qv/ui/game/view/gmwindows.h"

void ScoreBindWindows() {
    GmBind(GM_SLOT_SCORES, ScoreChartProc);
    GmBind(GM_SLOT_SCORE_SUMMARY, ScoreSummaryProc);
}
