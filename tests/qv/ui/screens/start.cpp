// The loading screen, error dialogs, reconnecting, screenshots and web pages, operated by mouse and keyboard.
#include "net/const/gamemsg.h"
#include "net/gamelib/gmterritory.h"
#include "qv/comm/comm.h"
#include "qv/const/constaccount.h"
#include "qv/mission/mscli.h"
#include "qv/param/param.h"
#include "qv/pref/prapi.h"
#include "qv/ui/loading/ldframe.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uierror.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uireconnect.h"
#include "qv/ui/uiscreen.h"
#include "testlib/player/town.h"
#include "testlib/process.h"
#include "testlib/topicharness.h"
#include <cstdio>
#include <filesystem>
#include <tuple>

// --- the loading screen

TEST(Loading, ShowsDestination) {
    Player player;
    FrameBroadcast(TravelBegan{5, false});
    // The same loading screen is resized each time, so the name has to survive a new layout and
    // not just the first one.
    for (const Coord2u screen : {Coord2u{1024, 768}, Coord2u{800, 600}, Coord2u{1920, 1080}}) {
        player.Resize(screen);
        player.TakeScreenshot("loading_" + std::to_string(screen.x));
        EXPECT_TRUE(player.CanSee("Hollow Quay"));
    }
    LdFrameFadeOut(FrameGetParent(player.Find("Mission")));
    player.WaitUntil([&] { return !player.Find("Mission"); });  // closes automatically
}

// --- the age rating, where the law requires it

TEST(AgeRating, DisappearsEachTime) {
    Player player;
    // The account is changed before the login, so that the client receives the Korean territory.
    // The agreement version is the one for that same territory.
    player.Servers().Run([&] {
        PeerAccount & account = *player.Servers().Accounts().Find("player@sandbox.invalid");
        account.territory = TERRITORY_KOREA;
        account.eulaVersion = ConstEulaGet(TERRITORY_KOREA).version;
    });
    player.Type("EditAccount", "player@sandbox.invalid");
    player.Type("EditPassword", "sandbox");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    // The second round proves that the notice returns after it has disappeared once.
    for (u32 hour = 0; hour < 2; ++hour) {
        FrameBroadcast(CharSelectEntered{});  // restarts the timer: the notice appears after a second
        player.WaitUntil([&] { return player.Find("RatingKorea") != FRAME_NONE; });
        player.Wait(1000);
        if (!hour) player.TakeScreenshot("age_rating");
        // Together with the second above, the notice has four seconds to disappear after it was
        // found.
        player.Wait(3000);
        EXPECT_FALSE(player.Find("RatingKorea")) << hour;
    }
}

// --- errors

static std::string DecodeToString(const CodedChar * text) {
    // Static because the callbacks have no captures. It is cleared on each call, or the text of
    // the previous call would end the wait at once. The caller gets a copy, so two results can be
    // compared in one expression.
    static std::string s_text;
    s_text.clear();
    TextDecode(text, [](void *, const char16_t * given) { s_text = ToUtf8(given); }, nullptr);
    // Decoding may finish later, so updates are pumped until text arrives. A text that decodes to
    // nothing counts as a failure.
    EXPECT_TRUE(TestUntil([] {  // its file may still be read
        TextUpdate(16);
        return !s_text.empty();
    }));
    return s_text;
}

TEST(Errors, EveryCodeHasText) {
    Player player;
    LoginReply reply = {};
    for (u32 code = 2; code < 256; ++code) {
        u32 shown = 0;
        reply.result = code;
        const std::string text = DecodeToString(UiErrorGetEventText(GC_EVENT_LOGIN, &reply, &shown));
        // A usable text has at least 16 bytes and no '#'. The loop covers the codes 2 to 255.
        EXPECT_TRUE(text.size() > 15 && text.find('#') == text.npos) << code << ": " << text;
        EXPECT_EQ(shown, code);
    }
    // For a purchase the shown code is result * 10000 + detail: 175 and 1050 give 1751050. For an
    // opened store the detail is left out, so 173 and 1002 give just 173.
    const struct {
        u32 event, result, detail;
        TextId text;
        u32 code;
    } SHOP[] = {{GC_EVENT_STORE_PURCHASE, 175, 1050, TextId{1272}, 1751050},
                {GC_EVENT_STORE_PURCHASE, 179, 1002, TextId{39380}, 1791002},
                {GC_EVENT_STORE_OPENED, 173, 1002, TextId{40825}, 173}};
    for (const auto & each : SHOP) {
        u32 shown = 0;
        const u32 record[] = {each.result, each.detail};
        // Compares the decoded words, since equal texts may be coded at different addresses.
        EXPECT_EQ(DecodeToString(UiErrorGetEventText(each.event, record, &shown)),
                  DecodeToString(TextEncode(each.text)));
        EXPECT_EQ(shown, each.code);
    }
}

TEST(Errors, SuspensionTextShowsHours) {
    Player player;
    // Minutes are rounded up to whole hours: 1 and 60 give 1, 61 gives 2, and 525539 gives 8,759.
    // 525541 would round up to 8,760 hours, which is 365 days, and is worded as permanent. Zero
    // minutes has a text without a remaining time, and kind 29 has its own text even with the
    // largest number.
    for (const auto & [minutes, kind, words] : {std::tuple{0u, 5u, "suspended."},
                                                {1u, 5u, "left: 1"},
                                                {60u, 5u, "left: 1"},
                                                {61u, 99u, "left: 2"},
                                                {525541u, 5u, "permanently closed"},
                                                {525539u, 5u, "left: 8,759"},
                                                {~0u, 29u, "request"}})
        EXPECT_NE(DecodeToString(UiErrorGetSuspensionText(minutes, kind)).find(words), std::string::npos)
            << minutes << " " << DecodeToString(UiErrorGetSuspensionText(minutes, kind));
}

TEST(Errors, DialogsCloseByOk) {
    Player player;
    LoginReply reply = {};
    reply.server = player.Servers().GetAddress();
    reply.report = {3, {1, 2, 4}};
    // The u32 casts give the list a single element type, because the named codes are constants of
    // another type.
    for (const u32 code : {u32{NET_WRONG_PASSWORD}, 104u, u32{NET_SUSPENDED}}) {
        reply.result = code;
        reply.suspendedMinutes = 90;
        const FrameId dialog = UiErrorShowEvent(FRAME_ROOT, 77, GC_EVENT_LOGIN, &reply);
        player.TakeScreenshot("error_" + std::to_string(code));
        player.Click("OK");
        // OK must destroy the dialog, not merely hide it.
        EXPECT_FALSE(FrameIsValid(dialog));
    }
}

// --- reconnect dialog

TEST(Reconnect, YesIsDisabledForThreeSeconds) {
    // Static because the frame procedure below cannot capture. It collects the answers in the
    // order in which they reach the parent.
    static std::string s_answers;
    Player player;
    const FrameId parent = FrameCreate(FRAME_ROOT, FRAME_STYLE_FILL_PARENT, 5, [](const FrameMsg & msg) {
        if (msg.id == FrameMsgChildNotify::ID) {
            const FrameNotifyMsg & notify = msg.Data<FrameMsgChildNotify>().notify;
            // Other notifications from children add nothing to the log.
            s_answers += notify.Is<DlgYes>() ? "yes " : notify.Is<DlgNo>() ? "no " : "";
        }
        FrameCallBaseProc(msg);
    });
    const UiReconnectParam param = {true, TextEncode(TextId{47343})};
    const FrameId dialog = FrameCreate(parent, FRAME_STYLE_POPUP, 9, UiReconnectProc, &param);
    player.TakeScreenshot("reconnect");
    // Matches a countdown below ten seconds, whatever digit it has reached, so a slow start does
    // not matter.
    EXPECT_TRUE(player.CanSee("00:0"));
    EXPECT_FALSE(FrameIsEnabled(FrameGetChild(dialog, 3)));
    // Escape is tried while the countdown runs and again after it. Neither may count as an answer.
    player.PressKey(OS_KEY_ESCAPE);
    // Slightly more than the three seconds, so that the countdown is certainly over.
    player.Wait(3200);
    EXPECT_FALSE(player.CanSee("00:0"));
    player.PressKey(OS_KEY_ESCAPE);
    player.Click("Yes");
    player.Click("No");
    // Only the two clicks were logged. No could still be clicked after Yes because the parent
    // merely records the answers and does not close the dialog.
    EXPECT_EQ(s_answers, "yes no ");
}

// --- screenshots

class ScreenshotTest : public testing::Test {
protected:
    ScreenshotTest() {
        m_notices.onEvent = [&](const ChatNotice & notice) {
            // Copies the coded text up to its terminating zero, because the test reads it after
            // the event is over.
            postedText = reinterpret_cast<const char16_t *>(notice.text);
        };
    }
    // Empties the text first, so that the wait can only end with the notice for this key press.
    // When it returns, the screenshot has been reported.
    void TakeScreenshot() {
        postedText.clear();
        player.PressKey(16);  // Print
        player.WaitUntil([&] { return !postedText.empty(); });
    }

    Player player;
    const std::string folder = player.Home() + "/Documents/Thalvenar/Screens/";
    std::u16string postedText;

private:
    // Declared last and so destroyed first, before the string that its callback writes to.
    EventSpy<ChatNotice> m_notices;
};

TEST_F(ScreenshotTest, UsesNextFreeNumber) {
    TakeScreenshot();
    // ImageMagick prints the brightest channel value on a scale from 0 to 1. An entirely black
    // picture gives 0, so more than 0.1 proves that something was drawn.
    TestProcess identify("identify -format %[fx:maxima] '" + folder + "qv001.jpg'");
    EXPECT_EQ(identify.Wait(), 0);
    EXPECT_GT(std::atof(identify.Output().c_str()), 0.1) << "it is black: " << identify.Output();
    const std::string text = DecodeToString(reinterpret_cast<const CodedChar *>(postedText.c_str()));
    // The '>' makes sure that the visible path begins with the tilde and has no full path in front
    // of it.
    EXPECT_NE(text.find(">~/Documents/Thalvenar/Screens/qv001.jpg"), text.npos)
        << text << ": the path must not contain the user's name";
    // An empty file is enough to occupy a number, and the extension does not matter: qv007.bmp
    // makes the next JPEG number 8. The number after the highest is preferred to the gap at 2.
    TestWriteFile(folder + "qv007.bmp", "", 0);
    TakeScreenshot();
    EXPECT_TRUE(std::filesystem::exists(folder + "qv008.jpg"));
    // With 999 taken there is no higher number, so the search falls back to the first gap, which
    // is 2 because 1 exists.
    TestWriteFile(folder + "qv999.jpg", "", 0);
    TakeScreenshot();
    EXPECT_TRUE(std::filesystem::exists(folder + "qv002.jpg")) << "the first gap";
    // The flag changes the format but not the numbering: 2 is taken by a JPEG, so the bitmap
    // becomes 3.
    ParamSetFlag(PARAM_FLAG_BMP, 1);
    TakeScreenshot();
    EXPECT_TRUE(std::filesystem::exists(folder + "qv003.bmp"));
    char16_t path[MAX_PATH];
    // Occupies all numbers from 001 to 999, so that making a path has to fail instead of reusing a
    // name.
    for (u32 i = 1; i < 1000; ++i) {
        char name[16];
        std::snprintf(name, sizeof name, "qv%03u.jpg", i);
        TestWriteFile(folder + name, "", 0);
    }
    EXPECT_FALSE(UiScreenshotMakePath(path)) << "no existing file is overwritten";
}

TEST(Screenshot, IsReportedInGameIfTakenInPregame) {
    Player player;
    player.PressKey(16);  // Print
    // The file exists before the player has logged in, when there is no chat to report it in. The
    // notice has to be kept until the town is entered.
    player.WaitUntil(
        [&] { return std::filesystem::exists(player.Home() + "/Documents/Thalvenar/Screens/qv001.jpg"); });
    EnterTown(player);
    player.WaitUntil([&] { return player.CanSee("/Screens/qv001.jpg"); });
}

// --- web pages

TEST(WebPages, OpenAfterConfirmation) {
    constexpr char REAL_PAGE[] = "https://wiki.example.org/search?for=www.thalvenar.invalid";
    constexpr u32 URL_ACCOUNT = 17, URL_WIKI = 20;
    Player player;
    UiOpenUrl(REAL_PAGE);
    player.WaitForFrame("Do not ask again");
    player.TakeScreenshot("page");
    // Ticks the box but then cancels, so the choice must be discarded and the warning stays on.
    player.Click("Do not ask again");
    player.Click("Cancel");
    EXPECT_TRUE(PrefGetFlag(PREF_FLAG_WARN_ON_URL_LAUNCH_GENERIC))
        << "only a confirmed page changes the preference";
    // Only the host decides. "wiki" in the path or the full wiki host in the query does not make a
    // page part of the wiki.
    EXPECT_TRUE(UiUrlIsWiki("https://wiki.thalvenar.invalid/Main_Page"));
    EXPECT_FALSE(UiUrlIsWiki("https://example.invalid/wiki.html"));
    EXPECT_FALSE(UiUrlIsWiki("https://evil.invalid/?wiki.thalvenar.invalid"));

    // Pages that the publisher has not set up yet cannot be opened.
    PrefSetFlag(PREF_FLAG_WARN_ON_URL_LAUNCH_GENERIC, 0);
    // The warning is switched off by now, so a dialog that still appears is the notice about the
    // missing page and has no box to tick.
    for (const u32 urlId : {URL_ACCOUNT, URL_WIKI}) {
        UiOpenUrlId(urlId);
        player.WaitForFrame("OK");
        player.TakeScreenshot("page_missing");
        EXPECT_TRUE(player.CanSee("This page does not exist yet."));
        EXPECT_FALSE(player.Find("Do not ask again"));
        // The additional hint belongs to the wiki page only; the account page must not show it.
        EXPECT_EQ(player.CanSee("explain how to fight"), urlId == URL_WIKI);
        player.Click("OK");
    }
}
