// Clock, bars and hints: what a server says, sound or not.
#include "qv/mission/msclistatus.h"
#include "engine/text/text.h"
#include "qv/char/chclistat.h"
#include "qv/state/msg/chclistat.h"
#include "qv/state/msg/msclistatus.h"
#include "testlib/topicharness.h"
#include <cmath>

template <u32 N>
static void Put(char16_t (&dest)[N], const char16_t * text) {
    const CodedChar * coded = TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}});
    std::copy_n(reinterpret_cast<const char16_t *>(coded), TextCodedLen(coded) + 1, dest);
}

TEST(MissionStatus, RunsClocksAndBars) {
    TopicHarness harness;
    u32 ms = 0;
    EXPECT_FALSE(MissionCliGetClockMs(&ms));
    harness.Receive(StatusClockMsg{.flags = STATUS_CLOCK_COUNTDOWN, .ms = 300});
    ASSERT_TRUE(MissionCliGetClockMs(&ms));
    EXPECT_LE(ms, 300u);
    harness.Receive(StatusClockMsg{.flags = STATUS_CLOCK_PAUSED, .ms = 5000});
    ASSERT_TRUE(MissionCliGetClockMs(&ms));
    EXPECT_EQ(ms, 5000u);
    EventSpy<ClockRemoved> removed;
    harness.Receive(StatusClockRemovedMsg{});
    harness.Receive(StatusClockRemovedMsg{});
    EXPECT_EQ(removed.TakeCount(), 1u);
    EXPECT_FALSE(MissionCliGetClockMs(&ms));

    EventSpy<ProgressAdded> added;
    EventSpy<ProgressChanged> changed;
    EventSpy<ProgressRemoved> gone;
    ProgressEntry progress;
    StatusProgressMsg tell = {.entry = 31, .kind = 0xFE, .fraction = 7, .rate = -0.5f};
    Put(tell.caption, u"Bridge");
    harness.Receive(tell);
    harness.Receive(tell);
    EXPECT_EQ(added.TakeCount(), 1u);
    EXPECT_EQ(changed.TakeCount(), 1u);
    ASSERT_TRUE(MissionCliGetProgress(31, &progress));
    EXPECT_EQ(progress.kind, -2);
    EXPECT_LE(progress.fraction, 1);
    EXPECT_TRUE(progress.caption && !progress.tip);

    for (const f32 bad : {NAN, INFINITY}) {
        StatusProgressMsg hostile = tell;
        hostile.entry = 1;
        hostile.fraction = bad;
        harness.Receive(hostile);
    }
    harness.Receive(StatusProgressMsg{.entry = PROGRESS_ENTRIES});
    EXPECT_EQ(added.TakeCount(), 0u);

    gone.onEvent = [](const ProgressRemoved & event) {
        ProgressEntry still;
        EXPECT_TRUE(MissionCliGetProgress(event.entry, &still)) << "listeners may still read it";
    };
    harness.Receive(StatusProgressRemovedMsg{.entry = 31});
    harness.Receive(StatusProgressRemovedMsg{.entry = 31});
    EXPECT_EQ(gone.TakeCount(), 1u);
    EXPECT_FALSE(MissionCliGetProgress(31, &progress));
}

TEST(MissionStatus, PassesOnlySoundHints) {
    TopicHarness harness;
    EventSpy<HintShow> hint;
    hint.onEvent = [](const HintShow & shown) { EXPECT_TRUE(shown.text); };
    StatusHintMsg tell = {.hint = 5, .seconds = 2, .kind = 7};
    Put(tell.text, u"Look");
    harness.Receive(tell);
    EXPECT_EQ(hint.TakeCount(), 1u);
    EXPECT_EQ(hint.last.ms, 2500u);
    tell.hint = 0x10000005;  // the client's own
    harness.Receive(tell);
    tell.hint = 6;
    std::fill_n(tell.text, 8, u'\x101');  // no coded text
    harness.Receive(tell);
    EXPECT_EQ(hint.TakeCount(), 0u);
}

TEST(CharStat, TellsChangesOnce) {
    TopicHarness harness;
    EventSpy<StatChanged> changed;
    AllStatsMsg all = {.values = {CHAR_STATS, {}}};
    all.values.items[CHAR_STAT_EXPERIENCE] = 1000;
    all.values.items[CHAR_STAT_LEVEL] = 1;
    harness.Receive(all);
    EXPECT_EQ(changed.TakeCount(), 0u) << "he has gained nothing by entering";
    harness.Receive(StatMsg{.stat = CHAR_STAT_LEVEL, .value = 2});
    harness.Receive(StatMsg{.stat = CHAR_STAT_LEVEL, .value = 2});
    harness.Receive(StatMsg{.stat = CHAR_STATS, .value = 2});
    EXPECT_EQ(changed.TakeCount(), 1u);
    EXPECT_EQ(CharCliStatGet(CHAR_STAT_EXPERIENCE), 1000u);

    // Each value lies within its step, and the steps follow each other without a gap, also behind the last level.
    u32 first = 0, term = 0, before = 0, steps = 1;
    for (CharCliGetLevelRange(0, &first, &term); steps < 2 * CHAR_MAX_LEVEL; ++steps) {
        before = term;
        CharCliGetLevelRange(term - 1, &first, &term);
        EXPECT_EQ(term, before);
        CharCliGetLevelRange(term, &first, &term);
        EXPECT_EQ(first, before);
    }
    EXPECT_EQ(first, CharLevelGetExperience(steps));
    CharCliGetLevelRange(0xFFFFFFFF, &first, &term);
    EXPECT_EQ(term, 0xFFFFFFFF);
}
