#include "qv/ui/game/inventory/invbag.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/char/chcli.h"
#include "qv/const/constcolor.h"
#include "qv/const/constitem.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/pref/prapi.h"
#include "qv/trade/trdcli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/game/inventory/invart.h"
#include "qv/ui/game/inventory/invslot.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <vector>

void InvRequestMove(u32 item, u32 bag, u32 slot, bool isSplit) {
    FrameBroadcast(ItemMove{item, bag, slot, isSplit && ItemCliGetQuantity(item) > 1});
}

namespace {

constexpr Coord2f SLOT_SPACING = {41, 50};
constexpr f32 MARGIN_LEFT = 4, BORDER = 4;
constexpr u32 MIN_COLUMNS = 5;
constexpr u32 SOUND_DYE = 91614, SOUND_TOOL = 91617;

class CInvBag final : public UiCtlInstance {
    static constexpr u32 CHILD_FIRST_SLOT = 2;

    void OnCreate(FrameParam param) override;
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND) && !HasStyle(INV_BAG_CONTINUES))
            UiArtDraw(Id(), draw.clientRect, SKIN_PANEL_SUNKEN, FRAME_LAYER_BACKGROUND);
    }
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & msg) override;
    void OnNotify(const FrameNotifyMsg & notify) override;

    struct SlotGrid {
        u32 columns;
        u32 firstColumn;  // of this bag's first slot
    };
    SlotGrid GetGrid(f32 width) const;

    bool HasStyle(u32 style) const { return FrameTestStyles(Id(), style) != 0; }
    std::span<const u32> GetItems() const { return ItemCliGetBagItems(m_bag); }

    bool IsThisBag(u32 inventory, u32 bag) const {
        return inventory == ItemCliInventoryGetPlayer() && bag == m_bag;
    }

    void ShowBagName();
    void UpdateSlotCount();
    void RefreshSlot(u32 slotIndex);
    void RefreshAllSlots() {
        for (u32 slotIndex = 0; slotIndex < m_slots.size(); ++slotIndex) RefreshSlot(slotIndex);
    }
    template <class Function>
    void ForEachSlotWithItem(u32 item, Function function) {
        for (u32 slotIndex = 0; slotIndex < m_slots.size(); ++slotIndex)
            if (item && InvSlotGetItem(m_slots[slotIndex]) == item) function(slotIndex);
    }

    void OnItemPlaced(const ItemPlaced & event) {
        if (IsThisBag(event.inventory, event.bag)) RefreshSlot(event.slot);
    }
    void OnItemRemoved(const ItemRemoved & event) {
        if (IsThisBag(event.inventory, event.bag)) RefreshSlot(event.slot);
    }
    void OnBagReplaced(const BagReplaced & event) {
        if (IsThisBag(event.inventory, event.bag)) RefreshAllSlots();
    }
    void OnBagResized(const BagResized & event) {
        if (IsThisBag(event.inventory, event.bag)) UpdateSlotCount();
    }
    void OnBagsSwapped(const BagsSwapped & event) {
        if (IsThisBag(event.inventory, event.bag) || IsThisBag(event.inventory, event.otherBag))
            FrameDestroy(Id());
    }
    void OnBagRemoved(const BagRemoved & event) {
        if (IsThisBag(event.inventory, event.bag)) FrameDestroy(Id());
    }
    void OnItemChanged(const ItemChanged & event) {
        ForEachSlotWithItem(event.item, [&](u32 slotIndex) { RefreshSlot(slotIndex); });
    }
    void OnTradeItemAdded(const TradeItemAdded & event) {
        ForEachSlotWithItem(event.item, [&](u32 slotIndex) { InvSlotSetOffered(m_slots[slotIndex], true); });
    }
    void OnTradeItemRemoved(const TradeItemRemoved & event) {
        ForEachSlotWithItem(event.item, [&](u32 slotIndex) { InvSlotSetOffered(m_slots[slotIndex], false); });
    }
    void OnPrefFlag(const PrefMsgFlag & event) {
        if (event.pref != PREF_FLAG_BAGS_RARITY) return;
        for (const FrameId slot : m_slots) FrameContentClear(slot);
    }
    void OnAddItem(const InvBagAddItem & event) {
        InvRequestMove(event.item, m_bag, ITEM_ANY_SLOT, event.isSplit);
    }

    void OnDoubleClick(u32 item, FrameId slot);
    void UseItem(u32 item, FrameId slot);
    void StartToolUse(u32 item, FrameId slot);

    u32 m_bag = ITEM_BAGS;
    std::vector<FrameId> m_slots;
};

void CInvBag::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<u32>())) return;
    m_bag = *param.As<u32>();
    FrameIgnoreMouse(Id());
    UpdateSlotCount();
    ShowBagName();
    Handle<InvBagAddItem>(&CInvBag::OnAddItem);
    Listen<ItemPlaced>(&CInvBag::OnItemPlaced);
    Listen<ItemRemoved>(&CInvBag::OnItemRemoved);
    Listen<BagReplaced>(&CInvBag::OnBagReplaced);
    Listen<BagResized>(&CInvBag::OnBagResized);
    Listen<BagsSwapped>(&CInvBag::OnBagsSwapped);
    Listen<BagRemoved>(&CInvBag::OnBagRemoved);
    Listen<ItemChanged>(&CInvBag::OnItemChanged);
    Listen<TradeItemAdded>(&CInvBag::OnTradeItemAdded);
    Listen<TradeItemRemoved>(&CInvBag::OnTradeItemRemoved);
    Listen<PrefMsgFlag>(&CInvBag::OnPrefFlag);
    if (!HasStyle(INV_BAG_NO_FRAME)) FrameSubclass(Id(), UiCtlTitledPanelProc);
}

void CInvBag::ShowBagName() {
    if (!ItemCliBagSlotIsCarried(m_bag)) return;
    const CodedChar * const name = ItemCliGetName(ItemCliGetBagContainer(m_bag));
    if (!name) return;
    FrameSetTitle(Id(), name);
}

void CInvBag::UpdateSlotCount() {
    const usize slotCount = GetItems().size();
    for (; m_slots.size() > slotCount; m_slots.pop_back()) FrameDestroy(m_slots.back());
    while (m_slots.size() < slotCount)
        m_slots.push_back(FrameCreate(Id(), FRAME_STYLE_NONE,
                                      CHILD_FIRST_SLOT + static_cast<u32>(m_slots.size()), InvSlotProc));
    RefreshAllSlots();
    FrameRelayout(Id());
}

void CInvBag::RefreshSlot(u32 slotIndex) {
    constexpr InvSlotFlags FLAGS =
        INV_SLOT_TAKES_EMPTY_BAGS | INV_SLOT_TAKES_ITEMS | INV_SLOT_REFUSES_EQUIPPED | INV_SLOT_SHOWS_COUNT;
    if (slotIndex >= m_slots.size() || slotIndex >= GetItems().size()) return;
    const u32 item = GetItems()[slotIndex];
    InvSlotSetItem(m_slots[slotIndex], item);
    InvSlotSetFlags(m_slots[slotIndex], item && ItemCliGetMarkFlag(item) ? FLAGS | INV_SLOT_BADGE : FLAGS);
    InvSlotSetOffered(m_slots[slotIndex], item && TradeCliIsOffered(item));
}

// --- layout

CInvBag::SlotGrid CInvBag::GetGrid(f32 width) const {
    u32 columns = MIN_COLUMNS, previousSlotCount = 0;
    if (HasStyle(INV_BAG_FITS_WIDTH))
        columns = std::max(columns, static_cast<u32>(std::max(width, 0.0f) / SLOT_SPACING.x));
    if (HasStyle(INV_BAG_CONTINUES))
        for (u32 bag = 0; bag < m_bag; ++bag) previousSlotCount += ItemCliGetBagSize(bag);
    return {columns, previousSlotCount % columns};
}

void CInvBag::OnSize(const FrameMsgSize & msg) {
    const SlotGrid grid = GetGrid(msg.size.x);
    u32 column = grid.firstColumn;
    const f32 border = !HasStyle(INV_BAG_CONTINUES) ? BORDER : column ? 0 : SLOT_SPACING.y - INV_SLOT_SIZE.y;
    f32 y = msg.size.y - border - (column ? 0 : INV_SLOT_SIZE.y);
    for (const FrameId slot : m_slots) {
        FrameSetRect(slot, {MARGIN_LEFT + SLOT_SPACING.x * static_cast<f32>(column), y}, INV_SLOT_SIZE);
        if (++column < grid.columns) continue;
        column = 0;
        y -= SLOT_SPACING.y;
    }
}

void CInvBag::OnMeasure(FrameMsgMeasure & msg) {
    constexpr f32 BORDERS = 6;  // both sides
    const SlotGrid grid = GetGrid(msg.limit.x);
    const u32 slotCount = static_cast<u32>(m_slots.size()),
              slotsInFirstRow = grid.firstColumn ? grid.columns - grid.firstColumn : 0;
    const u32 rows =
        slotCount > slotsInFirstRow ? (slotCount - slotsInFirstRow + grid.columns - 1) / grid.columns : 0;
    msg.size.x = SLOT_SPACING.x * static_cast<f32>(grid.columns) + BORDERS;
    msg.size.y =
        rows ? SLOT_SPACING.y * static_cast<f32>(rows) + (HasStyle(INV_BAG_CONTINUES) ? 0 : BORDERS) : 1;
}

// --- input

void CInvBag::OnNotify(const FrameNotifyMsg & notify) {
    const u32 slotIndex = notify.childCode - CHILD_FIRST_SLOT;
    if (slotIndex >= m_slots.size() || notify.frame != m_slots[slotIndex]) return;
    if (const auto * draggedPage = notify.As<GmDragPage>())
        ItemCliMoveItem(draggedPage->item, draggedPage->page, m_bag, slotIndex);
    if (const auto * drop = notify.As<InvSlotDrop>())
        InvRequestMove(drop->item, m_bag, slotIndex, drop->isSplit);
    if (const auto * clicked = notify.As<BtnClicked>(); clicked && clicked->isDoubleClick)
        OnDoubleClick(InvSlotGetItem(notify.frame), notify.frame);
    if (notify.Is<DragEnded>()) Forward(notify);
}

void CInvBag::OnDoubleClick(u32 item, FrameId slot) {
    if (!ItemCliValidate(item)) return;
    const ItemData data = ItemCliGetData(item);
    if (data.flags & ITEM_USABLE) {
        UseItem(item, slot);
    } else if (ItemCliIsEquippable(item)) {
        // The equipment window answers with the character or hero that it shows.
        InventoryAgentQuery query = {CharCliAgentGetControlled()};
        FrameBroadcast(query);
        FrameBroadcast(ItemEquip{item, query.agent});
    } else if (data.type == ITEM_TYPE_BAG) {
        ItemCliEquipBag(item, ITEM_ANY_SLOT);
    }
}

HandleOwner<HGrTexture> LoadCursor(const SkinArt & art, u32 flags = GR_TEXTURE_BLIT_SOURCE) {
    return GrTextureCreateFromFile(FilePath(art.file), flags | GR_TEXTURE_NO_MIPS);
}

void CInvBag::UseItem(u32 item, FrameId slot) {
    const ItemData data = ItemCliGetData(item);
    if (ItemCliIsUsedImmediately(item)) {
        ItemCliUseItem(item);
    } else if (data.type == ITEM_TYPE_UPGRADE) {
        InvSlotStartUseDrag(slot, GM_DRAG_UPGRADE, LoadCursor(INV_CURSOR_UPGRADE));
    } else if (data.type == ITEM_TYPE_DYE) {
        const HandleOwner<HGrTexture> cursor =
            LoadCursor(INV_CURSOR_DYE, GR_TEXTURE_BLIT_SOURCE | GR_TEXTURE_ENABLE_MODIFICATION);
        if (!ConstItemColorIsIdentity(data.color, data.flags))
            GrTextureAdjustColor(cursor, ConstItemColorGetShift(data.color, data.flags));
        UiPlaySound(SOUND_DYE);
        InvSlotStartUseDrag(slot, GM_DRAG_USE_DYE, cursor);
    } else if (data.type == ITEM_TYPE_TARGET) {
        InvSlotStartUseDrag(slot, GM_DRAG_TARGET, LoadCursor(INV_CURSOR_DYE));
    } else if (data.type == ITEM_TYPE_TOOL) {
        StartToolUse(item, slot);
    }
}

void CInvBag::StartToolUse(u32 item, FrameId slot) {
    const u32 usage = ItemCliGetUsageKind(item);
    if (usage >= ITEM_USAGE_NONE) return;
    UiPlaySound(SOUND_TOOL);
    switch (usage) {
    case ITEM_USAGE_SALVAGE:
    case ITEM_USAGE_SALVAGE_MATERIALS:
    case ITEM_USAGE_SALVAGE_UPGRADES: return InvSlotStartUseDrag(slot, GM_DRAG_SALVAGE, nullptr);
    case ITEM_USAGE_KIT: return InvSlotStartUseDrag(slot, GM_DRAG_KIT, LoadCursor(INV_CURSOR_KIT));
    default: return InvSlotStartUseDrag(slot, GM_DRAG_KIT, LoadCursor(INV_CURSOR_UPGRADE));
    }
}

}  // namespace

void InvBagProc(const FrameMsg & msg) { UiCtlInstanceProc<CInvBag>(msg); }
