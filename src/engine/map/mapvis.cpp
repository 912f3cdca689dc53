// What may be seen from where the eye is.
//
// The ground in a window around the eye is a grid of cells, each with its highest and its lowest point. Rays run from the
// eye's cell to every cell of the window's border. Each carries the line of sight that the ground behind it leaves over:
// what reaches above that line is visible, and raises it. Where the ground does not change, neither does the result; each
// frame only cuts what the camera looks at out of it.
#include "engine/gr/view/grtrans.h"
#include "engine/map/mapint.h"
#include "engine/map/mapvisdata.h"
#include "engine/map/mapvisdebug.h"
#include "engine/map/terrain/terrain.h"
#include <cmath>
#include <cstring>
#include <iterator>
#include <limits>

namespace {
constexpr f32 ENDLESS = std::numeric_limits<f32>::infinity();
// Z of what lies outside the map: nothing is higher.
constexpr f32 NO_GROUND = -std::numeric_limits<f32>::max();
constexpr f32 CELL = MAP_TILE_SIZE * MAP_VIS_CELL_TILES;
constexpr i32 CELLS = MAP_VIS_CELLS;
constexpr i32 EYE_CHUNK = 12;   // of the window
constexpr u32 CACHE_SIDE = 26;  // chunks; the window and one more
constexpr u32 WORDS = MapVisWordsPerRow(0);

struct ChunkCells {
    MapVisCell cells[MAP_VIS_CHUNK_CELLS * MAP_VIS_CHUNK_CELLS];
    f32 highest;
    Coord2i chunk;
    bool isValid;
};

struct Visibility {
    u32 levels[MAP_VIEWS][MAP_VIS_LEVELS][CELLS * WORDS];  // what is seen now
    u32 reached[MAP_VIEWS][CELLS * WORDS];                 // ... if one turned around
    MapVisCell cells[CELLS * CELLS];
    ChunkCells cache[CACHE_SIDE * CACHE_SIDE];

    GrCullSpan rows[CELLS];       // what the camera looked at
    bool areLevelsBuilt = false;  // for it

    Coord2i first;           // chunk
    Coord2i eye;             // cell
    bool isOutside = false;  // it lies beside the map
    f32 startZ = ENDLESS;
    f32 waterZ = 0;
    f32 highest = ENDLESS;  // endless: nothing is known of the ground
    f32 margin = MAP_VIS_MARGIN;
    bool hasVisData = true;
};
}  // namespace

static Visibility & Get() {
    static Visibility * s_visibility = new Visibility();
    return *s_visibility;
}

// --- The ground -------------------------------------------------------------------------------------

static void MeasureChunk(const MapRecord & map, Coord2i chunk, ChunkCells * result) {
    constexpr u32 SIDE = MAP_CHUNK_TILES + 1, CELL_SIDE = MAP_VIS_CHUNK_CELLS;
    const u32 x0 = static_cast<u32>(chunk.x) * MAP_CHUNK_TILES,
              y0 = static_cast<u32>(chunk.y) * MAP_CHUNK_TILES;
    f32 heights[SIDE * SIDE];
    auto height = TrnHeights(map.terrain, {x0, y0, x0 + SIDE, y0 + SIDE});
    for (f32 & each : heights) {
        each = std::min(*height, 0.0f);  // water hides what lies below it
        ++height;
    }
    result->highest = ENDLESS;
    for (u32 i = 0; i < CELL_SIDE * CELL_SIDE; ++i) {
        const f32 * corner =
            heights + i / CELL_SIDE * MAP_VIS_CELL_TILES * SIDE + i % CELL_SIDE * MAP_VIS_CELL_TILES;
        f32 top = ENDLESS, bottom = -ENDLESS;
        for (u32 y = 0; y <= MAP_VIS_CELL_TILES; ++y) {
            for (u32 x = 0; x <= MAP_VIS_CELL_TILES; ++x) {
                top = std::min(top, corner[y * SIDE + x]);
                bottom = std::max(bottom, corner[y * SIDE + x]);
            }
        }
        result->cells[i] = {top - Get().margin, bottom};
        result->highest = std::min(result->highest, top - Get().margin);
    }
    if (map.visData && Get().hasVisData)
        MapVisDataApply(map.visData, {static_cast<u32>(chunk.x), static_cast<u32>(chunk.y)}, result->cells);
    result->chunk = chunk;
    result->isValid = true;
}

static void MeasureWindow(const MapRecord & map) {
    Visibility & vis = Get();
    const Coord2u dims = TrnGetDims(map.terrain);
    std::fill(std::begin(vis.cells), std::end(vis.cells), MapVisCell{NO_GROUND, NO_GROUND});
    vis.highest = ENDLESS;
    for (i32 y = 0; y < static_cast<i32>(MAP_VIS_CHUNKS); ++y) {
        for (i32 x = 0; x < static_cast<i32>(MAP_VIS_CHUNKS); ++x) {
            const Coord2i chunk = {vis.first.x + x, vis.first.y + y};
            if (chunk.x < 0 || chunk.y < 0 || chunk.x >= static_cast<i32>(dims.x / MAP_CHUNK_TILES) ||
                chunk.y >= static_cast<i32>(dims.y / MAP_CHUNK_TILES))
                continue;
            ChunkCells & cached = vis.cache[static_cast<u32>(chunk.x) % CACHE_SIDE +
                                            static_cast<u32>(chunk.y) % CACHE_SIDE * CACHE_SIDE];
            if (!cached.isValid || cached.chunk != chunk) MeasureChunk(map, chunk, &cached);
            constexpr i32 SIDE = MAP_VIS_CHUNK_CELLS;
            for (i32 row = 0; row < SIDE; ++row)
                MemCopy(&vis.cells[(y * SIDE + row) * CELLS + x * SIDE], &cached.cells[row * SIDE],
                        SIDE * sizeof(MapVisCell));
            vis.highest = std::min(vis.highest, cached.highest);
        }
    }
    constexpr MapVisCell BORDER = {-ENDLESS, -ENDLESS};  // each ray ends there
    for (i32 i = 0; i < CELLS; ++i)
        for (const i32 at : {i, (CELLS - 1) * CELLS + i, i * CELLS, i * CELLS + CELLS - 1})
            vis.cells[at] = BORDER;
}

// --- Rays -------------------------------------------------------------------------------------------

namespace {
// From corner to corner of the cells. Each step goes one cell along the longer axis, and where the line changes rows there, it
// also visits the cell beside.
class Ray {
public:
    Ray(const Coord2i & from, const Coord2i & to) : m_at(from), m_to(to) {}
    u32 Cast();  // gives the first step at which something was hidden

private:
    bool Visit(i32 x, i32 y);  // false: it ends there

    static constexpr u32 NEVER = ~0u;

    Visibility & m_vis = Get();
    Coord2i m_at;
    Coord2i m_to;
    f32 m_stopZ = std::min(m_vis.startZ, m_vis.highest - 1);
    f32 m_lineZ = ENDLESS;
    f32 m_slope = ENDLESS;
    u32 m_steps = 0;
    u32 m_hidden = NEVER;
    bool m_isBelowWater = false;
};
}  // namespace

bool Ray::Visit(i32 x, i32 y) {
    x = std::clamp(x, 0, CELLS - 1);
    y = std::clamp(y, 0, CELLS - 1);
    const MapVisCell & cell = m_vis.cells[y * CELLS + x];
    const u32 word = static_cast<u32>(y) * WORDS + static_cast<u32>(x) / 32, bit = 1u << (x % 32);
    // From there one looks onto the map, and the sea around it.
    if (cell.bottom == NO_GROUND && m_vis.isOutside) {
        m_vis.reached[MAP_VIEW_REFLECTION][word] |= bit;
        return true;
    }
    if (m_lineZ <= cell.top) {
        m_hidden = std::min(m_hidden, m_steps);
        return true;
    }
    if (m_lineZ > cell.bottom) {  // all of it rises above the line
        if (cell.bottom <= m_stopZ) {
            // The sky beyond the map's end is mirrored too.
            if (cell.bottom == NO_GROUND && m_slope > 0) m_vis.reached[MAP_VIEW_REFLECTION][word] |= bit;
            return false;
        }
        m_slope = (cell.bottom - m_vis.startZ) / static_cast<f32>(m_steps);
        m_lineZ = cell.bottom;
    }
    m_isBelowWater |= m_lineZ >= m_vis.waterZ;
    m_vis.reached[MAP_VIEW_NORMAL][word] |= bit;
    if (m_isBelowWater) m_vis.reached[MAP_VIEW_REFLECTION][word] |= bit;
    return true;
}

u32 Ray::Cast() {
    const Coord2i way = {m_to.x - m_at.x, m_to.y - m_at.y};
    const bool isAlongX = std::abs(way.y) <= std::abs(way.x);
    // The cell that lies before a corner, in each quarter; the second one when the line changes rows.
    struct Offsets {
        Coord2i alongX;
        Coord2i alongY;
        Coord2i second;
    };
    const Offsets offsets = way.x > 0 && way.y >= 0   ? Offsets{{-1, 0}, {0, -1}, {-1, 0}}
                            : way.x <= 0 && way.y > 0 ? Offsets{{0, 0}, {-1, -1}, {-1, -1}}
                            : way.x < 0 && way.y <= 0 ? Offsets{{0, -1}, {-1, 0}, {0, -1}}
                                                      : Offsets{{-1, -1}, {0, 0}, {0, 0}};
    const Coord2i first = isAlongX ? offsets.alongX : offsets.alongY;
    const i32 major = isAlongX ? std::abs(way.x) : std::abs(way.y),
              minor = isAlongX ? std::abs(way.y) : std::abs(way.x);
    const i32 stepX = way.x < 0 ? -1 : 1, stepY = way.y < 0 ? -1 : 1;
    for (i32 i = 0, error = 0; i < major; ++i) {
        ++m_steps;
        m_lineZ += m_slope;
        if (m_lineZ <= m_stopZ) break;
        (isAlongX ? m_at.x : m_at.y) += isAlongX ? stepX : stepY;
        if (!Visit(m_at.x + first.x, m_at.y + first.y)) break;
        error += minor;
        if (error < major) continue;
        error -= major;
        (isAlongX ? m_at.y : m_at.x) += isAlongX ? stepY : stepX;
        if (!Visit(m_at.x + offsets.second.x, m_at.y + offsets.second.y)) break;
    }
    return m_hidden;
}

static void CastRays() {
    constexpr u32 NEAR_STEPS = 10;  // what hides something so near leaves gaps between the rays
    Visibility & vis = Get();
    MemZero(vis.reached, sizeof(vis.reached));
    bool wasHidden = false;
    const auto cast = [&](i32 x, i32 y) {
        const i32 right = x > vis.eye.x || (x == vis.eye.x && y < vis.eye.y) ? 1 : 0;
        const i32 above = y < vis.eye.y || (y == vis.eye.y && x < vis.eye.x) ? 1 : 0;
        const u32 hidden = Ray({vis.eye.x - above + 1, vis.eye.y - right + 1}, {x + above, y + right}).Cast();
        const bool isHidden = hidden <= NEAR_STEPS;
        // From beside the map one looks along its edge, past the hills there.
        if (isHidden || wasHidden || vis.isOutside)
            Ray({vis.eye.x + above, vis.eye.y + right}, {x - above + 1, y - right + 1}).Cast();
        wasHidden = isHidden;
    };
    constexpr i32 LAST = CELLS - 1;
    for (i32 y = vis.eye.y; y < LAST; ++y) cast(LAST, y);
    for (i32 x = LAST; x > 0; --x) cast(x, LAST);
    for (i32 y = LAST; y > 0; --y) cast(0, y);
    for (i32 x = 0; x < LAST; ++x) cast(x, 0);
    for (i32 y = 0; y < vis.eye.y; ++y) cast(LAST, y);
}

// --- What the camera looks at -----------------------------------------------------------------------

// Bits from `start` on, before `end`, both within a word or beside it.
static u32 SpanMask(i32 start, i32 end) {
    start = std::clamp(start, 0, 32);
    end = std::clamp(end, 0, 32);
    return start < end
               ? MathBitMaskCreate(static_cast<u32>(end)) & ~MathBitMaskCreate(static_cast<u32>(start))
               : 0;
}

namespace {
struct Part {  // of the window, which holds all that the camera looks at
    u32 firstRow = CELLS;
    u32 endRow = 0;
    u32 firstWord = WORDS;
    u32 endWord = 0;
};
}  // namespace

// Counts the spans from the window's corner, and gives the part that they lie in.
static Part PlaceSpans(GrCullSpan * rows, i32 firstColumn) {
    Part part;
    for (u32 y = 0; y < MAP_VIS_CELLS; ++y) {
        GrCullSpan & row = rows[MAP_VIS_CELLS - 1 - y];  // those count upward
        const bool isEmpty = row.start == row.end;
        row = {std::max(row.start - firstColumn, 0), std::min(row.end - firstColumn, CELLS)};
        if (isEmpty || row.start >= row.end) {
            row = {0, 0};
            continue;
        }
        part = {std::min(part.firstRow, y), y + 1, std::min(part.firstWord, static_cast<u32>(row.start) / 32),
                std::max(part.endWord, (static_cast<u32>(row.end) + 31) / 32)};
    }
    return part;
}

static void CutSpans(MapView view, const GrCullSpan * rows, const Part & part) {
    Visibility & vis = Get();
    MemZero(vis.levels[view][0], sizeof(vis.levels[view][0]));
    for (u32 y = part.firstRow; y < part.endRow; ++y) {
        const GrCullSpan & row = rows[MAP_VIS_CELLS - 1 - y];
        for (i32 word = row.start / 32; word * 32 < row.end; ++word) {
            const u32 at = y * WORDS + static_cast<u32>(word);
            vis.levels[view][0][at] =
                vis.reached[view][at] & SpanMask(row.start - word * 32, row.end - word * 32);
        }
    }
}

// Two bits each become one.
static u32 Halve(u32 bits) {
    bits = (bits | bits >> 1) & 0x55555555;
    bits = (bits | bits >> 1) & 0x33333333;
    bits = (bits | bits >> 2) & 0x0F0F0F0F;
    bits = (bits | bits >> 4) & 0x00FF00FF;
    return (bits | bits >> 8) & 0xFFFF;
}

static void BuildLevels(MapView view, Part part) {
    for (u32 level = 1; level < MAP_VIS_LEVELS; ++level) {
        const u32 words = MapVisWordsPerRow(level), sourceWords = MapVisWordsPerRow(level - 1);
        u32 * const dest = Get().levels[view][level];
        MemZero(dest, usize{MAP_VIS_CELLS >> level} * words * sizeof(u32));
        part = {part.firstRow / 2, std::min((part.endRow + 1) / 2, MAP_VIS_CELLS >> level),
                part.firstWord / 2, (part.endWord + 1) / 2};
        for (u32 y = part.firstRow; y < part.endRow; ++y) {
            const u32 * source = Get().levels[view][level - 1] + 2 * y * sourceWords;
            const auto both = [&](u32 word) {
                return word < sourceWords ? Halve(source[word] | source[word + sourceWords]) : 0;
            };
            for (u32 word = part.firstWord; word < part.endWord; ++word)
                dest[y * words + word] = both(2 * word) | both(2 * word + 1) << 16;
        }
    }
}

// ----------------------------------------------------------------------------------------------------

static i32 FloorDiv(i32 value, i32 by) { return value / by - (value % by < 0 ? 1 : 0); }

MapVisChange MapVisUpdate(const Coord3f & eye, f32 waterZ) {
    constexpr f32 RISE = 50;  // this far one may climb before the rays run anew
    Visibility & vis = Get();
    const MapRecord * map = MapGetRecord();
    if (!map || !map->terrain) return {};
    const Rect2f & rect = map->params.rect;
    // The window stays at the map; the eye may be beside it.
    constexpr i32 CHUNK_TILES = MAP_CHUNK_TILES;
    const auto tileOf = [](f32 distance) {
        return std::isfinite(distance) ? MathFloorToInt(distance / MAP_TILE_SIZE) : 0;
    };
    const Coord2i tile = {tileOf(eye.x - rect.x0), tileOf(rect.y1 - eye.y)};
    const Coord2u dims = TrnGetDims(map->terrain);
    const Coord2i first = {std::clamp(tile.x, 0, static_cast<i32>(dims.x) - 1) / CHUNK_TILES - EYE_CHUNK,
                           std::clamp(tile.y, 0, static_cast<i32>(dims.y) - 1) / CHUNK_TILES - EYE_CHUNK};

    MapVisChange change = {};
    if (first != vis.first || vis.highest == ENDLESS) {
        vis.first = first;
        vis.startZ = ENDLESS;
        MeasureWindow(*map);
    }
    constexpr i32 CELL_TILES = MAP_VIS_CELL_TILES, CHUNK_CELLS = MAP_VIS_CHUNK_CELLS;
    const Coord2i cell = {std::clamp(FloorDiv(tile.x, CELL_TILES) - first.x * CHUNK_CELLS, 1, CELLS - 2),
                          std::clamp(FloorDiv(tile.y, CELL_TILES) - first.y * CHUNK_CELLS, 1, CELLS - 2)};
    const f32 z = std::isfinite(eye.z) ? eye.z : 0;
    if (cell != vis.eye || z < vis.startZ || waterZ != vis.waterZ) {
        vis.eye = cell;
        vis.isOutside = vis.cells[cell.y * CELLS + cell.x].bottom == NO_GROUND;
        vis.waterZ = waterZ;
        vis.startZ = z - RISE;
        change.isComputed = true;
        CastRays();
    }

    GrCullSpan rows[MAP_VIS_CELLS];
    const i32 topRow = MathRoundToInt((rect.y1 - MAP_CHUNK_SIZE * static_cast<f32>(first.y)) / CELL);
    const i32 firstColumn = MathRoundToInt((rect.x0 + MAP_CHUNK_SIZE * static_cast<f32>(first.x)) / CELL);
    GrCullGrid({CELL, CELL}, {topRow - CELLS, topRow}, rows, nullptr);
    const Part part = PlaceSpans(rows, firstColumn);
    const bool isSame = !change.isComputed && !MemCmp(rows, vis.rows, sizeof(rows));
    if (!std::exchange(vis.areLevelsBuilt, true) || !isSame) {
        MemCopy(vis.rows, rows, sizeof(rows));
        for (const MapView view : {MAP_VIEW_NORMAL, MAP_VIEW_REFLECTION}) {
            CutSpans(view, rows, part);
            BuildLevels(view, part);
        }
    }
    const u32 * last = vis.levels[MAP_VIEW_REFLECTION][MAP_VIS_LEVELS - 1];
    change.isWaterVisible =
        std::any_of(last, last + (MAP_VIS_CELLS >> (MAP_VIS_LEVELS - 1)), [](u32 word) { return word; });
    return change;
}

void MapVisSetAllVisible() {
    std::memset(Get().levels, 0xFF, sizeof(Get().levels));
    Get().areLevelsBuilt = false;
}

void MapVisReset() {
    Visibility & vis = Get();
    for (ChunkCells & each : vis.cache) each.isValid = false;
    vis.startZ = vis.highest = ENDLESS;
    vis.margin = MAP_VIS_MARGIN;
}

void MapVisSetMargin(f32 margin) { Get().margin = margin; }
Coord2i MapVisGetFirstChunk() { return Get().first; }

Coord2i MapVisGetEyeCell() { return Get().eye; }
const MapVisCell & MapVisGetCell(i32 x, i32 y) { return Get().cells[y * CELLS + x]; }

void MapVisToggleVisData() {
    Get().hasVisData = !Get().hasVisData;
    MapVisReset();
}

const u32 * MapVisGetBits(MapView view, u32 level, const u32 ** end) {
    if (!VERIFY(view < MAP_VIEWS && level < MAP_VIS_LEVELS)) return nullptr;
    const u32 * bits = Get().levels[view][level];
    if (end) *end = bits + (MAP_VIS_CELLS >> level) * MapVisWordsPerRow(level);
    return bits;
}
