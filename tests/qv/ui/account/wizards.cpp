// The wizards for creating and changing an account, operated by mouse and keyboard.
#include "qv/pref/prapi.h"
#include "qv/ui/account/account.h"
#include "screenharness.h"

static void FillAddress(Player & player) {
    player.Type("NameFirstEdit", "Mira");
    player.Type("NameLastEdit", "Holt");
    player.Type("Address2Edit", "Mill Lane 3");  // one address line is enough
    player.Type("CityEdit", "Westbridge");
    player.Type("PostalEdit", "12345");
    player.PressKey(OS_KEY_TAB);
    player.PressKey('G');  // selects Germany: the countries with most players come first
}

static void FillAccount(Player & player, const std::string & name) {
    for (const char * field : {"EmailEdit", "EmailVerifyEdit"}) player.Type(field, name + "@sandbox.invalid");
    for (const char * field : {"PasswordEdit", "PasswordVerifyEdit"}) player.Type(field, "lantern7");
}

TEST(CreateAccount, NewAccountCanLogIn) {
    Player player;
    ScreenHarness harness(ActFrCreateProc);
    player.Wait(300);
    player.TakeScreenshot("account_address");
    EXPECT_FALSE(FrameIsEnabled(player.Find("BtnNext")));
    FillAddress(player);
    player.Type("CityEdit", "Eastbridge");  // this field has the focus when its page is hidden
    player.Click("Next");
    EXPECT_FALSE(FrameIsEnabled(player.Find("BtnCreate"))) << "the new page is still empty";
    FillAccount(player, "player");  // already exists
    player.Type("PasswordVerifyEdit", "lantern");
    EXPECT_FALSE(FrameIsEnabled(player.Find("BtnCreate"))) << "the passwords differ";
    player.TakeScreenshot("account_email");
    player.Type("PasswordVerifyEdit", "lantern7");
    player.Click("BtnCreate");
    player.WaitUntil([&] { return player.CanSee("already an account"); });
    player.Click("OK");
    player.Click("Back");
    EXPECT_TRUE(player.CanSee("Your address"));
    player.Click("Next");
    FillAccount(player, "newcomer");
    player.Click("BtnCreate");
    player.WaitUntil([&] { return player.CanSee("Your account is ready"); });
    player.Click("OK");
    player.WaitUntil([&] { return !FrameIsValid(harness.screen); });
    EXPECT_TRUE(harness.HasReceived<AccountScreenDone>());

    harness.Show(ActFrLoginProc);
    player.Type("EditAccount", "newcomer@sandbox.invalid");
    player.Type("EditPassword", "lantern7");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([&] { return player.Find("I accept") || harness.HasReceived<LoggedIn>(); });
}

TEST(EditAccount, OpensWebPageStoreAndReset) {
    Player player;
    ScreenHarness harness(ActFrLoginProc);
    player.Type("EditAccount", "player@sandbox.invalid");
    player.Type("EditPassword", "sandbox");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([&] { return harness.HasReceived<LoggedIn>(); });

    harness.Show(ActFrEditProc);
    player.Wait(300);
    EXPECT_FALSE(FrameIsEnabled(player.Find("BtnNext")));
    EXPECT_TRUE(player.CanSee("one of our partners"));
    player.Click("Password");
    player.TakeScreenshot("account_edit");
    player.Click("Next");
    EXPECT_TRUE(player.CanSee("This page does not exist yet."));
    player.Click("OK");
    EXPECT_TRUE(player.CanSee("Select what to change."));
    player.Click("Cancel");
    player.WaitUntil([&] { return !FrameIsValid(harness.screen); });
    EXPECT_TRUE(harness.HasReceived<AccountScreenDone>());

    harness.Show(ActFrEditProc, nullptr, ACT_EDIT_STYLE_CONTENT);
    player.Wait(300);
    player.TakeScreenshot("account_content");
    player.Click("Browse the store");
    EXPECT_TRUE(harness.HasReceived<StoreOpenRequested>());

    harness.Show(ActFrEditProc, nullptr, ACT_EDIT_STYLE_PASSWORD);
    player.Wait(300);
    player.TakeScreenshot("account_reset");
    player.Click("Send");
    player.WaitUntil([&] { return player.CanSee("We have sent an e-mail"); });
    player.Click("OK");
    player.WaitUntil([&] { return !FrameIsValid(harness.screen); });  // closes after the mail was sent
}

TEST(SkillOffer, IsShownOnlyOnce) {
    Player player;
    PrefSetFlag(PREF_FLAG_OFFER_CONCISE_SKILLS, 1);
    ScreenHarness harness(ActSkillTextOfferProc, nullptr, ScreenHarness::OWN_SIZE);
    player.Wait(300);
    player.TakeScreenshot("skill_offer");
    player.Click("Use short descriptions");
    EXPECT_TRUE(PrefGetFlag(PREF_FLAG_CONCISE_SKILLS));
    EXPECT_FALSE(PrefGetFlag(PREF_FLAG_OFFER_CONCISE_SKILLS));
    EXPECT_FALSE(FrameIsValid(harness.screen));
}
