// gdcli.h - gadgets and their actions, and changes of the map itself: props, weather, fireworks.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

constexpr u32 GADGET_NAME_CHARS = 128;  // coded

struct GadgetKindMsg {
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 0));
    MSG_U32(gadget);  // the owner data of its agents
    MSG_U32(model);
    MSG_U32(flags);
    MSG_U8(percent);  // scale
    MSG_TEXT(name, GADGET_NAME_CHARS);
};
struct GadgetNameMsg {  // replaces the name of the gadget's kind
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 1));
    MSG_U32(agent);
    MSG_TEXT(name, GADGET_NAME_CHARS);
};

enum GadgetAction : u32 {
    GADGET_ACTIVATE,  // value: AV_GADGET_... flags
    GADGET_IDLE,      // value: AV_GADGET_... flags
    GADGET_LAUNCH,
    GADGET_DISABLE,  // value 0: enables it again
    GADGET_SET_TEAM,
    GADGET_SET_TEAM_COLOR,
};
struct GadgetActionMsg {
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 2));
    MSG_U32(agent);
    MSG_U8(action);  // GadgetAction
    MSG_U32(value);
};
struct GadgetProjectileMsg {
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 3));
    MSG_U32(agent);
    MSG_U32(projectileId);
    MSG_F32(flightSeconds);
    MSG_U32(effect);
    MSG_POINT(target);
    MSG_U16(plane);
};
struct GadgetProjectileHitMsg {  // sent on impact, before the damage
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 4));
    MSG_U32(agent);
    MSG_U32(projectileId);
    MSG_U32(damageKind);
};

enum MapPropAction : u32 {
    MAP_PROP_ANIMATION,      // value: animation; extra: its play flags
    MAP_PROP_TEAM_COLOR,     // value: a team; 0: none
    MAP_PROP_RESTORE,        // value: a blit slot
    MAP_PROP_PLANE,          // value: a layer; extra: whether it can be walked on
    MAP_PROP_LINE_OF_SIGHT,  // value: 1 closed, 2 open
};
struct MapPropMsg {
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 5));
    MSG_U32(prop);
    MSG_U8(action);  // MapPropAction
    MSG_U32(value);
    MSG_U32(extra);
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
struct MapWeatherMsg {  // a transition between two kinds of weather
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 7));
    MSG_U32(fromTag);
    MSG_U32(toTag);
    MSG_F32(seconds);
};
struct MapFireworksMsg {  // the values are file ids
    static constexpr u32 SPARKS = 4;
    MSG_ID(TopicMsgId(TOPIC_GDCLI, 8));
    MSG_U8(isOn);
    MSG_ARRAY(u32, sparks, SPARKS);
    MSG_U32(sound);
    MSG_U32(palette);
    MSG_U32(sky);
};
