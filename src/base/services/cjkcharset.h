// cjkcharset.h - which national character sets hold a Chinese character.
//
// The name checks ask it: a name is written in the characters of the player's own language.
#pragma once
#include "host/types.h"

enum CjkCharset : u8 {
    CJK_KS_X_1001 = 0x01,     // the Hanja of Korean
    CJK_JIS_LEVEL_1 = 0x04,   // JIS X 0208, the common Kanji
    CJK_JIS_LEVEL_2 = 0x08,   // and the rare ones
    CJK_BIG5_LEVEL_1 = 0x10,  // traditional Chinese, the common characters
    CJK_GB_2312 = 0x40,       // simplified Chinese
    CJK_GBK_ADDED = 0x80,     // what GBK adds to it: all the others
};

u8 CjkCharsetFlags(u32 character);  // 0 outside U+4E00 to U+9FA5
