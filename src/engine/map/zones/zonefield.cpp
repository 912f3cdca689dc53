#include "engine/map/zones/zonefield.h"
#include "base/rtl/random.h"
#include "engine/gr/math/grvec.h"
#include "engine/map/terrain/terrain.h"
#include <array>
#include <bit>
#include <cmath>

ZoneField::ZoneField(const Rect2f & mapRect, const ZoneData & data, const u32 (&windows)[ZONE_LEVEL_COUNT])
    : m_mapRect(mapRect), m_data(data) {
    constexpr u32 NEIGHBOURS = 2;  // that smaller plants ask for
    for (u32 i = 0; i < ZONE_LEVEL_COUNT; ++i) {
        const u32 side = windows[i] ? std::bit_ceil(windows[i] + NEIGHBOURS) : 0;
        m_levels[i].mask = side - 1;
        m_levels[i].cells = std::vector<ZoneCell>(side * side);
    }
}

void ZoneField::SetTerrain(const TerrainRecord * terrain) {
    m_terrain = terrain;
    for (Level & level : m_levels) level.cells = std::vector<ZoneCell>(level.cells.size());
}

const ZoneCell & ZoneField::At(u32 level, const Coord2i & place) {
    Level & grid = m_levels[level];
    const u32 column = static_cast<u32>(place.x) & grid.mask, row = static_cast<u32>(place.y) & grid.mask;
    ZoneCell & cell = grid.cells[row * (grid.mask + 1) + column];
    if (cell.place.x == place.x && cell.place.y == place.y) return cell;
    ZonePlant plants[ZONE_PLANTS_PER_CELL];
    ZoneCell grown;
    Grow(level, place, &grown, plants);
    if (grown.count) {
        grown.plants = std::make_unique<ZonePlant[]>(grown.count);
        std::move(plants, plants + grown.count, grown.plants.get());
    }
    return cell = std::move(grown);
}

// --- Patterns ---------------------------------------------------------------------------------------

constexpr u32 NOISE_SIDE = 16;

// Any numbers from 0 to 1, as long as they stay the same.
static constexpr std::array<f32, NOISE_SIDE * NOISE_SIDE> NOISE = [] {
    constexpr f32 FIRST[] = {0.0607f, 0.5044f, 0.0287f, 0.6449f, 0.9366f, 0.6452f, 0.6232f, 0.2550f};
    std::array<f32, NOISE_SIDE * NOISE_SIDE> noise = {};
    u32 state = 0x2545F491;
    for (f32 & value : noise) {
        state = state * 1664525 + 1013904223;
        value = static_cast<f32>(state >> 8) / 16777216;
    }
    for (u32 i = 0; i < ArrayLength(FIRST); ++i) noise[i] = FIRST[i];
    return noise;
}();

static f32 Noise(const Coord2i & place, f32 scale) {
    const f32 u = scale * static_cast<f32>(place.x), v = scale * static_cast<f32>(place.y);
    const i32 column = MathFloorToInt(u), row = MathFloorToInt(v);
    const f32 fu = u - static_cast<f32>(column), fv = v - static_cast<f32>(row);
    const auto at = [&](i32 x, i32 y) {
        constexpr u32 MASK = NOISE_SIDE - 1;
        return NOISE[(static_cast<u32>(row + y) & MASK) * NOISE_SIDE + (static_cast<u32>(column + x) & MASK)];
    };
    const auto mix = [](f32 a, f32 b, f32 t) { return a + (b - a) * t; };
    return mix(mix(at(0, 0), at(1, 0), fu), mix(at(0, 1), at(1, 1), fu), fv);
}

static f32 PatternAt(u32 pattern, const Coord2i & place, RandomStream * random) {
    switch (pattern) {
    case 0: return RandomStreamFloat(random);
    case 1: return Noise(place, 0.5f) + Noise(place, 0.125f);
    case 2: return 2 * Noise(place, 0.5f);
    case 3: return 2.5f * Noise(place, 0.5f);
    default: return 1;
    }
}

// --- Whether a plant can stand somewhere ------------------------------------------------------------

bool ZoneField::IsNearLarger(const Spot & spot) {
    constexpr u32 LOWER_LEFT = 0, LOWER_RIGHT = 1, ANY = ~0u;
    const auto isNear = [&](u32 level, const Coord2i & place, u32 which) {
        const ZoneCell & cell = At(level, place);
        for (u32 i = 0; i < cell.count; ++i) {
            const ZonePlant & plant = cell.plants[i];
            const f32 x = plant.position.x - spot.point.x, y = plant.position.y - spot.point.y;
            const f32 least = spot.radius + plant.layer->clearance;
            if ((which == ANY || plant.place == which) && x * x + y * y < least * least) return true;
        }
        return false;
    };
    Coord2i place = spot.cell;
    for (u32 level = spot.level + 1; level < ZONE_LEVEL_COUNT; ++level) {
        const u32 quarter = static_cast<u32>((place.y & 1) << 1 | (place.x & 1));
        place = {place.x >> 1, place.y >> 1};
        if (isNear(level, place, ANY)) return true;
        // The first place of a cell lies at its upper edge, the second one at its right edge.
        if (quarter == LOWER_RIGHT && isNear(level, {place.x, place.y - 1}, 0)) return true;
        if (quarter == LOWER_LEFT && isNear(level, {place.x - 1, place.y}, 1)) return true;
    }
    return false;
}

bool ZoneField::IsGroundGood(const Spot & spot) const {
    constexpr f32 DEPTH = 120, DRY = 16;                 // units from the area's altitude
    constexpr f32 FLAT = 2.9929001f, CLIFF = 0.332929f;  // squares of the slope's cotangent
    const Coord2f point = spot.point;
    const Rect2f map = m_mapRect;
    if (!(point.x >= map.x0 && point.x < map.x1 && point.y >= map.y0 && point.y < map.y1)) return false;
    const auto down = [](f32 from, f32 to) { return MathFloorToUnsigned((to - from) / MAP_TILE_SIZE); };
    const auto up = [](f32 from, f32 to) { return MathCeilToUnsigned((to - from) / MAP_TILE_SIZE); };
    const f32 reach = spot.radius + MAP_TILE_SIZE;
    const GrRectu tiles = {down(map.x0, std::max(point.x - spot.radius, map.x0)),
                           down(std::min(point.y + spot.radius, map.y1), map.y1),
                           up(map.x0, std::min(point.x + reach, map.x1)),
                           up(std::max(point.y - reach, map.y0), map.y1)};

    u32 kindCount;
    const u32 * kinds = TrnGetTileKinds(m_terrain, &kindCount);
    const u32 count = (tiles.x1 - tiles.x0) * (tiles.y1 - tiles.y0);
    auto id = TrnTileIds(m_terrain, tiles);
    for (u32 i = 0; i < count; ++i, ++id) {
        const u32 kind = *id < kindCount ? kinds[*id] : 0;
        if (kind & TRN_KIND_BARE && !(spot.flags & ZONE_ON_BARE)) return false;
        if (!(kind & TRN_KIND_PLANTED) && spot.flags & ZONE_ON_PLANTED) return false;
    }
    auto height = TrnHeights(m_terrain, tiles);
    for (u32 i = 0; i < count && !(spot.flags & ZONE_AT_ANY_HEIGHT); ++i, ++height) {
        const bool isBad = spot.flags & ZONE_DEEP                    ? *height < spot.altitude + DEPTH
                           : spot.flags & (ZONE_AFLOAT | ZONE_BELOW) ? *height < spot.altitude
                                                                     : *height > spot.altitude - DRY;
        if (isBad) return false;
    }
    if (!(spot.flags & (ZONE_ON_FLAT | ZONE_ON_CLIFFS))) return true;
    const Coord3f n = TrnQueryPointNormal(m_terrain, point);
    const f32 lean = n.x * n.x + n.y * n.y, upright = n.z * n.z;
    return spot.flags & ZONE_ON_FLAT ? upright >= FLAT * lean : upright <= CLIFF * lean;
}

// --- How it stands ----------------------------------------------------------------------------------

static ModelRows FindRows(const TerrainRecord * terrain, const Coord2f & point, u32 flags, f32 angle) {
    constexpr f32 LEAN = 0.35f;
    const ModelRows upright = {{std::sin(angle), std::cos(angle), 0}, {0, 0, -1}};
    if (!(flags & (ZONE_ON_CLIFFS | ZONE_ALIGN_TO_SLOPE | ZONE_LEAN_TO_SLOPE))) return upright;
    Coord3f normal = TrnQueryPointNormal(terrain, point);
    if (flags & ZONE_ON_CLIFFS) {
        const Coord3f out = MathNormalizeCopy({normal.x, normal.y, 0});
        return out.x || out.y ? ModelRows{out, upright.up} : upright;
    }
    if (!(flags & ZONE_ALIGN_TO_SLOPE))
        normal = {LEAN * normal.x, LEAN * normal.y, LEAN * normal.z - (1 - LEAN)};
    MathNormalize(&normal);
    const Coord3f side = MathNormalizeCopy(MathVecCross(normal, upright.forward));
    if (!side.x && !side.y && !side.z) return upright;
    const Coord3f forward = MathNormalizeCopy(MathVecCross(side, normal));
    return {{forward.y, side.y, normal.y}, {forward.z, side.z, normal.z}};
}

static f32 FindScale(const ZoneLayer & layer, u32 flags, RandomStream * random) {
    constexpr f32 STEPS = 250;
    if (!layer.spread) return 1;
    const f32 chance = RandomStreamFloat(random);
    const f32 share = flags & ZONE_SCALE_DOWN_ONLY ? chance - 1 : 2 * chance - 1;
    return MathRound((layer.spread * share + 1) * STEPS) / STEPS;
}

// --- A cell -----------------------------------------------------------------------------------------

void ZoneField::Grow(u32 level, const Coord2i & place, ZoneCell * cell, ZonePlant * plants) {
    static constexpr Coord2f PLACES[ZONE_PLANTS_PER_CELL] = {
        {0.6f, 0.8f}, {0.8f, 0.2f}, {0.4f, 0.4f}, {0, 0.6f}, {0.2f, 0}};
    constexpr f32 ROOM = 0.4f, TURN = 6.2831855f;
    constexpr u32 ORDERED = 4;  // a pattern in which nothing is moved by chance
    const f32 size = ZoneCellSize(level);
    const Coord2f corner = {static_cast<f32>(place.x) * size, static_cast<f32>(place.y) * size};
    const Rect2f rect = {corner.x, corner.y, corner.x + size, corner.y + size};
    cell->place = place;
    cell->count = 0;
    u32 used = 0;  // a bit for each of the five places
    if (!m_terrain) return;
    for (const ZoneArea & area : m_data.areas) {
        const ZoneCoverage cover = ZoneAreaGetCoverage(m_data, area, rect);
        if (cover == ZONE_OUTSIDE) continue;
        for (u32 i = 0; i < area.layerCount; ++i) {
            const ZoneLayer & layer = m_data.layers[area.firstLayer + i];
            if (layer.level != level || !layer.entryCount) continue;
            const u32 x = static_cast<u32>(place.x), y = static_cast<u32>(place.y);
            RandomStream random;
            RandomStreamInit(&random, (((((x << 4) ^ y) << 8) ^ level) << 12) ^ area.seed);
            const Coord2i seeded = {place.x ^ static_cast<i32>(area.seed),
                                    place.y ^ static_cast<i32>(area.seed)};
            const f32 room = ROOM * size - 2 * layer.radius;
            for (u32 at = 0; at < ZONE_PLANTS_PER_CELL; ++at) {
                if (used >> at & 1) continue;
                const f32 share = PatternAt(layer.pattern, seeded, &random);
                if (share > 1 || layer.density * share < RandomStreamFloat(&random)) continue;
                const f32 right = layer.pattern == ORDERED ? room : RandomStreamFloat(&random) * room;
                const f32 up = layer.pattern == ORDERED ? room : RandomStreamFloat(&random) * room;
                const Coord2f point = {corner.x + size * PLACES[at].x + right + layer.radius,
                                       corner.y + size * PLACES[at].y + up + layer.radius};
                Spot spot = {level, place, point, layer.radius, area.altitude, 0};
                if (cover != ZONE_INSIDE && !ZoneAreaContains(m_data, area, {point, layer.radius})) continue;
                if (IsNearLarger(spot)) continue;
                const f32 chance = RandomStreamFloat(&random);
                const ZoneEntry * entry = m_data.entries.Data() + layer.firstEntry;
                for (u32 left = layer.entryCount - 1; left && entry->chance < chance; --left) ++entry;
                spot.flags = entry->flags;
                if (!IsGroundGood(spot)) continue;

                ZonePlant & plant = plants[cell->count++];
                used |= 1u << at;
                f32 altitude = area.altitude;
                if (!(entry->flags & ZONE_AFLOAT))
                    TrnQueryAltitude(m_terrain, {point, 0}, &altitude, nullptr);
                plant.position = {point.x, point.y, altitude};
                plant.rows = FindRows(m_terrain, point, entry->flags, RandomStreamFloat(&random) * TURN);
                plant.scale = level ? FindScale(layer, entry->flags, &random) : 1;
                plant.place = at;
                plant.layer = &layer;
                plant.entry = entry;
            }
        }
    }
}
