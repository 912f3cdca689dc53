#include "sandbox/builder/view.h"
#include "sandbox/builder/landscape.h"
#include "sandbox/builder/model/sights.h"

std::vector<u32> ViewMaps() { return SightsList(); }

static Picture Paint1(u32 map, u32 width, u32 height, f32 wide) {
    const Sight sight = SightPaint(map, width, height, wide);
    const LandscapePainter land({sight.sky, sight.horizon, sight.ground, sight.hills, 0, map * 7});
    const f32 columns = static_cast<f32>(width), rows = static_cast<f32>(height),
              across = columns * wide / rows / 2;
    return PicturePaint(
        width, height,
        [&](f32 u, f32 v) {
            const f32 x = u * columns, y = v * rows;
            const u32 argb = sight.picture.argb[static_cast<usize>(y) * width + static_cast<usize>(x)];
            const Paint behind = land(0.5f + (u - 0.5f) * across, v);
            Paint color = Mix(behind, Hex(argb & 0xFFFFFF), static_cast<f32>(argb >> 24) / 255);
            for (const Coord2f & light : sight.lights)  // what they do to the air
                color = color +
                        sight.lamp *
                            (0.75f * std::exp(-std::hypot((x - light.x) * wide, y - light.y) / rows * 23));
            // From between the trees of the last hill
            if (const f32 cover =
                    width > height ? Smooth(-0.002f, 0.002f, land.NearTop(u) * 0.9f - (1 - v)) : 0;
                cover > 0)
                color = Mix(color,
                            Mix(Mix(sight.ground, sight.sky, 0.3f), Hex(0x05070A),
                                0.52f + 0.4f * Smooth(0.84f, 0.98f, v)) *
                                (0.85f + 0.3f * Noise(u * 130, v * 190, 1024, 3)),
                            cover);
            const f32 corner = std::hypot(u - 0.5f, (v - 0.5f) * 0.8f);
            const auto deep = [&](f32 c) {
                return Mix(c, c * c * (3 - 2 * c), 0.55f) * (1 - 0.55f * Smooth(0.32f, 0.75f, corner));
            };
            return Paint{deep(Clamp(color.r)), deep(Clamp(color.g)), deep(Clamp(color.b))};
        },
        false);
}

std::vector<Picture> ViewsPaint(const std::vector<u32> & maps, u32 width, u32 height, f32 wide) {
    std::vector<Picture> views(maps.size());
    std::vector<std::function<void()>> jobs;
    for (usize i = 0; i < maps.size(); ++i)
        jobs.push_back([&, i] { views[i] = Paint1(maps[i], width, height, wide); });
    SightsRun(jobs);
    return views;
}
