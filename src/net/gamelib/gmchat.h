// gmchat.h - what players write to each other: characters that the others can read, and no words that they do not
// want to.
#pragma once
#include "net/const/netresult.h"

enum GmChatFailure : u32 {
    GM_CHAT_TOO_LONG = 1,
    GM_CHAT_INVALID_CHARACTER = 2,  // a control code, or half a character
    GM_CHAT_OTHER_SCRIPT = 8,       // that the territory does not read
};

// Copies the text with "#" for each character that fails. chars: of the destination; what reaches it is cut.
// everyScript: only what is no text fails. Gives NET_TEXT_REFUSED when anything failed, else 0.
u32 GmChatTextSanitize(char16_t * dest, const char16_t * source, u32 chars, i32 territory, bool everyScript,
                       u32 * failures);

// Puts "*" in the place of unwanted words; the text keeps its length. Level 0 hides nothing, 1 the words marked
// "Censor", the higher ones also those marked "Suppress". The list stands in the section "ChatFilter" of the news
// file:  word = Censor, Word  (only as a whole word)  or  part = Suppress  (wherever it occurs).
void ChatFilterApply(char16_t * text, u32 level);
void ChatFilterReload();  // the news have changed
