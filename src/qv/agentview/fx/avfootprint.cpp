#include "qv/agentview/fx/avfootprint.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/rtl/list.h"
#include "base/rtl/owner.h"
#include "base/rtl/random.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/mat/grmatbuiltin.h"
#include "engine/gr/math/grvec.h"
#include "engine/gr/model/grdyn.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "qv/agentview/avapi.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

GR_BUILTIN_MATERIAL(footprint);

namespace {
struct Vertex {
    Coord3f position;
    Coord3f normal;
    Coord3f uAxis;  // direction of u; the longer, the flatter the relief
    Coord3f vAxis;  // direction of v, likewise
    Coord2f uv;
};
}  // namespace
constexpr GrFvf FVF =
    GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TANGENT | GR_FVF_BITANGENT | GR_FVF_TEXCOORDS(1);

constexpr f32 CELL_SIZE = MAP_CHUNK_SIZE;
constexpr u32 MAX_CELLS = 256, MAX_CELL_VERTICES = 512;

namespace {
struct Print {
    TArray<Vertex> vertices;
    TArray<u16> indices;
};
struct Cell {
    i32 x;
    i32 y;
    HandleOwner<HGrDynaset> vertexSet;
    HandleOwner<HGrModel> model;
    std::vector<Print> prints;  // the oldest first
    u32 vertexCount = 0;
    TLink link;
};
}  // namespace

static HGrMaterial s_material;
static bool s_isLit;                      // the device has shaders, which light the relief
static TList<Cell, &Cell::link> s_cells;  // the least recently drawn one first
static u32 s_cellCount;
static Coord3f s_lastPrintPosition;  // shared by all characters

static struct {
    Rect2f rect = {};
    u32 width = 0;
    u32 height = 0;
    TArray<u16> markers = {};
} s_explored;

// --- Start and shutdown -------------------------------------------------------------------------------

constexpr f32 EXPLORED_CELL_SIZE = 1152;

// Without shaders, footprints look the same whatever the direction of the sun.
static HGrMaterial CreateMaterial(bool isLit) {
    constexpr u32 FILE_PLAIN = 87548, FILE_LIT = 191423, SORT_ORDER = 4;
    const FilePath path(isLit ? FILE_LIT : FILE_PLAIN);
    const HandleOwner<HGrTexture> texture = GrTextureCreateFromFile(path, GR_TEXTURE_NO_DETAIL_REDUCTION);
    const HGrTexture textures[] = {texture};
    if (isLit) return GrMaterialCreateBuiltin(g_material_footprint, 1, textures, GR_MATERIAL_NO_DEPTH_WRITE);
    return GrMaterialCreate(texture, GR_TEXOP_MODULATE_2X, GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V,
                            GR_MATERIAL_NO_DEPTH_WRITE, SORT_ORDER);
}

void AvFootprintInit() {
    constexpr u32 SHADERS = GR_CAP_VERTEX_SHADER_1_1 | GR_CAP_PIXEL_SHADER_2_0;
    s_isLit = (GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CAPS) & SHADERS) == SHADERS;
    s_material = CreateMaterial(s_isLit);
    s_lastPrintPosition = {};

    const Rect2f rect = MapGetRect();
    const auto countCells = [](f32 length) {
        return static_cast<u32>(MathFloorToInt(length / EXPLORED_CELL_SIZE)) + 1;
    };
    s_explored = {rect, countCells(rect.x1 - rect.x0), countCells(rect.y1 - rect.y0)};
    s_explored.markers.SetCountZero(s_explored.width * s_explored.height);
}

static void DestroyCell(Cell * cell) {
    delete cell;
    --s_cellCount;
}
void AvFootprintShutdown() {
    while (Cell * cell = s_cells.Head()) DestroyCell(cell);
    HandleCloseSafe(std::exchange(s_material, nullptr));
    s_explored = {};
}

// --- Shape of a footprint -----------------------------------------------------------------------------

// Keeps the part of the polygon where normalX * x + normalY * y + offset >= 0.
static void ClipPolygon(TArray<Vertex> * polygon, f32 normalX, f32 normalY, f32 offset) {
    const TArray<Vertex> source = std::move(*polygon);
    *polygon = {};
    for (u32 i = 0; i < source.Count(); ++i) {
        const Vertex & start = source[i];
        const Vertex & end = source[(i + 1) % source.Count()];
        const f32 startDistance = normalX * start.position.x + normalY * start.position.y + offset,
                  endDistance = normalX * end.position.x + normalY * end.position.y + offset;
        if (startDistance >= 0) polygon->Add(start);  // on the side that is kept
        if ((startDistance < 0) == (endDistance < 0)) continue;
        const f32 fraction = startDistance / (startDistance - endDistance);
        Vertex crossing = start;
        crossing.position = start.position + (end.position - start.position) * fraction;
        crossing.uv = {start.uv.x + (end.uv.x - start.uv.x) * fraction,
                       start.uv.y + (end.uv.y - start.uv.y) * fraction};
        polygon->Add(crossing);
    }
}

// Adds the part of the quad that lies on one of a tile's two triangles. side: 1 or -1 selects the triangle.
static void AddPartOnMapTriangle(const Vertex (&quad)[4], f32 tileX, f32 tileY, f32 triangleSign,
                                 Print * print) {
    constexpr f32 ABOVE_GROUND = 1;
    TArray<Vertex> clippedPart;
    clippedPart.AddArray(quad, ArrayLength(quad));
    // The tile's left, right, lower and upper edge, and the diagonal between its triangles.
    ClipPolygon(&clippedPart, 1, 0, -tileX);
    ClipPolygon(&clippedPart, -1, 0, tileX + MAP_TILE_SIZE);
    ClipPolygon(&clippedPart, 0, 1, -tileY);
    ClipPolygon(&clippedPart, 0, -1, tileY + MAP_TILE_SIZE);
    ClipPolygon(&clippedPart, triangleSign, -triangleSign, triangleSign * (tileY - tileX));
    for (Vertex & vertex : clippedPart)
        vertex.position.z = MapGetAltitude({vertex.position.x, vertex.position.y}) - ABOVE_GROUND;
    const u32 first = print->vertices.Count();
    print->vertices.AddArray(clippedPart.Data(), clippedPart.Count());
    for (u32 i = 2; i < clippedPart.Count(); ++i)
        for (const u32 corner : {0u, i - 1, i}) print->indices.Add(static_cast<u16>(first + corner));
}

struct PrintStyle {
    f32 flatness;
    u32 textureRow;
};

// Flatness 0: no footprints on this surface. Other values matter only if the relief is lit.
static PrintStyle GetPrintStyle(u32 surface) {
    // Flatness and texture row, for four surfaces each.
    constexpr PrintStyle LIT_STYLES[] = {{0, 0}, {1, 0}, {1, 0}, {4, 0}, {4, 0},     {1, 0}, {0.1f, 0},
                                         {4, 0}, {1, 0}, {1, 0}, {2, 0}, {0.15f, 0}, {4, 1}};
    constexpr u32 SOFT_SURFACES[] = {24, 44, 48};
    if (!s_isLit)
        return {1, std::find(std::begin(SOFT_SURFACES), std::end(SOFT_SURFACES), surface) ==
                       std::end(SOFT_SURFACES)};
    return surface / 4 < ArrayLength(LIT_STYLES) ? LIT_STYLES[surface / 4] : PrintStyle{1, 0};
}

static Print BuildPrint(const Coord3f & position, const Coord2f & facing, const Coord3f & normal, f32 scale,
                        AvStepFoot foot, const PrintStyle & style) {
    constexpr f32 HALF_WIDTH = 3.5f, HALF_LENGTH = 7, COLUMN_WIDTH = 0.25f, ROW_HEIGHT = 0.5f;
    const Coord3f forward =
        MathNormalizeCopy(MathVecCross(normal, MathVecCross({facing.x, facing.y, 0}, normal)));
    const Coord3f sideways = MathVecCross(normal, forward) * (HALF_WIDTH * scale),
                  lengthwise = forward * (HALF_LENGTH * scale);
    const f32 column =
        (foot <= AV_STEP_WOMAN_RIGHT ? 0.5f : 0) + COLUMN_WIDTH * static_cast<f32>(RandomUnsigned() & 1);
    const bool isMirrored = foot & 1;
    const f32 uStart = isMirrored ? column + COLUMN_WIDTH : column,
              uEnd = isMirrored ? column : column + COLUMN_WIDTH;
    const f32 vFront = style.textureRow ? ROW_HEIGHT : 0, vBack = vFront + ROW_HEIGHT;
    const auto uAxis = sideways * (isMirrored ? -style.flatness : style.flatness),
               vAxis = lengthwise * -style.flatness;
    const Vertex quad[4] = {{position - sideways + lengthwise, normal, uAxis, vAxis, {uStart, vFront}},
                            {position + sideways + lengthwise, normal, uAxis, vAxis, {uEnd, vFront}},
                            {position + sideways - lengthwise, normal, uAxis, vAxis, {uEnd, vBack}},
                            {position - sideways - lengthwise, normal, uAxis, vAxis, {uStart, vBack}}};
    f32 x0 = position.x, x1 = x0, y0 = position.y, y1 = y0;
    for (const Vertex & corner : quad) {
        x0 = std::min(x0, corner.position.x), x1 = std::max(x1, corner.position.x);
        y0 = std::min(y0, corner.position.y), y1 = std::max(y1, corner.position.y);
    }
    Print print;
    for (f32 y = std::floor(y0 / MAP_TILE_SIZE) * MAP_TILE_SIZE; y < y1; y += MAP_TILE_SIZE)
        for (f32 x = std::floor(x0 / MAP_TILE_SIZE) * MAP_TILE_SIZE; x < x1; x += MAP_TILE_SIZE)
            for (const f32 triangleSign : {1.0f, -1.0f})
                AddPartOnMapTriangle(quad, x, y, triangleSign, &print);
    return print;
}

// --- Cells --------------------------------------------------------------------------------------------

static Cell * FindCell(i32 x, i32 y) {
    for (Cell * cell : s_cells)
        if (cell->x == x && cell->y == y) return cell;
    return nullptr;
}

static Cell * CreateCell(i32 x, i32 y) {
    constexpr u32 RENDER_GROUP = 2;
    if (s_cellCount == MAX_CELLS) DestroyCell(s_cells.Head());
    ++s_cellCount;
    auto * cell = new Cell{.x = x, .y = y, .vertexSet = GrDynasetCreate(FVF)};
    cell->model = GrModelCreate(cell->vertexSet, s_material);
    GrModelResetTransform(cell->model);
    GrModelSetRenderGroup(cell->model, RENDER_GROUP);
    s_cells.LinkTail(cell);
    return cell;
}

static void UploadPrints(Cell * cell) {
    TArray<Vertex> vertices;
    TArray<u16> indices;
    for (const Print & print : cell->prints) {
        for (const u16 index : print.indices) indices.Add(static_cast<u16>(vertices.Count() + index));
        vertices.AddArray(print.vertices.Data(), print.vertices.Count());
    }
    std::memcpy(GrDynasetLockVertices(cell->vertexSet, vertices.Count()), vertices.Data(),
                vertices.Count() * sizeof(Vertex));
    f32 low = vertices[0].position.z, high = low;
    for (const Vertex & vertex : vertices)
        low = std::min(low, vertex.position.z), high = std::max(high, vertex.position.z);
    const f32 x = static_cast<f32>(cell->x) * CELL_SIZE, y = static_cast<f32>(cell->y) * CELL_SIZE;
    GrDynasetUnlockVertices(cell->vertexSet, {x, y, low}, {x + CELL_SIZE, y + CELL_SIZE, high});
    std::memcpy(GrDynasetLockIndices(cell->vertexSet, indices.Count()), indices.Data(),
                indices.Count() * sizeof(u16));
    GrDynasetUnlockIndices(cell->vertexSet);
}

void AvFootprintAdd(const MapPos & pos, const Coord3f & position, const Coord2f & facing, f32 scale,
                    AvStepFoot foot) {
    constexpr u32 HARD_SURFACES[] = {8, 12, 28, 40};
    constexpr f32 MARGIN = 7, MIN_STEP = 3;
    const Rect2f rect = MapGetRect();
    const f32 margin = MARGIN * scale;
    // False for NaN, too
    const bool isInside = position.x > rect.x0 + margin && position.x < rect.x1 - margin &&
                          position.y > rect.y0 + margin && position.y < rect.y1 - margin;
    const Coord3f step = position - s_lastPrintPosition;
    if (!isInside || !s_material || MathDot3(step, step) < MIN_STEP * MIN_STEP) return;
    s_lastPrintPosition = position;
    const u32 surface = MapQuerySurface(pos);
    const PrintStyle style = GetPrintStyle(surface);
    if (pos.plane || !style.flatness ||
        std::count(std::begin(HARD_SURFACES), std::end(HARD_SURFACES), surface))
        return;

    Coord3f normal = {0, 0, -1};
    MapQueryNormal(pos, 0, &normal);
    Print print = BuildPrint(position, facing, normal, scale, foot, style);
    const u32 vertexCount = print.vertices.Count();
    if (!vertexCount || vertexCount > MAX_CELL_VERTICES) return;
    const i32 x = MathFloorToInt(position.x / CELL_SIZE), y = MathFloorToInt(position.y / CELL_SIZE);
    Cell * cell = FindCell(x, y);
    if (!cell) cell = CreateCell(x, y);
    while (cell->vertexCount + vertexCount > MAX_CELL_VERTICES) {
        cell->vertexCount -= cell->prints[0].vertices.Count();
        cell->prints.erase(cell->prints.begin());
    }
    cell->vertexCount += vertexCount;
    cell->prints.push_back(std::move(print));
    UploadPrints(cell);
}

void AvFootprintGather(const Coord3f & eye, TArray<HGrModel> * renderables) {
    const i32 cellX = MathFloorToInt(eye.x / CELL_SIZE), cellY = MathFloorToInt(eye.y / CELL_SIZE);
    for (i32 i = 0; i < 9; ++i) {  // 3 x 3 cells
        Cell * cell = FindCell(cellX + i % 3 - 1, cellY + i / 3 - 1);
        if (!cell) continue;
        cell->link.Unlink();
        s_cells.LinkTail(cell);  // the first cell of the list is destroyed when there are too many
        renderables->Add(cell->model);
    }
}

// --- Explored trail -----------------------------------------------------------------------------------

constexpr u16 HAS_MARKER = 0x8000;
constexpr u32 MARKER_BITS = 6, MARKER_MASK = 63, MARKER_STEPS = 63;  // per axis

static Coord2f GetMarkerPosition(u32 x, u32 y) {
    const u16 marker = s_explored.markers[y * s_explored.width + x];
    const f32 stepSize = EXPLORED_CELL_SIZE / MARKER_STEPS;
    return {static_cast<f32>(x) * EXPLORED_CELL_SIZE + static_cast<f32>(marker & MARKER_MASK) * stepSize,
            static_cast<f32>(y) * EXPLORED_CELL_SIZE +
                static_cast<f32>(marker >> MARKER_BITS & MARKER_MASK) * stepSize};
}

void AvFootprintMarkExplored(const Coord2f & position) {
    const Rect2f & rect = s_explored.rect;
    const Coord2f offset = {position.x - rect.x0, position.y - rect.y0};
    if (!(offset.x >= 0 && offset.y >= 0 && position.x <= rect.x1 && position.y <= rect.y1)) return;
    const u32 column = static_cast<u32>(offset.x / EXPLORED_CELL_SIZE),
              row = static_cast<u32>(offset.y / EXPLORED_CELL_SIZE);
    if (column >= s_explored.width || row >= s_explored.height) return;
    u16 & marker = s_explored.markers[row * s_explored.width + column];
    if (marker) return;
    for (u32 y = row ? row - 1 : 0; y <= std::min(row + 1, s_explored.height - 1); ++y)
        for (u32 x = column ? column - 1 : 0; x <= std::min(column + 1, s_explored.width - 1); ++x) {
            if (!s_explored.markers[y * s_explored.width + x]) continue;
            const Coord2f neighbour = GetMarkerPosition(x, y);
            if (std::hypot(neighbour.x - offset.x, neighbour.y - offset.y) < EXPLORED_CELL_SIZE) return;
        }
    const auto toSteps = [](f32 cellOffset, u32 index) {
        return static_cast<u32>((cellOffset / EXPLORED_CELL_SIZE - static_cast<f32>(index)) * MARKER_STEPS);
    };
    marker = static_cast<u16>(HAS_MARKER | toSteps(offset.y, row) << MARKER_BITS | toSteps(offset.x, column));
}

const u16 * AvGetExploredGrid(u32 * width, u32 * height) {
    *width = s_explored.width;
    *height = s_explored.height;
    return s_explored.markers.Data();
}
