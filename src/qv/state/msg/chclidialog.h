// Dialogues with NPCs and gadgets, speech, notices of the server, votes to kick a player, credits.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

constexpr u32 DIALOG_TEXT_CHARS = 2048;  // coded, like all texts here except players' names
constexpr u32 DIALOG_BUTTON_CHARS = 256;
constexpr u32 DIALOG_NAME_CHARS = 32;

struct DialogMsg {  // replaces the previous text; empty: the dialogue has ended
    MSG_ID(TopicMsgId(TOPIC_CHCLIDIALOG, 0));
    MSG_U32(agent);
    MSG_U8(isGadget);
    MSG_TEXT(text, DIALOG_TEXT_CHARS);
};
struct DialogButtonMsg {  // adds an answer to the current dialogue
    MSG_ID(TopicMsgId(TOPIC_CHCLIDIALOG, 1));
    MSG_U8(kind);  // DialogKind
    MSG_U32(answer);
    MSG_U32(skillOrUrlId);  // a skill, or the id of a web page
    MSG_TEXT(text, DIALOG_BUTTON_CHARS);
};
struct DialogSpeechMsg {
    MSG_ID(TopicMsgId(TOPIC_CHCLIDIALOG, 2));
    MSG_U32(agent);
    MSG_U32(displayMs);  // 0: long enough to read the text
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
struct DialogVoteOpenedMsg {  // a vote on kicking a player
    MSG_ID(TopicMsgId(TOPIC_CHCLIDIALOG, 5));
    MSG_U8(canReportLeech);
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
