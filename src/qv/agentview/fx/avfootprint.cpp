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

GR_BUILTIN_MATERIAL(footprint);

namespace {
struct Vertex {
    Coord3f at;
    Coord3f normal;
    Coord3f across;  // where u grows: the longer, the flatter the print
    Coord3f along;   // where v does
    Coord2f art;
};
}  // namespace
constexpr GrFvf FVF =
    GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TANGENT | GR_FVF_BITANGENT | GR_FVF_TEXCOORDS(1);

constexpr f32 CELL = MAP_CHUNK_SIZE;
constexpr u32 MOST_CELLS = 256, MOST_VERTICES = 512;

namespace {
struct Cell {
    i32 x;
    i32 y;
    HandleOwner<HGrDynaset> set;
    HandleOwner<HGrModel> drawn;
    TArray<u32> prints;       // vertices of each, the oldest first
    TArray<Vertex> vertices;  // three a triangle
    TLink link;
};
}  // namespace

static HGrMaterial s_material;
static bool s_isLit;                      // the material lights what is pressed in
static TList<Cell, &Cell::link> s_cells;  // the one drawn last comes last
static u32 s_cellCount;
static Coord3f s_last;  // of all walkers
static TArray<Vertex> s_print;

static struct {
    Rect2f rect = {};
    u32 width = 0;
    u32 height = 0;
    TArray<u16> cells = {};
} s_explored;

// --- Life ---------------------------------------------------------------------------------------------

constexpr f32 EXPLORED_STEP = 1152;

// Plain prints are darker or brighter than the ground, wherever the sun is.
static HGrMaterial MakeMaterial(bool isLit) {
    constexpr u32 FILE_PLAIN = 87548, FILE_LIT = 191423, SORT = 4;
    const FilePath path(isLit ? FILE_LIT : FILE_PLAIN);
    const HandleOwner<HGrTexture> texture = GrTextureCreateFromFile(path, GR_TEXTURE_NO_DETAIL_REDUCTION);
    const HGrTexture textures[] = {texture};
    if (isLit) return GrMaterialCreateBuiltin(g_material_footprint, 1, textures, GR_MATERIAL_NO_DEPTH_WRITE);
    return GrMaterialCreate(texture, GR_TEXOP_MODULATE_2X, GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V,
                            GR_MATERIAL_NO_DEPTH_WRITE, SORT);
}

void AvFootprintInit() {
    constexpr u32 PROGRAMS = 0x820000;  // of GR_METRIC_CAPS
    s_isLit = (GrDeviceGetMetric(nullptr, GR_METRIC_CAPS) & PROGRAMS) == PROGRAMS;
    s_material = MakeMaterial(s_isLit);
    s_last = {};

    const Rect2f rect = MapGetRect();
    const auto side = [](f32 length) { return static_cast<u32>(MathFloorToInt(length / EXPLORED_STEP)) + 1; };
    s_explored = {rect, side(rect.x1 - rect.x0), side(rect.y1 - rect.y0)};
    s_explored.cells.SetCountZero(s_explored.width * s_explored.height);
}

static void Remove(Cell * cell) {
    delete cell;
    --s_cellCount;
}
void AvFootprintShutdown() {
    while (Cell * cell = s_cells.Head()) Remove(cell);
    HandleCloseSafe(std::exchange(s_material, nullptr));
    s_explored = {};
}

// --- The shape of a print -----------------------------------------------------------------------------

// What of a polygon lies on the side of a line where a * x + b * y + c is not below 0.
static void Cut(TArray<Vertex> * polygon, f32 a, f32 b, f32 c) {
    const TArray<Vertex> whole = std::move(*polygon);
    *polygon = {};
    for (u32 i = 0; i < whole.Count(); ++i) {
        const Vertex & p = whole[i];
        const Vertex & q = whole[(i + 1) % whole.Count()];
        const f32 atP = a * p.at.x + b * p.at.y + c, atQ = a * q.at.x + b * q.at.y + c;
        if (atP >= 0) polygon->Add(p);
        if ((atP < 0) == (atQ < 0)) continue;
        const f32 share = atP / (atP - atQ);
        Vertex cut = p;
        cut.at = p.at + (q.at - p.at) * share;
        cut.art = {p.art.x + (q.art.x - p.art.x) * share, p.art.y + (q.art.y - p.art.y) * share};
        polygon->Add(cut);
    }
}

// Adds the part that lies on one triangle of a tile, which is flat.
static void AddPiece(const Vertex (&quad)[4], f32 x, f32 y, f32 side) {
    constexpr f32 ABOVE_GROUND = 1;
    TArray<Vertex> piece;
    piece.AddArray(quad, ArrayLength(quad));
    Cut(&piece, 1, 0, -x);
    Cut(&piece, -1, 0, x + MAP_TILE_SIZE);
    Cut(&piece, 0, 1, -y);
    Cut(&piece, 0, -1, y + MAP_TILE_SIZE);
    Cut(&piece, side, -side, side * (y - x));
    for (Vertex & vertex : piece) vertex.at.z = MapGetAltitude({vertex.at.x, vertex.at.y}) - ABOVE_GROUND;
    for (u32 i = 2; i < piece.Count(); ++i)
        for (const u32 corner : {0u, i - 1, i}) s_print.Add(piece[corner]);
}

struct Ground {
    f32 flatness;
    u32 row;  // of the texture
};

// The flatness counts for lit prints only; 0: there are none.
static Ground GroundOf(u32 surface) {
    constexpr Ground LIT[] = {{0, 0}, {1, 0}, {1, 0}, {4, 0}, {4, 0},     {1, 0}, {0.1f, 0},
                              {4, 0}, {1, 0}, {1, 0}, {2, 0}, {0.15f, 0}, {4, 1}};
    constexpr u32 SOFT[] = {24, 44, 48};
    if (!s_isLit) return {1, std::find(std::begin(SOFT), std::end(SOFT), surface) == std::end(SOFT)};
    return surface / 4 < ArrayLength(LIT) ? LIT[surface / 4] : Ground{1, 0};
}

static void MakePrint(const Coord3f & position, const Coord2f & facing, const Coord3f & normal, f32 scale,
                      AvStepFoot foot, const Ground & ground) {
    constexpr f32 HALF_WIDTH = 3.5f, HALF_LENGTH = 7, COLUMN = 0.25f, ROW = 0.5f;
    const Coord3f ahead =
        MathNormalizeCopy(MathVecCross(normal, MathVecCross({facing.x, facing.y, 0}, normal)));
    const Coord3f side = MathVecCross(normal, ahead) * (HALF_WIDTH * scale),
                  length = ahead * (HALF_LENGTH * scale);
    const f32 first =
        (foot <= AV_STEP_WOMAN_RIGHT ? 0.5f : 0) + COLUMN * static_cast<f32>(RandomUnsigned() & 1);
    const bool isMirrored = foot & 1;
    const f32 ua = isMirrored ? first + COLUMN : first, ub = isMirrored ? first : first + COLUMN;
    const f32 front = ground.row ? ROW : 0, back = front + ROW;
    const auto across = side * (isMirrored ? -ground.flatness : ground.flatness),
               along = length * -ground.flatness;
    const Vertex quad[4] = {{position - side + length, normal, across, along, {ua, front}},
                            {position + side + length, normal, across, along, {ub, front}},
                            {position + side - length, normal, across, along, {ub, back}},
                            {position - side - length, normal, across, along, {ua, back}}};
    f32 x0 = position.x, x1 = x0, y0 = position.y, y1 = y0;
    for (const Vertex & corner : quad) {
        x0 = std::min(x0, corner.at.x), x1 = std::max(x1, corner.at.x);
        y0 = std::min(y0, corner.at.y), y1 = std::max(y1, corner.at.y);
    }
    s_print.Clear();
    for (f32 y = std::floor(y0 / MAP_TILE_SIZE) * MAP_TILE_SIZE; y < y1; y += MAP_TILE_SIZE)
        for (f32 x = std::floor(x0 / MAP_TILE_SIZE) * MAP_TILE_SIZE; x < x1; x += MAP_TILE_SIZE)
            for (const f32 half : {1.0f, -1.0f}) AddPiece(quad, x, y, half);
}

// --- Cells --------------------------------------------------------------------------------------------

static Cell * Find(i32 x, i32 y) {
    for (Cell * cell : s_cells)
        if (cell->x == x && cell->y == y) return cell;
    return nullptr;
}

static Cell * Make(i32 x, i32 y) {
    constexpr u32 RENDER_GROUP = 2;
    if (s_cellCount == MOST_CELLS) Remove(s_cells.Head());
    ++s_cellCount;
    auto * cell = new Cell{.x = x, .y = y, .set = GrDynasetCreate(FVF, 0)};
    cell->drawn = GrModelCreate(cell->set, s_material);
    GrModelResetTransform(cell->drawn, 0);
    GrModelSetRenderGroup(cell->drawn, RENDER_GROUP);
    s_cells.LinkTail(cell);
    return cell;
}

static void Write(Cell * cell) {
    const u32 count = cell->vertices.Count();
    std::memcpy(GrDynasetLockVertices(cell->set, count), cell->vertices.Data(), count * sizeof(Vertex));
    f32 low = cell->vertices[0].at.z, high = low;
    for (const Vertex & vertex : cell->vertices)
        low = std::min(low, vertex.at.z), high = std::max(high, vertex.at.z);
    const f32 x = static_cast<f32>(cell->x) * CELL, y = static_cast<f32>(cell->y) * CELL;
    GrDynasetUnlockVertices(cell->set, {x, y, low}, {x + CELL, y + CELL, high});
    u16 * const indices = GrDynasetLockIndices(cell->set, count);
    for (u32 i = 0; i < count; ++i) indices[i] = static_cast<u16>(i);
    GrDynasetUnlockIndices(cell->set);
}

void AvFootprintAdd(const MapPos & pos, const Coord3f & position, const Coord2f & facing, f32 scale,
                    AvStepFoot foot) {
    constexpr u32 WITHOUT[] = {8, 12, 28, 40};
    constexpr f32 MARGIN = 7, NEAREST = 3;
    const Rect2f rect = MapGetRect();
    const f32 margin = MARGIN * scale;
    // Written so that what is no number leaves nothing
    const bool isInside = position.x > rect.x0 + margin && position.x < rect.x1 - margin &&
                          position.y > rect.y0 + margin && position.y < rect.y1 - margin;
    const Coord3f way = position - s_last;
    if (!isInside || !s_material || MathDot3(way, way) < NEAREST * NEAREST) return;
    s_last = position;
    const u32 surface = MapQuerySurface(pos);
    const Ground ground = GroundOf(surface);
    if (pos.plane || !ground.flatness || std::count(std::begin(WITHOUT), std::end(WITHOUT), surface)) return;

    Coord3f normal = {0, 0, -1};
    MapQueryNormal(pos, 0, &normal);
    MakePrint(position, facing, normal, scale, foot, ground);
    if (s_print.IsEmpty() || s_print.Count() > MOST_VERTICES) return;
    const i32 x = MathFloorToInt(position.x / CELL), y = MathFloorToInt(position.y / CELL);
    Cell * cell = Find(x, y);
    if (!cell) cell = Make(x, y);
    while (cell->vertices.Count() + s_print.Count() > MOST_VERTICES) {
        cell->vertices.Delete(0, cell->prints[0]);
        cell->prints.Delete(0);
    }
    cell->prints.Add(s_print.Count());
    cell->vertices.AddArray(s_print.Data(), s_print.Count());
    Write(cell);
}

void AvFootprintGather(const Coord3f & eye, TArray<HGrModel> * renderables) {
    const i32 x = MathFloorToInt(eye.x / CELL), y = MathFloorToInt(eye.y / CELL);
    for (i32 i = 0; i < 9; ++i) {
        Cell * cell = Find(x + i % 3 - 1, y + i / 3 - 1);
        if (!cell) continue;
        cell->link.Unlink();
        s_cells.LinkTail(cell);
        renderables->Add(cell->drawn);
    }
}

// --- The player's way ---------------------------------------------------------------------------------

constexpr u16 MARKED = 0x8000;
constexpr u32 PARTS = 63;

static Coord2f MarkerAt(u32 x, u32 y) {
    const u16 marker = s_explored.cells[y * s_explored.width + x];
    const f32 part = EXPLORED_STEP / PARTS;
    return {static_cast<f32>(x) * EXPLORED_STEP + static_cast<f32>(marker & 63) * part,
            static_cast<f32>(y) * EXPLORED_STEP + static_cast<f32>(marker >> 6 & 63) * part};
}

void AvFootprintMarkExplored(const Coord2f & position) {
    const Rect2f & rect = s_explored.rect;
    const Coord2f at = {position.x - rect.x0, position.y - rect.y0};
    if (!(at.x >= 0 && at.y >= 0 && position.x <= rect.x1 && position.y <= rect.y1)) return;
    const u32 column = static_cast<u32>(at.x / EXPLORED_STEP), row = static_cast<u32>(at.y / EXPLORED_STEP);
    if (column >= s_explored.width || row >= s_explored.height) return;
    u16 & cell = s_explored.cells[row * s_explored.width + column];
    if (cell) return;
    for (u32 y = row ? row - 1 : 0; y <= std::min(row + 1, s_explored.height - 1); ++y)
        for (u32 x = column ? column - 1 : 0; x <= std::min(column + 1, s_explored.width - 1); ++x) {
            if (!s_explored.cells[y * s_explored.width + x]) continue;
            const Coord2f other = MarkerAt(x, y);
            if (std::hypot(other.x - at.x, other.y - at.y) < EXPLORED_STEP) return;
        }
    const auto part = [](f32 offset, u32 index) {
        return static_cast<u32>((offset / EXPLORED_STEP - static_cast<f32>(index)) * PARTS);
    };
    cell = static_cast<u16>(MARKED | part(at.y, row) << 6 | part(at.x, column));
}

const u16 * AvGetExploredGrid(u32 * width, u32 * height) {
    *width = s_explored.width;
    *height = s_explored.height;
    return s_explored.cells.Data();
}
