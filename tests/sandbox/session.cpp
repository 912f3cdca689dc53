// The scene step by step, on a clock of the test's own.
#include "sandbox/session/session.h"
#include "base/os/input/osinput.h"
#include "base/rtl/handle.h"
#include "engine/gr/core/grdev.h"
#include "testlib/devicerecord.h"
#include "testlib/path.h"
#include "testlib/screen.h"
#include <algorithm>
#include <filesystem>
#include <sanitizer/allocator_interface.h>
#include <sys/wait.h>
#include <unistd.h>

// Runs Session inside the test process and passes each Step its time in milliseconds, so nothing
// depends on how fast the machine is. The tests compare a picture, count the effects of impatient
// key presses, replay a recorded run and look for growth. Each works on its own Archive, declared
// before the Session so that the folder outlives it. Handlers registered through the Session's
// callback report into static variables, which the tests read after stepping.
static constexpr u32 FRAME_MS = 16;

// A copy of its own, since a data archive serves one program at a time.
class Archive {
public:
    Archive() {
        const auto built = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
        std::filesystem::copy_file(built / "sandbox.dat", m_folder.File("Qv.dat"));
    }
    // The file need not exist yet: the replay test asks for "run.rec" before anything has written
    // it.
    std::u16string Path(const char * name = "Qv.dat") const { return Inside(m_folder.File(name)); }

private:
    TestFolder m_folder;
};

TEST(SandboxSession, LooksAsItDid) {
    static constexpr u32    WIDTH = 1024, HEIGHT = 640, SHRINK = 8;
    // Static, because the handler that fills it is a lambda without captures and could not reach
    // an ordinary local.
    static std::vector<u32> s_pixels(WIDTH * HEIGHT);
    TestWithoutScreen();
    const Archive        archive;
    const std::u16string path = archive.Path();
    Session              session(
                     {path.c_str(), nullptr, nullptr, [] {
             EventSetHandler(
                              EVENT_TICK,
                              [](const EventHdr *, const void *) {
                     GrDeviceCaptureFrame(nullptr, GR_FORMAT_ARGB8888, {WIDTH, HEIGHT}, s_pixels.data());
                 },
                              -1);
         }});
    session.Load();
    // Every tick overwrites the pixels, so the picture of the last step is the one that stays.
    for (u32 i = 0; i < 10; ++i) ASSERT_TRUE(session.Step(60));
    TestWritePicture("sandbox", s_pixels.data(), WIDTH, HEIGHT);

    std::vector<u32> small;
    for (u32 y = 0; y < HEIGHT; y += SHRINK) {
        for (u32 x = 0; x < WIDTH; x += SHRINK) {
            u32 sums[3] = {};
            // Averages a block of 8 by 8 pixels for each channel, with i / 8 as the row and i % 8
            // as the column: i = 19 is row 2, column 3. The 1024 by 640 picture becomes 128 by 80,
            // in which tiny differences weigh less.
            for (u32 i = 0; i < SHRINK * SHRINK; ++i)
                for (u32 c = 0; c < 3; ++c)
                    sums[c] += s_pixels[(y + i / SHRINK) * WIDTH + x + i % SHRINK] >> (c * 8) & 0xFF;
            u32 pixel = 0xFF000000;
            for (u32 c = 0; c < 3; ++c) pixel |= sums[c] / (SHRINK * SHRINK) << (c * 8);
            small.push_back(pixel);
        }
    }
    TestWritePicture("sandbox_small", small.data(), WIDTH / SHRINK, HEIGHT / SHRINK);
    EXPECT_LT(TestComparePicture("sandbox_small", small.data(), WIDTH / SHRINK, HEIGHT / SHRINK), 16u);
}

TEST(SandboxSession, ImpatienceChangesTheModeOnce) {
    static constexpr iptr SCAN_F11 = 0x57 << KEY_SCAN_SHIFT;
    TestWithoutScreen();
    DeviceRecordStart();
    const Archive        archive;
    const std::u16string path = archive.Path();
    static u32           s_sizes, s_mode;
    Session              session(
                     {path.c_str(), nullptr, nullptr, [] {
             EventSetHandler(EVENT_WINDOW_SIZE, [](const EventHdr *, const void *) { ++s_sizes; });
             EventSetHandler(
                              EVENT_TICK, [](const EventHdr *, const void *) { s_mode = GrDeviceGetMode(nullptr); }, -1);
         }});
    session.Load();
    // Drops the size events that came up to the end of Load, so that only those caused by the keys
    // count.
    s_sizes = 0;
    // All nine presses are posted before the first step. If each one switched the mode, nine would
    // end in full screen too, as nine is odd, so it is the number of size events that shows the
    // difference.
    for (u32 i = 0; i < 9; ++i)
        for (const u32 message : {WM_KEYDOWN, WM_KEYUP}) OsInputPost({nullptr, message, 0, SCAN_F11});
    for (u32 i = 0; i < 3; ++i) session.Step(FRAME_MS);
    EXPECT_EQ(s_mode, GR_MODE_FULL_SCREEN);
    EXPECT_LE(s_sizes, 2u);
}

// --- a run, and the same run again

static u64 s_hash;
static u32 s_ticks, s_outOfSync;

static void OnEvent(const EventHdr * hdr, const void * data) {
    const u8 * bytes = static_cast<const u8 *>(data);
    // Multiplying after each xor makes the order count as well as the content. The data is hashed
    // as raw bytes, so padding or a pointer inside an event would change the result too.
    s_hash = (s_hash ^ hdr->id) * 0x100000001B3;
    for (u32 i = 0; i < hdr->bytes; ++i) s_hash = (s_hash ^ bytes[i]) * 0x100000001B3;
    s_ticks += hdr->id == EVENT_TICK;
}

static void Listen() {  // not to what the second run's own window says
    for (const u32 id :
         {EVENT_TIME, EVENT_TICK, EVENT_CHAR, EVENT_KEY_DOWN, EVENT_KEY_UP, EVENT_MOUSE_DOWN, EVENT_MOUSE_UP,
          EVENT_MOUSE_MOVE, EVENT_MOUSE_DRAG, EVENT_MOUSE_WHEEL, EVENT_MOUSE_CAPTURE})
        EventSetHandler(id, OnEvent);
    EventSetHandler(EVENT_OUT_OF_SYNC, [](const EventHdr *, const void *) { ++s_outOfSync; });
}

static void Play(TestRandom * random) {  // a player who presses everything
    static constexpr u32 SCANS[] = {0x11, 0x1E, 0x1F, 0x20},
                         BUTTONS[] = {WM_LBUTTONDOWN, WM_LBUTTONUP, WM_RBUTTONDOWN, WM_RBUTTONUP};
    const iptr place =
        MessagePoint(static_cast<i32>(random->Below(1024)), static_cast<i32>(random->Below(640)));
    // Presses and releases are drawn independently, so a release may come without a press. Values
    // 3 and 4 both move the mouse. The wheel's distance is the signed upper half of the word:
    // 0xFF88 is -120.
    switch (random->Below(5)) {
    case 0:
        return OsInputPost({nullptr, random->OneIn(2) ? WM_KEYDOWN : WM_KEYUP, 0,
                            static_cast<iptr>(SCANS[random->Below(4)] << KEY_SCAN_SHIFT)});
    case 1: return OsInputPost({nullptr, BUTTONS[random->Below(4)], 0, place});
    case 2: return OsInputPost({nullptr, WM_MOUSEWHEEL, (random->OneIn(2) ? 120u : 0xFF88u) << 16, place});
    default: return OsInputPost({nullptr, WM_MOUSEMOVE, 0, place});
    }
}

TEST(SandboxSession, RepeatsInAnotherProcess) {
    const Archive        archive;
    const std::u16string path = archive.Path(), record = archive.Path("run.rec");
    int                  results[2];
    ASSERT_EQ(pipe(results), 0);
    TestWithoutScreen();
    DeviceRecordStart();
    DeviceRecordKeep(false, false);
    // The child records and the parent replays. Both start from the same zero counters, and fork
    // gives the child its own copies, so its events never reach the parent's s_hash or s_ticks.
    if (const pid_t child = fork(); !child) {
        {
            TestRandom random;
            Session    session({path.c_str(), record.c_str(), nullptr, Listen});
            for (u32 i = 0; i < 400; ++i) {
                Play(&random);
                session.Step(random.Below(40));
            }
        }
        // The block above has already destroyed the Session, which _exit would not do. _exit also
        // leaves the child's copy of archive undestroyed, so the folder remains for the parent.
        // HasFailure carries failed checks over in the exit code.
        _exit(write(results[1], &s_hash, 8) == 8 && !HasFailure() ? 0 : 1);
    } else {
        int status;
        // Waiting comes first because the archive serves one program at a time. The child cannot
        // block on its write meanwhile, as eight bytes fit into the pipe.
        waitpid(child, &status, 0);
        ASSERT_EQ(status, 0);
    }
    u64 recorded;
    ASSERT_EQ(read(results[0], &recorded, 8), 8);
    {
        Session session({path.c_str(), nullptr, record.c_str(), Listen});
        while (session.Step(1)) {
        }
    }
    EXPECT_EQ(s_hash, recorded);
    // Equal hashes would also result from two runs in which nothing happened, so the replay must
    // show ticks for nearly all of the 400 steps.
    EXPECT_GT(s_ticks, 390u);
    EXPECT_EQ(s_outOfSync, 0u);
}

// --- nothing grows

struct Levels {
    // The initialisers take the readings, so each Levels() is a snapshot of the moment it is made.
    usize memory = __sanitizer_get_current_allocated_bytes();
    usize threads =
        static_cast<usize>(std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}));
    u32 handles = HandleCount();
    u32 objects = DeviceRecordObjects();
};

TEST(SandboxSession, StaysLevel) {
    TestWithoutScreen();
    DeviceRecordStart();
    DeviceRecordKeep(false, false);
    const Archive        archive;
    const std::u16string path = archive.Path();
    Session              session({path.c_str()});
    session.Load();
    // SANDBOX_FRAMES=216000 is an hour.
    const char * wanted = std::getenv("SANDBOX_FRAMES");
    const u32    frames = wanted ? static_cast<u32>(std::atoi(wanted)) : 2000;
    const auto   run = [&](u32 count) {
        for (u32 i = 0; i < count; ++i) session.Step(FRAME_MS);
        return Levels();
    };
    // The first 1000 steps are a warm-up, and the two halves after it are equally long: 1000 steps
    // each by default.
    const Levels before = run(1000), between = run(frames / 2), after = run(frames / 2);
    // An array may find its last size meanwhile, once; what leaks grows all the time.
    const auto grown = [](usize from, usize to) { return to > from ? to - from : 0; };
    // The smaller growth counts. An array that adds 1000000 bytes in one half and none in the
    // other gives 0 and passes; a leak of 50000 in each half gives 50000 and fails.
    EXPECT_LT(std::min(grown(before.memory, between.memory), grown(between.memory, after.memory)), 20000u);
    EXPECT_EQ(after.threads, before.threads);
    EXPECT_NEAR(after.handles, before.handles, 4);
    EXPECT_NEAR(after.objects, before.objects, 8);
}
