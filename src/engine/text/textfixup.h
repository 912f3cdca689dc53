// textfixup.h - puts the grammar right once a sentence is complete.
//
// Whoever translates "You find [an] %str1%." cannot know what will be found. He writes rules in brackets, and each noun
// brings marks that say what it is: "[f]épée", "[p]scissors". Here every rule looks at the words and marks around it,
// writes what fits, and disappears. The rules stand in textfixuprule.h.
//
// The text is cut into pieces: plain text, markup, rules, and what says where sentences were joined. Nearly all of it
// is plain, so that is copied as it is; only a rule that wants to know looks for the words in it.
#pragma once
#include "base/rtl/array.h"
#include "engine/text/text.h"
#include "engine/text/textfixuprule.h"

class CTextFixup {
public:
    // Appends the finished text with its terminator. False: it holds characters that no text may hold.
    bool Apply(const char16_t * text, TextLanguage language, bool isFeminine, TArray<char16_t> * out);

private:
    enum PieceKind : u8 {
        PIECE_PLAIN,
        PIECE_MARKUP,
        PIECE_ESCAPED,  // one character that means nothing but itself
        PIECE_JOINT,    // between two sentences; empty
        PIECE_RULE,
    };
    struct Piece {
        const char16_t * begin;
        const char16_t * end;
        PieceKind kind;
        const TextFixupRule * rule;  // of PIECE_RULE alone
    };
    enum Gender : u32 {  // as FIX_M to FIX_PN
        MASCULINE,
        FEMININE,
        NEUTER,
        PLURAL_MASCULINE,
        PLURAL_FEMININE,
        PLURAL_NEUTER,
    };
    struct Noun {  // what the marks behind an article say
        Gender gender = NEUTER;
        bool isProper = false;
        bool hasNoArticle = false;
    };

    void Split(const char16_t * text);
    const char16_t * SplitRule(const char16_t * at);  // gives its end
    const TextFixupRule * FindRule(const char16_t * begin, const char16_t * end) const;
    TextFixupPosition Position() const;  // of a rule behind the pieces so far

    template <class T>
    void WalkMarks(u32 at, const T & proc) const;
    bool HasWordBetween(u32 at, u32 term) const;
    bool IsPluralBefore(u32 at) const;
    bool IsPluralAfter(u32 at) const;
    Noun LookAhead(u32 at) const;
    void NextWord(u32 at, char16_t (&start)[2]) const;  // its first characters; 0: there are none
    char16_t PreviousWord(u32 at) const;                // its last one
    bool HasPlainNumber(u32 at) const;
    bool IsAboutWoman() const;

    void WriteRule(u32 at);
    void WriteArticle(u32 at);
    void WriteEnding(u32 at);
    void WriteParticle(u32 at);
    void Write(const char16_t * text);
    void WriteJoined(u32 at, const char16_t * text);  // to the next word, without the space between them
    void WriteQuoted(const Piece & piece);            // in the place of the word before

    const char16_t * m_text = nullptr;
    TextLanguage m_language = TEXT_ENGLISH;
    bool m_isFeminine = false;
    bool m_isValid = true;
    u32 m_rules = 0;
    TArray<Piece> m_pieces;
    TArray<char16_t> * m_out = nullptr;
};
