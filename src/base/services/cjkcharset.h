// cjkcharset.h - which national character sets contain a Chinese character.
//
// Used for checking names: a name may only contain characters of the player's own language.
#pragma once
#include "host/types.h"

enum CjkCharset : u8 {
    CJK_KS_X_1001 = 0x01,     // Korean Hanja
    CJK_JIS_LEVEL_1 = 0x04,   // JIS X 0208, common Kanji
    CJK_JIS_LEVEL_2 = 0x08,   // JIS X 0208, rare Kanji
    CJK_BIG5_LEVEL_1 = 0x10,  // common traditional Chinese characters
    CJK_GB_2312 = 0x40,       // simplified Chinese
    CJK_GBK_ADDED = 0x80,     // all characters that GBK adds to GB 2312
};

u8 CjkCharsetFlags(u32 character);  // 0 outside U+4E00 to U+9FA5
