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
    f32 startSeconds;
    Coord3f eye;
    Coord3f target;
    f32 fov;
    bool isSmooth;
};
struct TimedAction {
    f32 startSeconds;
    std::function<void()> run;
};
struct AnimationLayer {
    u32 agent;
    u32 sequence;
};
struct CinematicState {
    static constexpr Topic TOPIC = TOPIC_CICLI;

    std::vector<TimedAction> actions;          // sorted by time once the cinematic has started
    std::vector<CameraKey> cameraKeys;         // sorted by time once the cinematic has started
    std::vector<AnimationLayer> loopedLayers;  // active until they are stopped, or the cinematic ends
    std::vector<u32> speakers;  // agents that may still be speaking when the cinematic is skipped
    usize nextAction = 0;       // index into `actions`
    f32 elapsedSeconds = 0;
    f32 durationSeconds = 0;
    bool isRunning = false;
    bool isSkipping = false;  // this player has voted to skip
};
static CinematicState & State() { return TopicState<CinematicState>(); }

// --- playback -----------------------------------------------------------------------------------------

static void StartCinematic() {
    CinematicState & state = State();
    const auto startsEarlier = [](const auto & a, const auto & b) { return a.startSeconds < b.startSeconds; };
    std::stable_sort(state.actions.begin(), state.actions.end(), startsEarlier);
    std::stable_sort(state.cameraKeys.begin(), state.cameraKeys.end(), startsEarlier);
    state.isRunning = true;
    AvCinematicBegin();
    if (MapIsCreated()) MapCinematicBegin();
    FrameBroadcast(CinematicBegan{});
}

void CinematicCliStop() {
    const CinematicState cinematic = std::exchange(State(), {});
    if (!cinematic.isRunning) return;
    for (const AnimationLayer & layer : cinematic.loopedLayers) AvCharLayerStop(layer.agent, layer.sequence);
    for (const u32 agent : cinematic.speakers) AvCharLipSyncStop(agent);
    if (MapIsCreated()) MapCinematicEnd();
    AvCinematicEnd();
    FrameBroadcast(CinematicEnded{});
}

void CinematicCliTick(f32 seconds) {
    if (!State().isRunning) return;
    State().elapsedSeconds += seconds;
    // An action's listeners may end the cinematic.
    while (State().isRunning && State().nextAction < State().actions.size()) {
        const TimedAction & action = State().actions[State().nextAction];
        if (action.startSeconds > State().elapsedSeconds) return;
        ++State().nextAction;
        const auto callback = action.run;
        callback();
    }
    if (State().isRunning && State().elapsedSeconds >= State().durationSeconds) CinematicCliStop();
}

bool CinematicCliIsRunning() { return State().isRunning; }
bool CinematicCliRequestSkip() {
    CinematicState & state = State();
    if (!state.isRunning || state.isSkipping || !TopicSend(CinematicSkip{})) return false;
    state.isSkipping = true;
    FrameBroadcast(CinematicSkipRequested{});
    return true;
}

// --- camera -------------------------------------------------------------------------------------------

constexpr f32 DEFAULT_FOV = 1.3089969f;  // 75 degrees

static CameraKey GetDefaultCamera() {  // looks at the player's own character
    constexpr Coord3f EYE_OFFSET = {-300, -300, -250};
    const Coord3f target = AvGetPosition(AvGetFocusAgent());
    return {.startSeconds = 0,
            .eye = target + EYE_OFFSET,
            .target = target,
            .fov = DEFAULT_FOV,
            .isSmooth = false};
}

bool CinematicCliGetCamera(CinematicCamera * camera) {
    const CinematicState & state = State();
    if (!state.isRunning) return false;
    const auto next =
        std::find_if(state.cameraKeys.begin(), state.cameraKeys.end(),
                     [&](const CameraKey & key) { return key.startSeconds > state.elapsedSeconds; });
    const CameraKey previous = next != state.cameraKeys.begin() ? next[-1]
                               : state.cameraKeys.empty()       ? GetDefaultCamera()
                                                                : state.cameraKeys.front();
    *camera = {.eye = previous.eye,
               .target = previous.target,
               .fov = previous.fov,
               .hasEnded = state.elapsedSeconds >= state.durationSeconds,
               .isSmooth = previous.isSmooth};
    if (next == state.cameraKeys.begin() || next == state.cameraKeys.end() || !next->isSmooth) return true;
    const f32 progress =
        (state.elapsedSeconds - previous.startSeconds) / (next->startSeconds - previous.startSeconds);
    const f32 easedProgress = progress * progress * (3 - 2 * progress);  // eases in and out
    camera->eye = previous.eye + (next->eye - previous.eye) * easedProgress;
    camera->target = previous.target + (next->target - previous.target) * easedProgress;
    camera->fov = previous.fov + (next->fov - previous.fov) * easedProgress;
    return true;
}

// --- messages -----------------------------------------------------------------------------------------

// Ends a running cinematic, because the server has begun to send the next one. False: the entry is invalid.
static bool PrepareToAddEntry(f32 startSeconds) {
    constexpr f32 MAX_SECONDS = 3600;
    constexpr usize MAX_ENTRIES = 10000;
    if (!TOPIC_CHECK(startSeconds >= 0 && startSeconds <= MAX_SECONDS)) return false;
    if (State().isRunning) CinematicCliStop();
    CinematicState & state = State();
    if (!TOPIC_CHECK(state.actions.size() + state.cameraKeys.size() < MAX_ENTRIES)) return false;
    state.durationSeconds = std::max(state.durationSeconds, startSeconds);
    return true;
}
static void AddAction(f32 startSeconds, std::function<void()> run) {
    if (PrepareToAddEntry(startSeconds)) State().actions.push_back({startSeconds, std::move(run)});
}

static bool IsValidPosition(const Coord3f & position) {
    constexpr f32 MAX_COORDINATE = 1000000;
    return std::abs(position.x) <= MAX_COORDINATE && std::abs(position.y) <= MAX_COORDINATE &&
           std::abs(position.z) <= MAX_COORDINATE;
}

static void OnCamera(const CinematicCameraMsg & message) {
    constexpr f32 MIN_FOV = 0.01f, MAX_FOV = 3;
    const bool isDefaultFov = message.fov == 0;
    if (!TOPIC_CHECK(IsValidPosition(message.eye) && IsValidPosition(message.target) &&
                     (isDefaultFov || (message.fov >= MIN_FOV && message.fov < MAX_FOV))))
        return;
    if (PrepareToAddEntry(message.startSeconds))
        State().cameraKeys.push_back({.startSeconds = message.startSeconds,
                                      .eye = message.eye,
                                      .target = message.target,
                                      .fov = isDefaultFov ? DEFAULT_FOV : message.fov,
                                      .isSmooth = message.isSmooth != 0});
}

static void OnText(const CinematicTextMsg & message) {
    if (TOPIC_CHECK(TopicCodedText(message.text)))
        AddAction(message.startSeconds, [text = std::u16string(message.text), displayMs = message.displayMs] {
            FrameBroadcast(CinematicText{TopicCodedText(text.c_str()), displayMs});
        });
}

static void OnTitle(const CinematicTitleMsg & message) {
    if (TOPIC_CHECK(TopicCodedText(message.title) && TopicIsValidText(message.subtitle)))
        AddAction(message.startSeconds,
                  [title = std::u16string(message.title), subtitle = std::u16string(message.subtitle),
                   displayMs = message.displayMs] {
                      FrameBroadcast(CinematicTitle{TopicCodedText(title.c_str()),
                                                    TopicCodedText(subtitle.c_str()), displayMs});
                  });
}

static void PlayAction(const CinematicActionMsg & message) {
    constexpr u32 PLAIN_MATERIAL = 7;
    constexpr f32 MAX_FADE_SECONDS = 60;
    const bool isCharacter = AvGetType(message.agent) == AV_TYPE_CHAR;
    switch (message.action) {
    case CINEMATIC_BARS: return FrameBroadcast(CinematicBars{message.value != 0});
    case CINEMATIC_FADE_OUT:
        return FrameBroadcast(CinematicFadeOut{message.seconds, message.value, PLAIN_MATERIAL});
    case CINEMATIC_FADE_IN: return FrameBroadcast(CinematicFadeIn{message.seconds});
    case CINEMATIC_ANIMATION:
        if (isCharacter) AvCharPlaySpecial(message.agent, message.value, message.isLooped, 0);
        return;
    case CINEMATIC_ANIMATION_END:
        if (isCharacter) AvCharEndSpecial(message.agent);
        return;
    case CINEMATIC_VOICE: {
        const FilePath path(message.value);
        if (!isCharacter) return;
        State().speakers.push_back(message.agent);
        return AvCharPlayVoice(message.agent, path, SND_TYPE_DIALOG | SND_FLAG_AMPLITUDE);
    }
    case CINEMATIC_LAYER:
        if (message.isLooped) State().loopedLayers.push_back({message.agent, message.value});
        return AvCharLayerPlay(message.agent, message.value, !message.isLooped);
    case CINEMATIC_LAYER_END: return AvCharLayerStop(message.agent, message.value);
    case CINEMATIC_SET_VISIBILITY:
        return AvCharFadeTo(message.agent, 0.01f * static_cast<f32>(std::min(message.value, 100u)),
                            static_cast<u32>(std::min(message.seconds, MAX_FADE_SECONDS) * 1000));
    default: return CinematicCliStop();
    }
}
static void OnAction(const CinematicActionMsg & message) {
    if (TOPIC_CHECK(message.action <= CINEMATIC_END && message.seconds >= 0 &&
                    std::isfinite(message.seconds)))
        AddAction(message.startSeconds, [message] { PlayAction(message); });
}

static void OnStart(const CinematicBeginMsg &) {
    if (State().isRunning) CinematicCliStop();  // a cinematic without any actions
    StartCinematic();
}
static void OnStop(const CinematicStopMsg &) { CinematicCliStop(); }
static void OnVotes(const CinematicSkipVotesMsg & message) {
    if (State().isRunning) FrameBroadcast(CinematicSkipVotes{message.count, message.total});
}

static constexpr MsgDef SENT[] = {MsgSent<CinematicSkip>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnCamera>(), MsgReceived<OnText>(),  MsgReceived<OnTitle>(),
                                      MsgReceived<OnAction>(), MsgReceived<OnStart>(), MsgReceived<OnStop>(),
                                      MsgReceived<OnVotes>()};
const TopicMessages CICLI_MESSAGES = {SENT, RECEIVED};
