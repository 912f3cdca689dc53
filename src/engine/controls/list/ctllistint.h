// ctllistint.h - the class of the list control. ctllist.cpp has its messages, ctllistrows.cpp rows and cells,
// ctllistlayout.cpp layout and scrolling, ctllistdraw.cpp drawing, ctllistinput.cpp keyboard and mouse.
#pragma once
#include "base/rtl/owner.h"
#include "engine/controls/ctlcaption.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/list/ctllist.h"
#include <algorithm>
#include <utility>
#include <vector>

class CtlList : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);

    void InsertRow(const CtlListCell * cells, u32 row);
    void DeleteRow(u32 row);
    void MoveRow(u32 row, u32 targetRow);
    void ClearRows();
    u32 RowCount() const { return static_cast<u32>(m_rows.size()); }
    CtlListCell ToListCell(u32 row, u32 column) {
        const Cell * cell = FindCell(row, column);
        return cell ? cell->ToListCell() : CtlListCell();
    }
    void SetCell(u32 row, u32 column, CtlListFields fields, const CtlListCell & cell);
    u32 FindRow(u32 column, CtlListFields fields, const CtlListCell & cell) const;
    void InvalidateCells(u32 row, u32 column);
    void SetImages(HFrameImageList images);
    u32 Selection() const { return m_selection; }
    bool Select(u32 row, CtlNotification notification);
    void NotifyClick(u32 row, const Coord2f & point, FrameButton button);
    u32 TopRow() const { return m_topRow; }
    void ScrollTo(u32 row) {
        if (VERIFY(row < RowCount())) SetTopRow(row);
    }
    CtlListHit HitTest(const Coord2f & point);
    void SetScrollClass(FrameProc proc) { FrameSubclass(ScrollBar(), proc); }

private:
    static constexpr u32 CHILD_SCROLL = 0;
    static constexpr f32 TOLERANCE = 0.25f;  // units; for rounding errors

    struct Cell {
        explicit Cell(const CtlListCell & source);
        void SetFields(FrameId list, CtlListFields fields, const CtlListCell & source);
        bool Matches(CtlListFields fields, const CtlListCell & other) const;
        CtlListCell ToListCell() const;
        FrameText ToFrameText(f32 fontHeight, const Rect2f & rect) const;

        CtlCaption caption;
        u32 state;
        uptr value;
        std::vector<u32> images;
        std::vector<u8> data;
        u32 color;
        u32 fontFlags;
    };
    struct VisibleRow {
        u32 row;
        Rect2f rect;
    };
    struct Row {
        std::vector<Cell> cells;
        f32 height = 0;            // valid for measuredWidth and loadedFontRanges
        f32 measuredWidth = 0;     // 0: the height is unknown
        u32 loadedFontRanges = 0;  // value of GrFontCountLateRanges; later glyphs may change the height
    };

    // --- rows
    void OnCreate(const CtlListCreate * create);
    void Refresh();  // call it after changes of rows or their heights

    u32 HeaderRowCount() const { return Has(CTLLIST_STYLE_HEADER) ? 1 : 0; }
    u32 DataRowCount() const { return RowCount() - std::min(RowCount(), HeaderRowCount()); }
    bool IsSelectable(u32 row) const { return !(m_rows[row].cells[0].state & CTLLIST_STATE_DISABLED); }
    enum SearchDirection : bool {
        BACKWARD,
        FORWARD,
    };
    u32 FindSelectableRow(u32 row, SearchDirection direction) const;
    Cell * FindCell(u32 row, u32 column);

    // --- layout
    CtlListMsgMetrics QueryMetrics() const;
    f32 MeasureCellHeight(u32 row, u32 column, f32 limit, f32 * width);
    Coord2f MeasureRow(u32 row, f32 width);
    f32 GetRowHeight(u32 row);
    u32 CountPageRows();
    u32 CountVisibleRows();
    void LayOut(const Coord2f & size);
    Coord2f Measure(const Coord2f & limit);
    std::vector<VisibleRow> GetVisibleRows();
    Rect2f CellRect(const Rect2f & row, u32 column) const;
    CtlListHit HitTestMouse(const FrameMouse & mouse);
    bool ScrollBy(i64 rows) { return SetTopRow(i64{m_topRow} + rows); }
    bool SetTopRow(i64 row);
    void ScrollToRow(u32 row);

    // --- drawing
    void Draw(const FrameMsgDraw & draw);
    void DrawCell(u32 row, u32 column, const Rect2f & rect, const FrameMsgDraw & draw);
    void DrawText(const CtlListMsgText & msg) const;
    void Redraw() {
        FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_TEXT) | FrameLayerBit(FRAME_LAYER_FACE));
    }

    // --- input
    void OnKey(const FrameKey & key);
    void OnPress(const FrameMouse & mouse);
    void OnRelease(const FrameMouse & mouse);
    void OnHover(const CtlListHit & hit);
    void OnDrag(CtlListDragStep step, FrameDrag * drag);
    void OnScrollNotify(const FrameNotifyMsg & notify);
    void OnDecodedText(const FrameMsgDecodedText & msg);

    FrameId ScrollBar() const { return FrameGetChild(Id(), CHILD_SCROLL); }
    bool Has(u32 styles) const { return FrameTestStyles(Id(), styles) != 0; }

    std::vector<Row> m_rows;
    std::vector<f32> m_columnWidths;  // fractions of the list's width
    HandleOwner<HFrameImageList> m_imageList;
    CtlListMsgMetrics m_metrics = {};
    Rect2f m_area = {};  // space for the cells
    u32 m_topRow = 0;    // first visible row, without the header
    u32 m_pageRows = 1;
    bool m_isLayoutValid = false;               // false: the rows have changed since the last layout
    bool m_isScrollToSelectionPending = false;  // the selection changed while the layout was invalid
    u32 m_selection = CTLLIST_NONE;
    CtlListHit m_hoveredCell;
};
