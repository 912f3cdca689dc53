// The sandbox's game must leave the processor to the client.
#include "bench.h"
#include "sandbox/peer/game/gamepeople.h"
#include <chrono>

// 200 people, all of them on their way, and one client who hears of each.
BENCH(GameTick) {
    constexpr u32 WALKERS = 200, TICKS = 2000, TICK_MS = 50;
    constexpr f64 WANTED_SECONDS = 0.002;
    PeerGame      game;
    GameCharacter character;
    GamePlayer    player;
    usize         heard = 0;
    player.character = &character;
    player.output = [&](const std::vector<u8> & data) { heard += data.size(); };
    game.Enter(&player, {.map = 5});
    game.Show(&player);
    GameAddCrowd(*player.instance, WALKERS);
    const auto start = std::chrono::steady_clock::now();
    for (u32 tick = 0; tick < TICKS; ++tick) {
        for (auto & [id, agent] : GameGetWorld(*player.instance).agents)
            if (agent.legs.empty())
                GameWalkTo(*player.instance, agent,
                           {static_cast<f32>(id * 37 % 1000), static_cast<f32>(tick * 91 % 1000)});
        game.Tick(TICK_MS);
    }
    const std::chrono::duration<f64> seconds = std::chrono::steady_clock::now() - start;
    BenchKeep(heard);
    BenchReport("game_ticks_of_200_per_s", TICKS / seconds.count(), 1 / WANTED_SECONDS, 1);
    game.Leave(&player);
}
