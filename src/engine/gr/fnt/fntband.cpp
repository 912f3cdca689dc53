#include "engine/gr/fnt/fntband.h"
#include <algorithm>
#include <bit>

static constexpr u32 MIN_TEXTURE_SIDE = 4;
static constexpr u32 MAX_ASPECT_RATIO = 8;  // width to height: some devices do not support longer textures
static constexpr u32 BORDER = 1;            // extra columns on each side of the text

static u32 RoundUpToTextureSide(u32 pixels) {
    return std::max(MIN_TEXTURE_SIDE, std::bit_ceil(std::min(FONT_MAX_CX, pixels)));
}

FontBands::FontBands(const FontRect & visibleRect) : m_visibleRect(visibleRect) {
    const u32 width = static_cast<u32>(visibleRect.right - visibleRect.left);
    const u32 height = static_cast<u32>(visibleRect.bottom - visibleRect.top);
    m_bandDims = {RoundUpToTextureSide(width + 2 * BORDER), RoundUpToTextureSide(height + 1)};
    // Text that is wider than a texture is cut into bands, which are stacked in pages.
    m_bandsPerPage = FONT_MAX_CY / m_bandDims.y;
    // Neighbouring bands share a column.
    m_bandCount = (width + FONT_MAX_CX - 1) / (FONT_MAX_CX - BORDER);
}

FontRect FontBands::GetBorderedRect() const {
    static constexpr i32 BORDER_COLUMNS = static_cast<i32>(BORDER);
    return {m_visibleRect.left - BORDER_COLUMNS, m_visibleRect.top, m_visibleRect.right + BORDER_COLUMNS,
            m_visibleRect.bottom};
}

FontBand FontBands::GetBand(u32 index) const {
    FontBand band;
    const i32 columnStep = static_cast<i32>(m_bandDims.x - BORDER);
    band.rect = m_visibleRect;
    band.rect.left += static_cast<i32>(index) * columnStep - static_cast<i32>(BORDER);
    band.rect.right = std::min(band.rect.left + static_cast<i32>(m_bandDims.x), m_visibleRect.right + 1);
    band.dims = {RoundUpToTextureSide(static_cast<u32>(band.Columns())), m_bandDims.y};
    band.page = index / m_bandsPerPage;
    band.pageRow = index % m_bandsPerPage * m_bandDims.y;
    return band;
}

Coord2u FontBands::GetPageDims(u32 page) const {
    if (page + 1 < GetPageCount()) return {FONT_MAX_CX, FONT_MAX_CY};
    const u32 pageBandCount = m_bandCount - page * m_bandsPerPage;
    if (pageBandCount > 1)
        return {FONT_MAX_CX,
                std::max(FONT_MAX_CX / MAX_ASPECT_RATIO, std::bit_ceil(pageBandCount * m_bandDims.y))};
    const u32 width = std::max(GetBand(m_bandCount - 1).dims.x, m_bandDims.y);
    return {width, std::max(width / MAX_ASPECT_RATIO, m_bandDims.y)};
}
