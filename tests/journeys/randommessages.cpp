// The client receives random server messages while all windows are open. It must not crash, and no ASSERT or VERIFY may fail.
// To send more of them:
//
//     MESSAGES=20000 TEST_SEED=2 ./check journeys
#include "testlib/randommessages.h"
#include "qv/state/msg/msclicreate.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uiapi.h"
#include "testlib/player/town.h"
#include <cstdlib>

static void OpenAllWindows(FrameId view) {
    constexpr GmWindow WINDOWS[] = {
        GM_WINDOW_ATTRIBUTES, GM_WINDOW_TOURNAMENT,   GM_WINDOW_DECK_BUILDER, GM_WINDOW_FEATS,
        GM_WINDOW_FRIENDS,    GM_WINDOW_GUILD,        GM_WINDOW_STYLIST,      GM_WINDOW_HELP,
        GM_WINDOW_INVENTORY,  GM_WINDOW_ALL_BAGS,     GM_WINDOW_EXTRA_BAG,    GM_WINDOW_WEAPON_SETS,
        GM_WINDOW_MAP,        GM_WINDOW_MERCENARIES,  GM_WINDOW_OBSERVE,      GM_WINDOW_BATTLE,
        GM_WINDOW_MINIONS,    GM_WINDOW_PARTY_SEARCH, GM_WINDOW_PVP_ITEMS,    GM_WINDOW_QUESTS,
        GM_WINDOW_SCORES,
    };
    for (const GmWindow window : WINDOWS) GmViewOpenWindow(view, window);
}

TEST(Client, SurvivesRandomServerMessages) {
    const char * const variable = std::getenv("MESSAGES");
    const u32 messageCount = variable ? static_cast<u32>(std::atoi(variable)) : 250;
    Player player;
    const FrameId view = EnterTown(player);
    TestRandom random;
    MsgDecoder decoder;
    const MsgChannel & channel = *MsgChannelFind(MSG_PROTOCOL_GAME, 0);
    // Some messages end the game.
    for (u32 i = 0; i < messageCount && UiGetState() == UI_STATE_GAME; ++i) {
        if (i % 250 == 0) OpenAllWindows(view);
        u8 bytes[400], buffer[MSG_MAX_WIRE_BYTES];
        random.Fill(bytes, sizeof(bytes));
        const u32 messageBytes = RandomMessages(bytes, sizeof(bytes)).Write(channel, buffer);
        const u32 messageId = buffer[0] | buffer[1] << 8;
        if (messageId == CreateDoneMsg::ID) continue;  // leads to the character list
        EXPECT_TRUE(decoder.Receive(channel, messageBytes, buffer, 0));
        if (i % 5 == 0) player.Wait(30);
        ASSERT_FALSE(HasFailure()) << "message " << i << ", " << messageId;
    }
    player.StepFrame();
}
