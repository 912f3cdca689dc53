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

constexpr u32 GROUPS[] = {VN_BAG_WORN, BAG_BACKPACK, BAG_BELT_POUCH, BAG_1, BAG_2, BAG_EQUIPMENT};
constexpr u32 HEADINGS = ITEM_BAGS + 1;  // child codes: a bag's rows have its own, its heading this much more

class CVnInventory final : public UiCtlInstance {
public:
    void Fill();

private:
    enum : u32 {
        CHILD_BAGS,
        CHILD_GOLD,
        CHILD_LIST,
        CHILD_GOLD_LABEL,
    };

    void OnCreate(FrameParam param) override;
    void OnNotify(const FrameNotifyMsg & notify) override;

    static std::vector<u32> ItemsIn(u32 group);
    FrameId Rows(u32 group) const { return CtlFrameListGetItemFrameId(Child(CHILD_LIST), group); }
    void FillGroup(u32 group, std::vector<u32> * shown);
    void ShowHeading(u32 group, bool isEmpty);
    template <class Event>
    void OnGone(const Event & gone) {  // at once: something else may get its number
        if (RowOf(gone.item)) Fill();
    }
    FrameId RowOf(u32 item) const;
    void Choose(u32 item);
    void KeepChoice(const std::vector<u32> & before);

    const VnItemKind * m_kind = nullptr;
    std::vector<u32> m_shown;  // in their order
    u32 m_chosen = 0;
};

void CVnInventory::OnCreate(FrameParam param) {
    constexpr TextId TEXT_GOLD{1043};
    static constexpr CtlViewPage LIST = {0, CtlFrameListProc};
    if (!VERIFY(param.Is<VnInventory>())) return;
    const auto & inventory = *param.As<VnInventory>();
    m_kind = inventory.kind;
    const UiChild children[] = {
        {CHILD_GOLD_LABEL, u"TxtGold", CtlTextProc, TEXT_GOLD, CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE},
        {CHILD_GOLD, u"GoldInv", GmGoldProc, TEXT_EMPTY, GM_GOLD_OF_CHARACTER | GM_GOLD_NO_DRAG},
        {CHILD_BAGS, u"BagSelect", VnBagSelectProc, TEXT_EMPTY,
         inventory.showsEquipment ? VN_BAGS_SHOW_WORN : 0},
        {CHILD_LIST, u"ListItems", UiCtlViewProc, TEXT_EMPTY, CTLVIEW_STYLE_SCROLL_RIGHT, 0, &LIST}};
    if (!CreateChildren(children, u"VnPlayerInventory")) return;
    FrameSubclass(Child(CHILD_LIST), UiCtlPanelSkinProc);
    CtlTextSetColor(Child(CHILD_GOLD_LABEL), UI_CREAM);
    constexpr u32 HEADING = CTLTEXT_STYLE_SINGLE_LINE | CTLTEXT_STYLE_MIDDLE | CTLTEXT_STYLE_CENTRE;
    for (const u32 group : GROUPS) {
        CtlFrameListAddItem(Child(CHILD_LIST), HEADING, HEADINGS + group, UiCtlLabelProc);
        CtlFrameListAddItem(Child(CHILD_LIST), 0, group, CtlFrameListProc);
    }
    Listen<ItemRemoved>(&CVnInventory::OnGone<ItemRemoved>);
    Listen<ItemUnequipped>(&CVnInventory::OnGone<ItemUnequipped>);
    Fill();
}

// --- the rows

std::vector<u32> CVnInventory::ItemsIn(u32 group) {
    std::vector<u32> items;
    if (group == VN_BAG_WORN) {
        bool isShown = false;
        for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot)
            items.push_back(ItemCliInventoryGetEquipped(ItemCliInventoryGetPlayer(), slot, &isShown));
    } else {
        const std::span<const u32> places = ItemCliGetBagItems(group);
        items.assign(places.begin(), places.end());
    }
    std::erase_if(items, [](u32 item) { return !item || ItemCliGetData(item).type == ITEM_TYPE_BUNDLE; });
    return items;
}

FrameId CVnInventory::RowOf(u32 item) const {
    for (const u32 group : GROUPS)
        if (const FrameId row = CtlFrameListGetItemFrameId(Rows(group), item)) return row;
    return FRAME_NONE;
}

void CVnInventory::ShowHeading(u32 group, bool isEmpty) {
    constexpr TextId TEXT_WORN{1042}, TEXT_EMPTY_BAG{1041};  // %str1% a bag
    const u32 container = group == VN_BAG_WORN ? 0 : ItemCliGetBagContainer(group);
    const CodedChar * name = container ? ItemCliGetName(container) : TextEncode(TEXT_WORN);
    const FrameId heading = CtlFrameListGetItemFrameId(Child(CHILD_LIST), HEADINGS + group);
    CtlTextSetCodedText(heading, isEmpty ? TextEncode(TEXT_EMPTY_BAG, {{TEXT_CODED1, name}}) : name);
}

void CVnInventory::FillGroup(u32 group, std::vector<u32> * shown) {
    const std::vector<u32> items = ItemsIn(group);
    const bool isShown = VnBagSelectIsShown(Child(CHILD_BAGS), group);
    std::vector<u32> gone;
    for (CtlFrameListItem row = CtlFrameListGetItem(Rows(group), CTLFRAMELIST_FIRST); row.frame;
         row = CtlFrameListGetItem(Rows(group), CTLFRAMELIST_AFTER, row.code))
        if (std::ranges::find(items, row.code) == items.end()) gone.push_back(row.code);
    for (const u32 item : gone) CtlFrameListRemoveItem(Rows(group), item);

    bool isEmpty = true;
    for (const u32 item : items) {
        FrameId row = CtlFrameListGetItemFrameId(Rows(group), item);
        if (!row) row = CtlFrameListAddItem(Rows(group), 0, item, VnItemProc, m_kind);
        VnDescribe ask = {.item = item};
        Notify(ask);
        const VnGoods & goods = ask.goods;
        CtlFrameListShowItem(Rows(group), item, goods.item != 0);
        if (!goods.item) continue;
        VnItemShow(row, goods);
        isEmpty = false;
        if (isShown) shown->push_back(item);
    }
    ShowHeading(group, isEmpty);
    for (const u32 code : {group, HEADINGS + group}) CtlFrameListShowItem(Child(CHILD_LIST), code, isShown);
}

void CVnInventory::Fill() {
    const std::vector<u32> before = std::exchange(m_shown, {});
    for (const u32 group : GROUPS) FillGroup(group, &m_shown);
    KeepChoice(before);
}

// --- the choice

void CVnInventory::KeepChoice(const std::vector<u32> & before) {
    const auto isShown = [&](u32 item) { return std::ranges::find(m_shown, item) != m_shown.end(); };
    if (m_chosen && isShown(m_chosen)) return;
    const auto at = std::ranges::find(before, m_chosen);
    const auto behind = std::find_if(at, before.end(), isShown);
    if (behind != before.end()) return Choose(*behind);
    const auto ahead = std::find_if(std::make_reverse_iterator(at), before.rend(), isShown);
    Choose(ahead != before.rend() ? *ahead : m_shown.empty() ? 0 : m_shown[0]);
}

void CVnInventory::Choose(u32 item) {
    const u32 before = std::exchange(m_chosen, item);
    if (before == item) return;
    if (const FrameId row = before ? RowOf(before) : FRAME_NONE) FrameSend(row, CtlItemMsgDeselect{});
    if (const FrameId row = item ? RowOf(item) : FRAME_NONE) FrameSend(row, CtlItemMsgSelect{});
    Notify(ListSelected{item});
}

void CVnInventory::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.Is<VnBagsChanged>()) return Fill();
    const auto * group = notify.As<ItemNotified>();
    if (!group) return;
    if (const auto * row = group->what.As<ItemNotified>(); row && row->what.Is<ItemSelecting>())
        Choose(row->item);
    if (const auto * acted = group->what.As<ListActivated>()) Notify(*acted);
}

}  // namespace

void VnInventoryProc(const FrameMsg & msg) { UiCtlInstanceProc<CVnInventory>(msg); }
void VnInventoryRefresh(FrameId inventory) { CtlCall(inventory, &CVnInventory::Fill); }
