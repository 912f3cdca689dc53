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

constexpr u32 WAVES = 2;  // half a period apart
constexpr i32 REACH = 5;  // cells around the camera that have surf
constexpr i32 SIDE = 11;

struct ShoreCell {
    i32 x = -1, y = -1;       // of the map's chunks, rows upward; none at first
    TArray<f32> periods;      // one a line; seconds, 0: it stands
    ModelOwner waves[WAVES];  // null: there is no shore
};

struct ShoreChain {
    ShoreLine line;
    Rect2f bound;
    MapFileName texture;
    Coord2u dims = {};  // of its picture; 0: not known yet
};

// A cell of the world always lies at the same place of the window, so that those that stay need no move.
struct ShoreLayer {
    Rect2f mapRect;
    std::vector<ShoreChain> chains;
    ShoreCell cells[SIDE][SIDE];
    i32 columns, rows;  // of the map
    Coord2i centre = {-100, -100};
    f64 seconds = 0;  // for days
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

// --- The file ---------------------------------------------------------------------------------------

constexpr u32 MAGIC = 0x53484F52, VERSION = 3, LOOP = 1;
constexpr f32 FARTHEST = 1e6f;

static bool ReadChain(MsReader * data, const MapFileNames & names, ShoreChain * chain) {
    ShoreLine & line = chain->line;
    line.isLoop = data->Get<u32>() & LOOP;
    line.height = data->GetFloat(-FARTHEST, FARTHEST);
    line.opacity = data->GetFloat(0, 1);
    line.frequency = data->GetFloat(0, FARTHEST);
    const u32 count = data->Get<u32>();
    if (!data->IsGood() || count < 2 || count > data->Left() / sizeof(Coord2f)) return data->Fail();
    Rect2f & bound = chain->bound = {FARTHEST, FARTHEST, -FARTHEST, -FARTHEST};
    for (u32 i = 0; i < count; ++i) {
        Coord2f point;
        point.x = data->GetFloat(-FARTHEST, FARTHEST), point.y = data->GetFloat(-FARTHEST, FARTHEST);
        bound = {std::min(bound.x0, point.x), std::min(bound.y0, point.y), std::max(bound.x1, point.x),
                 std::max(bound.y1, point.y)};
        line.points.push_back(point);
    }
    line.texture = data->GetBelow<u32>(names.Count());
    if (!data->IsGood()) return false;
    FileIdToPath(ExtractArchiveFileId(names[line.texture]), chain->texture.path);
    return true;
}

ShoreLayer * ShoreImport(const Rect2f & mapRect, MsReader data, const MapFileNames & names) {
    std::unique_ptr<ShoreLayer> shore(ShoreCreate(mapRect));
    if (data.Get<u32>() != MAGIC || data.Get<u32>() != VERSION) return nullptr;
    for (u32 left = data.Get<u32>(); left; --left) {
        ShoreChain chain;
        if (!ReadChain(&data, names, &chain)) return nullptr;
        shore->chains.push_back(std::move(chain));
    }
    MsReader end;
    return data.IsGood() && MsChunkRead(&data, MS_TAG_END, &end) ? shore.release() : nullptr;
}

// --- Cells ------------------------------------------------------------------------------------------

static void FindDims(ShoreChain * chain) {
    constexpr Coord2u USUAL = {128, 128};
    if (chain->dims.x) return;
    if (GrImageLoad(chain->texture.path, nullptr, nullptr, nullptr, &chain->dims, nullptr) && chain->dims.x)
        return;
    LogMsg(LOG_INFO, "Could not get texture dimensions for shore texture.\n");
    chain->dims = USUAL;
}

static HGrMaterial CreateMaterial(const ShoreChain & chain, u32 place) {
    constexpr GrTexOp OP = GR_TEXOP_BLEND_ALPHA;
    constexpr u32 SORT = 6;
    constexpr u32 FLAGS = GR_TEXFLAG_CLAMP_V | GR_TEXFLAG_TRANSFORM | GR_TEXFLAG_ANISOTROPIC;
    const i32 transform = static_cast<i32>(place);

    const TextureOwner texture = GrTextureCreateFromFile(chain.texture.path, 0);
    // The vertices' alpha first, then the colour of the light with the wave's own alpha.
    const GrMaterialStage stages[] = {
        {GR_STAGE_TEXTURE_COLOR | GR_STAGE_TEXTURE_ALPHA | GR_STAGE_VERTEX_ALPHA, texture, GR_TEXOP_MODULATE,
         GR_TEXOP_MODULATE, FLAGS, 0, transform},
        {GR_STAGE_CONSTANT_COLOR | GR_STAGE_CONSTANT_ALPHA, nullptr, GR_TEXOP_MODULATE, GR_TEXOP_MODULATE}};
    MaterialOwner material = GrMaterialCreateStages(stages, OP, GR_MATERIAL_NO_DEPTH_WRITE, SORT);
    if (material && GrDeviceValidateMaterial(nullptr, material)) return material.Take();
    const HGrTexture textures[] = {texture};
    constexpr u32 PLAIN = FLAGS | GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_ALPHA;
    return GrMaterialCreate(1, textures, &OP, &PLAIN, nullptr, &transform, GR_MATERIAL_NO_DEPTH_WRITE, SORT);
}

static void BuildCell(ShoreLayer * shore, ShoreCell * cell) {
    const f32 x = shore->mapRect.x0 + static_cast<f32>(cell->x) * MAP_CHUNK_SIZE,
              y = shore->mapRect.y0 + static_cast<f32>(cell->y) * MAP_CHUNK_SIZE;
    const Rect2f square = {x, y, x + MAP_CHUNK_SIZE, y + MAP_CHUNK_SIZE};
    std::vector<GeosetOwner> geosets;
    std::vector<MaterialOwner> materials;
    cell->periods.Clear();
    for (ModelOwner & wave : cell->waves) wave.Close();
    for (ShoreChain & chain : shore->chains) {
        const Rect2f & bound = chain.bound;
        if (bound.x0 > square.x1 || bound.x1 < square.x0 || bound.y0 > square.y1 || bound.y1 < square.y0)
            continue;
        ShoreStrip strip;
        FindDims(&chain);
        ShoreStripBuild(chain.line, square, chain.dims, &strip);
        if (strip.vertices.IsEmpty()) continue;
        geosets.push_back(GrGeosetCreate({strip.vertices.Count(), ENV_VERTEX_FVF, strip.vertices.Data(),
                                          strip.indices.Count(), strip.indices.Data()},
                                         0));
        materials.push_back(CreateMaterial(chain, cell->periods.Count()));
        cell->periods.Add(chain.line.frequency > 0 ? 1 / chain.line.frequency : 0);
    }
    if (geosets.empty()) return;
    const u32 count = cell->periods.Count();
    TArray<HGrGeoset> shapes;
    TArray<HGrMaterial> surfaces;
    for (u32 i = 0; i < count; ++i) shapes.Add(geosets[i]), surfaces.Add(materials[i]);
    cell->waves[0] = GrModelCreate(count, shapes.Data(), surfaces.Data());
    cell->waves[1] = GrModelClone(cell->waves[0]);
}

static i32 CellOf(f32 at, f32 from, i32 count) {
    return std::clamp(MathFloorToInt((at - from) / MAP_CHUNK_SIZE), 0, count - 1);
}

// From five cells before the camera's to four behind it.
static void FollowEye(ShoreLayer * shore, const Coord3f & eye) {
    const Coord2i centre = {CellOf(eye.x, shore->mapRect.x0, shore->columns),
                            CellOf(eye.y, shore->mapRect.y0, shore->rows)};
    if (shore->chains.empty() || (centre.x == shore->centre.x && centre.y == shore->centre.y)) return;
    shore->centre = centre;
    for (i32 y = std::max(centre.y - REACH, 0); y < std::min(centre.y + REACH, shore->rows); ++y)
        for (i32 x = std::max(centre.x - REACH, 0); x < std::min(centre.x + REACH, shore->columns); ++x) {
            ShoreCell & cell = shore->cells[y % SIDE][x % SIDE];
            if (cell.x == x && cell.y == y) continue;
            cell.x = x, cell.y = y;
            BuildCell(shore, &cell);
        }
}

static bool IsNear(const ShoreLayer & shore, const ShoreCell & cell) {
    return cell.waves[0] && cell.x >= shore.centre.x - REACH && cell.x < shore.centre.x + REACH &&
           cell.y >= shore.centre.y - REACH && cell.y < shore.centre.y + REACH;
}

// --- Waves ------------------------------------------------------------------------------------------

// A wave runs up the beach and grows, then slides back and fades. phase: 0 to 1.
static void ShowWave(const ShoreLayer & shore, HGrModel model, u32 line, u32 wave, f32 phase) {
    constexpr f32 PI = 3.14159265f, ASIDE = -0.65f;
    const bool runs = phase < 0.5f;
    const f32 way = runs ? std::sin(phase * PI) : std::cos((phase - 0.5f) * PI / 2);
    const f32 alpha = runs ? std::pow(2 * phase, 8.0f) * 0.4f + 0.5f : std::cos((phase - 0.5f) * PI) * 0.9f;
    GrTransformPush(GR_TRANSFORM_TEXTURE);
    GrTransformIdentity(GR_TRANSFORM_TEXTURE);
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {wave ? ASIDE : 0, way * 1.0625f - 1, 0});
    GrModelSetTexTransform(model, line);
    GrTransformPop(GR_TRANSFORM_TEXTURE);
    const u32 byte = static_cast<u32>(std::clamp(alpha * 255, 0.0f, 255.0f));
    GrModelSetSubmodelColor(model, line, shore.color | byte << 24);
}

void ShoreUpdate(ShoreLayer * shore, f32 seconds, f32 waterZ, const Coord3f & eye) {
    if (!VERIFY(shore)) return;
    FollowEye(shore, eye);
    shore->seconds += seconds;
    for (auto & row : shore->cells)
        for (ShoreCell & cell : row) {
            if (!IsNear(*shore, cell)) continue;
            for (u32 wave = 0; wave < WAVES; ++wave) {
                EnvSetModelTransform(cell.waves[wave], {0, 0, std::min(waterZ, 0.0f)});
                for (u32 i = 0; i < cell.periods.Count(); ++i) {
                    const f32 period = cell.periods[i];
                    const f64 at = period ? shore->seconds / period + 0.5 * wave : 0.5;
                    ShowWave(*shore, cell.waves[wave], i, wave, static_cast<f32>(at - std::floor(at)));
                }
            }
        }
}

void ShoreSetLight(ShoreLayer * shore, const Coord3f & sunDirection, const MapEnvLight & light) {
    if (!VERIFY(shore)) return;
    const Coord3f sun = EnvUnpackColor(light.sunColor), ambient = EnvUnpackColor(light.ambientColor);
    const f32 strength = sunDirection.z * light.sunIntensity;
    const auto byte = [&](f32 Coord3f::* channel) {
        const f32 sum = strength * sun.*channel + light.ambientIntensity * ambient.*channel;
        return static_cast<u32>(std::clamp(sum * 255, 0.0f, 255.0f));
    };
    shore->color = byte(&Coord3f::x) << 16 | byte(&Coord3f::y) << 8 | byte(&Coord3f::z);
}

void ShoreRender(ShoreLayer * shore, TArray<HGrModel> * models) {
    constexpr u32 LEVEL = 4;  // a cell of it is a chunk
    if (!VERIFY(shore)) return;
    const MapVisCells visible(MAP_VIEW_NORMAL, LEVEL);
    for (const auto & row : shore->cells)
        for (const ShoreCell & cell : row) {
            // Rows run down there.
            if (!IsNear(*shore, cell) || !visible.Has(cell.x, shore->rows - 1 - cell.y)) continue;
            for (const ModelOwner & wave : cell.waves) models->Add(wave);
        }
}
