// gamefollow.h - who goes along with a player: heroes, henchmen, pets.
//
// They walk behind him, attack what he attacks, and whoever attacks their friends. At a flag they fight for that place alone,
// and who is left far behind breaks off. Who can raise the fallen goes to them. That is all that they know of tactics.
#pragma once
#include "sandbox/peer/game/gameworld.h"
#include <optional>

enum GameFollowMode : u32 {  // as the player's client names them
    GAME_FOLLOW_FIGHT,       // also who only stands near
    GAME_FOLLOW_GUARD,
    GAME_FOLLOW_AVOID,
};
u32 GameHeroClass(u32 hero);  // by which the client knows how he looks (CharClassMsg)

struct GameFollower {  // what he was told
    u32 leader = 0;    // an agent
    u32 mode = GAME_FOLLOW_GUARD;
    u32 target = 0;                            // locked on it, as long as it stands
    std::optional<Coord2f> flagPosition;       // where he has to stand;
    std::optional<Coord2f> partyFlagPosition;  // if nowhere: where his party has to
    std::optional<Coord2f> sentTo;             // the post that he was last sent to,
    std::optional<Coord2f> rests;              // and where he has come to rest: others stand there, too
};

GameAgent & GameAddFollower(GamePlayer & player, GameAgent agent, u32 leader = 0);  // beside him; 0: himself
GameFollower * GameFindFollower(GameInstance & instance, u32 agent);                // null: it is none
void GameRemoveFollower(GameInstance & instance, u32 agent);
// Whose he is: his own, or of whom he goes along with. Null: nobody's.
GamePlayer * GameFindOwner(GameInstance & instance, const GameAgent & agent);
// Of one team, and of one party, if both have a player: strangers fight their own fights.
bool GameIsInSameGroup(GameInstance & instance, const GameAgent & agent, const GameAgent & other);
std::optional<Coord2f> GameFindFlagPosition(GameInstance & instance,
                                            u32 agent);  // where he has to stand now, if anywhere
void GameFollowTick(GameInstance & instance);
