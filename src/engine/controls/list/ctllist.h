// ctllist.h - a table of texts and small images with selectable rows.
//
//     constexpr f32 WIDTHS[] = {0.7f};                          // for all columns but the last
//     const CtlListCreate TABLE = {2, WIDTHS};
//     FrameId list = FrameCreate(window, CTL_STYLE_TAB_STOP, CHILD_SCORES, CtlListProc, &TABLE);
//     const CtlListCell ROW[] = {{.text = name}, {.text = score}};
//     CtlListInsertRow(list, ROW);
//
// Each row is as high as its highest cell. If the rows do not fit, the list scrolls by whole rows. For other items
// than texts, see ctlframelist.h.
#pragma once
#include "engine/controls/ctldef.h"
#include "engine/controls/ctlnotify.h"

// Row 0 is the header: always visible, and not selectable.
constexpr u32 CTLLIST_STYLE_HEADER = 0x2000;
constexpr u32 CTLLIST_STYLE_SCROLL_LEFT = 0x4000;
constexpr u32 CTLLIST_STYLE_NO_SELECTION = 0x8000;
constexpr u32 CTLLIST_STYLE_ORIGIN_BOTTOM = 0x10000;  // row 0 is at the bottom; not allowed with a header
constexpr u32 CTLLIST_STYLE_OWNER_CELLS = 0x20000;    // the parent draws and measures the cells
constexpr u32 CTLLIST_STYLE_SCROLLBAR_ALWAYS = 0x40000;

constexpr u32 CTLLIST_NONE = ~0u;  // index that means: no row or column

constexpr u32 CTLLIST_STATE_DISABLED = 0x1;  // in the first cell: disables the whole row
constexpr u32 CTLLIST_STATE_SINGLE_LINE = 0x2;

struct CtlListCell {
    const CodedChar * text = nullptr;  // null: a separator line
    u32 state = 0;
    uptr value = 0;  // any value, for the caller
    u32 imageCount = 0;
    const u32 * images = nullptr;  // indexes in the image list; drawn before the text
    u32 dataBytes = 0;
    const void * data = nullptr;  // any data, for the caller
    u32 color = 0;                // ARGB; if color and fontFlags are 0, the skin defines them
    u32 fontFlags = 0;
    const char16_t * shownText = u"";  // only from CtlListGetCell; empty until it is decoded
};
enum CtlListFields : u32 {  // selects the fields of a cell
    CTLLIST_DATA = 0x1,
    CTLLIST_STATE = 0x2,
    CTLLIST_IMAGES = 0x4,
    CTLLIST_VALUE = 0x10,
    CTLLIST_TEXT = 0x20,
    CTLLIST_TEXT_FORMAT = 0x40,
};
FRAME_BITS(CtlListFields)

struct CtlListCreate {
    u32 columnCount = 1;
    const f32 * widths = nullptr;          // fractions of the list's width; the last column gets the rest
    const CtlListCell * header = nullptr;  // for CTLLIST_STYLE_HEADER: one cell per column
};
void CtlListProc(const FrameMsg & msg);  // createParam: a CtlListCreate, or null for one column

// --- notifications

struct CtlListHit {  // a cell, and the mouse position
    u32 column = CTLLIST_NONE;
    u32 row = CTLLIST_NONE;
    Coord2f point = {};      // position in the parent
    uptr value = 0;          // value of the cell
    Coord2f cellPoint = {};  // position in the cell
    Coord2f cellSize = {};
    u32 buttons = 0;  // held buttons; bit n: FrameButton n
    u32 modifiers = 0;
};
struct ListPressed : CtlListHit {  // sent after ListSelected
    bool isDoubleClick;
};
struct ListClicked : CtlListHit {  // sent when the button is released over the list
    FrameButton button;            // left or right
};
struct ListHovered : CtlListHit {  // the pointer entered or left a cell
    bool isHovered;
};
struct ListRowRemoving {  // a row will be removed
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
    CtlListHit hit;
    FrameDrag * drag;  // the parent stores the target's answer in it
};
struct CtlListOwnerDraw {  // CTLLIST_STYLE_OWNER_CELLS: draw the cell into the list
    u32 row;
    u32 column;
    Rect2f rect;  // in list coordinates
    u32 layers;   // requested layers; bit n: FrameLayer n
};
struct CtlListOwnerMeasure {  // CTLLIST_STYLE_OWNER_CELLS: measure the cell
    u32 row;
    u32 column;
    Coord2f limit;
    Coord2f size;  // set by the receiver
};

// --- rows

// cells: one per column. Without a row, inserts at the end.
void CtlListInsertRow(FrameId list, const CtlListCell * cells, u32 row = CTLLIST_NONE);
void CtlListDeleteRow(FrameId list, u32 row);  // CTLLIST_NONE: the selected row
void CtlListMoveRow(FrameId list, u32 row, u32 targetRow);
void CtlListClear(FrameId list);       // keeps the header
u32 CtlListGetRowCount(FrameId list);  // including the header

// The pointers are valid until the cell changes. row = CTLLIST_NONE: the selected row.
CtlListCell CtlListGetCell(FrameId list, u32 row, u32 column = 0);
// Only sets the given fields. There must not be more images or data than when the row was inserted.
void CtlListSetCell(FrameId list, u32 row, u32 column, CtlListFields fields, const CtlListCell & cell);
// Returns CTLLIST_NONE if there is none.
u32 CtlListFindRow(FrameId list, u32 column, CtlListFields fields, const CtlListCell & cell);
void CtlListInvalidate(FrameId list, u32 row = CTLLIST_NONE, u32 column = CTLLIST_NONE);  // CTLLIST_NONE: all
void CtlListSetImageList(FrameId list, HFrameImageList images);  // adds its own reference to the list

u32 CtlListGetSelection(FrameId list);            // returns CTLLIST_NONE if there is none
void CtlListSetSelection(FrameId list, u32 row);  // sends no notification
// Sends ListClicked. row = CTLLIST_NONE: the selected row.
void CtlListActivate(FrameId list, u32 row, const Coord2f & point = {});
void CtlListRightClick(FrameId list, u32 row, const Coord2f & point = {});
u32 CtlListGetTopRow(FrameId list);
void CtlListScrollTo(FrameId list, u32 row);
CtlListHit CtlListHitTest(FrameId list, const Coord2f & point);

// --- for skins

constexpr u32 CTLLIST_PART_SELECTION = 1;  // FrameMsgContentRequest::kind

struct CtlListMsgMetrics {
    static constexpr u32 ID = 78;
    FrameProc scrollClass;  // class on top of the scroll bar
    FrameInsets borders;
    f32 rowSpacing;
    f32 columnSpacing;
};
void CtlListSetScrollClass(FrameId list, FrameProc proc);

struct CtlListMsgText {  // draws the text of a cell
    static constexpr u32 ID = 89;
    FrameText text;
    bool isDisabled;
    bool isSelected;
};
