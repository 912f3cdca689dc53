/*
 * Runs the user interface on a clock that stands still between steps. The constructor sets the
 * clock, opens the archive and creates an event context, whose OnCreate starts the interface. Each
 * Step moves the clock and then runs the idle procedures once, as worker 1000. The quit handler
 * clears s_isRunning, which Step returns and the destructor waits for.
 */
#include "sandbox/session/session.h"
#include "base/os/exe/exethread.h"
#include "base/os/system/exetime.h"
#include "base/rtl/time.h"
#include "engine/gr/core/grdev.h"
#include "host/system/thread.h"
#include "qv/ui/uiapi.h"
#include "sandbox/scene/assets.h"
#include <utility>

static constexpr u32 OWN_WORKER = 1000;

static std::atomic<u64> s_ms = 1000;
static bool             s_isRunning;
static void (*s_listen)();
static HArchive s_archive;

// Three readings of one counter: a step of 16 ms moves the last by 16000000 of its 1000000000
// ticks a second.
static const ExeTimeSource CLOCK = {[] { return static_cast<u32>(s_ms); },
                                    [] { return TIME_EPOCH + s_ms * TIME_UNITS_PER_MS; },
                                    [] { return s_ms * 1000000; }, 1000000000};

// The event loop stays with the first worker that runs it; the program's own ones have to wait until then.
static std::atomic<bool> s_isBound;
static u32               HoldWorkers(u32, u32 worker) {
                  while (worker != OWN_WORKER && !s_isBound) HostSleep(1);
    return IDLE_NEVER;
}

static void OnCreate(const EventHdr *, const void *) {
    // Set before UiInitialize, which calls EventQuit when it fails.
    EventSetHandler(EVENT_QUIT, [](const EventHdr *, const void *) {
        UiShutdown();
        s_isRunning = false;
    });
    if (s_listen) s_listen();
    if (!UiInitialize({})) return;
    UiCreateRoot();
    GrDeviceSetParam(nullptr, GR_MODE_WINDOWED, GR_METRIC_FRAME_RATE_CAP, 0);  // time is ours
}

Session::Session(const SessionFiles & files) {
    ExeTimeSetSource(&CLOCK);
    ExeIdleProcAdd(HoldWorkers);
    u32 error;
    s_archive = FileOpenArchive(files.archive, FILE_OPEN_READ, &error);
    if (VERIFY(s_archive)) FileSetDefaultArchive(s_archive);
    s_listen = files.listen;
    s_isRunning = files.playback
                      ? EventContextCreatePlayback(OnCreate, files.playback) != nullptr
                      : EventContextCreateInteractive(OnCreate, 0, nullptr, files.record) != nullptr;
    // This first step binds the event loop to the calling thread while HoldWorkers keeps the
    // others back.
    Step(0);
    s_isBound = true;
    ExeIdleProcRemove(HoldWorkers);
}

bool Session::Step(u32 milliseconds) {
    s_ms += milliseconds;
    ExeRunIdleProcs(ExeTimeGetMs(), OWN_WORKER);
    return s_isRunning;
}

void Session::Load() {
    constexpr u32 FRAMES_BEHIND = 3;  // the last file is drawn, too
    do {
        Step(0);
        HostSleep(20);
    } while (s_archive && !AssetsAreLoaded());
    for (u32 i = 0; i < FRAMES_BEHIND; ++i) Step(0);
}

Session::~Session() {
    EventQuit();
    while (s_isRunning) Step(1);
    // The archive goes last, when UiShutdown has already ended the scene that draws on it.
    FileSetDefaultArchive(nullptr);
    HandleCloseSafe(std::exchange(s_archive, nullptr));
}
