// gdcli.h - gadgets, what they do, and what changes in the map itself: gates, weather, fireworks.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

constexpr u32 GADGET_NAME_CHARS = 128;  // coded

struct GadgetKindMsg {
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 0));
    MSG_U32(gadget);  // the owner data of its agents
    MSG_U32(model);
    MSG_U32(flags);
    MSG_U8(percent);
    MSG_TEXT(name, GADGET_NAME_CHARS);
};
struct GadgetNameMsg {  // of one, in place of its kind's
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 1));
    MSG_U32(agent);
    MSG_TEXT(name, GADGET_NAME_CHARS);
};

enum GadgetAct : u32 {
    GADGET_ACT_ACTIVATE,  // these two: AV_GADGET_...
    GADGET_ACT_IDLE,
    GADGET_ACT_LAUNCH,
    GADGET_ACT_DISABLE,  // 0: it can be used again
    GADGET_ACT_TEAM,
    GADGET_ACT_TEAM_COLOR,
};
struct GadgetActMsg {
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 2));
    MSG_U32(agent);
    MSG_U8(act);
    MSG_U32(value);
};
struct GadgetProjectileMsg {
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 3));
    MSG_U32(agent);
    MSG_U32(shot);
    MSG_F32(seconds);
    MSG_U32(effect);
    MSG_POINT(target);
    MSG_U16(plane);
};
struct GadgetProjectileHitMsg {  // when it lands; the harm is told next
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 4));
    MSG_U32(agent);
    MSG_U32(shot);
    MSG_U32(damageKind);
};

enum MapAct : u32 {
    MAP_ACT_ANIMATION,      // a sequence, and how it plays
    MAP_ACT_TEAM_COLOR,     // a team; 0: none
    MAP_ACT_RESTORE,        // a blit slot
    MAP_ACT_PLANE,          // a layer, and whether one can step onto it
    MAP_ACT_LINE_OF_SIGHT,  // 1 closed, 2 open
};
struct MapPropMsg {  // something that stands in the map changes
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 5));
    MSG_U32(prop);
    MSG_U8(act);
    MSG_U32(value);
    MSG_U32(more);
};
struct MapPropColorMsg {
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 6));
    MSG_U32(prop);
    MSG_F32(brightness);
    MSG_F32(contrast);
    MSG_F32(hue);
    MSG_F32(saturation);
    MSG_F32(value);
};
struct MapWeatherMsg {  // one kind turns into another
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 7));
    MSG_U32(fromTag);
    MSG_U32(toTag);
    MSG_F32(seconds);
};
struct MapFireworksMsg {  // files
    static constexpr u32 SPARKS = 4;
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 8));
    MSG_U8(isOn);
    MSG_ARRAY(u32, sparks, SPARKS);
    MSG_U32(sound);
    MSG_U32(palette);
    MSG_U32(sky);
};
