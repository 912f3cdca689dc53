// The program's dialogs on a real screen, operated by keyboard and mouse.
#include "base/os/dialog/crashdialog.h"
#include "base/os/dialog/osdialog.h"
#include "base/os/dialog/oswindow.h"
#include "base/os/exe/error.h"
#include "base/os/exe/ops.h"
#include "base/os/install/infolder.h"
#include "base/os/install/install.h"
#include "base/os/system/ansi.h"
#include "base/os/system/path.h"
#include "base/rtl/array.h"
#include "base/rtl/str.h"
#include "host/system/file.h"
#include "host/window/windowhost.h"
#include "testlib/screen.h"
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <set>
#include <thread>

namespace {

// FolderSelection hands these to InInitialize and waits for windows titled "Select installation
// folder" and "Invalid folder name", so a change to those two must be repeated in its steps.
constexpr const char * INSTALL_TEXTS[IN_TEXTS] = {
    "Thalvenar",
    "&Location",
    "&Folders",
    "Select installation folder",
    "Invalid folder name",
    "Error: unable to create folder.",
    "OK",
    "Cancel",
    "C:\\usr",
    "Web",
    "Support",
    "https://web.invalid/",
    "https://web.invalid/support",
    "Required:  %u MB\nAvailable: %u MB",
    "Uninstall Successful",
};

// Operates the dialogs from its own thread, step by step. "await TITLE" waits until such a window has taken the focus
// from the previous one, "back TITLE" until that window has the focus again. "picture NAME" takes a screenshot. Other
// steps are arguments of xdotool. The first step that fails ends the run and all open dialogs.
class CPlayer {
public:
    // The thread starts at once with its own copy of the steps, but holds only a reference to the
    // screen, which must outlive the player. A test creates the player first, since the call that
    // opens a dialog blocks until the dialog closes.
    CPlayer(const TestScreen & screen, std::vector<std::string> steps)
        : m_thread([this, &screen, steps = std::move(steps)] { Play(screen, steps); }) {}
    // Tells Play that there is no dialog left to wait for. Play does not look at the flag between
    // steps, so the remaining steps are still carried out before the join returns.
    ~CPlayer() {
        m_isOver = true;
        m_thread.join();
    }

private:
    void Play(const TestScreen & screen, const std::vector<std::string> & steps) {
        for (const std::string & step : steps) {
            SCOPED_TRACE(step);
            // HasFailure covers the whole test, so a failure outside the player also skips the
            // steps that remain.
            if (!testing::Test::HasFailure()) Do(screen, step);
        }
        // The destructor sets the flag once the dialog call has returned. If that takes too long,
        // the dialog would block the test for good, so it is ended from here.
        if (TestUntil([&] { return m_isOver.load(); })) return;
        ADD_FAILURE() << "a dialog is still open, see dialog_left_open.png";
        TakeScreenshot(screen, "dialog_left_open");
        // Repeated, so that a dialog opened after the first call is ended as well.
        EXPECT_TRUE(TestUntil([&] {
            OsDialogEndAll();
            return m_isOver.load();
        }));
    }
    void Do(const TestScreen & screen, const std::string & step) {
        // Takes all that follows the first blank, so a title may contain blanks itself.
        const std::string argument = step.substr(step.find(' ') + 1);
        // Passing the window last awaited tells a second window of the same title, such as the two
        // named Qv.exe, from the first. A "back" step leaves m_active alone: after "back Invalid
        // folder name", the next "await" still looks for a window other than the message box.
        if (step.starts_with("await "))
            m_active = screen.WaitForActiveWindow(argument, m_active);
        else if (step.starts_with("back "))
            screen.WaitForActiveWindow(argument);
        else if (step.starts_with("picture "))
            TakeScreenshot(screen, argument);
        else
            screen.RunXdotool(step);
        // When SDL is notified of the focus, it queries which keys are held. These must not be the keys of a later
        // step.
        WindowThreadRun(SDL_PumpEvents);
    }
    static void TakeScreenshot(const TestScreen & screen, const std::string & name) {
        std::this_thread::sleep_for(std::chrono::milliseconds(200));  // only affects the screenshot
        TestWriteImage(name.c_str(), screen.Capture({0, 0, 1280, 800}).data(), 1280, 800);
    }

    std::string m_active;
    std::atomic<bool> m_isOver{false};
    // Declared last, so that m_active and m_isOver exist before the thread uses them.
    std::thread m_thread;
};

// Set by the functions in MAIL for the tests to read. The counters are not reset between tests.
std::string s_notes;
bool s_hasAddress;
u32 s_polls, s_stops;
// Reports that it is sending for 19 polls and acceptance from the 20th on, so the sending state
// lasts long enough for a picture.
constexpr CrashMail MAIL = {
    [](const char * notes, bool includeAddress) {
        s_notes = notes;
        s_hasAddress = includeAddress;
    },
    [] { return ++s_polls < 20 ? CRASH_MAIL_SENDING : CRASH_MAIL_ACCEPTED; },
    [] { ++s_stops; },
};

TEST(NativeDialogs, CrashReportIsAnnotatedAndSent) {
    setenv("LC_ALL", "C", 1);  // the mnemonics below are English
    const TestScreen screen;
    ASSERT_TRUE(screen.IsRunning());
    std::string report =
        "*--> Crash <--*\r\nAssertion: index < m_count\r\nFile: base\\rtl\\array.h(57)\r\n\r\n";
    for (u32 i = 0; i < 200; ++i)
        report += "Pc:00000000004A" + std::to_string(1000 + i) + " Fr:0012F3A8 Rt:\r\n";
    // Return in the notes starts a new line, as the expected text shows. The second "await Qv.exe"
    // waits for another window of the same title.
    const CPlayer player(screen, {"await Qv.exe", "type 'I pressed F1 & then it'", "key Return",
                                  "type crashed", "picture crash_dialog", "key alt+w",
                                  "picture crash_details", "key alt+i", "key alt+s", "picture crash_sending",
                                  "await Qv.exe", "picture crash_sent", "key Return"});
    CrashDialogShow({"Qv.exe", report.c_str(), MAIL});
    EXPECT_EQ(s_notes, "I pressed F1 & then it\ncrashed");
    EXPECT_FALSE(s_hasAddress);
    EXPECT_EQ(s_stops, 1u);
}

// Each control has its own mnemonic. The screenshots show whether the texts fit.
TEST(NativeDialogs, CrashDialogIsTranslated) {
    const TestScreen screen;
    ASSERT_TRUE(screen.IsRunning());
    // Japanese is first, since the process keeps the line-breaking rules of its first language.
    for (const char * locale :
         {"ja_JP", "ko_KR", "zh_TW", "zh_CN", "fr_FR", "de_DE", "it_IT", "es_ES", "pl_PL", "ru_RU"}) {
        SCOPED_TRACE(locale);
        setenv("LC_ALL", locale, 1);
        // Holds the mnemonics in lower case, so that S and s count as the same key; insert reports
        // a duplicate by returning false.
        std::set<char16_t> letters;
        for (const ErrorText text :
             {ERROR_TEXT_SEND, ERROR_TEXT_NOTES, ERROR_TEXT_INCLUDE_ADDRESS, ERROR_TEXT_DETAILS}) {
            const TArray<char16_t> marked = StrAnsiToWide(ErrorGetText(text));
            const char16_t * const mnemonic = StrChr(marked.Data(), '&');
            ASSERT_NE(mnemonic, nullptr) << ErrorGetText(text);
            EXPECT_TRUE(letters.insert(CharToLower(mnemonic[1])).second) << ErrorGetText(text);
            EXPECT_FALSE(mnemonic[1] >= u'а' && mnemonic[1] <= u'я')
                << "keys type capitals: " << ErrorGetText(text);
        }
        EXPECT_NE(std::string(ErrorGetText(ERROR_TEXT_CANCEL)).find("%u"), std::string::npos);
        const CPlayer player(screen,
                             {"await Qv.exe", std::string("picture crash_dialog_") + locale, "key Escape"});
        CrashDialogShow({"Qv.exe", "", MAIL});
    }
}

TEST(NativeDialogs, FolderSelection) {
    const TestScreen screen;
    ASSERT_TRUE(screen.IsRunning());
    InInitialize(INSTALL_TEXTS);
    const std::string dialog = "await Select installation folder", box = "await Invalid folder name";
    const TestFolder home;
    std::filesystem::create_directories(home.File("games"));
    setenv("HOME", home.Path().c_str(), 1);
    char16_t path[MAX_PATH] = u"C:\\Games";
    {
        // /dev/null is no directory, so no folder can be made below it and the message box must
        // appear. Escape then has to leave path as it was.
        const CPlayer player(screen,
                             {dialog, "picture folder_dialog", "type /dev/null/x", "key Return", box,
                              "picture folder_refused", "mousemove 640 300 click 1",
                              "back Invalid folder name",  // the click hits the dialog behind the message box
                              "key Return", dialog, "key Escape"});
        EXPECT_FALSE(InFolderDialog(MAX_PATH, path));
        EXPECT_EQ(std::u16string(path), u"C:\\Games");
    }
    constexpr u64 REQUIRED = 4'000'000'000;
    // The rest of the test needs a folder that is accepted, so it is left out if the disk has too
    // little space.
    if (std::filesystem::space(home.Path()).available < REQUIRED) return;
    char16_t expected[MAX_PATH];
    HostPathFromSystem(expected, MAX_PATH, home.File("games/Thalvenar").c_str());
    // One input picks the folder by keyboard, the other types its path. Both must give the same
    // result, though the first never names Thalvenar.
    for (const char * input : {"key alt+f Down Down Right Right", "type '~/games/Thalvenar'"}) {
        StrCopy(path, u"C:\\Games", MAX_PATH);
        const CPlayer player(
            screen,
            {dialog, input, *input == 'k' ? "picture folder_tree" : "picture folder_typed", "key Return"});
        EXPECT_TRUE(InFolderDialog(MAX_PATH, path));
        EXPECT_EQ(std::u16string(path), expected) << input;
    }
}

TEST(NativeDialogs, MessageBoxReturnsAnswer) {
    const TestScreen screen;
    ASSERT_TRUE(screen.IsRunning());
    struct {
        const char * title;
        const char * keys;
        bool answer;
    } const boxes[] = {
        {"First", "key Tab Return", false}, {"Second", "key Return", true}, {"Third", "key Escape", false}};
    // Tab moves to the second button, so Return then answers no. Escape counts as no as well.
    for (const auto & box : boxes) {
        const CPlayer player(screen, {std::string("await ") + box.title, "picture question", box.keys});
        EXPECT_EQ(OsConfirmBox(box.title, "Remove it & its data?", "Yes, remove everything", "No"),
                  box.answer);
    }
}

TEST(NativeDialogs, HelpPageOpensWithOneClick) {
    const TestScreen screen;
    ASSERT_TRUE(screen.IsRunning());
    const TestFolder folder;
    // This script appends its first argument to a file. It is found instead of the system's
    // xdg-open because its folder comes first in PATH.
    const std::string opener = "#!/bin/sh\necho \"$1\" >> '" + folder.File("opened") + "'\n";
    TestWriteFile(folder.File("xdg-open"), opener.data(), opener.size());
    std::filesystem::permissions(folder.File("xdg-open"), std::filesystem::perms::owner_all);
    // Copied, as setenv may invalidate the pointer that getenv returns.
    const std::string path = std::getenv("PATH");
    setenv("PATH", (folder.Path() + ":" + path).c_str(), 1);
    {
        // The first Return opens the page and must leave the box open; the second, back on the
        // button, closes it.
        const CPlayer player(screen,
                             {"await Driver", "picture alert", "key Tab Return", "key shift+Tab Return"});
        EXPECT_TRUE(OsConfirmBox("Driver", "The graphics driver has failed.\n\nThe page below tells more.",
                                 "OK", nullptr, "https://help.example.invalid/driver?a=1&b=2"));
    }
    // The script may still be running when the box has closed, so its file is awaited before PATH
    // is restored and the folder goes away.
    EXPECT_TRUE(TestUntil([&] { return std::filesystem::exists(folder.File("opened")); }));
    setenv("PATH", path.c_str(), 1);
}

// An open message box does not prevent the program from ending.
TEST(NativeDialogs, MessageBoxClosesWhenProgramEnds) {
    const TestScreen screen;
    ASSERT_TRUE(screen.IsRunning());
    for (void (*const end)() : {OsDialogEndAll, ExeQuit}) {
        std::thread quit([&] {
            // The player is a temporary, so its destructor waits at the end of this statement
            // until all steps are done. Only then is end called, with the box already open.
            CPlayer(screen, {"await Thalvenar", "picture message_box"});
            end();
        });
        OsMessageBox("Thalvenar",
                     "Not enough free space.\n    Required:  3600 MB\n    Available: 12 MB\n\nChoose & try.");
        quit.join();
    }
}

// On a slow machine, a window may take long to open.
TEST(NativeDialogs, EndRequestReachesOpeningDialog) {
    struct CStubborn final : OsDialog {
        // Ends the dialog with 1 on a tick. If Run returns 0 all the same, the request made
        // between Create and Run was not lost.
        void OnTick() override { End(1); }
    };
    TestUseOffscreenDriver();
    for (void (*const end)() : {OsDialogEndAll, ExeQuit}) {
        constexpr DialogControl BUTTON = {DIALOG_OK, DIALOG_BUTTON, 0, 0, 0, 50, 14};
        CStubborn dialog;
        dialog.Create("Slow", {50, 14}, &BUTTON, 1);
        end();
        EXPECT_EQ(dialog.Run(), 0u);
    }
}

}  // namespace
