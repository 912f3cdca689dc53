// gcshop.h - what the shop's server is asked. The answers are events, as all others are (gc.h).
//
// An answer that makes no sense arrives as a failed one (SHOP_INVALID_REPLY), so windows may index by what stands in it and
// print its amounts; a purchase that was made has none then. A purchase is sent once, for one click: when the connection
// is lost, the event says so, and nobody sends it again.
//
// What a player types to pay is wiped when it has left. The records that windows fill wipe themselves.
#pragma once
#include "base/rtl/mem.h"
#include "net/const/shopmsg.h"

// --- the shop

struct GcShopOffer {  // GC_EVENT_OFFER
    u32 result;
    u32 flags;  // what the select screen shows of the shop (uichoffer.h)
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
    f32 phoneSecond[SHOP_CURRENCIES];  // what a payment by phone costs in its countries
    f32 phoneThird[SHOP_CURRENCIES];
};
struct GcShopCatalog {  // GC_EVENT_STORE_CATALOG
    u32 result;
    u32 currency;
    u32 discount;
    u32 itemCount;
    GcShopItem items[SHOP_ITEMS];
};
void GcShopGetCatalog();
void GcShopGetCatalogGuest();  // for who has no account to pay with

// --- the account to pay with: both end in GC_EVENT_STORE_OPENED

struct GcShopAccount {
    u32 birthYear = 0;
    u32 birthMonth = 0;  // 1 to 12
    u32 birthDay = 0;
    bool isFirstOption = false;
    bool isChecked = false;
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
struct GcShopTotals {  // of a cart or a purchase
    u32 currency;
    f32 subtotal;
    f32 discount;   // these three may be 0: then nothing is said of them
    f32 promotion;  // taken off further chapters
    f32 tax;
    f32 total;
};

enum GcShopCardType : u32 {
    SHOP_CARD_NONE = 0,
    SHOP_CARD_HIDDEN_1 = 3,  // these two are not shown
    SHOP_CARD_FOUR_DIGITS = 4,
    SHOP_CARD_HIDDEN_2 = 5,
    SHOP_CARD_ISSUE_OR_START = 8,
    SHOP_CARD_ISSUE_AND_START = 9,
    SHOP_CARD_EXTRA = 12,
    SHOP_CARD_CREDIT = 13,  // what the account still has: there is nothing to type
};
struct GcShopSubtotal {  // GC_EVENT_STORE_SUBTOTAL
    u32 result;
    u32 detail;
    u32 request;  // as GcShopGetSubtotal gave it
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
    char16_t extra0[65] = {};
    char16_t extra1[65] = {};
    char16_t extra2[10] = {};

    GcShopPayment() = default;
    GcShopPayment(const GcShopPayment &) = delete;
    ~GcShopPayment() { MemWipe(this, sizeof *this); }
};
struct GcShopPurchased {  // GC_EVENT_STORE_PURCHASE and GC_EVENT_PHONE_PURCHASE
    u32 result;
    u32 detail;
    u32 order;
    GcShopTotals totals;
};
void GcShopPurchase(const GcShopPayment & payment);

// --- by phone, one product, in one of two countries

struct GcShopPhoneQuote {  // GC_EVENT_PHONE_QUOTE
    u32 result;
    u32 currency;
    char16_t country[4];
    char16_t number[20];
    char16_t keyword[16];
};
void GcShopGetPhoneQuote(u32 code, bool isFirstCountry);
void GcShopPhonePurchase(u32 code, bool isFirstCountry, const char16_t * phone);

void GcShopRegister();  // with the connections
