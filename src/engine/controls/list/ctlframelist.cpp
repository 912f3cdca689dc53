#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctltextselectable.h"
#include <algorithm>
#include <utility>
#include <vector>

namespace {

struct NewItem {
    u32 styles;
    u32 code;
    FrameProc proc;
    FrameParam param;
    FrameId item;  // the answer
};
struct Neighbour {
    CtlFrameListPlace place;
    u32 siblingCode;
    CtlFrameListItem item;  // the answer
};
struct ItemState {
    u32 code;
    bool isShown;
    Rect2f rect;
};
struct Selection {
    bool isThere;
    u32 code;
};

class CtlFrameList;
using Clear = CtlMsg<CtlFrameList, 70, u32>;
using AddItem = CtlMsg<CtlFrameList, 71, NewItem>;
using RemoveItem = CtlMsg<CtlFrameList, 72, u32>;
using GetItem = CtlMsg<CtlFrameList, 73, Neighbour>;
using GetShownItem = CtlMsg<CtlFrameList, 74, Neighbour>;
using GetItemFrameId = CtlMsg<CtlFrameList, 75, CtlFrameListItem>;
using GetItemRect = CtlMsg<CtlFrameList, 76, ItemState>;
using IsEmpty = CtlMsg<CtlFrameList, 77, bool>;
using IsItemShown = CtlMsg<CtlFrameList, 78, ItemState>;
using MoveItem = CtlMsg<CtlFrameList, 79, Neighbour>;
using Sort = CtlMsg<CtlFrameList, 80, u32>;
using ResortItem = CtlMsg<CtlFrameList, 81, u32>;
using SetLayoutHandler = CtlMsg<CtlFrameList, 82, CtlFrameListLayoutProc>;
using SetMeasureHandler = CtlMsg<CtlFrameList, 83, CtlFrameListMeasureProc>;
using SetSortHandler = CtlMsg<CtlFrameList, 84, CtlFrameListSortProc>;
using ShowItem = CtlMsg<CtlFrameList, 85, ItemState>;

class CtlFrameListSel;
using ClearSelection = CtlMsg<CtlFrameListSel, 86, u32>;
using GetSelection = CtlMsg<CtlFrameListSel, 87, Selection>;
using SetSelection = CtlMsg<CtlFrameListSel, 88, u32>;

class CtlFrameList : public CtlInstance {
public:
    void OnMessage(const FrameMsg & msg);

private:
    void OnControlMessage(const FrameMsg & msg);
    void OnItem(const FrameNotifyMsg & notify);

    FrameId Find(u32 code) const { return FrameGetChild(Id(), code); }
    std::vector<FrameId> Items() const;  // that take part in the layout
    void Lay(const FrameMsgSize & size);
    void Measure(FrameMsgMeasure * measure);
    void Show(u32 code, bool isShown);

    void Add(NewItem * given);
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
    if (IsGone() || FrameTestStyles(Id(), CTLFRAMELIST_STYLE_COUNT_HIDDEN)) return;
    FrameRecalcSize(Id());
    if (!IsGone()) FrameInvalidateLayout(Id());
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

void CtlFrameList::Add(NewItem * given) {
    const FrameId item =
        FrameCreate(Id(), given->styles | FRAME_STYLE_SIZED, given->code, given->proc, given->param);
    given->item = item;
    if (!item || !m_sortHandler) return;
    const FrameId first = FrameGetRelative(Id(), FRAME_FIRST);
    if (first != item && !m_sortHandler(item, first)) return Move(item, CTLFRAMELIST_FIRST);
    Resort(item);
}

// --- messages -----------------------------------------------------------------------------------------

static CtlFrameListItem FindNeighbour(FrameId list, const Neighbour & asked, bool isShown) {
    const bool isForward = asked.place == CTLFRAMELIST_AFTER || asked.place == CTLFRAMELIST_FIRST;
    FrameId item = FRAME_NONE;
    if (asked.place == CTLFRAMELIST_AFTER || asked.place == CTLFRAMELIST_BEFORE) {
        const FrameId sibling = FrameGetChild(list, asked.siblingCode);
        if (!VERIFY(sibling)) return {};
        item = FrameGetRelative(list, isForward ? FRAME_NEXT : FRAME_PREV, sibling);
    } else {
        item = FrameGetRelative(list, isForward ? FRAME_FIRST : FRAME_LAST);
    }
    while (item && isShown && !FrameIsShown(item))
        item = FrameGetRelative(list, isForward ? FRAME_NEXT : FRAME_PREV, item);
    return item ? CtlFrameListItem{item, FrameGetChildId(item)} : CtlFrameListItem{};
}

void CtlFrameList::OnControlMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case Clear::ID: return FrameDestroyChildren(Id());
    case AddItem::ID: return Add(&msg.Data<AddItem>().value);
    case RemoveItem::ID:
        if (const FrameId item = Find(msg.Data<RemoveItem>().value); VERIFY(item)) FrameDestroy(item);
        return;
    case GetItem::ID: {
        Neighbour & asked = msg.Data<GetItem>().value;
        asked.item = FindNeighbour(Id(), asked, false);
        return;
    }
    case GetShownItem::ID: {
        Neighbour & asked = msg.Data<GetShownItem>().value;
        asked.item = FindNeighbour(Id(), asked, true);
        return;
    }
    case GetItemFrameId::ID: {
        CtlFrameListItem & item = msg.Data<GetItemFrameId>().value;
        item.frame = Find(item.code);
        return;
    }
    case GetItemRect::ID: {
        ItemState & state = msg.Data<GetItemRect>().value;
        if (!VERIFY(Find(state.code))) return;
        const FrameGeometry at = FrameGetGeometry(Find(state.code));
        state.rect = MathRectFromPosSize(FrameMapPoint(Id(), at.position, FRAME_ROOT), at.size);
        return;
    }
    case IsEmpty::ID: msg.Data<IsEmpty>().value = !FrameGetRelative(Id(), FRAME_FIRST); return;
    case IsItemShown::ID: {
        ItemState & state = msg.Data<IsItemShown>().value;
        state.isShown = VERIFY(Find(state.code)) && FrameIsShown(Find(state.code));
        return;
    }
    case MoveItem::ID: {
        const Neighbour & asked = msg.Data<MoveItem>().value;
        const bool isBeside = asked.place == CTLFRAMELIST_AFTER || asked.place == CTLFRAMELIST_BEFORE;
        const FrameId sibling = isBeside ? Find(asked.siblingCode) : FRAME_NONE;
        if (VERIFY(Find(asked.item.code)) && VERIFY(sibling || !isBeside))
            Move(Find(asked.item.code), asked.place, sibling);
        return;
    }
    case Sort::ID:
        if (m_sortHandler) SortAll();
        return;
    case ResortItem::ID:
        if (const FrameId item = Find(msg.Data<ResortItem>().value); VERIFY(item) && m_sortHandler)
            Resort(item);
        return;
    case SetLayoutHandler::ID:
        if (CtlChange(&m_layoutHandler, msg.Data<SetLayoutHandler>().value)) FrameInvalidateLayout(Id());
        return;
    case SetMeasureHandler::ID:
        if (CtlChange(&m_measureHandler, msg.Data<SetMeasureHandler>().value)) FrameRecalcSize(Id());
        return;
    case SetSortHandler::ID:
        if (CtlChange(&m_sortHandler, msg.Data<SetSortHandler>().value) && m_sortHandler) SortAll();
        return;
    case ShowItem::ID: return Show(msg.Data<ShowItem>().value.code, msg.Data<ShowItem>().value.isShown);
    }
}

void CtlFrameList::OnItem(const FrameNotifyMsg & notify) {
    if (notify.isOfFrame) return;
    if (const auto * acted = notify.As<ItemActed>())
        Notify(ListActed{notify.childCode, acted->isDouble});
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
    if (msg.id >= FRAME_MSG_EX) OnControlMessage(msg);
}

void CtlFrameListProc(const FrameMsg & msg) { CtlInstanceProc<CtlFrameList>(msg); }

// --- with a selection ---------------------------------------------------------------------------------

namespace {

class CtlFrameListSel : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlFrameListProc; }
    void OnMessage(const FrameMsg & msg);

private:
    void OnChildNotify(const FrameMsg & msg);
    void OnAdded(u32 code);
    void Select(u32 code);
    bool Deselect();  // false: the list is gone
    void Repair();    // the selected item goes

    bool m_hasSelection = false;
    u32 m_selected = 0;
};

}  // namespace

bool CtlFrameListSel::Deselect() {
    if (!std::exchange(m_hasSelection, false)) return true;
    const u32 code = m_selected;
    if (const FrameId item = FrameGetChild(Id(), code); item && !FrameIsDestroying(item))
        FrameSend(item, CtlItemMsgDeselect{});
    return !IsGone() && Notify(ListDeselected{code});
}

void CtlFrameListSel::Select(u32 code) {
    const FrameId item = FrameGetChild(Id(), code);
    if ((m_hasSelection && m_selected == code) || !VERIFY(item) || !VERIFY(FrameIsShown(item))) return;
    if (!Deselect() || m_hasSelection || !FrameIsValid(item)) return;
    m_hasSelection = true;
    m_selected = code;
    FrameSend(item, CtlItemMsgSelect{});
    if (!IsGone()) Notify(ListSelected{code});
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
    if (!IsGone()) FrameCallBaseProc(msg);
}

void CtlFrameListSel::OnAdded(u32 code) {
    if (!FrameTestStyles(Id(), CTLFRAMELIST_STYLE_AUTO_SELECT)) return;
    const FrameId item = FrameGetRelative(Id(), FRAME_FIRST);
    if (item && item == FrameGetRelative(Id(), FRAME_LAST) && FrameIsShown(item)) Select(code);
}

void CtlFrameListSel::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgChildNotify::ID: return OnChildNotify(msg);
    case Clear::ID:
        if (!Deselect()) return;
        break;
    case AddItem::ID:
        FrameCallBaseProc(msg);
        if (!IsGone()) OnAdded(msg.Data<AddItem>().value.code);
        return;
    case ShowItem::ID: {
        const ItemState & state = msg.Data<ShowItem>().value;
        if (m_hasSelection && state.code == m_selected && !state.isShown) Repair();
        if (IsGone()) return;
        break;
    }
    case ClearSelection::ID: Deselect(); return;
    case GetSelection::ID: msg.Data<GetSelection>().value = {m_hasSelection, m_selected}; return;
    case SetSelection::ID: return Select(msg.Data<SetSelection>().value);
    }
    FrameCallBaseProc(msg);
}

void CtlFrameListSelProc(const FrameMsg & msg) { CtlInstanceProc<CtlFrameListSel>(msg); }

// --- for callers --------------------------------------------------------------------------------------

FrameId CtlFrameListAddItem(FrameId list, u32 styles, u32 code, FrameProc proc, FrameParam param) {
    return FrameAsk(list, AddItem{{styles, code, proc, param, FRAME_NONE}}).value.item;
}
void CtlFrameListRemoveItem(FrameId list, u32 code) { FrameSend(list, RemoveItem{code}); }
void CtlFrameListClear(FrameId list) { FrameSend(list, Clear{}); }
void CtlFrameListShowItem(FrameId list, u32 code, bool isShown) {
    FrameSend(list, ShowItem{{code, isShown, {}}});
}

CtlFrameListItem CtlFrameListGetItem(FrameId list, CtlFrameListPlace place, u32 siblingCode) {
    return FrameAsk(list, GetItem{{place, siblingCode, {}}}).value.item;
}
CtlFrameListItem CtlFrameListGetShownItem(FrameId list, CtlFrameListPlace place, u32 siblingCode) {
    return FrameAsk(list, GetShownItem{{place, siblingCode, {}}}).value.item;
}
FrameId CtlFrameListGetItemFrameId(FrameId list, u32 code) {
    return FrameAsk(list, GetItemFrameId{{FRAME_NONE, code}}).value.frame;
}
Rect2f CtlFrameListGetItemRect(FrameId list, u32 code) {
    return FrameAsk(list, GetItemRect{{code, false, {}}}).value.rect;
}
bool CtlFrameListIsItemShown(FrameId list, u32 code) {
    return FrameAsk(list, IsItemShown{{code, false, {}}}).value.isShown;
}
bool CtlFrameListIsEmpty(FrameId list) { return FrameAsk(list, IsEmpty{true}).value; }
void CtlFrameListMoveItem(FrameId list, u32 code, CtlFrameListPlace place, u32 siblingCode) {
    FrameSend(list, MoveItem{{place, siblingCode, {FRAME_NONE, code}}});
}

void CtlFrameListSetSortHandler(FrameId list, CtlFrameListSortProc handler) {
    FrameSend(list, SetSortHandler{handler});
}
void CtlFrameListSort(FrameId list) { FrameSend(list, Sort{}); }
void CtlFrameListResortItem(FrameId list, u32 code) { FrameSend(list, ResortItem{code}); }
void CtlFrameListSetLayoutHandler(FrameId list, CtlFrameListLayoutProc handler) {
    FrameSend(list, SetLayoutHandler{handler});
}
void CtlFrameListSetMeasureHandler(FrameId list, CtlFrameListMeasureProc handler) {
    FrameSend(list, SetMeasureHandler{handler});
}

void CtlFrameListSetSelection(FrameId list, u32 code) { FrameSend(list, SetSelection{code}); }
void CtlFrameListClearSelection(FrameId list) { FrameSend(list, ClearSelection{}); }
bool CtlFrameListGetSelection(FrameId list, u32 * code) {
    const Selection selection = FrameAsk<GetSelection>(list).value;
    if (selection.isThere) *code = selection.code;
    return selection.isThere;
}
