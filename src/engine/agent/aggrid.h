// aggrid.h - which agents may be near: cells of 2048 units, each with two sets of agents, those that others bump into and
// those that they see.
#pragma once
#include "base/rtl/bitarray.h"
#include "base/rtl/rtlmath.h"
#include <vector>

struct AgentCells {  // the last ones outside
    i8 x0 = 0;
    i8 y0 = 0;
    i8 x1 = 0;
    i8 y1 = 0;
    bool operator==(const AgentCells &) const = default;
};

enum AgentGridLink : u32 {
    AGENT_GRID_COLLISION,
    AGENT_GRID_SIGHT,
    AGENT_GRID_LINKS,
};

class AgentGrid {
public:
    static constexpr f32 CELL = 2048;
    static AgentCells CellsOfCircle(const Coord2f & centre, f32 radius);

    void SetDims(const AgentCells & dims);  // empties it
    // stored: the cells that the agent is in. False: it is in the same ones.
    bool Move(u32 link, u32 agent, AgentCells * stored, AgentCells cells);
    void Query(BitArray * agents, u32 link, AgentCells cells) const;

private:
    AgentCells Clamp(const AgentCells & cells) const;
    template <class F>
    void ForEach(const AgentCells & cells, const F & visit) const;

    AgentCells m_dims;
    std::vector<BitArray> m_cells[AGENT_GRID_LINKS];
};
