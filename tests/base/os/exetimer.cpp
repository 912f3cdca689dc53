// The thread that runs the timers; their order and times are the queue's (timerqueue.cpp).
#include "base/os/exetimer.h"
#include "base/os/ops.h"
#include "host/thread.h"
#include "testlib/test.h"
#include <atomic>

TEST(ExeTimer, WakesForAnEarlierTimeAndIsWaitedFor) {
    constexpr i32 AN_HOUR = 3'600'000;
    struct Runs {
        std::atomic<u32> begun, ended;
    };
    const ExeTimerProc slow = [](void * param) {
        Runs * const runs = static_cast<Runs *>(param);
        ++runs->begun;
        HostSleep(20);
        ++runs->ended;
        return 0;
    };
    for (u32 life = 0; life < 2; ++life) {  // the thread comes again after a shut-down
        Runs       runs = {};
        ExeTimer * timer;
        ExeTimerCreate(&timer, slow, AN_HOUR, &runs, nullptr);
        HostSleep(20);  // it lies down for that hour
        EXPECT_EQ(runs.begun, 0u);
        ExeTimerSet(timer, 1);
        while (runs.begun < 2) HostSleep(1);
        ExeTimerDestroy(timer, TIMER_WAIT);
        const u32 ended = runs.ended;
        ExeIoShutdown();
        EXPECT_EQ(runs.begun, ended);
        EXPECT_EQ(ExeIoPerfGet(IOPERF_THREADS), 0);
    }
}
