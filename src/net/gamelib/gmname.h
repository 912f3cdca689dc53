// gmname.h - how characters and guilds may be called.
//
// A name is written in one of five modes, each with its script; a territory offers one or two of them. The
// client checks while people type, and shows one line for each rule of the mode.
#pragma once
#include "net/const/netresult.h"

enum GmNameMode : u32 {
    NAME_MODE_CHINESE,      // simplified
    NAME_MODE_TRADITIONAL,  // Chinese
    NAME_MODE_LATIN,        // two words at least
    NAME_MODE_JAPANESE,
    NAME_MODE_KOREAN,
    NAME_MODES,
};

enum GmNameKind : u32 {
    NAME_KIND_CHARACTER,
    NAME_KIND_GUILD,
    NAME_KIND_TAG,  // of a guild, shown behind its members' names
    NAME_KINDS,
};

enum GmNameRule : u32 {
    NAME_RULE_TOO_LONG = 0x1,
    NAME_RULE_TOO_SHORT = 0x2,
    NAME_RULE_NO_SCRIPT = 0x4,  // no character of the mode's script
    NAME_RULE_SINGLE_WORD = 0x8,
    NAME_RULE_BAD_CHARACTER = 0x10,
    NAME_RULE_DIGIT = 0x20,
    NAME_RULE_BLANK = 0x40,
};

// Blanks between words become one, each word begins with a capital and goes on small. Gives NET_NAME_INCOMPLETE
// when it has less than two letters, else 0.
u32 GmNameNormalize(char16_t * name);

const u8 * GmNameGetModes(u32 kind, i32 territory, u32 * count);
u32 GmNameGetRuleFlags(u32 kind, u32 mode);  // the rules that apply
void GmNameGetLengthLimits(u32 kind, u32 mode, u32 * least, u32 * most);

// Gives the rules that the name breaks. vetted: the name with "#" for what breaks one, cut where it is too long.
// left: how many characters still fit.
u32 GmNameCheck(u32 kind, u32 mode, const char16_t * name, char16_t * vetted, u32 chars, u32 * left);
