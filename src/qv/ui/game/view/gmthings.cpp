// What the player does with his things: he moves, puts on and drops them, takes them apart and puts upgrades on them. A frame
// without a picture hears of it, and asks where that is needed.
#include "base/rtl/time.h"
#include "qv/agentview/avthing.h"
#include "qv/char/chclihero.h"
#include "qv/comm/comm.h"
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

static constexpr u32 A_MINUTE_MS = 60000;

static void DropOne(u32 item, u32 quantity) {
    if (ItemCliValidate(item) && MissionCliGetMap() == MISSION_MAP_GAME) CharCliDropItem(item, quantity);
}

namespace {

class CGmThings final : public UiCtlInstance {
public:
    void OnDrop(u32 item) { item ? DropItem(item) : DropGold(); }

private:
    enum ChildCode : u32 {
        CHILD_MOVED,  // how many? These three
        CHILD_DROPPED,
        CHILD_DROPPED_GOLD,
        CHILD_ASK_DROP,
        CHILD_ASK_MATERIALS,
        CHILD_ASK_WHOLE,
    };

    void OnCreate(FrameParam) override;

    FrameId View() const { return FrameGetParent(Id()); }
    FrameId Open(GmWindow window, FrameParam param = nullptr) {
        return GmViewOpenWindow(View(), window, param);
    }
    template <GmWindow WINDOW>
    void CloseWindow() {
        GmViewCloseWindow(View(), WINDOW);
    }
    FrameId Ask(u32 child, u32 styles, const CodedChar * text) {
        return UiMessageCreate(Id(), child, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | styles, text);
    }
    FrameId AskHowMany(u32 child, FrameProc proc, const GmSplit & split) {
        DestroyChild(child);
        const FrameId frame = FrameCreate(Id(), GM_STYLE_MODAL, child, proc, &split);
        if (frame) FrameSubclass(frame, UiCtlDlgProc);
        return frame;
    }

    void OnItemEquip(const ItemEquip & equip);
    void OnItemMove(const ItemMove & move);
    void OnPartMoved(const SplitDone & part);
    void OnPickedUp(const ItemPickedUp & picked);
    void OnBagPlaced(const BagPlaced & placed);
    void OnItemRemoved(const ItemRemoved & removed);
    void OnItemUnequipped(const ItemUnequipped & removed);
    void CloseAskDrop(u32 item);
    void OnItemTaken(const ItemDestroyed & taken);
    void OnItemChanged(const ItemChanged & changed);
    void OnItemLook(const ItemAppearanceChanged & changed);

    void DropItem(u32 item);
    void DropGold();
    void OnDropped(const SplitDone & part) { DropOne(part.item, part.number); }
    void OnDroppedGold(const SplitDone & part) { CharCliDropGold(part.number); }
    void OnDropAnyway() { DropOne(static_cast<u32>(FrameGetUserData(Child(CHILD_ASK_DROP))), 1); }
    void OnTradeOver() { m_lastTrade = TimeGetMs(); }

    void OnSalvageOffered(const SalvageOffered & offered);
    void OnSalvageAccepted();
    void OnSalvageMaterials() { ItemCliSalvageMaterials(); }
    void OnSalvageRefused() { ItemCliSalvageCancel(); }
    void OnSalvageEnded() {  // a question that stayed would answer for the next thing
        for (const u32 question : {CHILD_ASK_MATERIALS, CHILD_ASK_WHOLE}) DestroyChild(question);
        CloseWindow<GM_WINDOW_SALVAGE>();
    }
    void OnUpgradeReady();

    u32 m_lastTrade = TimeGetMs() - A_MINUTE_MS;
};

}  // namespace

void CGmThings::OnCreate(FrameParam) {
    FrameIgnoreMouse(Id());
    Listen<ItemEquip>(&CGmThings::OnItemEquip);
    Listen<ItemMove>(&CGmThings::OnItemMove);
    Listen<ItemPickedUp>(&CGmThings::OnPickedUp);
    Listen<BagPlaced>(&CGmThings::OnBagPlaced);
    Listen<ItemRemoved>(&CGmThings::OnItemRemoved);
    Listen<ItemUnequipped>(&CGmThings::OnItemUnequipped);
    Listen<ItemDestroyed>(&CGmThings::OnItemTaken);
    Listen<ItemChanged>(&CGmThings::OnItemChanged);
    Listen<ItemAppearanceChanged>(&CGmThings::OnItemLook);
    Listen<SalvageOffered>(&CGmThings::OnSalvageOffered);
    Listen<SalvageEnded>(&CGmThings::OnSalvageEnded);
    Listen<SalvageAccepted>(&CGmThings::OnSalvageAccepted);
    Listen<SalvageAcceptedWhole>(&CGmThings::OnSalvageAccepted);
    Listen<UpgradeReady>(&CGmThings::OnUpgradeReady);
    Listen<UpgradeEnded>(&CGmThings::CloseWindow<GM_WINDOW_UPGRADE>);
    Listen<GmTradeEnded>(&CGmThings::OnTradeOver);
    HandleChild(CHILD_MOVED, &CGmThings::OnPartMoved);
    HandleChild(CHILD_DROPPED, &CGmThings::OnDropped);
    HandleChild(CHILD_DROPPED_GOLD, &CGmThings::OnDroppedGold);
    HandleChild<DlgYes>(CHILD_ASK_DROP, &CGmThings::OnDropAnyway);
    HandleChild<DlgYes>(CHILD_ASK_MATERIALS, &CGmThings::OnSalvageMaterials);
    HandleChild<DlgYes>(CHILD_ASK_WHOLE, &CGmThings::OnSalvageAccepted);
    for (const u32 question : {CHILD_ASK_MATERIALS, CHILD_ASK_WHOLE}) {
        HandleChild<DlgNo>(question, &CGmThings::OnSalvageRefused);
        HandleChild<DlgCancel>(question, &CGmThings::OnSalvageRefused);
    }
}

void CGmThings::OnItemEquip(const ItemEquip & equip) {
    constexpr TextId TEXT_KEEPS_OWN{27364};
    if (!VERIFY(equip.item && equip.agent) || GmItemEquipOnAgent(equip.item, equip.agent)) return;
    if (CharCliHeroGetByAgent(equip.agent)) CommPostCodedText(CHAT_ERROR, TextEncode(TEXT_KEEPS_OWN));
}

// The first thing that a new player picks up shows him where his things are.
void CGmThings::OnPickedUp(const ItemPickedUp & picked) {
    constexpr u32 FIRST_WORLD = 1, TYPE_KEY = 6, TYPE_GOLD = 20;
    if (!PrefGetFlag(PREF_FLAG_OPEN_FIRST_BAG)) return;
    if (MissionCliGetMapWorld() == FIRST_WORLD) {
        const u32 type = ItemCliGetData(picked.item).type;
        if (type == TYPE_KEY || type == TYPE_GOLD) return;
        if (const FrameId inventory = Open(GM_WINDOW_INVENTORY)) GmInventoryOpenBag(inventory, 0);
    }
    PrefSetFlag(PREF_FLAG_OPEN_FIRST_BAG, 0);
}

void CGmThings::OnBagPlaced(const BagPlaced & placed) {
    if (const PrefFlag flag = VnBagPrefFlag(placed.bag); flag < PREF_FLAGS) PrefSetFlag(flag, 1);
}

void CGmThings::OnItemRemoved(const ItemRemoved & removed) {
    UiIconForgetItem(removed.item);
    CloseAskDrop(removed.item);
}
void CGmThings::OnItemUnequipped(const ItemUnequipped & removed) { CloseAskDrop(removed.item); }
void CGmThings::CloseAskDrop(u32 item) {  // something else may get its number, and would be dropped
    const FrameId question = Child(CHILD_ASK_DROP);
    if (question && FrameGetUserData(question) == item) FrameDestroy(question);
}
void CGmThings::OnItemTaken(const ItemDestroyed & taken) { UiIconForgetItem(taken.item); }
void CGmThings::OnItemChanged(const ItemChanged & changed) { UiIconInvalidateItem(changed.item); }
void CGmThings::OnItemLook(const ItemAppearanceChanged & changed) { UiIconInvalidateItem(changed.item); }

void CGmThings::OnItemMove(const ItemMove & move) {
    constexpr TextId TEXT_HOW_MANY{32942}, TEXT_MOVE{32945};
    if (!move.promptsAmount)
        return GmItemMoveToBag(move.item, ItemCliGetQuantity(move.item), move.bag, move.slot);
    const GmSplit split = {move.item, TextEncode(TEXT_HOW_MANY), TextEncode(TEXT_MOVE)};
    if (const FrameId frame = AskHowMany(CHILD_MOVED, GmItemSplitProc, split))
        GmSplitSetTarget(frame, {move.bag, move.slot});
}

void CGmThings::DropItem(u32 item) {
    constexpr TextId TEXT_HOW_MANY{806}, TEXT_DROP{807}, TEXT_WHILE_TRADING{1111}, TEXT_AFTER_TRADE{1112};
    if (!ItemCliValidate(item)) return;
    if (ItemCliGetQuantity(item) > 1) {
        const GmSplit split = {item, TextEncode(TEXT_HOW_MANY), TextEncode(TEXT_DROP)};
        AskHowMany(CHILD_DROPPED, GmItemSplitProc, split);
        return;
    }
    const FrameId trade = GmViewGetWindow(View(), GM_WINDOW_TRADE);
    const bool isTrading = trade && GmTradeIsBusy(trade);  // then one may be talked into it
    const bool isAfterTrade = TimeGetMs() - m_lastTrade < A_MINUTE_MS;
    if (!isTrading && !isAfterTrade) return DropOne(item, 1);
    const CodedChar * text =
        TextEncode(isTrading ? TEXT_WHILE_TRADING : TEXT_AFTER_TRADE, {{TEXT_CODED1, ItemCliGetName(item)}});
    if (const FrameId question = Ask(CHILD_ASK_DROP, DLGMSG_STYLE_NOTICE, text))
        FrameSetUserData(question, item);
}

void CGmThings::DropGold() {
    constexpr TextId TEXT_HOW_MUCH{809}, TEXT_DROP{808};
    if (ItemCliGetGold() < 2) {  // there is nothing to ask
        CharCliDropGold(1);
        return;
    }
    const GmSplit split = {0, TextEncode(TEXT_HOW_MUCH), TextEncode(TEXT_DROP)};
    AskHowMany(CHILD_DROPPED_GOLD, GmGoldSplitProc, split);
}

// --- salvage and upgrades -------------------------------------------------------------------------------

void CGmThings::OnSalvageAccepted() { ItemCliSalvageAccept(); }

void CGmThings::OnSalvageOffered(const SalvageOffered & offered) {
    constexpr TextId TEXT_CANNOT{2516}, TEXT_LOSES_ALL{31618}, TEXT_IS_LOST{44178};
    if (!ItemCliValidate(offered.item)) return;
    const u32 flags = ItemCliGetData(offered.item).flags;
    const bool isMaterial = ItemCliHasMaterials(offered.item),
               isMissed = ItemCliNeedsConfirmation(offered.item);
    if (!isMaterial && !(flags & ITEM_HAS_UPGRADES)) {
        CommPostCodedText(CHAT_ERROR, TextEncode(TEXT_CANNOT));
        ItemCliSalvageCancel();
        return;
    }
    const CodedChar * name = ItemCliGetName(offered.item);
    if (ItemCliGetUsageKind(ItemCliGetOperation().tool) == ITEM_USAGE_SALVAGE_MATERIALS) {
        if (!(flags & ITEM_IS_VALUABLE) && !isMissed)
            ItemCliSalvageMaterials();
        else
            Ask(CHILD_ASK_MATERIALS, DLGMSG_STYLE_QUESTION,
                TextEncode(TEXT_LOSES_ALL, {{TEXT_CODED1, name}}));
        return;
    }
    if (isMaterial && !isMissed &&
        !(flags & (ITEM_HAS_UPGRADES | ITEM_NO_UPGRADE_SALVAGE | ITEM_IS_VALUABLE))) {
        ItemCliSalvageMaterials();
        return;
    }
    if (flags & ITEM_NO_UPGRADE_SALVAGE) {
        Ask(CHILD_ASK_WHOLE, DLGMSG_STYLE_QUESTION, TextEncode(TEXT_IS_LOST, {{TEXT_CODED1, name}}));
        return;
    }
    const GmSalvage salvage = {offered.item,
                               {offered.components[0], offered.components[1], offered.components[2]},
                               ItemCliGetOperation().item,
                               ItemCliGetOperation().tool};
    // A window that cannot be shown would leave the server waiting.
    if (!Open(GM_WINDOW_SALVAGE, &salvage)) ItemCliSalvageCancel();
}

void CGmThings::OnUpgradeReady() {
    const ItemOperation & work = ItemCliGetOperation();
    const GmUpgrade upgrade = {work.item, work.tool, work.present, work.kind};
    if (!Open(GM_WINDOW_UPGRADE, &upgrade)) ItemCliUpgradeCancel();
}

void CGmThings::OnPartMoved(const SplitDone & part) {
    const auto place = GmSplitGetTarget(Child(CHILD_MOVED));
    GmItemMoveToBag(part.item, part.number, place.bag, place.slot);
}

void GmThingsProc(const FrameMsg & msg) { UiCtlInstanceProc<CGmThings>(msg); }
void GmThingsDrop(FrameId things, u32 item) { CtlCall(things, &CGmThings::OnDrop, item); }
