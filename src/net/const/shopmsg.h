// shopmsg.h - what client and login server say to each other about the shop.
//
// Requests and replies share a number, as all of the login server's do (loginmsg.h). What a player types to pay travels
// in fields as long as those that he types it into. The card's number and the passwords of the shop's accounts travel
// only in sealed blocks (net/services/seal.h); of the card the server may also know the last four digits.
#pragma once
#include "net/const/loginmsg.h"

constexpr u32 SHOP_CURRENCIES = 4;
constexpr u32 SHOP_DISCOUNTS = 4;
constexpr u32 SHOP_ITEMS = 78;              // codes of products
constexpr u32 SHOP_MAX_CART_ENTRIES = 128;  // entries of a cart
constexpr u32 SHOP_CARD_TYPES = 14;         // kinds of cards

enum ShopResult : u32 {  // beside the other NetResults
    SHOP_CARD_REFUSED = 175,
    SHOP_NO_ACCOUNT = 176,       // to pay with: it is still to be made, or linked
    SHOP_PRICES_NOT_READY = 34,  // ask again a little later
    SHOP_INVALID_REPLY = 179,    // what came makes no sense
};

// The reply to all that opens the shop's account.
template <u32 NUMBER>
struct ShopAccountMsg {
    MSG_ID(NUMBER);
    MSG_U32(transactionId);
    MSG_U32(result);
    MSG_U32(detail);  // why, with some results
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
    MSG_U32(isFirstOption);
    MSG_U32(isChecked);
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
    MSG_ARRAY(ShopPrices, prices, SHOP_ITEMS);       // in the order of the codes, as the other two
    MSG_ARRAY(ShopPrices, phoneSecond, SHOP_ITEMS);  // what a payment by phone costs in its countries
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
    i32 value;  // -1: none. Else it is preselected, and shows this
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
    MSG_TEXT(extra0, 65);
    MSG_TEXT(extra1, 65);
    MSG_TEXT(extra2, 10);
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
    MSG_TEXT(number, 20);   // of whom the player sends a message to
    MSG_TEXT(keyword, 16);  // and what he writes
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
