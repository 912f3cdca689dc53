// agentart.h - the pictures around agents: what has befallen them, who is ready, what acts on them. Who paints them
// reads these rows too.
#pragma once
#include "qv/ui/game/controls/gmart.h"

enum AgentIcon : u32 {  // cells of AGENT_ART_ICONS
    AGENT_ICON_VOW,
    AGENT_ICON_AILMENT,
    AGENT_ICON_BANE,
    AGENT_ICON_EDGE,
    AGENT_ICONS,
};
constexpr SkinArt AGENT_ART_ICONS = SkinCells(143004, {32, 32}, {16, 16}, AGENT_ICONS);
// Of a series, that he suffered.
constexpr SkinArt AGENT_ART_COMBO_HITS = SkinCells(164481, {32, 32}, {16, 16}, 3);

enum AgentReady : u32 {  // cells of AGENT_ART_READY
    AGENT_READY_NO,
    AGENT_READY_YES,
    AGENT_READY_WAITS,
    AGENT_READY_CELLS,
};
constexpr SkinArt AGENT_ART_READY = SkinCells(301080, {128, 32}, {32, 32}, AGENT_READY_CELLS);

enum AgentClear : u32 {  // cells of AGENT_ART_CLEAR
    AGENT_CLEAR,
    AGENT_CLEAR_HOVERED,
    AGENT_CLEAR_PRESSED,
    AGENT_CLEAR_CELLS,
};
constexpr SkinArt AGENT_ART_CLEAR = SkinCells(293019, {64, 16}, {16, 16}, AGENT_CLEAR_CELLS);

// Of the squares that show what acts on somebody.
constexpr SkinArt AGENT_ART_MISSION = SkinCells(293028, {128, 64}, {56, 56}, 2);  // to be done, done
constexpr SkinArt AGENT_ART_COUNTER = SkinCells(193167, {64, 64}, {56, 56}, 1);
constexpr SkinArt AGENT_ART_MORALE_UP = SkinCells(32745, {64, 64}, {56, 56}, 1);
constexpr SkinArt AGENT_ART_MORALE_DOWN = SkinCells(32746, {64, 64}, {56, 56}, 1);

// Flashes over a skill in use: its icon when it works, both when it is broken off.
constexpr SkinArt AGENT_ART_FLASH_DONE = SkinSlicedBorders(155927, {16, 16}, {8, 4});
constexpr SkinArt AGENT_ART_FLASH_BAR = SkinSlicedBorders(155929, {16, 16}, {8, 4});
constexpr SkinArt AGENT_ART_FLASH_ICON = SkinSlicedBorders(155931, {16, 16}, {8, 4});
