// chclivendor.h - merchants: what they offer, what they ask, and deals with them.
//
// Who talks to a merchant hears one ServiceOffered for each thing that this one does; the first has isNew. A request is
// answered by ServiceDone or ServiceRefused of the same service. Traders have no fixed prices: they are asked for a quote
// (ServiceQuote), which holds until it is bought or given back.
#pragma once
#include "base/rtl/rtlmath.h"
#include "qv/state/topictypes.h"

enum CharService : u32 {
    SERVICE_ACCOUNT_NAME,
    SERVICE_BUY,
    SERVICE_COLLECT,  // trophies against things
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

enum VendorError : u32 {  // why a merchant does not do it; other numbers say no more than that
    VENDOR_ACCOUNT_NAME_TAKEN = 1,
    VENDOR_BAD_NAME = 2,  // of the account, of a guild, or its tag
    VENDOR_TOO_FAR = 3,
    VENDOR_NO_GOLD = 5,
    VENDOR_INVENTORY_FULL = 6,
    VENDOR_ITEMS_MISSING = 7,  // of what the player gives
    VENDOR_NOT_FOR_SALE = 8,
    VENDOR_ALREADY_SOLD = 9,  // somebody else has it
    VENDOR_SOLD_OUT = 10,
    VENDOR_PRICE_CHANGED = 11,
    VENDOR_TAG_TAKEN = 12,  // these two: of a guild
    VENDOR_NAME_TAKEN = 14,
    VENDOR_ALREADY_OWNED = 15,  // learned, unlocked, or the guild's already
    VENDOR_NO_POINTS = 17,
    VENDOR_RANK_TOO_LOW = 18,  // in the guild
    VENDOR_NO_CHAPTER = 19,
};

enum TraderKind : u32 {  // what a trader deals in
    TRADER_DYES = 10,
    TRADER_MATERIALS = 11,
    TRADER_KIND_14 = 14,
    TRADER_SCROLLS = 31,
    TRADER_RUNES = 257,
    TRADER_RARE_MATERIALS = 258,
};

struct SkillOffer {
    u32 skill;
    u32 flags;
};
struct ServiceOffer {  // its arrays are good while it is told
    u32 service;
    u32 agent;   // the merchant
    u32 price;   // to customize, to found a guild, for its cape
    bool isNew;  // the first one of another merchant

    f32 factor = 1;  // to buy: on the value of things
    u32 count = 0;
    const u32 * items = nullptr;       // to buy, to craft, and rewards
    const CodedChar * text = nullptr;  // these two: of who collects
    u32 trophy = 0;                    // as many as he wants of it; 0: he gives it for nothing
    u32 trader = 0;                    // TraderKind
    u32 lot = 1;                       // so many pieces go together
    u32 offeredGuildServices = 0;      // a bit for each guild service,
    u32 ownedGuildServices = 0;        // and those that the guild has
    u32 faction = 0;
    const SkillOffer * skills = nullptr;  // `count` of them
};

// What one piece costs at a merchant of that factor; SERVICE_NO_PRICE: nothing can come of these numbers.
constexpr u32 SERVICE_NO_PRICE = ~0u;
inline u32 CharServiceGetPrice(f32 factor, u32 value) {  // the sandbox's merchants count by it too
    constexpr f32 MOST = 4000000000.0f;
    const f32 price = 2 * factor * static_cast<f32>(value);
    return price >= 0 && price < MOST ? MathRoundToUnsigned(price) : SERVICE_NO_PRICE;
}

constexpr u32 TRANSACT_ITEMS = 16;  // on each side
struct TransactSide {
    u32 gold = 0;
    u32 count = 0;
    u32 items[TRANSACT_ITEMS] = {};
    u32 quantities[TRANSACT_ITEMS] = {};  // up to 255
    bool hasQuantities = false;           // else all of each

    void Add(u32 item) { items[count++] = item; }
    void Add(u32 item, u32 quantity) {
        hasQuantities = true;
        quantities[count] = quantity;
        items[count++] = item;
    }
};

// These say whether the request was sent.
bool CharCliTransact(CharService service, const TransactSide & give, const TransactSide & want);
bool CharCliTransactQuote(CharService service, bool isForList, const TransactSide & give,
                          const TransactSide & want);
bool CharCliTransactCancel(CharService service);  // no quote is wanted any more

// --- Events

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
