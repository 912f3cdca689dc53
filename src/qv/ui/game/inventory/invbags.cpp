// The bags that the player carries, as places that take items, and the bin beside them.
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

constexpr u32 BAGS = BAG_EQUIPMENT + 1;

class CTrash final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_ASKS
    };

    void OnCreate(FrameParam) override {
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);
        Handle<FrameMsgDragOver>(&CTrash::OnDragOver);
        Handle<FrameMsgDrop>(&CTrash::OnDrop);
        HandleChild<DlgYes>(CHILD_ASKS, &CTrash::OnYes);
        Listen<ItemRemoved>(&CTrash::OnGone<ItemRemoved>);
        Listen<ItemUnequipped>(&CTrash::OnGone<ItemUnequipped>);
    }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {32, 32}; }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_IMAGE)) UiArtDraw(Id(), draw.client, INV_ART_TRASH, FRAME_LAYER_IMAGE);
    }

    static bool Takes(const FrameDrag & drag) {
        if (drag.type == GM_DRAG_ITEM) return true;
        u32 count = 0;
        return drag.type == GM_DRAG_BAG &&
               ItemCliBagItemGetBag(static_cast<u32>(drag.data), &count) != BAG_BACKPACK && !count;
    }
    void OnDragOver(FrameMsgDragOver & drag) {
        drag.result = Takes(drag) ? GM_DROP_DESTROY : GM_DROP_REFUSED;
    }
    void OnDrop(const FrameMsgDrop & drag) {
        constexpr TextId TEXT_DESTROY{793};
        const u32 item = static_cast<u32>(drag.data);
        if (!Takes(drag) || !ItemCliValidate(item)) return;
        const CodedChar * const name = ItemCliFormatQuantity(ItemCliGetName(item), ItemCliGetQuantity(item));
        const FrameId box =
            UiMessageCreate(Id(), CHILD_ASKS, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_WARNING,
                            TextEncode(TEXT_DESTROY, {{TEXT_CODED1, name}}));
        DlgMsgSetBtnText(box, DLGMSG_BTN_YES, TextEncode(TEXT_OK));
        DlgMsgSetBtnText(box, DLGMSG_BTN_NO, TextEncode(TEXT_CANCEL));
        FrameSetUserData(box, item);
    }
    void OnYes() { ItemCliDestroyItem(static_cast<u32>(FrameGetUserData(Child(CHILD_ASKS)))); }
    template <class Event>
    void OnGone(const Event & gone) {  // something else may get its number, and would be destroyed
        const FrameId box = Child(CHILD_ASKS);
        if (box && FrameGetUserData(box) == gone.item) FrameDestroy(box);
    }
};

class CInvBags final : public UiCtlInstance {
public:
    void SetOpen(u32 bag) {
        m_open = bag;
        Refresh();
    }

private:
    static constexpr u32 TRASH = BAGS;  // child codes: the bags' slots, then
    static constexpr UiChild CHILDREN[] = {
        {BAG_BACKPACK, u"Slot1", InvSlotProc},  {BAG_BELT_POUCH, u"Slot2", InvSlotProc},
        {BAG_1, u"Slot3", InvSlotProc},         {BAG_2, u"Slot4", InvSlotProc},
        {BAG_EQUIPMENT, u"Slot5", InvSlotProc}, {TRASH, u"Trash", UiCtlInstanceProc<CTrash>}};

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
        constexpr InvSlotKind KINDS[BAGS] = {INV_SLOT_BACKPACK, INV_SLOT_POUCH, INV_SLOT_BAG, INV_SLOT_BAG,
                                             INV_SLOT_POUCH};
        for (u32 bag = 0; bag < BAGS; ++bag) {
            InvSlotSetItem(Child(bag), ItemCliGetBagContainer(bag));
            InvSlotSetFlags(Child(bag),
                            INV_SLOT_TAKES_EMPTY_BAGS | INV_SLOT_TAKES_FULL_BAGS | INV_SLOT_TAKES_ITEMS);
            InvSlotSetKind(Child(bag), bag == m_open ? INV_SLOT_OPEN_BAG : KINDS[bag]);
        }
    }

    void OnNotify(const FrameNotifyMsg & notify) override {
        const u32 bag = notify.childCode;
        if (bag >= BAGS) return;
        if (const auto * clicked = notify.As<BtnClicked>(); clicked && !clicked->isDouble)
            Notify(BagChosen{bag});
        if (notify.Is<InvSlotHeldOver>()) Notify(BagHeldOver{bag});
        if (const auto * drop = notify.As<InvSlotDrop>()) Drop(*drop, bag);
    }
    void Drop(const InvSlotDrop & drop, u32 bag) {
        u32 count = 0;
        const bool isFree = !ItemCliGetBagContainer(bag);
        const u32 from = ItemCliBagItemGetBag(drop.item, &count);
        const u32 worn = ItemCliGetEquippedSlot(drop.item);
        if (from < ITEM_BAGS) {  // one of these bags: an empty one can lie in another
            count || isFree ? ItemCliMoveBag(from, bag) : ItemCliMoveBagItem(drop.item, bag, ITEM_ANY_SLOT);
        } else if (isFree && ItemCliGetData(drop.item).type == ITEM_TYPE_BAG) {
            ItemCliEquipBag(drop.item, bag);
        } else if (worn < ITEM_EQUIP_SLOTS) {
            GmItemUnequipToBag(GmItemInventoryGetAgent(ItemCliGetInventoryId(drop.item)), worn, bag,
                               ITEM_ANY_SLOT);
        } else {
            InvRequestMove(drop.item, bag, ITEM_ANY_SLOT, drop.isSplit);
        }
    }

    u32 m_open = ITEM_BAGS;
};

}  // namespace

void InvBagsProc(const FrameMsg & msg) { UiCtlInstanceProc<CInvBags>(msg); }
void InvBagsSetOpen(FrameId bags, u32 bag) { CtlCall(bags, &CInvBags::SetOpen, bag); }
