// chat.h - what was said, and what the player is writing.
//
// The log keeps the last 512 lines as coded strings, so that a new chat window begins with them and a change of language
// changes them too. Lines that come before the game is on the screen wait.
//
// The edit memory keeps what the chat window would forget when it is made anew on each map: the unsent line, the name of
// whom it is for, lines that were sent, people who were whispered with, and the names that complete what is typed.
//
// Both stay until the account logs out, and belong to the event thread.
#pragma once
#include "base/rtl/array.h"
#include "qv/comm/comm.h"
#include "qv/pref/prlist.h"

constexpr u32 CHAT_LOG_SIZE = 512;

// The line as the log shows it; the sender's name is its link 1. What a player wrote is no markup.
const CodedChar * ChatGetLine(const ChatAgentLine & line);
const CodedChar * ChatGetLine(const ChatNamedLine & line);
const CodedChar * ChatGetLine(const ChatPlayerLine & line);

// --- the log ---

void ChatLogOpen();                // a character enters the game: lines that still wait are dropped
void ChatLogClose();               //
void ChatLogSetReady(bool ready);  // the game is on the screen
void ChatLogAppend(ChatChannel channel, const CodedChar * text);
void ChatLogClearAll();  // the account logs out: what was written is forgotten too

struct ChatLogLine {
    ChatChannel channel;
    u64 time;  // real time
    const CodedChar * text;
    bool isNew;  // no window has shown it, or none long enough for him to read it
};
// The oldest first, from a cursor of 0; false: no more.
bool ChatLogGetNext(u32 * cursor, ChatLogLine * line);

PrefFlag ChatLogFilterPref(ChatChannel channel);  // the preference that hides it; PREF_FLAGS: none does
bool ChatLogIsFiltered(ChatChannel channel);
void ChatLogDump();  // writes what is not hidden to a file "qv001.txt", and says in chat where

// A notice of a file that was made for him: %str1%, of %num1% characters.
void ChatPostFileNotice(TextId text, const char16_t * path);

// --- the edit memory ---

constexpr u32 CHAT_EDIT_CHARS = 122;

void ChatEditAddHistory(const char16_t * line);
const char16_t * ChatEditHistoryUp();    // an older line; null: there is none
const char16_t * ChatEditHistoryDown();  // a newer one; null: there is none
void ChatEditResetHistory();

void ChatEditSaveMessage(const char16_t * text, bool hadFocus);
void ChatEditSaveName(const char16_t * name, bool hadFocus);
bool ChatEditGetMessage(char16_t (&text)[CHAT_EDIT_CHARS]);  // gives whether it had the focus
bool ChatEditGetName(char16_t (&name)[CHAT_EDIT_CHARS]);

void ChatEditAddWhisper(const char16_t * name, bool isToHim);
bool ChatEditHasWhisperedTo(const char16_t * name);  // the player has whispered to him
const char16_t * ChatEditGetLastWhisperName();       // null: nobody yet

// Names for the line that names somebody: each terminated, one behind the other, in order and once.
void ChatEditGetNameSet(TArray<char16_t> * names);

// "Maren Tal [Owl]" is Maren Tal.
void ChatCopyWithoutSuffix(char16_t * dest, const char16_t * name, u32 chars);
