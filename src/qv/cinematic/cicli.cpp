#include "qv/cinematic/cicli.h"
#include "base/archive/filepath.h"
#include "engine/gr/math/grvec.h"
#include "engine/map/map.h"
#include "engine/sound/sound.h"
#include "engine/text/text.h"
#include "qv/agentview/avchar.h"
#include "qv/state/msg/cicli.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <cmath>
#include <functional>
#include <string>
#include <vector>

struct CameraKey {
    f32 time;
    Coord3f eye;
    Coord3f target;
    f32 fov;
    bool isGlide;
};
struct SceneRow {
    f32 time;
    std::function<void()> happen;
};
struct SceneLayer {  // of an agent
    u32 agent;
    u32 sequence;
};
struct Scene {
    static constexpr Topic TOPIC = TOPIC_CICLI;

    std::vector<SceneRow> rows;  // these two are in order once it runs
    std::vector<CameraKey> keys;
    std::vector<SceneLayer> held;  // that last until they are ended, or the scene is
    std::vector<u32> speakers;     // who may still be talking when it is skipped
    usize next = 0;                // row
    f32 time = 0;
    f32 end = 0;
    bool isRunning = false;
    bool isSkipping = false;  // this player has asked for it
};
static Scene & State() { return TopicState<Scene>(); }

// --- it runs ------------------------------------------------------------------------------------------

static void Begin() {
    Scene & state = State();
    const auto earlier = [](const auto & a, const auto & b) { return a.time < b.time; };
    std::stable_sort(state.rows.begin(), state.rows.end(), earlier);
    std::stable_sort(state.keys.begin(), state.keys.end(), earlier);
    state.isRunning = true;
    AvCinematicBegin();
    if (MapIsCreated()) MapCinematicBegin();
    FrameBroadcast(CinematicBegan{});
}

void CinematicCliStop() {
    const Scene scene = std::exchange(State(), {});
    if (!scene.isRunning) return;
    for (const SceneLayer & layer : scene.held) AvCharLayerStop(layer.agent, layer.sequence);
    for (const u32 agent : scene.speakers) AvCharLipSyncStop(agent);
    if (MapIsCreated()) MapCinematicEnd();
    AvCinematicEnd();
    FrameBroadcast(CinematicEnded{});
}

void CinematicCliTick(f32 seconds) {
    if (!State().isRunning) return;
    State().time += seconds;
    // Who hears of a row may end the scene.
    while (State().isRunning && State().next < State().rows.size()) {
        const SceneRow & row = State().rows[State().next];
        if (row.time > State().time) return;
        ++State().next;
        const auto happen = row.happen;
        happen();
    }
    if (State().isRunning && State().time >= State().end) CinematicCliStop();
}

bool CinematicCliIsRunning() { return State().isRunning; }
bool CinematicCliRequestSkip() {
    Scene & state = State();
    if (!state.isRunning || state.isSkipping || !TopicSend(SceneSkip{})) return false;
    state.isSkipping = true;
    FrameBroadcast(CinematicSkipRequested{});
    return true;
}

// --- its camera ---------------------------------------------------------------------------------------

constexpr f32 USUAL_FOV = 1.3089969f;  // 75 degrees

static CameraKey WithoutKeys() {  // the player's own character
    const Coord3f at = AvGetPosition(AvGetFocusAgent());
    return {0, at + Coord3f{-300, -300, -250}, at, USUAL_FOV, false};
}

bool CinematicCliGetCamera(CinematicCamera * camera) {
    const Scene & state = State();
    if (!state.isRunning) return false;
    const auto next = std::find_if(state.keys.begin(), state.keys.end(),
                                   [&](const CameraKey & key) { return key.time > state.time; });
    const CameraKey here = next != state.keys.begin() ? next[-1]
                           : state.keys.empty()       ? WithoutKeys()
                                                      : state.keys.front();
    *camera = {here.eye, here.target, here.fov, state.time >= state.end, here.isGlide};
    if (next == state.keys.begin() || next == state.keys.end() || !next->isGlide) return true;
    const f32 way = (state.time - here.time) / (next->time - here.time);
    const f32 share = way * way * (3 - 2 * way);  // gently away, and gently there
    camera->eye = here.eye + (next->eye - here.eye) * share;
    camera->target = here.target + (next->target - here.target) * share;
    camera->fov = here.fov + (next->fov - here.fov) * share;
    return true;
}

// --- what is told -------------------------------------------------------------------------------------

// A scene that runs ends when the next one is told.
static bool CanAdd(f32 time) {
    constexpr f32 LONGEST = 3600;
    constexpr usize MOST = 10000;
    if (!TOPIC_CHECK(time >= 0 && time <= LONGEST)) return false;
    if (State().isRunning) CinematicCliStop();
    Scene & state = State();
    if (!TOPIC_CHECK(state.rows.size() + state.keys.size() < MOST)) return false;
    state.end = std::max(state.end, time);
    return true;
}
static void Add(f32 time, std::function<void()> happen) {
    if (CanAdd(time)) State().rows.push_back({time, std::move(happen)});
}

static bool IsPoint(const Coord3f & p) {
    constexpr f32 WORLD = 1000000;
    return std::abs(p.x) <= WORLD && std::abs(p.y) <= WORLD && std::abs(p.z) <= WORLD;
}

static void OnCamera(const SceneCameraMsg & message) {
    constexpr f32 NARROWEST = 0.01f, WIDEST = 3;
    const bool isUsual = message.fov == 0;
    if (!TOPIC_CHECK(IsPoint(message.eye) && IsPoint(message.target) &&
                     (isUsual || (message.fov >= NARROWEST && message.fov < WIDEST))))
        return;
    if (CanAdd(message.time))
        State().keys.push_back({message.time, message.eye, message.target, isUsual ? USUAL_FOV : message.fov,
                                message.isGlide != 0});
}

static void OnText(const SceneTextMsg & message) {
    if (TOPIC_CHECK(TopicCodedText(message.text)))
        Add(message.time, [text = std::u16string(message.text), ms = message.ms] {
            FrameBroadcast(CinematicText{TopicCodedText(text.c_str()), ms});
        });
}

static void OnTitle(const SceneTitleMsg & message) {
    if (TOPIC_CHECK(TopicCodedText(message.title) && TopicIsValidText(message.subtitle)))
        Add(message.time, [title = std::u16string(message.title), subtitle = std::u16string(message.subtitle),
                           ms = message.ms] {
            FrameBroadcast(
                CinematicTitle{TopicCodedText(title.c_str()), TopicCodedText(subtitle.c_str()), ms});
        });
}

static void Act(const SceneActMsg & act) {
    constexpr u32 PLAIN_MATERIAL = 7;
    constexpr f32 LONGEST_FADE = 60;
    const bool isThere = AvGetType(act.agent) == AV_TYPE_CHAR;
    switch (act.act) {
    case SCENE_ACT_BARS: return FrameBroadcast(CinematicBars{act.value != 0});
    case SCENE_ACT_FADE_OUT: return FrameBroadcast(CinematicFadeOut{act.seconds, act.value, PLAIN_MATERIAL});
    case SCENE_ACT_FADE_IN: return FrameBroadcast(CinematicFadeIn{act.seconds});
    case SCENE_ACT_CLIP:
        if (isThere) AvCharPlaySpecial(act.agent, act.value, act.isHeld, 0);
        return;
    case SCENE_ACT_CLIP_END:
        if (isThere) AvCharEndSpecial(act.agent);
        return;
    case SCENE_ACT_VOICE: {
        const FilePath path(act.value);
        if (!isThere) return;
        State().speakers.push_back(act.agent);
        return AvCharPlayVoice(act.agent, path, SND_TYPE_DIALOG | SND_FLAG_AMPLITUDE);
    }
    case SCENE_ACT_LAYER:
        if (act.isHeld) State().held.push_back({act.agent, act.value});
        return AvCharLayerPlay(act.agent, act.value, !act.isHeld);
    case SCENE_ACT_LAYER_END: return AvCharLayerStop(act.agent, act.value);
    case SCENE_ACT_APPEAR:
        return AvCharFadeTo(act.agent, 0.01f * static_cast<f32>(std::min(act.value, 100u)),
                            static_cast<u32>(std::min(act.seconds, LONGEST_FADE) * 1000));
    default: return CinematicCliStop();
    }
}
static void OnAct(const SceneActMsg & message) {
    if (TOPIC_CHECK(message.act <= SCENE_ACT_END && message.seconds >= 0 && std::isfinite(message.seconds)))
        Add(message.time, [message] { Act(message); });
}

static void OnBegin(const SceneBeginMsg &) {
    if (State().isRunning) CinematicCliStop();  // ... and this one has no rows
    Begin();
}
static void OnStop(const SceneStopMsg &) { CinematicCliStop(); }
static void OnVotes(const SceneSkipVotesMsg & message) {
    if (State().isRunning) FrameBroadcast(CinematicSkipVotes{message.count, message.total});
}

static constexpr MsgDef SENT[] = {MsgSent<SceneSkip>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnCamera>(), MsgReceived<OnText>(),  MsgReceived<OnTitle>(),
                                      MsgReceived<OnAct>(),    MsgReceived<OnBegin>(), MsgReceived<OnStop>(),
                                      MsgReceived<OnVotes>()};
const TopicMessages CICLI_MESSAGES = {SENT, RECEIVED};
