#include "qv/ui/game/merchant/vninventory.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/inventory/gmgold.h"
#include "qv/ui/game/merchant/vnbagselect.h"
#include <algorithm>
#include <vector>

namespace {

constexpr u32 BAG_ORDER[] = {VN_BAG_EQUIPPED, BAG_BACKPACK, BAG_BELT_POUCH, BAG_1, BAG_2, BAG_EQUIPMENT};
// Item codes: the bag for its list, CHILD_HEADINGS + bag for its heading.
constexpr u32 CHILD_HEADINGS = ITEM_BAGS + 1;

class CVnInventory final : public UiCtlInstance {
public:
    void Refresh();

private:
    enum : u32 {
        CHILD_BAGS,
        CHILD_GOLD,
        CHILD_LIST,
        CHILD_GOLD_LABEL,
    };

    void OnCreate(FrameParam param) override;
    void OnNotify(const FrameNotifyMsg & notify) override;

    static std::vector<u32> ListItems(u32 bag);
    FrameId GetBagList(u32 bag) const { return CtlFrameListGetItemFrameId(Child(CHILD_LIST), bag); }
    void RefreshBag(u32 bag, std::vector<u32> * shownItems);
    void ShowHeading(u32 bag, bool isEmpty);
    template <class Event>
    void OnItemRemoved(const Event & removed) {  // immediately, because the item's id can be reused
        if (FindRow(removed.item)) Refresh();
    }
    FrameId FindRow(u32 item) const;
    void SelectItem(u32 item);
    void RestoreSelection(const std::vector<u32> & previousItems);

    const VnItemKind * m_kind = nullptr;
    std::vector<u32> m_shownItems;  // from top to bottom
    u32 m_selectedItem = 0;
};

void CVnInventory::OnCreate(FrameParam param) {
    constexpr TextId TEXT_GOLD{1043};
    static constexpr CtlViewPage LIST = {FRAME_STYLE_NONE, CtlFrameListProc};
    if (!VERIFY(param.Is<VnInventory>())) return;
    const auto & inventory = *param.As<VnInventory>();
    m_kind = inventory.kind;
    const UiChild children[] = {
        // child, name in the form, proc, text, styles
        {CHILD_GOLD_LABEL, u"TxtGold", CtlTextProc, TEXT_GOLD, CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE},
        {CHILD_GOLD, u"GoldInv", GmGoldProc, TEXT_EMPTY, GM_GOLD_OF_CHARACTER | GM_GOLD_NO_DRAG},
        {CHILD_BAGS, u"BagSelect", VnBagSelectProc, TEXT_EMPTY,
         inventory.showsEquipment ? VN_BAGS_SHOW_EQUIPPED : 0},
        {.code = CHILD_LIST,
         .name = u"ListItems",
         .proc = UiCtlViewProc,
         .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
         .param = &LIST}};
    if (!CreateChildren(children, u"VnPlayerInventory")) return;
    FrameSubclass(Child(CHILD_LIST), UiCtlPanelSkinProc);
    CtlTextSetColor(Child(CHILD_GOLD_LABEL), UI_CREAM);
    constexpr u32 HEADING_STYLES = CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_MIDDLE | CTLTEXT_STYLE_CENTRE;
    for (const u32 bag : BAG_ORDER) {
        CtlFrameListAddItem(Child(CHILD_LIST), HEADING_STYLES, CHILD_HEADINGS + bag, UiCtlLabelProc);
        CtlFrameListAddItem(Child(CHILD_LIST), FRAME_STYLE_NONE, bag, CtlFrameListProc);
    }
    Listen<ItemRemoved>(&CVnInventory::OnItemRemoved<ItemRemoved>);
    Listen<ItemUnequipped>(&CVnInventory::OnItemRemoved<ItemUnequipped>);
    Refresh();
}

// --- rows

std::vector<u32> CVnInventory::ListItems(u32 bag) {
    std::vector<u32> items;
    if (bag == VN_BAG_EQUIPPED) {
        bool isActive = false;
        for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot)
            items.push_back(ItemCliInventoryGetEquipped(ItemCliInventoryGetPlayer(), slot, &isActive));
    } else {
        const std::span<const u32> slots = ItemCliGetBagItems(bag);
        items.assign(slots.begin(), slots.end());
    }
    std::erase_if(items, [](u32 item) { return !item || ItemCliGetData(item).type == ITEM_TYPE_BUNDLE; });
    return items;
}

FrameId CVnInventory::FindRow(u32 item) const {
    for (const u32 bag : BAG_ORDER)
        if (const FrameId row = CtlFrameListGetItemFrameId(GetBagList(bag), item)) return row;
    return FRAME_NONE;
}

void CVnInventory::ShowHeading(u32 bag, bool isEmpty) {
    constexpr TextId TEXT_EQUIPPED{1042}, TEXT_EMPTY_BAG{1041};
    const u32 container = bag == VN_BAG_EQUIPPED ? 0 : ItemCliGetBagContainer(bag);
    const CodedChar * name = container ? ItemCliGetName(container) : TextEncode(TEXT_EQUIPPED);
    const FrameId heading = CtlFrameListGetItemFrameId(Child(CHILD_LIST), CHILD_HEADINGS + bag);
    CtlTextSetCodedText(heading, isEmpty ? TextEncode(TEXT_EMPTY_BAG, {{TEXT_CODED1, name}}) : name);
}

void CVnInventory::RefreshBag(u32 bag, std::vector<u32> * shownItems) {
    const std::vector<u32> items = ListItems(bag);
    const bool isShown = VnBagSelectIsShown(Child(CHILD_BAGS), bag);
    std::vector<u32> removedItems;
    for (CtlFrameListItem row = CtlFrameListGetItem(GetBagList(bag), CTLFRAMELIST_FIRST); row.frame;
         row = CtlFrameListGetItem(GetBagList(bag), CTLFRAMELIST_AFTER, row.code))
        if (std::ranges::find(items, row.code) == items.end()) removedItems.push_back(row.code);
    for (const u32 item : removedItems) CtlFrameListRemoveItem(GetBagList(bag), item);

    bool isEmpty = true;
    for (const u32 item : items) {
        FrameId row = CtlFrameListGetItemFrameId(GetBagList(bag), item);
        if (!row) row = CtlFrameListAddItem(GetBagList(bag), FRAME_STYLE_NONE, item, VnItemProc, m_kind);
        VnGoodsQuery query = {.item = item};
        Notify(query);
        const VnGoods & goods = query.goods;
        CtlFrameListShowItem(GetBagList(bag), item, goods.item != 0);
        if (!goods.item) continue;
        VnItemSetGoods(row, goods);
        isEmpty = false;
        if (isShown) shownItems->push_back(item);
    }
    ShowHeading(bag, isEmpty);
    for (const u32 itemCode : {bag, CHILD_HEADINGS + bag})
        CtlFrameListShowItem(Child(CHILD_LIST), itemCode, isShown);
}

void CVnInventory::Refresh() {
    const std::vector<u32> previousItems = std::exchange(m_shownItems, {});
    for (const u32 bag : BAG_ORDER) RefreshBag(bag, &m_shownItems);
    RestoreSelection(previousItems);
}

// --- selection

// If the selected item has disappeared, selects the next one, or else the previous one.
void CVnInventory::RestoreSelection(const std::vector<u32> & previousItems) {
    const auto isShown = [&](u32 item) {
        return std::ranges::find(m_shownItems, item) != m_shownItems.end();
    };
    if (m_selectedItem && isShown(m_selectedItem)) return;
    const auto selected = std::ranges::find(previousItems, m_selectedItem);
    const auto next = std::find_if(selected, previousItems.end(), isShown);
    if (next != previousItems.end()) return SelectItem(*next);
    const auto previous = std::find_if(std::make_reverse_iterator(selected), previousItems.rend(), isShown);
    SelectItem(previous != previousItems.rend() ? *previous : m_shownItems.empty() ? 0 : m_shownItems[0]);
}

void CVnInventory::SelectItem(u32 item) {
    const u32 previousItem = std::exchange(m_selectedItem, item);
    if (previousItem == item) return;
    if (const FrameId row = previousItem ? FindRow(previousItem) : FRAME_NONE)
        FrameSend(row, CtlItemMsgDeselect{});
    if (const FrameId row = item ? FindRow(item) : FRAME_NONE) FrameSend(row, CtlItemMsgSelect{});
    Notify(ListSelected{item});
}

void CVnInventory::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.Is<VnBagsChanged>()) return Refresh();
    // The list contains a list for each bag: notifications of its rows arrive inside those of the bag.
    const auto * list = notify.As<ItemNotified>();
    if (!list) return;
    if (const auto * row = list->notification.As<ItemNotified>();
        row && row->notification.Is<ItemSelecting>())
        SelectItem(row->item);
    if (const auto * activated = list->notification.As<ListActivated>()) Notify(*activated);
}

}  // namespace

void VnInventoryProc(const FrameMsg & msg) { UiCtlInstanceProc<CVnInventory>(msg); }
void VnInventoryRefresh(FrameId inventory) { CtlCall(inventory, &CVnInventory::Refresh); }
