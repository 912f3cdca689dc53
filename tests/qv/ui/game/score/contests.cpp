// Feat boards, mission scores and tournaments, with the sandbox's game server.
#include "qv/mission/msclifeat.h"
#include "qv/mission/mscliscore.h"
#include "qv/mission/msclitourn.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/mscliscore.h"
#include "qv/state/msg/msclitourn.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/game/score/gmscore.h"
#include "qv/ui/game/view/gmwindows.h"
#include "testlib/player/gameharness.h"
#include <algorithm>

static FrameId OpenWindow(GameHarness & harness, FrameProc proc, const Coord2f & size,
                          FrameParam param = nullptr) {
    const FrameId window = FrameCreate(FRAME_ROOT, 0, 1, proc, param);
    FrameSetRect(window, {40, 40}, size);
    harness.WaitUntilStill();
    return window;
}

TEST(FeatBoard, ShowsBestPlayersOfPeriod) {
    GameHarness harness({TOPIC_MSCLIFEAT});
    const FrameId window = OpenWindow(harness, FeatBoardProc, {600, 460});
    FrameSend(window, FeatBoardOpened{0, 1});
    harness.AnswerRequests();
    harness.WaitUntilStill();
    EXPECT_TRUE(harness.Find("Today's best"));
    EXPECT_TRUE(harness.Find("Maren Tal"));
    EXPECT_TRUE(FrameHasTip(FrameGetParent(harness.Find("Corvin Dace")))) << "the tip lists the party";
    EXPECT_FALSE(FrameHasTip(FrameGetParent(harness.Find("Rill Anders"))));
    harness.TakeScreenshot("feats");

    harness.ClickText("All time");
    EXPECT_TRUE(harness.Find("Best of all time"));
    EXPECT_FALSE(harness.Find("Maren Tal")) << "the server has not answered yet";
    harness.AnswerRequests();
    harness.WaitUntilStill();
    EXPECT_TRUE(harness.Find("Maren Tal"));
}

TEST(MissionScores, BoxAndChartShowScores) {
    GameHarness harness({TOPIC_MSCLISCORE});
    const FrameId scoreBoxes = FrameCreate(FRAME_ROOT, 0, 2, GmScoreBoxProc);
    FrameSetRect(scoreBoxes, {280, 540}, {466, 208});
    harness.WaitUntilStill();
    EXPECT_FALSE(harness.Find("Lanterns"));
    harness.SendCommand("scores");
    harness.WaitUntilStill();
    EXPECT_TRUE(harness.Find("Lanterns"));
    EXPECT_GE(CharCliScoreGetHistory(1, 0).size(), 300u) << "the history from before the player's arrival";
    constexpr u32 SCROLL_BAR = 2;
    const FrameId chart = OpenWindow(harness, ScoreChartProc, {600, 400}),
                  scrollBar = FrameGetChild(chart, SCROLL_BAR);
    harness.Advance(300);
    harness.TakeScreenshot("scores");

    const auto isAtEnd = [&] {
        return CtlScrollGetPos(scrollBar) + static_cast<i32>(CtlScrollGetPage(scrollBar)) >
               CtlScrollGetRange(scrollBar).max;
    };
    EXPECT_TRUE(isAtEnd());
    FrameSetSize(chart, {300, 400});
    harness.WaitUntilStill();
    EXPECT_TRUE(isAtEnd()) << "also in a narrower window";

    constexpr u32 ICON = 3;
    ScoreDisplayMsg displayMsg = {.display = 3, .icon = ICON, .team = 1};
    GameCopyText(displayMsg.valueText, TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Both teams carry lanterns"}}));
    harness.ServerPlayer().Send(displayMsg);
    harness.AnswerRequests();
    harness.WaitUntilStill();
    const FrameId valueText = harness.Find("Both teams");
    EXPECT_LE(FrameGetGeometry(valueText).size.x + 52, FrameGetGeometry(FrameGetParent(valueText)).size.x)
        << "the text must leave space for the icon";
    harness.TakeScreenshot("score box");
}

TEST(Tournaments, EachPeriodHasItsTexts) {
    constexpr struct {
        TournamentPeriod period;
        u32 round;
        const char *timeText, *stateText;
        const char * groupTitle;  // heading above the parties
    } PERIODS[] = {
        {TOURNAMENT_UPCOMING, 0, "Starts at", "Registration closed", nullptr},
        {TOURNAMENT_REGISTRATION, 0, "Registration closes at", "Registration open", nullptr},
        {TOURNAMENT_RUNNING, 0, "In progress: Opening round", "Opening round", "Still competing"},
        {TOURNAMENT_PAUSED, 3, "In progress: Semi-final", "Semi-final", "Current standings"},
        {TOURNAMENT_ENDED, 5, "Ending: Final", "Final", "Final standings"},
        {TOURNAMENT_CANCELED, 0, "This tournament was cancelled.", "Registration closed", nullptr}};
    GameHarness harness({TOPIC_MSCLITOURN});
    OpenWindow(harness, TournamentsProc, {640, 600});
    harness.ClickText("Lantern Cup");
    Tournament tournament = *MissionCliGetTournament(1);
    for (const bool isOpen : {false, true}) {
        for (const auto & row : PERIODS) {
            tournament.period = row.period, tournament.currentRound = row.round,
            tournament.roundKind = std::min(row.round, 4u);
            harness.ServerPlayer().Send(TournamentMsg{.tournament = tournament});
            harness.AnswerRequests();
            harness.WaitUntilStill();
            EXPECT_TRUE(harness.Find(row.timeText));
            if (!isOpen) continue;
            EXPECT_TRUE(harness.Find(row.stateText)) << row.timeText;
            if (row.groupTitle) EXPECT_TRUE(harness.Find(row.groupTitle)) << row.timeText;
        }
        if (!isOpen) harness.ClickText("View teams");
    }
    EXPECT_TRUE(harness.Find("The Quay Lanterns"));
    tournament.instanceCount = 0;  // the tournament has no parties any more
    harness.ServerPlayer().Send(TournamentMsg{.tournament = tournament});
    harness.AnswerRequests();
    harness.WaitUntilStill();
    EXPECT_FALSE(harness.Find("The Quay Lanterns"));
}

TEST(Tournaments, PartiesAreSortedByRankOrByMatch) {
    GameHarness harness({TOPIC_MSCLITOURN});
    OpenWindow(harness, TournamentsProc, {640, 600});
    harness.TakeScreenshot("tournaments");
    harness.ClickText("Lantern Cup");
    harness.ClickText("View teams");
    harness.AnswerRequests();
    harness.WaitUntilStill();
    EXPECT_TRUE(harness.Find("The Quay Lanterns"));
    EXPECT_TRUE(harness.Find("Record"));
    harness.TakeScreenshot("tournament");
    harness.ClickText("Back");
    EXPECT_FALSE(harness.Find("The Quay Lanterns"));
    harness.ClickText("Ferrymen's Evening");
    EXPECT_TRUE(harness.Find("Decided by a single match."));
    EXPECT_FALSE(harness.Find("Entry fee per player: 1 × Harbour Token")) << "no player owns such a token";
    harness.ClickText("View teams");
    harness.AnswerRequests();
    harness.WaitUntilStill();
    EXPECT_TRUE(harness.Find("The Quay Lanterns"));
    EXPECT_FALSE(harness.Find("Record")) << "there are no results during the registration";

    PrefSetValue(PREF_VALUE_AUTO_TOURN_PARTY_SORT, 0);  // by match
    harness.ClickText("Back");
    harness.ClickText("Lantern Cup");
    harness.ClickText("View teams");
    harness.Advance(500);
    harness.TakeScreenshot("tournament pairs");
}
