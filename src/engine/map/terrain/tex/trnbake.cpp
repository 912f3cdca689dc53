#include "engine/map/terrain/tex/trnbake.h"
#include "base/rtl/log.h"
#include <bit>

// --- Colours ----------------------------------------------------------------------------------------

constexpr u32 ROWS_PER_STEP[TRN_PIECE_MIP_LEVELS] = {1, 4, 16, 32};
constexpr u8 FULL_TILE_PIECES[4] = {12, 2, 5, 8};  // by variant: the unmodified quadrants of the tile image

TrnColorBaker::TrnColorBaker(const TrnData & terrain, Coord2u chunk, u32 level)
    : m_image(ImgAlloc(GR_FORMAT_DXT1, {TrnColorSide(level), TrnColorSide(level)}, IMG_ALL_LEVELS)),
      m_chunkLevel(level), m_pieceLevel(level) {
    TrnCalcChunkBlend(terrain, chunk, &m_blend);
}

void TrnColorBaker::BakeTile(TrnTileArt * const * arts, u32 x, u32 y) {
    const TrnTileBlend & blend = m_blend[y * MAP_CHUNK_TILES + x];
    const TrnAlphaBlock * layers[TRN_BLOCK_LAYERS];
    u32 strides[TRN_BLOCK_LAYERS];  // 0 for an empty layer, which repeats one block
    for (u32 i = 0; i < TRN_BLOCK_LAYERS; ++i) {
        const TrnTileBlend::Layer & layer = blend.layers[i];
        strides[i] = i < blend.layerCount;
        layers[i] = strides[i] ? arts[layer.type]->Piece(
                                     i ? layer.cornerMask : FULL_TILE_PIECES[blend.variant], m_pieceLevel)
                               : &g_trnClearBlock;
    }
    const u32 blocksPerSide = TRN_PIECE_BLOCKS >> m_pieceLevel, stride = blocksPerSide * MAP_CHUNK_TILES;
    auto * block = reinterpret_cast<TrnColorBlock *>(m_image[m_pieceLevel - m_chunkLevel]) +
                   y * blocksPerSide * stride + x * blocksPerSide;
    for (u32 row = 0; row < blocksPerSide; ++row, block += stride) {
        for (u32 i = 0; i < blocksPerSide; ++i) {
            block[i] = TrnBlockCompose(layers);
            for (u32 k = 0; k < TRN_BLOCK_LAYERS; ++k) layers[k] += strides[k];
        }
    }
}

void TrnColorBaker::BakeSmallerLevels() {
    for (u32 level = TRN_PIECE_MIP_LEVELS - m_chunkLevel; m_image[level]; ++level) {
        const auto * source = reinterpret_cast<const TrnColorBlock *>(m_image[level - 1]);
        auto * target = reinterpret_cast<TrnColorBlock *>(m_image[level]);
        const auto getBlocksPerSide = [&](u32 mipLevel) {
            return std::max(1u, TrnColorSide(m_chunkLevel) / 4 >> mipLevel);
        };
        const u32 side = getBlocksPerSide(level), sourceSide = getBlocksPerSide(level - 1),
                  stride = sourceSide > 1;
        // If the source is a single block (stride 0), it takes the place of all four.
        for (u32 y = 0; y < side; ++y) {
            for (u32 x = 0; x < side; ++x) {
                const TrnColorBlock * upper = source + (2 * y * sourceSide + 2 * x) * stride;
                const TrnColorBlock * lower = upper + sourceSide * stride;
                *target++ = TrnBlockReduce({upper[0], upper[stride]}, {lower[0], lower[stride]});
            }
        }
    }
}

bool TrnColorBaker::Step(TrnTileArt * const * arts) {
    if (m_pieceLevel == TRN_PIECE_MIP_LEVELS) {
        BakeSmallerLevels();
        return true;  // complete
    }
    for (const u32 end = m_tileRow + ROWS_PER_STEP[m_pieceLevel]; m_tileRow < end; ++m_tileRow)
        for (u32 x = 0; x < MAP_CHUNK_TILES; ++x) BakeTile(arts, x, m_tileRow);
    if (m_tileRow == MAP_CHUNK_TILES) m_tileRow = 0, ++m_pieceLevel;
    return false;
}

// --- Light ------------------------------------------------------------------------------------------

namespace {
constexpr u32 MAX_SIDE = TrnLightSide(0);
constexpr u32 FIELD_SIDE = MAX_SIDE + 3;  // samples, including a border for the blur and the far edge

struct ShadowCounts {  // number of shadowed bits per sample; a sample is 1 << level bits wide
    u8 counts[FIELD_SIDE][FIELD_SIDE];
};

void CountShadows(const TrnShadowBitmap & bitmap, u32 level, ShadowCounts * shadowCounts) {
    const u32 sampleSide = 1 << level, side = TrnLightSide(level);
    // Levels 2 and 3 are not blurred, and need no samples beyond the far edge.
    const u32 samplesPerSide = side + (level < 2 ? 3 : 2), mask = (1 << sampleSide) - 1;
    for (u32 y = 0; y < samplesPerSide; ++y) {
        for (u32 x = 0; x < samplesPerSide; ++x) {
            const u32 bit = TRN_SHADOW_BORDER - sampleSide + x * sampleSide;
            u32 count = 0;
            for (u32 i = 0; i < sampleSide; ++i) {
                const u8 byte = bitmap.rows[TRN_SHADOW_BORDER - sampleSide + y * sampleSide + i][bit / 8];
                count += static_cast<u32>(std::popcount(byte >> (8 - sampleSide - bit % 8) & mask));
            }
            shadowCounts->counts[y][x] = static_cast<u8>(count);
        }
    }
}

constexpr u32 FULL_LIGHT = 64;

// Returns the fraction of light that is not blocked by shadows, from 0 to FULL_LIGHT.
u32 GetUnshadowedLight(const ShadowCounts & shadows, u32 level, u32 x, u32 y) {
    // A sample of level n counts shadowed bits in a square of 2^n bits per side: up to 1, 4, 16 or 64. The factors
    // scale all levels to FULL_LIGHT. Levels 0 and 1 are also blurred, with weights that add up to 16.
    const auto & counts = shadows.counts;
    if (level == 3) return FULL_LIGHT - counts[y + 1][x + 1];
    if (level == 2) return FULL_LIGHT - 4 * counts[y + 1][x + 1];
    const auto sumRow = [&](u32 sampleRow) {
        return u32{counts[sampleRow][x]} + 2u * counts[sampleRow][x + 1] + counts[sampleRow][x + 2];
    };
    const u32 blurred = sumRow(y) + 2 * sumRow(y + 1) + sumRow(y + 2);
    return FULL_LIGHT - (level ? blurred : 4 * blurred);
}

constexpr u32 CORNERS = MAP_CHUNK_TILES + 1;

// Interpolates the light of the vertices on the tile's triangle that contains the point.
u32 InterpolateLight(const u8 * tile, i32 x, i32 y, i32 tileSideLog2) {
    const i32 tileSide = 1 << tileSideLog2, half = tileSide / 2;
    const i32 upperRight = tile[1], lowerLeft = tile[CORNERS];
    if (x + y <= tileSide) {
        const i32 corner = tile[0];
        return static_cast<u32>(
            (tileSide * corner + half + x * (upperRight - corner) + y * (lowerLeft - corner)) >>
            tileSideLog2);
    }
    const i32 corner = tile[CORNERS + 1];
    return static_cast<u32>((tileSide * corner + half + (tileSide - x) * (lowerLeft - corner) +
                             (tileSide - y) * (upperRight - corner)) >>
                            tileSideLog2);
}

struct LightBlock {  // DXT5
    u8 alphas[2];
    u8 indices[6];
    TrnColorBlock color;
};

// Encodes 4 x 4 texels. A smaller image is repeated.
LightBlock EncodeLight(const u8 * light, u32 stride, u32 side, u16 color) {
    constexpr u8 STEP_TO_INDEX[] = {0, 2, 3, 4, 5, 6, 7, 1};  // darkest to brightest
    u8 texels[16];
    for (u32 i = 0; i < 16; ++i) texels[i] = light[(i / 4 & (side - 1)) * stride + (i & 3 & (side - 1))];
    const auto [darkest, brightest] = std::minmax_element(texels, texels + 16);
    LightBlock block = {
        {static_cast<u8>(255 - *darkest), static_cast<u8>(255 - *brightest)}, {}, {{color, color}, 0}};
    const u32 range = static_cast<u32>(*brightest - *darkest), scale = range ? 0x70000 / range : 0;
    // The scale is a fixed-point number with 16 fractional bits. It maps the texels to steps from 0 to 7.
    u64 indices = 0;
    for (u32 i = 0; i < 16; ++i)
        indices |= u64{STEP_TO_INDEX[(static_cast<u32>(texels[i] - *darkest) * scale + 0x8000) >> 16]}
                   << 3 * i;
    MemCopy(block.indices, &indices, sizeof(block.indices));
    return block;
}

void HalveLightImage(u8 * light, u32 side) {  // in place; side: of the result
    for (u32 y = 0; y < side; ++y)
        for (u32 x = 0; x < side; ++x) {
            const u8 * source = light + 2 * y * 2 * side + 2 * x;
            light[y * side + x] =
                static_cast<u8>((source[0] + source[1] + source[2 * side] + source[2 * side + 1] + 2) / 4);
        }
}
}  // namespace

ImgBits TrnBakeLight(const TrnData & terrain, Coord2u chunk, u32 level) {
    TrnShadowBitmap bitmap;
    const u32 index = chunk.y * terrain.Chunks().x + chunk.x;
    if (!terrain.shadows.Decode(index, &bitmap)) {
        LogMsg(LOG_ERROR, "Shadow decompression failure");
        MemZero(&bitmap, sizeof(bitmap));
    }
    const TrnShadowMask & mask = terrain.shadows.Mask(index);
    ShadowCounts shadowCounts;
    CountShadows(bitmap, level, &shadowCounts);

    u8 corners[CORNERS][CORNERS];
    const u32 x0 = chunk.x * MAP_CHUNK_TILES, y0 = chunk.y * MAP_CHUNK_TILES;
    for (u32 i = 0; i < CORNERS * CORNERS; ++i)
        corners[i / CORNERS][i % CORNERS] = terrain.light.At(x0 + i % CORNERS, y0 + i / CORNERS);

    const i32 shift = 3 - static_cast<i32>(level);
    const u32 side = TrnLightSide(level);
    u8 light[MAX_SIDE * MAX_SIDE];
    for (u32 row = 0; row < side; ++row) {
        // Samples on both edges would need one more texel: skip one in the middle.
        const u32 y = row + (row >= side / 2), tileY = std::min(y >> shift, MAP_CHUNK_TILES - 1);
        for (u32 column = 0; column < side; ++column) {
            const u32 x = column + (column >= side / 2), tileX = std::min(x >> shift, MAP_CHUNK_TILES - 1);
            u8 & texel = light[row * side + column];
            texel = 0;
            if (mask.Get(tileX, tileY)) continue;
            const u32 slopeLight =
                InterpolateLight(&corners[tileY][tileX], static_cast<i32>(x - (tileX << shift)),
                                 static_cast<i32>(y - (tileY << shift)), shift);
            texel = static_cast<u8>(slopeLight * GetUnshadowedLight(shadowCounts, level, x, y) / FULL_LIGHT);
        }
    }

    const ImgBits image = ImgAlloc(GR_FORMAT_DXT5, {side, side}, IMG_ALL_LEVELS);
    for (u32 i = 0, size = side; image[i]; ++i, size /= 2) {
        auto * block = reinterpret_cast<LightBlock *>(image[i]);
        for (u32 y = 0; y < size; y += 4)
            for (u32 x = 0; x < size; x += 4)
                *block++ = EncodeLight(light + y * size + x, size, std::min(size, 4u), terrain.shadowColor);
        if (size > 1) HalveLightImage(light, size / 2);
    }
    return image;
}
