// chclititle.h - titles, their tiers, and the titles that players display.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/char/chclititle.h"
#include "qv/state/topics.h"
#include "qv/state/topictypes.h"

constexpr u32 TITLE_NAME_CHARS = 128;
constexpr u32 TITLE_TIERS = 4096;  // upper limit of tier ids; 0: none

struct TitleTierMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLITITLE, 0));
    MSG_U16(tier);
    MSG_U8(flags);
    MSG_U32(rank);
    MSG_TEXT(name, TITLE_NAME_CHARS);  // coded, like all texts here
};
struct TitleMsg {  // a new or changed title. The server sends its tiers first
    MSG_ID(TopicMsgId(TOPIC_CHCLITITLE, 1));
    MSG_U8(title);
    MSG_U8(flags);
    MSG_U32(points);
    MSG_U16(tier);
    MSG_U32(tierPoints);
    MSG_U16(nextTier);
    MSG_U32(nextTierPoints);
    MSG_U16(maxRank);
    MSG_U16(firstShownTier);
    MSG_TEXT(label, TITLE_NAME_CHARS);
    MSG_TEXT(name, TITLE_NAME_CHARS);
};
struct TitleShownMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLITITLE, 2));
    MSG_ENUM(PlayerId, player, 2);
    MSG_U16(tier);  // 0: none
};

// --- requests ---

struct TitleShow {
    MSG_ID(94);
    MSG_U8(title);
};
struct TitleHide {
    MSG_ID(95);
};
