// Unlocks upgrades for all characters of the account. Shows the upgrades for one item type at a time.
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/account/acctcli.h"
#include "qv/char/chcli.h"
#include "qv/char/chclidialog.h"
#include "qv/char/chcliservice.h"
#include "qv/char/chclistat.h"
#include "qv/const/constchar.h"
#include "qv/const/constitem.h"
#include "qv/item/itcli.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/game/merchant/service/vnservices.h"
#include "qv/ui/game/merchant/service/vnunlock.h"
#include "qv/ui/game/merchant/vnart.h"
#include "qv/ui/game/merchant/vnitem.h"
#include "qv/ui/game/merchant/vnprofession.h"
#include "qv/ui/game/merchant/vntab.h"
#include <algorithm>
#include <vector>

namespace {

const char16_t * GetItemForm(u32 item, bool isPane) {
    if (ItemCliGetUnlockCost(item)) return isPane ? u"VnUnlockItem-Item-Detail" : u"VnUnlockItem-Item";
    return isPane ? u"VnUnlockItem-Item-Unlocked-Detail" : u"VnUnlockItem-Item-Unlocked";
}
constexpr VnItemKind ITEM_KIND = {.parts = VN_ITEM_UNLOCKED, .getForm = GetItemForm};
constexpr u32 GROUP_FOR_ALL = 0;
constexpr u32 GROUP_WITHOUT_HEADING = CHAR_PROFESSIONS;  // a plain list; the other groups are professions

FrameId GetItemList(const CtlFrameListItem & group) {
    return group.code == GROUP_WITHOUT_HEADING ? group.frame : GmGroupGetList(group.frame);
}

u32 GetItemGroup(u32 item) {
    const u32 profession = ItemCliGetProfession(item);
    if (ItemCliComponentGetTargetType(item)) return GROUP_WITHOUT_HEADING;
    return profession < CHAR_PROFESSIONS ? profession : GROUP_FOR_ALL;
}

VnUnlock GetUnlockType(u32 item) {
    if (!item || !ItemCliGetUnlockCost(item)) return VN_UNLOCK_NONE;
    return ItemCliComponentGetTargetType(item) ? VN_UNLOCK_UPGRADE : VN_UNLOCK_RUNE;
}

class CUnlockItem final : public VnTab {
    enum : u32 {
        CHILD_HELP,
        CHILD_POINTS,
        CHILD_ITEMS,
        CHILD_DETAILS_PANE,
        CHILD_UNUSED_UNLOCKS,
        CHILD_COST,
        CHILD_UNLOCK,
        CHILD_EXIT,
        CHILD_TYPES,
    };

public:
    CUnlockItem() : VnTab(SERVICE_UNLOCK_ITEM, VN_SOUND_BUY) {}

private:
    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnItemsOffered(const ServiceItems & items);
    void OnItemReplaced(const ServiceItemReplaced & replaced);
    void OnUnlockClicked();
    void OnRequestAnswered() override { Refresh(); }
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnListNotified(const FrameNotifyMsg & notify);

    template <class Function>
    void ForEachList(const Function & function) {
        const FrameId groups = Child(CHILD_ITEMS);
        for (CtlFrameListItem group = CtlFrameListGetItem(groups, CTLFRAMELIST_FIRST); group.frame;
             group = CtlFrameListGetItem(groups, CTLFRAMELIST_AFTER, group.code))
            function(GetItemList(group));
    }
    FrameId AddGroup(u32 group);
    void AddItem(u32 item);
    void ClearList();
    void SelectItem(u32 item);
    void Refresh();

    u32 m_selectedItem = 0;
};

void CUnlockItem::OnCreate(FrameParam param) {
    constexpr FrameFormBits TOP_FULL_WIDTH = FRAME_FORM_LEFT | FRAME_FORM_TOP | FRAME_FORM_RIGHT;
    constexpr FrameFormBits BOTTOM_RIGHT = FRAME_FORM_RIGHT | FRAME_FORM_BOTTOM,
                            BOTTOM_FULL_WIDTH = BOTTOM_RIGHT | FRAME_FORM_LEFT;
    constexpr u32 BTN_SIZE = 28, BTN_SPACING = 31;
    constexpr Coord2u FORM_SIZE = {376, 456};
    std::vector<FrameFormControl> form = {// child, x, y, width, height, anchored edges
                                          {CHILD_HELP, 4, 2, 368, 40, TOP_FULL_WIDTH},
                                          {CHILD_POINTS, 4, 44, 368, 20, TOP_FULL_WIDTH},
                                          {CHILD_COST, 4, 398, 368, 22, BOTTOM_FULL_WIDTH},
                                          {CHILD_UNLOCK, 170, 426, 104, 28, BOTTOM_RIGHT},
                                          {CHILD_EXIT, 280, 426, 94, 28, BOTTOM_RIGHT}};
    for (u32 i = 0; i < VN_UPGRADE_BTNS; ++i)
        form.push_back({CHILD_TYPES + i, static_cast<i32>(2 + BTN_SPACING * i), 66, BTN_SIZE, BTN_SIZE,
                        FRAME_FORM_LEFT | FRAME_FORM_TOP});
    static constexpr CtlViewPage GROUPS = {FRAME_STYLE_NONE, CtlFrameListProc};
    std::vector<UiChild> children = {
        // child, name in the form, proc, text, styles
        {CHILD_HELP, nullptr, CtlTextMlProc, TextId{1073}},
        {CHILD_POINTS, nullptr, CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_RIGHT},
        {CHILD_UNUSED_UNLOCKS, nullptr, CtlTextMlProc, TEXT_EMPTY, FRAME_STYLE_RELAYOUT_PARENT},
        {CHILD_COST, nullptr, CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_RIGHT},
        {.code = CHILD_DETAILS_PANE,
         .name = nullptr,
         .proc = VnItemProc,
         .styles = VN_ITEM_PANE,
         .param = &ITEM_KIND},
        {CHILD_UNLOCK, nullptr, UiCtlBtnProc, TextId{1072}, CTLBTN_STYLE_PLAIN},
        {CHILD_EXIT, nullptr, UiCtlBtnProc, TextId{967}, CTLBTN_STYLE_PLAIN},
        {.code = CHILD_ITEMS,
         .name = nullptr,
         .proc = UiCtlViewProc,
         .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
         .param = &GROUPS}};
    VnUpgradeBtnsAdd(&children, CHILD_TYPES);
    VnTab::OnCreate(param);
    if (!CreateChildren(children.data(), children.size(), nullptr)) return;
    FrameSetFormFromTable(Id(), u"VnUnlockItem", FORM_SIZE, static_cast<u32>(form.size()), form.data());
    FrameSubclass(Child(CHILD_ITEMS), UiCtlPanelSkinProc);
    FrameSubclass(Child(CHILD_UNUSED_UNLOCKS), UiCtlPanelSkinProc, UI_PANEL_GLOW);
    CtlBtnSetChecked(Child(CHILD_TYPES), true);  // the server sends the items of this type first
    Listen<ServiceItems>(&CUnlockItem::OnItemsOffered);
    Listen<ServiceItemReplaced>(&CUnlockItem::OnItemReplaced);
    Listen<StatChanged>(&CUnlockItem::Refresh);
    Listen<AccountFeatureChanged>(&CUnlockItem::Refresh);
    Refresh();
}

void CUnlockItem::OnSize(const FrameMsgSize & msg) {
    constexpr f32 TOP_HEIGHT = 100, BOTTOM_HEIGHT = 63, PANE_HEIGHT = 84, SPACING = 8, MIN_ITEMS_HEIGHT = 60;
    const f32 top = msg.size.y - TOP_HEIGHT;
    const f32 paneY = VnUnlockLayOutUnusedPanel(Child(CHILD_UNUSED_UNLOCKS), msg.size.x, BOTTOM_HEIGHT,
                                                top - MIN_ITEMS_HEIGHT - SPACING - PANE_HEIGHT);
    const f32 itemsY = paneY + PANE_HEIGHT + SPACING;
    FrameSetRect(Child(CHILD_DETAILS_PANE), {0, paneY}, {msg.size.x, PANE_HEIGHT});
    FrameSetRect(Child(CHILD_ITEMS), {0, itemsY}, {msg.size.x, std::max(top - itemsY, 1.0f)});
}

void CUnlockItem::ClearList() {
    CtlFrameListClear(Child(CHILD_ITEMS));
    SelectItem(0);
}

FrameId CUnlockItem::AddGroup(u32 group) {
    constexpr TextId TEXT_FOR_ALL{61766};
    if (group == GROUP_WITHOUT_HEADING)
        return CtlFrameListAddItem(Child(CHILD_ITEMS), FRAME_STYLE_NONE, group, CtlFrameListSelProc);
    const bool isOpen =
        group == GROUP_FOR_ALL || group == CharCliAgentGetProfessionPrimary(CharCliAgentGetControlled());
    const TextId name = group != GROUP_FOR_ALL ? ConstCharGetProfessionName(group) : TEXT_FOR_ALL;
    const GmGroup groupParams = {.name = TextEncode(name), .isOpen = isOpen, .listProc = CtlFrameListSelProc};
    return CtlFrameListAddItem(Child(CHILD_ITEMS), GM_GROUP_NO_INDENT, group, GmGroupProc, &groupParams);
}

void CUnlockItem::AddItem(u32 item) {
    const u32 group = GetItemGroup(item);
    FrameId frame = CtlFrameListGetItemFrameId(Child(CHILD_ITEMS), group);
    if (!frame) frame = AddGroup(group);
    const FrameId list = GetItemList({frame, group});
    if (!CtlFrameListGetItemFrameId(list, item))
        VnItemSetGoods(CtlFrameListAddItem(list, FRAME_STYLE_NONE, item, VnItemProc, &ITEM_KIND),
                       {.item = item});
}

void CUnlockItem::OnItemsOffered(const ServiceItems & items) {
    if (items.service != SERVICE_UNLOCK_ITEM) return;
    ClearList();
    for (u32 i = 0; i < items.count; ++i) AddItem(items.items[i]);
}

// The server replaces an item that was unlocked. The new one gets the same position in the list.
void CUnlockItem::OnItemReplaced(const ServiceItemReplaced & replaced) {
    if (replaced.service != SERVICE_UNLOCK_ITEM) return;
    FrameId list = FRAME_NONE;
    ForEachList([&](FrameId candidate) {
        if (CtlFrameListGetItemFrameId(candidate, replaced.item)) list = candidate;
    });
    if (!list) return;
    const bool wasSelected = m_selectedItem == replaced.item;
    const CtlFrameListItem previousRow = CtlFrameListGetItem(list, CTLFRAMELIST_BEFORE, replaced.item);
    CtlFrameListRemoveItem(list, replaced.item);
    if (wasSelected) SelectItem(0);
    if (!replaced.newItem || CtlFrameListGetItemFrameId(list, replaced.newItem)) return;
    VnItemSetGoods(CtlFrameListAddItem(list, FRAME_STYLE_NONE, replaced.newItem, VnItemProc, &ITEM_KIND),
                   {.item = replaced.newItem});
    CtlFrameListMoveItem(list, replaced.newItem, previousRow.frame ? CTLFRAMELIST_AFTER : CTLFRAMELIST_FIRST,
                         previousRow.code);
    if (wasSelected) CtlFrameListSetSelection(list, replaced.newItem);
}

void CUnlockItem::SelectItem(u32 item) {
    m_selectedItem = item;
    ForEachList([&](FrameId list) {
        if (!CtlFrameListGetItemFrameId(list, item)) CtlFrameListClearSelection(list);
    });
    VnItemSetGoods(Child(CHILD_DETAILS_PANE), {.item = item});
    Refresh();
}

void CUnlockItem::Refresh() {
    const u32 costPoints = ItemCliGetUnlockCost(m_selectedItem);
    const VnUnlock unlock = GetUnlockType(m_selectedItem);
    CtlTextSetCodedText(Child(CHILD_POINTS), VnUnlockGetPointsText());
    VnUnlockShowUnusedPanel(Child(CHILD_UNUSED_UNLOCKS), unlock);
    VnUnlockShowCost(Child(CHILD_COST), unlock, costPoints);
    FrameEnable(Child(CHILD_UNLOCK), !IsWaiting() && VnUnlockCanPay(unlock, costPoints));
}

void CUnlockItem::OnUnlockClicked() {
    TransactSide receive;
    receive.Add(m_selectedItem, 1);
    if (m_selectedItem && !IsWaiting()) TrackRequestIfSent(CharCliTransact(SERVICE_UNLOCK_ITEM, {}, receive));
    Refresh();
}

void CUnlockItem::OnNotify(const FrameNotifyMsg & notify) {
    if (FrameIsDestroying(Id())) return;
    if (const auto * button = notify.As<BtnChecked>(); button && button->isChecked) {
        ClearList();
        CharCliSendDialog(SERVICE_ANSWER_LIST_ITEMS |
                          VnUpgradeBtnGetItemType(notify.childCode - CHILD_TYPES));
        return;
    }
    if (notify.Is<BtnClicked>() && notify.childCode == CHILD_UNLOCK) OnUnlockClicked();
    if (notify.Is<BtnClicked>() && notify.childCode == CHILD_EXIT) return CloseVendor();
    if (const auto * row = notify.As<RowNotified>()) OnListNotified(row->notification);
    if (const auto * item = notify.As<ItemNotified>(); item && item->item == GROUP_WITHOUT_HEADING)
        OnListNotified(item->notification);
}

void CUnlockItem::OnListNotified(const FrameNotifyMsg & notify) {
    if (const auto * selected = notify.As<ListSelected>()) SelectItem(selected->item);
    if (const auto * previous = notify.As<ListDeselected>(); previous && previous->item == m_selectedItem)
        SelectItem(0);
    if (notify.Is<ListActivated>()) CtlBtnClick(Child(CHILD_UNLOCK));
}

}  // namespace

void VnUnlockItemProc(const FrameMsg & msg) { UiCtlInstanceProc<CUnlockItem>(msg); }
