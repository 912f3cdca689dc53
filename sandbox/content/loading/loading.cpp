// A landscape in the evening, shown while a map loads until the map's own image is available (maps/views.cpp).
#include "qv/const/constpregame.h"
#include "sandbox/builder/landscape.h"

void ContentMake() {
    constexpr u32 DEFAULT_IMAGE = 134761;
    const LandscapePainter landscape({Hex(0x1B2A4A), Hex(0xE8A25E), Hex(0x24332E), 0.9f, 0.16f, 7});
    ImageWrite(DEFAULT_IMAGE, ImagePaint(1024, 512, landscape));
    ImageWrite(PREGAME_REGION_FILES[0],
               ImagePaint(128, 128, [&](f32 u, f32 v) { return landscape(0.25f + u / 2, v); }));
    // A dark gradient behind texts, so that they are legible on any image.
    ImageWrite(205453,
               ImagePaint(8, 32, [](f32, f32 v) { return Color{0.02f, 0.03f, 0.04f, 0.9f * v}; }, false));
}
