// mscliscore.h - the scores of a match over time, and the score boxes that the server displays.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/mission/mscliscore.h"
#include "qv/state/topics.h"

constexpr u32 SCORE_TEXT_CHARS = 128;  // coded
constexpr u32 SCORE_SAMPLES = 512;     // per message

struct ScoreDisplayMsg {  // a new or changed score box
    MSG_ID(TopicMsgId(TOPIC_MSCLISCORE, 0));
    MSG_U8(display);
    MSG_U8(flags);  // SCORE_DISPLAY_...
    MSG_U8(icon);
    MSG_U8(team);
    MSG_U32(captionColor);
    MSG_U32(valueColor);
    MSG_TEXT(caption, SCORE_TEXT_CHARS);
    MSG_TEXT(valueText, SCORE_TEXT_CHARS);
};
struct ScoreDisplayRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLISCORE, 1));
    MSG_U8(display);
};
struct ScoreTimerMsg {  // of a score box
    MSG_ID(TopicMsgId(TOPIC_MSCLISCORE, 2));
    MSG_U8(display);
    MSG_U8(isCountdown);
    MSG_U32(ms);
};
struct ScoreSummaryMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLISCORE, 3));
    MSG_U8(teamA);
    MSG_U8(teamB);
    MSG_TEXT(textA, SCORE_TEXT_CHARS);
    MSG_TEXT(textB, SCORE_TEXT_CHARS);
};
struct ScoreSamplesMsg {  // appends to the previous samples
    MSG_ID(TopicMsgId(TOPIC_MSCLISCORE, 4));
    MSG_U8(team);  // 1 to TEAM_COUNT
    MSG_U8(type);
    MSG_BYTES(samples, SCORE_SAMPLES);
};
