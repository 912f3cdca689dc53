// chclidialog.h - talks with townsfolk and things, what people say by themselves, notices of the server, and votes.
//
// A talk is one text and the answers to it: DialogOpened, then DialogButtonAdded for each. The player gives one answer,
// and the server says the next thing, or that the talk is over (DialogOpened without a text).
#pragma once
#include "qv/state/topictypes.h"

// What an answer is about: its picture. Those without a name here have pictures too.
enum DialogKind : u32 {
    DIALOG_ASK = 0,  // for more about it
    DIALOG_QUEST,
    DIALOG_QUEST_DONE,
    DIALOG_SHOP,
    DIALOG_TRAVEL,
    DIALOG_SKILLS,
    DIALOG_GUILD,
    DIALOG_STORAGE,
    DIALOG_FIGHT,
    DIALOG_YES,
    DIALOG_NO,
    DIALOG_LINK,    // the text itself holds it
    DIALOG_FOOTER,  // a button at the window's edge, without a picture
    DIALOG_BYE = 15,
    DIALOG_CRAFT = 16,
    DIALOG_GOLD = 21,
    DIALOG_HERO = 23,
    DIALOG_MARK = 26,
    DIALOG_SKILL = 27,     // DialogButtonAdded::extra: which one
    DIALOG_WEB_PAGE = 28,  // opens this page of the web first (UiOpenUrlId)
    DIALOG_KINDS,
};

// False: there is no server, or the character is dead.
bool CharCliSendDialog(u32 answer);  // to a person,
bool CharCliSendGadgetAnswer(u32 answer);

struct CharNotice {
    const CodedChar * text;
    bool isTitle;
    bool replacesOthers;
};
bool CharCliNoticeEnum(u32 * cursor, CharNotice * notice);  // from 0; false: no more

enum CharVote : u32 {  // why somebody shall go
    CHAR_VOTE_LEECH = 3,
    CHAR_VOTES = 6,
};
bool CharCliVoteKick(const char16_t * player, u32 reason);

// --- Events

struct AgentSpoke {
    u32 agent;
    const CodedChar * speaker;
    const CodedChar * text;
    u32 ms;
    bool isSpeech;  // or a remark
};
struct VoteOpened {
    bool canReport;
    const char16_t * player;
};
struct CreditsRequested {
    u32 chapter;
};
struct DialogButtonAdded {
    u32 kind;
    const CodedChar * text;
    u32 answer, extra;
};
struct DialogOpened {  // no text: closed
    u32 agent;
    const CodedChar * text;
    bool isGadget = false;
};
struct NoticeAdded {
    const CodedChar * text;
    bool isTitle, replacesOthers;
};
struct NoticesCleared {};
