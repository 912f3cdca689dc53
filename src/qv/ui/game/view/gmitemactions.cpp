// What the player does with items: equip, move, drop, salvage, upgrade. An invisible frame that handles the events
// and asks for amounts and confirmations.
#include "base/rtl/time.h"
#include "qv/agentview/avobject.h"
#include "qv/char/chclihero.h"
#include "qv/comm/comm.h"
#include "qv/const/constitem.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itcliset.h"
#include "qv/item/itclitool.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/game/inventory/gmsplit.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/merchant/vnbag.h"
#include "qv/ui/game/view/gmviewint.h"
#include "qv/ui/shared/uiicon.h"
#include "qv/ui/uimessage.h"

static constexpr u32 TRADE_WARNING_PERIOD_MS = 60000;  // after a trade, dropping an item needs a confirmation

static void DropOnGround(u32 item, u32 quantity) {
    if (ItemCliValidate(item) && MissionCliGetMap() == MISSION_MAP_GAME) CharCliDropItem(item, quantity);
}

namespace {

class CGmItemActions final : public UiCtlInstance {
public:
    void DropItemOrGold(u32 item) { item ? DropItem(item) : DropGold(); }

private:
    enum ChildCode : u32 {
        CHILD_MOVE_AMOUNT,
        CHILD_DROP_AMOUNT,
        CHILD_DROP_GOLD_AMOUNT,
        CHILD_CONFIRM_DROP,
        CHILD_CONFIRM_MATERIALS,
        CHILD_CONFIRM_CUSTOMIZED,  // asks before the salvage of a customised item
    };

    void OnCreate(FrameParam) override;

    FrameId GetView() const { return FrameGetParent(Id()); }
    FrameId OpenWindow(GmWindow window, FrameParam param = nullptr) {
        return GmViewOpenWindow(GetView(), window, param);
    }
    template <GmWindow WINDOW>
    void CloseWindow() {
        GmViewCloseWindow(GetView(), WINDOW);
    }
    FrameId OpenConfirmDialog(u32 child, u32 styles, const CodedChar * text) {
        return UiMessageCreate(Id(), child, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | styles, text);
    }
    FrameId OpenAmountDialog(u32 child, FrameProc proc, const GmSplit & params) {
        DestroyChild(child);
        const FrameId dialog = FrameCreate(Id(), GM_STYLE_MODAL, child, proc, &params);
        if (dialog) FrameSubclass(dialog, UiCtlDlgProc);
        return dialog;
    }

    void OnItemEquip(const ItemEquip & equip);
    void OnItemMove(const ItemMove & move);
    void OnMoveAmountEntered(const SplitDone & entered);
    void OnItemPickedUp(const ItemPickedUp & picked);
    void OnBagPlaced(const BagPlaced & placed);
    void OnItemRemoved(const ItemRemoved & removed);
    void OnItemUnequipped(const ItemUnequipped & unequipped);
    void CloseDropConfirmation(u32 item);
    void OnItemDestroyed(const ItemDestroyed & destroyed);
    void OnItemChanged(const ItemChanged & changed);
    void OnItemAppearanceChanged(const ItemAppearanceChanged & changed);

    void DropItem(u32 item);
    void DropGold();
    void OnDropAmountEntered(const SplitDone & entered) { DropOnGround(entered.item, entered.amount); }
    void OnDropGoldAmountEntered(const SplitDone & entered) { CharCliDropGold(entered.amount); }
    void OnDropConfirmed() { DropOnGround(static_cast<u32>(FrameGetUserData(Child(CHILD_CONFIRM_DROP))), 1); }
    void OnTradeEnded() { m_lastTradeMs = TimeGetMs(); }

    void OnSalvageOffered(const SalvageOffered & offered);
    void AcceptSalvage();
    void SalvageMaterials() { ItemCliSalvageMaterials(); }
    void CancelSalvage() { ItemCliSalvageCancel(); }
    // Closes the dialogs: an answer given later would count for the next salvage.
    void OnSalvageEnded() {
        for (const u32 dialog : {CHILD_CONFIRM_MATERIALS, CHILD_CONFIRM_CUSTOMIZED}) DestroyChild(dialog);
        CloseWindow<GM_WINDOW_SALVAGE>();
    }
    void OnUpgradeReady();

    u32 m_lastTradeMs = TimeGetMs() - TRADE_WARNING_PERIOD_MS;
};

}  // namespace

void CGmItemActions::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    Listen<ItemEquip>(&CGmItemActions::OnItemEquip);
    Listen<ItemMove>(&CGmItemActions::OnItemMove);
    Listen<ItemPickedUp>(&CGmItemActions::OnItemPickedUp);
    Listen<BagPlaced>(&CGmItemActions::OnBagPlaced);
    Listen<ItemRemoved>(&CGmItemActions::OnItemRemoved);
    Listen<ItemUnequipped>(&CGmItemActions::OnItemUnequipped);
    Listen<ItemDestroyed>(&CGmItemActions::OnItemDestroyed);
    Listen<ItemChanged>(&CGmItemActions::OnItemChanged);
    Listen<ItemAppearanceChanged>(&CGmItemActions::OnItemAppearanceChanged);
    Listen<SalvageOffered>(&CGmItemActions::OnSalvageOffered);
    Listen<SalvageEnded>(&CGmItemActions::OnSalvageEnded);
    Listen<SalvageAccepted>(&CGmItemActions::AcceptSalvage);
    Listen<SalvageDestroysItem>(&CGmItemActions::AcceptSalvage);
    Listen<UpgradeReady>(&CGmItemActions::OnUpgradeReady);
    Listen<UpgradeEnded>(&CGmItemActions::CloseWindow<GM_WINDOW_UPGRADE>);
    Listen<GmTradeEnded>(&CGmItemActions::OnTradeEnded);
    HandleChild(CHILD_MOVE_AMOUNT, &CGmItemActions::OnMoveAmountEntered);
    HandleChild(CHILD_DROP_AMOUNT, &CGmItemActions::OnDropAmountEntered);
    HandleChild(CHILD_DROP_GOLD_AMOUNT, &CGmItemActions::OnDropGoldAmountEntered);
    HandleChild<DlgYes>(CHILD_CONFIRM_DROP, &CGmItemActions::OnDropConfirmed);
    HandleChild<DlgYes>(CHILD_CONFIRM_MATERIALS, &CGmItemActions::SalvageMaterials);
    HandleChild<DlgYes>(CHILD_CONFIRM_CUSTOMIZED, &CGmItemActions::AcceptSalvage);
    for (const u32 dialog : {CHILD_CONFIRM_MATERIALS, CHILD_CONFIRM_CUSTOMIZED}) {
        HandleChild<DlgNo>(dialog, &CGmItemActions::CancelSalvage);
        HandleChild<DlgCancel>(dialog, &CGmItemActions::CancelSalvage);
    }
}

void CGmItemActions::OnItemEquip(const ItemEquip & equip) {
    constexpr TextId TEXT_HERO_KEEPS_EQUIPMENT{27364};
    if (!VERIFY(equip.item && equip.agent) || GmItemEquipOnAgent(equip.item, equip.agent)) return;
    if (CharCliHeroGetByAgent(equip.agent))
        CommPostCodedText(CHAT_ERROR, TextEncode(TEXT_HERO_KEEPS_EQUIPMENT));
}

// Opens the inventory when a new player picks up the first item.
void CGmItemActions::OnItemPickedUp(const ItemPickedUp & picked) {
    constexpr u32 NEW_PLAYER_WORLD = 1;
    if (!PrefGetFlag(PREF_FLAG_OPEN_FIRST_BAG)) return;
    if (MissionCliGetMapWorld() == NEW_PLAYER_WORLD) {
        const u32 itemType = ItemCliGetData(picked.item).type;
        if (itemType == ITEM_TYPE_BUNDLE || itemType == ITEM_TYPE_COIN) return;
        if (const FrameId inventory = OpenWindow(GM_WINDOW_INVENTORY))
            GmInventoryOpenBag(inventory, BAG_BACKPACK);
    }
    PrefSetFlag(PREF_FLAG_OPEN_FIRST_BAG, 0);
}

void CGmItemActions::OnBagPlaced(const BagPlaced & placed) {
    if (const PrefFlag bagFlag = VnBagGetPrefFlag(placed.bag); bagFlag < PREF_FLAGS) PrefSetFlag(bagFlag, 1);
}

void CGmItemActions::OnItemRemoved(const ItemRemoved & removed) {
    UiIconForgetItem(removed.item);
    CloseDropConfirmation(removed.item);
}
void CGmItemActions::OnItemUnequipped(const ItemUnequipped & unequipped) {
    CloseDropConfirmation(unequipped.item);
}
// Another item may get the same ID, and would be dropped instead.
void CGmItemActions::CloseDropConfirmation(u32 item) {
    const FrameId dialog = Child(CHILD_CONFIRM_DROP);
    if (dialog && FrameGetUserData(dialog) == item) FrameDestroy(dialog);
}
void CGmItemActions::OnItemDestroyed(const ItemDestroyed & destroyed) { UiIconForgetItem(destroyed.item); }
void CGmItemActions::OnItemChanged(const ItemChanged & changed) { UiIconInvalidateItem(changed.item); }
void CGmItemActions::OnItemAppearanceChanged(const ItemAppearanceChanged & changed) {
    UiIconInvalidateItem(changed.item);
}

void CGmItemActions::OnItemMove(const ItemMove & move) {
    constexpr TextId TEXT_HOW_MANY{32942}, TEXT_MOVE{32945};
    if (!move.promptsAmount)
        return GmItemMoveToBag(move.item, ItemCliGetQuantity(move.item), move.bag, move.slot);
    const GmSplit split = {
        .item = move.item, .title = TextEncode(TEXT_HOW_MANY), .button = TextEncode(TEXT_MOVE)};
    if (const FrameId amountDialog = OpenAmountDialog(CHILD_MOVE_AMOUNT, GmItemSplitProc, split))
        GmSplitSetTarget(amountDialog, {move.bag, move.slot});
}

void CGmItemActions::DropItem(u32 item) {
    constexpr TextId TEXT_HOW_MANY{806}, TEXT_DROP{807}, TEXT_WHILE_TRADING{1111}, TEXT_AFTER_TRADE{1112};
    constexpr u32 SINGLE_ITEM = 1;
    if (!ItemCliValidate(item)) return;
    if (ItemCliGetQuantity(item) > 1) {
        const GmSplit split = {
            .item = item, .title = TextEncode(TEXT_HOW_MANY), .button = TextEncode(TEXT_DROP)};
        OpenAmountDialog(CHILD_DROP_AMOUNT, GmItemSplitProc, split);
        return;
    }
    const FrameId tradeWindow = GmViewGetWindow(GetView(), GM_WINDOW_TRADE);
    // During and shortly after a trade, the other player may have talked the player into dropping the item.
    const bool isTrading = tradeWindow && GmTradeIsBusy(tradeWindow);
    const bool isAfterTrade = TimeGetMs() - m_lastTradeMs < TRADE_WARNING_PERIOD_MS;
    if (!isTrading && !isAfterTrade) return DropOnGround(item, SINGLE_ITEM);
    const CodedChar * warning =
        TextEncode(isTrading ? TEXT_WHILE_TRADING : TEXT_AFTER_TRADE, {{TEXT_CODED1, ItemCliGetName(item)}});
    if (const FrameId dialog = OpenConfirmDialog(CHILD_CONFIRM_DROP, DLGMSG_STYLE_NOTICE, warning))
        FrameSetUserData(dialog, item);
}

void CGmItemActions::DropGold() {
    constexpr TextId TEXT_HOW_MUCH{809}, TEXT_DROP{808};
    constexpr u32 MIN_GOLD = 1;
    if (ItemCliGetGold() < 2) {  // no choice of an amount
        CharCliDropGold(MIN_GOLD);
        return;
    }
    const GmSplit split = {.item = 0, .title = TextEncode(TEXT_HOW_MUCH), .button = TextEncode(TEXT_DROP)};
    OpenAmountDialog(CHILD_DROP_GOLD_AMOUNT, GmGoldSplitProc, split);
}

// --- salvage and upgrades -------------------------------------------------------------------------------

void CGmItemActions::AcceptSalvage() { ItemCliSalvageAccept(); }

void CGmItemActions::OnSalvageOffered(const SalvageOffered & offered) {
    constexpr TextId TEXT_NOT_SALVAGEABLE{2516}, TEXT_MAY_DESTROY_ITEM{31618}, TEXT_IS_CUSTOMIZED{44178};
    if (!ItemCliValidate(offered.item)) return;
    const u32 flags = ItemCliGetData(offered.item).flags;
    const bool hasMaterials = ItemCliHasMaterials(offered.item),
               needsConfirmation = ItemCliNeedsConfirmation(offered.item);
    if (!hasMaterials && !(flags & ITEM_HAS_UPGRADES)) {
        CommPostCodedText(CHAT_ERROR, TextEncode(TEXT_NOT_SALVAGEABLE));
        ItemCliSalvageCancel();
        return;
    }
    const CodedChar * itemName = ItemCliGetName(offered.item);
    if (ItemCliGetUsageKind(ItemCliGetOperation().tool) == ITEM_USAGE_SALVAGE_MATERIALS) {
        if (!(flags & ITEM_IS_VALUABLE) && !needsConfirmation)
            ItemCliSalvageMaterials();
        else
            OpenConfirmDialog(CHILD_CONFIRM_MATERIALS, DLGMSG_STYLE_QUESTION,
                              TextEncode(TEXT_MAY_DESTROY_ITEM, {{TEXT_CODED1, itemName}}));
        return;
    }
    if (hasMaterials && !needsConfirmation &&
        !(flags & (ITEM_HAS_UPGRADES | ITEM_NO_UPGRADE_SALVAGE | ITEM_IS_VALUABLE))) {
        ItemCliSalvageMaterials();
        return;
    }
    if (flags & ITEM_NO_UPGRADE_SALVAGE) {
        OpenConfirmDialog(CHILD_CONFIRM_CUSTOMIZED, DLGMSG_STYLE_QUESTION,
                          TextEncode(TEXT_IS_CUSTOMIZED, {{TEXT_CODED1, itemName}}));
        return;
    }
    const GmSalvage salvage = {offered.item,
                               {offered.components[0], offered.components[1], offered.components[2]},
                               ItemCliGetOperation().item,
                               ItemCliGetOperation().tool};
    // Without a window, the server would wait forever for an answer.
    if (!OpenWindow(GM_WINDOW_SALVAGE, &salvage)) ItemCliSalvageCancel();
}

void CGmItemActions::OnUpgradeReady() {
    const ItemOperation & operation = ItemCliGetOperation();
    const GmUpgrade upgrade = {.item = operation.item,
                               .component = operation.tool,
                               .currentUpgrade = operation.currentUpgrade,
                               .kind = operation.kind};
    if (!OpenWindow(GM_WINDOW_UPGRADE, &upgrade)) ItemCliUpgradeCancel();
}

void CGmItemActions::OnMoveAmountEntered(const SplitDone & entered) {
    const auto target = GmSplitGetTarget(Child(CHILD_MOVE_AMOUNT));
    GmItemMoveToBag(entered.item, entered.amount, target.bag, target.slot);
}

void GmItemActionsProc(const FrameMsg & msg) { UiCtlInstanceProc<CGmItemActions>(msg); }
void GmItemActionsDropItem(FrameId itemActions, u32 item) {
    CtlCall(itemActions, &CGmItemActions::DropItemOrGold, item);
}
