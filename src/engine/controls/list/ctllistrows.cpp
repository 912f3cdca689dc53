#include "engine/controls/ctlscroll.h"
#include "engine/controls/list/ctllistint.h"

// --- cells --------------------------------------------------------------------------------------------

static u32 s_lastCaptionId = 0;  // distinguishes the captions of all cells

CtlList::Cell::Cell(const CtlListCell & source)
    : caption(++s_lastCaptionId), state(source.state), value(source.value),
      images(source.images, source.images + source.imageCount),
      data(static_cast<const u8 *>(source.data), static_cast<const u8 *>(source.data) + source.dataBytes),
      color(source.color), fontFlags(source.fontFlags) {}

void CtlList::Cell::SetFields(FrameId list, CtlListFields fields, const CtlListCell & source) {
    if (fields & CTLLIST_STATE) state = source.state;
    if (fields & CTLLIST_VALUE) value = source.value;
    if (fields & CTLLIST_IMAGES) std::copy_n(source.images, source.imageCount, images.begin());
    if (fields & CTLLIST_DATA)
        std::copy_n(static_cast<const u8 *>(source.data), source.dataBytes, data.begin());
    if (fields & CTLLIST_TEXT_FORMAT) {
        color = source.color;
        fontFlags = source.fontFlags;
    }
    if (fields & CTLLIST_TEXT) caption.SetCoded(list, source.text);
}

bool CtlList::Cell::Matches(CtlListFields fields, const CtlListCell & other) const {
    const auto startsWith = [](const auto & stored, const auto * expected, u32 count) {
        return count <= stored.size() && std::equal(expected, expected + count, stored.begin());
    };
    return !(
        (fields & CTLLIST_STATE && state != other.state) ||
        (fields & CTLLIST_VALUE && value != other.value) ||
        (fields & CTLLIST_IMAGES && !startsWith(images, other.images, other.imageCount)) ||
        (fields & CTLLIST_DATA && !startsWith(data, static_cast<const u8 *>(other.data), other.dataBytes)) ||
        (fields & CTLLIST_TEXT_FORMAT && (color != other.color || fontFlags != other.fontFlags)) ||
        (fields & CTLLIST_TEXT && !(caption.HasText() && TextIsSame(caption.Coded(), other.text))));
}

CtlListCell CtlList::Cell::ToListCell() const {
    return {.text = caption.Coded(),
            .state = state,
            .value = value,
            .imageCount = static_cast<u32>(images.size()),
            .images = images.data(),
            .dataBytes = static_cast<u32>(data.size()),
            .data = data.data(),
            .color = color,
            .fontFlags = fontFlags,
            .shownText = caption.Text()};
}

FrameText CtlList::Cell::ToFrameText(f32 fontHeight, const Rect2f & rect) const {
    const f32 indent = fontHeight * static_cast<f32>(images.size());
    return {.text = caption.Text(),
            .rect = {rect.x0 + indent, rect.y0, std::max(rect.x0 + indent, rect.x1), rect.y1},
            .layout = state & CTLLIST_STATE_SINGLE_LINE ? FRAME_TEXT_SINGLE_LINE : FRAME_TEXT_PLAIN};
}

CtlList::Cell * CtlList::FindCell(u32 row, u32 column) {  // returns null if there is none
    if (row == CTLLIST_NONE) row = m_selection;
    if (m_columnWidths.size() == 1) column = 0;
    return row < RowCount() && column < m_columnWidths.size() ? &m_rows[row].cells[column] : nullptr;
}

// --- rows ---------------------------------------------------------------------------------------------

void CtlList::Refresh() {
    m_hoveredCell = {};
    m_isLayoutValid = false;
    Redraw();
    FrameRelayout(Id());
}

void CtlList::OnCreate(const CtlListCreate * params) {
    FrameSetMouseFlags(Id(), FRAME_MOUSE_RIGHT | FRAME_MOUSE_WHEEL);
    FrameSubscribe<FrameMsgLanguage>(Id());
    FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_SCROLL, CtlScrollProc);
    f32 remainingWidth = 1;
    for (u32 i = 0; params && i + 1 < params->columnCount; ++i) {
        m_columnWidths.push_back(
            VERIFY(params->widths[i] >= 0 && params->widths[i] <= remainingWidth) ? params->widths[i] : 0);
        remainingWidth -= m_columnWidths.back();
    }
    m_columnWidths.push_back(remainingWidth);
    if (!Has(CTLLIST_STYLE_HEADER) || !VERIFY(params && params->header) ||
        !VERIFY(!Has(CTLLIST_STYLE_ORIGIN_BOTTOM)))
        return;
    InsertRow(params->header, 0);
    for (Cell & cell : m_rows[0].cells) cell.state |= CTLLIST_STATE_DISABLED;
}

void CtlList::InsertRow(const CtlListCell * cells, u32 row) {
    if (!VERIFY(cells) || !VERIFY(row >= HeaderRowCount() || m_rows.empty())) return;
    const u32 index = std::min(row, RowCount());
    Row newRow;
    for (usize column = 0; column < m_columnWidths.size(); ++column) newRow.cells.emplace_back(cells[column]);
    m_rows.insert(m_rows.begin() + index, std::move(newRow));
    if (m_selection != CTLLIST_NONE && m_selection >= index) ++m_selection;
    for (usize column = 0; column < m_columnWidths.size() && !IsDestroyed() && index < RowCount(); ++column) {
        if (cells[column].text) m_rows[index].cells[column].caption.SetCoded(Id(), cells[column].text);
    }
    if (!IsDestroyed()) Refresh();
}

void CtlList::DeleteRow(u32 row) {
    if (row == CTLLIST_NONE) row = m_selection;
    if (row >= RowCount() || !VERIFY(row >= HeaderRowCount())) return;
    if (!Notify(ListRowRemoving{row}) || row >= RowCount()) return;  // the row may already be removed
    m_rows.erase(m_rows.begin() + row);
    const bool wasSelected = m_selection == row;
    if (m_selection != CTLLIST_NONE && m_selection > row) --m_selection;
    Refresh();
    if (!wasSelected || IsDestroyed()) return;
    m_selection = CTLLIST_NONE;
    u32 successor = row < RowCount() && IsSelectable(row) ? row : FindSelectableRow(row, BACKWARD);
    if (successor == CTLLIST_NONE) successor = FindSelectableRow(row, FORWARD);
    Select(successor, CTL_NOTIFY);
}

void CtlList::MoveRow(u32 row, u32 targetRow) {
    if (!VERIFY(std::max(row, targetRow) < RowCount() && std::min(row, targetRow) >= HeaderRowCount()))
        return;
    const auto source = m_rows.begin() + row, target = m_rows.begin() + targetRow;
    if (row < targetRow)
        std::rotate(source, source + 1, target + 1);
    else
        std::rotate(target, source, source + 1);
    if (m_selection == row)
        m_selection = targetRow;
    else if (m_selection != CTLLIST_NONE && m_selection > row && m_selection <= targetRow)
        --m_selection;
    else if (m_selection != CTLLIST_NONE && m_selection < row && m_selection >= targetRow)
        ++m_selection;
    Refresh();
}

void CtlList::ClearRows() {
    m_selection = CTLLIST_NONE;
    while (RowCount() > HeaderRowCount()) {
        if (!Notify(ListRowRemoving{RowCount() - 1})) return;  // the control was destroyed
        if (RowCount() > HeaderRowCount()) m_rows.pop_back();
    }
    m_topRow = 0;
    Refresh();
}

void CtlList::SetCell(u32 row, u32 column, CtlListFields fields, const CtlListCell & source) {
    Cell * cell = FindCell(row, column);
    if (!fields || !VERIFY(cell)) return;
    if (fields & CTLLIST_IMAGES && !VERIFY(source.images && source.imageCount <= cell->images.size())) return;
    if (fields & CTLLIST_DATA && !VERIFY(source.data && source.dataBytes <= cell->data.size())) return;
    m_rows[row == CTLLIST_NONE ? m_selection : row].measuredWidth = 0;  // the height must be measured again
    cell->SetFields(Id(), fields, source);
    if (!IsDestroyed()) Refresh();
}

void CtlList::InvalidateCells(u32 row, u32 column) {
    if (!VERIFY(column == CTLLIST_NONE || column < m_columnWidths.size())) return;
    for (u32 i = 0; i < RowCount(); ++i)
        if (row == CTLLIST_NONE || row == i) m_rows[i].measuredWidth = 0;
    Refresh();
}

u32 CtlList::FindRow(u32 column, CtlListFields fields, const CtlListCell & expected) const {
    if (m_columnWidths.size() == 1) column = 0;
    if (!VERIFY(column < m_columnWidths.size())) return CTLLIST_NONE;
    for (u32 row = HeaderRowCount(); row < RowCount(); ++row)
        if (m_rows[row].cells[column].Matches(fields, expected)) return row;
    return CTLLIST_NONE;
}

void CtlList::OnDecodedText(const FrameMsgDecodedText & msg) {
    for (Row & row : m_rows) {
        for (Cell & cell : row.cells) {
            if (!cell.caption.OnDecodedText(msg)) continue;
            row.measuredWidth = 0;  // the height must be measured again
            return Refresh();
        }
    }
}
