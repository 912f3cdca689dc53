// Talks with townsfolk and things, what people say by themselves, notices of the server, votes, credits.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

constexpr u32 DIALOG_TEXT_CHARS = 2048;  // coded, as all texts here but players' names
constexpr u32 DIALOG_BUTTON_CHARS = 256;
constexpr u32 DIALOG_NAME_CHARS = 32;

struct DialogMsg {  // takes the place of what was said before; without a text the talk is over
    MSG_ID(TopicMsgId(TOPIC_CHCLIDIALOG, 0));
    MSG_U32(agent);
    MSG_U8(isGadget);
    MSG_TEXT(text, DIALOG_TEXT_CHARS);
};
struct DialogButtonMsg {  // one more answer to it
    MSG_ID(TopicMsgId(TOPIC_CHCLIDIALOG, 1));
    MSG_U8(kind);  // DialogKind
    MSG_U32(answer);
    MSG_U32(extra);  // a skill, or a page of the web
    MSG_TEXT(text, DIALOG_BUTTON_CHARS);
};
struct DialogSpeechMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIDIALOG, 2));
    MSG_U32(agent);
    MSG_U32(ms);  // 0: as long as one reads
    MSG_U8(isSpeech);
    MSG_TEXT(speaker, DIALOG_BUTTON_CHARS);
    MSG_TEXT(text, DIALOG_TEXT_CHARS);
};

struct DialogNoticeMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIDIALOG, 3));
    MSG_U8(isTitle);
    MSG_U8(replacesOthers);
    MSG_TEXT(text, DIALOG_TEXT_CHARS);
};
struct DialogNoticesRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIDIALOG, 4));
};
struct DialogVoteOpenedMsg {  // may somebody go?
    MSG_ID(TopicMsgId(TOPIC_CHCLIDIALOG, 5));
    MSG_U8(canReport);
    MSG_TEXT(player, DIALOG_NAME_CHARS);
};
struct DialogCreditsMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIDIALOG, 6));
    MSG_U8(chapter);
};

struct DialogAnswer {
    MSG_ID(65);
    MSG_U32(answer);
};
struct DialogAnswerGadget {
    MSG_ID(89);
    MSG_U32(answer);
};
struct DialogVote {
    MSG_ID(199);
    MSG_TEXT(player, DIALOG_NAME_CHARS);
    MSG_U8(reason);  // CharVote
};
