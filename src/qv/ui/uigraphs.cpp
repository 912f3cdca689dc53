#include "qv/ui/uigraphs.h"
#include "engine/event/event.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/core/grperf.h"
#include "net/msg/msg.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include <utility>

static constexpr u32 CYAN = 0xFF00CDCD, YELLOW = 0xFFFFFF00, BLUE = 0xFFCDCD00;

static HGrPerfGraph s_traffic, s_ping, s_serverCpu;
static bool s_isShown;

template <u32 N>
static HGrPerfGraph CreateGraph(const char16_t * title, const char16_t * const (&names)[N],
                                const u32 (&colors)[N], f32 maximum) {
    return GrPerfGraphCreate({title, N, names, colors, 0, maximum, 0, nullptr});
}

static void AddSamples(const EventHdr *, const void *) {
    constexpr f32 PERIOD_SECONDS = 1;
    u32 ping = 0, average = 0;
    GcGetPingStats(&ping, &average);
    const f32 rates[] = {static_cast<f32>(MsgPerfGetRate(0)), static_cast<f32>(MsgPerfGetRate(1))};
    const f32 pings[] = {static_cast<f32>(ping), static_cast<f32>(average)};
    f32 cpuPercent = 0;
    GcGetServerCpu(&cpuPercent);
    cpuPercent *= 100;
    GrPerfGraphSetValues(s_traffic, rates);
    if (s_ping) GrPerfGraphSetValues(s_ping, pings);
    if (s_serverCpu) GrPerfGraphSetValues(s_serverCpu, &cpuPercent);
    EventSetTimer(PERIOD_SECONDS, AddSamples, nullptr);
}

static void CreateGraphs() {
    constexpr u32 ACCOUNT_TYPE_DEVELOPER = 1;
    s_traffic = CreateGraph(u"Network Traffic", {u"Bytes in", u"Bytes out"}, {BLUE, CYAN}, 2000);
    if (MissionCliIsGameMaster())
        s_ping = CreateGraph(u"Ping (ms)", {u"Current", u"Average"}, {CYAN, YELLOW}, 1000);
    if (GcGetAccountType() == ACCOUNT_TYPE_DEVELOPER)
        s_serverCpu = CreateGraph(u"Srv Context Cpu", {u"Last CPU"}, {BLUE}, 100);
    EventSetTimer(0, AddSamples, nullptr);
}

void UiGraphsToggle() {
    s_isShown = !s_isShown;
    if (s_isShown && !s_traffic) CreateGraphs();
    GrDeviceSetDebugMode(nullptr, s_isShown ? GR_DEBUG_PERFORMANCE : GR_DEBUG_NONE);
}

void UiGraphsClose() {
    EventKillTimer(AddSamples, nullptr);
    for (HGrPerfGraph * graph : {&s_traffic, &s_ping, &s_serverCpu})
        HandleCloseSafe(std::exchange(*graph, nullptr));
    s_isShown = false;
}
