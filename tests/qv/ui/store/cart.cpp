// The rules of the shopping cart, and its prices.
#include "base/rtl/rtlmath.h"
#include "engine/text/text.h"
#include "qv/ui/store/storerules.h"
#include "testlib/test.h"
#include <algorithm>
#include <map>
#include <set>
#include <string>

// The content of the test's account.
static u64 s_access, s_access2;
static std::map<u32, u32> s_features;

static constexpr StoreAccount ACCOUNT = {
    [] { return s_access; },
    [] { return s_access2; },
    [](u32 feature) {
        const auto found = s_features.find(feature);
        return found == s_features.end() ? 0 : found->second;
    },
};

static void SetAccount(u64 access, u64 access2 = 0, std::map<u32, u32> features = {}) {
    s_access = access;
    s_access2 = access2;
    s_features = std::move(features);
}

TEST(StoreCart, LimitsProductsByAccountAndCart) {
    constexpr u64 EXPANSION = 0x20000;
    struct Case {
        const char * description;
        u64 access, access2;
        std::map<u32, u32> features;
        std::vector<u32> cart;
        u32 product;
        StoreRefusal refusal;
        u32 maxCount;
    };
    const Case cases[] = {
        {"chapter for an empty account", 0, 0, {}, {}, 0, STORE_MAY_ADD, 1},
        {"owned chapter", 1, 0, {}, {}, 0, STORE_NOT_AVAILABLE, 0},
        {"boxed edition of a chapter in the cart", 0, 0, {}, {63}, 31, STORE_NOT_AVAILABLE, 0},
        {"all chapters, one owned", 1, 0, {}, {}, 63, STORE_MAY_ADD, 1},
        {"all chapters, two owned", 3, 0, {}, {}, 63, STORE_NOT_AVAILABLE, 0},
        {"extra without a chapter", 0, 0, {}, {}, 68, STORE_NEEDS_ANY_CHAPTER, 0},
        {"extra with a chapter in the cart", 0, 0, {}, {14}, 68, STORE_MAY_ADD, 1},
        {"goods of a missing chapter", 2, 0, {}, {}, 37, STORE_NEEDS_FIRST_CHAPTER, 0},
        {"goods of an owned chapter", 1, 0, {}, {}, 37, STORE_MAY_ADD, 1},
        {"skills of a missing chapter", 1, 0, {}, {}, 51, STORE_NEEDS_ITS_CHAPTER, 0},
        {"skills of a missing chapter with all skills in the cart", 1, 0, {}, {54}, 51, STORE_MAY_ADD, 1},
        {"skills owned through an older pack", 0x10, 0, {{17, 1}}, {}, 51, STORE_NOT_AVAILABLE, 0},
        {"expansion", 1, 0, {}, {}, 17, STORE_MAY_ADD, 1},
        {"owned expansion", 1, EXPANSION, {}, {}, 17, STORE_NOT_AVAILABLE, 0},
        {"expansion with a chapter that includes it in the cart", 2, 0, {}, {64}, 17, STORE_NOT_AVAILABLE, 0},
        {"part of an owned pack", 1, 0, {{101, 1}}, {}, 68, STORE_NOT_AVAILABLE, 0},
        {"pack, one part owned", 1, 0, {{98, 1}}, {}, 70, STORE_MAY_ADD, 1},
        {"pack that needs two missing parts, one part owned",
         1,
         0,
         {{102, 1}},
         {},
         73,
         STORE_NOT_AVAILABLE,
         0},
        {"pack of three, one part owned", 1, 0, {{112, 1}}, {}, 83, STORE_MAY_ADD, 1},
        {"pack of three, one part owned and one in the cart",
         1,
         0,
         {{112, 1}},
         {81},
         83,
         STORE_NOT_AVAILABLE,
         0},
        {"bundle with a part in the cart", 1, 0, {}, {96}, 99, STORE_NOT_AVAILABLE, 0},
        {"bundle, five parts owned", 1, 0, {{101, 1}, {110, 1}, {129, 1}}, {}, 99, STORE_MAY_ADD, 1},
        {"bundle, all parts owned", 1, 0, {{101, 1}, {110, 1}, {131, 1}}, {}, 99, STORE_NOT_AVAILABLE, 0},
        {"storage panes", 1, 0, {{118, 2}, {119, 1}}, {}, 87, STORE_MAY_ADD, 4},
        {"storage pane, all owned", 1, 0, {{120, 1}}, {}, 87, STORE_NOT_AVAILABLE, 0},
        {"three storage panes, four owned", 1, 0, {{118, 4}}, {}, 88, STORE_MAY_ADD, 1},
        {"character slots, those of chapters do not count", 7, 0, {{1, 6}}, {}, 19, STORE_MAY_ADD, 24},
        {"boxed chapter", 0, 0, {}, {}, 6, STORE_MAY_ADD, 1},
        {"tales without a chapter", 0, 0, {}, {}, 56, STORE_NEEDS_ANY_CHAPTER, 0},
        {"tales", 1, 0, {}, {}, 56, STORE_MAY_ADD, 1},
        {"discontinued product", 7, 0, {}, {}, 20, STORE_NOT_AVAILABLE, 0},
    };
    for (const Case & test : cases) {
        SetAccount(test.access, test.access2, test.features);
        StoreCart cart(ACCOUNT);
        for (const u32 product : test.cart) cart.Add(product);
        EXPECT_EQ(cart.GetAddRefusal(test.product), test.refusal) << test.description;
        EXPECT_EQ(cart.GetMaxCount(test.product), test.maxCount) << test.description;
    }
}

// Accounts and the store use different feature numbers. No purchase may unlock another product.
TEST(StoreCart, PurchaseUnlocksOnlyItsOwnFeatures) {
    const auto sharesAccountFeature = [](u32 feature, u32 otherFeature) {
        for (const StoreAccountFeature & granted : StoreGetAccountFeatures(feature))
            for (const StoreAccountFeature & otherGranted : StoreGetAccountFeatures(otherFeature))
                if (granted.count && otherGranted.count && granted.feature == otherGranted.feature)
                    return true;
        return false;
    };
    std::set<u32> features;
    for (u32 product = 0; product < STORE_ENTRIES; ++product) features.insert(ConstStoreGet(product).feature);
    features.erase(0);
    for (const u32 boughtFeature : features) {
        s_features.clear();
        for (const StoreAccountFeature & granted : StoreGetAccountFeatures(boughtFeature))
            s_features[granted.feature] += granted.count;
        bool isBoughtOwned = false;
        for (const u32 otherFeature : features) {
            const bool isOtherOwned = StoreCountOwned(otherFeature, ACCOUNT.featureCount) != 0;
            if (sharesAccountFeature(boughtFeature, otherFeature))
                isBoughtOwned |= isOtherOwned;
            else
                EXPECT_FALSE(isOtherOwned) << otherFeature << " by " << boughtFeature;
        }
        EXPECT_TRUE(isBoughtOwned) << boughtFeature;
    }
}

TEST(StoreCart, StaysValidAfterRandomChanges) {
    TestRandom random;
    for (u32 round = 0; round < 200; ++round) {
        SetAccount(random.Next() & 0x3F, random.Next() & 0x3'0002'3F80,
                   {{118, random.Below(3)}, {1, random.Below(4)}, {98, random.Below(2)}});
        StoreCart cart(ACCOUNT);
        for (u32 step = 0; step < 60; ++step) {
            const u32 product = random.Below(STORE_ENTRIES);
            if (!cart.Has(product)) {
                if (cart.GetAddRefusal(product) == STORE_MAY_ADD) cart.Add(product);
            } else if (!random.OneIn(3)) {
                cart.SetCount(product, random.Below(12));
                const u32 count = cart.GetCount(product);
                cart.SetCount(product, count);
                ASSERT_EQ(cart.GetCount(product), count)
                    << "setting the same count again must not change it: " << product;
                ASSERT_LE(count, cart.GetMaxCount(product));
            } else {
                cart.Remove(product);
                ASSERT_FALSE(cart.Has(product));
            }
            std::vector<u32> products;
            for (const StoreCart::Entry & entry : cart.Entries()) {
                products.push_back(entry.product);
                ASSERT_LE(entry.count, ConstStoreGet(entry.product).maxCount);
            }
            std::sort(products.begin(), products.end());
            ASSERT_TRUE(std::adjacent_find(products.begin(), products.end()) == products.end());
        }
        cart.Clear();
        ASSERT_TRUE(cart.Entries().empty() && !cart.CanCheckout());
    }
}

TEST(StoreCart, RemovesDependentProducts) {
    SetAccount(0);
    StoreCart cart(ACCOUNT);
    for (const StoreProduct product :
         {PRODUCT_THIRD_CHAPTER, PRODUCT_MILLER, PRODUCT_STORAGE_PANE, PRODUCT_FALCONER, PRODUCT_WORKSHOP})
        cart.Add(product);
    cart.Remove(PRODUCT_THIRD_CHAPTER);
    ASSERT_EQ(cart.Entries().size(), 1u);
    EXPECT_EQ(cart.Entries()[0].product, u32{PRODUCT_WORKSHOP});
    cart.SetCount(PRODUCT_WORKSHOP, 0);
    EXPECT_FALSE(cart.CanCheckout());
    EXPECT_VERIFY(cart.Remove(PRODUCT_THIRD_CHAPTER));
    EXPECT_VERIFY(cart.SetCount(PRODUCT_THIRD_CHAPTER, 1));
}

TEST(StoreCart, MergesRegionalVariants) {
    constexpr u32 OWN_REGION = PRODUCT_FIRST_CHAPTER, SECOND_REGION = OWN_REGION + 1,
                  THIRD_REGION = OWN_REGION + 2;
    SetAccount(0);
    StoreCart cart(ACCOUNT);
    for (const u32 product : {SECOND_REGION, u32{PRODUCT_WORKSHOP}, THIRD_REGION}) cart.Add(product);
    cart.ApplyRegionVariants();
    ASSERT_EQ(cart.Entries().size(), 2u);
    EXPECT_EQ(cart.GetCount(OWN_REGION), 1u) << "the merged count is clamped to the maximum";
    EXPECT_EQ(cart.GetCount(PRODUCT_WORKSHOP), 1u);
}

// --- prices ---------------------------------------------------------------------------------------------------

static GcShopCatalog MakeCatalog(u32 currency, std::initializer_list<std::pair<u32, f32>> prices) {
    GcShopCatalog catalog = {};
    catalog.currency = currency;
    for (const auto & [product, price] : prices) {
        GcShopItem & item = catalog.items[catalog.itemCount++];
        item.code = StoreProductCode(product);
        for (f32 & each : item.prices) each = price;
    }
    return catalog;
}

TEST(StoreCart, ComputesDiscountedPrices) {
    SetAccount(1);
    StoreCart cart(ACCOUNT);
    ASSERT_TRUE(cart.LoadPrices(MakeCatalog(1, {{PRODUCT_SECOND_CHAPTER, 39.99f},
                                                {PRODUCT_THIRD_CHAPTER, 39.99f},
                                                {PRODUCT_STORAGE_PANE, 7.49f},
                                                {PRODUCT_MERCENARY, 7.50f}})));
    cart.SetOffers(STORE_OFFER_SECOND_CHAPTER | STORE_OFFER_SKILLS | STORE_OFFER_RESPEC);
    EXPECT_FLOAT_EQ(cart.GetDetailsPrice(PRODUCT_STORAGE_PANE).regularPrice, 9.99f);
    EXPECT_EQ(cart.GetDetailsPrice(PRODUCT_MERCENARY).regularPrice, 0) << "not a discounted price";
    cart.Add(PRODUCT_SECOND_CHAPTER);
    cart.Add(PRODUCT_THIRD_CHAPTER);
    EXPECT_FLOAT_EQ(cart.GetEntryPrice(PRODUCT_THIRD_CHAPTER).amounts[1], 39.99f)
        << "the first chapter in the list has the full price";
    EXPECT_FLOAT_EQ(cart.GetEntryPrice(PRODUCT_SECOND_CHAPTER).regularPrice, 39.99f);
    EXPECT_NEAR(cart.GetEntryPrice(PRODUCT_SECOND_CHAPTER).amounts[1], 20.0f, 0.01f);
    EXPECT_TRUE(cart.IsInCatalog(PRODUCT_SECOND_CHAPTER + 1)) << "variants for other regions share the price";
    EXPECT_FALSE(cart.IsInCatalog(PRODUCT_EXPANSION));
}

TEST(StoreCart, RejectsInvalidCatalog) {
    StoreCart cart(ACCOUNT);
    GcShopCatalog invalidCatalogs[5];
    for (GcShopCatalog & catalog : invalidCatalogs) catalog = MakeCatalog(1, {{PRODUCT_STORAGE_PANE, 4.99f}});
    invalidCatalogs[0].currency = SHOP_CURRENCIES;
    invalidCatalogs[1].discount = SHOP_DISCOUNTS;
    invalidCatalogs[2].itemCount = SHOP_ITEMS + 1;
    invalidCatalogs[3].items[0].prices[2] = std::numeric_limits<f32>::quiet_NaN();
    invalidCatalogs[4].items[0].prices[0] = -1;
    for (const GcShopCatalog & catalog : invalidCatalogs) EXPECT_FALSE(cart.LoadPrices(catalog));
    EXPECT_FALSE(cart.HasCatalog() || cart.IsInCatalog(PRODUCT_STORAGE_PANE));
}
