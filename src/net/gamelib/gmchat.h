// gmchat.h - checks chat text: characters that other players cannot read, and the profanity filter.
#pragma once
#include "net/const/netresult.h"

enum GmChatFailure : u32 {
    GM_CHAT_TOO_LONG = 1,
    GM_CHAT_INVALID_CHARACTER = 2,  // a control character, or one that no territory uses
    GM_CHAT_OTHER_SCRIPT = 8,       // a script that is not used in the territory
};

enum GmChatScripts : u32 {
    GM_CHAT_LOCAL_SCRIPTS,  // those of the territory
    GM_CHAT_ALL_SCRIPTS
};
// Copies the text, and replaces each refused character by "#". chars: size of the destination; longer texts are cut.
// failures: GmChatFailure flags. Returns NET_TEXT_REFUSED if there was a failure, else 0.
u32 GmChatTextSanitize(char16_t * dest, const char16_t * source, u32 chars, i32 territory,
                       GmChatScripts scripts, u32 * failures);

// Replaces each character of filtered words by "*". Level 0 filters nothing, 1 words marked "Censor", higher levels
// also words marked "Suppress". The list is in the section "ChatFilter" of the news file: `word = Censor, Word`
// matches whole words only, `part = Suppress` matches everywhere.
void ChatFilterApply(char16_t * text, u32 level);
void ChatFilterReload();  // after the news file has changed
