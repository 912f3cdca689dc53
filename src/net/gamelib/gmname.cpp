#include "net/gamelib/gmname.h"
#include "base/rtl/str.h"
#include "base/services/cjkcharset.h"
#include "net/gamelib/gmterritory.h"
#include <algorithm>

static bool IsBlank(char16_t character) {
    return character == ' ' || character == 0x3000 || (character >= 9 && character <= 13);
}
static bool IsDigit(char16_t character) { return character >= '0' && character <= '9'; }
static bool IsAsciiLetter(char16_t character) {
    const char16_t lower = CharToLowerAscii(character);
    return lower >= 'a' && lower <= 'z';
}

u32 GmNameNormalize(char16_t * name) {
    if (!VERIFY(name)) return NET_NAME_INCOMPLETE;
    char16_t * end = name;
    u32 letters = 0;
    bool isFirst = true;  // of its word
    for (const char16_t * at = name; *at; ++at) {
        if (IsBlank(*at)) {
            isFirst = true;
            continue;
        }
        if (isFirst && end != name) *end++ = ' ';  // there is room: a blank stood here
        letters += CharIsLetter(*at);
        *end++ = isFirst ? CharToUpperAscii(*at) : CharToLowerAscii(*at);
        isFirst = false;
    }
    *end = 0;
    return letters < 2 ? u32{NET_NAME_INCOMPLETE} : 0;
}

// --- what each mode asks ---

struct NameMode {
    u8 rules;
    u8 least;
    u8 most[2];  // of a character's name and a guild's
};
static constexpr NameMode MODES[] = {
    {0x77, 4, {16, 16}}, {0x77, 3, {16, 16}}, {0x3B, 3, {19, 31}}, {0x77, 4, {16, 16}}, {0x17, 3, {19, 31}},
};
static_assert(ArrayLength(MODES) == NAME_MODES);
static constexpr u32 TAG_RULES = 0x73, TAG_LEAST = 2, TAG_MOST = 4;

const u8 * GmNameGetModes(u32 kind, i32 territory, u32 * count) {
    struct Row {
        u8 modes[2];
        u8 count;
        u8 tag;
    };
    static constexpr Row ROWS[] = {
        {{NAME_MODE_LATIN}, 1, NAME_MODE_LATIN},
        {{NAME_MODE_KOREAN, NAME_MODE_LATIN}, 2, NAME_MODE_KOREAN},
        {{NAME_MODE_LATIN}, 1, NAME_MODE_LATIN},
        {{NAME_MODE_TRADITIONAL, NAME_MODE_LATIN}, 2, NAME_MODE_TRADITIONAL},
        {{NAME_MODE_JAPANESE, NAME_MODE_LATIN}, 2, NAME_MODE_JAPANESE},
        {{NAME_MODE_CHINESE, NAME_MODE_LATIN}, 2, NAME_MODE_CHINESE},
        {{NAME_MODE_CHINESE, NAME_MODE_LATIN}, 2, NAME_MODE_CHINESE},
    };
    static_assert(ArrayLength(ROWS) == TERRITORIES);
    const Row & row = ROWS[static_cast<u32>(territory) < TERRITORIES ? territory : 0];
    *count = kind == NAME_KIND_TAG ? 1 : row.count;
    return kind == NAME_KIND_TAG ? &row.tag : row.modes;
}

u32 GmNameGetRuleFlags(u32 kind, u32 mode) {
    if (!VERIFY(kind < NAME_KINDS && mode < NAME_MODES)) return 0;
    return kind == NAME_KIND_TAG ? TAG_RULES : MODES[mode].rules;
}

void GmNameGetLengthLimits(u32 kind, u32 mode, u32 * least, u32 * most) {
    *least = TAG_LEAST;
    *most = TAG_MOST;
    if (!VERIFY(kind < NAME_KINDS && mode < NAME_MODES) || kind == NAME_KIND_TAG) return;
    *least = MODES[mode].least;
    *most = MODES[mode].most[kind];
}

static bool IsOfScript(char16_t character, u32 mode) {
    switch (mode) {
    case NAME_MODE_CHINESE: return CjkCharsetFlags(character) & CJK_GB_2312;
    case NAME_MODE_TRADITIONAL: return CjkCharsetFlags(character) & CJK_BIG5_LEVEL_1;
    case NAME_MODE_JAPANESE:
        return (character >= 0x3041 && character <= 0x3094) || (character >= 0x30A1 && character <= 0x30FE) ||
               CjkCharsetFlags(character) & CJK_JIS_LEVEL_1;
    case NAME_MODE_KOREAN: return character >= 0xAC00 && character <= 0xD7A3;
    default: return IsAsciiLetter(character);
    }
}

static u32 BrokenRule(char16_t character, u32 mode) {  // by one character
    if (IsDigit(character)) return NAME_RULE_DIGIT;
    if (character == ' ') return NAME_RULE_BLANK;
    return IsAsciiLetter(character) || IsOfScript(character, mode) ? 0 : u32{NAME_RULE_BAD_CHARACTER};
}

u32 GmNameCheck(u32 kind, u32 mode, const char16_t * name, char16_t * vetted, u32 chars, u32 * left) {
    u32 least, most;
    const u32 rules = GmNameGetRuleFlags(kind, mode);
    GmNameGetLengthLimits(kind, mode, &least, &most);
    const u32 length = StrLen(name), kept = std::min({length, most, std::max(1u, chars) - 1});

    bool hasScript = false;
    u32 words = 0, broken = 0;
    for (u32 i = 0; i < length; ++i) {
        const u32 rule = BrokenRule(name[i], mode) & rules;
        broken |= rule;
        hasScript |= IsOfScript(name[i], mode);
        words += name[i] != ' ' && (!i || name[i - 1] == ' ');
        if (i < kept) vetted[i] = rule ? u'#' : name[i];
    }
    if (chars) vetted[kept] = 0;
    if (length > most) broken |= NAME_RULE_TOO_LONG;
    if (length < least) broken |= NAME_RULE_TOO_SHORT;
    if (!hasScript) broken |= NAME_RULE_NO_SCRIPT;
    if (words < 2) broken |= NAME_RULE_SINGLE_WORD;
    *left = most - std::min(length, most);
    return broken & rules;
}
