// Buying in the shop, as a player does: the real client, its window over the select screen, and the sandbox's shop.
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/list/ctldroplist.h"
#include "engine/frame/frameint.h"
#include "engine/frame/input/frinput.h"
#include "qv/net/cli/gcshop.h"
#include "qv/ui/store/storecart.h"
#include "qv/ui/uiapi.h"
#include "sandbox/shop/door.h"
#include "testlib/player/player.h"

static constexpr u32 ENTER = 0x14, TAB = 0x16, SUMMER = 0x400;
static constexpr char GOOD_CARD[] = "1234567890123456";
static constexpr const char *PLAYER = "player@sandbox.invalid", *FRIEND = "friend@sandbox.invalid";

static void LogIn(Player & player, const char * account) {
    player.Type("EditAccount", account);
    player.Type("EditPassword", "sandbox");
    player.PressKey(ENTER);
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
}

static void OpenShop(Player & player, bool opensPromo = false) {
    ShopOpen({.offers = SUMMER, .opensPromo = opensPromo});
    player.WaitForFrame(opensPromo ? "Promo" : "StartPage");
    player.Wait(1000);
}

static void Add(u32 product, u32 count = 1) {
    StoreGetCart()->Add(product);
    if (count > 1) StoreGetCart()->SetCount(product, count);
}

static void FillAddress(Player & player, const std::string & page) {
    const bool isCard = page == "Address";
    player.Type(page + "/EditStreet", "Mill Lane 3");
    player.Type(page + (isCard ? "/EditPostal" : "/EditCity"), isCard ? "12345" : "Westbridge");
    player.Type(page + (isCard ? "/EditCity" : "/EditPostal"), isCard ? "Westbridge" : "12345");
    player.PressKey(TAB);
    player.PressKey('G');  // Germany: players' countries come first
}

static void FillCard(Player & player, const std::string & number) {
    player.Type("CardName", "Mira Holt");
    player.Type("CardNumber", number);
    player.Type("CardCode", "987");
}

static std::string TypedIn(Player & player, const std::string & field) {
    char16_t text[64];
    CtlEditGetText(player.Find(field), text, ArrayLength(text));
    return ToUtf8(text);
}

static u32 Purchases(Player & player, const char * account) {
    u32 purchases = 0;
    player.Servers().Run([&] { purchases = player.Servers().Accounts().Find(account)->purchases; });
    return purchases;
}

TEST(Checkout, EntersByThePageThatAdvertises) {
    Player player({.offersAllLanguages = true});
    LogIn(player, PLAYER);
    OpenShop(player, true);
    player.TakeScreenshot("store_promo_window");
    player.Click("What each chapter includes");
    player.Wait(500);
    EXPECT_TRUE(player.Find("Promo")) << "only its sign leads on";
    player.Click("Enter the store");
    player.WaitForFrame("StartPage");
    player.Wait(500);
    EXPECT_FALSE(player.Find("Promo"));

    // What the player has chosen, and all that he reads, follows his language.
    constexpr u32 VELMARK = 0;
    const u32 before = StoreFindVariant(VELMARK);
    Add(before);
    EXPECT_TRUE(UiLanguageTrySet(TEXT_GERMAN, UI_LANGUAGE_TEXT));
    player.WaitUntil([&] { return player.CanSee("Der Laden von Thalvenar"); });
    EXPECT_NE(StoreFindVariant(VELMARK), before);
    EXPECT_TRUE(StoreGetCart()->Has(StoreFindVariant(VELMARK)));
}

TEST(Checkout, BuysByCard) {
    constexpr u32 ROOM = 19, FEATURE_ROOM = 1;
    Player player;
    LogIn(player, PLAYER);
    const u32 before = GcGetAccountFeatureCount(FEATURE_ROOM);
    OpenShop(player);
    player.TakeScreenshot("store_start_window");
    Add(ROOM, 2);
    player.Wait(1000);
    player.Click("Check out");
    player.WaitForFrame("CardNumber");
    player.WaitUntil([&] { return FrameIsEnabled(player.Find("CardType")); });
    EXPECT_FALSE(FrameIsEnabled(player.Find("CheckoutNext")));
    player.ChooseInList("CardType", "Tally Debit");
    player.TakeScreenshot("store_checkout_debit");
    EXPECT_LE(FrameFind(player.Find("Checkout/Cart"))->outer.y1, FrameFind(player.Find("NoStart"))->outer.y0)
        << "the cart makes room for what this card needs";
    player.ChooseInList("CardType", "Lantern Card");
    FillAddress(player, "Address");
    FillCard(player, "4444333322221111");
    EXPECT_TRUE(FrameIsEnabled(player.Find("CheckoutNext")));
    player.TakeScreenshot("store_checkout");
    player.Click("CheckoutNext");
    player.WaitUntil([&] { return player.CanSee("This card was declined"); });
    player.TakeScreenshot("store_card_refused");
    player.Click("OK");
    EXPECT_EQ(TypedIn(player, "CardName"), "Mira Holt") << "nobody likes to type it again";
    EXPECT_EQ(Purchases(player, PLAYER), 0u);

    FrameTimersUpdate(500);  // seconds
    player.Type("CardNumber", GOOD_CARD);
    FrameTimersUpdate(500);
    player.Wait(300);
    EXPECT_FALSE(player.CanSee("Nothing was bought")) << "it is not ten minutes since he typed";
    player.Click("CheckoutNext");
    player.WaitUntil([&] { return player.CanSee("Your order number is 30000000"); });
    player.Wait(500);
    player.TakeScreenshot("store_done");
    EXPECT_EQ(Purchases(player, PLAYER), 1u);
    EXPECT_EQ(GcGetAccountFeatureCount(FEATURE_ROOM), before + 2);

    player.Click("Keep shopping");
    player.WaitForFrame("StartPage");
    Add(ROOM);
    player.Wait(1000);
    player.Click("Check out");
    player.WaitForFrame("CardNumber");
    player.WaitUntil([&] { return CtlDropListGetCount(player.Find("CardType")) != 0; });
    EXPECT_EQ(TypedIn(player, "CardName"), "Mira Holt");
    EXPECT_EQ(TypedIn(player, "CardNumber"), "");
    FrameTimersUpdate(700);  // seconds
    player.WaitUntil([&] { return player.CanSee("Nothing was bought"); });
    EXPECT_EQ(TypedIn(player, "CardName"), "") << "nobody is there";
}

TEST(Checkout, GoesWithWhoLogsOut) {
    Player player;
    LogIn(player, PLAYER);
    OpenShop(player);
    player.PressKey(0x2B);  // F12: the way out
    player.Click("Yes");
    player.WaitUntil([] { return UiGetState() == UI_STATE_LOGIN; });
    player.Wait(1000);
    EXPECT_FALSE(player.Find("StartPage"));
}

TEST(Checkout, MakesAnAccountFirst) {
    Player player;
    LogIn(player, FRIEND);
    OpenShop(player);
    Add(61);
    player.Wait(1000);
    player.Click("Check out");
    player.WaitForFrame("LinkExisting");
    player.Wait(500);
    player.TakeScreenshot("store_link");
    player.Click("HasOne");
    player.Type("LinkExisting/EditLogin", "mira7");
    player.Type("LinkExisting/EditPassword", "not this");
    player.Click("LoginNext");
    player.Click("OK");  // it was refused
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
    EXPECT_EQ(TypedIn(player, "CreateNew/EditPhone"), "(030) 123 45 67");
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
    EXPECT_TRUE(StoreGetCart()->Has(61)) << "the cart is kept";
    player.Click("BtnPrev");
    player.WaitForFrame("StartPage");
}

TEST(Checkout, PaysByPhone) {
    Player player;
    LogIn(player, PLAYER);
    StoreSetOfferRule([](u32) { return true; });
    OpenShop(player);
    StoreGetCart()->SelectPhoneProduct(61);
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
    EXPECT_EQ(Purchases(player, PLAYER), 1u);
    StoreSetOfferRule(nullptr);
}

// Whatever the server does, there is a way out, and one click buys once at most.
TEST(Checkout, SurvivesABadServer) {
    Player player;
    LogIn(player, PLAYER);
    player.Servers().Run([&] {
        player.Servers().Fail(
            {.message = ShopOpenRequest::ID, .kind = PeerFault::REFUSE, .value = NET_WRONG_PASSWORD});
    });
    ShopOpen({.offers = SUMMER});
    player.Click("OK");  // nothing is there to go on with
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });

    OpenShop(player);
    Add(61);
    player.Wait(1000);
    player.Click("Check out");
    player.WaitForFrame("CardNumber");
    player.WaitUntil([&] { return FrameIsEnabled(player.Find("CardType")); });
    FillAddress(player, "Address");
    FillCard(player, GOOD_CARD);
    player.Servers().Run(
        [&] { player.Servers().Fail({.message = ShopPurchaseRequest::ID, .kind = PeerFault::CUT_AFTER}); });
    player.Click("CheckoutNext");
    player.WaitUntil([&] { return player.CanSee("before you buy again"); });
    player.Click("OK");
    StoreGetCart()->SetCount(61, 2);  // its total comes by a new connection
    EXPECT_FALSE(FrameIsEnabled(player.Find("CheckoutNext")));
    player.WaitUntil([&] { return FrameIsEnabled(player.Find("CheckoutNext")); });
    EXPECT_EQ(Purchases(player, PLAYER), 1u) << "it was bought; nobody asks for it again";
    player.Click("BtnPrev");
    player.WaitForFrame("StartPage");
}
