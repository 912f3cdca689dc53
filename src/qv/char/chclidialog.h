// chclidialog.h - dialogues with NPCs and gadgets, speech, notices of the server, and votes to kick a player.
//
// A dialogue shows one text and its answers: DialogOpened, then DialogButtonAdded for each answer. The player chooses
// an answer, and the server sends the next text, or ends the dialogue by DialogOpened without a text.
#pragma once
#include "qv/state/topictypes.h"

// The subject of an answer, which determines its icon. Kinds without a name here have icons, too.
enum DialogKind : u32 {
    DIALOG_ASK = 0,  // asks for more information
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
    DIALOG_LINK,    // the text contains the link
    DIALOG_FOOTER,  // a button without an icon at the lower edge of the window
    DIALOG_BYE = 15,
    DIALOG_CRAFT = 16,
    DIALOG_GOLD = 21,
    DIALOG_HERO = 23,
    DIALOG_MARK = 26,
    DIALOG_SKILL = 27,     // DialogButtonAdded::extra: the skill
    DIALOG_WEB_PAGE = 28,  // opens the web page DialogButtonAdded::extra first (UiOpenUrlId)
    DIALOG_KINDS,
};

// Both return false if there is no server, or the character is dead.
bool CharCliSendDialog(u32 answer);  // to an NPC
bool CharCliSendGadgetAnswer(u32 answer);

struct CharNotice {
    const CodedChar * text;
    bool isTitle;
    bool replacesOthers;
};
bool CharCliNoticeEnum(u32 * cursor, CharNotice * notice);  // start with cursor 0; false: no more

enum CharVote : u32 {  // reasons to kick a player
    CHAR_VOTE_LEECH = 3,
    CHAR_VOTES = 6,
};
bool CharCliVoteKick(const char16_t * player, u32 reason);

// --- events ---

struct AgentSpoke {
    u32 agent;
    const CodedChar * speaker;
    const CodedChar * text;
    u32 displayMs;
    bool isSpeech;  // else a remark
};
struct VoteOpened {
    bool canReportLeech;
    const char16_t * player;
};
struct CreditsRequested {
    u32 chapter;
};
struct DialogButtonAdded {
    u32 kind;
    const CodedChar * text;
    u32 answer, skillOrUrlId;
};
struct DialogOpened {  // text null: the dialogue has ended
    u32 agent;
    const CodedChar * text;
    bool isGadget = false;
};
struct NoticeAdded {
    const CodedChar * text;
    bool isTitle, replacesOthers;
};
struct NoticesCleared {};
