// The store's pages in a simplified window. Check the images that the tests write.
#include "engine/controls/ctltext.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctlview.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/store/storecatalog.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/store/storedetails.h"
#include "qv/ui/store/storepromo.h"
#include "qv/ui/store/storestart.h"
#include "testlib/uiharness.h"

namespace {

constexpr StoreAccount ACCOUNT = {[] { return u64{1}; }, [] { return u64{0}; }, [](u32) { return 0u; }};

class CTestShop final : public UiCtlInstance {
public:
    enum ChildCode : u32 {
        TABS,
        BAR,
        START,
        CATALOG,
        PROMO,
        TOTALS,
        BACK,
    };
    static inline CTestShop * s_shop;
    StoreCart cart{ACCOUNT};
    u32 category = STORE_CATEGORIES;
    u32 checkouts = 0;

private:
    void OnCreate(FrameParam offers) override {
        s_shop = this;
        GcShopCatalog catalog = {.currency = 1};
        for (u32 product = 0; product < STORE_ENTRIES && catalog.itemCount < SHOP_ITEMS; ++product) {
            const u32 code = StoreProductCode(product);
            bool isKnown = false;
            for (u32 i = 0; i < catalog.itemCount; ++i) isKnown = isKnown || catalog.items[i].code == code;
            if (isKnown) continue;
            const f32 price = product < 19 ? 39.99f : 7.49f;
            catalog.items[catalog.itemCount++] = {code, {price, price, price, price}, {}, {}};
        }
        cart.LoadPrices(catalog);
        if (!VERIFY(offers.Is<u32>())) return;
        cart.SetOffers(*offers.As<u32>());
        Listen<StoreCartQuery>(&CTestShop::OnCartQuery);
        Listen<StoreCategoryQuery>(&CTestShop::OnCategoryQuery);
        Listen<StoreOpenCategory>(&CTestShop::OpenCategory);
        HandleChild(CATALOG, &CTestShop::OnCartRectQuery);
        HandleChild<StoreCheckout>(BAR, &CTestShop::Checkout);
        FrameSetDepth(FrameCreate(Id(), 0, BAR, StoreNavBarProc), 4);
        FrameSetDepth(FrameCreate(Id(), 0, TABS, StoreCategoriesProc), 2);
        FrameCreate(Id(), 0, START, StoreStartPageProc);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            FrameContentAddColor(Id(), draw.client, 0xFF1A2B45, FRAME_LAYER_BACKGROUND);
    }
    void OnSize(const FrameMsgSize & size) override {
        const Coord2f page = {size.size.x, size.size.y - 60};
        FrameSetRect(Child(BAR), {0, size.size.y - 36}, {size.size.x, 32});
        FrameSetRect(Child(TABS), {0, 0}, {size.size.x, 60});
        for (const u32 child : {START, CATALOG, PROMO})
            if (Child(child)) FrameSetRect(Child(child), {0, 0}, page);
    }
    void OnCartQuery(StoreCartQuery & query) { query.cart = &cart; }
    void OnCategoryQuery(StoreCategoryQuery & query) { query.category = category; }
    void Checkout() { ++checkouts; }
    void OpenCategory(const StoreOpenCategory & open) {
        category = open.category;
        if (Child(START)) FrameDestroy(Child(START));
        if (!Child(CATALOG)) FrameCreate(Id(), 0, CATALOG, StoreCatalogProc);
        FrameInvalidateLayout(Id());
        FrameBroadcast(StoreCategoryOpened{category});
    }
    void OnCartRectQuery(StoreCartRectQuery & query) {
        const Rect2f rect = StoreNavBarGetCartRect(Child(BAR));
        const Coord2f corner = FrameMapPoint(Child(BAR), {rect.x0, rect.y0}, Child(CATALOG));
        query.rect = {corner.x, corner.y, corner.x + rect.x1 - rect.x0, corner.y + rect.y1 - rect.y0};
    }
};

class StorePagesTest : public testing::Test {
protected:
    ~StorePagesTest() override { StoreSetOfferRule(nullptr); }
    void OpenShop(u32 offers) {
        shop = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, UiCtlInstanceProc<CTestShop>, &offers);
        harness.WaitUntilStill();
    }
    StoreCart & Cart() { return CTestShop::s_shop->cart; }
    FrameId Child(u32 code) const { return FrameGetChild(shop, code); }
    void Click(FrameId frame, FrameId within) {
        const FrameGeometry geometry = FrameGetGeometry(frame);
        harness.Click(FrameMapPoint(frame, {geometry.size.x / 2, geometry.size.y / 2}, within));
    }
    void ClickChild(FrameId parent, u32 code) { Click(FrameGetChild(parent, code), FRAME_ROOT); }

    void AddEscapeHandler() {  // below the store's own: counts the presses that the store did not handle
        s_backKeyPresses = 0;
        const FrameId back = FrameCreate(shop, 0, CTestShop::BACK, [](const FrameMsg & msg) {
            s_backKeyPresses += msg.Is<FrameMsgKeyDown>();
        });
        FrameSetRect(back, {10, 70}, {80, 30});
        FrameSetDepth(back, 1);
        FrameRegisterKey(back, OS_KEY_ESCAPE, FRAME_KEY_PRIORITY);
    }

    static inline u32 s_backKeyPresses;
    UiHarness harness;
    FrameId shop = FRAME_NONE;
};

}  // namespace

TEST_F(StorePagesTest, BannerOpensProductThatCanBeAddedToCart) {
    constexpr u32 OFFER_STORAGE = 0x400, STORAGE = 87, BANNER = 0, ADD = 0, LIST = 3;
    OpenShop(OFFER_STORAGE);
    harness.TakeScreenshot("store-start");
    ClickChild(Child(CTestShop::START), BANNER);
    harness.Advance(1500);
    harness.WaitUntilStill();
    harness.TakeScreenshot("store-product");
    const FrameId page = CtlViewGetPage(FrameGetChild(Child(CTestShop::CATALOG), 1));
    ClickChild(page, ADD);
    EXPECT_EQ(Cart().GetCount(STORAGE), 1u);
    harness.Advance(120);
    harness.TakeScreenshot("store-flying");
    harness.Advance(2000);

    // Typing changes the count. 0 disables the checkout.
    const FrameId list = FrameGetChild(Child(CTestShop::BAR), LIST);
    const FrameId entry = CtlFrameListGetItem(FrameGetChild(list, 0), CTLFRAMELIST_FIRST).frame;
    ASSERT_TRUE(entry);
    FrameSetFocus(FrameGetChild(entry, 1));
    harness.Type(u"3");
    EXPECT_EQ(Cart().GetCount(STORAGE), 3u);
    harness.Advance(300);
    harness.TakeScreenshot("store-cart");
    FrameSetFocus(FRAME_NONE);
    FrameSetFocus(FrameGetChild(entry, 1));
    harness.Type(u"<0>");
    EXPECT_FALSE(Cart().CanCheckout());
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(list, 1)));
    harness.Type(u"9");
    EXPECT_EQ(Cart().GetCount(STORAGE), 9u);
    ClickChild(list, 1);
    EXPECT_EQ(CTestShop::s_shop->checkouts, 1u);

    // Escape first closes the list, then reaches the page below.
    AddEscapeHandler();
    harness.PressKey(OS_KEY_ESCAPE);
    harness.Advance(1500);
    EXPECT_FALSE(FrameIsShown(list));
    EXPECT_EQ(s_backKeyPresses, 0u);
    harness.PressKey(OS_KEY_ESCAPE);
    EXPECT_EQ(s_backKeyPresses, 1u);
    ClickChild(Child(CTestShop::BAR), 0);
    harness.Advance(1500);
    ClickChild(entry, 0);
    EXPECT_TRUE(Cart().Entries().empty());
    harness.Advance(1500);
    EXPECT_FALSE(FrameIsShown(list));
}

TEST_F(StorePagesTest, ListsOfferedProducts) {
    constexpr u32 OFFER_NAMES = 0x8;
    StoreSetOfferRule([](u32) { return true; });
    OpenShop(OFFER_NAMES);
    harness.TakeScreenshot("store-offered");
    FrameBroadcast(StoreOpenCategory{1});
    FrameBroadcast(StoreProductShown{50});
    harness.Advance(3000);
    harness.TakeScreenshot("store-catalog");
    const FrameId pane = FrameGetChild(Child(CTestShop::CATALOG),
                                       FrameIsShown(FrameGetChild(Child(CTestShop::CATALOG), 1)) ? 1 : 2);
    const FrameId page = CtlViewGetPage(pane);
    ClickChild(page, 8);
    harness.Advance(1000);
    harness.TakeScreenshot("store-skills");
    EXPECT_TRUE(FrameIsShown(FrameGetChild(page, 9)));
    ClickChild(page, 8);
    EXPECT_FALSE(FrameIsShown(FrameGetChild(page, 9)));
    AddEscapeHandler();
    ClickChild(page, 8);
    harness.PressKey(OS_KEY_ESCAPE);
    EXPECT_FALSE(FrameIsShown(FrameGetChild(page, 9)));
    EXPECT_EQ(s_backKeyPresses, 0u);
    ClickChild(page, 8);
    FrameEnable(Child(CTestShop::CATALOG), false);  // the page fades out
    EXPECT_FALSE(FrameIsShown(FrameGetChild(page, 9)));
}

TEST_F(StorePagesTest, PromotionPageFitsItsTexts) {
    OpenShop(0);
    const FrameId leave = FrameGetChild(Child(CTestShop::BAR), 2);
    const f32 width = FrameGetGeometry(leave).size.x;
    CtlTextSetText(FrameGetChild(leave, 0), u"A text that arrives later and needs more space");
    harness.Advance(100);
    EXPECT_GT(FrameGetGeometry(leave).size.x, width);
    FrameDestroy(Child(CTestShop::START));
    FrameCreate(shop, 0, CTestShop::PROMO, StorePromoProc);
    FrameInvalidateLayout(shop);
    harness.WaitUntilStill();
    const FrameId totals = FrameCreate(shop, FRAME_STYLE_POPUP, CTestShop::TOTALS, StoreTotalsProc);
    FrameSubclass(totals, StorePanelProc, STORE_PANEL_RAISED);
    StoreTotalsSet(totals, {2, 59.97f, 0, 20, 7.6f, 47.57f});
    FrameSetRect(totals, {600, 400}, {300, 160});
    harness.WaitUntilStill();
    harness.TakeScreenshot("store-promo");
}
