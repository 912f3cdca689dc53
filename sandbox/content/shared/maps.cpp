// A small image of the whole world, for lists that otherwise show images of single maps (maps/views.cpp).
#include "sandbox/builder/image.h"
#include "sandbox/builder/palette.h"
#include "sandbox/content/shared/icons.h"

namespace {

constexpr u32 IMAGE_SIDE = 256;

// Islands on old paper.
Color WorldMapColor(f32 u, f32 v) {
    const Color paper = Mix(Hex(0xD8C596), Hex(0x9A7F4E), std::hypot(u - 0.5f, v - 0.5f) * 1.3f);
    const f32 height = std::sin(u * 7 + 1) * std::cos(v * 6) + std::sin(u * 15 + v * 9) * 0.35f +
                       std::sin(u * 37 - v * 23) * 0.12f;
    constexpr f32 SHORE_HEIGHT = 0.35f;
    const f32 distanceToShore = std::abs(height - SHORE_HEIGHT);
    if (distanceToShore < 0.03f) return Hex(0x4A3820);
    return height > SHORE_HEIGHT ? Mix(paper, Hex(0x7C7A48), 0.45f)
                                 : Mix(paper, Hex(0x6E8F94), distanceToShore < 0.12f ? 0.45f : 0.25f);
}

}  // namespace

void WriteWorldMapImage() {
    constexpr u32 WORLD_MAP_FILE = 164483;
    ContentSetDownloadTime(DOWNLOAD_IN_BACKGROUND);  // not needed at the start
    ImageWrite(WORLD_MAP_FILE, ImagePaint(IMAGE_SIDE, IMAGE_SIDE, WorldMapColor));
}
