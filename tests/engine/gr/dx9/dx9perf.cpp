// Tests of the performance display.
#include "dx9fixture.h"
#include <cmath>

// Tests the performance display through queued commands and window keys. AddGraph makes a graph
// known to the fake core only; the back end meets it when values arrive. AddValues just queues, so
// a later ShowGraphs or CountFrameDraws must execute the record. These tests draw no models, so
// the DrawPrimitiveUP calls of a frame show whether graphs are visible.
class Dx9PerfTest : public Dx9Device {
protected:
    void AddGraph(const char16_t * title) {
        core.graphs.push_back({title, {u"frame", u"draw"}, {0xFFFFFF00, 0xFF00FFFF}, {u"lights", u"fog"}});
    }
    void ShowGraphs(bool isVisible) {
        commands.Add<DdiCmdPerfDisplay>()->enable = isVisible;
        ASSERT_EQ(core.Execute(&commands), DDI_OK);
    }
    void AddValues(u32 graph, f32 first, f32 second) {
        // The extra size makes room for the two floats behind the record.
        DdiCmdPerfGraphValues * values =
            commands.Add<DdiCmdPerfGraphValues>(DDI_CMD_PERF_GRAPH_VALUES, 2 * sizeof(f32));
        values->graph = graph, values->count = 2;
        values->Values()[0] = first, values->Values()[1] = second;
    }
    u32 CountFrameDraws() {
        DeviceRecordClear();
        commands.Add<DdiCmdEndFrame>();
        EXPECT_EQ(core.Execute(&commands), DDI_OK);
        u32 draws = 0;
        for (const DeviceCall & call : DeviceRecordCalls()) draws += !strcmp(call.name, "DrawPrimitiveUP");
        return draws;
    }
};

TEST_F(Dx9PerfTest, GraphAppearsWithItsFirstValue) {
    AddGraph(u"nothing");  // gets id 0
    AddValues(0, 1, 2);
    EXPECT_EQ(CountFrameDraws(), 0u) << "nobody has asked for it";
    // The values sent while the display was off have not created a graph.
    ShowGraphs(true);
    EXPECT_EQ(CountFrameDraws(), 0u) << "no graph yet";
    AddValues(7, 1, 2);
    EXPECT_EQ(CountFrameDraws(), 0u) << "the core knows no such graph";
    AddValues(0, 1, 2);
    EXPECT_GT(CountFrameDraws(), 4u);
    ShowGraphs(false);
    EXPECT_EQ(CountFrameDraws(), 0u);
    ShowGraphs(true);
    commands.Add<DdiCmdFree>()->idType = DDI_ID_PERF_GRAPH;
    EXPECT_EQ(CountFrameDraws(), 0u);
}

TEST_F(Dx9PerfTest, KeysSelectGraphsAndToggles) {
    for (const char16_t * title : {u"one", u"two", u"three"}) AddGraph(title);
    ShowGraphs(true);
    for (u32 i = 0; i < 3; i++) AddValues(i, 1, 2);
    // Executes the queued values, so that all three graphs exist before keys arrive.
    CountFrameDraws();
    auto press = [&](char16_t key) { HostMessageSend(context->devWindow, WM_SYSCHAR, key, KEY_ALT_HELD); };
    press('1');
    EXPECT_EQ(core.graphs[0].toggles, 2u);
    HostMessageSend(context->devWindow, WM_CHAR, VK_TAB, 0);
    press('0');
    press('b');
    // Letters continue after the digits: b is switch 10 + 1 = 11. Below, w is 10 + 22 = 32, which
    // wraps to switch 0.
    EXPECT_EQ(core.graphs[1].toggles, 1u | 1u << 11);
    press('w');
    EXPECT_EQ(core.graphs[1].toggles, 1u << 11) << "the same switch as 0";
    // Two steps back from graph 1 lead to 0 and then to 2.
    for (u32 i = 0; i < 2; i++) HostMessageSend(context->devWindow, WM_CHAR, VK_TAB, KEY_SHIFT_HELD);
    press('0');
    EXPECT_EQ(core.graphs[2].toggles, 1u) << "backwards, around the end";
}

// Narrow windows have no space for the plot, or only for a few values.
TEST_F(Dx9PerfTest, GraphFitsAnyWindowSize) {
    AddGraph(u"any");
    ShowGraphs(true);
    for (const u32 width : {1u, 191u, 193u, 200u, 700u, 150u}) {
        core.metrics[{core.mode, GR_METRIC_CX}] = width;
        commands.Add<DdiCmdApplyParameters>()->dirty = DDI_DIRTY_DIMS;
        ASSERT_EQ(core.Execute(&commands), DDI_OK);
        for (u32 i = 0; i < 10; i++) {
            // The first value runs from -50 to 130, and the second is never a number; each frame
            // must still succeed.
            AddValues(0, static_cast<f32>(i) * 20 - 50, NAN);
            CountFrameDraws();
        }
    }
}
