// While a new player looks at the first screen, the rest of the game arrives.
#include "bench.h"
#include "gameframes.h"
#include "qv/download/dn.h"

static std::vector<f64> s_updates;  // the seconds of each, while files are missing

void OwnUpdate() asm("__real__Z8DnUpdatev");
void WatchedUpdate() asm("__wrap__Z8DnUpdatev");  // see references.cmake
void WatchedUpdate() {
    const f64 start = ThreadSeconds();
    OwnUpdate();
    if (DnIsBusy()) s_updates.push_back(ThreadSeconds() - start);
}

BENCH(DownloadUpdates) {
    constexpr f64 SHARE = 0.06;
    QuietPlayer player({.isNewInstallation = true});
    for (u32 i = 0; i < 2000; ++i) player.StepFrame();
    if (s_updates.empty()) return;
    BenchReport("download_updates_per_s", 1 / Percentile(s_updates, 99), 1 / (SHARE * FRAME_SECONDS), 1);
}
