// gmhud.h - shared functions of the HUD windows: grids of icons that adapt to the window's shape, labels of assigned
// keys, and tips that open towards the centre of the screen.
#pragma once
#include "engine/frame/frame.h"
#include "qv/ui/game/controls/gmart.h"

// --- grids of square cells. Neighbours can overlap by a fraction of their size.

struct GmGrid {
    u32 columns;
    u32 rows;
    f32 cellSize;      // size of a cell; 0: no space
    f32 cellDistance;  // distance between neighbouring cells
};
GmGrid GmGridFit(const Coord2f & size, u32 cells, f32 overlap = 0);  // cells: a power of two
Coord2f GmGridGetSize(const GmGrid & grid);
Coord2f GmGridGetPosition(const GmGrid & grid, u32 cell, f32 height);  // cell 0 is at the top left

// --- assigned keys

u32 GmGetActionKey(u32 action);   // action: ConstKeyAction. OS_KEYS: no key is assigned
bool GmIsActionHeld(u32 action);  // any of its keys is down

constexpr u32 GM_KEY_NO_LABEL = ~0u;
u32 GmKeyGetLabelCell(u32 key);  // a cell of GM_ART_KEYS, or GM_KEY_NO_LABEL

// --- position on the screen

struct GmScreenQuadrant {
    bool isRight;  // relative to the screen's centre
    bool isUpper;
};
GmScreenQuadrant GmGetScreenQuadrant(FrameId frame);
void GmTipPlaceBeside(FrameId owner);  // on the side with more space
