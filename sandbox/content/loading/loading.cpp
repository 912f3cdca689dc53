// What is seen between two places until their pictures are there (maps/views.cpp): the country in the evening.
#include "qv/const/constpregame.h"
#include "sandbox/builder/landscape.h"

void ContentMake() {
    constexpr u32 ANYWHERE = 134761;
    const LandscapePainter land({Hex(0x1B2A4A), Hex(0xE8A25E), Hex(0x24332E), 0.9f, 0.16f, 7});
    ImageWrite(ANYWHERE, ImagePaint(1024, 512, land));
    ImageWrite(PREGAME_REGION_FILES[0],
               ImagePaint(128, 128, [&](f32 u, f32 v) { return land(0.25f + u / 2, v); }));
    // Below the texts, so that they can be read on any picture.
    ImageWrite(205453,
               ImagePaint(8, 32, [](f32, f32 v) { return Color{0.02f, 0.03f, 0.04f, 0.9f * v}; }, false));
}
