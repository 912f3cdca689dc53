// storemsg.h - events between the store's pages and its window.
//
// Pages know neither each other nor the server. They broadcast what the player did or what has changed, and the
// store's window reacts. Products are rows of conststore.h.
#pragma once
#include "engine/frame/frame.h"
#include "qv/const/conststore.h"

class StoreCart;

constexpr u32 STORE_PRODUCT_NONE = STORE_ENTRIES;
constexpr u32 STORE_CATEGORY_CHAPTERS = 0, STORE_CATEGORY_EXTRAS = 1, STORE_CATEGORY_NONE = STORE_CATEGORIES;

// --- cart

struct StoreCartAdded {  // a new product, not another unit of the same one
    u32 product;
};
struct StoreCartRemoved {  // when the cart is cleared: one per product, then STORE_PRODUCT_NONE
    u32 product;
};
struct StoreCartChanged {
    u32 product;
    u32 count;
};
struct StoreCartProductReplaced {  // by its variant for another region
    u32 oldProduct;
    u32 newProduct;
};
struct StoreCartVariantsApplied {};  // after all replacements

// --- navigation

struct StoreOpenCategory {  // request to the window
    u32 category;
};
struct StoreCategoryOpened {
    u32 category;
};
struct StoreProductSelected {
    u32 product;
};
struct StoreShowPromo {};
struct StoreCatalogClosed {};
struct StoreFileReady {  // a texture was downloaded (storefile.h)
    u32 file;
};

// --- payment

struct StorePurchaseDone {
    bool isSuccessful;
};
struct StorePhoneCheckout {  // the player wants to pay for this product by phone
    u32 product;
};
struct StorePhoneSubmitted {};
struct StoreLinkShown {};  // the page to link a payment account is visible

// --- notifications to the parent frame: buttons that the player has clicked

struct StoreCheckout {};
struct StoreContinueShopping {};
struct StoreLeave {};

// --- queries, answered by the window

struct StoreCartQuery {
    StoreCart * cart = nullptr;
};
struct StoreCategoryQuery {
    u32 category = STORE_CATEGORY_NONE;
};
