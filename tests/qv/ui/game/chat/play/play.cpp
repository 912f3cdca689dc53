// Chat, speech bubbles and damage numbers in the world.
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/chat/chat.h"
#include "qv/const/constkey.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/view/gmviewint.h"
#include "testlib/player/town.h"

static void SendChat(Player & player, const std::string & line) {
    player.PressKey(OS_KEY_ENTER);
    player.Type(line);
    player.PressKey(OS_KEY_ENTER);
}

TEST(ChatInWorld, LinesBubblesAndDamageAreShown) {
    constexpr u32 FIRST_BUBBLE = 0x2000000, FIRST_FLOAT = 0x1000000;
    Player player;
    FrameId view = EnterTown(player);
    const auto findAgentText = [&](u32 childCode) {
        return FrameGetChild(FrameGetChild(view, GM_CHILD_AGENT_TEXTS), childCode);
    };
    u32 cursor = 0;
    ChatLogLine firstLine = {};
    ASSERT_TRUE(ChatLogGetNext(&cursor, &firstLine));
    const std::u16string_view firstText = reinterpret_cast<const char16_t *>(firstLine.text);
    EXPECT_NE(firstText.find(u"Bram Oddly"), firstText.npos)
        << "new players must read the introduction first";
    const Coord3f position = AvGetPosition(CharCliAgentGetControlled());
    SendChat(player, "we want water");
    player.WaitUntil([&] { return player.CanSee("we want water"); });
    EXPECT_EQ(AvGetPosition(CharCliAgentGetControlled()).x, position.x)
        << "typing must not move the character";
    EXPECT_TRUE(findAgentText(FIRST_BUBBLE + CharCliAgentGetControlled()));
    player.Wait(200);
    player.TakeScreenshot("chat_town");
    ChatLogDump();
    player.WaitUntil([&] { return player.CanSee("~/Documents/Thalvenar/qv001.txt"); });

    view = TravelTo(player, WILDS);
    player.PressKey(GmGetActionKey(CONST_KEY_TARGET_NEAREST_FOE));
    const u32 enemy = AvSelectGetTarget();
    ASSERT_TRUE(enemy);
    SendChat(player, "/damage 25");
    player.WaitUntil([=] {
        return findAgentText(FIRST_FLOAT + enemy) || findAgentText(FIRST_FLOAT + CharCliAgentGetControlled());
    });
    player.Wait(400);
    player.TakeScreenshot("chat_damage");
}
