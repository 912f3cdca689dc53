/*
 * Checks the timer queue against a model that keeps due times as 64-bit numbers, on a clock that
 * the tests move by hand. Each step adds the same milliseconds to s_ms and to the model's now,
 * then calls RunDueTimers. The queue calls back through Fire into Fired, which checks the order
 * and then changes timers of the same queue from inside the procedure. Model and queue must change
 * together, so a change to one needs its match in the other.
 */
#include "base/os/exe/timerqueue.h"
#include "base/os/system/exetime.h"
#include "base/rtl/log.h"
#include "testlib/test.h"
#include <map>

static u32 s_ms;
static const ExeTimeSource SOURCE = {[] { return s_ms; }, [] { return u64{0}; }, [] { return u64{0}; }, 1};

// All timers of the queue with their due times, which do not wrap. The timer procedures check themselves against this
// model, and set, destroy and reschedule timers at random.
struct Model {
    struct Entry {
        ExeTimer * timer;
        u64 due;
    };
    static constexpr u64 NOT_QUEUED = ~u64{0};

    CTimerQueue queue;
    TestRandom random;
    u64 now = 0;
    std::map<u32, Entry> entries;  // by a number that is passed to the procedure
    u32 lastNumber = 0;
    u32 fired = 0;
    struct Param {
        Model * model;
        u32 number;
    };
    // Kept until the model ends, so a call for a destroyed timer could still read its number, and
    // Fired would report it.
    std::vector<std::unique_ptr<Param>> params;

    void Create() {
        params.push_back(std::make_unique<Param>(Param{this, ++lastNumber}));
        ExeTimer * const timer = new ExeTimer{{}, Fire, params.back().get(), nullptr, false, false};
        entries[lastNumber] = {timer, NOT_QUEUED};
        Set(lastNumber, RandomDelay(), 0);
    }
    i32 RandomDelay() { return random.OneIn(10) ? TIMER_NEVER : static_cast<i32>(random.Below(20000)); }
    // With flags 0 the new delay replaces the old one. Otherwise it can just bring the due time
    // nearer: at now 100 with due 500, a delay of 600 changes nothing, and a delay of 100 gives
    // 200.
    void Set(u32 number, i32 delayMs, u32 flags) {
        Entry & entry = entries[number];
        if (delayMs == TIMER_NEVER) {
            if (!flags) entry.due = NOT_QUEUED;
        } else if (!flags || now + static_cast<u64>(delayMs) < entry.due) {
            entry.due = now + static_cast<u64>(delayMs);
        }
        const bool isFirst = queue.Set(entry.timer, delayMs, flags);
        if (isFirst) EXPECT_EQ(entry.due, Earliest());
    }
    void Destroy(u32 number) {
        queue.Destroy(entries[number].timer, random.OneIn(2));
        entries.erase(number);
    }
    u64 Earliest() const {
        u64 earliest = NOT_QUEUED;
        for (const auto & [number, entry] : entries) earliest = std::min(earliest, entry.due);
        return earliest;
    }
    u32 RandomNumber() {
        auto position = entries.begin();
        std::advance(position, random.Below(static_cast<u32>(entries.size())));
        return position->first;
    }

    static i32 Fire(void * param) {
        const auto [model, number] = *static_cast<Param *>(param);
        return model->Fired(number);
    }
    i32 Fired(u32 number) {
        ++fired;
        EXPECT_TRUE(entries.count(number)) << "a destroyed timer";
        EXPECT_LE(entries[number].due, now);
        EXPECT_EQ(entries[number].due, Earliest());
        entries[number].due = NOT_QUEUED;
        if (random.OneIn(8)) Set(RandomNumber(), RandomDelay(), random.Below(2));
        if (random.OneIn(8)) Set(number, RandomDelay(), 0);
        // Saved first, as Destroy may pick this very timer and erase its entry. The queue must
        // then refuse the pointer while the procedure still runs.
        ExeTimer * const own = entries[number].timer;
        if (random.OneIn(20)) Destroy(RandomNumber());
        if (!entries.count(number)) EXPECT_FALSE(queue.Set(own, 0, 0)) << "a destroyed timer";
        if (random.OneIn(5)) return TIMER_NEVER;
        const u32 newDelayMs = 1 + random.Below(30000);
        // The returned delay competes with a Set made above, and the earlier time wins: at now
        // 1000, a Set of 500 and a return of 30000 leave 1500.
        if (entries.count(number)) entries[number].due = std::min(entries[number].due, now + newDelayMs);
        return static_cast<i32>(newDelayMs);
    }
};

struct TimerQueueTest : testing::Test {
    void TearDown() override { ExeTimeSetSource(nullptr); }
};

TEST_F(TimerQueueTest, MatchesSortedListAcrossBothWraps) {
    for (const u32 firstMs : {0x80u, 0u}) {  // just below the signed wrap, just below the unsigned one
        s_ms = firstMs;
        ExeTimeSetSource(&SOURCE);
        const u32 start = ExeTimeGetMs();
        Model model;
        for (u32 step = 0; step < 4000; ++step) {
            if (model.entries.size() < 40) model.Create();
            if (model.random.OneIn(3))
                model.Set(model.RandomNumber(), model.RandomDelay(), model.random.Below(2));
            if (model.random.OneIn(10)) model.Destroy(model.RandomNumber());
            const u32 passed = model.random.Below(100);
            s_ms += passed;
            model.now += passed;
            const u32 waitMs = model.queue.RunDueTimers();
            const u64 earliest = model.Earliest();
            // Strictly later, so a delay of 0 set by a procedure has to run within the same call.
            ASSERT_GT(earliest, model.now) << "step " << step;
            EXPECT_EQ(waitMs, earliest == Model::NOT_QUEUED ? CTimerQueue::NO_TIMER : earliest - model.now);
        }
        EXPECT_GT(model.fired, 400u);
        // The steps add up to about 198,000 ms. If the top bit has not flipped, the run has missed
        // its wrap.
        EXPECT_NE(start >> 31, ExeTimeGetMs() >> 31);
        while (!model.entries.empty()) model.Destroy(model.entries.begin()->first);
    }
}

TEST_F(TimerQueueTest, NegativeDelayBecomesTwoMinutesAndIsLogged) {
    static u32 s_lines;
    const auto handler = [](u32, const char16_t *) { ++s_lines; };
    s_ms = 0;
    ExeTimeSetSource(&SOURCE);
    ASSERT_TRUE(LogAddHandler(handler));
    CTimerQueue queue;
    ExeTimer * timer = new ExeTimer{{}, [](void *) { return -5; }, nullptr, nullptr, false, false};
    queue.Set(timer, 0, 0);
    // The clock moves by exactly the reported wait, so the procedure runs in each round, yet just
    // one line is logged.
    for (u32 i = 0; i < 3; ++i) {
        EXPECT_EQ(queue.RunDueTimers(), 120000u);
        s_ms += 120000;
    }
    queue.Destroy(timer, false);
    LogRemoveHandler(handler);
    EXPECT_EQ(s_lines, 1u);
}
