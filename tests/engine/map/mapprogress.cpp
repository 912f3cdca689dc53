#include "engine/map/mapint.h"
#include "testlib/test.h"

TEST(MapProgress, NestedTasksCoverTheirFractionOfTheParent) {
    std::vector<f32> reports;
    MapProgress progress([](uptr user, f32 f) { reinterpret_cast<std::vector<f32> *>(user)->push_back(f); },
                         reinterpret_cast<uptr>(&reports));
    for (u32 i = 0; i < 8; ++i) {
        MapProgressScope chunk(&progress, 0.125f);
        if (i != 2) continue;
        MapProgressScope half(&progress, 0.5f);
        progress.Set(0.5f);
    }
    EXPECT_EQ(reports,
              (std::vector<f32>{0.125f, 0.25f, 0.28125f, 0.3125f, 0.375f, 0.5f, 0.625f, 0.75f, 0.875f, 1}));
}
