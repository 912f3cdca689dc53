// A picture a region, for the screen between two places: one range of hills behind the other in the evening, with the
// colours, the steepness and the weather of the region. The files are half as high as they are wide, and shown 4 : 3.
#include "qv/const/constpregame.h"
#include "sandbox/builder/picture.h"
#include <algorithm>
#include <cmath>

static constexpr u32 WIDTH = 1024, HEIGHT = 512;

struct Region {
    Paint sky;      // high up,
    Paint horizon;  // and where the sun has gone
    Paint ground;
    f32 steepness;
    f32 lake;  // how high the water stands, 0: none
};

static constexpr Paint Rgb(u32 rgb) {
    return {static_cast<f32>(rgb >> 16 & 255) / 255, static_cast<f32>(rgb >> 8 & 255) / 255,
            static_cast<f32>(rgb & 255) / 255, 1};
}

static constexpr Region REGIONS[] = {
    {Rgb(0x1B2A4A), Rgb(0xE8A25E), Rgb(0x24332E), 0.9f, 0.16f},  // anywhere
    {Rgb(0x20406B), Rgb(0xF3C987), Rgb(0x2F4A2B), 0.5f, 0.20f},
    {Rgb(0x31263E), Rgb(0xD9754B), Rgb(0x4A3426), 0.8f, 0.0f},
    {Rgb(0x2A4C66), Rgb(0xD7E6EA), Rgb(0x51636E), 1.5f, 0.10f},
    {Rgb(0x18303A), Rgb(0x9CC7A0), Rgb(0x1D3B2C), 0.7f, 0.14f},
    {Rgb(0x3A2C4E), Rgb(0xF0B0A0), Rgb(0x453A4E), 1.2f, 0.0f},
    {Rgb(0x4A3A2A), Rgb(0xF4D28A), Rgb(0x6B5030), 0.4f, 0.0f},
    {Rgb(0x14213A), Rgb(0x86A8D8), Rgb(0x1E2A3C), 1.1f, 0.24f},
};

static f32 Hash(i32 x, u32 seed) {
    u32 h = static_cast<u32>(x) * 0x9E3779B1u ^ seed * 0x85EBCA77u;
    h ^= h >> 15;
    h *= 0x2C1B3C6Du;
    h ^= h >> 12;
    return static_cast<f32>(h & 0xFFFF) / 65535;
}

static f32 Ridge(f32 x, u32 seed) {  // 0 to 1
    f32 sum = 0, share = 0.5f;
    for (u32 octave = 0; octave < 7; ++octave, x *= 2, share /= 2) {
        const f32 cell = std::floor(x), t = x - cell, smooth = t * t * (3 - 2 * t);
        const i32 i = static_cast<i32>(cell);
        sum += share * std::lerp(Hash(i, seed + octave), Hash(i + 1, seed + octave), smooth);
    }
    return sum;
}

static Paint Blend(const Paint & a, const Paint & b, f32 t) {
    t = std::clamp(t, 0.0f, 1.0f);
    return {std::lerp(a.r, b.r, t), std::lerp(a.g, b.g, t), std::lerp(a.b, b.b, t), 1};
}

static Paint Land(const Region & region, u32 seed, f32 u,
                  f32 height) {  // height: from the lower edge, 0 to 1
    constexpr u32 RANGES = 6;
    const f32 sunX = 0.25f + 0.5f * Hash(1, seed), away = std::hypot((u - sunX) * 1.4f, height - 0.52f);
    Paint color = Blend(region.horizon, region.sky, (height - 0.46f) * 2.1f);
    color = Blend(Rgb(0xFFF4D8), color, 0.35f + away * 2.2f);
    if (height > 0.62f &&
        Hash(static_cast<i32>(u * 1023) * 577 + static_cast<i32>(height * 511), seed) > 0.9985f)
        color = Blend(color, Rgb(0xFFFFFF), (height - 0.6f) * 2);
    for (u32 range = 0; range < RANGES; ++range) {
        const f32 near = static_cast<f32>(range + 1) / RANGES;
        const f32 top = 0.60f - 0.46f * near +
                        region.steepness * (0.30f - 0.18f * near) *
                            (Ridge(u * (2.2f + 2 * near), seed + range * 31) - 0.45f);
        const f32 cover = std::clamp((top - height) * HEIGHT + 0.5f, 0.0f, 1.0f);
        if (cover <= 0) continue;
        const f32 haze = std::clamp((top - height) * 2.5f, 0.0f, 0.3f);
        Paint hill = Blend(Blend(region.horizon, region.ground, 0.25f + 0.75f * near), region.horizon,
                           haze * (1 - near));
        hill = Blend(hill, Rgb(0x05070A), near * near * 0.45f);
        color = Blend(color, hill, cover);
    }
    return color;
}

static Paint Place(const Region & region, u32 seed, f32 u, f32 v) {
    const f32 height = 1 - v;
    if (height >= region.lake) return Land(region, seed, u, height);
    const f32 depth = region.lake - height;
    const f32 wave =
        0.006f * std::sin(depth * 900 / (1 + depth * 12)) * (0.4f + Hash(static_cast<i32>(v * 511), seed));
    const Paint mirrored = Land(region, seed, u + wave, std::min(region.lake + depth * 1.7f, 0.98f));
    return Blend(mirrored, region.sky, 0.25f + depth * 1.5f);
}

// The same land, small and square, behind the portraits on cards.
static void WriteCards() {
    constexpr u32 SIDE = 128;
    constexpr f32 LEFT = 0.25f;  // the middle half, as high as it is wide
    u32 written[std::size(PREGAME_REGIONS)] = {};
    for (u32 i = 0; i < std::size(PREGAME_REGIONS); ++i) {
        const u32 file = written[i] = PREGAME_REGIONS[i];
        if (std::find(written, written + i, file) != written + i) continue;
        const u32 region =
            i < std::size(REGIONS) ? i : 1 + (i - std::size(REGIONS)) % (std::size(REGIONS) - 1);
        PictureWrite(file, PicturePaint(SIDE, SIDE, [&](f32 u, f32 v) {
                         return Place(REGIONS[region], 7 + region * 131, LEFT + u / 2, v);
                     }));
    }
}

void ContentMake() {
    WriteCards();
    constexpr u32 FILES[] = {134761, 134767, 134771, 134773, 134769, 134763, 134775, 134765};
    constexpr u32 LATER[] = {164522, 164516, 164520, 164518, 205497, 205495, 205491, 205493, 205499, 283969,
                             283975, 283971, 283973, 293929, 337363, 337357, 337361, 337359, 369352};
    // Below the texts, so that they can be read on any picture.
    PictureWrite(205453, PicturePaint(
                             8, 32,
                             [](f32, f32 v) {
                                 return Paint{0.02f, 0.03f, 0.04f, 0.9f * v};
                             },
                             false));
    for (u32 region = 0; region < std::size(FILES); ++region) {
        if (region == 1) ContentUseSet(CONTENT_BASE);  // the first one serves until the others are there
        PictureWrite(
            FILES[region],
            PicturePaint(WIDTH, HEIGHT,
                         [&](f32 u, f32 v) { return Place(REGIONS[region], 7 + region * 131, u, v); }),
            PICTURE_FLAT);
    }
    for (u32 i = 0; i < std::size(LATER); ++i) ContentLink(LATER[i], FILES[1 + i % (std::size(FILES) - 1)]);
}
