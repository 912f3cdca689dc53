// Detects leaks: compares handles, frames and memory after many journeys with those after a few.
#include "base/rtl/handle.h"
#include "bench.h"
#include "benchgame.h"
#include "engine/frame/frameint.h"
#include "qv/ui/game/chat/gmchat.h"

static u32 CountFrames(const Frame & frame) {
    if (FrameHasClass(frame.id, GmChatProc)) return 1;  // the chat keeps its messages
    u32 count = 1;
    for (const Frame * child : frame.children) count += CountFrames(*child);
    return count;
}

BENCH(Travels) {
    constexpr u32 FEW = 6, MANY = 50;  // even numbers, so that both end in the town
    constexpr f64 MAX_GROWTH = 1.02;
    UseNoDrawDevice();
    Player player;
    EnterTown(player);
    u32 handles = 0, frames = 0;
    f64 bytes = 0;
    for (u32 travel = 1; travel <= MANY; ++travel) {
        TravelTo(player, travel % 2 ? WILDS : TOWN);
        if (travel != FEW && travel != MANY) continue;
        player.Wait(3000);
        const f64 now = HeapBytes();
        if (travel != MANY) {
            handles = HandleCount(), frames = CountFrames(*FrameRoot()), bytes = now;
            continue;
        }
        BenchReport("handles_after_travels", handles, HandleCount(), 1);
        BenchReport("frames_after_travels", frames, CountFrames(*FrameRoot()), 1);
        BenchReport("memory_after_travels", bytes * MAX_GROWTH, now, 1);
    }
}
