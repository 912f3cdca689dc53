// Scores of a match: how often each team has felled somebody. It ends by them, or when its time is over.
#include "qv/state/msg/mscliscore.h"
#include "qv/char/chclistat.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/msclistatus.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gameparty.h"
#include <algorithm>

constexpr u32 BOXES = 3;
constexpr GameTeam TEAMS[] = {GAME_TEAM_PLAYERS, GAME_TEAM_MONSTERS};
constexpr u32 MATCH_MS = 180000, WATCHED_MS = 600000;

static u32 OtherThan(u32 team) { return TEAMS[team == TEAMS[0]]; }
static const CodedChar * Words(const char16_t * text) { return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}); }

// Whom one team has felled, the other one has lost.
static void TellHistory(GamePlayer & player, u32 team, std::span<const u8> samples) {
    constexpr u32 FALLEN = 1;
    if (samples.empty()) return;
    for (u32 type = 0; type < CHAR_SCORES_TEAM; ++type) {
        ScoreSamplesMsg tell = {.team = type == FALLEN ? OtherThan(team) : team, .type = type};
        tell.samples.count = static_cast<u32>(std::min<usize>(samples.size(), SCORE_SAMPLES));
        std::copy_n(samples.begin(), tell.samples.count, tell.samples.items);
        player.Send(tell);
    }
}
static void TellClock(GamePlayer & player, u32 ms) {
    player.Send(ScoreTimerMsg{.display = 1, .isBackwards = 1, .ms = ms});
}
static void TellPoints(GamePlayer & player, const char16_t * caption, const u32 * points) {  // by team
    for (u32 display = 0; display < BOXES; ++display) {
        const bool isTime = display == 1;
        ScoreDisplayMsg tell = {.display = display,
                                .flags = isTime ? SCORE_DISPLAY_TIMER | SCORE_DISPLAY_FRAMED
                                                : SCORE_DISPLAY_LARGE | SCORE_DISPLAY_FRAMED,
                                .icon = isTime ? SCORE_NO_ICON : 0,
                                .team = isTime ? 0 : TEAMS[display / 2],
                                .captionColor = 0xFFFFEAB8,
                                .valueColor = 0xFFFFFFFF};
        GameCopyText(tell.caption, Words(isTime ? u"Time" : caption));
        if (!isTime) GameCopyText(tell.value, TextEncode(TEXT_NUMBER, {{TEXT_NUM1, points[tell.team]}}));
        player.Send(tell);
    }
}

// --- a match

static void TellPoints(GamePlayer & player, const GameMatch & match) {
    TellPoints(player, u"Kills", match.points);
}
static void Sample(GameInstance & instance, GameMatch & match) {
    constexpr u32 HIGH = 40, TOP = 255, USUAL = 50;  // a point in the chart, and its end, which nobody passes
    const u32 point = std::min(HIGH, TOP / (match.enough ? match.enough : USUAL));
    for (const u32 team : TEAMS) {
        match.history[team].push_back(static_cast<u8>(std::min(match.points[team] * point, TOP)));
        for (GamePlayer * player : instance.players)
            if (player->hasLoadedMap) TellHistory(*player, team, std::span(match.history[team]).last(1));
    }
}

void GameMatchBegin(GameInstance & instance, u32 opponents) {
    constexpr u32 EACH = 3, CARDS_MS = 12000;  // has to fall so often
    const u32 now = GameGetWorld(instance).nowMs, whole = opponents ? MATCH_MS : WATCHED_MS;
    GameMatch & match = instance.states.Get<GameMatch>();
    match = {.isOn = true,
             .enough = EACH * opponents,
             .startMs = now + (opponents ? CARDS_MS : 0),
             .endMs = now + whole,
             .sampledMs = now};
    for (GamePlayer * one : instance.players)
        if (one->hasLoadedMap) TellClock(*one, whole), TellPoints(*one, match);
    Sample(instance, match);
}

bool GameEndTick(GameInstance & instance, GameEnd & end, u32 staysMs, u32 map,
                 void (*tell)(GamePlayer & player)) {
    const u32 now = GameGetWorld(instance).nowMs;
    bool isNews = false;
    for (GamePlayer * player : instance.players)
        if (player->hasLoadedMap && !player->isBot && end.known.insert(player->character).second)
            tell(*player), isNews = true;
    if (isNews) end.homeMs = now + staysMs;
    if (static_cast<i32>(now - end.homeMs) < 0) return isNews;
    end.homeMs = now + staysMs;  // they are asked again then
    for (GamePlayer * player : std::list<GamePlayer *>(instance.players)) {
        GameParty * const party = GameIsPlayer(*player) ? GameGetParty(*player) : nullptr;
        if (party && party->players[0] == player)
            GamePartyTravel(*party, GameMakeTravelRequest(map), 0, true);
        if (player->hasLoadedMap && player->character->saveData.contains("watches"))
            GameTravel(*player, GameMakeTravelRequest(0));
    }
    return isNews;
}

static std::string ScoreOf(const GameMatch & match, u32 team) {
    return std::to_string(match.points[team]) + " to " + std::to_string(match.points[OtherThan(team)]);
}
static void ShowEnd(GamePlayer & player, const std::u16string & title, const std::string & subtitle) {
    StatusTitleMsg tell = {.isSubtitleLarge = 1, .seconds = 6, .color = 0xFFFFEAB8};
    GameCopyText(tell.title, Words(title.c_str()));
    GameCopyText(tell.subtitle, Words(std::u16string(subtitle.begin(), subtitle.end()).c_str()));
    player.Send(tell);
}
static void TellWinner(GamePlayer & player, const GameMatch & match) {  // to who watches
    const u32 own = match.points[GAME_TEAM_PLAYERS], others = match.points[GAME_TEAM_MONSTERS];
    const u32 winner = own < others ? GAME_TEAM_MONSTERS : GAME_TEAM_PLAYERS;
    const std::u16string title =
        own == others ? u"Draw" : std::u16string(u"Won by ") + GameDescribeTeam(player.instance, winner).name;
    ShowEnd(player, title, ScoreOf(match, winner) + ". You will return in a moment.");
}
static void Reward(GamePlayer & player, const GameMatch & match) {
    constexpr u32 EXPERIENCE = 400, GOLD = 100, POINTS = 500;
    const u32 own = match.points[GAME_TEAM_PLAYERS], others = match.points[GAME_TEAM_MONSTERS];
    const std::string score = ScoreOf(match, GAME_TEAM_PLAYERS);
    if (own <= others) {
        ShowEnd(player, own < others ? u"Your team has lost" : u"Draw", score);
        return GameSendSystemText(player, (own < others ? "Your team has lost, " : "The match is a draw, ") +
                                              score + ". You will return in a moment.");
    }
    const std::string why = "Your team has won, " + score + ". You will return in a moment.";
    GameReward(player, std::u16string(why.begin(), why.end()), EXPERIENCE, GOLD);
    const u32 had = GamePointsLeft(player, CHAR_STAT_FACTION_C);
    GameEarnPoints(player, CHAR_STAT_FACTION_C, POINTS);
    const u32 gained = GamePointsLeft(player, CHAR_STAT_FACTION_C) - had;
    GameSendSystemText(player, gained ? "You have earned " + std::to_string(gained) + " reward points."
                                      : "You already have the maximum number of reward points.");
}
static void TellEnd(GamePlayer & player) {
    const GameMatch & match = player.instance->states.Get<GameMatch>();
    player.isObserver ? TellWinner(player, match) : Reward(player, match);
}

static void EndMatch(GameInstance & instance, GameMatch & match) {
    match.isOn = false;
    for (GamePlayer * one : instance.players)
        if (one->hasLoadedMap) TellClock(*one, 0);
}

static void Score(GameInstance & instance, GameMatch & match, u32 team, u32 points) {
    match.points[team] = points;
    for (GamePlayer * player : instance.players)
        if (player->hasLoadedMap) TellPoints(*player, match);
    if (points == match.enough) EndMatch(instance, match);
}

static void OnDeath(GameInstance & instance, GameAgent & agent) {
    GameMatch & match = instance.states.Get<GameMatch>();
    const auto isPet = [&](GamePlayer * player) {  // or a minion: these do not count
        const GameParty * const party = GameGetParty(*player);
        return party && std::ranges::count(party->teamAgents, agent.id);
    };
    if (!match.isOn || agent.team > GAME_TEAM_MONSTERS || std::ranges::any_of(instance.players, isPet))
        return;
    const u32 team = OtherThan(agent.team);
    Score(instance, match, team, match.points[team] + 1);
}

static void OnWindows(GamePlayer & player) {
    const GameInstance & here = *player.instance;
    GameMatch & match = player.instance->states.Get<GameMatch>();
    if (player.isBot || ConstMissionGet(here.place.map).type != MISSION_TYPE_MATCH) return;
    TellClock(player, match.isOn ? match.endMs - GameGetWorld(*player.instance).nowMs : 0);
    for (const u32 team : TEAMS) TellHistory(player, team, match.history[team]);
    TellPoints(player, match);
}

static void OnTick(GameInstance & instance, u32) {
    constexpr u32 STEP_MS = SCORE_SAMPLE_SECONDS * 1000, STAYS_MS = 10000;
    GameMatch & match = instance.states.Get<GameMatch>();
    const u32 now = GameGetWorld(instance).nowMs;
    if (!match.isOn && match.endMs) GameEndTick(instance, match.end, STAYS_MS, 0, TellEnd);
    if (!match.isOn) return;
    if (now - match.sampledMs >= STEP_MS) match.sampledMs += STEP_MS, Sample(instance, match);
    if (static_cast<i32>(now - match.endMs) >= 0) EndMatch(instance, match);
}

// Two teams have run for lanterns that nobody sees, each in its own way.
static void DoScores(GamePlayer & player, const std::string & shown) {
    constexpr u32 PLAYED = 300, PACE = 3, LEAP = 20, EACH = 40;
    if (shown == "0") {
        for (u32 display = 0; display < BOXES; ++display)
            player.Send(ScoreDisplayRemovedMsg{.display = display});
        return;
    }
    u32 points[3] = {};
    for (const u32 team : TEAMS) {
        std::vector<u8> samples;
        for (u32 i = 0; i < PLAYED; ++i)
            samples.push_back(static_cast<u8>(i / (PACE + team) + LEAP * ((i + LEAP * team) / EACH / PACE)));
        points[team] = samples.back();
        TellHistory(player, team, samples);
    }
    TellClock(player, WATCHED_MS);
    TellPoints(player, u"Lanterns", points);
    ScoreSummaryMsg tell = {.teamA = TEAMS[0], .teamB = TEAMS[1]};
    GameCopyText(tell.textA, TextEncode(TEXT_NUMBER, {{TEXT_NUM1, points[TEAMS[0]]}}));
    GameCopyText(tell.textB, TextEncode(TEXT_NUMBER, {{TEXT_NUM1, points[TEAMS[1]]}}));
    player.Send(tell);
}

static const GameCommand COMMANDS[] = {{"scores", "shows the scores of a match; 0: hides them", DoScores}};
const PeerTopic PEER_MSCLISCORE = {
    .commands = COMMANDS, .onWindows = OnWindows, .onDeath = OnDeath, .onTick = OnTick};
