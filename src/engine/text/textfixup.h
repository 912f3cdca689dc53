// textfixup.h - corrects the grammar of a complete sentence.
//
// The translator of "You find [an] %str1%." cannot know what will be found. So sentences contain rules in brackets,
// and nouns contain marks that describe them: "[f]épée", "[p]scissors". Each rule checks the words and marks around
// it, and is replaced by the right text. textfixuprule.h lists the rules.
//
// The text is split into pieces: plain text, markup, rules, and the joints between sentences. Most of it is plain
// text, which is copied unchanged. Rules only search it for words when they need them.
#pragma once
#include "base/rtl/array.h"
#include "engine/text/text.h"
#include "engine/text/textfixuprule.h"

class CTextFixup {
public:
    // Appends the corrected text with its terminator. False: it contains invalid characters.
    bool Apply(const char16_t * text, TextLanguage language, bool isFeminine, TArray<char16_t> * out);

private:
    enum PieceKind : u8 {
        PIECE_PLAIN,
        PIECE_MARKUP,
        PIECE_ESCAPED,            // a character without a special meaning
        PIECE_SENTENCE_BOUNDARY,  // between two sentences; empty
        PIECE_RULE,
    };
    struct Piece {
        const char16_t * begin;
        const char16_t * end;
        PieceKind kind;
        const TextFixupRule * rule;  // only for PIECE_RULE
    };
    enum Gender : u32 {  // in the order of FIX_MASCULINE to FIX_PLURAL_NEUTER
        MASCULINE,
        FEMININE,
        NEUTER,
        PLURAL_MASCULINE,
        PLURAL_FEMININE,
        PLURAL_NEUTER,
    };
    struct Noun {  // described by the marks after an article
        Gender gender = NEUTER;
        bool isProper = false;
        bool hasNoArticle = false;
    };

    void SplitIntoPieces(const char16_t * text);
    const char16_t * SplitRule(const char16_t * begin);  // returns the end of the rule
    const TextFixupRule * FindRule(const char16_t * begin, const char16_t * end) const;
    TextFixupPosition GetRulePosition() const;  // for a rule after the last piece

    template <class T>
    void ForEachRuleAfter(u32 index, const T & proc) const;
    bool HasWordBetween(u32 index, u32 end) const;
    bool IsPluralBefore(u32 index) const;
    bool IsPluralAfter(u32 index) const;
    Noun FindNoun(u32 index) const;
    void GetNextWordStart(u32 index, char16_t (&start)[2]) const;  // the first two characters; 0: none
    char16_t GetPreviousWordLastChar(u32 index) const;             // the last character; 0: none
    bool IsNumberWithoutSeparators(u32 index) const;
    bool IsSubjectFeminine() const;

    void WriteRule(u32 index);
    void WriteArticle(u32 index);
    void WriteEnglishArticle(u32 index, const Noun & noun);
    void WriteFrenchArticle(u32 index, const Noun & noun);
    void WriteGermanArticle(u32 index, const Noun & noun);
    void WriteItalianArticle(u32 index, const Noun & noun);
    void WriteSpanishArticle(u32 index, const Noun & noun);
    void WritePluralEnding(u32 index);
    void WriteParticle(u32 index);
    void Write(const char16_t * text);
    void WriteAndJoinNextWord(u32 index, const char16_t * text);  // removes the space before the next word
    void ReplacePreviousWord(const Piece & piece);                // by the text in its quotes

    const char16_t * m_text = nullptr;
    TextLanguage m_language = TEXT_ENGLISH;
    bool m_isFeminine = false;
    bool m_isValid = true;
    u32 m_ruleCount = 0;
    TArray<Piece> m_pieces;
    TArray<char16_t> * m_out = nullptr;
};
