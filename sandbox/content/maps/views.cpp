#include "sandbox/content/maps/views.h"
#include "qv/const/constmission.h"
#include "qv/const/constpregame.h"
#include "sandbox/builder/map/maprenderer.h"
#include "sandbox/builder/palette.h"
#include "sandbox/content/maps/files.h"
#include <algorithm>

// Map shown while travelling to each region, beginning with region 1. Further regions repeat them.
static constexpr u32 LOADING_SCREEN_MAPS[] = {5, 40, 44, 6, 60, 25, 29, 22, 31, 49, 21, 51, 52};

// Camera positions for images of locations, relative to the ground or the water. Other locations use their map's
// camera. Some locations without travel show another map that suits them better.
static constexpr struct ViewParams {
    u32 map;
    Coord3f eye, target;
    u32 mapFile = 0;  // MapFileId; 0: the location's own
    u32 weather = MAP_WEATHER_DEFAULT;
} VIEWS[] = {
    {5, {-1050, -2250, 420}, {60, -300, 50}},
    {6, {-2420, -2960, 200}, {-1400, -2440, 0}},
    {7, {5500, -4300, 160}, {6300, -5600, 0}},
    {20, {640, -2050, 90}, {225, -1548, 70}, MAP_TOWN},
    {21, {-560, -1500, 190}, {20, -430, 40}},
    {22, {-1250, -1500, 330}, {60, 60, 30}},
    {23, {5200, -5000, 140}, {6900, -5700, 0}, MAP_WILDS},
    {24, {560, -1760, 150}, {0, -1250, 20}},
    {27, {900, -1300, 160}, {430, -420, 140}, MAP_MOLE, MAP_WEATHER_DUSK},
    {28, {5150, 2500, 90}, {5420, 3090, 60}, MAP_WILDS},
    {29, {-1300, -2500, 520}, {0, 100, 40}},
    {30, {-5300, 2000, 160}, {-6300, 2800, 0}},
    {31, {0, -460, 120}, {0, 200, 70}, 0, MAP_WEATHER_DUSK},
    {40, {-1300, -2900, 640}, {0, -300, 60}},
    {41, {-900, -3000, 140}, {500, -1700, 80}, MAP_AMBER},
    {42, {-330, 1960, 110}, {20, 1300, 70}, 0, MAP_WEATHER_DUSK},
    {43, {520, -2560, 130}, {0, -2000, 0}, MAP_WILDS},
    {44, {-700, -1900, 420}, {0, -100, 60}},
    {45, {-2300, -2900, 130}, {-1500, -2500, 0}, MAP_WILDS},
    {46, {900, -3300, 190}, {420, -2820, 100}, MAP_WILDS},
    {47, {900, 1900, 260}, {-100, 1100, 0}, MAP_MOLE},
    {48, {2600, 5600, 200}, {5400, 10500, 0}, MAP_WILDS},
    {50, {-7000, 3600, 200}, {-6200, 2700, 0}, MAP_WILDS, MAP_WEATHER_DUSK},
    {51, {-1400, -2450, 640}, {130, -250, 30}},
    {52, {-1500, -8300, 330}, {-400, -6300, 100}},
    {60, {-430, -1180, 170}, {0, -330, 30}},
    {61, {-260, -420, 140}, {60, 640, 100}},
    {62, {420, -420, 160}, {-200, 160, 30}},
    {63, {-620, -1800, 130}, {-330, -1400, 30}},
    {823, {60, -330, 100}, {-230, -60, 40}},
};

// Returns a square from the image's centre. blockWidth, blockHeight: texels that are averaged into one
static Image ShrinkToSquare(const Image & source, u32 blockWidth, u32 blockHeight) {
    const u32 side = source.height / blockHeight, margin = (source.width - side * blockWidth) / 2;
    return ImagePaint(
        side, side,
        [&](f32 u, f32 v) {
            const u32 left = margin + static_cast<u32>(u * static_cast<f32>(side)) * blockWidth,
                      top = static_cast<u32>(v * static_cast<f32>(side)) * blockHeight;
            Color sum = {0, 0, 0};
            for (u32 i = 0; i < blockWidth * blockHeight; ++i)
                sum = sum +
                      Hex(source.argb[usize{top + i / blockWidth} * source.width + left + i % blockWidth]) *
                          (1 / static_cast<f32>(blockWidth * blockHeight));
            return sum;
        },
        IMAGE_NOT_DITHERED);
}

void RenderLocationViews(u32 mapFile, const MapFile & map, Views * views) {
    constexpr u32 WIDTH = 1024, HEIGHT = 512, SIDE = 256;  // displayed with the aspect ratio 4:3
    MapRenderer renderer(map);
    const auto render = [&](u32 mapId, RenderCamera camera, const MapWeather & weather) {
        View & view = (*views)[mapId];
        if (std::ranges::find(LOADING_SCREEN_MAPS, mapId) == std::end(LOADING_SCREEN_MAPS)) {
            view.square = renderer.Render(camera, SIDE, SIDE, weather);
            return;
        }
        camera.aspectRatio = 4.0f / 3;
        view.loadingScreen = renderer.Render(camera, WIDTH, HEIGHT, weather);
        view.square = ShrinkToSquare(view.loadingScreen, 3, 2);
    };
    const auto aboveGround = [&](const Coord3f & position) {
        return ZUp(position.x, position.y,
                   std::max(map.GroundHeight({position.x, position.y}), 0.0f) + position.z);
    };
    for (const ViewParams & view : VIEWS) {
        const auto location = std::ranges::find(MAP_TO_FILE, view.map, &MapToFile::map);
        if ((view.mapFile ? view.mapFile : location->file) != mapFile) continue;
        const auto region = std::ranges::find(map.regions, view.weather, &MapRegion::tag);
        render(view.map, {aboveGround(view.eye), aboveGround(view.target)},
               view.weather && region != map.regions.end() ? region->weather : map.weather);
    }
    for (const MapToFile & row : MAP_TO_FILE)
        if (row.file == mapFile && std::ranges::find(VIEWS, row.map, &ViewParams::map) == std::end(VIEWS))
            render(row.map,
                   {ZUp(map.camera.x, map.camera.y, map.camera.z),
                    ZUp(map.cameraTarget.x, map.cameraTarget.y, map.cameraTarget.z)},
                   map.weather);
}

void WriteLocationViews(const Views & views) {
    constexpr u32 LOADING_SCREEN_FILES[] = {134767, 134771, 134773, 134769, 134763, 134775, 134765,
                                            164522, 164516, 164520, 164518, 205497, 205495, 205491,
                                            205493, 205499, 283969, 283975, 283971, 283973, 293929,
                                            337363, 337357, 337361, 337359, 369352};
    constexpr u32 PVE_CARD_MAP = 5, CHAPTER_CARD_MAPS[] = {26, 51, 40};
    ContentSetDownloadTime(DOWNLOAD_AT_START);  // needed without a request: for cards, and behind portraits
    ImageWrite(PREGAME_CARD_PVE.file, views.at(PVE_CARD_MAP).square, IMAGE_COMPRESSED);
    for (u32 i = 0; i < std::size(CHAPTER_CARD_MAPS); ++i)
        ImageWrite(PREGAME_CHAPTER_CARDS[i].file, views.at(CHAPTER_CARD_MAPS[i]).square, IMAGE_COMPRESSED);
    std::map<u32, u32> backgroundMaps = {{PREGAME_REGION_FILES[0], 0}};  // by file; the first one has no map
    for (u32 i = 1; i < std::size(PREGAME_REGION_FILES); ++i) {
        const u32 mapId = LOADING_SCREEN_MAPS[(i - 1) % std::size(LOADING_SCREEN_MAPS)];
        if (backgroundMaps.try_emplace(PREGAME_REGION_FILES[i], mapId).second)
            ImageWrite(PREGAME_REGION_FILES[i], ShrinkToSquare(views.at(mapId).square, 2, 2),
                       IMAGE_COMPRESSED);
    }
    ContentSetDownloadTime(DOWNLOAD_IN_BACKGROUND);
    for (const auto & [mapId, view] : views)
        ImageWrite(ConstMissionGet(mapId).thumbnailFile, view.square, IMAGE_COMPRESSED);
    for (u32 i = 0; i < std::size(LOADING_SCREEN_FILES); ++i)
        if (i < std::size(LOADING_SCREEN_MAPS))
            ImageWrite(LOADING_SCREEN_FILES[i], views.at(LOADING_SCREEN_MAPS[i]).loadingScreen,
                       IMAGE_COMPRESSED);
        else
            ContentLink(LOADING_SCREEN_FILES[i], LOADING_SCREEN_FILES[i % std::size(LOADING_SCREEN_MAPS)]);
}
