// A crafter: makes items from the player's materials.
#include "qv/char/chclistat.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/game/merchant/vnart.h"
#include "qv/ui/game/merchant/vngoods.h"
#include "qv/ui/game/merchant/vnmaterials.h"
#include <algorithm>

namespace {

constexpr VnItemKind ITEM = {.parts =
                                 VN_ITEM_PRICE | VN_ITEM_BOUGHT | VN_ITEM_FORMULA | VN_ITEM_PANE_QUANTITY};
constexpr VnGoodsLayout LAYOUT = {.form = u"VnCraft",
                                  .help = {u"TxtHelp", TextId{975}},
                                  .gold = {u"GoldInv"},
                                  .goldLabel = {u"TxtGold", TextId{1043}},
                                  .listName = u"ListItems",
                                  .inventoryName = nullptr,
                                  .paneName = u"Detail",
                                  .transactButton = {u"BtnCraft", TextId{972}},
                                  .itemKind = &ITEM};

class CCraft final : public VnGoodsTab {
public:
    CCraft() : VnGoodsTab(SERVICE_CRAFT, VN_SOUND_MAKE, LAYOUT) {}

private:
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<ServiceOffer>())) return;
        const auto & offer = *param.As<ServiceOffer>();
        std::vector<u32> items(offer.items, offer.items + offer.count);
        std::erase_if(items, [](u32 item) { return ItemCliGetFormula(item) >= ITEM_FORMULAS; });
        VnGoodsTab::OnCreate(param);
        if (!IsDestroyed()) AddGoods(static_cast<u32>(items.size()), items.data());
    }

    static u32 GetGoldCost(u32 item, u32 quantity) {
        const u64 gold = u64{ConstItemGetFormula(ItemCliGetFormula(item)).gold} * quantity;
        return gold < VN_NO_PRICE ? static_cast<u32>(gold) : VN_NO_PRICE;
    }
    static u32 GetMaxQuantity(u32 item) {  // 0: the player lacks gold, materials or skill points
        constexpr u32 MAX_NON_STACKABLE = 10;
        const ConstFormula & formula = ConstItemGetFormula(ItemCliGetFormula(item));
        const u32 flags = ItemCliGetData(item).flags;
        u32 maxQuantity = flags & ITEM_CRAFTED_SINGLY ? 1
                          : flags & ITEM_STACKABLE    ? MAX_ITEM_STACK
                                                      : MAX_NON_STACKABLE;
        if (formula.gold) maxQuantity = std::min(maxQuantity, ItemCliGetGold() / formula.gold);
        if (formula.skillPoints)
            maxQuantity = std::min(maxQuantity, CharCliStatGet(CHAR_STAT_SKILL_POINTS) / formula.skillPoints);
        for (const ConstFormulaPart & formulaPart : formula.parts)
            if (const u64 neededCount = u64{formulaPart.count} * ItemCliGetFormulaScale(item))
                maxQuantity = std::min(
                    maxQuantity, static_cast<u32>(VnMaterialsGetCount(formulaPart.element) / neededCount));
        return maxQuantity;
    }
    VnGoods GetGoods(u32 item, u32 quantity) override {
        return {.item = item,
                .price = GetGoldCost(item, quantity),
                .maxQuantity = std::max(GetMaxQuantity(item), 1u),
                .craftQuantity = quantity};
    }
    const CodedChar * GetRefusalText(u32 item, u32 quantity) override {
        const CodedChar * const tooExpensiveText =
            GetTooExpensiveText(ItemCliGetName(item), GetGoldCost(item, quantity));
        return tooExpensiveText || quantity <= GetMaxQuantity(item) ? tooExpensiveText
                                                                    : TextEncode(TEXT_MISSING);
    }

    void RequestTransaction(u32 item, u32 quantity) override {
        constexpr TextId TEXT_TOO_MANY_STACKS{976};
        const ConstFormula & formula = ConstItemGetFormula(ItemCliGetFormula(item));
        TransactSide give = {.gold = GetGoldCost(item, quantity)}, receive;
        receive.Add(item, quantity);
        for (const ConstFormulaPart & formulaPart : formula.parts) {
            const u64 neededCount = u64{formulaPart.count} * ItemCliGetFormulaScale(item) * quantity;
            u64 givenCount = 0;
            for (const u32 stack : VnMaterialsGetStacks(formulaPart.element)) {
                if (givenCount >= neededCount) break;
                if (give.count == TRANSACT_ITEMS) return ShowError(TextEncode(TEXT_TOO_MANY_STACKS));
                give.Add(stack);
                givenCount += ItemCliGetQuantity(stack);
            }
        }
        TrackRequestIfSent(CharCliTransact(SERVICE_CRAFT, give, receive));
    }
};

}  // namespace

void VnCraftProc(const FrameMsg & msg) { UiCtlInstanceProc<CCraft>(msg); }
