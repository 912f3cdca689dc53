// gamefight.h - combat: hits, damage, death and resurrection.
//
// Combat is simple: each attack interval deals the weapon's damage, and the target fights back. Monsters attack
// players who come near, and return to their spawn point when these escape. The dead respawn after a while. Skills:
// gameskills.h.
#pragma once
#include "sandbox/peer/game/gameworld.h"

bool GameIsInCombat(GamePlayer & player);  // also shortly after it, and if only allies fight
// The agent's player has not moved since arriving, and may still see the loading screen: monsters don't attack yet.
bool GameHasSpawnProtection(GameInstance & instance, const GameAgent & agent);

u32 GameMaxHealthAtLevel(u32 level);
void GameSetMaxHealthAndEnergy(GameInstance & instance, GameAgent & agent, u32 maxHealth, u32 maxEnergy);
// damageFraction: of maxHealth; negative heals. sourceId: the agent that causes it, or 0.
void GameDamageOrHeal(GameInstance & instance, GameAgent & target, f32 damageFraction, u32 sourceId = 0,
                      u32 skill = 0);
// Resolves an attack on impact. Returns false if it missed. weapon: as at the start of the attack.
bool GameResolveAttack(GameInstance & instance, GameAgent & attacker, GameAgent & target,
                       const GameWeapon & weapon, u32 bonusDamage = 0, u32 skill = 0);
void GameSendMiss(GameInstance & instance, const GameAgent & attacker, const GameAgent & target);
// Puts both agents into combat. Without other orders, the victim attacks the attacker, unless it is a player.
void GameProvoke(GameInstance & instance, GameAgent & victim, GameAgent & attacker);
using GameImpactProc = std::function<void(GameAgent & attacker, GameAgent & target)>;
// Calls `onImpact` if both agents still exist then.
void GameLaunchProjectile(GameInstance & instance, const GameAgent & attacker, const GameAgent & target,
                          u32 projectileEffect, GameImpactProc onImpact);
void GameKnockDown(GameInstance & instance, GameAgent & agent);
void GameKill(GameInstance & instance, GameAgent & agent);
void GameResurrect(GameInstance & instance, GameAgent & agent);

// Players who are rewarded for a kill: near, active lately, and in a party that attacked the victim, if any did.
std::vector<GamePlayer *> GameGetRewardedPlayers(GameInstance & instance, const GameAgent & victim);

void GameHealthTick(GameInstance & instance, u32 elapsedMs);  // regeneration, and damage over time

// --- orders

std::vector<GameOrder> GameGetOrders(const GameAgent & agent);  // the current one, then those that follow it
void GameSetOrders(GameAgent & agent, const std::vector<GameOrder> & orders);
template <class Condition>
void GameRemoveOrders(GameAgent & agent, Condition isRemoved) {
    std::vector<GameOrder> orders = GameGetOrders(agent);
    std::erase_if(orders, isRemoved);
    GameSetOrders(agent, orders);
}
// True if a wall or water is between two near positions: the path between them is a detour, or does not exist.
bool GameIsBehindWall(GameInstance & instance, const MapPos & from, const MapPos & to);
// False if the companion would hide the standing leader from the camera, or if a wall or water is between them.
bool GameCanCompanionStandAt(GameInstance & instance, const GameAgent & leader, const MapPos & position);
// Returns false if the agent has made no progress for a while: detours around several others can lead back and forth
// between them forever.
bool GameTrackProgress(GameInstance & instance, GameAgent & agent);
void GameOrderTick(GameInstance & instance);
