// msclistatus.h - a mission's status on the screen: clock, progress bars, hints, titles, camera shakes.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

constexpr u32 STATUS_TEXT_CHARS = 256;

enum StatusClock : u32 {  // flags
    STATUS_CLOCK_FRAMED = 0x1,
    STATUS_CLOCK_TEXT_ONLY = 0x2,
    STATUS_CLOCK_COUNTDOWN = 0x4,  // ends at 0
    STATUS_CLOCK_PAUSED = 0x8,
};
struct StatusClockMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLISTATUS, 0));
    MSG_U8(flags);
    MSG_U32(ms);                        // the current value
    MSG_TEXT(text, STATUS_TEXT_CHARS);  // coded, like all texts here
};
struct StatusClockRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLISTATUS, 1));
};

struct StatusProgressMsg {  // a new or changed progress bar
    MSG_ID(TopicMsgId(TOPIC_MSCLISTATUS, 2));
    MSG_U8(entry);
    MSG_U8(arrowCount);  // signed
    MSG_F32(fraction);
    MSG_F32(rate);  // per second
    MSG_U32(borderColor);
    MSG_U32(fillColor);
    MSG_TEXT(caption, STATUS_TEXT_CHARS);
    MSG_TEXT(tip, STATUS_TEXT_CHARS);
};
struct StatusProgressRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLISTATUS, 3));
    MSG_U8(entry);
};

struct StatusHintMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLISTATUS, 4));
    MSG_U32(hint);
    MSG_U32(imageFile);
    MSG_U16(seconds);  // 0: long enough to read the text
    MSG_U8(kind);
    MSG_TEXT(text, STATUS_TEXT_CHARS);
};
struct StatusHintRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLISTATUS, 5));
    MSG_U32(hint);
};
enum StatusPopup : u32 {
    STATUS_POPUP_CENTER,
    STATUS_POPUP_CORNER,
    STATUS_POPUP_CORNER_QUIET,
    STATUS_POPUPS,
};
struct StatusPopupMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLISTATUS, 6));
    MSG_U8(position);  // StatusPopup
    MSG_U32(imageFile);
    MSG_U32(displayMs);
    MSG_TEXT(text, STATUS_TEXT_CHARS);
};

struct StatusTitleMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLISTATUS, 7));
    MSG_U8(isSubtitleLarge);
    MSG_F32(seconds);
    MSG_U32(color);
    MSG_TEXT(title, STATUS_TEXT_CHARS);
    MSG_TEXT(subtitle, STATUS_TEXT_CHARS);
};
struct StatusWaitMsg {  // waiting for a tournament match; an empty text ends it
    MSG_ID(TopicMsgId(TOPIC_MSCLISTATUS, 8));
    MSG_U8(flags);
    MSG_U32(tournament);
    MSG_U32(seconds);
    MSG_TEXT(text, STATUS_TEXT_CHARS);
};

struct StatusPostEffectMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLISTATUS, 9));
    MSG_U8(effect);
    MSG_F32(amount);
};
enum StatusShake : u32 {
    STATUS_SHAKE,
    STATUS_SHAKE_SMOOTH,
    STATUS_SHAKE_AT_POINT,
    STATUS_SHAKES,
};
struct StatusShakeMsg {
    MSG_ID(TopicMsgId(TOPIC_MSCLISTATUS, 10));
    MSG_U8(kind);  // StatusShake
    MSG_F32(magnitude);
    MSG_F32(seconds);
    MSG_F32(period);
    MSG_POINT(point);
};
