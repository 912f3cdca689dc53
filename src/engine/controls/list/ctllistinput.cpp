#include "engine/controls/list/ctllistint.h"
#include "engine/frame/input/frunused.h"

// Without a row, searches from the start or the end. Returns CTLLIST_NONE if there is none.
u32 CtlList::FindSelectableRow(u32 row, SearchDirection direction) const {
    if (direction == FORWARD) {
        for (row = row == CTLLIST_NONE ? 0 : row + 1; row < RowCount(); ++row)
            if (IsSelectable(row)) return row;
        return CTLLIST_NONE;
    }
    for (row = std::min(row, RowCount()); row-- > 0;)
        if (IsSelectable(row)) return row;
    return CTLLIST_NONE;
}

bool CtlList::Select(u32 row, CtlNotification notification) {  // returns false if the list has been destroyed
    if (Has(CTLLIST_STYLE_NO_SELECTION) || !VERIFY(row == CTLLIST_NONE || row < RowCount())) return true;
    if (row != CTLLIST_NONE && !IsSelectable(row)) row = CTLLIST_NONE;
    if (CtlSetIfChanged(&m_selection, row)) {
        m_isScrollToSelectionPending = !m_isLayoutValid;
        if (row != CTLLIST_NONE && m_isLayoutValid) ScrollToRow(row);
        Redraw();
    }
    return notification == CTL_SILENT || Notify(ListSelected{m_selection});
}

void CtlList::OnKey(const FrameKey & key) {
    const bool isForward = key.key == OS_KEY_DOWN || key.key == OS_KEY_RIGHT;
    const bool isArrowKey = isForward || key.key == OS_KEY_UP || key.key == OS_KEY_LEFT;
    const u32 row =
        isArrowKey ? FindSelectableRow(m_selection, isForward ? FORWARD : BACKWARD) : CTLLIST_NONE;
    // Select returns false if the list has been destroyed.
    if (Select(row == CTLLIST_NONE ? m_selection : row, CTL_NOTIFY) && !isArrowKey)
        FrameForwardKey(Id(), key);
}

CtlListHit CtlList::HitTestMouse(const FrameMouse & mouse) {
    CtlListHit hit = HitTest(mouse.point);
    hit.buttons = mouse.buttons;
    hit.modifiers = mouse.modifiers;
    return hit;
}

void CtlList::OnPress(const FrameMouse & mouse) {
    const CtlListHit hit = HitTestMouse(mouse);
    if (hit.row == CTLLIST_NONE || m_rows[hit.row].cells[hit.column].state & CTLLIST_STATE_DISABLED) return;
    if (!Select(hit.row, CTL_NOTIFY)) return;  // the list was destroyed
    if (mouse.button == FRAME_BUTTON_LEFT &&
        (mouse.isDoubleClick || mouse.buttons == 1u << FRAME_BUTTON_LEFT))
        Notify(ListPressed{hit, mouse.isDoubleClick});
}

void CtlList::OnRelease(const FrameMouse & mouse) {
    if (!mouse.isInside || m_selection == CTLLIST_NONE) return;
    if (mouse.button == FRAME_BUTTON_LEFT) CtlListActivate(Id(), m_selection, mouse.point);
    if (mouse.button == FRAME_BUTTON_RIGHT) CtlListRightClick(Id(), m_selection, mouse.point);
}

void CtlList::OnHover(const CtlListHit & hit) {
    if (hit.row == m_hoveredCell.row && hit.column == m_hoveredCell.column) return;
    const CtlListHit previous = std::exchange(m_hoveredCell, hit);
    if (previous.row != CTLLIST_NONE && !Notify(ListHovered{previous, false}))
        return;  // the control was destroyed
    if (hit.row != CTLLIST_NONE) Notify(ListHovered{hit, true});
}

void CtlList::OnDrag(CtlListDragStep step, FrameDrag * drag) {
    CtlListHit hit = HitTest(drag->point);
    if (hit.row != CTLLIST_NONE) hit.value = m_rows[hit.row].cells[0].value;
    Notify(CtlListDrag{step, hit, drag});
}
