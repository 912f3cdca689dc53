// Scores of a match: each team's kills. The match ends at the required score, or after its time.
#include "sandbox/peer/game/match/gamematch.h"
#include "base/rtl/time.h"
#include "qv/char/chclistat.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/mscliscore.h"
#include "qv/state/msg/msclistatus.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/party/gameparty.h"
#include <algorithm>

constexpr u32 DISPLAY_COUNT = 3, TIME_DISPLAY = 1;  // between the scores of both teams
constexpr GameTeam TEAMS[] = {GAME_TEAM_PLAYERS, GAME_TEAM_MONSTERS};
constexpr u32 MATCH_DURATION_MS = 180000, DEMO_DURATION_MS = 600000;

static u32 GetOtherTeam(u32 team) { return TEAMS[team == TEAMS[0]]; }
static const CodedChar * EncodePlain(const char16_t * text) {
    return TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}});
}

// Also sends a team's kills as the deaths of the other team.
static void SendScoreHistory(GamePlayer & player, u32 team, std::span<const u8> samples) {
    constexpr u32 SCORE_DEATHS = 1;
    if (samples.empty()) return;
    for (u32 type = 0; type < CHAR_SCORES_TEAM; ++type) {
        ScoreSamplesMsg msg = {.team = type == SCORE_DEATHS ? GetOtherTeam(team) : team, .type = type};
        msg.samples.count = static_cast<u32>(std::min<usize>(samples.size(), SCORE_SAMPLES));
        std::copy_n(samples.begin(), msg.samples.count, msg.samples.items);
        player.Send(msg);
    }
}
static void SendClock(GamePlayer & player, u32 remainingMs) {
    player.Send(ScoreTimerMsg{.display = TIME_DISPLAY, .isCountdown = 1, .ms = remainingMs});
}
static void SendScores(GamePlayer & player, const char16_t * caption, const u32 * scores) {  // by team
    // From left to right: the first team's score, the time, the second team's score.
    for (u32 display = 0; display < DISPLAY_COUNT; ++display) {
        const bool isTime = display == TIME_DISPLAY;
        ScoreDisplayMsg msg = {.display = display,
                               .flags = isTime ? SCORE_DISPLAY_TIMER | SCORE_DISPLAY_FRAMED
                                               : SCORE_DISPLAY_LARGE | SCORE_DISPLAY_FRAMED,
                               .icon = isTime ? SCORE_NO_ICON : 0,
                               .team = isTime ? 0 : TEAMS[display / 2],
                               .captionColor = 0xFFFFEAB8,
                               .valueColor = 0xFFFFFFFF};
        GameCopyText(msg.caption, EncodePlain(isTime ? u"Time" : caption));
        if (!isTime) GameCopyText(msg.valueText, TextEncode(TEXT_NUMBER, {{TEXT_NUM1, scores[msg.team]}}));
        player.Send(msg);
    }
}

// --- matches

static void SendScores(GamePlayer & player, const GameMatch & match) {
    SendScores(player, u"Kills", match.scores);
}
static void AddScoreSample(GameInstance & instance, GameMatch & match) {
    constexpr u32 MAX_VALUE_PER_POINT = 40, MAX_VALUE = 255, DEFAULT_WIN_SCORE = 50;  // values of the chart
    const u32 valuePerPoint =
        std::min(MAX_VALUE_PER_POINT, MAX_VALUE / (match.winScore ? match.winScore : DEFAULT_WIN_SCORE));
    for (const u32 team : TEAMS) {
        match.history[team].push_back(
            static_cast<u8>(std::min(match.scores[team] * valuePerPoint, MAX_VALUE)));
        for (GamePlayer * player : instance.players)
            if (player->hasLoadedMap) SendScoreHistory(*player, team, std::span(match.history[team]).last(1));
    }
}

static void SendRules(GamePlayer & player, const GameMatch & match) {
    if (!match.winScore) return;
    GameSendSystemText(player, "The first team to reach " + std::to_string(match.winScore) +
                                   " kills wins. When time is up, the team with more kills wins.");
}

void GameBeginMatch(GameInstance & instance, u32 opponentCount) {
    constexpr u32 KILLS_PER_OPPONENT = 3, INTRODUCTION_MS = 12000;
    const u32 nowMs = GameGetWorld(instance).nowMs,
              durationMs = opponentCount ? MATCH_DURATION_MS : DEMO_DURATION_MS;
    GameMatch & match = instance.states.Get<GameMatch>();
    match = {.isRunning = true,
             .winScore = KILLS_PER_OPPONENT * opponentCount,
             .startMs = nowMs + (opponentCount ? INTRODUCTION_MS : 0),
             .endMs = nowMs + durationMs,
             .lastPresentMs = {nowMs, nowMs, nowMs},
             .lastSampleMs = nowMs};
    for (GamePlayer * player : instance.players)
        if (player->hasLoadedMap) {
            SendClock(*player, durationMs);
            SendScores(*player, match);
            SendRules(*player, match);
        }
    AddScoreSample(instance, match);
}

bool GameUpdateMatchEnding(GameInstance & instance, GameMatchEnding & ending, u32 returnDelayMs, u32 map,
                           void (*sendResult)(GamePlayer & player),
                           void (*saveResult)(const GameParty & party, GameCharacter & character)) {
    const u32 nowMs = GameGetWorld(instance).nowMs;
    bool hasNotified = false;
    for (GamePlayer * player : instance.players)
        if (player->hasLoadedMap && !player->isBot &&
            ending.notifiedCharacters.insert(player->character).second) {
            sendResult(*player);
            hasNotified = true;
        }
    for (GamePlayer * player : instance.players) {
        const GameParty * const party = player->isBot ? nullptr : GameGetParty(*player);
        if (!party || party->players[0] != player) continue;
        for (GameCharacter * character : GameFindAbsentCharacters(*party))
            if (!ending.notifiedCharacters.contains(character)) saveResult(*party, *character);
    }
    if (hasNotified) ending.returnMs = nowMs + returnDelayMs;
    if (TimeIsBefore(nowMs, ending.returnMs)) return hasNotified;
    ending.returnMs = nowMs + returnDelayMs;  // try again later if the party cannot travel
    for (GamePlayer * player : std::list<GamePlayer *>(instance.players)) {
        GameParty * const party = GameIsActivePlayer(*player) ? GameGetParty(*player) : nullptr;
        if (party && party->players[0] == player)
            GamePartyTravel(*party, GameMakeTravelRequest(map), GAME_NO_PORTAL, GAME_MISSION_OVER);
        if (player->hasLoadedMap && player->character->saveData.contains(SAVE_KEY_IS_OBSERVER))
            GameTravel(*player, GameMakeTravelRequest(GAME_RETURN_MAP));
    }
    return hasNotified;
}

static std::string FormatScore(const GameMatch & match, u32 team) {
    return std::to_string(match.scores[team]) + " to " + std::to_string(match.scores[GetOtherTeam(team)]);
}
static void SendMatchEndTitle(GamePlayer & player, const std::u16string & title,
                              const std::string & subtitle) {
    StatusTitleMsg msg = {.isSubtitleLarge = 1, .seconds = 6, .color = 0xFFFFEAB8};
    GameCopyText(msg.title, EncodePlain(title.c_str()));
    GameCopyText(msg.subtitle, EncodePlain(std::u16string(subtitle.begin(), subtitle.end()).c_str()));
    player.Send(msg);
}
static u32 GetWinner(const GameMatch & match) {  // 0: a draw
    const u32 playerScore = match.scores[GAME_TEAM_PLAYERS], opponentScore = match.scores[GAME_TEAM_MONSTERS];
    return match.absentTeam              ? GetOtherTeam(match.absentTeam)
           : playerScore > opponentScore ? GAME_TEAM_PLAYERS
           : playerScore < opponentScore ? GAME_TEAM_MONSTERS
                                         : 0;
}
static void SendWinner(GamePlayer & player, const GameMatch & match) {  // for observers
    const u32 winner = GetWinner(match);
    const std::u16string title =
        winner ? std::u16string(u"Winner: ") + GameMakeTeamMsg(player.instance, winner).name : u"Draw";
    SendMatchEndTitle(player, title,
                      FormatScore(match, winner ? winner : u32{GAME_TEAM_PLAYERS}) +
                          ". You will return in a moment.");
}
static std::string DescribeMatchEnd(const GameMatch & match, u32 ownTeam) {
    for (const u32 team : TEAMS) {
        const std::string name = team == ownTeam ? "Your team" : "The other team";
        if (match.absentTeam == team) return name + " left the match.";
        if (match.scores[team] >= match.winScore)
            return name + " reached " + std::to_string(match.winScore) + " kills.";
    }
    return "Time is up.";
}
static std::string DescribeResult(const GameMatch & match, u32 ownTeam) {
    const u32 winner = GetWinner(match);
    return (winner == ownTeam ? "Your team has won, "
            : winner          ? "Your team has lost, "
                              : "The match is a draw, ") +
           FormatScore(match, ownTeam) + ".";
}
static void RewardWinner(GamePlayer & player, const std::string & reason) {
    constexpr u32 EXPERIENCE = 400, GOLD = 100, REWARD_POINTS = 500;
    GameGiveReward(player, std::u16string(reason.begin(), reason.end()), EXPERIENCE, GOLD);
    const u32 oldPoints = GameGetAvailablePoints(player, CHAR_STAT_REWARD_POINTS);
    GameEarnPoints(player, CHAR_STAT_REWARD_POINTS, REWARD_POINTS);
    const u32 gainedPoints = GameGetAvailablePoints(player, CHAR_STAT_REWARD_POINTS) - oldPoints;
    GameSendSystemText(player, gainedPoints
                                   ? "You have earned " + std::to_string(gainedPoints) + " reward points."
                                   : "You already have the maximum number of reward points.");
}
// Save data of a character who was absent at the end: the result. Only a victory is rewarded.
static constexpr char SAVE_KEY_VICTORY[] = "match won", SAVE_KEY_OTHER_RESULT[] = "match not won";
static void SaveResult(const GameParty & party, GameCharacter & character) {
    const GameMatch & match = party.instance->states.Get<GameMatch>();
    const u32 team = party.players[0]->team;
    character.saveData[GetWinner(match) == team ? SAVE_KEY_VICTORY : SAVE_KEY_OTHER_RESULT] =
        "The match ended while you were away. " + DescribeResult(match, team);
}
static void SendSavedResult(GamePlayer & player) {
    GameSaveData & saveData = player.character->saveData;
    if (const auto result = saveData.extract(SAVE_KEY_VICTORY)) RewardWinner(player, result.mapped());
    if (const auto result = saveData.extract(SAVE_KEY_OTHER_RESULT))
        GameSendSystemText(player, result.mapped());
}
static void SendResult(GamePlayer & player) {
    const GameMatch & match = player.instance->states.Get<GameMatch>();
    if (player.isObserver) return SendWinner(player, match);
    for (const char * key : {SAVE_KEY_VICTORY, SAVE_KEY_OTHER_RESULT}) player.character->saveData.erase(key);
    const u32 winner = GetWinner(match);
    const std::string result = DescribeResult(match, player.team) + " You will return in a moment.";
    GameSendSystemText(player, DescribeMatchEnd(match, player.team));
    if (winner == player.team) return RewardWinner(player, result);
    SendMatchEndTitle(player, winner ? u"Your team has lost" : u"Draw", FormatScore(match, player.team));
    GameSendSystemText(player, result);
}

bool GameHasMatchEnded(GameInstance & instance) {
    const GameMatch & match = instance.states.Get<GameMatch>();
    return match.endMs && !match.isRunning;
}

static void EndMatch(GameInstance & instance, GameMatch & match) {
    constexpr u32 NO_TIME_LEFT = 0;
    match.isRunning = false;
    for (auto & [id, agent] : GameGetWorld(instance).agents) {
        GameStopCast(instance, agent);
        agent.order = {};
        GameHalt(instance, agent);
    }
    for (GamePlayer * player : instance.players)
        if (player->hasLoadedMap) SendClock(*player, NO_TIME_LEFT);
}

static void SetScore(GameInstance & instance, GameMatch & match, u32 team, u32 newScore) {
    match.scores[team] = newScore;
    for (GamePlayer * player : instance.players)
        if (player->hasLoadedMap) SendScores(*player, match);
    if (newScore == match.winScore) EndMatch(instance, match);
}

static void OnDeath(GameInstance & instance, GameAgent & agent) {
    GameMatch & match = instance.states.Get<GameMatch>();
    const auto isPetOfPlayer = [&](GamePlayer * player) {  // pets and minions don't count
        const GameParty * const party = GameGetParty(*player);
        return party && std::ranges::count(party->teamAgents, agent.id);
    };
    if (!match.isRunning || agent.team > GAME_TEAM_MONSTERS ||
        std::ranges::any_of(instance.players, isPetOfPlayer))
        return;
    const u32 team = GetOtherTeam(agent.team);
    SetScore(instance, match, team, match.scores[team] + 1);
}

static void OnWorldSent(GamePlayer & player) {
    const GameInstance & instance = *player.instance;
    GameMatch & match = player.instance->states.Get<GameMatch>();
    if (player.isBot || ConstMissionGet(instance.key.map).type != MISSION_TYPE_MATCH) return;
    SendClock(player, match.isRunning ? match.endMs - GameGetWorld(*player.instance).nowMs : 0);
    for (const u32 team : TEAMS) SendScoreHistory(player, team, match.history[team]);
    SendScores(player, match);
    if (match.isRunning) SendRules(player, match);
}

// A team loses if none of its players has returned in time, for instance after a lost connection.
static void EndMatchWithoutOpponents(GameInstance & instance, GameMatch & match) {
    constexpr u32 MAX_ABSENCE_MS = 20000;
    const u32 nowMs = GameGetWorld(instance).nowMs;
    for (const u32 team : TEAMS) {
        const auto isInTeam = [=](const GamePlayer * player) {
            return !player->isObserver && player->team == team;
        };
        if (std::ranges::any_of(instance.players, isInTeam)) match.lastPresentMs[team] = nowMs;
        if (nowMs - match.lastPresentMs[team] < MAX_ABSENCE_MS) continue;
        match.absentTeam = team;
        return EndMatch(instance, match);
    }
}

static void OnTick(GameInstance & instance, u32) {
    constexpr u32 SAMPLE_INTERVAL_MS = SCORE_SAMPLE_SECONDS * 1000, RETURN_DELAY_MS = 10000;
    GameMatch & match = instance.states.Get<GameMatch>();
    const u32 nowMs = GameGetWorld(instance).nowMs;
    if (GameHasMatchEnded(instance))
        GameUpdateMatchEnding(instance, match.ending, RETURN_DELAY_MS, GAME_RETURN_MAP, SendResult,
                              SaveResult);
    else
        for (GamePlayer * player : instance.players)
            if (GameIsActivePlayer(*player)) SendSavedResult(*player);
    if (!match.isRunning) return;
    EndMatchWithoutOpponents(instance, match);
    if (nowMs - match.lastSampleMs >= SAMPLE_INTERVAL_MS) {
        match.lastSampleMs += SAMPLE_INTERVAL_MS;
        AddScoreSample(instance, match);
    }
    if (!TimeIsBefore(nowMs, match.endMs)) EndMatch(instance, match);
}

// Shows example scores with different curves for the teams.
static void RunScoresCommand(GamePlayer & player, const std::string & argument) {
    constexpr u32 SAMPLE_COUNT = 300, SAMPLES_PER_POINT = 3, JUMP_POINTS = 20, POINTS_BETWEEN_JUMPS = 40;
    if (argument == "0") {
        for (u32 display = 0; display < DISPLAY_COUNT; ++display)
            player.Send(ScoreDisplayRemovedMsg{.display = display});
        return;
    }
    // An invented match: both scores rise steadily, with a jump now and then.
    u32 scores[3] = {};
    for (const u32 team : TEAMS) {
        std::vector<u8> samples;
        for (u32 i = 0; i < SAMPLE_COUNT; ++i)
            samples.push_back(static_cast<u8>(
                i / (SAMPLES_PER_POINT + team) +
                JUMP_POINTS * ((i + JUMP_POINTS * team) / POINTS_BETWEEN_JUMPS / SAMPLES_PER_POINT)));
        scores[team] = samples.back();
        SendScoreHistory(player, team, samples);
    }
    SendClock(player, DEMO_DURATION_MS);
    SendScores(player, u"Lanterns", scores);
    ScoreSummaryMsg msg = {.teamA = TEAMS[0], .teamB = TEAMS[1]};
    GameCopyText(msg.textA, TextEncode(TEXT_NUMBER, {{TEXT_NUM1, scores[TEAMS[0]]}}));
    GameCopyText(msg.textB, TextEncode(TEXT_NUMBER, {{TEXT_NUM1, scores[TEAMS[1]]}}));
    player.Send(msg);
}

static const GameCommand COMMANDS[] = {
    {"scores", "shows the scores of a match; 0: hides them", RunScoresCommand}};
const PeerTopic PEER_MSCLISCORE = {
    .commands = COMMANDS, .onWorldSent = OnWorldSent, .onDeath = OnDeath, .onTick = OnTick};
