/*
 * Checks what OsSingleInstance answers when a process with the same name already runs: it shows
 * that window, reports another desktop or a hang, or takes over once the other has ended.
 * FirstInstance forks the process that holds the name, and the test process then asks as the
 * second. The fixture directs the runtime folder to a test folder, where the locks and sockets are
 * found.
 */
#include "base/os/exe/instance.h"
#include "base/os/exe/ops.h"
#include "base/os/system/exetime.h"
#include "host/window/window.h"
#include "testlib/test.h"
#include <csignal>
#include <cstdlib>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

// Another process that is the first instance, with or without a window.
class FirstInstance {
public:
    explicit FirstInstance(const char16_t * windowTitle, bool isVisible = true) {
        EXPECT_EQ(pipe(m_ready), 0);
        m_process = fork();
        if (m_process) {
            // Blocks until the child has claimed the name, so a test cannot ask too early.
            char isFirst = 0;
            EXPECT_EQ(read(m_ready[0], &isFirst, 1), 1);
            EXPECT_TRUE(isFirst);
            return;
        }
        if (windowTitle)
            HostWindowCreate({.title = windowTitle,
                              .style = HOST_WINDOW_FRAMED,
                              .frame = {0, 0, 100, 100},
                              .visible = isVisible,
                              .proc = HostWindowDefaultProc});
        const char isFirst = OsSingleInstance(u"The Game") == OS_INSTANCE_FIRST;
        // The child must stay alive, since its claim ends with it.
        if (write(m_ready[1], &isFirst, 1) == 1) pause();
        _exit(0);
    }
    ~FirstInstance() {
        End();
        close(m_ready[0]);
        close(m_ready[1]);
    }
    void Hang() {
        kill(m_process, SIGSTOP);
        // Returns once the child has really stopped.
        waitpid(m_process, nullptr, WUNTRACED);
    }
    void End() {
        // A test may call End before the destructor does. With a process id of 0, kill would
        // signal the whole process group.
        if (!m_process) return;
        kill(m_process, SIGKILL);
        waitpid(m_process, nullptr, 0);
        m_process = 0;
    }

private:
    int m_ready[2];
    pid_t m_process;
};

struct SingleInstanceTest : testing::Test {
    SingleInstanceTest() {
        setenv("SDL_VIDEODRIVER", "offscreen", 1);
        setenv("XDG_RUNTIME_DIR", folder.Path().c_str(), 1);
    }
    const TestFolder folder;
};

TEST_F(SingleInstanceTest, SecondInstanceShowsFirstWindow) {
    // The second title differs from the instance name, so the window cannot be found by title.
    for (const char16_t * title : {u"The Game", u"Where shall it live?"}) {
        FirstInstance secondInstance(title);
        EXPECT_EQ(OsSingleInstance(u"The Game"), OS_INSTANCE_SHOWN);
    }
    EXPECT_EQ(OsSingleInstance(u"Another Game"), OS_INSTANCE_FIRST);
}

// The window of the first instance is not visible on this desktop.
TEST_F(SingleInstanceTest, SecondInstanceReportsOtherDesktop) {
    // Set before the fork, because the child inherits it. ":7.0" and ":7" name the same display.
    setenv("DISPLAY", ":7.0", 1);
    FirstInstance secondInstance(u"The Game");
    setenv("DISPLAY", ":7", 1);
    EXPECT_EQ(OsSingleInstance(u"The Game"), OS_INSTANCE_SHOWN);
    setenv("DISPLAY", ":10", 1);
    EXPECT_EQ(OsSingleInstance(u"The Game"), OS_INSTANCE_OTHER_DESKTOP);
}

TEST_F(SingleInstanceTest, ReplacesEndingInstance) {
    FirstInstance secondInstance(u"The Game", false);
    std::thread end([&] {
        usleep(300000);  // by then the second instance is waiting
        secondInstance.End();
    });
    EXPECT_EQ(OsSingleInstance(u"The Game"), OS_INSTANCE_FIRST);
    end.join();
}

TEST_F(SingleInstanceTest, StopsWaitingForHangingInstance) {
    FirstInstance secondInstance(u"The Game");
    secondInstance.Hang();
    sockaddr_un address = {AF_UNIX};
    folder.File("Qv/VL-Mutex-Window-The Game.socket").copy(address.sun_path, sizeof(address.sun_path) - 1);
    for (bool isAccepted = true; isAccepted;) {  // fills the queue, as many attempts of the player would
        // Nonblocking, so a full queue gives EAGAIN, which ends the loop, instead of blocking the
        // test.
        const int asker = socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0);
        isAccepted = !connect(asker, reinterpret_cast<sockaddr *>(&address), sizeof(address));
        ASSERT_TRUE(isAccepted || errno == EAGAIN);
        close(asker);
    }
    // Each query advances this clock by 40 seconds, so a long time limit passes without real
    // waiting.
    static u32 s_ms;
    static constexpr ExeTimeSource HASTY = {[] { return s_ms += 40000; }, [] { return u64{0}; },
                                            [] { return u64{0}; }, 1000};
    ExeTimeSetSource(&HASTY);
    EXPECT_EQ(OsSingleInstance(u"The Game"), OS_INSTANCE_HANGS);
}

TEST_F(SingleInstanceTest, StartsWithoutLockFolder) {
    TestWriteFile(folder.File("Qv"), "", 0);  // a file where the folder for locks should be
    EXPECT_EQ(OsSingleInstance(u"The Game"), OS_INSTANCE_FIRST);
}

TEST_F(SingleInstanceTest, QuitStopsWaiting) {
    // Without a window there is nothing to show, so just the request to quit can end the wait.
    FirstInstance secondInstance(nullptr);
    ExeQuit();
    EXPECT_EQ(OsSingleInstance(u"The Game"), OS_INSTANCE_SHOWN);
}
