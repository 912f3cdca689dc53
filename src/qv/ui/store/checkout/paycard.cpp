// The card: its kind decides what is asked for.
#include "base/os/system/ostime.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/store/checkout/checkout.h"
#include "qv/ui/store/checkout/payform.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/store/storeheadart.h"
#include <algorithm>

namespace {

class CCard final : public PayForm {
public:
    void Clear();
    void Wipe() {
        Forget({CHILD_NAME});
        Clear();
    }
    void Offer(const GcShopSubtotal & subtotal);

private:
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_NUMBER,
        CHILD_CODE,
        CHILD_EXTRA_0,
        CHILD_EXTRA_1,
        CHILD_EXTRA_2,
        CHILD_ISSUE,
        CHILD_HEADING,
        CHILD_INFO = 9,
        CHILD_EXPIRY_MONTH = 11,
        CHILD_EXPIRY_YEAR,
        CHILD_START_MONTH,
        CHILD_START_YEAR,
        CHILD_NO_START,
        CHILD_CODE_PLACE,
        CHILD_ISSUE_PLACE,
        CHILD_TYPE,
    };

    void OnCreate(FrameParam) override;
    void OnInput(u32 child) override;

    void Write(const PayAsk<GcShopPayment> & ask);
    void Follow();  // shows what this kind of card needs
    void Check();
    bool IsComplete() const;
    bool IsStartRight() const;
    u32 Type() const { return m_chosen < m_count ? m_cards[m_chosen].type : u32{SHOP_CARD_NONE}; }
    bool HasStart() const {
        return Type() == SHOP_CARD_ISSUE_OR_START || Type() == SHOP_CARD_ISSUE_AND_START;
    }
    bool StartsNever() const {
        return Type() == SHOP_CARD_ISSUE_OR_START && CtlBtnIsChecked(Child(CHILD_NO_START));
    }
    u32 Number(u32 list) const { return static_cast<u32>(PayGetChosen(Child(list), 0)); }

    ShopCard m_cards[SHOP_CARD_TYPES] = {};
    u32 m_count = 0;
    u32 m_chosen = SHOP_CARD_TYPES;  // of them
};

}  // namespace

void CCard::OnCreate(FrameParam) {
    constexpr u32 NUMBER = CTL_EDIT_STYLE_NUMERIC, NAME = CTL_EDIT_STYLE_ENABLE_IME;
    constexpr i32 FIRST_START = 2000, YEARS = 20;
    constexpr Field FIELDS[] = {{CHILD_NAME, u"CardName", TextId{34879}, 64, NAME},
                                {CHILD_NUMBER, u"CardNumber", TextId{34882}, 19, NUMBER},
                                {CHILD_CODE, u"CardCode", TextId{34884}, 4, NUMBER}};
    constexpr Field MORE[] = {{CHILD_ISSUE, u"CardIssue", TextId{43665}, 9, NUMBER},
                              {CHILD_EXTRA_0, u"CardExtra0", TextId{43664}, 64, 0},
                              {CHILD_EXTRA_1, u"CardExtra1", TextId{43663}, 64, 0},
                              {CHILD_EXTRA_2, u"CardExtra2", TextId{43662}, 8, NUMBER}};
    constexpr TextId TEXT_HEADING{40462}, TEXT_EXPIRY{34886}, TEXT_START{43666}, TEXT_NO_START{44249},
        TEXT_TYPE{26990};
    TimeDesc now;
    TimeToLocalDesc(TimeGetRealTime(), &now);
    AddText(CHILD_HEADING, TEXT_HEADING, HEADING);
    AddList(CHILD_TYPE, u"CardType", TEXT_TYPE);
    for (const Field & field : FIELDS) AddField(field);
    AddImage(CHILD_CODE_PLACE, STORE_ART_CARD_CODE, STORE_ART_CARD_CODE.dims, CHILD_CODE);
    PayFillMonths(AddList(CHILD_EXPIRY_MONTH, u"ExpiryMonth", TEXT_NONE));
    PayFillNumbers(AddList(CHILD_EXPIRY_YEAR, u"ExpiryYear", TEXT_NONE), static_cast<u32>(now.year),
                   static_cast<u32>(now.year + YEARS));
    AddRow({CHILD_EXPIRY_MONTH, CHILD_EXPIRY_YEAR}, TEXT_EXPIRY);
    AddField(MORE[0]);
    AddImage(CHILD_ISSUE_PLACE, STORE_ART_CARD_ISSUE, {48, 29}, CHILD_ISSUE);
    PayFillMonths(AddList(CHILD_START_MONTH, u"StartMonth", TEXT_NONE));
    PayFillNumbers(AddList(CHILD_START_YEAR, u"StartYear", TEXT_NONE), FIRST_START,
                   static_cast<u32>(std::max(now.year, FIRST_START)));
    AddRow({CHILD_START_MONTH, CHILD_START_YEAR}, TEXT_START);
    FrameCreate(Id(), CTLBTN_STYLE_TOGGLE, CHILD_NO_START, UiCtlBtnProc, TextEncode(TEXT_NO_START),
                u"NoStart");
    AddRow({CHILD_NO_START});
    for (u32 i = 1; i < ArrayLength(MORE); ++i) AddField(MORE[i]);
    AddText(CHILD_INFO, TEXT_EMPTY);
    Handle<PayAsk<GcShopPayment>>(&CCard::Write);
    Clear();
}

// Keeps the name on the card.
void CCard::Clear() {
    Forget({CHILD_NUMBER, CHILD_CODE, CHILD_EXTRA_0, CHILD_EXTRA_1, CHILD_EXTRA_2, CHILD_ISSUE});
    CtlDropListClear(Child(CHILD_TYPE));
    FrameEnable(Child(CHILD_TYPE), false);
    for (const u32 list : {CHILD_EXPIRY_MONTH, CHILD_EXPIRY_YEAR, CHILD_START_MONTH, CHILD_START_YEAR})
        CtlDropListSetSelection(Child(list), 0);
    m_count = 0;
    m_chosen = SHOP_CARD_TYPES;
    Follow();
}

// The first cards that are offered stay until the player has bought something.
void CCard::Offer(const GcShopSubtotal & subtotal) {
    constexpr TextId TEXT_FIRST_NAME{34854}, TEXT_CREDIT{26991}, TEXT_AS_BEFORE{34866};
    const FrameId list = Child(CHILD_TYPE);
    if (m_count) return;
    m_count = std::min(subtotal.cardCount, SHOP_CARD_TYPES);
    std::copy_n(subtotal.cards, m_count, m_cards);
    u32 chosen = 0;
    for (u32 i = 0; i < m_count; ++i) {
        const ShopCard & card = m_cards[i];
        if (card.type == SHOP_CARD_HIDDEN_1 || card.type == SHOP_CARD_HIDDEN_2) continue;
        const CodedChar * name = TextEncode(card.type == SHOP_CARD_CREDIT
                                                ? TEXT_CREDIT
                                                : TextId{static_cast<u32>(TEXT_FIRST_NAME) + card.type - 1});
        const bool isAsBefore = card.value != -1;
        if (isAsBefore) chosen = CtlDropListGetCount(list);
        CtlDropListAddItem(list, isAsBefore ? TextEncode(TEXT_AS_BEFORE, {{TEXT_CODED1, name}}) : name, i);
    }
    if (!CtlDropListGetCount(list)) {
        m_count = 0;
        return;
    }
    CtlDropListSetSelection(list, chosen);
    FrameEnable(list, true);
    m_chosen = static_cast<u32>(PayGetChosen(list, SHOP_CARD_TYPES));
    Follow();
}

void CCard::Follow() {
    constexpr TextId TEXT_LEFT{36099};
    const u32 type = Type();
    const bool isCard = type != SHOP_CARD_CREDIT, isExtra = type == SHOP_CARD_EXTRA;
    for (const u32 row : {CHILD_NAME, CHILD_NUMBER, CHILD_CODE}) ShowRow(row, isCard);
    for (const u32 row : {CHILD_EXTRA_0, CHILD_EXTRA_1, CHILD_EXTRA_2}) ShowRow(row, isExtra);
    ShowRow(CHILD_EXPIRY_MONTH, isCard && !isExtra);
    for (const u32 row : {CHILD_ISSUE, CHILD_START_MONTH}) ShowRow(row, HasStart());
    ShowRow(CHILD_NO_START, type == SHOP_CARD_ISSUE_OR_START);
    FrameShow(Child(CHILD_ISSUE_PLACE), type == SHOP_CARD_ISSUE_OR_START);
    ShowRow(CHILD_INFO, !isCard);
    if (!isCard) {
        char16_t left[12];
        StrPrintf(left, ArrayLength(left), u"%d", m_cards[m_chosen].value);
        CtlTextSetCodedText(Child(CHILD_INFO), TextEncode(TEXT_LEFT, {{TEXT_STR1, left}}));
    }
    for (const u32 list : {CHILD_START_MONTH, CHILD_START_YEAR}) FrameEnable(Child(list), !StartsNever());
    Check();
}

void CCard::OnInput(u32 child) {
    if (child == CHILD_TYPE) {
        m_chosen = static_cast<u32>(PayGetChosen(Child(CHILD_TYPE), SHOP_CARD_TYPES));
        Follow();
        if (IsRowShown(CHILD_NUMBER)) FrameSetFocus(Child(CHILD_NUMBER));
    } else if (child == CHILD_NO_START) {
        Follow();
    } else {
        Check();
    }
}

void CCard::Check() { Notify(FormChanged{IsComplete()}); }

bool CCard::IsStartRight() const {
    const u32 startYear = Number(CHILD_START_YEAR), endYear = Number(CHILD_EXPIRY_YEAR);
    return startYear < endYear ||
           (startYear == endYear && Number(CHILD_START_MONTH) < Number(CHILD_EXPIRY_MONTH));
}

bool CCard::IsComplete() const {
    const u32 type = Type(), digits = type == SHOP_CARD_FOUR_DIGITS || type == SHOP_CARD_HIDDEN_2 ? 4 : 3;
    if (type == SHOP_CARD_NONE) return false;
    if (type == SHOP_CARD_CREDIT) return true;
    if (!Has(CHILD_NAME) || !Has(CHILD_NUMBER) || CtlEditGetTextLength(Child(CHILD_CODE)) < digits)
        return false;
    if (type == SHOP_CARD_EXTRA) return Has(CHILD_EXTRA_0) && Has(CHILD_EXTRA_1) && Has(CHILD_EXTRA_2);
    return !HasStart() || StartsNever() || IsStartRight();
}

void CCard::Write(const PayAsk<GcShopPayment> & ask) {
    constexpr u32 CENTURY = 100;
    GcShopPayment & payment = ask.record;
    payment.cardType = Type();
    Read(CHILD_NAME, payment.name);
    Read(CHILD_NUMBER, payment.number);
    Read(CHILD_CODE, payment.securityCode);
    Read(CHILD_EXTRA_0, payment.extra0);
    Read(CHILD_EXTRA_1, payment.extra1);
    Read(CHILD_EXTRA_2, payment.extra2);
    if (IsRowShown(CHILD_EXPIRY_MONTH))
        StrPrintf(payment.expiry, ArrayLength(payment.expiry), u"%02u/%u", Number(CHILD_EXPIRY_MONTH),
                  Number(CHILD_EXPIRY_YEAR));
    if (!HasStart()) return;
    char16_t issue[10];
    Read(CHILD_ISSUE, issue);
    for (const char16_t * digit = issue; *digit; ++digit)
        payment.issueNumber = payment.issueNumber * 10 + (*digit - u'0');
    if (StartsNever()) return;
    payment.startMonth = Number(CHILD_START_MONTH);
    payment.startYear = Number(CHILD_START_YEAR) % CENTURY;
}

void PayCardProc(const FrameMsg & msg) { UiCtlInstanceProc<CCard>(msg); }
void PayCardOffer(FrameId form, const GcShopSubtotal & subtotal) { CtlCall(form, &CCard::Offer, subtotal); }
void PayCardReset(FrameId form) { CtlCall(form, &CCard::Clear); }
void PayCardForget(FrameId form) { CtlCall(form, &CCard::Wipe); }
