// ctllistint.h - the list with columns itself. ctllist.cpp has its messages, ctllistrows.cpp what is in it,
// ctllistplaces.cpp where that stands and how it scrolls, ctllistdraw.cpp what is seen, ctllisthand.cpp keys and mouse.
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

    void Insert(const CtlListCell * cells, u32 row);
    void Delete(u32 row);
    void Move(u32 row, u32 to);
    void ClearRows();
    u32 RowCount() const { return static_cast<u32>(m_rows.size()); }
    CtlListCell Describe(u32 row, u32 column) {
        const Cell * cell = CellAt(row, column);
        return cell ? cell->Describe() : CtlListCell();
    }
    void Change(u32 row, u32 column, CtlListFields fields, const CtlListCell & cell);
    u32 Find(u32 column, CtlListFields fields, const CtlListCell & cell) const;
    void InvalidateCells(u32 row, u32 column);
    void SetImages(HFrameImageList images);
    u32 Selection() const { return m_selection; }
    bool Select(u32 row, bool notifies);
    void Click(u32 row, const Coord2f & point, FrameButton button);
    u32 TopRow() const { return m_topRow; }
    void ScrollTo(u32 row) {
        if (VERIFY(row < RowCount())) SetTopRow(row);
    }
    CtlListPlace PlaceAt(const Coord2f & point);
    void SetScrollClass(FrameProc proc) { FrameSubclass(Scroll(), proc); }

private:
    static constexpr u32 CHILD_SCROLL = 0;
    static constexpr f32 ROUNDING = 0.25f;

    struct Cell {
        explicit Cell(const CtlListCell & given);
        void Set(FrameId list, CtlListFields fields, const CtlListCell & given);
        bool Matches(CtlListFields fields, const CtlListCell & other) const;
        CtlListCell Describe() const;
        FrameText Text(f32 fontHeight, const Rect2f & rect) const;

        CtlCaption caption;
        u32 state;
        uptr value;
        std::vector<u32> images;
        std::vector<u8> data;
        u32 color;
        u32 fontFlags;
    };
    struct ShownRow {
        u32 row;
        Rect2f rect;
    };
    struct Row {
        std::vector<Cell> cells;
        f32 height = 0;      // for cells in a list of that width; both only known
        f32 forWidth = 0;    // when this one is not 0,
        u32 lateRanges = 0;  // ... and no letters have come since then
    };

    // --- rows
    void OnCreate(const CtlListCreate * create);
    void Refresh();  // rows, or their heights, are others

    u32 HeaderRows() const { return Has(CTLLIST_STYLE_HEADER) ? 1 : 0; }
    u32 DataRows() const { return RowCount() - std::min(RowCount(), HeaderRows()); }
    bool IsSelectable(u32 row) const { return !(m_rows[row].cells[0].state & CTLLIST_STATE_DISABLED); }
    u32 NextSelectable(u32 row, bool isForward) const;
    Cell * CellAt(u32 row, u32 column);

    // --- places
    CtlListMsgMetrics QueryMetrics() const;
    f32 MeasureCell(u32 row, u32 column, f32 limit, f32 * width);
    Coord2f MeasureRow(u32 row, f32 width);
    f32 RowHeight(u32 row);
    u32 CountPageRows();
    u32 CountShownRows();
    void Lay(const Coord2f & size);
    Coord2f Measure(const Coord2f & limit);
    std::vector<ShownRow> ShownRows();
    Rect2f CellRect(const Rect2f & row, u32 column) const;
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
    void OnKey(const FrameKey & key);
    void OnPress(const FrameMouse & mouse);
    void OnRelease(const FrameMouse & mouse);
    void OnHover(const CtlListPlace & place);
    void OnDrag(CtlListDragStep step, FrameDrag * drag);
    void OnScrollNotify(const FrameNotifyMsg & notify);
    void OnText(const FrameMsgDecodedText & msg);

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
