// What a frame of the scene costs beside the device's own work, and how soon a player sees the first one.
#include "bench.h"
#include "host/system/clock.h"
#include "sandbox/session/session.h"
#include "testlib/devicerecord.h"
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <sys/wait.h>
#include <unistd.h>

static constexpr u32 FRAME_MS = 16;

static f64 Seconds() { return static_cast<f64>(HostCounter()) / HOST_COUNTER_FREQUENCY; }

// Turns the system path into the program's form: /opt/a/sandbox.dat becomes C:\opt\a\sandbox.dat.
static std::u16string Archive() {  // beside the benchmark
    std::u16string path = u"C:";
    for (const char c :
         (std::filesystem::read_symlink("/proc/self/exe").parent_path() / "sandbox.dat").string())
        path += c == '/' ? u'\\' : static_cast<char16_t>(c);
    return path;
}

// In a process of its own: one holds one session.
BENCH(Start) {
    constexpr f64 WANTED_SECONDS = 1;
    f64           fastest = 1e9;
    // Set before the fork, so each child inherits it and SDL opens no visible window.
    setenv("SDL_VIDEODRIVER", "offscreen", 1);
    for (u32 i = 0; i < 3; ++i) {
        // The measured time runs from before the fork until the child has ended, so it includes
        // making the process. The fastest of three runs counts.
        const f64 start = Seconds();
        if (const pid_t child = fork(); !child) {
            const std::u16string archive = Archive();
            Session              session({archive.c_str()});
            session.Load();
            // Leaves without destructors or exit handlers, so closing the session is not measured,
            // and the child never goes on with the parent's loop.
            _exit(0);
        } else {
            waitpid(child, nullptr, 0);
        }
        fastest = std::min(fastest, Seconds() - start);
    }
    BenchReport("sandbox_starts_per_s", 1 / fastest, 1 / WANTED_SECONDS, 1);
}

BENCH(Frame) {
    constexpr f64 WANTED_SECONDS = 0.001;
    setenv("SDL_VIDEODRIVER", "offscreen", 1);
    DeviceRecordStart();
    DeviceRecordKeep(false, false);
    const std::u16string archive = Archive();
    Session              session({archive.c_str()});
    session.Load();
    f64 fastest = 1;
    // Measures blocks of 100 frames and keeps the block with the best average, which hides
    // interruptions by other processes. The clock is checked between blocks, so the last one may
    // run past the end.
    for (const f64 end = Seconds() + BenchSeconds(); Seconds() < end;) {
        constexpr u32 FRAMES = 100;
        const f64     start = Seconds();
        for (u32 i = 0; i < FRAMES; ++i) session.Step(FRAME_MS);
        fastest = std::min(fastest, (Seconds() - start) / FRAMES);
    }
    BenchReport("sandbox_frames_per_s", 1 / fastest, 1 / WANTED_SECONDS, 1);
}
