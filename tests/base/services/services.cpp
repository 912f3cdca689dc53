#include "base/services/color.h"
#include "base/services/dnsname.h"
#include "base/services/tokentable.h"
#include "base/services/upgrade.h"
#include "testlib/test.h"
#include <algorithm>
#include <cmath>

TEST(Color, Average) {
    const u8 colors[][3] = {{0, 0, 0}, {255, 255, 255}, {10, 20, 31}};
    u8 average[3];
    ColorAverage(2, colors, average);
    EXPECT_EQ(average[0], 128);
    ColorAverage(1, colors + 2, average);
    EXPECT_EQ(average[2], 31);
}

// The standard conversion, in double precision.
static void ReferenceHsl(f64 r, f64 g, f64 b, f64 (&hsl)[3]) {
    const f64 max = std::max({r, g, b}), min = std::min({r, g, b}), range = max - min;
    hsl[2] = (max + min) / 2;
    hsl[1] = range == 0 ? 0 : range / (1 - std::fabs(2 * hsl[2] - 1));
    hsl[0] = range == 0 ? 0
             : max == r ? (g - b) / range
             : max == g ? 2 + (b - r) / range
                        : 4 + (r - g) / range;
    hsl[0] = hsl[0] / 6 - std::floor(hsl[0] / 6);
}

TEST(Color, HslRoundTrip) {
    for (u32 i = 0; i < 4096; ++i) {
        const f32 r = static_cast<f32>(i & 15) / 15, g = static_cast<f32>(i >> 4 & 15) / 15,
                  b = static_cast<f32>(i >> 8) / 15;
        f32 h, s, l, r2, g2, b2;
        f64 expected[3];
        ColorRgbToHsl(r, g, b, &h, &s, &l);
        ReferenceHsl(r, g, b, expected);
        const f64 hueDistance = std::fabs(h - expected[0]);
        ASSERT_LT(std::min(hueDistance, 1 - hueDistance), 1e-5) << i;
        ASSERT_NEAR(s, expected[1], 1e-5) << i;
        ASSERT_NEAR(l, expected[2], 1e-5) << i;
        ColorHslToRgb(h, s, l, &r2, &g2, &b2);
        ASSERT_NEAR(r, r2, 2e-5) << i;
        ASSERT_NEAR(g, g2, 2e-5) << i;
        ASSERT_NEAR(b, b2, 2e-5) << i;
    }
    f32 hue, saturation, lightness;
    ColorRgbToHsl(0, 1, 0, &hue, &saturation, &lightness);
    EXPECT_NEAR(hue, 0.333333, 1e-7) << "as stored colours have it, not a third";
}

TEST(DnsName, Build) {
    char16_t name[64], expected[64];
    DnsNameBuild(PRODUCT_DOMAIN_SERVICE, u"Auth", 1, 1, 64, name, 0);
    EXPECT_EQ(std::u16string(name).substr(0, 6), u"Auth1.");
    const std::u16string domain = std::u16string(name).substr(6);
    DnsNameBuild(PRODUCT_DOMAIN_SERVICE, u"File", 3, 2, 64, name, DNS_NAME_ABSOLUTE);
    EXPECT_EQ(name, u"File3.2." + domain + u".");
    DnsNameBuild(PRODUCT_DOMAIN_SERVICE, u"File", 3, 1, 64, expected, DNS_NAME_SUB_NUMBER);
    EXPECT_EQ(expected, u"File3.1." + domain);
    EXPECT_EQ(DnsNameBuild(PRODUCT_DOMAIN_PLATFORM, u"Auth", 1, 1, 8, name, 0), 7u);
}

TEST(TokenTable, Keywords) {
    const Token tokens[] = {{u"b", 1}, {u"bold", 2}, {u"Color", 3}, {u"italic", -7}};
    TokenTable table;
    TokenTableBuild(&table, ArrayLength(tokens), tokens);
    i32 value;
    const char16_t * cursor = u"bolder";
    EXPECT_TRUE(TokenTableMatch(table, &cursor, &value));
    EXPECT_EQ(value, 1);
    EXPECT_EQ(std::u16string(cursor), u"older");
    for (const Token & token : tokens) {
        EXPECT_TRUE(TokenTableFind(table, token.text, &value));
        EXPECT_EQ(value, token.value);
        EXPECT_EQ(TokenTableFindText(table, token.value), token.text);
    }
    EXPECT_EQ(TokenTableFindText(table, 9), nullptr);  // its search starts at the slot of 1
    cursor = u"COLOR=red";
    EXPECT_TRUE(TokenTableMatch(table, &cursor, &value));
    EXPECT_EQ(*cursor, u'=');
    for (const char16_t * unknown : {u"", u"ital", u"colors", u"x"}) {
        EXPECT_FALSE(TokenTableFind(table, unknown, &value)) << value;
        EXPECT_EQ(value, -1);
    }
}

TEST(VersionUpgrade, Steps) {
    static constexpr VersionUpgradeProc append = [](u32 bytes, const void * data, void * context,
                                                    TArray<u8> * output) {
        output->AddArray(static_cast<const u8 *>(data), bytes);
        output->Add(static_cast<u8>('0' + output->Count()));
        return output->Count() != *static_cast<u32 *>(context);
    };
    const VersionUpgradeProc steps[] = {append, append, append, nullptr};
    const auto run = [&](u32 fromVersion, u32 toVersion, u32 failAt) {
        TArray<u8> output;
        const u32 reached = VersionUpgrade(1, "x", fromVersion, toVersion, steps, &failAt, &output);
        return std::to_string(reached) + std::string(output.begin(), output.end());
    };
    EXPECT_EQ(run(0, 3, 0), "3x123");
    EXPECT_EQ(run(2, 3, 0), "3x1");
    EXPECT_EQ(run(3, 3, 0), "3x");
    EXPECT_EQ(run(0, 4, 0), "3x123");  // a missing step
    EXPECT_EQ(run(0, 3, 3), "1x1");    // a step that fails
    EXPECT_EQ(run(7, 3, 0), "7x");     // from a newer program
}
