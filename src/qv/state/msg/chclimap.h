// chclimap.h - what is known of the map: where somebody has been, markers, flags, and lines that players draw.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/char/chclimap.h"
#include "qv/state/topics.h"

constexpr u32 MAP_EXPLORED_WORDS = 128;  // of one message
constexpr u32 MAP_NAME_CHARS = 64;

struct MapExploredMsg {  // a part of the world's blocks, a bit each
    MSG_ID(TopicMsgId(TOPIC_CHCLIMAP, 0));
    MSG_U16(first);  // word
    MSG_ARRAY(u32, words, MAP_EXPLORED_WORDS);
};
struct MapMarkerMsg {  // a new one, or it has changed
    MSG_ID(TopicMsgId(TOPIC_CHCLIMAP, 1));
    MSG_U16(marker);
    MSG_POINT(point);
    MSG_F32(altitude);
    MSG_U16(plane);
    MSG_U8(color);
    MSG_U8(flags);  // MAP_MARKER_...
    MSG_U32(image);
    MSG_TEXT(name, MAP_NAME_CHARS);  // coded
};
struct MapMarkerRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIMAP, 2));
    MSG_U16(marker);
};
struct MapFlagMsg {  // where somebody shall stand; an infinite point takes it away
    MSG_ID(TopicMsgId(TOPIC_CHCLIMAP, 3));
    MSG_U32(agent);  // a hero; 0: the party
    MSG_POINT(point);
    MSG_U16(plane);
};
struct MapDrawingMsg {  // by somebody of the party
    MSG_ID(TopicMsgId(TOPIC_CHCLIMAP, 4));
    MSG_U32(agent);
    MSG_U32(path);
    MSG_ARRAY(u32, knots, MAX_DRAW_KNOTS);  // x in the lower half, y in the upper one, both with a sign
};
struct MapPingMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIMAP, 5));
    MSG_U32(knot);
    MSG_U32(color);
};

// --- what the player asks for

struct MapHeroFlag {
    MSG_ID(30);
    MSG_U32(agent);
    MSG_POINT(point);
    MSG_U16(plane);
};
struct MapPartyFlag {
    MSG_ID(31);
    MSG_POINT(point);
    MSG_U16(plane);
};
struct MapDraw {
    MSG_ID(49);
    MSG_U32(path);
    MSG_ARRAY(u32, knots, MAX_DRAW_KNOTS);
};
