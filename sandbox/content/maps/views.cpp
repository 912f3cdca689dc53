#include "sandbox/content/maps/views.h"
#include "qv/const/constmission.h"
#include "qv/const/constpregame.h"
#include "sandbox/builder/map/mapphoto.h"
#include "sandbox/builder/palette.h"
#include "sandbox/content/maps/files.h"
#include <algorithm>

// Of regions from 1, the place that one sees on the way there. Others have the first ones again.
static constexpr u32 ON_THE_WAY[] = {5, 40, 44, 6, 60, 25, 29, 22, 31, 49, 21};

// Where one stands to see a place, and where one looks; heights count from the ground or the water. Who is not listed has what
// his map says. Some that nobody travels to show a land that suits them better than their own.
static constexpr struct Place {
    u32 map;
    Coord3f eye, target;
    u32 ground = 0;  // 0: its own
    u32 weather = MAP_WEATHER_DEFAULT;
} PLACES[] = {
    {5, {-1050, -2250, 420}, {60, -300, 50}},
    {6, {-1100, -3300, 260}, {300, -1700, 60}},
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
    {60, {-430, -1180, 170}, {0, -330, 30}},
    {61, {-260, -420, 140}, {60, 640, 100}},
    {62, {420, -420, 160}, {-200, 160, 30}},
    {63, {-620, -1800, 130}, {-330, -1400, 30}},
    {823, {60, -330, 100}, {-230, -60, 40}},
};

// A square as high as the picture, from its middle. wide, high: of its texels that become one.
static Image Square(const Image & from, u32 wide, u32 high) {
    const u32 side = from.height / high, margin = (from.width - side * wide) / 2;
    return ImagePaint(
        side, side,
        [&](f32 u, f32 v) {
            const u32 left = margin + static_cast<u32>(u * static_cast<f32>(side)) * wide,
                      top = static_cast<u32>(v * static_cast<f32>(side)) * high;
            Color sum = {0, 0, 0};
            for (u32 i = 0; i < wide * high; ++i)
                sum = sum + Hex(from.argb[usize{top + i / wide} * from.width + left + i % wide]) *
                                (1 / static_cast<f32>(wide * high));
            return sum;
        },
        false);
}

void ViewsTake(u32 ground, const MapFile & map, Views * views) {
    constexpr u32 WIDTH = 1024, HEIGHT = 512, SIDE = 256;  // shown 4 : 3 on the way
    MapRenderer photographer(map);
    const auto take = [&](u32 place, RenderCamera camera, const MapWeather & weather) {
        View & view = (*views)[place];
        if (std::ranges::find(ON_THE_WAY, place) == std::end(ON_THE_WAY)) {
            view.square = photographer.Render(camera, SIDE, SIDE, weather);
            return;
        }
        camera.aspectRatio = 4.0f / 3;
        view.onTheWay = photographer.Render(camera, WIDTH, HEIGHT, weather);
        view.square = Square(view.onTheWay, 3, 2);
    };
    const auto above = [&](const Coord3f & at) {
        return At(at.x, at.y, std::max(map.GroundHeight({at.x, at.y}), 0.0f) + at.z);
    };
    for (const Place & place : PLACES) {
        const auto own = std::ranges::find(MAP_TO_FILE, place.map, &MapToFile::map);
        if ((place.ground ? place.ground : own->file) != ground) continue;
        const auto region = std::ranges::find(map.regions, place.weather, &MapRegion::tag);
        take(place.map, {above(place.eye), above(place.target)},
             place.weather && region != map.regions.end() ? region->weather : map.weather);
    }
    for (const MapToFile & row : MAP_TO_FILE)
        if (row.file == ground && std::ranges::find(PLACES, row.map, &Place::map) == std::end(PLACES))
            take(row.map,
                 {At(map.camera.x, map.camera.y, map.camera.z),
                  At(map.cameraTarget.x, map.cameraTarget.y, map.cameraTarget.z)},
                 map.weather);
}

void ViewsWrite(const Views & views) {
    constexpr u32 FILES[] = {134767, 134771, 134773, 134769, 134763, 134775, 134765, 164522, 164516,
                             164520, 164518, 205497, 205495, 205491, 205493, 205499, 283969, 283975,
                             283971, 283973, 293929, 337363, 337357, 337361, 337359, 369352};
    constexpr u32 FIRST = 5, CAMPAIGNS[] = {27, 29, 40};
    ContentUseSet(CONTENT_START);  // where nobody asks for them: on cards, and behind portraits
    ImageWrite(PREGAME_CARD_PVE.file, views.at(FIRST).square, IMAGE_COMPRESSED);
    for (u32 i = 0; i < std::size(CAMPAIGNS); ++i)
        ImageWrite(PREGAME_CHAPTER_CARDS[i].file, views.at(CAMPAIGNS[i]).square, IMAGE_COMPRESSED);
    std::map<u32, u32> portraits = {{PREGAME_REGION_FILES[0], 0}};
    for (u32 i = 1; i < std::size(PREGAME_REGION_FILES); ++i) {
        const u32 map = ON_THE_WAY[(i - 1) % std::size(ON_THE_WAY)];
        if (portraits.try_emplace(PREGAME_REGION_FILES[i], map).second)
            ImageWrite(PREGAME_REGION_FILES[i], Square(views.at(map).square, 2, 2), IMAGE_COMPRESSED);
    }
    ContentUseSet(CONTENT_BASE);  // who shows one asks for it
    for (const auto & [map, view] : views)
        ImageWrite(ConstMissionGet(map).thumbnailFile, view.square, IMAGE_COMPRESSED);
    for (u32 i = 0; i < std::size(FILES); ++i)
        if (i < std::size(ON_THE_WAY))
            ImageWrite(FILES[i], views.at(ON_THE_WAY[i]).onTheWay, IMAGE_COMPRESSED);
        else
            ContentLink(FILES[i], FILES[i % std::size(ON_THE_WAY)]);
}
