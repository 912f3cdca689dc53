// What it costs when somebody comes into sight, dressed, and his files have been used before.
#include "bench.h"
#include "benchmarks/sandbox/benchcontent.h"
#include "host/system/clock.h"
#include "qv/composite/cps.h"
#include <algorithm>

BENCH(Composite) {
    constexpr f64 WANTED_SECONDS = 0.016 * 0.03;  // a share of a frame
    const BenchContent content;
    TArray<HGrModel> renderables;
    const auto dress = [&] {
        HModel model;
        const HCompositePlayer person = CpsCreatePlayer(0, {}, &model, nullptr);
        for (const u32 id : {6u, 7u, 8u, 9u, 127u}) CpsSetItem(person, id, 6, CPS_MATERIAL_DEFAULT);
        renderables.Clear();
        ModelAnimate(model, 0, &renderables, 0);
        HandleClose(model);
        return person;
    };
    const HCompositePlayer first = dress();  // keeps the files
    f64 fastest = 1;
    for (u32 i = 0; i < 300; ++i) {
        const u64 start = HostCounter();
        const auto person = dress();
        fastest = std::min(fastest, static_cast<f64>(HostCounter() - start) / HOST_COUNTER_FREQUENCY);
        HandleClose(person);
    }
    BenchReport("people_dressed_per_s", 1 / fastest, 1 / WANTED_SECONDS, 1);
    HandleClose(first);
    CpsShutdown();
}
