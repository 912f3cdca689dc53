#include "host/system/thread.h"
#include "testlib/test.h"
#include <memory>

// The waiting thread destroys the event immediately after its wait, while Set may still be returning.
TEST(HostEvent, SetReleasesOneWaitAndMayOutliveEvent) {
    struct State {
        std::atomic<HostEvent *> event{nullptr};
        std::atomic<bool> end{false};
    } state;
    HostThread * const setter = HostThreadCreate(
        [](void * param) {
            State * const shared = static_cast<State *>(param);
            u32 sets = 0;
            while (!shared->end)
                if (HostEvent * const event = shared->event.exchange(nullptr)) {
                    event->Set();
                    ++sets;
                }
            return sets;
        },
        &state, "setter");
    ASSERT_TRUE(setter);
    for (u32 i = 0; i < 20000; ++i) {
        const auto event = std::make_unique<HostEvent>();
        state.event = event.get();
        ASSERT_TRUE(event->Wait(HOST_INFINITE));
        ASSERT_FALSE(event->Wait(0));
    }
    state.end = true;
    EXPECT_TRUE(HostThreadWait(setter, HOST_INFINITE));
    HostThreadClose(setter);
}

TEST(HostEvent, SetWakesOneOfSeveralThreads) {
    static constexpr u32 SLEEPERS = 6;
    struct Shared {
        HostEvent event;
        std::atomic<u32> awake{0};
    } shared;
    HostThread * threads[SLEEPERS];
    for (HostThread *& thread : threads)
        thread = HostThreadCreate(
            [](void * param) {
                static_cast<Shared *>(param)->event.Wait(HOST_INFINITE);
                return static_cast<Shared *>(param)->awake++;
            },
            &shared, "sleeper");
    for (u32 i = 1; i <= SLEEPERS; ++i) {
        shared.event.Set();
        while (shared.awake < i) HostSleep(0);
        EXPECT_EQ(shared.awake, i);
    }
    for (HostThread * thread : threads) {
        EXPECT_TRUE(HostThreadWait(thread, HOST_INFINITE));
        HostThreadClose(thread);
    }
}
