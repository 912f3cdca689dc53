// The program's own dialogs as a player meets them: on a screen, with keys and mouse.
#include "base/os/crashdialog.h"
#include "base/os/error.h"
#include "base/os/infolder.h"
#include "base/os/install.h"
#include "base/os/ops.h"
#include "base/os/osdialog.h"
#include "base/os/oswindow.h"
#include "base/os/path.h"
#include "base/rtl/str.h"
#include "host/file.h"
#include "testlib/screen.h"
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <thread>

namespace {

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

constexpr const char * REPORT_TEXTS[ERROR_TEXTS] = {
    "&Send report to Velloran",
    "Don't send",
    "A serious error has occurred that prevents the program from continuing to run; however, your help can "
    "help "
    "prevent this error from occurring in the future by reporting the error to Velloran. Please press the "
    "send "
    "button to report this error.",
    "Your assistance in tracking this error is greatly appreciated, and your email address will not be used "
    "for "
    "any purpose other than in relation to this error report.",
    "&Please enter any notes you think might be helpful to solving this problem.",
    "&Include email reply address",
    "Your error log has been sent to Velloran. Your help is appreciated!",
    "An error prevented your email from being sent to Velloran!",
    "Cancel send:%u",
    "Sho&w details >>",
};

// A message bus would be started beside the screen, and that start hangs when another thread starts a
// program at the same moment.
class CScreen : public TestScreen {
public:
    CScreen() { setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/dev/null", 1); }
};

// The player's side, on a thread of its own: one line a step, with time for the window to answer.
class CPlayer {
public:
    CPlayer(const TestScreen & screen, const char * window, std::vector<std::string> steps)
        : m_thread([&screen, window, steps = std::move(steps)] {
              // Keys go to the window only once it is the active one.
              screen.Command("version >/dev/null; for i in $(seq 600); do [ \"$(xdotool getactivewindow "
                             "getwindowname 2>/dev/null)\" = '" +
                             std::string(window) + "' ] && break; sleep 0.05; done");
              for (const std::string & step : steps) {
                  std::this_thread::sleep_for(std::chrono::milliseconds(150));
                  if (step.starts_with("picture ")) {
                      const HostRect         all = {0, 0, 1280, 800};
                      const std::vector<u32> pixels = screen.Read(all);
                      TestWritePicture(step.c_str() + 8, pixels.data(), 1280, 800);
                  } else {
                      screen.Command(step);
                  }
              }
          }) {}
    ~CPlayer() { m_thread.join(); }

private:
    std::thread m_thread;
};

std::string         s_notes;
bool                s_hasAddress;
u32                 s_polls, s_stops;
constexpr CrashMail MAIL = {
    [](const char * notes, bool includeAddress) {
        s_notes = notes;
        s_hasAddress = includeAddress;
    },
    [] { return ++s_polls < 20 ? CRASH_MAIL_SENDING : CRASH_MAIL_ACCEPTED; },
    [] { ++s_stops; },
};

TEST(NativeDialogs, ACrashReportIsReadAnnotatedAndSent) {
    const CScreen screen;
    ASSERT_TRUE(screen.Works());
    std::string report =
        "*--> Crash <--*\r\nAssertion: index < m_count\r\nFile: base\\rtl\\array.h(57)\r\n\r\n";
    for (u32 i = 0; i < 200; ++i)
        report += "Pc:00000000004A" + std::to_string(1000 + i) + " Fr:0012F3A8 Rt:\r\n";
    const CPlayer player(screen, "Qv.exe",
                         {"type 'I pressed F1 & then it'", "key Return", "type crashed",
                          "picture crash_dialog", "key alt+w", "picture crash_details", "key alt+i",
                          "key alt+s", "picture crash_sending", "version >/dev/null; sleep 1",
                          "picture crash_sent", "key Return"});
    CrashDialogShow({"Qv.exe", report.c_str(), REPORT_TEXTS, MAIL});
    EXPECT_EQ(s_notes, "I pressed F1 & then it\ncrashed");
    EXPECT_FALSE(s_hasAddress);
    EXPECT_EQ(s_stops, 1u);
}

TEST(NativeDialogs, AFolderIsChosen) {
    const CScreen screen;
    ASSERT_TRUE(screen.Works());
    InInitialize(INSTALL_TEXTS);
    char16_t      path[MAX_PATH] = u"C:\\Games";
    const CPlayer player(screen, "Select installation folder",
                         {"picture folder_dialog", "key alt+f", "key Down Down", "picture folder_tree",
                          "key alt+l", "type /dev/null/x", "key Return", "picture folder_refused",
                          "mousemove 380 590 click 1",  // behind the box, which comes back
                          "picture folder_clicked", "key Return", "key Escape"});
    EXPECT_FALSE(InFolderDialog(MAX_PATH, path));
    EXPECT_EQ(std::u16string(path), u"C:\\Games");
}

TEST(NativeDialogs, AQuestionIsAnswered) {
    const CScreen screen;
    ASSERT_TRUE(screen.Works());
    struct {
        const char * title;
        const char * keys;
        bool         answer;
    } const boxes[] = {
        {"First", "key Tab Return", false}, {"Second", "key Return", true}, {"Third", "key Escape", false}};
    for (const auto & box : boxes) {
        const CPlayer player(screen, box.title, {"picture question", box.keys});
        EXPECT_EQ(OsAskBox(box.title, "Remove it & its data?", "Yes, remove everything", "No"), box.answer);
    }
}

// A box that nobody answers does not hold the program when it is to end.
TEST(NativeDialogs, ABoxGoesWithTheProgram) {
    const CScreen screen;
    ASSERT_TRUE(screen.Works());
    for (void (*const end)() : {OsDialogEndAll, ExeQuit}) {
        std::thread quit([&] {
            CPlayer(screen, "Thalvenar", {"picture message_box"});
            end();
        });
        OsMessageBox("Thalvenar",
                     "Not enough free space.\n    Required:  3600 MB\n    Available: 12 MB\n\nChoose & try.");
        quit.join();
    }
}

}  // namespace
