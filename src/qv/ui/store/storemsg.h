// storemsg.h - what the pages of the shop tell each other: broadcasts, to whom subscribed.
//
// A page knows neither the others nor the server. It says what the player did or what has changed, and the shop's window
// decides what follows. Two of the messages are questions, which the window answers. A product is a row of
// conststore.h.
#pragma once
#include "engine/frame/frame.h"
#include "qv/const/conststore.h"

class StoreCart;

constexpr u32 STORE_PRODUCT_NONE = STORE_ENTRIES;

// --- the cart

struct StoreCartAdded {  // a product is in it that was not
    u32 product;
};
struct StoreCartRemoved {  // STORE_PRODUCT_NONE, after those of all products: it was emptied
    u32 product;
};
struct StoreCartChanged {
    u32 product;
    u32 count;
};
struct StoreCartVariant {  // in the place of a product stands the one that this region sells
    u32 before;
    u32 now;
};
struct StoreCartVariantsApplied {};  // all of them do

// --- what the player wants to see

struct StoreOpenCategory {  // a request to the window,
    u32 category;
};
struct StoreCategoryOpened {  // which it has followed
    u32 category;
};
struct StoreProductShown {
    u32 product;
};
struct StoreShowPromo {};
struct StoreCatalogClosed {};  // the pages of products are at their start again
struct StoreFileReady {        // a picture has come
    u32 file;
};

// --- paying

struct StorePurchaseDone {
    bool isGood;
};
struct StorePhoneCheckout {  // this one product, by phone
    u32 product;
};
struct StorePhoneSubmitted {};
struct StoreLinkShown {};  // the pages that link an account

// --- what a page tells the frame that it lies in

struct StoreCheckout {};          // the player wants to pay,
struct StoreContinueShopping {};  // to go on shopping,
struct StoreLeave {};             // to leave the shop

// --- questions to the window

struct StoreCartQuery {
    StoreCart * cart = nullptr;
};
struct StoreCategoryQuery {
    u32 category = STORE_CATEGORIES;  // none is open
};
