// mscliscore.h - the scores of a match over time, and the score boxes that the server displays.
#pragma once
#include "qv/state/topictypes.h"
#include <span>

constexpr u32 CHAR_SCORES_TEAM = 3;           // kinds of scores
constexpr u32 SCORE_SAMPLE_SECONDS = 2;       // interval of the samples; each is 0 to 255
std::span<const u32> CharCliScoreGetTeams();  // the colours of all teams with a score
std::span<const u8> CharCliScoreGetHistory(u32 team, u32 type);

constexpr u32 SCORE_DISPLAYS = 6;
constexpr u32 SCORE_NO_ICON = 18;

constexpr u32 SCORE_DISPLAY_LARGE = 0x1;  // large value text
constexpr u32 SCORE_DISPLAY_TIMER = 0x2;
constexpr u32 SCORE_DISPLAY_FRAMED = 0x4;
struct ScoreDisplay {
    u32 flags;
    const CodedChar * caption;  // may be null
    u32 captionColor;
    const CodedChar * valueText;  // may be null
    u32 valueColor;
    u32 icon;
    u32 team;  // determines the icon's colour; 0: the icon's own
};
u32 MissionCliScoreGetTimerMs(u32 display);
bool MissionCliScoreIsInMatch();  // a match is running

struct ScoreSummary {  // texts for two teams, or one text without a team (0)
    u32 teamA;
    const CodedChar * textA;
    u32 teamB;
    const CodedChar * textB;
};

// --- events ---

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
