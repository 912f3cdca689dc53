/*
 * Implements a drop-down list: a box that draws the selected item, and a child list that exists
 * only while it is open. The items are kept in m_items and copied to the popup in the same order,
 * so a popup row is also an item index. The selection is stored as an item's id and therefore
 * survives sorting. Choices by mouse, keys and typing all end in SelectItem, which updates box and
 * popup and then notifies the parent. Handlers of such notifications may destroy the control,
 * which is why methods test IsDestroyed() after calls that can trigger them. The functions at the
 * end forward to the object.
 */
#include "engine/controls/list/ctldroplist.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlcaption.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctlpopup.h"
#include "engine/controls/list/ctllist.h"
#include "engine/frame/input/frunused.h"
#include <algorithm>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr u32 CHILD_POPUP = 0;
// The open list has priority for these keys. Otherwise, Enter would press the default button of the dialog.
constexpr u32 POPUP_KEYS[] = {OS_KEY_ENTER, OS_KEY_PAD_ENTER, OS_KEY_DOWN,
                              OS_KEY_UP,    OS_KEY_LEFT,      OS_KEY_RIGHT};
// Ids start at 1 (see AddItem), so this value matches no item.
constexpr u32 NO_ITEM = 0;

// Used by the class and by CtlDropListIsOpen. A popup counts as closed as soon as its destruction
// begins, so nothing is filled into or selected in a dying frame.
FrameId FindPopup(FrameId list) {  // returns none if it is being destroyed
    const FrameId popup = FrameGetChild(list, CHILD_POPUP);
    return popup && !FrameIsDestroying(popup) ? popup : FRAME_NONE;
}
constexpr u32 TYPED_TIMER = 0;

// Ids count upwards and Clear does not restart them, so a new item does not inherit the id and
// caption slot of a removed one.
struct Item {
    u32 id;  // also the slot of its caption
    uptr data;
    bool isDisabled;
    CtlCaption caption;
};

class CtlDropList : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);

    u32 Count() const { return static_cast<u32>(m_items.size()); }
    void AddItem(const CodedChar * text, uptr data = 0, bool isDisabled = false);
    void Clear();
    const char16_t * ItemText(u32 index) const {
        return VERIFY(index < Count()) ? m_items[index].caption.Text() : u"";
    }
    uptr ItemData(u32 index) const { return VERIFY(index < Count()) ? m_items[index].data : 0; }
    // Also accepts CTLDROPLIST_LAST. In an empty list that becomes 0 - 1, which wraps to the
    // largest u32 and fails the check.
    void SetItemData(u32 index, uptr data) {
        if (VERIFY(ResolveIndex(index) < Count())) m_items[ResolveIndex(index)].data = data;
    }
    u32 SelectedIndex() const;  // returns CTLDROPLIST_NONE if there is none
    // Does not notify, because the caller already knows the selection. An empty list ignores the
    // call without a failed check. Unlike the input methods, it can also select a disabled item.
    void SetSelection(u32 index) {
        if (Count() && VERIFY(ResolveIndex(index) < Count())) SelectItem(ResolveIndex(index), CTL_SILENT);
    }
    void SetSortHandler(CtlDropListSortProc handler);
    // The height is only used by LayOutPopup, so a closed list needs no layout; the value applies
    // when it opens.
    void SetMaxHeight(f32 height) {
        m_maxHeight = height;
        if (Popup()) FrameInvalidateLayout(Id());
    }
    void OpenAndFocus();
    void ClosePopup();
    bool OnKey(const FrameKey & key);  // returns false for unused keys

private:
    void OnCreate(const CodedChar * texts);
    void OnDecodedText(const FrameMsgDecodedText & msg);
    void OnLanguage(const FrameMsgLanguage & msg);

    // --- items
    u32 ResolveIndex(u32 index) const { return index == CTLDROPLIST_LAST ? Count() - 1 : index; }
    void RefreshItems();  // call it after any change of m_items
    void Sort();
    void SelectItem(u32 index, CtlNotification notification);
    // Includes the range check, so callers may pass a row as it comes from the popup.
    bool IsSelectable(u32 index) const { return index < Count() && !m_items[index].isDisabled; }

    // --- the popup
    FrameId Popup() const { return FindPopup(Id()); }
    void OpenPopup();
    void FillPopup();
    void LayOutPopup(const Rect2f & box);
    void SelectAndClose(u32 row);
    void MoveSelection(u32 row);

    // --- input
    void SelectByTyping(char16_t letter);
    void OnMouse(const FrameMsg & msg);
    void OnChildNotify(const FrameNotifyMsg & notify);

    bool OnContentRequest(const FrameMsgContentRequest & request);
    void Draw(const FrameMsgDraw & draw);
    Coord2f Measure(const Coord2f & limit) const;
    bool Has(u32 styles) const { return FrameTestStyles(Id(), styles) != 0; }

    std::vector<Item> m_items;
    u32 m_lastId = NO_ITEM;
    u32 m_selectedId = NO_ITEM;  // id of the selected item
    // Null: the items keep the order in which they were added.
    CtlDropListSortProc m_belongsAfter = nullptr;
    f32 m_maxHeight = 2000;
    // Letters typed in quick succession; cleared by the timer that SelectByTyping sets.
    std::u16string m_typedText;
};

}  // namespace

// --- items --------------------------------------------------------------------------------------------

u32 CtlDropList::SelectedIndex() const {
    for (u32 i = 0; i < Count(); ++i)
        if (m_items[i].id == m_selectedId) return i;
    return CTLDROPLIST_NONE;
}

void CtlDropList::RefreshItems() {
    FrameContentClear(Id());
    if (Popup()) FillPopup();
    // Filling the popup calls into other frames, so the control may be gone afterwards.
    if (!IsDestroyed()) FrameRecalcSize(Id());
}

// Appends the item without sorting or selecting it. Its place in a sorted list is found when its
// text is decoded, and only OnCreate selects a first item by itself.
void CtlDropList::AddItem(const CodedChar * text, uptr data, bool isDisabled) {
    if (!VERIFY(text)) return;
    const u32 id = ++m_lastId;
    m_items.push_back({id, data, isDisabled, CtlCaption(id)});
    m_items.back().caption.SetCoded(Id(), text);
    if (!IsDestroyed()) RefreshItems();
}

// Closing comes first: it sends DropListClosed, whose handler may destroy the control or still
// read the items. The selection is dropped without a notification.
void CtlDropList::Clear() {
    ClosePopup();
    if (IsDestroyed()) return;
    m_items.clear();
    m_selectedId = NO_ITEM;
    RefreshItems();
}

void CtlDropList::SetSortHandler(CtlDropListSortProc handler) {
    // Removing the handler leaves the items in their current order.
    if (!CtlSetIfChanged(&m_belongsAfter, handler) || !m_belongsAfter) return;
    Sort();
    RefreshItems();
}

void CtlDropList::OnCreate(const CodedChar * texts) {
    FrameSubscribe<FrameMsgLanguage>(Id());
    // The parameter is a block of coded strings, one after the other, that ends with an empty one.
    // The + 1 steps over each terminator. Without a parameter the list starts empty.
    for (; texts && *texts != CodedChar{}; texts += TextCodedLen(texts) + 1) AddItem(texts);
    if (Count()) m_selectedId = m_items[0].id;
}

// Items without a decoded text keep their positions.
void CtlDropList::Sort() {
    if (!m_belongsAfter) return;
    std::vector<u32> indexes;
    std::vector<Item> items;
    for (u32 i = 0; i < Count(); ++i) {
        if (!m_items[i].caption.HasText()) continue;
        indexes.push_back(i);
        // From here until the last loop these slots hold moved-from items, so the sort handler
        // must not access the list.
        items.push_back(std::move(m_items[i]));
    }
    // The arguments are swapped on purpose: a goes first if b belongs after it. The handler must
    // return false for equal items, as the standard sort requires a strict order; such items then
    // keep their relative order.
    std::ranges::stable_sort(items, [&](const Item & a, const Item & b) {
        return m_belongsAfter(b.caption.Text(), b.data, a.caption.Text(), a.data);
    });
    for (usize i = 0; i < indexes.size(); ++i) m_items[indexes[i]] = std::move(items[i]);
}

// A decoded text belongs to one item, as the caption slot is the item's id. The loop must end
// after the match, because Sort moves the items it is iterating over.
void CtlDropList::OnDecodedText(const FrameMsgDecodedText & msg) {
    for (Item & item : m_items) {
        if (!item.caption.OnDecodedText(msg)) continue;
        Sort();
        return RefreshItems();
    }
}

void CtlDropList::OnLanguage(const FrameMsgLanguage & msg) {
    std::vector<u32> ids;  // each decoded text may change the order of the items
    for (const Item & item : m_items) ids.push_back(item.id);
    for (const u32 id : ids) {
        // Looked up again for each id, since the previous caption may have caused a sort. Ids that
        // no longer exist are skipped.
        const auto item = std::ranges::find(m_items, id, &Item::id);
        if (item != m_items.end()) item->caption.OnLanguage(Id(), msg);
    }
}

// The single place where a selection is changed after creation. Selecting the current item again
// does nothing and sends no notification. Disabled items are not refused here; the input methods
// test IsSelectable first.
void CtlDropList::SelectItem(u32 index, CtlNotification notification) {
    if (index == SelectedIndex() || index >= Count()) return;
    m_selectedId = m_items[index].id;
    FrameContentClear(Id());  // causes a redraw
    if (Popup()) CtlListSetSelection(Popup(), index);
    // Must stay last: the handler may destroy the control, and callers that continue have to test
    // IsDestroyed().
    if (notification == CTL_NOTIFY) Notify(ListSelected{index});
}

// --- the popup ----------------------------------------------------------------------------------------

static void PopupInputProc(const FrameMsg & msg) {  // selects the item under the pointer
    if (const auto * press = msg.As<FrameMsgKeyDown>()) {
        CtlCall(FrameGetParent(msg.frame), &CtlDropList::OnKey, press->key);
        return;
    }
    if (msg.id == FrameMsgMouseMove::ID && !msg.Data<FrameMsgMouseMove>().buttons) {
        const u32 row = CtlListHitTest(msg.frame, msg.Data<FrameMsgMouseMove>().point).row;
        if (row != CTLLIST_NONE) CtlListSetSelection(msg.frame, row);
    }
    FrameCallBaseProc(msg);
}

// The popup's class if the skin names none: an ordinary list with a black background.
void CtlDropListPopupProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID) {
        msg.Data<FrameMsgClassQuery>().baseProc = CtlListProc;
        return;
    }
    if (msg.id == FrameMsgContentRequest::ID && !msg.Data<FrameMsgContentRequest>().part) {
        const auto & request = msg.Data<FrameMsgContentRequest>();
        return FrameContentAddColor(msg.frame, request.rect, GR_BLACK, request.layer, request.model);
    }
    FrameCallBaseProc(msg);
}

// Rebuilds all rows; the popup must be open. Inserting a row can lead to the popup's destruction,
// so its validity is tested before each row and again before the selection is set.
void CtlDropList::FillPopup() {
    const FrameId popup = Popup();
    CtlListClear(popup);
    for (usize i = 0; i < m_items.size() && FrameIsValid(popup); ++i) {
        const u32 state = (m_items[i].isDisabled ? CTLLIST_STATE_DISABLED : 0) |
                          (Has(CTLDROPLIST_STYLE_SINGLE_LINE) ? CTLLIST_STATE_SINGLE_LINE : 0);
        const CtlListCell cell = {.text = m_items[i].caption.Coded(), .state = state};
        CtlListInsertRow(popup, &cell);
    }
    if (FrameIsValid(popup)) CtlListSetSelection(popup, SelectedIndex());
}

// Does nothing if the list is already open. It sends no DropListOpened itself; OnKey and OnMouse
// do so after their call, and an opening by code goes unannounced.
void CtlDropList::OpenPopup() {
    constexpr u32 STYLES = FRAME_STYLE_POPUP | FRAME_STYLE_EPHEMERAL | FRAME_STYLE_RELAYOUT_PARENT;
    if (Popup()) return;
    const auto skin = FrameQuery<CtlDropListMsgPopup>(Id());
    const FrameId popup =
        FrameCreate(Id(), STYLES, CHILD_POPUP, skin.proc ? skin.proc : CtlDropListPopupProc);
    if (!popup) return;
    for (const u32 key : POPUP_KEYS) FrameRegisterKey(popup, key, FRAME_KEY_PRIORITY | FRAME_KEY_REPEAT);
    // Subclassed after the creation, so that it also works in front of a popup class that comes
    // from the skin.
    FrameSubclass(popup, PopupInputProc);
    FillPopup();
}

// Only starts the destruction. The redraw and DropListClosed follow in OnChildNotify, which also
// covers a popup that is closed by something else.
void CtlDropList::ClosePopup() {
    if (const FrameId popup = Popup()) FrameDestroy(popup);
}

void CtlDropList::OpenAndFocus() {
    OpenPopup();
    // Lists that are not tab stops do not take the focus. They still get the keys that OpenPopup
    // registers for the popup.
    if (IsDestroyed() || !Has(CTL_STYLE_TAB_STOP)) return;
    // Undone in OnChildNotify when the popup closes.
    FrameRegisterChars(Id());
    FrameSetFocus(Id());
}

// Takes the control's outer rectangle. The skin's offsets shift both edges: a box from 0 to 100
// with left 4 and right -4 gives a popup from 4 to 96, so a width of 92. The width is at least 1,
// whatever the offsets are.
void CtlDropList::LayOutPopup(const Rect2f & box) {
    if (!Popup()) return;
    const auto skin = FrameQuery<CtlDropListMsgPopup>(Id());
    CtlPopupSetPlacement(Popup(), {.controlRect = CtlPopupPinRect(Popup(), box),
                                   .leftOffset = skin.left,
                                   .belowOffset = skin.below,
                                   .aboveOffset = skin.above,
                                   .width = std::max(1.0f, box.x1 - box.x0 - skin.left + skin.right),
                                   .maxHeight = m_maxHeight});
}

// A disabled row is ignored and leaves the list open. Choosing the item that is already selected
// closes the list without a ListSelected.
void CtlDropList::SelectAndClose(u32 row) {
    if (!IsSelectable(row)) return;
    SelectItem(row, CTL_NOTIFY);
    if (!IsDestroyed()) ClosePopup();
}

// --- input --------------------------------------------------------------------------------------------

void CtlDropList::SelectByTyping(char16_t letter) {
    constexpr usize MAX_TYPED_CHARS = 32;
    constexpr f32 RESET_SECONDS = 1;
    if (m_typedText.size() < MAX_TYPED_CHARS) m_typedText += letter;
    // Set again with each key, also when the text is full and the letter was dropped.
    FrameSetTimer(Id(), TYPED_TIMER, RESET_SECONDS);
    for (u32 i = 0; i < Count(); ++i) {
        if (!IsSelectable(i) ||
            StrCmpI(m_items[i].caption.Text(), m_typedText.c_str(), static_cast<u32>(m_typedText.size())))
            continue;
        // Returns at once, since the notification may have destroyed the items this loop reads.
        return SelectItem(i, CTL_NOTIFY);
    }
}

static char16_t KeyToLetter(u32 key) {
    if (key == OS_KEY_SPACE) return u' ';
    const bool isDigit = key >= '0' && key <= '9';  // some keyboard layouts have digits only with Shift
    return isDigit ? static_cast<char16_t>(key) : OsKeyToChar(key);
}

static bool IsArrowKey(u32 key) {
    return key == OS_KEY_UP || key == OS_KEY_DOWN || key == OS_KEY_LEFT || key == OS_KEY_RIGHT;
}

// In forms (tab stops), each step selects the item. Elsewhere it only highlights it, because a selection takes effect
// immediately.
void CtlDropList::MoveSelection(u32 row) {
    Has(CTL_STYLE_TAB_STOP) ? SelectItem(row, CTL_NOTIFY) : CtlListSetSelection(Popup(), row);
}

// Also called by PopupInputProc for keys that arrive at the popup, which ignores the result.
// OnMessage forwards unused keys, except for the arrows.
bool CtlDropList::OnKey(const FrameKey & key) {
    const bool isOpen = Popup() != FRAME_NONE;
    // In forms the selected item is the current one. Elsewhere it is the row highlighted in the
    // popup, which can differ from the selection until it is confirmed.
    const u32 selection = isOpen && !Has(CTL_STYLE_TAB_STOP) ? CtlListGetSelection(Popup()) : SelectedIndex();
    switch (key.key) {
    case OS_KEY_ENTER:
    case OS_KEY_PAD_ENTER:
        // Confirms a highlighted row. In forms both values are equal, because each step has
        // already selected the item, so Enter only closes the list. While closed, the key is
        // reported as unused and can reach the dialog's default button.
        if (isOpen && selection != SelectedIndex() && IsSelectable(selection))
            return SelectAndClose(selection), true;
        if (isOpen) ClosePopup();
        return isOpen;
    case OS_KEY_DOWN:
    case OS_KEY_RIGHT: {
        // The first press only opens the list and leaves the selection as it is.
        if (!isOpen) {
            OpenPopup();
            if (!IsDestroyed()) Notify(DropListOpened{});
            return true;
        }
        // Searches downwards for the next item that is not disabled: from 1, with 2 disabled, it
        // goes to 3. Without a selection it begins at 0, and if nothing follows, the selection
        // stays.
        u32 next = selection == CTLDROPLIST_NONE ? 0 : selection + 1;
        while (next < Count() && !IsSelectable(next)) ++next;
        if (next < Count()) MoveSelection(next);
        return true;
    }
    case OS_KEY_UP:
    case OS_KEY_LEFT: {
        if (!isOpen) return false;
        // Here next is one more than the row being tested, so the unsigned value can stop at 0.
        // From 3, with 2 disabled, it drops to 2 and row 1 is chosen. A selection beyond the end
        // is reduced to Count(), so the search begins at the last item.
        u32 next = std::min(selection, Count());
        while (next && !IsSelectable(next - 1)) --next;
        if (next) MoveSelection(next - 1);
        return true;
    }
    }
    const char16_t letter = KeyToLetter(key.key);
    // Only lists in forms search by typing. Control characters and keys without a letter are
    // reported as unused.
    if (!Has(CTL_STYLE_TAB_STOP) || letter < u' ') return false;
    SelectByTyping(letter);
    return true;
}

// A press opens the list. Then the pointer highlights items while the button is held, and its release selects one.
void CtlDropList::OnMouse(const FrameMsg & msg) {
    constexpr u32 LEFT_BUTTON_BIT = 1u << FRAME_BUTTON_LEFT;
    if (msg.id == FrameMsgMouseDown::ID) {
        if (msg.Data<FrameMsgMouseDown>().button != FRAME_BUTTON_LEFT) return;
        // A press on the box of an open list closes it and does not open it again.
        if (Popup()) return ClosePopup();
        OpenPopup();
        if (!IsDestroyed()) Notify(DropListOpened{});
        return;
    }
    const bool isRelease = msg.id == FrameMsgMouseUp::ID;
    const FrameMouse & mouse = isRelease ? static_cast<const FrameMouse &>(msg.Data<FrameMsgMouseUp>())
                                         : msg.Data<FrameMsgMouseMove>();
    if (!Popup() || (isRelease ? mouse.button != FRAME_BUTTON_LEFT : !(mouse.buttons & LEFT_BUTTON_BIT)))
        return;
    // The events arrive at the drop list even while the pointer is over the popup, so the point is
    // converted to the popup's coordinates.
    const u32 row = CtlListHitTest(Popup(), FrameMapPoint(Id(), mouse.point, Popup())).row;
    // A release outside of the rows leaves the list open. A simple click on the box therefore
    // opens it, and the item can be chosen with a second click.
    if (row == CTLLIST_NONE) return;
    if (isRelease)
        SelectAndClose(row);
    else
        CtlListSetSelection(Popup(), row);
}

// Reacts to the popup only. Its creation and destruction both change the button's color, so the
// box is redrawn each time. DropListClosed is sent last, as its handler may destroy the control.
void CtlDropList::OnChildNotify(const FrameNotifyMsg & notify) {
    if (const auto * clicked = notify.As<ListClicked>()) return SelectAndClose(clicked->row);
    const bool isClosing = notify.Is<ChildDestroying>();
    if (!isClosing && !notify.Is<ChildCreated>()) return;
    FrameContentClear(Id());  // causes a redraw
    FrameInvalidateLayout(Id());
    if (!isClosing) return;
    if (Has(CTL_STYLE_TAB_STOP)) FrameUnregisterChars(Id());
    Notify(DropListClosed{});
}

// --- appearance ---------------------------------------------------------------------------------------

bool CtlDropList::OnContentRequest(const FrameMsgContentRequest & request) {
    constexpr u32 BOX_COLOR = 0xFF202020, BUTTON_COLOR = 0xFF404040, OPEN_BUTTON_COLOR = 0xFF8080FF;
    if (request.part != CTLDROPLIST_PART_BOX) return false;
    Rect2f rect = request.rect;
    // The button is a square at the right side: in a box of 100 x 20 it begins at 80. If the box
    // is narrower than high, the start would lie left of it; the field is then skipped and the
    // button fills the whole width.
    const f32 buttonLeft = rect.x1 - (rect.y1 - rect.y0);
    if (buttonLeft > rect.x0)
        FrameContentAddColor(Id(), {rect.x0, rect.y0, buttonLeft, rect.y1}, BOX_COLOR, request.layer,
                             request.model);
    rect.x0 = std::max(rect.x0, buttonLeft);
    FrameContentAddColor(Id(), rect, Popup() ? OPEN_BUTTON_COLOR : BUTTON_COLOR, request.layer);
    return true;
}

void CtlDropList::Draw(const FrameMsgDraw & draw) {
    const u32 selection = SelectedIndex();
    // An item whose text is not yet decoded leaves the box empty. OnDecodedText triggers the
    // redraw when it arrives.
    if (!draw.Has(FRAME_LAYER_TEXT) || selection == CTLDROPLIST_NONE || !m_items[selection].caption.HasText())
        return;
    FrameSend(Id(), CtlDropListMsgText{{.text = m_items[selection].caption.Text(),
                                        .rect = draw.clientRect,
                                        .layout = FRAME_TEXT_SINGLE_LINE}});
}

// Uses the widest of all captions, not the selected one, so that the box does not change its width
// with the selection. Undecoded items are left out; RefreshItems measures again later. An empty
// list is as wide as it is high.
Coord2f CtlDropList::Measure(const Coord2f & limit) const {
    const f32 height = FrameGetFontHeight(Id());
    f32 width = height;
    for (const Item & item : m_items) {
        if (!item.caption.Chars()) continue;
        const FrameText text = {
            .text = item.caption.Text(), .rect = {0, 0, limit.x, limit.y}, .layout = FRAME_TEXT_SINGLE_LINE};
        width = std::max(width, FrameMeasureText(Id(), text).x);
    }
    return {width, height};
}

// --- messages -----------------------------------------------------------------------------------------

void CtlDropList::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgContentRequest::ID:
        if (OnContentRequest(msg.Data<FrameMsgContentRequest>())) return;
        break;
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param.As<CodedChar>()); break;
    case FrameMsgDraw::ID: Draw(msg.Data<FrameMsgDraw>()); break;
    // Space for the button.
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = {.right = 16}; return;
    case FrameMsgKeyDown::ID:
        if (OnKey(msg.Data<FrameMsgKeyDown>().key)) return;
        // Not forwarded, so that the character does not walk.
        if (!IsArrowKey(msg.Data<FrameMsgKeyDown>().key.key))
            FrameForwardKey(Id(), msg.Data<FrameMsgKeyDown>().key);
        break;
    case FrameMsgFocus::ID:
        // Closing sends DropListClosed, so the control may no longer exist in the next line.
        if (!msg.Data<FrameMsgFocus>().hasFocus) ClosePopup();
        if (!IsDestroyed()) FrameContentClear(Id());
        break;
    case FrameMsgMouseDown::ID:
    case FrameMsgMouseMove::ID:
    case FrameMsgMouseUp::ID: OnMouse(msg); break;
    case FrameMsgChildNotify::ID:
        if (msg.Data<FrameMsgChildNotify>().notify.childCode == CHILD_POPUP)
            OnChildNotify(msg.Data<FrameMsgChildNotify>().notify);
        break;
    case FrameMsgShow::ID:
        if (!msg.Data<FrameMsgShow>().isShown) ClosePopup();
        break;
    case FrameMsgSize::ID: LayOutPopup(msg.Data<FrameMsgSize>().outerRect); break;
    case FrameMsgMoved::ID:
        // The popup is positioned relative to the control, but moving causes no FrameMsgSize by
        // itself; the new layout leads to LayOutPopup.
        if (Popup()) FrameInvalidateLayout(Id());
        break;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        break;
    case FrameMsgTextStyle::ID: RefreshItems(); break;
    case FrameMsgDecodedText::ID: OnDecodedText(msg.Data<FrameMsgDecodedText>()); break;
    case FrameMsgTimer::ID:
        if (msg.Data<FrameMsgTimer>().code == TYPED_TIMER) m_typedText.clear();
        break;
    case FrameMsgLanguage::ID: OnLanguage(msg.Data<FrameMsgLanguage>()); break;
    case CtlDropListMsgPopup::ID: return;  // the default values apply
    case CtlDropListMsgText::ID: return FrameContentAddText(Id(), msg.Data<CtlDropListMsgText>().text);
    }
    FrameCallBaseProc(msg);
}

void CtlDropListProc(const FrameMsg & msg) { CtlInstanceProc<CtlDropList>(msg); }

void CtlDropListAddItem(FrameId list, const CodedChar * text, uptr data) {
    CtlCall(list, &CtlDropList::AddItem, text, data, false);
}
void CtlDropListAddItemDisabled(FrameId list, const CodedChar * text, uptr data) {
    CtlCall(list, &CtlDropList::AddItem, text, data, true);
}
void CtlDropListClear(FrameId list) { CtlCall(list, &CtlDropList::Clear); }
u32 CtlDropListGetCount(FrameId list) { return CtlCall(list, &CtlDropList::Count); }

// The fallback is an empty string instead of null, so callers can use the result without a test,
// also for an index out of range.
const char16_t * CtlDropListGetItemText(FrameId list, u32 index) {
    return CtlCallOr(u"", list, &CtlDropList::ItemText, index);
}
uptr CtlDropListGetItemData(FrameId list, u32 index) { return CtlCall(list, &CtlDropList::ItemData, index); }
void CtlDropListSetItemData(FrameId list, u32 index, uptr data) {
    CtlCall(list, &CtlDropList::SetItemData, index, data);
}

u32 CtlDropListGetSelection(FrameId list) {
    return CtlCallOr(CTLDROPLIST_NONE, list, &CtlDropList::SelectedIndex);
}
void CtlDropListSetSelection(FrameId list, u32 index) { CtlCall(list, &CtlDropList::SetSelection, index); }
void CtlDropListSetSortHandler(FrameId list, CtlDropListSortProc handler) {
    CtlCall(list, &CtlDropList::SetSortHandler, handler);
}

void CtlDropListOpen(FrameId list) { CtlCall(list, &CtlDropList::OpenAndFocus); }
void CtlDropListClose(FrameId list) { CtlCall(list, &CtlDropList::ClosePopup); }
// Needs only the frames, not the object, and returns false for a popup that is being destroyed.
bool CtlDropListIsOpen(FrameId list) { return FindPopup(list) != FRAME_NONE; }
void CtlDropListSetListExtent(FrameId list, f32 height) { CtlCall(list, &CtlDropList::SetMaxHeight, height); }
