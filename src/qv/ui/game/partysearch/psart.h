// psart.h - textures of the party search and the battle guide. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"

// Request received, request sent, both.
constexpr SkinArt PS_ART_REQUESTS = SkinCells(3120010, {128, 16}, {32, 16}, 3);
enum PsBattleCell : u32 {
    PS_BATTLE,
    PS_BATTLE_RANDOM,
    PS_BATTLE_TOURNAMENT,
    PS_BATTLE_JOIN,
    PS_BATTLE_CELLS,
};
constexpr SkinArt PS_ART_BATTLES = SkinCells(3120011, {128, 128}, {64, 64}, PS_BATTLE_CELLS);
