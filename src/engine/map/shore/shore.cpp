/*
 * Keeps models of animated surf for the map chunks around the camera. Import fills the list of
 * shore lines. Each update compares the camera's chunk with the last one, builds chunks that came
 * into range, then moves the texture and alpha of the nearby models by one running clock. Setting
 * the light only stores a colour, which reaches the models with the next update. Rendering just
 * lists the models of chunks that are both near and visible, so an update has to come before it.
 */
#include "engine/map/shore/shore.h"
#include "base/rtl/log.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/map/shore/shorestrip.h"
#include <memory>

constexpr u32 WAVES = 2;       // half a period apart
constexpr i32 VIEW_CELLS = 5;  // cells around the camera with surf
// The window around the camera is 2 * VIEW_CELLS = 10 cells wide, so 11 slots per axis give each
// of its cells a slot of its own. With fewer than 10, near cells would replace each other.
constexpr i32 GRID_SIDE = 11;

// Entry i of periods belongs to submodel i of both waves, so they must be filled in the same
// order.
struct ShoreCell {
    i32 x = -1, y = -1;       // chunk of the map, with rows counted upward; -1: empty
    TArray<f32> periods;      // per shore line, in seconds; 0: not animated
    ModelOwner waves[WAVES];  // null: no shore
};

struct ShoreChain {
    ShoreLine line;
    // Box around the points, without the width of the strip. That suffices for skipping chains, as
    // a cell takes only segments that start within it.
    Rect2f bounds;
    MapFileName texture;
    Coord2u textureDims = {};  // 0: not loaded yet
};

// Cells are stored at their coordinates modulo SIDE, so they stay in place when the camera moves.
struct ShoreLayer {
    Rect2f mapRect;
    std::vector<ShoreChain> chains;
    ShoreCell cells[GRID_SIDE][GRID_SIDE];
    i32 columns, rows;  // chunks of the map
    // ToCell returns no negative numbers, so this differs from the first camera cell and makes the
    // first update build.
    Coord2i centre = {-100, -100};
    f64 seconds = 0;  // f64, to stay precise for days
    // RGB only; SetWavePhase puts the wave's alpha into the top byte.
    u32 color = 0xFFFFFF;
};

ShoreLayer * ShoreCreate(const Rect2f & mapRect) {
    auto * shore = new ShoreLayer;
    shore->mapRect = mapRect;
    shore->columns = MathRoundToInt((mapRect.x1 - mapRect.x0) / MAP_CHUNK_SIZE);
    shore->rows = MathRoundToInt((mapRect.y1 - mapRect.y0) / MAP_CHUNK_SIZE);
    return shore;
}
void ShoreDestroy(ShoreLayer * shore) { delete shore; }

// --- File format ------------------------------------------------------------------------------------

constexpr u32 MAGIC = 0x53484F52, VERSION = 3, FLAG_LOOP = 1;
constexpr f32 MAX_COORD = 1e6f;

static bool ReadChain(MsReader * data, const MapFileNames & names, ShoreChain * chain) {
    ShoreLine & line = chain->line;
    line.isLoop = data->Get<u32>() & FLAG_LOOP;
    line.height = data->GetFloat(-MAX_COORD, MAX_COORD);
    line.opacity = data->GetFloat(0, 1);
    line.frequency = data->GetFloat(0, MAX_COORD);
    const u32 count = data->Get<u32>();
    // The count is compared with the bytes left, so a damaged one cannot cause a long loop or a
    // huge array. A segment needs two points.
    if (!data->IsGood() || count < 2 || count > data->RemainingBytes() / sizeof(Coord2f)) return data->Fail();
    // Starts inside out, so that the first point sets all four sides.
    Rect2f & bounds = chain->bounds = {MAX_COORD, MAX_COORD, -MAX_COORD, -MAX_COORD};
    for (u32 i = 0; i < count; ++i) {
        Coord2f point;
        point.x = data->GetFloat(-MAX_COORD, MAX_COORD), point.y = data->GetFloat(-MAX_COORD, MAX_COORD);
        bounds = {std::min(bounds.x0, point.x), std::min(bounds.y0, point.y), std::max(bounds.x1, point.x),
                  std::max(bounds.y1, point.y)};
        line.points.push_back(point);
    }
    line.texture = data->GetBelow<u32>(names.Count());
    // Has to precede the lookup below, which needs a valid index into names.
    if (!data->IsGood()) return false;
    FileIdToPath(ExtractArchiveFileId(names[line.texture]), chain->texture.path);
    return true;
}

// On failure the unique_ptr frees what was built so far. On success the caller owns the layer and
// ends it with ShoreDestroy.
ShoreLayer * ShoreImport(const Rect2f & mapRect, MsReader data, const MapFileNames & names) {
    std::unique_ptr<ShoreLayer> shore(ShoreCreate(mapRect));
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != VERSION) return nullptr;
    for (u32 remaining = data.Get<u32>(); remaining; --remaining) {
        ShoreChain chain;
        if (!ReadChain(&data, names, &chain)) return nullptr;
        shore->chains.push_back(std::move(chain));
    }
    MsReader end;
    return data.IsGood() && MsChunkRead(&data, MS_TAG_END, &end) ? shore.release() : nullptr;
}

// --- Cells ------------------------------------------------------------------------------------------

static void LoadTextureDims(ShoreChain * chain) {
    constexpr Coord2u DEFAULT_DIMS = {128, 128};
    if (chain->textureDims.x) return;  // already loaded
    if (GrImageLoad(chain->texture.path, nullptr, nullptr, nullptr, &chain->textureDims, nullptr) &&
        chain->textureDims.x)
        return;
    LogMsg(LOG_INFO, "Could not get texture dimensions for shore texture.\n");
    // The fallback is kept like a real size, so a missing texture is tried and logged once per
    // chain. The width must not stay 0, because ShoreStripBuild divides by it.
    chain->textureDims = DEFAULT_DIMS;
}

// transformIndex is the position of the chain among the cell's submodels; SetWavePhase uses the
// same number. If the two-stage material cannot be created or the device rejects it, a material
// with a single layer takes its place.
static HGrMaterial CreateMaterial(const ShoreChain & chain, u32 transformIndex) {
    constexpr GrTexOp OP = GR_TEXOP_BLEND_ALPHA;
    constexpr u32 SORT_ORDER = 6;
    constexpr u32 TEXTURE_FLAGS = GR_TEXFLAG_CLAMP_V | GR_TEXFLAG_TRANSFORM | GR_TEXFLAG_ANISOTROPIC;
    const i32 transform = static_cast<i32>(transformIndex);

    const TextureOwner texture = GrTextureCreateFromFile(chain.texture.path);
    // Texture times vertex alpha, then times the light's colour and the wave's alpha.
    const GrMaterialStage stages[] = {
        {GR_STAGE_TEXTURE_COLOR | GR_STAGE_TEXTURE_ALPHA | GR_STAGE_VERTEX_ALPHA, texture, GR_TEXOP_MODULATE,
         GR_TEXOP_MODULATE, TEXTURE_FLAGS, 0, transform},
        {GR_STAGE_CONSTANT_COLOR | GR_STAGE_CONSTANT_ALPHA, nullptr, GR_TEXOP_MODULATE, GR_TEXOP_MODULATE}};
    MaterialOwner material = GrMaterialCreateStages(stages, OP, GR_MATERIAL_NO_DEPTH_WRITE, SORT_ORDER);
    if (material && GrDeviceValidateMaterial(GR_DEFAULT_DEVICE, material)) return material.Take();
    const HGrTexture textures[] = {texture};
    constexpr u32 SINGLE_LAYER_FLAGS = TEXTURE_FLAGS | GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_ALPHA;
    return GrMaterialCreate(1, textures, &OP, &SINGLE_LAYER_FLAGS, GR_SAME_TEX_COORDS, &transform,
                            GR_MATERIAL_NO_DEPTH_WRITE, SORT_ORDER);
}

// Turns each chain with segments in the cell into one submodel. cell->x and cell->y must be set
// before, as the square is derived from them.
static void BuildCell(ShoreLayer * shore, ShoreCell * cell) {
    const f32 x = shore->mapRect.x0 + static_cast<f32>(cell->x) * MAP_CHUNK_SIZE,
              y = shore->mapRect.y0 + static_cast<f32>(cell->y) * MAP_CHUNK_SIZE;
    const Rect2f square = {x, y, x + MAP_CHUNK_SIZE, y + MAP_CHUNK_SIZE};
    std::vector<GeosetOwner> geosets;
    std::vector<MaterialOwner> materials;
    cell->periods.Clear();
    // Closed first, so that a cell without surf is left with null waves, which IsCellNear tests.
    for (ModelOwner & wave : cell->waves) wave.Close();
    for (ShoreChain & chain : shore->chains) {
        const Rect2f & bounds = chain.bounds;
        if (bounds.x0 > square.x1 || bounds.x1 < square.x0 || bounds.y0 > square.y1 || bounds.y1 < square.y0)
            continue;
        ShoreStrip strip;
        LoadTextureDims(&chain);
        ShoreStripBuild(chain.line, square, chain.textureDims, &strip);
        // A chain's box can overlap the square although no segment starts there. Skipping it here
        // keeps geosets, materials and periods equal in number.
        if (strip.vertices.IsEmpty()) continue;
        geosets.push_back(GrGeosetCreate({strip.vertices.Count(), ENV_VERTEX_FVF, strip.vertices.Data(),
                                          strip.indices.Count(), strip.indices.Data()}));
        // The count is the index of the new submodel only until the period is added, so the order
        // of these lines matters.
        materials.push_back(CreateMaterial(chain, cell->periods.Count()));
        cell->periods.Add(chain.line.frequency > 0 ? 1 / chain.line.frequency : 0);
    }
    if (geosets.empty()) return;
    const u32 count = cell->periods.Count();
    TArray<HGrGeoset> geosetHandles;
    TArray<HGrMaterial> materialHandles;
    for (u32 i = 0; i < count; ++i) geosetHandles.Add(geosets[i]), materialHandles.Add(materials[i]);
    cell->waves[0] = GrModelCreate(count, geosetHandles.Data(), materialHandles.Data());
    // A clone, so that the second wave can have another texture shift and alpha at the same
    // moment.
    cell->waves[1] = GrModelClone(cell->waves[0]);
}

// A position 2.5 chunks from the origin gives 2. A camera outside the map gets the nearest border
// cell.
static i32 ToCell(f32 position, f32 origin, i32 count) {
    return std::clamp(MathFloorToInt((position - origin) / MAP_CHUNK_SIZE), 0, count - 1);
}

// Loads the cells from VIEW_CELLS before the camera's cell to VIEW_CELLS - 1 after it.
static void UpdateCells(ShoreLayer * shore, const Coord3f & eye) {
    const Coord2i centre = {ToCell(eye.x, shore->mapRect.x0, shore->columns),
                            ToCell(eye.y, shore->mapRect.y0, shore->rows)};
    if (shore->chains.empty() || (centre.x == shore->centre.x && centre.y == shore->centre.y)) return;
    shore->centre = centre;
    for (i32 y = std::max(centre.y - VIEW_CELLS, 0); y < std::min(centre.y + VIEW_CELLS, shore->rows); ++y)
        for (i32 x = std::max(centre.x - VIEW_CELLS, 0); x < std::min(centre.x + VIEW_CELLS, shore->columns);
             ++x) {
            // With the camera in column 7, columns 2 to 11 are wanted, and 11 takes slot 0, where
            // column 0 may still be. Cells found in their slots are kept, so a step by one column
            // builds one column.
            ShoreCell & cell = shore->cells[y % GRID_SIDE][x % GRID_SIDE];
            if (cell.x == x && cell.y == y) continue;
            cell.x = x, cell.y = y;
            BuildCell(shore, &cell);
        }
}

// A slot keeps its cell after the camera has moved away, until another cell needs it. So the range
// is tested here, with the same limits as in UpdateCells.
static bool IsCellNear(const ShoreLayer & shore, const ShoreCell & cell) {
    return cell.waves[0] && cell.x >= shore.centre.x - VIEW_CELLS && cell.x < shore.centre.x + VIEW_CELLS &&
           cell.y >= shore.centre.y - VIEW_CELLS && cell.y < shore.centre.y + VIEW_CELLS;
}

// --- Waves ------------------------------------------------------------------------------------------

static void SetWavePhase(const ShoreLayer & shore, HGrModel model, u32 lineIndex, u32 wave, f32 phase) {
    constexpr f32 PI = 3.14159265f, SECOND_WAVE_OFFSET = -0.65f;
    // A wave runs up the beach and grows, then slides back and fades. phase: 0 to 1.
    const bool isRising = phase < 0.5f;
    // Goes from 0 to 1 at phase 0.5, then back to about 0.71. The shift in v below thus runs from
    // -1 to 0.0625 and back to about -0.25.
    const f32 offset = isRising ? std::sin(phase * PI) : std::cos((phase - 0.5f) * PI / 2);
    // Alpha rises from 0.5 to 0.9, mostly late because of the 8th power, then sinks to 0. Both
    // formulas give 0.9 at phase 0.5, so nothing jumps there.
    const f32 alpha =
        isRising ? std::pow(2 * phase, 8.0f) * 0.4f + 0.5f : std::cos((phase - 0.5f) * PI) * 0.9f;
    GrTransformPush(GR_TRANSFORM_TEXTURE);
    GrTransformIdentity(GR_TRANSFORM_TEXTURE);
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {wave ? SECOND_WAVE_OFFSET : 0, offset * 1.0625f - 1, 0});
    GrModelSetTexTransform(model, lineIndex);
    GrTransformPop(GR_TRANSFORM_TEXTURE);
    const u32 alphaByte = static_cast<u32>(std::clamp(alpha * 255, 0.0f, 255.0f));
    GrModelSetSubmodelColor(model, lineIndex, shore.color | alphaByte << 24);
}

void ShoreUpdate(ShoreLayer * shore, f32 seconds, f32 waterZ, const Coord3f & eye) {
    if (!VERIFY(shore)) return;
    // Runs first, so that new cells get their height, shift and colour in the same update.
    UpdateCells(shore, eye);
    shore->seconds += seconds;
    for (auto & row : shore->cells)
        for (ShoreCell & cell : row) {
            if (!IsCellNear(*shore, cell)) continue;
            for (u32 wave = 0; wave < WAVES; ++wave) {
                // The vertices are in map coordinates, so only a height is set. It follows the
                // water, but not above 0.
                EnvSetModelTransform(cell.waves[wave], {0, 0, std::min(waterZ, 0.0f)});
                for (u32 i = 0; i < cell.periods.Count(); ++i) {
                    const f32 period = cell.periods[i];
                    // With a period of 4 and 9 seconds gone, the waves are at 2.25 and 2.75, so
                    // their phases are 0.25 and 0.75. A line that is not animated rests at 0.5,
                    // where alpha is highest.
                    const f64 phase = period ? shore->seconds / period + 0.5 * wave : 0.5;
                    SetWavePhase(*shore, cell.waves[wave], i, wave,
                                 static_cast<f32>(phase - std::floor(phase)));
                }
            }
        }
}

void ShoreSetLight(ShoreLayer * shore, const Coord3f & sunDirection, const MapEnvLight & light) {
    if (!VERIFY(shore)) return;
    const Coord3f sunColor = EnvUnpackColor(light.sunColor),
                  ambientColor = EnvUnpackColor(light.ambientColor);
    const f32 strength = sunDirection.z * light.sunIntensity;
    const auto toByte = [&](f32 Coord3f::* channel) {
        // A negative sunDirection.z lowers the sum, and the clamp then stops at 0. A sum of 1.2
        // would give 306 and becomes 255.
        const f32 sum = strength * sunColor.*channel + light.ambientIntensity * ambientColor.*channel;
        return static_cast<u32>(std::clamp(sum * 255, 0.0f, 255.0f));
    };
    shore->color = toByte(&Coord3f::x) << 16 | toByte(&Coord3f::y) << 8 | toByte(&Coord3f::z);
}

void ShoreRender(ShoreLayer * shore, TArray<HGrModel> * models) {
    constexpr u32 CHUNK_LEVEL = 4;  // its cells are chunks
    if (!VERIFY(shore)) return;
    // With 8 rows, cell row 0 is looked up as row 7.
    const MapVisCells visible(MAP_VIEW_NORMAL, CHUNK_LEVEL);
    for (const auto & row : shore->cells)
        for (const ShoreCell & cell : row) {
            // The visibility grid counts rows downward.
            if (!IsCellNear(*shore, cell) || !visible.Has(cell.x, shore->rows - 1 - cell.y)) continue;
            for (const ModelOwner & wave : cell.waves) models->Add(wave);
        }
}
