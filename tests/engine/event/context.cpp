// Complete runs of the event loop with a test clock.
#include "base/os/exe/error.h"
#include "base/os/exe/ops.h"
#include "base/os/system/appinfo.h"
#include "base/os/system/exetime.h"
#include "base/os/system/sysinfo.h"
#include "base/rtl/prop.h"
#include "base/rtl/random.h"
#include "base/rtl/time.h"
#include "engine/event/event.h"
#include "engine/event/evtplayback.h"
#include "engine/event/evtrecord.h"
#include "testlib/manualpump.h"
#include "testlib/path.h"
#include "testlib/test.h"
#include <array>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

static std::atomic<u64> s_clockMs = 1000, s_sleptMs = 0;

static u64 Calendar() { return TIME_EPOCH + (s_clockMs + s_sleptMs) * TIME_UNITS_PER_MS; }
static const ExeTimeSource CLOCK = {[] { return static_cast<u32>(s_clockMs); }, Calendar,
                                    [] { return s_clockMs * 1000000; }, 1000000000};

static void InstallTestClock() {  // and blocks the workers; starts threads, so no fork after this
    ExeTimeSetSource(&CLOCK);
    BlockWorkers();
}

static EventContext * s_context;
static u64 s_hash;
static u32 s_ticks, s_outOfSync;

static void AddToHash(u64 value) { s_hash = (s_hash ^ value) * 0x100000001B3u; }

static void OnTimer(const EventHdr *, const void * data) {
    AddToHash(TimeGetMs());
    AddToHash(reinterpret_cast<uptr>(static_cast<const EventTimerData *>(data)->param));
}

static void OnApp(const EventHdr * hdr, const void * data) {
    AddToHash(hdr->bytes);
    for (u32 i = 0; i < hdr->bytes; ++i) AddToHash(static_cast<const u8 *>(data)[i]);
    EventSetTimer(RandomFloatRange(0, 0.2f), OnTimer, reinterpret_cast<void *>(uptr{s_ticks}));
}

static void OnTick(const EventHdr * hdr, const void *) {
    auto * result = static_cast<EventTickResult *>(hdr->param);
    if (!EventIsPlayback()) EXPECT_LE(Calendar() - TimeGetRealTime(), 2 * TIME_UNITS_PER_SECOND);
    AddToHash(TimeGetRealTime());
    result->check0 = static_cast<u32>(s_hash);
    result->check1 = ++s_ticks;
}

static void OnCreate(const EventHdr *, const void * data) {
    const auto * create = static_cast<const EventCreate *>(data);
    EXPECT_EQ(create->bytes, 12u);
    RandomSeed(static_cast<u32>(create->realTime), 1);
    EventSetHandler(EVENT_TICK, OnTick);
    EventSetHandler(EVENT_APP, OnApp);
    EventSetHandler(EVENT_OUT_OF_SYNC, [](const EventHdr *, const void *) { ++s_outOfSync; });
}

static bool Pump() {  // runs the idle procedures once; false after the context has ended
    PumpEvents();
    return s_context != nullptr;
}

// A session with posts at random moments, recorded to a file.
static u64 RecordSession(const char16_t * path) {
    static constexpr char START[12] = "user\0secret";
    InstallTestClock();
    s_context = EventContextCreateInteractive(OnCreate, sizeof(START), START, path, [](void * data, u32) {
        std::memset(static_cast<char *>(data) + 5, 0, 6);
    });
    EventSetEndHook([] { s_context = nullptr; });
    TestRandom random;
    for (u32 step = 0; step < 500; ++step) {
        constexpr u32 SUSPENDED_MS = 8 * 3600 * 1000;
        if (step == 300) s_sleptMs = SUSPENDED_MS;  // the computer was suspended
        s_clockMs += random.Below(40);
        u8 data[100];
        random.Fill(data, sizeof(data));
        for (u32 posts = random.Below(4); posts; --posts)
            EXPECT_TRUE(EventPost(s_context, EVENT_IS_RECORDED, step, data, random.Below(100)));
        Pump();
    }
    EventQuit();
    while (Pump()) {
    }
    return s_hash;
}

TEST(EventContext, PlaybackRepeatsRecordedSession) {
    const TestFolder folder;
    const std::string system = folder.File("run.rec");
    const std::u16string path = ToProgramPath(system);

    int results[2];
    ASSERT_EQ(pipe(results), 0);
    if (const pid_t child = fork(); !child) {
        const u64 hash = RecordSession(path.c_str());
        _exit(write(results[1], &hash, 8) == 8 && !testing::Test::HasFailure() ? 0 : 1);
    } else {
        int status;
        waitpid(child, &status, 0);
        ASSERT_EQ(status, 0);
    }
    u64 recorded;
    ASSERT_EQ(read(results[0], &recorded, 8), 8);
    const std::vector<u8> file = TestReadFile(system);
    ASSERT_GT(file.size(), 10000u);
    const std::string_view text(reinterpret_cast<const char *>(file.data()), file.size());
    EXPECT_NE(text.find("user"), text.npos);
    EXPECT_EQ(text.find("secret"), text.npos);

    s_clockMs = 987654;  // played back at another time
    InstallTestClock();
    s_context = EventContextCreatePlayback(OnCreate, path.c_str());
    EventSetEndHook([] { s_context = nullptr; });
    while (Pump()) s_clockMs += 1;
    EXPECT_EQ(s_hash, recorded);
    EXPECT_GT(s_ticks, 450u);
    EXPECT_EQ(s_outOfSync, 0u);
}

// A playback stream that arrives in chunks, which may split entries.
struct ChunkedSource : EventPlaybackSource {
    EventRecorder recorder;
    EventContext * context = nullptr;
    u32 sent = 0;

    template <class T>
    void Add(u32 id, const T & data) {
        recorder.Append({.id = id, .bytes = sizeof(data), .isExternal = true, .data = &data});
    }
    void Attach(EventContext * owner) override { context = owner; }
    bool Feed(u32 waitingBytes) override {
        constexpr u32 MAX_CHUNK_BYTES = 20;  // longer than any entry of these tests
        if (waitingBytes) return true;
        const u32 remainingEntries = recorder.Entries().Count() - sent;
        sent += EventPostStream(context, recorder.Entries().Data() + sent,
                                std::min(remainingEntries, MAX_CHUNK_BYTES));
        return remainingEntries;
    }
};

static EventContext * Play(ChunkedSource * source, EventHandlerProc onTick) {
    static EventHandlerProc s_onTick;
    s_onTick = onTick;
    InstallTestClock();
    const auto create = [](const EventHdr *, const void *) {
        EventSetHandler(EVENT_TICK, s_onTick);
        EventSetHandler(EVENT_QUIT, [](const EventHdr *, const void *) { s_context = nullptr; });
    };
    return s_context = EventContextCreate(
               {.kind = EVENT_CONTEXT_PLAYBACK, .createHandler = create, .source = source});
}

TEST(EventContext, PlaybackWaitsForTimesAndSignals) {
    auto * source = new ChunkedSource;
    source->Add(EVENT_CREATE, EventCreate{TIME_EPOCH, 5000, 0});
    source->Add(EVENT_TIME, u32{100});
    source->Add(EVENT_TICK, u32{100});
    source->Add(EVENT_SIGNAL, u32{3});
    source->Add(EVENT_TIME, u32{50});
    source->Add(EVENT_TICK, u32{50});
    Play(source, [](const EventHdr *, const void *) { ++s_ticks; });
    const auto ticksAfter = [](u32 milliseconds) {
        s_clockMs += milliseconds;
        for (u32 i = 0; i < 10; ++i) Pump();
        return s_ticks;
    };
    EXPECT_EQ(ticksAfter(99), 0u);
    EXPECT_EQ(ticksAfter(1), 1u);
    EXPECT_EQ(ticksAfter(1000), 1u);
    EventSignal(s_context, 3);
    EXPECT_EQ(ticksAfter(0), 2u);
    EXPECT_FALSE(s_context);  // ends after the last entry
}

TEST(EventContext, WaitingPlaybackCanQuit) {
    auto * source = new ChunkedSource;
    source->Add(EVENT_CREATE, EventCreate{TIME_EPOCH, 5000, 0});
    source->Add(EVENT_TICK, u32{0});
    source->Add(EVENT_SIGNAL, u32{3});  // is never sent
    Play(source, [](const EventHdr *, const void *) { EventPostQuit(); });
    for (u32 i = 0; i < 10; ++i) Pump();
    EXPECT_FALSE(s_context);
}

TEST(EventContext, WindowlessContextSleepsUntilNextEvent) {
    InstallTestClock();
    static u32 s_timers, s_posts;
    const EventContext * const context = s_context =
        EventContextCreate({.createHandler = [](const EventHdr *, const void *) {
            EventSetTimer(0.5f, [](const EventHdr *, const void *) { ++s_timers; }, nullptr);
            EventSetHandler(EVENT_TICK, [](const EventHdr * hdr, const void *) {
                static_cast<EventTickResult *>(hdr->param)->waitMs = 100;
                ++s_ticks;
            });
            EventSetHandler(EVENT_APP, [](const EventHdr *, const void *) { ++s_posts; });
            EventSetHandler(EVENT_QUIT, [](const EventHdr *, const void *) { s_context = nullptr; });
        }});
    const auto getCountsAfter = [](u32 milliseconds) {  // the counts after this time
        s_clockMs += milliseconds;
        for (u32 i = 0; i < 5; ++i) Pump();
        return std::array{s_timers, s_posts, s_ticks};
    };
    EXPECT_EQ(getCountsAfter(0), (std::array{0u, 0u, 0u}));
    EXPECT_EQ(getCountsAfter(499), (std::array{0u, 0u, 0u}));
    EXPECT_EQ(getCountsAfter(1), (std::array{1u, 0u, 1u}));
    EXPECT_EQ(getCountsAfter(99), (std::array{1u, 0u, 1u}));
    EXPECT_EQ(getCountsAfter(1), (std::array{1u, 0u, 2u}));
    EXPECT_TRUE(EventPost(s_context, EVENT_ALSO_IN_PLAYBACK, 0, nullptr, 0));
    EXPECT_EQ(getCountsAfter(0), (std::array{1u, 1u, 3u}));
    EventQuit();
    getCountsAfter(0);
    EXPECT_FALSE(s_context);
    // Other threads may still hold the pointer.
    EXPECT_FALSE(EventPost(const_cast<EventContext *>(context), EVENT_ALSO_IN_PLAYBACK, 0, nullptr, 0));
}

// The program is asked to quit while its first context is being created.
TEST(EventContext, QuitDuringCreationEndsNormally) {
    InstallTestClock();
    PropRegisterCreate(PROP_AGENT, [] {
        EventQuit();
        return uptr{0};
    });
    EXPECT_TRUE(EventContextCreate({}));
    EXPECT_FALSE(ExeIsQuitRequested()) << "the program waits for it";
    for (u32 i = 0; i < 5; ++i) PumpEvents();
    EXPECT_TRUE(ExeIsQuitRequested());
    EXPECT_FALSE(EventContextCreate({}));
}

TEST(EventContext, CrashLogsMapAndSavesGameRecord) {
    const TestFolder folder;
    const pid_t child = fork();
    if (!child) {
        ErrorInstall({}, nullptr);
        InstallTestClock();
        OsSetDataFolder(ToProgramPath(folder.Path()).c_str());
        const auto create = [](const EventHdr *, const void *) {
            EventSetMapId(7);
            EventSetHandler(EVENT_APP, [](const EventHdr *, const void *) { ASSERT(!"here"); });
        };
        EventContext * context =
            EventContextCreateInteractive(create, 0, nullptr, ToProgramPath(folder.File("run.rec")).c_str());
        PumpEvents();
        s_clockMs += 3723000;
        EventPost(context, EVENT_ALSO_IN_PLAYBACK, 0, nullptr, 0);
        PumpEvents();
        _exit(9);
    }
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(WEXITSTATUS(status), 1);
    const std::vector<u8> log = TestReadFile(folder.File("Velloran.log"));
    const std::string_view text(reinterpret_cast<const char *>(log.data()), log.size());
    EXPECT_NE(text.find("MapId: 7"), text.npos);
    EXPECT_NE(text.find("ElapsedTime: 01:02:03"), text.npos);
    EXPECT_NE(text.find("(1) Saved game record '"), text.npos);
    EXPECT_GT(TestReadFile(folder.File("run.rec")).size(), 8u);
}

TEST(EventContext, HandlersCanChangeDuringDispatch) {
    InstallTestClock();
    static std::string s_order;
    static constexpr auto LOW = [](const EventHdr *, const void *) { s_order += 'l'; };
    static constexpr auto SELF = [](const EventHdr *, const void *) {};
    static EventHandlerProc s_removing = [](const EventHdr *, const void *) {
        s_order += 'r';
        EventRemoveHandler(EVENT_APP, s_removing);
        EventRemoveHandler(EVENT_APP, LOW);
        EventSetHandler(EVENT_APP, [](const EventHdr * hdr, const void *) {
            s_order += 'n';
            *hdr->stop = true;
        });
        EventSetHandler(EVENT_APP, SELF, -1);
    };
    s_context = EventContextCreateInteractive(
        [](const EventHdr *, const void *) {
            EventSetHandler(EVENT_APP, s_removing);
            EventSetHandler(EVENT_APP, LOW);
            EventSetHandler(EVENT_APP, [](const EventHdr *, const void *) { s_order += 'h'; }, 1);
        },
        0, nullptr);
    EventSetEndHook([] { s_context = nullptr; });
    Pump();
    EventPost(s_context, EVENT_ALSO_IN_PLAYBACK, 0, nullptr, 0);
    EventPost(s_context, EVENT_ALSO_IN_PLAYBACK, 0, nullptr, 0);
    s_clockMs += 1;
    Pump();
    EXPECT_EQ(s_order, "hrnhn");
    EventQuit();
    while (Pump()) {
    }
    EXPECT_FALSE(EventContextCreateInteractive(LOW, 0, nullptr));  // the program is quitting
}

TEST(EventContext, ConcurrentPostsAllArrive) {
    static std::atomic<u32> s_handled;
    static std::atomic<bool> s_isOver;
    BlockWorkers();
    s_context = EventContextCreateInteractive(
        [](const EventHdr *, const void *) {
            EventSetHandler(EVENT_APP, [](const EventHdr *, const void *) { ++s_handled; });
        },
        0, nullptr);
    EventSetEndHook([] { s_isOver = true; });
    EventSetFrameRateLimit(1000);
    EventContext * context = s_context;
    std::vector<std::thread> threads;
    for (u32 worker = 1; worker <= 2; ++worker)
        threads.emplace_back([worker] {
            while (!s_isOver) PumpEvents(worker);
        });
    for (u32 t = 0; t < 4; ++t)
        threads.emplace_back([context] {
            for (u32 i = 0; i < 2000; ++i)
                ASSERT_TRUE(EventPost(context, EVENT_ALSO_IN_PLAYBACK, i, nullptr, 0));
        });
    for (u32 t = 2; t < threads.size(); ++t) threads[t].join();
    while (s_handled < 8000) std::this_thread::yield();
    EventQuit();
    threads[0].join();
    threads[1].join();
    EXPECT_EQ(s_handled, 8000u);
}
