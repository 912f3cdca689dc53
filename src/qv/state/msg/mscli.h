// mscli.h - the messages of the map instance, and of the way to others.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/state/topics.h"
#include "qv/state/topictypes.h"

enum MissionFlags : u32 {
    MISSION_IS_OBSERVER = 0x1,     // what the player is
    MISSION_IS_GAME_MASTER = 0x2,  //
    MISSION_IS_DEVELOPER = 0x4,    //
    MISSION_HAS_PVP_RULES = 0x8,
    MISSION_IS_REGION_VARIANT = 0x10,  // some effects look different where it runs
    MISSION_NEEDS_NO_LOADING = 0x20,   // the first view needs no loading screen before it
};

// Entering: the instance, its values, its files. When they are there and the map stands, the client is ready, and
// hears the rest.
struct MissionInstanceMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 0));
    MSG_U16(map);
    MSG_U16(ownMap);  // where the player's character is; another one while he watches others
    MSG_U8(kind);     // MissionMap
    MSG_U32(territory);
    MSG_U16(district);
    MSG_U8(language);
    MSG_ENUM(PlayerId, player, 2);
    MSG_U32(flags);    // MissionFlags
    MSG_U32(mapFile);  // 0: an instance without a map
    MSG_POINT(spawn);
    MSG_F32(facing);
    MSG_U64(time);  // the server's, as TimeGetRealTime
};
struct MissionValueMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 1));
    MSG_TEXT(name, 32);
    MSG_F32(value);
};
struct MissionFilesMsg {  // what must be in the archive before the map is loaded
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 2));
    MSG_ARRAY(u32, files, 1000);
    MSG_U8(isLast);
};
struct MissionReady {
    MSG_ID(142);
};

// Any time.
struct MissionFlagsMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 3));
    MSG_U32(flags);
};
struct MissionDistrictMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 4));
    MSG_U16(district);
};
struct MissionTextMsg {  // in a dialog
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 5));
    MSG_TEXT(text, 512);
};
struct MissionNoticeMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 6));
};
struct MissionSummaryMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 7));
    MSG_U16(map);  // MISSION_NO_MAP: where he is
    MSG_U32(value);
};
// A portal, or the party, leads to another server. With NET_LOGGED_IN_ELSEWHERE this one ends the connection next.
struct MissionTravelMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 8));
    MSG_U32(result);
    MSG_U16(map);
    MSG_STRUCT(NetAddr, server);
    MSG_U32(tokenA);
    MSG_U32(tokenB);
};
struct MissionSetLanguages {  // that the player reads and hears
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 9));
    MSG_U8(text);
    MSG_U8(audio);
};
struct MissionLeave {  // he goes; who is only cut off may come back
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 10));
};
