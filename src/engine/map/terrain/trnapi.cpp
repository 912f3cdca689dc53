// Frame updates, settings and textures: the parts of the terrain interface that concern its drawn chunks.
#include "engine/gr/tex/grtex2d.h"
#include "engine/map/terrain/trnint.h"

bool TrnUpdate(TerrainRecord * terrain, const Coord3f & eye, bool runsTasks) {
    // A terrain without a view is valid and just gives false; a null terrain fails VERIFY first.
    return VERIFY(terrain) && terrain->view && terrain->view->Update(eye, runsTasks);
}
void TrnRender(TerrainRecord * terrain, MapView view, TArray<HGrModel> * models) {
    if (VERIFY(terrain) && terrain->view) terrain->view->AddVisibleModels(view, models);
}

// --- Settings ---------------------------------------------------------------------------------------

void TrnSetBudget(MapTerrainBudget budget) {
    constexpr i32 BUDGETS[MAP_TERRAIN_BUDGETS] = {3000, 5000, 5000000};  // in about microseconds per frame
    // The check keeps the index inside the table. An invalid budget leaves the previous setting,
    // which is shared by all terrains.
    if (VERIFY(budget < MAP_TERRAIN_BUDGETS)) g_trnSettings.budget = BUDGETS[budget];
}
void TrnSetUpdatesEnabled(TerrainRecord * terrain, bool isEnabled) {
    if (VERIFY(terrain) && terrain->view) terrain->view->SetEnabled(isEnabled);
}
// Zero is raised to 1.
void TrnSetDetailFactor(u32 factor) { g_trnSettings.detailFactor = std::max(1u, factor); }
void TrnSetLodDistance(TerrainRecord * terrain, f32 distanceFactor) {
    // Caps the scale at 10 and rules out division by zero. A factor of 2 gives a scale of 0.5.
    constexpr f32 MIN_FACTOR = 0.1f;
    // Tiles count as nearer than they are, and so keep more detail.
    g_trnSettings.distanceScale = 1 / std::max(distanceFactor, MIN_FACTOR);
    // The setting is global, so a null terrain is accepted here without VERIFY: the scale still
    // changes, but no view has detail to recompute.
    if (terrain && terrain->view) terrain->view->InvalidateDetail();
}

void TrnPrefSet(MapPref pref, u32 value) {
    // Only stores the value; views are told by TrnApplyPrefs.
    if (VERIFY(pref == MAP_PREF_TEX_QUALITY && value < MAP_PREF_TEX_QUALITY_TERM))
        g_trnSettings.texQuality = value;
}
u32 TrnPrefGet(MapPref pref) { return VERIFY(pref == MAP_PREF_TEX_QUALITY) ? g_trnSettings.texQuality : 0; }
void TrnApplyPrefs(TerrainRecord * terrain) {
    if (VERIFY(terrain) && terrain->view) terrain->view->ApplyTextureQuality();
}

void TrnToggleDebugDisplay(TerrainRecord * terrain) {
    if (VERIFY(terrain) && terrain->view) terrain->view->showsBorders ^= true;
}

// --- Textures ---------------------------------------------------------------------------------------

void TrnTexSetOverlay(TerrainRecord * terrain, HGrTexture texture) {
    if (!VERIFY(terrain) || !terrain->view) return;
    terrain->view->Tex().SetOverlay(texture);
    // In other modes the new overlay needs no rebuild, because switching to overlay mode later
    // invalidates the materials anyway.
    if (terrain->view->Tex().display == TRN_DISPLAY_OVERLAY) terrain->view->InvalidateMaterials();
}
void TrnTexSetDisplayMode(TerrainRecord * terrain, TrnDisplay mode) {
    // Setting the current mode again returns here and costs neither a rebuild nor a wait.
    if (!VERIFY(terrain) || !terrain->view || terrain->view->Tex().display == mode) return;
    terrain->view->Tex().display = mode;
    terrain->view->InvalidateMaterials();
    // Must come last, so that the work is completed with the new mode already set.
    terrain->view->CompletePendingWork();
}

const u16 * TrnTexGetTileColors(const TerrainRecord * terrain, u32 * count) {
    *count = 0;
    return VERIFY(terrain) && terrain->view ? terrain->view->Tex().TileColors(count) : nullptr;
}

HGrTexture TrnGetChunkTexture(const TerrainRecord * terrain, Coord2u tile, u32 * level) {
    // Set first, so that each early return below leaves a level of 0.
    if (level) *level = 0;
    if (!VERIFY(terrain && tile.x < terrain->data.dims.x && tile.y < terrain->data.dims.y) || !terrain->view)
        return nullptr;
    const TrnChunk * chunk = terrain->view->FindChunk(tile.x / MAP_CHUNK_TILES, tile.y / MAP_CHUNK_TILES);
    if (!chunk) return nullptr;
    if (level) *level = chunk->level;
    // The caller owns the duplicated handle and must close it, as TrnQueryTexelOpaque does.
    return HandleDuplicate(chunk->materials->light.Get());
}

bool TrnQueryTexelOpaque(const TerrainRecord * terrain, const Coord2f & point) {
    if (!VERIFY(terrain)) return false;
    const Rect2f & rect = terrain->rect;
    // Rows count downwards from y1, while y points up.
    const f32 chunkX = (point.x - rect.x0) / MAP_CHUNK_SIZE, chunkY = (rect.y1 - point.y) / MAP_CHUNK_SIZE;
    // The edges x0 and y1 belong to the terrain, x1 and y0 do not: a point on y0 would give a row
    // one past the last chunk. This must precede the conversion to unsigned, which cannot take
    // negative values.
    if (!(point.x >= rect.x0 && point.x < rect.x1 && point.y > rect.y0 && point.y <= rect.y1)) return false;
    const u32 x = MathFloorToUnsigned(chunkX), y = MathFloorToUnsigned(chunkY);
    u32 level;
    HGrTexture texture = TrnGetChunkTexture(terrain, {x * MAP_CHUNK_TILES, y * MAP_CHUNK_TILES}, &level);
    if (!texture) return false;
    // Position within the chunk: chunkX 2.25 is column 2, coordinate 0.25.
    const Coord2f texCoord = {chunkX - static_cast<f32>(x), chunkY - static_cast<f32>(y)};
    // Samples the same resolution at all levels of detail.
    const bool isOpaque = GrTextureSampleAlpha(texture, texCoord, level < 2 ? 2 - level : 0) == 255;
    HandleClose(texture);
    return isOpaque;
}

bool TrnBloatTileFile(u32 bytes, const void * data, TArray<u8> * output) {
    // Both branches append to the output, but only the conversion can fail.
    if (!TrnTileHasPieces(bytes, data)) return TrnTileBloat(bytes, data, output);
    output->AddArray(static_cast<const u8 *>(data), bytes);  // already converted
    return true;
}
