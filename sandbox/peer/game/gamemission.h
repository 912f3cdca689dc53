// gamemission.h - the mission of Breakwater: beasts come in by the sea gate until somebody shuts it, and have to be driven out.
//
// It begins with its first player, and ends when both is done; then all go back to where they gathered.
#pragma once
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gameworld.h"

// Where parties gather for something, and where it happens. From other outposts of this kind nothing begins.
struct GameMissionOf {
    u32 outpost, map;
};
constexpr u32 GAME_BREAKWATER_OUTPOST = 22;
constexpr GameMissionOf GAME_MISSIONS[] = {{GAME_BREAKWATER_OUTPOST, MAP_BREAKWATER}, {60, 6}};

struct GameCinematic {
    const char16_t *title, *subtitle;
    const char16_t * lines[2];
};
void GamePlayCinematic(GameInstance & instance, const GameAgent & hero,
                       const GameCinematic & scene);  // cicli.cpp
bool GameIsInCinematic(GameInstance & instance);

// msclistatus.cpp: at the upper edge of the screen, down to 0.
struct StatusClockMsg GameClock(const char16_t * text, u32 ms);

void GameMissionView(GamePlayer & player);
void GameMissionTick(GameInstance & instance, u32 ms);

bool GameIsGateShut(GameInstance & instance);             // gdcli.cpp: of a town
void GameMoveGate(GameInstance & instance, bool isShut);  // and its lever with it
bool GameMayGoHard(const GamePlayer & player);  // the harder way: whoever has reached the last level
void GameCompleteMission(GamePlayer & player, u32 map, u32 medal, bool isHard = false);
void GameReachLandmark(GamePlayer & player, u32 map);  // it shines on his map of the world
void GameRewardMission(GamePlayer & player, const std::u16string & why, u32 experience);
