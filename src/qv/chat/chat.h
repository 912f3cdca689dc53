// chat.h - the chat history, and the state of the chat window's text field.
//
// The log stores the last 512 messages as coded strings, so that new chat windows can show them, and a change of
// language also changes old messages. Messages that arrive before the game is on the screen are held back until then.
//
// The rest is what the chat window would lose when it is recreated for each map: the unsent message and its
// recipient, sent lines, recent whisper partners, and names for auto-completion.
//
// Both are kept until the account logs out, and belong to the event thread.
#pragma once
#include "base/rtl/array.h"
#include "qv/comm/comm.h"
#include "qv/pref/prlist.h"

constexpr u32 CHAT_LOG_SIZE = 512;

// The message as the log displays it; link 1 is the sender's name. Text written by players is not parsed as markup.
const CodedChar * ChatFormatLine(const ChatAgentLine & line);
const CodedChar * ChatFormatLine(const ChatNamedLine & line);
const CodedChar * ChatFormatLine(const ChatPlayerLine & line);

// --- the log ---

void ChatLogOpen();  // when a character enters the game; discards messages that are still held back
void ChatLogClose();
void ChatLogSetReady(bool isReady);  // true once the game is on the screen
void ChatLogAppend(ChatChannel channel, const CodedChar * text);
void ChatLogClearAll();  // at logout; also forgets the player's own input

struct ChatLogLine {
    ChatChannel channel;
    u64 time;  // real time
    const CodedChar * text;
    bool isNew;  // not displayed yet, or too briefly to be read
};
// Start with cursor 0, the oldest message; false: no more.
bool ChatLogGetNext(u32 * cursor, ChatLogLine * line);

// The preference that hides this channel; PREF_FLAGS: none.
PrefFlag ChatLogFilterPref(ChatChannel channel);
bool ChatLogIsFiltered(ChatChannel channel);
void ChatLogDump();  // writes all visible messages to a file "qv001.txt", and reports its path in the chat

// Reports a file that was created for the player. The text takes %str1%, the path, and %num1%, its length.
void ChatPostFileNotice(TextId text, const char16_t * path);

// --- text field ---

constexpr u32 CHAT_EDIT_CHARS = 122;

void ChatEditAddHistory(const char16_t * line);
const char16_t * ChatEditHistoryUp();    // an older line; null: none
const char16_t * ChatEditHistoryDown();  // a newer line; null: none
void ChatEditResetHistory();

void ChatEditSaveMessage(const char16_t * text, bool hadFocus = false);
void ChatEditSaveName(const char16_t * name, bool hadFocus = false);
bool ChatEditGetMessage(char16_t (&text)[CHAT_EDIT_CHARS]);  // returns whether the field had the focus
bool ChatEditGetName(char16_t (&name)[CHAT_EDIT_CHARS]);

enum ChatWhisperDirection : u32 {
    CHAT_WHISPER_RECEIVED,
    CHAT_WHISPER_SENT
};
void ChatEditAddWhisper(const char16_t * partnerName, ChatWhisperDirection direction);
bool ChatEditHasWhisperedTo(const char16_t * name);  // by the player
const char16_t * ChatEditGetLastWhisperName();       // null: none

// Names for auto-completion: null-terminated, one after the other, sorted and without duplicates.
void ChatEditGetNameSet(TArray<char16_t> * names);

// "Maren Tal [Owl]" becomes "Maren Tal".
void ChatCopyWithoutSuffix(char16_t * dest, const char16_t * name, u32 chars);
