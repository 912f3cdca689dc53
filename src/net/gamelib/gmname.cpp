/*
 * Tidies names and checks them against rules that depend on the mode and kind of name.
 * GmNameNormalize rewrites a name in place, while GmNameCheck only reads it and writes a marked
 * copy. The check collects every broken rule first, and at the end keeps those that the tables
 * apply to the mode; tags have rules and limits of their own, whatever the mode.
 */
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
    u32 letterCount = 0;
    bool isWordStart = true;
    // Works in place, because the write position never passes the read position. A space is
    // written only before the next word, so blanks at both ends vanish: "  jOHN   doe " becomes
    // "John Doe".
    for (const char16_t * source = name; *source; ++source) {
        if (IsBlank(*source)) {
            isWordStart = true;
            continue;
        }
        if (isWordStart && end != name) *end++ = ' ';  // fits, because the source has a blank here
        letterCount += CharIsLetter(*source);
        *end++ = isWordStart ? CharToUpperAscii(*source) : CharToLowerAscii(*source);
        isWordStart = false;
    }
    *end = 0;
    return letterCount < 2 ? u32{NET_NAME_INCOMPLETE} : u32{NET_SUCCESS};
}

// --- rules of each mode ---

struct NameMode {
    // GmNameRule flags. 0x77 is all except NAME_RULE_SINGLE_WORD; 0x3B leaves out NO_SCRIPT and
    // BLANK, so spaces are allowed; 0x17 also allows digits and single words.
    u8 rules;
    u8 minChars;
    // Indexed by GmNameKind. There is no element for tags, so GmNameGetLengthLimits must return
    // before it reads this for them.
    u8 maxChars[2];  // characters, guilds
};
// Indexed by GmNameMode, so the order must follow the enum; the assertion below checks only the
// number of rows.
static constexpr NameMode MODES[] = {
    {0x77, 4, {16, 16}}, {0x77, 3, {16, 16}}, {0x3B, 3, {19, 31}}, {0x77, 4, {16, 16}}, {0x17, 3, {19, 31}},
};
static_assert(ArrayLength(MODES) == NAME_MODES);
static constexpr u32 TAG_RULES = 0x73, TAG_MIN_CHARS = 2, TAG_MAX_CHARS = 4;

const u8 * GmNameGetModes(u32 kind, i32 territory, u32 * count) {
    struct TerritoryModes {
        u8 modes[2];
        u8 modeCount;
        u8 tagMode;
    };
    static constexpr TerritoryModes TERRITORY_MODES[] = {
        // modes, their number, mode of tags
        {{NAME_MODE_LATIN}, 1, NAME_MODE_LATIN},                               // America
        {{NAME_MODE_KOREAN, NAME_MODE_LATIN}, 2, NAME_MODE_KOREAN},            // Korea
        {{NAME_MODE_LATIN}, 1, NAME_MODE_LATIN},                               // Europe
        {{NAME_MODE_TRADITIONAL, NAME_MODE_LATIN}, 2, NAME_MODE_TRADITIONAL},  // Taiwan
        {{NAME_MODE_JAPANESE, NAME_MODE_LATIN}, 2, NAME_MODE_JAPANESE},        // Japan
        {{NAME_MODE_CHINESE, NAME_MODE_LATIN}, 2, NAME_MODE_CHINESE},          // China
        {{NAME_MODE_CHINESE, NAME_MODE_LATIN}, 2, NAME_MODE_CHINESE},          // the second Chinese territory
    };
    static_assert(ArrayLength(TERRITORY_MODES) == TERRITORIES);
    // The cast turns negative values such as TERRITORY_NONE into huge ones, so they fall back to
    // row 0 like those that are too large.
    const TerritoryModes & entry = TERRITORY_MODES[static_cast<u32>(territory) < TERRITORIES ? territory : 0];
    *count = kind == NAME_KIND_TAG ? 1 : entry.modeCount;
    // For tags, the result points to a single field, which serves as a list of one. The table is
    // static, so the pointer stays valid after the return.
    return kind == NAME_KIND_TAG ? &entry.tagMode : entry.modes;
}

u32 GmNameGetRuleFlags(u32 kind, u32 mode) {
    if (!VERIFY(kind < NAME_KINDS && mode < NAME_MODES)) return 0;
    return kind == NAME_KIND_TAG ? TAG_RULES : MODES[mode].rules;
}

void GmNameGetLengthLimits(u32 kind, u32 mode, u32 * minChars, u32 * maxChars) {
    *minChars = TAG_MIN_CHARS;
    *maxChars = TAG_MAX_CHARS;
    // Invalid arguments leave the limits of tags in place, so the outputs are set in any case.
    if (!VERIFY(kind < NAME_KINDS && mode < NAME_MODES) || kind == NAME_KIND_TAG) return;
    *minChars = MODES[mode].minChars;
    *maxChars = MODES[mode].maxChars[kind];
}

static bool IsInScript(char16_t character, u32 mode) {
    switch (mode) {
    case NAME_MODE_CHINESE: return CjkCharsetFlags(character) & CJK_GB_2312;
    case NAME_MODE_TRADITIONAL: return CjkCharsetFlags(character) & CJK_BIG5_LEVEL_1;
    case NAME_MODE_JAPANESE:  // Hiragana, Katakana and common ideographs
        return (character >= 0x3041 && character <= 0x3094) || (character >= 0x30A1 && character <= 0x30FE) ||
               CjkCharsetFlags(character) & CJK_JIS_LEVEL_1;
    case NAME_MODE_KOREAN: return character >= 0xAC00 && character <= 0xD7A3;  // Hangul
    default: return IsAsciiLetter(character);
    }
}

// Latin letters pass in every mode, but count as script only in NAME_MODE_LATIN: "abcd" in Korean
// mode breaks just NAME_RULE_NO_SCRIPT.
static u32 FindBrokenRule(char16_t character, u32 mode) {
    if (IsDigit(character)) return NAME_RULE_DIGIT;
    if (character == ' ') return NAME_RULE_BLANK;
    return IsAsciiLetter(character) || IsInScript(character, mode) ? 0 : u32{NAME_RULE_BAD_CHARACTER};
}

u32 GmNameCheck(u32 kind, u32 mode, const char16_t * name, char16_t * sanitized, u32 chars, u32 * charsLeft) {
    u32 minChars, maxChars;
    const u32 appliedRules = GmNameGetRuleFlags(kind, mode);
    GmNameGetLengthLimits(kind, mode, &minChars, &maxChars);
    // The inner maximum keeps chars = 0 from wrapping around; the copy is then empty, and not even
    // a terminator is written.
    const u32 length = StrLen(name), sanitizedLength = std::min({length, maxChars, std::max(1u, chars) - 1});

    bool hasScriptLetter = false;
    u32 wordCount = 0, brokenRules = 0;
    // Runs over the whole name, also past the end of the copy, so a bad character beyond the cut
    // is still reported.
    for (u32 i = 0; i < length; ++i) {
        const u32 brokenRule = FindBrokenRule(name[i], mode) & appliedRules;
        brokenRules |= brokenRule;
        hasScriptLetter |= IsInScript(name[i], mode);
        // Counts the starts of words: a character other than a space, at the beginning or after a
        // space.
        wordCount += name[i] != ' ' && (!i || name[i - 1] == ' ');
        if (i < sanitizedLength) sanitized[i] = brokenRule ? u'#' : name[i];
    }
    if (chars) sanitized[sanitizedLength] = 0;
    if (length > maxChars) brokenRules |= NAME_RULE_TOO_LONG;
    if (length < minChars) brokenRules |= NAME_RULE_TOO_SHORT;
    if (!hasScriptLetter) brokenRules |= NAME_RULE_NO_SCRIPT;
    if (wordCount < 2) brokenRules |= NAME_RULE_SINGLE_WORD;
    *charsLeft = maxChars - std::min(length, maxChars);
    return brokenRules & appliedRules;
}
