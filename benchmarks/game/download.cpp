// The cost of background downloads per frame, while a new installation shows the login screen.
#include "bench.h"
#include "gameframes.h"
#include "qv/download/dn.h"

static std::vector<f64> s_updateSeconds;  // of each DnUpdate while files are missing

void OriginalUpdate() asm("__real__Z8DnUpdatev");
void MeasuredUpdate() asm("__wrap__Z8DnUpdatev");  // see references.cmake
void MeasuredUpdate() {
    const f64 start = ThreadSeconds();
    OriginalUpdate();
    if (DnIsBusy()) s_updateSeconds.push_back(ThreadSeconds() - start);
}

BENCH(DownloadUpdates) {
    constexpr f64 TARGET_FRAME_FRACTION = 0.06;
    NoDrawPlayer player({.isNewInstallation = true});
    for (u32 i = 0; i < 2000; ++i) player.StepFrame();
    if (s_updateSeconds.empty()) return;
    BenchReport("download_updates_per_s", 1 / Percentile(s_updateSeconds, 99),
                1 / (TARGET_FRAME_FRACTION * FRAME_SECONDS), 1);
}
