// Composes the model of a character that appears. All files are already loaded. Its colours are new, or already used by another
// character.
#include "bench.h"
#include "benchmarks/sandbox/benchcontent.h"
#include "host/system/clock.h"
#include "qv/composite/cps.h"
#include <algorithm>
#include <vector>

BENCH(Composite) {
    constexpr f64 TARGET_SECONDS = 0.016 * 0.03;  // 3 % of a frame
    constexpr u32 PLAIN = 6, DYES = 200;          // more than the cache keeps
    const BenchContent content;
    TArray<HGrModel> renderables;
    const auto createCharacter = [&](u32 dye) {
        HModel model;
        const HCompositePlayer character = CpsCreatePlayer(0, {}, &model);
        for (const u32 id : {6u, 7u, 8u, 9u, 127u}) CpsSetItem(character, id, dye, CPS_MATERIAL_DEFAULT);
        renderables.Clear();
        ModelAnimate(model, 0, &renderables);
        HandleClose(model);
        ModelTick(0.016f);
        return character;
    };
    const HCompositePlayer first = createCharacter(PLAIN);  // keeps the files loaded
    const auto measure = [&](const char * name, u32 dyes) {
        std::vector<f64> all;
        for (u32 i = 0; i < 2 * DYES; ++i) {
            const u64 start = HostCounter();
            const auto character = createCharacter(PLAIN + i % dyes);
            all.push_back(static_cast<f64>(HostCounter() - start) / HOST_COUNTER_FREQUENCY);
            HandleClose(character);
        }
        std::sort(all.begin(), all.end());
        BenchReport(name, 1 / all[all.size() / 2], 1 / TARGET_SECONDS, 1);
    };
    measure("people_dressed_per_s", DYES);
    measure("people_dressed_alike_per_s", 1);
    HandleClose(first);
    CpsShutdown();
}
