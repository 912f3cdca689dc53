// deck.h - the shape and the planks of Heron Weir's deck: the model PROP_DECK on flat terrain.
#pragma once
#include "sandbox/builder/color.h"
#include "sandbox/builder/map/mapfile.h"
#include <algorithm>

constexpr f32 DECK_HEIGHT = 36;  // above the water

// Outline of the eastern half, from the land to the river; the western half is mirrored. Edges are parallel
// to tiles or diagonal.
constexpr Coord2f DECK_EDGE[] = {{96, 576}, {96, 0}, {384, -288}, {384, -576}, {192, -768}};

constexpr bool IsOnDeck(f32 x, f32 y) {
    constexpr f32 TOLERANCE = 1;  // includes the outline itself
    for (usize i = 0; i + 1 < std::size(DECK_EDGE); ++i) {
        const Coord2f from = DECK_EDGE[i], to = DECK_EDGE[i + 1];
        if (y <= from.y && y >= to.y)
            return std::max(x, -x) <= Mix(from.x, to.x, (from.y - y) / (from.y - to.y)) + TOLERANCE;
    }
    return false;
}

constexpr Color DECK_DARK = {0.33f, 0.26f, 0.18f}, DECK_LIGHT = {0.56f, 0.47f, 0.35f};

// Planks of a terrain tile (see MapTileWrite). They match those of adjacent tiles, also if a tile is rotated
// by 180 degrees.
inline Color DeckPlanks(f32 u, f32 v, u32 variant) {
    constexpr f32 PLANK_COUNT = 8, PLANK_WIDTH = 12;
    const u32 plank = std::min(static_cast<u32>(v * PLANK_COUNT), 7u);
    const f32 gap = std::fabs(std::remainder(v * PLANK_COUNT, 1.0f));
    const f32 position = 0.06f * (1 - std::fabs(2 * u - 1));
    const f32 grain = MapTileNoise(position, v, variant, 56, 2, 151),
              shade = HashFraction(std::min(plank, 7 - plank), 3, 152);
    Color wood = Mix(DECK_DARK, DECK_LIGHT, Clamp(0.2f + 0.5f * shade + 0.9f * (grain - 0.35f)));
    // Some planks end on this tile, with two nails on both sides.
    const f32 end = std::fabs(u - 0.06f - 0.88f * HashFraction(plank, variant, 153)) * 8 * PLANK_WIDTH;
    if (HashFraction(plank, variant, 154) < 0.25f) {
        const f32 nail = std::hypot(end - 3, (gap - 0.25f) * PLANK_WIDTH);
        wood = wood *
               ((0.4f + 0.6f * SmoothStep(0.3f, 1.1f, end)) * (0.6f + 0.4f * SmoothStep(0.4f, 1.2f, nail)));
    }
    return wood * (0.35f + 0.65f * SmoothStep(0.02f, 0.09f, gap));
}
