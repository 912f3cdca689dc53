/*
 * Checks the log from both ends: messages go in through the LogMsg family and come out through
 * queue readers or a handler. ReadLine turns a queue entry into one string that the tests can
 * compare. A reader has to be open before a line is logged, because nothing is kept while nobody
 * reads. The tests cover dropping of old lines, truncation, suppression of repeats and writing
 * from several threads, and they put back the hook, handler or clock they replace.
 */
#include "base/rtl/log.h"
#include "base/os/system/exetime.h"
#include "testlib/test.h"
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <deque>
#include <thread>

namespace {

// The severity becomes a leading digit, so severity 2 with text "abc" gives "2abc". An empty queue
// must report LOG_NUM_LOGTYPES as severity; otherwise the returned string matches no expected
// line.
std::u16string ReadLine(LogReader * reader) {
    u32 severity;
    const char16_t * text = LogQueueRead(reader, &severity);
    if (!text) return severity == LOG_NUM_LOGTYPES ? u"(none)" : u"(wrong severity)";
    return std::u16string(1, static_cast<char16_t>('0' + severity)) + text;
}

// Readers read at their own pace, compared with a simple queue. The lines are so long that the oldest ones are
// dropped.
TEST(Log, ReadersMatchModel) {
    struct Reader {
        LogReader * reader;
        u32 next;
    };
    constexpr u32 LINE_CHARS = 3 + 700;
    // Seven digits and 696 dots make the 703 characters of LINE_CHARS. With 2 more per line,
    // 131072 / 705 leaves room for 185 whole lines.
    constexpr u32 KEPT_LINES = 256 * 1024 / 2 / (LINE_CHARS + 2);
    const std::string padding(696, '.');
    TestRandom random;
    std::deque<std::u16string> kept;
    std::vector<Reader> readers;
    u32 first = 0;
    u32 end = 0;
    // This reader stays open until the end, since a reader is closed only while more than one
    // exists. Without it the queue could empty itself and the model would no longer match.
    readers.push_back({LogQueueOpen(0), 0});
    for (u32 step = 0; step < 20000; ++step) {
        const u32 action = random.Below(8);
        if (action < 4) {
            const u32 severity = random.Below(LOG_NUM_LOGTYPES);
            LogMsg(severity, "%07u%s", end, padding.c_str());
            char number[16];
            std::snprintf(number, sizeof(number), "%u%07u", severity, end);
            const std::string line = number + padding;
            kept.emplace_back(line.begin(), line.end());
            // The model holds lines first to end - 1, so line n is found at kept[n - first].
            if (++end - first > KEPT_LINES) {
                ++first;
                kept.pop_front();
            }
        } else if (action == 4 && readers.size() < 4) {
            const bool readsAll = random.OneIn(2);
            readers.push_back({LogQueueOpen(readsAll ? LOG_QUEUE_FROM_OLDEST : 0), readsAll ? first : end});
        } else if (action == 5 && readers.size() > 1) {
            LogQueueClose(readers.back().reader);
            readers.pop_back();
        } else {
            Reader & reader = readers[random.Below(static_cast<u32>(readers.size()))];
            // A reader that fell behind loses the dropped lines and carries on with the oldest one
            // still kept.
            reader.next = std::max(reader.next, first);
            if (reader.next == end)
                ASSERT_EQ(ReadLine(reader.reader), u"(none)");
            else
                ASSERT_EQ(ReadLine(reader.reader), kept[reader.next++ - first]);
        }
    }
    for (const Reader & reader : readers) LogQueueClose(reader.reader);

    LogReader * later = LogQueueOpen(LOG_QUEUE_FROM_OLDEST);
    EXPECT_EQ(ReadLine(later), u"(none)") << "nothing is kept while nobody reads";
    LogQueueClose(later);
}

TEST(Log, TruncatesLongLinesAndKeepsText) {
    LogReader * reader = LogQueueOpen(0);
    LogMsgW(LOG_INFO, u"%s", std::u16string(2000, 'x').c_str());
    // The text arrives as an argument, so its own "%s" must come out unchanged.
    LogMsg(LOG_ERROR, "%s", "100 %s \u00E9");
    // The 2000 characters are cut to LOG_CHARS - 1; the leading 0 is the severity digit from
    // ReadLine.
    EXPECT_EQ(ReadLine(reader), u"0" + std::u16string(LOG_CHARS - 1, 'x'));
    EXPECT_EQ(ReadLine(reader), u"2100 %s \u00E9");
    EXPECT_ASSERT(LogMsg(LOG_NUM_LOGTYPES, "x"));
    LogQueueClose(reader);
}

// A VERIFY that fails in every frame must not displace all other lines.
TEST(Log, FailedVerifyIsLoggedOncePerLocation) {
    LogReader * reader = LogQueueOpen(0);
    const VerifyHook previous = VerifySetHook(LogVerify, false);
    for (u32 frame = 0; frame < 3; ++frame) {
        // Both conditions are false in all three frames, so six failures must leave two lines.
        EXPECT_FALSE(VERIFY(frame > 7));
        EXPECT_FALSE(VERIFY(frame > 8));
    }
    VerifySetHook(previous, true);
    EXPECT_TRUE(ReadLine(reader).ends_with(u"): frame > 7"));
    EXPECT_TRUE(ReadLine(reader).ends_with(u"): frame > 8"));
    EXPECT_EQ(ReadLine(reader), u"(none)");
    LogQueueClose(reader);
}

u32 s_now;

TEST(Log, DropsRepeatsFromLocationForTenSeconds) {
    static constexpr ExeTimeSource SOURCE = {[] { return s_now; }, [] { return u64{0}; },
                                             [] { return u64{0}; }, 1};
    ExeTimeSetSource(&SOURCE);
    LogReader * reader = LogQueueOpen(0);
    static const char file[] = "file";
    // Equal text in a separate array: a location is told apart by the pointer to its file name,
    // not by the characters.
    static const char sameName[] = "file";
    const auto isLogged = [&](u32 later, const char * sourceFile, u32 line, const char * text) {
        s_now += later;
        LogMsgAt(LOG_INFO, sourceFile, line, "%s", text);
        return ReadLine(reader) != u"(none)";
    };
    EXPECT_TRUE(isLogged(0, file, 1, "text"));
    EXPECT_FALSE(isLogged(5000, file, 1, "text"));
    EXPECT_TRUE(isLogged(0, file, 1, "other text"));
    EXPECT_TRUE(isLogged(0, file, 2, "text"));
    EXPECT_TRUE(isLogged(0, sameName, 1, "text"));
    // The clock stands at 5000 + 4999 = 9999 ms. The line let through at 0 still blocks this one,
    // and the attempt dropped at 5000 did not restart the wait.
    EXPECT_FALSE(isLogged(4999, file, 1, "text")) << "9999 ms after it was let through";
    EXPECT_TRUE(isLogged(1, file, 1, "text")) << "repeats do not extend the wait";
    EXPECT_FALSE(isLogged(0, file, 2, "text"));
    LogQueueClose(reader);
    ExeTimeSetSource(nullptr);
}

TEST(Log, ManyThreads) {
    static std::atomic<u32> s_lines;
    const LogHandler count = [](u32, const char16_t *) { ++s_lines; };
    ASSERT_TRUE(LogAddHandler(count));
    LogReader * reader = LogQueueOpen(0);
    std::vector<std::thread> threads;
    for (u32 i = 0; i < 4; ++i)
        threads.emplace_back([] {
            for (u32 line = 0; line < 2000; ++line) LogMsg(LOG_INFO, "line %u", line);
        });
    // Reads while the writers are still running. The loop ends after 4 * 2000 lines, so a lost
    // line would keep it spinning.
    u32 read = 0;
    while (read < 8000) read += ReadLine(reader) != u"(none)";
    for (std::thread & thread : threads) thread.join();
    LogQueueClose(reader);
    LogRemoveHandler(count);
    LogMsg(LOG_INFO, "nobody listens");
    EXPECT_EQ(s_lines, 8000u);
}

}  // namespace
