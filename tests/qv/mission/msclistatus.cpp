// Clock, progress bars, hints and stats, with valid and invalid messages.
#include "qv/mission/msclistatus.h"
#include "engine/text/text.h"
#include "qv/char/chclistat.h"
#include "qv/state/msg/chclistat.h"
#include "qv/state/msg/msclistatus.h"
#include "testlib/topicharness.h"
#include <cmath>

template <u32 N>
static void SetCodedText(char16_t (&dest)[N], const char16_t * text) {
    const CodedChar * coded = TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}});
    std::copy_n(reinterpret_cast<const char16_t *>(coded), TextCodedLen(coded) + 1, dest);
}

TEST(MissionStatus, ClockAndProgressBarsRun) {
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
    EventSpy<ProgressRemoved> removedProgress;
    ProgressEntry progress;
    StatusProgressMsg message = {.entry = 31, .arrowCount = 0xFE, .fraction = 7, .rate = -0.5f};
    SetCodedText(message.caption, u"Bridge");
    harness.Receive(message);
    harness.Receive(message);
    EXPECT_EQ(added.TakeCount(), 1u);
    EXPECT_EQ(changed.TakeCount(), 1u);
    ASSERT_TRUE(MissionCliGetProgress(31, &progress));
    EXPECT_EQ(progress.arrowCount, -2);
    EXPECT_LE(progress.fraction, 1);
    EXPECT_TRUE(progress.caption && !progress.tip);

    for (const f32 invalidValue : {NAN, INFINITY}) {
        StatusProgressMsg invalid = message;
        invalid.entry = 1;
        invalid.fraction = invalidValue;
        harness.Receive(invalid);
    }
    harness.Receive(StatusProgressMsg{.entry = PROGRESS_ENTRIES});
    EXPECT_EQ(added.TakeCount(), 0u);

    removedProgress.onEvent = [](const ProgressRemoved & event) {
        ProgressEntry progressEntry;
        EXPECT_TRUE(MissionCliGetProgress(event.entry, &progressEntry)) << "listeners can still read it";
    };
    harness.Receive(StatusProgressRemovedMsg{.entry = 31});
    harness.Receive(StatusProgressRemovedMsg{.entry = 31});
    EXPECT_EQ(removedProgress.TakeCount(), 1u);
    EXPECT_FALSE(MissionCliGetProgress(31, &progress));
}

TEST(MissionStatus, InvalidHintsAreIgnored) {
    TopicHarness harness;
    EventSpy<HintShow> hint;
    hint.onEvent = [](const HintShow & shown) { EXPECT_TRUE(shown.text); };
    StatusHintMsg message = {.hint = 5, .seconds = 2, .kind = 7};
    SetCodedText(message.text, u"Look");
    harness.Receive(message);
    EXPECT_EQ(hint.TakeCount(), 1u);
    EXPECT_EQ(hint.last.displayMs, 2500u);
    message.hint = 0x10000005;  // reserved for the client's own hints
    harness.Receive(message);
    message.hint = 6;
    std::fill_n(message.text, 8, u'\x101');  // not a coded text
    harness.Receive(message);
    EXPECT_EQ(hint.TakeCount(), 0u);
}

TEST(CharStat, EachChangeSendsOneEvent) {
    TopicHarness harness;
    EventSpy<StatChanged> changed;
    AllStatsMsg all = {.values = {CHAR_STATS, {}}};
    all.values.items[CHAR_STAT_EXPERIENCE] = 1000;
    all.values.items[CHAR_STAT_LEVEL] = 1;
    harness.Receive(all);
    EXPECT_EQ(changed.TakeCount(), 0u) << "initial values are no change";
    harness.Receive(StatMsg{.stat = CHAR_STAT_LEVEL, .value = 2});
    harness.Receive(StatMsg{.stat = CHAR_STAT_LEVEL, .value = 2});
    harness.Receive(StatMsg{.stat = CHAR_STATS, .value = 2});
    EXPECT_EQ(changed.TakeCount(), 1u);
    EXPECT_EQ(CharCliStatGet(CHAR_STAT_EXPERIENCE), 1000u);

    // Steps are contiguous, also after the last level, and each of their values belongs to them.
    u32 first = 0, end = 0, previous = 0, steps = 1;
    for (CharCliGetLevelRange(0, &first, &end); steps < 2 * CHAR_MAX_LEVEL; ++steps) {
        previous = end;
        CharCliGetLevelRange(end - 1, &first, &end);
        EXPECT_EQ(end, previous);
        CharCliGetLevelRange(end, &first, &end);
        EXPECT_EQ(first, previous);
    }
    EXPECT_EQ(first, CharLevelGetExperience(steps));
    CharCliGetLevelRange(0xFFFFFFFF, &first, &end);
    EXPECT_EQ(end, 0xFFFFFFFF);
}
