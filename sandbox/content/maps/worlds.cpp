#include "sandbox/content/maps/worlds.h"
#include "qv/const/constmission.h"
#include "sandbox/builder/palette.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/ink.h"
#include <algorithm>
#include <cmath>

constexpr u32 CHUNK_PIXELS = 512;

namespace {

struct LandMass {  // an elliptical land mass with an irregular coast
    Coord2f centre, radii;
};
struct World {
    u32 index;
    std::vector<LandMass> land;
    f32 hillSpacing;  // distance between hills, pixels
};

const World DRAWN_WORLDS[] = {
    {0,
     {{{1010, 470}, {800, 498}},
      {{560, 1106}, {90, 100}},  // Humming Downs, as large as on its own map, and the spit to Curlew Sound
      {{560, 1240}, {22, 110}},
      {{880, 1180}, {30, 28}},
      {{1530, 1240}, {220, 130}},
      {{420, 1760}, {300, 220}}},
     170},
    {2,
     {{{1950, 1850}, {1250, 1150}},
      {{3350, 900}, {420, 380}},
      {{700, 3350}, {430, 330}},
      {{3300, 3250}, {350, 300}}},
     260},
};

// A map placed on the world map. Its edges blend into the surrounding land.
struct PlacedMap {
    ConstRect rect;
    const MapOverview * overview;

    static constexpr f32 ELLIPSE = 2, ROUNDED_RECT = 5;  // exponents of a superellipse
    f32 Weight(f32 x, f32 y, f32 exponent) const {
        const auto centreDistance = [](f32 position, i32 low, i32 high) {
            return std::fabs(2 * (position - static_cast<f32>(low)) / static_cast<f32>(high - low) - 1);
        };
        const f32 u = centreDistance(x, rect.x0, rect.x1), v = centreDistance(y, rect.y0, rect.y1);
        if (u >= 1 || v >= 1) return 0;
        const f32 raggedness =
            0.22f * Noise(x / 30, y / 30, 1024, 15) + 0.08f * Noise(x / 9, y / 9, 1024, 16);
        return SmoothStep(1, 0.6f,
                          std::pow(std::pow(u, exponent) + std::pow(v, exponent), 1 / exponent) + raggedness);
    }
    usize PixelIndexAt(f32 x, f32 y) const {  // of the nearest pixel
        const f32 maxX = static_cast<f32>(rect.x1 - rect.x0 - 1),
                  maxY = static_cast<f32>(rect.y1 - rect.y0 - 1);
        return static_cast<usize>(std::clamp(y - static_cast<f32>(rect.y0), 0.0f, maxY)) *
                   overview->colorImage.width +
               static_cast<usize>(std::clamp(x - static_cast<f32>(rect.x0), 0.0f, maxX));
    }
    // 1 where the sea must reach a harbour at the map's southern edge
    f32 HarbourWeight(f32 x, f32 y) const {
        constexpr f32 HALF_WIDTH = 60, LENGTH = 150;
        const f32 centreX = static_cast<f32>(rect.x0 + rect.x1) / 2, endY = static_cast<f32>(rect.y1);
        if (Height(centreX, endY) > 0 || y < endY - HALF_WIDTH) return 0;
        return SmoothStep(HALF_WIDTH, 0, std::fabs(x - centreX)) * SmoothStep(LENGTH, HALF_WIDTH, y - endY);
    }
    f32 Height(f32 x, f32 y) const {  // scaled to the world's heights, smoothed to remove brooks
        f32 sum = 0;
        for (i32 i = 0; i < 25; ++i)
            sum += std::clamp(overview->heights[PixelIndexAt(x + static_cast<f32>(i % 5 - 2) * 3,
                                                             y + static_cast<f32>(i / 5 - 2) * 3)] /
                                  400,
                              -0.3f, 0.3f);
        return sum / 25;
    }
};

std::vector<PlacedMap> GetPlacedMaps(u32 world, const MapOverviews & overviews) {
    std::vector<PlacedMap> placedMaps;
    for (const auto & [mapId, fileId] : MAP_TO_FILE) {
        const ConstMission & mission = ConstMissionGet(mapId);
        const ConstRect & rect = mission.outpostRect.x1 ? mission.outpostRect : mission.gameRect;
        const MapOverview & overview = overviews.at(fileId);
        const bool isShown =
            // other locations only have an icon
            rect.x1 - rect.x0 == static_cast<i32>(overview.colorImage.width);
        if (mission.world == world && isShown && !(mission.flags & MISSION_IS_TEAM_MAP) &&
            std::ranges::count(MAPS_WITHOUT_TRAVEL, mapId) == 0)
            placedMaps.push_back({rect, &overview});
    }
    return placedMaps;
}

// Heights of a world, above 0 on land. Computed on a coarse grid and interpolated.
class WorldHeights {
public:
    WorldHeights(const World & world, const std::vector<PlacedMap> & placedMaps) : m_maps(placedMaps) {
        const ConstWorld & worldInfo = ConstWorldGet(world.index);
        for (const u32 mapId : ConstWorldGetMissions(world.index))
            m_locations.push_back(ConstMissionGet(mapId).location);
        m_columns = worldInfo.chunks.x * CHUNK_PIXELS / STEP + 2,
        m_rows = worldInfo.chunks.y * CHUNK_PIXELS / STEP + 2;
        m_heights.resize(usize{m_columns} * m_rows);
        for (u32 y = 0; y < m_rows; ++y)
            for (u32 x = 0; x < m_columns; ++x)
                m_heights[usize{y} * m_columns + x] =
                    ComputeHeight(world, static_cast<f32>(x) * STEP, static_cast<f32>(y) * STEP);
    }
    f32 HeightAt(f32 x, f32 y) const {
        const f32 column = std::clamp(x / STEP, 0.0f, static_cast<f32>(m_columns) - 1.01f);
        const f32 row = std::clamp(y / STEP, 0.0f, static_cast<f32>(m_rows) - 1.01f);
        const u32 i = static_cast<u32>(column), j = static_cast<u32>(row);
        const f32 u = column - static_cast<f32>(i), v = row - static_cast<f32>(j);
        const f32 * corner = &m_heights[usize{j} * m_columns + i];
        return Mix(Mix(corner[0], corner[1], u), Mix(corner[m_columns], corner[m_columns + 1], u), v);
    }

private:
    static constexpr f32 STEP = 8;

    static f32 LayeredNoise(f32 x, f32 y, f32 size, u32 octaves, u32 seed) {  // -1 to 1
        f32 sum = 0, weight = 1, total = 0;
        for (u32 i = 0; i < octaves; ++i, size /= 2, total += weight, weight *= 0.55f)
            sum += weight * (2 * Noise(x / size, y / size, 1024, seed + i) - 1);
        return sum / total;
    }
    f32 ComputeHeight(const World & world, f32 x, f32 y) const {
        f32 inside = -1;
        for (const LandMass & landMass : world.land) {
            const f32 u = (x - landMass.centre.x) / landMass.radii.x,
                      v = (y - landMass.centre.y) / landMass.radii.y;
            inside = std::max(inside, 1 - std::sqrt(u * u + v * v));
        }
        // An irregular coast, except near locations: their maps define on which side the sea is.
        f32 locationDistance = 1e9f;
        for (const ConstPoint & location : m_locations)
            locationDistance = std::min(locationDistance, std::hypot(static_cast<f32>(location.x) - x,
                                                                     static_cast<f32>(location.y) - y));
        f32 harbours = 0;
        for (const PlacedMap & map : m_maps) harbours = std::max(harbours, map.HarbourWeight(x, y));
        const f32 coast = inside * 1.6f - 0.22f * harbours +
                          0.34f * LayeredNoise(x, y, 2 * world.hillSpacing, 4, 70) +
                          0.95f * SmoothStep(140, 460, locationDistance) *
                              LayeredNoise(x, y, 2.2f * world.hillSpacing, 5, 90);
        const f32 ridge = 1 - std::fabs(LayeredNoise(x, y, 1.5f * world.hillSpacing, 5, 80));
        f32 height = coast < 0 ? coast : std::min(coast, 0.25f) + Clamp(coast) * ridge * ridge * 0.9f;
        for (const PlacedMap & map : m_maps)
            if (const f32 weight = map.Weight(x, y, PlacedMap::ELLIPSE); weight > 0)
                height = Mix(height, map.Height(x, y), weight);
        return height;
    }

    u32 m_columns = 0, m_rows = 0;
    std::vector<f32> m_heights;
    std::vector<ConstPoint> m_locations;
    const std::vector<PlacedMap> & m_maps;
};

}  // namespace

// --- drawing

static Image PaintImage(u32 width, u32 height, const std::function<Color(f32 x, f32 y)> & colorAt,
                        ImageNoise noise = IMAGE_DITHERED) {
    const f32 floatWidth = static_cast<f32>(width), floatHeight = static_cast<f32>(height);
    return ImagePaint(
        width, height, [&](f32 u, f32 v) { return colorAt(u * floatWidth, v * floatHeight); }, noise);
}

// Distance of each texel from the coast.
static std::vector<f32> ComputeCoastDistances(const std::vector<f32> & heights, u32 width) {
    constexpr f32 DIAGONAL = 1.4142f;
    const u32 height = static_cast<u32>(heights.size()) / width;
    std::vector<f32> coastDistances(heights.size(), 1e6f);
    const auto updateDistance = [&](usize index, usize neighbour, f32 step) {
        // the coast is between the two texels
        const bool isAcross = (heights[index] < 0) != (heights[neighbour] < 0);
        coastDistances[index] = std::min(
            coastDistances[index], isAcross ? step * heights[index] / (heights[index] - heights[neighbour])
                                            : coastDistances[neighbour] + step);
    };
    for (u32 y = 1; y < height; ++y)
        for (u32 x = 1; x + 1 < width; ++x) {
            const usize index = usize{y} * width + x;
            updateDistance(index, index - 1, 1), updateDistance(index, index - width, 1),
                updateDistance(index, index - width - 1, DIAGONAL),
                updateDistance(index, index - width + 1, DIAGONAL);
        }
    for (u32 y = height - 1; y-- > 0;)
        for (u32 x = width - 1; x-- > 1;) {
            const usize index = usize{y} * width + x;
            updateDistance(index, index + 1, 1), updateDistance(index, index + width, 1),
                updateDistance(index, index + width + 1, DIAGONAL),
                updateDistance(index, index + width - 1, DIAGONAL);
        }
    return coastDistances;
}

// Draws paper with tinted land and sea, and an ink line along the coast. InkDraw adds the rest.
static Image DrawPaper(const WorldHeights & heights, u32 width, u32 height, f32 step) {
    std::vector<f32> texelHeights;
    for (u32 y = 0; y < height; ++y)
        for (u32 x = 0; x < width; ++x)
            texelHeights.push_back(heights.HeightAt(static_cast<f32>(x) * step, static_cast<f32>(y) * step));
    const std::vector<f32> coastDistances = ComputeCoastDistances(texelHeights, width);
    return PaintImage(
        width, height,
        [&](f32 x, f32 y) {
            const usize index = static_cast<usize>(y) * width + static_cast<usize>(x);
            Color paper = Mix(Hex(0xDFCFA4), Hex(0xCBB585), Noise(x / 90, y / 90, 1024, 9));
            if (texelHeights[index] < 0) {
                paper = Mix(paper, Hex(0x7F9C98), 0.30f + 0.30f * SmoothStep(46, 0, coastDistances[index]));
                for (f32 line = 1; line < 5; ++line)  // lines along the coast, which fade out
                    paper = Mix(paper, Hex(0x3F5A58),
                                SmoothStep(1.2f, 0.3f,
                                           std::fabs(coastDistances[index] - (5.5f + 0.5f * line) * line)) *
                                    (0.60f - 0.12f * line));
            } else {
                paper = Mix(paper, Hex(0xB08A50), 0.45f * SmoothStep(26, 0, coastDistances[index]));
                paper = Mix(paper, Hex(0xA9A368), 0.22f * Noise(x / 150, y / 130, 1024, 12));
            }
            return Mix(Hex(0x3A2612), paper, SmoothStep(0.8f, 2.4f, coastDistances[index]));
        },
        IMAGE_NOT_DITHERED);
}

// Details that a map adds to the paper: tints for hills and roads, and brooks in ink. Larger waters are part of the
// paper.
struct MapTints {
    PlacedMap map;
    std::vector<Color> tints;  // alpha: opacity of ink

    explicit MapTints(const PlacedMap & placedMap) : map(placedMap) {
        const MapOverview & overview = *placedMap.overview;
        const u32 width = overview.colorImage.width;
        std::vector<f32> heights;
        for (u32 i = 0; i < overview.heights.size(); ++i) {
            const f32 x = static_cast<f32>(map.rect.x0) + static_cast<f32>(i % width),
                      y = static_cast<f32>(map.rect.y0) + static_cast<f32>(i / width);
            heights.push_back(map.Height(x, y) < 0 ? 1 : overview.heights[i]);
        }
        const std::vector<f32> coastDistances = ComputeCoastDistances(heights, width);
        for (usize i = 0; i < heights.size(); ++i) {
            constexpr Color WATER_TINT = {0.66f, 0.80f, 0.96f};
            const Color groundColor = Hex(overview.tintImage.argb[i]) * 1.2f;
            // keeps trees from appearing as dark spots
            const auto tint = [](f32 weight) { return std::clamp(weight, 0.6f, 1.12f); };
            Color color = {tint(groundColor.r), tint(groundColor.g), tint(groundColor.b)};
            if (overview.heights[i] < 0) color = heights[i] < 0 ? WATER_TINT : Color{1, 1, 1};
            color.a = 0.7f * SmoothStep(1.1f, 0.3f, coastDistances[i]);
            tints.push_back(color);
        }
    }
};

// The complete drawing of a world.
class WorldDrawing {
public:
    WorldDrawing(u32 world, const WorldHeights & heights, const std::vector<PlacedMap> & placedMaps);
    void WriteParchments() const;
    void WriteSatellites() const;
    void WriteChunk(Coord2u chunk) const;

private:
    Color ExploredColor(f32 x, f32 y) const;  // colour of an explored location

    u32 m_world;
    const ConstWorld & m_worldInfo;
    f32 m_step;  // pixels of the world map per texel of the paper
    Image m_paper;
    std::vector<MapTints> m_maps;
};

WorldDrawing::WorldDrawing(u32 world, const WorldHeights & heights, const std::vector<PlacedMap> & placedMaps)
    : m_world(world), m_worldInfo(ConstWorldGet(world)),
      m_step(static_cast<f32>(m_worldInfo.chunks.x * CHUNK_PIXELS) /
             static_cast<f32>(m_worldInfo.parchments.x * m_worldInfo.parchmentSize)) {
    const u32 side = m_worldInfo.parchmentSize - 1;  // adjacent tiles share a row and a column
    m_paper =
        DrawPaper(heights, m_worldInfo.parchments.x * side + 1, m_worldInfo.parchments.y * side + 1, m_step);
    InkDrawing ink = {
        &m_paper,
        {static_cast<f32>(m_worldInfo.bounds.x1) / m_step, static_cast<f32>(m_worldInfo.bounds.y1) / m_step},
        [&](f32 x, f32 y) { return heights.HeightAt(x * m_step, y * m_step); },
        {}};
    ink.visibleSize = {std::min(ink.visibleSize.x, static_cast<f32>(m_paper.width)),
                       std::min(ink.visibleSize.y, static_cast<f32>(m_paper.height))};
    for (const u32 mapId : ConstWorldGetMissions(world))
        if (const ConstPoint & location = ConstMissionGet(mapId).location; location.x)
            ink.locations.push_back(
                {static_cast<f32>(location.x) / m_step, static_cast<f32>(location.y) / m_step});
    InkDraw(ink);
    for (const PlacedMap & map : placedMaps) m_maps.emplace_back(map);
}

Color WorldDrawing::ExploredColor(f32 x, f32 y) const {
    const auto pointAt = [](const Image & from, u32 column, u32 row) {
        return Hex(
            from.argb[usize{std::min(row, from.height - 1)} * from.width + std::min(column, from.width - 1)]);
    };
    const f32 u = std::max(x / m_step - 0.5f, 0.0f), v = std::max(y / m_step - 0.5f, 0.0f);
    const u32 column = static_cast<u32>(u), row = static_cast<u32>(v);
    const f32 rightWeight = u - static_cast<f32>(column), lowerWeight = v - static_cast<f32>(row);
    Color color =
        Mix(Mix(pointAt(m_paper, column, row), pointAt(m_paper, column + 1, row), rightWeight),
            Mix(pointAt(m_paper, column, row + 1), pointAt(m_paper, column + 1, row + 1), rightWeight),
            lowerWeight);
    for (const auto & [map, tints] : m_maps)
        if (const f32 weight = map.Weight(x, y, PlacedMap::ROUNDED_RECT); weight > 0) {
            const Color & tint = tints[map.PixelIndexAt(x, y)];
            color = Mix(color, {color.r * tint.r, color.g * tint.g, color.b * tint.b}, weight);
            color = Mix(color, Hex(0x3A2612), tint.a * weight);
        }
    return color;
}

static void ForEachTile(Coord2u count, const std::function<void(Coord2u tile)> & write) {
    for (u32 y = 0; y < count.y; ++y)
        for (u32 x = 0; x < count.x; ++x) write(Coord2u{x, y});
}

void WorldDrawing::WriteParchments() const {
    const u32 side = m_worldInfo.parchmentSize - 1;
    ForEachTile(m_worldInfo.parchments, [&](Coord2u tile) {
        Image parchment = {m_worldInfo.parchmentSize, m_worldInfo.parchmentSize, {}};
        for (u32 y = 0; y <= side; ++y)
            for (u32 x = 0; x <= side; ++x)
                parchment.argb.push_back(
                    0xFF000000 | m_paper.argb[usize{tile.y * side + y} * m_paper.width + tile.x * side + x]);
        ImageWrite(ConstWorldMapGetParchmentFile(m_world, tile), parchment, IMAGE_COMPRESSED);
    });
}

void WorldDrawing::WriteSatellites() const {
    constexpr u32 PIXELS_PER_TEXEL = 8;  // of the world map, per texel and direction
    const u32 texels = m_worldInfo.chunks.x * CHUNK_PIXELS / PIXELS_PER_TEXEL / m_worldInfo.satellites.x;
    ForEachTile(m_worldInfo.satellites, [&](Coord2u tile) {
        const auto colorAt = [&](f32 x, f32 y) {
            Color sum = {0, 0, 0};
            for (u32 i = 0; i < PIXELS_PER_TEXEL * PIXELS_PER_TEXEL; ++i)
                sum = sum + ExploredColor((static_cast<f32>(tile.x * texels) + x) * PIXELS_PER_TEXEL +
                                              static_cast<f32>(i % PIXELS_PER_TEXEL) - 3.5f,
                                          (static_cast<f32>(tile.y * texels) + y) * PIXELS_PER_TEXEL +
                                              static_cast<f32>(i / PIXELS_PER_TEXEL) - 3.5f) *
                                (1.0f / (PIXELS_PER_TEXEL * PIXELS_PER_TEXEL));
            return sum;
        };
        // Stored in compressed form, since the client would otherwise have to compress it whenever the map opens.
        ImageWrite(ConstWorldMapGetSatelliteFile(m_world, tile), PaintImage(texels, texels, colorAt),
                   IMAGE_COMPRESSED);
    });
}

void WorldDrawing::WriteChunk(Coord2u chunk) const {
    const f32 left = static_cast<f32>(chunk.x * CHUNK_PIXELS), top = static_cast<f32>(chunk.y * CHUNK_PIXELS);
    ImageWrite(ConstWorldMapGetChunkFile(m_world, chunk),
               PaintImage(
                   CHUNK_PIXELS, CHUNK_PIXELS, [&](f32 x, f32 y) { return ExploredColor(left + x, top + y); },
                   IMAGE_NOT_DITHERED),
               IMAGE_COMPRESSED);
}

// All chunks of open sea share a file.
static bool IsOpenSea(const WorldHeights & heights, Coord2u chunk) {
    constexpr u32 STEP = 32;
    for (u32 y = 0; y <= CHUNK_PIXELS; y += STEP)
        for (u32 x = 0; x <= CHUNK_PIXELS; x += STEP)
            if (heights.HeightAt(static_cast<f32>(chunk.x * CHUNK_PIXELS + x),
                                 static_cast<f32>(chunk.y * CHUNK_PIXELS + y)) > -0.5f)
                return false;
    return true;
}

void WriteWorldMaps(const MapOverviews & overviews) {
    for (const World & world : DRAWN_WORLDS) {
        const std::vector<PlacedMap> placedMaps = GetPlacedMaps(world.index, overviews);
        const WorldHeights heights(world, placedMaps);
        const WorldDrawing drawing(world.index, heights, placedMaps);
        drawing.WriteParchments(), drawing.WriteSatellites();
        u32 seaFile = 0;
        ForEachTile(ConstWorldGet(world.index).chunks, [&](Coord2u chunk) {
            const u32 fileId = ConstWorldMapGetChunkFile(world.index, chunk);
            const bool isSea = IsOpenSea(heights, chunk);
            if (isSea && seaFile) {
                ContentLink(fileId, seaFile);
                return;
            }
            if (isSea) seaFile = fileId;
            drawing.WriteChunk(chunk);
        });
    }
}
