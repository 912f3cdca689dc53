/*
 * Finishes a sentence that still contains bracketed rules, in two passes. Apply first cuts the
 * text into pieces and looks up the rule behind each bracket; then it goes through the pieces from
 * left to right, copies the text and replaces the rules. A rule reads its surroundings from
 * m_pieces, in both directions, while endings and quoted words change the end of what is already
 * in m_out. So the pieces must be complete before anything is written, and must be written in
 * order. They point into the source text, which has to stay unchanged until Apply returns.
 */
#include "engine/text/textfixup.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "engine/text/textwords.h"

// Everything from 0xC0 up counts as a letter, so accented Latin letters and Korean syllables do,
// while spaces, apostrophes and hyphens separate words.
static bool IsWordChar(char16_t c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c >= 0xC0;
}
static bool IsDigit(char16_t c) { return c >= '0' && c <= '9'; }
// `set` must be in lower case, as only `c` is converted. Zero stands for a missing character and
// is rejected before the search, which could match the terminator.
static bool IsOneOf(char16_t c, const char16_t * set) { return c && StrChr(set, CharToLower(c)); }

// --- pieces

static bool IsAllowedChar(char16_t c) { return c >= ' ' || c == '\n'; }

TextFixupPosition CTextFixup::GetRulePosition() const {
    for (u32 index = m_pieces.Count(); index--;) {
        const Piece & piece = m_pieces[index];
        // Marks between a word and the rule do not detach it: a second rule after "épée[f]" is
        // still attached, as the last text ends in a letter.
        if (piece.kind == PIECE_RULE) continue;
        const bool isWord = piece.kind == PIECE_PLAIN && IsWordChar(piece.end[-1]);
        return isWord ? TEXT_FIXUP_ATTACHED : TEXT_FIXUP_STANDALONE;
    }
    return TEXT_FIXUP_STANDALONE;
}

// The name of a rule ends with its quote, if it contains a text. Languages without a rule of their own use the
// English one.
const TextFixupRule * CTextFixup::FindRule(const char16_t * begin, const char16_t * end) const {
    const char16_t * name = begin + 1;
    // Counts the characters without the brackets, then cuts after the first quote: [x:"abc"] has 7
    // inside, of which x:" is the name, so chars becomes 3. The quoted text thus has no influence
    // on the hash.
    u32 chars = static_cast<u32>(end - 1 - name);
    if (const char16_t * quote = StrChr(name, '"', chars)) chars = static_cast<u32>(quote + 1 - name);
    const u32 hash = StrHashI(name, chars);
    const TextFixupPosition position = GetRulePosition();
    const TextFixupRule * rule = TextFixupFindRule(hash, m_language, position);
    if (!rule && m_language != TEXT_ENGLISH) rule = TextFixupFindRule(hash, TEXT_ENGLISH, position);
    if (!rule)
        LogMsgAtW(LOG_ERROR, __FILE__, __LINE__,
                  u"Invalid text fixup %.15s language %u position %u in text string \"%s\"", begin,
                  u32{m_language}, u32{position}, m_text);
    return rule;
}

// An unclosed bracket and an unknown rule are ordinary text. The limits protect against texts that are slow to
// process, as each rule may search all pieces.
const char16_t * CTextFixup::SplitRule(const char16_t * begin) {
    constexpr u32 MAX_CHARS = 200, MAX_RULES = 1000;
    const char16_t * close = StrChr(begin, ']', MAX_CHARS);
    // The count rises for each closed bracket, whether its rule is known or not. After 1000 of
    // them, each further bracket is ordinary text.
    if (close && ++m_ruleCount <= MAX_RULES)
        if (const TextFixupRule * rule = FindRule(begin, close + 1)) {
            m_pieces.Add({begin, close + 1, PIECE_RULE, rule});
            return close + 1;
        }
    // Only the bracket itself becomes ordinary, and the scan goes on right behind it. So in "[a
    // [f]", where the first bracket yields no known rule, [f] is still found.
    m_pieces.Add({begin, begin + 1, PIECE_ESCAPED, nullptr});
    return begin + 1;
}

// Rules are also replaced inside tags, as the numbers there contain marks.
void CTextFixup::SplitIntoPieces(const char16_t * text) {
    const char16_t * lastTagEnd = nullptr;  // searched for when the first tag begins
    bool isInTag = false;
    m_pieces.Clear();
    m_ruleCount = 0;
    for (const char16_t * cursor = text; *cursor;) {
        const char16_t * begin = cursor;
        const PieceKind kind = isInTag ? PIECE_MARKUP : PIECE_PLAIN;
        while ((*cursor > '\\' || (*cursor >= ' ' && *cursor != '[' && *cursor != '\\' && *cursor != '<')) &&
               !(isInTag && *cursor == '>'))
            ++cursor;
        if (cursor != begin) m_pieces.Add({begin, cursor, kind, nullptr});
        switch (*cursor) {
        case 0: return;
        // The empty piece writes nothing, but it makes a rule directly after it standalone and
        // ends the search for a number's [nosep].
        case WORD_LITERAL:
        case WORD_CLOSE: m_pieces.Add({cursor, cursor, PIECE_SENTENCE_BOUNDARY, nullptr}); break;
        case '[': cursor = SplitRule(cursor); continue;
        case '\\':
            // Drops the backslash and keeps the character after it. At the end of the text the
            // backslash itself is kept, as stepping over it here would skip the terminator.
            if (cursor[1] >= ' ') ++cursor;
            m_pieces.Add({cursor, cursor + 1, PIECE_ESCAPED, nullptr});
            break;
        case '<':
            // Searched for once, as the last '>' is the same for all tags. If there is none, the
            // position of this '<' is kept, and no '<' from here on opens a tag.
            if (!lastTagEnd && !(lastTagEnd = StrRChr(cursor, '>'))) lastTagEnd = cursor;
            isInTag = cursor < lastTagEnd;
            m_pieces.Add({cursor, cursor + 1, isInTag ? PIECE_MARKUP : PIECE_ESCAPED, nullptr});
            break;
        case '>':
            isInTag = false;
            m_pieces.Add({cursor, cursor + 1, PIECE_MARKUP, nullptr});
            break;
        default:
            m_isValid &= IsAllowedChar(*cursor);
            m_pieces.Add({cursor, cursor + 1, kind, nullptr});
            break;
        }
        ++cursor;
    }
}

// --- surroundings of a rule

// Calls `proc` for each mark after an article, up to the next article or [b], until it returns false.
template <class T>
void CTextFixup::ForEachRuleAfter(u32 index, const T & proc) const {
    for (u32 i = index + 1; i < m_pieces.Count(); ++i) {
        const TextFixupRule * rule = m_pieces[i].rule;
        if (!rule) continue;
        if (rule->kind == TEXT_FIXUP_BREAK || rule->kind == TEXT_FIXUP_ARTICLE) return;
        if (!proc(rule->token, i)) return;
    }
}

// Numbers do not count as words.
bool CTextFixup::HasWordBetween(u32 index, u32 end) const {
    // Only the start of a word is tested: "3rd" does not count, as its 'r' follows a word
    // character, while "3 swords" does.
    while (++index < end) {
        const Piece & piece = m_pieces[index];
        if (piece.kind != PIECE_PLAIN) continue;
        for (const char16_t * c = piece.begin; c != piece.end; ++c)
            if (IsWordChar(*c) && !IsDigit(*c) && (c == piece.begin || !IsWordChar(c[-1]))) return true;
    }
    return false;
}

// The nearest mark for number on the left decides, even across words; singular gender marks are
// passed over. The range check relies on the order of the tokens.
bool CTextFixup::IsPluralBefore(u32 index) const {
    while (index--) {
        const TextFixupRule * rule = m_pieces[index].rule;
        if (!rule) continue;
        if (rule->kind == TEXT_FIXUP_BREAK || rule->kind == TEXT_FIXUP_ARTICLE) return false;
        if ((rule->token >= FIX_PLURAL_MASCULINE && rule->token <= FIX_PLURAL) ||
            rule->token == FIX_NUMBER_PLURAL)
            return true;
        if (rule->token == FIX_NUMBER_SINGULAR) return false;
    }
    return false;
}

// The first mark that settles the number ends the search. A plural number counts only if no word
// stands between it and the article: it does in "the 3 swords", but not in "the sword of 3 kings",
// where the result is singular.
bool CTextFixup::IsPluralAfter(u32 index) const {
    bool isPlural = false;
    ForEachRuleAfter(index, [&](TextFixupToken token, u32 tokenIndex) {
        isPlural = (token >= FIX_PLURAL_MASCULINE && token <= FIX_PLURAL) ||
                   (token == FIX_NUMBER_PLURAL && !HasWordBetween(index, tokenIndex));
        // True: continues with the next rule.
        return !isPlural && token != FIX_NUMBER_PLURAL && token != FIX_NUMBER_SINGULAR;
    });
    return isPlural;
}

// Unlike IsPluralAfter, this reads all marks up to the next article or break, as the flags may
// stand behind the gender. The first gender wins, but a later mark for number overrides an earlier
// one.
CTextFixup::Noun CTextFixup::FindNoun(u32 index) const {
    Noun noun;
    bool hasGender = false, isPlural = false;
    ForEachRuleAfter(index, [&](TextFixupToken token, u32 tokenIndex) {
        if (token >= FIX_MASCULINE && token <= FIX_PLURAL_NEUTER && !std::exchange(hasGender, true))
            noun.gender = static_cast<Gender>(token - FIX_MASCULINE);
        noun.isProper |= token == FIX_PROPER_NAME;
        noun.hasNoArticle |= token == FIX_NO_ARTICLE;
        if (token == FIX_PLURAL || (token == FIX_NUMBER_PLURAL && !HasWordBetween(index, tokenIndex)))
            isPlural = true;
        if (token == FIX_NUMBER_SINGULAR) isPlural = false;
        return true;  // continues with the next rule
    });
    // Shifts a singular gender to its plural: FEMININE (1) + 3 is PLURAL_FEMININE (4). Genders
    // that are already plural must not be shifted again.
    if (isPlural && noun.gender < PLURAL_MASCULINE)
        noun.gender = static_cast<Gender>(noun.gender + PLURAL_MASCULINE);
    return noun;
}

// Passes over rules and markup, so "[f]épée" yields 'é' and 'p'. A word of one letter leaves
// start[1] at 0, as does one that continues in another piece.
void CTextFixup::GetNextWordStart(u32 index, char16_t (&start)[2]) const {
    start[0] = start[1] = 0;
    while (++index < m_pieces.Count()) {
        const Piece & piece = m_pieces[index];
        if (piece.kind != PIECE_PLAIN) continue;
        for (const char16_t * c = piece.begin; c != piece.end; ++c) {
            if (!IsWordChar(*c)) continue;
            start[0] = *c;
            if (c + 1 != piece.end && IsWordChar(c[1])) start[1] = c[1];
            return;
        }
    }
}

char16_t CTextFixup::GetPreviousWordLastChar(u32 index) const {
    while (index--) {
        const Piece & piece = m_pieces[index];
        if (piece.kind != PIECE_PLAIN) continue;
        for (const char16_t * c = piece.end; c != piece.begin;)
            if (IsWordChar(*--c)) return *c;
    }
    return 0;
}

// The rule is inside or directly after a number, which follows [nosep].
bool CTextFixup::IsNumberWithoutSeparators(u32 index) const {
    while (index--) {
        const Piece & piece = m_pieces[index];
        if (!piece.rule) {
            for (const char16_t * c = piece.begin; c != piece.end; ++c)
                if (!IsWordChar(*c)) return false;
            if (piece.kind == PIECE_SENTENCE_BOUNDARY) return false;
            continue;
        }
        if (piece.rule->kind == TEXT_FIXUP_BREAK) return false;
        // In [nosep], 1, separator, 000, separator, the second separator passes over 000, the
        // first separator and 1, and so reaches the mark.
        if (piece.rule->token == FIX_NO_SEPARATORS) return true;
    }
    return false;
}

bool CTextFixup::IsSubjectFeminine() const {
    for (const Piece & piece : m_pieces) {
        if (!piece.rule) continue;
        if (piece.rule->token == FIX_SUBJECT_MALE) return false;
        if (piece.rule->token == FIX_SUBJECT_FEMALE) return true;
    }
    return m_isFeminine;
}

// --- writing

void CTextFixup::Write(const char16_t * text) { m_out->AddArray(text, StrLen(text)); }

void CTextFixup::WriteAndJoinNextWord(u32 index, const char16_t * text) {
    Write(text);
    if (index + 1 == m_pieces.Count()) return;
    Piece & next = m_pieces[index + 1];
    // Changes a piece that is not yet written, which works because Apply goes from left to right.
    // "l'" before " arme" gives "l'arme"; an empty text removes an article together with its
    // space.
    if (next.kind == PIECE_PLAIN && *next.begin == ' ') ++next.begin;
}

// Works on the output: after "a master", the quoted text "mistress" removes the letters back to
// the space and gives "a mistress". If the output does not end in a word character, nothing is
// removed.
void CTextFixup::ReplacePreviousWord(const Piece & piece) {
    const char16_t * quoteStart = StrChr(piece.begin, '"') + 1;
    const char16_t * quoteEnd = piece.end - 1;  // without the closing bracket
    if (quoteEnd > quoteStart && quoteEnd[-1] == '"') --quoteEnd;
    while (!m_out->IsEmpty() && IsWordChar(m_out->Top())) m_out->Pop();
    for (; quoteStart < quoteEnd; ++quoteStart) {
        m_isValid &= IsAllowedChar(*quoteStart);
        m_out->Add(*quoteStart);
    }
}

void CTextFixup::WriteRule(u32 index) {
    const Piece & piece = m_pieces[index];
    switch (piece.rule->kind) {
    case TEXT_FIXUP_BREAK:
    case TEXT_FIXUP_MARKER: return;
    case TEXT_FIXUP_GENDER:
        if (IsSubjectFeminine()) ReplacePreviousWord(piece);
        return;
    case TEXT_FIXUP_PLURAL:
        if (IsPluralBefore(index)) WritePluralEnding(index);
        return;
    case TEXT_FIXUP_ARTICLE: return WriteArticle(index);
    case TEXT_FIXUP_PARTICLE: return WriteParticle(index);
    case TEXT_FIXUP_ESCAPE: break;
    }
    if (piece.rule->token == FIX_LBRACKET) return Write(u"[");
    if (piece.rule->token == FIX_RBRACKET) return Write(u"]");
    if (piece.rule->token != FIX_SEPARATOR || IsNumberWithoutSeparators(index)) return;
    // Depends on the order of the languages: French, Spanish and any between them write 1.234, the
    // others 1,234.
    Write(m_language >= TEXT_FRENCH && m_language <= TEXT_SPANISH ? u"." : u",");
}

bool CTextFixup::Apply(const char16_t * text, TextLanguage language, bool isFeminine,
                       TArray<char16_t> * out) {
    m_text = text;
    m_language = language;
    m_isFeminine = isFeminine;
    m_isValid = true;
    m_out = out;
    SplitIntoPieces(text);
    for (u32 i = 0; i < m_pieces.Count(); ++i) {
        const Piece & piece = m_pieces[i];
        if (piece.rule)
            WriteRule(i);
        else
            m_out->AddArray(piece.begin, static_cast<u32>(piece.end - piece.begin));
    }
    m_out->Add(0);
    return m_isValid;
}

// --- plural endings

static constexpr const char16_t * VOWELS = u"aeiouàäèëìïòöùü";

void CTextFixup::WritePluralEnding(u32 index) {
    static constexpr struct {
        TextFixupToken token;
        const char16_t * text;
    } ENDING_TEXTS[] = {{FIX_S, u"s"},   {FIX_ES, u"es"}, {FIX_X, u"x"},        {FIX_E, u"e"},
                        {FIX_EN, u"en"}, {FIX_ER, u"er"}, {FIX_N_ENDING, u"n"}, {FIX_A, u"a"},
                        {FIX_I, u"i"},   {FIX_HI, u"hi"}, {FIX_CUT, u""},       {FIX_AL, u"ux"}};
    const TextFixupRule * rule = m_pieces[index].rule;
    if (rule->token == FIX_QUOTE || rule->token == FIX_PL_QUOTE) return ReplacePreviousWord(m_pieces[index]);
    const char16_t lastChar = m_out->IsEmpty() ? u'\0' : m_out->Top();
    if (rule->token == FIX_AL) {  // cheval, chevaux
        if (lastChar != 'l') return;
        m_out->Pop();
    }
    // The ending replaces the last vowel: "spada" is cut to "spad" and gets "e". In an Italian
    // rule, FIX_CUT with its empty text therefore only removes the vowel.
    if (rule->language == TEXT_ITALIAN) {  // spada, spade
        if (!IsOneOf(lastChar, VOWELS)) return;
        m_out->Pop();
    }
    for (const auto & ending : ENDING_TEXTS)
        if (ending.token == rule->token) return Write(ending.text);
}

// --- articles

enum ItalianArticleForm : u32 {
    // The first three values are the rows of the tables in WriteItalianArticle. FORM_NONE has no
    // row and must be handled before a lookup.
    FORM_IL,
    FORM_L,
    FORM_LO,
    FORM_NONE,  // there is no next word
};

// The form of the article depends on the first letters of the next word.
static u32 GetItalianArticleForm(char16_t firstChar, char16_t secondChar) {
    firstChar = CharToLower(firstChar);
    secondChar = CharToLower(secondChar);
    const bool isVowelNext = IsOneOf(secondChar, VOWELS);
    if (!firstChar) return FORM_NONE;
    // "isola" gets FORM_L, as 's' is no vowel, but "iato" gets FORM_LO, as an 'i' before a vowel
    // sounds like a consonant.
    if (IsOneOf(firstChar, VOWELS) || firstChar == 'h' || firstChar == 'y')
        return IsOneOf(firstChar, u"iìï") && isVowelNext ? FORM_LO : FORM_L;
    if (firstChar == 'x' || firstChar == 'z' || (firstChar == 's' && !isVowelNext)) return FORM_LO;
    if (firstChar == 'g') return secondChar == 'n' ? FORM_LO : FORM_IL;
    return firstChar == 'p' && (secondChar == 'n' || secondChar == 's') ? FORM_LO : FORM_IL;
}

// Names only have the definite article. In English, they have none.

void CTextFixup::WriteEnglishArticle(u32 index, const Noun & noun) {
    if (noun.isProper) return WriteAndJoinNextWord(index, u"");
    if (m_pieces[index].rule->token == FIX_THE) return Write(u"the");
    char16_t next[2];
    GetNextWordStart(index, next);
    // Without a next word, both forms are written. '8' is in the list because "eight" begins with
    // a vowel: "an 8".
    Write(!next[0] ? u"a(n)" : IsOneOf(next[0], u"aeiou8") ? u"an" : u"a");
}

void CTextFixup::WriteFrenchArticle(u32 index, const Noun & noun) {
    static constexpr const char16_t * INDEFINITE[] = {u"un", u"une", u"un(e)"};
    static constexpr const char16_t * DEFINITE[] = {u"le", u"la", u"le(la)"};
    const bool isDefinite = noun.isProper || m_pieces[index].rule->token == FIX_LE;
    if (IsPluralAfter(index)) return Write(isDefinite ? u"les" : u"des");
    char16_t next[2];
    GetNextWordStart(index, next);
    if (isDefinite && IsOneOf(next[0], u"aeiouy")) return WriteAndJoinNextWord(index, u"l'");
    // The remainder drops the plural: PLURAL_FEMININE (4) % 3 is 1, "la" or "une". NEUTER, the
    // default without a gender mark, takes the text that shows both forms.
    Write((isDefinite ? DEFINITE : INDEFINITE)[noun.gender % PLURAL_MASCULINE]);
}

void CTextFixup::WriteGermanArticle(u32 index, const Noun & noun) {
    static constexpr const char16_t * DEFINITE[][4] = {{u"der", u"die", u"das", u"die"},
                                                       {u"den", u"die", u"das", u"die"},
                                                       {u"dem", u"der", u"dem", u"den"},
                                                       {u"des", u"der", u"des", u"der"}};
    static constexpr const char16_t * INDEFINITE[][3] = {{u"ein", u"eine", u"ein"},
                                                         {u"einen", u"eine", u"ein"},
                                                         {u"einem", u"einer", u"einem"},
                                                         {u"eines", u"einer", u"eines"}};
    // The tokens run through the cases of the definite article first, then through those of the
    // indefinite one in the same order. With four cases, FIX_EIN + 2 gives (4 + 2) % 4 = 2, the
    // row of "einem".
    constexpr u32 CASES = FIX_EIN - FIX_DER;
    const TextFixupToken token = m_pieces[index].rule->token;
    const u32 grammaticalCase = (token - FIX_DER) % CASES, gender = noun.gender % PLURAL_MASCULINE;
    const bool isPlural = IsPluralAfter(index);
    if (noun.isProper || token < FIX_EIN) return Write(DEFINITE[grammaticalCase][isPlural ? 3 : gender]);
    if (isPlural) return WriteAndJoinNextWord(index, u"");
    Write(INDEFINITE[grammaticalCase][gender]);
}

void CTextFixup::WriteItalianArticle(u32 index, const Noun & noun) {
    struct Forms {
        const char16_t * other;
        const char16_t * feminine;
        const char16_t * pluralMasculine;
        const char16_t * pluralFeminine;
    };
    static constexpr Forms DEFINITE[] = {
        {u"il", u"la", u"i", u"le"}, {u"l'", u"l'", u"gli", u"le"}, {u"lo", u"la", u"gli", u"le"}};
    static constexpr Forms INDEFINITE[] = {{u"un", u"una", u"dei", u"delle"},
                                           {u"un", u"un'", u"degli", u"delle"},
                                           {u"uno", u"una", u"degli", u"delle"}};
    char16_t next[2];
    GetNextWordStart(index, next);
    const u32 form = GetItalianArticleForm(next[0], next[1]);
    if (form == FORM_NONE) return;
    const bool isDefinite = noun.isProper || m_pieces[index].rule->token == FIX_IL;
    const Forms & forms = isDefinite ? DEFINITE[form] : INDEFINITE[form];
    const char16_t * text = noun.gender == FEMININE           ? forms.feminine
                            : noun.gender == PLURAL_MASCULINE ? forms.pluralMasculine
                            : noun.gender == PLURAL_FEMININE  ? forms.pluralFeminine
                                                              : forms.other;
    // Elided forms attach to the word: feminine "isola" gives "l'isola" or "un'isola". Reading the
    // last character requires that no text in the tables is empty.
    return text[StrLen(text) - 1] == '\'' ? WriteAndJoinNextWord(index, text) : Write(text);
}

void CTextFixup::WriteSpanishArticle(u32 index, const Noun & noun) {
    const bool isDefinite = noun.isProper || m_pieces[index].rule->token == FIX_EL;
    if (noun.gender == FEMININE) return Write(isDefinite ? u"la" : u"una");
    if (noun.gender == PLURAL_FEMININE) return Write(isDefinite ? u"las" : u"unas");
    if (noun.gender == PLURAL_MASCULINE) return Write(isDefinite ? u"los" : u"unos");
    // The masculine form, which also serves a noun whose gender is not marked.
    Write(isDefinite ? u"el" : u"un");
}

void CTextFixup::WriteArticle(u32 index) {
    const Noun noun = FindNoun(index);
    if (noun.hasNoArticle) return WriteAndJoinNextWord(index, u"");
    // Goes by the language of the rule, not of the text, as FindRule may have fallen back to an
    // English rule.
    switch (m_pieces[index].rule->language) {
    case TEXT_ENGLISH: return WriteEnglishArticle(index, noun);
    case TEXT_FRENCH: return WriteFrenchArticle(index, noun);
    case TEXT_GERMAN: return WriteGermanArticle(index, noun);
    case TEXT_ITALIAN: return WriteItalianArticle(index, noun);
    case TEXT_SPANISH: return WriteSpanishArticle(index, noun);
    default: return;
    }
}

// --- Korean particles, chosen by the last sound of the previous word

void CTextFixup::WriteParticle(u32 index) {
    enum Ending : u32 {
        CONSONANT,
        VOWEL,
        UNKNOWN,
    };
    // The rows follow the tokens from FIX_I_GA on, the columns follow Ending. The last column
    // shows both forms, for a previous word that ends in a Latin letter or does not exist.
    static constexpr const char16_t * PARTICLES[][3] = {{u"이", u"가", u"이(가)"},
                                                        {u"은", u"는", u"은(는)"},
                                                        {u"을", u"를", u"을(를)"},
                                                        {u"과", u"와", u"과(와)"},
                                                        {u"으로", u"로", u"(으)로"}};
    constexpr char16_t FIRST_SYLLABLE = 0xAC00, LAST_SYLLABLE = 0xD7A3;
    constexpr u32 SYLLABLES_PER_GROUP = 28;  // the first of each group ends in a vowel
    const char16_t lastChar = GetPreviousWordLastChar(index);
    Ending ending = UNKNOWN;
    // The remainder is the number of the final consonant, 0 for none: 가 (0xAC00) gives 0 and is a
    // VOWEL, 각 (0xAC01) gives 1 and is a CONSONANT.
    if (lastChar >= FIRST_SYLLABLE && lastChar <= LAST_SYLLABLE)
        ending = (lastChar - FIRST_SYLLABLE) % SYLLABLES_PER_GROUP ? CONSONANT : VOWEL;
    else if (IsDigit(lastChar))
        ending = StrChr(u"2459", lastChar) ? VOWEL : CONSONANT;  // by the digit's Korean name
    Write(PARTICLES[m_pieces[index].rule->token - FIX_I_GA][ending]);
}
