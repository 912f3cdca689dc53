/*
 * Holds the mission clock and the progress bars, and turns the server's other screen messages into
 * events. For the clock and the bars, the server sends a starting value and how it changes; the
 * handlers store it with the local time, and MissionCliGetClockMs and MissionCliGetProgress
 * compute the present value when asked. Hints, popups, titles, post effects and shakes leave no
 * state here. Their handlers check the values and broadcast them, so a listener that misses the
 * event cannot ask for it afterwards.
 */
#include "qv/mission/msclistatus.h"
#include "base/rtl/time.h"
#include "engine/text/text.h"
#include "qv/state/msg/msclistatus.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <cmath>
#include <map>
#include <string>

namespace {

struct Progress {
    ProgressEntry data = {};
    u32 startMs = 0;  // when the server sent the fraction
    // Own copies of the texts. The pointers in data stay null and are filled in only for the
    // caller of MissionCliGetProgress.
    std::u16string caption, tip;
};
struct Status {
    static constexpr Topic TOPIC = TOPIC_MSCLISTATUS;

    bool isClockShown = false;
    u32 clockFlags = 0;
    u32 clockInitialMs = 0;
    u32 clockStartMs = 0;
    // Keyed by the server's entry number, which is below PROGRESS_ENTRIES. A key is present
    // exactly while its bar exists.
    std::map<u32, Progress> progress;
};

}  // namespace

static Status & State() { return TopicState<Status>(); }

// --- clock ---

static void OnClock(const StatusClockMsg & message) {
    if (!TOPIC_CHECK(TopicIsValidText(message.text))) return;
    Status & state = State();
    // The state is complete before ClockSet goes out, so listeners can read the time at once. A
    // clock that is already shown is replaced.
    state.isClockShown = true;
    state.clockFlags = message.flags;
    state.clockInitialMs = message.ms;
    state.clockStartMs = TimeGetMs();
    FrameBroadcast(ClockSet{(message.flags & STATUS_CLOCK_FRAMED) != 0,
                            (message.flags & STATUS_CLOCK_TEXT_ONLY) != 0, TopicCodedText(message.text)});
}

static void OnClockRemoved(const StatusClockRemovedMsg &) {
    // exchange clears the flag and returns its old value, so removing a clock that is not shown
    // causes no event.
    if (std::exchange(State().isClockShown, false)) FrameBroadcast(ClockRemoved{});
}

bool MissionCliGetClockMs(u32 * ms) {
    const Status & state = State();
    if (!state.isClockShown) return false;
    // A paused clock stays at the value the server sent. Otherwise the unsigned subtraction gives
    // the right time even if the millisecond counter has wrapped once since the start.
    const u32 elapsedMs = state.clockFlags & STATUS_CLOCK_PAUSED ? 0 : TimeGetMs() - state.clockStartMs;
    // The min keeps a finished countdown at 0: from 90000 ms, 30000 ms later it gives 60000, and
    // after 100000 ms it gives 0 instead of a huge unsigned value.
    if (state.clockFlags & STATUS_CLOCK_COUNTDOWN)
        *ms = state.clockInitialMs - std::min(elapsedMs, state.clockInitialMs);
    else
        *ms = state.clockInitialMs + elapsedMs;
    return true;
}

// --- progress bars ---

static void OnProgress(const StatusProgressMsg & message) {
    // The floats must be finite because clamp does not remove a NaN: its comparisons are false for
    // it, and the value would reach the bar.
    if (!TOPIC_CHECK(message.entry < PROGRESS_ENTRIES) || !TOPIC_CHECK(std::isfinite(message.fraction)) ||
        !TOPIC_CHECK(std::isfinite(message.rate)) || !TOPIC_CHECK(TopicIsValidText(message.caption)) ||
        !TOPIC_CHECK(TopicIsValidText(message.tip)))
        return;
    // Must be found out before the next line, since operator[] creates a missing entry. It decides
    // between ProgressAdded and ProgressChanged.
    const bool isNew = !State().progress.contains(message.entry);
    Progress & entry = State().progress[message.entry];
    entry.caption = message.caption;
    entry.tip = message.tip;
    // Each update restarts the time, because the new fraction is the value at this moment and the
    // rate applies from here on.
    entry.startMs = TimeGetMs();
    entry.data = {.entry = message.entry,
                  .caption = nullptr,
                  .tip = nullptr,
                  .arrowCount = static_cast<i8>(message.arrowCount),
                  .rate = message.rate,
                  .fraction = std::clamp(message.fraction, 0.0f, 1.0f),
                  .borderColor = message.borderColor,
                  .fillColor = message.fillColor};
    if (isNew)
        FrameBroadcast(ProgressAdded{message.entry});
    else
        FrameBroadcast(ProgressChanged{message.entry});
}

static void OnProgressRemoved(const StatusProgressRemovedMsg & message) {
    if (!State().progress.contains(message.entry)) return;
    // Broadcast before erasing, so that listeners can still read the bar while they remove it.
    FrameBroadcast(ProgressRemoved{message.entry});
    State().progress.erase(message.entry);
}

bool MissionCliGetProgress(u32 entry, ProgressEntry * progress) {
    constexpr f32 MS_PER_SECOND = 1000;
    const auto found = State().progress.find(entry);
    // For an unknown entry the caller's record is left unchanged.
    if (found == State().progress.end()) return false;
    const Progress & progressBar = found->second;
    *progress = progressBar.data;
    progress->caption =
        progressBar.caption.empty() ? TextEncode(TEXT_EMPTY) : TopicCodedText(progressBar.caption.c_str());
    progress->tip = TopicCodedText(progressBar.tip.c_str());
    const f32 elapsedSeconds = static_cast<f32>(TimeGetMs() - progressBar.startMs) / MS_PER_SECOND;
    // The rate extends the last fraction: 0.25 with a rate of 0.05 is 0.45 after 4 seconds. After
    // 20 seconds it would be 1.25 and is cut to 1; a negative rate ends at 0 in the same way. The
    // stored fraction is not changed, so calls do not add up.
    progress->fraction =
        std::clamp(progressBar.data.fraction + progressBar.data.rate * elapsedSeconds, 0.0f, 1.0f);
    return true;
}

// --- messages that only cause events ---

static void OnHint(const StatusHintMsg & message) {
    constexpr u32 CLIENT_HINT_BIT = 0x10000000;  // set in the ids of the client's own hints
    constexpr u32 MS_PER_SECOND = 1000, FADE_MS = 500;
    // Rejecting the client's bit keeps the two ranges of ids apart, so a hint from the server
    // cannot take the id of one of the client's own.
    if (!TOPIC_CHECK(!(message.hint & CLIENT_HINT_BIT)) || !TOPIC_CHECK(TopicIsValidText(message.text)))
        return;
    FrameBroadcast(HintShow{.hint = message.hint,
                            .text = TopicCodedText(message.text),
                            .imageFile = message.imageFile,
                            .displayMs = message.seconds ? message.seconds * MS_PER_SECOND + FADE_MS : 0,
                            .kind = message.kind});
}

static void OnHintRemoved(const StatusHintRemovedMsg & message) { FrameBroadcast(HintClear{message.hint}); }

static void OnPopup(const StatusPopupMsg & message) {
    if (!TOPIC_CHECK(message.position < STATUS_POPUPS) || !TOPIC_CHECK(TopicIsValidText(message.text)))
        return;
    const HintPopup popup = {TopicCodedText(message.text), message.imageFile, message.displayMs};
    // The same content goes out as a different event type for each position, so each listener
    // subscribes only to its own kind.
    if (message.position == STATUS_POPUP_CENTER) FrameBroadcast(HintCenter{popup});
    if (message.position == STATUS_POPUP_CORNER) FrameBroadcast(HintCorner{popup});
    if (message.position == STATUS_POPUP_CORNER_QUIET) FrameBroadcast(HintCornerQuiet{popup});
}

static void OnTitle(const StatusTitleMsg & message) {
    if (!TOPIC_CHECK(std::isfinite(message.seconds)) || !TOPIC_CHECK(TopicIsValidText(message.title)) ||
        !TOPIC_CHECK(TopicIsValidText(message.subtitle)))
        return;
    FrameBroadcast(TitleLabelShow{.title = TopicCodedText(message.title),
                                  .subtitle = TopicCodedText(message.subtitle),
                                  .isSubtitleLarge = message.isSubtitleLarge != 0,
                                  .seconds = message.seconds,
                                  .color = message.color});
}

static void OnTournamentWait(const StatusWaitMsg & message) {
    if (!TOPIC_CHECK(TopicIsValidText(message.text))) return;
    FrameBroadcast(
        TournamentWait{TopicCodedText(message.text), message.flags, message.tournament, message.seconds});
}

static void OnPostEffect(const StatusPostEffectMsg & message) {
    constexpr u32 EFFECT_COUNT = 9;
    // The effect must be below EFFECT_COUNT, but the amount is only checked for being finite; its
    // range is left to the listener.
    if (!TOPIC_CHECK(message.effect < EFFECT_COUNT) || !TOPIC_CHECK(std::isfinite(message.amount))) return;
    FrameBroadcast(PostEffect{message.effect, message.amount});
}

static void OnShake(const StatusShakeMsg & message) {
    constexpr f32 MAX_MAGNITUDE = 200, MAX_SECONDS = 600;  // stronger shakes would hide the character
    // The comparison with the largest magnitude also rejects NaN and infinity, and abs lets
    // negative values through down to -200. The period has no limit here and needs its own
    // isfinite. All values are checked for each kind, even those that its event does not carry.
    if (!TOPIC_CHECK(message.kind < STATUS_SHAKES) ||
        !TOPIC_CHECK(std::abs(message.magnitude) <= MAX_MAGNITUDE) ||
        !TOPIC_CHECK(message.seconds <= MAX_SECONDS) || !TOPIC_CHECK(std::isfinite(message.period)) ||
        !TOPIC_CHECK(TopicIsValidPoint(message.point)))
        return;
    if (message.kind == STATUS_SHAKE) FrameBroadcast(CameraShake{message.magnitude, message.seconds});
    if (message.kind == STATUS_SHAKE_SMOOTH)
        FrameBroadcast(CameraShakeSmooth{message.magnitude, message.period, message.seconds});
    if (message.kind == STATUS_SHAKE_AT_POINT)
        FrameBroadcast(CameraShakeAtPoint{message.magnitude, message.seconds, message.point});
}

static constexpr MsgDef RECEIVED[] = {
    MsgReceived<OnClock>(),           MsgReceived<OnClockRemoved>(), MsgReceived<OnProgress>(),
    MsgReceived<OnProgressRemoved>(), MsgReceived<OnHint>(),         MsgReceived<OnHintRemoved>(),
    MsgReceived<OnPopup>(),           MsgReceived<OnTitle>(),        MsgReceived<OnTournamentWait>(),
    MsgReceived<OnPostEffect>(),      MsgReceived<OnShake>()};
const TopicMessages MSCLISTATUS_MESSAGES = {{}, RECEIVED};
