/*
 * Tests how events are queued, timed and recorded. Several threads append numbered events to one
 * queue while the test thread reads them and checks order and content from the payload itself. The
 * timers run beside a simple sorted model under a clock that the test moves by hand, so no real
 * time passes. The record parser gets handmade payloads, then arbitrary bytes whose accepted part
 * must survive being recorded again. The timer handlers are lambdas without captures and therefore
 * work through the static variables of the file, which a test has to set or clear before it runs
 * timers.
 */
#include "engine/event/evtqueue.h"
#include "engine/event/evtrecord.h"
#include "engine/event/evttimer.h"
#include "testlib/fuzz.h"
#include <map>
#include <thread>
#include <vector>

// Events arrive in the order of their producer, none lost or duplicated, even when the reader stops early and puts
// events back, and for blocks of any size.
TEST(EventQueue, PreservesOrderPerProducer) {
    static constexpr u32 PRODUCERS = 8, EVENTS_EACH = 5000;
    EventQueue queue;
    std::vector<std::thread> producers;
    for (u32 p = 0; p < PRODUCERS; ++p)
        producers.emplace_back([&queue, p] {
            // A generator per thread avoids sharing one, and adding p gives the producers
            // different sequences of sizes.
            TestRandom random(TestSeed() + p);
            // The filler repeats the producer number, so the reader can recognise bytes that come
            // from another event.
            std::vector<u8> moreBytes(20000, static_cast<u8>(p));
            for (u32 n = 0; n < EVENTS_EACH; ++n) {
                const u32 head[2] = {p, n};
                // The payload comes in two parts that the reader sees as one: 8 bytes of head,
                // then the filler. About one event in 100 has up to 19999 bytes of filler, the
                // others at most 39, so large blocks and tiny ones of odd length alternate.
                ASSERT_TRUE(queue.Append(
                    {.id = EVENT_APP, .bytes = 8, .isExternal = p % 2 != 0, .data = head}, moreBytes.data(),
                    random.OneIn(100) ? random.Below(20000) : random.Below(40)));
            }
        });
    // The number expected next from each producer. Events of different producers may mix freely.
    u32 next[PRODUCERS] = {};
    u32 receivedCount = 0;
    TestRandom random;
    while (receivedCount < PRODUCERS * EVENTS_EACH) {
        EventQueueReader reader(&queue);
        EventEntry entry;
        while (reader.Next(&entry)) {
            // The entry goes back before it is counted or checked, so the next reader has to
            // deliver it again. If it were lost, or came twice, its number would differ from the
            // one expected in next.
            if (random.OneIn(20)) {
                reader.PutBackLastEntry();
                break;
            }
            u32 head[2];
            std::memcpy(head, entry.data, 8);
            // Payloads must start at multiples of 8 even after an entry of odd length.
            ASSERT_EQ(reinterpret_cast<uptr>(entry.data) % 8, 0u);
            ASSERT_EQ(head[1], next[head[0]]++);
            ASSERT_EQ(entry.isExternal, head[0] % 2 != 0);
            for (u32 i = 8; i < entry.bytes; ++i) ASSERT_EQ(static_cast<const u8 *>(entry.data)[i], head[0]);
            ++receivedCount;
        }
    }
    for (std::thread & producer : producers) producer.join();

    EXPECT_TRUE(queue.IsEmpty());
    EXPECT_EQ(queue.GetUnreadBytes(), 0u);
    // EVENT_QUIT closes the queue: later events are refused, but the quit itself can still be
    // read.
    EXPECT_TRUE(queue.Append({.id = EVENT_QUIT}));
    EXPECT_FALSE(queue.Append({.id = EVENT_TIME}));
    EventQueueReader reader(&queue);
    EventEntry entry;
    EXPECT_TRUE(reader.Next(&entry) && entry.id == EVENT_QUIT);
    std::vector<u8> tooLong(65536);
    // A fresh queue, because the first one refuses events after its quit whatever their size.
    EventQueue otherQueue;
    // 65536 is one more than 16 bits can hold. Append must both fail a verification and return
    // false.
    EXPECT_VERIFY(EXPECT_FALSE(otherQueue.Append({.id = EVENT_APP, .bytes = 65536, .data = tooLong.data()})));
}

// The ids of the timers that fired in the current run, in the order of their calls.
static std::vector<uptr> s_fired;
static EventTimers * s_timers;
static u32 s_now;

TEST(EventTimers, FireInOrderAcrossClockWrap) {
    EventTimers timers;
    std::multimap<i64, uptr> model;  // milliseconds since the start
    TestRandom random;
    // 4096 ms before the 32-bit clock wraps. The model counts in 64 bits from zero, so its order
    // is not affected by the wrap.
    const u32 start = 0xFFFFF000;
    const auto handler = [](const EventHdr *, const void * data) {
        s_fired.push_back(reinterpret_cast<uptr>(static_cast<const EventTimerData *>(data)->param));
    };
    i64 now = 0;
    for (uptr id = 1; id < 20000; ++id) {
        const u32 delayMs = random.Below(5000);
        timers.AddTimer(start + static_cast<u32>(now), static_cast<f32>(delayMs) / 1000, handler,
                        reinterpret_cast<void *>(id));
        // Must round like EventTimers::Add.
        model.emplace(now + static_cast<i32>(static_cast<f32>(delayMs) / 1000 * 1000), id);
        if (random.OneIn(4)) {
            // Picks among the ten timers due soonest, so that removal often hits one about to
            // fire. The model has at least the timer just added, so its size is not zero here.
            const auto at = std::next(model.begin(), random.Below(static_cast<u32>(model.size())) % 10);
            timers.RemoveTimer(handler, reinterpret_cast<void *>(at->second));
            model.erase(at);
        }
        // Runs the timers in about one round of ten, so that several are usually due together.
        if (!random.OneIn(10)) continue;
        now += random.Below(300);
        s_fired.clear();
        timers.RunDueTimers(start + static_cast<u32>(now));
        // upper_bound includes timers due exactly now. They are copied first because the next line
        // takes them out of the model.
        std::multimap<i64, uptr> due(model.begin(), model.upper_bound(now));
        model.erase(model.begin(), model.upper_bound(now));
        ASSERT_EQ(s_fired.size(), due.size());
        i64 lastValue = -1;
        for (const uptr fired : s_fired) {
            // Looked up by id, because timers due in the same millisecond may fire in any order;
            // just the due times must not go down.
            const auto at = std::find_if(due.begin(), due.end(),
                                         [fired](const auto & timer) { return timer.second == fired; });
            ASSERT_TRUE(at != due.end() && at->first >= lastValue);
            lastValue = at->first;
        }
    }
}

TEST(EventTimers, SelfRenewingTimerIsLimitedPerRun) {
    EventTimers timers;
    s_timers = &timers;
    s_now = 5;
    static u32 s_count;
    // Static, so that the lambda can name itself without a capture. It adds a timer with no delay
    // at an unchanged clock, which is due again at once, so a run without a limit would not end.
    static const EventHandlerProc s_again = [](const EventHdr *, const void *) {
        ++s_count;
        s_timers->AddTimer(s_now, 0, s_again, nullptr);
    };
    timers.AddTimer(s_now, 0, s_again, nullptr);
    EXPECT_VERIFY(timers.RunDueTimers(s_now));
    EXPECT_EQ(s_count, 1000u);
}

// Payloads whose counts exceed their data, or with an invalid key or button.
TEST(EventRecord, RejectsInconsistentPayloads) {
    const struct {
        u32 id;
        // The payload in units of 4 bytes. Valid and invalid cases often differ in one word: an
        // EVENT_IME_READING with one character of data passes with a count of 1 and fails with 2.
        std::vector<u32> words;
        bool isValid;
    } cases[] = {
        {EVENT_KEY_DOWN, {OS_KEYS - 1, 0, 0}, true},
        {EVENT_KEY_DOWN, {~0u, 0, 0}, false},
        {EVENT_MOUSE_DOWN, {5, 0, 0, 0, 0, 0}, true},
        {EVENT_MOUSE_DOWN, {32, 0, 0, 0, 0, 0}, false},
        {EVENT_MOUSE_WHEEL, {static_cast<u32>(-120), 0, 0, 0, 0, 0}, true},
        {EVENT_CREATE, {1, 2, 3, 4, 0}, true},
        {EVENT_CREATE, {1, 2, 3, 5, 0}, false},
        {EVENT_APP, {1, 1, 8, 0}, false},
        {EVENT_IME_CANDIDATES_OPEN, {0, 1, 0, 0, 0, 1, 2, 4, 0}, true},  // two strings, both empty
        {EVENT_IME_CANDIDATES_OPEN, {0, 1, 0, 0, 0, 1, 2, 4, 'a'}, false},
        {EVENT_IME_READING, {0, 1, 0, 4, 'a'}, true},
        {EVENT_IME_READING, {0, 2, 0, 4, 'a'}, false},
        {EVENT_IME_COMPOSITION, {0, 0, 0, 0, 0, 1, 4, 12, 16, 'a', 0, 1, 0}, true},
        {EVENT_IME_COMPOSITION, {0, 0, 0, 0, 0, 2, 4, 12, 16, 'a', 0, 1, 0}, false},
    };
    for (const auto & test : cases) {
        const u32 bytes = static_cast<u32>(test.words.size()) * 4;
        EventRecorder recorder;
        // Recording accepts the invalid payloads too; it is parsing that has to reject them.
        EXPECT_TRUE(
            recorder.Append({.id = test.id, .bytes = bytes, .isExternal = true, .data = test.words.data()}));
        const u8 * cursor = recorder.Entries().Data();
        EventEntry entry;
        EXPECT_EQ(EventRecordParse(&cursor, cursor + recorder.Entries().Count(), &entry),
                  test.isValid ? EventRecordResult::ENTRY : EventRecordResult::INVALID)
            << test.id << ' ' << test.words[0];
    }
}

// Recording the parsed entries again must reproduce the input.
FUZZ_TARGET(EventRecordParse) {
    const u8 * cursor = data;
    const u8 * end = data + bytes;
    EventEntry entry;
    EventRecorder replayed;
    // Stops at the first bytes that are not a whole valid entry. The cursor must then still stand
    // at their start, or the length compared below would be too large.
    while (EventRecordParse(&cursor, end, &entry) == EventRecordResult::ENTRY) {
        ASSERT_LE(cursor, end);
        // An entry that the recorder refuses ends the run without a comparison.
        if (!replayed.Append(entry)) return;
    }
    ASSERT_EQ(replayed.Entries().Count(), static_cast<usize>(cursor - data));
    // Equal bytes, not just equal entries: the parser must reject any input that the recorder
    // would write differently.
    ASSERT_EQ(MemCmp(replayed.Entries().Data(), data, replayed.Entries().Count()), 0);
}
