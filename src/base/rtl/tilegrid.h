// tilegrid.h - walks a rectangle of a large grid that is stored in square pages.
//
// The terrain and the map keep their heights, tiles and light in pages of 32 x 32 cells, row by row inside a
// page, so that neighbours in either direction lie close in memory. The owner lays out the pages; a TTileGrid
// only knows where they are. The iterator steps a pointer as long as it stays in one page:
//
//     TTileGridIter<f32> height(grid, from, to);
//     for (u32 cells = (to.x - from.x) * (to.y - from.y); cells; --cells, ++height)
//         lowest = MathMin(lowest, *height);
#pragma once
#include "host/types.h"
#include <algorithm>

constexpr u32 TILE_GRID_PAGE_SIDE = 32;

template <class T>
struct TTileGrid {
    T * const * pages;  // row by row, at least one
    u32 pagesPerRow;
    u32 pageCount;
};

template <class T>
class TTileGridIter {
public:
    // The rectangle lies within the grid and ends before `to`; an empty one has no cell to read. The walk begins
    // at `from`.
    TTileGridIter(const TTileGrid<T> & grid, Coord2u from, Coord2u to)
        : m_grid(grid), m_x0(from.x), m_x1(to.x) {
        ASSERT(from.x <= to.x && from.y <= to.y);
        Seek(from.x, from.y);
    }

    T & operator*() const { return *m_cell; }
    Coord2u Position() const { return {m_runEndX - static_cast<u32>(m_runEnd - m_cell), m_y}; }

    // To the right, and from the end of a row to the start of the next. The caller counts the rows.
    TTileGridIter & operator++() {
        if (++m_cell != m_runEnd) return *this;
        if (m_runEndX < m_x1)
            Seek(m_runEndX, m_y);
        else
            Seek(m_x0, m_y + 1);
        return *this;
    }

    // A place behind the last page becomes (0, 0): the step behind the last row touches no foreign memory.
    void Seek(u32 x, u32 y) {
        constexpr u32 SIDE = TILE_GRID_PAGE_SIDE;
        ASSERT(x <= m_x1);
        u64 page = u64{y / SIDE} * m_grid.pagesPerRow + x / SIDE;
        if (page >= m_grid.pageCount) page = x = y = 0;
        const u32 run = std::min(SIDE - x % SIDE, m_x1 - x);
        m_cell = m_grid.pages[page] + y % SIDE * SIDE + x % SIDE;
        m_runEnd = m_cell + run;
        m_runEndX = x + run;
        m_y = y;
    }

private:
    TTileGrid<T> m_grid;
    u32 m_x0;
    u32 m_x1;
    u32 m_y;
    u32 m_runEndX;  // a run: the cells of this row that lie in this page and in the rectangle
    T * m_runEnd;
    T * m_cell;
};
