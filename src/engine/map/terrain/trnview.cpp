/*
 * Keeps a set of terrain chunks around the eye and hands out the models of the visible ones.
 * Update records the eye and, when it enters another half chunk, requests a rebuild, which RunWork
 * advances within a budget. BuildChunks first chooses the detail and splits the meshes of all
 * listed chunks, then joins their edges and makes geosets, materials and models, and assigns
 * m_drawn only at its end. AddVisibleModels therefore never sees a half-built set. Settings are
 * read during the build, so changed ones reach a chunk only when it is built again.
 */
#include "engine/map/terrain/trnview.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/terrain/trnint.h"
#include <cmath>
#include <limits>

TrnSettings g_trnSettings;

constexpr u32 MIN_VIEW_CHUNKS = 3;   // to the edge of the rectangle of drawn chunks
constexpr u32 MAX_VIEW_CHUNKS = 12;  // limit of the map's visibility grid
constexpr f32 HALF_CHUNK = MAP_CHUNK_SIZE / 2;
constexpr u32 NEAR_QUALITY = 2;  // texture quality from which near chunks have high detail
constexpr u32 RENDER_GROUP = 5;

// Budgets per frame, and costs of steps, in units of about a microsecond.
constexpr i32 NEAR_BUDGET = 10000;  // at least, while high-detail chunks are missing
constexpr i32 UNLIMITED_BUDGET = std::numeric_limits<i32>::max();
constexpr i32 SPLIT_COST = 20;
constexpr i32 ERRORS_COST = 60;
constexpr i32 NEAR_MESH_COST = 600;
constexpr i32 FAR_MESH_COST = 120;

TrnView::TrnView(const TerrainRecord & terrain, const MapFileNames & names)
    : m_terrain(terrain), m_tex(terrain.data, terrain.flags, names), m_dims(terrain.data.Chunks()) {
    if (terrain.data.hasShine) TrnSetShineConstants(terrain.data.shine);
}

// Index of the half chunk that contains the eye. Clamped, because the exact value does not matter far outside the
// map.
static i32 ToHalfChunk(f32 distance, u32 chunks) {
    // The limit of 64 half chunks is 32 chunks, more than MAX_VIEW_CHUNKS, so a clamped eye still
    // gets an empty list, and moving further out requests no more rebuilds. No result equals the
    // initial INT32_MIN of m_halfChunk, so the first Update always requests a build.
    return std::clamp(MathFloorToInt(distance / HALF_CHUNK), -64, static_cast<i32>(2 * chunks) + 64);
}

bool TrnView::Update(const Coord3f & eye, bool runsTasks) {
    const f32 movedX = eye.x - m_eye.x, movedY = eye.y - m_eye.y;
    // Accumulates over calls that run no tasks, so a jump made meanwhile is still built in one go
    // later.
    m_hasJumped |= movedX * movedX + movedY * movedY > HALF_CHUNK * HALF_CHUNK;
    m_eye = eye;
    // Rows count downwards from the upper edge y1, against the direction of world y.
    const Coord2i halfChunk = {ToHalfChunk(eye.x - m_terrain.rect.x0, m_dims.x),
                               ToHalfChunk(m_terrain.rect.y1 - eye.y, m_dims.y)};
    m_needsUpdate |= halfChunk != std::exchange(m_halfChunk, halfChunk);
    if (runsTasks && m_isEnabled) {
        const bool buildsAll = std::exchange(m_hasJumped, false);
        RunWork(buildsAll         ? UNLIMITED_BUDGET
                : m_isNearMissing ? std::max(g_trnSettings.budget, NEAR_BUDGET)
                                  : g_trnSettings.budget);
    }
    return std::exchange(m_hasMeshChanged, false);
}

// A request made during a build does not cancel it: the build finishes first, then a new one
// starts with the rest of the budget. The flag is cleared before the new build reads the eye, so
// later changes set it again. BuildChunks only creates the suspended coroutine; its body runs in
// the next Run.
void TrnView::RunWork(i32 budget) {
    while (m_work.Run(&budget) && std::exchange(m_needsUpdate, false)) m_work = BuildChunks();
}
void TrnView::CompletePendingWork() { RunWork(UNLIMITED_BUDGET); }

void TrnView::ApplyTextureQuality() {
    const u32 quality = g_trnSettings.texQuality, previous = std::exchange(m_texQuality, quality);
    // Only a change to the other side of a limit matters: with limit 2, going from 1 to 3 crosses
    // it, going from 2 to 3 does not.
    const auto crossesLimit = [=](u32 limit) { return (previous < limit) != (quality < limit); };
    const bool isShiny = m_terrain.data.hasShine && m_terrain.data.shine.strength;
    if (!crossesLimit(NEAR_QUALITY) && !(isShiny && crossesLimit(TRN_MIN_NORMAL_MAP_QUALITY))) return;
    InvalidateMaterials();
    // A build already under way may have used the old quality. It is finished first, and the
    // second build then replaces its materials before this returns.
    CompletePendingWork();
}

// --- Chunks -----------------------------------------------------------------------------------------

// Adds the corners of the neighbours' meshes to the common edges, so that there are no cracks.
static void JoinToNeighbours(TrnChunks * chunks, TrnChunk * chunk) {
    const auto join = [&](TrnSide side, TrnSide oppositeSide, u32 x, u32 y) {
        if (const TrnChunk * neighbour = chunks->Find(x, y))
            chunk->mesh.AddSideCorners(side, neighbour->mesh.GetSideCorners(oppositeSide));
    };
    const auto [x, y] = chunk->coord;
    // At x = 0 this wraps to the largest u32, which Find rejects as outside. The same holds for y
    // - 1 below.
    join(TRN_LEFT, TRN_RIGHT, x - 1, y);
    join(TRN_RIGHT, TRN_LEFT, x + 1, y);
    join(TRN_UPPER, TRN_LOWER, x, y - 1);
    join(TRN_LOWER, TRN_UPPER, x, y + 1);
}

// Builds the chunks around the eye, and then draws them instead of the current ones.
TrnWork TrnView::BuildChunks() {
    // Copied because m_eye moves on while the build is paused, and all chunks must be judged from
    // the same point.
    const Coord3f eye = m_eye;
    // Cleared at the start, so that an InvalidateMaterials during the build sets it again for the
    // next one.
    const bool canKeepMaterials = !std::exchange(m_needsMaterials, false);
    bool isMeshChanged = false;
    TrnChunks next = ListChunks();
    for (TrnChunk & chunk : next.chunks) {
        // Stays valid across the pauses, because m_drawn is replaced only at the end of this
        // function.
        const TrnChunk * drawn = FindChunk(chunk.coord.x, chunk.coord.y);
        co_await TrnBudget{drawn ? SPLIT_COST : SPLIT_COST + ERRORS_COST};
        ChooseDetailLevel(eye, &chunk);
        chunk.errors = drawn ? drawn->errors : CalcErrors(chunk.coord);
        chunk.mesh = SplitMesh(eye, chunk);
        // Makes Update grant at least NEAR_BUDGET per frame until this build is complete.
        m_isNearMissing |= chunk.isNear && !(drawn && drawn->isNear);
    }
    // Needs a second loop, because joining reads the neighbours' meshes, which must all be split
    // by now. The comparison with the drawn mesh must follow the join, since that mesh was joined
    // too.
    for (TrnChunk & chunk : next.chunks) {
        JoinToNeighbours(&next, &chunk);
        const TrnChunk * drawn = FindChunk(chunk.coord.x, chunk.coord.y);
        const bool keepsGeosets = drawn && drawn->isNear == chunk.isNear && drawn->mesh == chunk.mesh;
        const bool keepsMaterials =
            canKeepMaterials && drawn && drawn->isNear == chunk.isNear && drawn->level == chunk.level;
        if (keepsGeosets) {
            chunk.geosets = drawn->geosets;
        } else {
            co_await TrnBudget{chunk.isNear ? NEAR_MESH_COST : FAR_MESH_COST};
            chunk.geosets = CreateGeosets(chunk);
            isMeshChanged = true;
        }
        if (keepsMaterials) {
            chunk.materials = drawn->materials;
        } else {
            chunk.materials = std::make_shared<TrnMaterials>();
            // The inner work fills the materials over several frames through this pointer;
            // chunk.materials keeps the object alive meanwhile.
            co_await m_tex.BuildMaterials(m_terrain, chunk.coord, chunk.level, chunk.isNear,
                                          chunk.materials.get());
        }
        chunk.model =
            keepsGeosets && keepsMaterials ? HandleDuplicate(drawn->model.Get()) : CreateModel(chunk);
    }
    // The borders are not carried over; AddVisibleModels makes them again on demand.
    m_drawn = std::move(next);
    m_isNearMissing = false;
    m_hasMeshChanged |= isMeshChanged;
}

TrnChunks TrnView::ListChunks() const {
    const u32 viewChunks =
        std::max(MIN_VIEW_CHUNKS, MathRoundToUnsigned(m_terrain.data.viewDistance / MAP_CHUNK_SIZE));
    const i32 radius = static_cast<i32>(std::min(viewChunks * g_trnSettings.detailFactor, MAX_VIEW_CHUNKS));
    const auto clip = [](i32 chunk, u32 end) {
        return static_cast<u32>(std::clamp(chunk, 0, static_cast<i32>(end)));
    };
    // The shift rounds down for negative values too: half chunk -1 belongs to chunk -1, where a
    // division by 2 would give 0.
    const i32 x = m_halfChunk.x >> 1, y = m_halfChunk.y >> 1;
    // The right and lower limits are exclusive: x = 2 and radius = 3 give columns 0 to 5 on a
    // large map.
    TrnChunks list = {.rect = {clip(x - radius, m_dims.x), clip(y - radius, m_dims.y),
                               clip(x + radius + 1, m_dims.x), clip(y + radius + 1, m_dims.y)}};
    for (u32 row = list.rect.y0; row < list.rect.y1; ++row)
        for (u32 column = list.rect.x0; column < list.rect.x1; ++column)
            list.chunks.push_back({.coord = {column, row}});
    return list;
}

// Chooses the level of detail by the distance from the eye to the chunk's square.
void TrnView::ChooseDetailLevel(const Coord3f & eye, TrnChunk * chunk) const {
    constexpr f32 TOLERANCE = 0.30712890625f;  // keeps chunks at the exact limit in the nearer level
    const bool isHighQuality = g_trnSettings.texQuality >= NEAR_QUALITY;
    const Coord2f corner =
        m_terrain.CornerPosition(chunk->coord.x * MAP_CHUNK_TILES, chunk->coord.y * MAP_CHUNK_TILES);
    const auto getDistanceOutside = [](f32 position, f32 low) {
        return std::max({low - position, position - low - MAP_CHUNK_SIZE, 0.0f});
    };
    // The larger of the two axis distances counts, so levels form square rings around the eye. The
    // corner is the upper left one, so the chunk's lowest y is one chunk size below it.
    const f32 distance =
        std::max(getDistanceOutside(eye.x, corner.x), getDistanceOutside(eye.y, corner.y - MAP_CHUNK_SIZE)) *
        g_trnSettings.distanceScale;
    const f32 nearDistance = (isHighQuality ? MAP_CHUNK_SIZE : HALF_CHUNK) - TOLERANCE;
    // At high quality, a distance of 1.5 chunks gives level 1 and 2.5 chunks gives level 2.
    chunk->level = std::min(TRN_LOD_LEVELS - 1,
                            MathCeilToUnsigned(std::max(0.0f, distance - nearDistance) / MAP_CHUNK_SIZE));
    chunk->isNear = isHighQuality && !chunk->level;
}

TrnBoxErrors TrnView::CalcErrors(Coord2u chunk) const {
    f32 heights[TRN_VERTICES_PER_SIDE][TRN_VERTICES_PER_SIDE];
    for (u32 y = 0; y < TRN_VERTICES_PER_SIDE; ++y)
        for (u32 x = 0; x < TRN_VERTICES_PER_SIDE; ++x)
            heights[y][x] =
                m_terrain.data.heights.At(chunk.x * MAP_CHUNK_TILES + x, chunk.y * MAP_CHUNK_TILES + y);
    TrnBoxErrors errors;
    TrnCalcBoxErrors(heights, &errors);
    return errors;
}

TrnMesh TrnView::SplitMesh(const Coord3f & eye, const TrnChunk & chunk) const {
    TrnMesh mesh;
    if (!chunk.level) {
        mesh.SplitAll();
        return mesh;
    }
    f32 weights[4];
    // Corner order is upper left, upper right, lower left, lower right. Neighbours compute the
    // same weight for a common corner, as they use the same eye.
    for (u32 i = 0; i < 4; ++i) {
        const u32 x = (chunk.coord.x + i % 2) * MAP_CHUNK_TILES,
                  y = (chunk.coord.y + i / 2) * MAP_CHUNK_TILES;
        const Coord2f vertex = m_terrain.CornerPosition(x, y);
        const Coord3f delta = MathSub3({vertex.x, vertex.y, m_terrain.data.heights.At(x, y)}, eye);
        weights[i] = TrnDistanceWeight(std::sqrt(MathDot3(delta, delta)), g_trnSettings.distanceScale);
    }
    TrnSplitByDistance(chunk.errors, weights, &mesh);
    return mesh;
}

std::shared_ptr<TrnGeosets> TrnView::CreateGeosets(const TrnChunk & chunk) const {
    auto geosets = std::make_shared<TrnGeosets>();
    if (chunk.isNear)
        TrnCreateNearGeosets(m_terrain, m_tex.Atlas(), chunk.coord, geosets.get());
    else
        geosets->parts[0] = TrnCreateFarGeoset(m_terrain, chunk.coord, chunk.mesh);
    return geosets;
}

HGrModel TrnView::CreateModel(const TrnChunk & chunk) const {
    HGrGeoset geosets[TRN_PARTS];
    HGrMaterial materials[TRN_PARTS];
    u32 count = 0;
    for (u32 part = 0; part < TRN_PARTS; ++part) {
        // Closes gaps but keeps the pairs: if only part 1 has tiles, its geoset and material both
        // move to index 0.
        if (!chunk.geosets->parts[part]) continue;
        geosets[count] = chunk.geosets->parts[part];
        materials[count++] = chunk.materials->parts[part];
    }
    const HGrModel model = GrModelCreate(count, geosets, materials);
    GrTransformIdentity(GR_TRANSFORM_MODEL);
    GrModelSetTransform(model);
    GrModelSetRenderGroup(model, RENDER_GROUP);
    if (m_tex.display == TRN_DISPLAY_OVERLAY) {
        // Maps the overlay texture to the extent of the whole terrain.
        const f32 width = 1 / static_cast<f32>(m_dims.x), height = 1 / static_cast<f32>(m_dims.y);
        GrTransformIdentity(GR_TRANSFORM_TEXTURE);
        // On a map 10 chunks wide, chunk 3 covers 0.3 to 0.4 of the texture's width.
        GrTransformTranslate(GR_TRANSFORM_TEXTURE, {static_cast<f32>(chunk.coord.x) * width,
                                                    static_cast<f32>(chunk.coord.y) * height, 0});
        GrTransformScale(GR_TRANSFORM_TEXTURE, {width, height, 0});
        GrModelSetTexTransform(model);
    }
    return model;
}

// --- Drawing ----------------------------------------------------------------------------------------

void TrnView::AddVisibleModels(MapView view, TArray<HGrModel> * models) {
    const MapVisCells visible(view, MAP_VIS_LEVELS - 1);  // one cell per chunk
    for (TrnChunk & chunk : m_drawn.chunks) {
        if (!visible.Has(static_cast<i32>(chunk.coord.x), static_cast<i32>(chunk.coord.y))) continue;
        models->Add(chunk.model);
        if (showsBorders && !chunk.borders) chunk.borders = TrnCreateBorderModel(m_terrain, chunk.coord);
        if (showsBorders) models->Add(chunk.borders);
    }
}
