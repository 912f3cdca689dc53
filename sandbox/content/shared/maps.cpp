// Pictures of maps, as lists and blurbs show them: a view of the country, layer behind layer.
#include "qv/const/constmission.h"
#include "sandbox/content/shared/icons.h"
#include <algorithm>
#include <cmath>

namespace {

struct View {
    u32 map;
    Paint high, low;  // the sky
    Paint far, near;  // the land
    f32 water;        // where it begins, from the top; 1: none
    f32 rough;        // how steep the hills are
    f32 tower;        // where one stands; 0: none
};

constexpr u32 SIDE = 256;

f32 Hill(f32 u, f32 layer, f32 rough) {
    return std::sin(u * 5 + layer * 2.1f) * 0.5f + std::sin(u * 11 + layer * 4.7f) * 0.3f +
           std::sin(u * 31 + layer) * 0.12f * rough + std::sin(u * 67 + layer * 3) * 0.05f * rough;
}

Paint Land(const View & view, f32 u, f32 v) {
    constexpr u32 LAYERS = 5;
    Paint colour = Mix(view.high, view.low, std::min(1.0f, v * 1.7f));
    const f32 sun = std::max(0.0f, 1 - std::hypot(u - 0.68f, v - 0.3f) * 2.6f);
    colour = Mix(colour, Hex(0xFFE2A8), sun * sun * 0.8f);
    for (u32 i = 0; i < LAYERS; ++i) {
        const f32 depth = static_cast<f32>(i) / (LAYERS - 1), base = 0.4f + 0.42f * depth;
        const f32 top = base - Hill(u * (1.6f - depth), static_cast<f32>(view.map + i), view.rough) * 0.075f;
        if (v > top)
            colour = Mix(Mix(view.far, view.near, depth), view.low,
                         std::max(0.0f, 0.5f - (v - top) * 3) * (1 - depth));
    }
    if (v > view.water) {
        const f32 ripple = std::sin((v - view.water) * 160) * 0.5f + 0.5f;
        colour = Mix(Mix(view.high, view.low, 0.6f), view.near, 0.35f + 0.15f * ripple);
    }
    return colour;
}

// A keep with a lit window.
bool IsTower(const View & view, f32 u, f32 v) {
    const f32 x = std::abs(u - view.tower), top = 0.34f;
    if (!view.tower || v < top || v > 0.66f) return false;
    const bool isCrown = v < top + 0.05f && x < 0.052f && static_cast<i32>((u + 1) * 60) % 2;
    return isCrown || (v >= top + 0.05f && v < top + 0.09f && x < 0.052f) || (v >= top + 0.09f && x < 0.04f);
}

constexpr View VIEWS[] = {
    {5, Hex(0x27405E), Hex(0xD9A878), Hex(0x6A7F8C), Hex(0x1E2A22), 0.78f, 0.6f, 0.3f},
    {6, Hex(0x4A7196), Hex(0xE6D9B0), Hex(0x83A083), Hex(0x2C3A1E), 1, 1.2f, 0},
    {7, Hex(0x3A1F2A), Hex(0xC8603A), Hex(0x7A4A44), Hex(0x1C1214), 1, 2.2f, 0.5f},
    {22, Hex(0x1E3648), Hex(0x9AB0B4), Hex(0x5C7480), Hex(0x141C22), 0.62f, 1.6f, 0.7f},
    {29, Hex(0x5C86A8), Hex(0xF0E2C0), Hex(0x9AA88C), Hex(0x30402A), 0.7f, 0.9f, 0.45f},
    {40, Hex(0x6A4A66), Hex(0xF2B66C), Hex(0xA87C6C), Hex(0x38241E), 0.8f, 1.1f, 0.35f},
    {49, Hex(0x6E7E8E), Hex(0xD8D2C0), Hex(0x8C8E74), Hex(0x3C3A22), 1, 1.4f, 0},
};

// Islands on old paper.
Paint World(f32 u, f32 v) {
    const Paint paper = Mix(Hex(0xD8C596), Hex(0x9A7F4E), std::hypot(u - 0.5f, v - 0.5f) * 1.3f);
    const f32 land = std::sin(u * 7 + 1) * std::cos(v * 6) + std::sin(u * 15 + v * 9) * 0.35f +
                     std::sin(u * 37 - v * 23) * 0.12f;
    const f32 shore = std::abs(land - 0.35f);
    if (shore < 0.03f) return Hex(0x4A3820);
    return land > 0.35f ? Mix(paper, Hex(0x7C7A48), 0.45f)
                        : Mix(paper, Hex(0x6E8F94), shore < 0.12f ? 0.45f : 0.25f);
}

}  // namespace

void IconsWriteMaps() {
    constexpr u32 WHOLE_WORLD = 164483;
    for (const View & view : VIEWS) {
        PictureWrite(ConstMissionGet(view.map).thumbnailFile, PicturePaint(SIDE, SIDE, [&](f32 u, f32 v) {
                         if (!IsTower(view, u, v)) return Land(view, u, v);
                         const bool isWindow = std::abs(u - view.tower) < 0.008f && v > 0.47f && v < 0.51f;
                         return isWindow ? Hex(0xFFD080) : Mix(view.near, Hex(0x0C0F14), 0.4f);
                     }));
    }
    PictureWrite(WHOLE_WORLD, PicturePaint(SIDE, SIDE, World));
}
