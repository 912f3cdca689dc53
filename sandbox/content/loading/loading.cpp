// A landscape in the evening, shown while a map loads until the map's own image is available (maps/views.cpp).
#include "qv/const/constpregame.h"
#include "sandbox/builder/landscape.h"

void ContentWriteAll() {
    constexpr u32 LOADING_SCREEN_FILE = 134761, TEXT_BACKGROUND_FILE = 205453;
    const LandscapePainter landscape({.sky = Hex(0x1B2A4A),
                                      .horizon = Hex(0xE8A25E),
                                      .ground = Hex(0x24332E),
                                      .steepness = 0.9f,
                                      .lakeHeight = 0.16f,
                                      .seed = 7});
    ImageWrite(LOADING_SCREEN_FILE, ImagePaint(1024, 512, landscape));
    // Background of characters whose last region is unknown: the middle half of the landscape.
    ImageWrite(PREGAME_REGION_FILES[0],
               ImagePaint(128, 128, [&](f32 u, f32 v) { return landscape(0.25f + u / 2, v); }));
    // A dark gradient behind texts, so that they are legible on any image.
    ImageWrite(
        TEXT_BACKGROUND_FILE,
        ImagePaint(
            8, 32, [](f32, f32 v) { return Color{0.02f, 0.03f, 0.04f, 0.9f * v}; }, IMAGE_NOT_DITHERED));
}
