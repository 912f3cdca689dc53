#include "testlib/test.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <png.h>

void TestWriteImage(const char * name, const u32 * pixels, u32 width, u32 height) {
    std::filesystem::create_directories("build/pictures");
    png_image image = {};
    image.version = PNG_IMAGE_VERSION;
    image.width = width;
    image.height = height;
    image.format = PNG_FORMAT_BGRA;
    const std::string path = std::string("build/pictures/") + name + ".png";
    ASSERT_TRUE(png_image_write_to_file(&image, path.c_str(), 0, pixels, 0, nullptr)) << path;
}

u32 TestCompareImage(const char * name, const u32 * pixels, u32 width, u32 height) {
    png_image image = {};
    const std::string path = std::string("tests/pictures/") + name + ".png";
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_file(&image, path.c_str())) return 256;
    image.format = PNG_FORMAT_BGRA;
    std::vector<u8> expected(PNG_IMAGE_SIZE(image));
    if (!png_image_finish_read(&image, nullptr, expected.data(), 0, nullptr)) return 256;
    if (image.width != width || image.height != height) return 256;
    const u8 * actual = reinterpret_cast<const u8 *>(pixels);
    int maxDifference = 0;
    for (usize i = 0; i < expected.size(); ++i)
        maxDifference = std::max(maxDifference, std::abs(expected[i] - actual[i]));
    return static_cast<u32>(maxDifference);
}
