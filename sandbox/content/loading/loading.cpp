// A picture a region, for the screen between two places: what one sees first of one of them. The files are half as high as
// they are wide, and shown 4 : 3.
#include "qv/const/constpregame.h"
#include "sandbox/builder/landscape.h"
#include "sandbox/builder/view.h"
#include <algorithm>

static constexpr u32 WIDTH = 1024, HEIGHT = 512;

// Of regions from 1, by the map that is seen; the last ones have the first again.
static const std::vector<u32> VIEWS = {5, 40, 44, 6, 42, 25, 29, 22, 31, 49, 21, 46, 50, 7};

// The same, small and square, behind the portraits on cards.
static void WriteCards(const Picture & anywhere) {
    constexpr u32 SIDE = 128;
    const std::vector<Picture> views = ViewsPaint(VIEWS, SIDE, SIDE);
    u32 written[std::size(PREGAME_REGIONS)] = {};
    for (u32 i = 0; i < std::size(PREGAME_REGIONS); ++i) {
        const u32 file = written[i] = PREGAME_REGIONS[i];
        if (std::find(written, written + i, file) == written + i)
            PictureWrite(file, i ? views[(i - 1) % views.size()] : anywhere, PICTURE_SURFACE);
    }
}

void ContentMake() {
    const LandscapePainter anywhere({Hex(0x1B2A4A), Hex(0xE8A25E), Hex(0x24332E), 0.9f, 0.16f, 7});
    WriteCards(PicturePaint(128, 128, [&](f32 u, f32 v) { return anywhere(0.25f + u / 2, v); }));
    constexpr u32 FILES[] = {134761, 134767, 134771, 134773, 134769, 134763, 134775, 134765, 164522,
                             164516, 164520, 164518, 205497, 205495, 205491, 205493, 205499, 283969,
                             283975, 283971, 283973, 293929, 337363, 337357, 337361, 337359, 369352};
    // Below the texts, so that they can be read on any picture.
    PictureWrite(205453,
                 PicturePaint(8, 32, [](f32, f32 v) { return Paint{0.02f, 0.03f, 0.04f, 0.9f * v}; }, false));
    PictureWrite(FILES[0], PicturePaint(WIDTH, HEIGHT, anywhere));
    ContentUseSet(CONTENT_BASE);  // the first one serves until the others are there
    const std::vector<Picture> views = ViewsPaint(VIEWS, WIDTH, HEIGHT, 4.0f / 3 * HEIGHT / WIDTH);
    for (u32 i = 0; i + 1 < std::size(FILES); ++i)
        if (i < views.size())
            PictureWrite(FILES[1 + i], views[i], PICTURE_SURFACE);
        else
            ContentLink(FILES[1 + i], FILES[1 + i % views.size()]);
}
