// A frame of the whole game in a full town: what it costs the event thread while nothing is drawn.
#include "testlib/player/town.h"
#include "bench.h"
#include "engine/gr/core/grqueue.h"
#include "engine/gr/ddi.h"
#include "qv/agentview/avapi.h"
#include "qv/comm/comm.h"
#include <algorithm>
#include <ctime>
#include <string>
#include <vector>

// --- Calls of the heap, of this thread alone ------------------------------------------------------------

static thread_local u64 t_heapCalls;

extern "C" {
void * __libc_malloc(usize bytes);
void * __libc_calloc(usize count, usize bytes);
void * __libc_realloc(void * block, usize bytes);

void * malloc(usize bytes) {
    ++t_heapCalls;
    return __libc_malloc(bytes);
}
void * calloc(usize count, usize bytes) {
    ++t_heapCalls;
    return __libc_calloc(count, bytes);
}
void * realloc(void * block, usize bytes) {
    ++t_heapCalls;
    return __libc_realloc(block, bytes);
}
}

// --- Frames ---------------------------------------------------------------------------------------------

static f64 ThreadSeconds() {  // others may keep the machine busy
    timespec time = {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<f64>(time.tv_sec) + 1e-9 * static_cast<f64>(time.tv_nsec);
}

template <class T>
static f64 Percentile(std::vector<T> values, usize percent) {
    std::sort(values.begin(), values.end());
    return static_cast<f64>(values[values.size() * percent / 100]);
}

static void Measure(const std::string & name, const char16_t * crowd, f64 wantedSeconds) {
    constexpr u32 WARM_FRAMES = 120, LEAST_FRAMES = 300;
    constexpr f64 WANTED_CALLS = 50;
    Player        player;
    EnterTown(player);
    for (const u32 window : {'I', 'K', 'H'}) player.Key(window);
    CommSendChat(crowd, 0);
    AvSetMaskA(AV_TYPE_CHAR);  // everybody's name is seen
    player.Wait(3000);
    DdiSetBackEnd([](u32, u32, const void *) { return u32{DDI_OK}; });
    std::vector<f64> frames;
    std::vector<u64> calls;
    f64              spent = 0;
    for (u32 i = 0; i < WARM_FRAMES + LEAST_FRAMES || spent < BenchSeconds(); ++i) {
        const u64 callsBefore = t_heapCalls;
        const f64 start = ThreadSeconds();
        player.OneFrame();
        const f64 seconds = ThreadSeconds() - start;
        if (i < WARM_FRAMES) continue;
        calls.push_back(t_heapCalls - callsBefore);
        frames.push_back(seconds);
        spent += seconds;
    }
    BenchReport((name + "_frames_per_s").c_str(), 1 / Percentile(frames, 50), 1 / wantedSeconds, 1);
    BenchReport((name + "_slowest_hundredth").c_str(), 1 / Percentile(frames, 99), 1 / (2 * wantedSeconds),
                1);
    BenchReport((name + "_frames_a_heap_call").c_str(), 1 / std::max(Percentile(calls, 50), 1.0),
                1 / WANTED_CALLS, 1);
}

constexpr f64 WANTED_SECONDS = 0.004;
BENCH(Town200) { Measure("town_200", u"/crowd 200", WANTED_SECONDS); }
BENCH(Town400) { Measure("town_400", u"/crowd 400", 2.2 * WANTED_SECONDS); }
