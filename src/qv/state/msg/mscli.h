// mscli.h - the map instance, and travel to other instances.
#pragma once
#include "net/const/loginmsg.h"
#include "qv/state/topics.h"
#include "qv/state/topictypes.h"

enum MissionFlags : u32 {
    MISSION_IS_OBSERVER = 0x1,  // for this player
    MISSION_IS_GAME_MASTER = 0x2,
    MISSION_IS_DEVELOPER = 0x4,
    MISSION_HAS_PVP_RULES = 0x8,
    MISSION_IS_REGION_VARIANT = 0x10,  // some effects have a regional variant
    MISSION_NEEDS_NO_LOADING = 0x20,   // the client shows no loading screen before the first view
};

// Entering an instance: the server sends a description, its values and its files. When the files are available and
// the map has loaded, the client sends MissionReady and receives everything else.
struct MissionInstanceMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 0));
    MSG_U16(map);
    MSG_U16(ownMap);  // the map of the player's character, which differs in observer mode
    MSG_U8(kind);     // MissionMap
    MSG_U32(territory);
    MSG_U16(district);
    MSG_U8(language);
    MSG_ENUM(PlayerId, player, 2);
    MSG_U32(flags);    // MissionFlags
    MSG_U32(mapFile);  // 0: an instance without a map
    MSG_POINT(spawn);
    MSG_F32(facing);
    MSG_U64(serverTime);  // server time, in units of TimeGetRealTime
};
struct MissionValueMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 1));
    MSG_TEXT(name, 32);
    MSG_F32(value);
};
struct MissionFilesMsg {  // files that must be in the archive before the map is loaded
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 2));
    MSG_ARRAY(u32, files, 1000);
    MSG_U8(isLast);
};
struct MissionReady {
    MSG_ID(142);
};

// --- at any time ---
struct MissionFlagsMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 3));
    MSG_U32(flags);
};
struct MissionDistrictMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 4));
    MSG_U16(district);
};
struct MissionTextMsg {  // shown in a dialogue box
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 5));
    MSG_TEXT(text, 512);
};
struct MissionNoticeMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 6));
};
struct MissionSummaryMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 7));
    MSG_U16(map);  // NO_MAP: the current one
    MSG_U32(location);
};
// Travel to another server, by a portal or with the party. Result NET_LOGGED_IN_ELSEWHERE announces that this server
// is about to close the connection.
struct MissionTravelMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 8));
    MSG_U32(result);
    MSG_U16(map);
    MSG_STRUCT(NetAddr, server);
    MSG_U32(tokenA);
    MSG_U32(tokenB);
};
struct MissionSetLanguages {
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 9));
    MSG_U8(text);
    MSG_U8(audio);
};
struct MissionLeave {  // leaves the game for good; after a mere disconnect the player may return
    MSG_ID(TopicMsgId(TOPIC_MSCLI, 10));
};
