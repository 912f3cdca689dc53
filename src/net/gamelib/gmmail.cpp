/*
 * Checks an address in one pass and writes the marked copy on the way, judging each character by
 * itself and by what came before it. The verdict is picked after the loop: too long outranks a bad
 * character, which outranks incomplete.
 */
#include "net/gamelib/gmmail.h"
#include "base/rtl/str.h"

static bool IsLetterOrDigit(char16_t character) {
    return (character >= 'a' && character <= 'z') || (character >= '0' && character <= '9');
}

bool GmIsEmailChar(char16_t character, u32 flags) {
    const char16_t * symbols = flags & GM_MAIL_BACKSLASH_AS_AT ? u"+-.@_;\\" : u"+-.@_";
    // Zero is excluded first, because a search like that of strchr would find the terminator of
    // the list.
    return IsLetterOrDigit(character) || (character && StrChr(symbols, character));
}

u32 GmValidateEmail(char16_t * dest, const char16_t * source, u32 chars, u32 flags) {
    if (!VERIFY(dest && source && chars)) return NET_NAME_INCOMPLETE;
    const auto isAtSign = [flags](char16_t character) {
        return character == '@' || (flags & GM_MAIL_BACKSLASH_AS_AT && character == '\\');
    };
    // An optional dot counts as present.
    bool hasAtSign = false, hasDot = flags & GM_MAIL_DOT_OPTIONAL, hasInvalid = false;
    char16_t lastCharacter = 0;
    u32 i = 0;
    for (; source[i] && i + 1 < chars; ++i) {
        const char16_t character = CharToLowerAscii(source[i]);
        const bool isSeparator = character == '.' || isAtSign(character);
        const bool isInvalid = !GmIsEmailChar(character, flags) ||
                               (hasAtSign && (isAtSign(character) || character == '+')) ||
                               (isSeparator && (lastCharacter == '.' || isAtSign(lastCharacter)));
        dest[i] = isInvalid ? u'#' : character;
        hasInvalid |= isInvalid;
        hasDot |= hasAtSign && character == '.';
        hasAtSign |= isAtSign(character);
        lastCharacter = character;
    }
    dest[i] = 0;
    if (source[i]) return NET_NAME_TOO_LONG;
    if (hasInvalid) return NET_NAME_BAD_CHARACTER;
    // "a@b." has only valid characters but ends with a separator, so it is incomplete, not bad.
    return hasAtSign && hasDot && !isAtSign(dest[0]) && IsLetterOrDigit(lastCharacter)
               ? u32{NET_SUCCESS}
               : u32{NET_NAME_INCOMPLETE};
}
