// Checks that the content has all images named in constskin.h, with the expected sizes.
#include "testlib/test.h"
#include <cstring>
#include <regex>

TEST(Skin, HasAllImagesInExpectedSizes) {
    const auto source = TestReadFile("src/qv/const/constskin.h");
    const std::string text(source.begin(), source.end());
    // Captures the file name, width and height as text: SkinX(12, {64, 32}) gives 12, 64 and 32.
    const std::regex row(R"(Skin\w+\((\d+), \{(\d+), (\d+)\})");
    u32 count = 0;
    for (std::sregex_iterator i(text.begin(), text.end(), row), end; i != end; ++i, ++count) {
        const std::string file = (*i)[1];
        auto image = TestReadFile("build/release/topics/skin/" + file);
        if (image.empty()) image = TestReadFile("build/release/topics/shared/" + file);
        // The magic number and header of a DDS file take 128 bytes, which makes the reads at 12
        // and 16 valid.
        ASSERT_GE(image.size(), 128u) << file;
        u32 height, width;  // from the DDS header
        std::memcpy(&height, &image[12], sizeof height);
        std::memcpy(&width, &image[16], sizeof width);
        EXPECT_EQ(std::to_string(width) + " x " + std::to_string(height),
                  (*i)[2].str() + " x " + (*i)[3].str())
            << file;
    }
    // Fails if the pattern no longer fits the header's rows, when the loop would check next to
    // nothing.
    EXPECT_GT(count, 100u);
}
