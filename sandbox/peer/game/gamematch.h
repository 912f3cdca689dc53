// gamematch.h - a match that players take part in: who fells the others often enough, or more often until the time is
// over, has won. Then all go back to where they came from.
#pragma once
#include "sandbox/peer/game/gameworld.h"

struct GameMatch {  // an instance's
    static constexpr Topic TOPIC = TOPIC_MSCLISCORE;

    bool isOn = false;
    u32 enough = 0;      // points that win it
    u32 startMs = 0;     // when the cards of both teams are gone, and they fight
    u32 endMs = 0;       // when its time is over
    u32 points[3] = {};  // by GameTeam
};
void GameMatchBegin(GameInstance & instance, u32 opponents);  // 0: two other teams play, and are watched
constexpr u32 GAME_WATCHED_DISTRICT = 1000;                   // where all are who watch

constexpr u32 TOURNAMENT_PARTY = 4;                             // at least
constexpr u32 TOURNAMENT_WAITS = 60;                            // seconds, for who has registered
void GameTellTournaments(GamePlayer & player, bool takesPart);  // in the one that can be signed up for

inline bool GameIsPlayer(const GamePlayer & player) {
    return player.isInside && !player.isScripted && !player.isObserver;
}
