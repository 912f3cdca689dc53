// textfixup.h - puts the grammar right once a sentence is complete.
//
// Whoever translates "You find [an] %str1%." cannot know what will be found. He writes rules in brackets, and each noun
// brings marks that say what it is: "[f]épée", "[p]scissors". Here every rule looks at the words and marks around it,
// writes what fits, and disappears. The rules stand in textfixuprule.h.
//
// The text is cut into spans: words, what separates them, markup, and rules. WORD_LITERAL and WORD_CLOSE stand between
// joined sentences and separate words too.
#pragma once
#include "base/rtl/array.h"
#include "engine/text/text.h"
#include "engine/text/textfixuprule.h"

class CTextFixup {
public:
    // Appends the finished text with its terminator.
    void Apply(const char16_t * text, TextLanguage language, bool isFeminine, TArray<char16_t> * out);

private:
    enum SpanKind : u8 {
        SPAN_RULE,
        SPAN_MARKUP,
        SPAN_WORD,
        SPAN_SEPARATOR,
    };
    struct Span {
        const char16_t *      begin;
        const char16_t *      end;
        SpanKind              kind;
        const TextFixupRule * rule;  // of SPAN_RULE alone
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
        bool   isPlural = false;
        bool   isProper = false;
        bool   hasNoArticle = false;
    };

    void                  Split(const char16_t * text);
    void                  Extend(SpanKind kind, const char16_t * begin, const char16_t * end);
    const TextFixupRule * FindRule(const char16_t * begin, const char16_t * end,
                                   TextFixupPosition position) const;

    bool     IsPluralBefore(u32 at) const;
    bool     IsPluralAfter(u32 at) const;
    Noun     LookAhead(u32 at) const;
    char16_t NextWord(u32 at, u32 character = 0) const;  // 0: there is none
    char16_t PreviousWord(u32 at) const;
    bool     HasPlainNumber(u32 at) const;
    bool     IsAboutWoman() const;

    void WriteRule(u32 at);
    void WriteArticle(u32 at);
    void WriteEnding(u32 at);
    void WriteParticle(u32 at);
    void Copy(const Span & span);
    void Write(const char16_t * text);
    void WriteJoined(u32 at, const char16_t * text);  // to the next word, without the space between them
    void WriteQuoted(const Span & span);              // in the place of the word before

    const char16_t *   m_text = nullptr;
    TextLanguage       m_language = TEXT_ENGLISH;
    bool               m_isFeminine = false;
    TArray<Span>       m_spans;
    TArray<char16_t> * m_out = nullptr;
};
