/*
 * Keeps a list whose items are its child frames, found by code, and stacks, measures, sorts, shows
 * and hides them. The order and the membership live in the frame tree, not in a container here. A
 * second class adds a single selection on top: it names the plain list as its base procedure, gets
 * child notifications first and passes on those it does not consume. The functions at the end
 * reach either class through the list's frame id. Handlers of a message or notification may
 * destroy the list, which is why validity is tested between steps.
 */
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctltextselectable.h"
#include <algorithm>
#include <utility>
#include <vector>

namespace {

// The list without a selection. Each operation reads the children from the frame tree anew, so
// frames created or destroyed elsewhere under this parent need no bookkeeping here.
class CtlFrameList : public CtlInstance {
public:
    void OnMessage(const FrameMsg & msg);

    FrameId AddItem(u32 styles, u32 code, FrameProc proc, FrameParam param);
    // Destroying the frame is enough to move the selection too: CtlFrameListSel reacts to the
    // ChildDestroying notification.
    void Remove(u32 code) {
        if (const FrameId item = FindItemFrame(code); VERIFY(item)) FrameDestroy(item);
    }
    void Clear() { FrameDestroyChildren(Id()); }
    void ShowItem(u32 code, bool isShown);
    FrameId FindItemFrame(u32 code) const { return FrameGetChild(Id(), code); }
    CtlFrameListItem FindItem(CtlFrameListPosition position, u32 siblingCode, bool skipsHidden) const;
    bool IsEmpty() const { return !FrameGetRelative(Id(), FRAME_FIRST); }
    void MoveItem(u32 code, CtlFrameListPosition position, u32 siblingCode);
    // A new handler sorts the present items at once. With null they stay where they are, and later
    // items are no longer sorted in.
    void SetSortHandler(CtlFrameListSortProc handler) {
        if (CtlSetIfChanged(&m_belongsAfter, handler)) Sort();
    }
    void Sort() {
        if (m_belongsAfter) SortItems();
    }
    void ResortItem(u32 code) {
        if (const FrameId item = FindItemFrame(code); VERIFY(item) && m_belongsAfter) ResortItemFrame(item);
    }
    void SetLayoutHandler(CtlFrameListLayoutProc handler) {
        if (CtlSetIfChanged(&m_layoutHandler, handler)) FrameInvalidateLayout(Id());
    }
    void SetMeasureHandler(CtlFrameListMeasureProc handler) {
        if (CtlSetIfChanged(&m_measureHandler, handler)) FrameRecalcSize(Id());
    }

private:
    void OnItemNotify(const FrameNotifyMsg & notify);

    std::vector<FrameId> GetLaidOutItems() const;  // without hidden ones, unless they keep their space
    void LayOut(const FrameMsgSize & size);
    void Measure(FrameMsgMeasure * measure);

    void MoveItemFrame(FrameId item, CtlFrameListPosition position, FrameId sibling = FRAME_NONE);
    void ResortItemFrame(FrameId item);
    void SortItems();

    // Null selects the built-in vertical stack. LayOut and Measure hand the same set of items to
    // these two, so a custom layout usually needs a measure handler that agrees with it.
    CtlFrameListLayoutProc m_layoutHandler = nullptr;
    CtlFrameListMeasureProc m_measureHandler = nullptr;
    // Must be a strict order, returning false for two equal items: std::stable_sort requires it,
    // and the walks in ResortItemFrame stop at a tie. Null leaves the items unsorted.
    CtlFrameListSortProc m_belongsAfter = nullptr;
};

}  // namespace

// --- layout -------------------------------------------------------------------------------------------

std::vector<FrameId> CtlFrameList::GetLaidOutItems() const {
    const bool includesHidden = FrameTestStyles(Id(), CTLFRAMELIST_STYLE_COUNT_HIDDEN) != 0;
    std::vector<FrameId> items;
    for (const FrameId item : FrameGetChildren(Id()))
        if (includesHidden || FrameIsShown(item)) items.push_back(item);
    return items;
}

void CtlFrameList::LayOut(const FrameMsgSize & msg) {
    const std::vector<FrameId> items = GetLaidOutItems();
    if (m_layoutHandler) return m_layoutHandler(static_cast<u32>(items.size()), items.data(), msg);
    // y grows upwards, so the stack starts at the top edge and each height is subtracted before
    // the item is placed. In a list 100 high, items of 20 and 30 get y = 80 and y = 50.
    f32 y = msg.size.y;
    for (const FrameId item : items) {
        const f32 height = FrameCalcSize(item, {.x = msg.size.x}).y;
        y -= height;
        FrameSetRect(item, {0, y}, {msg.size.x, height});
    }
}

// The width is that of the widest item and the height is the sum. Each item is measured against
// the list's width limit because its height may depend on it.
void CtlFrameList::Measure(FrameMsgMeasure * measure) {
    constexpr f32 UNLIMITED = 50000;  // larger limits mean that there is none
    const std::vector<FrameId> items = GetLaidOutItems();
    if (m_measureHandler) return m_measureHandler(static_cast<u32>(items.size()), items.data(), measure);
    Coord2f size = {0, 0};
    for (const FrameId item : items) {
        const Coord2f itemSize = FrameCalcSize(item, {.x = measure->limit.x});
        size = {std::max(size.x, itemSize.x), size.y + itemSize.y};
    }
    // With a finite limit and no natural-width style the list takes the whole width offered.
    // Without a real limit that would be a huge number, so the widest item decides instead.
    const bool hasNaturalWidth =
        FrameTestStyles(Id(), CTLFRAMELIST_STYLE_NATURAL_WIDTH) || measure->limit.x > UNLIMITED;
    measure->size = {hasNaturalWidth ? size.x : measure->limit.x, size.y};
}

void CtlFrameList::ShowItem(u32 code, bool isShown) {
    const FrameId item = FindItemFrame(code);
    if (!VERIFY(item) || FrameIsShown(item) == isShown) return;
    FrameShow(item, isShown);
    // An item that keeps its space while hidden changes neither the size nor the positions, so the
    // work below is skipped. Both here and after the size update the list may already be gone.
    if (IsDestroyed() || FrameTestStyles(Id(), CTLFRAMELIST_STYLE_COUNT_HIDDEN)) return;
    FrameRecalcSize(Id());
    if (!IsDestroyed()) FrameInvalidateLayout(Id());
}

// --- order --------------------------------------------------------------------------------------------

void CtlFrameList::MoveItemFrame(FrameId item, CtlFrameListPosition position, FrameId sibling) {
    // Without a sibling, AFTER means first.
    const bool isOrderAfter = position == CTLFRAMELIST_AFTER || position == CTLFRAMELIST_FIRST;
    FrameSetSiblingOrder(item, isOrderAfter ? FRAME_ORDER_AFTER : FRAME_ORDER_BEFORE, sibling);
    FrameInvalidateLayout(Id());
}

// Moves one item to its sorted position. The others must already be sorted.
void CtlFrameList::ResortItemFrame(FrameId item) {
    // Both walks only look for the farthest neighbour to pass, and the item moves once at the end.
    // With 4 in front of 1, 3, 5, the first walk passes 1 and 3, stops at 5, and puts 4 after 3.
    const auto getSibling = [&](FrameId frame, FrameRelative relative) {
        return FrameGetRelative(Id(), relative, frame);
    };
    FrameId newSibling = item;
    for (FrameId nextItem = getSibling(item, FRAME_NEXT); nextItem && m_belongsAfter(item, nextItem);
         nextItem = getSibling(nextItem, FRAME_NEXT))
        newSibling = nextItem;
    if (newSibling != item) return MoveItemFrame(item, CTLFRAMELIST_AFTER, newSibling);
    // Reached only if the item need not move forward. Equal items end either walk, so an item
    // already beside its equals stays there.
    for (FrameId previousItem = getSibling(item, FRAME_PREV);
         previousItem && m_belongsAfter(previousItem, item);
         previousItem = getSibling(previousItem, FRAME_PREV))
        newSibling = previousItem;
    if (newSibling != item) MoveItemFrame(item, CTLFRAMELIST_BEFORE, newSibling);
}

// Requires a sort handler; Sort checks for it.
void CtlFrameList::SortItems() {
    std::vector<FrameId> items = FrameGetChildren(Id());
    const std::vector<FrameId> oldItems = items;
    // The handler tells what belongs after, while the sort asks what comes before, hence the
    // swapped arguments. Stability keeps equal items in their present order.
    std::ranges::stable_sort(items, [&](FrameId a, FrameId b) { return m_belongsAfter(b, a); });
    if (items == oldItems) return;
    // Sending each item to the end in sorted order leaves the whole list sorted: after the last
    // move, the first item sent stands first. The comparison above spares an ordered list these
    // moves and a new layout.
    for (const FrameId item : items) MoveItemFrame(item, CTLFRAMELIST_LAST);
}

FrameId CtlFrameList::AddItem(u32 styles, u32 code, FrameProc proc, FrameParam param) {
    const FrameId item = FrameCreate(Id(), styles | FRAME_STYLE_SIZED, code, proc, param);
    if (!item || !m_belongsAfter) return item;
    const FrameId first = FrameGetRelative(Id(), FRAME_FIRST);
    // An item that does not belong after the first one goes straight to the front, without a walk
    // over the list. This includes a tie with the first item.
    if (first != item && !m_belongsAfter(item, first))
        MoveItemFrame(item, CTLFRAMELIST_FIRST);
    else
        ResortItemFrame(item);
    return item;
}

void CtlFrameList::MoveItem(u32 code, CtlFrameListPosition position, u32 siblingCode) {
    const bool isBeside = position == CTLFRAMELIST_AFTER || position == CTLFRAMELIST_BEFORE;
    const FrameId sibling = isBeside ? FindItemFrame(siblingCode) : FRAME_NONE;
    // The sibling code counts only for AFTER and BEFORE. A missing sibling must be refused there,
    // because MoveItemFrame would take FRAME_NONE to mean the first or last place.
    if (VERIFY(FindItemFrame(code)) && VERIFY(sibling || !isBeside))
        MoveItemFrame(FindItemFrame(code), position, sibling);
}

// AFTER and FIRST search forwards, BEFORE and LAST backwards. With items 1, 2 and 3, where 2 is
// hidden, AFTER 1 yields 3 if hidden ones are skipped and 2 otherwise. The sibling itself may be
// hidden. Past either end the result is an empty item.
CtlFrameListItem CtlFrameList::FindItem(CtlFrameListPosition position, u32 siblingCode,
                                        bool skipsHidden) const {
    const bool isForward = position == CTLFRAMELIST_AFTER || position == CTLFRAMELIST_FIRST;
    FrameId item = FRAME_NONE;
    if (position == CTLFRAMELIST_AFTER || position == CTLFRAMELIST_BEFORE) {
        const FrameId sibling = FindItemFrame(siblingCode);
        if (!VERIFY(sibling)) return {};
        item = FrameGetRelative(Id(), isForward ? FRAME_NEXT : FRAME_PREV, sibling);
    } else {
        item = FrameGetRelative(Id(), isForward ? FRAME_FIRST : FRAME_LAST);
    }
    while (item && skipsHidden && !FrameIsShown(item))
        item = FrameGetRelative(Id(), isForward ? FRAME_NEXT : FRAME_PREV, item);
    return item ? CtlFrameListItem{item, FrameGetChildId(item)} : CtlFrameListItem{};
}

// Translates what items report into notifications of the list. Activation becomes ListActivated
// with the item's code, RowNotified goes up unchanged, and the rest is wrapped in ItemNotified so
// that the receiver learns which item sent it.
void CtlFrameList::OnItemNotify(const FrameNotifyMsg & notify) {
    if (notify.isFromSystem) return;
    if (const auto * activated = notify.As<ItemActivated>())
        Notify(ListActivated{notify.childCode, activated->isDoubleClick});
    else if (const auto * row = notify.As<RowNotified>())
        Notify(*row);
    else
        Notify(ItemNotified{notify.childCode, notify});
}

void CtlFrameList::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgChildNotify::ID: return OnItemNotify(msg.Data<FrameMsgChildNotify>().notify);
    case FrameMsgSize::ID: return LayOut(msg.Data<FrameMsgSize>());
    case FrameMsgMeasure::ID: return Measure(&msg.Data<FrameMsgMeasure>());
    }
}

void CtlFrameListProc(const FrameMsg & msg) { CtlInstanceProc<CtlFrameList>(msg); }

// --- selection ----------------------------------------------------------------------------------------

namespace {

// Shares the frame with CtlFrameList, its base. Messages other than child notifications go
// straight to the base.
class CtlFrameListSel : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlFrameListProc; }
    void OnMessage(const FrameMsg & msg) {
        if (msg.id == FrameMsgChildNotify::ID) return OnChildNotify(msg);
        FrameCallBaseProc(msg);
    }

    // Called when the list adds or hides an item.
    void SelectIfOnlyItem(u32 code);
    void OnHiding(u32 code) {
        if (m_hasSelection && code == m_selectedCode) ReplaceSelection();
    }

    void Select(u32 code);
    bool Deselect();                       // returns false if the list has been destroyed
    bool GetSelection(u32 * code) const {  // returns false if there is none
        if (m_hasSelection) *code = m_selectedCode;
        return m_hasSelection;
    }

private:
    void OnChildNotify(const FrameMsg & msg);
    void ReplaceSelection();  // the selected item is removed, hidden or disabled

    // A separate flag, since every u32, 0 included, can be an item's code. After a deselection
    // m_selectedCode keeps its old value and means nothing.
    bool m_hasSelection = false;
    u32 m_selectedCode = 0;
};

}  // namespace

bool CtlFrameListSel::Deselect() {
    // The flag is cleared before anything is sent, so a handler that asks sees no selection, and
    // one that deselects again causes no second notification.
    if (!std::exchange(m_hasSelection, false)) return true;
    // Copied because a handler of the message below may select another item and overwrite the
    // member.
    const u32 code = m_selectedCode;
    if (const FrameId item = FrameGetChild(Id(), code); item && !FrameIsDestroying(item))
        FrameSend(item, CtlItemMsgDeselect{});
    return !IsDestroyed() && Notify(ListDeselected{code});
}

// Going from 3 to 7 sends CtlItemMsgDeselect to item 3, then ListDeselected{3}, CtlItemMsgSelect
// to item 7 and ListSelected{7}. Selecting the selected item again sends nothing.
void CtlFrameListSel::Select(u32 code) {
    const FrameId item = FrameGetChild(Id(), code);
    if ((m_hasSelection && m_selectedCode == code) || !VERIFY(item) || !VERIFY(FrameIsShown(item))) return;
    // Handlers run during Deselect: they may have destroyed the list or the item, or made a
    // selection of their own, which then wins over this one.
    if (!Deselect() || m_hasSelection || !FrameIsValid(item)) return;
    m_hasSelection = true;
    m_selectedCode = code;
    FrameSend(item, CtlItemMsgSelect{});
    if (!IsDestroyed()) Notify(ListSelected{code});
}

// With the keep style the next shown item takes over, or else the previous one: of 1, 2, 3, losing
// 2 selects 3, and losing 3 selects 2. The search starts from the outgoing item, which must
// therefore still be a child. A list being destroyed only deselects, instead of passing the
// selection along its dying items.
void CtlFrameListSel::ReplaceSelection() {
    const bool keepsSelection =
        FrameTestStyles(Id(), CTLFRAMELIST_STYLE_KEEP_SELECTION) && !FrameIsDestroying(Id());
    CtlFrameListItem successor;
    if (keepsSelection) successor = CtlFrameListGetShownItem(Id(), CTLFRAMELIST_AFTER, m_selectedCode);
    if (keepsSelection && !successor.frame)
        successor = CtlFrameListGetShownItem(Id(), CTLFRAMELIST_BEFORE, m_selectedCode);
    if (successor.frame)
        Select(successor.code);
    else
        Deselect();
}

// ItemSelecting and ItemDeselecting are requests to this class and end here. ChildDestroying first
// moves the selection off the item and then continues to the base, if the list still exists.
void CtlFrameListSel::OnChildNotify(const FrameMsg & msg) {
    const FrameNotifyMsg & notify = msg.Data<FrameMsgChildNotify>().notify;
    if (notify.Is<ItemSelecting>()) return Select(notify.childCode);
    const bool isDeselected = notify.Is<ItemDeselecting>();
    if ((isDeselected || notify.Is<ChildDestroying>()) && m_hasSelection &&
        notify.childCode == m_selectedCode)
        ReplaceSelection();
    if (isDeselected) return;
    if (!IsDestroyed()) FrameCallBaseProc(msg);
}

void CtlFrameListSel::SelectIfOnlyItem(u32 code) {
    if (!FrameTestStyles(Id(), CTLFRAMELIST_STYLE_AUTO_SELECT)) return;
    const FrameId item = FrameGetRelative(Id(), FRAME_FIRST);
    // First and last being the same frame means exactly one child. Hidden children count, so one
    // shown item beside a hidden one is not selected automatically.
    if (item && item == FrameGetRelative(Id(), FRAME_LAST) && FrameIsShown(item)) Select(code);
}

void CtlFrameListSelProc(const FrameMsg & msg) { CtlInstanceProc<CtlFrameListSel>(msg); }

// --- interface ----------------------------------------------------------------------------------------

// Calls of CtlFrameListSel do nothing in a list without a selection.

FrameId CtlFrameListAddItem(FrameId list, u32 styles, u32 code, FrameProc proc, FrameParam param) {
    const FrameId item = CtlCall(list, &CtlFrameList::AddItem, styles, code, proc, param);
    if (FrameIsValid(list)) CtlCall(list, &CtlFrameListSel::SelectIfOnlyItem, code);
    return item;
}
void CtlFrameListRemoveItem(FrameId list, u32 code) { CtlCall(list, &CtlFrameList::Remove, code); }
void CtlFrameListClear(FrameId list) {
    // Deselecting first matters with the keep style: otherwise the destruction of the selected
    // item would select a neighbour that is about to go as well.
    CtlCall(list, &CtlFrameListSel::Deselect);
    if (FrameIsValid(list)) CtlCall(list, &CtlFrameList::Clear);
}
void CtlFrameListShowItem(FrameId list, u32 code, bool isShown) {
    // The selection leaves the item while it is still shown. Its handlers may destroy the list,
    // hence the check before hiding.
    if (!isShown) CtlCall(list, &CtlFrameListSel::OnHiding, code);
    if (FrameIsValid(list)) CtlCall(list, &CtlFrameList::ShowItem, code, isShown);
}

CtlFrameListItem CtlFrameListGetItem(FrameId list, CtlFrameListPosition position, u32 siblingCode) {
    return CtlCall(list, &CtlFrameList::FindItem, position, siblingCode, false);
}
CtlFrameListItem CtlFrameListGetShownItem(FrameId list, CtlFrameListPosition position, u32 siblingCode) {
    return CtlCall(list, &CtlFrameList::FindItem, position, siblingCode, true);
}
FrameId CtlFrameListGetItemFrameId(FrameId list, u32 code) {
    return CtlCall(list, &CtlFrameList::FindItemFrame, code);
}
// The item's position is relative to its parent; the result is in the coordinates of FRAME_ROOT.
// An unknown code gives an empty rectangle.
Rect2f CtlFrameListGetItemRect(FrameId list, u32 code) {
    const FrameId item = CtlFrameListGetItemFrameId(list, code);
    if (!VERIFY(item)) return {};
    const FrameGeometry geometry = FrameGetGeometry(item);
    return MathRectFromPosSize(FrameMapPoint(FrameGetParent(item), geometry.position, FRAME_ROOT),
                               geometry.size);
}
bool CtlFrameListIsItemShown(FrameId list, u32 code) {
    const FrameId item = CtlFrameListGetItemFrameId(list, code);
    return VERIFY(item) && FrameIsShown(item);
}
bool CtlFrameListIsEmpty(FrameId list) { return CtlCallOr(true, list, &CtlFrameList::IsEmpty); }
void CtlFrameListMoveItem(FrameId list, u32 code, CtlFrameListPosition position, u32 siblingCode) {
    CtlCall(list, &CtlFrameList::MoveItem, code, position, siblingCode);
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
// Writes the code only if there is a selection, so test the result before reading it.
bool CtlFrameListGetSelection(FrameId list, u32 * code) {
    return CtlCall(list, &CtlFrameListSel::GetSelection, code);
}
