// Dragging a world map with many locations, and the map window with many markers.
#include "base/os/input/osinput.h"
#include "bench.h"
#include "gameframes.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chclimap.h"
#include "qv/state/msg/chcliprogress.h"
#include "qv/ui/game/view/gmwindows.h"
#include "testlib/player/town.h"
#include "testlib/topicharness.h"
#include <cmath>

constexpr u32 FIRST_MISSION = 600, WORLD = 0;

// Additional missions, after those of the sandbox. The linker replaces the client's functions (references.cmake).
static std::vector<ConstMission> s_missions;
static std::vector<u32> s_world;

const ConstMission & OriginalMissionGet(u32 map) asm("__real__Z15ConstMissionGetj");
const ConstMission & FullMissionGet(u32 map) asm("__wrap__Z15ConstMissionGetj");
const ConstMission & FullMissionGet(u32 map) {
    return map - FIRST_MISSION < s_missions.size() ? s_missions[map - FIRST_MISSION]
                                                   : OriginalMissionGet(map);
}

ConstSpan OriginalWorldGetMissions(u32 world) asm("__real__Z21ConstWorldGetMissionsj");
ConstSpan FullWorldGetMissions(u32 world) asm("__wrap__Z21ConstWorldGetMissionsj");
ConstSpan FullWorldGetMissions(u32 world) {
    if (world != WORLD || s_world.empty()) return OriginalWorldGetMissions(world);
    return {s_world.data(), static_cast<u32>(s_world.size())};
}

static void FillWorld(u32 missionCount) {
    const ConstRect & bounds = ConstWorldGet(WORLD).bounds;
    for (const u32 map : OriginalWorldGetMissions(WORLD)) s_world.push_back(map);
    while (s_world.size() < missionCount) {
        const i32 number = static_cast<i32>(s_missions.size());
        ConstMission mission = OriginalMissionGet(TOWN);
        mission.location = {number * 619 % bounds.x1, number * 367 % bounds.y1};
        s_world.push_back(FIRST_MISSION + static_cast<u32>(s_missions.size()));
        s_missions.push_back(mission);
    }
    ProgressSetMsg all = {.set = PROGRESS_UNLOCKED};
    all.words.count = PROGRESS_WORDS;
    std::ranges::fill(all.words.items, ~0u);
    TopicHarness::Receive(all);
}

BENCH(WorldMap) {
    constexpr u32 LOCATIONS = 200, FRAMES = 600;
    constexpr f64 TARGET_SECONDS = 0.002,
                  TARGET_SLOWEST_SECONDS = 0.006;  // the slowest frames load an image
    NoDrawPlayer player;
    EnterTown(player);
    FillWorld(LOCATIONS);
    DisableBackEnd();
    player.PressKey('M');
    player.Wait(2000);
    const auto mouse = [](u32 type, f32 x, f32 y, u32 button) {
        const Coord2i pixel = {static_cast<i32>(512 + 500 * x), static_cast<i32>(384 + 380 * y)};
        OsInputPostEvent({type, pixel.x, pixel.y, button, 0, nullptr});
    };
    mouse(OS_INPUT_MOUSE_MOVE, 0, 1, 0);
    mouse(OS_INPUT_BUTTON_DOWN, 0, 1, FRAME_BUTTON_RIGHT);
    player.StepFrame();
    const std::vector<f64> times = MeasureFrames(player, FRAMES, [&](u32 frame) {  // drags in a circle
        const f32 turn = static_cast<f32>(frame) / 100;
        mouse(OS_INPUT_MOUSE_MOVE, std::sin(turn), std::cos(turn), 0);
    });
    BenchReport("world_map_frames_per_s", 1 / Percentile(times, 50), 1 / TARGET_SECONDS, 1);
    BenchReport("world_map_slowest_hundredth", 1 / Percentile(times, 99), 1 / TARGET_SLOWEST_SECONDS, 1);
}

BENCH(MapMarkers) {
    constexpr u32 MARKERS = 50, FRAMES = 200, FIRST_MARKER = 100, TEAMS = 8;
    constexpr f64 TARGET_SECONDS = 0.001;
    NoDrawPlayer player;
    EnterTown(player);
    GmViewOpenWindow(GameView(), GM_WINDOW_MAP);
    u32 cursor = 0;
    MapMarker known = {};
    if (!CharCliMarkerEnum(&cursor, &known)) return;
    for (u32 i = 0; i < MARKERS; ++i)
        TopicHarness::Receive(MapMarkerMsg{
            .marker = FIRST_MARKER + i,
            .point = {static_cast<f32>(i * 997 % 4000) - 2000, static_cast<f32>(i * 661 % 4000) - 2000},
            .color = i % TEAMS,
            .flags = MAP_MARKER_SHOWN | MAP_MARKER_SHOWN_UNEXPLORED,
            .imageFile = known.imageFile});
    player.Wait(1000);
    const f64 idleSeconds = Percentile(MeasureFrames(player, FRAMES), 50);
    MapExploredMsg explored = {};
    explored.words.count = MAP_MAX_EXPLORED_WORDS;
    const auto explore = [&](u32 frame) {  // as if the player had explored a little more
        explored.words.items[frame % MAP_MAX_EXPLORED_WORDS] = ~0u;
        TopicHarness::Receive(explored);
    };
    const f64 exploreSeconds = Percentile(MeasureFrames(player, FRAMES, explore), 50);
    BenchReport("map_50_markers_shown_per_s", 1 / std::max(exploreSeconds - idleSeconds, 1e-6),
                1 / TARGET_SECONDS, 1);
}
