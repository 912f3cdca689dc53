/*
 * Checks and masks chat text in two independent ways. GmChatTextSanitize judges each character by
 * its script and keeps no state. ChatFilterApply masks listed words in place; it loads the list
 * from the news file on first use and keeps it until ChatFilterReload drops it.
 */
#include "net/gamelib/gmchat.h"
#include "base/archive/file.h"
#include "base/rtl/array.h"
#include "base/rtl/str.h"
#include "base/services/profile.h"
#include "net/gamelib/gmterritory.h"
#include <algorithm>
#include <string>
#include <vector>

// --- characters ---

namespace {
enum CharRange : u32 {  // bit n: range n of CharRangeIndex
    RANGE_ASCII = 1 << 1,
    RANGE_LATIN = 1 << 2,
    RANGE_GREEK_CYRILLIC = 1 << 3,
    RANGE_SYMBOLS = 1 << 4 | 1 << 5,
    RANGE_KANA = 1 << 7 | 1 << 8 | 1 << 15,
    RANGE_BOPOMOFO = 1 << 9,
    RANGE_HANGUL = 1 << 10 | 1 << 12,
    // Including their full-width forms.
    RANGE_IDEOGRAPHS = 1 << 6 | 1 << 11 | 1 << 13 | 1 << 14 | 1 << 16,
    RANGES_EVERYWHERE = RANGE_ASCII | RANGE_LATIN | RANGE_SYMBOLS,
};
}  // namespace
// Indexed by territory. The first row also serves numbers that are out of range.
static constexpr u32 TERRITORY_RANGE_MASKS[] = {
    RANGES_EVERYWHERE,
    RANGES_EVERYWHERE | RANGE_HANGUL | RANGE_IDEOGRAPHS,
    RANGES_EVERYWHERE | RANGE_GREEK_CYRILLIC,
    RANGES_EVERYWHERE | RANGE_BOPOMOFO | RANGE_IDEOGRAPHS,
    RANGES_EVERYWHERE | RANGE_KANA | RANGE_IDEOGRAPHS,
    RANGES_EVERYWHERE | RANGE_IDEOGRAPHS,
    RANGES_EVERYWHERE | RANGE_IDEOGRAPHS,
};
static_assert(ArrayLength(TERRITORY_RANGE_MASKS) == TERRITORIES);

u32 GmChatTextSanitize(char16_t * dest, const char16_t * source, u32 chars, i32 territory,
                       GmChatScripts scripts, u32 * failures) {
    *failures = 0;
    // Here the result is a refusal although no failure flag is set, and the destination is not
    // written.
    if (!VERIFY(dest && source && chars)) return NET_TEXT_REFUSED;
    // The cast turns a negative territory into a large number, so one comparison catches both
    // ends.
    const u32 allowedRangeMask =
        scripts == GM_CHAT_ALL_SCRIPTS
            ? ~0u
            : TERRITORY_RANGE_MASKS[static_cast<u32>(territory) < TERRITORIES ? territory : 0];
    u32 i = 0;
    // Keeps room for the terminator: with chars = 3, "abc" becomes "ab" and counts as too long,
    // while "ab" fits.
    for (; source[i] && i + 1 < chars; ++i) {
        const i32 range = CharRangeIndex(source[i]);  // -1: none; 0: control characters
        // Testing the range first avoids a shift by -1, and refuses control characters even when
        // all scripts are allowed. Range 7, kana, is not in the first row: the shifted mask ends
        // in 0, and the character counts as another script.
        const u32 failure = range < 1                       ? GM_CHAT_INVALID_CHARACTER
                            : allowedRangeMask >> range & 1 ? 0u
                                                            : u32{GM_CHAT_OTHER_SCRIPT};
        dest[i] = failure ? u'#' : source[i];
        *failures |= failure;
    }
    dest[i] = 0;
    if (source[i]) *failures |= GM_CHAT_TOO_LONG;
    return *failures ? u32{NET_TEXT_REFUSED} : u32{NET_SUCCESS};
}

// --- words ---

static constexpr u32 NEWS_FILE = 10;

// Ordered: a word is masked if its level is not above the one requested.
static constexpr u32 LEVEL_CENSOR = 1, LEVEL_SUPPRESS = 2;

struct FilteredWord {
    std::u16string text;  // lower case
    u32 level;
    bool isWholeWord;
};
static std::vector<FilteredWord> s_words;  // sorted, to find words by their first letter
static bool s_hasLoadedWords;

// A missing value reads as an empty text, so a bare key becomes a word of level "Censor" that
// matches everywhere.
static void AddFilterWord(HProfile profile, const char16_t * word) {
    static constexpr char16_t SECTION[] = u"ChatFilter";
    constexpr u32 LEVEL_INDEX = 0, MATCH_INDEX = 1;
    // For example `flint = Suppress, Word`. Both values are optional.
    const bool isSuppressed =
        !StrCmpI(ProfileGetString(profile, SECTION, word, u"", LEVEL_INDEX), u"Suppress");
    const bool isWholeWord = !StrCmpI(ProfileGetString(profile, SECTION, word, u"", MATCH_INDEX), u"Word");
    s_words.push_back({word, isSuppressed ? LEVEL_SUPPRESS : LEVEL_CENSOR, isWholeWord});
    for (char16_t & character : s_words.back().text) character = CharToLower(character);
}

static void LoadFilterWords() {
    char16_t path[FILE_ID_MAX_PATH];
    u32 error;
    // Set before the file is opened: if it is missing, the list stays empty until
    // ChatFilterReload, and not every chat line tries the disk again.
    s_hasLoadedWords = true;
    FileIdToPath(NEWS_FILE, path);  // the news file also has the words of the chat filter
    // Opened only to see whether it exists; the profile reads it by its path.
    const HFile file = FileOpen(path, FILE_OPEN_READ, &error);
    if (!file) return;  // not downloaded yet
    HandleClose(file);
    const HProfile profile = ProfileCreate();
    ProfileAddFile(profile, path);
    const HProfKeyEnum keys = ProfileEnumKeys(profile, u"ChatFilter");
    // Empty keys are skipped, because the search goes by the first letter of each word.
    while (const char16_t * key = keys ? ProfileKeyEnumNext(keys) : nullptr)
        if (*key) AddFilterWord(profile, key);
    HandleCloseSafe(keys);
    HandleClose(profile);
    // Sorted after the conversion to lower case, as ChatFilterApply searches with lower-case
    // letters.
    std::sort(s_words.begin(), s_words.end(), [](const auto & a, const auto & b) { return a.text < b.text; });
}

// Only drops the list. The next ChatFilterApply with a level above 0 loads it.
void ChatFilterReload() {
    s_words.clear();
    s_hasLoadedWords = false;
}

static bool IsWordChar(char16_t character) {
    return CharIsLetter(character) || (character >= '0' && character <= '9');
}

static bool MatchesAt(const FilteredWord & word, const std::u16string & text, usize start) {
    // The comparison stops at the end of the text, so a word longer than the rest is simply
    // unequal.
    if (text.compare(start, word.text.size(), word.text)) return false;
    const usize end = start + word.text.size();
    // Both neighbours must be no letter or digit, or lie outside the text: "flint" as a whole word
    // matches in "flint!" but not in "flints".
    return !word.isWholeWord ||
           ((!start || !IsWordChar(text[start - 1])) && (end == text.size() || !IsWordChar(text[end])));
}

void ChatFilterApply(char16_t * text, u32 level) {
    if (!VERIFY(text) || !level) return;
    if (!s_hasLoadedWords) LoadFilterWords();
    // Converted character by character, so positions agree with the original text. Matches are
    // sought in this copy, which is never masked: with the words "ab" and "bc", "abc" becomes
    // "***".
    std::u16string lowerText = text;
    for (char16_t & character : lowerText) character = CharToLower(character);
    for (usize start = 0; start < lowerText.size(); ++start) {
        // Finds the first word with this letter; the loop below tries all others that share it,
        // since several may match here with different lengths.
        auto word = std::lower_bound(s_words.begin(), s_words.end(), lowerText[start],
                                     [](const FilteredWord & entry, char16_t firstCharacter) {
                                         return entry.text[0] < firstCharacter;
                                     });
        for (; word != s_words.end() && word->text[0] == lowerText[start]; ++word)
            if (word->level <= level && MatchesAt(*word, lowerText, start))
                std::fill_n(text + start, word->text.size(), u'*');
    }
}
