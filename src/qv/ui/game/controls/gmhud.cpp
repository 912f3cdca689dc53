/*
 * Computes icon grids that fit a window's shape, looks up which keys are assigned to an action,
 * and places tips according to the owner's position on the screen. GmGridFit chooses the grid;
 * GmGridGetSize and GmGridGetPosition then derive the occupied area and the cells' positions from
 * its cell size and distance. The functions keep no state of their own.
 */
#include "qv/ui/game/controls/gmhud.h"
#include "engine/frame/input/frheld.h"
#include <algorithm>
#include <cmath>

// --- grids

static f32 CalcCellSize(f32 length, u32 count, f32 overlap) {
    // Each cell after the first adds only its part that is not overlapped. With length 130, 4
    // cells and an overlap of 0.25, the size is 130 / (4 - 0.75) = 40, and 40 + 3 * 30 fills the
    // 130 again.
    const f32 cellCount = static_cast<f32>(count);
    return length / (cellCount - (cellCount - 1) * overlap);
}

GmGrid GmGridFit(const Coord2f & size, u32 cells, f32 overlap) {
    if (!VERIFY(cells)) return {.columns = 1, .rows = 1, .cellSize = 0, .cellDistance = 0};
    if (!(size.x > 0 && size.y > 0)) return {.columns = cells, .rows = 1, .cellSize = 0, .cellDistance = 0};
    const f32 aspectRatio = size.x / size.y;
    u32 bestColumns = 1;
    f32 bestDifference = INFINITY;
    // Tries powers of two, which divide a power-of-two cell count without remainder. For 200 x 100
    // and 8 cells, the ratios 0.125, 0.5, 2 and 8 are compared with 2: 4 columns and 2 rows win,
    // with cells of 50. On a tie the smaller number of columns stays.
    for (u32 columns = 1; columns <= cells; columns *= 2) {
        // The grid's aspect ratio is columns / rows, that is, columns * columns / cells.
        const f32 columnCount = static_cast<f32>(columns),
                  difference = std::abs(aspectRatio - columnCount * columnCount / static_cast<f32>(cells));
        if (difference >= bestDifference) continue;
        bestColumns = columns;
        bestDifference = difference;
    }
    const u32 rows = cells / bestColumns;
    const f32 cellSize =
        std::min(CalcCellSize(size.x, bestColumns, overlap), CalcCellSize(size.y, rows, overlap));
    return {
        .columns = bestColumns, .rows = rows, .cellSize = cellSize, .cellDistance = cellSize * (1 - overlap)};
}

Coord2f GmGridGetSize(const GmGrid & grid) {
    return {grid.cellSize + static_cast<f32>(grid.columns - 1) * grid.cellDistance,
            grid.cellSize + static_cast<f32>(grid.rows - 1) * grid.cellDistance};
}

Coord2f GmGridGetPosition(const GmGrid & grid, u32 cell, f32 height) {
    // y grows upwards, so the first row is placed one cell size below height and later rows go
    // down from there.
    return {static_cast<f32>(cell % grid.columns) * grid.cellDistance,
            height - grid.cellSize - static_cast<f32>(cell / grid.columns) * grid.cellDistance};
}

// --- keys

u32 GmGetActionKey(u32 action) {  // OS_KEYS: none
    u32 keyMap[OS_KEYS];
    FrameGetKeyRemap(OS_KEYS, keyMap);
    // The index in the map is the key. If the action is not found, std::find returns the end,
    // which gives OS_KEYS.
    return static_cast<u32>(std::find(keyMap, keyMap + OS_KEYS, action) - keyMap);
}

bool GmIsActionHeld(u32 action) {
    u32 index = 0, key = 0;
    while (FrameKeyRemapEnum(action, &index, &key))
        if (FrameIsKeyDown(key)) return true;
    return false;
}

u32 GmKeyGetLabelCell(u32 key) {
    constexpr struct {
        u32 first, last, cell;
    } LABELS[] = {
        {'1', '9', 0},    {'0', '0', 9}, {0x60, 0x68, 0}, {0x5F, 0x5F, 9},  // number pad 1 to 9, and 0
        {0x20, 0x2B, 10},                                                   // function keys
    };
    // Both '5' and number pad key 0x64 give cell 4; 0 follows the 9 in cell 9.
    for (const auto & label : LABELS)
        if (key >= label.first && key <= label.last) return label.cell + key - label.first;
    return GM_KEY_NO_LABEL;
}

// --- position on the screen

GmScreenQuadrant GmGetScreenQuadrant(FrameId frame) {
    const FrameGeometry geometry = FrameGetGeometry(frame), screen = FrameGetGeometry(FRAME_ROOT);
    // The centre is compared in root coordinates; a frame exactly in the middle counts as left and
    // lower.
    const Coord2f centre = FrameMapPoint(frame, {geometry.size.x / 2, geometry.size.y / 2}, FRAME_ROOT);
    return {centre.x > screen.size.x / 2, centre.y > screen.size.y / 2};
}

void GmTipPlaceBeside(FrameId owner) {
    if (GmGetScreenQuadrant(owner).isRight)
        FrameSetTipPlacement(owner, FRAME_TIP_LEFT | FRAME_TIP_BOTTOM, FRAME_TIP_RIGHT | FRAME_TIP_TOP);
    else
        FrameSetTipPlacement(owner, FRAME_TIP_RIGHT | FRAME_TIP_BOTTOM, FRAME_TIP_LEFT | FRAME_TIP_TOP);
}
