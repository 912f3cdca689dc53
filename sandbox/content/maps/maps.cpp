// Writes all maps, the world map, and the files that only maps use.
#include "qv/const/constmission.h"
#include "sandbox/builder/image.h"
#include "sandbox/content/maps/art.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/town.h"
#include "sandbox/content/maps/views.h"
#include "sandbox/content/maps/worlds.h"
#include <algorithm>
#include <bit>
#include <set>

constexpr u32 WILDS_MAP = 6, BREAKWATER_MAP = 22, GUILD_HALL_MAP = 29, FELLS_MAP = 49, DOWNS_MAP = 52;

static const std::vector<Color> COLORS = {
    {0.80f, 0.72f, 0.53f}, {0.58f, 0.55f, 0.50f}, {0.55f, 0.46f, 0.32f}, {0.50f, 0.47f, 0.44f},
    {0.50f, 0.51f, 0.29f}, {0.34f, 0.43f, 0.21f}, {0.30f, 0.28f, 0.27f}, {0.90f, 0.91f, 0.90f},
    {0.50f, 0.49f, 0.36f}, {0.42f, 0.37f, 0.27f}, {0.42f, 0.47f, 0.25f}, {0.68f, 0.66f, 0.60f}};

// The same colours for the world map: tints for the paper, with roads that stand out.
static const std::vector<Color> PAPER_TINTS = {
    {0.90f, 0.86f, 0.74f}, {0.70f, 0.66f, 0.62f}, {0.64f, 0.50f, 0.38f}, {0.76f, 0.72f, 0.65f},
    {0.86f, 0.84f, 0.70f}, {0.80f, 0.83f, 0.67f}, {0.50f, 0.48f, 0.46f}, {1, 1, 1},
    {0.81f, 0.78f, 0.69f}, {0.87f, 0.82f, 0.72f}, {0.83f, 0.84f, 0.69f}, {0.92f, 0.91f, 0.86f}};

// Writes the image that the compass and observers see: the map alone, padded to a power of two.
static void WriteMapImage(u32 fileId, const Image & overview) {
    const u32 side = std::bit_ceil(std::max(overview.width, overview.height));
    Image padded = {side, side, std::vector<u32>(usize{side} * side, 0xFF000000)};
    for (u32 y = 0; y < overview.height; ++y)
        std::copy_n(&overview.argb[usize{y} * overview.width], overview.width, &padded.argb[usize{y} * side]);
    ImageWrite(fileId, padded, IMAGE_COMPRESSED);
}

void ContentWriteAll() {
    ContentSetDownloadTime(DOWNLOAD_ON_DEMAND);
    MapOverviews overviews;
    Views views;
    const auto makeImageRenderer = [&](u32 fileId, const ConstRect & rect) {
        const u32 width = static_cast<u32>(rect.x1 - rect.x0), height = static_cast<u32>(rect.y1 - rect.y0);
        MapOverview & overview = overviews[fileId];
        overview.colorImage = overview.tintImage = {width, height, std::vector<u32>(usize{width} * height)};
        return [&, fileId, width, height](const MapFile & map) {
            for (u32 i = 0; i < width * height; ++i)
                overview.heights.push_back(map.GroundHeight(
                    {(static_cast<f32>(i % width) + 0.5f - static_cast<f32>(width) / 2) * MAP_TILE_SIZE,
                     (static_cast<f32>(height) / 2 - 0.5f - static_cast<f32>(i / width)) * MAP_TILE_SIZE}));
            map.PaintWorldMap(&overview.colorImage, {0, 0}, COLORS),
                map.PaintWorldMap(&overview.tintImage, {0, 0}, PAPER_TINTS);
            RenderLocationViews(fileId, map, &views);
        };
    };
    WriteTerrainTextures();
    for (const TownPlan & plan :
         {HollowPlan(), AmberPlan(), TarnPlan(), HeronPlan(), TideturnPlan(), ReedgatePlan(), CurlewPlan()}) {
        const auto entry = std::ranges::find(MAP_TO_FILE, plan.file, &MapToFile::file);
        WriteTownMap(plan, makeImageRenderer(plan.file, ConstMissionGet(entry->map).outpostRect));
    }
    WriteWildsMap(makeImageRenderer(MAP_WILDS, ConstMissionGet(WILDS_MAP).gameRect));
    WriteFellsMap(makeImageRenderer(MAP_FELLS, ConstMissionGet(FELLS_MAP).gameRect));
    WriteDownsMap(makeImageRenderer(MAP_DOWNS, ConstMissionGet(DOWNS_MAP).gameRect));
    WriteMoleMap(makeImageRenderer(MAP_MOLE, ConstMissionGet(BREAKWATER_MAP).outpostRect));
    WriteIsleMap(makeImageRenderer(MAP_ISLE, ConstMissionGet(GUILD_HALL_MAP).outpostRect));
    ContentSetDownloadTime(DOWNLOAD_IN_BACKGROUND);
    std::set<u32> writtenFiles;
    for (const MapToFile & entry : MAP_TO_FILE)
        if (const u32 fileId = ConstMissionGet(entry.map).imageFile; writtenFiles.insert(fileId).second)
            WriteMapImage(fileId, overviews[entry.file].colorImage);
    WriteWorldMaps(overviews);
    WriteLocationViews(views);
}
