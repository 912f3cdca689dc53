// The boards of feats, the scores of a mission, and tournaments, as the sandbox plays them.
#include "qv/mission/msclifeat.h"
#include "qv/mission/mscliscore.h"
#include "qv/mission/msclitourn.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/mscliscore.h"
#include "qv/state/msg/msclitourn.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/game/score/gmscore.h"
#include "qv/ui/game/view/gmwindows.h"
#include "testlib/player/gamebench.h"
#include <algorithm>

static FrameId Open(GameHarness & bench, FrameProc proc, const Coord2f & size, FrameParam param = nullptr) {
    const FrameId window = FrameCreate(FRAME_ROOT, 0, 1, proc, param);
    FrameSetRect(window, {40, 40}, size);
    bench.Settle();
    return window;
}

TEST(Contests, BoardTellsWhoWasBest) {
    GameHarness bench({TOPIC_MSCLIFEAT});
    const FrameId window = Open(bench, FeatBoardProc, {600, 460});
    FrameSend(window, FeatBoardOpened{0, 1});
    bench.Answer();
    bench.Settle();
    EXPECT_TRUE(bench.Find("Today's best"));
    EXPECT_TRUE(bench.Find("Maren Tal"));
    EXPECT_TRUE(FrameHasTip(FrameGetParent(bench.Find("Corvin Dace")))) << "others were with him";
    EXPECT_FALSE(FrameHasTip(FrameGetParent(bench.Find("Rill Anders"))));
    bench.Picture("feats");

    bench.ClickOn("All time");
    EXPECT_TRUE(bench.Find("Best of all time"));
    EXPECT_FALSE(bench.Find("Maren Tal")) << "the server is slow";
    bench.Answer();
    bench.Settle();
    EXPECT_TRUE(bench.Find("Maren Tal"));
}

TEST(Contests, ScoresGrowInTheirBoxesAndTheirChart) {
    GameHarness bench({TOPIC_MSCLISCORE});
    const FrameId boxes = FrameCreate(FRAME_ROOT, 0, 2, GmScoreBoxProc);
    FrameSetRect(boxes, {280, 540}, {466, 208});
    bench.Settle();
    EXPECT_FALSE(bench.Find("Lanterns"));
    bench.Say("scores");
    bench.Settle();
    EXPECT_TRUE(bench.Find("Lanterns"));
    EXPECT_GE(CharCliScoreGetHistory(1, 0).size(), 300u) << "what was played before he came";
    constexpr u32 SCROLL = 2;
    const FrameId chart = Open(bench, ScoreChartProc, {600, 400}), scroll = FrameGetChild(chart, SCROLL);
    bench.Run(300);
    bench.Picture("scores");

    const auto isAtEnd = [&] {
        return CtlScrollGetPos(scroll) + static_cast<i32>(CtlScrollGetPage(scroll)) >
               CtlScrollGetRange(scroll).max;
    };
    EXPECT_TRUE(isAtEnd());
    FrameSetSize(chart, {300, 400});
    bench.Settle();
    EXPECT_TRUE(isAtEnd()) << "after the window was narrowed";

    constexpr u32 ICON = 3;
    ScoreDisplayMsg display = {.display = 3, .icon = ICON, .team = 1};
    GameCopyText(display.value, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Both teams carry lanterns"}}));
    bench.Player().Send(display);
    bench.Answer();
    bench.Settle();
    const FrameId value = bench.Find("Both teams");
    EXPECT_LE(FrameGetGeometry(value).size.x + 52, FrameGetGeometry(FrameGetParent(value)).size.x)
        << "beside the icon";
    bench.Picture("score box");
}

TEST(Contests, TournamentsSayHowFarTheyAre) {
    constexpr struct {
        TournamentPeriod period;
        u32 round;
        const char *times, *state;
        const char * group;  // of its parties
    } ROWS[] = {{TOURNAMENT_UPCOMING, 0, "Starts at", "Registration closed", nullptr},
                {TOURNAMENT_REGISTRATION, 0, "Registration closes at", "Registration open", nullptr},
                {TOURNAMENT_RUNNING, 0, "In progress: Opening round", "Opening round", "Still competing"},
                {TOURNAMENT_PAUSED, 3, "In progress: Semi-final", "Semi-final", "Current ranks"},
                {TOURNAMENT_ENDED, 5, "Ending: Final", "Final", "Final ranks"},
                {TOURNAMENT_CANCELED, 0, "This tournament was cancelled.", "Registration closed", nullptr}};
    GameHarness bench({TOPIC_MSCLITOURN});
    Open(bench, TournamentsProc, {640, 600});
    bench.ClickOn("Lantern Cup");
    Tournament it = *MissionCliGetTournament(1);
    for (const bool isOpen : {false, true}) {
        for (const auto & row : ROWS) {
            it.period = row.period, it.round = row.round, it.roundKind = std::min(row.round, 4u);
            bench.Player().Send(TournamentMsg{.tournament = it});
            bench.Answer();
            bench.Settle();
            EXPECT_TRUE(bench.Find(row.times));
            if (!isOpen) continue;
            EXPECT_TRUE(bench.Find(row.state)) << row.times;
            if (row.group) EXPECT_TRUE(bench.Find(row.group)) << row.times;
        }
        if (!isOpen) bench.ClickOn("View teams");
    }
    EXPECT_TRUE(bench.Find("The Quay Lanterns"));
    it.instanceCount = 0;  // the next one begins tomorrow
    bench.Player().Send(TournamentMsg{.tournament = it});
    bench.Answer();
    bench.Settle();
    EXPECT_FALSE(bench.Find("The Quay Lanterns"));
}

TEST(Contests, PartiesOfATournamentStandInPairsOrByRank) {
    GameHarness bench({TOPIC_MSCLITOURN});
    Open(bench, TournamentsProc, {640, 600});
    bench.Picture("tournaments");
    bench.ClickOn("Lantern Cup");
    bench.ClickOn("View teams");
    bench.Answer();
    bench.Settle();
    EXPECT_TRUE(bench.Find("The Quay Lanterns"));
    EXPECT_TRUE(bench.Find("Record"));
    bench.Picture("tournament");
    bench.ClickOn("Back");
    EXPECT_FALSE(bench.Find("The Quay Lanterns"));
    bench.ClickOn("Ferrymen's Evening");
    EXPECT_TRUE(bench.Find("Decided by a single match."));
    EXPECT_FALSE(bench.Find("Entry fee per player: 1 × Harbour Token")) << "nobody has any";
    bench.ClickOn("View teams");
    bench.Answer();
    bench.Settle();
    EXPECT_TRUE(bench.Find("The Quay Lanterns"));
    EXPECT_FALSE(bench.Find("Record")) << "they only sign up";

    PrefSetValue(PREF_VALUE_AUTO_TOURN_PARTY_SORT, 0);  // who fights whom
    bench.ClickOn("Back");
    bench.ClickOn("Lantern Cup");
    bench.ClickOn("View teams");
    bench.Run(500);
    bench.Picture("tournament pairs");
}
