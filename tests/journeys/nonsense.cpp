// The server says nonsense, thousands of times, while all windows are open. Whatever they show of it: the client stays, and no
// check fails.
//
//     MESSAGES=20000 TEST_SEED=2 ./check journeys
#include "qv/state/msg/msclicreate.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uiapi.h"
#include "testlib/player/town.h"
#include "testlib/wildmessages.h"
#include <cstdlib>

static void OpenAllWindows(FrameId view) {
    constexpr GmWindow WITHOUT_PARAM[] = {
        GM_WINDOW_ATTRIBUTES, GM_WINDOW_TOURNAMENT,   GM_WINDOW_DECK_BUILDER, GM_WINDOW_FEATS,
        GM_WINDOW_FRIENDS,    GM_WINDOW_GUILD,        GM_WINDOW_STYLIST,      GM_WINDOW_HELP,
        GM_WINDOW_INVENTORY,  GM_WINDOW_ALL_BAGS,     GM_WINDOW_EXTRA_BAG,    GM_WINDOW_WEAPON_SETS,
        GM_WINDOW_MAP,        GM_WINDOW_MERCENARIES,  GM_WINDOW_OBSERVE,      GM_WINDOW_BATTLE,
        GM_WINDOW_MINIONS,    GM_WINDOW_PARTY_SEARCH, GM_WINDOW_PVP_ITEMS,    GM_WINDOW_QUESTS,
        GM_WINDOW_SCORES,
    };
    for (const GmWindow window : WITHOUT_PARAM) GmViewOpenWindow(view, window);
}

TEST(Journey, AServerTalksNonsense) {
    const char * const asked = std::getenv("MESSAGES");
    const u32 messages = asked ? static_cast<u32>(std::atoi(asked)) : 250;
    Player player;
    const FrameId view = EnterTown(player);
    TestRandom random;
    MsgDecoder decoder;
    const MsgChannel & channel = *MsgChannelFind(MSG_PROTOCOL_GAME, 0);
    // Something may still lead out of the world.
    for (u32 i = 0; i < messages && UiGetState() == UI_STATE_GAME; ++i) {
        if (i % 250 == 0) OpenAllWindows(view);
        u8 bytes[400], piece[MSG_MAX_WIRE_BYTES];
        random.Fill(bytes, sizeof(bytes));
        const u32 count = RandomMessages(bytes, sizeof(bytes)).Write(channel, piece);
        const u32 number = piece[0] | piece[1] << 8;
        if (number == CreateDoneMsg::ID) continue;  // leads to the selection
        EXPECT_TRUE(decoder.Receive(channel, count, piece, 0));
        if (i % 5 == 0) player.Wait(30);
        ASSERT_FALSE(HasFailure()) << "message " << i << ", " << number;
    }
    player.StepFrame();
}
