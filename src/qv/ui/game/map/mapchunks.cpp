/*
 * Streams the image files of a world's map chunks and turns each into a model that shows only what
 * is explored. SetWindow selects the visible chunks and requests them; Update advances the clock,
 * finishes at most one loading chunk, requests again and frees chunks that have long been out of
 * the window. A chunk goes from unrequested to an open file to a model, and m_loadingChunks holds
 * the indices that wait between the last two steps. CollectModels then hands over the models
 * inside the window.
 */
#include "qv/ui/game/map/mapchunks.h"
#include "base/archive/filepath.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/ui/game/map/mapart.h"
#include "qv/ui/game/map/mapexplored.h"
#include "qv/ui/game/map/mapground.h"
#include "qv/ui/uiart.h"
#include <algorithm>

constexpr f32 FADE_SECONDS = 0.25f;

// m_chunks takes its size from m_world, so m_world must stay declared before it: members are
// initialized in the order of their declaration.
GmMapChunks::GmMapChunks(u32 world)
    : m_world(ConstWorldGet(world)), m_worldIndex(world),
      m_chunks(usize{m_world.chunks.x} * m_world.chunks.y),
      m_opacityRamp(GrTextureCreateFromFile(FilePath(MAP_ART_COVER.file), GR_TEXTURE_NO_DETAIL_REDUCTION)) {}

// The result is half open and clipped to the world. With chunks of 512 pixels and no margin, x
// from 500 to 1030 gives 0 to 3. A rectangle beside the world gives an end that is not above the
// start, and ForEachChunk then visits nothing.
GmMapChunks::ChunkRange GmMapChunks::ToChunkRange(const Rect2f & rect, f32 margin) const {
    constexpr f32 CHUNK_SIZE = MAP_CHUNK_PIXELS;
    const auto toFirstChunk = [=](f32 edge) {
        return std::max(MathFloorToInt((edge - margin) / CHUNK_SIZE), 0);
    };
    const auto toEndChunk = [=](f32 edge, u32 count) {
        return std::min(MathCeilToInt((edge + margin) / CHUNK_SIZE), static_cast<i32>(count));
    };
    return {toFirstChunk(rect.x0), toFirstChunk(rect.y0), toEndChunk(rect.x1, m_world.chunks.x),
            toEndChunk(rect.y1, m_world.chunks.y)};
}

// --- Loading ----------------------------------------------------------------------------------------

void GmMapChunks::SetWindow(const Rect2f & rect) {
    constexpr f32 NO_MARGIN = 0;
    m_chunkWindow = ToChunkRange(rect, NO_MARGIN);
    RequestVisibleChunks();
}

void GmMapChunks::RequestVisibleChunks() {
    constexpr f64 RETRY_SECONDS = 2;
    ForEachChunk(m_chunkWindow, [this](u32 index) {
        Chunk & chunk = m_chunks[index];
        // Set before the early return, so that chunks that are already loaded also count as
        // visible and are kept.
        chunk.lastVisibleSeconds = m_clockSeconds;
        if (chunk.isRequested || !m_isMaterialSupported || m_clockSeconds < chunk.nextAttemptSeconds) return;
        chunk.remainingFadeSeconds = m_isInitialLoad ? 0 : FADE_SECONDS;
        const u32 fileId =
            ConstWorldMapGetChunkFile(m_worldIndex, {index % m_world.chunks.x, index / m_world.chunks.x});
        if (fileId) chunk.file = FileOpenId(fileId, FILE_OPEN_READ);
        // Stays false for a chunk without a file id as well as for a file that does not open. Both
        // are tried again after RETRY_SECONDS.
        chunk.isRequested = chunk.file;
        if (!chunk.isRequested) {  // it may still be downloading
            chunk.nextAttemptSeconds = m_clockSeconds + RETRY_SECONDS;
            return;
        }
        if (m_isInitialLoad)
            BuildChunk(index, WAIT_FOR_FILE);
        else
            m_loadingChunks.push_back(index);
    });
    // A window without chunks does not end the initial load, so an Update before the first
    // SetWindow does not use it up.
    if (m_chunkWindow.x1 > m_chunkWindow.x0 && m_chunkWindow.y1 > m_chunkWindow.y0) m_isInitialLoad = false;
}

void GmMapChunks::Update(f32 seconds) {
    constexpr f64 UNLOAD_DELAY_SECONDS = 10;
    m_clockSeconds += seconds;
    // The fade starts to run once there is a model. Otherwise the time spent on loading would use
    // it up before the image is first drawn.
    for (Chunk & chunk : m_chunks)
        if (chunk.model) chunk.remainingFadeSeconds = std::max(chunk.remainingFadeSeconds - seconds, 0.0f);
    // Builds at most one per frame.
    const auto builtChunk = std::ranges::find_if(
        m_loadingChunks, [this](u32 index) { return BuildChunk(index, ONLY_IF_LOADED); });
    if (builtChunk != m_loadingChunks.end()) m_loadingChunks.erase(builtChunk);
    // Must come after the clock has moved and before the loop below. Visible chunks then carry the
    // current time and are not freed, however long the frame took.
    RequestVisibleChunks();
    for (u32 index = 0; index < m_chunks.size(); ++index) {
        if (!m_chunks[index].isRequested ||
            m_clockSeconds - m_chunks[index].lastVisibleSeconds < UNLOAD_DELAY_SECONDS)
            continue;
        // Clearing isRequested lets the chunk load again when it is next visible, which also gives
        // an invalid file another try. The queue has to drop the index too, or BuildChunk would
        // work on a chunk without a file.
        m_chunks[index] = {};
        std::erase(m_loadingChunks, index);
    }
}

// --- Building ---------------------------------------------------------------------------------------

// A grid of blocks over the chunk. The second texture coordinate is the explored fraction around each corner.
static HGrGeoset BuildChunkGeoset(Coord2u chunk, const GmMapExploredArea & explored) {
    struct Vertex {
        Coord3f position;
        Coord2f texCoord, exploredFraction;
    };
    constexpr GrFvf FORMAT = GR_FVF_POSITION | GR_FVF_TEXCOORDS(2);
    constexpr u32 BLOCKS = MAP_CHUNK_BLOCKS, VERTICES = BLOCKS * BLOCKS * 4;
    // Corners in the order of the addVertex calls: 0 top left, 1 top right, 2 bottom left, 3
    // bottom right. The two triangles share the diagonal from 0 to 3.
    constexpr u16 QUAD_INDICES[] = {0, 3, 2, 0, 1, 3};
    TArray<Vertex> vertices;
    TArray<u16> indices;
    for (u32 y = 0; y < BLOCKS; ++y)
        for (u32 x = 0; x < BLOCKS; ++x) {
            const Coord2u block = {chunk.x * BLOCKS + x, chunk.y * BLOCKS + y};
            const GmMapCorners corners =
                explored.GetCornerFractions(static_cast<i32>(block.x), static_cast<i32>(block.y));
            const u32 firstVertex = vertices.Count();
            const auto addVertex = [&](u32 cornerX, u32 cornerY, f32 exploredFraction) {
                const f32 mapX = static_cast<f32>((block.x + cornerX) * MAP_BLOCK_PIXELS);
                const f32 mapY = static_cast<f32>((block.y + cornerY) * MAP_BLOCK_PIXELS);
                // Positions count from the corner of the world, so the chunk's model needs no
                // offset of its own, while texCoord runs from 0 to 1 within the chunk. The same
                // fraction in both directions samples the ramp along its diagonal.
                vertices.Add({.position = {mapX, -mapY, 0},
                              .texCoord = {static_cast<f32>(x + cornerX) / BLOCKS,
                                           static_cast<f32>(y + cornerY) / BLOCKS},
                              .exploredFraction = {exploredFraction, exploredFraction}});
            };
            addVertex(0, 0, corners.topLeft), addVertex(1, 0, corners.topRight);
            addVertex(0, 1, corners.bottomLeft), addVertex(1, 1, corners.bottomRight);
            for (const u16 corner : QUAD_INDICES) indices.Add(static_cast<u16>(firstVertex + corner));
        }
    // Guards the cast to u16 above: the largest index is VERTICES - 1.
    static_assert(VERTICES < 0x10000);
    return GrGeosetCreate({.vertexCount = vertices.Count(),
                           .fvf = FORMAT,
                           .vertices = vertices.Data(),
                           .indexCount = indices.Count(),
                           .indices = indices.Data()});
}

// Draws the image with the opacity of the ramp, times the opacity of the model.
static HGrMaterial CreateChunkMaterial(HGrTexture opacityRamp, HGrTexture image) {
    constexpr u32 TEXTURE_INPUTS = GR_STAGE_TEXTURE_COLOR | GR_STAGE_TEXTURE_ALPHA;
    constexpr u32 CLAMP_FLAGS = GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V;
    constexpr i32 EXPLORED_FRACTION_COORDS = 1;  // the second texture coordinate
    // The first stage supplies the alpha and the second only replaces the colour with the image.
    // Clamping keeps fractions of 0 and 1 at the ends of the ramp instead of blending in the
    // opposite end.
    const GrMaterialStage stages[] = {{.texArg = TEXTURE_INPUTS | GR_STAGE_CONSTANT_ALPHA_2,
                                       .texture = opacityRamp,
                                       .texColorOp = GR_TEXOP_LOAD,
                                       .texAlphaOp = GR_TEXOP_MODULATE,
                                       .texFlags = CLAMP_FLAGS,
                                       .texArray = EXPLORED_FRACTION_COORDS},
                                      {.texArg = TEXTURE_INPUTS,
                                       .texture = image,
                                       .texColorOp = GR_TEXOP_LOAD,
                                       .texAlphaOp = GR_TEXOP_KEEP,
                                       .texFlags = CLAMP_FLAGS}};
    return GrMaterialCreateStages(stages, GR_TEXOP_BLEND_ALPHA, FRAME_MATERIAL_FLAGS, GR_SORT_DEFAULT);
}

static MapTexture DecodeChunkTexture(HFile file) {
    u32 bytes = 0, levels = 0;
    GrFormat format;
    ImgBits bits = nullptr;
    Coord2u dims = {};
    const void * data = FileLock(file, &bytes);
    const bool isValid = data && GrImageDecode(data, bytes, &bits, IMG_NO_PALETTE, &format, &dims, &levels);
    FileUnlock(file, data);
    // The texture takes over the decoded bits, so they are not freed here. Null tells BuildChunk
    // that the file is invalid.
    return isValid ? GrTextureCreate(bits, format, dims, MAP_IMAGE_LEVELS,
                                     GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_NO_MIPS)
                   : nullptr;
}

bool GmMapChunks::BuildChunk(u32 index, FileWait wait) {
    Chunk & chunk = m_chunks[index];
    if (wait == ONLY_IF_LOADED && !FileIsLoaded(chunk.file)) return false;  // try again later
    // Taken out of the chunk so that the file closes on each return below. isRequested stays true,
    // which keeps the chunk from being opened again.
    const HandleOwner<HFile> file = std::move(chunk.file);
    if (!m_isMaterialSupported) return true;
    const MapTexture image = DecodeChunkTexture(file);
    if (!image)
        return true;  // an invalid file leaves the chunk empty, and is not read again while it is visible
    const MapMaterial material = CreateChunkMaterial(m_opacityRamp, image);
    // One failure stops further requests and builds, as RequestVisibleChunks and the test above
    // read this flag. Other chunks would not fare better, since they use the same stages.
    m_isMaterialSupported = material && GrDeviceValidateMaterial(GR_DEFAULT_DEVICE, material);
    if (!m_isMaterialSupported) return true;
    const HandleOwner<HGrGeoset> geoset = BuildChunkGeoset(
        {index % m_world.chunks.x, index / m_world.chunks.x}, GmMapExploredArea(MapGetWorldBlocks(m_world)));
    chunk.model = MapCreateModel(geoset, material);
    return true;
}

void GmMapChunks::UpdateExplored(const Rect2f & rect) {
    // A newly explored block also changes the fractions at the corners of its neighbours. A
    // rectangle that ends at x = 1000 reaches 1128 with the margin, so the chunk that starts at
    // 1024 is rebuilt too.
    constexpr f32 MARGIN = 128;
    const GmMapExploredArea explored(MapGetWorldBlocks(m_world));
    ForEachChunk(ToChunkRange(rect, MARGIN), [&](u32 index) {
        // Chunks without a model can be skipped, because BuildChunk reads the explored area itself
        // when their turn comes.
        if (!m_chunks[index].model) return;
        const HandleOwner<HGrGeoset> geoset =
            BuildChunkGeoset({index % m_world.chunks.x, index / m_world.chunks.x}, explored);
        GrModelSetSubmodelGeoset(m_chunks[index].model, MAP_SUBMODEL, geoset);
    });
}

void GmMapChunks::CollectModels(f32 opacity, TArray<HGrModel> * models) const {
    ForEachChunk(m_chunkWindow, [&](u32 index) {
        const Chunk & chunk = m_chunks[index];
        if (!chunk.model) return;
        // With 0.125 of 0.25 seconds left and an opacity of 1, the factor is 0.5 and the alpha
        // byte 127. The colour is set on each call because both the opacity and the fade can
        // change between calls.
        GrModelSetColor(chunk.model, MapWhiteWithAlpha(MapOpacityToByte(
                                         opacity * (1 - chunk.remainingFadeSeconds / FADE_SECONDS))));
        models->Add(chunk.model);
    });
}
