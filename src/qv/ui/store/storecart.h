// storecart.h - the shopping cart: its products, the rules for adding more, and prices.
//
// The store's window owns the only cart. Pages get it with StoreGetCart, and receive a broadcast for each change
// (storemsg.h). The rules depend on the account and the cart: an expansion needs a chapter, and nobody can buy a pack
// whose parts they own. The server checks every purchase again and computes the total. Prices here are for display.
//
// UI thread only.
#pragma once
#include "qv/net/cli/gc.h"
#include "qv/net/cli/gcshop.h"
#include "qv/ui/store/storemsg.h"
#include <vector>

struct StoreAccount {  // tells the rules what the account owns; tests replace the functions
    u64 (*accessMask)() = GcGetAccessMask;
    u64 (*accessMask2)() = GcGetAccessMask2;
    u32 (*featureCount)(u32) = [](u32 feature) { return StoreCountOwned(feature, GcGetAccountFeatureCount); };
};

enum StoreOffer : u32 {  // bit flags: current special offers (StoreRequest::offers)
    STORE_OFFER_SECOND_CHAPTER = 0x4,
    STORE_OFFER_CHAPTERS = 0x10,
    STORE_OFFER_SKILLS = 0x800,
    STORE_OFFER_PACKS = 0x1000,
    STORE_OFFER_SLOTS = 0x2000,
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

enum StoreGroup : u32 {  // bit flags: the parts of the game that a product unlocks
    STORE_GROUP_FIRST = 0x2,
    STORE_GROUP_SECOND = 0x4,
    STORE_GROUP_THIRD = 0x8,
    STORE_GROUP_EXPANSION = 0x10,
    STORE_GROUP_ANY = 0x1E,
};

struct StorePrice {        // shown by StorePriceTextProc
    f32 amounts[4] = {};   // by currency
    u32 currency = 0;      // index into `amounts`. 0: unknown, shows both euros and pounds
    f32 regularPrice = 0;  // without the discount; 0: no discount
};

class StoreCart {
public:
    struct Entry {
        u32 product;
        u32 count;  // 0: the count field is empty, which prevents the checkout
    };

    explicit StoreCart(const StoreAccount & account = {}) : m_account(account) {}

    // --- content
    const std::vector<Entry> & Entries() const { return m_entries; }
    u32 GetCount(u32 product) const;  // 0 when absent
    bool Has(u32 product) const;      // also with a count of 0
    bool CanCheckout() const;

    void Add(u32 product);  // one unit, even if GetAddRefusal has a reason against it
    void Remove(u32 product);
    void SetCount(u32 product, u32 count);  // clamps it to GetMaxCount
    void Clear();
    void ApplyRegionVariants();  // after a change of language, which can change the region

    StoreRefusal GetAddRefusal(u32 product) const;
    u32 GetMaxCount(u32 product) const;  // independent of the current count

    // --- offers and prices
    void SetOffers(u32 offers) { m_offers = offers; }
    u32 TestOffers(u32 offers) const { return m_offers & offers; }
    enum CartUse {
        IGNORE_CART,
        CONSIDER_CART
    };
    bool IsPromoted(u32 product, CartUse cartUse) const;
    bool LoadPrices(const GcShopCatalog & catalog);  // false: invalid catalogue, nothing changes
    bool HasCatalog() const { return m_hasCatalog; }
    bool IsInCatalog(u32 product) const;
    u32 GetCurrency() const { return m_currency; }
    void OnPurchased(const GcShopTotals & totals);

    StorePrice GetEntryPrice(u32 product) const;    // in the cart: includes discounts for combinations
    StorePrice GetDetailsPrice(u32 product) const;  // on the product's page

    // --- payment by phone: a single product
    void SelectPhoneProduct(u32 product);
    u32 GetPhoneProduct() const { return m_phoneProduct; }
    void GetPhonePrices(f32 (&britishPrices)[SHOP_CURRENCIES], f32 (&germanPrices)[SHOP_CURRENCIES]) const;

private:
    StorePrice GetListPrice(u32 product) const;
    struct Prices {
        f32 listPrices[SHOP_CURRENCIES] = {};
        f32 britishPhonePrices[SHOP_CURRENCIES] = {};
        f32 germanPhonePrices[SHOP_CURRENCIES] = {};
        bool isInCatalog = false;
    };

    f32 GetRegularPrice(f32 discountedPrice) const;
    void UpdateFullPriceProduct();

    StoreAccount m_account;
    std::vector<Entry> m_entries;
    Prices m_prices[STORE_ENTRIES];
    u32 m_offers = 0;
    u32 m_currency = 0;
    u32 m_discountType = 0;
    u32 m_phoneProduct = 0;
    u32 m_fullPriceProduct = STORE_PRODUCT_NONE;  // the chapter that makes the other ones cheaper
    bool m_hasUsedPromotion = false;
    bool m_hasCatalog = false;
};

StoreCart * StoreGetCart();  // null if the store is closed

u32 StoreProductCode(u32 product);  // the server's code; regional variants share one
u32 StoreGetRegion();               // the player's
// Returns the product's variant for the player's region, or STORE_PRODUCT_NONE.
u32 StoreFindRegionalVariant(u32 product);
bool StoreIsSoldInPlayerRegion(u32 product);

const CodedChar * StorePriceText(const StorePrice & price);
const CodedChar * StorePriceFormat(u32 currency, f32 amount);

// Decides which products the store's lists show. Default (null): none, so that players reach products by banners only.
using StoreOfferRule = bool (*)(u32 product);
void StoreSetOfferRule(StoreOfferRule rule);
bool StoreIsOffered(u32 product);
