// Movement, animation and effects of a crowd, without drawing.
#include "base/os/exe/ops.h"
#include "bench.h"
#include "benchmarks/sandbox/benchcontent.h"
#include "engine/agent/agent.h"
#include "engine/agent/agmsg.h"
#include "engine/event/event.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/core/grqueue.h"
#include "engine/gr/view/grtrans.h"
#include "host/system/clock.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chclistate.h"
#include "qv/composite/cps.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/mscli.h"
#include "qv/ui/game/compass/compassagents.h"
#include "sandbox/content/maps/files.h"
#include <algorithm>

// The same crowd as dots on the compass, in at most 1/32 of a frame.
static void MeasureCompass() {
    constexpr f64 TARGET_SECONDS = 0.0005;
    const CompassView view = {.disc = {0, 0, 200, 200}};
    CompassAgents agents;
    f64 spent = 0;
    u32 frames = 0;
    for (; spent < BenchMaxSeconds(); ++frames) {
        const u64 start = HostCounter();
        agents.Update(view, {0, 1}, false, 0.016f);
        spent += static_cast<f64>(HostCounter() - start) / HOST_COUNTER_FREQUENCY;
    }
    BenchReport("compass_people_frames_per_s", frames / spent, 1 / TARGET_SECONDS, 1);
}

// 300 characters walk to and fro in the town, most of them visible, in at most a quarter of a frame.
static void MeasureViews() {
    constexpr u32 CHARACTERS = 300, MIN_VISIBLE = 100, FRAME_MS = 16, TICK_FRAMES = 3, WALK_FRAMES = 120;
    constexpr f32 SECONDS = FRAME_MS / 1000.0f;
    constexpr f64 TARGET_SECONDS = 0.25 * 0.016;
    DdiSetBackEnd([](u32, u32, const void *) { return DDI_OK; });
    GrDeviceCreate(GR_INTERFACE_DX9);
    ModelSuppressAsyncLoad(true);
    const MissionInstanceMsg town = {.kind = MISSION_MAP_OUTPOST};
    MSCLI_MESSAGES.received[0].dispatch(&town, 0);
    char16_t path[FILE_ID_MAX_PATH];
    FileIdToPath(MAP_TOWN, path);
    MapCreate(path);
    CpsInitialize();
    AvInit();
    AvSetShadowPref(1);
    const Coord3f eye = {0, -1500, -600};
    AvSetCamera(eye, {});
    GrTransformLookAt(GR_TRANSFORM_VIEW, eye, {}, {0, 0, -1});
    GrTransformPerspective(GR_TRANSFORM_CAMERA, 1, 48000, 4.0f / 3, GR_PERSPECTIVE_VERTICAL);
    AgentSetClassFactory(AGENT_DEF_CHAR, [](u32, u32, AgentClient *) {});
    for (u32 id = 1; id <= CHARACTERS; ++id) {
        AgentApply(AgentAddMsg{
            .agent = id,
            .def = AGENT_DEF_CHAR,
            .flags = 1,
            .position = {static_cast<f32>(id % 20) * 90 - 900, static_cast<f32>(id / 20) * 90 - 700},
            .direction = {1, 0},
            .facing = 1,
            .maxSpeed = 250,
            .moveSpeed = 1,
            .boundingRadius = 14,
            .teamRadius = 14});
        CharGetState().players[PlayerId{id}].data = {.profession = 1};
        AvCreateCharPlayer(id, CHAR_OWNER_PLAYER + id, PlayerId{id});
    }
    TArray<HGrModel> renderables;
    f64 spent = 0;
    u32 frames = 0;
    for (; frames < 2 * WALK_FRAMES || spent < BenchMaxSeconds(); ++frames) {
        if (frames % TICK_FRAMES == 0) AgentApply(AgentClockAdvanceMsg{.time = TICK_FRAMES * FRAME_MS});
        if (frames % WALK_FRAMES == 0)
            for (u32 id = 1; id <= CHARACTERS; ++id) {
                const MapPos at = AgentGetServerPosition(id);
                const f32 distance = frames / WALK_FRAMES % 2 ? -300 : 300;
                AgentApply(AgentMoveToPointMsg{.agent = id, .position = {at.x, at.y + distance}});
            }
        u32 first, count;
        Coord3f direction;
        MapUpdate(SECONDS, eye, {}, {0, 0, -1}, &direction);
        const u64 start = HostCounter();
        AvSimulate(SECONDS);
        renderables.Clear();
        AvAnimate(SECONDS, &renderables, &first, &count);
        spent += static_cast<f64>(HostCounter() - start) / HOST_COUNTER_FREQUENCY;
    }
    BenchReport("people_seen_frames_per_s", renderables.Count() < MIN_VISIBLE ? 0 : frames / spent,
                1 / TARGET_SECONDS, 1);
    MeasureCompass();
    AvShutdown();
    MapDestroy();
    CpsShutdown();
    ModelShutdown();
}

BENCH(AgentViews) {
    const BenchContent content;
    PropContextSet(nullptr);  // the event context has its own
    EventContextCreateInteractive(
        [](const EventHdr *, const void *) {
            MeasureViews();
            EventQuit();
        },
        0, nullptr);
    ExeRun();
}
