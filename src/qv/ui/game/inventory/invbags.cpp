// Slots for the player's bags, which also accept items, and the trash.
#include "engine/controls/view/dlgmsg.h"
#include "qv/const/constitem.h"
#include "qv/const/constkey.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/inventory/invart.h"
#include "qv/ui/game/inventory/invbag.h"
#include "qv/ui/game/inventory/inventory.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/inventory/invslot.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uimessage.h"

namespace {

constexpr u32 BAG_COUNT = BAG_EQUIPMENT + 1;

class CTrashSlot final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_CONFIRM
    };

    void OnCreate(FrameParam) override {
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
        Handle<FrameMsgDragOver>(&CTrashSlot::OnDragOver);
        Handle<FrameMsgDrop>(&CTrashSlot::OnDrop);
        HandleChild<DlgYes>(CHILD_CONFIRM, &CTrashSlot::DestroyItem);
        Listen<ItemRemoved>(&CTrashSlot::OnItemRemoved<ItemRemoved>);
        Listen<ItemUnequipped>(&CTrashSlot::OnItemRemoved<ItemUnequipped>);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {32, 32}; }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_IMAGE)) UiArtDraw(Id(), draw.clientRect, INV_ART_TRASH, FRAME_LAYER_IMAGE);
    }

    static bool CanDestroy(const FrameDrag & drag) {
        if (drag.type == GM_DRAG_ITEM) return true;
        u32 containedItemCount = 0;
        return drag.type == GM_DRAG_BAG &&
               ItemCliBagItemGetBag(static_cast<u32>(drag.data), &containedItemCount) != BAG_BACKPACK &&
               !containedItemCount;
    }
    void OnDragOver(FrameMsgDragOver & drag) {
        drag.result = CanDestroy(drag) ? GM_DROP_DESTROY : GM_DROP_REFUSED;
    }
    void OnDrop(const FrameMsgDrop & drag) {
        constexpr TextId TEXT_DESTROY{793};
        const u32 item = static_cast<u32>(drag.data);
        if (!CanDestroy(drag) || !ItemCliValidate(item)) return;
        const CodedChar * const name = ItemCliFormatQuantity(ItemCliGetName(item), ItemCliGetQuantity(item));
        const FrameId dialog =
            UiMessageCreate(Id(), CHILD_CONFIRM, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_WARNING,
                            TextEncode(TEXT_DESTROY, {{TEXT_CODED1, name}}));
        DlgMsgSetBtnText(dialog, DLGMSG_BTN_YES, TextEncode(TEXT_OK));
        DlgMsgSetBtnText(dialog, DLGMSG_BTN_NO, TextEncode(TEXT_CANCEL));
        FrameSetUserData(dialog, item);
    }
    void DestroyItem() { ItemCliDestroyItem(static_cast<u32>(FrameGetUserData(Child(CHILD_CONFIRM)))); }
    template <class Event>
    void OnItemRemoved(const Event & removed) {  // its id can be reused: never destroy another item
        const FrameId dialog = Child(CHILD_CONFIRM);
        if (dialog && FrameGetUserData(dialog) == removed.item) FrameDestroy(dialog);
    }
};

class CInvBags final : public UiCtlInstance {
public:
    void SetOpenBag(u32 bag) {
        m_openBag = bag;
        Refresh();
    }

private:
    static constexpr u32 CHILD_TRASH = BAG_COUNT;  // lower child codes are bags
    static constexpr UiChild CHILDREN[] = {
        {BAG_BACKPACK, u"Slot1", InvSlotProc},  {BAG_BELT_POUCH, u"Slot2", InvSlotProc},
        {BAG_1, u"Slot3", InvSlotProc},         {BAG_2, u"Slot4", InvSlotProc},
        {BAG_EQUIPMENT, u"Slot5", InvSlotProc}, {CHILD_TRASH, u"Trash", UiCtlInstanceProc<CTrashSlot>}};

    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        if (!CreateChildren(CHILDREN, u"Inventory-Bags")) return;
        Listen<BagPlaced>(&CInvBags::Refresh);
        Listen<BagsSwapped>(&CInvBags::Refresh);
        Listen<BagRemoved>(&CInvBags::Refresh);
        FrameSubscribe<FrameMsgKeyRemap>(Id());
        Refresh();
        OnKeyRemap();
    }
    void OnKeyRemap() override {
        for (u32 bag = 0; bag < BAG_EQUIPMENT; ++bag) {
            const u32 key = GmGetActionKey(CONST_KEY_BAG1 + bag);
            InvSlotSetKey(Child(bag), key == OS_KEYS ? 0 : key);
        }
    }
    void Refresh() {
        constexpr InvSlotKind EMPTY_SLOT_KINDS[BAG_COUNT] = {INV_SLOT_BACKPACK, INV_SLOT_POUCH, INV_SLOT_BAG,
                                                             INV_SLOT_BAG, INV_SLOT_POUCH};
        for (u32 bag = 0; bag < BAG_COUNT; ++bag) {
            InvSlotSetItem(Child(bag), ItemCliGetBagContainer(bag));
            InvSlotSetFlags(Child(bag),
                            INV_SLOT_TAKES_EMPTY_BAGS | INV_SLOT_TAKES_FULL_BAGS | INV_SLOT_TAKES_ITEMS);
            InvSlotSetKind(Child(bag), bag == m_openBag ? INV_SLOT_OPEN_BAG : EMPTY_SLOT_KINDS[bag]);
        }
    }

    void OnNotify(const FrameNotifyMsg & notify) override {
        const u32 bag = notify.childCode;
        if (bag >= BAG_COUNT) return;
        if (const auto * clicked = notify.As<BtnClicked>(); clicked && !clicked->isDoubleClick)
            Notify(BagChosen{bag});
        if (notify.Is<InvSlotHeldOver>()) Notify(BagHeldOver{bag});
        if (const auto * drop = notify.As<InvSlotDrop>()) OnSlotDrop(*drop, bag);
    }
    void OnSlotDrop(const InvSlotDrop & drop, u32 bag) {
        u32 containedItemCount = 0;
        const bool isEmptySlot = !ItemCliGetBagContainer(bag);
        const u32 sourceBag = ItemCliBagItemGetBag(drop.item, &containedItemCount);
        const u32 equipSlot = ItemCliGetEquippedSlot(drop.item);
        if (sourceBag < ITEM_BAGS) {  // a bag from another slot: if empty, it can be put into this one
            containedItemCount || isEmptySlot ? ItemCliMoveBag(sourceBag, bag)
                                              : ItemCliMoveBagItem(drop.item, bag, ITEM_ANY_SLOT);
        } else if (isEmptySlot && ItemCliGetData(drop.item).type == ITEM_TYPE_BAG) {
            ItemCliEquipBag(drop.item, bag);
        } else if (equipSlot < ITEM_EQUIP_SLOTS) {
            GmItemUnequipToBag(GmItemInventoryGetAgent(ItemCliGetInventoryId(drop.item)), equipSlot, bag,
                               ITEM_ANY_SLOT);
        } else {
            InvRequestMove(drop.item, bag, ITEM_ANY_SLOT, drop.isSplit);
        }
    }

    u32 m_openBag = ITEM_BAGS;
};

}  // namespace

void InvBagsProc(const FrameMsg & msg) { UiCtlInstanceProc<CInvBags>(msg); }
void InvBagsSetOpen(FrameId bags, u32 bag) { CtlCall(bags, &CInvBags::SetOpenBag, bag); }
