// Map layer: a map's own image, shown instead of the world around it. Cut into tiles for devices that limit texture
// sizes.
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/download/dn.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/map/mapdraw.h"
#include "qv/ui/game/map/maplayers.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <utility>

namespace {

// The constructor loads the image if its file exists and otherwise requests it; Update then polls
// until it has arrived. While m_tiles is empty, Draw shows nothing.
class CGmMapImageLayer final : public CGmMapLayer {
public:
    explicit CGmMapImageLayer(CGmMapCamera * camera);
    void Update(f32 seconds) override;
    void Draw(const Rect2f & visibleRect) override;

private:
    u32 m_pendingFile = 0;  // the image's file, while it is downloading
    f32 m_secondsSinceFileCheck = 0;
    MapModel m_tiles;
    MapEdgeFade m_edgeFade;
    Rect2f m_fadedRect = {0, 0, 0, 0};  // m_fade hides the surroundings up to here
};

constexpr u32 TILE_TEXELS = 256, BLOCK_TEXELS = 4, BLOCK_BYTES = 8;

}  // namespace

// Parts of the tile outside the image are black.
static HGrTexture CreateTileTexture(ImgBits image, Coord2u dims, Coord2u tile) {
    constexpr u32 TILE_BLOCKS = TILE_TEXELS / BLOCK_TEXELS;
    // Rounded up to whole DXT1 blocks of 4 x 4 texels, which can't be split. An image 600 texels
    // wide has 150 blocks in a row.
    const Coord2u blocks = {(dims.x + BLOCK_TEXELS - 1) / BLOCK_TEXELS,
                            (dims.y + BLOCK_TEXELS - 1) / BLOCK_TEXELS};
    const ImgBits tileBits =
        ImgAlloc(GR_FORMAT_DXT1, {TILE_TEXELS, TILE_TEXELS}, MAP_IMAGE_LEVELS, IMG_NO_PALETTE, MEM_FLAG_ZERO);
    // The last column may be only partly covered: of 150 blocks, tile 2 starts at block 128 and
    // copies 22 instead of 64. The tile must lie inside the image's grid, or the unsigned
    // subtraction would wrap.
    const u32 x = tile.x * TILE_BLOCKS, width = std::min(TILE_BLOCKS, blocks.x - x);
    // Copied row by row, because rows of the image and of the tile differ in length. What isn't
    // copied stays zero, which DXT1 decodes as black.
    for (u32 row = 0; row < TILE_BLOCKS && tile.y * TILE_BLOCKS + row < blocks.y; ++row)
        MemCopy(tileBits[0] + usize{row} * TILE_BLOCKS * BLOCK_BYTES,
                image[0] + (usize{tile.y * TILE_BLOCKS + row} * blocks.x + x) * BLOCK_BYTES,
                usize{width} * BLOCK_BYTES);
    // The texture takes over tileBits, so they aren't freed here.
    return GrTextureCreate(tileBits, GR_FORMAT_DXT1, {TILE_TEXELS, TILE_TEXELS}, MAP_IMAGE_LEVELS,
                           GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_NO_MIPS);
}

static HGrModel LoadTiledImage(u32 file) {
    ImgBits image = nullptr;
    GrFormat format;
    u32 levels;
    Coord2u dims = {};
    if (!file || !GrImageLoad(FilePath(file), &image, nullptr, &format, &dims, &levels)) return nullptr;
    HGrModel model = nullptr;
    // Tiles are cut by copying compressed blocks, so any other format gives no model. The image is
    // freed either way.
    if (format == GR_FORMAT_DXT1) {
        const Coord2u tiles = {(dims.x + TILE_TEXELS - 1) / TILE_TEXELS,
                               (dims.y + TILE_TEXELS - 1) / TILE_TEXELS};
        // Keeps the materials alive until the model is built; the second list holds the plain
        // handles in the same row-by-row order.
        std::vector<MapMaterial> materialOwners;
        std::vector<HGrMaterial> materials;
        for (u32 y = 0; y < tiles.y; ++y)
            for (u32 x = 0; x < tiles.x; ++x) {
                const MapTexture texture = CreateTileTexture(image, dims, {x, y});
                materialOwners.push_back(FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, MAP_TEXFLAGS));
                materials.push_back(materialOwners.back());
            }
        // Plane y is map y negated. An image of 600 x 300 texels needs 3 x 2 tiles and gets {0,
        // -512, 768, 0}, padding included.
        const Rect2f rect = {0, -static_cast<f32>(tiles.y * TILE_TEXELS),
                             static_cast<f32>(tiles.x * TILE_TEXELS), 0};
        model = GmMapBuildTileGrid(
            {.rect = rect, .tiles = tiles, .tileTexels = TILE_TEXELS, .isOverlapping = false},
            materials.data());
    }
    GrImageFree(image);
    return model;
}

CGmMapImageLayer::CGmMapImageLayer(CGmMapCamera * camera) : CGmMapLayer(camera) {
    constexpr u32 NO_REQUEST_FLAGS = 0;
    const u32 map = MissionCliGetMapId(), file = map < MAP_COUNT ? ConstMissionGet(map).imageFile : 0;
    // File 0 means that the map has no image: LoadTiledImage returns null for it, and nothing is
    // requested.
    if (!file || FileExists(nullptr, file)) {
        m_tiles = LoadTiledImage(file);
        return;
    }
    m_pendingFile = file;
    DnRequestFiles(1, &file, NO_REQUEST_FLAGS);
}

void CGmMapImageLayer::Update(f32 seconds) {
    constexpr f32 CHECK_INTERVAL_SECONDS = 2;
    m_secondsSinceFileCheck += seconds;
    if (!m_pendingFile || m_secondsSinceFileCheck < CHECK_INTERVAL_SECONDS) return;
    m_secondsSinceFileCheck = 0;
    // The pending file is cleared before loading, so a file that can't be used isn't tried again.
    if (FileExists(nullptr, m_pendingFile)) m_tiles = LoadTiledImage(std::exchange(m_pendingFile, 0));
}

void CGmMapImageLayer::Draw(const Rect2f & visibleRect) {
    constexpr f32 FADE_WIDTH = 32;
    if (!m_tiles) return;
    // The fade is rebuilt only when the view leaves the area that it was last built for, so
    // zooming in reuses it.
    const bool isFadeLargeEnough = visibleRect.x0 >= m_fadedRect.x0 && visibleRect.y0 >= m_fadedRect.y0 &&
                                   visibleRect.x1 <= m_fadedRect.x1 && visibleRect.y1 <= m_fadedRect.y1;
    if (!isFadeLargeEnough || !m_edgeFade.Model()) {
        const ConstRect & bounds = Camera().Bounds();
        m_fadedRect = visibleRect;
        m_edgeFade.Build({static_cast<f32>(bounds.x0), -static_cast<f32>(bounds.y1),
                          static_cast<f32>(bounds.x1), -static_cast<f32>(bounds.y0)},
                         FADE_WIDTH, MapRectToPlane(visibleRect));
    }
    const HGrModel tiles = m_tiles, fade = m_edgeFade.Model();
    const MapScene scene(visibleRect);
    // The fade comes second, so that it covers the tiles at the edge of the bounds.
    scene.Draw(tiles), scene.Draw(fade);
}

GmMapLayerOwner GmMapCreateImageLayer(CGmMapCamera * camera) {
    return std::make_unique<CGmMapImageLayer>(camera);
}
