// A picture a region, for the screen between two places: its hills in the evening. The files are half as high as they are
// wide, and shown 4 : 3.
#include "qv/const/constpregame.h"
#include "sandbox/builder/landscape.h"
#include <algorithm>

static constexpr u32 WIDTH = 1024, HEIGHT = 512;

// The same land, small and square, behind the portraits on cards.
static void WriteCards() {
    constexpr u32 SIDE = 128;
    constexpr f32 LEFT = 0.25f;  // the middle half, as high as it is wide
    u32 written[std::size(PREGAME_REGIONS)] = {};
    for (u32 i = 0; i < std::size(PREGAME_REGIONS); ++i) {
        const u32 file = written[i] = PREGAME_REGIONS[i];
        if (std::find(written, written + i, file) != written + i) continue;
        const LandscapePainter land(
            LANDSCAPES[i < std::size(LANDSCAPES)
                           ? i
                           : 1 + (i - std::size(LANDSCAPES)) % (std::size(LANDSCAPES) - 1)]);
        PictureWrite(file, PicturePaint(SIDE, SIDE, [&](f32 u, f32 v) { return land(LEFT + u / 2, v); }));
    }
}

void ContentMake() {
    WriteCards();
    constexpr u32 FILES[] = {134761, 134767, 134771, 134773, 134769, 134763, 134775, 134765};
    constexpr u32 LATER[] = {164522, 164516, 164520, 164518, 205497, 205495, 205491, 205493, 205499, 283969,
                             283975, 283971, 283973, 293929, 337363, 337357, 337361, 337359, 369352};
    // Below the texts, so that they can be read on any picture.
    PictureWrite(205453,
                 PicturePaint(8, 32, [](f32, f32 v) { return Paint{0.02f, 0.03f, 0.04f, 0.9f * v}; }, false));
    for (u32 region = 0; region < std::size(FILES); ++region) {
        if (region == 1) ContentUseSet(CONTENT_BASE);  // the first one serves until the others are there
        PictureWrite(FILES[region], PicturePaint(WIDTH, HEIGHT, LandscapePainter(LANDSCAPES[region])),
                     PICTURE_FLAT);
    }
    for (u32 i = 0; i < std::size(LATER); ++i) ContentLink(LATER[i], FILES[1 + i % (std::size(FILES) - 1)]);
}
