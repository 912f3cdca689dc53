// Whoever travels all evening leaves nothing behind: handles and memory after many travels, against a few.
#include "base/rtl/handle.h"
#include "bench.h"
#include "testlib/player/town.h"
#include <malloc.h>

BENCH(Travels) {
    constexpr u32 FEW = 5, MANY = 15;
    constexpr f64 MOST_MEMORY = 1.02;
    Player        player;
    EnterTown(player);
    u32 handles = 0;
    f64 bytes = 0;
    for (u32 travel = 0; travel <= MANY; ++travel) {
        GoTo(player, WILDS);
        GoTo(player, TOWN);
        player.Wait(3000);
        const f64 now = static_cast<f64>(mallinfo2().uordblks);
        if (travel == FEW) handles = HandleCount(), bytes = now;
        if (travel != MANY) continue;
        BenchReport("handles_after_travels", handles, HandleCount(), 1);
        BenchReport("memory_after_travels", bytes * MOST_MEMORY, now, 1);
    }
}
