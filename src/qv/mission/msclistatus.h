// msclistatus.h - a mission's status on the screen: clock, progress bars, hints, titles, camera shakes.
#pragma once
#include "qv/state/topictypes.h"

constexpr u32 PROGRESS_ENTRIES = 32;
struct ProgressEntry {
    u32 entry;
    const CodedChar * caption;
    const CodedChar * tip;
    i32 arrowCount;  // number of arrows that show the rate; negative: they point backwards
    f32 rate;        // per second
    f32 fraction;
    u32 borderColor;
    u32 fillColor;
};

bool MissionCliGetClockMs(u32 * ms);  // false: no clock
bool MissionCliGetProgress(u32 entry, ProgressEntry * progress);

// --- events ---

struct TitleLabelShow {
    const CodedChar * title;
    const CodedChar * subtitle;
    bool isSubtitleLarge;
    f32 seconds;
    u32 color;
};
struct PostEffect {
    u32 effect;
    f32 amount;
};
struct CameraShake {
    f32 magnitude, seconds;
};
struct CameraShakeSmooth {
    f32 magnitude, period, seconds;
};
struct CameraShakeAtPoint {
    f32 magnitude, seconds;
    Coord2f point;
};
struct ClockRemoved {};
struct ClockSet {
    bool isFramed, isTextOnly;
    const CodedChar * text;
};
struct ProgressAdded {
    u32 entry;
};
struct ProgressRemoved {
    u32 entry;
};
struct ProgressChanged {
    u32 entry;
};
struct HintShow {
    u32 hint;
    const CodedChar * text;
    u32 imageFile, displayMs, kind;
};
struct HintClear {
    u32 hint;
};
struct TournamentWait {  // text null: the waiting has ended
    const CodedChar * text;
    u32 flags;  // 1: alert and formation, 2: start, 4: the tournament window; selects the buttons
    u32 tournament;
    u32 seconds;
};
struct HintPopup {
    const CodedChar * text;
    u32 imageFile;
    u32 displayMs;
};
struct HintCenter {
    HintPopup popup;
};
struct HintCorner {
    HintPopup popup;
};
struct HintCornerQuiet {
    HintPopup popup;
};
