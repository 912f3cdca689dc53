// gmhud.h - what the windows around the edge of the screen share: rows of squares that fit any shape, the keys that are
// written on them, and tips that open towards the middle.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/game/controls/gmart.h"

// --- Squares in as many rows as suit the window's shape. Neighbours may lie over each other by a share of their side.

struct GmGrid {
    u32 columns;
    u32 rows;
    f32 side;  // 0: there is no room
    f32 step;  // from one to the next
};
GmGrid GmGridFit(const Coord2f & size, u32 cells, f32 overlap = 0);  // cells: a power of two
Coord2f GmGridSize(const GmGrid & grid);
Coord2f GmGridPosition(const GmGrid & grid, u32 cell, f32 height);  // cell 0 lies in the top left corner

// --- The key that does something

u32 GmGetActionKey(u32 action);   // ConstKeyAction; OS_KEYS: none is bound
bool GmIsActionHeld(u32 action);  // one of its keys is down

constexpr u32 GM_KEY_NO_LABEL = ~0u;
u32 GmKeyGetLabel(u32 key);  // a cell of GM_ART_KEYS, or none

// --- Where a frame is on the screen

struct GmScreenQuadrant {
    bool isRight;  // of the middle
    bool isUpper;
};
GmScreenQuadrant GmGetScreenQuadrant(FrameId frame);
void GmTipPlaceBeside(FrameId owner);  // to the left or the right, where there is more room
