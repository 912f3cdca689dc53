// gamematch.h - matches between two teams. A team wins when it reaches the required kills, has more at the end of the
// time, or when all opponents have left. Then all players return to where they came from. Other players can observe matches. Players who die are
// resurrected where their team began.
//
// There is always one match of bots to observe. It only runs while it has observers.
#pragma once
#include "qv/state/msg/mscliteam.h"
#include "sandbox/peer/game/gameworld.h"
#include <set>

struct GameParty;

struct GameMatchEnding {  // of a match or mission
    // Characters who have received the result and their reward.
    std::set<const GameCharacter *> notifiedCharacters;
    u32 returnMs = 0;  // when all players leave
};
// Calls sendResult once for each player who is there, or returns. returnDelayMs after the last of these calls, all
// players travel to `map`, which can be GAME_RETURN_MAP. Returns whether it has called sendResult.
//
// saveResult stores the result in an absent member's save data, because the others may leave before the member returns.
// It is called repeatedly until then. sendResult must remove the saved result.
bool GameUpdateMatchEnding(GameInstance & instance, GameMatchEnding & ending, u32 returnDelayMs, u32 map,
                           void (*sendResult)(GamePlayer & player),
                           void (*saveResult)(const GameParty & party, GameCharacter & character));

struct GameMatch {
    static constexpr Topic TOPIC = TOPIC_MSCLISCORE;

    bool isRunning = false;
    u32 winScore = 0;            // kills; 0: only bots take part
    u32 startMs = 0;             // after the introduction
    u32 endMs = 0;               // of the time limit
    u32 scores[3] = {};          // by GameTeam, like the next two members
    std::vector<u8> history[3];  // one value per SCORE_SAMPLE_SECONDS, for the chart
    u32 lastPresentMs[3] = {};   // when the team last had a player in the match
    u32 absentTeam = 0;          // has lost because all its players have left; 0: none
    u32 lastSampleMs = 0;
    GameMatchEnding ending;
};
// From then on, nobody attacks, takes damage or is resurrected.
bool GameHasMatchEnded(GameInstance & instance);
void GameBeginMatch(GameInstance & instance, u32 opponentCount);  // 0: two teams of bots
constexpr u32 GAME_DEMO_MATCH_DISTRICT = 1000;                    // of the bots' match
void GameUpdateObserver(GamePlayer & player);  // gives an observer another agent to follow if necessary

// instance: null for the bots' match.
TeamPartyMsg GameMakeTeamMsg(GameInstance * instance, u32 team);
std::u16string GameGetTeamName(const GameParty & party);  // the leader's guild, or the leader's name

constexpr f32 GAME_TEAM_DISTANCE = 1000;  // the second team starts north of the first

constexpr u32 TOURNAMENT_PARTY_SIZE = 4;
constexpr u32 TOURNAMENT_WAIT_SECONDS = 60;     // from registration to start
void GameSendTournaments(GamePlayer & player);  // also whether the party is registered

inline bool GameIsActivePlayer(const GamePlayer & player) {
    return player.hasLoadedMap && !player.isBot && !player.isObserver;
}
