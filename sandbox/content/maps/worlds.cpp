#include "sandbox/content/maps/worlds.h"
#include "qv/const/constmission.h"
#include "sandbox/builder/palette.h"
#include "sandbox/content/maps/files.h"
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
    static f32 Find(const World & world, f32 x, f32 y) {
        f32 inside = -1;
        for (const Mass & mass : world.land) {
            const f32 u = (x - mass.middle.x) / mass.half.x, v = (y - mass.middle.y) / mass.half.y;
            inside = std::max(inside, 1 - std::sqrt(u * u + v * v));
        }
        const f32 coast = inside * 1.6f + 0.34f * Wave(x, y, 2 * world.hills, 4, 70);
        const f32 ridge = 1 - std::fabs(Wave(x, y, 1.5f * world.hills, 5, 80));
        return coast < 0 ? coast : std::min(coast, 0.25f) + Clamp(coast) * ridge * ridge * 0.9f;
    }

    u32 m_columns = 0, m_rows = 0;
    std::vector<f32> m_heights;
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

static Paint Drawing(const Heights & heights, f32 x, f32 y, f32 pixel) {
    const f32 height = heights.At(x, y);
    Paint paper = Mix(Hex(0xD9C79A), Hex(0xC0A774), Noise(x / 90, y / 90, 1024, 9));
    paper = Mix(paper, Hex(0xB59A64), 0.35f * Noise(x / 17, y / 17, 1024, 10));
    if (height < 0) {  // lines along the coast
        const f32 line = std::fabs(std::sin(height * 60)) < 0.22f && height > -0.22f ? 0.35f : 0;
        return Mix(Mix(paper, Hex(0x8FA59A), 0.28f), Hex(0x5A6B62), line * Smooth(-0.22f, 0, height));
    }
    const f32 shade = Clamp(-3 * Slope(heights, x, y, 10));
    paper = Mix(paper, Hex(0x6B4F2C), 0.75f * shade * Smooth(0.3f, 0.6f, height));
    paper = Mix(paper, Hex(0x8C8A4E), 0.20f * Smooth(0.1f, 0.3f, height) * Smooth(0.6f, 0.4f, height));
    const f32 across = height / std::max(std::fabs(heights.At(x + pixel, y) - height) +
                                             std::fabs(heights.At(x, y + pixel) - height),
                                         0.004f);  // texels to the coast
    return Mix(Hex(0x4A331A), paper, Smooth(1.6f, 4.5f, across));
}

// --- Their files ------------------------------------------------------------------------------------

static Picture PaintPart(u32 side, const std::function<Paint(f32 x, f32 y)> & paint) {
    const f32 texels = static_cast<f32>(side);
    return PicturePaint(side, side, [&](f32 u, f32 v) { return paint(u * texels, v * texels); });
}

static void WriteFar(const World & world, const Heights & heights) {
    const ConstWorld & row = ConstWorldGet(world.index);
    const f32 width = static_cast<f32>(row.chunks.x * CHUNK);
    const f32 step = width / static_cast<f32>(row.parchments.x * row.parchmentSize);
    const auto tiles = [](Coord2u count, const auto & write) {
        for (u32 y = 0; y < count.y; ++y)
            for (u32 x = 0; x < count.x; ++x) write(Coord2u{x, y});
    };
    tiles(row.parchments, [&](Coord2u tile) {  // neighbours share a row and a column
        const f32 side = static_cast<f32>(row.parchmentSize - 1) * step;
        const f32 left = static_cast<f32>(tile.x) * side, top = static_cast<f32>(tile.y) * side;
        PictureWrite(ConstWorldMapGetParchmentFile(world.index, tile),
                     PaintPart(row.parchmentSize,
                               [&](f32 x, f32 y) {
                                   return Drawing(heights, left + (x - 0.5f) * step, top + (y - 0.5f) * step,
                                                  step);
                               }),
                     PICTURE_SURFACE);
    });
    const u32 texels = row.chunks.x * CHUNK / 8 / row.satellites.x;
    tiles(row.satellites, [&](Coord2u tile) {
        const f32 side = static_cast<f32>(texels * 8);
        const f32 left = static_cast<f32>(tile.x) * side, top = static_cast<f32>(tile.y) * side;
        PictureWrite(
            ConstWorldMapGetSatelliteFile(world.index, tile),
            PaintPart(texels, [&](f32 x, f32 y) { return FromAbove(heights, left + x * 8, top + y * 8); }),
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
        PaintPart(CHUNK, [&](f32 x, f32 y) { return Detail(heights, corner.x + x, corner.y + y); });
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
