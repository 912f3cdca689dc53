// An explorable area of 10 x 10 chunks: path searches, compared with A* on its tiles, line of sight, visibility and frames.
#include "base/rtl/prop.h"
#include "bench.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/core/grqueue.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/mapmaker.h"
#include "engine/map/path/build/pathformat.h"
#include "engine/map/path/path.h"
#include "engine/map/sight/sightint.h"
#include "engine/map/terrain/trnint.h"
#include <chrono>
#include <cmath>
#include <queue>
#include <vector>

// The square is 30720 units wide. At the 96 units per tile used below that makes 320 tiles a side,
// which is why tile positions are limited to 319 and converted from the corner at -15360, 15360.
static constexpr MapParams AREA = {{-15360, -15360, 15360, 15360}, 0, {}};

// x and y count tile corners. The waves add up to between -1.4 and 1.4, so heights stay between
// about -1162 and -238. Smaller z is higher up, as the up vector {0, 0, -1} in MapFrames shows.
static f32 GetHillHeight(u32 x, u32 y) {  // a third of the ground is too steep to walk on
    const f32 hill = std::sin(static_cast<f32>(x) / 7) * std::cos(static_cast<f32>(y) / 9) +
                     0.4f * std::sin(static_cast<f32>(x + 2 * y) / 4);
    return -700 + 330 * hill;
}

// Sets the height of each tile corner. A row of n tiles has n + 1 corners, hence the <= in both
// loops. The caller owns the terrain and must destroy it.
static TerrainRecord * CreateTerrain() {
    TerrainRecord * terrain = TrnCreateEmpty(AREA.rect, 0);
    const Coord2u dims = TrnGetDims(terrain);
    for (u32 y = 0; y <= dims.y; ++y)
        for (u32 x = 0; x <= dims.x; ++x) terrain->data.heights.At(x, y) = GetHillHeight(x, y);
    return terrain;
}

// Builds a small path file in memory, lets PathBloat expand it with the help of the terrain, and
// loads the result. The terrain is needed for the bloating alone, so it is destroyed here. Returns
// nullptr if the bloating fails; otherwise the caller releases the state with PathDestroy.
static PathState * LoadHills() {
    TerrainRecord * terrain = CreateTerrain();
    TArray<u8> stripped, bloated;
    MsWrite(&stripped, PATH_FILE_MAGIC);
    MsWrite(&stripped, static_cast<u8>(PATH_FILE_VERSION));
    MsWrite(&stripped, u32{1});
    MsTagWrite(&stripped, PATH_CHUNK_STARTS);
    MsWrite(&stripped, u16{1});
    // With the conversion used in PathAcrossTheMap this lies in tile column 14, row 305, near a
    // corner of the area.
    MsWrite(&stripped, Coord2f{-14000, -14000});
    MsTagWrite(&stripped, PATH_CHUNK_STATUS);
    MsWrite(&stripped, u32{0});
    MsWrite(&stripped, u8{0});
    MsTagWrite(&stripped, MS_TAG_END);
    MapBloatState state;
    MapProgress progress;
    state.params = AREA;
    state.terrain = terrain;
    PathState * path = nullptr;
    if (PathBloat(state, {stripped.Data(), stripped.Count()}, &progress, &bloated))
        path = PathLoad(AREA, {bloated.Data(), bloated.Count()}, &progress);
    TrnDestroy(terrain);
    return path;
}

// A simple implementation: eight neighbours, a heap, and the straight distance as heuristic.
static f32 TilePathLength(const u8 * tiles, const Coord2u & dims, Coord2i from, Coord2i to) {
    // A tile whose cost improves is pushed again instead of being moved within the heap, so
    // outdated entries stay behind. When one is popped later, its neighbours can no longer be
    // improved and it has no effect.
    struct Entry {
        f32 total;
        u32 tile;
        // Reversed on purpose: std::priority_queue returns the largest entry, and the search needs
        // the one with the smallest total.
        bool operator<(const Entry & other) const { return total > other.total; }
    };
    // Infinity marks a tile not reached yet, so that the first route to it counts as an
    // improvement.
    std::vector<f32> costs(dims.x * dims.y, INFINITY);
    std::priority_queue<Entry> open;
    const auto toIndex = [&](i32 x, i32 y) { return static_cast<u32>(y) * dims.x + static_cast<u32>(x); };
    costs[toIndex(from.x, from.y)] = 0;
    // The heuristic can be left out here, because the start is alone in the heap.
    open.push({0, toIndex(from.x, from.y)});
    while (!open.empty()) {
        const u32 tile = open.top().tile;
        open.pop();
        // The result is final when the target is popped, not when it is pushed: the straight
        // distance does not overestimate the rest, so no entry still in the heap can lead to a
        // shorter route. The length is in tiles, not in map units.
        if (tile == toIndex(to.x, to.y)) return costs[tile];
        const i32 x = static_cast<i32>(tile % dims.x), y = static_cast<i32>(tile / dims.x);
        for (i32 dy = -1; dy <= 1; ++dy) {
            for (i32 dx = -1; dx <= 1; ++dx) {
                const i32 nextX = x + dx, nextY = y + dy;
                if (nextX < 0 || nextY < 0 || nextX >= static_cast<i32>(dims.x) ||
                    nextY >= static_cast<i32>(dims.y))
                    continue;
                const u32 next = toIndex(nextX, nextY);
                // A diagonal step looks at its target tile alone, so a route may pass between two
                // blocked tiles. With dx and dy both 0 the cost is one higher than that of the
                // tile itself, and the next line skips it.
                const f32 cost = costs[tile] + (dx && dy ? 1.41421356f : 1.0f);
                if (!tiles[next] || cost >= costs[next]) continue;
                costs[next] = cost;
                open.push({cost + std::hypot(static_cast<f32>(to.x - nextX), static_cast<f32>(to.y - nextY)),
                           next});
            }
        }
    }
    // The heap ran empty, so no route connects the two tiles.
    return -1;
}

// Gathers walkable positions along the border, then times searches between them: PathQueryPath on
// one side, TilePathLength over the tile map of the same path state on the other. Nothing is
// reported if the hills could not be loaded.
BENCH(PathAcrossTheMap) {
    PathState * path = LoadHills();
    if (!path) return;
    Coord2u dims;
    const u8 * tiles = PathQueryTileMap(path, &dims);
    std::vector<Coord2i> positions;  // walkable positions near the border
    for (const Coord2i & requested :
         {Coord2i{14, 14}, {300, 20}, {20, 300}, {305, 305}, {160, 12}, {12, 160}}) {
        // Scans 10 columns by 9 rows from the requested tile and takes the first that is walkable
        // and open. For {305, 305}, i = 13 tests tile 308, 306. If none of the 90 fits, the
        // position is dropped and fewer pairs are measured.
        for (i32 i = 0; i < 90; ++i) {
            const Coord2i each = {std::min(requested.x + i % 10, 319), std::min(requested.y + i / 10, 319)};
            // The centre of the tile. Rows count downwards from y = 15360 while map y grows
            // upwards: tile 14, 14 gives x = -13968 and y = 13968.
            const MapPos pos = {-15360 + 96 * (static_cast<f32>(each.x) + 0.5f),
                                15360 - 96 * (static_cast<f32>(each.y) + 0.5f)};
            if (!tiles[static_cast<u32>(each.y) * dims.x + static_cast<u32>(each.x)] ||
                !PathIsPositionOpen(path, pos))
                continue;
            positions.push_back(each);
            break;
        }
    }
    const auto position = [&](u32 i) {
        return MapPos{-15360 + 96 * (static_cast<f32>(positions[i].x) + 0.5f),
                      15360 - 96 * (static_cast<f32>(positions[i].y) + 0.5f)};
    };
    // Paths between all pairs
    const auto forAll = [&](const auto & find) {
        // Both directions of a pair are searched, so six positions make 30 searches per measured
        // call.
        for (u32 from = 0; from < positions.size(); ++from)
            for (u32 to = 0; to < positions.size(); ++to)
                if (from != to) find(from, to);
    };
    BenchCompare(
        "path_across_the_map", 5,
        [&] {
            forAll([&](u32 from, u32 to) {
                u32 count;
                MapPos points[64];
                PathQueryPath(path, position(from), position(to), 1e6f, 64, &count, points);
                DoNotOptimize(count);
            });
        },
        [&] {
            forAll([&](u32 from, u32 to) {
                DoNotOptimize(TilePathLength(tiles, dims, positions[from], positions[to]));
            });
        });
    PathDestroy(path);
}

// --- line of sight with 2000 boxes. Reference: the same boxes without a tree

static constexpr f32 BOX = 60;

// Appends the node for rect and then its subtree to nodes, splitting at the middle of x at even
// depths and of y at odd ones. Boxes are given by their centres and reach BOX units to each side.
static void WriteNode(const std::vector<Coord2f> & boxes, const std::vector<u32> & contained,
                      const Rect2f & rect, u32 depth, TArray<u8> * nodes) {
    constexpr u32 MAX_LEAF_BOXES = 5;
    // Five boxes still fit a leaf, six are split. The depth limit ends the recursion where boxes
    // overlap so much that splitting cannot separate them, and a call that starts at
    // SIGHT_MAX_DEPTH yields one leaf with all boxes.
    const bool isY = depth % 2, isSplit = contained.size() > MAX_LEAF_BOXES && depth < SIGHT_MAX_DEPTH;
    const f32 split = isY ? (rect.y0 + rect.y1) / 2 : (rect.x0 + rect.x1) / 2;
    // An offset, not a pointer, because the array may move while the children are appended.
    const u32 position = nodes->Count();
    // The two zeros are the offsets of the children, filled in below for a split node and left at
    // zero in a leaf.
    MsWrite(nodes, SightNodeHeader{{0, 0}, split, isSplit ? 0 : static_cast<u32>(contained.size())});
    for (const u32 box : contained)
        if (!isSplit) MsWrite(nodes, box);
    for (u32 half = 0; half < 2 && isSplit; ++half) {
        std::vector<u32> inHalf;
        for (const u32 box : contained) {
            const f32 coordinate = isY ? boxes[box].y : boxes[box].x;
            // A box that crosses the split goes into both halves: with the split at 0, a box at 30
            // reaches from -30 to 90.
            if (half ? coordinate + BOX > split : coordinate - BOX < split) inHalf.push_back(box);
        }
        // The first half ends at the split, the second begins there.
        Rect2f halfRect = rect;
        (isY ? half ? halfRect.y0 : halfRect.y1 : half ? halfRect.x0 : halfRect.x1) = split;
        // Must happen before the recursive call: the child will start at the present end of the
        // array.
        MemStore(nodes->Data() + position + half * sizeof(u32), nodes->Count());
        WriteNode(boxes, inHalf, halfRect, depth + 1, nodes);
    }
}

// Makes a sight file in memory with 2000 placements of one cube and loads it. The generator starts
// at 1 in each call, so the tree and the flat variant hold the same boxes. The caller destroys the
// result.
static StSight * MakeSight(bool isTree) {
    constexpr u32 BOXES = 2000, BLOCKS_ALL = 8;
    std::vector<Coord2f> boxes(BOXES);
    std::vector<u32> all(BOXES);
    TArray<u8> nodes, placements, models, file;
    u32 random = 1;
    // The upper 24 bits give a fraction from 0 to below 1; shifted by a half and scaled, it covers
    // -15360 to just below 15360.
    const auto next = [&random] {
        random = random * 1664525 + 1013904223;
        return (static_cast<f32>(random >> 8) / 0x1000000 - 0.5f) * (AREA.rect.x1 - AREA.rect.x0);
    };
    for (u32 i = 0; i < BOXES; ++i) {
        all[i] = i;
        boxes[i] = {next(), next()};
        // The matrix takes map positions into the space of the cube, hence the negative offsets:
        // for a box at x = 100 the first row yields x - 100.
        MsWrite(
            &placements,
            SightPlacement{0, {{1, 0, 0, -boxes[i].x}, {0, 1, 0, -boxes[i].y}, {0, 0, 1, 0}}, SIGHT_NO_KEY});
    }
    for (const u32 word : {1u, 8u}) MsWrite(&models, word);
    // The 6 must equal the number of planes written by the loop below, two sides for each of three
    // axes.
    MsWrite(&models, SightSolidHeader{BLOCKS_ALL, 6});
    for (const f32 side : {1.0f, -1.0f})
        for (const Coord3f & normal : {Coord3f{side, 0, 0}, Coord3f{0, side, 0}, Coord3f{0, 0, side}})
            MsWrite(&models, GrPlane{normal, -BOX});
    WriteNode(boxes, all, AREA.rect, isTree ? 0 : SIGHT_MAX_DEPTH, &nodes);
    MsWrite(&file, SIGHT_MAGIC);
    MsWrite(&file, SIGHT_VERSION);
    MsChunkWrite(&file, SIGHT_CHUNK_NODES, nodes.Data(), nodes.Count());
    MsChunkWrite(&file, SIGHT_CHUNK_PLACEMENTS, placements.Data(), placements.Count());
    MsChunkWrite(&file, SIGHT_CHUNK_MODELS, models.Data(), models.Count());
    MsChunkWrite(&file, MS_TAG_END, nullptr, 0);
    return SightLoad({file.Data(), file.Count()});
}

BENCH(MapSight) {  // lines as long as the range of a bow
    StSight *tree = MakeSight(true), *heap = MakeSight(false);
    // The counter lives in the lambda, and both measured closures hold their own copy. Each side
    // therefore starts at the same line and goes through the same series. z = -30 lies within the
    // height of the boxes, and lines end at most 13200 units from the centre, inside the area.
    auto queryNextLine = [count = 0u](const StSight * sight) mutable {
        const f32 angle = static_cast<f32>(++count), x = 12000 * std::sin(angle * 0.7f),
                  y = 12000 * std::cos(angle * 1.3f);
        f32 fraction;
        DoNotOptimize(SightQueryLine(sight, {x, y, -30},
                                     {x + 1200 * std::cos(angle), y + 1200 * std::sin(angle), -30}, 0,
                                     &fraction, 0));
    };
    BenchCompare(
        "map_sight_of_2000", 20, [&, queryNextLine]() mutable { queryNextLine(tree); },
        [&, queryNextLine]() mutable { queryNextLine(heap); });
    SightDestroy(tree), SightDestroy(heap);
}

BENCH(MapVisibility) {  // each step leads to another cell, so that all rays are calculated again
    constexpr f64 FRAME = 0.016;
    PropContext * context = PropContextCreate(PROP_CONTEXT_INTERACTIVE);
    TerrainRecord * terrain = CreateTerrain();
    MapRecord map;
    PropContextSet(context);
    // A back end that accepts each call lets the device exist without graphics hardware.
    DdiSetBackEnd([](u32, u32, const void *) { return DDI_OK; });
    const HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);  // needed by the camera
    map.params = AREA;
    map.terrain = terrain;
    // The property holds the address of a local record, so it is reset before the terrain and the
    // record go away.
    PropSet(PROP_MAP, reinterpret_cast<uptr>(&map));
    MapVisReset();
    f64 best = 1;
    for (u32 i = 0; i < 400; ++i) {
        // Walks a grid of 15 x 15 positions 200 units apart and starts again at i = 225.
        const f32 x = -9000 + 200 * static_cast<f32>(i % 15), y = -6000 + 200 * static_cast<f32>(i / 15 % 15);
        const auto start = std::chrono::steady_clock::now();
        DoNotOptimize(MapVisUpdate({x, y, -1100}, 0).isComputed);
        best = std::min(best, std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
    }
    // Compares the fastest step with an eighth of a frame: 8 / 0.016 is 500 per second, or 2 ms.
    BenchReport("map_visibility_of_frame/8", 1 / best, 8 / FRAME, 1);
    PropSet(PROP_MAP, 0);
    TrnDestroy(terrain);
    HandleClose(device);
    PropContextSet(nullptr);
    PropContextDestroy(context);
}

BENCH(MapFrames) {  // the camera crosses the map; nothing is drawn
    constexpr f64 FRAME = 0.016;
    constexpr u32 FRAMES = 3000;
    PropContext * context = PropContextCreate(PROP_CONTEXT_INTERACTIVE);
    PropContextSet(context);
    DdiSetBackEnd([](u32, u32, const void *) { return DDI_OK; });
    GrDeviceCreate(GR_INTERFACE_DX9);
    GrTransformPerspective(GR_TRANSFORM_CAMERA, 1.2f, 48000, 1.6f, GR_PERSPECTIVE_DIAGONAL);

    MapMaker maker;
    // 320 tiles of 96 units fill the width of AREA, so the ground matches the rectangle set next.
    maker.ground = TerrainMaker({320, 320});
    maker.params.rect = AREA.rect;
    maker.ground.SetHeights([](u32 x, u32 y) { return std::round(GetHillHeight(x, y)); });
    const std::vector<u8> file = maker.Make(u"x");
    TArray<u8> bloated;
    MapProgress progress;
    if (!MapDataBloat(u"x", static_cast<u32>(file.size()), file.data(), &progress, &bloated)) return;
    MapRecord * map = MapDataLoad(u"x", bloated.Count(), bloated.Data(), &progress);
    PropSet(PROP_MAP, reinterpret_cast<uptr>(map));

    f64 seconds = 0;
    Coord3f direction;
    for (u32 i = 0; i < FRAMES; ++i) {
        // 4.8 units per frame are 300 per second. Over 3000 frames the target moves about 14400
        // units in x and a third of that in y, while the eye sways by up to 90 units.
        const f32 run = 4.8f * static_cast<f32>(i), sway = 0.3f * std::sin(static_cast<f32>(i) / 200);
        const Coord3f target = {-9000 + run, -5000 + run / 3, -700},
                      eye = {target.x - 700, target.y - 300 * sway, -1300};
        TArray<HGrModel> models;
        GrTransformIdentity(GR_TRANSFORM_VIEW);
        GrTransformLookAt(GR_TRANSFORM_VIEW, eye, target, {0, 0, -1});
        // The view is set before the clock starts, and the list of models is released after it
        // stops, so neither counts.
        const auto start = std::chrono::steady_clock::now();
        MapUpdate(static_cast<f32>(FRAME), eye, target, {0, 0, -1}, &direction);
        MapRender(static_cast<f32>(FRAME), &models, nullptr, nullptr, nullptr);
        seconds += std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
    }
    // The mean over the whole run, unlike the best step in MapVisibility.
    BenchReport("map_frames_of_frame/8", FRAMES / seconds, 8 / FRAME, 1);
}
