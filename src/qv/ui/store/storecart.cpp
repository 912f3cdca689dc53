/*
 * Keeps the products to buy, one entry each, and works out which are discounted and what prices to
 * show. Add and Remove change the entries first, then m_fullPriceProduct, and broadcast last, so
 * that a listener asking for a price gets one for the new content. LoadPrices fills the price
 * table from the server's catalogue; until then the amounts are 0. GetEntryPrice and
 * GetDetailsPrice start from that table and ask IsPromoted, which combines the offer flags, the
 * catalogue's discount type and the full-price chapter. Whether a product may be added, and how
 * many, is left to the StoreRule functions.
 */
#include "qv/ui/store/storecart.h"
#include "base/rtl/str.h"
#include "qv/ui/store/storerules.h"
#include <algorithm>
#include <array>
#include <cmath>

// --- queries

StoreCart * StoreGetCart() { return FrameQueryAll<StoreCartQuery>().cart; }

// --- products

static StoreOfferRule s_offerRule = nullptr;

void StoreSetOfferRule(StoreOfferRule rule) { s_offerRule = rule; }
bool StoreIsOffered(u32 product) { return s_offerRule && s_offerRule(product); }

u32 StoreProductCode(u32 product) { return ConstStoreGet(product).code; }
u32 StoreGetRegion() {
    return StoreRegionFromTerritory(static_cast<u32>(GcGetAccountTerritory()), TextGetLanguage());
}

static bool IsSoldIn(u32 product, u32 region) {
    // Region 0 means that the product is sold in every region.
    return !ConstStoreGet(product).region || ConstStoreGet(product).region == region;
}

bool StoreIsSoldInPlayerRegion(u32 product) { return IsSoldIn(product, StoreGetRegion()); }

u32 StoreFindRegionalVariant(u32 product) {
    // Variants are products of one category with the same server code. The first one sold in the
    // player's region wins, which can be the product itself.
    const u32 region = StoreGetRegion();
    for (const u32 variant : StoreGetCategory(ConstStoreGet(product).category))
        if (StoreProductCode(variant) == StoreProductCode(product) && IsSoldIn(variant, region))
            return variant;
    return STORE_PRODUCT_NONE;
}

// In promotions with several chapters, the first one of this list that is in the cart has the full price.
static constexpr auto CHAPTER_PRODUCTS = [] {
    // With 3 regions, for example, index 0 is the third chapter, 1 to 3 are the second chapter's
    // variants and 4 to 6 the edition's: 7 in all.
    constexpr u32 SECOND_CHAPTER_INDEX = 1, EDITION_INDEX = SECOND_CHAPTER_INDEX + STORE_REGIONS;
    std::array<u32, EDITION_INDEX + STORE_REGIONS> products = {PRODUCT_THIRD_CHAPTER};
    for (u32 region = 0; region < STORE_REGIONS; ++region) {  // these products have a variant per region
        // Relies on the variants having consecutive product indexes.
        products[SECOND_CHAPTER_INDEX + region] = PRODUCT_SECOND_CHAPTER + region;
        products[EDITION_INDEX + region] = PRODUCT_TRAVELLER_EDITION + region;
    }
    return products;
}();
static bool IsChapter(u32 product) {
    return std::find(std::begin(CHAPTER_PRODUCTS), std::end(CHAPTER_PRODUCTS), product) !=
           std::end(CHAPTER_PRODUCTS);
}

// A value of GcShopCatalog::discount: m_fullPriceProduct itself is the cheaper chapter.
static constexpr u32 DISCOUNT_FIRST_CHAPTER = 2;

// --- content

u32 StoreCart::GetCount(u32 product) const {
    for (const Entry & entry : m_entries)
        if (entry.product == product) return entry.count;
    // An entry can have a count of 0 too; Has tells the two cases apart.
    return 0;
}

bool StoreCart::Has(u32 product) const {
    return std::any_of(m_entries.begin(), m_entries.end(),
                       [=](const Entry & entry) { return entry.product == product; });
}

bool StoreCart::CanCheckout() const {
    // all_of is true for an empty cart, so that case needs its own test. A single entry with a
    // count of 0 blocks the whole checkout.
    return !m_entries.empty() &&
           std::all_of(m_entries.begin(), m_entries.end(), [](const Entry & entry) { return entry.count; });
}

void StoreCart::UpdateFullPriceProduct() {
    // The order of the list decides, not the order of adding: if the second chapter is in the cart
    // and the third joins it, the third becomes the full-price one.
    const auto * const chapter = std::find_if(std::begin(CHAPTER_PRODUCTS), std::end(CHAPTER_PRODUCTS),
                                              [&](u32 product) { return Has(product); });
    m_fullPriceProduct = chapter == std::end(CHAPTER_PRODUCTS) ? STORE_PRODUCT_NONE : *chapter;
}

void StoreCart::Add(u32 product) {
    if (!VERIFY(product < STORE_ENTRIES)) return;
    // A product that is already in the cart gets a higher count instead of a second entry. The
    // full-price chapter cannot change then, because it depends on Has and not on counts.
    for (Entry & entry : m_entries) {
        if (entry.product != product) continue;
        const u32 count = ++entry.count;
        return FrameBroadcast(StoreCartChanged{product, count});
    }
    m_entries.push_back({product, 1});
    if (IsChapter(product)) {  // one chapter costs its full price, and makes the others cheaper
        if (m_fullPriceProduct == STORE_PRODUCT_NONE)
            m_fullPriceProduct = product;
        else
            UpdateFullPriceProduct();
    }
    FrameBroadcast(StoreCartAdded{product});
}

// Also removes products that required this one.
void StoreCart::Remove(u32 product) {
    // The last entry takes the place of the removed one, so the order can change: removing A from
    // A, B, C leaves C, B.
    const auto entry = std::find_if(m_entries.begin(), m_entries.end(),
                                    [=](const Entry & candidate) { return candidate.product == product; });
    if (!VERIFY(entry != m_entries.end())) return;
    *entry = m_entries.back();
    m_entries.pop_back();
    // Must follow the removal, or Has would still find this product and could choose it again.
    if (product == m_fullPriceProduct) UpdateFullPriceProduct();
    FrameBroadcast(StoreCartRemoved{product});
    // Also removes products that could only be bought together with this one.
    for (const Entry & other : std::vector(m_entries)) {
        // The loop runs over a copy because the nested Remove changes m_entries. That call can
        // also have removed `other` already; STORE_NOT_AVAILABLE then makes the test below fail,
        // so that it is not removed twice.
        const StoreRefusal refusal = Has(other.product) ? GetAddRefusal(other.product) : STORE_NOT_AVAILABLE;
        // The values between these two are for products that need a chapter.
        if (refusal > STORE_NOT_AVAILABLE && refusal != STORE_CART_FULL) Remove(other.product);
    }
}

void StoreCart::SetCount(u32 product, u32 count) {
    const auto entry = std::find_if(m_entries.begin(), m_entries.end(),
                                    [=](const Entry & candidate) { return candidate.product == product; });
    if (!VERIFY(entry != m_entries.end())) return;
    // The broadcast carries the clamped count, so a field where 50 was typed shows 8 if that is
    // the maximum. 0 stays 0.
    count = std::min(count, GetMaxCount(product));
    entry->count = count;
    FrameBroadcast(StoreCartChanged{product, count});
}

void StoreCart::Clear() {
    // Empties the cart before the first broadcast, so that listeners never see it half cleared.
    const auto entries = std::move(m_entries);
    m_entries.clear();
    for (const Entry & entry : entries) FrameBroadcast(StoreCartRemoved{entry.product});
    FrameBroadcast(StoreCartRemoved{STORE_PRODUCT_NONE});  // the cart is empty now
    // Without a chapter in the cart the discount type stays as it was.
    if (m_fullPriceProduct == STORE_PRODUCT_NONE) return;
    m_fullPriceProduct = STORE_PRODUCT_NONE;
    if (!m_hasUsedPromotion) m_discountType = DISCOUNT_FIRST_CHAPTER;
}

void StoreCart::ApplyRegionVariants() {
    if (!m_entries.empty() && ConstStoreGet(m_entries[0].product).region == StoreGetRegion()) return;
    for (usize i = 0; i < m_entries.size();) {
        const u32 oldProduct = m_entries[i].product, newProduct = StoreFindRegionalVariant(oldProduct);
        // Products without a variant for this region stay in the cart unchanged.
        if (newProduct == STORE_PRODUCT_NONE) {
            ++i;
            continue;
        }
        const auto existing = std::find_if(m_entries.begin(), m_entries.end(), [=](const Entry & candidate) {
            return candidate.product == newProduct;
        });
        // Done before the broadcasts, since listeners compute prices from it.
        if (oldProduct == m_fullPriceProduct) m_fullPriceProduct = newProduct;
        // The cart can contain two variants: merge them.
        if (newProduct != oldProduct && existing != m_entries.end()) {
            existing->count = std::min(existing->count + m_entries[i].count, GetMaxCount(newProduct));
            // Copied because the erase can invalidate `existing`. Counts of 2 and 3 with a maximum
            // of 4 give 4. `i` stays, as the next entry has moved to its place.
            const u32 count = existing->count;
            m_entries.erase(m_entries.begin() + static_cast<std::ptrdiff_t>(i));
            FrameBroadcast(StoreCartRemoved{oldProduct});
            FrameBroadcast(StoreCartChanged{newProduct, count});
            continue;
        }
        m_entries[i++].product = newProduct;
        FrameBroadcast(StoreCartProductReplaced{oldProduct, newProduct});
    }
    FrameBroadcast(StoreCartVariantsApplied{});
}

StoreRefusal StoreCart::GetAddRefusal(u32 product) const {
    return StoreRuleGetRefusal(m_account, *this, product);
}
u32 StoreCart::GetMaxCount(u32 product) const {
    return StoreRuleGetAddableCount(m_account, *this, product, product);
}

// --- offers

bool StoreCart::IsPromoted(u32 product, CartUse cartUse) const {
    // These products depend on the offer flags alone; the cart matters for single chapters only.
    // Where two flags are combined, either one is enough.
    switch (product) {
    case PRODUCT_EXPANSION:
    case PRODUCT_ALL_CHAPTERS: return m_offers & STORE_OFFER_CHAPTERS;
    case PRODUCT_CHARACTER_SLOT: return m_offers & STORE_OFFER_SLOTS;
    case PRODUCT_SHARED_SKILLS:
    case PRODUCT_FIRST_SKILLS:
    case PRODUCT_SECOND_SKILLS:
    case PRODUCT_THIRD_SKILLS:
    case PRODUCT_EXPANSION_SKILLS:
    case PRODUCT_STORAGE_PANE: return m_offers & STORE_OFFER_SKILLS;
    case PRODUCT_MERCENARY: return m_offers & (STORE_OFFER_RESPEC | STORE_OFFER_SLOTS);
    case PRODUCT_MILLER_PACK:
    case PRODUCT_HARVEST_PACK:
    case PRODUCT_MOTH_PACK: return m_offers & STORE_OFFER_PACKS;
    }
    if (!IsChapter(product)) return false;
    // This offer covers all chapters, so it is tested before the one that depends on the cart.
    if (m_offers & STORE_OFFER_CHAPTERS) return true;
    if (!(m_offers & STORE_OFFER_SECOND_CHAPTER)) return false;
    if (cartUse == IGNORE_CART) return true;
    // Here the full-price chapter is itself the cheaper one. While the cart has no chapter, each
    // of them counts as promoted, as any could become the first.
    if (m_discountType == DISCOUNT_FIRST_CHAPTER)
        return m_fullPriceProduct == product || m_fullPriceProduct == STORE_PRODUCT_NONE;
    if (m_fullPriceProduct == product) return false;
    // Only one further chapter is cheaper, the first in list order. With the third chapter at full
    // price and both a second chapter and an edition in the cart, just the second chapter is
    // promoted.
    for (const u32 other : CHAPTER_PRODUCTS)
        if (other != m_fullPriceProduct && Has(other)) return other == product;
    // The cart has no further chapter yet: any other one would be cheaper, provided that there is
    // a full-price chapter.
    return m_fullPriceProduct != STORE_PRODUCT_NONE;
}

void StoreCart::OnPurchased(const GcShopTotals & totals) {
    // From now on Clear leaves the discount type alone. LoadPrices still replaces it with the
    // catalogue's.
    if (totals.promotion > 0) m_hasUsedPromotion = true;
}

// --- prices

bool StoreCart::LoadPrices(const GcShopCatalog & catalog) {
    // Everything is checked before the first write, so a bad price in the last item still leaves
    // the previous catalogue intact. The currency check also keeps m_currency usable as an index.
    if (catalog.currency >= SHOP_CURRENCIES || catalog.discount >= SHOP_DISCOUNTS ||
        catalog.itemCount > SHOP_ITEMS)
        return false;
    for (u32 i = 0; i < catalog.itemCount; ++i)
        for (const f32 price : catalog.items[i].prices)
            if (!std::isfinite(price) || price < 0) return false;
    m_currency = catalog.currency;
    m_discountType = catalog.discount;
    m_hasCatalog = true;
    // Goes by product and not by item, because regional variants share a code: one item can fill
    // several products.
    for (u32 product = 0; product < STORE_ENTRIES; ++product) {
        Prices & prices = m_prices[product];
        // Reset first, so that a product missing from the new catalogue does not keep its old list
        // price.
        prices.isInCatalog = false;
        std::fill(std::begin(prices.listPrices), std::end(prices.listPrices), 0.0f);
        for (u32 i = 0; i < catalog.itemCount; ++i) {
            const GcShopItem & item = catalog.items[i];
            if (item.code != StoreProductCode(product)) continue;
            prices.isInCatalog = true;
            std::copy(std::begin(item.prices), std::end(item.prices), prices.listPrices);
            std::copy(std::begin(item.britishPhonePrices), std::end(item.britishPhonePrices),
                      prices.britishPhonePrices);
            std::copy(std::begin(item.germanPhonePrices), std::end(item.germanPhonePrices),
                      prices.germanPhonePrices);
        }
    }
    return true;
}

bool StoreCart::IsInCatalog(u32 product) const {
    return product < STORE_ENTRIES && m_prices[product].isInCatalog;
}

static constexpr u32 CURRENCY_UNKNOWN = 0, CURRENCY_DOLLARS = 1, CURRENCY_EUROS = 2, CURRENCY_POUNDS = 3;

// Returns the price before the discount, or 0. The catalogue has only the discounted price.
f32 StoreCart::GetRegularPrice(f32 discountedPrice) const {
    static constexpr struct {
        u32 currency;
        f32 discountedPrice;
        f32 regularPrice;
    } PRICES[] = {
        {CURRENCY_UNKNOWN, 4.95f, 9.95f}, {CURRENCY_UNKNOWN, 4.99f, 9.99f}, {CURRENCY_UNKNOWN, 7.49f, 9.99f},
        {CURRENCY_DOLLARS, 4.95f, 9.95f}, {CURRENCY_DOLLARS, 4.99f, 9.99f}, {CURRENCY_DOLLARS, 7.49f, 9.99f},
        {CURRENCY_EUROS, 4.49f, 8.99f},   {CURRENCY_EUROS, 6.74f, 8.99f},   {CURRENCY_POUNDS, 2.99f, 5.99f},
        {CURRENCY_POUNDS, 4.49f, 5.99f},
    };
    // Compares floats exactly, so only the listed prices match: 4.99 in dollars gives 9.99, while
    // 5.00 gives 0 and is shown without a discount.
    for (const auto & entry : PRICES)
        if (entry.currency == m_currency && entry.discountedPrice == discountedPrice)
            return entry.regularPrice;
    return 0;
}

static StorePrice ApplyHalfPrice(StorePrice price) {
    // Taken before the halving: 9.98 becomes the regular price and 4.99 the amount.
    price.regularPrice = price.amounts[price.currency];
    for (f32 & amount : price.amounts) amount *= 0.5f;
    return price;
}

StorePrice StoreCart::GetListPrice(u32 product) const {
    StorePrice price;
    price.currency = m_currency;
    // An invalid product keeps amounts of 0.
    if (VERIFY(product < STORE_ENTRIES)) std::ranges::copy(m_prices[product].listPrices, price.amounts);
    return price;
}

StorePrice StoreCart::GetEntryPrice(u32 product) const {
    StorePrice price = GetListPrice(product);
    if (!IsPromoted(product, CONSIDER_CART)) return price;
    // The list price of these products is the full one and is halved here. For the others it is
    // already the discounted price, and the regular one is looked up.
    if (IsChapter(product) || product == PRODUCT_EXPANSION || product == PRODUCT_ALL_CHAPTERS)
        return ApplyHalfPrice(price);
    price.regularPrice = GetRegularPrice(price.amounts[m_currency]);
    return price;
}

StorePrice StoreCart::GetDetailsPrice(u32 product) const {
    StorePrice price = GetListPrice(product);
    if (!IsPromoted(product, IGNORE_CART)) return price;
    if (product == PRODUCT_ALL_CHAPTERS)
        return IsPromoted(product, CONSIDER_CART) ? ApplyHalfPrice(price) : price;
    price.regularPrice = GetRegularPrice(price.amounts[m_currency]);
    return price;
}

const CodedChar * StorePriceFormat(u32 currency, f32 amount) {
    constexpr TextId TEXT_DOLLARS{33142}, TEXT_EUROS{34889}, TEXT_POUNDS{34891};
    char16_t amountText[128];
    StrPrintf(amountText, ArrayLength(amountText), u"%.2f", static_cast<f64>(amount));
    // Euro amounts have a decimal comma: 4.99 becomes "4,99".
    if (currency == CURRENCY_EUROS) std::replace(amountText, amountText + StrLen(amountText), u'.', u',');
    const TextId format = currency == CURRENCY_EUROS    ? TEXT_EUROS
                          : currency == CURRENCY_POUNDS ? TEXT_POUNDS
                                                        : TEXT_DOLLARS;
    return TextEncode(format, {{TEXT_STR1, amountText}});
}

const CodedChar * StorePriceText(const StorePrice & price) {
    constexpr TextId TEXT_DISCOUNTED{78936};
    if (!VERIFY(price.currency < SHOP_CURRENCIES)) return nullptr;
    // The amounts for euros and pounds are shown on two lines, without any regular price.
    if (price.currency == CURRENCY_UNKNOWN)
        return TextConcat(
            TextAppend(StorePriceFormat(CURRENCY_EUROS, price.amounts[CURRENCY_EUROS]), TEXT_LINE_BREAK),
            StorePriceFormat(CURRENCY_POUNDS, price.amounts[CURRENCY_POUNDS]));
    const CodedChar * text = StorePriceFormat(price.currency, price.amounts[price.currency]);
    if (!(price.regularPrice > 0)) return text;
    return TextEncode(TEXT_DISCOUNTED, {{TEXT_CODED1, StorePriceFormat(price.currency, price.regularPrice)},
                                        {TEXT_CODED2, text}});
}

// --- payment by phone

void StoreCart::SelectPhoneProduct(u32 product) {
    if (!VERIFY(product < STORE_ENTRIES)) return;
    // Written only after the check, so GetPhonePrices can use it as an index. It starts as 0, a
    // valid product.
    m_phoneProduct = product;
    FrameBroadcast(StorePhoneCheckout{product});
}

void StoreCart::GetPhonePrices(f32 (&britishPrices)[SHOP_CURRENCIES],
                               f32 (&germanPrices)[SHOP_CURRENCIES]) const {
    std::ranges::copy(m_prices[m_phoneProduct].britishPhonePrices, britishPrices);
    std::ranges::copy(m_prices[m_phoneProduct].germanPhonePrices, germanPrices);
}
