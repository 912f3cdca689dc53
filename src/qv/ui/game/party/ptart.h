// ptart.h - textures of the party windows. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"

// Normal mode, hard mode; three cells each: selectable, selected, disabled.
constexpr SkinArt PT_ART_MODE = SkinCells(3120000, {128, 64}, {22, 22}, 6);
constexpr SkinArt PT_ART_INVITE = SkinCells(3120001, {128, 32}, {22, 22}, 3);    // normal, pressed, disabled
constexpr SkinArt PT_ART_READY = SkinCells(3120002, {64, 32}, {22, 22}, 2);      // not ready, ready
constexpr SkinArt PT_ART_COMMANDER = SkinCells(3120003, {64, 32}, {20, 20}, 2);  // window closed, open
// Arrows of called targets: at the left side, at the right side; then the same for the latest call.
constexpr SkinArt PT_ART_CALLED_TARGET = SkinCells(3120004, {64, 32}, {32, 16}, 4);

// Team buttons in observer mode.
enum PtTeamCell : u32 {
    PT_TEAM,
    PT_TEAM_SELECTED,
    PT_TEAM_PRESSED,
    PT_TEAM_HOVERED,
    PT_TEAM_MORE,  // opens another window
    PT_TEAM_MORE_PRESSED,
};
constexpr SkinArt PT_ART_TEAMS = SkinCells(3120005, {128, 64}, {32, 32}, 6);
