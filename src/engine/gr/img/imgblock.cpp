/*
 * Converts images between the DXT block formats and pixels, and from one block format to another,
 * with functions that a table lists by destination format, source format and blit flags.
 * ForEachBlock walks both images in steps of 4 x 4 pixels and hands over one block at a time. The
 * general way decodes a block to 16 ARGB pixels, changes them and encodes them again. Where the
 * alpha or the order of the endpoints shows that this is not needed, the 8-byte alpha and colour
 * halves are moved instead. Images whose size is no multiple of 4 end in partial blocks, which the
 * pixel loops limit by the area they get.
 */
#include "engine/gr/img/imgblt.h"
#include "engine/gr/img/imgconv.h"
#include "engine/gr/img/imgdxt.h"
#include "engine/gr/img/imgpixel.h"
#include "engine/gr/img/imgsimd.h"

namespace {

constexpr u32 BLOCK_TEXELS = 16;
// Explicit alpha has 4 bits for each of the 16 texels, so all ones means 15, the maximum, in every
// texel.
constexpr u64 ALPHA4_OPAQUE = 0xFFFFFFFFFFFFFFFF;
constexpr u64 ALPHA8_OPAQUE = 0xFFFFFFFFFFFFFFFF;  // both endpoints 255, every index 7

constexpr GrFormat DXT1 = GR_FORMAT_DXT1, DXT2 = GR_FORMAT_DXT2, DXT3 = GR_FORMAT_DXT3, DXT4 = GR_FORMAT_DXT4,
                   DXT5 = GR_FORMAT_DXT5, DXTA = GR_FORMAT_DXTA, DXTL = GR_FORMAT_DXTL, DXTN = GR_FORMAT_DXTN,
                   ARGB = GR_FORMAT_ARGB8888;

// The 8-byte formats have a single half, the others an alpha half followed by a colour half.
constexpr u32 BlockBytes(GrFormat format) { return format == DXT1 || format == DXTA ? 8 : 16; }
// These two store the alpha of each texel directly in 4 bits. In the other formats with an alpha
// half, it holds two endpoints and 3-bit indices.
constexpr bool HasExplicitAlpha(GrFormat format) { return format == DXT2 || format == DXT3; }
// The colours are already multiplied by alpha, so a colour half is only right together with its
// own alpha.
constexpr bool IsPremultiplied(GrFormat format) { return format == DXT2 || format == DXT4; }

// Rounds up, because a partial block at the edge takes a whole block: 5 pixels give (5 + 3) / 4 =
// 2 blocks, 0 pixels give none.
u32 CountBlocks(u32 pixels) { return (pixels + 3) / 4; }

// The colour half is the last 8 bytes: offset 8 - 8 = 0 in DXT1 and 16 - 8 = 8 in the 16-byte
// formats. Not for DXTA, whose only half is alpha.
ImgDxtColorHalf LoadColors(const u8 * block, GrFormat format) {
    return MemLoad<ImgDxtColorHalf>(block + BlockBytes(format) - sizeof(ImgDxtColorHalf));
}
// Touches only those last 8 bytes, so an alpha half in front of them can be written before or
// after.
void StoreColors(u8 * block, GrFormat format, const ImgDxtColorHalf & colorHalf) {
    MemStore(block + BlockBytes(format) - sizeof colorHalf, colorHalf);
}

// --- Blocks and ARGB 8888 ----------------------------------------------------------------------------

template <GrFormat FORMAT>
void DecodeToArgb(u32 pixels[BLOCK_TEXELS], const u8 * block) {
    ImgDxtDecodeBlock(pixels, block, ImgDxtGetCoding(FORMAT));
    // DXTA stores no colours, so each texel becomes white with the decoded alpha.
    if constexpr (FORMAT == DXTA)
        for (u32 i = 0; i < BLOCK_TEXELS; i++) pixels[i] |= 0xFFFFFF;
    // Moves alpha to red, keeps green and blue, and makes the pixel opaque: 0x80123456 becomes
    // 0xFF803456.
    if constexpr (FORMAT == DXTN)  // the alpha half stores red
        for (u32 i = 0; i < BLOCK_TEXELS; i++)
            pixels[i] = 0xFF000000 | (pixels[i] >> 8 & 0xFF0000) | (pixels[i] & 0xFFFF);
}

// The reverse of DecodeToArgb. For DXTN the pixels are rearranged in place, so the caller must not
// use them afterwards.
template <GrFormat FORMAT>
void EncodeFromArgb(u8 * block, u32 pixels[BLOCK_TEXELS]) {
    // Red moves to alpha, and the red channel gets the same value in each texel, so that only
    // green and blue vary in the colour half: 0xFF803456 becomes 0x80803456.
    if constexpr (FORMAT == DXTN)
        for (u32 i = 0; i < BLOCK_TEXELS; i++)
            pixels[i] = (pixels[i] & 0xFF0000) << 8 | 0x800000 | (pixels[i] & 0xFFFF);
    ImgDxtEncodeBlock(block, pixels, ImgDxtGetCoding(FORMAT));
}

// The pitch of a block image already spans a whole row of blocks, hence 1, while a pixel image
// must advance by 4 pitches.
constexpr u32 PIXEL_ROWS = 4, BLOCK_ROWS = 1;  // rows of the image per row of blocks

template <class Visit>  // Visit(dest, source, area): first byte or pixel of the block, and its size in pixels
void ForEachBlock(const ImgConversion & conversion, u32 destStep, u32 sourceStep, u32 destRows,
                  u32 sourceRows, Visit visit) {
    for (u32 y = 0; y < CountBlocks(conversion.dims.y); y++) {
        u8 * dest = conversion.destBits + y * destRows * conversion.destPitch;
        const u8 * source = conversion.sourceBits + y * sourceRows * conversion.sourcePitch;
        // The steps are bytes per block. The area shrinks at the right and bottom edges: with a
        // width of 6, the second column gets min(6 - 4, 4) = 2 pixels. It is at least 1 x 1.
        for (u32 x = 0; x < CountBlocks(conversion.dims.x); x++, dest += destStep, source += sourceStep)
            visit(dest, source,
                  Coord2u{std::min(conversion.dims.x - 4 * x, 4u), std::min(conversion.dims.y - 4 * y, 4u)});
    }
}

// Converts blocks to pixels.
template <GrFormat DEST, GrFormat SOURCE>
void DecodeBlocks(const ImgConversion & conversion) {
    using Dest = ImgPixel<DEST>;
    ForEachBlock(conversion, 4 * Dest::BYTES, BlockBytes(SOURCE), PIXEL_ROWS, BLOCK_ROWS,
                 [&](u8 * dest, const u8 * source, Coord2u area) {
                     u32 pixels[BLOCK_TEXELS];
                     DecodeToArgb<SOURCE>(pixels, source);
                     // The block has 16 texels, but only those inside the image are written, since
                     // the destination may have no room for the others.
                     for (u32 y = 0; y < area.y; y++)
                         for (u32 x = 0; x < area.x; x++)
                             Dest::Write(dest + y * conversion.destPitch + x * Dest::BYTES, pixels[4 * y + x],
                                         conversion.inversePalette);
                 });
}

// Converts blocks to ARGB 8888, complete blocks with SIMD.
template <GrFormat SOURCE>
void DecodeSimd(const ImgConversion & conversion) {
    // Complete blocks only: a width of 10 gives 2 columns and leaves 2 pixels for DecodeBlocks.
    u32 columns = conversion.dims.x / 4;
    for (u32 y = 0; y < conversion.dims.y; y += 4) {
        // A copy that describes just this row of blocks. Moving its pointers and reducing its
        // width lets DecodeBlocks continue where SIMD stopped.
        ImgConversion row = conversion;
        row.destBits += y * conversion.destPitch;
        row.sourceBits += y / 4 * conversion.sourcePitch;
        row.dims.y = std::min(conversion.dims.y - y, 4u);
        // SIMD is used for four full rows only. A lower last row, or one that the SIMD decoder
        // declines by returning false, goes to DecodeBlocks at its full width.
        if (row.dims.y == 4 &&
            ImgSimdDecodeDxt(SOURCE, row.destBits, conversion.destPitch, row.sourceBits, columns)) {
            // Four ARGB pixels take 16 bytes: after 2 columns the destination has moved by 32
            // bytes and the width has dropped by 8.
            row.destBits += columns * 16;
            row.sourceBits += columns * BlockBytes(SOURCE);
            row.dims.x -= columns * 4;
        }
        if (row.dims.x) DecodeBlocks<ARGB, SOURCE>(row);
    }
}

// Reads the pixels of a block. Beyond the edge of the image it repeats the last pixel, so that the encoder sees no
// additional colours.
template <GrFormat SOURCE>
void ReadBlockPixels(u32 pixels[BLOCK_TEXELS], const u8 * source, usize pitch, Coord2u area) {
    // The area is at least 1 x 1, so the first texel replaces this 0 before it is used. With an
    // area of 2 x 1, the first row becomes p0 p1 p1 p1 and the other rows are all p1.
    u32 lastPixel = 0;
    for (u32 y = 0; y < 4; y++)
        for (u32 x = 0; x < 4; x++) {
            if (x < area.x && y < area.y)
                lastPixel =
                    ImgPixel<SOURCE>::Read(source + y * pitch + x * ImgPixel<SOURCE>::BYTES, IMG_NO_PALETTE);
            pixels[4 * y + x] = lastPixel;
        }
}

// Converts pixels to blocks.
template <GrFormat DEST, GrFormat SOURCE>
void EncodeBlocks(const ImgConversion & conversion) {
    ForEachBlock(conversion, BlockBytes(DEST), 4 * ImgPixel<SOURCE>::BYTES, BLOCK_ROWS, PIXEL_ROWS,
                 [&](u8 * dest, const u8 * source, Coord2u area) {
                     u32 pixels[BLOCK_TEXELS];
                     ReadBlockPixels<SOURCE>(pixels, source, conversion.sourcePitch, area);
                     EncodeFromArgb<DEST>(dest, pixels);
                 });
}

// --- Combining with the destination ------------------------------------------------------------------

template <u32 FLAGS>
u32 CombineColors(u32 sourceColor, u32 destColor) {
    constexpr u32 RGB = 0x00FFFFFF;
    // FLAGS must equal one of these five cases exactly. In this order, they are the constants
    // BLEND, SET_COLOR, SET_ALPHA, BLEND_COLOR and BLEND_ALPHA below.
    if constexpr (FLAGS == GR_BLT_ALPHA_BLEND) return ImgBlend(sourceColor, destColor);
    if constexpr (FLAGS == GR_BLT_PRESERVE_DEST_ALPHA) return (sourceColor & RGB) | (destColor & ~RGB);
    if constexpr (FLAGS == GR_BLT_PRESERVE_DEST_RGB) return (sourceColor & ~RGB) | (destColor & RGB);
    if constexpr (FLAGS == (GR_BLT_ALPHA_BLEND | GR_BLT_PRESERVE_DEST_ALPHA))
        return ImgBlendColor(sourceColor, destColor) | (destColor & ~RGB);
    // Here blending means keeping the larger alpha. The masks leave only the top byte, so this
    // compares alphas: 0x40 over 0xC0 keeps 0xC0.
    if constexpr (FLAGS == (GR_BLT_ALPHA_BLEND | GR_BLT_PRESERVE_DEST_RGB))
        return std::max(sourceColor & ~RGB, destColor & ~RGB) | (destColor & RGB);
}

// Decodes the destination block, combines the pixels inside the image and encodes the block again.
// Texels beyond the edge keep their decoded colours. As the whole block is compressed again,
// pixels that the source leaves alone can still change slightly.
template <GrFormat DEST, GrFormat SOURCE, u32 FLAGS>
void CombinePixels(const ImgConversion & conversion) {
    ForEachBlock(conversion, BlockBytes(DEST), 4 * ImgPixel<SOURCE>::BYTES, BLOCK_ROWS, PIXEL_ROWS,
                 [&](u8 * dest, const u8 * source, Coord2u area) {
                     u32 pixels[BLOCK_TEXELS];
                     DecodeToArgb<DEST>(pixels, dest);
                     for (u32 y = 0; y < area.y; y++)
                         for (u32 x = 0; x < area.x; x++) {
                             const u8 * pixel =
                                 source + y * conversion.sourcePitch + x * ImgPixel<SOURCE>::BYTES;
                             u32 & destColor = pixels[4 * y + x];
                             destColor = CombineColors<FLAGS>(ImgPixel<SOURCE>::Read(pixel, IMG_NO_PALETTE),
                                                              destColor);
                         }
                     EncodeFromArgb<DEST>(dest, pixels);
                 });
}

// Blends ARGB 8888 pixels into blocks, complete blocks with SIMD.
template <GrFormat DEST>
void BlendSimd(const ImgConversion & conversion) {
    // 8 blocks are 32 pixels, so the buffer below has 4 rows of 128 bytes.
    constexpr u32 GROUP_BLOCKS = 8;
    for (u32 y = 0; y < conversion.dims.y; y += 4) {
        ImgConversion row = conversion;
        row.destBits += y / 4 * conversion.destPitch;
        row.sourceBits += y * conversion.sourcePitch;
        row.dims.y = std::min(conversion.dims.y - y, 4u);
        // A width of 70 gives two groups of 32 pixels and leaves 6 pixels for CombinePixels.
        while (row.dims.y == 4 && row.dims.x >= 4 * GROUP_BLOCKS) {
            u32 texels[4][4 * GROUP_BLOCKS];
            u8 * bits = reinterpret_cast<u8 *>(texels);
            // The loop can end at any group: nothing of this one has been written yet, and the
            // pointers and the width describe exactly what remains of the row.
            if (!ImgSimdDecodeDxt(DEST, bits, sizeof texels[0], row.destBits, GROUP_BLOCKS)) break;
            for (u32 i = 0; i < 4; i++)
                ImgSimdBlendArgb(bits + i * sizeof texels[0], row.sourceBits + i * conversion.sourcePitch,
                                 4 * GROUP_BLOCKS);
            for (u32 block = 0; block < GROUP_BLOCKS; block++, row.destBits += BlockBytes(DEST)) {
                u32 blockTexels[BLOCK_TEXELS];
                // Collects the 4 x 4 texels of one block from the four long rows: for block 2, i =
                // 5 reads texels[1][9].
                for (u32 i = 0; i < BLOCK_TEXELS; i++) blockTexels[i] = texels[i / 4][block * 4 + i % 4];
                EncodeFromArgb<DEST>(row.destBits, blockTexels);
            }
            row.sourceBits += 4 * GROUP_BLOCKS * sizeof(u32);
            row.dims.x -= 4 * GROUP_BLOCKS;
        }
        // Takes the columns after the last group, or the whole row if it is lower than 4 pixels or
        // SIMD declined it.
        if (row.dims.x) CombinePixels<DEST, ARGB, GR_BLT_ALPHA_BLEND>(row);
    }
}

// Replaces only the alpha half.
template <GrFormat DEST>
void EncodeAlphaOfPixels(const ImgConversion & conversion) {
    ForEachBlock(conversion, BlockBytes(DEST), 4 * sizeof(u32), BLOCK_ROWS, PIXEL_ROWS,
                 [&](u8 * dest, const u8 * source, Coord2u area) {
                     u32 pixels[BLOCK_TEXELS];
                     ReadBlockPixels<ARGB>(pixels, source, conversion.sourcePitch, area);
                     // The alpha half is the first 8 bytes, so the colours behind it keep their
                     // exact bits. At the edge, the repeated pixels supply the alpha of the
                     // missing texels.
                     MemStore(dest, HasExplicitAlpha(DEST) ? ImgDxtEncodeAlpha4(pixels)
                                                           : ImgDxtEncodeAlpha8(pixels));
                 });
}

// --- Blocks to blocks --------------------------------------------------------------------------------

enum class Opacity {
    TRANSPARENT,
    // Also covers a uniform alpha between 0 and 255, and blocks that a quick test cannot decide.
    MIXED,
    OPAQUE
};

// Most blocks are completely opaque or transparent, and need not be decoded.
template <GrFormat FORMAT>
Opacity GetOpacity(const u8 * block) {
    if constexpr (FORMAT == DXT1) {
        ImgDxtColorHalf colorHalf = LoadColors(block, DXT1);
        // This order of the endpoints selects four colours, none of which is transparent.
        if (colorHalf.color0 > colorHalf.color1) return Opacity::OPAQUE;
        // In the other order, index 3 is transparent. A block that never uses it counts as MIXED
        // too, which costs a decode but does not change the result.
        return colorHalf.indices == IMG_DXT_ALL_INDICES_3 ? Opacity::TRANSPARENT : Opacity::MIXED;
    }
    u64 alphaHalf = MemLoad<u64>(block);
    if constexpr (HasExplicitAlpha(FORMAT))
        return alphaHalf == 0               ? Opacity::TRANSPARENT
               : alphaHalf == ALPHA4_OPAQUE ? Opacity::OPAQUE
                                            : Opacity::MIXED;
    // Only 0 and 255 allow a shortcut. Any other result means that the texels must be looked at
    // one by one.
    u32 alpha = ImgDxtGetUniformAlpha(alphaHalf);
    return alpha == 0 ? Opacity::TRANSPARENT : alpha == 255 ? Opacity::OPAQUE : Opacity::MIXED;
}

// In 16-byte blocks index 3 is always a colour, but in three-colour blocks of DXT1 it is transparent. There, index 2
// is the same colour, so it replaces index 3.
ImgDxtColorHalf ToDxt1Colors(ImgDxtColorHalf colorHalf) {
    // Works on all 16 indices at once: the high bit of each index, moved down, clears its low bit.
    // So 3 (binary 11) becomes 2 (binary 10), while 0, 1 and 2 stay.
    if (colorHalf.color0 <= colorHalf.color1) colorHalf.indices &= ~(colorHalf.indices >> 1 & LOW_INDEX_BITS);
    return colorHalf;
}

// The opposite of ToDxt1Colors. 16-byte blocks have no three-colour mode, so the endpoints are swapped. Returns false
// if the block uses the middle colour, which then has no index: encode the block again.
bool TryUseFourColors(ImgDxtColorHalf * colorHalf) {
    // Already in the four-colour order, in which endpoints and indices mean the same in a 16-byte
    // block.
    if (colorHalf->color0 > colorHalf->color1) return true;
    // Both masks hold one bit per texel, at the place of the low bit of its index, so they can be
    // combined directly.
    u32 highBits = colorHalf->indices >> 1 & LOW_INDEX_BITS;
    u32 lowBits = colorHalf->indices & LOW_INDEX_BITS;
    // A high bit without the low bit is index 2, the middle colour.
    bool usesMiddleColor = (highBits & ~lowBits) != 0;
    // Must come before the return for the middle colour: with equal endpoints the middle colour is
    // the same as well, so index 0 serves all texels and the block need not be encoded again.
    if (colorHalf->color0 == colorHalf->color1) {
        colorHalf->indices = 0;
        return true;
    }
    if (usesMiddleColor) return false;
    std::swap(colorHalf->color0, colorHalf->color1);
    // The swap exchanges indices 0 and 1. Index 3 has both bits set and ends as 0, so the old
    // indices 0, 1 and 3 become 1, 0 and 0.
    colorHalf->indices =
        ~(lowBits | highBits) & LOW_INDEX_BITS;  // the old index 0; transparent pixels may have any colour
    return true;
}

// The fallback for blocks whose halves cannot be reused. It is slower and compresses the colours a
// second time.
template <GrFormat DEST, GrFormat SOURCE>
void ReencodeBlock(u8 * dest, const u8 * source) {
    u32 pixels[BLOCK_TEXELS];
    DecodeToArgb<SOURCE>(pixels, source);
    EncodeFromArgb<DEST>(dest, pixels);
}

// Keeps the DXT1 colours where it can and puts an alpha half in front of them. A block in the
// four-colour order is opaque and gets the constant alpha without being decoded.
template <GrFormat DEST>
void Dxt1ToAlphaFormat(u8 * dest, const u8 * source) {
    ImgDxtColorHalf colorHalf = LoadColors(source, DXT1);
    u64 alpha = HasExplicitAlpha(DEST) ? ALPHA4_OPAQUE : ALPHA8_OPAQUE;
    // In this order texels can be transparent, so the alpha half is made from the pixels. If the
    // colours cannot be kept, ReencodeBlock writes both halves.
    if (colorHalf.color0 <= colorHalf.color1) {
        if (!TryUseFourColors(&colorHalf)) return ReencodeBlock<DEST, DXT1>(dest, source);
        u32 pixels[BLOCK_TEXELS];
        // Decodes the source and not colorHalf, where TryUseFourColors has already replaced the
        // transparent index 3.
        DecodeToArgb<DXT1>(pixels, source);
        alpha = HasExplicitAlpha(DEST) ? ImgDxtEncodeAlpha4(pixels) : ImgDxtEncodeAlpha8(pixels);
    }
    MemStore(dest, alpha);
    StoreColors(dest, DEST, colorHalf);
}

void Dxt3ToDxt1(u8 * dest, const u8 * source) {
    ImgDxtColorHalf colorHalf = LoadColors(source, DXT3);
    switch (GetOpacity<DXT3>(source)) {
    case Opacity::TRANSPARENT:
        // Equal endpoints select the three-colour mode, the only one in which index 3 is
        // transparent.
        return StoreColors(dest, DXT1, {colorHalf.color0, colorHalf.color0, IMG_DXT_ALL_INDICES_3});
    case Opacity::OPAQUE: return StoreColors(dest, DXT1, ToDxt1Colors(colorHalf));
    // DXT1 texels are either opaque or transparent, so partial alpha has to be encoded anew from
    // the pixels.
    case Opacity::MIXED: return ReencodeBlock<DXT1, DXT3>(dest, source);
    }
}

// The alpha half of DXTL stores brightness.
void DxtlToDxt1(u8 * dest, const u8 * source) {
    // 1 is greater than 0, which selects the four-colour mode, so the black block is opaque.
    constexpr ImgDxtColorHalf BLACK = {1, 0, 0x55555555};  // all texels have the second colour, 0
    switch (GetOpacity<DXTL>(source)) {
    case Opacity::TRANSPARENT: return StoreColors(dest, DXT1, BLACK);
    // Full brightness leaves the colours as they are, so no texel has to be multiplied.
    case Opacity::OPAQUE: return StoreColors(dest, DXT1, ToDxt1Colors(LoadColors(source, DXTL)));
    case Opacity::MIXED: return ReencodeBlock<DXT1, DXTL>(dest, source);
    }
}

// The interpolated alpha must be expanded to 16 texels before each can be reduced to 4 bits. The
// colours in the buffer stay unused, as only the alpha half is encoded.
u64 Alpha8ToAlpha4(u64 alphaHalf) {
    u32 pixels[BLOCK_TEXELS] = {};
    ImgDxtDecodeAlpha8(pixels, alphaHalf);
    return ImgDxtEncodeAlpha4(pixels);
}

// The colour halves have the same layout and offset, so they are copied bit for bit, and only
// alpha loses precision.
void Dxt5ToDxt3(u8 * dest, const u8 * source) {
    MemStore(dest, Alpha8ToAlpha4(MemLoad<u64>(source)));
    StoreColors(dest, DXT3, LoadColors(source, DXT5));
}

// A DXTA block is laid out like the alpha half of DXT5, so it is copied unchanged. All colour
// indices are 0 and select the first endpoint, 0xFFFF, which is white.
void DxtaToDxt5(u8 * dest, const u8 * source) {
    constexpr ImgDxtColorHalf WHITE = {0xFFFF, 0xFFFE, 0};
    MemStore(dest, MemLoad<u64>(source));
    StoreColors(dest, DXT5, WHITE);
}

// Only for formats that code alpha in the same way, such as DXTA and DXT5. The colour half of the
// destination is kept.
void CopyAlphaHalf(u8 * dest, const u8 * source) { MemStore(dest, MemLoad<u64>(source)); }
// For interpolated alpha going to 4-bit alpha, as from DXTA to DXT3. Keeps the colours too.
void ConvertAlphaHalf(u8 * dest, const u8 * source) { MemStore(dest, Alpha8ToAlpha4(MemLoad<u64>(source))); }

// Combines all 16 texels, also those beyond the edge of the image, since both blocks have them.
// The destination is read completely before it is written.
template <GrFormat DEST, GrFormat SOURCE, u32 FLAGS>
void DecodeAndCombineBlock(u8 * dest, const u8 * source) {
    u32 sourceColor[BLOCK_TEXELS];
    u32 destColor[BLOCK_TEXELS];
    DecodeToArgb<SOURCE>(sourceColor, source);
    DecodeToArgb<DEST>(destColor, dest);
    for (u32 i = 0; i < BLOCK_TEXELS; i++) destColor[i] = CombineColors<FLAGS>(sourceColor[i], destColor[i]);
    EncodeFromArgb<DEST>(dest, destColor);
}

// Copies the halves of an opaque source block that the flags allow to change. Returns false if that would not give
// the same result as combining the pixels.
template <GrFormat DEST, GrFormat SOURCE, u32 FLAGS>
bool TryOverwriteBlock(u8 * dest, const u8 * source) {
    constexpr bool KEEPS_ALPHA = FLAGS & GR_BLT_PRESERVE_DEST_ALPHA;
    constexpr bool KEEPS_COLOR = FLAGS & GR_BLT_PRESERVE_DEST_RGB;
    // This case keeps the larger alpha, and the source is opaque, so the result is 255 everywhere
    // and the alpha half can be copied.
    if constexpr (KEEPS_COLOR) {
        CopyAlphaHalf(dest, source);
        return true;
    }
    // In these formats the colours depend on the preserved alpha.
    if constexpr (KEEPS_ALPHA && (DEST == DXT1 || IsPremultiplied(DEST)))
        if (GetOpacity<DEST>(dest) != Opacity::OPAQUE) return false;
    // Needs the same alpha coding in both formats. The table pairs equal formats or DXT3 with DXT2
    // here. DXT1 has no alpha half to fill.
    if constexpr (!KEEPS_ALPHA && DEST != DXT1) CopyAlphaHalf(dest, source);
    ImgDxtColorHalf colorHalf = LoadColors(source, SOURCE);
    // A DXT1 destination must not receive index 3 in the three-colour order, or opaque texels
    // would become transparent.
    StoreColors(dest, DEST, DEST == DXT1 ? ToDxt1Colors(colorHalf) : colorHalf);
    return true;
}

// Tries the cheap ways first. Use it only with flags that include blending: there a transparent
// source changes nothing, while with SET_COLOR it would still replace the colours.
template <GrFormat DEST, GrFormat SOURCE, u32 FLAGS>
void CombineBlock(u8 * dest, const u8 * source) {
    Opacity opacity = GetOpacity<SOURCE>(source);
    if (opacity == Opacity::TRANSPARENT) return;
    if (opacity == Opacity::OPAQUE && TryOverwriteBlock<DEST, SOURCE, FLAGS>(dest, source)) return;
    DecodeAndCombineBlock<DEST, SOURCE, FLAGS>(dest, source);
}

// If both blocks are opaque, alpha is already equal and the destination keeps its exact bits.
// Otherwise the whole block is encoded again, as DXT1 keeps transparency in the colour indices.
void Dxt1AlphaToDxt1(u8 * dest, const u8 * source) {
    if (GetOpacity<DXT1>(source) == Opacity::OPAQUE && GetOpacity<DXT1>(dest) == Opacity::OPAQUE) return;
    DecodeAndCombineBlock<DXT1, DXT1, GR_BLT_PRESERVE_DEST_RGB>(dest, source);
}

// --- The table ---------------------------------------------------------------------------------------

template <GrFormat DEST, GrFormat SOURCE, void (*CONVERT)(u8 *, const u8 *)>
void ConvertBlocks(const ImgConversion & conversion) {
    // Both images consist of blocks, so each advances by one pitch. The area is ignored: edge
    // blocks are stored completely and are converted completely.
    ForEachBlock(conversion, BlockBytes(DEST), BlockBytes(SOURCE), 1, 1,
                 [](u8 * dest, const u8 * source, Coord2u) { CONVERT(dest, source); });
}

template <GrFormat FORMAT>
void CopyBlocks(const ImgConversion & conversion) {
    // A DXT1 image 10 pixels wide has 3 blocks of 8 bytes, so 24 bytes are copied per row of
    // blocks.
    ImgCopyRows(conversion, usize{CountBlocks(conversion.dims.x)} * BlockBytes(FORMAT),
                CountBlocks(conversion.dims.y));
}

constexpr u32 BLEND = GR_BLT_ALPHA_BLEND;
constexpr u32 BLEND_COLOR = GR_BLT_ALPHA_BLEND | GR_BLT_PRESERVE_DEST_ALPHA;
constexpr u32 BLEND_ALPHA = GR_BLT_ALPHA_BLEND | GR_BLT_PRESERVE_DEST_RGB;
// Without blending, the source replaces colour or alpha even where it is transparent.
constexpr u32 SET_COLOR = GR_BLT_PRESERVE_DEST_ALPHA;
constexpr u32 SET_ALPHA = GR_BLT_PRESERVE_DEST_RGB;

template <GrFormat F>
constexpr ImgConverter COPY = {F, F, 0, CopyBlocks<F>};
template <GrFormat D, GrFormat S>
constexpr ImgConverter DECODE = {D, S, 0, DecodeBlocks<D, S>};
template <GrFormat D, GrFormat S>
constexpr ImgConverter ENCODE = {D, S, 0, EncodeBlocks<D, S>};
template <GrFormat D, GrFormat S, u32 FLAGS>
constexpr ImgConverter COMBINE_PIXELS = {D, S, FLAGS, CombinePixels<D, S, FLAGS>};
template <GrFormat D, GrFormat S, u32 FLAGS>
constexpr ImgConverter COMBINE_BLOCKS = {D, S, FLAGS, ConvertBlocks<D, S, CombineBlock<D, S, FLAGS>>};

// Each of the eight block formats can be decoded to and encoded from ARGB 8888 with flags 0, so
// that a pair without an entry of its own can be converted in two passes. Blending DXTA or DXTL
// onto itself is a plain copy. A new entry with COMBINE_BLOCKS needs flags that include blending.
constexpr ImgConverter CONVERTERS[] = {
    COPY<DXT1>,
    COPY<DXT2>,
    COPY<DXT3>,
    COPY<DXT4>,
    COPY<DXT5>,
    COPY<DXTA>,
    COPY<DXTL>,
    COPY<DXTN>,
    {ARGB, DXT1, 0, DecodeSimd<DXT1>},
    DECODE<ARGB, DXT2>,
    {ARGB, DXT3, 0, DecodeSimd<DXT3>},
    DECODE<ARGB, DXT4>,
    {ARGB, DXT5, 0, DecodeSimd<DXT5>},
    DECODE<ARGB, DXTA>,
    DECODE<ARGB, DXTL>,
    DECODE<ARGB, DXTN>,
    ENCODE<DXT1, ARGB>,
    ENCODE<DXT2, ARGB>,
    ENCODE<DXT3, ARGB>,
    ENCODE<DXT4, ARGB>,
    ENCODE<DXT5, ARGB>,
    ENCODE<DXTA, ARGB>,
    ENCODE<DXTL, ARGB>,
    ENCODE<DXTN, ARGB>,
    ENCODE<DXT5, GR_FORMAT_ARGB4444>,
    DECODE<GR_FORMAT_RGB565, DXT1>,
    DECODE<GR_FORMAT_RGB565, DXTL>,
    DECODE<GR_FORMAT_L8, DXT1>,
    DECODE<GR_FORMAT_A8, DXT1>,
    DECODE<GR_FORMAT_ARGB1555, DXT1>,
    DECODE<GR_FORMAT_ARGB4444, DXT2>,
    DECODE<GR_FORMAT_ARGB4444, DXT3>,
    DECODE<GR_FORMAT_ARGB4444, DXT4>,
    DECODE<GR_FORMAT_ARGB4444, DXT5>,
    DECODE<GR_FORMAT_ARGB4444, DXTA>,
    {DXT1, DXT3, 0, ConvertBlocks<DXT1, DXT3, Dxt3ToDxt1>},
    {DXT1, DXTL, 0, ConvertBlocks<DXT1, DXTL, DxtlToDxt1>},
    {DXT3, DXT1, 0, ConvertBlocks<DXT3, DXT1, Dxt1ToAlphaFormat<DXT3>>},
    {DXT3, DXT5, 0, ConvertBlocks<DXT3, DXT5, Dxt5ToDxt3>},
    {DXT5, DXT1, 0, ConvertBlocks<DXT5, DXT1, Dxt1ToAlphaFormat<DXT5>>},
    {DXT5, DXTA, 0, ConvertBlocks<DXT5, DXTA, DxtaToDxt5>},

    COMBINE_BLOCKS<DXT1, DXT1, BLEND>,
    COMBINE_BLOCKS<DXT2, DXT2, BLEND>,
    COMBINE_BLOCKS<DXT3, DXT3, BLEND>,
    COMBINE_BLOCKS<DXT4, DXT4, BLEND>,
    COMBINE_BLOCKS<DXT5, DXT5, BLEND>,
    {DXTA, DXTA, BLEND, CopyBlocks<DXTA>},
    {DXTL, DXTL, BLEND, CopyBlocks<DXTL>},
    {DXT1, ARGB, BLEND, BlendSimd<DXT1>},
    COMBINE_PIXELS<DXT2, ARGB, BLEND>,
    {DXT3, ARGB, BLEND, BlendSimd<DXT3>},
    COMBINE_PIXELS<DXT4, ARGB, BLEND>,
    {DXT5, ARGB, BLEND, BlendSimd<DXT5>},
    COMBINE_PIXELS<DXTA, ARGB, BLEND>,
    COMBINE_PIXELS<DXTL, ARGB, BLEND>,
    COMBINE_PIXELS<DXT5, GR_FORMAT_ARGB4444, BLEND>,
    COMBINE_BLOCKS<DXT1, DXT2, BLEND>,
    COMBINE_BLOCKS<DXT1, DXT3, BLEND>,
    COMBINE_BLOCKS<DXT3, DXT2, BLEND>,

    COMBINE_PIXELS<DXT1, ARGB, SET_COLOR>,

    COMBINE_BLOCKS<DXT1, DXT1, BLEND_COLOR>,
    COMBINE_BLOCKS<DXT2, DXT2, BLEND_COLOR>,
    COMBINE_BLOCKS<DXT3, DXT3, BLEND_COLOR>,
    COMBINE_BLOCKS<DXT4, DXT4, BLEND_COLOR>,
    COMBINE_BLOCKS<DXT5, DXT5, BLEND_COLOR>,
    COMBINE_PIXELS<DXT1, ARGB, BLEND_COLOR>,
    COMBINE_PIXELS<DXT2, ARGB, BLEND_COLOR>,
    COMBINE_PIXELS<DXT3, ARGB, BLEND_COLOR>,
    COMBINE_PIXELS<DXT4, ARGB, BLEND_COLOR>,
    COMBINE_PIXELS<DXT5, ARGB, BLEND_COLOR>,
    COMBINE_PIXELS<DXTA, ARGB, BLEND_COLOR>,
    COMBINE_PIXELS<DXTL, ARGB, BLEND_COLOR>,
    COMBINE_BLOCKS<DXT1, DXT5, BLEND_COLOR>,
    COMBINE_BLOCKS<DXT3, DXT2, BLEND_COLOR>,

    {DXT1, DXT1, SET_ALPHA, ConvertBlocks<DXT1, DXT1, Dxt1AlphaToDxt1>},
    {DXT3, DXT3, SET_ALPHA, ConvertBlocks<DXT3, DXT3, CopyAlphaHalf>},
    {DXT5, DXT5, SET_ALPHA, ConvertBlocks<DXT5, DXT5, CopyAlphaHalf>},
    COMBINE_PIXELS<DXT1, ARGB, SET_ALPHA>,
    {DXT3, ARGB, SET_ALPHA, EncodeAlphaOfPixels<DXT3>},
    {DXT5, ARGB, SET_ALPHA, EncodeAlphaOfPixels<DXT5>},
    {DXT3, DXTA, SET_ALPHA, ConvertBlocks<DXT3, DXTA, ConvertAlphaHalf>},
    {DXT5, DXTA, SET_ALPHA, ConvertBlocks<DXT5, DXTA, CopyAlphaHalf>},

    COMBINE_BLOCKS<DXT5, DXT5, BLEND_ALPHA>,
};

// Built at compile time, so it is ready before any code asks for a converter.
constexpr ImgConverterIndex INDEX(CONVERTERS);

}  // namespace

// The flags must match an entry exactly: a converter for flags 0 is not found when blending is
// requested. The caller in imgblt.cpp takes null as no direct converter and tries the way through
// ARGB 8888.
ImgConvertProc ImgFindBlockConverter(GrFormat destFormat, GrFormat sourceFormat, u32 bltFlags) {
    return INDEX.Find(destFormat, sourceFormat, bltFlags);
}
