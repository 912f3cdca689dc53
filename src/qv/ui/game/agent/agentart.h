// agentart.h - the art around agents: conditions, ready state, effects. Also used by the content builder
// (sandbox/content).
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
// Stages of an attack chain that the agent has been hit by.
constexpr SkinArt AGENT_ART_COMBO_HITS = SkinCells(164481, {32, 32}, {16, 16}, 3);

enum AgentReady : u32 {  // cells of AGENT_ART_READY
    AGENT_READY_NO,
    AGENT_READY_YES,
    AGENT_READY_WAITING,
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

// Icons in the effects window.
// mission not completed, completed
constexpr SkinArt AGENT_ART_MISSION = SkinCells(293028, {128, 64}, {56, 56}, 2);
constexpr SkinArt AGENT_ART_COUNTER = SkinCells(193167, {64, 64}, {56, 56}, 1);
constexpr SkinArt AGENT_ART_MORALE_UP = SkinCells(32745, {64, 64}, {56, 56}, 1);
constexpr SkinArt AGENT_ART_MORALE_DOWN = SkinCells(32746, {64, 64}, {56, 56}, 1);

// Flashes on a skill in use: DONE over the icon after success, the others over bar and icon after an interruption.
constexpr SkinArt AGENT_ART_FLASH_DONE = SkinSlicedBorders(155927, {16, 16}, {8, 4});
constexpr SkinArt AGENT_ART_FLASH_BAR = SkinSlicedBorders(155929, {16, 16}, {8, 4});
constexpr SkinArt AGENT_ART_FLASH_ICON = SkinSlicedBorders(155931, {16, 16}, {8, 4});
