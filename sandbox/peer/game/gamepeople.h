// gamepeople.h - the kinds of people and beasts in the sandbox.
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
    CLASSES,
};
void GameSendClasses(GamePlayer & player);
void GameSendNpcOutfit(GamePlayer & seer, const GameAgent & agent);    // for work, if he lives in a town
std::vector<u32> GameGetNpcComposites(const GameInstance & instance);  // composites
u32 GameModelOf(GameClass kind);                                       // 0: a person

struct CharPlayerMsg GameDescribe(const GamePlayer & player);

// For GameAddAgent. Townsfolk look as their names will have it; their calling stands behind the name.
GameAgent GameMakeNpc(GameClass kind, const char16_t * name, const Coord2f & point,
                      const char16_t * calling = u"");
// At this place of the town, and looking where one who stands there does.
GameAgent & GameAddAt(GameInstance & instance, u32 townPlace, GameAgent agent);
GameAgent & GameAddNpc(GameInstance & instance, u32 townPlace, GameClass kind, const char16_t * name,
                       const char16_t * calling = u"");
GameAgent GameMakeMonster(GameClass kind, const Coord2f & point, u32 moreLevels = 0);

// Friends, members of guilds, strangers and leaders of parties who are said to be in the game, though nobody plays them: as
// one is called, or empty.
std::u16string GameFindBotName(const std::u16string & name, bool alsoAway = false);
u32 GameStatusOf(const GamePlayer & player);  // FriendStatus: as he wants to be seen
bool GameIsIgnored(const GamePlayer & player, const GamePlayer & other);  // by the first one
bool GameIsIgnored(const GamePlayer & player, const std::u16string & name, const PeerAccount * account);

std::u16string GameGetAgentName(const GameAgent & agent);

// For who only strolls there: the ground is dry, nobody has his place there, some come later, and players have room around
// them.
bool GameCanStrollerStandAt(GameInstance & instance, const Coord2f & point);
void GamePopulate(GameInstance & instance);     // strollers in a town, beasts outside
void GameAddMonsters(GameInstance & instance);  // where its land has them (gamebeasts.cpp)
void GameAddCrowd(GameInstance & instance, u32 count, bool isAhead = false);  // or on all sides

struct GameBot {  // a player whom nobody plays
    GameCharacter character;
    GamePlayer player;
};
void GameAddBot(GameInstance & instance, GameBot & who, const char16_t * name, u32 appearance);

// One of them, for company: he walks, and says something now and then.
void GameCompanionTick(GameInstance & instance);
