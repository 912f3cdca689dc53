#include "qv/ui/game/item/tradecart.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/frame/input/frdrag.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/inventory/gmsplit.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/shared/uidrag.h"

namespace {

constexpr Coord2f PLACE = {52, 64};

// What lies in a bag that he carries, and may be traded, as long as a place is left.
bool MayOffer(u32 item) {
    if (TradeCliIsOffered(item) || TradeCliGetPlayerOffer().items.size() >= TRADE_ITEMS ||
        ItemCliGetData(item).flags & ITEM_IS_BOUND || ItemCliBagItemGetBag(item, nullptr) != ITEM_BAGS)
        return false;
    for (u32 bag = BAG_BACKPACK; bag <= BAG_EQUIPMENT; ++bag)
        for (const u32 carried : ItemCliGetBagItems(bag))
            if (carried == item) return true;
    return false;
}

// --- a place

struct ItemDropped {
    u32 item;
};

class CPlace final : public UiCtlInstance {  // tells ItemDropped and TradeCartRemove
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = GmItemImageProc;
        query.baseParam = nullptr;
    }
    void SetOpen(bool isOpen) {
        if (CtlSetIfChanged(&m_isOpen, isOpen)) UpdateFlags();
    }

private:
    void OnCreate(FrameParam) override {
        GmItemImageSetSize(Id(), PLACE);
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);
        UpdateFlags();
        Handle<FrameMsgDragOver>(&CPlace::OnDragOver);
        Handle<FrameMsgDragTarget>(&CPlace::OnDragTarget);
        Handle<FrameMsgDrop>(&CPlace::OnDrop);
        Handle<FrameMsgDragMove>(&CPlace::OnDragMove);
        Handle<FrameMsgDragEnd>(&CPlace::OnDragEnd);
    }
    u32 Item() { return GmItemImageGetItem(Id()); }
    u32 Count() { return GmItemImageGetCount(Id()); }
    void UpdateFlags() {
        GmItemImageFlags flags = GM_ITEM_IMAGE_COUNT;
        if (m_isDropTarget && m_isOpen) flags = flags | GM_ITEM_IMAGE_HIGHLIGHT;
        if (m_isDragged) flags = flags | GM_ITEM_IMAGE_TAKEN;
        if (!m_isOpen) flags = flags | GM_ITEM_IMAGE_INACTIVE;
        GmItemImageSetFlags(Id(), flags);
    }

    // --- taken out
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT || !Item() || !m_isOpen) return;
        if (mouse.isDouble) return Notify(TradeCartRemove{Item(), Count()});
        m_drag.Press(mouse);
    }
    void OnMouseUp(const FrameMsgMouseUp &) override { m_drag.Release(); }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override {
        constexpr Coord2f SIZE = {39, 48};
        constexpr auto FLAGS = GM_ITEM_IMAGE_FADED | GM_ITEM_IMAGE_NO_BACKGROUND | GM_ITEM_IMAGE_COUNT;
        if (!m_drag.Begins(mouse) || !Item()) return;
        m_isDragged = true;
        UpdateFlags();
        const GmItemImage image = {.flags = FLAGS, .item = Item()};
        const FrameId dragImage =
            FrameDragImageCreate(0, GmItemImageProc, &image, SIZE, {SIZE.x / 2, SIZE.y / 2});
        GmItemImageSetCount(dragImage, Count());  // the stack itself may have more
        FrameDragStart(Id(), {.type = GM_DRAG_OFFER, .data = reinterpret_cast<void *>(uptr{Item()})});
        FrameDragIgnoreWindows();
    }
    void OnDragMove(const FrameMsgDragMove & drag) { UiDragSetDropCursor(Id(), drag.result); }
    void OnDragEnd(const FrameMsgDragEnd & drag) {
        m_isDragged = false;
        UpdateFlags();
        GmDragEnd(Id());
        if (drag.result != GM_DROP_TAKE || !m_isOpen) return;
        for (const TradeItem & one : TradeCliGetPlayerOffer().items)  // another may have moved up meanwhile
            if (one.item == static_cast<u32>(drag.data))
                return Notify(TradeCartRemove{one.item, one.quantity});
    }

    // --- put in
    bool Takes(const FrameDrag & drag) {
        return (drag.type == GM_DRAG_ITEM || drag.type == GM_DRAG_BAG) && m_isOpen &&
               MayOffer(static_cast<u32>(drag.data));
    }
    void OnDragOver(FrameMsgDragOver & drag) { drag.result = Takes(drag) ? GM_DROP_PLACE : GM_DROP_REFUSED; }
    void OnDragTarget(const FrameMsgDragTarget & target) {
        m_isDropTarget = target.isTarget;
        UpdateFlags();
    }
    void OnDrop(const FrameMsgDrop & drop) {
        if (Takes(drop)) Notify(ItemDropped{static_cast<u32>(drop.data)});
    }

    GmDragSource m_drag;
    bool m_isOpen = false;
    bool m_isDragged = false;
    bool m_isDropTarget = false;
};

// --- the cart

class CCart final : public UiCtlInstance {
public:
    void Show(const TradeOffer & offer);
    void SetOpen(bool isOpen) {
        for (u32 i = 0; i < TRADE_ITEMS; ++i) CtlCall(Child(i), &CPlace::SetOpen, isOpen);
    }

private:
    enum ChildCode : u32 {
        CHILD_NAMES = TRADE_ITEMS,  // below: the places
        CHILD_HOW_MANY,
    };

    void OnCreate(FrameParam) override {
        for (u32 i = 0; i < TRADE_ITEMS; ++i) FrameCreate(Id(), 0, i, UiCtlInstanceProc<CPlace>);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAMES, CtlTextMlProc);
        HandleChild(CHILD_HOW_MANY, &CCart::OnHowMany);
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (const auto * dropped = notify.As<ItemDropped>()) Add(dropped->item);
        if (notify.Is<TradeCartRemove>()) Forward(notify);
    }
    void Add(u32 item);
    void OnHowMany(const SplitDone & split) { Notify(TradeCartAdd{split.item, split.number}); }

    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout place(msg);
        const f32 width = msg.size.x / TRADE_ITEMS, side = std::min(width, PLACE.x);
        for (u32 i = 0; i < TRADE_ITEMS; ++i)
            FrameSetRect(Child(i), {width * static_cast<f32>(i), 0}, {side, side * PLACE.y / PLACE.x});
        place.Add(Child(CHILD_NAMES), GM_DOCK_TOP_ROW);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 GAP = 4;
        const f32 width = PLACE.x * TRADE_ITEMS, line = FrameGetFontHeight(Id());
        msg.size = {width, PLACE.y + GAP + std::max(line, FrameCalcSize(Child(CHILD_NAMES), {width, 0}).y)};
    }
};

void CCart::Show(const TradeOffer & offer) {
    constexpr TextId TEXT_ONE{75295};
    const CodedChar * names = nullptr;
    for (u32 i = 0; i < TRADE_ITEMS; ++i) {
        const TradeItem one = i < offer.items.size() ? offer.items[i] : TradeItem{};
        GmItemImageSetItem(Child(i), one.item);
        GmItemImageSetCount(Child(i), one.item ? one.quantity : GM_ITEM_IMAGE_STACK_COUNT);
        if (!one.item) continue;
        const CodedChar * name = ItemCliFormatQuantity(ItemCliGetName(one.item), one.quantity);
        if (one.quantity < 2) name = TextEncode(TEXT_ONE, {{TEXT_CODED1, name}});
        names = names ? TextConcat(TextAppend(names, TEXT_PLAIN, {{TEXT_STR1, u". "}}), name) : name;
    }
    CtlTextMlSetCodedText(Child(CHILD_NAMES), names);
}

void CCart::Add(u32 item) {
    constexpr TextId TEXT_HOW_MANY{1097}, TEXT_OFFER{1098};
    if (ItemCliGetQuantity(item) < 2) return Notify(TradeCartAdd{item, 1});
    DestroyChild(CHILD_HOW_MANY);
    const GmSplit split = {item, TextEncode(TEXT_HOW_MANY), TextEncode(TEXT_OFFER)};
    FrameSubclass(
        FrameCreate(Id(), FRAME_STYLE_POPUP | FRAME_STYLE_MODAL, CHILD_HOW_MANY, GmItemSplitProc, &split),
        UiCtlDlgProc);
}

}  // namespace

void TradeCartProc(const FrameMsg & msg) { UiCtlInstanceProc<CCart>(msg); }
void TradeCartShow(FrameId cart, const TradeOffer & offer) { CtlCall(cart, &CCart::Show, offer); }
void TradeCartSetOpen(FrameId cart, bool isOpen) { CtlCall(cart, &CCart::SetOpen, isOpen); }
