/*
 * Checks the string library with fixed and random texts, comparing results with literal values or
 * with the C library. Several bounded writes go into an ExactBuffer, where one character too many
 * is already an access outside the allocation. The printf comparison runs in three steps:
 * RandomFormat builds one format in two spellings, snprintf prints the reference, and
 * ExpectLikeLibrary prints the same value at every bound from 0 to past the full length. The
 * helpers that change the character width copy unit by unit, so they suit ASCII texts only.
 */
#include "base/rtl/str.h"
#include "base/rtl/array.h"
#include "testlib/test.h"
#include <cfloat>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <memory>

namespace {

// Converts each char on its own, without decoding. One unit per char keeps offsets equal in both
// texts, on which the end pointer checks of the number test rely.
std::u16string Wide(const std::string & text) { return {text.begin(), text.end()}; }

// Keeps the low byte of each unit and encodes nothing: below 0x80 the result is exact, while
// 0x20AC would become the single byte 0xAC.
std::string ToUtf8(const std::u16string & text) {
    std::string narrow;
    for (const char16_t unit : text) narrow += static_cast<char>(unit);
    return narrow;
}

// A buffer of exactly this size, so that the address sanitizer detects every access outside.
template <class C>
struct ExactBuffer {
    std::unique_ptr<C[]> text;
    // The fill shows what a function left alone: an 'X' survives wherever nothing was written.
    explicit ExactBuffer(u32 chars) : text(new C[chars]) {
        for (u32 i = 0; i < chars; ++i) text[i] = 'X';
    }
    // Lets the buffer go straight into a C * parameter and into pointer arithmetic. The object
    // keeps ownership, so the pointer is valid only as long as the buffer lives.
    operator C *() { return text.get(); }
};

TEST(Str, CopyStopsAtBound) {
    for (u32 bound = 1; bound < 8; ++bound) {
        // A bound counts the terminator, so bound 3 leaves room for "ab". Bound 6 just fits the
        // whole text, and 7 has one place to spare.
        const std::string expected = std::string("abcde").substr(0, bound - 1);
        ExactBuffer<char16_t> wide(bound);
        ExactBuffer<char> narrow(bound);
        // The result is the number of characters written without the terminator, not the length of
        // the source: 2 at bound 3.
        EXPECT_EQ(StrCopyLen(wide, u"abcde", bound), expected.size());
        StrCopyA(narrow, "abcde", bound);
        EXPECT_EQ(ToUtf8(wide.text.get()), expected);
        EXPECT_EQ(narrow.text.get(), expected);
        // Returns the position of the terminator it wrote, not the start of the text.
        EXPECT_EQ(StrLowerCopy(wide, u"ABCDE", bound), wide + expected.size());
        EXPECT_EQ(ToUtf8(wide.text.get()), expected);
        // In place, too, the bound reserves one position, but no terminator is written there:
        // bound 3 turns ABCDE into abCDE.
        char16_t inPlace[] = u"ABCDE";
        StrLower(inPlace, bound);
        EXPECT_EQ(ToUtf8(inPlace), expected + std::string("ABCDE").substr(expected.size()));
    }
    // With bound 0 there is no room even for a terminator, so neither call may write.
    char16_t untouched = 'X';
    StrCopy(&untouched, u"a", 0);
    StrAppend(&untouched, u"a", 0);
    EXPECT_EQ(untouched, 'X');
}

TEST(Str, AppendStopsAtBound) {
    ExactBuffer<char16_t> buffer(4);
    StrCopy(buffer, u"ab", 4);
    // The bound is the size of the whole destination, not of the added text: two of the four
    // places are taken, one goes to the c and the last to the terminator.
    StrAppend(buffer, u"cd", 4);
    EXPECT_EQ(ToUtf8(buffer.text.get()), "abc");

    ExactBuffer<char> full(3);  // has no terminator
    // The search for the end has to give up at the bound. The last place then becomes the
    // terminator, which shortens XXX to XX.
    StrAppendA(full, "a", 3);
    EXPECT_STREQ(full, "XX");
}

TEST(Str, Compare) {
    // Results are exactly -1, 0 or 1, and a text that is the start of another sorts before it.
    EXPECT_EQ(StrCmp(u"a", u"ab"), -1);
    EXPECT_EQ(StrCmp(u"ab", u"ac", 1), 0);
    // Wide units compare as unsigned, 0xE9 above 0x65; the next line has the same values in the
    // opposite order.
    EXPECT_EQ(StrCmp(u"\u00E9", u"e"), 1);
    EXPECT_EQ(StrCmpA("\xE9", "e"), -1) << "narrow characters are signed";
    EXPECT_EQ(StrCmpI(u"C:\\Folder", u"c:\\fOLDER"), 0);
    EXPECT_EQ(StrCmpI(u"\u00C9", u"\u00E9"), -1) << "only ASCII folds";
    // Folding decides this one: unfolded, Z (0x5A) would sort before a (0x61).
    EXPECT_EQ(StrCmpIA("Z", "a"), 1);
}

TEST(Str, Search) {
    const char16_t * text = u"a.b.C";
    EXPECT_EQ(StrChr(text, '.'), text + 1);
    // The limit is a number of characters: 1 covers only the a, so the dot at index 1 is out of
    // reach.
    EXPECT_EQ(StrChr(text, '.', 1), nullptr);
    // The forward search can find the terminator, while the backward search for 0 returns null.
    EXPECT_EQ(StrChr(text, 0), text + 5);
    EXPECT_EQ(StrRChr(text, '.'), text + 3);
    EXPECT_EQ(StrRChr(text, 0), nullptr);
    EXPECT_EQ(StrStr(text, u""), text);
    EXPECT_EQ(StrStr(text, u"b.c"), nullptr);
    EXPECT_EQ(StrStrI(text, u"B.c"), text + 2);
    EXPECT_STREQ(StrStrA("aab", "ab"), "ab");
    EXPECT_EQ(StrStrIA("ab", "abc"), nullptr);
}

TEST(Str, HashesHaveStoredValues) {
    // The constants pin the algorithm: a changed hash fails here even if it is still consistent
    // with itself.
    EXPECT_EQ(StrHash(u""), 0x325D1EAEu);
    EXPECT_EQ(StrHash(u"abc"), 0x34EA71C8u);
    // The limit of 3 leaves out the d, and this ASCII text hashes alike in both widths. The two
    // 0xE9 lines show that this does not hold above 0x7F.
    EXPECT_EQ(StrHashA("abcd", 3), 0x34EA71C8u);
    // Ignoring case gives the hash of the upper-case form, the same value as for ABC in the next
    // line.
    EXPECT_EQ(StrHashI(u"abc"), 0x34EA7428u);
    EXPECT_EQ(StrHash(u"ABC"), 0x34EA7428u);
    EXPECT_EQ(StrHashA("\xE9"), 0x0367A4BDu);
    EXPECT_EQ(StrHash(u"\u00E9"), 0x6F0D9DBDu);
}

TEST(Str, Tokens) {
    // Quotes are among the separators, yet they also group: the space in "a b" stays inside the
    // token. The quote after c ends that token, and the empty pair then counts as a token of its
    // own.
    const char16_t * cursor = u"  \"a b\" c\"\"";
    char16_t token[8];
    std::string tokens;
    while (StrToken(&cursor, token, 8, u" \"")) tokens += "[" + ToUtf8(token) + "]";
    EXPECT_EQ(tokens, "[a b][c][]");
    EXPECT_EQ(*cursor, 0);

    cursor = u"long,next";
    // A bound of 3 stores two characters, but the cursor still moves past all of "long", so the
    // next call starts at "next" and not at "ng".
    EXPECT_TRUE(StrToken(&cursor, token, 3, u","));
    EXPECT_EQ(ToUtf8(token), "lo") << "the rest of a long token is passed over";
    TArray<char16_t> growing;
    EXPECT_TRUE(StrTokenArray(&cursor, &growing, u","));
    EXPECT_EQ(ToUtf8(growing.Data()), "next");
    EXPECT_ASSERT(StrTokenArray(&cursor, &growing, u","));
}

TEST(Str, StoredUtf8) {
    struct Case {
        std::u16string wide;
        // The second case is a surrogate pair. Each half is stored as its own three-byte form, six
        // bytes in total, instead of the four bytes of standard UTF-8.
        std::string narrow;
    } cases[] = {{u"a\u00E9\u20AC", "a\xC3\xA9\xE2\x82\xAC"}, {{0xD83D, 0xDE00}, "\xED\xA0\xBD\xED\xB8\x80"}};
    for (const Case & c : cases) {
        // The byte count includes the terminator: 1 + 2 + 3 + 1 = 7 for the first case.
        const u32 bytes = StrUtf8Bytes(c.wide.c_str());
        EXPECT_EQ(bytes, c.narrow.size() + 1);
        for (u32 bound = 1; bound <= bytes; ++bound) {
            ExactBuffer<char> narrow(bound);
            const u32 written = StrToUtf8(narrow, c.wide.c_str(), bound);
            // The comparison reads up to the terminator, so it also proves that one was written
            // right after the last complete form.
            EXPECT_EQ(narrow.text.get(), c.narrow.substr(0, written));
            // A form has at most three bytes. At bound 6 the first case has room for 5: after a
            // and the two-byte form 3 are used, and the next 3 do not fit.
            EXPECT_GT(written + 3, bound - 1) << "stops only where the next form does not fit";
        }
        ExactBuffer<char16_t> wide(static_cast<u32>(c.wide.size()) + 1);
        StrFromUtf8(wide, c.narrow.c_str(), static_cast<u32>(c.wide.size()) + 1);
        EXPECT_EQ(wide.text.get(), c.wide);
    }
    char16_t text[8];
    // The low four bits of 0xE2 are 2 and the low six of 0x82 are 2, which gives 2 << 6 | 2 =
    // 0x82.
    EXPECT_EQ(StrFromUtf8(text, "\xE2\x82", 8), 1u);  // truncated sequence: the available bits
    EXPECT_EQ(text[0], 0x82);
    EXPECT_EQ(StrFromUtf8(text, "\xF0\x9F\x98\x80x\x80", 8), 1u);  // four-byte sequences are dropped
    EXPECT_EQ(text[0], 'x');
}

TEST(Str, Characters) {
    // Letter and range are independent answers: a space has range 1 without being a letter, and -1
    // stands for no range. Pairs such as 0x17F and 0x180 sit on both sides of a range's end.
    struct Case {
        char16_t character;
        char16_t lower;
        bool letter;
        i32 range;
    } cases[] = {{'A', 'a', true, 1},       {0xC9, 0xE9, true, 2},       {0xD7, 0xD7, true, 2},
                 {0xD8, 0xD8, true, 2},     {0xDE, 0xDE, true, 2},       {0x7F, 0x7F, false, -1},
                 {0xA0, 0xA0, false, -1},   {0x20, 0x20, false, 1},      {0x17F, 0x17F, true, 2},
                 {0x180, 0x180, false, -1}, {0xFFE6, 0xFFE6, false, 16}, {0xFFE7, 0xFFE7, false, -1},
                 {0x4E00, 0x4E00, true, 11}};
    for (const Case & c : cases) {
        EXPECT_EQ(CharToLower(c.character), c.lower) << static_cast<u32>(c.character);
        EXPECT_EQ(CharIsLetter(c.character), c.letter) << static_cast<u32>(c.character);
        EXPECT_EQ(CharRangeIndex(c.character), c.range) << static_cast<u32>(c.character);
    }
}

TEST(Str, StringBlocks) {
    const char16_t block[] = u"one\0\0two";  // the last one has no terminator inside the block
    const char16_t * cursor = block;
    // Eight units leave out the terminator that the compiler adds to the literal, so "two" is cut
    // off by the end of the block.
    const char16_t * end = block + 8;
    EXPECT_EQ(StrNextInBlock(&cursor, end), block);
    // Two zeros in a row enclose an empty string, which is returned like any other instead of
    // ending the walk.
    EXPECT_EQ(StrNextInBlock(&cursor, end), block + 4);
    EXPECT_EQ(StrNextInBlock(&cursor, end), nullptr);
    // The failed call leaves the cursor at the start of the unterminated rest.
    EXPECT_EQ(cursor, block + 5);
}

// Random texts that are numbers or resemble them, compared with the C library's 64-bit parsers.
TEST(StrNumber, MatchesCLibrary) {
    static const char * const PARTS[] = {
        " ", "\t", "-",   "+",    "0",  "0x",   "7",   "12",       "9999999999", "ff",         "Z",
        ".", "e",  "e-3", "e+30", "p3", "p-40", "inf", "InFinity", "nan",        "fffffffffff"};
    TestRandom random;
    for (u32 round = 0; round < 100000; ++round) {
        std::string text;
        // Up to five parts are joined, so signs, prefixes and exponents also turn up in places
        // where a parser has to stop early.
        for (u32 parts = random.Below(6); parts; --parts) text += PARTS[random.Below(ArrayLength(PARTS))];
        const std::u16string wide = Wide(text);
        static const u32 BASES[] = {0, 8, 10, 16, 36};
        const u32 base = BASES[random.Below(ArrayLength(BASES))];
        SCOPED_TRACE("\"" + text + "\" base " + std::to_string(base));

        char * end;
        const char16_t * ours;
        const char * oursA;
        const i64 exact = std::strtoll(text.c_str(), &end, static_cast<int>(base));
        // Values outside the 32-bit range saturate: 9999999999 reads as INT32_MAX.
        ASSERT_EQ(StrToInt(wide.c_str(), &ours, base), std::clamp<i64>(exact, INT32_MIN, INT32_MAX));
        ASSERT_EQ(ours - wide.c_str(), end - text.c_str());
        // Too large a magnitude gives UINT32_MAX whatever its sign, while smaller negative numbers
        // wrap: -7 becomes 0xFFFFFFF9.
        const u32 expected =
            exact > i64{UINT32_MAX} || exact < -i64{UINT32_MAX} ? UINT32_MAX : static_cast<u32>(exact);
        ASSERT_EQ(StrToUnsignedA(text.c_str(), &oursA, base), expected);
        ASSERT_EQ(oursA, end);
        ASSERT_EQ(StrToIntA(text.c_str(), nullptr, base), std::clamp<i64>(exact, INT32_MIN, INT32_MAX));

        // The reference is rounded twice, first to f64 and then to f32, and the library has to
        // arrive at the same value.
        const f32 number = static_cast<f32>(std::strtod(text.c_str(), &end));
        const f32 read = StrToFloat(wide.c_str(), &ours);
        // NaN differs even from itself and needs its own check.
        ASSERT_TRUE(read == number || (std::isnan(read) && std::isnan(number))) << read << ", not " << number;
        ASSERT_EQ(ours - wide.c_str(), end - text.c_str());
    }
}

TEST(StrNumber, LongAndExtremeFloats) {
    // Digits and exponent have to be balanced before either overflows: a hundred zeros after the
    // point and e100 cancel out, although 1e100 alone is beyond f32.
    EXPECT_EQ(StrToFloat((u"0." + std::u16string(100, '0') + u"25e100").c_str()), 0.25f);
    EXPECT_EQ(StrToFloat((u"25" + std::u16string(100, '0') + u"e-101").c_str()), 2.5f);
    EXPECT_EQ(StrToFloat(u"3.4028235e38"), FLT_MAX) << "a little above the largest, which is printed so";
    EXPECT_EQ(StrToFloat(u"3.4028236e38"), INFINITY);
    EXPECT_EQ(StrToFloat(u"-1e999999999999"), -INFINITY);
    EXPECT_EQ(StrToFloat(u"1e-999999999999"), 0.0f);
    // A one followed by 101 hexadecimal digits is about 2^404, and 2^404 * 2^-400 = 16. The final
    // 1 is far below the precision.
    EXPECT_EQ(StrToFloat((u"0x1" + std::u16string(100, '0') + u"1p-400").c_str()), 16.0f);
    // The decimal reader knows neither special names nor hexadecimal; of 0x10 it takes just the
    // leading 0.
    for (const char16_t * special : {u"nan", u"inf", u"0x10"}) EXPECT_EQ(StrToDecimal(special), 0.0f);
}

// A random conversion between two literal texts: the format for this library, and the same for the C library.
struct RandomFormat {
    std::string ours;
    std::string library;
    char type;
    bool isLong;
    // Passed through the asterisk, where a negative value means left alignment in the absolute
    // width.
    i32 width;
    // -2 means that the format has no precision at all; -1 is really passed, and a negative
    // precision counts as omitted.
    i32 precision;

    explicit RandomFormat(TestRandom * random) {
        static const char TYPES[] = "sSuduixXogfeEGpc";
        type = TYPES[random->Below(sizeof(TYPES) - 1)];
        isLong = random->OneIn(3) && std::string("udixXo").find(type) != std::string::npos;
        std::string flags;
        // Only flags that C defines for the conversion are allowed, because the library's output
        // would otherwise be no reference.
        const char * allowed = type == 'd' || type == 'i' ? "-+ 0" : type == 'u' ? "-0" : "-#0";
        if (std::string("gfeEG").find(type) != std::string::npos) allowed = "-+ #0";
        if (std::string("sScp").find(type) != std::string::npos) allowed = "-";
        for (const char * flag = allowed; *flag; ++flag)
            if (random->OneIn(3)) flags += *flag;
        width = static_cast<i32>(random->Below(24)) - 4;
        precision = type == 'c' || type == 'p' ? -2 : static_cast<i32>(random->Below(14)) - 2;
        ours = "a%%" + std::string("%") + flags + "*" + (precision == -2 ? "" : ".*");
        library = ours;
        if (isLong) ours += "ll", library += "ll";
        ours += type;
        // The arguments for the C library are narrow texts even for S, so its format has to ask
        // for s.
        library += type == 'S' ? 's' : type;
        // The C library's own pointer format varies by platform, so the reference prints digits
        // prepared by the test as a string.
        if (type == 'p') library = "a%%%" + flags + "*s";
        ours += "|";
        library += "|";
    }
};

// The argument list has to match the asterisks in the format: a precision passed without ".*"
// would be read as the value.
template <class Print, class Value>
u32 PrintWith(const RandomFormat & format, Print print, Value value) {
    return format.precision == -2 ? print(format.width, value) : print(format.width, format.precision, value);
}

template <class C, class Value>
void ExpectLikeLibrary(RandomFormat format, Value value, const char * expected) {
    const std::basic_string<C> text(format.ours.begin(), format.ours.end());
    const u32 length = static_cast<u32>(std::strlen(expected));
    for (u32 bound = 0; bound <= length + 2; ++bound) {
        // At bound 0 one element still exists, so that the check can see that it was not touched.
        ExactBuffer<C> buffer(bound ? bound : 1);
        const auto print = [&](auto... args) {
            if constexpr (sizeof(C) == 1)
                return StrPrintfRawA(buffer, bound, text.c_str(), args...);
            else
                return StrPrintfRaw(buffer, bound, text.c_str(), args...);
        };
        const u32 written = PrintWith(format, print, value);
        // Unlike snprintf, the functions return what was stored and not the full length: 5
        // characters at bound 3 give 2.
        ASSERT_EQ(written, bound ? std::min(length, bound - 1) : 0);
        if (!bound) {
            ASSERT_EQ(buffer[0], 'X');
        } else {
            ASSERT_EQ(buffer[written], 0);
            ASSERT_EQ(std::string(&buffer[0], &buffer[written]), std::string(expected, written))
                << format.ours;
        }
    }
}

TEST(StrPrintf, MatchesCLibrary) {
    static const char * const TEXTS[] = {"", "x", "text", "a longer text"};
    static const char16_t * const WIDE_TEXTS[] = {u"", u"x", u"text", u"a longer text"};
    TestRandom random;
    for (u32 round = 0; round < 4000; ++round) {
        const RandomFormat format(&random);
        const u32 textIndex = random.Below(ArrayLength(TEXTS));
        // The random shift spreads the values over all magnitudes; unshifted, nearly every one
        // would have close to 64 significant bits.
        u64 bits = random.Next() >> random.Below(64);
        // Zero is a case of its own: with precision 0, C prints no digits for it.
        if (random.OneIn(8)) bits = 0;
        f64 number = std::ldexp(random.Unit() - 0.5, static_cast<int>(random.Below(80)) - 40);
        if (random.OneIn(8)) number = std::round(number);
        if (random.OneIn(50)) number = INFINITY;

        char expected[512];
        // Three arguments, because s takes text of the function's own width and S text of the
        // other, while the C library gets narrow text for both.
        const auto check = [&](auto value, auto wideValue, auto libraryValue) {
            const auto print = [&](auto... args) {
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
                return static_cast<u32>(
                    std::snprintf(expected, sizeof(expected), format.library.c_str(), args...));
#pragma GCC diagnostic pop
            };
            PrintWith(format, print, libraryValue);
            ExpectLikeLibrary<char>(format, value, expected);
            ExpectLikeLibrary<char16_t>(format, wideValue, expected);
        };
        switch (format.type) {
        case 's': check(TEXTS[textIndex], WIDE_TEXTS[textIndex], TEXTS[textIndex]); break;
        case 'S': check(WIDE_TEXTS[textIndex], TEXTS[textIndex], TEXTS[textIndex]); break;
        case 'c': check('a' + textIndex, 'a' + textIndex, 'a' + textIndex); break;
        case 'g':
        case 'f':
        case 'e':
        case 'E':
        case 'G': check(number, number, number); break;
        case 'p': {
            char digits[20];
            std::snprintf(digits, sizeof(digits), "%016llX", static_cast<unsigned long long>(bits));
            void * pointer = reinterpret_cast<void *>(bits);
            check(pointer, pointer, digits);
            break;
        }
        default:
            // The argument's size has to agree with the ll in the format, since variadic functions
            // cannot convert it.
            if (format.isLong)
                check(bits, bits, bits);
            else
                check(static_cast<u32>(bits), static_cast<u32>(bits), static_cast<u32>(bits));
        }
        // An ASSERT in a helper returns only from that helper. This stops the rounds and adds
        // width and precision, which the format text shows only as asterisks.
        if (HasFailure())
            FAIL() << format.ours << " width " << format.width << " precision " << format.precision;
    }
}

TEST(StrPrintf, ConvertsBetweenWidths) {
    char narrow[32];
    char16_t wide[32];
    // Width and precision count bytes of output: 7 for the first text, 2 for the second, as
    // another two-byte character would exceed 3, and 4 for the padded one, which with two bars
    // makes 15.
    EXPECT_EQ(StrPrintfA(narrow, 32, "%S|%.3S|%4S", u"\u20AC\U0001F600", u"\u00E9\u00E9", u"\u00E9"), 15u);
    EXPECT_STREQ(narrow, "\u20AC\U0001F600|\u00E9|  \u00E9");
    StrPrintfA(narrow, 32, "%C%c", u'\u20AC', 'x');
    EXPECT_STREQ(narrow, "\u20ACx");
    StrPrintf(wide, 32, u"%S%c%C", "\U0001F600", u'\u00E9', 'x');
    EXPECT_EQ(std::u16string(wide), u"\U0001F600\u00E9x");
    // Here lx reads a 32-bit argument, and a null text prints as a word.
    StrPrintf(wide, 32, u"%08lx %s", 0xABCDu, static_cast<const char16_t *>(nullptr));
    EXPECT_EQ(ToUtf8(wide), "0000abcd (null)");
    EXPECT_EQ(StrPrintf(wide, 4, u"%d", 12345), 3u);
    EXPECT_EQ(ToUtf8(wide), "123");
}

TEST(StrPrintf, GrowsDestination) {
    TArray<char> text;
    TArray<char16_t> wide;
    std::string expected;
    const std::string line(300, 'x');
    for (u32 i = 0; i < 20; ++i) {
        // Each call appends. The lines shrink from 300 characters to 15, so the array grows by a
        // different amount each time.
        StrArrayPrintfA(&text, "%u %s;", i, line.c_str() + i * 15);
        StrArrayPrintf(&wide, u"%u %S;", i, line.c_str() + i * 15);
        expected += std::to_string(i) + " " + line.substr(i * 15) + ";";
        ASSERT_EQ(text.Data(), expected);
        ASSERT_EQ(ToUtf8(wide.Data()), expected);
        // The count includes a single terminator, so each append has to overwrite the previous
        // one.
        ASSERT_EQ(text.Count(), expected.size() + 1);
    }
}

}  // namespace
