// Starts the client's program on a virtual screen, and with missing or invalid requirements.
#include "testlib/process.h"
#include "testlib/screen.h"
#include <cstdlib>
#include <filesystem>

// A copy of the program with its content in a temporary home folder, because only one program at a time can open an archive.
class Program {
public:
    // The shell gets "cd; " and then the command. A bare `cd` goes to HOME, which MakeEnvironment
    // points at the temporary folder, so relative names such as Qv.dat mean the copies. `exec`
    // puts the program in the shell's place, so that Wait gets the program's own exit code.
    explicit Program(const std::string & command = "exec ./Qv.exe", bool hasDisplay = true)
        : m_process(CopyProgram() + command, MakeEnvironment(hasDisplay)) {}
    i32 Wait() { return m_process.Wait(); }
    std::string Output() const { return m_process.Output(); }
    bool HasPrinted(const char * text) const { return m_process.HasPrinted(text); }
    // Looks in the temporary home, so it has an answer only while this object lives, and a final
    // one only after Wait.
    bool HasCrashed() const { return std::filesystem::exists(m_home.File("Documents/Thalvenar/Crash.dmp")); }

private:
    std::string CopyProgram() const {
        // Goes up two levels from the running test: /build/tests/run gives /build.
        const std::filesystem::path buildFolder =
            std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
        std::filesystem::copy_file(buildFolder / "Qv.exe", m_home.File("Qv.exe"));
        std::filesystem::copy_file(buildFolder / "sandbox.dat", m_home.File("Qv.dat"));
        return "cd; ";
    }
    std::vector<std::string> MakeEnvironment(bool hasDisplay) const {
        std::vector<std::string> changes = {"HOME=" + m_home.Path(), "XDG_DATA_HOME",  "XDG_CONFIG_HOME",
                                            "XDG_STATE_HOME",        "XDG_CACHE_HOME", "XDG_RUNTIME_DIR"};
        if (!hasDisplay) changes.insert(changes.end(), {"DISPLAY", "WAYLAND_DISPLAY", "SDL_VIDEODRIVER"});
        return changes;
    }

    // Must stay above m_process: members are initialised in this order, and both arguments of
    // m_process already use the folder. It is also destroyed last, after the process object.
    TestFolder m_home;
    TestProcess m_process;
};

TEST(SandboxProgram, ExitsWhenWindowIsClosed) {
    const TestScreen screen;
    Program program;
    ASSERT_NE(screen.WaitForActiveWindow("Thalvenar"), "") << program.Output();
    TestWriteImage("sandbox_program", screen.Capture({0, 0, 1280, 800}).data(), 1280, 800);
    // The key goes to the active window, hence the wait for it above.
    screen.RunXdotool("key alt+F4");
    EXPECT_EQ(program.Wait(), 0) << program.Output();
}

// The end of the desktop session, or of the window's connection, must not write a crash report.
TEST(SandboxProgram, ExitsWithoutCrashReportWhenDisplayIsLost) {
    const TestScreen screen;
    Program program;
    ASSERT_NE(screen.WaitForActiveWindow("Thalvenar"), "") << program.Output();
    // `windowkill` cuts the program's connection to the X server instead of asking it to close, so
    // the expected exit code is 1 and not 0.
    screen.RunXdotool("search --onlyvisible --name '^Thalvenar$' windowkill");
    EXPECT_EQ(program.Wait(), 1);
    EXPECT_TRUE(program.HasPrinted("connection to the display was lost")) << program.Output();
    EXPECT_FALSE(program.HasCrashed());
}

TEST(SandboxProgram, PrintsWhyItCannotStart) {
    static constexpr struct {
        const char * command;
        const char * text;
    } CASES[] = {
        {"./Qv.exe", "SDL_VIDEODRIVER=offscreen"},
        {"SDL_VIDEODRIVER=offscreen MESA_GL_VERSION_OVERRIDE=2.1 ./Qv.exe", "OpenGL 3.3"},
        {"SDL_VIDEODRIVER=offscreen MESA_EXTENSION_OVERRIDE=-GL_EXT_texture_compression_s3tc ./Qv.exe",
         "S3TC"},
        {"rm Qv.dat; ./Qv.exe", "content is missing"},
        {"rm Qv.dat; mkdir Qv.dat; ./Qv.exe", "/Qv.dat\nYou have no permission to write"},
        {"flock Qv.dat ./Qv.exe", "Another program is using it"},
    };
    // Each case gets a new Program, because some delete or replace Qv.dat. `flock` holds its lock
    // on the archive for as long as the program it starts is running.
    for (const auto & testCase : CASES) {
        Program program(testCase.command, false);
        EXPECT_EQ(program.Wait(), 1) << testCase.command;
        EXPECT_TRUE(program.HasPrinted(testCase.text)) << testCase.command << '\n' << program.Output();
        EXPECT_FALSE(program.HasCrashed()) << testCase.command;
    }
}

TEST(SandboxProgram, ReportsFullDisk) {
    // A trial run: in namespaces of its own, an ordinary user may mount, and the mount vanishes
    // with the command. Systems that forbid this skip the test.
    if (std::system("unshare -rm mount -t tmpfs none /mnt 2>/dev/null"))
        GTEST_SKIP() << "cannot mount a disk";
    // A second process of the program prints the message. `cat` waits for both.
    Program program("mkdir disk; unshare -rm sh -c 'mount -t tmpfs -o size=64m none disk; cp Qv.exe disk; "
                    "cat /dev/zero >disk/rest 2>&-; disk/Qv.exe; echo code $?' 2>&1 | cat >&2",
                    false);
    // The result is not checked, because a pipeline ends with the exit code of its last command,
    // here `cat`. The program's own code arrives as text, through `echo code $?`.
    program.Wait();
    EXPECT_TRUE(program.HasPrinted("Disk full!") && program.HasPrinted("code 1")) << program.Output();
}
