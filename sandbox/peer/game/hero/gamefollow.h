// gamefollow.h - companions of players: heroes, henchmen and pets.
//
// They follow their leader, attack the leader's target, and defend the party. At a flag, they only defend its
// surroundings. If they are far behind, they stop fighting and catch up. Those who can resurrect dead players go to
// them.
#pragma once
#include "sandbox/peer/game/gameworld.h"
#include <optional>

enum GameFollowMode : u32 {  // numbers of the client's AI modes
    GAME_FOLLOW_FIGHT,       // also attacks foes who are only near
    GAME_FOLLOW_GUARD,
    GAME_FOLLOW_AVOID,
};
u32 GameGetHeroClassId(u32 heroId);  // CharClassMsg::classId

struct GameFollower {  // orders and state of a companion
    u32 leaderId = 0;
    u32 mode = GAME_FOLLOW_GUARD;
    u32 lockedTargetId = 0;                    // attacked until it is dead
    std::optional<Coord2f> flagPosition;       // of this companion
    std::optional<Coord2f> partyFlagPosition;  // of its party; applies if it has no flag of its own
    std::optional<Coord2f> lastDestination;    // the flag that it was last sent to
    std::optional<Coord2f> restPosition;       // where it has stopped, beside others at the flag
};

// Beside the player; leaderId 0: follows the player.
GameAgent & GameAddFollower(GamePlayer & player, GameAgent agent, u32 leaderId = 0);
GameFollower * GameFindFollower(GameInstance & instance, u32 agentId);  // null if the agent is no companion
void GameRemoveFollower(GameInstance & instance, u32 agentId);
// The player's own agent, or a companion of the player. Returns null for all others.
GamePlayer * GameFindOwner(GameInstance & instance, const GameAgent & agent);
// Same team, and same party if both belong to players. Other parties fight for themselves.
bool GameIsInSameGroup(GameInstance & instance, const GameAgent & agent, const GameAgent & other);
// Of the flag that applies now.
std::optional<Coord2f> GameFindFlagPosition(GameInstance & instance, u32 agentId);
void GameFollowTick(GameInstance & instance);
