// Purchases with the real client and the sandbox's server, with the store opened on the character selection screen.
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/list/ctldroplist.h"
#include "engine/frame/frameint.h"
#include "engine/frame/input/frinput.h"
#include "qv/net/cli/gcshop.h"
#include "qv/ui/store/storecart.h"
#include "qv/ui/uiapi.h"
#include "sandbox/store/storeentrance.h"
#include "testlib/player/player.h"

static constexpr u32 OFFERS = 0x400;
static constexpr char VALID_CARD[] = "1234567890123456";
static constexpr const char *PLAYER = "player@sandbox.invalid", *FRIEND = "friend@sandbox.invalid";

static void LogIn(Player & player, const char * account) {
    player.Type("EditAccount", account);
    player.Type("EditPassword", "sandbox");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
}

static void OpenStore(Player & player, bool opensPromo = false) {
    OpenStore({.offers = OFFERS, .opensPromo = opensPromo});
    player.WaitForFrame(opensPromo ? "Promo" : "StartPage");
    player.Wait(1000);
}

static void AddToCart(u32 product, u32 count = 1) {
    StoreGetCart()->Add(product);
    if (count > 1) StoreGetCart()->SetCount(product, count);
}

static void FillAddress(Player & player, const std::string & page) {
    const bool isCardForm = page == "Address";
    player.Type(page + "/EditStreet", "Mill Lane 3");
    player.Type(page + (isCardForm ? "/EditPostal" : "/EditCity"), isCardForm ? "12345" : "Westbridge");
    player.Type(page + (isCardForm ? "/EditCity" : "/EditPostal"), isCardForm ? "Westbridge" : "12345");
    player.PressKey(OS_KEY_TAB);
    player.PressKey('G');  // Germany: players' countries come first
}

static void FillCard(Player & player, const std::string & number) {
    player.Type("CardName", "Mira Holt");
    player.Type("CardNumber", number);
    player.Type("CardCode", "987");
}

static std::string GetFieldText(Player & player, const std::string & field) {
    char16_t text[64];
    CtlEditGetText(player.Find(field), text, ArrayLength(text));
    return ToUtf8(text);
}

static u32 CountPurchases(Player & player, const char * account) {
    u32 purchases = 0;
    player.Servers().Run([&] { purchases = player.Servers().Accounts().Find(account)->purchases; });
    return purchases;
}

TEST(Checkout, PromotionPageOpensStartPage) {
    Player player({.offersAllLanguages = true});
    LogIn(player, PLAYER);
    OpenStore(player, true);
    player.TakeScreenshot("store_promo_window");
    player.Click("Each chapter includes:");
    player.Wait(500);
    EXPECT_TRUE(player.Find("Promo")) << "only the enter button closes the page";
    player.Click("Enter the store");
    player.WaitForFrame("StartPage");
    player.Wait(500);
    EXPECT_FALSE(player.Find("Promo"));

    // A change of language replaces the products in the cart by their regional variants.
    const u32 oldVariant = StoreFindRegionalVariant(PRODUCT_FIRST_CHAPTER);
    AddToCart(oldVariant);
    EXPECT_TRUE(UiLanguageTrySet(TEXT_GERMAN, UI_LANGUAGE_TEXT));
    player.WaitUntil([&] { return player.CanSee("Der Laden von Thalvenar"); });
    EXPECT_NE(StoreFindRegionalVariant(PRODUCT_FIRST_CHAPTER), oldVariant);
    EXPECT_TRUE(StoreGetCart()->Has(StoreFindRegionalVariant(PRODUCT_FIRST_CHAPTER)));
}

TEST(Checkout, PaymentByCardSucceedsAfterDeclinedCard) {
    constexpr u32 FEATURE_CHARACTER_SLOTS = 1;
    Player player;
    LogIn(player, PLAYER);
    const u32 oldSlotCount = GcGetAccountFeatureCount(FEATURE_CHARACTER_SLOTS);
    OpenStore(player);
    player.TakeScreenshot("store_start_window");
    AddToCart(PRODUCT_CHARACTER_SLOT, 2);
    player.Wait(1000);
    player.Click("Check out");
    player.WaitForFrame("CardNumber");
    player.WaitUntil([&] { return FrameIsEnabled(player.Find("CardType")); });
    EXPECT_FALSE(FrameIsEnabled(player.Find("CheckoutNext")));
    player.ChooseInList("CardType", "Tally Debit");
    player.TakeScreenshot("store_checkout_debit");
    EXPECT_LE(FrameFind(player.Find("Checkout/Cart"))->outer.y1, FrameFind(player.Find("NoStart"))->outer.y0)
        << "the cart must not cover the additional fields of this card type";
    player.ChooseInList("CardType", "Lantern Card");
    FillAddress(player, "Address");
    FillCard(player, "4444333322221111");
    EXPECT_TRUE(FrameIsEnabled(player.Find("CheckoutNext")));
    player.TakeScreenshot("store_checkout");
    player.Click("CheckoutNext");
    player.WaitUntil([&] { return player.CanSee("This card was declined"); });
    player.TakeScreenshot("store_card_refused");
    player.Click("OK");
    EXPECT_EQ(GetFieldText(player, "CardName"), "Mira Holt") << "the form is kept after an error";
    EXPECT_EQ(CountPurchases(player, PLAYER), 0u);

    FrameTimersUpdate(500);  // seconds
    player.Type("CardNumber", VALID_CARD);
    FrameTimersUpdate(500);
    player.Wait(300);
    EXPECT_FALSE(player.CanSee("This purchase was cancelled"))
        << "typing restarts the idle timer of ten minutes";
    player.Click("CheckoutNext");
    player.WaitUntil([&] { return player.CanSee("Your order number is 30000000"); });
    player.Wait(500);
    player.TakeScreenshot("store_done");
    EXPECT_EQ(CountPurchases(player, PLAYER), 1u);
    EXPECT_EQ(GcGetAccountFeatureCount(FEATURE_CHARACTER_SLOTS), oldSlotCount + 2);

    player.Click("Keep shopping");
    player.WaitForFrame("StartPage");
    AddToCart(PRODUCT_CHARACTER_SLOT);
    player.Wait(1000);
    player.Click("Check out");
    player.WaitForFrame("CardNumber");
    player.WaitUntil([&] { return CtlDropListGetCount(player.Find("CardType")) != 0; });
    EXPECT_EQ(GetFieldText(player, "CardName"), "Mira Holt");
    EXPECT_EQ(GetFieldText(player, "CardNumber"), "");
    FrameTimersUpdate(700);  // seconds
    player.WaitUntil([&] { return player.CanSee("This purchase was cancelled"); });
    EXPECT_EQ(GetFieldText(player, "CardName"), "") << "cleared when the player is idle";
}

TEST(Checkout, LogoutClosesShop) {
    Player player;
    LogIn(player, PLAYER);
    OpenStore(player);
    player.PressKey(0x2B);  // F12: log out
    player.Click("Yes");
    player.WaitUntil([] { return UiGetState() == UI_STATE_LOGIN; });
    player.Wait(1000);
    EXPECT_FALSE(player.Find("StartPage"));
}

TEST(Checkout, ClosesAfterErrorWhileLinkingAccount) {
    Player player;
    LogIn(player, FRIEND);
    OpenStore(player);
    AddToCart(PRODUCT_MERCENARY);
    player.Wait(1000);
    player.Click("Check out");
    player.WaitForFrame("LinkExisting");
    player.Wait(500);
    player.Click("HasOne");
    player.Type("LinkExisting/EditLogin", "mira7");
    player.Type("LinkExisting/EditPassword", "lantern77");
    player.Servers().Run([&] {
        player.Servers().Fail(
            {.messageId = ShopLinkAccountRequest::ID, .kind = PeerFault::REFUSE, .value = NET_SUSPENDED});
    });
    player.Click("LoginNext");
    player.Click("OK");
    player.WaitUntil([&] { return !player.Find("LinkExisting"); });
}

TEST(Checkout, CreatesPaymentAccountFirst) {
    Player player;
    LogIn(player, FRIEND);
    OpenStore(player);
    AddToCart(PRODUCT_MERCENARY);
    player.Wait(1000);
    player.Click("Check out");
    player.WaitForFrame("LinkExisting");
    player.Wait(500);
    player.TakeScreenshot("store_link");
    player.Click("HasOne");
    player.Type("LinkExisting/EditLogin", "mira7");
    player.Type("LinkExisting/EditPassword", "not this");
    player.Click("LoginNext");
    player.Click("OK");  // login refused
    player.Click("Create a new account");
    player.Click("BtnNext");
    player.WaitForFrame("EditFirstName");
    player.Type("EditFirstName", "Mira");
    player.Type("EditLastName", "Holt");
    player.ChooseInList("BirthDay", "5");
    player.ChooseInList("BirthYear", "1905");
    FillAddress(player, "CreateNew");
    player.Type("CreateNew/EditPhone", "ab(030) 123 45 67");
    player.Type("EditMail", "mira@sandbox.invalid");
    EXPECT_FALSE(FrameIsEnabled(player.Find("BtnNext"))) << "the month is missing";
    player.ChooseInList("BirthMonth", "March");
    EXPECT_EQ(GetFieldText(player, "CreateNew/EditPhone"), "(030) 123 45 67");
    player.TakeScreenshot("store_new_person");
    player.Click("BtnNext");
    player.WaitForFrame("CreateLogin");
    player.Type("CreateLogin/EditLogin", "mira7");
    player.Type("CreateLogin/EditPassword", "lantern77");
    player.Type("CreateLogin/EditPassword2", "lantern78");
    player.Type("EditQuestion", "Which street did I grow up in?");
    player.Type("CreateLogin/EditAnswer", "Mill Lane");
    EXPECT_FALSE(FrameIsEnabled(player.Find("NewNext"))) << "the passwords differ";
    player.Type("CreateLogin/EditPassword2", "Lantern77");
    player.TakeScreenshot("store_new_login");
    player.Click("NewNext");
    player.WaitForFrame("CardNumber");
    EXPECT_TRUE(StoreGetCart()->Has(PRODUCT_MERCENARY)) << "the cart is kept";
    player.Click("BtnPrev");
    player.WaitForFrame("StartPage");
}

TEST(Checkout, PaymentByPhoneSucceeds) {
    Player player;
    LogIn(player, PLAYER);
    StoreSetOfferRule([](u32) { return true; });
    OpenStore(player);
    StoreGetCart()->SelectPhoneProduct(PRODUCT_MERCENARY);
    player.WaitForFrame("Country0");
    player.Wait(1000);
    player.TakeScreenshot("store_phone_countries");
    player.Click("Country0");
    player.WaitUntil([&] { return player.CanSee("LANTERN"); });
    player.Wait(2000);
    player.Type("Entry0/Phone", "0301234567");
    player.TakeScreenshot("store_phone");
    player.Click("Entry0/BtnPay");
    player.WaitUntil([&] { return player.CanSee("Your order number is"); });
    EXPECT_EQ(CountPurchases(player, PLAYER), 1u);
    StoreSetOfferRule(nullptr);
}

// After any server error, the player can continue or leave, and one click never buys twice.
TEST(Checkout, ServerErrorsNeverCauseDoublePurchase) {
    Player player;
    LogIn(player, PLAYER);
    player.Servers().Run([&] {
        player.Servers().Fail(
            {.messageId = ShopOpenRequest::ID, .kind = PeerFault::REFUSE, .value = NET_WRONG_PASSWORD});
    });
    OpenStore({.offers = OFFERS});
    player.Click("OK");  // closes the store, because there is no catalogue
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });

    OpenStore(player);
    AddToCart(PRODUCT_MERCENARY);
    player.Wait(1000);
    player.Click("Check out");
    player.WaitForFrame("CardNumber");
    player.WaitUntil([&] { return FrameIsEnabled(player.Find("CardType")); });
    FillAddress(player, "Address");
    FillCard(player, VALID_CARD);
    player.Servers().Run([&] {
        player.Servers().Fail({.messageId = ShopPurchaseRequest::ID, .kind = PeerFault::DISCONNECT_AFTER});
    });
    player.Click("CheckoutNext");
    player.WaitUntil([&] { return player.CanSee("before you buy again"); });
    player.Click("OK");
    StoreGetCart()->SetCount(PRODUCT_MERCENARY, 2);  // opens a new connection to get the total
    EXPECT_FALSE(FrameIsEnabled(player.Find("CheckoutNext")));
    player.WaitUntil([&] { return FrameIsEnabled(player.Find("CheckoutNext")); });
    EXPECT_EQ(CountPurchases(player, PLAYER), 1u) << "the first request was processed, and is not repeated";
    player.Click("BtnPrev");
    player.WaitForFrame("StartPage");
}
