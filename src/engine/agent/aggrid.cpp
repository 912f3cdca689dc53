#include "engine/agent/aggrid.h"
#include <algorithm>

AgentCells AgentGrid::GetCircleCells(const Coord2f & centre, f32 radius) {
    const auto toCell = [](i32 value) { return static_cast<i8>(std::clamp(value, -128, 127)); };
    // Includes the cells that the circle only touches. The last two coordinates are exclusive.
    return {toCell(MathCeilToInt((centre.x - radius) / CELL_SIZE) - 1),
            toCell(MathCeilToInt((centre.y - radius) / CELL_SIZE) - 1),
            toCell(MathFloorToInt((centre.x + radius) / CELL_SIZE) + 1),
            toCell(MathFloorToInt((centre.y + radius) / CELL_SIZE) + 1)};
}

AgentCells AgentGrid::Clamp(const AgentCells & cells) const {
    return {std::clamp(cells.x0, m_bounds.x0, m_bounds.x1), std::clamp(cells.y0, m_bounds.y0, m_bounds.y1),
            std::clamp(cells.x1, m_bounds.x0, m_bounds.x1), std::clamp(cells.y1, m_bounds.y0, m_bounds.y1)};
}

template <class F>
void AgentGrid::ForEachCell(const AgentCells & cells, const F & visitCell) const {
    const u32 columns = static_cast<u32>(m_bounds.x1 - m_bounds.x0);
    for (i32 y = cells.y0; y < cells.y1; ++y)
        for (i32 x = cells.x0; x < cells.x1; ++x)
            visitCell(static_cast<u32>(y - m_bounds.y0) * columns + static_cast<u32>(x - m_bounds.x0));
}

void AgentGrid::SetBounds(const AgentCells & bounds) {
    m_bounds = bounds;
    const u32 cellCount = static_cast<u32>((bounds.x1 - bounds.x0) * (bounds.y1 - bounds.y0));
    for (std::vector<BitArray> & layerCells : m_cells) layerCells = std::vector<BitArray>(cellCount);
}

bool AgentGrid::Move(u32 layer, u32 agent, AgentCells * currentCells, AgentCells newCells) {
    newCells = Clamp(newCells);
    if (newCells == *currentCells) return false;
    ForEachCell(Clamp(*currentCells), [&](u32 cell) { m_cells[layer][cell].Set(agent, false); });
    ForEachCell(newCells, [&](u32 cell) { m_cells[layer][cell].Set(agent); });
    *currentCells = newCells;
    return true;
}

void AgentGrid::Query(BitArray * agents, u32 layer, AgentCells cells) const {
    agents->Clear();
    ForEachCell(Clamp(cells), [&](u32 cell) { agents->Or(m_cells[layer][cell]); });
}
