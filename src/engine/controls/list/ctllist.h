// ctllist.h - a table of texts and small pictures, of which a row can be selected.
//
//     constexpr f32 WIDTHS[] = {0.7f};                          // of all columns but the last
//     const CtlListCreate TABLE = {2, WIDTHS};
//     FrameId list = FrameCreate(window, CTL_STYLE_TAB_STOP, CHILD_SCORES, CtlListProc, &TABLE);
//     const CtlListCell ROW[] = {{.text = name}, {.text = score}};
//     CtlListInsertRow(list, ROW);
//
// Rows are as high as their highest cell. Where not all fit, the list scrolls by whole rows. For lists whose items are
// more than texts there is ctlframelist.h.
#pragma once
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlnotify.h"

// Row 0 heads the columns: it stays on top, and is never selected.
constexpr u32 CTLLIST_STYLE_HEADER = 0x2000;
constexpr u32 CTLLIST_STYLE_SCROLL_LEFT = 0x4000;
constexpr u32 CTLLIST_STYLE_NO_SELECTION = 0x8000;
constexpr u32 CTLLIST_STYLE_ORIGIN_BOTTOM = 0x10000;  // row 0 lies at the bottom; not with a header
constexpr u32 CTLLIST_STYLE_OWNER_CELLS = 0x20000;    // the parent paints and measures the cells
constexpr u32 CTLLIST_STYLE_SCROLLBAR_ALWAYS = 0x40000;

constexpr u32 CTLLIST_NONE = ~0u;  // no row, or no column

constexpr u32 CTLLIST_STATE_DISABLED = 0x1;  // in the first cell: the row cannot be selected
constexpr u32 CTLLIST_STATE_SINGLE_LINE = 0x2;

struct CtlListCell {
    const CodedChar * text = nullptr;  // null: a line across
    u32 state = 0;
    uptr value = 0;  // the caller's own, as `data`
    u32 imageCount = 0;
    const u32 * images = nullptr;  // of the image list, before the text
    u32 dataBytes = 0;
    const void * data = nullptr;
    u32 color = 0;  // ARGB; with these two 0 the skin chooses
    u32 fontFlags = 0;
    const char16_t * shownText = u"";  // CtlListGetCell alone: empty while it is decoded
};
enum CtlListFields : u32 {  // of a cell
    CTLLIST_DATA = 0x1,
    CTLLIST_STATE = 0x2,
    CTLLIST_IMAGES = 0x4,
    CTLLIST_VALUE = 0x10,
    CTLLIST_TEXT = 0x20,
    CTLLIST_TEXT_FORMAT = 0x40,
};
FRAME_BITS(CtlListFields)

struct CtlListCreate {
    u32 columns = 1;
    const f32 * widths = nullptr;          // shares of the whole; the last column gets the rest
    const CtlListCell * header = nullptr;  // CTLLIST_STYLE_HEADER: one a column
};
void CtlListProc(const FrameMsg & msg);  // createParam: a CtlListCreate, or null for one column

// --- what the parent hears

struct CtlListPlace {
    u32 column = CTLLIST_NONE;
    u32 row = CTLLIST_NONE;
    Coord2f point = {};      // of the mouse, in the parent
    uptr value = 0;          // of the cell; from here on 0 without one
    Coord2f cellPoint = {};  // of the mouse, in the cell
    Coord2f cellSize = {};
    u32 buttons = 0;  // that are held
    u32 modifiers = 0;
};
struct ListPressed : CtlListPlace {  // ListSelected came before
    bool isDouble;
};
struct ListClicked : CtlListPlace {  // a click has ended over the list: what is selected holds
    FrameButton button;              // the left or the right one
};
struct ListHovered : CtlListPlace {  // the pointer came over a cell, or left it
    bool isOver;
};
struct ListRowGoes {
    u32 row;
};
enum CtlListDragStep : u32 {
    CTLLIST_DRAG_END,
    CTLLIST_DRAG_MOVE,
    CTLLIST_DROP,
    CTLLIST_DRAG_OVER,
};
struct CtlListDrag {
    CtlListDragStep step;
    CtlListPlace place;
    FrameDrag * drag;  // the target's answer goes here
};
struct CtlListOwnerDraw {  // CTLLIST_STYLE_OWNER_CELLS: paint it into the list, now
    u32 row;
    u32 column;
    Rect2f rect;  // in the list
    u32 layers;   // that are asked for, a bit each
};
struct CtlListOwnerMeasure {
    u32 row;
    u32 column;
    Coord2f limit;
    Coord2f size;  // the answer
};

// --- rows

// One a column; none: at the end.
void CtlListInsertRow(FrameId list, const CtlListCell * cells, u32 row = CTLLIST_NONE);
void CtlListDeleteRow(FrameId list, u32 row);  // none: the selected one
void CtlListMoveRow(FrameId list, u32 row, u32 to);
void CtlListClear(FrameId list);       // but for the header
u32 CtlListGetRowCount(FrameId list);  // with the header

// The pointers are good until the cell changes. A row of none is the selected one.
CtlListCell CtlListGetCell(FrameId list, u32 row, u32 column = 0);
// Takes the named fields alone. Images and data must fit where those of the insertion lay.
void CtlListSetCell(FrameId list, u32 row, u32 column, CtlListFields fields, const CtlListCell & cell);
u32 CtlListFindRow(FrameId list, u32 column, CtlListFields fields, const CtlListCell & cell);  // or none
void CtlListInvalidate(FrameId list, u32 row = CTLLIST_NONE, u32 column = CTLLIST_NONE);       // none: all
void CtlListSetImageList(FrameId list, HFrameImageList images);  // keeps a handle of its own

u32 CtlListGetSelection(FrameId list);            // or none
void CtlListSetSelection(FrameId list, u32 row);  // tells nobody
// As a click; none: the selected one.
void CtlListActivate(FrameId list, u32 row, const Coord2f & point = {});
void CtlListRightClick(FrameId list, u32 row, const Coord2f & point = {});
u32 CtlListGetTopRow(FrameId list);
void CtlListScrollTo(FrameId list, u32 row);
CtlListPlace CtlListHitTest(FrameId list, const Coord2f & point);

// --- for skins

constexpr u32 CTLLIST_PART_SELECTION = 1;  // FrameMsgContentRequest::kind

struct CtlListMsgMetrics {
    static constexpr u32 ID = 78;
    FrameProc scrollClass;  // stands on the scroll bar
    FrameInsets borders;
    f32 rowSpacing;
    f32 columnSpacing;
};
void CtlListSetScrollClass(FrameId list, FrameProc proc);

struct CtlListMsgText {  // paint the text of a cell
    static constexpr u32 ID = 89;
    FrameText text;
    bool isDisabled;
    bool isSelected;
};
