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
    constexpr u32 BUBBLES = 0x2000000, FLOATS = 0x1000000;
    Player player;
    FrameId view = EnterTown(player);
    const auto text = [&](u32 code) {
        return FrameGetChild(FrameGetChild(view, GM_CHILD_AGENT_TEXTS), code);
    };
    u32 cursor = 0;
    ChatLogLine first = {};
    ASSERT_TRUE(ChatLogGetNext(&cursor, &first));
    const std::u16string_view firstText = reinterpret_cast<const char16_t *>(first.text);
    EXPECT_NE(firstText.find(u"Bram Oddly"), firstText.npos)
        << "new players must read the introduction first";
    const Coord3f position = AvGetPosition(CharCliAgentGetControlled());
    SendChat(player, "we want water");
    player.WaitUntil([&] { return player.CanSee("we want water"); });
    EXPECT_EQ(AvGetPosition(CharCliAgentGetControlled()).x, position.x)
        << "typing must not move the character";
    EXPECT_TRUE(text(BUBBLES + CharCliAgentGetControlled()));
    player.Wait(200);
    player.TakeScreenshot("chat_town");
    ChatLogDump();
    player.WaitUntil([&] { return player.CanSee("~/Documents/Thalvenar/qv001.txt"); });

    view = TravelTo(player, WILDS);
    player.PressKey(GmGetActionKey(CONST_KEY_TARGET_NEAREST_FOE));
    const u32 enemy = AvSelectGetTarget();
    ASSERT_TRUE(enemy);
    SendChat(player, "/damage 25");
    player.WaitUntil([=] { return text(FLOATS + enemy) || text(FLOATS + CharCliAgentGetControlled()); });
    player.Wait(400);
    player.TakeScreenshot("chat_damage");
}
