// gmmail.h - whether an e-mail address can be the name of an account.
//
// The client checks while people type, the servers check again: both by these rules.
#pragma once
#include "net/const/netresult.h"

enum GmMailFlags : u32 {
    GM_MAIL_DOT_OPTIONAL = 2,     // the domain needs no dot
    GM_MAIL_BACKSLASH_AS_AT = 4,  // stands for the "@"
};

// Copies the address in lower case, with "#" for each character that may not stand where it stands. Gives 0, or
// why it is none: incomplete, a bad character, too long for the destination.
u32 GmValidateEmail(char16_t * dest, const char16_t * source, u32 chars, u32 flags);
bool GmIsEmailChar(char16_t character, u32 flags);  // in lower case
