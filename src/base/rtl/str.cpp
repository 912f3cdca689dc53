/*
 * Copies, compares, searches, hashes, splits and converts zero-terminated text. Many of the public
 * functions only select a template instance: the character type comes from the arguments, and a
 * case policy folds characters as they are read, so that the source text stays unchanged.
 * Comparing and hashing both go through ToCharValue, so a change there affects the sort order as
 * well as the stored hashes. No function keeps state between calls; the tokenizer and the block
 * iterator continue from the caller's cursor.
 */
#include "base/rtl/str.h"
#include "base/rtl/array.h"
#include "host/system/text.h"

// Templates implement each function for both character types. char counts as signed, regardless of the compiler's
// setting.

static constexpr u32 ToCharValue(char16_t character) { return character; }
// Widening through signed char extends the sign: 0xE9 becomes 0xFFFFFFE9, which CompareText reads
// as -23 and HashText mixes in with all 32 bits.
static constexpr u32 ToCharValue(char character) {
    return static_cast<u32>(i32{static_cast<signed char>(character)});
}

template <class C>
static constexpr C FoldLower(C character) {
    return character >= 'A' && character <= 'Z' ? static_cast<C>(character + ('a' - 'A')) : character;
}

struct KeepCase {
    template <class C>
    static constexpr C Fold(C character) {
        return character;
    }
};
struct LowerCase {
    template <class C>
    static constexpr C Fold(C character) {
        return FoldLower(character);
    }
};

template <class CasePolicy, class C>
static C * CopyText(C * dest, const C * source, u32 capacity) {  // returns a pointer to the terminator
    if (!capacity) return dest;
    // Decrementing before the test reserves one element for the terminator: with capacity 4,
    // "abcdef" becomes "abc".
    for (; --capacity && *source; ++source) *dest++ = CasePolicy::Fold(*source);
    *dest = 0;
    return dest;
}

template <class C>
static void AppendText(C * dest, const C * source, u32 capacity) {
    // Stops at the last element at the latest, so a destination without a terminator gets one
    // there. With capacity 6, "abc" plus "xyz" leaves 3 elements for CopyText and gives "abcxy".
    while (capacity > 1 && *dest) {
        ++dest;
        --capacity;
    }
    CopyText<KeepCase>(dest, source, capacity);
}

template <class CasePolicy, class C>
static i32 CompareText(const C * a, const C * b, u32 maxChars) {
    for (; maxChars; ++a, ++b, --maxChars) {
        const i32 left = static_cast<i32>(ToCharValue(CasePolicy::Fold(*a)));
        const i32 right = static_cast<i32>(ToCharValue(CasePolicy::Fold(*b)));
        if (left != right) return left > right ? 1 : -1;
        // Both characters are equal here, so one test detects the end of both texts.
        if (!left) break;
    }
    return 0;
}

template <class C>
static const C * FindCharacter(const C * text, C character, u32 maxChars) {
    for (; maxChars; ++text, --maxChars) {
        if (*text == character) return text;
        if (!*text) break;
    }
    return nullptr;
}

template <class C>
static const C * FindLastCharacter(const C * text, C character) {
    const C * last = nullptr;
    for (; *text; ++text)
        if (*text == character) last = text;
    return last;
}

template <class CasePolicy, class C>
static const C * FindSubstring(const C * text, const C * searchedText) {
    if (!*searchedText) return text;
    const C firstChar = CasePolicy::Fold(*searchedText);
    for (; *text; ++text) {
        if (CasePolicy::Fold(*text) != firstChar) continue;
        // The first character has already matched. The comparison cannot run past the end of text,
        // because its terminator differs from the nonzero searchedText[i].
        u32 i = 1;
        while (searchedText[i] && CasePolicy::Fold(text[i]) == CasePolicy::Fold(searchedText[i])) ++i;
        if (!searchedText[i]) return text;
    }
    return nullptr;
}

u32 StrLen(const char16_t * text) { return static_cast<u32>(TextLength(text)); }
u32 StrLenA(const char * text) { return static_cast<u32>(std::strlen(text)); }
u32 StrBytes(const char16_t * text) { return (StrLen(text) + 1) * sizeof(char16_t); }
u32 StrBytesA(const char * text) { return StrLenA(text) + 1; }

char16_t * StrDup(const char16_t * text, const char * file, u32 line) {
    return static_cast<char16_t *>(MemDup(text, StrBytes(text), file, line));
}
char * StrDupA(const char * text, const char * file, u32 line) {
    return static_cast<char *>(MemDup(text, StrBytesA(text), file, line));
}

void StrCopy(char16_t * dest, const char16_t * source, u32 chars) { CopyText<KeepCase>(dest, source, chars); }
void StrCopyA(char * dest, const char * source, u32 bytes) { CopyText<KeepCase>(dest, source, bytes); }
void StrAppend(char16_t * dest, const char16_t * source, u32 chars) { AppendText(dest, source, chars); }
void StrAppendA(char * dest, const char * source, u32 bytes) { AppendText(dest, source, bytes); }

u32 StrCopyLen(char16_t * dest, const char16_t * source, u32 chars) {
    return static_cast<u32>(CopyText<KeepCase>(dest, source, chars) - dest);
}
char16_t * StrLowerCopy(char16_t * dest, const char16_t * source, u32 chars) {
    return CopyText<LowerCase>(dest, source, chars);
}
void StrLower(char16_t * text, u32 chars) {
    for (; chars > 1 && *text; ++text, --chars) *text = FoldLower(*text);
}

i32 StrCmp(const char16_t * a, const char16_t * b, u32 chars) { return CompareText<KeepCase>(a, b, chars); }
i32 StrCmpA(const char * a, const char * b, u32 bytes) { return CompareText<KeepCase>(a, b, bytes); }
i32 StrCmpI(const char16_t * a, const char16_t * b, u32 chars) { return CompareText<LowerCase>(a, b, chars); }
i32 StrCmpIA(const char * a, const char * b, u32 bytes) { return CompareText<LowerCase>(a, b, bytes); }

const char16_t * StrChr(const char16_t * text, char16_t character, u32 chars) {
    return FindCharacter(text, character, chars);
}
const char * StrChrA(const char * text, char character, u32 bytes) {
    return FindCharacter(text, character, bytes);
}
const char16_t * StrRChr(const char16_t * text, char16_t character) {
    return FindLastCharacter(text, character);
}
const char * StrRChrA(const char * text, char character) { return FindLastCharacter(text, character); }
const char16_t * StrStr(const char16_t * text, const char16_t * part) {
    return FindSubstring<KeepCase>(text, part);
}
const char * StrStrA(const char * text, const char * part) { return FindSubstring<KeepCase>(text, part); }
const char16_t * StrStrI(const char16_t * text, const char16_t * part) {
    return FindSubstring<LowerCase>(text, part);
}
const char * StrStrIA(const char * text, const char * part) { return FindSubstring<LowerCase>(text, part); }

static constexpr u32 HASH_MIX[16] = {
    0x92B9A528, 0x25D4FC88, 0xEDCBEFB8, 0x51063A80, 0x91341C61, 0x0261229D, 0x726F48ED, 0xCE1C088C,
    0x76253EB5, 0x31E3A0DE, 0xA2AAD215, 0xCA7D6D27, 0xA5F98970, 0x0541C365, 0x3C14FF04, 0x5056AF4F,
};

// StrHashI folds to upper case, while StrCmpI folds to lower case. Both treat the same texts as
// equal, but using LowerCase here would change the hash values.
struct UpperCase {
    static char16_t Fold(char16_t character) { return CharToUpperAscii(character); }
};

template <class CasePolicy, class C>
static u32 HashText(const C * text, u32 maxChars) {
    u32 state = 0xE2C15C9D;
    u32 sum = 0x2170A28A;
    u32 result = 0x325D1EAE;
    for (; maxChars && *text; ++text, --maxChars) {
        // The arithmetic wraps at 32 bits, and the order of these three steps is part of the hash.
        // For "A" the first state is 0x160AE4A9, which selects HASH_MIX[9]. Empty text returns the
        // initial result.
        state = (state << 3) ^ ToCharValue(CasePolicy::Fold(*text));
        sum += HASH_MIX[state & 15];
        result ^= sum + state;
    }
    return result;
}

u32 StrHash(const char16_t * text, u32 chars) { return HashText<KeepCase>(text, chars); }
u32 StrHashA(const char * text, u32 bytes) { return HashText<KeepCase>(text, bytes); }
u32 StrHashI(const char16_t * text, u32 chars) { return HashText<UpperCase>(text, chars); }

// Passes each character of the next token to `sink`.
template <class Sink>
static bool ParseToken(const char16_t ** cursor, const char16_t * separators, Sink sink) {
    const char16_t * position = *cursor;
    bool isQuoted = false;
    bool hasCharacters = false;
    // Quotes have a meaning only if they are among the separators.
    while (!isQuoted && *position && StrChr(separators, *position)) isQuoted = *position++ == '"';
    for (; *position; ++position) {
        // Inside quotes only a quote ends the token; outside, any separator does, including a
        // quote. With space and quote as separators, the text "a b" c in which a b is quoted gives
        // the tokens a b and c.
        if ((!isQuoted || *position == '"') && StrChr(separators, *position)) break;
        sink(*position);
        hasCharacters = true;
    }
    // The closing quote is consumed, as the next call would otherwise take it for an opening one.
    // The separator after an unquoted token stays, so a quote there can open the next token.
    if (isQuoted && *position == '"') ++position;
    *cursor = position;
    return hasCharacters || isQuoted;
}

bool StrToken(const char16_t ** cursor, char16_t * dest, u32 chars, const char16_t * separators) {
    u32 length = 0;
    const bool isFound = ParseToken(cursor, separators, [&](char16_t character) {
        // Characters that do not fit are dropped, but the token is still read to its end. Testing
        // chars first keeps chars - 1 from wrapping, and with chars 0 dest is not touched and may
        // be null.
        if (chars && length < chars - 1) dest[length++] = character;
    });
    if (chars) dest[length] = 0;
    return isFound;
}

bool StrTokenArray(const char16_t ** cursor, TArray<char16_t> * token, const char16_t * separators) {
    ASSERT(!token->Count());
    const bool isFound = ParseToken(cursor, separators, [&](char16_t character) { token->Add(character); });
    // Added even if no token was found, so the caller must empty the array before using it for
    // another call.
    token->Add(0);
    return isFound;
}

u32 StrToUtf8(char * dest, const char16_t * source, u32 bytes) {
    char * const start = dest;
    if (!bytes) return 0;
    for (u32 freeSpace = bytes - 1; *source; ++source) {
        const u32 unit = *source;
        const u32 size = unit < 0x80 ? 1 : unit < 0x800 ? 2 : 3;
        // A sequence is written whole or not at all, so the cut never splits one. The unit 0x20AC
        // needs three bytes, E2 82 AC, and is left out if only two are free.
        if (size > freeSpace) break;
        freeSpace -= size;
        if (size == 3) *dest++ = static_cast<char>(0xE0 | (unit >> 12));
        if (size == 2) *dest++ = static_cast<char>(0xC0 | (unit >> 6));
        if (size == 3) *dest++ = static_cast<char>(0x80 | ((unit >> 6) & 0x3F));
        *dest++ = static_cast<char>(size == 1 ? unit : 0x80 | (unit & 0x3F));
    }
    *dest = 0;
    return static_cast<u32>(dest - start);
}

u32 StrUtf8Bytes(const char16_t * source, u32 chars) {
    u32 bytes = 1;
    for (; chars && *source; ++source, --chars) bytes += *source < 0x80 ? 1 : *source < 0x800 ? 2 : 3;
    return bytes;
}

u32 StrFromUtf8(char16_t * dest, const char * source, u32 chars) {
    char16_t * const start = dest;
    if (!chars) return 0;
    for (u32 freeSpace = chars - 1; freeSpace && *source;) {
        const u8 first = static_cast<u8>(*source++);
        u32 unit = first;
        u32 continuationBytes = 0;
        if (first >= 0x80) {
            if (first >= 0xE0 && first < 0xF0) continuationBytes = 2;
            if (first >= 0xC0 && first < 0xE0) continuationBytes = 1;
            // Stray continuation bytes and lead bytes from 0xF0 up produce no output. The
            // continuation bytes of a four-byte sequence are then skipped here one by one.
            if (!continuationBytes) continue;
            unit = first & (continuationBytes == 2 ? 0x0F : 0x1F);
        }
        // E2 82 AC builds up 0x02, 0x82 and 0x20AC. Testing *source stops a sequence that is cut
        // off by the terminator from reading beyond it.
        for (; continuationBytes && *source; ++source, --continuationBytes) {
            const u8 next = static_cast<u8>(*source);
            if ((next & 0xC0) == 0x80) unit = (unit << 6) | (next & 0x3F);
        }
        *dest++ = static_cast<char16_t>(unit);
        --freeSpace;
    }
    *dest = 0;
    return static_cast<u32>(dest - start);
}

char16_t StrHexDigit(u32 value) { return u"0123456789ABCDEF"[value & 15]; }

const char16_t * StrNextInBlock(const char16_t ** cursor, const char16_t * end) {
    // An empty text is returned like the others and does not end the iteration: the block a, b, 0,
    // 0 gives "ab", then "", then null. On null the cursor stays where it was.
    const char16_t * const text = *cursor;
    for (const char16_t * character = text; character < end; ++character) {
        if (*character) continue;
        *cursor = character + 1;
        return text;
    }
    return nullptr;
}

char16_t CharToLower(char16_t character) {
    // The gap between the Latin-1 ranges leaves out 0xD7, the multiplication sign, which has no
    // lower case.
    const bool isUpper = (character >= 'A' && character <= 'Z') || (character >= 0xC0 && character <= 0xD6) ||
                         (character >= 0xD9 && character <= 0xDD);
    return isUpper ? static_cast<char16_t>(character + ('a' - 'A')) : character;
}

namespace {
struct CharRange {
    char16_t first;
    char16_t last;
};
}  // namespace

// Returns the index of the range that contains the character, or -1. The ranges must be sorted.
template <usize N>
static i32 CharFindRange(const CharRange (&ranges)[N], char16_t character) {
    // Finds the first range whose last character is not below the one sought; only that range can
    // contain it. For 0x0060 in LETTER_RANGES this is a to z, which starts at 0x0061, so the
    // result is -1. If low reaches N, the character lies above all ranges.
    u32 low = 0;
    u32 high = N;
    while (low < high) {
        const u32 middle = (low + high) / 2;
        if (ranges[middle].last < character)
            low = middle + 1;
        else
            high = middle;
    }
    return low < N && character >= ranges[low].first ? static_cast<i32>(low) : -1;
}

static constexpr CharRange LETTER_RANGES[] = {
    {u'A', u'Z'},     {u'a', u'z'},     {0x00C0, 0x017F}, {0x0391, 0x045F}, {0x3041, 0x3094},
    {0x30A1, 0x30FE}, {0x3105, 0x3129}, {0x3131, 0x318E}, {0x4E00, 0x9FA5}, {0xAC00, 0xD7A3},
    {0xF900, 0xFA6A}, {0xFF21, 0xFF3A}, {0xFF41, 0xFF5A},
};

// CharRangeIndex returns positions in this table, so inserting, merging or splitting ranges
// changes the indices its callers receive. That is why touching ranges stay separate entries:
// 0x001F has index 0 and 0x0020 has index 1.
static constexpr CharRange SUPPORTED_RANGES[] = {
    {0x0000, 0x001F}, {0x0020, 0x007E}, {0x00A1, 0x017F}, {0x0391, 0x045F}, {0x2010, 0x20B5},
    {0x2100, 0x266A}, {0x3000, 0x301F}, {0x3041, 0x3094}, {0x30A1, 0x30FE}, {0x3105, 0x3129},
    {0x3131, 0x318E}, {0x4E00, 0x9FA5}, {0xAC00, 0xD7A3}, {0xF900, 0xFA6A}, {0xFF01, 0xFF64},
    {0xFF65, 0xFF9F}, {0xFFE0, 0xFFE6},
};

bool CharIsLetter(char16_t character) { return CharFindRange(LETTER_RANGES, character) >= 0; }
i32 CharRangeIndex(char16_t character) { return CharFindRange(SUPPORTED_RANGES, character); }
