// gcshop.h - what the shop's server is asked. The answers are events, as all others are (gc.h).
#pragma once
#include "host/types.h"

struct GcShopOffer {  // GC_EVENT_OFFER
    u32 result;
    u32 flags;  // what the select screen shows of the shop (uichoffer.h)
};
void GcShopGetOffer();

constexpr u32 SHOP_CURRENCIES = 4;
constexpr u32 SHOP_DISCOUNTS = 4;
constexpr u32 SHOP_ITEMS = 78;

struct GcShopItem {
    u32 code;
    f32 prices[SHOP_CURRENCIES];
    f32 phoneSecond[SHOP_CURRENCIES];  // what a payment by phone costs in its countries
    f32 phoneThird[SHOP_CURRENCIES];
};
struct GcShopCatalog {  // GC_EVENT_STORE_CATALOG
    u32        result;
    u32        currency;
    u32        discount;
    u32        itemCount;
    GcShopItem items[SHOP_ITEMS];
};

struct GcShopTotals {  // of a cart or a purchase
    u32 currency;
    f32 subtotal;
    f32 discount;   // these three may be 0: then nothing is said of them
    f32 promotion;  // taken off further chapters
    f32 tax;
    f32 total;
};
