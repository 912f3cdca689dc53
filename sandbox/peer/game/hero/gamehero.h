// gamehero.h - heroes and pets, and the characters that a player's requests refer to.
//
// Handlers of requests that contain an agent call GameGetCharRef to find out whom the player means.
#pragma once
#include "sandbox/peer/game/gameworld.h"
#include "sandbox/peer/game/growth/gamegrowth.h"

struct GameSkillBar;

struct GameCharRef {
    enum Kind : u32 {
        NOBODY,
        SELF,
        HERO,
        PET,  // of the player, or of a hero
    };
    Kind kind = NOBODY;
    u32 heroId = 0;  // the hero, or the owner of the pet; 0: the player
};
GameCharRef GameGetCharRef(GamePlayer & player, u32 agentId);

u32 GameGetHeroAgentId(GamePlayer & player, u32 heroId);  // 0 if the hero is not in the party
bool GameHasHero(GamePlayer & player, u32 heroId);        // also if the hero is not in the party
void GameGainHero(GamePlayer & player, u32 heroId);       // adds the hero to the player's pool
const CodedChar * GameGetHeroName(GamePlayer & player, u32 heroId);
GameSkillBar & GameGetHeroSkillBar(GamePlayer & player, u32 heroId);
GameAttributes & GameGetHeroAttributes(GamePlayer & player, u32 heroId);
void GameSetHeroSecondary(GamePlayer & player, u32 heroId, u32 profession);
GameProfessions GameGetProfessions(GamePlayer & player, const GameCharRef & charRef);

// Also sets the flag of the other companions if the player leads the party. An infinite point removes it.
void GameSetPartyFlag(GamePlayer & player, const Coord2f & point, u32 plane);

void GameLevelUpHeroes(GamePlayer & player);  // to the player's level
// Adds or removes the pet after a change of profession.
void GameUpdatePet(GamePlayer & player, const GameCharRef & charRef);
// From the player's level, and the attributes of the pets' owners.
void GameUpdatePetStats(GamePlayer & player);
