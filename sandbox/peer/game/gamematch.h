// gamematch.h - a match that players take part in: who fells the others often enough, or more often until the time is
// over, has won. Then all go back to where they came from. Others may watch it.
//
// One match is always there to be watched: two teams fight as long as somebody sees them.
#pragma once
#include "qv/state/msg/mscliteam.h"
#include "sandbox/peer/game/gameworld.h"
#include <set>

struct GameParty;

struct GameEnd {                            // of a match or a mission
    std::set<const GameCharacter *> known;  // they have heard how it has ended, and got what they have won
    u32 homeMs = 0;                         // when all go home
};
// Each who is there, or comes back to it, is told once. When all have stayed so long, they go to this map; 0: to where they came
// from. True: somebody was told now.
bool GameEndTick(GameInstance & instance, GameEnd & end, u32 staysMs, u32 map,
                 void (*tell)(GamePlayer & player));

struct GameMatch {  // an instance's
    static constexpr Topic TOPIC = TOPIC_MSCLISCORE;

    bool isOn = false;
    u32 enough = 0;              // points that win it; 0: nobody plays it
    u32 startMs = 0;             // when the cards of both teams are gone, and they fight
    u32 endMs = 0;               // when its time is over
    u32 points[3] = {};          // by GameTeam, as the next one
    std::vector<u8> history[3];  // each SCORE_SAMPLE_SECONDS, for the chart
    u32 sampledMs = 0;           // last
    GameEnd end;
};
bool GameFitsIntoMatch(GameParty & party);  // false: they are too many, and who leads them has read so
void GameMatchBegin(GameInstance & instance, u32 opponents);  // 0: two other teams play, and are watched
constexpr u32 GAME_WATCHED_DISTRICT = 1000;                   // where these two are
void GameFollow(GamePlayer & player);  // who only watches, there or elsewhere, has somebody to look at

// Whoever fights there. instance: null: those who are always there to be watched.
TeamPartyMsg GameDescribeTeam(GameInstance * instance, u32 team);
std::u16string GameTeamName(const GameParty & party);  // its leader's guild, or he

constexpr u32 TOURNAMENT_PARTY_SIZE = 4;
constexpr u32 TOURNAMENT_WAIT_SECONDS = 60;     // seconds, for who has registered
void GameSendTournaments(GamePlayer & player);  // and whether he takes part

inline bool GameIsPlayer(const GamePlayer & player) {
    return player.hasLoadedMap && !player.isBot && !player.isObserver;
}
