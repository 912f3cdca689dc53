// Equipment of the player's character or a hero, around a preview of the model.
#include "engine/controls/ctlbtn.h"
#include "qv/char/chcli.h"
#include "qv/char/chclidisplay.h"
#include "qv/char/chclihero.h"
#include "qv/const/constitem.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/hero/gmagentdoll.h"
#include "qv/ui/game/inventory/gmgold.h"
#include "qv/ui/game/inventory/invart.h"
#include "qv/ui/game/inventory/inventory.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/inventory/invslot.h"
#include "qv/ui/game/templates/tmplmenu.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"

namespace {

enum ChildCode : u32 {
    CHILD_WEAPON_SETS,
    CHILD_DOLL,
    CHILD_FIRST_SLOT,  // equipment slots
    CHILD_GOLD = CHILD_FIRST_SLOT + u32{ITEM_EQUIP_SLOTS},
    CHILD_PVP_ITEMS,
    CHILD_CAPE,
    CHILD_TEMPLATES,
    CHILD_FIRST_DISPLAY,
};
constexpr u32 SlotChildCode(u32 slot) { return CHILD_FIRST_SLOT + slot; }
constexpr u32 DisplayChildCode(u32 piece) { return CHILD_FIRST_DISPLAY + piece; }
constexpr u32 PIECES[DISPLAY_PIECES] = {DISPLAY_CAPE, DISPLAY_HEAD, DISPLAY_COSTUME, DISPLAY_COSTUME_HEAD};
constexpr u32 PLAIN_BUTTON = CTLBTN_STYLE_PLAIN;
constexpr UiChild CHILDREN[] = {
    {CHILD_DOLL, u"Doll", GmAgentDollProc},
    {SlotChildCode(EQUIP_MAIN_HAND), u"PrimaryHand", InvSlotProc},
    {SlotChildCode(EQUIP_OFF_HAND), u"SecondaryHand", InvSlotProc},
    {SlotChildCode(EQUIP_CHEST), u"ChestArmor", InvSlotProc},
    {SlotChildCode(EQUIP_LEGS), u"LegArmor", InvSlotProc},
    {SlotChildCode(EQUIP_HEAD), u"Helm", InvSlotProc},
    {SlotChildCode(EQUIP_FEET), u"Boots", InvSlotProc},
    {SlotChildCode(EQUIP_HANDS), u"Gloves", InvSlotProc},
    {SlotChildCode(EQUIP_COSTUME), u"Costume1", InvSlotProc},
    {SlotChildCode(EQUIP_COSTUME_HEAD), u"Costume2", InvSlotProc},
    {CHILD_CAPE, u"Cape", InvSlotProc},
    {CHILD_WEAPON_SETS, u"ConfigEquipSets", UiCtlBtnProc, TextId{1160}, PLAIN_BUTTON, UI_BTN_LIGHT},
    {CHILD_GOLD, u"Gold", GmGoldProc, TEXT_EMPTY, GM_GOLD_OF_CHARACTER | GM_GOLD_LEFT},
    {.code = DisplayChildCode(DISPLAY_CAPE), .name = u"VisCape", .proc = InvDisplayProc, .param = &PIECES[0]},
    {.code = DisplayChildCode(DISPLAY_HEAD), .name = u"VisHelm", .proc = InvDisplayProc, .param = &PIECES[1]},
    {.code = DisplayChildCode(DISPLAY_COSTUME),
     .name = u"VisCostume1",
     .proc = InvDisplayProc,
     .param = &PIECES[2]},
    {.code = DisplayChildCode(DISPLAY_COSTUME_HEAD),
     .name = u"VisCostume2",
     .proc = InvDisplayProc,
     .param = &PIECES[3]},
    {CHILD_TEMPLATES, u"SaveLoad", TmplMenuProc},
    // Must be last: only for PvP.
    {CHILD_PVP_ITEMS, u"PvpItem", UiCtlBtnProc, TextId{50515}, PLAIN_BUTTON, UI_BTN_LIGHT},
};
constexpr InvSlotKind EMPTY_KINDS[ITEM_EQUIP_SLOTS] = {
    INV_SLOT_MAIN_HAND, INV_SLOT_OFF_HAND, INV_SLOT_CHEST,   INV_SLOT_LEGS,        INV_SLOT_HEAD,
    INV_SLOT_FEET,      INV_SLOT_HANDS,    INV_SLOT_COSTUME, INV_SLOT_COSTUME_HEAD};

class CInvEquipment final : public UiCtlInstance {
public:
    void SetAgent(u32 agent);

private:
    void OnCreate(FrameParam) override;
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.clientRect, IsHero() ? INV_ART_HERO : INV_ART_SELF, FRAME_LAYER_BACKGROUND);
    }
    void OnNotify(const FrameNotifyMsg & notify) override;

    bool IsHero() const { return m_agent && m_agent != CharCliAgentGetControlled(); }
    void OnAgentQuery(InventoryAgentQuery & query) {
        if (m_agent) query.agent = m_agent;
    }

    void RefreshSlot(u32 slot);
    void RefreshSlotsWithItem(u32 item);
    void OnItemEquipped(const ItemEquipped & event) { RefreshSlotsWithItem(event.item); }
    void OnItemUnequipped(const ItemUnequipped & event) { RefreshSlotsWithItem(event.item); }
    void OnItemChanged(const ItemChanged & event) { RefreshSlotsWithItem(event.item); }
    void RefreshCape();
    void OnGuildStatus(const GuildStatusChanged & event) {
        if (!event.guild || event.guild == GuildCliGetPlayerGuildId()) RefreshCape();
    }

    u32 m_agent = 0;
};

void CInvEquipment::OnCreate(FrameParam) {
    const bool canCreatePvpItems = CharCliPlayerIsPvp() && MissionCliGetMap() == MISSION_MAP_OUTPOST;
    FrameIgnoreMouse(Id());
    // The last child is the button that creates PvP items.
    if (!CreateChildren(CHILDREN, ArrayLength(CHILDREN) - !canCreatePvpItems, u"Inventory-Equipment")) return;
    // Above the slots, it would take their mouse input.
    FrameSetDepth(Child(CHILD_DOLL), FRAME_DEPTH_BELOW);
    Listen<InventoryAgentQuery>(&CInvEquipment::OnAgentQuery);
    Listen<ItemEquipped>(&CInvEquipment::OnItemEquipped);
    Listen<ItemUnequipped>(&CInvEquipment::OnItemUnequipped);
    Listen<ItemChanged>(&CInvEquipment::OnItemChanged);
    Listen<GuildLoaded>(&CInvEquipment::RefreshCape);
    Listen<GuildCleared>(&CInvEquipment::RefreshCape);
    Listen<GuildStatusChanged>(&CInvEquipment::OnGuildStatus);
    TmplMenuSetType(Child(CHILD_TEMPLATES), TEMPLATE_EQUIPMENT);
    FrameSetTipPlacement(Child(CHILD_CAPE), FRAME_TIP_TOP | FRAME_TIP_LEFT,
                         FRAME_TIP_BOTTOM | FRAME_TIP_RIGHT);
    FrameShow(Child(CHILD_TEMPLATES), CharCliPlayerIsPvp());
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
        InvSlotSetEquipMask(Child(SlotChildCode(slot)), 1u << slot);
        RefreshSlot(slot);
    }
    RefreshCape();
}

void CInvEquipment::SetAgent(u32 agent) {
    if (!CtlSetIfChanged(&m_agent, agent)) return;
    for (const u32 code :
         {u32{CHILD_WEAPON_SETS}, u32{CHILD_GOLD}, u32{CHILD_CAPE}, SlotChildCode(EQUIP_COSTUME),
          SlotChildCode(EQUIP_COSTUME_HEAD), DisplayChildCode(DISPLAY_HEAD),
          DisplayChildCode(DISPLAY_COSTUME), DisplayChildCode(DISPLAY_COSTUME_HEAD)})
        FrameShow(Child(code), !IsHero());
    RefreshCape();
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) RefreshSlot(slot);
    GmAgentDollSetAgent(Child(CHILD_DOLL), m_agent);
    TmplMenuSetAgent(Child(CHILD_TEMPLATES), m_agent);
    FrameContentClear(Id());
}

void CInvEquipment::RefreshSlot(u32 slot) {
    const u32 inventory = GmItemAgentGetInventory(m_agent);
    const FrameId frame = Child(SlotChildCode(slot));
    const bool isWeapon = (1u << slot & EQUIP_MASK_WEAPONS) != 0;
    bool isActive = true;
    const u32 item = inventory ? ItemCliInventoryGetEquipped(inventory, slot, &isActive) : 0;
    InvSlotFlags flags = INV_SLOT_PLAIN;
    if (item && !isActive) flags = flags | INV_SLOT_INACTIVE;
    if (isWeapon) flags = flags | INV_SLOT_TIP_BESIDE;
    if (!isWeapon && IsHero()) flags = flags | INV_SLOT_NO_DRAG;
    InvSlotSetItem(frame, item);
    InvSlotSetFlags(frame, flags);
    InvSlotSetKind(frame, item ? INV_SLOT_EQUIPPED : EMPTY_KINDS[slot]);
}

// Refreshes the slot that shows the item, and the slot that it is in now.
void CInvEquipment::RefreshSlotsWithItem(u32 item) {
    const u32 inventory = GmItemAgentGetInventory(m_agent);
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot)
        if (InvSlotGetItem(Child(SlotChildCode(slot))) == item ||
            (inventory && ItemCliInventoryGetEquipped(inventory, slot, nullptr) == item))
            RefreshSlot(slot);
}

void CInvEquipment::RefreshCape() {
    constexpr u32 STATUS_HAS_TABARD = 20;
    constexpr TextId TEXT_CAPE{804}, TEXT_NO_CAPE{805};
    const u32 guild = GuildCliGetPlayerGuildId();
    const bool hasCape = guild && GuildCliGetStatus(guild) >= STATUS_HAS_TABARD;
    const CodedChar * const tip = TextEncode(hasCape ? TEXT_CAPE : TEXT_NO_CAPE);
    InvSlotSetKind(Child(CHILD_CAPE), hasCape ? INV_SLOT_CAPE : INV_SLOT_NO_CAPE);
    UiTipSet(Child(CHILD_CAPE), tip);
    FrameShow(Child(DisplayChildCode(DISPLAY_CAPE)), hasCape && !IsHero());
}

void CInvEquipment::OnNotify(const FrameNotifyMsg & notify) {
    const u32 code = notify.childCode, slot = code - CHILD_FIRST_SLOT;
    const auto * clicked = notify.As<BtnClicked>();
    const bool isClick = clicked && !clicked->isDoubleClick;  // the second click would close the window again
    if (code == CHILD_WEAPON_SETS && isClick) Notify(WeaponSetsRequested{});
    if (code == CHILD_PVP_ITEMS && isClick) Notify(PvpItemsRequested{});
    const auto * equip = notify.As<InvSlotEquip>();
    if (equip && slot < ITEM_EQUIP_SLOTS && m_agent && equip->item != InvSlotGetItem(notify.frame))
        FrameBroadcast(ItemEquip{equip->item, m_agent});
}

}  // namespace

void InvEquipmentProc(const FrameMsg & msg) { UiCtlInstanceProc<CInvEquipment>(msg); }
void InvEquipmentSetAgent(FrameId equipment, u32 agent) {
    CtlCall(equipment, &CInvEquipment::SetAgent, agent);
}
