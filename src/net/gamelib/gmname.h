// gmname.h - rules for the names of characters and guilds.
//
// A name is written in one of five modes, each with its own script; a territory offers one or two of them. The client
// checks during typing, and shows one line for each rule of the mode.
#pragma once
#include "net/const/netresult.h"

enum GmNameMode : u32 {
    NAME_MODE_CHINESE,      // simplified Chinese
    NAME_MODE_TRADITIONAL,  // traditional Chinese
    NAME_MODE_LATIN,        // at least two words
    NAME_MODE_JAPANESE,
    NAME_MODE_KOREAN,
    NAME_MODES,
};

enum GmNameKind : u32 {
    NAME_KIND_CHARACTER,
    NAME_KIND_GUILD,
    NAME_KIND_TAG,  // guild tag, shown after the names of members
    NAME_KINDS,
};

enum GmNameRule : u32 {
    NAME_RULE_TOO_LONG = 0x1,
    NAME_RULE_TOO_SHORT = 0x2,
    NAME_RULE_NO_SCRIPT = 0x4,  // has no character of the mode's script
    NAME_RULE_SINGLE_WORD = 0x8,
    NAME_RULE_BAD_CHARACTER = 0x10,
    NAME_RULE_DIGIT = 0x20,
    NAME_RULE_BLANK = 0x40,
};

// Reduces blanks between words to one space, and capitalises each word. Returns NET_NAME_INCOMPLETE if the name has
// fewer than two letters, else 0.
u32 GmNameNormalize(char16_t * name);

const u8 * GmNameGetModes(u32 kind, i32 territory, u32 * count);
u32 GmNameGetRuleFlags(u32 kind, u32 mode);  // the rules that apply
void GmNameGetLengthLimits(u32 kind, u32 mode, u32 * minChars, u32 * maxChars);

// Returns the GmNameRule flags that the name breaks. sanitized: a copy of the name, cut to the maximum length, with "#"
// for each invalid character. charsLeft: remaining characters.
u32 GmNameCheck(u32 kind, u32 mode, const char16_t * name, char16_t * sanitized, u32 chars, u32 * charsLeft);
