#include "engine/map/zones/zonefield.h"
#include "base/rtl/random.h"
#include "engine/gr/math/grvec.h"
#include "engine/map/terrain/terrain.h"
#include <array>
#include <bit>
#include <cmath>

ZoneField::ZoneField(const Rect2f & mapRect, const ZoneData & data,
                     const u32 (&windowSides)[ZONE_LEVEL_COUNT])
    : m_mapRect(mapRect), m_data(data) {
    constexpr u32 NEIGHBOURS = 2;  // cells that lower levels query beyond the window
    for (u32 i = 0; i < ZONE_LEVEL_COUNT; ++i) {
        const u32 cellsPerSide = windowSides[i] ? std::bit_ceil(windowSides[i] + NEIGHBOURS) : 0;
        m_levels[i].indexMask = cellsPerSide - 1;
        m_levels[i].cells = std::vector<ZoneCell>(cellsPerSide * cellsPerSide);
    }
}

void ZoneField::SetTerrain(const TerrainRecord * terrain) {
    m_terrain = terrain;
    for (Level & level : m_levels) level.cells = std::vector<ZoneCell>(level.cells.size());
}

const ZoneCell & ZoneField::GetOrGenerateCell(u32 level, const Coord2i & coord) {
    Level & grid = m_levels[level];
    const u32 column = static_cast<u32>(coord.x) & grid.indexMask,
              row = static_cast<u32>(coord.y) & grid.indexMask;
    ZoneCell & cell = grid.cells[row * (grid.indexMask + 1) + column];
    if (cell.coord.x == coord.x && cell.coord.y == coord.y) return cell;
    ZonePlant plants[ZONE_PLANTS_PER_CELL];
    ZoneCell newCell;
    GenerateCell(level, coord, &newCell, plants);
    if (newCell.count) {
        newCell.plants = std::make_unique<ZonePlant[]>(newCell.count);
        std::move(plants, plants + newCell.count, newCell.plants.get());
    }
    return cell = std::move(newCell);
}

// --- Patterns ---------------------------------------------------------------------------------------

constexpr u32 NOISE_SIDE = 16;

// Constant pseudo-random numbers from 0 to 1.
static constexpr std::array<f32, NOISE_SIDE * NOISE_SIDE> NOISE = [] {
    constexpr f32 FIRST_VALUES[] = {0.0607f, 0.5044f, 0.0287f, 0.6449f, 0.9366f, 0.6452f, 0.6232f, 0.2550f};
    std::array<f32, NOISE_SIDE * NOISE_SIDE> noise = {};
    u32 state = 0x2545F491;
    for (f32 & value : noise) {
        state = state * 1664525 + 1013904223;
        value = static_cast<f32>(state >> 8) / 16777216;
    }
    for (u32 i = 0; i < ArrayLength(FIRST_VALUES); ++i) noise[i] = FIRST_VALUES[i];
    return noise;
}();

static f32 GetNoise(const Coord2i & coord, f32 scale) {
    const f32 u = scale * static_cast<f32>(coord.x), v = scale * static_cast<f32>(coord.y);
    const i32 column = MathFloorToInt(u), row = MathFloorToInt(v);
    const f32 fractionU = u - static_cast<f32>(column), fractionV = v - static_cast<f32>(row);
    const auto valueAt = [&](i32 x, i32 y) {
        constexpr u32 MASK = NOISE_SIDE - 1;
        return NOISE[(static_cast<u32>(row + y) & MASK) * NOISE_SIDE + (static_cast<u32>(column + x) & MASK)];
    };
    const auto interpolate = [](f32 a, f32 b, f32 t) { return a + (b - a) * t; };
    return interpolate(interpolate(valueAt(0, 0), valueAt(1, 0), fractionU),
                       interpolate(valueAt(0, 1), valueAt(1, 1), fractionU), fractionV);
}

static f32 GetPatternValue(u32 pattern, const Coord2i & coord, RandomStream * random) {
    switch (pattern) {
    case 0: return RandomStreamFloat(random);  // independent of the neighbours
    case 1: return GetNoise(coord, 0.5f) + GetNoise(coord, 0.125f);
    case 2: return 2 * GetNoise(coord, 0.5f);
    case 3: return 2.5f * GetNoise(coord, 0.5f);
    default: return 1;
    }
}

// --- Placement tests --------------------------------------------------------------------------------

bool ZoneField::IsTooCloseToLargerPlant(const Candidate & candidate) {
    constexpr u32 LOWER_LEFT = 0, LOWER_RIGHT = 1, ANY = ~0u;
    const auto hasPlantNear = [&](u32 level, const Coord2i & coord, u32 slot) {
        const ZoneCell & cell = GetOrGenerateCell(level, coord);
        for (u32 i = 0; i < cell.count; ++i) {
            const ZonePlant & plant = cell.plants[i];
            const f32 x = plant.position.x - candidate.point.x, y = plant.position.y - candidate.point.y;
            const f32 minDistance = candidate.radius + plant.layer->clearance;
            if ((slot == ANY || plant.slot == slot) && x * x + y * y < minDistance * minDistance) return true;
        }
        return false;
    };
    Coord2i coord = candidate.cell;
    for (u32 level = candidate.level + 1; level < ZONE_LEVEL_COUNT; ++level) {
        const u32 quarter = static_cast<u32>((coord.y & 1) << 1 | (coord.x & 1));
        coord = {coord.x >> 1, coord.y >> 1};
        if (hasPlantNear(level, coord, ANY)) return true;
        // Slot 0 is at the upper edge of its cell, slot 1 at the right edge.
        if (quarter == LOWER_RIGHT && hasPlantNear(level, {coord.x, coord.y - 1}, 0)) return true;
        if (quarter == LOWER_LEFT && hasPlantNear(level, {coord.x - 1, coord.y}, 1)) return true;
    }
    return false;
}

bool ZoneField::IsGroundSuitable(const Candidate & candidate) const {
    constexpr f32 DEEP_WATER = 120, SHORE_HEIGHT = 16;                 // distance from the water level
    constexpr f32 FLAT_COT_SQ = 2.9929001f, CLIFF_COT_SQ = 0.332929f;  // squared cotangents of the slope
    const Coord2f point = candidate.point;
    const Rect2f map = m_mapRect;
    if (!(point.x >= map.x0 && point.x < map.x1 && point.y >= map.y0 && point.y < map.y1)) return false;
    const auto toTileDown = [](f32 from, f32 to) { return MathFloorToUnsigned((to - from) / MAP_TILE_SIZE); };
    const auto toTileUp = [](f32 from, f32 to) { return MathCeilToUnsigned((to - from) / MAP_TILE_SIZE); };
    const f32 radius = candidate.radius + MAP_TILE_SIZE;
    const GrRectu tiles = {toTileDown(map.x0, std::max(point.x - candidate.radius, map.x0)),
                           toTileDown(std::min(point.y + candidate.radius, map.y1), map.y1),
                           toTileUp(map.x0, std::min(point.x + radius, map.x1)),
                           toTileUp(std::max(point.y - radius, map.y0), map.y1)};

    u32 kindCount;
    const u32 * kinds = TrnGetTileKinds(m_terrain, &kindCount);
    const u32 count = (tiles.x1 - tiles.x0) * (tiles.y1 - tiles.y0);
    auto id = TrnTileIds(m_terrain, tiles);
    for (u32 i = 0; i < count; ++i, ++id) {
        const u32 kind = *id < kindCount ? kinds[*id] : 0;
        if (kind & TRN_KIND_BARE && !(candidate.flags & ZONE_ON_BARE)) return false;
        if (!(kind & TRN_KIND_PLANTED) && candidate.flags & ZONE_ON_PLANTED) return false;
    }
    auto height = TrnHeights(m_terrain, tiles);
    for (u32 i = 0; i < count && !(candidate.flags & ZONE_AT_ANY_HEIGHT); ++i, ++height) {
        const bool isUnsuitable = candidate.flags & ZONE_DEEP ? *height < candidate.waterZ + DEEP_WATER
                                  : candidate.flags & (ZONE_AFLOAT | ZONE_BELOW)
                                      ? *height < candidate.waterZ
                                      : *height > candidate.waterZ - SHORE_HEIGHT;
        if (isUnsuitable) return false;
    }
    if (!(candidate.flags & (ZONE_ON_FLAT | ZONE_ON_CLIFFS))) return true;
    const Coord3f n = TrnQueryPointNormal(m_terrain, point);
    const f32 horizontalSq = n.x * n.x + n.y * n.y, verticalSq = n.z * n.z;
    return candidate.flags & ZONE_ON_FLAT ? verticalSq >= FLAT_COT_SQ * horizontalSq
                                          : verticalSq <= CLIFF_COT_SQ * horizontalSq;
}

// --- Orientation and scale --------------------------------------------------------------------------

static ModelOrientation GetOrientation(const TerrainRecord * terrain, const Coord2f & point, u32 flags,
                                       f32 angle) {
    constexpr f32 NORMAL_WEIGHT = 0.35f;
    const ModelOrientation upright = {{std::sin(angle), std::cos(angle), 0}, {0, 0, -1}};
    if (!(flags & (ZONE_ON_CLIFFS | ZONE_ALIGN_TO_SLOPE | ZONE_LEAN_TO_SLOPE))) return upright;
    Coord3f normal = TrnQueryPointNormal(terrain, point);
    if (flags & ZONE_ON_CLIFFS) {
        const Coord3f outward = MathNormalizeCopy({normal.x, normal.y, 0});
        return outward.x || outward.y ? ModelOrientation{outward, upright.up} : upright;
    }
    if (!(flags & ZONE_ALIGN_TO_SLOPE))
        normal = {NORMAL_WEIGHT * normal.x, NORMAL_WEIGHT * normal.y,
                  NORMAL_WEIGHT * normal.z - (1 - NORMAL_WEIGHT)};
    MathNormalize(&normal);
    const Coord3f side = MathNormalizeCopy(MathVecCross(normal, upright.forward));
    if (!side.x && !side.y && !side.z) return upright;
    const Coord3f forward = MathNormalizeCopy(MathVecCross(side, normal));
    // ModelOrientation has rows 2 and 3 of the matrix whose columns are forward, side and normal.
    return {{forward.y, side.y, normal.y}, {forward.z, side.z, normal.z}};
}

static f32 GetRandomScale(const ZoneLayer & layer, u32 flags, RandomStream * random) {
    constexpr f32 STEPS = 250;
    if (!layer.scaleVariation) return 1;
    const f32 randomFraction = RandomStreamFloat(random);
    const f32 deviation = flags & ZONE_SCALE_DOWN_ONLY ? randomFraction - 1 : 2 * randomFraction - 1;
    return MathRound((layer.scaleVariation * deviation + 1) * STEPS) / STEPS;
}

// --- Generation -------------------------------------------------------------------------------------

// Returns a position at which the plant is completely inside the slot.
static Coord2f PickPoint(const ZoneLayer & layer, const Coord2f & slotCorner, f32 slotSize,
                         RandomStream * random) {
    constexpr u32 REGULAR_PATTERN = 4;  // plants are not displaced randomly
    const f32 freeSpace = slotSize - 2 * layer.radius;
    const auto pickOffset = [&] {
        return layer.pattern == REGULAR_PATTERN ? freeSpace : RandomStreamFloat(random) * freeSpace;
    };
    const f32 offsetX = pickOffset(), offsetY = pickOffset();
    return {slotCorner.x + offsetX + layer.radius, slotCorner.y + offsetY + layer.radius};
}

static const ZoneEntry * PickEntry(const ZoneData & data, const ZoneLayer & layer, f32 chance) {
    const ZoneEntry * entry = data.entries.Data() + layer.firstEntry;
    for (u32 remaining = layer.entryCount - 1; remaining && entry->cumulativeChance < chance; --remaining)
        ++entry;
    return entry;
}

void ZoneField::PlacePlant(const Candidate & candidate, RandomStream * random, ZonePlant * plant) const {
    constexpr f32 TWO_PI = 6.2831855f;
    const Coord2f point = candidate.point;
    f32 altitude = candidate.waterZ;
    if (!(candidate.flags & ZONE_AFLOAT)) TrnQueryAltitude(m_terrain, {point, 0}, &altitude, nullptr);
    plant->position = {point.x, point.y, altitude};
    plant->orientation =
        GetOrientation(m_terrain, point, candidate.flags, RandomStreamFloat(random) * TWO_PI);
    plant->scale = candidate.level ? GetRandomScale(*plant->layer, candidate.flags, random) : 1;
}

void ZoneField::GenerateCell(u32 level, const Coord2i & coord, ZoneCell * cell, ZonePlant * plants) {
    static constexpr Coord2f SLOTS[ZONE_PLANTS_PER_CELL] = {
        {0.6f, 0.8f}, {0.8f, 0.2f}, {0.4f, 0.4f}, {0, 0.6f}, {0.2f, 0}};
    constexpr f32 SLOT_SIZE = 0.4f;
    const f32 size = ZoneCellSize(level);
    const Coord2f corner = {static_cast<f32>(coord.x) * size, static_cast<f32>(coord.y) * size};
    const Rect2f rect = {corner.x, corner.y, corner.x + size, corner.y + size};
    cell->coord = coord;
    cell->count = 0;
    u32 usedSlots = 0;  // bit per slot
    if (!m_terrain) return;
    for (const ZoneArea & area : m_data.areas) {
        const ZoneCoverage coverage = ZoneAreaGetCoverage(m_data, area, rect);
        if (coverage == ZONE_OUTSIDE) continue;
        for (u32 i = 0; i < area.layerCount; ++i) {
            const ZoneLayer & layer = m_data.layers[area.firstLayer + i];
            if (layer.level != level || !layer.entryCount) continue;
            const u32 x = static_cast<u32>(coord.x), y = static_cast<u32>(coord.y);
            RandomStream random;
            RandomStreamInit(&random, (((((x << 4) ^ y) << 8) ^ level) << 12) ^ area.seed);
            const Coord2i patternCoord = {coord.x ^ static_cast<i32>(area.seed),
                                          coord.y ^ static_cast<i32>(area.seed)};
            for (u32 slot = 0; slot < ZONE_PLANTS_PER_CELL; ++slot) {
                if (usedSlots >> slot & 1) continue;
                const f32 patternValue = GetPatternValue(layer.pattern, patternCoord, &random);
                if (patternValue > 1 || layer.density * patternValue < RandomStreamFloat(&random)) continue;
                const Coord2f slotCorner = {corner.x + size * SLOTS[slot].x, corner.y + size * SLOTS[slot].y},
                              point = PickPoint(layer, slotCorner, SLOT_SIZE * size, &random);
                Candidate candidate = {.level = level,
                                       .cell = coord,
                                       .point = point,
                                       .radius = layer.radius,
                                       .waterZ = area.waterZ,
                                       .flags = 0};
                if (coverage != ZONE_INSIDE && !ZoneAreaContains(m_data, area, {point, layer.radius}))
                    continue;
                if (IsTooCloseToLargerPlant(candidate)) continue;
                const ZoneEntry * const entry = PickEntry(m_data, layer, RandomStreamFloat(&random));
                candidate.flags = entry->flags;
                if (!IsGroundSuitable(candidate)) continue;

                ZonePlant & plant = plants[cell->count++];
                usedSlots |= 1u << slot;
                plant.slot = slot;
                plant.layer = &layer;
                plant.entry = entry;
                PlacePlant(candidate, &random, &plant);
            }
        }
    }
}
