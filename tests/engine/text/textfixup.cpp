#include "engine/text/textfixup.h"
#include "base/rtl/str.h"
#include "testlib/texts.h"

static std::string FixText(const std::u16string & text, TextLanguage language, bool isFeminine = false) {
    CTextFixup fixup;
    TArray<char16_t> fixedText;
    fixup.Apply(text.c_str(), language, isFeminine, &fixedText);
    return TestTexts::ToUtf8(fixedText.Data());
}

TEST(TextFixup, AppliesGrammarPerLanguage) {
    struct Case {
        TextLanguage language;
        const char16_t * text;
        const char * expected;
    };
    static constexpr Case cases[] = {
        // numbers
        {TEXT_ENGLISH, u"You have 1[sep]234[plur] item[s].", "You have 1,234 items."},
        {TEXT_ENGLISH, u"You have 1[sing] item[s].", "You have 1 item."},
        {TEXT_GERMAN, u"1[sep]234[sep]567[plur]", "1.234.567"},
        {TEXT_GERMAN, u"[nosep]1[sep]234[sep]567[plur], 1[sep]000[plur]", "1234567, 1.000"},
        {TEXT_POLISH, u"1[sep]234[plur]", "1,234"},
        {TEXT_ENGLISH, u"<a=[nosep]1[sep]234[plur]>1[sep]234[plur]</a>", "<a=1234>1,234</a>"},
        // English
        {TEXT_ENGLISH, u"[an] [m]apple, [an] [m]pear, [an] <c=@x>8th", "an apple, a pear, an <c=@x>8th"},
        {TEXT_ENGLISH, u"[an]", "a(n)"},
        {TEXT_ENGLISH, u"[the] [proper]Paris, [the] town, [an] [u]water", "Paris, the town, water"},
        {TEXT_ENGLISH, u"2[plur] goose[\"geese\"], 1[sing] goose[pl:\"geese\"]", "2 geese, 1 goose"},
        {TEXT_ENGLISH, u"2[plur] men[b], wolf[s]", "2 men, wolf"},
        // French
        {TEXT_FRENCH, u"[le] [f]arme, [le] [f]épée, [le] [pm]chevaux, [un] [f]épée",
         "l'arme, la épée, les chevaux, une épée"},
        {TEXT_FRENCH, u"[un] [proper][m]Rhin, [un] [p]clefs, [le] [u]or, [un] x",
         "le Rhin, des clefs, or, un(e) x"},
        {TEXT_FRENCH, u"3[plur] cheval[al] et 2[plur] feu[x] et nez[al]", "3 chevaux et 2 feux et nez"},
        // German
        {TEXT_GERMAN, u"[einen] [m]Schild, [einen] [p]Schilde, [den] [p]Schilden",
         "einen Schild, Schilde, die Schilden"},
        {TEXT_GERMAN,
         u"[der] [f]x [dem] [f]x [des] [n]x [ein] [f]x [einem] [f]x [eines] [m]x [ein] [proper][f]x",
         "die x der x des x eine x einer x eines x die x"},
        {TEXT_GERMAN, u"2[plur] Pferd[e] Held[en] Bild[er] Auge[n] Auto[s]",
         "2 Pferde Helden Bilder Augen Autos"},
        // Italian
        {TEXT_ITALIAN,
         u"[il] [m]zaino, [un] [f]arma, [il] [m]gatto, [un] [m]gnomo, [il] [pm]amici, [il] [f]spada",
         "lo zaino, un'arma, il gatto, uno gnomo, gli amici, la spada"},
        {TEXT_ITALIAN, u"[il] [m]amico, [il] [m]sasso, [il] [m]studio, [il] [m]iato, [un] [pf]spade, x [il]",
         "l'amico, il sasso, lo studio, lo iato, delle spade, x "},
        {TEXT_ITALIAN, u"2[plur] spada[e] gatto[i] amico[hi] caffè[_] film[i] uovo[a]",
         "2 spade gatti amichi caff film uova"},
        // Spanish
        {TEXT_SPANISH, u"[un] [f]x [un] [pf]x [un] [pm]x [un] [m]x [el] [pf]x [un] [proper][m]x [el] [u]x",
         "una x unas x unos x un x las x el x x"},
        {TEXT_SPANISH, u"2[plur] gato[s] flor[es]", "2 gatos flores"},
        // Korean
        {TEXT_KOREAN, u"검[을를] 가[을를] 2[을를] 3[을를] x[을를]", "검을 가를 2를 3을 x을(를)"},
        {TEXT_KOREAN, u"검[이가] 가[은는] 검[과와] 가[으로로] 검[으로로]", "검이 가는 검과 가로 검으로"},
        // gender of the topic
        {TEXT_FRENCH, u"[topic-f]Il est content[f:\"contente\"].", "Il est contente."},
        {TEXT_FRENCH, u"[topic-m][topic-f]Il est content[f:\"contente\"].", "Il est content."},
        // escapes, plain brackets and unknown names
        {TEXT_ENGLISH, u"[lbracket]x[rbracket][null] \\[the\\] \\\\ a [b", "[x] [the] \\ a [b"},
        {TEXT_ENGLISH, u"I <3 [the] wolf", "I <3 the wolf"},
        {TEXT_ENGLISH, u"[xyz] of", "[xyz] of"},
        {TEXT_ENGLISH, u"\3[the]\1\3 x\1", "the x"},
    };
    for (const Case & testCase : cases)
        EXPECT_EQ(FixText(testCase.text, testCase.language), testCase.expected) << u32{testCase.language};
    EXPECT_EQ(FixText(u"content[f:\"contente\"]", TEXT_FRENCH, true), "contente");
    EXPECT_EQ(FixText(u"content[f:\"contente\"]", TEXT_FRENCH, false), "content");
}

TEST(TextFixup, EveryMarkupNameHasARule) {
    static constexpr struct {
        TextLanguage language;
        const char16_t * names;
    } markups[] = {
        {TEXT_ENGLISH, u"b lbracket rbracket sep null f:\" \" pl:\" m f n pm pf pn p plur sing u proper "
                       u"nosep topic-m topic-f "
                       u"s an the"},
        {TEXT_FRENCH, u"s x al un le"},
        {TEXT_GERMAN, u"s e en er n der den dem des ein einen einem eines"},
        {TEXT_ITALIAN, u"a e i hi _ un il"},
        {TEXT_SPANISH, u"s es un el"},
        {TEXT_KOREAN, u"이가 은는 을를 과와 으로로"},
    };
    u32 markupCount = 0;
    for (const auto & markup : markups) {
        char16_t name[16];
        for (const char16_t * cursor = markup.names; StrToken(&cursor, name, ArrayLength(name), u" ");
             ++markupCount) {
            const TextFixupRule * rule =
                TextFixupFindRule(StrHashI(name), markup.language, TEXT_FIXUP_EITHER);
            ASSERT_TRUE(rule) << TestTexts::ToUtf8(name);
            EXPECT_TRUE(rule->language == markup.language || rule->language == TEXT_FIXUP_ANY_LANGUAGE)
                << TestTexts::ToUtf8(name);
        }
    }
    EXPECT_EQ(markupCount, 59u);
    // The same name is an ending after a word, and the gender of a noun elsewhere.
    const u32 hash = StrHashI(u"n");
    EXPECT_EQ(TextFixupFindRule(hash, TEXT_GERMAN, TEXT_FIXUP_ATTACHED)->token, FIX_N_ENDING);
    EXPECT_EQ(TextFixupFindRule(hash, TEXT_GERMAN, TEXT_FIXUP_STANDALONE)->token, FIX_NEUTER);
    EXPECT_FALSE(TextFixupFindRule(hash, TEXT_FRENCH, TEXT_FIXUP_ATTACHED));
}
