// gamepeople.h - NPCs, monsters and bots.
#pragma once
#include "sandbox/peer/game/gameworld.h"

enum GameClass : u32 {
    CLASS_TOWNSMAN = 1,
    CLASS_TOWNSWOMAN,
    CLASS_GUARD,
    CLASS_MERCHANT,
    CLASS_WOLF,
    CLASS_SPIDER,
    CLASS_BRUTE,
    CLASS_SKELETON,
    CLASS_GUARDSWOMAN,
    CLASS_HOUND,  // pets
    CLASS_DARK_WOLF,
    CLASS_RED_WOLF,
    CLASS_BLUE_SPIDER,
    CLASS_PALE_SPIDER,
    CLASS_BOAR,
    CLASSES,
};
GameClass GameGetSpecies(u32 npcClass);  // CLASS_WOLF for all wolves, CLASS_SPIDER for all spiders
void GameSendClasses(GamePlayer & player);
// Townspeople wear clothes that suit their job.
void GameSendNpcOutfit(GamePlayer & viewer, const GameAgent & agent);
std::vector<u32> GameGetNpcComposites(const GameInstance & instance);  // all that NPCs of the town may wear
u32 GameGetModelFile(GameClass npcClass);                              // 0: a person

struct CharPlayerMsg GameMakePlayerMsg(const GamePlayer & player);

// Returns an agent for GameAddAgent. The appearance of townspeople depends on their name.
GameAgent GameMakeNpc(GameClass npcClass, const char16_t * name, const Coord2f & point,
                      const char16_t * jobTitle = u"");
GameAgent & GameAddAgentAt(GameInstance & instance, const struct TownPlace & place, GameAgent agent);
GameAgent & GameAddAgentAtTownPlace(GameInstance & instance, u32 townPlace, GameAgent agent);
GameAgent GameMakeMonster(GameClass monsterClass, const Coord2f & point, u32 extraLevels = 0);

std::u16string GameGetAgentName(const GameAgent & agent);

void GamePopulate(GameInstance & instance);     // people who walk around in towns, monsters elsewhere
void GameAddMonsters(GameInstance & instance);  // gamemonsters.cpp
enum GameCrowdArea : u32 {
    GAME_AROUND_ARRIVALS,
    GAME_AHEAD_OF_ARRIVALS
};
void GameAddCrowd(GameInstance & instance, u32 count, GameCrowdArea area = GAME_AROUND_ARRIVALS);

struct GameBot {  // a player character that the servers control
    GameCharacter character;
    GamePlayer player;
};
void GameAddBot(GameInstance & instance, GameBot & bot, const char16_t * name, u32 appearance);

// Moves a town's bot around, and lets it say something occasionally.
void GameTownBotTick(GameInstance & instance);
