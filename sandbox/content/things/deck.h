// deck.h - Heron Weir's deck. The map's ground is its floor, PROP_DECK its edge: both have this shape, and these planks.
#pragma once
#include "sandbox/builder/color.h"
#include "sandbox/builder/map/mapfile.h"
#include <algorithm>

constexpr f32 DECK_HEIGHT = 36;  // over the water

// Its eastern half, from the land to the river; the western one is the same. It runs along tiles, or across them.
constexpr Coord2f DECK_EDGE[] = {{96, 576}, {96, 0}, {384, -288}, {384, -576}, {192, -768}};
constexpr f32 DECK_END = 2 * MAP_TILE_SIZE;  // so far from the land all planks are the model's

constexpr bool IsOnDeck(f32 x, f32 y) {
    constexpr f32 ROUNDED = 1;  // its edge belongs to it
    for (usize i = 0; i + 1 < std::size(DECK_EDGE); ++i) {
        const Coord2f from = DECK_EDGE[i], to = DECK_EDGE[i + 1];
        if (y <= from.y && y >= to.y)
            return std::max(x, -x) <= Mix(from.x, to.x, (from.y - y) / (from.y - to.y)) + ROUNDED;
    }
    return false;
}

constexpr Color DECK_DARK = {0.33f, 0.26f, 0.18f}, DECK_LIGHT = {0.56f, 0.47f, 0.35f};

// Planks of a tile (see MapTileWrite). They meet those of the next tile, also when one of the two is turned round.
inline Color DeckPlanks(f32 u, f32 v, u32 look) {
    constexpr f32 PLANKS = 8;
    const u32 plank = static_cast<u32>(v * PLANKS);
    const f32 gap = std::fabs(std::remainder(v * PLANKS, 1.0f));
    const f32 along = 0.125f * (1 - std::fabs(2 * u - 1));
    const f32 grain = MapTileNoise(along, v, look, 40, 2, 151),
              own = HashFraction(std::min(plank, 7 - plank), 3, 152);
    return Mix(DECK_DARK, DECK_LIGHT, Clamp(0.2f + 0.5f * own + 0.6f * (grain - 0.3f))) *
           (0.35f + 0.65f * SmoothStep(0.02f, 0.09f, gap));
}
