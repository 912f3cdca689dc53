/*
 * Passes the server's score boxes and match summary on as events, and keeps the parts that are
 * read later: a timer per box and the score samples per team and type. OnTimer stores a start
 * value and the time of arrival, from which MissionCliScoreGetTimerMs computes the current value
 * on each call, so no ticking is needed. OnSamples appends to the histories that the CharCliScore
 * functions return.
 */
#include "qv/mission/mscliscore.h"
#include "base/os/system/exetime.h"
#include "qv/const/constcolor.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/mscliscore.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <vector>

struct Scores {
    static constexpr Topic TOPIC = TOPIC_MSCLISCORE;

    struct Timer {
        u32 initialMs = 0;
        // Local time at which the timer message arrived; 0 means that none did, and the timer then
        // stands at initialMs.
        u32 startMs = 0;
        bool isBackwards = false;
    };
    Timer timers[SCORE_DISPLAYS];
    // Teams in the order of their first samples message, without duplicates.
    std::vector<u32> teams;
    // Indexed directly by team, hence one more than TEAM_COUNT. Row 0 stays empty, as OnSamples
    // rejects team 0.
    std::vector<u8> samples[TEAM_COUNT + 1][CHAR_SCORES_TEAM];
};
static Scores & State() { return TopicState<Scores>(); }

// --- score boxes ---

static void OnDisplay(const ScoreDisplayMsg & message) {
    if (!TOPIC_CHECK(message.display < SCORE_DISPLAYS) || !TOPIC_CHECK(message.team <= TEAM_COUNT) ||
        !TOPIC_CHECK(TopicIsValidText(message.caption)) || !TOPIC_CHECK(TopicIsValidText(message.valueText)))
        return;
    const ScoreDisplay display = {.flags = message.flags,
                                  .caption = TopicCodedText(message.caption),
                                  .captionColor = message.captionColor,
                                  .valueText = TopicCodedText(message.valueText),
                                  .valueColor = message.valueColor,
                                  .icon = message.icon,
                                  .team = message.team};
    // The record is a local variable, so its address is valid only during this call.
    FrameBroadcast(ScoreDisplayChanged{message.display, &display});
}
static void OnDisplayRemoved(const ScoreDisplayRemovedMsg & message) {
    if (!TOPIC_CHECK(message.display < SCORE_DISPLAYS)) return;
    // Without this reset, the timer of a removed box would keep running and
    // MissionCliScoreIsInMatch could still report a match.
    State().timers[message.display] = {};
    FrameBroadcast(ScoreDisplayRemoved{message.display});
}

static void OnTimer(const ScoreTimerMsg & message) {
    if (TOPIC_CHECK(message.display < SCORE_DISPLAYS))
        State().timers[message.display] = {message.ms, ExeTimeGetMs(), message.isCountdown != 0};
}
u32 MissionCliScoreGetTimerMs(u32 display) {
    if (display >= SCORE_DISPLAYS) return 0;
    const Scores::Timer & timer = State().timers[display];
    const u32 elapsedMs = timer.startMs ? static_cast<u32>(ExeTimeDiff(ExeTimeGetMs(), timer.startMs)) : 0;
    // A countdown stops at 0 instead of wrapping around: from 60000 ms, 15000 ms later it gives
    // 45000, and after 70000 ms the min makes it 0. A timer that counts up has no limit.
    return timer.isBackwards ? timer.initialMs - std::min(elapsedMs, timer.initialMs)
                             : timer.initialMs + elapsedMs;
}
bool MissionCliScoreIsInMatch() {
    u32 anyTimerMs = 0;
    // One nonzero timer is enough. A countdown that has run out counts as no timer, so a match
    // timed only by it is over at 0.
    for (u32 display = 0; display < SCORE_DISPLAYS; ++display)
        anyTimerMs |= MissionCliScoreGetTimerMs(display);
    return MissionCliIsPvpMap() && anyTimerMs;
}

static void OnSummary(const ScoreSummaryMsg & message) {
    if (!TOPIC_CHECK(message.teamA <= TEAM_COUNT && message.teamB <= TEAM_COUNT) ||
        !TOPIC_CHECK(TopicIsValidText(message.textA)) || !TOPIC_CHECK(TopicIsValidText(message.textB)))
        return;
    const ScoreSummary summary = {message.teamA, TopicCodedText(message.textA), message.teamB,
                                  TopicCodedText(message.textB)};
    FrameBroadcast(ScoreSummaryShow{&summary});
}

// --- scores over time ---

static void OnSamples(const ScoreSamplesMsg & message) {
    constexpr usize MAX_SAMPLES = 1 << 16;  // a day and a half of samples
    if (!TOPIC_CHECK(message.team && message.team <= TEAM_COUNT) ||
        !TOPIC_CHECK(message.type < CHAR_SCORES_TEAM))
        return;
    Scores & state = State();
    std::vector<u8> & samples = state.samples[message.team][message.type];
    // Checked against the sum before anything is added, so a message that would pass the limit is
    // rejected as a whole.
    if (!TOPIC_CHECK(samples.size() + message.samples.count <= MAX_SAMPLES)) return;
    samples.insert(samples.end(), message.samples.begin(), message.samples.end());
    const u32 count = static_cast<u32>(samples.size());
    // The samples are already stored at this point, so a listener of ScoreTeamsChanged can read
    // the new team's history. The event comes once per team.
    if (std::ranges::find(state.teams, message.team) == state.teams.end()) {
        state.teams.push_back(message.team);
        FrameBroadcast(ScoreTeamsChanged{});
    }
    // The count is the length of the one series that grew, not a total over teams or types.
    FrameBroadcast(ScoreSampled{count});
}

static constexpr MsgDef RECEIVED[] = {MsgReceived<OnDisplay>(), MsgReceived<OnDisplayRemoved>(),
                                      MsgReceived<OnTimer>(), MsgReceived<OnSummary>(),
                                      MsgReceived<OnSamples>()};
const TopicMessages MSCLISCORE_MESSAGES = {{}, RECEIVED};

std::span<const u32> CharCliScoreGetTeams() { return State().teams; }
// The span refers to the stored vector, and a later OnSamples may move that storage; fetch it
// again after ScoreSampled. An invalid team or type gives an empty span.
std::span<const u8> CharCliScoreGetHistory(u32 team, u32 type) {
    if (team > TEAM_COUNT || type >= CHAR_SCORES_TEAM) return {};
    return State().samples[team][type];
}
