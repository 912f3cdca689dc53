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

constexpr f32 FADE = 0.25f;

GmMapChunks::GmMapChunks(u32 world)
    : m_world(ConstWorldGet(world)), m_index(world), m_chunks(usize{m_world.chunks.x} * m_world.chunks.y),
      m_ramp(GrTextureCreateFromFile(FilePath(MAP_ART_COVER.file), GR_TEXTURE_NO_DETAIL_REDUCTION)) {}

GmMapChunks::Span GmMapChunks::ChunksOf(const Rect2f & rect, f32 around) const {
    constexpr f32 CHUNK = MAP_CHUNK_PIXELS;
    const auto low = [=](f32 at) { return std::max(MathFloorToInt((at - around) / CHUNK), 0); };
    const auto high = [=](f32 at, u32 count) {
        return std::min(MathCeilToInt((at + around) / CHUNK), static_cast<i32>(count));
    };
    return {low(rect.x0), low(rect.y0), high(rect.x1, m_world.chunks.x), high(rect.y1, m_world.chunks.y)};
}

// --- Which are there --------------------------------------------------------------------------------

void GmMapChunks::SetWindow(const Rect2f & rect) {
    m_window = ChunksOf(rect, 0);
    Request();
}

void GmMapChunks::Request() {
    constexpr f64 LOOK_AGAIN = 2;
    ForEach(m_window, [this](u32 index) {
        Chunk & chunk = m_chunks[index];
        chunk.asked = m_clock;
        if (chunk.isWanted || !m_canDraw || m_clock < chunk.lookAgain) return;
        chunk.fade = m_isFirst ? 0 : FADE;
        const u32 file =
            ConstWorldMapGetChunkFile(m_index, {index % m_world.chunks.x, index / m_world.chunks.x});
        if (file) chunk.file = FileOpenId(file, FILE_OPEN_READ);
        chunk.isWanted = chunk.file;
        if (!chunk.isWanted) {  // it may be on its way
            chunk.lookAgain = m_clock + LOOK_AGAIN;
            return;
        }
        if (m_isFirst)
            Build(index, true);
        else
            m_waiting.push_back(index);
    });
    if (m_window.x1 > m_window.x0 && m_window.y1 > m_window.y0) m_isFirst = false;
}

void GmMapChunks::Update(f32 seconds) {
    constexpr f64 KEPT = 10;
    m_clock += seconds;
    for (Chunk & chunk : m_chunks)
        if (chunk.model) chunk.fade = std::max(chunk.fade - seconds, 0.0f);
    // One at most.
    const auto ready = std::ranges::find_if(m_waiting, [this](u32 index) { return Build(index, false); });
    if (ready != m_waiting.end()) m_waiting.erase(ready);
    Request();
    for (u32 index = 0; index < m_chunks.size(); ++index) {
        if (!m_chunks[index].isWanted || m_clock - m_chunks[index].asked < KEPT) continue;
        m_chunks[index] = {};
        std::erase(m_waiting, index);
    }
}

// --- A picture --------------------------------------------------------------------------------------

// The corners of each block tell how much of it is seen there.
static HGrGeoset BuildCover(Coord2u chunk, const GmMapExplored & explored) {
    struct Vertex {
        Coord3f position;
        Coord2f texture, cover;
    };
    constexpr GrFvf FORMAT = GR_FVF_POSITION | GR_FVF_TEXCOORDS(2);
    constexpr u32 BLOCKS = MAP_CHUNK_BLOCKS, VERTICES = BLOCKS * BLOCKS * 4;
    constexpr u16 CORNERS[] = {0, 3, 2, 0, 1, 3};
    TArray<Vertex> vertices;
    TArray<u16> indices;
    for (u32 y = 0; y < BLOCKS; ++y)
        for (u32 x = 0; x < BLOCKS; ++x) {
            const Coord2u block = {chunk.x * BLOCKS + x, chunk.y * BLOCKS + y};
            const GmMapCorners part = explored.Corners(static_cast<i32>(block.x), static_cast<i32>(block.y));
            const u32 first = vertices.Count();
            const auto add = [&](u32 right, u32 down, f32 cover) {
                const f32 px = static_cast<f32>((block.x + right) * MAP_BLOCK_PIXELS);
                const f32 py = static_cast<f32>((block.y + down) * MAP_BLOCK_PIXELS);
                vertices.Add({{px, -py, 0},
                              {static_cast<f32>(x + right) / BLOCKS, static_cast<f32>(y + down) / BLOCKS},
                              {cover, cover}});
            };
            add(0, 0, part.topLeft), add(1, 0, part.topRight);
            add(0, 1, part.bottomLeft), add(1, 1, part.bottomRight);
            for (const u16 corner : CORNERS) indices.Add(static_cast<u16>(first + corner));
        }
    static_assert(VERTICES < 0x10000);
    return GrGeosetCreate({vertices.Count(), FORMAT, vertices.Data(), indices.Count(), indices.Data()}, 0);
}

// The picture in its own colours; its opacity is that of the ramp, times the model's.
static HGrMaterial CreateMaterial(HGrTexture ramp, HGrTexture picture) {
    constexpr u32 TEXTURE = GR_STAGE_TEXTURE_COLOR | GR_STAGE_TEXTURE_ALPHA;
    constexpr u32 CLAMP = GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V;
    const GrMaterialStage stages[] = {
        {TEXTURE | GR_STAGE_CONSTANT_ALPHA_2, ramp, GR_TEXOP_LOAD, GR_TEXOP_MODULATE, CLAMP, 1},
        {TEXTURE, picture, GR_TEXOP_LOAD, GR_TEXOP_KEEP, CLAMP}};
    return GrMaterialCreateStages(stages, GR_TEXOP_BLEND_ALPHA, FRAME_MATERIAL_FLAGS, GR_SORT_DEFAULT);
}

static MapTexture ReadPicture(HFile file) {
    u32 bytes = 0, levels = 0;
    GrFormat format;
    ImgBits bits = nullptr;
    Coord2u dims = {};
    const void * data = FileLock(file, &bytes);
    const bool isGood = data && GrImageDecode(data, bytes, &bits, nullptr, &format, &dims, &levels);
    FileUnlock(file, data);
    return isGood ? GrTextureCreate(bits, format, dims, 1, GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_NO_MIPS)
                  : nullptr;
}

bool GmMapChunks::Build(u32 index, bool isUrgent) {
    Chunk & chunk = m_chunks[index];
    if (!isUrgent && !FileIsLoaded(chunk.file)) return false;
    const HandleOwner<HFile> file = std::move(chunk.file);
    if (!m_canDraw) return true;
    const MapTexture picture = ReadPicture(file);
    if (!picture) return true;  // it stays empty, and is not read again while one looks there
    const MapMaterial material = CreateMaterial(m_ramp, picture);
    m_canDraw = material && GrDeviceValidateMaterial(nullptr, material);
    if (!m_canDraw) return true;
    const HandleOwner<HGrGeoset> cover = BuildCover({index % m_world.chunks.x, index / m_world.chunks.x},
                                                    GmMapExplored(MapWorldBlocks(m_world)));
    chunk.model = MapCreateModel(cover, material);
    return true;
}

void GmMapChunks::UpdateExplored(const Rect2f & rect) {
    constexpr f32 AROUND = 128;
    const GmMapExplored explored(MapWorldBlocks(m_world));
    ForEach(ChunksOf(rect, AROUND), [&](u32 index) {
        if (!m_chunks[index].model) return;
        const HandleOwner<HGrGeoset> cover =
            BuildCover({index % m_world.chunks.x, index / m_world.chunks.x}, explored);
        GrModelSetSubmodelGeoset(m_chunks[index].model, 0, cover);
    });
}

void GmMapChunks::Collect(f32 opacity, TArray<HGrModel> * models) const {
    ForEach(m_window, [&](u32 index) {
        const Chunk & chunk = m_chunks[index];
        if (!chunk.model) return;
        GrModelSetColor(chunk.model, MapWhite(MapAlpha(opacity * (1 - chunk.fade / FADE))));
        models->Add(chunk.model);
    });
}
