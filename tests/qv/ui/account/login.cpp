// The login screen, as a player uses it: every account that is something special leads through its dialog.
#include "engine/controls/edit/ctledit.h"
#include "qv/pref/prapi.h"
#include "qv/ui/account/account.h"
#include "qv/ui/uierror.h"
#include "stage.h"

static constexpr u32 ENTER = 0x14;

static void LogIn(Player & player, const std::string & account, const std::string & password = "sandbox") {
    player.Type("EditAccount", account + "@sandbox.invalid");
    player.Type("EditPassword", password);
    player.PressKey(ENTER);
}

TEST(Login, LeadsToTheAccount) {
    Player player;
    Stage stage(ActFrLoginProc);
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
    player.Type("sandbox");  // the account still stands there, and the keys go to the password
    player.Type("EditSecurity", "Sorrel Vane");
    player.PressKey(ENTER);
    player.WaitUntil([&] { return stage.Heard<LoggedIn>(); });
    for (const bool isRemembered : {true, false}) {
        stage.Show(ActFrLoginProc);
        EXPECT_TRUE(CtlEditGetTextLength(player.WaitForFrame("EditSecurity")));
        if (!isRemembered) player.Click("BtnRemember");
        player.Type("EditAccount", "friend@sandbox.invalid");
        EXPECT_FALSE(CtlEditGetTextLength(player.Find("EditSecurity"))) << "she belongs to the other account";
    }
}

// Each is asked for something more. Whoever gives it is in; whoever does not is back at the login, and can go on.
TEST(Login, AsksForWhatIsMissing) {
    Player player;
    Stage stage(ActFrLoginProc);
    const struct {
        const char * account;
        const char * question;  // part of it
        const char * no;
        std::function<void()> yes;
    } CASES[] = {
        {"licence", "The agreement of the sandbox", "I do not accept", [&] { player.Click("I accept"); }},
        {"mail", "We could not send an e-mail", "Cancel", [&] { player.Click("Continue and decide later"); }},
        {"mail", "We could not send an e-mail", "Cancel",
         [&] {
             player.Click("Send again");
             player.WaitUntil([&] { return player.CanSee("We have sent an e-mail"); });
             player.TakeScreenshot("login_mail_sent");
             player.Click("OK");
         }},
        {"card", "marked cells", "Cancel",
         [&] {
             for (const char digit : std::string("245518")) player.Click(std::string(1, digit));
             player.Click("Send");
         }},
        {"code", "Enter the code that we have sent", "Cancel",
         [&] {
             player.Type("EditCode", "123456");
             player.PressKey(ENTER);
         }},
        {"two", "several accounts", "Cancel", [&] { player.DoubleClick("lantern"); }},
    };
    for (const auto & each : CASES) {
        for (const bool agrees : {false, true}) {
            stage.Forget();
            LogIn(player, each.account);
            player.WaitUntil([&] { return player.CanSee(each.question); });
            if (!agrees) player.TakeScreenshot(std::string("login_") + each.account);
            agrees ? each.yes() : player.Click(each.no);
            if (!agrees) {
                player.WaitForFrame("EditPassword");
                EXPECT_FALSE(player.CanSee(each.question)) << each.account;
                LogIn(player, "player");  // who is asked for nothing
                player.WaitUntil([&] { return stage.Heard<LoggedIn>(); });
                stage.Show(ActFrLoginProc);
                continue;
            }
            player.WaitUntil([&] { return stage.Heard<LoggedIn>(); });
        }
        stage.Show(ActFrLoginProc);
    }
}

// One of several games under an address. Somebody sits there already: he says "all the same", and is in. What he logs in
// with stays the address, and in the middle of the game nobody asks which it is.
TEST(Login, LeadsToOneOfSeveralGames) {
    Player player;
    Stage stage(ActFrLoginProc);
    LogIn(player, "two");
    player.Servers().Run([&] {
        player.Servers().Fail({.message = SelectGameAccountRequest::ID,
                               .kind = PeerFault::REFUSE,
                               .value = NET_ACCOUNT_IN_USE});
    });
    player.DoubleClick("lantern");
    player.Click("OK");
    player.DoubleClick("lantern");
    player.WaitUntil([&] { return stage.Heard<LoggedIn>(); });
    EXPECT_EQ(ToUtf8(PrefGetString(PREF_STRING_EMAIL)), "two@sandbox.invalid");
    FrameDestroy(stage.screen);
    UiAuthDialogCreate(stage.frame, 1);
    player.Wait(300);
    player.Type("sandbox");
    player.PressKey(ENTER);
    player.WaitUntil([&] { return stage.Heard<ErrorRetry>(); });
}

// Its answer may take long, and the player may give up.
TEST(Login, CodeWindowStaysUntilTheResult) {
    Player player;
    Stage stage(ActFrLoginProc);
    LogIn(player, "code");
    player.Type("EditCode", "123456");
    player.Servers().Run([&] { player.Servers().Fail({.message = VerifySecurityCodeRequest::ID}); });
    player.PressKey(ENTER);
    player.Wait(500);
    EXPECT_TRUE(player.CanSee("Enter the code that we have sent"));
    EXPECT_FALSE(FrameIsEnabled(player.Find("EditCode")));
    player.TakeScreenshot("login_code_sent");
    player.PressKey(OS_KEY_ESCAPE);
    player.WaitForFrame("EditPassword");
    LogIn(player, "player");
    player.WaitUntil([&] { return stage.Heard<LoggedIn>(); });
}

// The connection ends while he looks up the code.
TEST(Login, EndsWhileACodeIsAsked) {
    Player player;
    Stage stage(ActFrLoginProc);
    LogIn(player, "code");
    player.WaitUntil([&] { return player.CanSee("Enter the code that we have sent"); });
    player.Servers().Run([&] { player.Servers().Listener().Clients().back().Reset(); });
    player.Click("OK");
    player.WaitForFrame("EditPassword");
    EXPECT_FALSE(player.CanSee("Enter the code that we have sent"));
    LogIn(player, "player");
    player.WaitUntil([&] { return stage.Heard<LoggedIn>(); });
}

// In the middle of everything he is asked for his password once more.
TEST(Login, AsksAgain) {
    Player player;
    Stage stage(ActFrLoginProc);
    LogIn(player, "player");
    player.WaitUntil([&] { return stage.Heard<LoggedIn>(); });
    FrameDestroy(stage.screen);
    UiAuthDialogCreate(stage.frame, 1);
    player.Wait(300);
    player.TakeScreenshot("login_again");
    player.Type("nonsense");  // the account is known, so the keys go to the password
    player.PressKey(ENTER);
    player.WaitUntil([&] { return player.CanSee("Incorrect account name or password"); });
    player.Click("OK");
    player.Wait(100);
    EXPECT_FALSE(FrameIsEnabled(player.Find("EditAccount"))) << "still nobody else";
    player.Type("sandbox");
    player.PressKey(ENTER);
    player.WaitUntil([&] { return stage.Heard<ErrorRetry>(); });
}

// Whatever becomes of the request, the player can go on.
TEST(Login, SurvivesBadServers) {
    Player player;
    Stage stage(ActFrLoginProc);
    for (const PeerFault::Kind kind : {PeerFault::REFUSE, PeerFault::SILENT, PeerFault::CUT}) {
        player.Servers().Run([&] {
            player.Servers().Fail({.message = LoginRequest::ID, .kind = kind, .value = NET_SUSPENDED});
        });
        LogIn(player, "player");
        if (kind == PeerFault::SILENT) {
            player.WaitUntil([&] { return player.CanSee("Waiting for the server"); });
            player.TakeScreenshot("login_waits");
            player.Click("Cancel");
        } else {
            player.WaitUntil([&] { return player.Find("OK") || stage.Heard<LoggedIn>(); });
            if (player.Find("OK")) player.Click("OK");
        }
        if (stage.Heard<LoggedIn>()) stage.Show(ActFrLoginProc);  // it has tried again by itself
        player.WaitForFrame("EditPassword");
    }
    LogIn(player, "player");
    player.WaitUntil([&] { return stage.Heard<LoggedIn>(); });
}
