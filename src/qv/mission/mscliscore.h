// mscliscore.h - scores of a match: how they have grown, and boxes that the server shows them in.
#pragma once
#include "qv/state/topictypes.h"
#include <span>

constexpr u32 CHAR_SCORES_TEAM = 3;           // kinds of them
constexpr u32 SCORE_SAMPLE_SECONDS = 2;       // from one to the next; each is 0 to 255
std::span<const u32> CharCliScoreGetTeams();  // that have scored, by their colours
std::span<const u8> CharCliScoreGetHistory(u32 team, u32 type);

constexpr u32 SCORE_DISPLAYS = 6;
constexpr u32 SCORE_NO_ICON = 18;

constexpr u32 SCORE_DISPLAY_LARGE = 0x1;  // its value
constexpr u32 SCORE_DISPLAY_TIMER = 0x2;
constexpr u32 SCORE_DISPLAY_FRAMED = 0x4;
struct ScoreDisplay {
    u32 flags;
    const CodedChar * caption;  // these two or null
    u32 captionColor;
    const CodedChar * value;
    u32 valueColor;
    u32 icon;
    u32 team;  // whose colour the icon has; 0: its own
};
u32 MissionCliScoreGetTimerMs(u32 display);
bool MissionCliScoreIsInMatch();  // that is not over yet

struct ScoreSummary {  // teams: 0 is none. One side has a team, or there is one text for all
    u32 teamA;
    const CodedChar * textA;
    u32 teamB;
    const CodedChar * textB;
};

// --- Events

struct ScoreDisplayChanged {
    u32 display;
    const ScoreDisplay * record;
};
struct ScoreDisplayRemoved {
    u32 display;
};
struct ScoreSummaryShow {
    const ScoreSummary * summary;
};
struct ScoreTeamsChanged {};
struct ScoreSampled {
    u32 samples;
};
