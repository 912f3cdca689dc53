// What it costs when somebody comes into sight, dressed, and his files have been used before: in colours that nobody
// here wears, and in those of somebody else.
#include "bench.h"
#include "benchmarks/sandbox/benchcontent.h"
#include "host/system/clock.h"
#include "qv/composite/cps.h"
#include <algorithm>
#include <vector>

BENCH(Composite) {
    constexpr f64 WANTED_SECONDS = 0.016 * 0.03;  // a share of a frame
    constexpr u32 PLAIN = 6, DYES = 200;          // more than are kept
    const BenchContent content;
    TArray<HGrModel> renderables;
    const auto dress = [&](u32 dye) {
        HModel model;
        const HCompositePlayer person = CpsCreatePlayer(0, {}, &model, nullptr);
        for (const u32 id : {6u, 7u, 8u, 9u, 127u}) CpsSetItem(person, id, dye, CPS_MATERIAL_DEFAULT);
        renderables.Clear();
        ModelAnimate(model, 0, &renderables, 0);
        HandleClose(model);
        ModelTick(0.016f);
        return person;
    };
    const HCompositePlayer first = dress(PLAIN);  // keeps the files
    const auto measure = [&](const char * name, u32 dyes) {
        std::vector<f64> all;
        for (u32 i = 0; i < 2 * DYES; ++i) {
            const u64 start = HostCounter();
            const auto person = dress(PLAIN + i % dyes);
            all.push_back(static_cast<f64>(HostCounter() - start) / HOST_COUNTER_FREQUENCY);
            HandleClose(person);
        }
        std::sort(all.begin(), all.end());
        BenchReport(name, 1 / all[all.size() / 2], 1 / WANTED_SECONDS, 1);
    };
    measure("people_dressed_per_s", DYES);
    measure("people_dressed_alike_per_s", 1);
    HandleClose(first);
    CpsShutdown();
}
