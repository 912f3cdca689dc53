// ptart.h - the pictures of the parties' windows. Who paints them reads these rows too.
#pragma once
#include "qv/const/constskin.h"

// Free, chosen, fixed; in both modes.
constexpr SkinArt PT_ART_MODE = SkinCells(3120000, {128, 64}, {22, 22}, 6);
constexpr SkinArt PT_ART_INVITE = SkinCells(3120001, {128, 32}, {22, 22}, 3);    // normal, pressed, disabled
constexpr SkinArt PT_ART_READY = SkinCells(3120002, {64, 32}, {22, 22}, 2);      // not yet, ready
constexpr SkinArt PT_ART_COMMANDER = SkinCells(3120003, {64, 32}, {20, 20}, 2);  // its window is closed, open
// Somebody wants an agent attacked: from the left, from the right; then the same of the last one who said so.
constexpr SkinArt PT_ART_CALLED_TARGET = SkinCells(3120004, {64, 32}, {32, 16}, 4);

// Teams that one can watch.
enum PtTeamCell : u32 {
    PT_TEAM,
    PT_TEAM_CHOSEN,
    PT_TEAM_PRESSED,
    PT_TEAM_HOVERED,
    PT_TEAM_MORE,  // another window
    PT_TEAM_MORE_PRESSED,
};
constexpr SkinArt PT_ART_TEAMS = SkinCells(3120005, {128, 64}, {32, 32}, 6);
