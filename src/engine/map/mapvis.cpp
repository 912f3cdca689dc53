// Determines which parts of a map are visible from the camera.
//
// The terrain in a window around the eye is a grid of cells, each with its highest and lowest point. Rays are cast
// from the eye's cell to all cells on the window's border. Each ray tracks the lowest line of sight that passes over
// the terrain so far. Objects above this line are visible, and the terrain below them can raise it. The result
// remains valid while the eye stays in its cell. Each frame only clips it to the camera's view frustum.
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
constexpr f32 INF = std::numeric_limits<f32>::infinity();
// z of cells outside the map: higher than any object
constexpr f32 OUTSIDE_MAP_Z = -std::numeric_limits<f32>::max();
constexpr f32 CELL_SIZE = MAP_TILE_SIZE * MAP_VIS_CELL_TILES;
constexpr i32 WINDOW_SIDE = MAP_VIS_CELLS;
constexpr i32 EYE_CHUNK = 12;   // index of the eye's chunk in the window
constexpr u32 CACHE_SIDE = 26;  // chunks per side; the window and one more
constexpr u32 ROW_WORDS = MapVisWordsPerRow(0);

struct ChunkCells {
    MapVisCell cells[MAP_VIS_CHUNK_CELLS * MAP_VIS_CHUNK_CELLS];
    f32 highestZ;
    Coord2i chunk;
    bool isValid;
};

struct Visibility {
    u32 levels[MAP_VIEWS][MAP_VIS_LEVELS][WINDOW_SIDE * ROW_WORDS];  // visible cells, per view and level
    // Visible cells in all directions, before clipping to the frustum.
    u32 unobstructed[MAP_VIEWS][WINDOW_SIDE * ROW_WORDS];
    MapVisCell cells[WINDOW_SIDE * WINDOW_SIDE];
    ChunkCells cache[CACHE_SIDE * CACHE_SIDE];

    GrCullSpan rows[WINDOW_SIDE];  // frustum of the last update, per row
    bool areLevelsValid = false;   // levels match `rows`

    Coord2i firstChunk;      // first chunk of the window
    Coord2i eyeCell;         // relative to the window
    bool isOutside = false;  // the eye is outside the map
    f32 rayStartZ = INF;
    f32 waterZ = 0;
    f32 highestZ = INF;  // smallest z in the window; INF: not computed
    f32 objectHeight = MAP_VIS_MARGIN;
    bool hasVisData = true;
};
}  // namespace

static Visibility & GetState() {
    static Visibility * s_visibility = new Visibility();
    return *s_visibility;
}

// --- Terrain ----------------------------------------------------------------------------------------

static void CalcChunkCells(const MapRecord & map, Coord2i chunk, ChunkCells * result) {
    constexpr u32 SIDE_VERTICES = MAP_CHUNK_TILES + 1, CHUNK_CELLS = MAP_VIS_CHUNK_CELLS;
    const u32 x0 = static_cast<u32>(chunk.x) * MAP_CHUNK_TILES,
              y0 = static_cast<u32>(chunk.y) * MAP_CHUNK_TILES;
    f32 heights[SIDE_VERTICES * SIDE_VERTICES];
    auto height = TrnHeights(map.terrain, {x0, y0, x0 + SIDE_VERTICES, y0 + SIDE_VERTICES});
    for (f32 & z : heights) {
        z = std::min(*height, 0.0f);  // water hides terrain below it
        ++height;
    }
    result->highestZ = INF;
    for (u32 i = 0; i < CHUNK_CELLS * CHUNK_CELLS; ++i) {
        const f32 * corner = heights + i / CHUNK_CELLS * MAP_VIS_CELL_TILES * SIDE_VERTICES +
                             i % CHUNK_CELLS * MAP_VIS_CELL_TILES;
        f32 top = INF, bottom = -INF;
        for (u32 y = 0; y <= MAP_VIS_CELL_TILES; ++y) {
            for (u32 x = 0; x <= MAP_VIS_CELL_TILES; ++x) {
                top = std::min(top, corner[y * SIDE_VERTICES + x]);
                bottom = std::max(bottom, corner[y * SIDE_VERTICES + x]);
            }
        }
        result->cells[i] = {top - GetState().objectHeight, bottom};
        result->highestZ = std::min(result->highestZ, top - GetState().objectHeight);
    }
    if (map.visData && GetState().hasVisData)
        MapVisDataApply(map.visData, {static_cast<u32>(chunk.x), static_cast<u32>(chunk.y)}, result->cells);
    result->chunk = chunk;
    result->isValid = true;
}

static void UpdateWindowCells(const MapRecord & map) {
    Visibility & vis = GetState();
    const Coord2u dims = TrnGetDims(map.terrain);
    std::fill(std::begin(vis.cells), std::end(vis.cells), MapVisCell{OUTSIDE_MAP_Z, OUTSIDE_MAP_Z});
    vis.highestZ = INF;
    for (i32 y = 0; y < static_cast<i32>(MAP_VIS_CHUNKS); ++y) {
        for (i32 x = 0; x < static_cast<i32>(MAP_VIS_CHUNKS); ++x) {
            const Coord2i chunk = {vis.firstChunk.x + x, vis.firstChunk.y + y};
            if (chunk.x < 0 || chunk.y < 0 || chunk.x >= static_cast<i32>(dims.x / MAP_CHUNK_TILES) ||
                chunk.y >= static_cast<i32>(dims.y / MAP_CHUNK_TILES))
                continue;
            ChunkCells & cached = vis.cache[static_cast<u32>(chunk.x) % CACHE_SIDE +
                                            static_cast<u32>(chunk.y) % CACHE_SIDE * CACHE_SIDE];
            if (!cached.isValid || cached.chunk != chunk) CalcChunkCells(map, chunk, &cached);
            constexpr i32 CHUNK_CELLS = MAP_VIS_CHUNK_CELLS;
            for (i32 row = 0; row < CHUNK_CELLS; ++row)
                MemCopy(&vis.cells[(y * CHUNK_CELLS + row) * WINDOW_SIDE + x * CHUNK_CELLS],
                        &cached.cells[row * CHUNK_CELLS], CHUNK_CELLS * sizeof(MapVisCell));
            vis.highestZ = std::min(vis.highestZ, cached.highestZ);  // z points down
        }
    }
    constexpr MapVisCell BORDER = {-INF, -INF};  // ends all rays
    for (i32 i = 0; i < WINDOW_SIDE; ++i)
        for (const i32 index :
             {i, (WINDOW_SIDE - 1) * WINDOW_SIDE + i, i * WINDOW_SIDE, i * WINDOW_SIDE + WINDOW_SIDE - 1})
            vis.cells[index] = BORDER;
}

// --- Rays -------------------------------------------------------------------------------------------

namespace {
// Steps along a line between cell corners (Bresenham). Each step moves by one cell on the longer axis. Where the line
// changes rows, it also visits the adjacent cell.
class Ray {
public:
    Ray(const Coord2i & from, const Coord2i & to) : m_corner(from), m_target(to) {}
    u32 Cast();  // returns the first step with a hidden object

private:
    bool VisitCell(i32 x, i32 y);  // returns false at the end of the ray

    static constexpr u32 NEVER = ~0u;

    Visibility & m_vis = GetState();
    Coord2i m_corner;
    Coord2i m_target;
    f32 m_stopZ = std::min(m_vis.rayStartZ, m_vis.highestZ - 1);
    f32 m_lineZ = INF;
    f32 m_slope = INF;
    u32 m_step = 0;
    u32 m_firstHiddenStep = NEVER;
    bool m_isBelowWater = false;
};
}  // namespace

bool Ray::VisitCell(i32 x, i32 y) {
    x = std::clamp(x, 0, WINDOW_SIDE - 1);
    y = std::clamp(y, 0, WINDOW_SIDE - 1);
    const MapVisCell & cell = m_vis.cells[y * WINDOW_SIDE + x];
    const u32 word = static_cast<u32>(y) * ROW_WORDS + static_cast<u32>(x) / 32, bit = 1u << (x % 32);
    // Seen from outside the map, its surroundings are water.
    if (cell.bottom == OUTSIDE_MAP_Z && m_vis.isOutside) {
        m_vis.unobstructed[MAP_VIEW_REFLECTION][word] |= bit;
        return true;
    }
    if (m_lineZ <= cell.top) {
        m_firstHiddenStep = std::min(m_firstHiddenStep, m_step);
        return true;
    }
    if (m_lineZ > cell.bottom) {  // the complete cell is above the line of sight
        if (cell.bottom <= m_stopZ) {
            // The sky beyond the edge of the map is also reflected.
            if (cell.bottom == OUTSIDE_MAP_Z && m_slope > 0)
                m_vis.unobstructed[MAP_VIEW_REFLECTION][word] |= bit;
            return false;  // the ray ends here
        }
        m_slope = (cell.bottom - m_vis.rayStartZ) / static_cast<f32>(m_step);
        m_lineZ = cell.bottom;
    }
    m_isBelowWater |= m_lineZ >= m_vis.waterZ;
    m_vis.unobstructed[MAP_VIEW_NORMAL][word] |= bit;
    if (m_isBelowWater) m_vis.unobstructed[MAP_VIEW_REFLECTION][word] |= bit;
    return true;
}

u32 Ray::Cast() {
    const Coord2i delta = {m_target.x - m_corner.x, m_target.y - m_corner.y};
    const bool isAlongX = std::abs(delta.y) <= std::abs(delta.x);
    // Cell before a corner, by quadrant. `second`: after a change of rows.
    struct Offsets {
        Coord2i alongX;
        Coord2i alongY;
        Coord2i second;
    };
    const Offsets offsets = delta.x > 0 && delta.y >= 0   ? Offsets{{-1, 0}, {0, -1}, {-1, 0}}
                            : delta.x <= 0 && delta.y > 0 ? Offsets{{0, 0}, {-1, -1}, {-1, -1}}
                            : delta.x < 0 && delta.y <= 0 ? Offsets{{0, -1}, {-1, 0}, {0, -1}}
                                                          : Offsets{{-1, -1}, {0, 0}, {0, 0}};
    const Coord2i first = isAlongX ? offsets.alongX : offsets.alongY;
    const i32 major = isAlongX ? std::abs(delta.x) : std::abs(delta.y),
              minor = isAlongX ? std::abs(delta.y) : std::abs(delta.x);
    const i32 stepX = delta.x < 0 ? -1 : 1, stepY = delta.y < 0 ? -1 : 1;
    for (i32 i = 0, error = 0; i < major; ++i) {
        ++m_step;
        m_lineZ += m_slope;
        if (m_lineZ <= m_stopZ) break;
        (isAlongX ? m_corner.x : m_corner.y) += isAlongX ? stepX : stepY;
        if (!VisitCell(m_corner.x + first.x, m_corner.y + first.y)) break;
        error += minor;
        if (error < major) continue;
        error -= major;
        (isAlongX ? m_corner.y : m_corner.x) += isAlongX ? stepY : stepX;
        if (!VisitCell(m_corner.x + offsets.second.x, m_corner.y + offsets.second.y)) break;
    }
    return m_firstHiddenStep;
}

static void CastRays() {
    constexpr u32 NEAR_STEPS = 10;  // obstacles this close leave gaps between the rays
    Visibility & vis = GetState();
    MemZero(vis.unobstructed, sizeof(vis.unobstructed));
    bool wasHidden = false;
    const auto castToCell = [&](i32 x, i32 y) {
        const i32 yOffset = x > vis.eyeCell.x || (x == vis.eyeCell.x && y < vis.eyeCell.y) ? 1 : 0;
        const i32 xOffset = y < vis.eyeCell.y || (y == vis.eyeCell.y && x < vis.eyeCell.x) ? 1 : 0;
        const u32 firstHiddenStep =
            Ray({vis.eyeCell.x - xOffset + 1, vis.eyeCell.y - yOffset + 1}, {x + xOffset, y + yOffset})
                .Cast();
        const bool isHidden = firstHiddenStep <= NEAR_STEPS;
        // From outside, rays run along the edge of the map, and would miss hills there.
        if (isHidden || wasHidden || vis.isOutside)
            Ray({vis.eyeCell.x + xOffset, vis.eyeCell.y + yOffset}, {x - xOffset + 1, y - yOffset + 1})
                .Cast();
        wasHidden = isHidden;
    };
    constexpr i32 LAST = WINDOW_SIDE - 1;
    for (i32 y = vis.eyeCell.y; y < LAST; ++y) castToCell(LAST, y);
    for (i32 x = LAST; x > 0; --x) castToCell(x, LAST);
    for (i32 y = LAST; y > 0; --y) castToCell(0, y);
    for (i32 x = 0; x < LAST; ++x) castToCell(x, 0);
    for (i32 y = 0; y < vis.eyeCell.y; ++y) castToCell(LAST, y);
}

// --- View frustum -----------------------------------------------------------------------------------

// Sets the bits from start to end - 1. Both may be outside the word.
static u32 MakeSpanMask(i32 start, i32 end) {
    start = std::clamp(start, 0, 32);
    end = std::clamp(end, 0, 32);
    return start < end
               ? MathBitMaskCreate(static_cast<u32>(end)) & ~MathBitMaskCreate(static_cast<u32>(start))
               : 0;
}

namespace {
struct WindowPart {  // smallest part of the window that contains the frustum
    u32 firstRow = WINDOW_SIDE;
    u32 endRow = 0;
    u32 firstWord = ROW_WORDS;
    u32 endWord = 0;
};
}  // namespace

// Converts the spans to columns of the window, and returns the part that contains them.
static WindowPart ClipSpansToWindow(GrCullSpan * rows, i32 firstColumn) {
    WindowPart part;
    for (u32 y = 0; y < MAP_VIS_CELLS; ++y) {
        GrCullSpan & row = rows[MAP_VIS_CELLS - 1 - y];  // GrCullSpan rows count upward
        const bool isEmpty = row.start == row.end;
        row = {std::max(row.start - firstColumn, 0), std::min(row.end - firstColumn, WINDOW_SIDE)};
        if (isEmpty || row.start >= row.end) {
            row = {0, 0};
            continue;
        }
        part = {std::min(part.firstRow, y), y + 1, std::min(part.firstWord, static_cast<u32>(row.start) / 32),
                std::max(part.endWord, (static_cast<u32>(row.end) + 31) / 32)};
    }
    return part;
}

static void ApplyFrustum(MapView view, const GrCullSpan * rows, const WindowPart & part) {
    Visibility & vis = GetState();
    MemZero(vis.levels[view][0], sizeof(vis.levels[view][0]));
    for (u32 y = part.firstRow; y < part.endRow; ++y) {
        const GrCullSpan & row = rows[MAP_VIS_CELLS - 1 - y];
        for (i32 word = row.start / 32; word * 32 < row.end; ++word) {
            const u32 index = y * ROW_WORDS + static_cast<u32>(word);
            vis.levels[view][0][index] =
                vis.unobstructed[view][index] & MakeSpanMask(row.start - word * 32, row.end - word * 32);
        }
    }
}

// Combines each pair of bits to one, with OR.
static u32 MergeBitPairs(u32 bits) {
    bits = (bits | bits >> 1) & 0x55555555;
    bits = (bits | bits >> 1) & 0x33333333;
    bits = (bits | bits >> 2) & 0x0F0F0F0F;
    bits = (bits | bits >> 4) & 0x00FF00FF;
    return (bits | bits >> 8) & 0xFFFF;
}

static void BuildCoarseLevels(MapView view, WindowPart part) {
    for (u32 level = 1; level < MAP_VIS_LEVELS; ++level) {
        const u32 words = MapVisWordsPerRow(level), sourceWords = MapVisWordsPerRow(level - 1);
        u32 * const dest = GetState().levels[view][level];
        MemZero(dest, usize{MAP_VIS_CELLS >> level} * words * sizeof(u32));
        part = {part.firstRow / 2, std::min((part.endRow + 1) / 2, MAP_VIS_CELLS >> level),
                part.firstWord / 2, (part.endWord + 1) / 2};
        for (u32 y = part.firstRow; y < part.endRow; ++y) {
            const u32 * source = GetState().levels[view][level - 1] + 2 * y * sourceWords;
            const auto mergeBlock = [&](u32 word) {
                return word < sourceWords ? MergeBitPairs(source[word] | source[word + sourceWords]) : 0;
            };
            for (u32 word = part.firstWord; word < part.endWord; ++word)
                dest[y * words + word] = mergeBlock(2 * word) | mergeBlock(2 * word + 1) << 16;
        }
    }
}

// --- Interface --------------------------------------------------------------------------------------

static i32 FloorDiv(i32 value, i32 divisor) { return value / divisor - (value % divisor < 0 ? 1 : 0); }

MapVisChange MapVisUpdate(const Coord3f & eye, f32 waterZ) {
    constexpr f32 CLIMB_TOLERANCE = 50;  // the rays are cast again if the eye rises by more than this
    Visibility & vis = GetState();
    const MapRecord * map = MapGetRecord();
    if (!map || !map->terrain) return {};
    const Rect2f & rect = map->params.rect;
    // The window always contains a part of the map, but the eye can be outside.
    constexpr i32 CHUNK_TILES = MAP_CHUNK_TILES;
    const auto toTile = [](f32 distance) {
        return std::isfinite(distance) ? MathFloorToInt(distance / MAP_TILE_SIZE) : 0;
    };
    const Coord2i tile = {toTile(eye.x - rect.x0), toTile(rect.y1 - eye.y)};
    const Coord2u dims = TrnGetDims(map->terrain);
    const Coord2i firstChunk = {std::clamp(tile.x, 0, static_cast<i32>(dims.x) - 1) / CHUNK_TILES - EYE_CHUNK,
                                std::clamp(tile.y, 0, static_cast<i32>(dims.y) - 1) / CHUNK_TILES -
                                    EYE_CHUNK};

    MapVisChange change = {};
    if (firstChunk != vis.firstChunk || vis.highestZ == INF) {
        vis.firstChunk = firstChunk;
        vis.rayStartZ = INF;
        UpdateWindowCells(*map);
    }
    constexpr i32 CELL_TILES = MAP_VIS_CELL_TILES, CHUNK_CELLS = MAP_VIS_CHUNK_CELLS;
    const Coord2i cell = {
        std::clamp(FloorDiv(tile.x, CELL_TILES) - firstChunk.x * CHUNK_CELLS, 1, WINDOW_SIDE - 2),
        std::clamp(FloorDiv(tile.y, CELL_TILES) - firstChunk.y * CHUNK_CELLS, 1, WINDOW_SIDE - 2)};
    const f32 z = std::isfinite(eye.z) ? eye.z : 0;
    if (cell != vis.eyeCell || z < vis.rayStartZ || waterZ != vis.waterZ) {
        vis.eyeCell = cell;
        vis.isOutside = vis.cells[cell.y * WINDOW_SIDE + cell.x].bottom == OUTSIDE_MAP_Z;
        vis.waterZ = waterZ;
        vis.rayStartZ = z - CLIMB_TOLERANCE;
        change.isComputed = true;
        CastRays();
    }

    GrCullSpan rows[MAP_VIS_CELLS];
    const i32 topRow =
        MathRoundToInt((rect.y1 - MAP_CHUNK_SIZE * static_cast<f32>(firstChunk.y)) / CELL_SIZE);
    const i32 firstColumn =
        MathRoundToInt((rect.x0 + MAP_CHUNK_SIZE * static_cast<f32>(firstChunk.x)) / CELL_SIZE);
    GrCullGrid({CELL_SIZE, CELL_SIZE}, {topRow - WINDOW_SIDE, topRow}, rows, nullptr);
    const WindowPart part = ClipSpansToWindow(rows, firstColumn);
    const bool isSame = !change.isComputed && !MemCmp(rows, vis.rows, sizeof(rows));
    if (!std::exchange(vis.areLevelsValid, true) || !isSame) {
        MemCopy(vis.rows, rows, sizeof(rows));
        for (const MapView view : {MAP_VIEW_NORMAL, MAP_VIEW_REFLECTION}) {
            ApplyFrustum(view, rows, part);
            BuildCoarseLevels(view, part);
        }
    }
    const u32 * lastLevel = vis.levels[MAP_VIEW_REFLECTION][MAP_VIS_LEVELS - 1];
    change.isWaterVisible = std::any_of(lastLevel, lastLevel + (MAP_VIS_CELLS >> (MAP_VIS_LEVELS - 1)),
                                        [](u32 word) { return word; });
    return change;
}

void MapVisSetAllVisible() {
    std::memset(GetState().levels, 0xFF, sizeof(GetState().levels));
    GetState().areLevelsValid = false;
}

void MapVisReset() {
    Visibility & vis = GetState();
    for (ChunkCells & chunk : vis.cache) chunk.isValid = false;
    vis.rayStartZ = vis.highestZ = INF;
    vis.objectHeight = MAP_VIS_MARGIN;
}

void MapVisSetMargin(f32 margin) { GetState().objectHeight = margin; }
Coord2i MapVisGetFirstChunk() { return GetState().firstChunk; }

Coord2i MapVisGetEyeCell() { return GetState().eyeCell; }
const MapVisCell & MapVisGetCell(i32 x, i32 y) { return GetState().cells[y * WINDOW_SIDE + x]; }

void MapVisToggleVisData() {
    GetState().hasVisData = !GetState().hasVisData;
    MapVisReset();
}

const u32 * MapVisGetBits(MapView view, u32 level, const u32 ** end) {
    if (!VERIFY(view < MAP_VIEWS && level < MAP_VIS_LEVELS)) return nullptr;
    const u32 * bits = GetState().levels[view][level];
    if (end) *end = bits + (MAP_VIS_CELLS >> level) * MapVisWordsPerRow(level);
    return bits;
}
