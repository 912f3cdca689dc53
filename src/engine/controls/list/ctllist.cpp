#include "engine/controls/ctlscroll.h"
#include "engine/controls/list/ctllistint.h"

namespace {

struct Click {
    u32 row;
    Coord2f point;
};
using InsertRow = CtlMsg<CtlList, 70, CtlList::NewRow>;
using Clear = CtlMsg<CtlList, 71, u32>;
using DeleteRow = CtlMsg<CtlList, 72, u32>;
using Invalidate = CtlMsg<CtlList, 73, CtlList::CellRef>;
using FindRow = CtlMsg<CtlList, 74, CtlList::CellRef>;
using HitTest = CtlMsg<CtlList, 75, CtlListPlace>;
using GetCell = CtlMsg<CtlList, 76, CtlList::CellRef>;
using GetRowCount = CtlMsg<CtlList, 77, u32>;
using GetTopRow = CtlMsg<CtlList, 79, u32>;
using GetSelection = CtlMsg<CtlList, 80, u32>;
using Activate = CtlMsg<CtlList, 81, Click>;
using MoveRow = CtlMsg<CtlList, 82, CtlList::RowMove>;
using RightClick = CtlMsg<CtlList, 83, Click>;
using SetImageList = CtlMsg<CtlList, 84, HFrameImageList>;
using SetCell = CtlMsg<CtlList, 85, CtlList::CellRef>;
using ScrollTo = CtlMsg<CtlList, 86, u32>;
using SetScrollClass = CtlMsg<CtlList, 87, FrameProc>;
using SetSelection = CtlMsg<CtlList, 88, u32>;

}  // namespace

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
        CtlList::CellRef & asked = msg.Data<GetCell>().value;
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
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param.As<CtlListCreate>()); break;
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
