// Traders, whose prices change with each transaction. The player requests a quote, and can then accept it.
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/game/merchant/vnart.h"
#include "qv/ui/game/merchant/vngoods.h"
#include "qv/ui/game/merchant/vninventory.h"
#include "qv/ui/game/merchant/vnprofession.h"
#include <unordered_map>
#include <unordered_set>

namespace {

// --- quotes

class CTrader : public VnGoodsTab {
protected:
    enum : u32 {
        CHILD_REQUEST_QUOTE = CHILD_EX,
        CHILD_QUOTE_HELP,
        CHILD_BACKGROUND,
        CHILD_PROFESSIONS,
    };
    enum State {
        IDLE,
        QUOTE_REQUESTED,
        QUOTED,
        TRANSACTION_REQUESTED,
    };

    CTrader(CharService service, const VnGoodsLayout & layout, TextId requestText)
        : VnGoodsTab(service, VN_SOUND_BUY, layout), m_service(service), m_requestText(requestText) {}
    void OnCreate(FrameParam param) override;
    void OnDestroy() override { CancelQuote(); }

    // Without the gold.
    virtual TransactSide GetGivenItems(u32 item) const = 0;
    virtual TransactSide GetReceivedItems(u32 item) const = 0;
    virtual const CodedChar * GetQuoteRefusalText(u32 item) const = 0;  // null if the player can accept
    virtual bool CanRequestQuote(u32 item) const = 0;

    u32 GetLastPrice(u32 item) const {
        const auto lastPrice = m_lastPriceByItem.find(item);
        return lastPrice == m_lastPriceByItem.end() || !lastPrice->second ? VN_NO_PRICE : lastPrice->second;
    }
    u32 GetQuotedPrice() const { return m_quotedPrice; }
    u32 GetLotSize() const { return m_lotSize; }
    void SetLastPrice(u32 item, u32 price) { m_lastPriceByItem[item] = price; }
    void ForgetItem(u32 item) override { m_lastPriceByItem.erase(item); }
    virtual void OnPricesReceived(const ServiceGoods &) {}

    void OnNotify(const FrameNotifyMsg & notify) override {
        // A double click must not accept a quote.
        if (!notify.Is<ListActivated>()) VnGoodsTab::OnNotify(notify);
    }
    void CancelQuote();
    void ShowButtons();
    void OnRefresh() override;
    void OnRefused(u32) override { m_state = IDLE; }

private:
    void RequestQuote();
    void OnQuote(const ServiceQuote & quote);
    void OnServiceGoods(const ServiceGoods & goods) {
        if (goods.service == m_service) OnPricesReceived(goods);
    }
    void OnTabLeft() override { CancelQuote(); }
    void OnSelectionChanged() override { CancelQuote(); }
    void OnSuccess() override {
        SetLastPrice(m_quotedItem, m_quotedPrice);
        m_state = IDLE;
    }
    void OnRequestAnswered() override { Refresh(); }

    VnGoods GetDetailsPaneGoods(u32 item, u32 quantity) override {
        const bool isQuoted = m_state == QUOTED || m_state == TRANSACTION_REQUESTED;
        VnGoods goods = isQuoted && item == m_quotedItem ? GetGoods(item, quantity) : VnGoods{};
        goods.price = m_quotedPrice;
        return goods;
    }
    const CodedChar * GetRefusalText(u32 item, u32) override {
        return m_state == QUOTED && item == m_quotedItem
                   ? GetQuoteRefusalText(item)
                   : TextEncode(CanRequestQuote(item) ? m_requestText : TEXT_MISSING);
    }
    void RequestTransaction(u32 item, u32) override;

    CharService m_service;
    TextId m_requestText;
    State m_state = IDLE;
    u32 m_lotSize = 1;
    u32 m_quotedItem = 0;  // set when the quote is requested
    u32 m_quotedPrice = 0;
    std::unordered_map<u32, u32> m_lastPriceByItem;
};

void CTrader::OnCreate(FrameParam param) {
    constexpr TextId TEXT_HELP_BUYING{1052}, TEXT_HELP_SELLING{1059};
    if (!VERIFY(param.Is<ServiceOffer>())) return;
    m_lotSize = param.As<ServiceOffer>()->lotSize;
    const FrameId background =
        FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_BACKGROUND, CtlDefProc, nullptr, u"QuoteBackground");
    FrameSubclass(background, UiCtlPanelSkinProc, UI_PANEL_RAISED);
    FrameIgnoreMouse(background);
    FrameSetDepth(background, FRAME_DEPTH_BELOW);
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_REQUEST_QUOTE, UiCtlBtnProc, TextEncode(m_requestText),
                u"BtnRequestQuote");
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_QUOTE_HELP, CtlTextProc,
                TextEncode(m_service == SERVICE_TRADE_BUY ? TEXT_HELP_BUYING : TEXT_HELP_SELLING),
                u"TxtHelpQuote");
    HandleChild(CHILD_REQUEST_QUOTE, &CTrader::RequestQuote);
    Listen<ServiceQuote>(&CTrader::OnQuote);
    Listen<ServiceGoods>(&CTrader::OnServiceGoods);
    VnGoodsTab::OnCreate(param);
    ShowButtons();
}

void CTrader::ShowButtons() {
    const bool isQuoted = m_state == QUOTED || m_state == TRANSACTION_REQUESTED;
    FrameShow(Child(CHILD_REQUEST_QUOTE), !isQuoted);
    FrameShow(Child(CHILD_QUOTE_HELP), !isQuoted);
    FrameEnable(Child(CHILD_REQUEST_QUOTE),
                m_state == IDLE && GetSelectedItem() && CanRequestQuote(GetSelectedItem()));
}

// Does not cancel a transaction that has been requested.
void CTrader::CancelQuote() {
    if (m_state == QUOTE_REQUESTED || m_state == QUOTED) {
        if (m_state == QUOTE_REQUESTED) UntrackRequest();
        CharCliTransactCancel(m_service);
        m_state = IDLE;
    }
    if (Child(CHILD_REQUEST_QUOTE)) ShowButtons();
}

void CTrader::OnRefresh() {
    if ((m_state == QUOTE_REQUESTED || m_state == QUOTED) && !CanRequestQuote(m_quotedItem)) CancelQuote();
    ShowButtons();
}

void CTrader::RequestQuote() {
    if (m_state != IDLE || !GetSelectedItem()) return;
    m_quotedItem = GetSelectedItem();
    const bool wasSent = CharCliTransactQuote(m_service, QUOTE_FOR_ITEM, GetGivenItems(m_quotedItem),
                                              GetReceivedItems(m_quotedItem));
    TrackRequestIfSent(wasSent);
    if (wasSent) m_state = QUOTE_REQUESTED;
    ShowButtons();
}

void CTrader::OnQuote(const ServiceQuote & quote) {
    if ((m_state != QUOTE_REQUESTED && m_state != QUOTED) || quote.item != m_quotedItem) return;
    // An earlier request can be answered late. The newest price counts.
    if (m_state == QUOTE_REQUESTED) UntrackRequest();
    m_state = QUOTED;
    m_quotedPrice = quote.price;
    ShowButtons();
    RefreshDetailsPane();
}

void CTrader::RequestTransaction(u32 item, u32) {
    TransactSide give = GetGivenItems(item), receive = GetReceivedItems(item);
    (m_service == SERVICE_TRADE_BUY ? give : receive).gold = m_quotedPrice;
    const bool wasSent = CharCliTransact(m_service, give, receive);
    TrackRequestIfSent(wasSent);
    if (wasSent) m_state = TRANSACTION_REQUESTED;
    ShowButtons();
}

// --- buying

constexpr VnItemKind BOUGHT_KIND = {u"VnTradeBuy-Item", u"VnTradeBuy-Item-Detail",
                                    VN_ITEM_PRICE | VN_ITEM_BOUGHT | VN_ITEM_LAST_PRICE, TextId{1053},
                                    TextId{1054}};
constexpr VnGoodsLayout BUY_LAYOUT = {.form = u"VnTradeBuy",
                                      .help = {u"TxtHelp", TextId{1051}},
                                      .gold = {u"GoldInv"},
                                      .goldLabel = {u"TxtGoldLabel", TextId{1043}},
                                      .listName = u"ListItems",
                                      .inventoryName = nullptr,
                                      .paneName = u"ItemDetail",
                                      .transactButton = {u"BtnBuy", TextId{964}},
                                      .itemKind = &BOUGHT_KIND};

class CTradeBuy final : public CTrader {
public:
    CTradeBuy() : CTrader(SERVICE_TRADE_BUY, BUY_LAYOUT, TextId{1050}) {}

private:
    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_HELP_COLLECTIBLES{99907};
        if (!VERIFY(param.Is<ServiceOffer>())) return;
        const u32 trader = param.As<ServiceOffer>()->traderKind;
        m_hasProfessions = trader == TRADER_RUNES;
        std::vector<UiChild> buttons;
        if (m_hasProfessions) VnProfessionBtnsAdd(&buttons, CHILD_PROFESSIONS);
        if (!CreateChildren(buttons.data(), buttons.size(), nullptr)) return;
        CTrader::OnCreate(param);
        if (!IsDestroyed() && trader == TRADER_COLLECTIBLES)
            CtlTextSetCodedText(Child(CHILD_HELP), TextEncode(TEXT_HELP_COLLECTIBLES));
    }
    void OnPricesReceived(const ServiceGoods & goods) override {
        CancelQuote();
        for (u32 i = 0; i < goods.count; ++i) SetLastPrice(goods.items[i], goods.prices[i]);
        CtlFrameListClear(Child(CHILD_ITEMS));
        AddGoods(goods.count, goods.items);
        if (!m_hasProfessions) return;
        const u32 profession = CharCliAgentGetProfessionPrimary(CharCliAgentGetControlled());
        VnProfessionBtnSelect(Id(), CHILD_PROFESSIONS, profession);
        ShowItemsOfProfession(profession);
    }
    static u32 GetItemProfession(u32 item) {
        const u32 profession = ItemCliGetProfession(item);
        return profession < CHAR_PROFESSIONS ? profession : 0;
    }
    void ShowItemsOfProfession(u32 profession) {
        const FrameId list = Child(CHILD_ITEMS);
        for (CtlFrameListItem row = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST); row.frame;
             row = CtlFrameListGetItem(list, CTLFRAMELIST_AFTER, row.code))
            CtlFrameListShowItem(list, row.code, GetItemProfession(row.code) == profession);
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        const u32 btn = notify.childCode - CHILD_PROFESSIONS;
        if (btn >= VN_PROFESSION_BTNS) return CTrader::OnNotify(notify);
        const auto * button = notify.As<BtnChecked>();
        if (button && button->isChecked) ShowItemsOfProfession(VnProfessionBtnGetProfession(btn));
    }
    void OnRefused(u32 error) override {
        const u32 item = GetSelectedItem();
        CTrader::OnRefused(error);
        if (error == VENDOR_SOLD_OUT && item && CtlFrameListGetItemFrameId(Child(CHILD_ITEMS), item))
            CtlFrameListRemoveItem(Child(CHILD_ITEMS), item);
    }

    TransactSide GetGivenItems(u32) const override { return {}; }
    TransactSide GetReceivedItems(u32 item) const override {
        TransactSide receive;
        receive.Add(item);
        return receive;
    }
    const CodedChar * GetQuoteRefusalText(u32 item) const override {
        return GetTooExpensiveText(ItemCliGetName(item), GetQuotedPrice());
    }
    bool CanRequestQuote(u32) const override { return true; }
    VnGoods GetGoods(u32 item, u32) override {
        return {.item = item, .price = GetLastPrice(item), .lotSize = GetLotSize()};
    }

    bool m_hasProfessions = false;
};

// --- selling, in lots

const char16_t * GetSoldItemForm(u32 item, bool isPane) {
    if (isPane) return u"VnTradeSell-Item-Detail";
    return ItemCliGetData(item).flags & ITEM_STACKABLE ? u"VnTradeSell-Item"
                                                       : u"VnTradeSell-Item-NonStackable";
}
constexpr VnItemKind SOLD_KIND = {.parts = VN_ITEM_PRICE | VN_ITEM_LAST_PRICE | VN_ITEM_COUNT,
                                  .priceLabel = TextId{1062},
                                  .priceUnknown = TextId{1063},
                                  .getForm = GetSoldItemForm};
constexpr VnGoodsLayout SELL_LAYOUT = {.form = u"VnTradeSell",
                                       .help = {u"TxtHelp", TextId{1058}},
                                       .gold = {nullptr},
                                       .goldLabel = {nullptr},
                                       .listName = nullptr,
                                       .inventoryName = u"PlayerInventory",
                                       .paneName = u"ItemDetail",
                                       .transactButton = {u"BtnSell", TextId{1045}},
                                       .itemKind = &SOLD_KIND};

bool TraderBuysItem(u32 trader, u32 item) {
    constexpr u32 UNDYED = 0, GREY = 1;
    const ItemData itemData = ItemCliGetData(item);
    const u32 dyeColor = ItemCliGetDyeColor(item);
    switch (trader) {
    case TRADER_DYES:
        return itemData.type == ITEM_TYPE_DYE && !(itemData.flags & ITEM_IS_BOUND) && dyeColor != UNDYED &&
               dyeColor != GREY && dyeColor != ITEM_NO_DYE_COLOR;
    case TRADER_MATERIALS:
        return itemData.type == ITEM_TYPE_MATERIAL &&
               (itemData.flags & (ITEM_IS_BOUND | ITEM_IS_COMMON_MATERIAL)) == ITEM_IS_COMMON_MATERIAL;
    case TRADER_COLLECTIBLES:
    case TRADER_SCROLLS: return itemData.type == trader;
    case TRADER_RUNES:
        return itemData.type == ITEM_TYPE_UPGRADE && !ItemCliComponentGetTargetType(item) &&
               !(itemData.flags & ITEM_NO_UPGRADE_SALVAGE);
    case TRADER_RARE_MATERIALS:
        return itemData.type == ITEM_TYPE_MATERIAL &&
               !(itemData.flags & (ITEM_IS_BOUND | ITEM_IS_COMMON_MATERIAL | ITEM_IS_RARE));
    default: return false;
    }
}

class CTradeSell final : public CTrader {
public:
    CTradeSell() : CTrader(SERVICE_TRADE_SELL, SELL_LAYOUT, TextId{1057}) {}

private:
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<ServiceOffer>())) return;
        m_trader = param.As<ServiceOffer>()->traderKind;
        CTrader::OnCreate(param);
        if (!IsDestroyed()) RequestMissingPrices();
    }
    void OnRefresh() override {
        CTrader::OnRefresh();
        RequestMissingPrices();
    }
    // Each shown item once.
    void RequestMissingPrices() {
        while (!m_itemsWithoutPrice.empty()) {
            TransactSide give;
            while (!m_itemsWithoutPrice.empty() && give.count < TRANSACT_ITEMS) {
                give.Add(m_itemsWithoutPrice.back());
                m_itemsWithoutPrice.pop_back();
            }
            CharCliTransactQuote(SERVICE_TRADE_SELL, QUOTE_FOR_LIST, give, {});
        }
    }
    void OnPricesReceived(const ServiceGoods & goods) override {
        for (u32 i = 0; i < goods.count; ++i) SetLastPrice(goods.items[i], goods.prices[i]);
        VnInventoryRefresh(Child(CHILD_ITEMS));
    }
    void ForgetItem(u32 item) override {
        CTrader::ForgetItem(item);
        m_requestedItems.erase(item);
    }

    TransactSide GetGivenItems(u32 item) const override {
        TransactSide give;
        give.Add(item);
        return give;
    }
    TransactSide GetReceivedItems(u32) const override { return {}; }
    const CodedChar * GetQuoteRefusalText(u32 item) const override {
        return CanRequestQuote(item) ? nullptr : TextEncode(TEXT_MISSING);
    }
    bool CanRequestQuote(u32 item) const override {
        return ItemCliIsInBag(item) && ItemCliGetQuantity(item) >= GetLotSize();
    }
    VnGoods GetGoods(u32 item, u32) override {
        if (!TraderBuysItem(m_trader, item)) return {};
        if (m_requestedItems.insert(item).second) m_itemsWithoutPrice.push_back(item);
        const u32 quantity = ItemCliGetQuantity(item);
        return {.item = item,
                .price = GetLastPrice(item),
                .count = quantity / GetLotSize(),
                .isInsufficient = GetLotSize() > quantity,
                .lotSize = GetLotSize()};
    }

    u32 m_trader = 0;
    std::unordered_set<u32> m_requestedItems;
    std::vector<u32> m_itemsWithoutPrice;
};

}  // namespace

void VnTradeBuyProc(const FrameMsg & msg) { UiCtlInstanceProc<CTradeBuy>(msg); }
void VnTradeSellProc(const FrameMsg & msg) { UiCtlInstanceProc<CTradeSell>(msg); }
