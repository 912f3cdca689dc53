#include "engine/map/zones/zonegrass.h"
#include "base/rtl/log.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/mat/grmatbuiltin.h"
#include "engine/gr/mat/grmatconst.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/terrain/terrain.h"
#include "engine/model/collide/mdlcollide.h"
#include <bit>
#include <cmath>

GR_BUILTIN_MATERIAL(groundcover);

constexpr i32 SQUARE_CELLS = 4;
constexpr f32 SQUARE_SIZE = SQUARE_CELLS * MAP_TILE_SIZE;

ZoneGrass::ZoneGrass(const Rect2f & mapRect, const ZoneData & data, u32 detail)
    : m_mapRect(mapRect), m_data(data) {
    constexpr u32 REACH = 1920, FINE_REACH = 3840, FINE = 2;
    constexpr f32 MARGIN = 3 * MAP_TILE_SIZE;
    m_farthest = static_cast<f32>(detail * (detail < FINE ? REACH : FINE_REACH)) + MARGIN;
    m_reach = MathCeilToInt(m_farthest / SQUARE_SIZE) + 1;
    const u32 side = std::bit_ceil(static_cast<u32>(2 * m_reach + 1));
    m_mask = side - 1;
    for (const ZoneLayer & layer : data.layers) m_hasPlants |= layer.level == 0 && layer.entryCount;
    if (m_hasPlants) m_squares = std::vector<Square>(side * side);
}

void ZoneGrass::Forget() { m_squares = std::vector<Square>(m_squares.size()); }

Coord2i ZoneGrass::SquareAt(const Coord2f & point) {
    return {MathFloorToInt(point.x / SQUARE_SIZE), MathFloorToInt(point.y / SQUARE_SIZE)};
}
Rect2f ZoneGrass::RectOf(const Coord2i & square) {
    const f32 x = static_cast<f32>(square.x) * SQUARE_SIZE, y = static_cast<f32>(square.y) * SQUARE_SIZE;
    return {x, y, x + SQUARE_SIZE, y + SQUARE_SIZE};
}

u32 ZoneGrass::FadeAt(const Coord2i & square, const Coord3f & eye) const {
    constexpr f32 BAND = 768;
    const Rect2f rect = RectOf(square);
    const f32 x = (rect.x0 + rect.x1) / 2 - eye.x, y = (rect.y0 + rect.y1) / 2 - eye.y;
    const f32 way = std::sqrt(x * x + y * y);
    return MathRoundToUnsigned(std::clamp((m_farthest - way) / BAND, 0.0f, 1.0f) * 255);
}

// --- One texture for all ----------------------------------------------------------------------------

// Sizes go by codes: each is twice as large as the one before, and is twice as wide as high, or square.
static Coord2u SizeOfCode(u32 code) { return {8u << (code + 1) / 2, 8u << code / 2}; }

// Pieces that are laid in the order of their size, the largest first, each begin at a multiple of their own area.
// Its bits, taken in turn, are the column and the row.
static Coord2u PlaceOfPiece(u32 area) {
    Coord2u place = {0, 0};
    for (u32 bit = 0; bit < 16; ++bit) {
        place.x |= (area >> 2 * bit & 1) << bit;
        place.y |= (area >> (2 * bit + 1) & 1) << bit;
    }
    return {place.x * 8, place.y * 8};
}

void ZoneGrass::LoadCovers() {
    constexpr u32 LARGEST = 16;  // code of the atlas
    TArray<u32> used;            // models
    TArray<const char16_t *> files;
    for (const ZoneLayer & layer : m_data.layers)
        for (u32 i = 0; i < layer.entryCount && !layer.level; ++i) {
            const u32 model = m_data.entries[layer.firstEntry + i].model;
            if (std::find(used.begin(), used.end(), model) != used.end()) continue;
            used.Add(model);
            files.Add(m_data.models[model].name.path);
        }
    TArray<ModelGroundCover> covers;
    TArray<HGrTexture> textures;
    ModelLoadGroundCover(files.Count(), files.Data(), &covers, &textures);

    struct Piece {
        u32 code;
        u32 texture;
        Coord2u place;
    };
    TArray<Piece> pieces;
    for (u32 i = 0; i < textures.Count(); ++i) pieces.Add({0, i, {}});
    for (u32 i = 0; i < covers.Count(); ++i) pieces[covers[i].texture].code = m_data.models[used[i]].sizeCode;
    TArray<Piece> sorted;
    sorted.AddArray(pieces.Data(), pieces.Count());
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](const Piece & a, const Piece & b) { return a.code > b.code; });
    u32 area = 0;
    for (const Piece & piece : sorted) {
        pieces[piece.texture].place = PlaceOfPiece(area);
        area += 1u << piece.code;
    }
    u32 code = area > 1 ? static_cast<u32>(std::bit_width(area - 1)) : 0;
    if (code > LARGEST) {
        LogMsg(LOG_ERROR, "Maximum groundcover texture budget exceeded");
        for (Piece & piece : pieces) piece.place = {};
        code = LARGEST;
    }
    const Coord2u dims = SizeOfCode(code);
    const u32 levels = sorted.IsEmpty() ? 1 : sorted.Top().code / 2 + 2;  // until a piece is one block
    m_atlas = GrTextureCreateBlank(GR_FORMAT_DXT3, dims, levels, GR_TEXTURE_FORCE_MIP_LEVELS);
    for (const Piece & piece : pieces) {
        const HandleOwner<HGrTexture> texture = textures[piece.texture];
        if (texture) GrTextureBlt(m_atlas, piece.place, texture, 0);
    }

    m_covers = std::vector<Cover>(m_data.models.Count());
    for (u32 i = 0; i < covers.Count(); ++i) {
        const Piece & piece = pieces[covers[i].texture];
        const Coord2u size = SizeOfCode(piece.code);
        const auto along = [](u32 from, u32 length, u32 whole) {  // its share of the atlas, and where that is
            constexpr f32 EDGE = 1.0f / 32;  // stays unused, or neighbours shine through from afar
            const f32 share = static_cast<f32>(length) / static_cast<f32>(whole);
            return Coord2f{share * (1 - 2 * EDGE),
                           static_cast<f32>(from) / static_cast<f32>(whole) + share * EDGE};
        };
        const Coord2f u = along(piece.place.x, size.x, dims.x), v = along(piece.place.y, size.y, dims.y);
        m_covers[used[i]] = {covers[i].geoset, {u.x, 0, u.y}, {0, v.x, v.y}};
    }
}

// --- A square ---------------------------------------------------------------------------------------

static HGrMaterial MakeMaterial(HGrTexture atlas, HGrTexture light) {
    const HGrTexture textures[] = {atlas, light};
    return GrMaterialCreateBuiltin(g_material_groundcover, 2, textures, GR_MATERIAL_NO_DIRECTIONAL_LIGHT);
}

void ZoneGrass::Grow(Square * square, ZoneField * field) {
    TArray<GrModelPart> parts;
    for (i32 i = 0; i < SQUARE_CELLS * SQUARE_CELLS; ++i) {
        ZonePlant plants[ZONE_PLANTS_PER_CELL];
        ZoneCell cell;
        field->Grow(0,
                    {square->place.x * SQUARE_CELLS + i % SQUARE_CELLS,
                     square->place.y * SQUARE_CELLS + i / SQUARE_CELLS},
                    &cell, plants);
        for (u32 k = 0; k < cell.count; ++k) {
            const Cover & cover = m_covers[plants[k].entry->model];
            if (!cover.geoset) continue;
            GrModelPart part = {cover.geoset, {}, cover.textureU, cover.textureV};
            ModelBuildTransform(plants[k].position, plants[k].rows.forward, plants[k].rows.up, 1, part.world);
            parts.Add(part);
        }
    }
    if (parts.IsEmpty()) return;
    constexpr u32 SETS = GR_COMBINE_TEXCOORDS_POSITION << 4 | GR_COMBINE_TEXCOORDS_HEIGHT << 8;
    const HandleOwner<HGrTexture> noShadow = GrTextureCreateSolid(0);
    const HandleOwner<HGrMaterial> material = MakeMaterial(m_atlas, noShadow);
    square->model = GrModelCreateCombined(parts.Count(), parts.Data(), material, SETS);
    if (!square->model) return;
    GrModelResetTransform(square->model, 0);
    GrModelSetRenderGroup(square->model, MODEL_CATEGORY_ZONE);
}

bool ZoneGrass::Light(Square * square, const TerrainRecord * terrain) const {
    const Rect2f rect = RectOf(square->place);
    const Coord2f middle = {(rect.x0 + rect.x1) / 2, (rect.y0 + rect.y1) / 2};
    const Coord2u dims = TrnGetDims(terrain);
    const Coord2u tile = {MathFloorToUnsigned((middle.x - m_mapRect.x0) / MAP_TILE_SIZE),
                          MathFloorToUnsigned((m_mapRect.y1 - middle.y) / MAP_TILE_SIZE)};
    if (tile.x >= dims.x || tile.y >= dims.y) return false;
    const HandleOwner<HGrTexture> light = TrnGetChunkTexture(terrain, tile, nullptr);
    if (!light) return false;
    const HandleOwner<HGrMaterial> material = MakeMaterial(m_atlas, light);
    GrModelSetMaterial(square->model, material);
    return true;
}

void ZoneGrass::Draw(const Coord2i & place, ZoneField * field, const TerrainRecord * terrain,
                     const Coord3f & eye, TArray<HGrModel> * models) {
    if (!std::exchange(m_isLoaded, true)) LoadCovers();
    const u32 column = static_cast<u32>(place.x) & m_mask, row = static_cast<u32>(place.y) & m_mask;
    Square & square = m_squares[row * (m_mask + 1) + column];
    if (square.place.x != place.x || square.place.y != place.y) {
        square = Square();
        square.place = place;
        Grow(&square, field);
    }
    if (!square.model) return;
    if (!square.isLit) square.isLit = Light(&square, terrain);
    const u32 alpha = FadeAt(place, eye);
    if (std::exchange(square.alpha, alpha) != alpha) GrModelSetColor(square.model, alpha << 24 | 0xFFFFFF);
    models->Add(square.model);
}

// --- Wind -------------------------------------------------------------------------------------------

void ZoneGrass::Blow(f32 seconds, f32 wind) {
    constexpr f32 BEND_X = 0.22f, BEND_Y = 0.12f;  // of a plant's height
    if (!m_hasPlants) return;
    m_phase = std::fmod(m_phase + seconds * wind, 1.0f);
    const auto set = [](const char * name, const GrFloat4 & value) {
        GrDeviceSetMaterialConstant(nullptr, GrMaterialConstantGetIndex(name), value);
    };
    set("zoneWind", {{m_phase, BEND_X, BEND_Y, 0}});
    set("zoneLight", {{1 / MAP_CHUNK_SIZE, -1 / MAP_CHUNK_SIZE, -m_mapRect.x0 / MAP_CHUNK_SIZE,
                       m_mapRect.y1 / MAP_CHUNK_SIZE}});
}
