#include "qv/ui/game/inventory/inventory.h"
#include "qv/char/chcli.h"
#include "qv/const/constkey.h"
#include "qv/item/itcliinv.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/hero/gmposse.h"
#include "qv/ui/game/inventory/invbag.h"
#include "qv/ui/game/view/gmwindows.h"
#include <utility>

namespace {

class CInventory final : public GmDockPanel {
public:
    void AllBagsCame() {
        if (m_open < ITEM_BAGS) Open(BAG_EQUIPMENT);
    }
    void AllBagsWent() {
        if (StoredBag() < CARRIED) Open(StoredBag());
    }
    void OpenBag(u32 bag) {
        if (!HasAllBags()) Open(bag);
    }

private:
    enum ChildCode : u32 {  // below these: bags by their slots
        CHILD_BAGS = 6,
        CHILD_EQUIPMENT,
        CHILD_LINE,
        CHILD_POSSE,
    };
    static constexpr u32 CARRIED = BAG_EQUIPMENT + 1, KEYS = BAG_EQUIPMENT;
    static constexpr UiChild CHILDREN[] = {
        {CHILD_BAGS, u"", InvBagsProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_EQUIPMENT, u"", InvEquipmentProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_LINE, u"", UiCtlSeparatorProc, TEXT_EMPTY, FRAME_STYLE_SIZED},
        {CHILD_POSSE, u"", GmPosseProc, TEXT_EMPTY, FRAME_STYLE_SIZED}};

    void OnCreate(FrameParam) override;
    bool IsBagAside() const;
    void Place(GmDockLayout & place) override;
    void OnKeyDown(const FrameMsgKeyDown & msg) override;
    void OnDragOver(FrameMsgDragOver & drag) {
        drag.result = drag.type == GM_DRAG_STORAGE_GOLD ? GM_DROP_TAKE : GM_DROP_REFUSED;
    }
    void OnDrop(const FrameMsgDrop &) {}  // the storage's window takes it out

    // --- the open bag
    bool HasAllBags() const {  // another window shows them
        IsAllBagsWindowOpen ask;
        FrameNotify(Id(), ask);
        return ask.answer;
    }
    static u32 StoredBag() {  // ITEM_BAGS or more: none
        const u32 value = PrefGetValue(PREF_VALUE_INVENTORY_BAG);
        return value ? value - 1 : u32{ITEM_BAGS};
    }
    void SetOpen(u32 bag);
    void Open(u32 bag);
    void OpenByPlayer(u32 bag) {
        if (bag != BAG_EQUIPMENT) Notify(GmInventoryBagRequested{});
        Open(bag);
    }
    void Forget();  // bags that are hidden while something is dragged out of them

    void OnSwapped(const BagsSwapped & it) {
        if (it.inventory == ItemCliInventoryGetPlayer() && (it.bag == m_open || it.otherBag == m_open))
            SetOpen(ITEM_BAGS);
    }
    void OnBagGone(const BagRemoved & it) {
        if (it.inventory == ItemCliInventoryGetPlayer() && it.bag == m_open) SetOpen(ITEM_BAGS);
    }

    // --- its parts
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.childCode < CARRIED && notify.Is<DragEnded>()) Forget();
        if (notify.Is<WeaponSetsRequested>() || notify.Is<PvpItemsRequested>()) Forward(notify);
    }
    void OnChosen(const BagChosen & chosen) { OpenByPlayer(chosen.bag); }
    void OnHeldOver(const BagHeldOver & held);
    void OnAgent(const AgentChosen & chosen) { ShowAgent(chosen.agent); }
    void ShowAgent(u32 agent);

    u32 m_open = ITEM_BAGS;
};

void CInventory::OnCreate(FrameParam) {
    FrameSetMouseFlags(Id(), FRAME_MOUSE_LEFT | FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);
    if (!CreateChildren(CHILDREN)) return;
    HandleChild(CHILD_BAGS, &CInventory::OnChosen);
    HandleChild(CHILD_BAGS, &CInventory::OnHeldOver);
    HandleChild(CHILD_POSSE, &CInventory::OnAgent);
    Handle<FrameMsgDragOver>(&CInventory::OnDragOver);
    Handle<FrameMsgDrop>(&CInventory::OnDrop);
    Listen<BagsSwapped>(&CInventory::OnSwapped);
    Listen<BagRemoved>(&CInventory::OnBagGone);
    for (u32 bag = 0; bag < KEYS; ++bag)
        FrameRegisterKey(Id(), CONST_KEY_BAG1 + bag, FRAME_KEY_ANY_MODIFIERS);
    if (HasAllBags())
        Open(BAG_EQUIPMENT);
    else if (StoredBag() < CARRIED)
        Open(StoredBag());
    ShowAgent(GmPosseGetAgent(Child(CHILD_POSSE)));
}

// With large texts the screen is too low for all of it.
bool CInventory::IsBagAside() const {
    constexpr f32 FRAME = 50;  // its title, its rims, and what lies between the parts
    f32 height = FRAME;
    for (const u32 child : {u32{CHILD_POSSE}, u32{CHILD_EQUIPMENT}, u32{CHILD_BAGS}, m_open})
        height += FrameCalcSize(Child(child), {0, 0}).y;
    return height > FrameGetGeometry(FRAME_ROOT).size.y;
}

void CInventory::Place(GmDockLayout & place) {
    constexpr f32 NEAR = 2, BETWEEN = 5, AROUND_BAG = 8;
    const bool hasBag = m_open < ITEM_BAGS && Child(m_open), isAside = hasBag && IsBagAside();
    if (isAside) {
        place.Add(Child(m_open), GM_DOCK_RIGHT_TOP);
        place.AddSpace(AROUND_BAG, FRAME_MARGIN_RIGHT);
    }
    const f32 width = FrameCalcSize(Child(CHILD_EQUIPMENT), {0, 0}).x;
    place.Add(Child(CHILD_POSSE), GM_DOCK_TOP, GmDockLayout::Width(width));
    place.AddSpace(NEAR, FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_LINE), GM_DOCK_TOP_ROW);
    place.Add(Child(CHILD_EQUIPMENT), GM_DOCK_TOP);
    place.AddSpace(BETWEEN, FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_BAGS), GM_DOCK_TOP);
    if (!hasBag || isAside) return;
    place.AddSpace(AROUND_BAG, FRAME_MARGIN_TOP);
    place.Add(Child(m_open), GM_DOCK_TOP);
}

// --- the open bag

void CInventory::SetOpen(u32 bag) {
    m_open = bag;
    InvBagsSetOpen(Child(CHILD_BAGS), bag);
    FrameRelayout(Id());
}

void CInventory::Forget() {
    for (u32 bag = 0; bag < CARRIED; ++bag)
        if (bag != m_open) DestroyChild(bag);
}

void CInventory::Open(u32 bag) {
    if (bag == m_open) return;
    if (m_open < ITEM_BAGS) DestroyChild(m_open);
    if (bag >= CARRIED || !ItemCliGetBagContainer(bag)) return SetOpen(ITEM_BAGS);
    if (Child(bag))
        FrameShow(Child(bag), true);
    else
        FrameCreate(Id(), FRAME_STYLE_SIZED, bag, InvBagProc, &bag);
    SetOpen(bag);
    if (!HasAllBags())
        PrefSetValue(PREF_VALUE_INVENTORY_BAG, bag + 1);  // when these close, he finds what he had open
    Notify(BagChosen{bag});
}

// What is dragged goes on being so while the bag that it comes from is there, seen or not.
void CInventory::OnHeldOver(const BagHeldOver & held) {
    const u32 bag = held.bag;
    if (bag == m_open || !ItemCliGetBagContainer(bag) || HasAllBags()) return;
    if (m_open < ITEM_BAGS && Child(m_open)) FrameShow(Child(m_open), false);
    m_open = ITEM_BAGS;
    Open(bag);
}

void CInventory::OnKeyDown(const FrameMsgKeyDown & msg) {
    const u32 bag = msg.key.key - CONST_KEY_BAG1;
    if (bag >= KEYS) return;
    SkipBase();
    if (ItemCliGetBagContainer(bag)) OpenByPlayer(bag);
}

// --- whose equipment it is

void CInventory::ShowAgent(u32 agent) {
    constexpr TextId TEXT_INVENTORY{849}, TEXT_OF{51772};
    const CodedChar * const title = TextEncode(TEXT_INVENTORY);
    const CodedChar * const name = agent ? CharCliAgentGetName(agent) : nullptr;
    InvEquipmentSetAgent(Child(CHILD_EQUIPMENT), agent);
    FrameSetTitle(Id(), name ? TextEncode(TEXT_OF, {{TEXT_CODED1, title}, {TEXT_CODED2, name}}) : title);
}

}  // namespace

void InventoryProc(const FrameMsg & msg) { UiCtlInstanceProc<CInventory>(msg); }
void GmInventoryAllBagsOpened(FrameId inventory) { CtlCall(inventory, &CInventory::AllBagsCame); }
void GmInventoryAllBagsClosed(FrameId inventory) { CtlCall(inventory, &CInventory::AllBagsWent); }
void GmInventoryOpenBag(FrameId inventory, u32 bag) { CtlCall(inventory, &CInventory::OpenBag, bag); }
