// The login screen, operated by mouse and keyboard, with accounts that need further input.
#include "engine/controls/edit/ctledit.h"
#include "qv/pref/prapi.h"
#include "qv/ui/account/account.h"
#include "qv/ui/uierror.h"
#include "screenharness.h"

static void LogIn(Player & player, const std::string & account, const std::string & password = "sandbox") {
    player.Type("EditAccount", account + "@sandbox.invalid");
    player.Type("EditPassword", password);
    player.PressKey(OS_KEY_ENTER);
}

TEST(Login, SucceedsAfterWrongPassword) {
    Player player;
    ScreenHarness harness(ActFrLoginProc);
    player.Wait(500);
    for (const Coord2u screen : {Coord2u{800, 600}, Coord2u{1920, 1080}, Coord2u{1024, 768}}) {
        player.Resize(screen);
        player.TakeScreenshot("login_" + std::to_string(screen.x));
    }
    player.Click("Other accounts");
    player.Wait(100);
    EXPECT_TRUE(player.CanSee("all with the same password"));
    player.TakeScreenshot("login_news");
    LogIn(player, "player", "wrong");
    player.WaitUntil([&] { return player.CanSee("Incorrect account name or password"); });
    player.TakeScreenshot("login_refused");
    player.Click("OK");
    player.Wait(100);
    player.Type("sandbox");  // the form keeps the account and focuses the password
    player.Type("EditSecurity", "Sorrel Vane");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([&] { return harness.HasReceived<LoggedIn>(); });
    for (const bool isRemembered : {true, false}) {
        harness.Show(ActFrLoginProc);
        EXPECT_TRUE(CtlEditGetTextLength(player.WaitForFrame("EditSecurity")));
        if (!isRemembered) player.Click("BtnRemember");
        player.Type("EditAccount", "friend@sandbox.invalid");
        EXPECT_FALSE(CtlEditGetTextLength(player.Find("EditSecurity")))
            << "the character belongs to the other account";
    }
}

// The accounts may have been restored from a backup that is older than the remembered character.
TEST(Login, ForgetsRefusedCharacter) {
    Player player;
    ScreenHarness harness(ActFrLoginProc);
    LogIn(player, "player");
    player.WaitUntil([&] { return harness.HasReceived<LoggedIn>(); });
    PrefSetString(PREF_STRING_SECURITY_CHARACTER_NAME, u"Maren Holt");
    harness.Show(ActFrLoginProc);
    for (const bool isRemembered : {true, false}) {
        if (!isRemembered) player.Type("EditSecurity", "Maren Halt");
        player.Type("EditPassword", "sandbox");
        player.PressKey(OS_KEY_ENTER);
        player.WaitUntil([&] { return player.CanSee("Incorrect character name"); });
        player.Click("OK");
        player.Wait(100);
        EXPECT_EQ(CtlEditGetTextLength(player.Find("EditSecurity")) == 0, isRemembered)
            << "the player can correct a typed name";
    }
    harness.Show(ActFrLoginProc);
    player.Type("EditPassword", "sandbox");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([&] { return harness.HasReceived<LoggedIn>(); });
}

// Each account needs further input. With it the login succeeds; after "Cancel" the login dialog works again.
TEST(Login, RequestsFurtherInput) {
    Player player;
    ScreenHarness harness(ActFrLoginProc);
    const struct {
        const char * account;
        const char * prompt;  // part of the text
        const char * cancelButton;
        std::function<void()> enterInput;
    } CASES[] = {
        {"licence", "The agreement of the sandbox", "I do not accept", [&] { player.Click("I accept"); }},
        {"mail", "We could not send an e-mail", "Cancel", [&] { player.Click("Skip for now"); }},
        {"mail", "We could not send an e-mail", "Cancel",
         [&] {
             player.Click("Resend e-mail");
             player.WaitUntil([&] { return player.CanSee("We have sent an e-mail"); });
             player.TakeScreenshot("login_mail_sent");
             player.Click("OK");
         }},
        {"card", "highlighted cells", "Cancel",
         [&] {
             for (const char digit : std::string("245518")) player.Click(std::string(1, digit));
             player.Click("Send");
         }},
        {"code", "Enter the code that we sent", "Cancel",
         [&] {
             player.Type("EditCode", "123456");
             player.PressKey(OS_KEY_ENTER);
         }},
        {"two", "several game accounts", "Cancel", [&] { player.DoubleClick("lantern"); }},
    };
    for (const auto & each : CASES) {
        for (const bool entersInput : {false, true}) {
            harness.Reset();
            LogIn(player, each.account);
            player.WaitUntil([&] { return player.CanSee(each.prompt); });
            if (!entersInput) player.TakeScreenshot(std::string("login_") + each.account);
            entersInput ? each.enterInput() : player.Click(each.cancelButton);
            if (!entersInput) {
                player.WaitForFrame("EditPassword");
                EXPECT_FALSE(player.CanSee(each.prompt)) << each.account;
                LogIn(player, "player");  // an account without further input
                player.WaitUntil([&] { return harness.HasReceived<LoggedIn>(); });
                harness.Show(ActFrLoginProc);
                continue;
            }
            player.WaitUntil([&] { return harness.HasReceived<LoggedIn>(); });
        }
        harness.Show(ActFrLoginProc);
    }
}

// The chosen account is already in use, and the player retries. The form remembers the e-mail address, and a later
// login does not ask for the game account again.
TEST(Login, RemembersChosenGameAccount) {
    Player player;
    ScreenHarness harness(ActFrLoginProc);
    LogIn(player, "two");
    player.Servers().Run([&] {
        player.Servers().Fail({.messageId = SelectGameAccountRequest::ID,
                               .kind = PeerFault::REFUSE,
                               .value = NET_ACCOUNT_IN_USE});
    });
    player.DoubleClick("lantern");
    player.Click("OK");
    player.DoubleClick("lantern");
    player.WaitUntil([&] { return harness.HasReceived<LoggedIn>(); });
    EXPECT_EQ(ToUtf8(PrefGetString(PREF_STRING_EMAIL)), "two@sandbox.invalid");
    FrameDestroy(harness.screen);
    UiAuthDialogCreate(harness.frame, 1);
    player.Wait(300);
    player.Type("sandbox");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([&] { return harness.HasReceived<ErrorRetry>(); });
}

// The server's answer may take long, and the player may cancel.
TEST(Login, CodeDialogStaysOpenUntilResult) {
    Player player;
    ScreenHarness harness(ActFrLoginProc);
    LogIn(player, "code");
    player.Type("EditCode", "123456");
    player.Servers().Run([&] { player.Servers().Fail({.messageId = VerifySecurityCodeRequest::ID}); });
    player.PressKey(OS_KEY_ENTER);
    player.Wait(500);
    EXPECT_TRUE(player.CanSee("Enter the code that we sent"));
    EXPECT_FALSE(FrameIsEnabled(player.Find("EditCode")));
    player.TakeScreenshot("login_code_sent");
    player.PressKey(OS_KEY_ESCAPE);
    player.WaitForFrame("EditPassword");
    LogIn(player, "player");
    player.WaitUntil([&] { return harness.HasReceived<LoggedIn>(); });
}

// The connection is lost while the code dialog is open.
TEST(Login, LostConnectionClosesCodeDialog) {
    Player player;
    ScreenHarness harness(ActFrLoginProc);
    LogIn(player, "code");
    player.WaitUntil([&] { return player.CanSee("Enter the code that we sent"); });
    player.Servers().Run([&] { player.Servers().Listener().Clients().back().Reset(); });
    player.Click("OK");
    player.WaitForFrame("EditPassword");
    EXPECT_FALSE(player.CanSee("Enter the code that we sent"));
    LogIn(player, "player");
    player.WaitUntil([&] { return harness.HasReceived<LoggedIn>(); });
}

// During the game, the player must enter the password again.
TEST(Login, PasswordDialogRetriesAfterWrongPassword) {
    Player player;
    ScreenHarness harness(ActFrLoginProc);
    LogIn(player, "player");
    player.WaitUntil([&] { return harness.HasReceived<LoggedIn>(); });
    FrameDestroy(harness.screen);
    UiAuthDialogCreate(harness.frame, 1);
    player.Wait(300);
    player.TakeScreenshot("login_again");
    player.Type("nonsense");  // the account is fixed, so the password has the focus
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([&] { return player.CanSee("Incorrect account name or password"); });
    player.Click("OK");
    player.Wait(100);
    EXPECT_FALSE(FrameIsEnabled(player.Find("EditAccount"))) << "the account is fixed";
    player.Type("sandbox");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([&] { return harness.HasReceived<ErrorRetry>(); });
}

// After any server fault, the player can log in again.
TEST(Login, RecoversFromServerFaults) {
    Player player;
    ScreenHarness harness(ActFrLoginProc);
    for (const PeerFault::Kind kind : {PeerFault::REFUSE, PeerFault::IGNORE, PeerFault::DISCONNECT}) {
        player.Servers().Run([&] {
            player.Servers().Fail({.messageId = LoginRequest::ID, .kind = kind, .value = NET_SUSPENDED});
        });
        LogIn(player, "player");
        if (kind == PeerFault::IGNORE) {
            player.WaitUntil([&] { return player.CanSee("Waiting for the server"); });
            player.TakeScreenshot("login_waits");
            player.Click("Cancel");
        } else {
            player.WaitUntil([&] { return player.Find("OK") || harness.HasReceived<LoggedIn>(); });
            if (player.Find("OK")) player.Click("OK");
        }
        if (harness.HasReceived<LoggedIn>())
            harness.Show(ActFrLoginProc);  // the client has retried automatically
        player.WaitForFrame("EditPassword");
    }
    LogIn(player, "player");
    player.WaitUntil([&] { return harness.HasReceived<LoggedIn>(); });
}
