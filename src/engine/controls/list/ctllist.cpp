#include "engine/controls/list/ctllist.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlcaption.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctlscroll.h"
#include "engine/frame/input/frunused.h"
#include <algorithm>
#include <utility>
#include <vector>

namespace {

struct CellRef {
    u32 row;
    u32 column;
    CtlListFields fields = {};
    CtlListCell cell = {};
};
struct NewRow {
    const CtlListCell * cells;
    u32 row;
};
struct RowMove {
    u32 from;
    u32 to;
};
struct Click {
    u32 row;
    Coord2f point;
};

class CtlList;
using InsertRow = CtlMsg<CtlList, 70, NewRow>;
using Clear = CtlMsg<CtlList, 71, u32>;
using DeleteRow = CtlMsg<CtlList, 72, u32>;
using Invalidate = CtlMsg<CtlList, 73, CellRef>;
using FindRow = CtlMsg<CtlList, 74, CellRef>;
using HitTest = CtlMsg<CtlList, 75, CtlListPlace>;
using GetCell = CtlMsg<CtlList, 76, CellRef>;
using GetRowCount = CtlMsg<CtlList, 77, u32>;
using GetTopRow = CtlMsg<CtlList, 79, u32>;
using GetSelection = CtlMsg<CtlList, 80, u32>;
using Activate = CtlMsg<CtlList, 81, Click>;
using MoveRow = CtlMsg<CtlList, 82, RowMove>;
using RightClick = CtlMsg<CtlList, 83, Click>;
using SetImageList = CtlMsg<CtlList, 84, HFrameImageList>;
using SetCell = CtlMsg<CtlList, 85, CellRef>;
using ScrollTo = CtlMsg<CtlList, 86, u32>;
using SetScrollClass = CtlMsg<CtlList, 87, FrameProc>;
using SetSelection = CtlMsg<CtlList, 88, u32>;

constexpr u32 CHILD_SCROLL = 0;
constexpr f32 ROUNDING = 0.25f;

u32 s_lastSlot = 0;  // tells the texts of all cells apart

struct Cell {
    explicit Cell(const CtlListCell & given);
    void Set(FrameId list, CtlListFields fields, const CtlListCell & given);
    bool Matches(CtlListFields fields, const CtlListCell & other) const;
    CtlListCell Describe() const;

    CtlCaption caption{++s_lastSlot};
    u32 state = 0;
    uptr value = 0;
    std::vector<u32> images;
    std::vector<u8> data;
    u32 color = 0;
    u32 fontFlags = 0;
};

struct Row {
    std::vector<Cell> cells;
    f32 height = 0;    // for cells in a list of that width; both only known
    f32 forWidth = 0;  // when this one is not 0
};

class CtlList : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);

private:
    // --- rows
    void OnCreate(const CtlListCreate * create);
    void Insert(const NewRow & given);
    void Delete(u32 row);
    void Move(const RowMove & move);
    void ClearRows();
    void Change(const CellRef & given);
    void InvalidateCells(u32 row, u32 column);
    u32 Find(const CellRef & wanted) const;
    void Refresh();  // rows, or their heights, are others

    u32 RowCount() const { return static_cast<u32>(m_rows.size()); }
    u32 HeaderRows() const { return Has(CTLLIST_STYLE_HEADER) ? 1 : 0; }
    u32 DataRows() const { return RowCount() - std::min(RowCount(), HeaderRows()); }
    bool IsSelectable(u32 row) const { return !(m_rows[row].cells[0].state & CTLLIST_STATE_DISABLED); }
    u32 NextSelectable(u32 row, bool isForward) const;
    Cell * CellAt(u32 row, u32 column);

    // --- places
    CtlListMsgMetrics AskMetrics() const;
    f32 MeasureCell(u32 row, u32 column, f32 limit, f32 * width);
    Coord2f MeasureRow(u32 row, f32 width);
    f32 RowHeight(u32 row);
    u32 CountPageRows();
    u32 CountShownRows();
    void Lay(const Coord2f & size);
    Coord2f Measure(const Coord2f & limit);
    template <class Visit>
    void ForShownRows(const Visit & visit);
    Rect2f CellRect(const Rect2f & row, u32 column) const;
    CtlListPlace PlaceAt(const Coord2f & point);
    CtlListPlace PlaceOf(const FrameMouse & mouse);
    bool ScrollBy(i64 rows) { return SetTopRow(i64{m_topRow} + rows); }
    bool SetTopRow(i64 row);
    void ShowRow(u32 row);

    // --- painting
    void Draw(const FrameMsgDraw & draw);
    void DrawCell(u32 row, u32 column, const Rect2f & rect, const FrameMsgDraw & draw);
    void DrawText(const CtlListMsgText & msg) const;
    void Repaint() {
        FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_TEXT) | FrameLayerBit(FRAME_LAYER_FACE));
    }

    // --- the player
    bool Select(u32 row, bool notifies);
    void OnKey(const FrameKey & key);
    void OnPress(const FrameMouse & mouse);
    void OnRelease(const FrameMouse & mouse);
    void OnHover(const CtlListPlace & place);
    void OnDrag(CtlListDragStep step, FrameDrag * drag);
    void OnScrollNotify(const FrameNotifyMsg & notify);
    void OnText(const FrameMsgText & msg);
    bool OnControlMessage(const FrameMsg & msg);  // false: it is none

    FrameId Scroll() const { return FrameGetChild(Id(), CHILD_SCROLL); }
    bool Has(u32 styles) const { return FrameTestStyles(Id(), styles) != 0; }

    std::vector<Row> m_rows;
    std::vector<f32> m_widths;  // shares of the whole
    HandleOwner<HFrameImageList> m_images;
    CtlListMsgMetrics m_metrics = {};
    Rect2f m_area = {};  // for the cells
    u32 m_topRow = 0;    // the first one below the header that is seen
    u32 m_pageRows = 1;
    bool m_isPlaced = false;   // as the rows are now: their page is known
    bool m_isShowDue = false;  // the selected one was not shown, as it was not
    u32 m_selection = CTLLIST_NONE;
    CtlListPlace m_hover;
};

}  // namespace

// --- cells --------------------------------------------------------------------------------------------

Cell::Cell(const CtlListCell & given)
    : state(given.state), value(given.value), images(given.images, given.images + given.imageCount),
      data(static_cast<const u8 *>(given.data), static_cast<const u8 *>(given.data) + given.dataBytes),
      color(given.color), fontFlags(given.fontFlags) {}

void Cell::Set(FrameId list, CtlListFields fields, const CtlListCell & given) {
    if (fields & CTLLIST_STATE) state = given.state;
    if (fields & CTLLIST_VALUE) value = given.value;
    if (fields & CTLLIST_IMAGES) std::copy_n(given.images, given.imageCount, images.begin());
    if (fields & CTLLIST_DATA)
        std::copy_n(static_cast<const u8 *>(given.data), given.dataBytes, data.begin());
    if (fields & CTLLIST_TEXT_FORMAT) {
        color = given.color;
        fontFlags = given.fontFlags;
    }
    if (fields & CTLLIST_TEXT) caption.SetCoded(list, given.text);
}

bool Cell::Matches(CtlListFields fields, const CtlListCell & other) const {
    const auto begins = [](const auto & own, const auto * wanted, u32 count) {
        return count <= own.size() && std::equal(wanted, wanted + count, own.begin());
    };
    return !((fields & CTLLIST_STATE && state != other.state) ||
             (fields & CTLLIST_VALUE && value != other.value) ||
             (fields & CTLLIST_IMAGES && !begins(images, other.images, other.imageCount)) ||
             (fields & CTLLIST_DATA && !begins(data, static_cast<const u8 *>(other.data), other.dataBytes)) ||
             (fields & CTLLIST_TEXT_FORMAT && (color != other.color || fontFlags != other.fontFlags)) ||
             (fields & CTLLIST_TEXT && !(caption.IsShown() && TextIsSame(caption.Coded(), other.text))));
}

CtlListCell Cell::Describe() const {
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

Cell * CtlList::CellAt(u32 row, u32 column) {  // null: there is none
    if (row == CTLLIST_NONE) row = m_selection;
    if (m_widths.size() == 1) column = 0;
    return row < RowCount() && column < m_widths.size() ? &m_rows[row].cells[column] : nullptr;
}

// --- rows ---------------------------------------------------------------------------------------------

void CtlList::Refresh() {
    m_hover = {};
    m_isPlaced = false;
    Repaint();
    FrameRelayout(Id());
}

void CtlList::OnCreate(const CtlListCreate * create) {
    FrameSetMouseFlags(Id(), FRAME_MOUSE_RIGHT | FRAME_MOUSE_WHEEL, FRAME_MOUSE_NONE);
    FrameSubscribe<FrameMsgLanguage>(Id());
    FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_SCROLL, CtlScrollProc);
    f32 left = 1;
    for (u32 i = 0; create && i + 1 < create->columns; ++i) {
        m_widths.push_back(VERIFY(create->widths[i] >= 0 && create->widths[i] <= left) ? create->widths[i]
                                                                                       : 0);
        left -= m_widths.back();
    }
    m_widths.push_back(left);
    if (!Has(CTLLIST_STYLE_HEADER) || !VERIFY(create && create->header) ||
        !VERIFY(!Has(CTLLIST_STYLE_ORIGIN_BOTTOM)))
        return;
    Insert({create->header, 0});
    for (Cell & cell : m_rows[0].cells) cell.state |= CTLLIST_STATE_DISABLED;
}

void CtlList::Insert(const NewRow & given) {
    if (!VERIFY(given.cells) || !VERIFY(given.row >= HeaderRows() || m_rows.empty())) return;
    const u32 index = std::min(given.row, RowCount());
    Row row;
    for (usize column = 0; column < m_widths.size(); ++column) row.cells.emplace_back(given.cells[column]);
    m_rows.insert(m_rows.begin() + index, std::move(row));
    if (m_selection != CTLLIST_NONE && m_selection >= index) ++m_selection;
    for (usize column = 0; column < m_widths.size() && !IsGone() && index < RowCount(); ++column) {
        if (given.cells[column].text)
            m_rows[index].cells[column].caption.SetCoded(Id(), given.cells[column].text);
    }
    if (!IsGone()) Refresh();
}

void CtlList::Delete(u32 row) {
    if (row == CTLLIST_NONE) row = m_selection;
    if (row >= RowCount() || !VERIFY(row >= HeaderRows())) return;
    if (!Notify(ListRowGoes{row}) || row >= RowCount()) return;
    m_rows.erase(m_rows.begin() + row);
    const bool wasSelected = m_selection == row;
    if (m_selection != CTLLIST_NONE && m_selection > row) --m_selection;
    Refresh();
    if (!wasSelected || IsGone()) return;
    m_selection = CTLLIST_NONE;
    u32 heir = row < RowCount() && IsSelectable(row) ? row : NextSelectable(row, false);
    if (heir == CTLLIST_NONE) heir = NextSelectable(row, true);
    Select(heir, true);
}

void CtlList::Move(const RowMove & move) {
    if (!VERIFY(std::max(move.from, move.to) < RowCount() && std::min(move.from, move.to) >= HeaderRows()))
        return;
    const auto from = m_rows.begin() + move.from, to = m_rows.begin() + move.to;
    if (move.from < move.to)
        std::rotate(from, from + 1, to + 1);
    else
        std::rotate(to, from, from + 1);
    if (m_selection == move.from)
        m_selection = move.to;
    else if (m_selection != CTLLIST_NONE && m_selection > move.from && m_selection <= move.to)
        --m_selection;
    else if (m_selection != CTLLIST_NONE && m_selection < move.from && m_selection >= move.to)
        ++m_selection;
    Refresh();
}

void CtlList::ClearRows() {
    m_selection = CTLLIST_NONE;
    while (RowCount() > HeaderRows()) {
        if (!Notify(ListRowGoes{RowCount() - 1})) return;
        if (RowCount() > HeaderRows()) m_rows.pop_back();
    }
    m_topRow = 0;
    Refresh();
}

void CtlList::Change(const CellRef & given) {
    Cell * cell = CellAt(given.row, given.column);
    if (!given.fields || !VERIFY(cell)) return;
    if (given.fields & CTLLIST_IMAGES &&
        !VERIFY(given.cell.images && given.cell.imageCount <= cell->images.size()))
        return;
    if (given.fields & CTLLIST_DATA && !VERIFY(given.cell.data && given.cell.dataBytes <= cell->data.size()))
        return;
    m_rows[given.row == CTLLIST_NONE ? m_selection : given.row].forWidth = 0;
    cell->Set(Id(), given.fields, given.cell);
    if (!IsGone()) Refresh();
}

void CtlList::InvalidateCells(u32 row, u32 column) {
    if (!VERIFY(column == CTLLIST_NONE || column < m_widths.size())) return;
    for (u32 i = 0; i < RowCount(); ++i)
        if (row == CTLLIST_NONE || row == i) m_rows[i].forWidth = 0;
    Refresh();
}

u32 CtlList::Find(const CellRef & wanted) const {
    const u32 column = m_widths.size() == 1 ? 0 : wanted.column;
    if (!VERIFY(column < m_widths.size())) return CTLLIST_NONE;
    for (u32 row = HeaderRows(); row < RowCount(); ++row)
        if (m_rows[row].cells[column].Matches(wanted.fields, wanted.cell)) return row;
    return CTLLIST_NONE;
}

void CtlList::OnText(const FrameMsgText & msg) {
    for (Row & row : m_rows) {
        for (Cell & cell : row.cells) {
            if (!cell.caption.OnText(msg)) continue;
            row.forWidth = 0;
            return Refresh();
        }
    }
}

// --- places -------------------------------------------------------------------------------------------

CtlListMsgMetrics CtlList::AskMetrics() const { return FrameAsk<CtlListMsgMetrics>(Id()); }

static FrameText TextOf(const Cell & cell, f32 fontHeight, const Rect2f & rect) {
    const f32 indent = fontHeight * static_cast<f32>(cell.images.size());
    return {.text = cell.caption.Text(),
            .rect = {rect.x0 + indent, rect.y0, std::max(rect.x0 + indent, rect.x1), rect.y1},
            .layout = cell.state & CTLLIST_STATE_SINGLE_LINE ? FRAME_TEXT_SINGLE_LINE : FRAME_TEXT_PLAIN};
}

// Its height, and in `width` how wide it is.
f32 CtlList::MeasureCell(u32 row, u32 column, f32 limit, f32 * width) {
    constexpr f32 LINE_ROOM = 3;  // for a line across
    constexpr f32 ENDLESS = 1e5f;
    if (Has(CTLLIST_STYLE_OWNER_CELLS)) {
        CtlListOwnerMeasure own = {row, column, {limit, ENDLESS}, {0, 0}};
        Notify(own);
        *width = own.size.x;
        return own.size.y;
    }
    const Cell & cell = m_rows[row].cells[column];
    const f32 fontHeight = FrameGetFontHeight(Id());
    *width = 0;
    if (!cell.caption.Coded()) return LINE_ROOM;
    const FrameText text = TextOf(cell, fontHeight, {0, 0, limit, ENDLESS});
    const Coord2f size = FrameMeasureText(Id(), text);
    *width = text.rect.x0 + size.x;
    return std::max(size.y, fontHeight);
}

Coord2f CtlList::MeasureRow(u32 row, f32 width) {
    Coord2f size = {0, 0};
    for (u32 column = 0; column < m_widths.size() && !IsGone() && row < RowCount(); ++column) {
        f32 cellWidth = 0;
        size.y = std::max(size.y, MeasureCell(row, column, m_widths[column] * width, &cellWidth));
        if (m_widths[column] > 0) size.x = std::max(size.x, cellWidth / m_widths[column]);
    }
    return size;
}

f32 CtlList::RowHeight(u32 index) {
    const f32 width = m_area.x1 - m_area.x0;
    if (m_rows[index].forWidth == width && width > 0) return m_rows[index].height;
    const f32 height = MeasureRow(index, width).y;
    if (index >= RowCount()) return height;  // the parent measures, and may do more
    m_rows[index].forWidth = width;
    return m_rows[index].height = height;
}

// As many as have room at the end of the list.
u32 CtlList::CountPageRows() {
    f32 room = m_area.y1 - m_area.y0 + ROUNDING;
    if (HeaderRows() && RowCount()) room -= RowHeight(0) + m_metrics.rowSpacing;
    u32 count = 0;
    for (u32 row = RowCount(); row-- > HeaderRows() && row < RowCount(); ++count) {
        room -= RowHeight(row);
        if (room < 0) break;
        room -= m_metrics.rowSpacing;
    }
    return std::max(1u, count);
}

void CtlList::Lay(const Coord2f & size) {
    constexpr f32 SCROLL_GAP = 0.25f;  // of the font's height
    const FrameId scroll = Scroll();
    m_metrics = AskMetrics();
    const FrameInsets & borders = m_metrics.borders;
    const f32 spacing = m_metrics.columnSpacing * static_cast<f32>(m_widths.size() - 1);
    m_area = {borders.left, borders.bottom, size.x - borders.right - spacing, size.y - borders.top};
    m_pageRows = CountPageRows();
    if (IsGone()) return;
    const bool isScrolled = Has(CTLLIST_STYLE_SCROLLBAR_ALWAYS) || m_pageRows < DataRows();
    FrameShow(scroll, isScrolled);
    if (isScrolled) {
        const bool isLeft = Has(CTLLIST_STYLE_SCROLL_LEFT);
        const f32 width = FrameCalcSize(scroll, {0, size.y}).x;
        const f32 reserve = width + SCROLL_GAP * FrameGetFontHeight(Id());
        FrameSetRect(scroll, {isLeft ? 0 : size.x - width, 0}, {width, size.y});
        (isLeft ? m_area.x0 : m_area.x1) += isLeft ? reserve : -reserve;
        m_pageRows = CountPageRows();
        if (IsGone()) return;
    }
    CtlScrollSetPage(scroll, m_pageRows);
    CtlScrollSetRange(scroll, {0, static_cast<i32>(std::max(1u, DataRows())) - 1});
    SetTopRow(m_topRow);
    m_isPlaced = true;
    if (std::exchange(m_isShowDue, false) && m_selection != CTLLIST_NONE) ShowRow(m_selection);
    Repaint();
}

Coord2f CtlList::Measure(const Coord2f & limit) {
    const CtlListMsgMetrics metrics = AskMetrics();
    const FrameInsets & borders = metrics.borders;
    const Coord2f rim = {borders.left + borders.right +
                             metrics.columnSpacing * static_cast<f32>(m_widths.size() - 1),
                         borders.bottom + borders.top};
    Coord2f size = {0, 0};
    for (u32 row = 0; row < RowCount(); ++row) {
        const Coord2f own = MeasureRow(row, std::max(1.0f, limit.x - rim.x));
        const f32 height = size.y + own.y + (row ? metrics.rowSpacing : 0);
        if (IsGone() || height > limit.y - rim.y + ROUNDING) break;
        size = {std::max(size.x, own.x), height};
    }
    return {size.x + rim.x, size.y + rim.y};
}

// From the top, or from the bottom: the header, then the rows from m_topRow on. visit(row, rect) ends it with false.
template <class Visit>
void CtlList::ForShownRows(const Visit & visit) {
    const bool isUpward = Has(CTLLIST_STYLE_ORIGIN_BOTTOM);
    f32 at = 0;
    for (u32 row = HeaderRows() ? 0 : m_topRow; row < RowCount();
         row = row < HeaderRows() ? HeaderRows() + m_topRow : row + 1) {
        const f32 height = RowHeight(row);
        if (IsGone() || at + height > m_area.y1 - m_area.y0 + ROUNDING) return;
        const f32 bottom = isUpward ? m_area.y0 + at : m_area.y1 - at - height;
        if (!visit(row, Rect2f{m_area.x0, bottom, m_area.x1, bottom + height})) return;
        at += height + m_metrics.rowSpacing;
    }
}

u32 CtlList::CountShownRows() {
    u32 count = 0;
    ForShownRows([&](u32 row, const Rect2f &) {
        count += row >= HeaderRows();
        return true;
    });
    return count;
}

Rect2f CtlList::CellRect(const Rect2f & row, u32 column) const {
    const f32 width = row.x1 - row.x0;
    f32 left = row.x0 + m_metrics.columnSpacing * static_cast<f32>(column);
    for (u32 i = 0; i < column; ++i) left += m_widths[i] * width;
    return {left, row.y0, left + m_widths[column] * width, row.y1};
}

CtlListPlace CtlList::PlaceAt(const Coord2f & point) {
    CtlListPlace place;
    place.point = FrameMapPoint(Id(), point, FrameGetParent(Id()));
    ForShownRows([&](u32 row, const Rect2f & rect) {
        if (point.y < rect.y0 || point.y >= rect.y1 + m_metrics.rowSpacing) return true;
        for (u32 column = 0; column < m_widths.size(); ++column) {
            const Rect2f cell = CellRect(rect, column);
            if (point.x < cell.x0 || point.x >= cell.x1) continue;
            place.column = column;
            place.row = row;
            place.value = m_rows[row].cells[column].value;
            place.cellPoint = {point.x - cell.x0, point.y - cell.y0};
            place.cellSize = {cell.x1 - cell.x0, cell.y1 - cell.y0};
        }
        return false;
    });
    return place;
}

// --- scrolling ----------------------------------------------------------------------------------------

bool CtlList::SetTopRow(i64 row) {  // false: it is that one already
    const u32 last = DataRows() - std::min(DataRows(), m_pageRows);
    const u32 top = static_cast<u32>(std::clamp<i64>(row, 0, last));
    CtlScrollSetPos(Scroll(), static_cast<i32>(Has(CTLLIST_STYLE_ORIGIN_BOTTOM) ? last - top : top));
    if (!CtlChange(&m_topRow, top)) return false;
    m_hover = {};
    Repaint();
    return true;
}

void CtlList::ShowRow(u32 row) {
    const u32 index = row - std::min(row, HeaderRows());
    if (index < m_topRow) SetTopRow(index);
    if (index >= m_topRow + m_pageRows) SetTopRow(i64{index} - m_pageRows + 1);
    while (index > m_topRow && index >= m_topRow + CountShownRows() && ScrollBy(1)) {
    }  // rows may be higher here
}

void CtlList::OnScrollNotify(const FrameNotifyMsg & notify) {
    const bool isUpward = Has(CTLLIST_STYLE_ORIGIN_BOTTOM);
    if (const auto * step = notify.As<ScrollStepped>()) {
        const i64 page = std::max(2u, CountShownRows()) - 1, rows = step->lines + step->pages * page;
        ScrollBy(isUpward ? -rows : rows);
    }
    if (const auto * moved = notify.As<ScrollMoved>())
        SetTopRow(isUpward ? i64{DataRows()} - m_pageRows - moved->pos : moved->pos);
}

// --- painting -----------------------------------------------------------------------------------------

void CtlList::DrawText(const CtlListMsgText & msg) const {
    FrameText text = msg.text;
    if (msg.isDisabled) text.color = CTL_COLOR_DISABLED;
    FrameContentAddText(Id(), text);
}

void CtlList::DrawCell(u32 row, u32 column, const Rect2f & rect, const FrameMsgDraw & draw) {
    constexpr u32 LINE_COLOR = 0xFF000000;
    if (Has(CTLLIST_STYLE_OWNER_CELLS)) {
        Notify(CtlListOwnerDraw{row, column, rect, draw.layers});
        return;
    }
    if (!draw.Has(FRAME_LAYER_TEXT)) return;
    const Cell & cell = m_rows[row].cells[column];
    const f32 side = FrameGetFontHeight(Id());
    if (!cell.caption.Coded())
        FrameContentAddColor(Id(), {rect.x0, rect.y0 + 1, rect.x1, rect.y0 + 2}, LINE_COLOR,
                             FRAME_LAYER_TEXT);
    f32 x = rect.x0;
    for (const u32 image : cell.images) {
        if (!m_images || x + side > rect.x1) break;
        FrameContentAddImage(Id(), {x, rect.y1 - side, x + side, rect.y1}, m_images, image, FRAME_LAYER_TEXT);
        x += side;
    }
    if (!cell.caption.Chars()) return;
    CtlListMsgText msg = {TextOf(cell, side, rect), !IsSelectable(row), row == m_selection};
    msg.text.color = cell.color;
    msg.text.fontFlags = cell.fontFlags;
    if (cell.color || cell.fontFlags)
        FrameContentAddText(Id(), msg.text);
    else
        FrameSend(Id(), msg);
}

void CtlList::Draw(const FrameMsgDraw & draw) {
    ForShownRows([&](u32 row, const Rect2f & rect) {
        const Rect2f whole = {rect.x0, rect.y0, CellRect(rect, static_cast<u32>(m_widths.size()) - 1).x1,
                              rect.y1};
        if (row == m_selection && draw.Has(FRAME_LAYER_FACE))
            FrameContentRequest(Id(), CTLLIST_PART_SELECTION, 0, whole, FRAME_LAYER_FACE);
        for (u32 column = 0; column < m_widths.size() && !IsGone() && row < RowCount(); ++column)
            DrawCell(row, column, CellRect(rect, column), draw);
        return !IsGone();
    });
}

// --- the player ---------------------------------------------------------------------------------------

u32 CtlList::NextSelectable(u32 row, bool isForward) const {  // or none; without a row, from the end
    if (isForward) {
        for (row = row == CTLLIST_NONE ? 0 : row + 1; row < RowCount(); ++row)
            if (IsSelectable(row)) return row;
        return CTLLIST_NONE;
    }
    for (row = std::min(row, RowCount()); row-- > 0;)
        if (IsSelectable(row)) return row;
    return CTLLIST_NONE;
}

bool CtlList::Select(u32 row, bool notifies) {  // false: the list is gone
    if (Has(CTLLIST_STYLE_NO_SELECTION) || !VERIFY(row == CTLLIST_NONE || row < RowCount())) return true;
    if (row != CTLLIST_NONE && !IsSelectable(row)) row = CTLLIST_NONE;
    if (CtlChange(&m_selection, row)) {
        m_isShowDue = !m_isPlaced;
        if (row != CTLLIST_NONE && m_isPlaced) ShowRow(row);
        Repaint();
    }
    return !notifies || Notify(ListSelected{m_selection}, {CTLLIST_NOTIFY_SELECTED, m_selection});
}

void CtlList::OnKey(const FrameKey & key) {
    const bool isForward = key.key == OS_KEY_DOWN || key.key == OS_KEY_RIGHT;
    const bool isOwn = isForward || key.key == OS_KEY_UP || key.key == OS_KEY_LEFT;
    const u32 row = isOwn ? NextSelectable(m_selection, isForward) : CTLLIST_NONE;
    if (Select(row == CTLLIST_NONE ? m_selection : row, true) && !isOwn) FrameHandOnKey(Id(), key);
}

CtlListPlace CtlList::PlaceOf(const FrameMouse & mouse) {
    CtlListPlace place = PlaceAt(mouse.point);
    place.buttons = mouse.buttons;
    place.modifiers = mouse.modifiers;
    return place;
}

void CtlList::OnPress(const FrameMouse & mouse) {
    const CtlListPlace place = PlaceOf(mouse);
    if (place.row == CTLLIST_NONE || m_rows[place.row].cells[place.column].state & CTLLIST_STATE_DISABLED)
        return;
    if (!Select(place.row, true)) return;
    if (mouse.button == FRAME_BUTTON_LEFT && (mouse.isDouble || mouse.buttons == 1u << FRAME_BUTTON_LEFT))
        Notify(ListPressed{place, mouse.isDouble});
}

void CtlList::OnRelease(const FrameMouse & mouse) {
    const CtlListPlace place = PlaceOf(mouse);
    if (!mouse.isInside || m_selection == CTLLIST_NONE || place.row != m_selection) return;
    if (mouse.button == FRAME_BUTTON_LEFT) CtlListActivate(Id(), m_selection, mouse.point);
    if (mouse.button == FRAME_BUTTON_RIGHT) CtlListRightClick(Id(), m_selection, mouse.point);
}

void CtlList::OnHover(const CtlListPlace & place) {
    if (place.row == m_hover.row && place.column == m_hover.column) return;
    const CtlListPlace before = std::exchange(m_hover, place);
    if (before.row != CTLLIST_NONE && !Notify(ListHovered{before, false})) return;
    if (place.row != CTLLIST_NONE) Notify(ListHovered{place, true});
}

void CtlList::OnDrag(CtlListDragStep step, FrameDrag * drag) {
    CtlListPlace place = PlaceAt(drag->point);
    if (place.row != CTLLIST_NONE) place.value = m_rows[place.row].cells[0].value;
    Notify(CtlListDrag{step, place, drag});
}

// --- messages -----------------------------------------------------------------------------------------

bool CtlList::OnControlMessage(const FrameMsg & msg) {
    const auto click = [&](const Click & given, FrameButton button) {
        CtlListPlace place;
        place.row = given.row == CTLLIST_NONE ? m_selection : given.row;
        place.point = FrameMapPoint(Id(), given.point, FrameGetParent(Id()));
        if (place.row < RowCount()) Notify(ListClicked{place, button});
    };
    switch (msg.id) {
    case InsertRow::ID: Insert(msg.Data<InsertRow>().value); return true;
    case Clear::ID: ClearRows(); return true;
    case DeleteRow::ID: Delete(msg.Data<DeleteRow>().value); return true;
    case Invalidate::ID:
        InvalidateCells(msg.Data<Invalidate>().value.row, msg.Data<Invalidate>().value.column);
        return true;
    case FindRow::ID: msg.Data<FindRow>().value.row = Find(msg.Data<FindRow>().value); return true;
    case HitTest::ID: msg.Data<HitTest>().value = PlaceAt(msg.Data<HitTest>().value.point); return true;
    case GetCell::ID: {
        CellRef & asked = msg.Data<GetCell>().value;
        if (const Cell * cell = CellAt(asked.row, asked.column)) asked.cell = cell->Describe();
        return true;
    }
    case GetRowCount::ID: msg.Data<GetRowCount>().value = RowCount(); return true;
    case CtlListMsgMetrics::ID: return true;  // nothing around the cells
    case GetTopRow::ID: msg.Data<GetTopRow>().value = m_topRow; return true;
    case GetSelection::ID: msg.Data<GetSelection>().value = m_selection; return true;
    case Activate::ID: click(msg.Data<Activate>().value, FRAME_BUTTON_LEFT); return true;
    case MoveRow::ID: Move(msg.Data<MoveRow>().value); return true;
    case RightClick::ID: click(msg.Data<RightClick>().value, FRAME_BUTTON_RIGHT); return true;
    case SetImageList::ID: {
        const HFrameImageList images = msg.Data<SetImageList>().value;
        m_images = images ? HandleDuplicate(images) : nullptr;
        Repaint();
        return true;
    }
    case SetCell::ID: Change(msg.Data<SetCell>().value); return true;
    case ScrollTo::ID:
        if (VERIFY(msg.Data<ScrollTo>().value < RowCount())) SetTopRow(msg.Data<ScrollTo>().value);
        return true;
    case SetScrollClass::ID: FrameSubclass(Scroll(), msg.Data<SetScrollClass>().value); return true;
    case SetSelection::ID: Select(msg.Data<SetSelection>().value, false); return true;
    case CtlListMsgText::ID: DrawText(msg.Data<CtlListMsgText>()); return true;
    }
    return false;
}

void CtlList::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID:
        OnCreate(static_cast<const CtlListCreate *>(msg.Data<FrameMsgCreate>().param));
        break;
    case FrameMsgCreated::ID:
        if (const FrameProc skin = AskMetrics().scrollClass) FrameSubclass(Scroll(), skin);
        break;
    case FrameMsgDraw::ID: Draw(msg.Data<FrameMsgDraw>()); break;
    case FrameMsgKeyDown::ID: OnKey(msg.Data<FrameMsgKeyDown>().key); break;
    case FrameMsgMouseDown::ID: OnPress(msg.Data<FrameMsgMouseDown>()); break;
    case FrameMsgMouseUp::ID: OnRelease(msg.Data<FrameMsgMouseUp>()); break;
    case FrameMsgMouseMove::ID:
        if (!msg.Data<FrameMsgMouseMove>().buttons) OnHover(PlaceOf(msg.Data<FrameMsgMouseMove>()));
        break;
    case FrameMsgMouseFocus::ID:
        if (!msg.Data<FrameMsgMouseFocus>().hasFocus) OnHover({});
        break;
    case FrameMsgDragEnd::ID: OnDrag(CTLLIST_DRAG_END, &msg.Data<FrameMsgDragEnd>()); break;
    case FrameMsgDragMove::ID: OnDrag(CTLLIST_DRAG_MOVE, &msg.Data<FrameMsgDragMove>()); break;
    case FrameMsgDrop::ID: OnDrag(CTLLIST_DROP, &msg.Data<FrameMsgDrop>()); break;
    case FrameMsgDragOver::ID: OnDrag(CTLLIST_DRAG_OVER, &msg.Data<FrameMsgDragOver>()); break;
    case FrameMsgMouseWheel::ID: {
        const bool isUp = msg.Data<FrameMsgMouseWheel>().wheel > 0;
        ScrollBy(isUp == Has(CTLLIST_STYLE_ORIGIN_BOTTOM) ? 1 : -1);
        break;
    }
    case FrameMsgNotify::ID:
        if (!msg.Data<FrameMsgNotify>().notify.Is<ChildDestroying>()) break;
        for (u32 row = RowCount(); row--;) Notify(ListRowGoes{row});
        break;
    case FrameMsgChildNotify::ID: OnScrollNotify(msg.Data<FrameMsgChildNotify>().notify); break;
    case FrameMsgSize::ID: Lay(msg.Data<FrameMsgSize>().size); break;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        break;
    case FrameMsgTextStyle::ID: InvalidateCells(CTLLIST_NONE, CTLLIST_NONE); break;
    case FrameMsgText::ID: OnText(msg.Data<FrameMsgText>()); break;
    case FrameMsgLanguage::ID:
        for (Row & row : m_rows)
            for (Cell & cell : row.cells) cell.caption.OnLanguage(Id(), msg.Data<FrameMsgLanguage>());
        break;
    default:
        if (OnControlMessage(msg)) return;
    }
    FrameCallBaseProc(msg);
}

void CtlListProc(const FrameMsg & msg) { CtlInstanceProc<CtlList>(msg); }

void CtlListInsertRow(FrameId list, const CtlListCell * cells, u32 row) {
    FrameSend(list, InsertRow{{cells, row}});
}
void CtlListDeleteRow(FrameId list, u32 row) { FrameSend(list, DeleteRow{row}); }
void CtlListMoveRow(FrameId list, u32 row, u32 to) { FrameSend(list, MoveRow{{row, to}}); }
void CtlListClear(FrameId list) { FrameSend(list, Clear{}); }
u32 CtlListGetRowCount(FrameId list) { return FrameAsk<GetRowCount>(list).value; }

CtlListCell CtlListGetCell(FrameId list, u32 row, u32 column) {
    return FrameAsk(list, GetCell{{row, column}}).value.cell;
}
void CtlListSetCell(FrameId list, u32 row, u32 column, CtlListFields fields, const CtlListCell & cell) {
    FrameSend(list, SetCell{{row, column, fields, cell}});
}
u32 CtlListFindRow(FrameId list, u32 column, CtlListFields fields, const CtlListCell & cell) {
    return FrameAsk(list, FindRow{{CTLLIST_NONE, column, fields, cell}}).value.row;
}
void CtlListInvalidate(FrameId list, u32 row, u32 column) { FrameSend(list, Invalidate{{row, column}}); }
void CtlListSetImageList(FrameId list, HFrameImageList images) { FrameSend(list, SetImageList{images}); }

u32 CtlListGetSelection(FrameId list) { return FrameAsk(list, GetSelection{CTLLIST_NONE}).value; }
void CtlListSetSelection(FrameId list, u32 row) { FrameSend(list, SetSelection{row}); }
void CtlListActivate(FrameId list, u32 row, const Coord2f & point) {
    FrameSend(list, Activate{{row, point}});
}
void CtlListRightClick(FrameId list, u32 row, const Coord2f & point) {
    FrameSend(list, RightClick{{row, point}});
}
u32 CtlListGetTopRow(FrameId list) { return FrameAsk<GetTopRow>(list).value; }
void CtlListScrollTo(FrameId list, u32 row) { FrameSend(list, ScrollTo{row}); }
CtlListPlace CtlListHitTest(FrameId list, const Coord2f & point) {
    HitTest query;
    query.value.point = point;
    FrameSend(list, query);
    return query.value;
}
void CtlListSetScrollClass(FrameId list, FrameProc proc) { FrameSend(list, SetScrollClass{proc}); }
