// storecart.h - what the player wants to buy, what he may, and what it costs.
//
// The shop's window owns the one cart; its pages get it by StoreGetCart whenever they need it, and hear of each change
// by a broadcast (storemsg.h). The rules look at what the account has and at what else is in the cart: an addition needs
// what it adds to, a pack is worth nothing to whoever has its parts. The server judges again, and its total counts:
// prices are only shown here, never added up.
//
// On the thread of the interface.
#pragma once
#include "qv/net/cli/gc.h"
#include "qv/net/cli/gcshop.h"
#include "qv/ui/store/storemsg.h"
#include <vector>

struct StoreAccount {  // where the rules learn what the player has
    u64 (*accessMask)() = GcGetAccessMask;
    u64 (*accessMask2)() = GcGetAccessMask2;
    u32 (*featureCount)(u32) = [](u32 feature) { return StoreCountOwned(feature, GcGetAccountFeatureCount); };
};

enum StoreOffer : u32 {  // what is advertised today, a bit each: the window is opened with them
    STORE_OFFER_SECOND_CHAPTER = 0x4,
    STORE_OFFER_CHAPTERS = 0x10,
    STORE_OFFER_SKILLS = 0x800,
    STORE_OFFER_PACKS = 0x1000,
    STORE_OFFER_ROOM = 0x2000,
    STORE_OFFER_RESPEC = 0x8,
};

enum StoreRefusal : u32 {  // why a product cannot be added
    STORE_MAY_ADD,
    STORE_NOT_AVAILABLE,
    STORE_NEEDS_ANY_CHAPTER,
    STORE_NEEDS_FIRST_CHAPTER,
    STORE_NEEDS_ITS_CHAPTER,
    STORE_CART_FULL,
};

enum StoreGroup : u32 {  // products that open a part of the game, a bit each
    STORE_GROUP_FIRST = 0x2,
    STORE_GROUP_SECOND = 0x4,
    STORE_GROUP_THIRD = 0x8,
    STORE_GROUP_ADDITION = 0x10,
    STORE_GROUP_ANY = 0x1E,
};

struct StorePrice {        // what a price text shows
    f32 prices[4] = {};    // one a currency
    u32 currency = 0;      // of those; 0 shows the last two side by side
    f32 regularPrice = 0;  // before an offer; 0: none
};

class StoreCart {
public:
    struct Entry {
        u32 product;
        u32 count;  // 0: the player is typing; nothing is bought until he says how many
    };

    explicit StoreCart(const StoreAccount & account = {}) : m_account(account) {}

    // --- what is in it
    const std::vector<Entry> & Entries() const { return m_entries; }
    u32 GetCount(u32 product) const;  // 0 when absent
    bool Has(u32 product) const;      // also with a count of 0
    bool CanCheckout() const;

    void Add(u32 product);  // one more; ask CanAdd first
    void Remove(u32 product);
    void SetCount(u32 product, u32 count);  // at most what is allowed
    void Clear();
    void ApplyRegionVariants();  // the player's language has changed

    StoreRefusal CanAdd(u32 product) const;
    u32 GetMaxCount(u32 product) const;  // that the cart may hold, whatever it holds of it now

    // --- offers and prices
    void SetOffers(u32 offers) { m_offers = offers; }
    u32 TestOffers(u32 offers) const { return m_offers & offers; }
    bool IsPromoted(u32 product, bool withCart) const;
    bool LoadPrices(const GcShopCatalog & catalog);  // false: it is no good, and nothing changes
    bool HasCatalog() const { return m_hasCatalog; }
    bool IsInCatalog(u32 product) const;
    u32 GetCurrency() const { return m_currency; }
    void NotePurchase(const GcShopTotals & totals);

    StorePrice GetEntryPrice(u32 product) const;    // as the cart's list shows it,
    StorePrice GetDetailsPrice(u32 product) const;  // and the product's own page

    // --- the one product that is paid by phone
    void SelectPhoneProduct(u32 product);
    u32 GetPhoneProduct() const { return m_phoneProduct; }
    void GetPhonePrices(f32 (&second)[SHOP_CURRENCIES], f32 (&third)[SHOP_CURRENCIES]) const;

private:
    StorePrice ListPrice(u32 product) const;
    struct Prices {
        f32 list[SHOP_CURRENCIES] = {};
        f32 second[SHOP_CURRENCIES] = {};
        f32 third[SHOP_CURRENCIES] = {};
        bool isKnown = false;
    };

    f32 RegularPrice(f32 price) const;
    void ChooseFullPriceProduct();

    StoreAccount m_account;
    std::vector<Entry> m_entries;
    Prices m_prices[STORE_ENTRIES];
    u32 m_offers = 0;
    u32 m_currency = 0;
    u32 m_discount = 0;
    u32 m_phoneProduct = 0;
    u32 m_fullPriceProduct = STORE_PRODUCT_NONE;  // beside it others are cheaper
    bool m_hadPromotion = false;
    bool m_hasCatalog = false;
};

StoreCart * StoreGetCart();  // null: no shop is open

u32 StoreProductCode(u32 product);  // the server's name of it; what differs by region alone shares one
u32 StoreGetRegion();               // in which the player buys
u32 StoreFindVariant(u32 product);  // what this region sells in its place; STORE_PRODUCT_NONE: nothing
bool StoreIsSoldHere(u32 product);  // in that region

const CodedChar * StorePriceText(const StorePrice & price);
const CodedChar * StorePriceFormat(u32 currency, f32 amount);

// Which products the lists show. None: whoever runs the shop leads players by its banners alone. Null: that again.
using StoreOfferRule = bool (*)(u32 product);
void StoreSetOfferRule(StoreOfferRule rule);
bool StoreIsOffered(u32 product);
