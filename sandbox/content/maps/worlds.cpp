#include "sandbox/content/maps/worlds.h"
#include "qv/const/constmission.h"
#include "sandbox/builder/palette.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/maps/ink.h"
#include <algorithm>
#include <cmath>

constexpr u32 CHUNK = 512;

namespace {

struct Mass {  // of land, round but for its coast
    Coord2f middle, half;
};
struct World {
    u32 index;
    std::vector<Mass> land;
    f32 hills;  // pixels between them
};

const World WORLDS_SHOWN[] = {
    {0,
     {{{1010, 470}, {800, 498}},
      {{560, 1190}, {250, 150}},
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

// Above 0: land. Known on a coarse grid, and smooth between its points.
class Heights {
public:
    explicit Heights(const World & world) {
        const ConstWorld & row = ConstWorldGet(world.index);
        for (const u32 map : ConstWorldGetMissions(world.index))
            m_places.push_back(ConstMissionGet(map).location);
        m_columns = row.chunks.x * CHUNK / STEP + 2, m_rows = row.chunks.y * CHUNK / STEP + 2;
        m_heights.resize(usize{m_columns} * m_rows);
        for (u32 y = 0; y < m_rows; ++y)
            for (u32 x = 0; x < m_columns; ++x)
                m_heights[usize{y} * m_columns + x] =
                    Find(world, static_cast<f32>(x) * STEP, static_cast<f32>(y) * STEP);
    }
    f32 At(f32 x, f32 y) const {
        const f32 column = std::clamp(x / STEP, 0.0f, static_cast<f32>(m_columns) - 1.01f);
        const f32 row = std::clamp(y / STEP, 0.0f, static_cast<f32>(m_rows) - 1.01f);
        const u32 i = static_cast<u32>(column), j = static_cast<u32>(row);
        const f32 u = column - static_cast<f32>(i), v = row - static_cast<f32>(j);
        const f32 * at = &m_heights[usize{j} * m_columns + i];
        return Mix(Mix(at[0], at[1], u), Mix(at[m_columns], at[m_columns + 1], u), v);
    }

private:
    static constexpr f32 STEP = 8;

    static f32 Wave(f32 x, f32 y, f32 size, u32 octaves, u32 seed) {  // -1 to 1
        f32 sum = 0, weight = 1, total = 0;
        for (u32 i = 0; i < octaves; ++i, size /= 2, total += weight, weight *= 0.55f)
            sum += weight * (2 * Noise(x / size, y / size, 1024, seed + i) - 1);
        return sum / total;
    }
    f32 Find(const World & world, f32 x, f32 y) const {
        f32 inside = -1;
        for (const Mass & mass : world.land) {
            const f32 u = (x - mass.middle.x) / mass.half.x, v = (y - mass.middle.y) / mass.half.y;
            inside = std::max(inside, 1 - std::sqrt(u * u + v * v));
        }
        // Bays and headlands, but for where people live: their towns know the sea on one side.
        f32 toPlace = 1e9f;
        for (const ConstPoint & place : m_places)
            toPlace =
                std::min(toPlace, std::hypot(static_cast<f32>(place.x) - x, static_cast<f32>(place.y) - y));
        const f32 coast = inside * 1.6f + 0.34f * Wave(x, y, 2 * world.hills, 4, 70) +
                          0.95f * Smooth(140, 460, toPlace) * Wave(x, y, 2.2f * world.hills, 5, 90);
        const f32 ridge = 1 - std::fabs(Wave(x, y, 1.5f * world.hills, 5, 80));
        return coast < 0 ? coast : std::min(coast, 0.25f) + Clamp(coast) * ridge * ridge * 0.9f;
    }

    u32 m_columns = 0, m_rows = 0;
    std::vector<f32> m_heights;
    std::vector<ConstPoint> m_places;
};

}  // namespace

// --- Three looks ------------------------------------------------------------------------------------

static f32 Slope(const Heights & heights, f32 x, f32 y, f32 step) {  // towards the light, upper left
    return heights.At(x + step, y + step) - heights.At(x - step, y - step);
}

static Paint Detail(const Heights & heights, f32 x, f32 y) {
    const f32 height = heights.At(x, y),
              grain = HashShare(static_cast<u32>(x), static_cast<u32>(y), 5) - 0.5f;
    if (height < 0) {
        const f32 ripple = 0.02f * std::sin(x * 0.21f + y * 0.13f + 3 * std::sin(y * 0.04f));
        return Mix(Hex(0x6E9CA0), Hex(0x25465C), Smooth(0, 0.5f, -height)) * (1 + ripple + 0.02f * grain);
    }
    Paint ground = Mix(Hex(0xC9B583), Hex(0x7F8A47), Smooth(0.02f, 0.08f, height));
    ground = Mix(ground, Hex(0x4C6730), Smooth(0.16f, 0.34f, height));
    ground = Mix(ground, Hex(0x85796A), Smooth(0.55f, 0.80f, height));
    ground = Mix(ground, Hex(0xE6E8E6), Smooth(0.95f, 1.08f, height));
    return ground * std::clamp(1 + 2.2f * Slope(heights, x, y, 6) + 0.10f * grain, 0.45f, 1.4f);
}

static Paint FromAbove(const Heights & heights, f32 x, f32 y) {
    const Paint detail = Detail(heights, x, y);
    const f32 light = (detail.r + detail.g + detail.b) / 3;
    return Mix(detail, {light, light * 0.98f, light * 0.92f}, 0.25f);
}

static Picture PaintPart(u32 width, u32 height, const std::function<Paint(f32 x, f32 y)> & paint,
                         bool hasNoise = true) {
    const f32 wide = static_cast<f32>(width), high = static_cast<f32>(height);
    return PicturePaint(width, height, [&](f32 u, f32 v) { return paint(u * wide, v * high); }, hasNoise);
}

// Texels to the coast of each texel, on land and at sea.
static std::vector<f32> CoastDistances(const std::vector<f32> & heights, u32 width) {
    constexpr f32 ASLANT = 1.4142f;
    const u32 height = static_cast<u32>(heights.size()) / width;
    std::vector<f32> far(heights.size(), 1e6f);
    const auto near = [&](usize at, usize beside, f32 step) {
        const bool isAcross = (heights[at] < 0) != (heights[beside] < 0);  // the coast lies between them
        far[at] = std::min(far[at], isAcross ? step * heights[at] / (heights[at] - heights[beside])
                                             : far[beside] + step);
    };
    for (u32 y = 1; y < height; ++y)
        for (u32 x = 1; x + 1 < width; ++x) {
            const usize at = usize{y} * width + x;
            near(at, at - 1, 1), near(at, at - width, 1), near(at, at - width - 1, ASLANT),
                near(at, at - width + 1, ASLANT);
        }
    for (u32 y = height - 1; y-- > 0;)
        for (u32 x = width - 1; x-- > 1;) {
            const usize at = usize{y} * width + x;
            near(at, at + 1, 1), near(at, at + width, 1), near(at, at + width + 1, ASLANT),
                near(at, at + width - 1, ASLANT);
        }
    return far;
}

// Paper with washes of colour, and the coast in ink; InkDraw adds the rest.
static Picture Drawing(const Heights & heights, u32 width, u32 height, f32 step) {
    std::vector<f32> all;
    for (u32 y = 0; y < height; ++y)
        for (u32 x = 0; x < width; ++x)
            all.push_back(heights.At(static_cast<f32>(x) * step, static_cast<f32>(y) * step));
    const std::vector<f32> far = CoastDistances(all, width);
    return PaintPart(
        width, height,
        [&](f32 x, f32 y) {
            const usize at = static_cast<usize>(y) * width + static_cast<usize>(x);
            Paint paper = Mix(Hex(0xDFCFA4), Hex(0xCBB585), Noise(x / 90, y / 90, 1024, 9));
            if (all[at] < 0) {
                paper = Mix(paper, Hex(0x7F9C98), 0.30f + 0.30f * Smooth(46, 0, far[at]));
                for (f32 line = 1; line < 5; ++line)  // along the coast, fainter and fainter
                    paper = Mix(paper, Hex(0x3F5A58),
                                Smooth(1.2f, 0.3f, std::fabs(far[at] - (5.5f + 0.5f * line) * line)) *
                                    (0.60f - 0.12f * line));
            } else {
                paper = Mix(paper, Hex(0xB08A50), 0.45f * Smooth(26, 0, far[at]));
                paper = Mix(paper, Hex(0xA9A368), 0.22f * Noise(x / 150, y / 130, 1024, 12));
            }
            return Mix(Hex(0x3A2612), paper, Smooth(0.8f, 2.4f, far[at]));
        },
        false);
}

// --- Their files ------------------------------------------------------------------------------------

static void WriteFar(const World & world, const Heights & heights) {
    const ConstWorld & row = ConstWorldGet(world.index);
    const f32 width = static_cast<f32>(row.chunks.x * CHUNK);
    const f32 step = width / static_cast<f32>(row.parchments.x * row.parchmentSize);
    const auto tiles = [](Coord2u count, const auto & write) {
        for (u32 y = 0; y < count.y; ++y)
            for (u32 x = 0; x < count.x; ++x) write(Coord2u{x, y});
    };
    const u32 side = row.parchmentSize - 1;  // neighbours share a row and a column
    Picture sheet = Drawing(heights, row.parchments.x * side + 1, row.parchments.y * side + 1, step);
    InkSheet ink = {&sheet,
                    {static_cast<f32>(row.bounds.x1) / step, static_cast<f32>(row.bounds.y1) / step},
                    [&](f32 x, f32 y) { return heights.At(x * step, y * step); },
                    {}};
    ink.shown = {std::min(ink.shown.x, static_cast<f32>(sheet.width)),
                 std::min(ink.shown.y, static_cast<f32>(sheet.height))};
    for (const u32 map : ConstWorldGetMissions(world.index))
        if (const ConstPoint & at = ConstMissionGet(map).location; at.x)
            ink.places.push_back({static_cast<f32>(at.x) / step, static_cast<f32>(at.y) / step});
    InkDraw(ink);
    tiles(row.parchments, [&](Coord2u tile) {
        Picture part = {row.parchmentSize, row.parchmentSize, {}};
        for (u32 y = 0; y <= side; ++y)
            for (u32 x = 0; x <= side; ++x)
                part.argb.push_back(0xFF000000 |
                                    sheet.argb[usize{tile.y * side + y} * sheet.width + tile.x * side + x]);
        PictureWrite(ConstWorldMapGetParchmentFile(world.index, tile), part, PICTURE_SURFACE);
    });
    const u32 texels = row.chunks.x * CHUNK / 8 / row.satellites.x;
    tiles(row.satellites, [&](Coord2u tile) {
        const f32 side = static_cast<f32>(texels * 8);
        const f32 left = static_cast<f32>(tile.x) * side, top = static_cast<f32>(tile.y) * side;
        PictureWrite(
            ConstWorldMapGetSatelliteFile(world.index, tile),
            PaintPart(texels, texels,
                      [&](f32 x, f32 y) { return FromAbove(heights, left + x * 8, top + y * 8); }),
            PICTURE_SURFACE);  // the map keeps blocks: texels would be packed each time that it opens
    });
}

static void Lay(Picture * chunk, Coord2i corner, const Picture & map) {
    constexpr i32 SOFT = 26, SIDE = CHUNK;
    const i32 width = static_cast<i32>(map.width), height = static_cast<i32>(map.height);
    for (i32 y = std::max(0, -corner.y); y < std::min(height, SIDE - corner.y); ++y)
        for (i32 x = std::max(0, -corner.x); x < std::min(width, SIDE - corner.x); ++x) {
            const i32 edge = std::min({x, y, width - 1 - x, height - 1 - y});
            const f32 share = Smooth(0, SOFT, static_cast<f32>(edge));
            const u32 from = map.argb[static_cast<usize>(y * width + x)];
            u32 & to = chunk->argb[static_cast<usize>((corner.y + y) * SIDE + corner.x + x)];
            u32 mixed = 0xFF000000;
            for (const u32 shift : {0u, 8u, 16u})
                mixed |= static_cast<u32>(Mix(static_cast<f32>(to >> shift & 0xFF),
                                              static_cast<f32>(from >> shift & 0xFF), share))
                         << shift;
            to = mixed;
        }
}

static void WriteChunk(const World & world, const Heights & heights, Coord2u chunk,
                       const WorldsGrounds & grounds) {
    const Coord2f corner = {static_cast<f32>(chunk.x * CHUNK), static_cast<f32>(chunk.y * CHUNK)};
    Picture picture =
        PaintPart(CHUNK, CHUNK, [&](f32 x, f32 y) { return Detail(heights, corner.x + x, corner.y + y); });
    for (const auto & [map, file] : MAP_GROUNDS) {
        const ConstMission & row = ConstMissionGet(map);
        const ConstRect & rect = row.outpostRect.x1 ? row.outpostRect : row.gameRect;
        const Picture & ground = grounds.at(file);
        const bool isShown = rect.x1 - rect.x0 == static_cast<i32>(ground.width);  // not in small, or nowhere
        if (row.world != world.index || !isShown) continue;
        Lay(&picture, {rect.x0 - static_cast<i32>(corner.x), rect.y0 - static_cast<i32>(corner.y)}, ground);
    }
    PictureWrite(ConstWorldMapGetChunkFile(world.index, chunk), picture, PICTURE_SURFACE);
}

// The open sea looks alike: one file serves all of it.
static bool IsOpenSea(const Heights & heights, Coord2u chunk) {
    constexpr u32 STEP = 32;
    for (u32 y = 0; y <= CHUNK; y += STEP)
        for (u32 x = 0; x <= CHUNK; x += STEP)
            if (heights.At(static_cast<f32>(chunk.x * CHUNK + x), static_cast<f32>(chunk.y * CHUNK + y)) >
                -0.5f)
                return false;
    return true;
}

void WorldsWrite(const WorldsGrounds & grounds) {
    for (const World & world : WORLDS_SHOWN) {
        const Heights heights(world);
        WriteFar(world, heights);
        const Coord2u chunks = ConstWorldGet(world.index).chunks;
        u32 sea = 0;
        for (u32 y = 0; y < chunks.y; ++y)
            for (u32 x = 0; x < chunks.x; ++x) {
                const u32 file = ConstWorldMapGetChunkFile(world.index, {x, y});
                if (sea && IsOpenSea(heights, {x, y})) {
                    ContentLink(file, sea);
                    continue;
                }
                if (IsOpenSea(heights, {x, y})) sea = file;
                WriteChunk(world, heights, {x, y}, grounds);
            }
    }
}
