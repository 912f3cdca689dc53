// gmmail.h - checks e-mail addresses, which are the names of accounts.
//
// The client checks during typing, the servers check again, both by these rules.
#pragma once
#include "net/const/netresult.h"

enum GmMailFlags : u32 {
    GM_MAIL_STRICT = 0,
    GM_MAIL_DOT_OPTIONAL = 2,     // the domain needs no dot
    GM_MAIL_BACKSLASH_AS_AT = 4,  // a backslash is accepted in place of "@"
};

// Copies the address in lower case, and replaces each invalid character by "#". chars: size of the destination.
// Returns 0 if the address is valid, else NET_NAME_INCOMPLETE, _BAD_CHARACTER or _TOO_LONG.
u32 GmValidateEmail(char16_t * dest, const char16_t * source, u32 chars, u32 flags);
bool GmIsEmailChar(char16_t character, u32 flags);  // character: lower case
