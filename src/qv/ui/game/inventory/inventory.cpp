#include "qv/ui/game/inventory/inventory.h"
#include "qv/char/chcli.h"
#include "qv/const/constkey.h"
#include "qv/item/itcliinv.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/hero/gmposse.h"
#include "qv/ui/game/inventory/invbag.h"
#include "qv/ui/game/view/gmwindows.h"
#include <utility>

namespace {

constexpr u32 NO_BAG = ITEM_BAGS;

class CInventory final : public GmDockPanel {
public:
    void OnAllBagsOpened() {
        if (m_openBag < ITEM_BAGS) ShowBag(BAG_EQUIPMENT);
    }
    void OnAllBagsClosed() {
        if (GetSavedBag() < CARRIED_BAGS) ShowBag(GetSavedBag());
    }
    void OpenBag(u32 bag) {
        if (!AreAllBagsOpen()) ShowBag(bag);
    }

private:
    enum ChildCode : u32 {  // lower child codes are bags
        CHILD_BAGS = 6,
        CHILD_EQUIPMENT,
        CHILD_SEPARATOR,
        CHILD_POSSE,
    };
    static constexpr u32 CARRIED_BAGS = BAG_EQUIPMENT + 1, BAG_KEYS = BAG_EQUIPMENT;
    static constexpr UiChild CHILDREN[] = {
        {CHILD_BAGS, u"", InvBagsProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_EQUIPMENT, u"", InvEquipmentProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_SEPARATOR, u"", UiCtlSeparatorProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_POSSE, u"", GmPosseProc, TEXT_EMPTY, FRAME_STYLE_SIZED}};

    void OnCreate(FrameParam) override;
    bool NeedsBagBesideEquipment() const;
    void OnLayout(GmDockLayout & layout) override;
    void OnKeyDown(const FrameMsgKeyDown & msg) override;
    void OnDragOver(FrameMsgDragOver & drag) {
        drag.result = drag.type == GM_DRAG_STORAGE_GOLD ? GM_DROP_TAKE : GM_DROP_REFUSED;
    }
    void OnDrop(const FrameMsgDrop &) {}  // the storage window withdraws the gold

    // --- open bag
    bool AreAllBagsOpen() const {  // the window with all bags is open
        IsAllBagsWindowOpen query;
        FrameNotify(Id(), query);
        return query.isOpen;
    }
    static u32 GetSavedBag() {
        const u32 value = PrefGetValue(PREF_VALUE_INVENTORY_BAG);
        return value ? value - 1 : NO_BAG;
    }
    void SetOpenBag(u32 bag);
    void ShowBag(u32 bag);
    void OpenRequestedBag(u32 bag) {
        if (bag != BAG_EQUIPMENT) Notify(GmInventoryBagRequested{});
        ShowBag(bag);
    }
    void DestroyHiddenBags();  // after a drag: its source bag is only hidden until then

    void OnBagsSwapped(const BagsSwapped & event) {
        if (event.inventory == ItemCliInventoryGetPlayer() &&
            (event.bag == m_openBag || event.otherBag == m_openBag))
            SetOpenBag(NO_BAG);
    }
    void OnBagRemoved(const BagRemoved & event) {
        if (event.inventory == ItemCliInventoryGetPlayer() && event.bag == m_openBag) SetOpenBag(NO_BAG);
    }

    // --- children
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.childCode < CARRIED_BAGS && notify.Is<DragEnded>()) DestroyHiddenBags();
        if (notify.Is<WeaponSetsRequested>() || notify.Is<PvpItemsRequested>()) Forward(notify);
    }
    void OnBagChosen(const BagChosen & chosen) { OpenRequestedBag(chosen.bag); }
    void OnBagHeldOver(const BagHeldOver & held);
    void OnAgentChosen(const AgentChosen & chosen) { ShowAgent(chosen.agent); }
    void ShowAgent(u32 agent);

    u32 m_openBag = NO_BAG;
};

void CInventory::OnCreate(FrameParam) {
    FrameSetMouseFlags(Id(), FRAME_MOUSE_LEFT | FRAME_MOUSE_DROP);
    if (!CreateChildren(CHILDREN)) return;
    HandleChild(CHILD_BAGS, &CInventory::OnBagChosen);
    HandleChild(CHILD_BAGS, &CInventory::OnBagHeldOver);
    HandleChild(CHILD_POSSE, &CInventory::OnAgentChosen);
    Handle<FrameMsgDragOver>(&CInventory::OnDragOver);
    Handle<FrameMsgDrop>(&CInventory::OnDrop);
    Listen<BagsSwapped>(&CInventory::OnBagsSwapped);
    Listen<BagRemoved>(&CInventory::OnBagRemoved);
    for (u32 bag = 0; bag < BAG_KEYS; ++bag)
        FrameRegisterKey(Id(), CONST_KEY_BAG1 + bag, FRAME_KEY_ANY_MODIFIERS);
    if (AreAllBagsOpen())
        ShowBag(BAG_EQUIPMENT);
    else if (GetSavedBag() < CARRIED_BAGS)
        ShowBag(GetSavedBag());
    ShowAgent(GmPosseGetAgent(Child(CHILD_POSSE)));
}

// With a large font, the window would be higher than the screen.
bool CInventory::NeedsBagBesideEquipment() const {
    constexpr f32 FRAME_HEIGHT = 50;  // title, borders and spacing
    f32 height = FRAME_HEIGHT;
    for (const u32 child : {u32{CHILD_POSSE}, u32{CHILD_EQUIPMENT}, u32{CHILD_BAGS}, m_openBag})
        height += FrameCalcSize(Child(child)).y;
    return height > FrameGetGeometry(FRAME_ROOT).size.y;
}

void CInventory::OnLayout(GmDockLayout & layout) {
    constexpr f32 SEPARATOR_SPACING = 2, SPACING = 5, BAG_MARGIN = 8;
    const bool hasBag = m_openBag < ITEM_BAGS && Child(m_openBag),
               isBagBeside = hasBag && NeedsBagBesideEquipment();
    if (isBagBeside) {
        layout.Add(Child(m_openBag), GM_DOCK_RIGHT_TOP);
        layout.AddSpace(BAG_MARGIN, FRAME_MARGIN_RIGHT);
    }
    const f32 width = FrameCalcSize(Child(CHILD_EQUIPMENT)).x;
    layout.Add(Child(CHILD_POSSE), GM_DOCK_TOP, GmDockLayout::Width(width));
    layout.AddSpace(SEPARATOR_SPACING, FRAME_MARGIN_TOP);
    layout.Add(Child(CHILD_SEPARATOR), GM_DOCK_TOP_ROW);
    layout.Add(Child(CHILD_EQUIPMENT), GM_DOCK_TOP);
    layout.AddSpace(SPACING, FRAME_MARGIN_TOP);
    layout.Add(Child(CHILD_BAGS), GM_DOCK_TOP);
    if (!hasBag || isBagBeside) return;
    layout.AddSpace(BAG_MARGIN, FRAME_MARGIN_TOP);
    layout.Add(Child(m_openBag), GM_DOCK_TOP);
}

// --- open bag

void CInventory::SetOpenBag(u32 bag) {
    m_openBag = bag;
    InvBagsSetOpen(Child(CHILD_BAGS), bag);
    FrameRelayout(Id());
}

void CInventory::DestroyHiddenBags() {
    for (u32 bag = 0; bag < CARRIED_BAGS; ++bag)
        if (bag != m_openBag) DestroyChild(bag);
}

void CInventory::ShowBag(u32 bag) {
    if (bag == m_openBag) return;
    if (m_openBag < ITEM_BAGS) DestroyChild(m_openBag);
    if (bag >= CARRIED_BAGS || !ItemCliGetBagContainer(bag)) return SetOpenBag(NO_BAG);
    if (Child(bag))
        FrameShow(Child(bag), true);
    else
        FrameCreate(Id(), FRAME_STYLE_SIZED, bag, InvBagProc, &bag);
    SetOpenBag(bag);
    if (!AreAllBagsOpen()) PrefSetValue(PREF_VALUE_INVENTORY_BAG, bag + 1);  // 0: none
    Notify(BagChosen{bag});
}

// Hides the source bag of the drag: destroying it would cancel the drag.
void CInventory::OnBagHeldOver(const BagHeldOver & held) {
    const u32 bag = held.bag;
    if (bag == m_openBag || !ItemCliGetBagContainer(bag) || AreAllBagsOpen()) return;
    if (m_openBag < ITEM_BAGS && Child(m_openBag)) FrameShow(Child(m_openBag), false);
    m_openBag = NO_BAG;
    ShowBag(bag);
}

void CInventory::OnKeyDown(const FrameMsgKeyDown & msg) {
    const u32 bag = msg.key.key - CONST_KEY_BAG1;
    if (bag >= BAG_KEYS) return;
    SkipBaseProc();
    if (ItemCliGetBagContainer(bag)) OpenRequestedBag(bag);
}

// --- character or hero

void CInventory::ShowAgent(u32 agent) {
    constexpr TextId TEXT_INVENTORY{849}, TEXT_TITLE_WITH_NAME{51772};
    const CodedChar * const title = TextEncode(TEXT_INVENTORY);
    const CodedChar * const name = agent ? CharCliAgentGetName(agent) : nullptr;
    InvEquipmentSetAgent(Child(CHILD_EQUIPMENT), agent);
    FrameSetTitle(Id(), name ? TextEncode(TEXT_TITLE_WITH_NAME, {{TEXT_CODED1, title}, {TEXT_CODED2, name}})
                             : title);
}

}  // namespace

void InventoryProc(const FrameMsg & msg) { UiCtlInstanceProc<CInventory>(msg); }
void GmInventoryAllBagsOpened(FrameId inventory) { CtlCall(inventory, &CInventory::OnAllBagsOpened); }
void GmInventoryAllBagsClosed(FrameId inventory) { CtlCall(inventory, &CInventory::OnAllBagsClosed); }
void GmInventoryOpenBag(FrameId inventory, u32 bag) { CtlCall(inventory, &CInventory::OpenBag, bag); }
