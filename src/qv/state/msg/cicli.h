// cicli.h - cinematics. The server sends all entries of a cinematic, each with its time, and then starts it.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

constexpr u32 CINEMATIC_TEXT_CHARS = 256;  // coded

struct CinematicCameraMsg {  // a position of the camera
    MSG_ID(TopicMsgId(TOPIC_CICLI, 0));
    MSG_F32(startSeconds);  // seconds since the start, as in all entries
    MSG_POINT3(eye);
    MSG_POINT3(target);
    MSG_F32(fov);      // radians; 0: the default
    MSG_U8(isSmooth);  // moves there smoothly from the previous position; else a cut
};
struct CinematicTextMsg {
    MSG_ID(TopicMsgId(TOPIC_CICLI, 1));
    MSG_F32(startSeconds);
    MSG_U32(displayMs);
    MSG_TEXT(text, CINEMATIC_TEXT_CHARS);
};
struct CinematicTitleMsg {
    MSG_ID(TopicMsgId(TOPIC_CICLI, 2));
    MSG_F32(startSeconds);
    MSG_U32(displayMs);
    MSG_TEXT(title, CINEMATIC_TEXT_CHARS);
    MSG_TEXT(subtitle, CINEMATIC_TEXT_CHARS);
};
enum CinematicAction : u32 {
    CINEMATIC_BARS,       // value: on or off
    CINEMATIC_FADE_OUT,   // seconds; value: ARGB colour
    CINEMATIC_FADE_IN,    // seconds
    CINEMATIC_ANIMATION,  // an agent plays animation `value`; isLooped: until CINEMATIC_ANIMATION_END
    CINEMATIC_ANIMATION_END,
    CINEMATIC_VOICE,  // value: the sound file that an agent speaks
    // value: an additional animation; isLooped: until CINEMATIC_LAYER_END with the same value
    CINEMATIC_LAYER,
    CINEMATIC_LAYER_END,
    CINEMATIC_SET_VISIBILITY,  // fades an agent to `value` percent
    CINEMATIC_END,
};
struct CinematicActionMsg {
    MSG_ID(TopicMsgId(TOPIC_CICLI, 3));
    MSG_F32(startSeconds);
    MSG_U8(action);  // CinematicAction
    MSG_U32(agent);
    MSG_U32(value);
    MSG_F32(seconds);
    MSG_U8(isLooped);
};
struct CinematicBeginMsg {
    MSG_ID(TopicMsgId(TOPIC_CICLI, 4));
};
struct CinematicStopMsg {  // the cinematic was skipped
    MSG_ID(TopicMsgId(TOPIC_CICLI, 5));
};
struct CinematicSkipVotesMsg {
    MSG_ID(TopicMsgId(TOPIC_CICLI, 6));
    MSG_U8(count);
    MSG_U8(total);
};

struct CinematicSkip {
    MSG_ID(105);
};
