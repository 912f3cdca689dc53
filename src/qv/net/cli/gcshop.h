// gcshop.h - requests to the store's server. Results are reported by events, like all others (gc.h).
//
// Invalid replies are reported as failed (SHOP_INVALID_REPLY), so windows may use numbers in a reply as indexes, and
// print its amounts. A purchase that succeeded stays successful, but has no amounts then. A purchase is sent only
// once: if the connection is lost, the event reports that, and nothing repeats it.
//
// Payment data is wiped after sending. The structs that windows fill wipe themselves.
#pragma once
#include "base/rtl/mem.h"
#include "net/const/shopmsg.h"

// --- the store

struct GcShopOffer {  // GC_EVENT_OFFER
    u32 result;
    u32 flags;  // what the character selection shows of the store (uichoffer.h)
};
void GcShopGetOffer();

struct GcShopOpened {  // GC_EVENT_STORE_OPENED
    u32 result;
    u32 detail;
};
void GcShopOpen(u32 context);
void GcShopClose();

struct GcShopItem {
    u32 code;
    f32 prices[SHOP_CURRENCIES];
    f32 britishPhonePrices[SHOP_CURRENCIES];
    f32 germanPhonePrices[SHOP_CURRENCIES];
};
struct GcShopCatalog {  // GC_EVENT_STORE_CATALOG
    u32 result;
    u32 currency;
    u32 discount;
    u32 itemCount;
    GcShopItem items[SHOP_ITEMS];
};
void GcShopGetCatalog();
void GcShopGetCatalogGuest();  // for players without a payment account

// --- the payment account: both requests end in GC_EVENT_STORE_OPENED

struct GcShopAccount {
    u32 birthYear = 0;
    u32 birthMonth = 0;  // 1 to 12
    u32 birthDay = 0;
    bool isFemale = false;
    bool wantsNewsMail = false;
    char16_t login[36] = {};
    char16_t password[16] = {};
    char16_t question[256] = {};
    char16_t answer[33] = {};
    char16_t firstName[29] = {};
    char16_t lastName[29] = {};
    char16_t street[33] = {};
    char16_t street2[33] = {};
    char16_t city[29] = {};
    char16_t state[4] = {};
    char16_t otherState[33] = {};
    char16_t country[4] = {};
    char16_t otherRegion[29] = {};
    char16_t postalCode[13] = {};
    char16_t phone[20] = {};
    char16_t email[ACCOUNT_NAME_CHARS] = {};

    GcShopAccount() = default;
    GcShopAccount(const GcShopAccount &) = delete;
    ~GcShopAccount() { MemWipe(this, sizeof *this); }
};
void GcShopCreateAccount(const GcShopAccount & account);

struct GcShopLogin {
    char16_t login[36] = {};
    char16_t password[16] = {};

    GcShopLogin() = default;
    GcShopLogin(const GcShopLogin &) = delete;
    ~GcShopLogin() { MemWipe(this, sizeof *this); }
};
void GcShopLinkAccount(const GcShopLogin & login);

// --- buying

struct GcShopCart {
    u32 count = 0;
    u32 codes[SHOP_MAX_CART_ENTRIES] = {};
    u32 counts[SHOP_MAX_CART_ENTRIES] = {};
};
struct GcShopTotals {  // totals of a cart or a purchase
    u32 currency;
    f32 subtotal;
    f32 discount;   // discount, promotion and tax are not shown if they are 0
    f32 promotion;  // discount on further campaigns
    f32 tax;
    f32 total;
};

enum GcShopCardType : u32 {
    SHOP_CARD_NONE = 0,
    SHOP_CARD_HIDDEN_1 = 3,  // never shown
    SHOP_CARD_FOUR_DIGITS = 4,
    SHOP_CARD_HIDDEN_2 = 5,
    SHOP_CARD_ISSUE_OR_START = 8,
    SHOP_CARD_ISSUE_AND_START = 9,
    SHOP_CARD_BANK_TRANSFER = 12,
    SHOP_CARD_CREDIT = 13,  // store credit of the account: needs no card data
};
struct GcShopSubtotal {  // GC_EVENT_STORE_SUBTOTAL
    u32 result;
    u32 detail;
    u32 request;  // the number that GcShopGetSubtotal returned
    GcShopTotals totals;
    u32 cardCount;
    ShopCard cards[SHOP_CARD_TYPES];
};
u32 GcShopGetSubtotal(const GcShopCart & cart);

struct GcShopPayment {
    GcShopCart cart;
    u32 cardType = SHOP_CARD_NONE;
    u32 issueNumber = 0;
    u32 startMonth = 0;  // 1 to 12, 0: none
    u32 startYear = 0;   // two digits
    char16_t securityCode[6] = {};
    char16_t number[20] = {};
    char16_t expiry[8] = {};  // "MM/YYYY"
    char16_t name[65] = {};
    char16_t street[64] = {};
    char16_t city[29] = {};
    char16_t state[4] = {};
    char16_t otherState[33] = {};
    char16_t country[4] = {};
    char16_t otherRegion[29] = {};
    char16_t postalCode[13] = {};
    char16_t bankName[65] = {};
    char16_t accountHolder[65] = {};
    char16_t bankCode[10] = {};

    GcShopPayment() = default;
    GcShopPayment(const GcShopPayment &) = delete;
    ~GcShopPayment() { MemWipe(this, sizeof *this); }
};
struct GcShopPurchased {  // GC_EVENT_STORE_PURCHASE and GC_EVENT_PHONE_PURCHASE
    u32 result;
    u32 detail;
    u32 orderNumber;
    GcShopTotals totals;
};
void GcShopPurchase(const GcShopPayment & payment);

// --- payment by phone: one product, in one of two countries

struct GcShopPhoneQuote {  // GC_EVENT_PHONE_QUOTE
    u32 result;
    u32 currency;
    char16_t country[4];
    char16_t number[20];
    char16_t keyword[16];
};
void GcShopGetPhoneQuote(u32 code, bool isFirstCountry);
void GcShopPhonePurchase(u32 code, bool isFirstCountry, const char16_t * phone);

void GcShopRegisterMessages();
