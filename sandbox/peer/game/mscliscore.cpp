// Scores: three teams that nobody sees run for lanterns. It begins with a match, or by command.
#include "qv/state/msg/mscliscore.h"
#include "qv/const/constmission.h"
#include "sandbox/peer/game/gameworld.h"
#include <algorithm>
#include <cmath>

namespace {

constexpr u32 TEAMS = 3, BOXES = 3;

struct Race {  // a player's
    static constexpr Topic TOPIC = TOPIC_MSCLISCORE;

    bool runs = false;
    u32  samples = 0;  // that he has
    u32  nextMs = 0;
};

}  // namespace

static const CodedChar * Words(const char16_t * text) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}); }

// Each team has its own way of getting there, in leaps.
static u8 ScoreOf(u32 team, u32 type, u32 sample) {
    const f32 t = static_cast<f32>(sample),
              pace = 0.32f + 0.07f * static_cast<f32>((team * 2 + type) % TEAMS);
    const f32 leaps = std::floor(t / 34 + 0.3f * static_cast<f32>(team));
    return static_cast<u8>(std::min(t * pace * 0.6f + 9 * leaps, 255.0f));
}

static void TellSamples(GamePlayer & player, u32 count) {
    Race & race = player.states.Get<Race>();
    for (u32 team = 1; team <= TEAMS; ++team)
        for (u32 type = 0; type < CHAR_SCORES_TEAM; ++type) {
            ScoreTellSamples tell = {.team = team, .type = type};
            for (u32 i = 0; i < count && i < SCORE_SAMPLES; ++i)
                tell.samples.items[tell.samples.count++] = ScoreOf(team, type, race.samples + i);
            player.Send(tell);
        }
    race.samples += count;
}

static void TellBoxes(GamePlayer & player) {
    const Race &                      race = player.states.Get<Race>();
    static constexpr const char16_t * CAPTIONS[BOXES] = {u"Lanterns", u"Time", u"Lanterns"};
    for (u32 display = 0; display < BOXES; ++display) {
        const bool       isTime = display == 1;
        ScoreTellDisplay tell = {.display = display,
                                 .flags = isTime ? SCORE_DISPLAY_TIMER | SCORE_DISPLAY_FRAMED
                                                 : SCORE_DISPLAY_LARGE | SCORE_DISPLAY_FRAMED,
                                 .icon = isTime ? SCORE_NO_ICON : 0,
                                 .team = isTime ? 0 : 1 + display / 2,
                                 .captionColor = 0xFFFFEAB8,
                                 .valueColor = 0xFFFFFFFF};
        GamePut(tell.caption, Words(CAPTIONS[display]));
        if (!isTime)
            GamePut(tell.value, TextEncode(TEXT_NUMBER, {{TEXT_NUM1, ScoreOf(tell.team, 0, race.samples)}}));
        player.Send(tell);
    }
}

static void TellSummary(GamePlayer & player) {
    const Race &     race = player.states.Get<Race>();
    ScoreTellSummary tell = {.teamA = 1, .teamB = 2};
    GamePut(tell.textA, TextEncode(TEXT_NUMBER, {{TEXT_NUM1, ScoreOf(1, 2, race.samples) / 10u}}));
    GamePut(tell.textB, TextEncode(TEXT_NUMBER, {{TEXT_NUM1, ScoreOf(2, 2, race.samples) / 10u}}));
    player.Send(tell);
}

static void Begin(GamePlayer & player) {
    constexpr u32 PLAYED = 300, LASTS_MS = 600000;  // ten minutes of it he has missed
    Race &        race = player.states.Get<Race>();
    if (std::exchange(race.runs, true)) return;
    player.Send(ScoreTellTimer{.display = 1, .isBackwards = 1, .ms = LASTS_MS});
    TellSamples(player, PLAYED);
    TellBoxes(player);
    TellSummary(player);
}

static void OnWindows(GamePlayer & player) {
    player.states.Get<Race>() = {};
    if (ConstMissionGet(player.instance->place.map).type == MISSION_TYPE_MATCH) Begin(player);
}

static void OnTick(GameInstance & instance, u32 ms) {
    constexpr u32 STEP_MS = SCORE_SAMPLE_SECONDS * 1000;
    for (GamePlayer * player : instance.players) {
        Race & race = player->states.Get<Race>();
        if (!player->isInside || !race.runs || (race.nextMs += ms) < STEP_MS) continue;
        race.nextMs -= STEP_MS;
        TellSamples(*player, 1);
        if (race.samples % 5) continue;
        TellBoxes(*player);
        TellSummary(*player);
    }
}

static void DoScores(GamePlayer & player, const std::string & shown) {
    if (shown != "0") return Begin(player);
    player.states.Get<Race>() = {};
    for (u32 display = 0; display < BOXES; ++display) player.Send(ScoreTellDisplayGone{.display = display});
}

static const GameCommand COMMANDS[] = {{"scores", "as in a match; 0: no more", DoScores}};
const PeerTopic          PEER_MSCLISCORE = {.commands = COMMANDS, .onWindows = OnWindows, .onTick = OnTick};
