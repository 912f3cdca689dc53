// Cinematics: plays them for all players of the instance, and ends them when all have voted to skip.
#include "qv/agentview/avkeys.h"
#include "qv/state/msg/cicli.h"
#include "sandbox/content/sounds/files.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include <algorithm>

struct GameCinematicState {  // of an instance
    static constexpr Topic TOPIC = TOPIC_CICLI;

    std::vector<const GamePlayer *> audience;   // players who saw the beginning
    std::vector<const GamePlayer *> skipVotes;  // members of the audience who want to skip
    bool isRunning = false;
    u32 runId = 0;
};

void GamePlayCinematic(GameInstance & instance, const GameAgent & hero, const GameCinematic & scene) {
    constexpr f32 DURATION_SECONDS = 12;
    constexpr u32 BLACK = 0xFF000000;
    const Coord2f heroPosition = GameGetPosition(instance, hero);
    const Coord3f heroFace = {heroPosition.x, heroPosition.y, GameGetGroundZ(instance, heroPosition) - 60};
    const auto moveCamera = [&](f32 startSeconds, const Coord3f & offset, bool isSmooth) {
        const Coord2f eye = {heroPosition.x + offset.x, heroPosition.y + offset.y};
        const f32 z =
            std::min(GameGetGroundZ(instance, eye), GameGetGroundZ(instance, heroPosition)) + offset.z;
        instance.Broadcast(CinematicCameraMsg{.startSeconds = startSeconds,
                                              .eye = {eye.x, eye.y, z},
                                              .target = heroFace,
                                              .isSmooth = isSmooth});
    };
    moveCamera(0, {-30, -760, -330}, false);  // along the street
    moveCamera(5, {-110, -210, -90}, true);
    moveCamera(5.1f, {140, 160, -80}, false);
    moveCamera(11, {500, 600, -500}, true);
    const auto showLine = [&](f32 startSeconds, const char16_t * line) {
        constexpr u32 LINE_MS = 4500;
        CinematicTextMsg msg = {.startSeconds = startSeconds, .displayMs = LINE_MS};
        GameCopyText(msg.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, line}}));
        instance.Broadcast(msg);
    };
    showLine(1, scene.lines[0]);
    showLine(6, scene.lines[1]);
    CinematicTitleMsg titleMsg = {.startSeconds = 2, .displayMs = 5000};
    GameCopyText(titleMsg.title, TextEncode(TEXT_PLAIN, {{TEXT_STR1, scene.title}}));
    GameCopyText(titleMsg.subtitle, TextEncode(TEXT_PLAIN, {{TEXT_STR1, scene.subtitle}}));
    instance.Broadcast(titleMsg);
    const auto addAction = [&](f32 startSeconds, CinematicAction action, u32 value, f32 seconds) {
        instance.Broadcast(CinematicActionMsg{.startSeconds = startSeconds,
                                              .action = action,
                                              .agent = hero.id,
                                              .value = value,
                                              .seconds = seconds});
    };
    addAction(0, CINEMATIC_BARS, 1, 0);
    addAction(0, CINEMATIC_FADE_IN, 0, 1.5f);
    addAction(0, CINEMATIC_SET_VISIBILITY, 0, 0);  // the hero appears slowly
    addAction(0, CINEMATIC_SET_VISIBILITY, 100, 3);
    addAction(1, CINEMATIC_VOICE, SOUND_LINES, 0);
    addAction(3, CINEMATIC_LAYER, AV_SEQ_EMOTE_WAVE, 0);
    addAction(6, CINEMATIC_VOICE, SOUND_LINES + 1, 0);
    addAction(6, CINEMATIC_ANIMATION, AV_SEQ_EMOTE_CHEER, 0);
    addAction(DURATION_SECONDS - 1, CINEMATIC_FADE_OUT, BLACK, 0.8f);
    addAction(DURATION_SECONDS, CINEMATIC_END, 0, 0);
    instance.Broadcast(CinematicBeginMsg{});
    GameCinematicState & state = instance.states.Get<GameCinematicState>();
    state = {{}, {}, true, state.runId + 1};
    for (GamePlayer * player : instance.players) {
        if (!player->hasLoadedMap || player->isBot) continue;
        state.audience.push_back(player);
        if (GameAgent * const playerAgent = GameFindPlayerAgent(*player))
            GameHalt(instance, *playerAgent);  // the current order continues afterwards
    }
    GameRunAfter(instance, static_cast<u32>(DURATION_SECONDS * 1000), [&state, runId = state.runId] {
        if (state.runId == runId) state.isRunning = false;
    });
}

bool GameIsInCinematic(GameInstance & instance) {
    return instance.states.Get<GameCinematicState>().isRunning;
}

static void RunSceneCommand(GamePlayer & player, const std::string &) {
    constexpr GameCinematic SCENE = {.title = u"The Lights in the Marsh",
                                     .subtitle = u"as Bram Oddly tells it",
                                     .lines = {u"They say the marsh remembers every step.",
                                               u"Then let us give it something to remember."}};
    if (const GameAgent * playerAgent = GameFindPlayerAgent(player))
        GamePlayCinematic(*player.instance, *playerAgent, SCENE);
}

static void UpdateSkipVotes(GameInstance & instance, GameCinematicState & state) {
    if (!state.isRunning || state.skipVotes.empty()) return;
    instance.Broadcast(CinematicSkipVotesMsg{.count = static_cast<u32>(state.skipVotes.size()),
                                             .total = static_cast<u32>(state.audience.size())});
    if (state.skipVotes.size() < state.audience.size()) return;
    state.isRunning = false;
    instance.Broadcast(CinematicStopMsg{});
}
static void OnSkip(GamePlayer & player, const CinematicSkip &) {
    GameCinematicState & state = player.instance->states.Get<GameCinematicState>();
    if (!std::ranges::count(state.audience, &player) || std::ranges::count(state.skipVotes, &player)) return;
    state.skipVotes.push_back(&player);
    UpdateSkipVotes(*player.instance, state);
}
static void OnLeave(GamePlayer & player) {
    GameCinematicState & state = player.instance->states.Get<GameCinematicState>();
    std::erase(state.skipVotes, &player);
    if (std::erase(state.audience, &player)) UpdateSkipVotes(*player.instance, state);
    if (state.audience.empty()) state.isRunning = false;
}

static const GameHandler HANDLERS[] = {GameHandles<OnSkip>()};
static const GameCommand COMMANDS[] = {{"scene", "plays a short scene about you", RunSceneCommand}};
const PeerTopic PEER_CICLI = {.handlers = HANDLERS, .commands = COMMANDS, .onLeave = OnLeave};
