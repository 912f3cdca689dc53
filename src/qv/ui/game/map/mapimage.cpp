// The picture that a map has for itself, in place of the world around it: cut into tiles, for devices with small textures.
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

class CGmMapImageLayer final : public CGmMapLayer {
public:
    explicit CGmMapImageLayer(CGmMapCamera * camera);
    void Update(f32 seconds) override;
    void Draw(const Rect2f & seen) override;

private:
    u32 m_late = 0;  // its file, while that is still to come
    f32 m_sinceFileCheck = 0;
    MapModel m_tiles;
    MapEdgeFade m_fade;
    Rect2f m_covered = {0, 0, 0, 0};
};

constexpr u32 TILE = 256, BLOCK = 4, BLOCK_BYTES = 8;

}  // namespace

// What lies beyond the picture stays black.
static HGrTexture CutTile(ImgBits image, Coord2u dims, Coord2u tile) {
    constexpr u32 ROW = TILE / BLOCK;
    const Coord2u blocks = {(dims.x + BLOCK - 1) / BLOCK, (dims.y + BLOCK - 1) / BLOCK};
    const ImgBits bits = ImgAlloc(GR_FORMAT_DXT1, {TILE, TILE}, 1, nullptr, MEM_FLAG_ZERO);
    const u32 x = tile.x * ROW, width = std::min(ROW, blocks.x - x);
    for (u32 row = 0; row < ROW && tile.y * ROW + row < blocks.y; ++row)
        MemCopy(bits[0] + usize{row} * ROW * BLOCK_BYTES,
                image[0] + (usize{tile.y * ROW + row} * blocks.x + x) * BLOCK_BYTES,
                usize{width} * BLOCK_BYTES);
    return GrTextureCreate(bits, GR_FORMAT_DXT1, {TILE, TILE}, 1,
                           GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_NO_MIPS);
}

static HGrModel BuildTiles(u32 file) {
    ImgBits image = nullptr;
    GrFormat format;
    u32 levels;
    Coord2u dims = {};
    if (!file || !GrImageLoad(FilePath(file), &image, nullptr, &format, &dims, &levels)) return nullptr;
    HGrModel model = nullptr;
    if (format == GR_FORMAT_DXT1) {
        const Coord2u tiles = {(dims.x + TILE - 1) / TILE, (dims.y + TILE - 1) / TILE};
        std::vector<MapMaterial> owners;
        std::vector<HGrMaterial> materials;
        for (u32 y = 0; y < tiles.y; ++y)
            for (u32 x = 0; x < tiles.x; ++x) {
                const MapTexture texture = CutTile(image, dims, {x, y});
                owners.push_back(FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, MAP_TEXFLAGS));
                materials.push_back(owners.back());
            }
        const Rect2f rect = {0, -static_cast<f32>(tiles.y * TILE), static_cast<f32>(tiles.x * TILE), 0};
        model = GmMapBuildTileGrid({rect, tiles, TILE, false}, materials.data());
    }
    GrImageFree(image);
    return model;
}

CGmMapImageLayer::CGmMapImageLayer(CGmMapCamera * camera) : CGmMapLayer(camera) {
    const u32 map = MissionCliGetMapId(), file = map < MISSIONS ? ConstMissionGet(map).imageFile : 0;
    if (!file || FileExists(nullptr, file)) {
        m_tiles = BuildTiles(file);
        return;
    }
    m_late = file;
    DnRequestFiles(1, &file, 0);
}

void CGmMapImageLayer::Update(f32 seconds) {
    constexpr f32 EVERY = 2;
    m_sinceFileCheck += seconds;
    if (!m_late || m_sinceFileCheck < EVERY) return;
    m_sinceFileCheck = 0;
    if (FileExists(nullptr, m_late)) m_tiles = BuildTiles(std::exchange(m_late, 0));
}

void CGmMapImageLayer::Draw(const Rect2f & seen) {
    constexpr f32 FADE = 32;
    if (!m_tiles) return;
    const bool isCovered = seen.x0 >= m_covered.x0 && seen.y0 >= m_covered.y0 && seen.x1 <= m_covered.x1 &&
                           seen.y1 <= m_covered.y1;
    if (!isCovered || !m_fade.Model()) {
        const ConstRect & all = Camera().Bounds();
        m_covered = seen;
        m_fade.Build({static_cast<f32>(all.x0), -static_cast<f32>(all.y1), static_cast<f32>(all.x1),
                      -static_cast<f32>(all.y0)},
                     FADE, MapPlaneRect(seen));
    }
    const HGrModel tiles = m_tiles, fade = m_fade.Model();
    const MapScene scene(seen);
    scene.Draw(tiles), scene.Draw(fade);
}

GmMapLayerOwner GmMapCreateImageLayer(CGmMapCamera * camera) {
    return std::make_unique<CGmMapImageLayer>(camera);
}
