#include "qv/const/constkey.h"

const u32 * ConstKeyGetDefaultMap() {
    // Rows of ten. Both 116 and a key's own code mean that the key has no function.
    static constexpr u32 MAP[OS_KEYS] = {
        137, 148, 208, 160, 147, 5,   6,   7,   8,   175,  //
        158, 11,  12,  149, 195, 192, 174, 161, 190, 19,   //
        136, 128, 149, 23,  24,  25,  26,  27,  172, 162,  //
        163, 173, 129, 130, 131, 132, 178, 179, 180, 181,  //
        184, 228, 141, 135, 116, 116, 116, 116, 48,  164,  //
        165, 166, 167, 168, 169, 170, 171, 57,  116, 116,  //
        116, 116, 116, 116, 116, 162, 194, 147, 163, 146,  //
        160, 186, 138, 139, 218, 143, 142, 140, 185, 189,  //
        191, 145, 183, 172, 159, 182, 188, 173, 177, 253,  //
        144, 91,  92,  93,  94,  95,  96,  97,  98,  99,   //
        100, 101, 102, 103, 104, 136, 106, 116, 116, 116,  //
        110, 111, 116, 187, 116, 187, 116,
    };
    return MAP;
}

struct ConstKey {
    TextId nameText = TEXT_NONE;
    // The number in the name, for example of a party member, a hero or a weapon set; 0: none.
    u32 number = 0;
    TextId descriptionText = TEXT_EMPTY;
};
static constexpr ConstKey KEY_ROWS[CONST_KEY_TERM] = {
// key codes, then actions
#include <table/key.inc>
};

static const CodedChar * EncodeWithNumber(TextId text, u32 number) {
    return TextEncode(text, {{TEXT_NUM1, number}});
}

const CodedChar * ConstKeyGetName(u32 key) {
    const ConstKey & row = ConstGetRow(KEY_ROWS, key);
    if (row.nameText != TEXT_NONE) return EncodeWithNumber(row.nameText, row.number);
    const char16_t character[] = {key < OS_KEYS ? OsKeyToChar(key) : u'\0', 0};
    return character[0] ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, character}}) : TextEncode(TEXT_UNKNOWN);
}

const CodedChar * ConstKeyGetDescription(u32 action) {
    if (!VERIFY(action >= CONST_KEY_FIRST && action < CONST_KEY_TERM)) return nullptr;
    return EncodeWithNumber(KEY_ROWS[action].descriptionText, KEY_ROWS[action].number);
}
