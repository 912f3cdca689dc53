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

void InvRequestMove(u32 item, u32 bag, u32 place, bool isSplit) {
    FrameBroadcast(ItemMove{item, bag, place, isSplit && ItemCliGetQuantity(item) > 1});
}

namespace {

constexpr Coord2f STEP = {41, 50};
constexpr f32 LEFT = 4, BORDER = 4;
constexpr u32 LEAST_COLUMNS = 5;
constexpr u32 SOUND_DYE = 91614, SOUND_TOOL = 91617;

class CInvBag final : public UiCtlInstance {
    static constexpr u32 FIRST = 2;  // child code of the first place

    void OnCreate(FrameParam param) override;
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND) && !Has(INV_BAG_CONTINUES))
            UiArtDraw(Id(), draw.client, SKIN_PANEL_WELL, FRAME_LAYER_BACKGROUND);
    }
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & msg) override;
    void OnNotify(const FrameNotifyMsg & notify) override;

    struct Grid {
        u32 columns;
        u32 start;  // the first place's column
    };
    Grid GridOf(f32 width) const;

    bool Has(u32 style) const { return FrameTestStyles(Id(), style) != 0; }
    std::span<const u32> Items() const { return ItemCliGetBagItems(m_bag); }

    bool IsMine(u32 inventory, u32 bag) const {
        return inventory == ItemCliInventoryGetPlayer() && bag == m_bag;
    }

    void ShowName();
    void Resize();
    void Show(u32 place);
    void ShowAll() {
        for (u32 place = 0; place < m_slots.size(); ++place) Show(place);
    }
    template <class Each>
    void ForItem(u32 item, Each each) {
        for (u32 place = 0; place < m_slots.size(); ++place)
            if (item && InvSlotGetItem(m_slots[place]) == item) each(place);
    }

    void OnPlaced(const ItemPlaced & it) {
        if (IsMine(it.inventory, it.bag)) Show(it.slot);
    }
    void OnRemoved(const ItemRemoved & it) {
        if (IsMine(it.inventory, it.bag)) Show(it.slot);
    }
    void OnReplaced(const BagReplaced & it) {
        if (IsMine(it.inventory, it.bag)) ShowAll();
    }
    void OnResized(const BagResized & it) {
        if (IsMine(it.inventory, it.bag)) Resize();
    }
    void OnSwapped(const BagsSwapped & it) {
        if (IsMine(it.inventory, it.bag) || IsMine(it.inventory, it.otherBag)) FrameDestroy(Id());
    }
    void OnGone(const BagRemoved & it) {
        if (IsMine(it.inventory, it.bag)) FrameDestroy(Id());
    }
    void OnChanged(const ItemChanged & it) {
        ForItem(it.item, [&](u32 place) { Show(place); });
    }
    void OnOffered(const TradeItemAdded & it) {
        ForItem(it.item, [&](u32 place) { InvSlotSetTaken(m_slots[place], true); });
    }
    void OnTakenBack(const TradeItemRemoved & it) {
        ForItem(it.item, [&](u32 place) { InvSlotSetTaken(m_slots[place], false); });
    }
    void OnPref(const PrefMsgFlag & it) {
        if (it.pref != PREF_FLAG_BAGS_RARITY) return;
        for (const FrameId slot : m_slots) FrameContentClear(slot);
    }
    void OnTake(const InvBagAddItem & it) { InvRequestMove(it.item, m_bag, ITEM_ANY_SLOT, it.isSplit); }

    void DoubleClick(u32 item, FrameId slot);
    void Use(u32 item, FrameId slot);
    void UseTool(u32 item, FrameId slot);

    u32 m_bag = ITEM_BAGS;
    std::vector<FrameId> m_slots;
};

void CInvBag::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<u32>())) return;
    m_bag = *param.As<u32>();
    FrameIgnoreMouse(Id());
    Resize();
    ShowName();
    Handle<InvBagAddItem>(&CInvBag::OnTake);
    Listen<ItemPlaced>(&CInvBag::OnPlaced);
    Listen<ItemRemoved>(&CInvBag::OnRemoved);
    Listen<BagReplaced>(&CInvBag::OnReplaced);
    Listen<BagResized>(&CInvBag::OnResized);
    Listen<BagsSwapped>(&CInvBag::OnSwapped);
    Listen<BagRemoved>(&CInvBag::OnGone);
    Listen<ItemChanged>(&CInvBag::OnChanged);
    Listen<TradeItemAdded>(&CInvBag::OnOffered);
    Listen<TradeItemRemoved>(&CInvBag::OnTakenBack);
    Listen<PrefMsgFlag>(&CInvBag::OnPref);
    if (!Has(INV_BAG_NO_FRAME)) FrameSubclass(Id(), UiCtlTitledPanelProc);
}

void CInvBag::ShowName() {
    if (!ItemCliBagSlotIsCarried(m_bag)) return;
    const CodedChar * const name = ItemCliGetName(ItemCliGetBagContainer(m_bag));
    if (!name) return;
    FrameSetTitle(Id(), name);
}

void CInvBag::Resize() {
    const usize size = Items().size();
    for (; m_slots.size() > size; m_slots.pop_back()) FrameDestroy(m_slots.back());
    while (m_slots.size() < size)
        m_slots.push_back(FrameCreate(Id(), 0, FIRST + static_cast<u32>(m_slots.size()), InvSlotProc));
    ShowAll();
    FrameRelayout(Id());
}

void CInvBag::Show(u32 place) {
    constexpr InvSlotFlags FLAGS =
        INV_SLOT_TAKES_EMPTY_BAGS | INV_SLOT_TAKES_ITEMS | INV_SLOT_REFUSES_EQUIPPED | INV_SLOT_COUNT;
    if (place >= m_slots.size() || place >= Items().size()) return;
    const u32 item = Items()[place];
    InvSlotSetItem(m_slots[place], item);
    InvSlotSetFlags(m_slots[place], item && ItemCliGetMarkFlag(item) ? FLAGS | INV_SLOT_BADGE : FLAGS);
    InvSlotSetTaken(m_slots[place], item && TradeCliIsOffered(item));
}

// --- its places

CInvBag::Grid CInvBag::GridOf(f32 width) const {
    u32 columns = LEAST_COLUMNS, before = 0;
    if (Has(INV_BAG_FITS_WIDTH))
        columns = std::max(columns, static_cast<u32>(std::max(width, 0.0f) / STEP.x));
    if (Has(INV_BAG_CONTINUES))
        for (u32 bag = 0; bag < m_bag; ++bag) before += ItemCliGetBagSize(bag);
    return {columns, before % columns};
}

void CInvBag::OnSize(const FrameMsgSize & msg) {
    const Grid grid = GridOf(msg.size.x);
    u32 column = grid.start;
    const f32 border = !Has(INV_BAG_CONTINUES) ? BORDER : column ? 0 : STEP.y - INV_SLOT_SIZE.y;
    f32 y = msg.size.y - border - (column ? 0 : INV_SLOT_SIZE.y);
    for (const FrameId slot : m_slots) {
        FrameSetRect(slot, {LEFT + STEP.x * static_cast<f32>(column), y}, INV_SLOT_SIZE);
        if (++column < grid.columns) continue;
        column = 0;
        y -= STEP.y;
    }
}

void CInvBag::OnMeasure(FrameMsgMeasure & msg) {
    const Grid grid = GridOf(msg.limit.x);
    const u32 count = static_cast<u32>(m_slots.size()), shared = grid.start ? grid.columns - grid.start : 0;
    const u32 rows = count > shared ? (count - shared + grid.columns - 1) / grid.columns : 0;
    msg.size.x = STEP.x * static_cast<f32>(grid.columns) + 6;
    msg.size.y = rows ? STEP.y * static_cast<f32>(rows) + (Has(INV_BAG_CONTINUES) ? 0 : 6) : 1;
}

// --- what the player does

void CInvBag::OnNotify(const FrameNotifyMsg & notify) {
    const u32 place = notify.childCode - FIRST;
    if (place >= m_slots.size() || notify.frame != m_slots[place]) return;
    if (const auto * page = notify.As<GmDragPage>()) ItemCliMoveItem(page->item, page->page, m_bag, place);
    if (const auto * drop = notify.As<InvSlotDrop>()) InvRequestMove(drop->item, m_bag, place, drop->isSplit);
    if (const auto * clicked = notify.As<BtnClicked>(); clicked && clicked->isDouble)
        DoubleClick(InvSlotGetItem(notify.frame), notify.frame);
    if (notify.Is<DragEnded>()) Forward(notify);
}

void CInvBag::DoubleClick(u32 item, FrameId slot) {
    if (!ItemCliValidate(item)) return;
    const ItemData data = ItemCliGetData(item);
    if (data.flags & ITEM_USABLE) {
        Use(item, slot);
    } else if (ItemCliIsEquippable(item)) {
        InventoryAgentQuery ask = {CharCliAgentGetControlled()};  // the one that is shown puts it on
        FrameBroadcast(ask);
        FrameBroadcast(ItemEquip{item, ask.agent});
    } else if (data.type == ITEM_TYPE_BAG) {
        ItemCliEquipBag(item, ITEM_ANY_SLOT);
    }
}

HandleOwner<HGrTexture> Load(const SkinArt & art, u32 flags = GR_TEXTURE_BLIT_SOURCE) {
    return GrTextureCreateFromFile(FilePath(art.file), flags | GR_TEXTURE_NO_MIPS);
}

void CInvBag::Use(u32 item, FrameId slot) {
    const ItemData data = ItemCliGetData(item);
    if (ItemCliIsUsedImmediately(item)) {
        ItemCliUseItem(item);
    } else if (data.type == ITEM_TYPE_UPGRADE) {
        InvSlotBeginUse(slot, GM_DRAG_UPGRADE, Load(INV_CURSOR_UPGRADE));
    } else if (data.type == ITEM_TYPE_DYE) {
        const HandleOwner<HGrTexture> flask =
            Load(INV_CURSOR_DYE, GR_TEXTURE_BLIT_SOURCE | GR_TEXTURE_ENABLE_MODIFICATION);
        if (!ConstItemColorIsIdentity(data.color, data.flags))
            GrTextureAdjustColor(flask, ConstItemColorGetShift(data.color, data.flags));
        UiPlaySound(SOUND_DYE);
        InvSlotBeginUse(slot, GM_DRAG_USE_DYE, flask);
    } else if (data.type == ITEM_TYPE_TARGET) {
        InvSlotBeginUse(slot, GM_DRAG_TARGET, Load(INV_CURSOR_DYE));
    } else if (data.type == ITEM_TYPE_TOOL) {
        UseTool(item, slot);
    }
}

void CInvBag::UseTool(u32 item, FrameId slot) {
    const u32 usage = ItemCliGetUsageKind(item);
    if (usage >= ITEM_USAGES) return;
    UiPlaySound(SOUND_TOOL);
    switch (usage) {
    case ITEM_USAGE_SALVAGE:
    case ITEM_USAGE_SALVAGE_MATERIALS:
    case ITEM_USAGE_SALVAGE_UPGRADES: return InvSlotBeginUse(slot, GM_DRAG_SALVAGE, nullptr);
    case ITEM_USAGE_KIT: return InvSlotBeginUse(slot, GM_DRAG_KIT, Load(INV_CURSOR_KIT));
    default: return InvSlotBeginUse(slot, GM_DRAG_KIT, Load(INV_CURSOR_UPGRADE));
    }
}

}  // namespace

void InvBagProc(const FrameMsg & msg) { UiCtlInstanceProc<CInvBag>(msg); }
