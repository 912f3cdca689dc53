// msclitourn.h - tournaments, their instances, and the parties in them.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/mission/msclitourn.h"
#include "qv/state/topics.h"

constexpr u32 TOURNAMENT_NAME_CHARS = 32, TOURNAMENT_TAG_CHARS = 5;

struct TournamentMsg {  // a new or changed tournament
    MSG_ID(TopicMsgId(TOPIC_MSCLITOURN, 0));
    MSG_STRUCT(Tournament, tournament);
    MSG_U16(ownInstance);
};
struct TournamentRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLITOURN, 1));
    MSG_U32(tournament);
};
struct TournamentPartyMsg {  // the next party of an instance; index 0 begins a new list
    MSG_ID(TopicMsgId(TOPIC_MSCLITOURN, 2));
    MSG_U32(tournament);
    MSG_U16(instance);
    MSG_U16(index);
    MSG_U16(opponent);  // 65535: none
    MSG_STRUCT(TournamentScore, finalScore);
    MSG_STRUCT(TournamentScore, roundsScore);
    MSG_U16(seed);
    MSG_U8(isActive);
    MSG_U16(rank);
    MSG_U8(status);
    MSG_TEXT(name, TOURNAMENT_NAME_CHARS);
    MSG_TEXT(tag, TOURNAMENT_TAG_CHARS);
};
struct TournamentPartiesEndMsg {  // the list is complete
    MSG_ID(TopicMsgId(TOPIC_MSCLITOURN, 3));
    MSG_U32(tournament);
    MSG_U16(instance);
    MSG_U16(count);
};
struct TournamentOpenedMsg {  // an NPC opens the list
    MSG_ID(TopicMsgId(TOPIC_MSCLITOURN, 4));
    MSG_U32(agent);
    MSG_U32(tournament);  // 0: all
};

struct TournamentPartiesRequest {
    MSG_ID(TopicMsgId(TOPIC_MSCLITOURN, 0));
    MSG_U32(tournament);
    MSG_U16(instance);
};
