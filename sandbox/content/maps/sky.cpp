// Skies. A texture covers the dome: u runs around it, with the west and the sun at its centre, and v from the zenith
// down to the horizon.
#include "sandbox/builder/image.h"
#include "sandbox/content/maps/art.h"
#include "sandbox/content/maps/files.h"

namespace {

// Returns the dome's point for a texture coordinate: a cylinder as high as its radius, with a cone on top.
Coord3f DomePoint(f32 u, f32 v) {  // z is up
    const f32 angle = 6.2831853f * (1 - u);
    const f32 height = v > 0.75f ? 1 - v : v > 0.25f ? 0.25f + (0.75f - v) * 1.5f : 1;
    const f32 radius = std::min(4 * v, 1.0f);
    return {radius * std::cos(angle), radius * std::sin(angle), height};
}
f32 Elevation(const Coord3f & direction) {  // 0 at the horizon, 1 overhead
    return std::atan2(direction.z, std::hypot(direction.x, direction.y)) / 1.5708f;
}

struct SkyColors {
    Color fog, low, high;
    Color glow;  // around the sun
    f32 glowReach;
};

void WriteSkyColors(u32 fileId, const SkyColors & colors) {
    constexpr Coord3f SUN = {-0.7071f, 0, 0.7071f};
    const auto paint = [=](f32 u, f32 v) {
        const Coord3f point = DomePoint(u, v);
        const f32 length = std::hypot(point.x, point.y, point.z), elevation = Elevation(point);
        const f32 sunCosine = Clamp((point.x * SUN.x + point.z * SUN.z) / length);
        const f32 westWeight = Clamp(0.5f - point.x / length / 2);  // the western sky is brighter
        Color sky = Mix(colors.low, colors.high, std::pow(SmoothStep(-0.25f, 0.85f, elevation), 0.8f));
        sky = Mix(sky, colors.glow,
                  westWeight * westWeight * SmoothStep(0.42f, 0, elevation) * colors.glowReach);
        sky = Mix(sky, colors.glow, std::pow(sunCosine, 14.0f) * 0.35f);
        return Mix(colors.fog, sky, SmoothStep(0, 0.14f, elevation));
    };
    ImageWrite(fileId, ImagePaint(512, 256, paint), IMAGE_MIPMAPPED);
}

f32 CloudsAt(f32 x, f32 y, u32 seed) {
    constexpr u32 NOISE_CELLS = 1024;
    const f32 warpX = 0.5f * Noise(x * 1.3f + 300, y * 1.3f + 300, NOISE_CELLS, seed + 20);
    const f32 warpY = 0.5f * Noise(x * 1.3f + 300, y * 1.3f + 300, NOISE_CELLS, seed + 21);
    f32 sum = 0, weight = 0.5f, scale = 1;
    for (u32 i = 0; i < 6; ++i, weight *= 0.52f, scale *= 2.07f)
        sum += weight * Noise((x + warpX) * scale + 512, (y + warpY) * scale + 512, NOISE_CELLS, seed + i);
    return sum * 1.02f;
}

struct CloudColors {
    Color bright, dark;
    f32 threshold;  // threshold of the noise; lower values give more clouds
    f32 opacity;
    f32 frequency = 1.5f;  // higher values give smaller clouds
};

// A flat layer of clouds, which appear denser towards the horizon. They are lit from the sun's side.
void WriteClouds(u32 fileId, const CloudColors & colors, u32 seed) {
    const auto paint = [=](f32 u, f32 v) {
        constexpr f32 CURVE = 0.14f, SUN_SAMPLE_OFFSET = 0.10f;
        const Coord3f point = DomePoint(u, v);
        const f32 length = std::hypot(point.x, point.y, point.z),
                  scale = colors.frequency / (point.z / length + CURVE) / length;
        const f32 x = point.x * scale, y = point.y * scale;
        const f32 density = CloudsAt(x, y, seed),
                  densityTowardsSun = CloudsAt(x - SUN_SAMPLE_OFFSET, y, seed);
        const f32 thickness = SmoothStep(colors.threshold, colors.threshold + 0.22f, density);
        const f32 brightness =
            Clamp(0.72f + 4.5f * (density - densityTowardsSun) - 0.45f * thickness * thickness);
        Color cloud = Mix(colors.dark, colors.bright, brightness);
        cloud.a =
            colors.opacity * SmoothStep(0, 0.5f, thickness) * SmoothStep(0.02f, 0.15f, Elevation(point));
        return cloud;
    };
    ImageWrite(fileId, ImagePaint(2048, 512, paint, IMAGE_NOT_DITHERED), IMAGE_COMPRESSED);
}

void WriteNightSky() {  // also used for fireworks on any map
    ContentSetDownloadTime(DOWNLOAD_IN_BACKGROUND);
    WriteSkyColors(SKY_NIGHT, {.fog = {0.15f, 0.18f, 0.29f},
                               .low = {0.10f, 0.13f, 0.23f},
                               .high = {0.015f, 0.025f, 0.07f},
                               .glow = {0.16f, 0.17f, 0.28f},
                               .glowReach = 0.6f});
    ContentSetDownloadTime(DOWNLOAD_ON_DEMAND);
    const auto stars = [](f32 u, f32 v) {
        constexpr f32 COLUMNS = 1024, ROWS = 512;
        const u32 x = static_cast<u32>(u * COLUMNS), y = static_cast<u32>(v * ROWS);
        const Coord3f point = DomePoint(u, v);
        // Texels are narrower near the zenith, so fewer of them are stars.
        const f32 width = std::hypot(point.x, point.y) / std::hypot(point.x, point.y, point.z);
        const f32 brightness =
            HashFraction(x, y, 5) < 0.004f * width ? 0.25f + 0.75f * HashFraction(x, y, 6) : 0;
        const f32 warmth = HashFraction(x, y, 7);
        return Color{0.85f + 0.15f * warmth, 0.9f, 1 - 0.2f * warmth,
                     brightness * SmoothStep(0.05f, 0.3f, Elevation(point))};
    };
    ImageWrite(SKY_STARS, ImagePaint(1024, 512, stars, IMAGE_NOT_DITHERED), IMAGE_MIPMAPPED);
}

void WriteSun() {
    const auto disc = [](f32 u, f32 v) {
        const f32 distance = std::hypot(u - 0.5f, v - 0.5f) * 2;
        return Color{1, 0.97f - 0.12f * distance, 0.88f - 0.30f * distance,
                     Clamp(SmoothStep(0.12f, 0.09f, distance) + 0.9f * std::pow(Clamp(1 - distance), 3.2f))};
    };
    ImageWrite(SKY_SUN, ImagePaint(256, 256, disc, IMAGE_NOT_DITHERED), IMAGE_MIPMAPPED);
}

}  // namespace

void WriteSkyTextures() {
    WriteSkyColors(SKY_EVENING, {.fog = {0.72f, 0.60f, 0.52f},
                                 .low = {0.62f, 0.58f, 0.64f},
                                 .high = {0.15f, 0.24f, 0.46f},
                                 .glow = {1.0f, 0.70f, 0.38f},
                                 .glowReach = 0.9f});
    WriteSkyColors(SKY_MORNING, {.fog = {0.60f, 0.71f, 0.82f},
                                 .low = {0.48f, 0.67f, 0.86f},
                                 .high = {0.10f, 0.28f, 0.60f},
                                 .glow = {0.94f, 0.92f, 0.84f},
                                 .glowReach = 0.45f});
    WriteSkyColors(SKY_MARSH, {.fog = {0.56f, 0.62f, 0.58f},
                               .low = {0.60f, 0.66f, 0.62f},
                               .high = {0.34f, 0.44f, 0.47f},
                               .glow = {0.80f, 0.82f, 0.70f},
                               .glowReach = 0.4f});
    WriteClouds(
        SKY_CLOUDS,
        {.bright = {1, 0.99f, 0.96f}, .dark = {0.56f, 0.63f, 0.74f}, .threshold = 0.48f, .opacity = 0.95f},
        12);
    WriteClouds(
        SKY_CLOUDS_EVENING,
        {.bright = {1, 0.82f, 0.62f}, .dark = {0.46f, 0.38f, 0.48f}, .threshold = 0.50f, .opacity = 0.95f},
        57);
    WriteClouds(
        SKY_CLOUDS_MARSH,
        {.bright = {0.76f, 0.80f, 0.77f}, .dark = {0.46f, 0.53f, 0.54f}, .threshold = 0.42f, .opacity = 0.9f},
        83);
    WriteClouds(SKY_CLOUDS_FAIR,
                {.bright = {1, 1, 0.98f},
                 .dark = {0.66f, 0.72f, 0.80f},
                 .threshold = 0.51f,
                 .opacity = 0.95f,
                 .frequency = 3.2f},
                31);
    WriteNightSky(), WriteSun();
    const auto mist = [](f32 u, f32 v) {
        return Color{1, 1, 1, SmoothStep(0.30f, 0.62f, FractalNoise(u, v, 4, 6, 12)) * 0.85f};
    };
    ImageWrite(SKY_MIST, ImagePaint(256, 256, mist, IMAGE_NOT_DITHERED), IMAGE_MIPMAPPED);
}
