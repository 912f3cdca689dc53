/*
 * Builds two layers of tiles for a world: the parchment, and satellite images whose alpha shows
 * the explored area. The satellite tiles are modifiable textures, so UpdateAlpha can replace the
 * alpha of a part and keep the colours. BuildSatellite calls it once for the whole image; later,
 * UpdateExplored calls it for the surroundings of a change. Texel positions refer to all satellite
 * tiles together and are converted to a single tile only for the copy.
 */
#include "qv/ui/game/map/mapground.h"
#include "base/archive/filepath.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/tex/grtex.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/ui/game/map/mapexplored.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <bit>

constexpr u32 BLOCK_TEXELS = 4;  // texels per side
// 4 texels of 8 pixels make 32 pixels, one block of the map. Each compressed block of the texture
// thus holds the alpha of exactly one map block, so these constants cannot change independently.
constexpr u32 PIXELS_PER_TEXEL = 8;
constexpr u32 BLOCK_BYTES = 16;  // DXT3: 8 bytes of alpha, 8 bytes of colour
constexpr u32 TILE_FLAGS = GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS;

// Members are initialized in the order of their declaration, so m_satelliteTexels can use
// m_tileTexels. 32 chunks and 4 tiles across give 32 * 512 / 8 / 4 = 512 texels per tile, which is
// also used as its height. std::max avoids a division by 0 in a world without satellite tiles.
GmMapGround::GmMapGround(u32 world)
    : m_world(ConstWorldGet(world)), m_worldIndex(world),
      m_tileTexels(m_world.chunks.x * MAP_CHUNK_PIXELS / PIXELS_PER_TEXEL /
                   std::max(m_world.satellites.x, 1u)),
      m_satelliteTexels{m_world.satellites.x * m_tileTexels, m_world.satellites.y * m_tileTexels} {
    if (!m_world.chunks.x || !m_world.chunks.y) return;  // invalid world
    BuildParchment();
    BuildSatellite();
}

static Rect2f GetPlaneRect(const ConstWorld & world) {
    // y runs upwards in the models, so the top edge of the map is at 0 and the bottom edge is
    // negative.
    return {0, -static_cast<f32>(world.chunks.y * MAP_CHUNK_PIXELS),
            static_cast<f32>(world.chunks.x * MAP_CHUNK_PIXELS), 0};
}

static HGrModel BuildTileModel(const MapTileGrid & grid, const std::vector<MapMaterial> & materialOwners) {
    const std::vector<HGrMaterial> materials(materialOwners.begin(), materialOwners.end());
    return GmMapBuildTileGrid(grid, materials.data());
}

void GmMapGround::BuildParchment() {
    constexpr u32 BLACK = 0xFF000000;
    std::vector<MapMaterial> materials;
    for (u32 y = 0; y < m_world.parchments.y; ++y)
        for (u32 x = 0; x < m_world.parchments.x; ++x) {
            // A tile without a file still gets a material, so that the list has one entry per
            // tile, in rows.
            const u32 file = ConstWorldMapGetParchmentFile(m_worldIndex, {x, y});
            // An opaque placeholder is shown until the file is loaded.
            const MapTexture texture =
                file ? GrTextureCreateFromFile(FilePath(file), TILE_FLAGS | GR_TEXTURE_OPAQUE)
                     : GrTextureCreateSolid(BLACK);
            materials.push_back(FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, MAP_TEXFLAGS));
        }
    m_parchment = BuildTileModel({.rect = GetPlaneRect(m_world),
                                  .tiles = m_world.parchments,
                                  .tileTexels = m_world.parchmentSize,
                                  .isOverlapping = true},
                                 materials);
}

void GmMapGround::BuildSatellite() {
    constexpr u32 FLAGS = TILE_FLAGS | GR_TEXTURE_ENABLE_MODIFICATION | GR_TEXTURE_FORCE_MIP_LEVELS;
    std::vector<MapMaterial> materials;
    for (u32 y = 0; y < m_world.satellites.y; ++y)
        for (u32 x = 0; x < m_world.satellites.x; ++x) {
            MapTexture tile =
                GrTextureCreateBlank(GR_FORMAT_DXT3, {m_tileTexels, m_tileTexels}, MAP_IMAGE_LEVELS, FLAGS);
            if (const u32 file = ConstWorldMapGetSatelliteFile(m_worldIndex, {x, y})) {
                const MapTexture image = GrTextureCreateFromFile(FilePath(file), GR_TEXTURE_BLIT_SOURCE);
                GrTextureBlt(tile, {0, 0}, image, 0);
            }
            // The material must be created first, because tile is moved away in the next line.
            materials.push_back(FrameMaterialCreate(tile, GR_TEXOP_BLEND_ALPHA, MAP_TEXFLAGS));
            m_satelliteTiles.push_back(std::move(tile));
        }
    // Works on m_satelliteTiles, so it must follow the loop that fills them.
    UpdateAlpha({0, 0, m_satelliteTexels.x, m_satelliteTexels.y});
    m_satellite = BuildTileModel({.rect = GetPlaneRect(m_world),
                                  .tiles = m_world.satellites,
                                  .tileTexels = m_tileTexels,
                                  .isOverlapping = false},
                                 materials);
}

// --- Explored area ----------------------------------------------------------------------------------

// Interpolates the alpha of a block's texels between its corners: 4 bits per texel.
static u64 PackAlpha(const GmMapCorners & corners) {
    constexpr u32 BITS_PER_TEXEL = 4;
    constexpr f32 MAX_ALPHA = 15;
    const auto interpolate = [](f32 start, f32 end, u32 step) {
        return start + (end - start) * static_cast<f32>(step) / BLOCK_TEXELS;
    };
    u64 packed = 0;
    for (u32 y = 0; y < BLOCK_TEXELS; ++y)
        for (u32 x = 0; x < BLOCK_TEXELS; ++x) {
            // Interpolates along the left and right edges first, then between them. The steps are
            // 0 to 3 quarters: the end corner belongs to the first texel of the next block, which
            // shares it. From 0.25 to 1, a row gets 0.25, 0.4375, 0.625 and 0.8125, stored as 3,
            // 6, 9 and 12.
            const f32 alpha = interpolate(interpolate(corners.topLeft, corners.bottomLeft, y),
                                          interpolate(corners.topRight, corners.bottomRight, y), x);
            packed |= static_cast<u64>(alpha * MAX_ALPHA) << BITS_PER_TEXEL * (y * BLOCK_TEXELS + x);
        }
    return packed;
}

// Returns the area of the tile to update.
static GrRectu GetUpdateRect(const GrRectu & changedRect, const GrRectu & tileRect, Coord2u imageSize) {
    // Lengths are powers of two, so the area may begin before the change, in order to end within the image.
    const auto getSpan = [](u32 changeStart, u32 changeEnd, u32 tileSide, u32 imageSide) {
        // 12 changed texels become 16. The lower limit is one compressed block.
        const u32 length = std::clamp(std::bit_ceil(changeEnd - changeStart), BLOCK_TEXELS, tileSide);
        return std::pair(std::min(changeStart, imageSide - length), length);
    };
    const u32 tileSide = tileRect.x1 - tileRect.x0;
    // The caller skips tiles without overlap, so the end is beyond the start and the unsigned
    // difference cannot wrap around.
    const auto [x, width] = getSpan(std::max(changedRect.x0, tileRect.x0),
                                    std::min(changedRect.x1, tileRect.x1), tileSide, imageSize.x);
    const auto [y, height] = getSpan(std::max(changedRect.y0, tileRect.y0),
                                     std::min(changedRect.y1, tileRect.y1), tileSide, imageSize.y);
    return {x, y, x + width, y + height};
}

void GmMapGround::UpdateAlpha(const GrRectu & changedTexels) {
    constexpr u32 FLAGS = GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_BLIT_SOURCE | TILE_FLAGS;
    // In a world other than the character's current one nothing counts as explored, provided that
    // the dimensions differ.
    const GmMapExploredArea explored(MapGetWorldBlocks(m_world));
    // Only the start is rounded to a block. The end needs no rounding, since GetUpdateRect makes
    // the length a power of two of at least 4.
    const GrRectu changedBlocks = {
        changedTexels.x0 / BLOCK_TEXELS * BLOCK_TEXELS, changedTexels.y0 / BLOCK_TEXELS * BLOCK_TEXELS,
        std::min(changedTexels.x1, m_satelliteTexels.x), std::min(changedTexels.y1, m_satelliteTexels.y)};
    for (u32 i = 0; i < m_satelliteTiles.size(); ++i) {
        const Coord2u tileCorner = {i % m_world.satellites.x * m_tileTexels,
                                    i / m_world.satellites.x * m_tileTexels};
        const GrRectu tile = {tileCorner.x, tileCorner.y, tileCorner.x + m_tileTexels,
                              tileCorner.y + m_tileTexels};
        if (std::max(changedBlocks.x0, tile.x0) >= std::min(changedBlocks.x1, tile.x1) ||
            std::max(changedBlocks.y0, tile.y0) >= std::min(changedBlocks.y1, tile.y1))
            continue;
        const GrRectu updateRect = GetUpdateRect(changedBlocks, tile, m_satelliteTexels);
        const Coord2u dims = {updateRect.x1 - updateRect.x0, updateRect.y1 - updateRect.y0};
        const ImgBits bits = GrImageAlloc(GR_FORMAT_DXT3, dims, MAP_IMAGE_LEVELS);
        u8 * target = bits[0];
        for (u32 y = updateRect.y0; y < updateRect.y1; y += BLOCK_TEXELS)
            for (u32 x = updateRect.x0; x < updateRect.x1; x += BLOCK_TEXELS, target += BLOCK_BYTES) {
                const i32 column = static_cast<i32>(x / BLOCK_TEXELS),
                          row = static_cast<i32>(y / BLOCK_TEXELS);
                // The alpha comes first, then an empty colour half, which GR_BLT_PRESERVE_DEST_RGB
                // keeps out of the tile.
                MemStore(target, PackAlpha(explored.GetCornerFractions(column, row)));
                MemStore(target + BLOCK_BYTES / 2, u64{0});
            }
        const MapTexture alpha = GrTextureCreate(bits, GR_FORMAT_DXT3, dims, MAP_IMAGE_LEVELS, FLAGS);
        GrTextureBlt(m_satelliteTiles[i], {updateRect.x0 - tile.x0, updateRect.y0 - tile.y0}, alpha,
                     GR_BLT_PRESERVE_DEST_RGB);
    }
}

void GmMapGround::UpdateExplored(const Rect2f & rect) {
    // A block's alpha depends on its eight neighbours, so blocks just outside rect change too, and
    // the margin must be at least one block, 4 texels. The + 1 makes the end exclusive: x from 320
    // to 640 gives texels 24 to 97.
    constexpr f32 MARGIN_TEXELS = 16;
    const auto toTexel = [](f32 pixel, f32 offset) {
        return MathFloorToUnsigned(pixel / PIXELS_PER_TEXEL + offset);
    };
    UpdateAlpha({toTexel(rect.x0, -MARGIN_TEXELS), toTexel(rect.y0, -MARGIN_TEXELS),
                 toTexel(rect.x1, MARGIN_TEXELS + 1), toTexel(rect.y1, MARGIN_TEXELS + 1)});
}
