// A scene for whoever asks for one, and for all who are there with him.
#include "qv/state/msg/cicli.h"
#include "qv/agentview/avkeys.h"
#include "sandbox/content/sounds/files.h"
#include "sandbox/peer/game/gamemission.h"
#include <algorithm>

struct SceneVotes {  // of the instance
    static constexpr Topic TOPIC = TOPIC_CICLI;

    std::vector<const GamePlayer *> audience, skippers;  // who has seen it begin and is still there
    bool isRunning = false;
    u32 serial = 0;
};

void GamePlayCinematic(GameInstance & here, const GameAgent & hero, const GameCinematic & scene) {
    constexpr f32 END = 12;
    constexpr u32 BLACK = 0xFF000000;
    const Coord2f at = GameGetPosition(here, hero);
    const Coord3f face = {at.x, at.y, GameGetGroundZ(here, at) - 60};
    const auto look = [&](f32 time, const Coord3f & from, bool isGlide) {
        const Coord2f eye = {at.x + from.x, at.y + from.y};
        const f32 z = std::min(GameGetGroundZ(here, eye), GameGetGroundZ(here, at)) + from.z;
        here.Broadcast(
            CinematicCameraMsg{.time = time, .eye = {eye.x, eye.y, z}, .target = face, .isSmooth = isGlide});
    };
    look(0, {-30, -760, -330}, false);  // along the street
    look(5, {-110, -210, -90}, true);
    look(5.1f, {140, 160, -80}, false);
    look(11, {500, 600, -500}, true);
    const auto tell = [&](f32 time, const char16_t * words) {
        CinematicTextMsg text = {.time = time, .ms = 4500};
        GameCopyText(text.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, words}}));
        here.Broadcast(text);
    };
    tell(1, scene.lines[0]);
    tell(6, scene.lines[1]);
    CinematicTitleMsg title = {.time = 2, .ms = 5000};
    GameCopyText(title.title, TextEncode(TEXT_PLAIN, {{TEXT_STR1, scene.title}}));
    GameCopyText(title.subtitle, TextEncode(TEXT_PLAIN, {{TEXT_STR1, scene.subtitle}}));
    here.Broadcast(title);
    const auto act = [&](f32 time, CinematicAction what, u32 value, f32 seconds) {
        here.Broadcast(CinematicActionMsg{
            .time = time, .action = what, .agent = hero.id, .value = value, .seconds = seconds});
    };
    act(0, CINEMATIC_BARS, 1, 0);
    act(0, CINEMATIC_FADE_IN, 0, 1.5f);
    act(0, CINEMATIC_SET_VISIBILITY, 0, 0);  // he steps out of the mist
    act(0, CINEMATIC_SET_VISIBILITY, 100, 3);
    act(1, CINEMATIC_VOICE, SOUND_LINES, 0);
    act(3, CINEMATIC_LAYER, AV_SEQ_EMOTE_WAVE, 0);
    act(6, CINEMATIC_VOICE, SOUND_LINES + 1, 0);
    act(6, CINEMATIC_ANIMATION, AV_SEQ_EMOTE_CHEER, 0);
    act(END - 1, CINEMATIC_FADE_OUT, BLACK, 0.8f);
    act(END, CINEMATIC_END, 0, 0);
    here.Broadcast(CinematicBeginMsg{});
    SceneVotes & votes = here.states.Get<SceneVotes>();
    votes = {{}, {}, true, votes.serial + 1};
    for (GamePlayer * player : here.players) {
        if (!player->hasLoadedMap || player->isBot) continue;
        votes.audience.push_back(player);
        if (GameAgent * const own = GameFindPlayerAgent(*player))
            GameHalt(here, *own);  // his order goes on behind it
    }
    GameRunAfter(here, static_cast<u32>(END * 1000), [&votes, serial = votes.serial] {
        if (votes.serial == serial) votes.isRunning = false;
    });
}

bool GameIsInCinematic(GameInstance & instance) { return instance.states.Get<SceneVotes>().isRunning; }

static void DoScene(GamePlayer & player, const std::string &) {
    constexpr GameCinematic SCENE = {
        u"The Lights in the Marsh",
        u"as Bram Oddly tells it",
        {u"They say the marsh remembers every step.", u"Then let us give it something to remember."}};
    if (const GameAgent * own = GameFindPlayerAgent(player)) GamePlayCinematic(*player.instance, *own, SCENE);
}

static void Count(GameInstance & here, SceneVotes & votes) {
    if (!votes.isRunning || votes.skippers.empty()) return;
    here.Broadcast(CinematicSkipVotesMsg{.count = static_cast<u32>(votes.skippers.size()),
                                         .total = static_cast<u32>(votes.audience.size())});
    if (votes.skippers.size() < votes.audience.size()) return;
    votes.isRunning = false;
    here.Broadcast(CinematicStopMsg{});
}
static void OnSkip(GamePlayer & player, const CinematicSkip &) {
    SceneVotes & votes = player.instance->states.Get<SceneVotes>();
    if (!std::ranges::count(votes.audience, &player) || std::ranges::count(votes.skippers, &player)) return;
    votes.skippers.push_back(&player);
    Count(*player.instance, votes);
}
static void OnLeave(GamePlayer & player) {
    SceneVotes & votes = player.instance->states.Get<SceneVotes>();
    std::erase(votes.skippers, &player);
    if (std::erase(votes.audience, &player)) Count(*player.instance, votes);
    if (votes.audience.empty()) votes.isRunning = false;
}

static const GameHandler HANDLERS[] = {GameHandles<OnSkip>()};
static const GameCommand COMMANDS[] = {{"scene", "plays a short scene about you", DoScene}};
const PeerTopic PEER_CICLI = {.handlers = HANDLERS, .commands = COMMANDS, .onLeave = OnLeave};
