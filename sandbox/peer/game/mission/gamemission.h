// gamemission.h - missions.
//
// Breakwater: players close a gate through which monsters come in, and defeat those inside. Then they return to the
// outpost. Reedgate Camp: they defeat some monsters on the moor.
#pragma once
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gameworld.h"

// The outposts with a mission, and its map. Nothing starts in other outposts of this type.
struct GameMissionMaps {
    u32 outpost, missionMap;
};
constexpr GameMissionMaps GAME_MISSIONS[] = {{GAME_BREAKWATER_OUTPOST, MAP_BREAKWATER},
                                             {GAME_REEDGATE_CAMP, GAME_REEDGATE_MISSION}};

struct GameCinematic {
    const char16_t *title, *subtitle;
    const char16_t * lines[2];
};
// gamecinematic.cpp
void GamePlayCinematic(GameInstance & instance, const GameAgent & hero, const GameCinematic & scene);
bool GameIsInCinematic(GameInstance & instance);

// gamestatus.cpp: a countdown at the top of the screen.
struct StatusClockMsg GameMakeStatusClock(const char16_t * text, u32 ms);

void GameSendMission(GamePlayer & player);
// Returns false if the NPC has nothing to say about quests.
bool GameTalkAboutQuests(GamePlayer & player, const GameAgent & npc);  // gamequest.cpp
void GameMissionTick(GameInstance & instance, u32 ms);
void GameOnMissionDeath(GameInstance & instance, GameAgent & agent);

bool GameIsGateClosed(GameInstance & instance);             // gamegadget.cpp
void GameMoveGate(GameInstance & instance, bool isClosed);  // also moves its lever
// The compass draws the active quest's star below the map's markers: hides those that would cover it, and shows all
// others. Infinite: no star.
void GameUncoverQuestTarget(GamePlayer & player, const Coord2f & target);
