/*
 * Draws the round map background with its rim, shading and compass rose. Update picks a texture
 * corner near the player, and RebuildTexture fills the texture there with compressed blocks from
 * the mission's own image or from chunks of the world map. Between rebuilds only the texture
 * transform moves and turns the map. Files that are not there yet are requested; once they arrive,
 * the stored corner is reset, which forces a rebuild.
 */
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
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/uiart.h"
#include <algorithm>

// DXT1 stores each square of 4 by 4 pixels in 8 bytes.
constexpr u32 BLOCK_SIZE = 4;  // pixels a side
constexpr u32 BLOCK_BYTES = 8;
constexpr u32 CHUNK_SIZE = 512;
constexpr u32 LEVEL_COUNT = 1;  // images without mipmaps
constexpr f32 UNITS_PER_PIXEL = 96;

// --- images

CompassMap::Image CompassMap::LoadOrRequestImage(u32 file) {
    constexpr u32 NO_REQUEST_FLAGS = 0;
    Image image;
    ImgBits bits = nullptr;
    GrFormat format;
    u32 levels;
    // A file that is not there yet gives an image without bits that remembers the file, for
    // LoadDownloadedImages to pick up. File 0 or a failed load gives an empty image, which is not
    // tried again there. Loaded bits belong to the holder of the image.
    if (file && !FileExists(nullptr, file)) {
        DnRequestFiles(1, &file, NO_REQUEST_FLAGS);
        return {.pendingFile = file};
    }
    if (!file || !GrImageLoad(FilePath(file), &bits, nullptr, &format, &image.dims, &levels)) return {};
    // RebuildTexture copies raw blocks between images, so all of them must have the same format.
    if (format != GR_FORMAT_DXT1) {
        LogMsg(LOG_NOTICE, "Converting world minimap texture to DXT1.\n");
        const ImgBits compressed = GrImageAlloc(GR_FORMAT_DXT1, image.dims, LEVEL_COUNT);
        GrImageBlt(compressed, IMG_NO_PALETTE, GR_FORMAT_DXT1, bits, IMG_NO_PALETTE, format, image.dims,
                   LEVEL_COUNT);
        GrImageFree(std::exchange(bits, compressed));
    }
    image.bits = bits;
    return image;
}

CompassMap::CompassMap()
    : m_unknownAreaImage(LoadOrRequestImage(COMPASS_ART_UNKNOWN.file)), m_rose(COMPASS_ART_ROSE),
      m_rim(COMPASS_ART_RIM), m_shading(COMPASS_ART_SHADE, GR_TEXOP_MODULATE_2X) {
    constexpr u32 SEGMENTS = 32, BLACK = 0xFF000000;
    const HandleOwner<HGrMaterial> black = GrMaterialCreateSolid(BLACK, FRAME_MATERIAL_FLAGS);
    m_disc = GrBuildDisc({}, COMPASS_RADIUS, SEGMENTS, GR_BUILD_UV_CENTERED, black);
    // The map rectangle is read only here, and it stays empty if no map exists yet; FindBlock then
    // finds nothing.
    m_mapRect = MapIsCreated() ? MapGetRect() : Rect2f{};
    const u32 map = MissionCliGetMapId();
    if (map < MAP_COUNT)
        m_missionImage =
            LoadOrRequestImage(ConstMissionGet(map).imageFile);  // none before a mission is entered
}

CompassMap::~CompassMap() {
    for (const Image & image : m_chunks) GrImageFree(image.bits);
    GrImageFree(m_unknownAreaImage.bits), GrImageFree(m_missionImage.bits);
}

const CompassMap::Image * CompassMap::FindOrLoadChunk(const Coord2i & chunk) {
    Image * oldest = &m_chunks[0];  // the least recently used one, which is replaced
    ++m_useCount;
    // An entry without bits is also a match. Otherwise a missing chunk would be requested again
    // for each block that needs it.
    for (Image & image : m_chunks) {
        if (image.chunk.x == chunk.x && image.chunk.y == chunk.y) {
            image.lastUse = m_useCount;
            return &image;
        }
        if (image.lastUse < oldest->lastUse) oldest = &image;
    }
    const u32 world = MissionCliGetMapWorld();
    const Coord2u chunkCounts = ConstWorldGet(world).chunks;
    // A negative index becomes a huge unsigned number and fails the range test below, which leaves
    // an empty image.
    const Coord2u chunkIndex = {static_cast<u32>(chunk.x), static_cast<u32>(chunk.y)};
    GrImageFree(oldest->bits);
    *oldest = chunkIndex.x < chunkCounts.x && chunkIndex.y < chunkCounts.y
                  ? LoadOrRequestImage(ConstWorldMapGetChunkFile(world, chunkIndex))
                  : Image{};
    // FindBlock addresses chunks by remainders of CHUNK_SIZE, so a chunk of any other size is
    // dropped.
    if (oldest->bits && (oldest->dims.x != CHUNK_SIZE || oldest->dims.y != CHUNK_SIZE))
        GrImageFree(std::exchange(oldest->bits, nullptr));
    oldest->chunk = chunk, oldest->lastUse = m_useCount;
    return oldest;
}

void CompassMap::LoadDownloadedImages(f32 seconds) {
    constexpr f32 CHECK_SECONDS = 2;
    m_secondsSinceFileCheck += seconds;
    if (m_secondsSinceFileCheck < CHECK_SECONDS) return;
    m_secondsSinceFileCheck = 0;
    const auto isDownloaded = [](const Image & image) {
        return image.pendingFile && FileExists(nullptr, image.pendingFile);
    };
    // Without a corner, the texture is rebuilt.
    for (Image * image : {&m_unknownAreaImage, &m_missionImage})
        if (isDownloaded(*image))
            *image = LoadOrRequestImage(image->pendingFile), m_textureCorner = NO_TEXTURE_CORNER;
    // A chunk is only cleared here, and FindOrLoadChunk loads it when the rebuild needs it. No
    // bits are lost, because a pending image has none.
    for (Image & image : m_chunks)
        if (isDownloaded(image)) image = {}, m_textureCorner = NO_TEXTURE_CORNER;
}

// --- texture of the visible area

static const u8 * GetBlock(ImgBits bits, const Coord2u & dims, u32 x, u32 y) {
    // The remainders repeat the image beyond its edges, and the minimum of 1 prevents a division
    // by zero for tiny images. In an image 512 pixels wide, x = 20 and y = 8 give block 2 * 128 +
    // 5 = 261, at byte 2088.
    const u32 columns = std::max(dims.x / BLOCK_SIZE, 1u), rows = std::max(dims.y / BLOCK_SIZE, 1u);
    return bits[0] + ((y / BLOCK_SIZE % rows) * columns + x / BLOCK_SIZE % columns) * BLOCK_BYTES;
}

// x, y: pixels of the map, from its top left corner. Null: unknown area.
const u8 * CompassMap::FindBlock(i32 x, i32 y) {
    const i32 width = MathRoundToInt((m_mapRect.x1 - m_mapRect.x0) / UNITS_PER_PIXEL),
              height = MathRoundToInt((m_mapRect.y1 - m_mapRect.y0) / UNITS_PER_PIXEL);
    if (x < 0 || y < 0 || x >= width || y >= height) return nullptr;
    const u32 column = static_cast<u32>(x), row = static_cast<u32>(y);
    // The mission's own image takes precedence over the world map.
    if (m_missionImage.bits) return GetBlock(m_missionImage.bits, m_missionImage.dims, column, row);
    const ConstMission & mission = ConstMissionGet(MissionCliGetMapId());
    const ConstRect & rect =
        MissionCliGetMap() == MISSION_MAP_OUTPOST ? mission.outpostRect : mission.gameRect;
    if (rect.x0 == rect.x1) return nullptr;
    // From map pixels to world map pixels: a worldX of 1100 lies in chunk 2, at pixel 76.
    const i32 worldX = rect.x0 + x, worldY = rect.y0 + y;
    const Image * chunk =
        FindOrLoadChunk({worldX / static_cast<i32>(CHUNK_SIZE), worldY / static_cast<i32>(CHUNK_SIZE)});
    // Division rounds towards zero, so a worldX of -5 would select chunk 0. The sign tests reject
    // it.
    if (!chunk->bits || worldX < 0 || worldY < 0) return nullptr;
    return GetBlock(chunk->bits, chunk->dims, static_cast<u32>(worldX) % CHUNK_SIZE,
                    static_cast<u32>(worldY) % CHUNK_SIZE);
}

// Copies compressed blocks, which is cheaper than the creation of the texture.
void CompassMap::RebuildTexture(const Coord2i & corner) {
    constexpr Coord2u DIMENSIONS = {TEXTURE_SIZE, TEXTURE_SIZE};
    constexpr u32 SUBMODEL = 0;
    constexpr u64 TRANSPARENT_BLOCK = 0xFFFFFFFF00000000;  // a DXT1 block of transparent pixels
    const ImgBits bits = GrImageAlloc(GR_FORMAT_DXT1, DIMENSIONS, LEVEL_COUNT);
    u8 * destination = bits[0];
    for (i32 y = 0; y < static_cast<i32>(TEXTURE_SIZE); y += BLOCK_SIZE)
        for (i32 x = 0; x < static_cast<i32>(TEXTURE_SIZE); x += BLOCK_SIZE, destination += BLOCK_BYTES) {
            const u8 * block = FindBlock(corner.x + x, corner.y + y);
            // Unknown areas are tiled by the position in the texture, not on the map.
            if (!block && m_unknownAreaImage.bits)
                block = GetBlock(m_unknownAreaImage.bits, m_unknownAreaImage.dims, static_cast<u32>(x),
                                 static_cast<u32>(y));
            if (block)
                MemCopy(destination, block, BLOCK_BYTES);
            else
                MemStore(destination, TRANSPARENT_BLOCK);
        }
    // The texture takes over the bits, so they are not freed here.
    const HandleOwner<HGrTexture> texture =
        GrTextureCreate(bits, GR_FORMAT_DXT1, DIMENSIONS, LEVEL_COUNT,
                        GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_NO_DETAIL_REDUCTION);
    const HandleOwner<HGrMaterial> material =
        FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, GR_TEXFLAG_TRANSFORM);
    GrModelSetSubmodelMaterial(m_disc, SUBMODEL, material);
    m_textureCorner = corner;
}

// --- updates

void CompassMap::AddContent(FrameId frame) const {
    const HGrModel disc = m_disc, face[] = {m_shading.Model(), m_rim.Model()}, rose = m_rose.Model();
    FrameContentAddModels(frame, 1, &disc, FRAME_LAYER_BACKGROUND_3);
    FrameContentAddModels(frame, ArrayLength(face), face, FRAME_LAYER_IMAGE);
    FrameContentAddModels(frame, 1, &rose, FRAME_LAYER_TEXT);
}

void CompassMap::Update(const CompassView & view, f32 seconds) {
    constexpr i32 STEP_PIXELS = 32;  // the texture is rebuilt when the player has moved this far
    // Image rows run downwards, so y is measured from the upper edge of the map.
    const f32 x = (view.centre.x - m_mapRect.x0) / UNITS_PER_PIXEL,
              y = (m_mapRect.y1 - view.centre.y) / UNITS_PER_PIXEL;
    // Rounds down to a multiple of 32, also below zero: 70 gives 64, and -10 gives -32. The
    // texture must hold the disc's diameter plus one step, since the disc can start up to a step
    // after the corner.
    const auto calcCorner = [](f32 pixel) {
        return MathFloorToInt((pixel - COMPASS_WORLD_RADIUS / UNITS_PER_PIXEL) / STEP_PIXELS) * STEP_PIXELS;
    };
    // The clamp keeps the conversion to an integer in range when the view is far from the map.
    const Coord2i newCorner = {calcCorner(std::clamp(x, -1e6f, 1e6f)),
                               calcCorner(std::clamp(y, -1e6f, 1e6f))};
    // Has to come before the comparison, because it may reset the stored corner and so cause the
    // rebuild in this same call.
    LoadDownloadedImages(seconds);
    if (newCorner.x != m_textureCorner.x || newCorner.y != m_textureCorner.y) RebuildTexture(newCorner);

    // Texture coordinates of the disc range from -1 to 1.
    const f32 textureRadius = COMPASS_WORLD_RADIUS / UNITS_PER_PIXEL / TEXTURE_SIZE;
    const f32 u = (x - static_cast<f32>(newCorner.x)) / TEXTURE_SIZE,
              v = (y - static_cast<f32>(newCorner.y)) / TEXTURE_SIZE;
    // The matrix turns the disc's coordinates and moves them to the player's place in the texture.
    // With up = (0, 1), a point (s, t) becomes (u + s * textureRadius, v - t * textureRadius).
    const Coord2f & up = view.topDirection;
    GrTransformPush(GR_TRANSFORM_TEXTURE);
    GrTransformLoad(GR_TRANSFORM_TEXTURE,
                    GrMatrixFromRows({{up.y * textureRadius, up.x * textureRadius, 0, u},
                                      {up.x * textureRadius, -up.y * textureRadius, 0, v},
                                      {0, 0, 1, 0}}));
    GrModelSetTexTransform(m_disc);
    GrTransformPop(GR_TRANSFORM_TEXTURE);

    const Coord2f centre = view.OffsetToFrame({});
    {
        const GrTransformScope<GR_TRANSFORM_MODEL> scope;
        GrTransformTranslate(GR_TRANSFORM_MODEL, {centre.x, centre.y, 0});
        // The lower limit keeps the scale from becoming 0 while the frame has no size.
        GrTransformScaleUniform(GR_TRANSFORM_MODEL, std::max(view.Size(), 1.0f));
        GrModelSetTransform(m_disc);
    }

    const f32 halfSize = view.Size() / 2;
    for (GmSprites * sprites : {&m_shading, &m_rim})
        sprites->Add(centre, halfSize, UI_WHITE), sprites->UpdateModel();
    // The angle is 0 when the top of the compass points along (0, 1), and a quarter turn for (1,
    // 0).
    m_rose.Add(centre, halfSize, UI_WHITE, {0, 0, 1, 1}, std::atan2(up.x, up.y));
    m_rose.UpdateModel();
}
