#include "engine/controls/list/ctllistint.h"
#include "engine/frame/input/frunused.h"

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
    if (CtlSetIfChanged(&m_selection, row)) {
        m_isShowDue = !m_isPlaced;
        if (row != CTLLIST_NONE && m_isPlaced) ShowRow(row);
        Repaint();
    }
    return !notifies || Notify(ListSelected{m_selection});
}

void CtlList::OnKey(const FrameKey & key) {
    const bool isForward = key.key == OS_KEY_DOWN || key.key == OS_KEY_RIGHT;
    const bool isOwn = isForward || key.key == OS_KEY_UP || key.key == OS_KEY_LEFT;
    const u32 row = isOwn ? NextSelectable(m_selection, isForward) : CTLLIST_NONE;
    if (Select(row == CTLLIST_NONE ? m_selection : row, true) && !isOwn) FrameForwardKey(Id(), key);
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
    if (!mouse.isInside || m_selection == CTLLIST_NONE) return;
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
