// aggrid.h - finds nearby agents: a grid with cells of 2048 units. Each cell has two sets of agents: those whose
// collision radius overlaps it, and those whose sight radius does.
#pragma once
#include "base/rtl/bitarray.h"
#include "base/rtl/rtlmath.h"
#include <vector>

struct AgentCells {  // in cells; x1 and y1 are exclusive
    i8 x0 = 0;
    i8 y0 = 0;
    i8 x1 = 0;
    i8 y1 = 0;
    bool operator==(const AgentCells &) const = default;
};

enum AgentGridLayer : u32 {
    AGENT_GRID_COLLISION,
    AGENT_GRID_SIGHT,
    AGENT_GRID_LAYERS,
};

class AgentGrid {
public:
    static constexpr f32 CELL_SIZE = 2048;
    static AgentCells GetCircleCells(const Coord2f & centre, f32 radius);

    void SetBounds(const AgentCells & bounds);  // clears the grid
    // currentCells: the agent's current cells. False: they have not changed.
    bool Move(u32 layer, u32 agent, AgentCells * currentCells, AgentCells newCells);
    void Query(BitArray * agents, u32 layer, AgentCells cells) const;

private:
    AgentCells Clamp(const AgentCells & cells) const;
    template <class F>
    void ForEachCell(const AgentCells & cells, const F & visitCell) const;

    AgentCells m_bounds;
    std::vector<BitArray> m_cells[AGENT_GRID_LAYERS];
};
