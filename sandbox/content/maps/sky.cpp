// The skies. A picture is laid around the dome: u runs around it, with the west and the sun in its middle, v from the
// zenith down to the horizon.
#include "sandbox/builder/picture.h"
#include "sandbox/content/maps/art.h"
#include "sandbox/content/maps/files.h"

namespace {

// Where a place of the picture lies on the dome: a wall as high as it is far away, and a roof.
Coord3f DomeAt(f32 u, f32 v) {  // z is upward here
    const f32 turn = 6.2831853f * (1 - u);
    const f32 height = v > 0.75f ? 1 - v : v > 0.25f ? 0.25f + (0.75f - v) * 1.5f : 1;
    const f32 radius = std::min(4 * v, 1.0f);
    return {radius * std::cos(turn), radius * std::sin(turn), height};
}
f32 Elevation(const Coord3f & way) {  // 0 at the horizon, 1 overhead
    return std::atan2(way.z, std::hypot(way.x, way.y)) / 1.5708f;
}

struct SkyColors {
    Color fog, low, high;
    Color glow;  // around the sun
    f32 glowReach;
};

void WriteColors(u32 file, const SkyColors & colors) {
    constexpr Coord3f SUN = {-0.7071f, 0, 0.7071f};
    const auto paint = [=](f32 u, f32 v) {
        const Coord3f at = DomeAt(u, v);
        const f32 length = std::hypot(at.x, at.y, at.z), up = Elevation(at);
        const f32 toSun = Clamp((at.x * SUN.x + at.z * SUN.z) / length);
        const f32 west = Clamp(0.5f - at.x / length / 2);  // it is brighter on that side
        Color sky = Mix(colors.low, colors.high, std::pow(SmoothStep(-0.25f, 0.85f, up), 0.8f));
        sky = Mix(sky, colors.glow, west * west * SmoothStep(0.42f, 0, up) * colors.glowReach);
        sky = Mix(sky, colors.glow, std::pow(toSun, 14.0f) * 0.35f);
        return Mix(colors.fog, sky, SmoothStep(0, 0.14f, up));
    };
    ImageWrite(file, ImagePaint(512, 256, paint), IMAGE_MIPMAPPED);
}

f32 CloudsAt(f32 x, f32 y, u32 seed) {
    constexpr u32 WIDE = 1024;
    const f32 bendX = 0.5f * Noise(x * 1.3f + 300, y * 1.3f + 300, WIDE, seed + 20);
    const f32 bendY = 0.5f * Noise(x * 1.3f + 300, y * 1.3f + 300, WIDE, seed + 21);
    f32 sum = 0, weight = 0.5f, scale = 1;
    for (u32 i = 0; i < 6; ++i, weight *= 0.52f, scale *= 2.07f)
        sum += weight * Noise((x + bendX) * scale + 512, (y + bendY) * scale + 512, WIDE, seed + i);
    return sum * 1.02f;
}

struct CloudColors {
    Color bright, dark;
    f32 from;  // the less, the more of them
    f32 opacity;
};

// Heaps on a flat layer above, so that they crowd together towards the horizon. The side of the sun is bright.
void WriteClouds(u32 file, const CloudColors & colors, u32 seed) {
    const auto paint = [=](f32 u, f32 v) {
        constexpr f32 CURVE = 0.14f, SIZE = 1.5f, TOWARDS_SUN = 0.10f;
        const Coord3f at = DomeAt(u, v);
        const f32 length = std::hypot(at.x, at.y, at.z), far = SIZE / (at.z / length + CURVE) / length;
        const f32 x = at.x * far, y = at.y * far;
        const f32 body = CloudsAt(x, y, seed), beside = CloudsAt(x - TOWARDS_SUN, y, seed);
        const f32 thick = SmoothStep(colors.from, colors.from + 0.22f, body);
        const f32 light = Clamp(0.72f + 4.5f * (body - beside) - 0.45f * thick * thick);
        Color cloud = Mix(colors.dark, colors.bright, light);
        cloud.a = colors.opacity * SmoothStep(0, 0.5f, thick) * SmoothStep(0.02f, 0.15f, Elevation(at));
        return cloud;
    };
    ImageWrite(file, ImagePaint(2048, 512, paint, false), IMAGE_COMPRESSED);
}

void WriteNight() {  // fireworks bring it to any map
    ContentUseSet(CONTENT_BASE);
    WriteColors(
        SKY_NIGHT,
        {{0.15f, 0.18f, 0.29f}, {0.10f, 0.13f, 0.23f}, {0.015f, 0.025f, 0.07f}, {0.16f, 0.17f, 0.28f}, 0.6f});
    ContentUseSet(CONTENT_DEMAND);
    const auto stars = [](f32 u, f32 v) {
        constexpr f32 COLUMNS = 1024, ROWS = 512;
        const u32 x = static_cast<u32>(u * COLUMNS), y = static_cast<u32>(v * ROWS);
        const Coord3f at = DomeAt(u, v);
        // Texels crowd together towards the zenith: fewer of them may shine there.
        const f32 width = std::hypot(at.x, at.y) / std::hypot(at.x, at.y, at.z);
        const f32 share = HashFraction(x, y, 5) < 0.004f * width ? 0.25f + 0.75f * HashFraction(x, y, 6) : 0;
        const f32 warm = HashFraction(x, y, 7);
        return Color{0.85f + 0.15f * warm, 0.9f, 1 - 0.2f * warm, share * SmoothStep(0.05f, 0.3f, Elevation(at))};
    };
    ImageWrite(SKY_STARS, ImagePaint(1024, 512, stars, false), IMAGE_MIPMAPPED);
}

void WriteSun() {
    const auto disc = [](f32 u, f32 v) {
        const f32 far = std::hypot(u - 0.5f, v - 0.5f) * 2;
        return Color{1, 0.97f - 0.12f * far, 0.88f - 0.30f * far,
                     Clamp(SmoothStep(0.12f, 0.09f, far) + 0.9f * std::pow(Clamp(1 - far), 3.2f))};
    };
    ImageWrite(SKY_SUN, ImagePaint(256, 256, disc, false), IMAGE_MIPMAPPED);
}

}  // namespace

void SkyWrite() {
    WriteColors(
        SKY_EVENING,
        {{0.72f, 0.60f, 0.52f}, {0.62f, 0.58f, 0.64f}, {0.15f, 0.24f, 0.46f}, {1.0f, 0.70f, 0.38f}, 0.9f});
    WriteColors(
        SKY_MORNING,
        {{0.60f, 0.71f, 0.82f}, {0.48f, 0.67f, 0.86f}, {0.10f, 0.28f, 0.60f}, {0.94f, 0.92f, 0.84f}, 0.45f});
    WriteColors(
        SKY_MARSH,
        {{0.56f, 0.62f, 0.58f}, {0.60f, 0.66f, 0.62f}, {0.34f, 0.44f, 0.47f}, {0.80f, 0.82f, 0.70f}, 0.4f});
    WriteClouds(SKY_CLOUDS, {{1, 0.99f, 0.96f}, {0.56f, 0.63f, 0.74f}, 0.48f, 0.95f}, 12);
    WriteClouds(SKY_CLOUDS_EVENING, {{1, 0.82f, 0.62f}, {0.46f, 0.38f, 0.48f}, 0.50f, 0.95f}, 57);
    WriteClouds(SKY_CLOUDS_MARSH, {{0.76f, 0.80f, 0.77f}, {0.46f, 0.53f, 0.54f}, 0.42f, 0.9f}, 83);
    WriteNight(), WriteSun();
    const auto mist = [](f32 u, f32 v) {
        return Color{1, 1, 1, SmoothStep(0.30f, 0.62f, FractalNoise(u, v, 4, 6, 12)) * 0.85f};
    };
    ImageWrite(SKY_MIST, ImagePaint(256, 256, mist, false), IMAGE_MIPMAPPED);
}
