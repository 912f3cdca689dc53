// The "Buy" tab: the player buys goods at fixed prices, in unlimited quantities.
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/game/merchant/vnart.h"
#include "qv/ui/game/merchant/vngoods.h"
#include <algorithm>

namespace {

constexpr VnItemKind ITEM = {u"VnBuy-Item", u"VnBuy-Item-Detail",
                             VN_ITEM_PRICE | VN_ITEM_BOUGHT | VN_ITEM_PANE_QUANTITY};
// No inventory name is given, since this tab sells nothing of the player's.
constexpr VnGoodsLayout LAYOUT = {.form = u"VnBuy",
                                  .help = {u"TxtHelp", TextId{965}},
                                  .gold = {u"GoldInv"},
                                  .goldLabel = {u"TxtGold", TextId{1043}},
                                  .listName = u"ListItems",
                                  .inventoryName = nullptr,
                                  .paneName = u"Detail",
                                  .transactButton = {u"BtnBuy", TextId{964}},
                                  .itemKind = &ITEM};

class CBuy final : public VnGoodsTab {
public:
    CBuy() : VnGoodsTab(SERVICE_BUY, VN_SOUND_BUY, LAYOUT) {}

private:
    void OnCreate(FrameParam param) override {
        // Without an offer there are neither goods nor a price factor, so the tab gives up before
        // the base class builds anything.
        if (!VERIFY(param.Is<ServiceOffer>())) return;
        const auto & offer = *param.As<ServiceOffer>();
        // Set before the goods are added, because their prices are computed from it.
        m_priceFactor = offer.priceFactor;
        VnGoodsTab::OnCreate(param);
        // The base class may have destroyed the frame during creation; goods are added only if it
        // still exists.
        if (!IsDestroyed()) AddGoods(offer.count, offer.items);
    }

    u32 GetUnitPrice(u32 item) const {
        return CharServiceGetPrice(m_priceFactor, ItemCliGetData(item).value);
    }
    // Multiplies in 64 bits, since a large total could wrap around in 32 and look cheap: 3000000 *
    // 2000 is 6000000000. Totals that reach VN_NO_PRICE are reported as no price, so the cast
    // loses nothing.
    u32 GetPrice(u32 item, u32 quantity) const {
        const u64 unitPrice = GetUnitPrice(item), price = unitPrice * quantity;
        return unitPrice == SERVICE_NO_PRICE || price >= VN_NO_PRICE ? VN_NO_PRICE : static_cast<u32>(price);
    }
    // The limit is what the player's gold buys, between 1 and the item's maximum. With 450 gold
    // and a price of 100 it is 4; with 50 gold it is still 1, and GetRefusalText() can explain
    // that the item is too expensive. A free item gets the full maximum, which also avoids
    // dividing by zero.
    u32 GetMaxQuantity(u32 item) const {
        constexpr u32 MAX_NON_STACKABLE = 10;
        const u32 unitPrice = GetUnitPrice(item), maxQuantity = ItemCliGetData(item).flags & ITEM_STACKABLE
                                                                    ? MAX_ITEM_STACK
                                                                    : MAX_NON_STACKABLE;
        return unitPrice ? std::clamp(ItemCliGetGold() / unitPrice, 1u, maxQuantity) : maxQuantity;
    }
    VnGoods GetGoods(u32 item, u32 quantity) override {
        return {.item = item, .price = GetPrice(item, quantity), .maxQuantity = GetMaxQuantity(item)};
    }
    // Separates goods that have no price from goods that merely cost too much, as the first can't
    // be bought with any amount of gold.
    const CodedChar * GetRefusalText(u32 item, u32 quantity) override {
        const u32 price = GetPrice(item, quantity);
        return price == VN_NO_PRICE ? TextEncode(TEXT_NOT_FOR_SALE)
                                    : GetTooExpensiveText(ItemCliGetName(item), price);
    }
    void RequestTransaction(u32 item, u32 quantity) override {
        TransactSide receive;
        receive.Add(item, quantity);
        // The gold offered comes from the same GetPrice() that GetGoods() uses, so the request
        // matches the displayed total for that quantity.
        TrackRequestIfSent(CharCliTransact(SERVICE_BUY, {.gold = GetPrice(item, quantity)}, receive));
    }

    f32 m_priceFactor = 1;
};

}  // namespace

void VnBuyProc(const FrameMsg & msg) { UiCtlInstanceProc<CBuy>(msg); }
