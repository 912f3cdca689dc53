#include "engine/gr/fnt/fntband.h"
#include <algorithm>
#include <bit>

static constexpr u32 MIN_SIDE = 4;
static constexpr u32 MAX_RATIO = 8;  // of width to height: devices dislike longer textures
static constexpr u32 BORDER = 1;     // a column on each side

static u32 Side(u32 pixels) { return std::max(MIN_SIDE, std::bit_ceil(std::min(FONT_MAX_CX, pixels))); }

FontBands::FontBands(const FontRect & visible) : m_visible(visible) {
    const u32 width = static_cast<u32>(visible.right - visible.left);
    const u32 height = static_cast<u32>(visible.bottom - visible.top);
    m_dims = {Side(width + 2 * BORDER), Side(height + 1)};
    m_perPage = FONT_MAX_CY / m_dims.y;
    m_count = (width + FONT_MAX_CX - 1) / (FONT_MAX_CX - BORDER);
}

FontRect FontBands::Whole() const {
    static constexpr i32 SIDES = static_cast<i32>(BORDER);
    return {m_visible.left - SIDES, m_visible.top, m_visible.right + SIDES, m_visible.bottom};
}

FontBand FontBands::Band(u32 index) const {
    FontBand band;
    const i32 step = static_cast<i32>(m_dims.x - BORDER);
    band.rect = m_visible;
    band.rect.left += static_cast<i32>(index) * step - static_cast<i32>(BORDER);
    band.rect.right = std::min(band.rect.left + static_cast<i32>(m_dims.x), m_visible.right + 1);
    band.dims = {Side(static_cast<u32>(band.Columns())), m_dims.y};
    band.page = index / m_perPage;
    band.row = index % m_perPage * m_dims.y;
    return band;
}

Coord2u FontBands::PageDims(u32 page) const {
    if (page + 1 < PageCount()) return {FONT_MAX_CX, FONT_MAX_CY};
    const u32 bands = m_count - page * m_perPage;
    if (bands > 1) return {FONT_MAX_CX, std::max(FONT_MAX_CX / MAX_RATIO, std::bit_ceil(bands * m_dims.y))};
    const u32 width = std::max(Band(m_count - 1).dims.x, m_dims.y);
    return {width, std::max(width / MAX_RATIO, m_dims.y)};
}
