#include "qv/ui/game/compass/compassmap.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/rtl/log.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/math/grmatrix.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/view/grtrans.h"
#include "engine/map/map.h"
#include "qv/const/constmission.h"
#include "qv/download/dn.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/uiart.h"
#include <algorithm>

constexpr u32 BLOCK = 4;  // pixels a side
constexpr u32 BLOCK_BYTES = 8;
constexpr u32 CHUNK = 512;
constexpr f32 PIXEL = 96;

// --- Pictures ---------------------------------------------------------------------------------------

CompassMap::Image CompassMap::Load(u32 file) {
    Image image;
    ImgBits bits = nullptr;
    GrFormat format;
    u32 levels;
    if (file && !FileExists(nullptr, file)) {
        DnRequestFiles(1, &file, 0);
        return {.late = file};
    }
    if (!file || !GrImageLoad(FilePath(file), &bits, nullptr, &format, &image.dims, &levels)) return {};
    if (format != GR_FORMAT_DXT1) {
        LogMsg(LOG_NOTICE, "Converting world minimap texture to DXT1.\n");
        const ImgBits packed = GrImageAlloc(GR_FORMAT_DXT1, image.dims, 1, nullptr);
        GrImageBlt(packed, nullptr, GR_FORMAT_DXT1, bits, nullptr, format, image.dims, 1, 0);
        GrImageFree(std::exchange(bits, packed));
    }
    image.bits = bits;
    return image;
}

CompassMap::CompassMap()
    : m_unknown(Load(COMPASS_ART_UNKNOWN.file)), m_rose(COMPASS_ART_ROSE), m_rim(COMPASS_ART_RIM),
      m_shade(COMPASS_ART_SHADE, GR_TEXOP_MODULATE_2X) {
    constexpr u32 SEGMENTS = 32, BLACK = 0xFF000000;
    const HandleOwner<HGrMaterial> black = GrMaterialCreateSolid(BLACK, FRAME_MATERIAL_FLAGS);
    m_disc = GrBuildDisc({}, COMPASS_RADIUS, SEGMENTS, GR_BUILD_UV_CENTERED, black);
    m_mapRect = MapIsCreated() ? MapGetRect() : Rect2f{};
    const u32 map = MissionCliGetMapId();
    if (map < MISSIONS) m_own = Load(ConstMissionGet(map).imageFile);  // none while nothing is entered
}

CompassMap::~CompassMap() {
    for (const Image & each : m_chunks) GrImageFree(each.bits);
    GrImageFree(m_unknown.bits), GrImageFree(m_own.bits);
}

const CompassMap::Image * CompassMap::FindChunk(const Coord2i & chunk) {
    Image * oldest = &m_chunks[0];
    ++m_clock;
    for (Image & each : m_chunks) {
        if (each.chunk.x == chunk.x && each.chunk.y == chunk.y) {
            each.used = m_clock;
            return &each;
        }
        if (each.used < oldest->used) oldest = &each;
    }
    const u32 world = MissionCliGetMapWorld();
    const Coord2u chunks = ConstWorldGet(world).chunks;
    const Coord2u at = {static_cast<u32>(chunk.x), static_cast<u32>(chunk.y)};
    GrImageFree(oldest->bits);
    *oldest = at.x < chunks.x && at.y < chunks.y ? Load(ConstWorldMapGetChunkFile(world, at)) : Image{};
    if (oldest->bits && (oldest->dims.x != CHUNK || oldest->dims.y != CHUNK))
        GrImageFree(std::exchange(oldest->bits, nullptr));
    oldest->chunk = chunk, oldest->used = m_clock;
    return oldest;
}

void CompassMap::TakeLate(f32 seconds) {
    constexpr f32 EVERY = 2;
    m_sinceFileCheck += seconds;
    if (m_sinceFileCheck < EVERY) return;
    m_sinceFileCheck = 0;
    const auto hasCome = [](const Image & image) { return image.late && FileExists(nullptr, image.late); };
    for (Image * each : {&m_unknown, &m_own})
        if (hasCome(*each)) *each = Load(each->late), m_corner = NOWHERE;
    for (Image & each : m_chunks)
        if (hasCome(each)) each = {}, m_corner = NOWHERE;
}

// --- The piece that is shown ------------------------------------------------------------------------

static const u8 * BlockIn(ImgBits bits, const Coord2u & dims, u32 x, u32 y) {
    const u32 columns = std::max(dims.x / BLOCK, 1u), rows = std::max(dims.y / BLOCK, 1u);
    return bits[0] + ((y / BLOCK % rows) * columns + x / BLOCK % columns) * BLOCK_BYTES;
}

// x, y: pixels of the map, from its upper left corner. Null: nothing is known there.
const u8 * CompassMap::BlockAt(i32 x, i32 y) {
    const i32 width = MathRoundToInt((m_mapRect.x1 - m_mapRect.x0) / PIXEL),
              height = MathRoundToInt((m_mapRect.y1 - m_mapRect.y0) / PIXEL);
    if (x < 0 || y < 0 || x >= width || y >= height) return nullptr;
    const u32 column = static_cast<u32>(x), row = static_cast<u32>(y);
    if (m_own.bits) return BlockIn(m_own.bits, m_own.dims, column, row);
    const ConstMission & mission = ConstMissionGet(MissionCliGetMapId());
    const ConstRect & rect =
        MissionCliGetMap() == MISSION_MAP_OUTPOST ? mission.outpostRect : mission.gameRect;
    if (rect.x0 == rect.x1) return nullptr;
    const i32 worldX = rect.x0 + x, worldY = rect.y0 + y;
    const Image * chunk = FindChunk({worldX / static_cast<i32>(CHUNK), worldY / static_cast<i32>(CHUNK)});
    if (!chunk->bits || worldX < 0 || worldY < 0) return nullptr;
    return BlockIn(chunk->bits, chunk->dims, static_cast<u32>(worldX) % CHUNK,
                   static_cast<u32>(worldY) % CHUNK);
}

// Blocks are copied as they are: the whole piece costs less than the texture that is made of it.
void CompassMap::Fill(const Coord2i & corner) {
    constexpr Coord2u DIMS = {SIDE, SIDE};
    constexpr u64 CLEAR = 0xFFFFFFFF00000000;  // the block of transparent pixels
    const ImgBits bits = GrImageAlloc(GR_FORMAT_DXT1, DIMS, 1, nullptr);
    u8 * to = bits[0];
    for (i32 y = 0; y < static_cast<i32>(SIDE); y += BLOCK)
        for (i32 x = 0; x < static_cast<i32>(SIDE); x += BLOCK, to += BLOCK_BYTES) {
            const u8 * block = BlockAt(corner.x + x, corner.y + y);
            if (!block && m_unknown.bits)
                block = BlockIn(m_unknown.bits, m_unknown.dims, static_cast<u32>(x), static_cast<u32>(y));
            if (block)
                MemCopy(to, block, BLOCK_BYTES);
            else
                MemStore(to, CLEAR);
        }
    const HandleOwner<HGrTexture> texture = GrTextureCreate(
        bits, GR_FORMAT_DXT1, DIMS, 1, GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_NO_DETAIL_REDUCTION);
    const HandleOwner<HGrMaterial> material =
        FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, GR_TEXFLAG_TRANSFORM);
    GrModelSetSubmodelMaterial(m_disc, 0, material);
    m_corner = corner;
}

// --- A frame ----------------------------------------------------------------------------------------

void CompassMap::AddContent(FrameId frame) const {
    const HGrModel disc = m_disc, face[] = {m_shade.Model(), m_rim.Model()}, rose = m_rose.Model();
    FrameContentAddModels(frame, 1, &disc, FRAME_LAYER_BACKGROUND_3);
    FrameContentAddModels(frame, ArrayLength(face), face, FRAME_LAYER_IMAGE);
    FrameContentAddModels(frame, 1, &rose, FRAME_LAYER_TEXT);
}

void CompassMap::Update(const CompassView & view, f32 seconds) {
    constexpr i32 STEP = 32;  // the piece moves by so many pixels, not with every step of the player
    const f32 x = (view.centre.x - m_mapRect.x0) / PIXEL, y = (m_mapRect.y1 - view.centre.y) / PIXEL;
    const auto corner = [](f32 at) { return MathFloorToInt((at - COMPASS_REACH / PIXEL) / STEP) * STEP; };
    const Coord2i wanted = {corner(std::clamp(x, -1e6f, 1e6f)), corner(std::clamp(y, -1e6f, 1e6f))};
    TakeLate(seconds);
    if (wanted.x != m_corner.x || wanted.y != m_corner.y) Fill(wanted);

    // Coordinates of the disc run from -1 to 1 around its middle.
    const f32 reach = COMPASS_REACH / PIXEL / SIDE;
    const f32 u = (x - static_cast<f32>(wanted.x)) / SIDE, v = (y - static_cast<f32>(wanted.y)) / SIDE;
    const Coord2f & up = view.direction;
    GrTransformPush(GR_TRANSFORM_TEXTURE);
    GrTransformLoad(GR_TRANSFORM_TEXTURE, GrMatrixFromRows({{up.y * reach, up.x * reach, 0, u},
                                                            {up.x * reach, -up.y * reach, 0, v},
                                                            {0, 0, 1, 0}}));
    GrModelSetTexTransform(m_disc, 0);
    GrTransformPop(GR_TRANSFORM_TEXTURE);

    const Coord2f middle = view.Point({});
    {
        const GrTransformScope<GR_TRANSFORM_MODEL> scope;
        GrTransformTranslate(GR_TRANSFORM_MODEL, {middle.x, middle.y, 0});
        GrTransformScaleUniform(GR_TRANSFORM_MODEL, std::max(view.Size(), 1.0f));
        GrModelSetTransform(m_disc, 0);
    }

    constexpr u32 WHITE = 0xFFFFFFFF;
    const f32 half = view.Size() / 2;
    for (GmSprites * each : {&m_shade, &m_rim}) each->Add(middle, half, WHITE), each->Show();
    m_rose.Add(middle, half, WHITE, {0, 0, 1, 1}, std::atan2(up.x, up.y));
    m_rose.Show();
}
