// The credit card form. The card's type determines its fields.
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

// Collects the card part of a GcShopPayment. The server's list of accepted types arrives through
// SetAcceptedTypes; the selected type then decides which rows are shown, which of them must be
// filled in and what is copied to the record. Reset returns to the state without types, in which
// the form cannot be complete.
class CCardForm final : public PayForm {
public:
    void Reset();
    // Reset keeps the name for the next purchase, so it has to be cleared separately here.
    void ClearInput() {
        ClearFields({CHILD_NAME});
        Reset();
    }
    void SetAcceptedTypes(const GcShopSubtotal & subtotal);

private:
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_NUMBER,
        CHILD_CODE,
        CHILD_BANK_NAME,
        CHILD_ACCOUNT_HOLDER,
        CHILD_BANK_CODE,
        CHILD_ISSUE_NUMBER,
        CHILD_HEADING,
        CHILD_INFO = 9,
        CHILD_EXPIRY_MONTH = 11,
        CHILD_EXPIRY_YEAR,
        CHILD_START_MONTH,
        CHILD_START_YEAR,
        CHILD_NO_START_DATE,
        CHILD_CODE_IMAGE,
        CHILD_ISSUE_IMAGE,
        CHILD_TYPE,
    };

    void OnCreate(FrameParam) override;
    void OnFieldInput(u32 child) override;

    void CopyInputToPayment(const PayRecordQuery<GcShopPayment> & query);
    void ShowRequiredRows();
    void NotifyCompleteness();
    bool IsComplete() const;
    bool IsStartBeforeExpiry() const;
    // Covers the state without a selection too: NO_CARD is never below m_cardCount, which is at
    // most SHOP_CARD_TYPES, so the array is not read out of range.
    u32 GetCardType() const {
        return m_selectedCardIndex < m_cardCount ? m_cards[m_selectedCardIndex].type : u32{SHOP_CARD_NONE};
    }
    bool NeedsStartDate() const {
        return GetCardType() == SHOP_CARD_ISSUE_OR_START || GetCardType() == SHOP_CARD_ISSUE_AND_START;
    }
    // The checkbox counts only for the type that offers the choice. A tick left over from such a
    // card has no effect after a change to another type.
    bool HasNoStartDate() const {
        return GetCardType() == SHOP_CARD_ISSUE_OR_START && CtlBtnIsChecked(Child(CHILD_NO_START_DATE));
    }
    u32 GetSelectedNumber(u32 list) const { return static_cast<u32>(PayGetSelectedData(Child(list))); }

    static constexpr u32 NO_CARD = SHOP_CARD_TYPES;

    ShopCard m_cards[SHOP_CARD_TYPES] = {};
    u32 m_cardCount = 0;
    // Not the position in the drop-down list, which is smaller once a hidden type has been
    // skipped.
    u32 m_selectedCardIndex = NO_CARD;  // index into m_cards
};

}  // namespace

void CCardForm::OnCreate(FrameParam) {
    constexpr u32 NUMBER_STYLES = CTL_EDIT_STYLE_NUMERIC, TEXT_STYLES = CTL_EDIT_STYLE_ENABLE_IME;
    constexpr i32 FIRST_START_YEAR = 2000, EXPIRY_YEARS = 20;
    constexpr Field COMMON_FIELDS[] = {{CHILD_NAME, u"CardName", TextId{34879}, 64, TEXT_STYLES},
                                       {CHILD_NUMBER, u"CardNumber", TextId{34882}, 19, NUMBER_STYLES},
                                       {CHILD_CODE, u"CardCode", TextId{34884}, 4, NUMBER_STYLES}};
    constexpr Field SPECIAL_FIELDS[] = {{CHILD_ISSUE_NUMBER, u"CardIssue", TextId{43665}, 9, NUMBER_STYLES},
                                        {CHILD_BANK_NAME, u"CardExtra0", TextId{43664}, 64, 0},
                                        {CHILD_ACCOUNT_HOLDER, u"CardExtra1", TextId{43663}, 64, 0},
                                        {CHILD_BANK_CODE, u"CardExtra2", TextId{43662}, 8, NUMBER_STYLES}};
    constexpr TextId TEXT_HEADING{40462}, TEXT_EXPIRY{34886}, TEXT_START{43666}, TEXT_NO_START{44249},
        TEXT_TYPE{26990};
    TimeDesc now;
    TimeToLocalDesc(TimeGetRealTime(), &now);
    AddText(CHILD_HEADING, TEXT_HEADING, KIND_HEADING);
    AddList(CHILD_TYPE, u"CardType", TEXT_TYPE);
    // The common fields come first. The issue number is added further down together with its
    // image, the rest of the special fields at the end.
    for (const Field & field : COMMON_FIELDS) AddField(field);
    AddImage(CHILD_CODE_IMAGE, STORE_ART_CARD_CODE, STORE_ART_CARD_CODE.dims, CHILD_CODE);
    PayFillMonths(AddList(CHILD_EXPIRY_MONTH, u"ExpiryMonth", TEXT_NONE));
    PayFillNumbers(AddList(CHILD_EXPIRY_YEAR, u"ExpiryYear", TEXT_NONE), static_cast<u32>(now.year),
                   static_cast<u32>(now.year + EXPIRY_YEARS));
    AddRow({CHILD_EXPIRY_MONTH, CHILD_EXPIRY_YEAR}, TEXT_EXPIRY);
    AddField(SPECIAL_FIELDS[0]);
    AddImage(CHILD_ISSUE_IMAGE, STORE_ART_CARD_ISSUE, {48, 29}, CHILD_ISSUE_NUMBER);
    PayFillMonths(AddList(CHILD_START_MONTH, u"StartMonth", TEXT_NONE));
    // The maximum keeps the range from running backwards if the local clock is set to a year
    // before 2000.
    PayFillNumbers(AddList(CHILD_START_YEAR, u"StartYear", TEXT_NONE), FIRST_START_YEAR,
                   static_cast<u32>(std::max(now.year, FIRST_START_YEAR)));
    AddRow({CHILD_START_MONTH, CHILD_START_YEAR}, TEXT_START);
    FrameCreate(Id(), CTLBTN_STYLE_TOGGLE, CHILD_NO_START_DATE, UiCtlBtnProc, TextEncode(TEXT_NO_START),
                u"NoStart");
    AddRow({CHILD_NO_START_DATE});
    for (u32 i = 1; i < ArrayLength(SPECIAL_FIELDS); ++i) AddField(SPECIAL_FIELDS[i]);
    AddText(CHILD_INFO, TEXT_EMPTY);
    Handle<PayRecordQuery<GcShopPayment>>(&CCardForm::CopyInputToPayment);
    // Brings the new form into the same state as after a purchase, including the visibility of the
    // rows and a first notification.
    Reset();
}

// Keeps the name on the card.
void CCardForm::Reset() {
    ClearFields({CHILD_NUMBER, CHILD_CODE, CHILD_BANK_NAME, CHILD_ACCOUNT_HOLDER, CHILD_BANK_CODE,
                 CHILD_ISSUE_NUMBER});
    CtlDropListClear(Child(CHILD_TYPE));
    // Stays disabled until SetAcceptedTypes has something to choose from.
    FrameEnable(Child(CHILD_TYPE), false);
    for (const u32 list : {CHILD_EXPIRY_MONTH, CHILD_EXPIRY_YEAR, CHILD_START_MONTH, CHILD_START_YEAR})
        CtlDropListSetSelection(Child(list), 0);
    // Zero also allows SetAcceptedTypes to accept a new list, as it returns early while there are
    // types. Count and index must be reset before ShowRequiredRows, which derives the card type
    // from them.
    m_cardCount = 0;
    m_selectedCardIndex = NO_CARD;
    ShowRequiredRows();
}

// Ignored until the next purchase if there are types already, to keep the player's selection.
void CCardForm::SetAcceptedTypes(const GcShopSubtotal & subtotal) {
    constexpr TextId TEXT_FIRST_CARD_TYPE{34854}, TEXT_CREDIT{26991}, TEXT_LAST_USED{34866};
    constexpr i32 NO_VALUE = -1;
    const FrameId typeList = Child(CHILD_TYPE);
    if (m_cardCount) return;
    // Limits the count to the size of m_cards, whatever number the subtotal contains.
    m_cardCount = std::min(subtotal.cardCount, SHOP_CARD_TYPES);
    std::copy_n(subtotal.cards, m_cardCount, m_cards);
    u32 selectedIndex = 0;
    for (u32 i = 0; i < m_cardCount; ++i) {
        const ShopCard & card = m_cards[i];
        if (card.type == SHOP_CARD_HIDDEN_1 || card.type == SHOP_CARD_HIDDEN_2) continue;
        // The names have consecutive text ids starting with type 1: type 1 gives 34854, type 3
        // gives 34856. Credit is outside this series and has its own text.
        const CodedChar * name = TextEncode(
            card.type == SHOP_CARD_CREDIT ? TEXT_CREDIT
                                          : TextId{static_cast<u32>(TEXT_FIRST_CARD_TYPE) + card.type - 1});
        const bool wasLastUsed = card.value != NO_VALUE;  // the server sends a value only for this card
        // Taken before the item is added, so the count equals its future position. For a normal
        // type, a hidden type and a last used one, the last gets position 1 in the list but
        // carries 2 as its data, the index into m_cards.
        if (wasLastUsed) selectedIndex = CtlDropListGetCount(typeList);
        CtlDropListAddItem(typeList, wasLastUsed ? TextEncode(TEXT_LAST_USED, {{TEXT_CODED1, name}}) : name,
                           i);
    }
    // If all types were hidden, the form goes back to having none, so that a later subtotal can
    // still supply them.
    if (!CtlDropListGetCount(typeList)) {
        m_cardCount = 0;
        return;
    }
    CtlDropListSetSelection(typeList, selectedIndex);
    FrameEnable(typeList, true);
    // Set by hand so that the rows match the preselected type; NO_CARD is the fallback.
    m_selectedCardIndex = static_cast<u32>(PayGetSelectedData(typeList, NO_CARD));
    ShowRequiredRows();
}

void CCardForm::ShowRequiredRows() {
    constexpr TextId TEXT_BALANCE{36099};
    const u32 cardType = GetCardType();
    // Without a selected type this is true as well, so the empty form shows the usual card fields
    // rather than a balance.
    const bool needsCardData = cardType != SHOP_CARD_CREDIT,
               isBankTransfer = cardType == SHOP_CARD_BANK_TRANSFER;
    for (const u32 row : {CHILD_NAME, CHILD_NUMBER, CHILD_CODE}) ShowRow(row, needsCardData);
    for (const u32 row : {CHILD_BANK_NAME, CHILD_ACCOUNT_HOLDER, CHILD_BANK_CODE})
        ShowRow(row, isBankTransfer);
    // A row is addressed by its first child: this hides the year along with the month.
    ShowRow(CHILD_EXPIRY_MONTH, needsCardData && !isBankTransfer);
    for (const u32 row : {CHILD_ISSUE_NUMBER, CHILD_START_MONTH}) ShowRow(row, NeedsStartDate());
    ShowRow(CHILD_NO_START_DATE, cardType == SHOP_CARD_ISSUE_OR_START);
    FrameShow(Child(CHILD_ISSUE_IMAGE), cardType == SHOP_CARD_ISSUE_OR_START);
    ShowRow(CHILD_INFO, !needsCardData);
    if (!needsCardData) {
        // Enough for the longest 32-bit number, "-2147483648": 11 characters and the terminator.
        // The index below is valid, because the type can be SHOP_CARD_CREDIT only if a card is
        // selected.
        char16_t balance[12];
        StrPrintf(balance, ArrayLength(balance), u"%d", m_cards[m_selectedCardIndex].value);
        CtlTextSetCodedText(Child(CHILD_INFO), TextEncode(TEXT_BALANCE, {{TEXT_STR1, balance}}));
    }
    // The lists for the start date stay visible but are locked while the player states that the
    // card has none.
    for (const u32 list : {CHILD_START_MONTH, CHILD_START_YEAR}) FrameEnable(Child(list), !HasNoStartDate());
    NotifyCompleteness();
}

void CCardForm::OnFieldInput(u32 child) {
    if (child == CHILD_TYPE) {
        m_selectedCardIndex = static_cast<u32>(PayGetSelectedData(Child(CHILD_TYPE), NO_CARD));
        ShowRequiredRows();
        // Payment with credit has no number to type, so the focus moves only if the row is there.
        if (IsRowShown(CHILD_NUMBER)) FrameSetFocus(Child(CHILD_NUMBER));
    } else if (child == CHILD_NO_START_DATE) {
        // The checkbox enables or disables the date lists, which a mere check for completeness
        // would not do.
        ShowRequiredRows();
    } else {
        NotifyCompleteness();
    }
}

void CCardForm::NotifyCompleteness() { Notify(FormChanged{.isComplete = IsComplete()}); }

bool CCardForm::IsStartBeforeExpiry() const {
    const u32 startYear = GetSelectedNumber(CHILD_START_YEAR),
              expiryYear = GetSelectedNumber(CHILD_EXPIRY_YEAR);
    // Start 5/2030 with expiry 6/2030 passes; the same month in both fails, as the start must be
    // strictly earlier. The months matter only within the same year.
    return startYear < expiryYear || (startYear == expiryYear && GetSelectedNumber(CHILD_START_MONTH) <
                                                                     GetSelectedNumber(CHILD_EXPIRY_MONTH));
}

bool CCardForm::IsComplete() const {
    const u32 cardType = GetCardType(),
              codeDigits = cardType == SHOP_CARD_FOUR_DIGITS || cardType == SHOP_CARD_HIDDEN_2 ? 4 : 3;
    // These two types are settled before the fields are examined: without a card nothing is
    // complete, and credit needs no typed data at all.
    if (cardType == SHOP_CARD_NONE) return false;
    if (cardType == SHOP_CARD_CREDIT) return true;
    if (!HasText(CHILD_NAME) || !HasText(CHILD_NUMBER) ||
        CtlEditGetTextLength(Child(CHILD_CODE)) < codeDigits)
        return false;
    // A bank transfer has no start date, so its three extra fields decide the result.
    if (cardType == SHOP_CARD_BANK_TRANSFER)
        return HasText(CHILD_BANK_NAME) && HasText(CHILD_ACCOUNT_HOLDER) && HasText(CHILD_BANK_CODE);
    // A card without the start row passes at once, and so does one declared to have no start date.
    // Otherwise the two dates must be in order.
    return !NeedsStartDate() || HasNoStartDate() || IsStartBeforeExpiry();
}

void CCardForm::CopyInputToPayment(const PayRecordQuery<GcShopPayment> & query) {
    constexpr u32 YEARS_PER_CENTURY = 100;
    GcShopPayment & payment = query.record;
    payment.cardType = GetCardType();
    ReadField(CHILD_NAME, payment.name);
    ReadField(CHILD_NUMBER, payment.number);
    ReadField(CHILD_CODE, payment.securityCode);
    ReadField(CHILD_BANK_NAME, payment.bankName);
    ReadField(CHILD_ACCOUNT_HOLDER, payment.accountHolder);
    ReadField(CHILD_BANK_CODE, payment.bankCode);
    // Written as two-digit month and full year: 3 and 2030 become "03/2030". A hidden row leaves
    // the member as the caller initialized it.
    if (IsRowShown(CHILD_EXPIRY_MONTH))
        StrPrintf(payment.expiry, ArrayLength(payment.expiry), u"%02u/%u",
                  GetSelectedNumber(CHILD_EXPIRY_MONTH), GetSelectedNumber(CHILD_EXPIRY_YEAR));
    // The issue number and start date that follow apply to just two types; for others these
    // members are not touched.
    if (!NeedsStartDate()) return;
    char16_t issueNumber[10];
    ReadField(CHILD_ISSUE_NUMBER, issueNumber);
    // Builds the number digit by digit: "42" gives 4, then 4 * 10 + 2 = 42. The member must be 0
    // beforehand, because its old value is included. The field is numeric and holds nine digits at
    // most, so the result fits in 32 bits.
    for (const char16_t * digit = issueNumber; *digit; ++digit)
        payment.issueNumber = payment.issueNumber * 10 + (*digit - u'0');
    if (HasNoStartDate()) return;
    payment.startMonth = GetSelectedNumber(CHILD_START_MONTH);
    // The start year is passed on with two digits, 2012 as 12, unlike the year of the expiry date
    // above.
    payment.startYear = GetSelectedNumber(CHILD_START_YEAR) % YEARS_PER_CENTURY;
}

void PayCardProc(const FrameMsg & msg) { UiCtlInstanceProc<CCardForm>(msg); }
void PayCardSetAcceptedTypes(FrameId form, const GcShopSubtotal & subtotal) {
    CtlCall(form, &CCardForm::SetAcceptedTypes, subtotal);
}
// Both calls end in Reset and thereby discard the accepted types, so PayCardSetAcceptedTypes has
// to follow before a card can be chosen again.
void PayCardReset(FrameId form) { CtlCall(form, &CCardForm::Reset); }
void PayCardClearInput(FrameId form) { CtlCall(form, &CCardForm::ClearInput); }
