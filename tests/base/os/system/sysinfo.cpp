/*
 * Checks what the system queries return: a packed hardware record, a version comparison, the
 * language settings derived from the locale, and names and GUIDs. Values that depend on the
 * machine are tested against loose bounds, the others exactly.
 */
#include "base/os/system/sysinfo.h"
#include "testlib/test.h"
#include <cstdlib>
#include <cstring>

TEST(SysInfo, FillsRecord) {
    OsSetSoundDeviceInfo("A device with a name longer than the field", "driver", 1, 2, 3);
    SystemInfoRecord record;
    OsGetSystemInfo(&record);
    EXPECT_EQ(record.version, 3);
    EXPECT_EQ(record.bytes, 92);
    EXPECT_GT(record.processors, 0);
    EXPECT_GT(record.memoryMb, 100) << "large memories saturate";
    EXPECT_TRUE(record.processorFeatures & CPU_SSE2);
    EXPECT_GT(record.processorMhz, 100);
    EXPECT_EQ(std::string(record.processorVendor, 12).find('\0'), std::string::npos);
    // The field keeps 23 characters and a terminating zero.
    EXPECT_EQ(std::string(record.soundDevice), "A device with a name lo");
    // The last argument fills the low 4 bits, the first starts at bit 4 and the second at bit 16,
    // which gives 0x20013.
    EXPECT_EQ(record.soundWord, 3u | (1u | 2u << 12) << 4);
}

TEST(SysInfo, ComparesVersions) {
    // Both numbers pack two 16-bit halves: 0x50001 is 5.1. A higher minor number passes whatever
    // the build, but another major number fails.
    const auto isAtLeast = [](u32 system, u32 build) {
        return OsVersionAtLeast({system, build}, 5, 1, 2600, 901);
    };
    EXPECT_TRUE(isAtLeast(0x50001, 2600 << 16 | 901));
    EXPECT_FALSE(isAtLeast(0x50001, 2600 << 16 | 900));
    EXPECT_FALSE(isAtLeast(0x50000, 0xFFFFFFFF));
    EXPECT_TRUE(isAtLeast(0x50002, 0));
    EXPECT_FALSE(isAtLeast(0x60001, 0xFFFFFFFF)) << "another system's";
}

TEST(SysInfo, DetectsUserLanguage) {
    static constexpr struct {
        const char * locale;
        u32 language, codePage;
        i32 country;
    } CASES[] = {
        {"de_AT.UTF-8", 3, 1, -1}, {"zh_HK", 6, 3, -1}, {"zh_SG.UTF-8", 7, 4, -1}, {"eu_ES@euro", 5, 1, -1},
        {"ko_KR.eucKR", 1, 2, 1},  {"en_US", 0, 1, 0},  {"C.UTF-8", 0, 1, -1},     {"uk_UA", 0, 7, -1},
        {"POSIX", 0, 1, -1},       {"el_GR", 0, 0, -1}, {"_", 0, 1, -1},           {"ru", 10, 7, -1},
    };
    for (const auto & c : CASES) {
        // Set anew for each row, so a result remembered from the first call would fail in the
        // second row.
        setenv("LC_ALL", c.locale, 1);
        EXPECT_EQ(OsGetUserLanguage(), c.language) << c.locale;
        EXPECT_EQ(OsGetCodePageId(), c.codePage) << c.locale;
        EXPECT_EQ(OsGetCountryGroup(), c.country) << c.locale;
    }
}

TEST(SysInfo, NamesAndGuids) {
    char16_t name[64];
    OsGetComputerName(64, name);
    EXPECT_NE(name[0], 0);
    u8 one[16], other[16];
    OsCreateGuid(one);
    OsCreateGuid(other);
    EXPECT_NE(std::memcmp(one, other, 16), 0);
    // A GUID stores its third field with the low byte first, so the version, 4 for random ones, is
    // in the upper half of byte 7.
    EXPECT_EQ(one[7] >> 4, 4);
}
