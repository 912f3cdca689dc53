// gamehero.h - whom a player's requests are about: himself, one of his heroes, his pet, or nobody of his.
//
// Every request that names a character begins with GameToCharRef.
#pragma once
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameworld.h"

struct GameSkillBar;

struct GameCharRef {
    enum Kind : u32 {
        NOBODY,
        SELF,
        HERO,
        PET,  // his own, or a hero's
    };
    Kind kind = NOBODY;
    u32 hero = 0;  // his number, or whose pet it is; 0: the player
};
GameCharRef GameToCharRef(GamePlayer & player, u32 agent);

u32 GameGetHeroAgentId(GamePlayer & player, u32 hero);  // 0: he does not come along
bool GameHasHero(GamePlayer & player, u32 hero);        // he waits, or comes along
void GameGainHero(GamePlayer & player, u32 hero);       // from now on he has him
const CodedChar * GameHeroName(GamePlayer & player, u32 hero);
GameSkillBar & GameGetHeroSkillBar(GamePlayer & player, u32 hero);
GameAttributes & GameGetHeroAttributes(GamePlayer & player, u32 hero);
// Null: he is no player's, and as good as his level says.
const GameAttributes * GameFindAttributes(const GameAgent & agent);
void GameHeroSetSecondary(GamePlayer & player, u32 hero, u32 profession);
GameProfessions GameGetProfessions(GamePlayer & player, const GameCharRef & who);  // his own, or a hero's

// His heroes go there; from who leads, all of the party. An infinite point: they are free again.
void GameSetPartyFlag(GamePlayer & player, const Coord2f & point, u32 plane);

void GameHeroesGrow(GamePlayer & player);  // he has reached another level
void GameMindPet(GamePlayer & player,
                 const GameCharRef & whose);  // he has another profession: he gets one, or loses it
void GamePetsGrow(GamePlayer & player);       // each with whom it follows: his level, and what he has learned
void GameSendHeroAttributes(GamePlayer & player, u32 hero);            // chcliattrib.cpp
void GameSendProfessions(GamePlayer & seer, const GameAgent & agent);  // chclilearn.cpp
void GameSendSkillBar(GamePlayer & player, u32 agent, const GameSkillBar & bar,
                      bool isAnswer);  // chcliskill.cpp
