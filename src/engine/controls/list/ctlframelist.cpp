#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctltextselectable.h"
#include <algorithm>
#include <utility>
#include <vector>

namespace {

class CtlFrameList : public CtlInstance {
public:
    void OnMessage(const FrameMsg & msg);

    FrameId Add(u32 styles, u32 code, FrameProc proc, FrameParam param);
    void Remove(u32 code) {
        if (const FrameId item = Find(code); VERIFY(item)) FrameDestroy(item);
    }
    void Clear() { FrameDestroyChildren(Id()); }
    void Show(u32 code, bool isShown);
    FrameId Find(u32 code) const { return FrameGetChild(Id(), code); }
    CtlFrameListItem Neighbour(CtlFrameListPlace place, u32 siblingCode, bool isShown) const;
    bool IsEmpty() const { return !FrameGetRelative(Id(), FRAME_FIRST); }
    void MoveItem(u32 code, CtlFrameListPlace place, u32 siblingCode);
    void SetSortHandler(CtlFrameListSortProc handler) {
        if (CtlSetIfChanged(&m_sortHandler, handler)) Sort();
    }
    void Sort() {
        if (m_sortHandler) SortAll();
    }
    void ResortItem(u32 code) {
        if (const FrameId item = Find(code); VERIFY(item) && m_sortHandler) Resort(item);
    }
    void SetLayoutHandler(CtlFrameListLayoutProc handler) {
        if (CtlSetIfChanged(&m_layoutHandler, handler)) FrameInvalidateLayout(Id());
    }
    void SetMeasureHandler(CtlFrameListMeasureProc handler) {
        if (CtlSetIfChanged(&m_measureHandler, handler)) FrameRecalcSize(Id());
    }

private:
    void OnItem(const FrameNotifyMsg & notify);

    std::vector<FrameId> Items() const;  // that take part in the layout
    void Lay(const FrameMsgSize & size);
    void Measure(FrameMsgMeasure * measure);

    void Move(FrameId item, CtlFrameListPlace place, FrameId sibling = FRAME_NONE);
    void Resort(FrameId item);
    void SortAll();

    CtlFrameListLayoutProc m_layoutHandler = nullptr;
    CtlFrameListMeasureProc m_measureHandler = nullptr;
    CtlFrameListSortProc m_sortHandler = nullptr;
};

}  // namespace

// --- places -------------------------------------------------------------------------------------------

std::vector<FrameId> CtlFrameList::Items() const {
    const bool areAll = FrameTestStyles(Id(), CTLFRAMELIST_STYLE_COUNT_HIDDEN) != 0;
    std::vector<FrameId> items;
    for (const FrameId item : FrameGetChildren(Id()))
        if (areAll || FrameIsShown(item)) items.push_back(item);
    return items;
}

void CtlFrameList::Lay(const FrameMsgSize & size) {
    const std::vector<FrameId> items = Items();
    if (m_layoutHandler) return m_layoutHandler(static_cast<u32>(items.size()), items.data(), size);
    f32 y = size.size.y;
    for (const FrameId item : items) {
        const f32 height = FrameCalcSize(item, {size.size.x, 0}).y;
        y -= height;
        FrameSetRect(item, {0, y}, {size.size.x, height});
    }
}

void CtlFrameList::Measure(FrameMsgMeasure * measure) {
    constexpr f32 ENDLESS = 50000;  // who asks sets no limit
    const std::vector<FrameId> items = Items();
    if (m_measureHandler) return m_measureHandler(static_cast<u32>(items.size()), items.data(), measure);
    Coord2f size = {0, 0};
    for (const FrameId item : items) {
        const Coord2f own = FrameCalcSize(item, {measure->limit.x, 0});
        size = {std::max(size.x, own.x), size.y + own.y};
    }
    const bool isNatural =
        FrameTestStyles(Id(), CTLFRAMELIST_STYLE_NATURAL_WIDTH) || measure->limit.x > ENDLESS;
    measure->size = {isNatural ? size.x : measure->limit.x, size.y};
}

void CtlFrameList::Show(u32 code, bool isShown) {
    const FrameId item = Find(code);
    if (!VERIFY(item) || FrameIsShown(item) == isShown) return;
    FrameShow(item, isShown);
    if (IsDestroyed() || FrameTestStyles(Id(), CTLFRAMELIST_STYLE_COUNT_HIDDEN)) return;
    FrameRecalcSize(Id());
    if (!IsDestroyed()) FrameInvalidateLayout(Id());
}

// --- order --------------------------------------------------------------------------------------------

void CtlFrameList::Move(FrameId item, CtlFrameListPlace place, FrameId sibling) {
    const bool isAfter = place == CTLFRAMELIST_AFTER || place == CTLFRAMELIST_FIRST;  // nobody
    FrameSetSiblingOrder(item, isAfter ? FRAME_ORDER_AFTER : FRAME_ORDER_BEFORE, sibling);
    FrameInvalidateLayout(Id());
}

// Those around it are in order.
void CtlFrameList::Resort(FrameId item) {
    const auto next = [&](FrameId frame, FrameRelative relative) {
        return FrameGetRelative(Id(), relative, frame);
    };
    FrameId place = item;
    for (FrameId behind = next(item, FRAME_NEXT); behind && m_sortHandler(item, behind);
         behind = next(behind, FRAME_NEXT))
        place = behind;
    if (place != item) return Move(item, CTLFRAMELIST_AFTER, place);
    for (FrameId before = next(item, FRAME_PREV); before && m_sortHandler(before, item);
         before = next(before, FRAME_PREV))
        place = before;
    if (place != item) Move(item, CTLFRAMELIST_BEFORE, place);
}

void CtlFrameList::SortAll() {
    std::vector<FrameId> items = FrameGetChildren(Id());
    const std::vector<FrameId> before = items;
    std::ranges::stable_sort(items, [&](FrameId a, FrameId b) { return m_sortHandler(b, a); });
    if (items == before) return;
    for (const FrameId item : items) Move(item, CTLFRAMELIST_LAST);
}

FrameId CtlFrameList::Add(u32 styles, u32 code, FrameProc proc, FrameParam param) {
    const FrameId item = FrameCreate(Id(), styles | FRAME_STYLE_SIZED, code, proc, param);
    if (!item || !m_sortHandler) return item;
    const FrameId first = FrameGetRelative(Id(), FRAME_FIRST);
    if (first != item && !m_sortHandler(item, first))
        Move(item, CTLFRAMELIST_FIRST);
    else
        Resort(item);
    return item;
}

void CtlFrameList::MoveItem(u32 code, CtlFrameListPlace place, u32 siblingCode) {
    const bool isBeside = place == CTLFRAMELIST_AFTER || place == CTLFRAMELIST_BEFORE;
    const FrameId sibling = isBeside ? Find(siblingCode) : FRAME_NONE;
    if (VERIFY(Find(code)) && VERIFY(sibling || !isBeside)) Move(Find(code), place, sibling);
}

CtlFrameListItem CtlFrameList::Neighbour(CtlFrameListPlace place, u32 siblingCode, bool isShown) const {
    const bool isForward = place == CTLFRAMELIST_AFTER || place == CTLFRAMELIST_FIRST;
    FrameId item = FRAME_NONE;
    if (place == CTLFRAMELIST_AFTER || place == CTLFRAMELIST_BEFORE) {
        const FrameId sibling = Find(siblingCode);
        if (!VERIFY(sibling)) return {};
        item = FrameGetRelative(Id(), isForward ? FRAME_NEXT : FRAME_PREV, sibling);
    } else {
        item = FrameGetRelative(Id(), isForward ? FRAME_FIRST : FRAME_LAST);
    }
    while (item && isShown && !FrameIsShown(item))
        item = FrameGetRelative(Id(), isForward ? FRAME_NEXT : FRAME_PREV, item);
    return item ? CtlFrameListItem{item, FrameGetChildId(item)} : CtlFrameListItem{};
}

void CtlFrameList::OnItem(const FrameNotifyMsg & notify) {
    if (notify.isFromSystem) return;
    if (const auto * acted = notify.As<ItemActivated>())
        Notify(ListActivated{notify.childCode, acted->isDouble});
    else if (const auto * row = notify.As<RowNotified>())
        Notify(*row);
    else
        Notify(ItemNotified{notify.childCode, notify});
}

void CtlFrameList::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgChildNotify::ID: return OnItem(msg.Data<FrameMsgChildNotify>().notify);
    case FrameMsgSize::ID: return Lay(msg.Data<FrameMsgSize>());
    case FrameMsgMeasure::ID: return Measure(&msg.Data<FrameMsgMeasure>());
    }
}

void CtlFrameListProc(const FrameMsg & msg) { CtlInstanceProc<CtlFrameList>(msg); }

// --- with a selection ---------------------------------------------------------------------------------

namespace {

class CtlFrameListSel : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlFrameListProc; }
    void OnMessage(const FrameMsg & msg) {
        if (msg.id == FrameMsgChildNotify::ID) return OnChildNotify(msg);
        FrameCallBaseProc(msg);
    }

    // What becomes of the list below.
    void OnAdded(u32 code);
    void OnHiding(u32 code) {
        if (m_hasSelection && code == m_selected) Repair();
    }

    void Select(u32 code);
    bool Deselect();                    // false: the list is gone
    bool Selection(u32 * code) const {  // false: none
        if (m_hasSelection) *code = m_selected;
        return m_hasSelection;
    }

private:
    void OnChildNotify(const FrameMsg & msg);
    void Repair();  // the selected item goes

    bool m_hasSelection = false;
    u32 m_selected = 0;
};

}  // namespace

bool CtlFrameListSel::Deselect() {
    if (!std::exchange(m_hasSelection, false)) return true;
    const u32 code = m_selected;
    if (const FrameId item = FrameGetChild(Id(), code); item && !FrameIsDestroying(item))
        FrameSend(item, CtlItemMsgDeselect{});
    return !IsDestroyed() && Notify(ListDeselected{code});
}

void CtlFrameListSel::Select(u32 code) {
    const FrameId item = FrameGetChild(Id(), code);
    if ((m_hasSelection && m_selected == code) || !VERIFY(item) || !VERIFY(FrameIsShown(item))) return;
    if (!Deselect() || m_hasSelection || !FrameIsValid(item)) return;
    m_hasSelection = true;
    m_selected = code;
    FrameSend(item, CtlItemMsgSelect{});
    if (!IsDestroyed()) Notify(ListSelected{code});
}

void CtlFrameListSel::Repair() {
    const bool keeps = FrameTestStyles(Id(), CTLFRAMELIST_STYLE_KEEP_SELECTION) && !FrameIsDestroying(Id());
    CtlFrameListItem heir;
    if (keeps) heir = CtlFrameListGetShownItem(Id(), CTLFRAMELIST_AFTER, m_selected);
    if (keeps && !heir.frame) heir = CtlFrameListGetShownItem(Id(), CTLFRAMELIST_BEFORE, m_selected);
    if (heir.frame)
        Select(heir.code);
    else
        Deselect();
}

void CtlFrameListSel::OnChildNotify(const FrameMsg & msg) {
    const FrameNotifyMsg & notify = msg.Data<FrameMsgChildNotify>().notify;
    if (notify.Is<ItemSelecting>()) return Select(notify.childCode);
    const bool isLost = notify.Is<ItemDeselecting>();
    if ((isLost || notify.Is<ChildDestroying>()) && m_hasSelection && notify.childCode == m_selected)
        Repair();
    if (isLost) return;
    if (!IsDestroyed()) FrameCallBaseProc(msg);
}

void CtlFrameListSel::OnAdded(u32 code) {
    if (!FrameTestStyles(Id(), CTLFRAMELIST_STYLE_AUTO_SELECT)) return;
    const FrameId item = FrameGetRelative(Id(), FRAME_FIRST);
    if (item && item == FrameGetRelative(Id(), FRAME_LAST) && FrameIsShown(item)) Select(code);
}

void CtlFrameListSelProc(const FrameMsg & msg) { CtlInstanceProc<CtlFrameListSel>(msg); }

// --- for callers --------------------------------------------------------------------------------------

// A list without a selection has nobody who hears of these changes.

FrameId CtlFrameListAddItem(FrameId list, u32 styles, u32 code, FrameProc proc, FrameParam param) {
    const FrameId item = CtlCall(list, &CtlFrameList::Add, styles, code, proc, param);
    if (FrameIsValid(list)) CtlCall(list, &CtlFrameListSel::OnAdded, code);
    return item;
}
void CtlFrameListRemoveItem(FrameId list, u32 code) { CtlCall(list, &CtlFrameList::Remove, code); }
void CtlFrameListClear(FrameId list) {
    CtlCall(list, &CtlFrameListSel::Deselect);
    if (FrameIsValid(list)) CtlCall(list, &CtlFrameList::Clear);
}
void CtlFrameListShowItem(FrameId list, u32 code, bool isShown) {
    if (!isShown) CtlCall(list, &CtlFrameListSel::OnHiding, code);
    if (FrameIsValid(list)) CtlCall(list, &CtlFrameList::Show, code, isShown);
}

CtlFrameListItem CtlFrameListGetItem(FrameId list, CtlFrameListPlace place, u32 siblingCode) {
    return CtlCall(list, &CtlFrameList::Neighbour, place, siblingCode, false);
}
CtlFrameListItem CtlFrameListGetShownItem(FrameId list, CtlFrameListPlace place, u32 siblingCode) {
    return CtlCall(list, &CtlFrameList::Neighbour, place, siblingCode, true);
}
FrameId CtlFrameListGetItemFrameId(FrameId list, u32 code) {
    return CtlCall(list, &CtlFrameList::Find, code);
}
Rect2f CtlFrameListGetItemRect(FrameId list, u32 code) {
    const FrameId item = CtlFrameListGetItemFrameId(list, code);
    if (!VERIFY(item)) return {};
    const FrameGeometry at = FrameGetGeometry(item);
    return MathRectFromPosSize(FrameMapPoint(FrameGetParent(item), at.position, FRAME_ROOT), at.size);
}
bool CtlFrameListIsItemShown(FrameId list, u32 code) {
    const FrameId item = CtlFrameListGetItemFrameId(list, code);
    return VERIFY(item) && FrameIsShown(item);
}
bool CtlFrameListIsEmpty(FrameId list) { return CtlCallOr(true, list, &CtlFrameList::IsEmpty); }
void CtlFrameListMoveItem(FrameId list, u32 code, CtlFrameListPlace place, u32 siblingCode) {
    CtlCall(list, &CtlFrameList::MoveItem, code, place, siblingCode);
}

void CtlFrameListSetSortHandler(FrameId list, CtlFrameListSortProc handler) {
    CtlCall(list, &CtlFrameList::SetSortHandler, handler);
}
void CtlFrameListSort(FrameId list) { CtlCall(list, &CtlFrameList::Sort); }
void CtlFrameListResortItem(FrameId list, u32 code) { CtlCall(list, &CtlFrameList::ResortItem, code); }
void CtlFrameListSetLayoutHandler(FrameId list, CtlFrameListLayoutProc handler) {
    CtlCall(list, &CtlFrameList::SetLayoutHandler, handler);
}
void CtlFrameListSetMeasureHandler(FrameId list, CtlFrameListMeasureProc handler) {
    CtlCall(list, &CtlFrameList::SetMeasureHandler, handler);
}

void CtlFrameListSetSelection(FrameId list, u32 code) { CtlCall(list, &CtlFrameListSel::Select, code); }
void CtlFrameListClearSelection(FrameId list) { CtlCall(list, &CtlFrameListSel::Deselect); }
bool CtlFrameListGetSelection(FrameId list, u32 * code) {
    return CtlCall(list, &CtlFrameListSel::Selection, code);
}
