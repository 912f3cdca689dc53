// sandbox.content SOURCES OUT - makes the streams of the sandbox's data archive, one file each, named by its id.
//
// OUT is a folder for `content make`.
#include "engine/gr/img/grimage.h"
#include "pictures.h"
#include "tools/compile/dx9mattext.h"
#include "tools/compile/fntcompile.h"
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>

static const struct {
    ContentFile  file;
    const char * text;
} MATERIALS[] = {
    {FILE_TERRAIN_MATERIAL, "terrain"},
    {FILE_WATER_MATERIAL, "water"},
    {FILE_MONOLITH_MATERIAL, "monolith"},
    {FILE_CRYSTAL_MATERIAL, "crystal"},
};

static bool Write(const std::filesystem::path & folder, ContentFile file, const void * data, usize bytes) {
    const std::filesystem::path path = folder / std::to_string(file);
    std::ofstream               out(path, std::ios::binary);
    out.write(static_cast<const char *>(data), static_cast<std::streamsize>(bytes));
    if (out.flush()) return true;
    std::fprintf(stderr, "%s: cannot be written\n", path.c_str());
    return false;
}

// --- pictures

// A little noise hides the steps of slow changes.
static u32 Pixel(const Paint & paint, u32 x, u32 y) {
    u32 argb = 0;
    for (const f32 channel : {paint.a, paint.r, paint.g, paint.b})
        argb = argb << 8 | static_cast<u32>(Clamp(channel) * 254.99f + HashShare(x, y, 7));
    return argb;
}

template <class T>
static ImgBits PaintImage(Coord2u dims, const T & paint) {
    ImgBits image = GrImageAlloc(GR_FORMAT_ARGB8888, dims, 0, nullptr);
    u32 *   pixel = reinterpret_cast<u32 *>(image[0]);
    for (u32 y = 0; y < dims.y; ++y)
        for (u32 x = 0; x < dims.x; ++x)
            *pixel++ = Pixel(paint((static_cast<f32>(x) + 0.5f) / static_cast<f32>(dims.x),
                                   (static_cast<f32>(y) + 0.5f) / static_cast<f32>(dims.y)),
                             x, y);
    GrImageBuildMips(image, nullptr, GR_FORMAT_ARGB8888, dims, 1, 0, 1);
    return image;
}

static bool WritePicture(const std::filesystem::path & folder, const Picture & picture) {
    const Coord2u dims = {picture.width, picture.height};
    const u32     levels = ImgCalcLevelCount(dims);
    const ImgBits image = PaintImage(dims, picture.paint);
    TArray<u8>    file;
    if (picture.isPlain) {
        GrImageEncode(&file, u"dds", image, nullptr, GR_FORMAT_ARGB8888, dims, levels);
    } else {
        const ImgBits blocks = GrImageAlloc(GR_FORMAT_DXT1, dims, 0, nullptr);
        GrImageBlt(blocks, nullptr, GR_FORMAT_DXT1, image, nullptr, GR_FORMAT_ARGB8888, dims, levels, 0);
        GrImageEncode(&file, u"ytex", blocks, nullptr, GR_FORMAT_DXT1, dims, levels);
        GrImageFree(blocks);
    }
    GrImageFree(image);
    return Write(folder, picture.file, file.Data(), file.Count());
}

// Six pictures behind the header of the first one, which says so.
static bool WriteSkyCube(const std::filesystem::path & folder) {
    constexpr u32     SIDE = 128, HEADER_BYTES = 128, CAPS2_AT = 112, CAPS2_CUBE_ALL_FACES = 0xFE00;
    constexpr Coord3f FACES[6][3] = {
        // middle, right, down
        {{1, 0, 0}, {0, 0, -1}, {0, -1, 0}}, {{-1, 0, 0}, {0, 0, 1}, {0, -1, 0}},
        {{0, 1, 0}, {1, 0, 0}, {0, 0, 1}},   {{0, -1, 0}, {1, 0, 0}, {0, 0, -1}},
        {{0, 0, 1}, {1, 0, 0}, {0, -1, 0}},  {{0, 0, -1}, {-1, 0, 0}, {0, -1, 0}}};
    TArray<u8> cube;
    for (const auto & face : FACES) {
        const ImgBits image = PaintImage({SIDE, SIDE}, [&](f32 u, f32 v) {
            Coord3f direction = face[0] + face[1] * (u * 2 - 1) + face[2] * (v * 2 - 1);
            direction = direction * (1 / std::sqrt(MathLengthSq3(direction)));
            const f32 below = Smooth(0.02f, -0.1f, direction.z);  // the ground
            return Mix(PaintSky(direction), {0.10f, 0.12f, 0.12f}, below);
        });
        TArray<u8>    file;
        GrImageEncode(&file, u"dds", image, nullptr, GR_FORMAT_ARGB8888, {SIDE, SIDE},
                      ImgCalcLevelCount({SIDE, SIDE}));
        GrImageFree(image);
        const u32 skipped = cube.IsEmpty() ? 0 : HEADER_BYTES;
        cube.AddArray(file.Data() + skipped, file.Count() - skipped);
    }
    MemStore(cube.Data() + CAPS2_AT, CAPS2_CUBE_ALL_FACES);
    return Write(folder, FILE_SKY_CUBE, cube.Data(), cube.Count());
}

// --- materials

static bool WriteMaterial(const std::filesystem::path & sources, const std::filesystem::path & folder,
                          ContentFile file, const char * name) {
    const std::filesystem::path path = sources / (std::string(name) + ".material");
    std::ifstream               in(path);
    std::ostringstream          text;
    text << in.rdbuf();
    const MaterialText material = MaterialCompile(text.str());
    if (in && material.error.empty())
        return Write(folder, file, material.image.data(), material.image.size());
    std::fprintf(stderr, "%s: %s\n", path.c_str(), in ? material.error.c_str() : "cannot be read");
    return false;
}

// --- letters

static bool WriteGlyphs(const std::filesystem::path & folder) {
    constexpr const char * TYPEFACE = "/usr/share/fonts/truetype/dejavu/DejaVuSerif-Bold.ttf";
    FontCompiled           font;
    if (FontCompile({TYPEFACE, TITLE_FONT_HEIGHT, '!', 0x7F}, &font))
        return Write(folder, FILE_TITLE_GLYPHS, font.data.Data(), font.data.Count());
    std::fprintf(stderr, "%s: cannot be read\n", TYPEFACE);
    return false;
}

int main(int count, char ** arguments) {
    if (count != 3) {
        std::fputs("usage: sandbox.content SOURCES OUT\n", stderr);
        return 2;
    }
    const std::filesystem::path sources = arguments[1], folder = arguments[2];
    std::filesystem::create_directories(folder);
    for (u32 i = 0; i < PICTURE_COUNT; ++i)
        if (!WritePicture(folder, PICTURES[i])) return 1;
    for (const auto & material : MATERIALS)
        if (!WriteMaterial(sources, folder, material.file, material.text)) return 1;
    return WriteSkyCube(folder) && WriteGlyphs(folder) ? 0 : 1;
}
