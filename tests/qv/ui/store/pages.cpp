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
#include "testlib/logcapture.h"
#include "testlib/uiharness.h"

namespace {

constexpr StoreAccount ACCOUNT = {[] { return u64{1}; }, [] { return u64{0}; }, [](u32) { return 0u; }};

class CTestStore final : public UiCtlInstance {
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
    static inline CTestStore * s_store;
    StoreCart cart{ACCOUNT};
    u32 category = STORE_CATEGORIES;
    u32 checkouts = 0;

private:
    void OnCreate(FrameParam offers) override {
        s_store = this;
        GcShopCatalog catalog = {.currency = 1};
        for (u32 product = 0; product < STORE_ENTRIES && catalog.itemCount < SHOP_ITEMS; ++product) {
            const u32 code = StoreProductCode(product);
            bool isListed = false;
            for (u32 i = 0; i < catalog.itemCount; ++i) isListed = isListed || catalog.items[i].code == code;
            if (isListed) continue;
            const f32 price = product < 19 ? 39.99f : 7.49f;
            catalog.items[catalog.itemCount++] = {code, {price, price, price, price}, {}, {}};
        }
        cart.LoadPrices(catalog);
        if (!VERIFY(offers.Is<u32>())) return;
        cart.SetOffers(*offers.As<u32>());
        Listen<StoreCartQuery>(&CTestStore::OnCartQuery);
        Listen<StoreCategoryQuery>(&CTestStore::OnCategoryQuery);
        Listen<StoreOpenCategory>(&CTestStore::OpenCategory);
        HandleChild(CATALOG, &CTestStore::OnCartRectQuery);
        HandleChild<StoreCheckout>(BAR, &CTestStore::Checkout);
        FrameSetDepth(FrameCreate(Id(), 0, BAR, StoreNavBarProc), 4);
        FrameSetDepth(FrameCreate(Id(), 0, TABS, StoreCategoriesProc), 2);
        FrameCreate(Id(), 0, START, StoreStartPageProc);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            FrameContentAddColor(Id(), draw.clientRect, 0xFF1A2B45, FRAME_LAYER_BACKGROUND);
    }
    void OnSize(const FrameMsgSize & size) override {
        const Coord2f pageSize = {size.size.x, size.size.y - 60};
        FrameSetRect(Child(BAR), {0, size.size.y - 36}, {size.size.x, 32});
        FrameSetRect(Child(TABS), {0, 0}, {size.size.x, 60});
        for (const u32 child : {START, CATALOG, PROMO})
            if (Child(child)) FrameSetRect(Child(child), {0, 0}, pageSize);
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
    void OpenStore(u32 offers) {
        store = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 1, UiCtlInstanceProc<CTestStore>, &offers);
        harness.WaitUntilStill();
    }
    StoreCart & Cart() { return CTestStore::s_store->cart; }
    FrameId Child(u32 code) const { return FrameGetChild(store, code); }
    void Click(FrameId frame, FrameId within) {
        const FrameGeometry geometry = FrameGetGeometry(frame);
        harness.Click(FrameMapPoint(frame, {geometry.size.x / 2, geometry.size.y / 2}, within));
    }
    void ClickChild(FrameId parent, u32 code) { Click(FrameGetChild(parent, code), FRAME_ROOT); }

    void AddEscapeHandler() {  // below the store's own: counts the presses that the store did not handle
        s_backKeyPresses = 0;
        const FrameId backButton = FrameCreate(store, 0, CTestStore::BACK, [](const FrameMsg & msg) {
            s_backKeyPresses += msg.Is<FrameMsgKeyDown>();
        });
        FrameSetRect(backButton, {10, 70}, {80, 30});
        FrameSetDepth(backButton, 1);
        FrameRegisterKey(backButton, OS_KEY_ESCAPE, FRAME_KEY_PRIORITY);
    }

    static inline u32 s_backKeyPresses;
    UiHarness harness;
    FrameId store = FRAME_NONE;
};

}  // namespace

TEST_F(StorePagesTest, BannerOpensProductThatCanBeAddedToCart) {
    constexpr u32 OFFER_STORAGE = 0x400;
    constexpr u32 BANNER = 0, PANE = 1, ADD_TO_CART = 0, CART = 0, CART_LIST = 3;  // child codes
    constexpr u32 REMOVE = 0, COUNT = 1, VIEW = 0, CHECKOUT = 1;  // of the cart list and its entries
    OpenStore(OFFER_STORAGE);
    harness.TakeScreenshot("store-start");
    ClickChild(Child(CTestStore::START), BANNER);
    harness.Advance(1500);
    harness.WaitUntilStill();
    harness.TakeScreenshot("store-product");
    const FrameId page = CtlViewGetPage(FrameGetChild(Child(CTestStore::CATALOG), PANE));
    ClickChild(page, ADD_TO_CART);
    EXPECT_EQ(Cart().GetCount(PRODUCT_STORAGE_PANE), 1u);
    harness.Advance(120);
    harness.TakeScreenshot("store-flying");
    harness.Advance(2000);

    // Typing changes the count. 0 disables the checkout.
    const FrameId list = FrameGetChild(Child(CTestStore::BAR), CART_LIST);
    const FrameId entry = CtlFrameListGetItem(FrameGetChild(list, VIEW), CTLFRAMELIST_FIRST).frame;
    ASSERT_TRUE(entry);
    FrameSetFocus(FrameGetChild(entry, COUNT));
    harness.Type(u"3");
    EXPECT_EQ(Cart().GetCount(PRODUCT_STORAGE_PANE), 3u);
    harness.Advance(300);
    harness.TakeScreenshot("store-cart");
    FrameSetFocus(FRAME_NONE);
    FrameSetFocus(FrameGetChild(entry, COUNT));
    harness.Type(u"<0>");
    EXPECT_FALSE(Cart().CanCheckout());
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(list, CHECKOUT)));
    harness.Type(u"9");
    EXPECT_EQ(Cart().GetCount(PRODUCT_STORAGE_PANE), 9u);
    ClickChild(list, CHECKOUT);
    EXPECT_EQ(CTestStore::s_store->checkouts, 1u);

    // Escape first closes the list, then reaches the page below.
    AddEscapeHandler();
    harness.PressKey(OS_KEY_ESCAPE);
    harness.Advance(1500);
    EXPECT_FALSE(FrameIsShown(list));
    EXPECT_EQ(s_backKeyPresses, 0u);
    harness.PressKey(OS_KEY_ESCAPE);
    EXPECT_EQ(s_backKeyPresses, 1u);
    ClickChild(Child(CTestStore::BAR), CART);
    harness.Advance(1500);
    ClickChild(entry, REMOVE);
    EXPECT_TRUE(Cart().Entries().empty());
    harness.Advance(1500);
    EXPECT_FALSE(FrameIsShown(list));
}

TEST_F(StorePagesTest, ProductPageOpensBeforeImageIsDownloaded) {
    constexpr u32 OFFER_STORAGE = 0x400, BANNER = 0;
    ASSERT_TRUE(FileDelete(nullptr, ConstStoreGet(PRODUCT_STORAGE_PANE).files[0]));
    OpenStore(OFFER_STORAGE);
    LogCapture log;
    ClickChild(Child(CTestStore::START), BANNER);
    harness.Advance(1500);
    harness.TakeScreenshot("store-product-loading");
    EXPECT_EQ(log.Take().find("image file"), std::string::npos);
}

TEST_F(StorePagesTest, ListsOfferedProducts) {
    constexpr u32 PANE = 1, PANE_2 = 2, SHOW_SKILLS = 8, SKILLS = 9;  // child codes
    StoreSetOfferRule([](u32) { return true; });
    OpenStore(STORE_OFFER_RESPEC);
    harness.TakeScreenshot("store-offered");
    FrameBroadcast(StoreOpenCategory{STORE_CATEGORY_EXTRAS});
    FrameBroadcast(StoreProductSelected{PRODUCT_FIRST_SKILLS});
    harness.Advance(3000);
    harness.TakeScreenshot("store-catalog");
    const FrameId pane =
        FrameGetChild(Child(CTestStore::CATALOG),
                      FrameIsShown(FrameGetChild(Child(CTestStore::CATALOG), PANE)) ? PANE : PANE_2);
    const FrameId page = CtlViewGetPage(pane);
    ClickChild(page, SHOW_SKILLS);
    harness.Advance(1000);
    harness.TakeScreenshot("store-skills");
    EXPECT_TRUE(FrameIsShown(FrameGetChild(page, SKILLS)));
    ClickChild(page, SHOW_SKILLS);
    EXPECT_FALSE(FrameIsShown(FrameGetChild(page, SKILLS)));
    AddEscapeHandler();
    ClickChild(page, SHOW_SKILLS);
    harness.PressKey(OS_KEY_ESCAPE);
    EXPECT_FALSE(FrameIsShown(FrameGetChild(page, SKILLS)));
    EXPECT_EQ(s_backKeyPresses, 0u);
    ClickChild(page, SHOW_SKILLS);
    FrameEnable(Child(CTestStore::CATALOG), false);  // the page fades out
    EXPECT_FALSE(FrameIsShown(FrameGetChild(page, SKILLS)));
}

TEST_F(StorePagesTest, PromotionPageFitsItsTexts) {
    OpenStore(0);
    constexpr u32 CLOSE = 2;  // child code
    const FrameId closeButton = FrameGetChild(Child(CTestStore::BAR), CLOSE);
    const f32 oldWidth = FrameGetGeometry(closeButton).size.x;
    CtlTextSetText(FrameGetChild(closeButton, 0), u"A text that arrives later and needs more space");
    harness.Advance(100);
    EXPECT_GT(FrameGetGeometry(closeButton).size.x, oldWidth);
    FrameDestroy(Child(CTestStore::START));
    FrameCreate(store, 0, CTestStore::PROMO, StorePromoProc);
    FrameInvalidateLayout(store);
    harness.WaitUntilStill();
    const FrameId totals = FrameCreate(store, FRAME_STYLE_POPUP, CTestStore::TOTALS, StoreTotalsProc);
    FrameSubclass(totals, StorePanelProc, STORE_PANEL_RAISED);
    StoreTotalsSet(totals, {2, 59.97f, 0, 20, 7.6f, 47.57f});
    FrameSetRect(totals, {600, 400}, {300, 160});
    harness.WaitUntilStill();
    harness.TakeScreenshot("store-promo");
}
