#include "qv/ui/uigraphs.h"
#include "engine/event/event.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/core/grperf.h"
#include "net/msg/msg.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include <utility>

static constexpr u32 CYAN = 0xFF00CDCD, YELLOW = 0xFFFFFF00, DARK_YELLOW = 0xFFCDCD00;

static HGrPerfGraph s_trafficGraph, s_pingGraph, s_serverCpuGraph;
static bool s_isShown;

template <u32 N>
static HGrPerfGraph CreateGraph(const char16_t * title, const char16_t * const (&names)[N],
                                const u32 (&colors)[N], f32 maximum) {
    return GrPerfGraphCreate({.title = title,
                              .seriesCount = N,
                              .seriesNames = names,
                              .seriesColors = colors,
                              .minimum = 0,
                              .maximum = maximum,
                              .toggleCount = 0,
                              .toggleNames = nullptr});
}

static void AddSamples(const EventHdr *, const void *) {
    constexpr f32 PERIOD_SECONDS = 1;
    constexpr u32 RECEIVED = 0, SENT = 1;
    u32 pingMs = 0, averagePingMs = 0;
    GcGetPingStats(&pingMs, &averagePingMs);
    const f32 bytesPerSecond[] = {static_cast<f32>(MsgPerfGetRate(RECEIVED)),
                                  static_cast<f32>(MsgPerfGetRate(SENT))};
    const f32 pings[] = {static_cast<f32>(pingMs), static_cast<f32>(averagePingMs)};
    f32 cpuPercent = 0;
    GcGetServerCpu(&cpuPercent);
    cpuPercent *= 100;  // GcGetServerCpu returns a fraction
    GrPerfGraphSetValues(s_trafficGraph, bytesPerSecond);
    if (s_pingGraph) GrPerfGraphSetValues(s_pingGraph, pings);
    if (s_serverCpuGraph) GrPerfGraphSetValues(s_serverCpuGraph, &cpuPercent);
    EventSetTimer(PERIOD_SECONDS, AddSamples, nullptr);
}

static void CreateGraphs() {
    constexpr u32 ACCOUNT_TYPE_DEVELOPER = 1;
    // The last argument is the top of the scale.
    s_trafficGraph = CreateGraph(u"Network Traffic", {u"Bytes in", u"Bytes out"}, {DARK_YELLOW, CYAN}, 2000);
    if (MissionCliIsGameMaster())
        s_pingGraph = CreateGraph(u"Ping (ms)", {u"Current", u"Average"}, {CYAN, YELLOW}, 1000);
    if (GcGetAccountType() == ACCOUNT_TYPE_DEVELOPER)
        s_serverCpuGraph = CreateGraph(u"Srv Context Cpu", {u"Last CPU"}, {DARK_YELLOW}, 100);
    EventSetTimer(0, AddSamples, nullptr);  // at once; the later calls follow in AddSamples
}

void UiGraphsToggle() {
    s_isShown = !s_isShown;
    if (s_isShown && !s_trafficGraph) CreateGraphs();
    GrDeviceSetDebugMode(GR_DEFAULT_DEVICE, s_isShown ? GR_DEBUG_PERFORMANCE : GR_DEBUG_NONE);
}

void UiGraphsClose() {
    EventKillTimer(AddSamples, nullptr);
    for (HGrPerfGraph * graph : {&s_trafficGraph, &s_pingGraph, &s_serverCpuGraph})
        HandleCloseSafe(std::exchange(*graph, nullptr));
    s_isShown = false;
}
