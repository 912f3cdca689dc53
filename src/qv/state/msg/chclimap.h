// chclimap.h - the map: explored area, markers, flags, and players' drawings on the compass.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/char/chclimap.h"
#include "qv/state/topics.h"

constexpr u32 MAP_MAX_EXPLORED_WORDS = 128;  // per message
constexpr u32 MAP_NAME_CHARS = 64;

struct MapExploredMsg {  // a part of the explored area, one bit per block of the world
    MSG_ID(TopicMsgId(TOPIC_CHCLIMAP, 0));
    MSG_U16(firstWord);
    MSG_ARRAY(u32, words, MAP_MAX_EXPLORED_WORDS);
};
struct MapMarkerMsg {  // a new or changed marker
    MSG_ID(TopicMsgId(TOPIC_CHCLIMAP, 1));
    MSG_U16(marker);
    MSG_POINT(point);
    MSG_F32(altitude);
    MSG_U16(plane);
    MSG_U8(color);
    MSG_U8(flags);  // MAP_MARKER_...
    MSG_U32(imageFile);
    MSG_TEXT(name, MAP_NAME_CHARS);  // coded
};
struct MapMarkerRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIMAP, 2));
    MSG_U16(marker);
};
struct MapFlagMsg {  // the position at which a hero or the party has to wait; infinite: removes the flag
    MSG_ID(TopicMsgId(TOPIC_CHCLIMAP, 3));
    MSG_U32(agent);  // of the hero; 0: the whole party
    MSG_POINT(point);
    MSG_U16(plane);
};
struct MapDrawingMsg {  // drawn by a member of the party
    MSG_ID(TopicMsgId(TOPIC_CHCLIMAP, 4));
    MSG_U32(agent);
    MSG_U32(lineNumber);
    MSG_ARRAY(u32, knots, MAX_DRAW_KNOTS);  // x in the lower 16 bits, y in the upper ones, both signed
};
struct MapPingMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIMAP, 5));
    MSG_U32(knot);
    MSG_U32(color);
};

// --- requests ---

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
    MSG_U32(lineNumber);
    MSG_ARRAY(u32, knots, MAX_DRAW_KNOTS);
};
