#include "engine/map/terrain/trnview.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/terrain/trnint.h"
#include <cmath>

TrnSettings g_trnSettings;

constexpr u32 MIN_VIEW_CHUNKS = 3;   // to the edge of the rectangle of drawn chunks
constexpr u32 MAX_VIEW_CHUNKS = 12;  // limit of the map's visibility grid
constexpr f32 HALF_CHUNK = MAP_CHUNK_SIZE / 2;
constexpr u32 NEAR_QUALITY = 2;  // texture quality from which near chunks have high detail
constexpr u32 RENDER_GROUP = 5;

// Minimum budgets per frame, in thousands of units.
constexpr u32 BOOST_MIN = 3;
constexpr u32 BOOST_NEAR = 10;    // high-detail chunks are still missing
constexpr u32 BOOST_JUMP = 5000;  // the eye jumped: builds everything in one frame

// Budget units per step.
constexpr i32 SPLIT_COST = 20;
constexpr i32 ERRORS_COST = 60;
constexpr i32 NEAR_MESH_COST = 600;
constexpr i32 FAR_MESH_COST = 120;
constexpr i32 INDICES_COST = 40;

static constexpr TrnSide OPPOSITE[TRN_SIDES] = {TRN_RIGHT, TRN_LEFT, TRN_LOWER, TRN_UPPER};

TrnChunk::~TrnChunk() {
    HandleCloseSafe(borders);
    HandleCloseSafe(model);
    for (u32 part = 0; part < TRN_PARTS; ++part) {
        for (const HGrGeoset geoset : {geosets[part], nextGeosets[part]}) HandleCloseSafe(geoset);
        for (const HGrMaterial material : {materials[part], nextMaterials[part]}) HandleCloseSafe(material);
    }
    for (const HGrTexture texture : {lightTexture, nextLightTexture}) HandleCloseSafe(texture);
}

TrnView::TrnView(const TerrainRecord & terrain, const MapFileNames & names)
    : m_terrain(terrain), m_tex(terrain.data, terrain.flags, names), m_dims(terrain.data.Chunks()),
      m_eye{-50000, 50000, 0}, m_halfChunk{INT32_MIN, INT32_MIN} {  // no camera yet
    m_chunks.SetCountZero(m_dims.x * m_dims.y);
    if (terrain.data.hasShine) TrnSetShineConstants(terrain.data.shine);
}
TrnView::~TrnView() { SetChunkRect({}); }

// --- Camera -----------------------------------------------------------------------------------------

static bool Contains(const GrRectu & rect, u32 x, u32 y) {
    return x >= rect.x0 && x < rect.x1 && y >= rect.y0 && y < rect.y1;
}

void TrnView::SetChunkRect(const GrRectu & rect) {
    if (rect == m_drawnChunks) return;
    for (u32 y = m_drawnChunks.y0; y < m_drawnChunks.y1; ++y)
        for (u32 x = m_drawnChunks.x0; x < m_drawnChunks.x1; ++x)
            if (!Contains(rect, x, y)) RemoveChunk(m_chunks[y * m_dims.x + x]);
    for (u32 y = rect.y0; y < rect.y1; ++y) {
        for (u32 x = rect.x0; x < rect.x1; ++x) {
            TrnChunk *& chunk = m_chunks[y * m_dims.x + x];
            if (chunk) continue;
            chunk = new TrnChunk;
            chunk->coord = {x, y};
        }
    }
    m_drawnChunks = rect;
}

void TrnView::RemoveChunk(TrnChunk * chunk) {
    if (m_materialChunk == chunk) {
        m_tex.Cancel();
        m_materialChunk = nullptr;
    }
    for (TrnChunk *& batchChunk : m_batch)
        if (batchChunk == chunk) batchChunk = nullptr;
    m_chunks[chunk->coord.y * m_dims.x + chunk->coord.x] = nullptr;
    delete chunk;
}

// Index of the half chunk that contains the eye. Clamped, because the exact value does not matter far outside the
// map.
static i32 ToHalfChunk(f32 distance, u32 chunks) {
    return std::clamp(MathFloorToInt(distance / HALF_CHUNK), -64, static_cast<i32>(2 * chunks) + 64);
}

bool TrnView::Update(const Coord3f & eye, bool runsTasks) {
    const f32 movedX = eye.x - m_eye.x, movedY = eye.y - m_eye.y;
    const u32 previousBoost = m_boost;
    m_boost = movedX * movedX + movedY * movedY > HALF_CHUNK * HALF_CHUNK ? BOOST_JUMP : BOOST_MIN;
    if (m_isNearMeshPending) m_boost = std::max(m_boost, BOOST_NEAR);
    if (m_wasSkipped) m_boost = std::max(m_boost, previousBoost);
    m_wasSkipped = !runsTasks;
    m_eye = eye;

    const Coord2i halfChunk = {ToHalfChunk(eye.x - m_terrain.rect.x0, m_dims.x),
                               ToHalfChunk(m_terrain.rect.y1 - eye.y, m_dims.y)};
    if (halfChunk != m_halfChunk) {
        m_halfChunk = halfChunk;
        m_needsDetailUpdate = true;
        const u32 viewChunks =
            std::max(MIN_VIEW_CHUNKS, MathRoundToUnsigned(m_terrain.data.viewDistance / MAP_CHUNK_SIZE));
        const i32 radius =
            static_cast<i32>(std::min(viewChunks * g_trnSettings.detailFactor, MAX_VIEW_CHUNKS));
        const auto clip = [](i32 chunk, u32 end) {
            return static_cast<u32>(std::clamp(chunk, 0, static_cast<i32>(end)));
        };
        const i32 x = halfChunk.x >> 1, y = halfChunk.y >> 1;
        const GrRectu rect = {clip(x - radius, m_dims.x), clip(y - radius, m_dims.y),
                              clip(x + radius + 1, m_dims.x), clip(y + radius + 1, m_dims.y)};
        SetChunkRect(rect.x0 < rect.x1 && rect.y0 < rect.y1 ? rect : GrRectu{});
    }
    if (runsTasks && m_isEnabled)
        m_hasMeshChanged |= RunTasks(std::max(g_trnSettings.budget, static_cast<i32>(m_boost * 1000)));
    return std::exchange(m_hasMeshChanged, false);
}

void TrnView::CompletePendingWork() {
    constexpr i32 MAX_BUDGET = BOOST_JUMP * 1000;
    bool isChanged;
    do {
        isChanged = RunTasks(MAX_BUDGET);
        m_hasMeshChanged |= isChanged;
    } while (isChanged || m_stage != STAGE_IDLE);
}

void TrnView::ApplyTextureQuality() {
    const u32 quality = g_trnSettings.texQuality, previous = std::exchange(m_texQuality, quality);
    const auto crossesLimit = [=](u32 limit) { return (previous < limit) != (quality < limit); };
    const bool isShiny = m_terrain.data.hasShine && m_terrain.data.shine.strength;
    if (!crossesLimit(NEAR_QUALITY) && !(isShiny && crossesLimit(TRN_MIN_NORMAL_MAP_QUALITY))) return;
    m_needsDetailUpdate = true;
    InvalidateMaterials();
    CompletePendingWork();
}
void TrnView::InvalidateMaterials() {
    for (TrnChunk * chunk : m_chunks)
        if (chunk) chunk->needsMaterial = true;
}

// Chooses the level of detail by the distance from the eye to the chunk's square.
void TrnView::ChooseDetailLevel(TrnChunk * chunk) {
    constexpr f32 TOLERANCE = 0.30712890625f;  // keeps chunks at the exact limit in the nearer level
    const bool isHighQuality = g_trnSettings.texQuality >= NEAR_QUALITY;
    const Coord2f corner =
        m_terrain.CornerPosition(chunk->coord.x * MAP_CHUNK_TILES, chunk->coord.y * MAP_CHUNK_TILES);
    const auto getDistanceOutside = [](f32 eye, f32 low) {
        return std::max({low - eye, eye - low - MAP_CHUNK_SIZE, 0.0f});
    };
    const f32 distance = std::max(getDistanceOutside(m_batchEye.x, corner.x),
                                  getDistanceOutside(m_batchEye.y, corner.y - MAP_CHUNK_SIZE)) *
                         g_trnSettings.distanceScale;
    const f32 nearDistance = (isHighQuality ? MAP_CHUNK_SIZE : HALF_CHUNK) - TOLERANCE;
    const u32 level = std::min(TRN_LOD_LEVELS - 1,
                               MathCeilToUnsigned(std::max(0.0f, distance - nearDistance) / MAP_CHUNK_SIZE));
    const bool isNear = isHighQuality && !level;
    // Near chunks have other geosets and materials.
    if (isNear != chunk->isNear) chunk->needsMesh = chunk->needsMaterial = true;
    if (level != chunk->level) chunk->needsMaterial = true;
    chunk->level = level;
    chunk->isNear = isNear;
}

// --- Batches ----------------------------------------------------------------------------------------

bool TrnView::RunTasks(i32 budget) {
    bool isChanged = false;
    while (budget > 0) {
        if (m_stage == STAGE_IDLE && !StartBatch()) break;
        if (!RunBatchStage(&budget)) break;
        if (m_stage == STAGE_IDLE) isChanged |= InstallBatch();
    }
    return isChanged;
}

bool TrnView::StartBatch() {
    bool needsWork = m_needsDetailUpdate;
    for (u32 y = m_drawnChunks.y0; y < m_drawnChunks.y1; ++y)
        for (u32 x = m_drawnChunks.x0; x < m_drawnChunks.x1; ++x) {
            const TrnChunk & chunk = *m_chunks[y * m_dims.x + x];
            needsWork |= chunk.needsMesh || chunk.needsMaterial;
        }
    if (!needsWork) return false;
    m_needsDetailUpdate = false;
    m_batchEye = m_eye;
    m_batch.Clear();
    for (u32 y = m_drawnChunks.y0; y < m_drawnChunks.y1; ++y) {
        for (u32 x = m_drawnChunks.x0; x < m_drawnChunks.x1; ++x) {
            TrnChunk * chunk = m_chunks[y * m_dims.x + x];
            chunk->isInBatch = true;
            ChooseDetailLevel(chunk);
            m_isNearMeshPending |= chunk->isNear && chunk->needsMesh;
            m_batch.Add(chunk);
        }
    }
    m_stage = STAGE_SPLIT;
    m_batchIndex = 0;
    return true;
}

bool TrnView::RunBatchStage(i32 * budget) {
    while (m_batchIndex < m_batch.Count()) {
        TrnChunk * chunk = m_batch[m_batchIndex];
        if (chunk && !(m_stage == STAGE_SPLIT  ? SplitChunk(chunk, budget)
                       : m_stage == STAGE_MESH ? BuildMesh(chunk, budget)
                                               : BuildMaterials(chunk, budget)))
            return false;
        ++m_batchIndex;
    }
    m_batchIndex = 0;
    m_stage = m_stage == STAGE_SPLIT ? STAGE_MESH : m_stage == STAGE_MESH ? STAGE_MATERIAL : STAGE_IDLE;
    return true;
}

TrnChunk * TrnView::FindNeighbour(const TrnChunk & chunk, TrnSide side) const {
    const u32 x = chunk.coord.x + (side == TRN_RIGHT) - (side == TRN_LEFT);
    const u32 y = chunk.coord.y + (side == TRN_LOWER) - (side == TRN_UPPER);
    TrnChunk * neighbour = x < m_dims.x && y < m_dims.y ? m_chunks[y * m_dims.x + x] : nullptr;
    return neighbour && neighbour->isInBatch ? neighbour : nullptr;
}

bool TrnView::SplitChunk(TrnChunk * chunk, i32 * budget) {
    const bool isFirstMesh = !chunk->model && chunk->needsMesh;
    if (!TrnSpendBudget(budget, isFirstMesh ? SPLIT_COST + ERRORS_COST : SPLIT_COST)) return false;
    const u32 x0 = chunk->coord.x * MAP_CHUNK_TILES, y0 = chunk->coord.y * MAP_CHUNK_TILES;
    const auto & heights = m_terrain.data.heights;
    if (isFirstMesh) {
        f32 chunkHeights[TRN_VERTICES_PER_SIDE][TRN_VERTICES_PER_SIDE];
        for (u32 y = 0; y < TRN_VERTICES_PER_SIDE; ++y)
            for (u32 x = 0; x < TRN_VERTICES_PER_SIDE; ++x) chunkHeights[y][x] = heights.At(x0 + x, y0 + y);
        TrnCalcBoxErrors(chunkHeights, &chunk->errors);
    }
    if (!chunk->level) {
        chunk->nextMesh.SplitAll();
        return true;
    }
    f32 weights[4];
    for (u32 i = 0; i < 4; ++i) {
        const u32 x = x0 + i % 2 * MAP_CHUNK_TILES, y = y0 + i / 2 * MAP_CHUNK_TILES;
        const Coord2f vertex = m_terrain.CornerPosition(x, y);
        const Coord3f delta = MathSub3({vertex.x, vertex.y, heights.At(x, y)}, m_batchEye);
        weights[i] = TrnDistanceWeight(std::sqrt(MathDot3(delta, delta)), g_trnSettings.distanceScale);
    }
    TrnSplitByDistance(chunk->errors, weights, &chunk->nextMesh);
    return true;
}

bool TrnView::BuildMesh(TrnChunk * chunk, i32 * budget) {
    // A neighbour built earlier already contains this chunk's corners. Adding them again changes nothing.
    TrnMesh mesh = chunk->nextMesh;
    for (u32 i = 0; i < TRN_SIDES; ++i) {
        const auto side = static_cast<TrnSide>(i);
        if (const TrnChunk * neighbour = FindNeighbour(*chunk, side))
            mesh.AddSideCorners(side, neighbour->nextMesh.GetSideCorners(OPPOSITE[i]));
    }
    chunk->nextMesh = mesh;
    if (!chunk->needsMesh && mesh == chunk->mesh) return true;
    if (!TrnSpendBudget(budget, !chunk->needsMesh ? INDICES_COST
                                : chunk->isNear   ? NEAR_MESH_COST
                                                  : FAR_MESH_COST))
        return false;
    if (chunk->isNear) {
        if (chunk->needsMesh)
            TrnCreateNearGeosets(m_terrain, m_tex.Atlas(), chunk->coord, chunk->nextGeosets);
    } else {
        chunk->nextIndices.Clear();
        chunk->nextVertexCount = TrnMeshGetIndices(mesh, &chunk->nextIndices);
        if (chunk->needsMesh)
            chunk->nextGeosets[0] = TrnCreateFarGeoset(m_terrain, chunk->coord, chunk->nextIndices);
    }
    chunk->needsMesh = false;
    return true;
}

bool TrnView::BuildMaterials(TrnChunk * chunk, i32 * budget) {
    if (!m_materialChunk) {
        if (!chunk->needsMaterial) return true;
        const Coord2f corner =
            m_terrain.CornerPosition(chunk->coord.x * MAP_CHUNK_TILES, chunk->coord.y * MAP_CHUNK_TILES);
        const TrnHeightRange & range = m_terrain.ranges[chunk->coord.y * m_dims.x + chunk->coord.x];
        const TrnShine & shine = m_terrain.data.shine;
        const bool isShiny = m_terrain.data.hasShine && shine.strength && -range.lowest <= shine.height;
        m_tex.StartChunk(m_terrain.data, chunk->coord, chunk->level, chunk->isNear, isShiny,
                         {corner.x, corner.y, range.lowest});
        m_materialChunk = chunk;
        chunk->needsMaterial = false;
    }
    while (m_tex.Step(m_terrain.data, budget)) {
    }
    if (!m_tex.IsDone()) return false;
    m_materialChunk = nullptr;
    for (u32 part = 0; part < TRN_PARTS; ++part)
        chunk->nextMaterials[part] = m_tex.TakeMaterial(static_cast<TrnPart>(part));
    chunk->nextLightTexture = m_tex.TakeLightTexture();
    chunk->nextLightLevel = chunk->level;
    return true;
}

template <class H, usize COUNT>
static bool ReplaceHandles(H (&current)[COUNT], H (&next)[COUNT]) {
    if (std::none_of(next, next + COUNT, [](H handle) { return handle; })) return false;
    for (u32 i = 0; i < COUNT; ++i) {
        HandleCloseSafe(current[i]);
        current[i] = std::exchange(next[i], nullptr);
    }
    return true;
}

static HGrModel CreateModel(const TrnChunk & chunk) {
    HGrGeoset geosets[TRN_PARTS];
    HGrMaterial materials[TRN_PARTS];
    u32 count = 0;
    for (u32 part = 0; part < TRN_PARTS; ++part) {
        if (!chunk.geosets[part]) continue;
        geosets[count] = chunk.geosets[part];
        materials[count++] = chunk.materials[part];
    }
    return GrModelCreate(count, geosets, materials);
}

bool TrnView::InstallBatch() {
    bool isChanged = false;
    for (TrnChunk * chunk : m_batch) {
        if (!chunk) continue;
        chunk->isInBatch = false;
        const bool hasGeoset = ReplaceHandles(chunk->geosets, chunk->nextGeosets);
        if (!hasGeoset && !chunk->nextIndices.IsEmpty())
            GrGeosetSetIndices(chunk->geosets[0], chunk->nextIndices.Count(), chunk->nextIndices.Data(),
                               chunk->nextVertexCount, 0);
        isChanged |= hasGeoset || !chunk->nextIndices.IsEmpty();
        chunk->nextIndices.SetCapacity(0);
        chunk->mesh = chunk->nextMesh;

        const bool hasMaterial = ReplaceHandles(chunk->materials, chunk->nextMaterials);
        if (chunk->nextLightTexture) {
            HandleCloseSafe(chunk->lightTexture);
            chunk->lightTexture = std::exchange(chunk->nextLightTexture, nullptr);
            chunk->lightLevel = chunk->nextLightLevel;
        }
        if (!hasGeoset && !hasMaterial) continue;
        HandleCloseSafe(chunk->model);
        chunk->model = CreateModel(*chunk);
        GrTransformIdentity(GR_TRANSFORM_MODEL);
        GrModelSetTransform(chunk->model);
        GrModelSetRenderGroup(chunk->model, RENDER_GROUP);
        if (m_tex.display == TRN_DISPLAY_OVERLAY) SetOverlayTransform(*chunk);
        HandleCloseSafe(std::exchange(chunk->borders, nullptr));
    }
    m_batch.Clear();
    m_isNearMeshPending = false;
    return isChanged;
}

// Maps the overlay texture to the extent of the whole terrain.
void TrnView::SetOverlayTransform(const TrnChunk & chunk) const {
    const f32 width = 1 / static_cast<f32>(m_dims.x), height = 1 / static_cast<f32>(m_dims.y);
    GrTransformIdentity(GR_TRANSFORM_TEXTURE);
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {static_cast<f32>(chunk.coord.x) * width,
                                                static_cast<f32>(chunk.coord.y) * height, 0});
    GrTransformScale(GR_TRANSFORM_TEXTURE, {width, height, 0});
    GrModelSetTexTransform(chunk.model);
}

// --- Drawing ----------------------------------------------------------------------------------------

void TrnView::AddVisibleModels(MapView view, TArray<HGrModel> * models) {
    const MapVisCells visible(view, MAP_VIS_LEVELS - 1);  // one cell per chunk
    for (u32 y = m_drawnChunks.y0; y < m_drawnChunks.y1; ++y) {
        for (u32 x = m_drawnChunks.x0; x < m_drawnChunks.x1; ++x) {
            TrnChunk & chunk = *m_chunks[y * m_dims.x + x];
            if (!chunk.model || !visible.Has(static_cast<i32>(x), static_cast<i32>(y))) continue;
            models->Add(chunk.model);
            if (showsBorders && !chunk.borders) chunk.borders = TrnCreateBorderModel(m_terrain, chunk.coord);
            if (!showsBorders) HandleCloseSafe(std::exchange(chunk.borders, nullptr));
            if (chunk.borders) models->Add(chunk.borders);
        }
    }
}
