// storemsg.h - what the pages of the shop tell each other: broadcasts, to whom subscribed.
//
// A page knows neither the others nor the server. It says what the player did or what has changed, and the shop's window
// decides what follows. Two of the messages are questions, which the window answers. A product is a row of
// conststore.h.
//
// The making of a character uses numbers from the same range for messages of its own; the two never meet, and each
// frame knows its struct.
#pragma once
#include "engine/frame/frame.h"
#include "qv/const/conststore.h"

class StoreCart;

constexpr u32 STORE_MSG = 0x20000000;
constexpr u32 STORE_PRODUCT_NONE = STORE_ENTRIES;

// --- the cart

struct StoreCartAdded {  // a product is in it that was not
    static constexpr u32 ID = STORE_MSG + 0;
    u32 product;
};
struct StoreCartRemoved {  // STORE_PRODUCT_NONE, after those of all products: it was emptied
    static constexpr u32 ID = STORE_MSG + 0xA;
    u32 product;
};
struct StoreCartChanged {
    static constexpr u32 ID = STORE_MSG + 0xB;
    u32 product;
    u32 count;
};
struct StoreCartVariant {  // in the place of a product stands the one that this region sells
    static constexpr u32 ID = STORE_MSG + 0xE;
    u32 before;
    u32 now;
};
struct StoreCartRematched {  // all of them do
    static constexpr u32 ID = STORE_MSG + 0xF;
};

// --- what the player wants to see

struct StoreOpenCategory {  // a request to the window,
    static constexpr u32 ID = STORE_MSG + 0xC;
    u32 category;
};
struct StoreCategoryOpened {  // which it has followed
    static constexpr u32 ID = STORE_MSG + 1;
    u32 category;
};
struct StoreProductShown {
    static constexpr u32 ID = STORE_MSG + 7;
    u32 product;
};
struct StoreShowPromo {
    static constexpr u32 ID = STORE_MSG + 0xD;
};
struct StoreCatalogClosed {  // the pages of products are at their start again
    static constexpr u32 ID = STORE_MSG + 3;
};
struct StoreFileReady {  // a picture has come
    static constexpr u32 ID = STORE_MSG + 6;
    u32 file;
};

// --- paying

struct StorePurchaseDone {
    static constexpr u32 ID = STORE_MSG + 2;
    bool isGood;
};
struct StorePhoneCheckout {  // this one product, by phone
    static constexpr u32 ID = STORE_MSG + 8;
    u32 product;
};
struct StorePhoneSubmitted {
    static constexpr u32 ID = STORE_MSG + 9;
};
struct StoreLinkShown {  // the pages that link an account
    static constexpr u32 ID = STORE_MSG + 0x10;
};

// --- questions to the window

struct StoreAskCart {
    static constexpr u32 ID = STORE_MSG + 4;
    StoreCart * cart = nullptr;
};
struct StoreAskCategory {
    static constexpr u32 ID = STORE_MSG + 5;
    u32 category = STORE_CATEGORIES;  // none is open
};
