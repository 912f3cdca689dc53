// cicli.h - a scene: first its rows, each with the moment at which it happens; then it begins.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

constexpr u32 SCENE_TEXT_CHARS = 256;  // coded

struct SceneCameraMsg {  // where it stands then
    MSG_ID(TopicMsgId(TOPIC_CICLI, 0));
    MSG_F32(time);  // seconds from the beginning; so in all rows
    MSG_POINT3(eye);
    MSG_POINT3(target);
    MSG_F32(fov);     // radians; 0: the usual one
    MSG_U8(isGlide);  // it moves there from where it stood before
};
struct SceneTextMsg {
    MSG_ID(TopicMsgId(TOPIC_CICLI, 1));
    MSG_F32(time);
    MSG_U32(ms);
    MSG_TEXT(text, SCENE_TEXT_CHARS);
};
struct SceneTitleMsg {
    MSG_ID(TopicMsgId(TOPIC_CICLI, 2));
    MSG_F32(time);
    MSG_U32(ms);
    MSG_TEXT(title, SCENE_TEXT_CHARS);
    MSG_TEXT(subtitle, SCENE_TEXT_CHARS);
};
enum SceneAct : u32 {
    SCENE_ACT_BARS,      // value: on or off
    SCENE_ACT_FADE_OUT,  // seconds, value: ARGB
    SCENE_ACT_FADE_IN,   // seconds
    SCENE_ACT_CLIP,      // an agent plays the sequence `value`; isHeld: until SCENE_ACT_CLIP_END
    SCENE_ACT_CLIP_END,
    SCENE_ACT_VOICE,  // an agent says the sound file `value`
    SCENE_ACT_LAYER,  // he also plays the sequence `value`; isHeld: until SCENE_ACT_LAYER_END of the same one
    SCENE_ACT_LAYER_END,
    SCENE_ACT_APPEAR,  // in so many seconds he is seen by `value` percent
    SCENE_ACT_END,
};
struct SceneActMsg {
    MSG_ID(TopicMsgId(TOPIC_CICLI, 3));
    MSG_F32(time);
    MSG_U8(act);
    MSG_U32(agent);
    MSG_U32(value);
    MSG_F32(seconds);
    MSG_U8(isHeld);
};
struct SceneBeginMsg {
    MSG_ID(TopicMsgId(TOPIC_CICLI, 4));
};
struct SceneStopMsg {  // enough have asked to skip it
    MSG_ID(TopicMsgId(TOPIC_CICLI, 5));
};
struct SceneSkipVotesMsg {
    MSG_ID(TopicMsgId(TOPIC_CICLI, 6));
    MSG_U8(count);
    MSG_U8(total);
};

struct SceneSkip {
    MSG_ID(105);
};
