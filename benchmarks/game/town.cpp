// A frame of the whole game in a full town, the windows over it, and the memory that it takes.
#include "bench.h"
#include "benchgame.h"
#include "qv/agentview/avapi.h"
#include "qv/comm/comm.h"
#include "qv/ui/game/view/gmwindows.h"
#include <algorithm>
#include <string>
#include <vector>

template <class T>
static f64 Percentile(std::vector<T> values, usize percent) {
    std::sort(values.begin(), values.end());
    return static_cast<f64>(values[values.size() * percent / 100]);
}

static void EnterFullTown(Player & player, const char16_t * crowd) {
    EnterTown(player);
    CommSendChat(crowd, 0);
    AvSetNameMask(AV_TYPE_CHAR);  // everybody's name is seen
    player.Wait(3000);
}

static void Measure(const std::string & name, const char16_t * crowd, f64 wantedSeconds, bool countsHeap) {
    constexpr u32 WARM_FRAMES = 1000, LEAST_FRAMES = 300;  // until everybody's clothes have come
    constexpr f64 WANTED_CALLS = 50, WANTED_BYTES = 300e6;
    f64 before = 0;
    DrawNothing();
    Player player({.onServersReady = [&] { before = HeapBytes(); }});
    EnterFullTown(player, crowd);
    for (const u32 window : {'I', 'K', 'H'}) player.PressKey(window);
    player.Wait(1000);
    std::vector<f64> frames;
    std::vector<u64> calls;
    f64 spent = 0;
    for (u32 i = 0; i < WARM_FRAMES + LEAST_FRAMES || spent < BenchMaxSeconds(); ++i) {
        const u64 callsBefore = HeapCalls();
        const f64 seconds = SecondsOf([&] { player.StepFrame(); });
        if (i < WARM_FRAMES) continue;
        calls.push_back(HeapCalls() - callsBefore);
        frames.push_back(seconds);
        spent += seconds;
    }
    BenchReport((name + "_frames_per_s").c_str(), 1 / Percentile(frames, 50), 1 / wantedSeconds, 1);
    BenchReport((name + "_slowest_hundredth").c_str(), 1 / Percentile(frames, 99), 1 / (2 * wantedSeconds),
                1);
    if (!countsHeap) return;
    BenchReport((name + "_frames_a_heap_call").c_str(), 1 / std::max(Percentile(calls, 50), 1.0),
                1 / WANTED_CALLS, 1);
    BenchReport((name + "_towns_a_gigabyte").c_str(), 1e9 / (HeapBytes() - before), 1e9 / WANTED_BYTES, 1);
}

constexpr f64 WANTED_SECONDS = 0.004;
BENCH(Town200) { Measure("town_200", u"/crowd 200", WANTED_SECONDS, true); }
BENCH(Town400) { Measure("town_400", u"/crowd 400", 2.2 * WANTED_SECONDS, false); }

// What opening a window adds to the frames in which it comes; the slowest of all counts.
BENCH(Windows) {
    constexpr GmWindow WINDOWS[] = {GM_WINDOW_ATTRIBUTES,   GM_WINDOW_TOURNAMENT,  GM_WINDOW_DECK_BUILDER,
                                    GM_WINDOW_FRIENDS,      GM_WINDOW_GUILD,       GM_WINDOW_HELP,
                                    GM_WINDOW_INVENTORY,    GM_WINDOW_ALL_BAGS,    GM_WINDOW_EXTRA_BAG,
                                    GM_WINDOW_MAP,          GM_WINDOW_MERCENARIES, GM_WINDOW_OBSERVE,
                                    GM_WINDOW_PARTY_SEARCH, GM_WINDOW_PVP_ITEMS,   GM_WINDOW_QUESTS,
                                    GM_WINDOW_SCORES,       GM_WINDOW_WEAPON_SETS, GM_WINDOW_MINIONS};
    constexpr const char16_t * SERVICES[] = {u"/merchant 0", u"/merchant 3", u"/service 0", u"/service 1",
                                             u"/service 2",  u"/service 3",  u"/service 4"};
    constexpr u32 COMING = 20;  // frames
    constexpr f64 WANTED_SECONDS = 3 / 60.0;
    DrawNothing();
    Player player;
    EnterTown(player);
    player.Wait(1000);
    const auto frames = [&] {
        for (u32 i = 0; i < COMING; ++i) player.StepFrame();
    };
    f64 slowest = 0;
    const auto measure = [&](const auto & open) {
        const f64 usual = SecondsOf(frames);
        const f64 took = SecondsOf([&] {
            open();
            frames();
        });
        slowest = std::max(slowest, took - usual);
    };
    for (const GmWindow window : WINDOWS) {
        measure([&] { GmViewOpenWindow(GameView(), window); });
        GmViewCloseWindow(GameView(), window);
        player.Wait(500);
    }
    for (const char16_t * command : SERVICES) {
        measure([&] { CommSendChat(command, 0); });
        for (const GmWindow window : {GM_WINDOW_VENDOR, GM_WINDOW_FACTION_VENDOR})
            GmViewCloseWindow(GameView(), window);
        player.Wait(500);
    }
    measure([&] { player.PressKey('M'); });  // the world
    BenchReport("windows_opened_per_s", 1 / slowest, 1 / WANTED_SECONDS, 1);
}
