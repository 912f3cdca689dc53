// compassart.h - the art of the compass. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt COMPASS_ART_DOTS = SkinStretched(50465, {32, 32});  // upper half: a disc, a ring
constexpr SkinArt COMPASS_ART_TARGET = SkinStretched(50466, {32, 32});
constexpr SkinArt COMPASS_ART_PING = SkinStretched(50468, {32, 32});
constexpr SkinArt COMPASS_ART_WAVE = SkinStretched(49225, {128, 128});  // spreads from a ping
// left: quest on the map; right: direction to a distant quest
constexpr SkinArt COMPASS_ART_QUEST = SkinStretched(111829, {64, 32});
constexpr SkinArt COMPASS_ART_BURST = SkinStretched(111831, {64, 64});  // effect of a new quest
// the player's viewing direction, while north is at the top
constexpr SkinArt COMPASS_ART_ARROW = SkinStretched(23867, {32, 32});
// the same while observing another player
constexpr SkinArt COMPASS_ART_ARROW_OTHER = SkinStretched(158487, {32, 32});

constexpr SkinArt COMPASS_ART_UNKNOWN = SkinStretched(9153, {32, 32});  // unknown parts of the map
constexpr SkinArt COMPASS_ART_RIM = SkinStretched(143015, {256, 256});
constexpr SkinArt COMPASS_ART_ROSE = SkinStretched(143016, {256, 256});   // rotates with the camera
constexpr SkinArt COMPASS_ART_SHADE = SkinStretched(143017, {256, 256});  // modulates the map, doubled

constexpr SkinArt COMPASS_ART_BUTTON_RING = SkinStretched(256680, {256, 256});
constexpr SkinArt COMPASS_ART_BUTTONS = SkinCells(256681, {256, 512}, {64, 64}, 27);
constexpr SkinArt COMPASS_ART_FLAGS = SkinCells(256682, {128, 64}, {32, 32}, 8);
constexpr Coord2f COMPASS_FLAG_ANCHOR = {-5, -12};  // from a flag's centre to its foot, y upwards

// Cells of COMPASS_ART_BUTTONS. The first six each have four cells: the party and three heroes.
enum CompassButtonCell : u32 {
    COMPASS_BUTTON_PLAIN = 0,
    COMPASS_BUTTON_HOVERED = 4,
    COMPASS_BUTTON_PLACED = 8,
    COMPASS_BUTTON_PLACED_HOVERED = 12,
    COMPASS_BUTTON_PLACING = 16,
    COMPASS_BUTTON_DISABLED = 20,
    COMPASS_BUTTON_CLEAR = 24,  // removes all flags
    COMPASS_BUTTON_CLEAR_HOVERED = 25,
    COMPASS_BUTTON_CLEAR_DISABLED = 26,
};

constexpr SkinArt COMPASS_CURSOR_PARTY = SkinCustom(265536, {32, 32});
constexpr SkinArt COMPASS_CURSOR_HERO[] = {SkinCustom(265538, {32, 32}), SkinCustom(265540, {32, 32}),
                                           SkinCustom(265542, {32, 32})};  // heroes 4 to 7 use the first

constexpr u32 COMPASS_SOUND_PING = 63533;
constexpr u32 COMPASS_SOUND_FLAG = 50467;
constexpr u32 COMPASS_SOUND_QUEST = 122702;
