#include "qv/ui/game/item/tradecart.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/frame/input/frdrag.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/game/inventory/gmsplit.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/shared/uidrag.h"

namespace {

constexpr Coord2f SLOT_SIZE = {52, 64};

// Whether a slot is free, and the item is tradable and in one of the player's bags.
bool CanOffer(u32 item) {  // Bags in use cannot be offered.
    if (TradeCliIsOffered(item) || TradeCliGetPlayerOffer().items.size() >= TRADE_ITEMS ||
        ItemCliGetData(item).flags & ITEM_IS_BOUND || ItemCliBagItemGetBag(item, nullptr) != ITEM_BAGS)
        return false;
    for (u32 bag = BAG_BACKPACK; bag <= BAG_EQUIPMENT; ++bag)
        for (const u32 bagItem : ItemCliGetBagItems(bag))
            if (bagItem == item) return true;
    return false;
}

// --- slot

struct ItemDropped {
    u32 item;
};

class CTradeCartSlot final : public UiCtlInstance {  // notifies with ItemDropped and TradeCartRemove
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = GmItemImageProc;
        query.baseParam = nullptr;
    }
    void SetEditable(bool isEditable) {
        if (CtlSetIfChanged(&m_isEditable, isEditable)) UpdateFlags();
    }

private:
    void OnCreate(FrameParam) override {
        GmItemImageSetSize(Id(), SLOT_SIZE);
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
        UpdateFlags();
        Handle<FrameMsgDragOver>(&CTradeCartSlot::OnDragOver);
        Handle<FrameMsgDragTarget>(&CTradeCartSlot::OnDragTarget);
        Handle<FrameMsgDrop>(&CTradeCartSlot::OnDrop);
        Handle<FrameMsgDragMove>(&CTradeCartSlot::OnDragMove);
        Handle<FrameMsgDragEnd>(&CTradeCartSlot::OnDragEnd);
    }
    u32 GetItem() { return GmItemImageGetItem(Id()); }
    u32 GetCount() { return GmItemImageGetCount(Id()); }
    void UpdateFlags() {
        GmItemImageFlags flags = GM_ITEM_IMAGE_COUNT;
        if (m_isDropTarget && m_isEditable) flags = flags | GM_ITEM_IMAGE_HIGHLIGHT;
        if (m_isDragged) flags = flags | GM_ITEM_IMAGE_DRAGGED;
        GmItemImageSetFlags(Id(), flags);
    }

    // --- removing the item
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT || !GetItem() || !m_isEditable) return;
        if (mouse.isDoubleClick) return Notify(TradeCartRemove{GetItem(), GetCount()});
        m_drag.Press(mouse);
    }
    void OnMouseUp(const FrameMsgMouseUp &) override { m_drag.Release(); }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override {
        constexpr Coord2f DRAG_IMAGE_SIZE = {39, 48};
        constexpr auto DRAG_IMAGE_FLAGS =
            GM_ITEM_IMAGE_FADED | GM_ITEM_IMAGE_NO_BACKGROUND | GM_ITEM_IMAGE_COUNT;
        if (!m_drag.TryBeginDrag(mouse) || !GetItem()) return;
        m_isDragged = true;
        UpdateFlags();
        const GmItemImage image = {.flags = DRAG_IMAGE_FLAGS, .item = GetItem()};
        const FrameId dragImage =
            FrameDragImageCreate(FRAME_STYLE_NONE, GmItemImageProc, &image, DRAG_IMAGE_SIZE,
                                 {DRAG_IMAGE_SIZE.x / 2, DRAG_IMAGE_SIZE.y / 2});
        GmItemImageSetCount(dragImage, GetCount());  // not the quantity of the stack in the bag
        FrameDragStart(Id(), {.type = GM_DRAG_OFFER, .data = reinterpret_cast<void *>(uptr{GetItem()})});
        FrameDragIgnoreWindows();
    }
    void OnDragMove(const FrameMsgDragMove & drag) { UiDragSetDropCursor(Id(), drag.result); }
    void OnDragEnd(const FrameMsgDragEnd & drag) {
        m_isDragged = false;
        UpdateFlags();
        GmDragEnd(Id());
        if (drag.result != GM_DROP_TAKE || !m_isEditable) return;
        // The slot may have another item now.
        for (const TradeItem & offered : TradeCliGetPlayerOffer().items)
            if (offered.item == static_cast<u32>(drag.data))
                return Notify(TradeCartRemove{offered.item, offered.quantity});
    }

    // --- adding an item
    bool CanAcceptDrop(const FrameDrag & drag) {
        return (drag.type == GM_DRAG_ITEM || drag.type == GM_DRAG_BAG) && m_isEditable &&
               CanOffer(static_cast<u32>(drag.data));
    }
    void OnDragOver(FrameMsgDragOver & drag) {
        drag.result = CanAcceptDrop(drag) ? GM_DROP_PLACE : GM_DROP_REFUSED;
    }
    void OnDragTarget(const FrameMsgDragTarget & target) {
        m_isDropTarget = target.isTarget;
        UpdateFlags();
    }
    void OnDrop(const FrameMsgDrop & drop) {
        if (CanAcceptDrop(drop)) Notify(ItemDropped{static_cast<u32>(drop.data)});
    }

    GmDragSource m_drag;
    bool m_isEditable = false;
    bool m_isDragged = false;
    bool m_isDropTarget = false;
};

// --- cart

class CTradeCart final : public UiCtlInstance {
public:
    void ShowOffer(const TradeOffer & offer);
    void SetEditable(bool isEditable) {
        if (!CtlSetIfChanged(&m_isEditable, isEditable)) return;
        for (u32 i = 0; i < TRADE_ITEMS; ++i) CtlCall(Child(i), &CTradeCartSlot::SetEditable, isEditable);
        FrameContentClear(Id());
    }

private:
    enum ChildCode : u32 {
        CHILD_NAMES = TRADE_ITEMS,  // lower child codes are slots
        CHILD_PROMPT_QUANTITY,
    };

    void OnCreate(FrameParam) override {
        for (u32 i = 0; i < TRADE_ITEMS; ++i)
            FrameCreate(Id(), FRAME_STYLE_NONE, i, UiCtlInstanceProc<CTradeCartSlot>);
        FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_NAMES, CtlTextMlProc);
        HandleChild(CHILD_PROMPT_QUANTITY, &CTradeCart::OnQuantityEntered);
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (const auto * dropped = notify.As<ItemDropped>()) OfferItem(dropped->item);
        if (notify.Is<TradeCartRemove>()) Forward(notify);
    }
    void OfferItem(u32 item);
    void OnQuantityEntered(const SplitDone & split) { Notify(TradeCartAdd{split.item, split.amount}); }

    // A pale background behind the slots marks an offer that cannot be changed. The items stay clearly visible.
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr u32 READ_ONLY_COLOR = 0x80FFFFFF;
        const f32 slotsHeight = FrameGetGeometry(Child(0)).size.y;
        if (!m_isEditable && draw.Has(FRAME_LAYER_OVERLAY))
            FrameContentAddColor(Id(), {0, 0, draw.size.x, slotsHeight}, READ_ONLY_COLOR,
                                 FRAME_LAYER_OVERLAY);
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout layout(msg);
        const f32 width = msg.size.x / TRADE_ITEMS, slotWidth = std::min(width, SLOT_SIZE.x);
        for (u32 i = 0; i < TRADE_ITEMS; ++i)
            FrameSetRect(Child(i), {width * static_cast<f32>(i), 0},
                         {slotWidth, slotWidth * SLOT_SIZE.y / SLOT_SIZE.x});
        layout.Add(Child(CHILD_NAMES), GM_DOCK_TOP_ROW);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 GAP = 4;
        const f32 width = SLOT_SIZE.x * TRADE_ITEMS, lineHeight = FrameGetFontHeight(Id());
        msg.size = {width, SLOT_SIZE.y + GAP +
                               std::max(lineHeight, FrameCalcSize(Child(CHILD_NAMES), {width, 0}).y)};
    }

    bool m_isEditable = false;
};

void CTradeCart::ShowOffer(const TradeOffer & offer) {
    constexpr TextId TEXT_SINGLE_ITEM{75295};
    const CodedChar * names = nullptr;
    for (u32 i = 0; i < TRADE_ITEMS; ++i) {
        const TradeItem offered = i < offer.items.size() ? offer.items[i] : TradeItem{};
        GmItemImageSetItem(Child(i), offered.item);
        GmItemImageSetCount(Child(i), offered.item ? offered.quantity : GM_ITEM_IMAGE_STACK_COUNT);
        if (!offered.item) continue;
        const CodedChar * name = ItemCliFormatQuantity(ItemCliGetName(offered.item), offered.quantity);
        if (offered.quantity < 2) name = TextEncode(TEXT_SINGLE_ITEM, {{TEXT_CODED1, name}});
        names = names ? TextConcat(TextAppend(names, TEXT_PLAIN, {{TEXT_STR1, u". "}}), name) : name;
    }
    CtlTextMlSetCodedText(Child(CHILD_NAMES), names);
}

void CTradeCart::OfferItem(u32 item) {
    constexpr TextId TEXT_HOW_MANY{1097}, TEXT_OFFER{1098};
    if (ItemCliGetQuantity(item) < 2) return Notify(TradeCartAdd{.item = item, .quantity = 1});
    DestroyChild(CHILD_PROMPT_QUANTITY);
    const GmSplit split = {
        .item = item, .title = TextEncode(TEXT_HOW_MANY), .button = TextEncode(TEXT_OFFER)};
    FrameSubclass(FrameCreate(Id(), FRAME_STYLE_POPUP | FRAME_STYLE_MODAL, CHILD_PROMPT_QUANTITY,
                              GmItemSplitProc, &split),
                  UiCtlDlgProc);
}

}  // namespace

void TradeCartProc(const FrameMsg & msg) { UiCtlInstanceProc<CTradeCart>(msg); }
void TradeCartShow(FrameId cart, const TradeOffer & offer) { CtlCall(cart, &CTradeCart::ShowOffer, offer); }
void TradeCartSetEditable(FrameId cart, bool isEditable) {
    CtlCall(cart, &CTradeCart::SetEditable, isEditable);
}
