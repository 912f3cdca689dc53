// gamematch.h - a match that players take part in: who fells the others often enough, or more often until the time is
// over, has won. Then all go back to where they came from. Others may watch it.
//
// One match is always there to be watched: two teams fight as long as somebody sees them.
#pragma once
#include "qv/state/msg/mscliteam.h"
#include "sandbox/peer/game/gameworld.h"
#include <algorithm>
#include <set>

struct GameParty;

struct GameMatch {  // an instance's
    static constexpr Topic TOPIC = TOPIC_MSCLISCORE;

    bool isOn = false;
    u32 enough = 0;                           // points that win it; 0: nobody plays it
    u32 startMs = 0;                          // when the cards of both teams are gone, and they fight
    u32 endMs = 0;                            // when its time is over
    u32 points[3] = {};                       // by GameTeam, as the next one
    std::vector<u8> history[3];               // each SCORE_SAMPLE_SECONDS, for the chart
    u32 sampledMs = 0;                        // last
    std::set<const GameCharacter *> knowEnd;  // they have heard how it has ended, and got what they have won
    TeamTellParty first = {};                 // who plays it, also when they have given it up,
    u32 guild = 0;                            // and for whom, from its hall; 0: for themselves
    std::set<const GameCharacter *> cutOff;   // players whose line has broken: they may come back
    bool isContest = false;                   // it is the tournament that they have registered for
};
bool GameFitsIntoMatch(GameParty & party);  // false: they are too many, and who leads them has read so
void GameMatchBegin(GameInstance & instance, u32 opponents);  // 0: two other teams play, and are watched
constexpr u32 GAME_WATCHED_DISTRICT = 1000;                   // where these two are
void GameFollow(GamePlayer & player);  // who only watches, there or elsewhere, has somebody to look at

// Whoever fights there. instance: null: those who are always there to be watched.
TeamTellParty GameDescribeTeam(GameInstance * instance, u32 team);
std::u16string GameTeamName(const GameParty & party);  // its leader's guild, or he

// A character's, by the matches that he fought for no guild; none: the usual one.
constexpr char GAME_RATING[] = "rating";
inline u32 GameRatingAfter(u32 rating, bool hasWon) {
    constexpr u32 USUAL = 1000, EACH = 10;
    const u32 before = rating ? rating : USUAL;
    return hasWon ? before + EACH : std::max(before, EACH + 1) - EACH;
}

struct GameHolder {  // of the whole game: the opponents, as one of the battles to choose from
    static constexpr Topic TOPIC = TOPIC_MSCLISCORE;

    u32 wins = 4;  // since players have last beaten them
};

// A character's, who is on his way to the tournament's match.
constexpr char GAME_CONTEST[] = "contest";
constexpr u32 TOURNAMENT_PARTY = 4;             // at least
constexpr u32 TOURNAMENT_WAITS = 60;            // seconds, for who has registered
void GameTellTournaments(GamePlayer & player);  // and whether he takes part

inline bool GameIsPlayer(const GamePlayer & player) {
    return player.isInside && !player.isScripted && !player.isObserver;
}
