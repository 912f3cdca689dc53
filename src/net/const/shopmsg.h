// shopmsg.h - messages between client and login server about the store.
//
// Requests and replies share a number, as in loginmsg.h. Text fields have the same maximum lengths as the input
// fields of the payment forms. Card numbers and the passwords of store accounts are sent only in sealed blocks
// (net/services/seal.h); the server also receives the last four digits of the card in the clear.
#pragma once
#include "net/const/loginmsg.h"

constexpr u32 SHOP_CURRENCIES = 4;
constexpr u32 SHOP_DISCOUNTS = 4;
constexpr u32 SHOP_ITEMS = 78;  // products in the catalogue
constexpr u32 SHOP_MAX_CART_ENTRIES = 128;
constexpr u32 SHOP_CARD_TYPES = 14;

enum ShopResult : u32 {  // in addition to NetResult
    SHOP_CARD_REFUSED = 175,
    SHOP_NO_ACCOUNT = 176,       // the player must create or link a payment account first
    SHOP_PRICES_NOT_READY = 34,  // retry later
    SHOP_UNAVAILABLE = 207,      // the server has no store, or nothing to offer
    SHOP_INVALID_REPLY = 179,    // set by the client: the reply is invalid
};

// Reply to the requests that open, create or link the store account.
template <u32 NUMBER>
struct ShopAccountMsg {
    MSG_ID(NUMBER);
    MSG_U32(transactionId);
    MSG_U32(result);
    MSG_U32(detail);  // further reason, with some results
};

struct ShopOpenRequest {
    MSG_ID(29);
    MSG_U32(transactionId);
    MSG_U32(context);
};
struct ShopCreateAccountRequest {
    MSG_ID(31);
    MSG_U32(transactionId);
    MSG_U32(birthYear);
    MSG_U32(birthMonth);
    MSG_U32(birthDay);
    MSG_U32(isFemale);
    MSG_U32(wantsNewsMail);
    MSG_TEXT(login, 36);
    MSG_BYTES(password, SEALED_BYTES);
    MSG_TEXT(question, 256);
    MSG_TEXT(answer, 33);
    MSG_TEXT(firstName, 29);
    MSG_TEXT(lastName, 29);
    MSG_TEXT(street, 33);
    MSG_TEXT(street2, 33);
    MSG_TEXT(city, 29);
    MSG_TEXT(state, 4);
    MSG_TEXT(otherState, 33);
    MSG_TEXT(country, 4);
    MSG_TEXT(otherRegion, 29);
    MSG_TEXT(postalCode, 13);
    MSG_TEXT(phone, 20);
    MSG_TEXT(email, ACCOUNT_NAME_CHARS);
};
struct ShopLinkAccountRequest {
    MSG_ID(36);
    MSG_U32(transactionId);
    MSG_TEXT(login, 36);
    MSG_BYTES(password, SEALED_BYTES);
};

struct ShopPrices {
    f32 amounts[SHOP_CURRENCIES];
};
struct ShopCatalogRequest {
    MSG_ID(39);
    MSG_U32(transactionId);
};
struct ShopGuestCatalogRequest {
    MSG_ID(48);
    MSG_U32(transactionId);
};
template <u32 NUMBER>
struct ShopCatalogMsg {
    MSG_ID(NUMBER);
    MSG_U32(transactionId);
    MSG_U32(result);
    MSG_U32(currency);
    MSG_U32(discount);
    MSG_ARRAY(u32, codes, SHOP_ITEMS);
    MSG_ARRAY(ShopPrices, prices, SHOP_ITEMS);  // parallel to codes, like the phone prices
    // Prices when paying by phone, in the second and third country.
    MSG_ARRAY(ShopPrices, phoneSecond, SHOP_ITEMS);
    MSG_ARRAY(ShopPrices, phoneThird, SHOP_ITEMS);
};

struct ShopAmounts {
    f32 subtotal;
    f32 discount;
    f32 promotion;
    f32 tax;
    f32 total;
};
struct ShopCard {
    u32 type;
    i32 value;  // -1: none. Other values are shown with the card, which is preselected.
};
struct ShopSubtotalRequest {
    MSG_ID(43);
    MSG_U32(transactionId);
    MSG_ARRAY(u32, codes, SHOP_MAX_CART_ENTRIES);
    MSG_ARRAY(u32, counts, SHOP_MAX_CART_ENTRIES);
};
struct ShopSubtotalMsg {
    MSG_ID(43);
    MSG_U32(transactionId);
    MSG_U32(result);
    MSG_U32(detail);
    MSG_U32(currency);
    MSG_STRUCT(ShopAmounts, amounts);
    MSG_ARRAY(ShopCard, cards, SHOP_CARD_TYPES);
};

struct ShopCloseRequest {
    MSG_ID(45);
    MSG_U32(transactionId);
};

struct ShopPurchaseRequest {
    MSG_ID(54);
    MSG_U32(transactionId);
    MSG_U32(reserved);
    MSG_U32(cardType);
    MSG_U32(issueNumber);
    MSG_U32(startMonth);
    MSG_U32(startYear);
    MSG_BYTES(card, SEALED_BYTES);  // "number:security code"
    MSG_TEXT(lastDigits, 5);
    MSG_TEXT(name, 65);
    MSG_TEXT(street, 64);
    MSG_TEXT(city, 29);
    MSG_TEXT(state, 4);
    MSG_TEXT(country, 4);
    MSG_TEXT(postalCode, 13);
    MSG_TEXT(expiry, 8);
    MSG_TEXT(otherState, 33);
    MSG_TEXT(otherRegion, 29);
    MSG_TEXT(bankName, 65);
    MSG_TEXT(accountHolder, 65);
    MSG_TEXT(bankCode, 10);
    MSG_ARRAY(u32, codes, SHOP_MAX_CART_ENTRIES);
    MSG_ARRAY(u32, counts, SHOP_MAX_CART_ENTRIES);
};
template <u32 NUMBER>
struct ShopPurchaseMsg {
    MSG_ID(NUMBER);
    MSG_U32(transactionId);
    MSG_U32(result);
    MSG_U32(detail);
    MSG_U32(currency);
    MSG_U32(order);
    MSG_STRUCT(ShopAmounts, amounts);
};

constexpr u32 SHOP_PHONE_CHARS = 19;
struct ShopPhonePurchaseRequest {
    MSG_ID(51);
    MSG_U32(transactionId);
    MSG_U32(code);
    MSG_U32(isFirstCountry);
    MSG_U32(count);
    MSG_TEXT(phone, SHOP_PHONE_CHARS);
};
struct ShopPhoneQuoteRequest {
    MSG_ID(52);
    MSG_U32(transactionId);
    MSG_U32(code);
    MSG_U32(isFirstCountry);
};
struct ShopPhoneQuoteMsg {
    MSG_ID(52);
    MSG_U32(transactionId);
    MSG_U32(result);
    MSG_U32(currency);
    MSG_TEXT(country, 4);   // "GB" or "DE"
    MSG_TEXT(number, 20);   // the player sends a text message to this number,
    MSG_TEXT(keyword, 16);  // with this keyword
};

struct ShopOfferRequest {
    MSG_ID(53);
    MSG_U32(transactionId);
};
struct ShopOfferMsg {
    MSG_ID(53);
    MSG_U32(transactionId);
    MSG_U32(result);
    MSG_U32(flags);
};
