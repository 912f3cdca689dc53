// The whole program, as a player meets it: his screen, his keys, his mouse.
#include "testlib/screen.h"
#include <chrono>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <spawn.h>
#include <sstream>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

class Program {
public:
    explicit Program(bool withContent = true) {
        setenv("HOME", m_home.Path().c_str(), 1);
        for (const char * name :
             {"XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_STATE_HOME", "XDG_CACHE_HOME", "XDG_RUNTIME_DIR"})
            unsetenv(name);
        // A copy: only one program at a time may use a data archive.
        const std::filesystem::path built =
            std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
        const std::string path = m_home.File("Qv.exe");
        std::filesystem::copy_file(built / "Qv.exe", path);
        if (withContent) std::filesystem::copy_file(built / "sandbox.dat", m_home.File("Qv.dat"));
        const char * const         arguments[] = {path.c_str(), nullptr};
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_addopen(&actions, 2, m_home.File("errors").c_str(), O_WRONLY | O_CREAT,
                                         0600);
        posix_spawn(&m_process, path.c_str(), &actions, nullptr, const_cast<char **>(arguments), environ);
        posix_spawn_file_actions_destroy(&actions);
    }
    ~Program() {
        if (m_process > 0) kill(m_process, SIGKILL), waitpid(m_process, nullptr, 0);
    }
    i32 Wait() {  // its exit code
        int status = 0;
        waitpid(m_process, &status, 0);
        m_process = 0;
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    std::string Errors() const {
        std::ostringstream text;
        text << std::ifstream(m_home.File("errors")).rdbuf();
        return text.str();
    }

private:
    TestFolder m_home;
    pid_t      m_process = 0;
};

static const HostRect MIDDLE = {440, 200, 840, 600};  // of the screen, and so of the window

static u32 Difference(const std::vector<u32> & a,
                      const std::vector<u32> & b) {  // of all that is seen, in percent
    usize different = 0;
    for (usize i = 0; i < a.size(); ++i) {
        const i32 green = static_cast<i32>(a[i] >> 8 & 0xFF) - static_cast<i32>(b[i] >> 8 & 0xFF);
        different += std::abs(green) > 12;
    }
    return static_cast<u32>(different * 100 / a.size());
}

template <class Condition>
static bool Until(const TestScreen & screen, Condition condition) {
    for (u32 i = 0; i < 600; ++i) {
        if (condition(screen.Read(MIDDLE))) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    return false;
}

TEST(SandboxProgram, FollowsThePlayerAndEndsWithItsWindow) {
    const TestScreen       screen;
    Program                program;
    const std::vector<u32> empty = screen.Read(MIDDLE);
    ASSERT_TRUE(Until(screen, [&](const auto & now) { return Difference(now, empty) > 95; }))
        << program.Errors();

    const std::vector<u32> start = screen.Read(MIDDLE);
    screen.Command("mousemove 640 400 click 4 click 4 click 4 click 4 click 4 click 4");
    EXPECT_TRUE(Until(screen, [&](const auto & now) { return Difference(now, start) > 60; })) << "wheel";
    const std::vector<u32> near = screen.Read(MIDDLE);
    screen.Command("mousedown 1 sleep 0.2 mousemove_relative 150 0 sleep 0.1 mousemove_relative 150 0 sleep "
                   "0.1 mouseup 1");
    EXPECT_TRUE(Until(screen, [&](const auto & now) { return Difference(now, near) > 60; })) << "mouse";
    const std::vector<u32> turned = screen.Read(MIDDLE);
    screen.Command("keydown s");
    EXPECT_TRUE(Until(screen, [&](const auto & now) { return Difference(now, turned) > 50; })) << "keys";
    screen.Command("keyup s");
    TestWritePicture("sandbox_played", screen.Read({0, 0, 1280, 800}).data(), 1280, 800);

    screen.Command("key alt+F4");
    EXPECT_EQ(program.Wait(), 0) << program.Errors();
}

TEST(SandboxProgram, SaysWhatIsMissing) {
    unsetenv("DISPLAY");
    unsetenv("WAYLAND_DISPLAY");
    unsetenv("SDL_VIDEODRIVER");
    Program withoutDisplay;
    EXPECT_EQ(withoutDisplay.Wait(), 1);
    EXPECT_NE(withoutDisplay.Errors().find("SDL_VIDEODRIVER=offscreen"), std::string::npos);
    Program withoutContent(false);
    EXPECT_EQ(withoutContent.Wait(), 1);
    EXPECT_NE(withoutContent.Errors().find("content is missing"), std::string::npos);
}
