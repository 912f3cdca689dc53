#include "engine/map/terrain/trnview.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/terrain/trnint.h"
#include <cmath>

TrnSettings g_trnSettings;

constexpr u32 LEAST_DISTANCE = 3;  // chunks to the edge of the rectangle
constexpr u32 MOST_DISTANCE = 12;  // as far as the map looks for what is visible
constexpr f32 HALF_CHUNK = MAP_CHUNK_SIZE / 2;
constexpr u32 NEAR_QUALITY = 2;  // of textures: from here on near tiles are blended while they are drawn
constexpr u32 RENDER_GROUP = 5;

// Thousands of units, for a frame
constexpr u32 BOOST_LEAST = 3;
constexpr u32 BOOST_NEAR = 10;    // what is near waits for detail
constexpr u32 BOOST_JUMP = 5000;  // all at once

// What steps cost
constexpr i32 CUT_COST = 20;
constexpr i32 ERRORS_COST = 60;
constexpr i32 NEAR_MESH_COST = 600;
constexpr i32 FAR_MESH_COST = 120;
constexpr i32 INDICES_COST = 40;

static constexpr TrnSide OPPOSITE[TRN_SIDES] = {TRN_RIGHT, TRN_LEFT, TRN_LOWER, TRN_UPPER};

TrnChunk::~TrnChunk() {
    HandleCloseSafe(bands);
    HandleCloseSafe(model);
    for (u32 part = 0; part < TRN_PARTS; ++part) {
        for (const HGrGeoset each : {geosets[part], nextGeosets[part]}) HandleCloseSafe(each);
        for (const HGrMaterial each : {materials[part], nextMaterials[part]}) HandleCloseSafe(each);
    }
    for (const HGrTexture each : {light, nextLight}) HandleCloseSafe(each);
}

TrnView::TrnView(const TerrainRecord & terrain, const MapFileNames & names)
    : m_terrain(terrain), m_tex(terrain.data, terrain.flags, names), m_dims(terrain.data.Chunks()),
      m_eye{-50000, 50000, 0}, m_halfCell{INT32_MIN, INT32_MIN} {
    m_chunks.SetCountZero(m_dims.x * m_dims.y);
    if (terrain.data.hasShine) TrnSetShineConstants(terrain.data.shine);
}
TrnView::~TrnView() { SetRect({}); }

// --- Following the camera ---------------------------------------------------------------------------

static bool Contains(const GrRectu & rect, u32 x, u32 y) {
    return x >= rect.x0 && x < rect.x1 && y >= rect.y0 && y < rect.y1;
}

void TrnView::SetRect(const GrRectu & rect) {
    if (rect == m_rect) return;
    for (u32 y = m_rect.y0; y < m_rect.y1; ++y)
        for (u32 x = m_rect.x0; x < m_rect.x1; ++x)
            if (!Contains(rect, x, y)) Remove(m_chunks[y * m_dims.x + x]);
    for (u32 y = rect.y0; y < rect.y1; ++y) {
        for (u32 x = rect.x0; x < rect.x1; ++x) {
            TrnChunk *& chunk = m_chunks[y * m_dims.x + x];
            if (chunk) continue;
            chunk = new TrnChunk;
            chunk->place = {x, y};
        }
    }
    m_rect = rect;
}

void TrnView::Remove(TrnChunk * chunk) {
    if (m_looking == chunk) {
        m_tex.Cancel();
        m_looking = nullptr;
    }
    for (TrnChunk *& each : m_wave)
        if (each == chunk) each = nullptr;
    m_chunks[chunk->place.y * m_dims.x + chunk->place.x] = nullptr;
    delete chunk;
}

// Which half of a chunk the eye stands in. Far outside it makes no difference any more.
static i32 HalfCell(f32 distance, u32 chunks) {
    return std::clamp(MathFloorToInt(distance / HALF_CHUNK), -64, static_cast<i32>(2 * chunks) + 64);
}

bool TrnView::Update(const Coord3f & eye, bool runs) {
    const f32 movedX = eye.x - m_eye.x, movedY = eye.y - m_eye.y;
    const u32 previous = m_boost;
    m_boost = movedX * movedX + movedY * movedY > HALF_CHUNK * HALF_CHUNK ? BOOST_JUMP : BOOST_LEAST;
    if (m_isNearWaiting) m_boost = std::max(m_boost, BOOST_NEAR);
    if (m_wasSkipped) m_boost = std::max(m_boost, previous);
    m_wasSkipped = !runs;
    m_eye = eye;

    const Coord2i half = {HalfCell(eye.x - m_terrain.rect.x0, m_dims.x),
                          HalfCell(m_terrain.rect.y1 - eye.y, m_dims.y)};
    if (half != m_halfCell) {
        m_halfCell = half;
        m_isMoved = true;
        const u32 view =
            std::max(LEAST_DISTANCE, MathRoundToUnsigned(m_terrain.data.viewDistance / MAP_CHUNK_SIZE));
        const i32 reach = static_cast<i32>(std::min(view * g_trnSettings.detailFactor, MOST_DISTANCE));
        const auto clip = [](i32 at, u32 end) {
            return static_cast<u32>(std::clamp(at, 0, static_cast<i32>(end)));
        };
        const i32 x = half.x >> 1, y = half.y >> 1;
        const GrRectu rect = {clip(x - reach, m_dims.x), clip(y - reach, m_dims.y),
                              clip(x + reach + 1, m_dims.x), clip(y + reach + 1, m_dims.y)};
        SetRect(rect.x0 < rect.x1 && rect.y0 < rect.y1 ? rect : GrRectu{});
    }
    if (runs && m_isEnabled)
        m_isMeshNew |= Run(std::max(g_trnSettings.budget, static_cast<i32>(m_boost * 1000)));
    return std::exchange(m_isMeshNew, false);
}

void TrnView::Flush() {
    bool isChanged;
    do {
        isChanged = Run(BOOST_JUMP * 1000);
        m_isMeshNew |= isChanged;
    } while (isChanged || m_stage != STAGE_IDLE);
}

void TrnView::ApplyQuality() {
    const u32 quality = g_trnSettings.texQuality, previous = std::exchange(m_quality, quality);
    const auto isPassed = [=](u32 limit) { return (previous < limit) != (quality < limit); };
    const bool isShiny = m_terrain.data.hasShine && m_terrain.data.shine.strength;
    if (!isPassed(NEAR_QUALITY) && !(isShiny && isPassed(TRN_MIN_WAVES_QUALITY))) return;
    m_isMoved = true;
    RelookAll();
    Flush();
}
void TrnView::RelookAll() {
    for (TrnChunk * chunk : m_chunks)
        if (chunk) chunk->wantsLook = true;
}

// How far the eye is from the square of a chunk decides what it is made of.
void TrnView::Classify(TrnChunk * chunk) {
    constexpr f32 SLACK = 0.30712890625f;  // who stands on the line stands inside
    const bool isFine = g_trnSettings.texQuality >= NEAR_QUALITY;
    const Coord2f corner =
        m_terrain.CornerPosition(chunk->place.x * MAP_CHUNK_TILES, chunk->place.y * MAP_CHUNK_TILES);
    const auto outside = [](f32 at, f32 low) {
        return std::max({low - at, at - low - MAP_CHUNK_SIZE, 0.0f});
    };
    const f32 distance =
        std::max(outside(m_waveEye.x, corner.x), outside(m_waveEye.y, corner.y - MAP_CHUNK_SIZE)) *
        g_trnSettings.distanceScale;
    const f32 near = (isFine ? MAP_CHUNK_SIZE : HALF_CHUNK) - SLACK;
    const u32 level =
        std::min(TRN_LOD_LEVELS - 1, MathCeilToUnsigned(std::max(0.0f, distance - near) / MAP_CHUNK_SIZE));
    const bool isNear = isFine && !level;
    if (isNear != chunk->isNear) chunk->wantsShape = chunk->wantsLook = true;  // its parts are others
    if (level != chunk->level) chunk->wantsLook = true;
    chunk->level = level;
    chunk->isNear = isNear;
}

// --- Waves ------------------------------------------------------------------------------------------

bool TrnView::Run(i32 budget) {
    bool isChanged = false;
    while (budget > 0) {
        if (m_stage == STAGE_IDLE && !StartWave()) break;
        if (!StepWave(&budget)) break;
        if (m_stage == STAGE_IDLE) isChanged |= Install();
    }
    return isChanged;
}

bool TrnView::StartWave() {
    bool isWanted = m_isMoved;
    for (u32 y = m_rect.y0; y < m_rect.y1; ++y)
        for (u32 x = m_rect.x0; x < m_rect.x1; ++x) {
            const TrnChunk & chunk = *m_chunks[y * m_dims.x + x];
            isWanted |= chunk.wantsShape || chunk.wantsLook;
        }
    if (!isWanted) return false;
    m_isMoved = false;
    m_waveEye = m_eye;
    m_wave.Clear();
    for (u32 y = m_rect.y0; y < m_rect.y1; ++y) {
        for (u32 x = m_rect.x0; x < m_rect.x1; ++x) {
            TrnChunk * chunk = m_chunks[y * m_dims.x + x];
            chunk->isInWave = true;
            Classify(chunk);
            m_isNearWaiting |= chunk->isNear && chunk->wantsShape;
            m_wave.Add(chunk);
        }
    }
    m_stage = STAGE_CUT;
    m_at = 0;
    return true;
}

bool TrnView::StepWave(i32 * budget) {
    while (m_at < m_wave.Count()) {
        TrnChunk * chunk = m_wave[m_at];
        if (chunk && !(m_stage == STAGE_CUT    ? Cut(chunk, budget)
                       : m_stage == STAGE_MESH ? Mesh(chunk, budget)
                                               : Look(chunk, budget)))
            return false;
        ++m_at;
    }
    m_at = 0;
    m_stage = m_stage == STAGE_CUT ? STAGE_MESH : m_stage == STAGE_MESH ? STAGE_LOOK : STAGE_IDLE;
    return true;
}

TrnChunk * TrnView::Neighbour(const TrnChunk & chunk, TrnSide side) const {
    const u32 x = chunk.place.x + (side == TRN_RIGHT) - (side == TRN_LEFT);
    const u32 y = chunk.place.y + (side == TRN_LOWER) - (side == TRN_UPPER);
    TrnChunk * found = x < m_dims.x && y < m_dims.y ? m_chunks[y * m_dims.x + x] : nullptr;
    return found && found->isInWave ? found : nullptr;
}

bool TrnView::Cut(TrnChunk * chunk, i32 * budget) {
    const bool isNew = !chunk->model && chunk->wantsShape;
    if (!TrnSpendBudget(budget, isNew ? CUT_COST + ERRORS_COST : CUT_COST)) return false;
    const u32 x0 = chunk->place.x * MAP_CHUNK_TILES, y0 = chunk->place.y * MAP_CHUNK_TILES;
    const auto & heights = m_terrain.data.heights;
    if (isNew) {
        f32 own[TRN_CORNERS_PER_SIDE][TRN_CORNERS_PER_SIDE];
        for (u32 y = 0; y < TRN_CORNERS_PER_SIDE; ++y)
            for (u32 x = 0; x < TRN_CORNERS_PER_SIDE; ++x) own[y][x] = heights.At(x0 + x, y0 + y);
        TrnCalcBoxErrors(own, &chunk->errors);
    }
    if (!chunk->level) {
        chunk->nextMesh.CutAll();
        return true;
    }
    f32 weights[4];
    for (u32 i = 0; i < 4; ++i) {
        const u32 x = x0 + i % 2 * MAP_CHUNK_TILES, y = y0 + i / 2 * MAP_CHUNK_TILES;
        const Coord2f at = m_terrain.CornerPosition(x, y);
        const Coord3f way = MathSub3({at.x, at.y, heights.At(x, y)}, m_waveEye);
        weights[i] = TrnDistanceWeight(std::sqrt(MathDot3(way, way)), g_trnSettings.distanceScale);
    }
    TrnCutByDistance(chunk->errors, weights, &chunk->nextMesh);
    return true;
}

bool TrnView::Mesh(TrnChunk * chunk, i32 * budget) {
    // A neighbour that came before has this chunk's corners already and gives them back: no harm.
    TrnMesh mesh = chunk->nextMesh;
    for (u32 i = 0; i < TRN_SIDES; ++i) {
        const auto side = static_cast<TrnSide>(i);
        if (const TrnChunk * other = Neighbour(*chunk, side))
            mesh.AddSide(side, other->nextMesh.GetSide(OPPOSITE[i]));
    }
    chunk->nextMesh = mesh;
    if (!chunk->wantsShape && mesh == chunk->mesh) return true;
    if (!TrnSpendBudget(budget, !chunk->wantsShape ? INDICES_COST
                                : chunk->isNear    ? NEAR_MESH_COST
                                                   : FAR_MESH_COST))
        return false;
    if (chunk->isNear) {
        if (chunk->wantsShape)
            TrnCreateNearGeosets(m_terrain, m_tex.Atlas(), chunk->place, chunk->nextGeosets);
    } else {
        chunk->nextIndices.Clear();
        chunk->nextVertexCount = TrnMeshGetIndices(mesh, &chunk->nextIndices);
        if (chunk->wantsShape)
            chunk->nextGeosets[0] = TrnCreateFarGeoset(m_terrain, chunk->place, chunk->nextIndices);
    }
    chunk->wantsShape = false;
    return true;
}

bool TrnView::Look(TrnChunk * chunk, i32 * budget) {
    if (!m_looking) {
        if (!chunk->wantsLook) return true;
        const Coord2f corner =
            m_terrain.CornerPosition(chunk->place.x * MAP_CHUNK_TILES, chunk->place.y * MAP_CHUNK_TILES);
        const TrnHeightRange & range = m_terrain.ranges[chunk->place.y * m_dims.x + chunk->place.x];
        const TrnShine & shine = m_terrain.data.shine;
        const bool isWet = m_terrain.data.hasShine && shine.strength && -range.lowest <= shine.height;
        m_tex.Begin(m_terrain.data, chunk->place, chunk->level, chunk->isNear, isWet,
                    {corner.x, corner.y, range.lowest});
        m_looking = chunk;
        chunk->wantsLook = false;
    }
    while (m_tex.Step(m_terrain.data, budget)) {
    }
    if (!m_tex.IsDone()) return false;
    m_looking = nullptr;
    for (u32 part = 0; part < TRN_PARTS; ++part)
        chunk->nextMaterials[part] = m_tex.TakeMaterial(static_cast<TrnPart>(part));
    chunk->nextLight = m_tex.TakeLight();
    chunk->nextLightLevel = chunk->level;
    return true;
}

template <class H, usize COUNT>
static bool TakeOver(H (&shown)[COUNT], H (&next)[COUNT]) {
    if (std::none_of(next, next + COUNT, [](H each) { return each; })) return false;
    for (u32 i = 0; i < COUNT; ++i) {
        HandleCloseSafe(shown[i]);
        shown[i] = std::exchange(next[i], nullptr);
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

bool TrnView::Install() {
    bool isChanged = false;
    for (TrnChunk * chunk : m_wave) {
        if (!chunk) continue;
        chunk->isInWave = false;
        const bool hasGeoset = TakeOver(chunk->geosets, chunk->nextGeosets);
        if (!hasGeoset && !chunk->nextIndices.IsEmpty())
            GrGeosetSetIndices(chunk->geosets[0], chunk->nextIndices.Count(), chunk->nextIndices.Data(),
                               chunk->nextVertexCount, 0);
        isChanged |= hasGeoset || !chunk->nextIndices.IsEmpty();
        chunk->nextIndices.SetAlloc(0);
        chunk->mesh = chunk->nextMesh;

        const bool hasMaterial = TakeOver(chunk->materials, chunk->nextMaterials);
        if (chunk->nextLight) {
            HandleCloseSafe(chunk->light);
            chunk->light = std::exchange(chunk->nextLight, nullptr);
            chunk->lightLevel = chunk->nextLightLevel;
        }
        if (!hasGeoset && !hasMaterial) continue;
        HandleCloseSafe(chunk->model);
        chunk->model = CreateModel(*chunk);
        GrTransformIdentity(GR_TRANSFORM_MODEL);
        GrModelSetTransform(chunk->model, 0);
        GrModelSetRenderGroup(chunk->model, RENDER_GROUP);
        if (m_tex.display == TRN_DISPLAY_OVERLAY) PlaceOverlay(*chunk);
        HandleCloseSafe(std::exchange(chunk->bands, nullptr));
    }
    m_wave.Clear();
    m_isNearWaiting = false;
    return isChanged;
}

// One picture lies over all chunks.
void TrnView::PlaceOverlay(const TrnChunk & chunk) const {
    const f32 width = 1 / static_cast<f32>(m_dims.x), height = 1 / static_cast<f32>(m_dims.y);
    GrTransformIdentity(GR_TRANSFORM_TEXTURE);
    GrTransformTranslate(GR_TRANSFORM_TEXTURE, {static_cast<f32>(chunk.place.x) * width,
                                                static_cast<f32>(chunk.place.y) * height, 0});
    GrTransformScale(GR_TRANSFORM_TEXTURE, {width, height, 0});
    GrModelSetTexTransform(chunk.model, 0);
}

// --- Drawing ----------------------------------------------------------------------------------------

void TrnView::Render(MapView view, TArray<HGrModel> * models) {
    const MapVisCells visible(view, MAP_VIS_LEVELS - 1);  // a chunk each
    for (u32 y = m_rect.y0; y < m_rect.y1; ++y) {
        for (u32 x = m_rect.x0; x < m_rect.x1; ++x) {
            TrnChunk & chunk = *m_chunks[y * m_dims.x + x];
            if (!chunk.model || !visible.Has(static_cast<i32>(x), static_cast<i32>(y))) continue;
            models->Add(chunk.model);
            if (showsBands && !chunk.bands) chunk.bands = TrnCreateBands(m_terrain, chunk.place);
            if (!showsBands) HandleCloseSafe(std::exchange(chunk.bands, nullptr));
            if (chunk.bands) models->Add(chunk.bands);
        }
    }
}
