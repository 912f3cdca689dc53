// The whole program, as a player meets it: his screen, his keys, his mouse.
#include "testlib/process.h"
#include "testlib/screen.h"
#include <cstdlib>
#include <filesystem>

// A copy of the program and its content in a home of its own: a data archive serves one program at a time.
class Program {
public:
    explicit Program(const std::string & start = "exec ./Qv.exe", bool hasDisplay = true)  // in that home
        : m_process(Prepare() + start, Environment(hasDisplay)) {}
    i32 Wait() { return m_process.Wait(); }
    std::string Errors() const { return m_process.Output(); }
    bool Says(const char * words) const { return m_process.Says(words); }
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

    TestFolder m_home;
    TestProcess m_process;
};

TEST(SandboxProgram, EndsWithItsWindow) {
    const TestScreen screen;
    Program program;
    ASSERT_NE(screen.AwaitActive("Thalvenar"), "") << program.Errors();
    TestWriteImage("sandbox_program", screen.Read({0, 0, 1280, 800}).data(), 1280, 800);
    screen.Command("key alt+F4");
    EXPECT_EQ(program.Wait(), 0) << program.Errors();
}

// A session that is closed, or a window that is killed, is no fault of the program's.
TEST(SandboxProgram, EndsWithItsDisplay) {
    const TestScreen screen;
    Program program;
    ASSERT_NE(screen.AwaitActive("Thalvenar"), "") << program.Errors();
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
        {"SDL_VIDEODRIVER=offscreen MESA_EXTENSION_OVERRIDE=-GL_EXT_texture_compression_s3tc ./Qv.exe",
         "S3TC"},
        {"rm Qv.dat; ./Qv.exe", "content is missing"},
        {"rm Qv.dat; mkdir Qv.dat; ./Qv.exe", "/Qv.dat\nYou have no permission to write"},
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
