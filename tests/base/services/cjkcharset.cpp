/*
 * Compares the character set flags with the encodings of iconv. For each set, every character from
 * 0x4E00 to 0x9FA5 is encoded, and its flag must be set exactly when the code lies in the set's
 * range. The final count guards against a system table of another extent.
 */
#include "base/services/cjkcharset.h"
#include "testlib/test.h"
#include <iconv.h>

// Returns the character's two-byte code in an encoding of the C library, with the first byte on top; 0: not
// encodable.
static u32 Encode(iconv_t encoding, char16_t character) {
    u8 code[4];
    char * source = reinterpret_cast<char *>(&character);
    char * dest = reinterpret_cast<char *>(code);
    usize sourceBytes = sizeof(character), freeBytes = sizeof(code);
    // A nonzero result is an error or an inexact conversion. Two of four bytes must remain free,
    // which also rejects the three-byte codes of EUC-JP.
    if (iconv(encoding, &source, &sourceBytes, &dest, &freeBytes) || freeBytes != 2) return 0;
    return u32{code[0]} << 8 | code[1];
}

TEST(CjkCharset, MatchesSystemEncodings) {
    static constexpr struct {
        u8 flag;
        const char * encoding;
        u32 firstCode, lastCode;
        u32 characters;  // number defined by the standard
    } SETS[] = {
        {CJK_KS_X_1001, "EUC-KR", 0xCAA1, 0xFDFE, 4620},   {CJK_JIS_LEVEL_1, "EUC-JP", 0xA1A1, 0xCFD3, 2966},
        {CJK_JIS_LEVEL_2, "EUC-JP", 0xD0A1, 0xF4A6, 3390}, {CJK_BIG5_LEVEL_1, "BIG5", 0xA440, 0xC67E, 5401},
        {CJK_GB_2312, "GB2312", 0xB0A1, 0xF7FE, 6763},     {CJK_GBK_ADDED, "GBK", 0x8140, 0xFEFE, 14139},
    };
    for (const auto & set : SETS) {
        const iconv_t encoding = iconv_open(set.encoding, "UTF-16LE");
        ASSERT_NE(encoding, reinterpret_cast<iconv_t>(-1)) << set.encoding;
        u32 count = 0;
        for (char16_t character = 0x4E00; character <= 0x9FA5; ++character) {
            const u32 code = Encode(encoding, character);
            // GBK contains GB 2312 at the same codes, so these are taken out of the added
            // characters.
            const bool isOfGb2312 = code >= 0xB0A1 && code <= 0xF7FE && (code & 0xFF) >= 0xA1;
            const bool isMember =
                code >= set.firstCode && code <= set.lastCode && !(set.flag == CJK_GBK_ADDED && isOfGb2312);
            ASSERT_EQ((CjkCharsetFlags(character) & set.flag) != 0, isMember)
                << set.encoding << " " << u32{character};
            count += isMember;
        }
        EXPECT_EQ(count, set.characters) << set.encoding;
        iconv_close(encoding);
    }
    // 0x14E00 would pass for 0x4E00 if cut to 16 bits.
    for (const u32 otherCharacter : {0u, u32{'a'}, 0x4DFFu, 0x9FA6u, 0x14E00u})
        EXPECT_EQ(CjkCharsetFlags(otherCharacter), 0);
}
