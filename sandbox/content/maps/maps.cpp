// Writes the sandbox's maps, the world map that shows them, and the files that only maps use.
#include "qv/const/constmission.h"
#include "sandbox/builder/picture.h"
#include "sandbox/content/maps/art.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/town.h"
#include "sandbox/content/maps/views.h"
#include "sandbox/content/maps/worlds.h"
#include <algorithm>
#include <bit>
#include <set>

constexpr u32 WILDS = 6, BREAKWATER = 22, GUILD_HALL = 29, FELLS = 49;

static const std::vector<Color> COLORS = {
    {0.80f, 0.72f, 0.53f}, {0.58f, 0.55f, 0.50f}, {0.55f, 0.46f, 0.32f}, {0.50f, 0.47f, 0.44f},
    {0.50f, 0.51f, 0.29f}, {0.34f, 0.43f, 0.21f}, {0.30f, 0.28f, 0.27f}, {0.90f, 0.91f, 0.90f},
    {0.50f, 0.49f, 0.36f}, {0.42f, 0.37f, 0.27f}, {0.42f, 0.47f, 0.25f}, {0.68f, 0.66f, 0.60f}};

// The same on the world's map: washes of colour on paper, and roads that stand out.
static const std::vector<Color> WASHES = {
    {0.90f, 0.86f, 0.74f}, {0.70f, 0.66f, 0.62f}, {0.64f, 0.50f, 0.38f}, {0.76f, 0.72f, 0.65f},
    {0.86f, 0.84f, 0.70f}, {0.80f, 0.83f, 0.67f}, {0.50f, 0.48f, 0.46f}, {1, 1, 1},
    {0.81f, 0.78f, 0.69f}, {0.87f, 0.82f, 0.72f}, {0.83f, 0.84f, 0.69f}, {0.92f, 0.91f, 0.86f}};

// For the compass, and for those who watch: the map alone, on a ground whose sides are powers of two.
static void WriteOwn(u32 file, const Image & ground) {
    const u32 side = std::bit_ceil(std::max(ground.width, ground.height));
    Image all = {side, side, std::vector<u32>(usize{side} * side, 0xFF000000)};
    for (u32 y = 0; y < ground.height; ++y)
        std::copy_n(&ground.argb[usize{y} * ground.width], ground.width, &all.argb[usize{y} * side]);
    ImageWrite(file, all, IMAGE_COMPRESSED);
}

void ContentMake() {
    ContentUseSet(CONTENT_DEMAND);
    WorldsGrounds grounds;
    Views views;
    const auto paint = [&](u32 file, const ConstRect & rect) {
        const u32 width = static_cast<u32>(rect.x1 - rect.x0), height = static_cast<u32>(rect.y1 - rect.y0);
        WorldsGround & ground = grounds[file];
        ground.above = ground.washes = {width, height, std::vector<u32>(usize{width} * height)};
        return [&, file, width, height](const MapFile & map) {
            for (u32 i = 0; i < width * height; ++i)
                ground.heights.push_back(map.GroundHeight(
                    {(static_cast<f32>(i % width) + 0.5f - static_cast<f32>(width) / 2) * MAP_TILE_SIZE,
                     (static_cast<f32>(height) / 2 - 0.5f - static_cast<f32>(i / width)) * MAP_TILE_SIZE}));
            map.PaintWorldMap(&ground.above, {0, 0}, COLORS),
                map.PaintWorldMap(&ground.washes, {0, 0}, WASHES);
            ViewsTake(file, map, &views);
        };
    };
    SpriteWrite();
    for (const TownPlan & plan :
         {HollowPlan(), AmberPlan(), TarnPlan(), HeronPlan(), TideturnPlan(), ReedgatePlan()}) {
        const auto first = std::ranges::find(MAP_TO_FILE, plan.file, &MapToFile::file);
        TownWrite(plan, paint(plan.file, ConstMissionGet(first->map).outpostRect));
    }
    WildsWrite(paint(MAP_WILDS, ConstMissionGet(WILDS).gameRect));
    FellsWrite(paint(MAP_FELLS, ConstMissionGet(FELLS).gameRect));
    MoleWrite(paint(MAP_MOLE, ConstMissionGet(BREAKWATER).outpostRect));
    IsleWrite(paint(MAP_ISLE, ConstMissionGet(GUILD_HALL).outpostRect));
    ContentUseSet(CONTENT_BASE);
    std::set<u32> written;
    for (const MapToFile & row : MAP_TO_FILE)
        if (const u32 file = ConstMissionGet(row.map).imageFile; written.insert(file).second)
            WriteOwn(file, grounds[row.file].above);
    WorldsWrite(grounds);
    ViewsWrite(views);
}
