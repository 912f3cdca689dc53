// The whole program, as a player meets it: his screen, his keys, his mouse.
#include "testlib/process.h"
#include "testlib/screen.h"
#include <filesystem>

// A copy of the program and its content in a home of its own: a data archive serves one program at a time.
class Program {
public:
    explicit Program(const std::string & start = "exec ./Qv.exe", bool hasDisplay = true)  // in that home
        : m_process(Prepare() + start, Environment(hasDisplay)) {}
    i32         Wait() { return m_process.Wait(); }
    std::string Errors() const { return m_process.Output(); }
    bool        Says(const char * words) const { return m_process.Says(words); }
    bool HasCrashed() const { return std::filesystem::exists(m_home.File("Documents/Thalvenar/Crash.dmp")); }

private:
    std::string Prepare() const {
        const std::filesystem::path built =
            std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
        std::filesystem::copy_file(built / "Qv.exe", m_home.File("Qv.exe"));
        std::filesystem::copy_file(built / "sandbox.dat", m_home.File("Qv.dat"));
        return "cd; ";
    }
    std::vector<std::string> Environment(bool hasDisplay) const {
        std::vector<std::string> changes = {"HOME=" + m_home.Path(), "XDG_DATA_HOME",  "XDG_CONFIG_HOME",
                                            "XDG_STATE_HOME",        "XDG_CACHE_HOME", "XDG_RUNTIME_DIR"};
        if (!hasDisplay) changes.insert(changes.end(), {"DISPLAY", "WAYLAND_DISPLAY", "SDL_VIDEODRIVER"});
        return changes;
    }

    TestFolder  m_home;
    TestProcess m_process;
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
    return TestUntil([&] { return condition(screen.Read(MIDDLE)); });
}

TEST(SandboxProgram, FollowsThePlayerAndEndsWithItsWindow) {
    const TestScreen       screen;
    Program                program;
    const std::vector<u32> empty = screen.Read(MIDDLE);
    ASSERT_TRUE(Until(screen, [&](const auto & now) { return Difference(now, empty) > 95; }))
        << program.Errors();

    // The eye drifts until it is led. Then water and clouds change less than 30 percent of what is seen.
    screen.Command("mousemove 640 400 click 1");
    const std::vector<u32> start = screen.Read(MIDDLE);
    screen.Command("click 4 click 4 click 4 click 4 click 4 click 4");
    EXPECT_TRUE(Until(screen, [&](const auto & now) { return Difference(now, start) > 40; })) << "wheel";
    screen.Command("click 5 click 5 click 5 click 5 click 5 click 5");
    EXPECT_TRUE(Until(screen, [&](const auto & now) { return Difference(now, start) < 35; })) << "and back";
    const std::vector<u32> near = screen.Read(MIDDLE);
    screen.Command("mousedown 1");
    const auto hasTurned = [&](const auto & now) {  // the hand goes on, until the program has taken the mouse
        if (Difference(now, near) > 60) return true;
        screen.Command("mousemove_relative 20 0");
        return false;
    };
    EXPECT_TRUE(Until(screen, hasTurned)) << "mouse";
    screen.Command("mouseup 1");
    const std::vector<u32> turned = screen.Read(MIDDLE);
    screen.Command("keydown s");
    EXPECT_TRUE(Until(screen, [&](const auto & now) { return Difference(now, turned) > 50; })) << "keys";
    screen.Command("keyup s");
    TestWritePicture("sandbox_played", screen.Read({0, 0, 1280, 800}).data(), 1280, 800);

    screen.Command("key alt+F4");
    EXPECT_EQ(program.Wait(), 0) << program.Errors();
}

// The server draws the pointer into the screen's memory.
static bool ShowsPointer(const std::vector<u32> & middle, u32 x, u32 y) {
    const auto red = [&](u32 right, u32 down) {
        return middle[(y + down - MIDDLE.top) * MIDDLE.Width() + x + right - MIDDLE.left] >> 16 & 0xFF;
    };
    for (u32 down = 10; down < 18; ++down)
        if (red(0, down) > 0x30 || red(2, down) < 0xD0) return false;  // its rim, and the gold beside it
    return true;
}

TEST(SandboxProgram, KeepsItsPointer) {
    const TestScreen screen;
    Program          program;
    const auto       isShown = [](const auto & now) { return ShowsPointer(now, 600, 500); };
    const auto       isHidden = [&](const auto & now) { return !isShown(now); };
    screen.Command("mousemove 600 500");
    ASSERT_TRUE(Until(screen, isShown)) << program.Errors();
    TestWritePicture("sandbox_pointer", screen.Read(MIDDLE).data(), MIDDLE.Width(), MIDDLE.Height());

    screen.Command("mousedown 1");
    EXPECT_TRUE(Until(screen, isHidden)) << "looking around";
    screen.Command("mouseup 1");
    EXPECT_TRUE(Until(screen, isShown)) << "where it was";

    screen.Command("key F11");
    const auto isFull = [&](const auto &) { return screen.Read({0, 0, 1, 1})[0] != 0xFF000000; };
    ASSERT_TRUE(Until(screen, isFull));
    // The change takes it along with the window's corner, at a time of its own.
    const auto isBack = [&](const auto & now) {
        screen.Command("mousemove 600 500");
        return isShown(now);
    };
    EXPECT_TRUE(Until(screen, isBack)) << "full screen";
}

// A session that is closed, or a window that is killed, is no fault of the program's.
TEST(SandboxProgram, EndsWithItsDisplay) {
    const TestScreen       screen;
    const std::vector<u32> empty = screen.Read(MIDDLE);
    Program                program;
    ASSERT_TRUE(Until(screen, [&](const auto & now) { return Difference(now, empty) > 95; }))
        << program.Errors();
    screen.Command("search --onlyvisible --name '^Thalvenar$' windowkill");
    EXPECT_EQ(program.Wait(), 1);
    EXPECT_TRUE(program.Says("display is gone")) << program.Errors();
    EXPECT_FALSE(program.HasCrashed());
}

TEST(SandboxProgram, SaysWhyItCannotRun) {
    static constexpr struct {
        const char * start;
        const char * words;
    } CASES[] = {
        {"./Qv.exe", "SDL_VIDEODRIVER=offscreen"},
        {"SDL_VIDEODRIVER=offscreen MESA_GL_VERSION_OVERRIDE=2.1 ./Qv.exe", "OpenGL 3.3"},
        {"rm Qv.dat; ./Qv.exe", "content is missing"},
        {"rm Qv.dat; mkdir Qv.dat; ./Qv.exe", "/Qv.dat\nYou may not write"},
        {"flock Qv.dat ./Qv.exe", "Another program is using it"},
    };
    for (const auto & each : CASES) {
        Program program(each.start, false);
        EXPECT_EQ(program.Wait(), 1) << each.start;
        EXPECT_TRUE(program.Says(each.words)) << each.start << '\n' << program.Errors();
        EXPECT_FALSE(program.HasCrashed()) << each.start;
    }
}

TEST(SandboxProgram, SaysThatTheDiskIsFull) {
    if (std::system("unshare -rm mount -t tmpfs none /mnt 2>/dev/null")) GTEST_SKIP() << "no disk of our own";
    // A second process says it: the pipe waits for that one too.
    Program program("mkdir disk; unshare -rm sh -c 'mount -t tmpfs -o size=64m none disk; cp Qv.exe disk; "
                    "cat /dev/zero >disk/rest 2>&-; disk/Qv.exe; echo code $?' 2>&1 | cat >&2",
                    false);
    program.Wait();
    EXPECT_TRUE(program.Says("Disk full!") && program.Says("code 1")) << program.Errors();
}
