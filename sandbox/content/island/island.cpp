#include "engine/gr/math/grmatrix.h"
#include "sandbox/content/island/pictures.h"
#include "tools/compile/fntcompile.h"

static void WriteSkyCube() {
    constexpr u32     SIDE = 128;
    constexpr Coord3f FACES[6][3] = {
        // middle, right, down
        {{1, 0, 0}, {0, 0, -1}, {0, -1, 0}}, {{-1, 0, 0}, {0, 0, 1}, {0, -1, 0}},
        {{0, 1, 0}, {1, 0, 0}, {0, 0, 1}},   {{0, -1, 0}, {1, 0, 0}, {0, 0, -1}},
        {{0, 0, 1}, {1, 0, 0}, {0, -1, 0}},  {{0, 0, -1}, {-1, 0, 0}, {0, -1, 0}}};
    Picture sides[6];
    for (u32 i = 0; i < 6; ++i) {
        const auto & face = FACES[i];
        sides[i] = PicturePaint(SIDE, SIDE, [&](f32 u, f32 v) {
            Coord3f direction = face[0] + face[1] * (u * 2 - 1) + face[2] * (v * 2 - 1);
            direction = direction * (1 / std::sqrt(MathLengthSq3(direction)));
            const f32 below = Smooth(0.02f, -0.1f, direction.z);  // the ground
            return Mix(PaintSky(direction), {0.10f, 0.12f, 0.12f}, below);
        });
    }
    PictureWriteCube(FILE_SKY_CUBE, sides);
}

static void WriteTitleGlyphs() {
    constexpr const char * TYPEFACE = "/usr/share/fonts/truetype/dejavu/DejaVuSerif-Bold.ttf";
    FontCompiled           font;
    if (!FontCompile({TYPEFACE, TITLE_FONT_HEIGHT, '!', 0x7F}, &font))
        ContentFail(TYPEFACE, 0, "cannot be read");
    ContentWrite(FILE_TITLE_GLYPHS, font.data.Data(), font.data.Count());
}

void ContentMake() {
    for (u32 i = 0; i < PICTURE_COUNT; ++i) {
        const IslandPicture & picture = PICTURES[i];
        PictureWrite(picture.file, PicturePaint(picture.width, picture.height, picture.paint), picture.kind);
    }
    WriteSkyCube();
    WriteTitleGlyphs();
    ContentMaterial(FILE_TERRAIN_MATERIAL, "terrain.material");
    ContentMaterial(FILE_WATER_MATERIAL, "water.material");
    ContentMaterial(FILE_MONOLITH_MATERIAL, "monolith.material");
    ContentMaterial(FILE_CRYSTAL_MATERIAL, "crystal.material");
}
