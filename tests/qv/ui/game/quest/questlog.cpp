// The quest log as the player uses it, in the town where the quests come from.
#include "base/rtl/str.h"
#include "qv/char/chcliquest.h"
#include "qv/comm/comm.h"
#include "qv/state/msg/chcliquest.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include "testlib/player/town.h"
#include "testlib/topicharness.h"

static u32 CountQuests() {
    u32 cursor = 0, count = 0;
    while (CharCliQuestEnum(&cursor) >= 0) ++count;
    return count;
}
static u32 ActiveQuest() {
    QuestMarker marker = {};
    return CharCliQuestGetActive(&marker) ? marker.quest : 0;
}

TEST(QuestLog, TakesFollowsAndGivesUp) {
    constexpr u32 STRANGER = 101, WOLVES = 102, LIGHT = 104;
    Player player;
    const FrameId view = EnterTown(player);
    const auto say = [&](const char16_t * command) {
        EXPECT_TRUE(CommSendChat(command, 0));
        player.Wait(300);
    };
    const FrameId log = GmViewOpenWindow(view, GM_WINDOW_QUESTS);
    ASSERT_TRUE(log);
    player.WaitUntil(
        [&] { return player.CanSee("Find Bram Oddly"); });  // the quest that everybody begins with
    EXPECT_EQ(ActiveQuest(), STRANGER);

    // A new one is shown at once, and is the active one.
    say(u"/quest 1");
    player.WaitUntil([&] { return player.CanSee("Defeat marsh wolves"); });
    EXPECT_EQ(ActiveQuest(), WOLVES);
    say(u"/quest 3");
    say(u"/questgoeson 1");
    player.Click("Teeth in the Reeds");
    player.WaitUntil([&] { return player.CanSee("(1 of 3)"); });
    EXPECT_EQ(ActiveQuest(), WOLVES);
    player.TakeScreenshot("quest_log");

    // Another one leads elsewhere now: that is no new one, and he goes on with his.
    {
        QuestInfo light = {};
        ASSERT_TRUE(CharCliQuestGetInfo(LIGHT, &light));
        QuestMsg moved = {.quest = LIGHT, .flags = light.flags, .position = {{100, 100}, 0, TOWN}};
        StrCopy(moved.category, reinterpret_cast<const char16_t *>(light.category),
                ArrayLength(moved.category));
        StrCopy(moved.name, reinterpret_cast<const char16_t *>(light.name), ArrayLength(moved.name));
        EventSpy<NotifyText> notices;
        TopicHarness::Receive(moved);
        EXPECT_EQ(notices.TakeCount(), 0u);
        EXPECT_EQ(ActiveQuest(), WOLVES);
    }

    // This one cannot be given up, the others can, after a question.
    player.Click("A Stranger at the Well");
    EXPECT_EQ(ActiveQuest(), STRANGER);
    player.Click("A Light for the Gate");
    EXPECT_EQ(ActiveQuest(), LIGHT);
    player.Click("Abandon");
    player.Click("Cancel");
    EXPECT_EQ(CountQuests(), 3u);
    player.Click("Abandon");
    player.TakeScreenshot("quest_abandon");
    player.Click("OK");
    player.WaitUntil([&] { return CountQuests() == 2; });
    EXPECT_FALSE(player.CanSee("A Light for the Gate"));
    EXPECT_FALSE(player.CanSee("Errands in Town")) << "nobody lies in this group any more";
    EXPECT_EQ(ActiveQuest(), STRANGER) << "another one shows the way";

    // Done but for the reward; the mission's own objectives stand beside the quests.
    say(u"/questgoeson 0");
    player.WaitUntil([&] { return player.CanSee("A Stranger at the Well (done)"); });
    say(u"/objective");
    player.Click("Mission objectives");
    player.WaitUntil([&] { return player.CanSee("Hold the bridge until the tide returns."); });
    EXPECT_EQ(ActiveQuest(), 0u) << "the mission is chosen";
}
