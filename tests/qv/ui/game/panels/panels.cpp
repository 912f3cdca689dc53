// Panels for rewards and unlocked content, the help guide, mission selection, and the introduction of teams before a
// match.
#include "engine/controls/ctltext.h"
#include "engine/frame/frame.h"
#include "qv/comm/comm.h"
#include "qv/const/constskill.h"
#include "qv/party/pycli.h"
#include "qv/state/msg/chcliquest.h"
#include "qv/state/msg/mscli.h"
#include "qv/ui/game/panels/gmpanels.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/shared/uiframequeue.h"
#include "testlib/player/gameharness.h"
#include "testlib/player/town.h"
#include "testlib/topicharness.h"
#include <cmath>

namespace {

struct PanelHarness : GameHarness {
    PanelHarness() : GameHarness({TOPIC_MSCLI, TOPIC_ACCTCLIUNLOCK, TOPIC_CHCLIREWARD}) {
        ServerPlayer().Send(MissionInstanceMsg{.map = TOWN, .ownMap = TOWN, .kind = MISSION_MAP_OUTPOST});
        AnswerRequests();
    }
    FrameId OpenPanel(FrameProc proc, const Coord2f & size, FrameParam param = nullptr) {
        const FrameId panel = FrameCreate(FRAME_ROOT, 0, 1, proc, param);
        FrameSetRect(panel, {100, 100}, size);
        Advance(600);
        return panel;
    }
};

}  // namespace

TEST(GamePanels, UnlockedContentIsNamed) {
    PanelHarness panels;
    panels.SendCommand("unlock hero");
    const struct {
        GmUnlock unlock;
        const char * title;
    } UNLOCKS[] = {{{GmUnlock::HERO, 1}, "New hero"},
                   {{GmUnlock::SKILL, 3}, "New hero skill"},
                   {{GmUnlock::ITEM, 1}, "New equipment"},
                   {{GmUnlock::MISSION, WILDS}, "New location"}};
    constexpr u32 PRIORITY = 0;
    const FrameId queue = panels.OpenPanel(UiFrameQueueProc, {300, 200}, &PRIORITY);
    for (const auto & row : UNLOCKS) {
        const FrameId blurb = UiFrameQueueAdd(queue, {0, 0, UnlockBlurbProc, &row.unlock});
        panels.Advance(1500);
        EXPECT_TRUE(panels.Find(row.title));
        panels.TakeScreenshot(row.title);
        if (FrameIsValid(blurb)) FrameDestroy(blurb);
        panels.WaitUntilStill();
    }
}

TEST(GamePanels, RewardIsReplacedByNextOneThenCloses) {
    PanelHarness panels;
    const FrameId rewardPanel = panels.OpenPanel(QuestDoneProc, {800, 600});
    panels.SendCommand("reward");
    panels.Advance(1800);
    EXPECT_TRUE(panels.Find("The lanterns on the north quay"));
    EXPECT_TRUE(panels.Find("500 experience and 2 skill points"));
    panels.SendCommand("reward medal");
    panels.Advance(1800);
    EXPECT_FALSE(panels.Find("500 experience and"));
    EXPECT_TRUE(panels.Find("Silver"));
    panels.TakeScreenshot("reward medal");
    panels.Advance(20000);
    EXPECT_FALSE(FrameIsValid(rewardPanel)) << "it closes automatically";
}

TEST(GamePanels, HelpGuideListsCurrentTopics) {
    PanelHarness panels;
    HelpGuideCreate();
    for (u32 skill = 1; skill <= 20; ++skill) HelpGuideNoteSkill(skill);
    HelpGuideNoteMission(TOWN, MISSION_MAP_OUTPOST);
    HelpGuideNoteMission(WILDS, MISSION_MAP_GAME);
    panels.OpenPanel(HelpGuideProc, {360, 500});
    EXPECT_TRUE(panels.Find("(wilderness)"));
    EXPECT_TRUE(panels.Find("(town)"));
    panels.TakeScreenshot("help");
    EXPECT_FALSE(panels.Find("Quests")) << "the player has no quest";
    QuestMsg quest = {.quest = 7};
    GameCopyText(quest.name, TextEncode(TEXT_UNKNOWN));
    TopicHarness::Receive(quest);
    panels.Advance(200);
    EXPECT_TRUE(panels.Find("Quests"));
    TopicHarness::Receive(QuestRemovedMsg{.quest = 7});
    panels.Advance(200);
    EXPECT_FALSE(panels.Find("Quests")) << "the quest was removed";
    panels.ClickText("Recent locations");
    EXPECT_FALSE(panels.Find("(wilderness)"));
    EXPECT_TRUE(panels.Find("Guides"));
    HelpGuideDestroy();
}

TEST(GamePanels, RandomMissionPicksListedMapAndOpponent) {
    static GmMissionChosen s_chosen;
    static constexpr u32 MAPS[] = {6, 7};
    static const MissionOpponent FOES[] = {{11, TextId{26930}, TextId{26932}},
                                           {12, TextId{26931}, TextId{26933}}};
    const MissionChoice choice = {ArrayLength(MAPS), MAPS, ArrayLength(FOES), FOES};
    PanelHarness panels;
    FrameSubclass(panels.OpenPanel(MissionSelectProc, {400, 400}, &choice), [](const FrameMsg & msg) {
        if (msg.id == FrameMsgNotify::ID)
            if (const auto * chosen = msg.Data<FrameMsgNotify>().notify.As<GmMissionChosen>())
                s_chosen = *chosen;
        FrameCallBaseProc(msg);
    });
    EXPECT_TRUE(panels.Find("Random mission"));
    panels.TakeScreenshot("missions");
    panels.ClickText("Enter");
    EXPECT_TRUE(s_chosen.map == 6 || s_chosen.map == 7) << s_chosen.map;
    EXPECT_TRUE(s_chosen.foe == 11 || s_chosen.foe == 12) << s_chosen.foe;
}

TEST(GamePanels, MatchIntroducesTeamsAndEndsWithVictory) {
    constexpr u32 ARENA = 7;
    Player player;
    EnterTown(player);
    const FrameId view = TravelTo(player, ARENA);
    player.WaitUntil([&] { return player.CanSee("Lamplighters"); });  // the guild of the player's leader
    player.Wait(3500);
    EXPECT_TRUE(player.CanSee("Wardens of the Reed"));
    player.TakeScreenshot("match");
    constexpr u32 FIRST_CARD = 0, EMBLEM = 3;
    const FrameId card = FrameGetChild(FrameGetChild(view, GM_CHILD_MATCH), FIRST_CARD);
    const std::vector<u32> emblem = player.TakeScreenshot("match_emblem", FrameGetChild(card, EMBLEM));
    const auto isBlue = [](u32 argb) { return (argb & 0xFF) > 2 * (argb >> 16 & 0xFF); };
    const usize side = static_cast<usize>(std::sqrt(emblem.size())), row = side * 3 / 8 * side;
    ASSERT_GT(side, 0u);
    EXPECT_TRUE(isBlue(emblem[row + side / 8])) << "the team's colour, beside the cape";
    EXPECT_FALSE(isBlue(emblem[row + side / 2])) << "the orange tower on the cape";
    // The rank's text may arrive after the first layout.
    constexpr u32 TERRITORY = 1, RANK = 2;
    const FrameId rank = FrameGetChild(card, RANK);
    CtlTextSetText(rank, u"");
    FrameInvalidateLayout(card);
    player.StepFrame();
    CtlTextSetText(rank, u"Rank: 1");
    player.StepFrame();
    const FrameGeometry rankGeometry = FrameGetGeometry(rank);
    EXPECT_LE(rankGeometry.position.y + rankGeometry.size.y,
              FrameGetGeometry(FrameGetChild(card, TERRITORY)).position.y);
    FrameSetOpacity(card, 0);
    player.Wait(100);
    EXPECT_FALSE(isBlue(player.TakeScreenshot("match_faded", FrameGetChild(card, EMBLEM))[row + side / 8]));
    player.Wait(12000);
    EXPECT_FALSE(FrameGetChild(view, GM_CHILD_MATCH));
    constexpr u32 LOGOUT_KEY = 0x2B;
    constexpr char LOSS_WARNING[] = "This match will count as a loss.";
    player.PressKey(LOGOUT_KEY);
    EXPECT_TRUE(player.CanSee(LOSS_WARNING));
    player.Click("No");

    // A team wins after a number of kills.
    for (u32 kills = 0; kills < 60 && !player.CanSee("Your team has won"); ++kills) {
        ASSERT_TRUE(CommSendChat(u"/death other", 0));
        player.Wait(1000);
    }
    EXPECT_TRUE(player.CanSee("Your team has won"));
    player.TakeScreenshot("match_won");
    player.PressKey(LOGOUT_KEY);
    EXPECT_TRUE(player.CanSee("Log out?") && !player.CanSee(LOSS_WARNING));
    player.WaitUntil([] { return MissionCliGetMapId() == TOWN; });
}
