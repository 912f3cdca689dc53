// msclitourn.h - tournaments.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/mission/msclitourn.h"
#include "qv/state/topics.h"

struct TournamentTell {  // a new one, or as it is now
    MSG_ID(TopicMsg(TOPIC_MSCLITOURN, 0));
    MSG_STRUCT(Tournament, tournament);
};
struct TournamentTellGone {
    MSG_ID(TopicMsg(TOPIC_MSCLITOURN, 1));
    MSG_U32(tournament);
};
