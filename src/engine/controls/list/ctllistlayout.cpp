#include "engine/controls/ctlscroll.h"
#include "engine/controls/list/ctllistint.h"
#include "engine/gr/fnt/grfont.h"

CtlListMsgMetrics CtlList::QueryMetrics() const { return FrameQuery<CtlListMsgMetrics>(Id()); }

// Returns the height, and stores the width in *width.
f32 CtlList::MeasureCellHeight(u32 row, u32 column, f32 limit, f32 * width) {
    constexpr f32 SEPARATOR_HEIGHT = 3;  // for a line across
    constexpr f32 UNLIMITED = 1e5f;
    if (Has(CTLLIST_STYLE_OWNER_CELLS)) {
        CtlListOwnerMeasure ownerMeasure = {
            .row = row, .column = column, .limit = {limit, UNLIMITED}, .size = {0, 0}};
        Notify(ownerMeasure);
        *width = ownerMeasure.size.x;
        return ownerMeasure.size.y;
    }
    const Cell & cell = m_rows[row].cells[column];
    const f32 fontHeight = FrameGetFontHeight(Id());
    *width = 0;
    if (!cell.caption.Coded()) return SEPARATOR_HEIGHT;
    const FrameText text = cell.ToFrameText(fontHeight, {0, 0, limit, UNLIMITED});
    const Coord2f size = FrameMeasureText(Id(), text);
    *width = text.rect.x0 + size.x;
    return std::max(size.y, fontHeight);
}

Coord2f CtlList::MeasureRow(u32 row, f32 width) {
    Coord2f size = {0, 0};
    for (u32 column = 0; column < m_columnWidths.size() && !IsDestroyed() && row < RowCount(); ++column) {
        f32 cellWidth = 0;
        size.y = std::max(size.y, MeasureCellHeight(row, column, m_columnWidths[column] * width, &cellWidth));
        if (m_columnWidths[column] > 0) size.x = std::max(size.x, cellWidth / m_columnWidths[column]);
    }
    return size;
}

f32 CtlList::GetRowHeight(u32 index) {
    const f32 width = m_area.x1 - m_area.x0;
    const u32 loadedFontRanges = GrFontCountLateRanges();
    if (m_rows[index].measuredWidth == width && width > 0 &&
        m_rows[index].loadedFontRanges == loadedFontRanges)
        return m_rows[index].height;
    const f32 height = MeasureRow(index, width).y;
    if (index >= RowCount()) return height;  // the owner's handler may have removed rows
    m_rows[index].measuredWidth = width;
    m_rows[index].loadedFontRanges = loadedFontRanges;
    return m_rows[index].height = height;
}

// Returns how many rows fit at the end of the list.
u32 CtlList::CountPageRows() {
    f32 available = m_area.y1 - m_area.y0 + TOLERANCE;
    if (HeaderRowCount() && RowCount()) available -= GetRowHeight(0) + m_metrics.rowSpacing;
    u32 count = 0;
    // Measuring a row may remove rows.
    for (u32 row = RowCount(); row-- > HeaderRowCount() && row < RowCount(); ++count) {
        available -= GetRowHeight(row);
        if (available < 0) break;
        available -= m_metrics.rowSpacing;
    }
    return std::max(1u, count);
}

void CtlList::LayOut(const Coord2f & size) {
    constexpr f32 SCROLL_GAP = 0.25f;  // relative to the line height
    const FrameId scroll = ScrollBar();
    m_metrics = QueryMetrics();
    const FrameInsets & borders = m_metrics.borders;
    const f32 spacing = m_metrics.columnSpacing * static_cast<f32>(m_columnWidths.size());
    m_area = {borders.left, borders.bottom, size.x - borders.right - spacing, size.y - borders.top};
    m_pageRows = CountPageRows();
    if (IsDestroyed()) return;
    const bool isScrolled = Has(CTLLIST_STYLE_SCROLLBAR_ALWAYS) || m_pageRows < DataRowCount();
    FrameShow(scroll, isScrolled);
    if (isScrolled) {
        const bool isLeft = Has(CTLLIST_STYLE_SCROLL_LEFT);
        const f32 width = FrameCalcSize(scroll, {.y = size.y}).x;
        const f32 reservedWidth = width + SCROLL_GAP * FrameGetFontHeight(Id());
        FrameSetRect(scroll, {isLeft ? 0 : size.x - width, 0}, {width, size.y});
        (isLeft ? m_area.x0 : m_area.x1) += isLeft ? reservedWidth : -reservedWidth;
        m_pageRows = CountPageRows();
        if (IsDestroyed()) return;
    }
    CtlScrollSetPage(scroll, m_pageRows);
    CtlScrollSetRange(scroll, {0, static_cast<i32>(std::max(1u, DataRowCount())) - 1});
    SetTopRow(m_topRow);  // clamps it to the new range
    m_isLayoutValid = true;
    if (std::exchange(m_isScrollToSelectionPending, false) && m_selection != CTLLIST_NONE)
        ScrollToRow(m_selection);
    Redraw();
}

Coord2f CtlList::Measure(const Coord2f & limit) {
    const CtlListMsgMetrics metrics = QueryMetrics();
    const FrameInsets & borders = metrics.borders;
    const Coord2f borderSize = {borders.left + borders.right +
                                    metrics.columnSpacing * static_cast<f32>(m_columnWidths.size() - 1),
                                borders.bottom + borders.top};
    Coord2f size = {0, 0};
    for (u32 row = 0; row < RowCount(); ++row) {
        const Coord2f rowSize = MeasureRow(row, std::max(1.0f, limit.x - borderSize.x));
        const f32 height = size.y + rowSize.y + (row ? metrics.rowSpacing : 0);
        if (IsDestroyed() || height > limit.y - borderSize.y + TOLERANCE) break;
        size = {std::max(size.x, rowSize.x), height};
    }
    return {size.x + borderSize.x, size.y + borderSize.y};
}

// Returns the header and the rows from m_topRow on that fit into the list.
std::vector<CtlList::VisibleRow> CtlList::GetVisibleRows() {
    const bool isUpward = Has(CTLLIST_STYLE_ORIGIN_BOTTOM);
    std::vector<VisibleRow> visibleRows;
    f32 offset = 0;
    for (u32 row = HeaderRowCount() ? 0 : m_topRow; row < RowCount();
         row = row < HeaderRowCount() ? HeaderRowCount() + m_topRow : row + 1) {
        const f32 height = GetRowHeight(row);
        if (IsDestroyed() || offset + height > m_area.y1 - m_area.y0 + TOLERANCE) break;
        const f32 bottom = isUpward ? m_area.y0 + offset : m_area.y1 - offset - height;
        visibleRows.push_back({row, {m_area.x0, bottom, m_area.x1, bottom + height}});
        offset += height + m_metrics.rowSpacing;
    }
    return visibleRows;
}

u32 CtlList::CountVisibleRows() {  // without the header
    const u32 count = static_cast<u32>(GetVisibleRows().size());
    return count - std::min(count, HeaderRowCount());
}

Rect2f CtlList::CellRect(const Rect2f & row, u32 column) const {
    const f32 width = row.x1 - row.x0;
    f32 left = row.x0 + m_metrics.columnSpacing * static_cast<f32>(column);
    for (u32 i = 0; i < column; ++i) left += m_columnWidths[i] * width;
    return {left, row.y0, left + m_columnWidths[column] * width, row.y1};
}

CtlListHit CtlList::HitTest(const Coord2f & point) {
    CtlListHit hit;
    hit.point = FrameMapPoint(Id(), point, FrameGetParent(Id()));
    for (const auto & [row, rect] : GetVisibleRows()) {
        if (point.y < rect.y0 || point.y >= rect.y1 + m_metrics.rowSpacing) continue;
        for (u32 column = 0; column < m_columnWidths.size(); ++column) {
            const Rect2f cell = CellRect(rect, column);
            if (point.x < cell.x0 || point.x >= cell.x1) continue;
            hit.column = column;
            hit.row = row;
            hit.value = m_rows[row].cells[column].value;
            hit.cellPoint = {point.x - cell.x0, point.y - cell.y0};
            hit.cellSize = {cell.x1 - cell.x0, cell.y1 - cell.y0};
        }
        break;
    }
    return hit;
}

// --- scrolling ----------------------------------------------------------------------------------------

bool CtlList::SetTopRow(i64 row) {  // returns whether it has changed
    const u32 maxTopRow = DataRowCount() - std::min(DataRowCount(), m_pageRows);
    const u32 topRow = static_cast<u32>(std::clamp<i64>(row, 0, maxTopRow));
    CtlScrollSetPos(ScrollBar(),
                    static_cast<i32>(Has(CTLLIST_STYLE_ORIGIN_BOTTOM) ? maxTopRow - topRow : topRow));
    if (!CtlSetIfChanged(&m_topRow, topRow)) return false;
    m_hoveredCell = {};
    Redraw();
    return true;
}

void CtlList::ScrollToRow(u32 row) {
    const u32 dataRow = row - std::min(row, HeaderRowCount());
    if (dataRow < m_topRow) SetTopRow(dataRow);
    if (dataRow >= m_topRow + m_pageRows) SetTopRow(i64{dataRow} - m_pageRows + 1);
    while (dataRow > m_topRow && dataRow >= m_topRow + CountVisibleRows() && ScrollBy(1)) {
    }  // higher rows may have come into view, so that fewer fit
}

void CtlList::OnScrollNotify(const FrameNotifyMsg & notify) {
    const bool isUpward = Has(CTLLIST_STYLE_ORIGIN_BOTTOM);
    if (const auto * step = notify.As<ScrollStepped>()) {
        const i64 page = std::max(2u, CountVisibleRows()) - 1, rows = step->lines + step->pages * page;
        ScrollBy(isUpward ? -rows : rows);
    }
    if (const auto * moved = notify.As<ScrollMoved>())
        SetTopRow(isUpward ? i64{DataRowCount()} - m_pageRows - moved->pos : moved->pos);
}
