// chclivendor.h - merchants: their offers, prices, and transactions.
//
// When the player talks to a merchant, the server sends a ServiceOffered event for each service; the first one has
// isNew. The server answers each request with ServiceDone or ServiceRefused for the same service. Traders have no
// fixed prices: the player requests a quote (ServiceQuote), which is valid until it is accepted or returned.
#pragma once
#include "base/rtl/rtlmath.h"
#include "qv/state/topictypes.h"

enum CharService : u32 {
    SERVICE_ACCOUNT_NAME,
    SERVICE_BUY,
    SERVICE_COLLECT,  // exchanges trophies for items
    SERVICE_CRAFT,
    SERVICE_CUSTOMIZE,
    SERVICE_GUILD_SERVICES,
    SERVICE_GUILD_FACTION,
    SERVICE_GUILD_REGISTER = 8,
    SERVICE_GUILD_TABARD,
    SERVICE_LEARN_SKILL,
    SERVICE_SELL,
    SERVICE_TRADE_BUY,
    SERVICE_TRADE_SELL,
    SERVICE_UNLOCK_HERO,
    SERVICE_UNLOCK_ITEM,
    SERVICE_UNLOCK_SKILL,
    CHAR_SERVICES,
};

enum VendorError : u32 {  // reasons of a refusal; other values are unspecific
    VENDOR_ACCOUNT_NAME_TAKEN = 1,
    VENDOR_BAD_NAME = 2,  // of the account, a guild, or a guild tag
    VENDOR_TOO_FAR = 3,
    VENDOR_NO_GOLD = 5,
    VENDOR_INVENTORY_FULL = 6,
    VENDOR_ITEMS_MISSING = 7,  // the player does not have the offered items
    VENDOR_NOT_FOR_SALE = 8,
    VENDOR_ALREADY_SOLD = 9,  // another player has bought it
    VENDOR_SOLD_OUT = 10,
    VENDOR_PRICE_CHANGED = 11,
    VENDOR_TAG_TAKEN = 12,      // guild tag
    VENDOR_NAME_TAKEN = 14,     // guild name
    VENDOR_ALREADY_OWNED = 15,  // by the player, the account or the guild
    VENDOR_NO_POINTS = 17,
    VENDOR_RANK_TOO_LOW = 18,  // of the player in the guild
    VENDOR_NO_CHAPTER = 19,
};

enum TraderKind : u32 {  // what a trader sells and buys
    TRADER_DYES = 10,
    TRADER_MATERIALS = 11,
    TRADER_COLLECTIBLES = 14,
    TRADER_SCROLLS = 31,
    TRADER_RUNES = 257,
    TRADER_RARE_MATERIALS = 258,
};

struct SkillOffer {
    u32 skill;
    u32 isUnlocked;
};
struct ServiceOffer {  // arrays are valid during the event
    u32 service;
    u32 agent;   // the merchant
    u32 price;   // for customizing an item, founding a guild, or a guild cape
    bool isNew;  // the first offer of another merchant

    f32 priceFactor = 1;  // for SERVICE_BUY: see CharServiceGetPrice
    u32 count = 0;
    const u32 * items = nullptr;       // for SERVICE_BUY, SERVICE_CRAFT and SERVICE_COLLECT
    const CodedChar * text = nullptr;  // for SERVICE_COLLECT
    u32 trophyItem = 0;            // the item to collect, with the required quantity; 0: the reward is free
    u32 traderKind = 0;            // TraderKind
    u32 lotSize = 1;               // items are traded in lots of this size
    u32 offeredGuildServices = 0;  // one bit per guild service
    u32 ownedGuildServices = 0;    // one bit per guild service that the guild already has
    u32 faction = 0;
    const SkillOffer * skills = nullptr;  // `count` of them
};

// The price of one item: twice its value, times the merchant's factor. SERVICE_NO_PRICE: the result would be out of
// range.
constexpr u32 SERVICE_NO_PRICE = ~0u;
inline u32 CharServiceGetPrice(f32 priceFactor, u32 value) {  // also used by the sandbox's merchants
    constexpr f32 MAX_PRICE = 4000000000.0f;
    const f32 price = 2 * priceFactor * static_cast<f32>(value);
    return price >= 0 && price < MAX_PRICE ? MathRoundToUnsigned(price) : SERVICE_NO_PRICE;
}

constexpr u32 TRANSACT_ITEMS = 16;  // per side
struct TransactSide {
    u32 gold = 0;
    u32 count = 0;
    u32 items[TRANSACT_ITEMS] = {};
    u32 quantities[TRANSACT_ITEMS] = {};  // at most 255
    bool hasQuantities = false;           // false: complete stacks

    void Add(u32 item) { items[count++] = item; }
    void Add(u32 item, u32 quantity) {
        hasQuantities = true;
        quantities[count] = quantity;
        items[count++] = item;
    }
};

// All return whether the request was sent.
bool CharCliTransact(CharService service, const TransactSide & offered, const TransactSide & requested);
enum TransactQuoteUse : u32 {
    QUOTE_FOR_ITEM,
    QUOTE_FOR_LIST
};
bool CharCliTransactQuote(CharService service, TransactQuoteUse use, const TransactSide & offered,
                          const TransactSide & requested);
bool CharCliTransactCancel(CharService service);  // withdraws a request for a quote

// --- events ---

struct ServiceOffered {
    const ServiceOffer * offer;
};
struct ServiceRefused {
    u32 service, error;
};
struct ServiceGoods {
    u32 service, count;
    const u32 * items;
    const u32 * prices;
};
struct ServiceDone {
    u32 service;
};
struct ServiceQuote {
    u32 item, price;
};
