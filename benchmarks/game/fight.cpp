// The interface during a fight: hero commander windows, health bars, effects on the player, names and chat.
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

// Measures two loads on the interface by the median CPU time of a frame. SendChat passes both
// plain lines and slash commands, which set up the crowd and the effects, and waits after each so
// that the client can process it. NamesAndChat reports whole frames, while Fight subtracts a
// baseline taken before its windows, bars and effects exist. Both disable the back end before
// their first measurement.
static void SendChat(Player & player, const std::string & text) {
    CommSendChat(std::u16string(text.begin(), text.end()).c_str(), 0);
    player.Wait(50);
}

// The target is for names and chat alone, but the measurement also includes the world.
BENCH(NamesAndChat) {
    constexpr u32 LINES = 512, FRAMES = 400;
    constexpr f64 TARGET_SECONDS = 0.003;
    NoDrawPlayer player;
    EnterTown(player);
    SendChat(player, "/crowd 200");
    AvSetNameMask(AV_TYPE_CHAR);  // shows all names
    for (u32 line = 0; line < LINES; ++line) SendChat(player, "Lantern " + std::to_string(line) + " is lit.");
    player.Wait(2000);
    DisableBackEnd();
    BenchReport("names_200_chat_512_frames_per_s", 1 / Percentile(MeasureFrames(player, FRAMES), 50),
                1 / TARGET_SECONDS, 1);
}

BENCH(Fight) {
    constexpr u32 HEROES = 3, EFFECTS = 30, BARS = 24, FRAMES = 400, FIRST_BAR = 0x7000;
    constexpr f64 TARGET_SECONDS = 0.001;
    NoDrawPlayer player;
    EnterTown(player);
    for (u32 hero = 1; hero <= HEROES;
         ++hero) {  // the sandbox allows three heroes, so some have several windows
        CharCliHeroAddToParty(hero);
        // Each hero has to arrive before the next is added, since the condition wants exactly this
        // count.
        player.WaitUntil([=] { return PartyCliGetHeroCount() == hero; });
    }
    TravelTo(player, WILDS);
    player.WaitUntil([] { return PartyCliGetHeroCount() == HEROES; });
    player.Wait(1000);
    DisableBackEnd();
    const f64 baselineSeconds = Percentile(MeasureFrames(player, FRAMES), 50);
    // The number wraps around: with three heroes, index 3 gives the first hero again and index 23
    // the third.
    const auto getHeroAgent = [](u32 number) { return PartyCliGetHero(0, number % HEROES)->agent; };
    for (u32 i = 0; i < GM_MAX_COMMANDERS; ++i)
        FrameSend(GmViewOpenWindow(GameView(), static_cast<GmWindow>(GM_WINDOW_COMMANDER1 + i)),
                  GmSetAgent{getHeroAgent(i)});
    for (u32 i = 0; i < BARS; ++i) {
        const u32 agent = getHeroAgent(i);
        const FrameId bar =
            FrameCreate(FRAME_ROOT, GM_AGENT_STATUS_HEALTH, FIRST_BAR + i, GmAgentStatusProc, &agent);
        // Bars are 20 high and 24 apart, so they do not overlap: bar 0 starts at 20, bar 23 at
        // 572.
        FrameSetRect(bar, {10, 20 + 24 * static_cast<f32>(i)}, {160, 20});
    }
    for (u32 skill = 1; skill <= EFFECTS; ++skill) SendChat(player, "/buff " + std::to_string(skill));
    const f64 fightSeconds = Percentile(MeasureFrames(player, FRAMES), 50);
    // The floor of a microsecond keeps the rate finite and positive if the fight frames are no
    // slower than the baseline.
    BenchReport("fight_frames_per_s", 1 / std::max(fightSeconds - baselineSeconds, 1e-6), 1 / TARGET_SECONDS,
                1);
}
