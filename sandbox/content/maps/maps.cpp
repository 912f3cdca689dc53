// Writes the sandbox's maps, the world's map on which both lie, and what only they need.
#include "qv/const/constmission.h"
#include "sandbox/builder/picture.h"
#include "sandbox/content/maps/art.h"

constexpr u32 TOWN = 5, WILDS = 6, SIDE = 512;

static const std::vector<Paint> COLORS = {{0.80f, 0.72f, 0.53f}, {0.58f, 0.55f, 0.50f},
                                          {0.55f, 0.46f, 0.32f}, {0.50f, 0.47f, 0.44f},
                                          {0.50f, 0.51f, 0.29f}, {0.34f, 0.43f, 0.21f}};

void ContentMake() {
    ContentUseSet(CONTENT_DEMAND);
    Picture    world = PicturePaint(SIDE, SIDE, [](f32 u, f32 v) {
        return Mix({0.60f, 0.53f, 0.40f}, {0.72f, 0.65f, 0.50f}, Clouds(u, v, 12, 5, 90));  // parchment
    });
    const auto paint = [&world](const ConstRect & rect) {
        return [&world, rect](const MapFile & map) {
            map.PaintOn(&world, {static_cast<u32>(rect.x0), static_cast<u32>(rect.y0)}, COLORS);
        };
    };
    ArtWrite();
    TownWrite(paint(ConstMissionGet(TOWN).outpostRect));
    WildsWrite(paint(ConstMissionGet(WILDS).gameRect));
    ContentUseSet(CONTENT_BASE);
    PictureWrite(ConstWorldMapGetChunkFile(0, {0, 0}), world, PICTURE_SURFACE);
}
