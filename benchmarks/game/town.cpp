// Frames of the complete game in a crowded town with open windows, and its memory.
#include "bench.h"
#include "benchgame.h"
#include "qv/agentview/avapi.h"
#include "qv/comm/comm.h"
#include "qv/ui/game/view/gmwindows.h"
#include <algorithm>
#include <string>
#include <vector>

// Measures the complete client in a town by the CPU time of the thread that steps it. Measure
// enters a crowd, presses the window keys, discards the warm-up frames and reports the median and
// the slow frames, with heap use on request. The Windows benchmark compares a batch of idle frames
// with a batch that begins by opening something, and keeps the largest difference. In both, the
// device that draws nothing must be set up before the player is constructed.
template <class T>
static f64 Percentile(std::vector<T> values, usize percent) {
    std::sort(values.begin(), values.end());
    // The index rounds down: 300 values at 99 give index 297. There must be at least one value,
    // and percent must be below 100.
    return static_cast<f64>(values[values.size() * percent / 100]);
}

static void EnterCrowdedTown(Player & player, const char16_t * crowd) {
    EnterTown(player);
    CommSendChat(crowd, 0);
    AvSetNameMask(AV_TYPE_CHAR);  // shows all names
    player.Wait(3000);
}

static void Measure(const std::string & name, const char16_t * crowd, f64 targetSeconds, bool countsHeap) {
    constexpr u32 WARM_UP_FRAMES = 1000, MIN_FRAMES = 300;  // WARM_FRAMES: until all clothes are loaded
    constexpr f64 TARGET_HEAP_CALLS = 50, TARGET_BYTES = 300e6;
    f64 startBytes = 0;
    UseNoDrawDevice();
    // The baseline is read when the servers are ready, so heap in use by then is not charged to
    // the town.
    Player player({.onServersReady = [&] { startBytes = HeapBytes(); }});
    EnterCrowdedTown(player, crowd);
    for (const u32 window : {'I', 'K', 'H'}) player.PressKey(window);
    player.Wait(1000);
    std::vector<f64> frames;
    std::vector<u64> calls;
    f64 totalSeconds = 0;
    // Runs at least 1300 frames, and continues until the frames after the warm-up add up to
    // BenchMaxSeconds.
    for (u32 i = 0; i < WARM_UP_FRAMES + MIN_FRAMES || totalSeconds < BenchMaxSeconds(); ++i) {
        const u64 previousCalls = HeapCalls();
        const f64 seconds = MeasureSeconds([&] { player.StepFrame(); });
        if (i < WARM_UP_FRAMES) continue;
        // The difference is taken before either push_back can allocate, so the growth of these
        // vectors is not counted.
        calls.push_back(HeapCalls() - previousCalls);
        frames.push_back(seconds);
        totalSeconds += seconds;
    }
    BenchReport((name + "_frames_per_s").c_str(), 1 / Percentile(frames, 50), 1 / targetSeconds, 1);
    BenchReport((name + "_slowest_hundredth").c_str(), 1 / Percentile(frames, 99), 1 / (2 * targetSeconds),
                1);
    if (!countsHeap) return;
    // A median of zero calls counts as one, which avoids a division by zero. The target of 50
    // calls per frame becomes 0.02 frames per call.
    BenchReport((name + "_frames_a_heap_call").c_str(), 1 / std::max(Percentile(calls, 50), 1.0),
                1 / TARGET_HEAP_CALLS, 1);
    // A town may take 300 MB, which makes the target about 3.3 towns.
    BenchReport((name + "_towns_a_gigabyte").c_str(), 1e9 / (HeapBytes() - startBytes), 1e9 / TARGET_BYTES,
                1);
}

constexpr f64 TARGET_SECONDS = 0.004;
BENCH(Town200) { Measure("town_200", u"/crowd 200", TARGET_SECONDS, true); }
// Twice the crowd may take 8.8 ms instead of 4 ms per frame; heap use is not reported here.
BENCH(Town400) { Measure("town_400", u"/crowd 400", 2.2 * TARGET_SECONDS, false); }

// The time that opening a window adds to the next frames. Reports the slowest window.
BENCH(Windows) {
    constexpr GmWindow WINDOWS[] = {GM_WINDOW_ATTRIBUTES,   GM_WINDOW_TOURNAMENT,  GM_WINDOW_DECK_BUILDER,
                                    GM_WINDOW_FRIENDS,      GM_WINDOW_GUILD,       GM_WINDOW_HELP,
                                    GM_WINDOW_INVENTORY,    GM_WINDOW_ALL_BAGS,    GM_WINDOW_EXTRA_BAG,
                                    GM_WINDOW_MAP,          GM_WINDOW_MERCENARIES, GM_WINDOW_OBSERVE,
                                    GM_WINDOW_PARTY_SEARCH, GM_WINDOW_PVP_ITEMS,   GM_WINDOW_QUESTS,
                                    GM_WINDOW_SCORES,       GM_WINDOW_WEAPON_SETS, GM_WINDOW_MINIONS};
    constexpr const char16_t * SERVICES[] = {u"/merchant 0", u"/merchant 3", u"/service 0", u"/service 1",
                                             u"/service 2",  u"/service 3",  u"/service 4"};
    constexpr u32 OPENING_FRAMES = 20;
    constexpr f64 TARGET_SECONDS = 3 / 60.0;
    UseNoDrawDevice();
    Player player;
    EnterTown(player);
    player.Wait(1000);
    const auto frames = [&] {
        for (u32 i = 0; i < OPENING_FRAMES; ++i) player.StepFrame();
    };
    f64 slowest = 0;
    const auto measure = [&](const auto & open) {
        // Idle time is measured afresh before each opening, so anything that earlier ones left
        // running is in both batches and cancels out.
        const f64 idleSeconds = MeasureSeconds(frames);
        const f64 openSeconds = MeasureSeconds([&] {
            open();
            frames();
        });
        slowest = std::max(slowest, openSeconds - idleSeconds);
    };
    for (const GmWindow window : WINDOWS) {
        measure([&] { GmViewOpenWindow(GameView(), window); });
        // Closed again, with a pause, so that the next idle batch does not include this window.
        GmViewCloseWindow(GameView(), window);
        player.Wait(500);
    }
    for (const char16_t * command : SERVICES) {
        measure([&] { CommSendChat(command, 0); });
        // The loop does not track which window a command opened, so it closes both kinds.
        for (const GmWindow window : {GM_WINDOW_VENDOR, GM_WINDOW_FACTION_VENDOR})
            GmViewCloseWindow(GameView(), window);
        player.Wait(500);
    }
    // Comes last because nothing closes the map afterwards.
    measure([&] { player.PressKey('M'); });  // the world map
    BenchReport("windows_opened_per_s", 1 / slowest, 1 / TARGET_SECONDS, 1);
}
