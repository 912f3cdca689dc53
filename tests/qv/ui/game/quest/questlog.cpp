// The quest log, with the quests of the sandbox's game server.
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
static u32 GetActiveQuest() {
    QuestMarker marker = {};
    return CharCliQuestGetActive(&marker) ? marker.quest : 0;
}

TEST(QuestLog, QuestsCanBeActivatedAndAbandoned) {
    constexpr u32 STRANGER_QUEST = 101, WOLF_QUEST = 102, LIGHT_QUEST = 104;
    Player player;
    const FrameId view = EnterTown(player);
    const auto sendCommand = [&](const char16_t * command) {
        EXPECT_TRUE(CommSendChat(command, 0));
        player.Wait(300);
    };
    const FrameId questLog = GmViewOpenWindow(view, GM_WINDOW_QUESTS);
    ASSERT_TRUE(questLog);
    player.WaitUntil([&] { return player.CanSee("Find Bram Oddly"); });  // every character's first quest
    EXPECT_EQ(GetActiveQuest(), STRANGER_QUEST);

    // A new quest is shown immediately and becomes the active one.
    sendCommand(u"/quest 1");
    player.WaitUntil([&] { return player.CanSee("Defeat wolves"); });
    EXPECT_EQ(GetActiveQuest(), WOLF_QUEST);
    sendCommand(u"/quest 3");
    sendCommand(u"/questgoeson 1");
    player.Click("Teeth in the Reeds");
    player.WaitUntil([&] { return player.CanSee("(1 of 3)"); });
    EXPECT_EQ(GetActiveQuest(), WOLF_QUEST);
    player.TakeScreenshot("quest_log");

    // A changed destination of another quest is no new quest, and does not change the active one.
    {
        QuestInfo lightQuest = {};
        ASSERT_TRUE(CharCliQuestGetInfo(LIGHT_QUEST, &lightQuest));
        QuestMsg movedQuest = {
            .quest = LIGHT_QUEST, .flags = lightQuest.flags, .position = {{100, 100}, 0, TOWN}};
        StrCopy(movedQuest.category, reinterpret_cast<const char16_t *>(lightQuest.category),
                ArrayLength(movedQuest.category));
        StrCopy(movedQuest.name, reinterpret_cast<const char16_t *>(lightQuest.name),
                ArrayLength(movedQuest.name));
        EventSpy<NotifyText> notices;
        TopicHarness::Receive(movedQuest);
        EXPECT_EQ(notices.TakeCount(), 0u);
        EXPECT_EQ(GetActiveQuest(), WOLF_QUEST);
    }

    // The first quest cannot be abandoned. The others can, after a confirmation.
    player.Click("A Stranger at the Well");
    EXPECT_EQ(GetActiveQuest(), STRANGER_QUEST);
    player.Click("A Light for the Gate");
    EXPECT_EQ(GetActiveQuest(), LIGHT_QUEST);
    player.Click("Abandon");
    player.Click("Cancel");
    EXPECT_EQ(CountQuests(), 3u);
    player.Click("Abandon");
    player.TakeScreenshot("quest_abandon");
    player.Click("OK");
    player.WaitUntil([&] { return CountQuests() == 2; });
    EXPECT_FALSE(player.CanSee("A Light for the Gate"));
    EXPECT_FALSE(player.CanSee("Errands in Town")) << "an empty group must disappear";
    EXPECT_EQ(GetActiveQuest(), STRANGER_QUEST) << "another quest becomes the active one";

    // A quest that is done except for the reward. Mission objectives are listed beside the quests.
    sendCommand(u"/questgoeson 0");
    player.WaitUntil([&] { return player.CanSee("A Stranger at the Well (done)"); });
    sendCommand(u"/objective");
    player.Click("Mission objectives");
    player.WaitUntil([&] { return player.CanSee("Hold the bridge until the tide returns."); });
    EXPECT_EQ(GetActiveQuest(), 0u) << "selecting the mission deactivates the quest";
}
