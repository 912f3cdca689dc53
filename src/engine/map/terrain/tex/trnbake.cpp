#include "engine/map/terrain/tex/trnbake.h"
#include "base/rtl/log.h"
#include <bit>

// --- Colours ----------------------------------------------------------------------------------------

constexpr u32 ROWS_PER_STEP[TRN_PIECE_MIP_LEVELS] = {1, 4, 16, 32};
constexpr u8 WHOLE_PIECES[4] = {12, 2, 5, 8};  // the quarters of the picture as they are

void TrnColorBaker::Begin(u32 level) {
    Cancel();
    const u32 side = TrnColorSide(level);
    m_image = ImgAlloc(GR_FORMAT_DXT1, {side, side}, 0, nullptr);
    m_chunkLevel = m_level = level;
    m_row = 0;
}

void TrnColorBaker::BakeTile(const TrnTileBlend & look, TrnTileArt * const * arts, u32 x, u32 y) {
    const TrnAlphaBlock * layers[TRN_BLOCK_LAYERS];
    u32 steps[TRN_BLOCK_LAYERS];  // an empty layer stays on its one block
    for (u32 i = 0; i < TRN_BLOCK_LAYERS; ++i) {
        const TrnTileBlend::Layer & layer = look.layers[i];
        steps[i] = i < look.layerCount;
        layers[i] = steps[i]
                        ? arts[layer.type]->Piece(i ? layer.corners : WHOLE_PIECES[look.variant], m_level)
                        : &g_trnClearBlock;
    }
    const u32 side = 8 >> m_level, stride = side * MAP_CHUNK_TILES;
    auto * block =
        reinterpret_cast<TrnColorBlock *>(m_image[m_level - m_chunkLevel]) + y * side * stride + x * side;
    for (u32 row = 0; row < side; ++row, block += stride) {
        for (u32 i = 0; i < side; ++i) {
            block[i] = TrnBlockCompose(layers);
            for (u32 k = 0; k < TRN_BLOCK_LAYERS; ++k) layers[k] += steps[k];
        }
    }
}

void TrnColorBaker::Reduce() {
    for (u32 level = TRN_PIECE_MIP_LEVELS - m_chunkLevel; m_image[level]; ++level) {
        const auto * from = reinterpret_cast<const TrnColorBlock *>(m_image[level - 1]);
        auto * to = reinterpret_cast<TrnColorBlock *>(m_image[level]);
        const auto blocks = [&](u32 at) { return std::max(1u, TrnColorSide(m_chunkLevel) / 4 >> at); };
        const u32 side = blocks(level), fromSide = blocks(level - 1), next = fromSide > 1;
        for (u32 y = 0; y < side; ++y) {
            for (u32 x = 0; x < side; ++x) {
                const TrnColorBlock * upper = from + (2 * y * fromSide + 2 * x) * next;
                const TrnColorBlock * lower = upper + fromSide * next;
                *to++ = TrnBlockReduce({upper[0], upper[next]}, {lower[0], lower[next]});
            }
        }
    }
}

bool TrnColorBaker::Step(const TrnChunkBlend & look, TrnTileArt * const * arts) {
    if (m_level == TRN_PIECE_MIP_LEVELS) {
        Reduce();
        return true;
    }
    for (const u32 end = m_row + ROWS_PER_STEP[m_level]; m_row < end; ++m_row)
        for (u32 x = 0; x < MAP_CHUNK_TILES; ++x) BakeTile(look[m_row * MAP_CHUNK_TILES + x], arts, x, m_row);
    if (m_row == MAP_CHUNK_TILES) m_row = 0, ++m_level;
    return false;
}

// --- Light ------------------------------------------------------------------------------------------

namespace {
constexpr u32 MAX_SIDE = TrnLightSide(0);
constexpr u32 PLACES = MAX_SIDE + 3;  // one around, for the blur, and the one on the far edge

struct ShadowField {  // how many bits lie in shadow at each place, which is 1 << level bits wide
    u8 counts[PLACES][PLACES];
};

void CountShadows(const TrnShadowBitmap & bitmap, u32 level, ShadowField * field) {
    const u32 size = 1 << level, side = TrnLightSide(level);
    // Level 3 needs no blur, and has no bits around the far edge.
    const u32 places = side + (level < 2 ? 3 : 2), mask = (1 << size) - 1;
    for (u32 y = 0; y < places; ++y) {
        for (u32 x = 0; x < places; ++x) {
            const u32 bit = TRN_SHADOW_BORDER - size + x * size;
            u32 count = 0;
            for (u32 i = 0; i < size; ++i) {
                const u8 byte = bitmap.rows[TRN_SHADOW_BORDER - size + y * size + i][bit / 8];
                count += static_cast<u32>(std::popcount(byte >> (8 - size - bit % 8) & mask));
            }
            field->counts[y][x] = static_cast<u8>(count);
        }
    }
}

// What is left of the light, in parts of 64.
u32 CountLight(const ShadowField & field, u32 level, u32 x, u32 y) {
    const auto & c = field.counts;
    if (level == 3) return 64 - c[y + 1][x + 1];
    if (level == 2) return 64 - 4 * c[y + 1][x + 1];
    const auto row = [&](u32 at) { return u32{c[at][x]} + 2u * c[at][x + 1] + c[at][x + 2]; };
    const u32 blurred = row(y) + 2 * row(y + 1) + row(y + 2);
    return 64 - (level ? blurred : 4 * blurred);
}

constexpr u32 CORNERS = MAP_CHUNK_TILES + 1;

// The light of the slope at a place, on the triangle of its tile.
u32 SlopeLight(const u8 * tile, i32 x, i32 y, i32 shift) {
    const i32 n = 1 << shift, half = n / 2;
    const i32 upperRight = tile[1], lowerLeft = tile[CORNERS];
    if (x + y <= n) {
        const i32 corner = tile[0];
        return static_cast<u32>((n * corner + half + x * (upperRight - corner) + y * (lowerLeft - corner)) >>
                                shift);
    }
    const i32 corner = tile[CORNERS + 1];
    return static_cast<u32>(
        (n * corner + half + (n - x) * (lowerLeft - corner) + (n - y) * (upperRight - corner)) >> shift);
}

struct LightBlock {  // DXT5
    u8 alphas[2];
    u8 indices[6];
    TrnColorBlock color;
};

LightBlock EncodeLight(const u8 * light, u32 stride, u32 side, u16 color) {
    constexpr u8 INDEX_OF_STEP[] = {0, 2, 3, 4, 5, 6, 7, 1};  // from the darkest to the lightest
    u8 texels[16];
    for (u32 i = 0; i < 16; ++i) texels[i] = light[(i / 4 & (side - 1)) * stride + (i & 3 & (side - 1))];
    const auto [dark, bright] = std::minmax_element(texels, texels + 16);
    LightBlock block = {
        {static_cast<u8>(255 - *dark), static_cast<u8>(255 - *bright)}, {}, {{color, color}, 0}};
    const u32 range = static_cast<u32>(*bright - *dark), scale = range ? 0x70000 / range : 0;
    u64 indices = 0;
    for (u32 i = 0; i < 16; ++i)
        indices |= u64{INDEX_OF_STEP[(static_cast<u32>(texels[i] - *dark) * scale + 0x8000) >> 16]} << 3 * i;
    MemCopy(block.indices, &indices, sizeof(block.indices));
    return block;
}

void Halve(u8 * light, u32 side) {  // in place
    for (u32 y = 0; y < side; ++y)
        for (u32 x = 0; x < side; ++x) {
            const u8 * from = light + 2 * y * 2 * side + 2 * x;
            light[y * side + x] =
                static_cast<u8>((from[0] + from[1] + from[2 * side] + from[2 * side + 1] + 2) / 4);
        }
}
}  // namespace

ImgBits TrnBakeLight(const TrnData & ground, Coord2u chunk, u32 level) {
    TrnShadowBitmap bitmap;
    const u32 index = chunk.y * ground.Chunks().x + chunk.x;
    if (!ground.shadows.Decode(index, &bitmap)) {
        LogMsg(LOG_ERROR, "Shadow decompression failure");
        MemZero(&bitmap, sizeof(bitmap));
    }
    const TrnShadowMask & mask = ground.shadows.Mask(index);
    ShadowField field;
    CountShadows(bitmap, level, &field);

    u8 corners[CORNERS][CORNERS];
    const u32 x0 = chunk.x * MAP_CHUNK_TILES, y0 = chunk.y * MAP_CHUNK_TILES;
    for (u32 i = 0; i < CORNERS * CORNERS; ++i)
        corners[i / CORNERS][i % CORNERS] = ground.light.At(x0 + i % CORNERS, y0 + i / CORNERS);

    const i32 shift = 3 - static_cast<i32>(level);
    const u32 side = TrnLightSide(level);
    u8 light[MAX_SIDE * MAX_SIDE];
    for (u32 row = 0; row < side; ++row) {
        // There is one place more than texels, since the last one lies on the edge: one in the middle is left out.
        const u32 y = row + (row >= side / 2), tileY = std::min(y >> shift, MAP_CHUNK_TILES - 1);
        for (u32 column = 0; column < side; ++column) {
            const u32 x = column + (column >= side / 2), tileX = std::min(x >> shift, MAP_CHUNK_TILES - 1);
            u8 & texel = light[row * side + column];
            texel = 0;
            if (mask.Get(tileX, tileY)) continue;
            const u32 slope = SlopeLight(&corners[tileY][tileX], static_cast<i32>(x - (tileX << shift)),
                                         static_cast<i32>(y - (tileY << shift)), shift);
            texel = static_cast<u8>(slope * CountLight(field, level, x, y) / 64);
        }
    }

    const ImgBits image = ImgAlloc(GR_FORMAT_DXT5, {side, side}, 0, nullptr);
    for (u32 i = 0, size = side; image[i]; ++i, size /= 2) {
        auto * block = reinterpret_cast<LightBlock *>(image[i]);
        for (u32 y = 0; y < size; y += 4)
            for (u32 x = 0; x < size; x += 4)
                *block++ = EncodeLight(light + y * size + x, size, std::min(size, 4u), ground.shadowColor);
        if (size > 1) Halve(light, size / 2);
    }
    return image;
}
