// mscliteam.h - the teams of a match.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/guild/gldcli.h"
#include "qv/state/topics.h"

constexpr u32 TEAM_NAME_CHARS = 32;

struct TeamPartyMsg {  // a new or changed party of a team
    MSG_ID(TopicMsgId(TOPIC_MSCLITEAM, 0));
    MSG_U32(team);  // the team token of its agents
    MSG_U16(party);
    MSG_U8(territory);
    MSG_U32(rank);      // 0: none
    MSG_U32(rating);    // 0: none
    MSG_U8(teamColor);  // 1 to TEAM_COUNT; 0: none
    MSG_U8(hasTabard);
    MSG_STRUCT(GuildTabard, tabard);
    MSG_TEXT(name, TEAM_NAME_CHARS);  // plain text
};
struct TeamRemovedMsg {  // also removes all its parties
    MSG_ID(TopicMsgId(TOPIC_MSCLITEAM, 1));
    MSG_U32(team);
};
