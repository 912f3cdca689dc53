// Customizes a weapon for the player's character, at a fixed price.
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/game/merchant/vnart.h"
#include "qv/ui/game/merchant/vngoods.h"

namespace {

constexpr VnItemKind ITEM = {u"VnCustomize-Item", u"VnCustomize-Item-Detail",
                             VN_ITEM_PANE_PRICE | VN_ITEM_BOUGHT | VN_ITEM_CUSTOMIZED};
constexpr VnGoodsLayout LAYOUT = {.form = u"VnCustomize",
                                  .help = {u"TxtHelp", TextId{978}},
                                  .gold = {nullptr},
                                  .goldLabel = {nullptr},
                                  .listName = nullptr,
                                  .inventoryName = u"PlayerInventory",
                                  .paneName = u"ItemDetail",
                                  .transactButton = {u"BtnCustomize", TextId{977}},
                                  .itemKind = &ITEM,
                                  .showsEquipment = true};

class CCustomize final : public VnGoodsTab {
public:
    CCustomize() : VnGoodsTab(SERVICE_CUSTOMIZE, VN_SOUND_CUSTOMIZE, LAYOUT) {}

private:
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<ServiceOffer>())) return;
        m_price = param.As<ServiceOffer>()->price;
        VnGoodsTab::OnCreate(param);
    }
    VnGoods GetGoods(u32 item, u32) override {
        // Items that are already customised are listed, but refused.
        const bool isCustomizable = ItemCliGetData(item).flags & ITEM_IS_WEAPON &&
                                    (ItemCliIsCustomized(item) || ItemCliIsPlainSingle(item));
        return {.item = isCustomizable ? item : 0, .price = m_price};
    }
    const CodedChar * GetRefusalText(u32 item, u32) override {
        constexpr TextId TEXT_CUSTOMIZED{979};
        const bool canCustomize = !IsWaiting() && ItemCliIsPlainSingle(item);
        return canCustomize ? GetTooExpensiveText(TextEncode(LAYOUT.transactButton.text), m_price)
                            : TextEncode(TEXT_CUSTOMIZED);
    }
    void RequestTransaction(u32 item, u32) override {
        TransactSide give = {.gold = m_price};
        give.Add(item);
        TrackRequestIfSent(CharCliTransact(SERVICE_CUSTOMIZE, give, {}));
    }

    u32 m_price = 0;
};

}  // namespace

void VnCustomizeProc(const FrameMsg & msg) { UiCtlInstanceProc<CCustomize>(msg); }
