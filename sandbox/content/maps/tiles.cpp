// Textures of the ground. A texel is nearly a unit wide, so joints, pebbles and blades are only one or two texels wide.
#include "sandbox/builder/map/mapfile.h"
#include "sandbox/content/maps/art.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/objects/deck.h"
#include <algorithm>

namespace {

constexpr f32 TWO_PI = 6.2831853f;

struct Relief {
    Color color;
    f32 height;  // units
};
using ReliefPainter = std::function<Relief(f32 u, f32 v, u32 variant)>;

// Writes a texture with the light of a sun in the north-west.
void WriteRelief(u32 fileId, const ReliefPainter & paint) {
    MapTileWrite(fileId, [=](f32 u, f32 v, u32 variant) {
        constexpr f32 STEP = 0.5f / MAP_TILE_TEXELS, CONTRAST = 0.38f;
        const auto heightAt = [&](f32 x, f32 y) {
            return paint(x - std::floor(x), y - std::floor(y), variant).height;
        };
        const f32 slope = heightAt(u + STEP, v + STEP) - heightAt(u - STEP, v - STEP);
        return paint(u, v, variant).color * std::clamp(1 + CONTRAST * slope, 0.55f, 1.45f);
    });
}

// A detail in a cell of a grid. Those near the edge are equal for all variants, also if a tile is rotated.
struct Detail {
    f32 x, y;  // of the painted point, relative to the detail, in cells
    u32 id, seed;
    bool isAtEdge, isRotated;

    f32 Random(u32 i) const { return HashFraction(id, i, seed); }
};

// Calls visit(detail) for the details around a point.
template <class F>
void VisitDetails(f32 u, f32 v, u32 variant, i32 cells, u32 seed, const F & visit) {
    const f32 x = u * static_cast<f32>(cells), y = v * static_cast<f32>(cells);
    for (i32 i = 0; i < 9; ++i) {
        const i32 column = static_cast<i32>(x) + i % 3 - 1, row = static_cast<i32>(y) + i / 3 - 1,
                  tileColumn = (column + cells) % cells, tileRow = (row + cells) % cells;
        const i32 index = tileRow * cells + tileColumn, rotatedIndex = cells * cells - 1 - index;
        Detail detail = {};
        detail.isAtEdge = std::min({tileColumn, tileRow, cells - 1 - tileColumn, cells - 1 - tileRow}) == 0;
        detail.isRotated = detail.isAtEdge && rotatedIndex < index;
        detail.id = static_cast<u32>(detail.isRotated ? rotatedIndex : index);
        detail.seed = detail.isAtEdge ? seed : seed + 1 + variant;
        const f32 side = detail.isRotated ? -0.8f : 0.8f;
        detail.x = x - static_cast<f32>(column) - 0.5f - side * (detail.Random(0) - 0.5f);
        detail.y = y - static_cast<f32>(row) - 0.5f - side * (detail.Random(1) - 0.5f);
        visit(detail);
    }
}

// Half-buried stones of different sizes.
void AddPebbles(Relief * ground, f32 u, f32 v, u32 variant, i32 cells, f32 density, const Color & color,
                u32 seed) {
    const f32 cellSize = MAP_TILE_SIZE / static_cast<f32>(cells);
    VisitDetails(u, v, variant, cells, seed, [&](const Detail & pebble) {
        if (pebble.Random(2) > (pebble.isAtEdge ? 0.5f * density : density)) return;
        const f32 radius = 0.16f + 0.3f * pebble.Random(3) * pebble.Random(4), angle = pebble.Random(5) * 3,
                  along = pebble.x * std::cos(angle) + pebble.y * std::sin(angle),
                  across = pebble.y * std::cos(angle) - pebble.x * std::sin(angle);
        const f32 distance = std::hypot(along, across * 1.35f) / radius;
        if (distance > 1.25f) return;
        const f32 cover = SmoothStep(1.2f, 0.85f, distance);
        ground->color = Mix(ground->color * (1 - 0.35f * SmoothStep(1.25f, 1, distance)),
                            color * (0.75f + 0.5f * pebble.Random(6)), cover);
        ground->height += 0.7f * radius * cellSize * std::sqrt(Clamp(1 - distance * distance));
    });
}

// --- Paving -----------------------------------------------------------------------------------------

struct Paving {
    i32 columns, rows;  // rows: odd, or 0 for irregular slabs
    Color dark, light, joint, moss;
    f32 jointWidth;  // units
};

struct PavingStone {
    f32 x, y;          // of the painted point, relative to the stone, 0 to 1
    f32 edgeDistance;  // from the nearest joint, in units
    u32 column, row;
    bool isAtEdge;  // continues on the next tile, and is equal for all variants
};

PavingStone FindSlab(const Paving & paving, f32 u, f32 v, u32 variant) {
    f32 minDistance = 9, nextDistance = 9;
    PavingStone nearest = {};
    constexpr u32 SEED = 170;
    VisitDetails(u, v, variant, paving.columns, SEED, [&](const Detail & slab) {
        const f32 x = std::fabs(slab.x), y = std::fabs(slab.y),
                  distance =
                      0.6f * std::max(x, y) + 0.4f * std::hypot(x, y);  // between a square and a circle
        if (distance >= minDistance) {
            nextDistance = std::min(nextDistance, distance);
            return;
        }
        nextDistance = minDistance, minDistance = distance;
        nearest = {slab.x + 0.5f, slab.y + 0.5f, 0, slab.id, slab.seed, slab.isAtEdge};
    });
    nearest.edgeDistance =
        (nextDistance - minDistance) * 0.5f * MAP_TILE_SIZE / static_cast<f32>(paving.columns);
    return nearest;
}

PavingStone FindPavingStone(const Paving & paving, f32 u, f32 v, u32 variant) {
    if (!paving.rows) return FindSlab(paving, u, v, variant);
    const f32 rows = static_cast<f32>(paving.rows), columns = static_cast<f32>(paving.columns);
    const f32 bend = 0.03f * MapTileEdgeFade(u, v) * (MapTileNoise(u, v, variant, 9, 2, 5) - 0.5f);
    // The heights of rows and the offsets of their joints are symmetric, so that they also match in rotated tiles.
    const f32 y = Clamp(v + 0.022f * std::sin(2 * TWO_PI * v) + bend) * rows,
              row = std::min(std::floor(y), rows - 1),
              offset = 0.5f + 0.4f * (row - (rows - 1) / 2) + columns, x = (u + bend) * columns + offset;
    const auto isAtEdge = [&, edgeColumn = static_cast<i32>(offset)](i32 column) {
        return (column - edgeColumn) % paving.columns == 0;
    };
    const auto getJoint = [&](i32 column) {
        const f32 shift = HashFraction(static_cast<u32>(column), static_cast<u32>(row), 7 + variant) - 0.5f;
        return static_cast<f32>(column) + (isAtEdge(column) || isAtEdge(column - 1) ? 0 : 0.5f * shift);
    };
    i32 column = static_cast<i32>(x);
    if (x < getJoint(column)) --column;
    if (x >= getJoint(column + 1)) ++column;
    const f32 left = getJoint(column), right = getJoint(column + 1),
              across = std::min(x - left, right - x) * MAP_TILE_SIZE / columns,
              down = std::min(y - row, row + 1 - y) * MAP_TILE_SIZE / rows;
    constexpr f32 CORNER = 3.2f;
    const f32 corner = CORNER - std::hypot(std::max(CORNER - across, 0.0f), std::max(CORNER - down, 0.0f));
    return {(x - left) / (right - left),
            y - row,
            std::min({across, down, corner}),
            static_cast<u32>(column % paving.columns),
            static_cast<u32>(row),
            isAtEdge(column)};
}

Relief PavingRelief(const Paving & paving, f32 u, f32 v, u32 variant) {
    const PavingStone stone = FindPavingStone(paving, u, v, variant);
    const u32 seed = stone.isAtEdge ? 3 : 4 + variant;
    const f32 shade = HashFraction(stone.column, stone.row, seed),
              warmth = HashFraction(stone.column, stone.row, seed + 10) - 0.5f;
    const f32 grain = MapTileNoise(u, v, variant, 56, 1, 21), stains = MapTileNoise(u, v, variant, 14, 3, 23),
              chips = MapTileNoise(u, v, variant, 28, 2, 22) - 0.5f,
              distance = stone.edgeDistance + 1.4f * chips - paving.jointWidth / 2;

    const f32 crackAngle = 3 * warmth + 1.6f,
              crackDistance = (stone.x - 0.5f) * std::cos(crackAngle) +
                              (stone.y - 0.5f) * std::sin(crackAngle) +
                              0.5f * (MapTileNoise(u, v, variant, 20, 2, 24) - 0.5f);
    const bool isCracked = shade > 0.75f && !stone.isAtEdge;
    const f32 crack = isCracked ? SmoothStep(0.05f, 0.01f, std::fabs(crackDistance)) : 0;

    Color color = Mix(paving.dark, paving.light, 0.25f + 0.5f * shade + 0.9f * (stains - 0.5f)) *
                  ((0.86f + 0.28f * grain) * (1 - 0.35f * crack));
    color.r *= 1 + 0.07f * warmth, color.b *= 1 - 0.09f * warmth;
    const f32 moss = SmoothStep(0.48f, 0.62f, MapTileNoise(u, v, variant, 9, 2, 25));
    const Color filling = Mix(paving.joint, paving.moss, moss) * (0.75f + 0.5f * grain);
    return {Mix(filling, color, SmoothStep(-0.3f, 0.7f, distance)),
            1.3f * SmoothStep(-0.4f, 1.8f, distance) + 0.5f * grain + 0.9f * stains - 0.5f * crack};
}

// --- Grass ------------------------------------------------------------------------------------------

struct Meadow {
    Color soil, dark, light;
    f32 density = 1;
    u32 seed;
};

// Blades seen from above. Of those that cross, the last one covers the others.
Color GrassColor(const Meadow & meadow, f32 u, f32 v, u32 variant) {
    constexpr i32 CELLS = 30;
    const f32 tufts = MapTileNoise(u, v, variant, 13, 2, meadow.seed + 9);
    Color color = meadow.soil * (0.8f + 0.4f * MapTileNoise(u, v, variant, 56, 1, meadow.seed));
    for (u32 layer = 0; layer < 3; ++layer)
        VisitDetails(u, v, variant, CELLS, meadow.seed + 20 * layer, [&](const Detail & blade) {
            if (blade.Random(2) > meadow.density * (0.45f + tufts)) return;
            const f32 angle = TWO_PI * blade.Random(3) + (blade.isRotated ? TWO_PI / 2 : 0),
                      length = 0.55f + 0.4f * blade.Random(4);
            const f32 along = blade.x * std::cos(angle) + blade.y * std::sin(angle),
                      across = blade.y * std::cos(angle) - blade.x * std::sin(angle) +
                               0.3f * along * along * (blade.Random(5) - 0.5f);
            const f32 position = std::clamp(along / length, -0.3f, 1.0f),
                      distance = std::hypot(along - position * length, across),
                      cover = SmoothStep(0.34f, 0.1f, distance + 0.1f * position);
            const f32 shade = 0.15f + 0.25f * static_cast<f32>(layer) + 0.35f * blade.Random(6) +
                              0.25f * position + 0.5f * (tufts - 0.5f);
            color = Mix(color, Mix(meadow.dark, meadow.light, shade), cover);
        });
    return color;
}

Relief GrassRelief(const Meadow & meadow, f32 u, f32 v, u32 variant) {
    constexpr f32 HEIGHT = 3;  // blades are lit evenly
    return {GrassColor(meadow, u, v, variant), HEIGHT};
}

Relief HeathRelief(f32 u, f32 v, u32 variant) {  // with some flowers
    constexpr Meadow TWIGS = {{0.24f, 0.20f, 0.13f}, {0.24f, 0.21f, 0.14f}, {0.52f, 0.43f, 0.30f}, 0.9f, 268};
    Relief relief = GrassRelief(TWIGS, u, v, variant);
    const f32 flowers = 0.8f * SmoothStep(0.34f, 0.62f, MapTileNoise(u, v, variant, 48, 1, 132));
    const Color purple = Color{1.22f, 0.80f, 1.05f} * (0.5f * (relief.color.r + relief.color.g));
    relief.color = Mix(relief.color, purple, flowers);
    return relief;
}

// --- Bare ground ------------------------------------------------------------------------------------

Relief SandRelief(f32 u, f32 v, u32 variant) {
    const f32 bend = 0.9f * MapTileEdgeFade(u, v) * (MapTileNoise(u, v, variant, 5, 2, 3) - 0.5f),
              ripple = std::cos((v * 9 + bend) * TWO_PI);
    const f32 grains = MapTileNoise(u, v, variant, 56, 1, 6), soft = MapTileNoise(u, v, variant, 18, 3, 4);
    Relief relief = {Mix({0.62f, 0.54f, 0.39f}, {0.74f, 0.66f, 0.50f}, 0.5f + 0.7f * (soft - 0.5f)) *
                         (0.92f + 0.16f * grains),
                     0.16f * ripple + 0.55f * grains + 1.4f * soft};
    AddPebbles(&relief, u, v, variant, 17, 0.12f, {0.66f, 0.59f, 0.47f}, 8);
    return relief;
}

Relief DirtRelief(f32 u, f32 v, u32 variant) {
    const f32 soil = MapTileNoise(u, v, variant, 12, 3, 60), clods = MapTileNoise(u, v, variant, 34, 2, 62);
    Relief relief = {Mix({0.35f, 0.29f, 0.20f}, {0.53f, 0.45f, 0.33f}, soil) * (0.84f + 0.32f * clods),
                     2 * clods + 1.5f * soil};
    AddPebbles(&relief, u, v, variant, 28, 0.35f, {0.47f, 0.41f, 0.33f}, 64);
    AddPebbles(&relief, u, v, variant, 13, 0.3f, {0.48f, 0.43f, 0.35f}, 70);
    return relief;
}

Relief RockRelief(f32 u, f32 v, u32 variant) {
    const f32 bend = 1.6f * MapTileEdgeFade(u, v) * MapTileNoise(u, v, 0, 4, 3, 71),
              layers = std::cos((v * 8 + bend) * TWO_PI);
    const f32 cracks = SmoothStep(0.0f, 0.07f, std::fabs(MapTileNoise(u, v, variant, 12, 3, 72) - 0.5f)),
              facets = MapTileNoise(u, v, variant, 12, 3, 73), grain = MapTileNoise(u, v, variant, 48, 1, 74);
    return {Mix({0.33f, 0.31f, 0.27f}, {0.49f, 0.46f, 0.39f},
                Clamp(0.5f + 0.09f * layers + 0.9f * (facets - 0.5f))) *
                ((0.72f + 0.28f * cracks) * (0.88f + 0.24f * grain)),
            7 * facets + 1.2f * cracks + 0.5f * layers + grain};
}

Relief SnowRelief(f32 u, f32 v, u32 variant) {  // bluish in the hollows
    const f32 drifts = MapTileNoise(u, v, variant, 11, 3, 111),
              crystals = MapTileNoise(u, v, variant, 52, 1, 112);
    return {Mix({0.62f, 0.64f, 0.68f}, {0.76f, 0.76f, 0.74f},
                Clamp(0.5f + 0.9f * (drifts - 0.5f) + 0.25f * (crystals - 0.5f))),
            1.6f * drifts + 0.35f * crystals};
}

Relief AshRelief(f32 u, f32 v, u32 variant) {  // soot with pale flakes
    const f32 soot = MapTileNoise(u, v, variant, 11, 4, 102);
    Relief relief = {Mix({0.15f, 0.135f, 0.12f}, {0.38f, 0.35f, 0.31f}, soot), 4 * soot};
    AddPebbles(&relief, u, v, variant, 30, 0.3f, {0.40f, 0.37f, 0.33f}, 101);
    return relief;
}

// Patches of both.
ReliefPainter Blend(const ReliefPainter & first, const ReliefPainter & second, f32 softness, u32 seed) {
    return [=](f32 u, f32 v, u32 variant) {
        const Relief a = first(u, v, variant), b = second(u, v, variant);
        const f32 fraction =
            SmoothStep(0.49f - softness, 0.49f + softness, MapTileNoise(u, v, variant, 14, 3, seed));
        return Relief{Mix(a.color, b.color, fraction), Mix(a.height, b.height, fraction)};
    };
}

}  // namespace

void WriteGroundTiles() {
    const auto pave = [](const Paving & paving) {
        return [=](f32 u, f32 v, u32 variant) { return PavingRelief(paving, u, v, variant); };
    };
    const auto grow = [](const Meadow & meadow) {
        return [=](f32 u, f32 v, u32 variant) { return GrassRelief(meadow, u, v, variant); };
    };
    const auto dryGrass =
        grow({{0.34f, 0.32f, 0.17f}, {0.34f, 0.335f, 0.165f}, {0.50f, 0.48f, 0.26f}, 0.9f, 81});
    WriteRelief(TILE_SAND, SandRelief);
    WriteRelief(TILE_PAVING, pave({.columns = 5,
                                   .rows = 7,
                                   .dark = {0.41f, 0.39f, 0.36f},
                                   .light = {0.64f, 0.61f, 0.555f},
                                   .joint = {0.30f, 0.27f, 0.215f},
                                   .moss = {0.27f, 0.29f, 0.18f},
                                   .jointWidth = 1.6f}));
    WriteRelief(TILE_SANDSTONE, pave({.columns = 5,
                                      .rows = 0,
                                      .dark = {0.58f, 0.47f, 0.32f},
                                      .light = {0.70f, 0.58f, 0.40f},
                                      .joint = {0.50f, 0.40f, 0.25f},
                                      .moss = {0.52f, 0.43f, 0.28f},  // sand
                                      .jointWidth = 1}));
    MapTileWrite(TILE_PLANKS, DeckPlanks);
    WriteRelief(TILE_DIRT, DirtRelief);
    WriteRelief(TILE_ROCK, RockRelief);
    WriteRelief(TILE_SCREE, Blend(RockRelief, dryGrass, 0.07f, 121));
    WriteRelief(TILE_DRY_GRASS, dryGrass);
    WriteRelief(TILE_HEATH, HeathRelief);
    WriteRelief(TILE_MEADOW,
                grow({{0.31f, 0.33f, 0.15f}, {0.30f, 0.34f, 0.14f}, {0.44f, 0.47f, 0.23f}, 0.95f, 216}));
    WriteRelief(TILE_GRASS,
                grow({{0.25f, 0.29f, 0.13f}, {0.235f, 0.305f, 0.112f}, {0.385f, 0.45f, 0.203f}, 1, 204}));
    WriteRelief(TILE_THAW, Blend(HeathRelief, SnowRelief, 0.3f, 141));
    WriteRelief(TILE_SNOW, SnowRelief);
    WriteRelief(TILE_ASH, AshRelief);
}
