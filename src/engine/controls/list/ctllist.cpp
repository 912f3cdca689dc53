#include "engine/controls/ctlscroll.h"
#include "engine/controls/list/ctllistint.h"

void CtlList::NotifyClick(u32 row, const Coord2f & point, FrameButton button) {
    CtlListHit hit;
    hit.row = row == CTLLIST_NONE ? m_selection : row;  // by default, the selected row
    hit.point = FrameMapPoint(Id(), point, FrameGetParent(Id()));
    if (hit.row < RowCount()) Notify(ListClicked{hit, button});
}

void CtlList::SetImages(HFrameImageList images) {
    m_imageList = images ? HandleDuplicate(images) : nullptr;
    Redraw();
}

void CtlList::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param.As<CtlListCreate>()); break;
    case FrameMsgCreated::ID:
        if (const FrameProc skin = QueryMetrics().scrollClass) FrameSubclass(ScrollBar(), skin);
        break;
    case FrameMsgDraw::ID: Draw(msg.Data<FrameMsgDraw>()); break;
    case FrameMsgKeyDown::ID: OnKey(msg.Data<FrameMsgKeyDown>().key); break;
    case FrameMsgMouseDown::ID: OnPress(msg.Data<FrameMsgMouseDown>()); break;
    case FrameMsgMouseUp::ID: OnRelease(msg.Data<FrameMsgMouseUp>()); break;
    case FrameMsgMouseMove::ID:
        if (!msg.Data<FrameMsgMouseMove>().buttons) OnHover(HitTestMouse(msg.Data<FrameMsgMouseMove>()));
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
        for (u32 row = RowCount(); row--;) Notify(ListRowRemoving{row});
        break;
    case FrameMsgChildNotify::ID: OnScrollNotify(msg.Data<FrameMsgChildNotify>().notify); break;
    case FrameMsgSize::ID: LayOut(msg.Data<FrameMsgSize>().size); break;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        break;
    case FrameMsgTextStyle::ID: InvalidateCells(CTLLIST_NONE, CTLLIST_NONE); break;
    case FrameMsgDecodedText::ID: OnDecodedText(msg.Data<FrameMsgDecodedText>()); break;
    case FrameMsgLanguage::ID:
        for (Row & row : m_rows)
            for (Cell & cell : row.cells) cell.caption.OnLanguage(Id(), msg.Data<FrameMsgLanguage>());
        break;
    case CtlListMsgMetrics::ID: return;  // the default values apply, which are 0
    case CtlListMsgText::ID: return DrawText(msg.Data<CtlListMsgText>());
    }
    FrameCallBaseProc(msg);
}

void CtlListProc(const FrameMsg & msg) { CtlInstanceProc<CtlList>(msg); }

void CtlListInsertRow(FrameId list, const CtlListCell * cells, u32 row) {
    CtlCall(list, &CtlList::InsertRow, cells, row);
}
void CtlListDeleteRow(FrameId list, u32 row) { CtlCall(list, &CtlList::DeleteRow, row); }
void CtlListMoveRow(FrameId list, u32 row, u32 targetRow) {
    CtlCall(list, &CtlList::MoveRow, row, targetRow);
}
void CtlListClear(FrameId list) { CtlCall(list, &CtlList::ClearRows); }
u32 CtlListGetRowCount(FrameId list) { return CtlCall(list, &CtlList::RowCount); }

CtlListCell CtlListGetCell(FrameId list, u32 row, u32 column) {
    return CtlCall(list, &CtlList::ToListCell, row, column);
}
void CtlListSetCell(FrameId list, u32 row, u32 column, CtlListFields fields, const CtlListCell & cell) {
    CtlCall(list, &CtlList::SetCell, row, column, fields, cell);
}
u32 CtlListFindRow(FrameId list, u32 column, CtlListFields fields, const CtlListCell & cell) {
    return CtlCallOr(CTLLIST_NONE, list, &CtlList::FindRow, column, fields, cell);
}
void CtlListInvalidate(FrameId list, u32 row, u32 column) {
    CtlCall(list, &CtlList::InvalidateCells, row, column);
}
void CtlListSetImageList(FrameId list, HFrameImageList images) { CtlCall(list, &CtlList::SetImages, images); }

u32 CtlListGetSelection(FrameId list) { return CtlCallOr(CTLLIST_NONE, list, &CtlList::Selection); }
void CtlListSetSelection(FrameId list, u32 row) { CtlCall(list, &CtlList::Select, row, CTL_SILENT); }
void CtlListActivate(FrameId list, u32 row, const Coord2f & point) {
    CtlCall(list, &CtlList::NotifyClick, row, point, FRAME_BUTTON_LEFT);
}
void CtlListRightClick(FrameId list, u32 row, const Coord2f & point) {
    CtlCall(list, &CtlList::NotifyClick, row, point, FRAME_BUTTON_RIGHT);
}
u32 CtlListGetTopRow(FrameId list) { return CtlCall(list, &CtlList::TopRow); }
void CtlListScrollTo(FrameId list, u32 row) { CtlCall(list, &CtlList::ScrollTo, row); }
CtlListHit CtlListHitTest(FrameId list, const Coord2f & point) {
    return CtlCall(list, &CtlList::HitTest, point);
}
void CtlListSetScrollClass(FrameId list, FrameProc proc) { CtlCall(list, &CtlList::SetScrollClass, proc); }
