// What stands around the picture of the world in a fight: commanders of seven heroes, the bars of many, and all that
// acts on the player.
#include "bench.h"
#include "gameframes.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chclihero.h"
#include "qv/comm/comm.h"
#include "qv/party/pycli.h"
#include "qv/ui/game/agent/gmagentstatus.h"
#include "qv/ui/game/view/gmwindows.h"
#include "testlib/player/town.h"
#include <string>

static void Say(Player & player, const std::string & text) {
    CommSendChat(std::u16string(text.begin(), text.end()).c_str(), 0);
    player.Wait(50);
}

// The world is drawn with it: that is more than is asked.
BENCH(NamesAndChat) {
    constexpr u32 LINES = 512, FRAMES = 400;
    constexpr f64 WANTED = 0.003;
    QuietPlayer player;
    EnterTown(player);
    Say(player, "/crowd 200");
    AvSetNameMask(AV_TYPE_CHAR);  // everybody's name is seen
    for (u32 line = 0; line < LINES; ++line) Say(player, "Lantern " + std::to_string(line) + " is lit.");
    player.Wait(2000);
    SetDrawingAside();
    BenchReport("names_200_chat_512_frames_per_s", 1 / Percentile(FrameTimes(player, FRAMES), 50), 1 / WANTED,
                1);
}

BENCH(Fight) {
    constexpr u32 HEROES = 3, EFFECTS = 30, BARS = 24, FRAMES = 400, FIRST_BAR = 0x7000;
    constexpr f64 WANTED = 0.001;
    QuietPlayer player;
    EnterTown(player);
    for (u32 hero = 1; hero <= HEROES; ++hero) {  // no more come along in the sandbox: some have two windows
        CharCliHeroAddToParty(hero);
        player.WaitUntil([=] { return PartyCliGetHeroCount() == hero; });
    }
    TravelTo(player, WILDS);
    player.WaitUntil([] { return PartyCliGetHeroCount() == HEROES; });
    player.Wait(1000);
    SetDrawingAside();
    const f64 without = Percentile(FrameTimes(player, FRAMES), 50);
    const auto agentOf = [](u32 number) { return PartyCliGetHero(0, number % HEROES)->agent; };
    for (u32 i = 0; i < GM_HEROES; ++i)
        FrameSend(GmViewOpenWindow(GameView(), static_cast<GmWindow>(GM_WINDOW_COMMANDER1 + i)),
                  GmSetAgent{agentOf(i)});
    for (u32 i = 0; i < BARS; ++i) {
        const u32 agent = agentOf(i);
        const FrameId bar =
            FrameCreate(FRAME_ROOT, GM_AGENT_STATUS_HEALTH, FIRST_BAR + i, GmAgentStatusProc, &agent);
        FrameSetRect(bar, {10, 20 + 24 * static_cast<f32>(i)}, {160, 20});
    }
    for (u32 skill = 1; skill <= EFFECTS; ++skill) Say(player, "/buff " + std::to_string(skill));
    const f64 with = Percentile(FrameTimes(player, FRAMES), 50);
    BenchReport("fight_frames_per_s", 1 / std::max(with - without, 1e-6), 1 / WANTED, 1);
}
