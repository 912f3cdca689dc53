#include "engine/gr/core/grperf.h"
#include "base/os/system/exetime.h"
#include "testlib/fakeddi.h"

static u32 s_ms;

TEST(GrPerf, CountersByPeriod) {
    const ExeTimeSource source = {[] { return s_ms; }, [] { return u64{1}; }, [] { return u64{s_ms}; }, 1000};
    ExeTimeSetSource(&source);
    for (const GrPeriod period :
         {GR_PERIOD_AVERAGE, GR_PERIOD_CURRENT, GR_PERIOD_LAST, GR_PERIOD_SECOND, GR_PERIOD_TOTAL})
        EXPECT_EQ(GrPerfGetCounter(GR_COUNTER_FRAMES, period), 0u);
    EXPECT_VERIFY(EXPECT_EQ(GrPerfGetCounter(GR_COUNTERS, GR_PERIOD_AVERAGE), 0u));

    // Frames of 20 ms, with 3 and 5 triangles alternately.
    for (u32 frame = 1; frame <= 500; ++frame) {
        GrPerfAddToCounter(GR_COUNTER_TRIANGLES, frame % 2 ? 5 : 3);
        s_ms += 20;
        GrPerfEndFrame();
    }
    GrPerfAddToCounter(GR_COUNTER_TRIANGLES, 77);
    EXPECT_EQ(GrPerfGetCounter(GR_COUNTER_FRAMES, GR_PERIOD_SECOND), 50u);
    EXPECT_EQ(GrPerfGetCounter(GR_COUNTER_TRIANGLES, GR_PERIOD_AVERAGE), 4u);
    EXPECT_EQ(GrPerfGetCounter(GR_COUNTER_TRIANGLES, GR_PERIOD_CURRENT), 77u);
    EXPECT_EQ(GrPerfGetCounter(GR_COUNTER_TRIANGLES, GR_PERIOD_LAST), 3u);
    EXPECT_EQ(GrPerfGetCounter(GR_COUNTER_TRIANGLES, GR_PERIOD_SECOND), 200u);
    EXPECT_EQ(GrPerfGetCounter(GR_COUNTER_TRIANGLES, GR_PERIOD_TOTAL), 2000u);

    EXPECT_VERIFY(GrPerfAddCounter(GR_COUNTER_DRAWS, 5));  // no back-end counter: reported, but added
    EXPECT_EQ(GrPerfGetCounter(GR_COUNTER_DRAWS, GR_PERIOD_CURRENT), 5u);
    EXPECT_VERIFY(GrPerfAddCounter(GR_COUNTERS, 5));
    ExeTimeSetSource(nullptr);
}

TEST(GrPerf, GraphValuesReachTheBackEnd) {
    FakeDdi ddi;
    HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);
    const char16_t * const names[] = {u"Sent", u"Received"};
    const u32 colors[] = {1, 2};
    GrPerfGraphDef def = {u"Network", 2, names, colors, 0, 10, 1, names};
    HGrPerfGraph graph = GrPerfGraphCreate(def);
    const f32 values[] = {3, 4};
    GrPerfGraphSetValues(graph, values);
    GrDeviceEndSubFrame(nullptr);

    // The values are part of the command, since the graph may be destroyed before the flush.
    const auto * record = ddi.Last<DdiCmdPerfGraphValues>();
    EXPECT_EQ(record->Values()[1], 4.0f);
    DdiPerfGraph description;
    ddi.callbacks->perfGraphGetDescription(record->graph, &description);
    EXPECT_EQ(description.seriesCount, 2u);
    EXPECT_EQ(description.title, std::u16string(u"Network"));
    EXPECT_EQ(description.seriesNames[1], std::u16string(u"Received"));
    ddi.callbacks->perfGraphSetToggles(record->graph, 5);
    ddi.callbacks->perfGraphGetDescription(record->graph, &description);
    EXPECT_EQ(description.toggles, 5u);
    HandleClose(graph);
    ddi.callbacks->perfGraphGetDescription(record->graph, &description);
    EXPECT_EQ(description.seriesCount, 0u);

    def.toggleCount = 33;
    EXPECT_VERIFY(EXPECT_EQ(GrPerfGraphCreate(def), nullptr));
    HandleClose(device);
}
