// Traders: what they ask and pay changes with each deal. The player asks for a quote, and takes it or leaves it.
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

// --- A quote, from the question to the deal

class CTrader : public VnGoodsTab {
protected:
    enum : u32 {
        CHILD_ASK = CHILD_EX,
        CHILD_ABOUT_QUOTE,
        CHILD_GROUND,
        CHILD_PROFESSIONS,
    };
    enum State {
        IDLE,
        ASKING,
        QUOTED,
        DEALING,
    };

    CTrader(CharService service, const VnGoodsNames & names, TextId ask)
        : VnGoodsTab(service, VN_SOUND_BUY, names), m_service(service), m_askText(ask) {}
    void OnCreate(FrameParam param) override;
    void OnDestroy() override { GiveBack(); }

    virtual TransactSide Given(u32 item) const = 0;  // these two without gold
    virtual TransactSide Wanted(u32 item) const = 0;
    virtual const CodedChar * CannotPay(u32 item) const = 0;  // null: he can
    virtual bool CanAsk(u32 item) const = 0;

    u32 PriceOf(u32 item) const {
        const auto known = m_prices.find(item);
        return known == m_prices.end() || !known->second ? VN_NO_PRICE : known->second;
    }
    u32 Quote() const { return m_quote; }
    u32 Lot() const { return m_lot; }
    void SetPrice(u32 item, u32 price) { m_prices[item] = price; }
    void Forget(u32 item) override { m_prices.erase(item); }
    virtual void OnGoods(const ServiceGoods &) {}

    void OnNotify(const FrameNotifyMsg & notify) override {
        if (!notify.Is<ListActivated>())
            VnGoodsTab::OnNotify(notify);  // a quote is taken by its button alone
    }
    void GiveBack();
    void ShowButtons();
    void OnRefresh() override;
    void OnRefused(u32) override { m_state = IDLE; }

private:
    void OnAsk();
    void OnQuote(const ServiceQuote & quote);
    void OnServiceGoods(const ServiceGoods & goods) {
        if (goods.service == m_service) OnGoods(goods);
    }
    void OnLeft() override { GiveBack(); }
    void OnChosen() override { GiveBack(); }
    void OnDone() override {
        SetPrice(m_quoted, m_quote);
        m_state = IDLE;
    }
    void OnAnswer() override { Refresh(); }

    VnGoods DescribeInPane(u32 item, u32 quantity) override {
        const bool isQuoted = m_state == QUOTED || m_state == DEALING;
        VnGoods goods = isQuoted && item == m_quoted ? Describe(item, quantity) : VnGoods{};
        goods.price = m_quote;
        return goods;
    }
    const CodedChar * GetRefusalText(u32 item, u32) override {
        return m_state == QUOTED && item == m_quoted ? CannotPay(item) : TextEncode(m_askText);
    }
    void Deal(u32 item, u32) override;

    CharService m_service;
    TextId m_askText;
    State m_state = IDLE;
    u32 m_lot = 1;
    u32 m_quoted = 0;  // an item, from the question on
    u32 m_quote = 0;
    std::unordered_map<u32, u32> m_prices;  // the last ones that are known
};

void CTrader::OnCreate(FrameParam param) {
    constexpr TextId TEXT_ABOUT_QUOTE{1052}, TEXT_ABOUT_SELLING{1059};
    if (!VERIFY(param.Is<ServiceOffer>())) return;
    m_lot = param.As<ServiceOffer>()->lotSize;
    const FrameId ground = FrameCreate(Id(), 0, CHILD_GROUND, CtlDefProc, nullptr, u"QuoteBackground");
    FrameSubclass(ground, UiCtlPanelSkinProc, UI_PANEL_RAISED);
    FrameIgnoreMouse(ground);
    FrameSetDepth(ground, -1);
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_ASK, UiCtlBtnProc, TextEncode(m_askText), u"BtnRequestQuote");
    FrameCreate(Id(), 0, CHILD_ABOUT_QUOTE, CtlTextProc,
                TextEncode(m_service == SERVICE_TRADE_BUY ? TEXT_ABOUT_QUOTE : TEXT_ABOUT_SELLING),
                u"TxtHelpQuote");
    HandleChild(CHILD_ASK, &CTrader::OnAsk);
    Listen<ServiceQuote>(&CTrader::OnQuote);
    Listen<ServiceGoods>(&CTrader::OnServiceGoods);
    VnGoodsTab::OnCreate(param);
    ShowButtons();
}

void CTrader::ShowButtons() {
    const bool isQuoted = m_state == QUOTED || m_state == DEALING;
    FrameShow(Child(CHILD_ASK), !isQuoted);
    FrameShow(Child(CHILD_ABOUT_QUOTE), !isQuoted);
    FrameEnable(Child(CHILD_ASK), m_state == IDLE && Chosen() && CanAsk(Chosen()));
}

// A deal that is on its way goes on.
void CTrader::GiveBack() {
    if (m_state == ASKING || m_state == QUOTED) {
        if (m_state == ASKING) Answered();
        CharCliTransactCancel(m_service);
        m_state = IDLE;
    }
    if (Child(CHILD_ASK)) ShowButtons();
}

void CTrader::OnRefresh() {
    if ((m_state == ASKING || m_state == QUOTED) && !CanAsk(m_quoted)) GiveBack();  // it has gone meanwhile
    ShowButtons();
}

void CTrader::OnAsk() {
    if (m_state != IDLE || !Chosen()) return;
    m_quoted = Chosen();
    const bool wasSent = CharCliTransactQuote(m_service, false, Given(m_quoted), Wanted(m_quoted));
    Ask(wasSent);
    if (wasSent) m_state = ASKING;
    ShowButtons();
}

void CTrader::OnQuote(const ServiceQuote & quote) {
    if ((m_state != ASKING && m_state != QUOTED) || quote.item != m_quoted) return;
    if (m_state == ASKING)
        Answered();  // else an earlier question's answer came first: the newest price holds
    m_state = QUOTED;
    m_quote = quote.price;
    ShowButtons();
    ShowChosen();
}

void CTrader::Deal(u32 item, u32) {
    TransactSide give = Given(item), want = Wanted(item);
    (m_service == SERVICE_TRADE_BUY ? give : want).gold = m_quote;
    const bool wasSent = CharCliTransact(m_service, give, want);
    Ask(wasSent);
    if (wasSent) m_state = DEALING;
    ShowButtons();
}

// --- To buy

constexpr VnItemKind BOUGHT = {u"VnTradeBuy-Item", u"VnTradeBuy-Item-Detail",
                               VN_ITEM_PRICE | VN_ITEM_BOUGHT | VN_ITEM_LAST_PRICE, TextId{1053},
                               TextId{1054}};
constexpr VnGoodsNames BUY = {.form = u"VnTradeBuy",
                              .help = {u"TxtHelp", TextId{1051}},
                              .gold = {u"GoldInv"},
                              .goldLabel = {u"TxtGoldLabel", TextId{1043}},
                              .list = u"ListItems",
                              .inventory = nullptr,
                              .pane = u"ItemDetail",
                              .deal = {u"BtnBuy", TextId{964}},
                              .kind = &BOUGHT};

class CTradeBuy final : public CTrader {
public:
    CTradeBuy() : CTrader(SERVICE_TRADE_BUY, BUY, TextId{1050}) {}

private:
    void OnCreate(FrameParam param) override {
        constexpr TextId TEXT_HELP_14{99907};
        if (!VERIFY(param.Is<ServiceOffer>())) return;
        const u32 trader = param.As<ServiceOffer>()->trader;
        m_hasProfessions = trader == TRADER_RUNES;
        std::vector<UiChild> buttons;
        if (m_hasProfessions) VnProfessionBtnsAdd(&buttons, CHILD_PROFESSIONS);
        if (!CreateChildren(buttons.data(), buttons.size(), nullptr)) return;
        CTrader::OnCreate(param);
        if (!IsDestroyed() && trader == TRADER_KIND_14)
            CtlTextSetCodedText(Child(CHILD_HELP), TextEncode(TEXT_HELP_14));
    }
    void OnGoods(const ServiceGoods & goods) override {
        GiveBack();
        for (u32 i = 0; i < goods.count; ++i) SetPrice(goods.items[i], goods.prices[i]);
        CtlFrameListClear(Child(CHILD_SOURCE));
        AddGoods(goods.count, goods.items);
        if (!m_hasProfessions) return;
        const u32 own = CharCliAgentGetProfessionPrimary(CharCliAgentGetControlled());
        VnProfessionBtnCheck(Id(), CHILD_PROFESSIONS, own);
        Filter(own);
    }
    static u32 ProfessionOf(u32 item) {
        const u32 of = ItemCliGetProfession(item);
        return of < CHAR_PROFESSIONS ? of : 0;
    }
    void Filter(u32 profession) {
        const FrameId list = Child(CHILD_SOURCE);
        for (CtlFrameListItem row = CtlFrameListGetItem(list, CTLFRAMELIST_FIRST); row.frame;
             row = CtlFrameListGetItem(list, CTLFRAMELIST_AFTER, row.code))
            CtlFrameListShowItem(list, row.code, ProfessionOf(row.code) == profession);
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        const u32 btn = notify.childCode - CHILD_PROFESSIONS;
        if (btn >= VN_PROFESSION_BTNS) return CTrader::OnNotify(notify);
        const auto * set = notify.As<BtnChecked>();
        if (set && set->isChecked) Filter(VnProfessionBtnGet(btn));
    }
    void OnRefused(u32 error) override {
        const u32 item = Chosen();
        CTrader::OnRefused(error);
        if (error == VENDOR_SOLD_OUT && item && CtlFrameListGetItemFrameId(Child(CHILD_SOURCE), item))
            CtlFrameListRemoveItem(Child(CHILD_SOURCE), item);
    }

    TransactSide Given(u32) const override { return {}; }
    TransactSide Wanted(u32 item) const override {
        TransactSide want;
        want.Add(item);
        return want;
    }
    const CodedChar * CannotPay(u32 item) const override {
        return GetTooExpensiveText(ItemCliGetName(item), Quote());
    }
    bool CanAsk(u32) const override { return true; }
    VnGoods Describe(u32 item, u32) override { return {.item = item, .price = PriceOf(item), .lot = Lot()}; }

    bool m_hasProfessions = false;
};

// --- To sell, a lot at a time

const char16_t * FormOfSold(u32 item, bool isPane) {
    if (isPane) return u"VnTradeSell-Item-Detail";
    return ItemCliGetData(item).flags & ITEM_STACKABLE ? u"VnTradeSell-Item"
                                                       : u"VnTradeSell-Item-NonStackable";
}
constexpr VnItemKind SOLD = {.parts = VN_ITEM_PRICE | VN_ITEM_LAST_PRICE | VN_ITEM_COUNT,
                             .priceLabel = TextId{1062},
                             .priceUnknown = TextId{1063},
                             .getForm = FormOfSold};
constexpr VnGoodsNames SELL = {.form = u"VnTradeSell",
                               .help = {u"TxtHelp", TextId{1058}},
                               .gold = {nullptr},
                               .goldLabel = {nullptr},
                               .list = nullptr,
                               .inventory = u"PlayerInventory",
                               .pane = u"ItemDetail",
                               .deal = {u"BtnSell", TextId{1045}},
                               .kind = &SOLD};

bool DealsIn(u32 trader, u32 item) {
    constexpr u32 UNDYED = 0, GREY = 1;
    const ItemData data = ItemCliGetData(item);
    const u32 dye = ItemCliGetDyeColor(item);
    switch (trader) {
    case TRADER_DYES:
        return data.type == ITEM_TYPE_DYE && !(data.flags & ITEM_IS_BOUND) && dye != UNDYED && dye != GREY &&
               dye != ITEM_NO_DYE_COLOR;
    case TRADER_MATERIALS:
        return data.type == ITEM_TYPE_MATERIAL &&
               (data.flags & (ITEM_IS_BOUND | ITEM_IS_COMMON_MATERIAL)) == ITEM_IS_COMMON_MATERIAL;
    case TRADER_KIND_14:
    case TRADER_SCROLLS: return data.type == trader;
    case TRADER_RUNES:
        return data.type == ITEM_TYPE_UPGRADE && !ItemCliComponentGetTargetType(item) &&
               !(data.flags & ITEM_NO_UPGRADE_SALVAGE);
    case TRADER_RARE_MATERIALS:
        return data.type == ITEM_TYPE_MATERIAL &&
               !(data.flags & (ITEM_IS_BOUND | ITEM_IS_COMMON_MATERIAL | ITEM_IS_RARE));
    default: return false;
    }
}

class CTradeSell final : public CTrader {
public:
    CTradeSell() : CTrader(SERVICE_TRADE_SELL, SELL, TextId{1057}) {}

private:
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<ServiceOffer>())) return;
        m_trader = param.As<ServiceOffer>()->trader;
        CTrader::OnCreate(param);
        if (!IsDestroyed()) AskPrices();
    }
    void OnRefresh() override {
        CTrader::OnRefresh();
        AskPrices();
    }
    // What he would pay for each thing that is shown, once.
    void AskPrices() {
        while (!m_unknown.empty()) {
            TransactSide give;
            while (!m_unknown.empty() && give.count < TRANSACT_ITEMS) {
                give.Add(m_unknown.back());
                m_unknown.pop_back();
            }
            CharCliTransactQuote(SERVICE_TRADE_SELL, true, give, {});
        }
    }
    void OnGoods(const ServiceGoods & goods) override {
        for (u32 i = 0; i < goods.count; ++i) SetPrice(goods.items[i], goods.prices[i]);
        VnInventoryRefresh(Child(CHILD_SOURCE));
    }
    void Forget(u32 item) override {
        CTrader::Forget(item);
        m_asked.erase(item);
    }

    TransactSide Given(u32 item) const override {
        TransactSide give;
        give.Add(item);
        return give;
    }
    TransactSide Wanted(u32) const override { return {}; }
    const CodedChar * CannotPay(u32 item) const override {
        return CanAsk(item) ? nullptr : TextEncode(TEXT_MISSING);
    }
    bool CanAsk(u32 item) const override { return ItemCliIsInBag(item) && ItemCliGetQuantity(item) >= Lot(); }
    VnGoods Describe(u32 item, u32) override {
        if (!DealsIn(m_trader, item)) return {};
        if (m_asked.insert(item).second) m_unknown.push_back(item);
        const u32 quantity = ItemCliGetQuantity(item);
        return {.item = item,
                .price = PriceOf(item),
                .count = quantity / Lot(),
                .isShort = Lot() > quantity,
                .lot = Lot()};
    }

    u32 m_trader = 0;
    std::unordered_set<u32> m_asked;
    std::vector<u32> m_unknown;
};

}  // namespace

void VnTradeBuyProc(const FrameMsg & msg) { UiCtlInstanceProc<CTradeBuy>(msg); }
void VnTradeSellProc(const FrameMsg & msg) { UiCtlInstanceProc<CTradeSell>(msg); }
