// Scores. A match that is played has true ones, and ends by them; in others two teams run for lanterns that nobody sees.
#include "qv/state/msg/mscliscore.h"
#include "qv/char/chclistat.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/msclistatus.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gameparty.h"
#include <algorithm>
#include <cmath>

namespace {

constexpr u32 TEAMS = 2, BOXES = 3;

struct Race {  // a player's
    static constexpr Topic TOPIC = TOPIC_MSCLISCORE;

    bool runs = false;
    bool isOwn = false;  // he takes part
    u32 samples = 0;     // that he has
    u32 nextMs = 0;
};

}  // namespace

static const CodedChar * Words(const char16_t * text) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}); }

// Each team has its own way of getting there, in leaps.
static u8 ScoreOf(GamePlayer & player, u32 team, u32 type, u32 sample) {
    if (player.states.Get<Race>().isOwn)
        return static_cast<u8>(player.instance->states.Get<GameMatch>().points[team]);
    constexpr u32 PACES = 3;
    const f32 t = static_cast<f32>(sample),
              pace = 0.32f + 0.07f * static_cast<f32>((team * 2 + type) % PACES);
    const f32 leaps = std::floor(t / 34 + 0.3f * static_cast<f32>(team));
    return static_cast<u8>(std::min(t * pace * 0.6f + 9 * leaps, 255.0f));
}

static void TellSamples(GamePlayer & player, u32 count) {
    constexpr u32 HIGH = 40, TOP = 255;  // a point in the chart, and its end, which nobody passes
    Race & race = player.states.Get<Race>();
    const u32 enough = player.instance->states.Get<GameMatch>().enough;
    const u32 point = race.isOwn ? std::min(HIGH, TOP / std::max(enough, 1u)) : 1;
    for (u32 team = 1; team <= TEAMS; ++team)
        for (u32 type = 0; type < CHAR_SCORES_TEAM; ++type) {
            ScoreTellSamples tell = {.team = team, .type = type};
            for (u32 i = 0; i < count && i < SCORE_SAMPLES; ++i)
                tell.samples.items[tell.samples.count++] =
                    static_cast<u8>(ScoreOf(player, team, type, race.samples + i) * point);
            player.Send(tell);
        }
    race.samples += count;
}

static void TellBoxes(GamePlayer & player) {
    const Race & race = player.states.Get<Race>();
    const char16_t * const caption = race.isOwn ? u"Felled" : u"Lanterns";
    for (u32 display = 0; display < BOXES; ++display) {
        const bool isTime = display == 1;
        ScoreTellDisplay tell = {.display = display,
                                 .flags = isTime ? SCORE_DISPLAY_TIMER | SCORE_DISPLAY_FRAMED
                                                 : SCORE_DISPLAY_LARGE | SCORE_DISPLAY_FRAMED,
                                 .icon = isTime ? SCORE_NO_ICON : 0,
                                 .team = isTime ? 0 : 1 + display / 2,
                                 .captionColor = 0xFFFFEAB8,
                                 .valueColor = 0xFFFFFFFF};
        GamePut(tell.caption, Words(isTime ? u"Time" : caption));
        if (!isTime)
            GamePut(tell.value,
                    TextEncode(TEXT_NUMBER, {{TEXT_NUM1, ScoreOf(player, tell.team, 0, race.samples)}}));
        player.Send(tell);
    }
}

static void TellSummary(GamePlayer & player) {
    const Race & race = player.states.Get<Race>();
    const u32 part = race.isOwn ? 1 : 10;
    ScoreTellSummary tell = {.teamA = 1, .teamB = 2};
    GamePut(tell.textA, TextEncode(TEXT_NUMBER, {{TEXT_NUM1, ScoreOf(player, 1, 2, race.samples) / part}}));
    GamePut(tell.textB, TextEncode(TEXT_NUMBER, {{TEXT_NUM1, ScoreOf(player, 2, 2, race.samples) / part}}));
    player.Send(tell);
}

static void Tell(GamePlayer & player) {
    TellBoxes(player);
    TellSummary(player);
}

// --- a match that is played

constexpr u32 MATCH_MS = 180000, WATCHED_MS = 600000, STAYS_MS = 10000;  // when it is over

static void TellClock(GamePlayer & player) {
    const GameMatch & match = player.instance->states.Get<GameMatch>();
    const u32 whole = player.states.Get<Race>().isOwn ? MATCH_MS : WATCHED_MS;
    player.Send(ScoreTellTimer{.display = 1,
                               .isBackwards = 1,
                               .ms = match.isOn ? match.endMs - GameGetWorld(*player.instance).time : whole});
}

void GameMatchBegin(GameInstance & instance, u32 opponents) {
    constexpr u32 EACH = 3, CARDS_MS = 12000;  // has to fall so often
    const u32 now = GameGetWorld(instance).time;
    instance.states.Get<GameMatch>() = {.isOn = true,
                                        .enough = EACH * opponents,
                                        .startMs = now + (opponents ? CARDS_MS : 0),
                                        .endMs = now + (opponents ? MATCH_MS : WATCHED_MS)};
    for (GamePlayer * player : instance.players)
        if (player->states.Get<Race>().runs) TellClock(*player);
}

// Where each party came from; who watches stops it.
static void GoHome(GameInstance & instance) {
    constexpr u32 TOWN = 5;
    for (GamePlayer * player : std::list<GamePlayer *>(instance.players)) {
        const u32 home = GameNumberIn(player->character->blocks, GAME_HOME);
        GameParty * const party = GameIsPlayer(*player) ? GamePartyOf(*player) : nullptr;
        if (party && party->players[0] == player)
            GamePartyTravel(*party, GameTravelTo(GameIsOutpost(home) ? home : TOWN));
        if (player->isInside && player->character->blocks.contains("watches"))
            GameTravel(*player, GameTravelTo(0));
    }
}

static const char16_t * WinnerFor(GamePlayer & player) {  // who watches, by what he was shown
    const u32 samples = player.states.Get<Race>().samples;
    const u8 first = ScoreOf(player, 1, 0, samples), second = ScoreOf(player, 2, 0, samples);
    return first > second   ? u"The Quay Lanterns have won"
           : first < second ? u"The Wardens of the Reed have won"
                            : u"Nobody has won";
}

static void EndMatch(GameInstance & instance) {
    constexpr u32 EXPERIENCE = 400, GOLD = 100;
    GameMatch & match = instance.states.Get<GameMatch>();
    match.isOn = false;
    const u32 own = match.points[GAME_TEAM_PLAYERS], others = match.points[GAME_TEAM_BEASTS];
    const std::string score = std::to_string(own) + " to " + std::to_string(others);
    const auto text = [&](const std::string & before, const std::string & after) {
        const std::string whole = before + score + after;
        return std::u16string(whole.begin(), whole.end());
    };
    const auto show = [](GamePlayer & player, const char16_t * title, const std::u16string & subtitle) {
        StatusTellTitle tell = {.isSubtitleLarge = 1, .seconds = 6, .color = 0xFFFFEAB8};
        GamePut(tell.title, Words(title)), GamePut(tell.subtitle, Words(subtitle.c_str()));
        player.Send(tell);
    };
    for (GamePlayer * player : instance.players) {
        if (player->isInside && player->isObserver)
            show(*player, WinnerFor(*player), u"You return in a moment.");
        if (!GameIsPlayer(*player)) continue;
        if (own > others) {
            constexpr u32 POINTS = 500;
            GameReward(*player, text("Your team has won, ", ". You return in a moment."), EXPERIENCE, GOLD);
            const u32 had = GamePointsLeft(*player, CHAR_STAT_FACTION_C);
            GameEarn(*player, CHAR_STAT_FACTION_C, POINTS);
            const u32 won = GamePointsLeft(*player, CHAR_STAT_FACTION_C) - had;
            GameTell(*player, won ? "You have won " + std::to_string(won) + " reward points."
                                  : "You have as many reward points as one can keep.");
            continue;
        }
        const char16_t * const end = own < others ? u"Your team has lost" : u"Nobody has won";
        show(*player, end, text("", ""));
        GameTell(*player, (own < others ? "Your team has lost, " : "Nobody has won, ") + score + ".");
    }
    GameAfter(instance, STAYS_MS, [here = &instance] { GoHome(*here); });
}

static void OnDeath(GameInstance & instance, GameAgent & agent) {
    GameMatch & match = instance.states.Get<GameMatch>();
    const auto isPet = [&](GamePlayer * player) {  // or a minion: these do not count
        const GameParty * const party = GamePartyOf(*player);
        return party && std::ranges::count(party->teamAgents, agent.id);
    };
    if (!match.isOn || agent.team > GAME_TEAM_BEASTS || std::ranges::any_of(instance.players, isPet)) return;
    const u32 team = agent.team == GAME_TEAM_PLAYERS ? GAME_TEAM_BEASTS : GAME_TEAM_PLAYERS;
    ++match.points[team];
    for (GamePlayer * player : instance.players)
        if (player->states.Get<Race>().isOwn) Tell(*player);
    if (match.points[team] == match.enough) EndMatch(instance);
}

// --- the boxes, the chart

static void Begin(GamePlayer & player) {
    constexpr u32 PLAYED = 300;  // so much of it he has missed
    Race & race = player.states.Get<Race>();
    if (std::exchange(race.runs, true)) return;
    race.isOwn = !player.isObserver && ConstMissionGet(player.instance->place.map).type == MISSION_TYPE_MATCH;
    TellClock(player);
    TellSamples(player, race.isOwn ? 1 : PLAYED);
    Tell(player);
}

static void OnWindows(GamePlayer & player) {
    GameInstance & here = *player.instance;
    const GameMatch & match = here.states.Get<GameMatch>();
    player.states.Get<Race>() = {};
    if (ConstMissionGet(here.place.map).type != MISSION_TYPE_MATCH) return;
    Begin(player);
    if (!GameIsPlayer(player) || match.isOn || !match.endMs) return;
    GameTell(player, "The match is over. You return in a moment.");
    GameAfter(here, STAYS_MS, [&here] { GoHome(here); });
}

static void OnTick(GameInstance & instance, u32 ms) {
    constexpr u32 STEP_MS = SCORE_SAMPLE_SECONDS * 1000;
    const GameMatch & match = instance.states.Get<GameMatch>();
    if (match.isOn && static_cast<i32>(GameGetWorld(instance).time - match.endMs) >= 0) EndMatch(instance);
    for (GamePlayer * player : instance.players) {
        Race & race = player->states.Get<Race>();
        if (!player->isInside || !race.runs || (race.nextMs += ms) < STEP_MS) continue;
        race.nextMs -= STEP_MS;
        TellSamples(*player, 1);
        if (race.samples % 5 == 0) Tell(*player);
    }
}

static void DoScores(GamePlayer & player, const std::string & shown) {
    if (shown != "0") return Begin(player);
    player.states.Get<Race>() = {};
    for (u32 display = 0; display < BOXES; ++display) player.Send(ScoreTellDisplayGone{.display = display});
}

static const GameCommand COMMANDS[] = {{"scores", "as in a match; 0: no more", DoScores}};
const PeerTopic PEER_MSCLISCORE = {
    .commands = COMMANDS, .onWindows = OnWindows, .onDeath = OnDeath, .onTick = OnTick};
