#include "engine/gr/img/imgblt.h"
#include "engine/gr/img/imgconv.h"
#include "engine/gr/img/imgdxt.h"
#include "engine/gr/img/imgpixel.h"
#include "engine/gr/img/imgwide.h"

namespace {

constexpr u32 TEXELS = 16;
constexpr u32 ALL_INDICES_3 = 0xFFFFFFFF;
constexpr u64 ALPHA4_OPAQUE = 0xFFFFFFFFFFFFFFFF;
constexpr u64 ALPHA8_OPAQUE = 0xFFFFFFFFFFFFFFFF;  // end values 255, every index 7

constexpr GrFormat DXT1 = GR_FORMAT_DXT1, DXT2 = GR_FORMAT_DXT2, DXT3 = GR_FORMAT_DXT3, DXT4 = GR_FORMAT_DXT4,
                   DXT5 = GR_FORMAT_DXT5, DXTA = GR_FORMAT_DXTA, DXTL = GR_FORMAT_DXTL, DXTN = GR_FORMAT_DXTN,
                   ARGB = GR_FORMAT_ARGB8888;

constexpr u32 BlockBytes(GrFormat format) { return format == DXT1 || format == DXTA ? 8 : 16; }
constexpr bool HasExplicitAlpha(GrFormat format) { return format == DXT2 || format == DXT3; }
constexpr bool IsPremultiplied(GrFormat format) { return format == DXT2 || format == DXT4; }

u32 BlocksAcross(u32 pixels) { return (pixels + 3) / 4; }

ImgDxtColorHalf LoadColors(const u8 * block, GrFormat format) {
    return MemLoad<ImgDxtColorHalf>(block + BlockBytes(format) - sizeof(ImgDxtColorHalf));
}
void StoreColors(u8 * block, GrFormat format, const ImgDxtColorHalf & half) {
    MemStore(block + BlockBytes(format) - sizeof half, half);
}

// ---- Blocks and ARGB 8888 ----

template <GrFormat FORMAT>
void DecodeToArgb(u32 pixels[TEXELS], const u8 * block) {
    ImgDxtDecodeBlock(pixels, block, ImgDxtGetCoding(FORMAT));
    if constexpr (FORMAT == DXTA)
        for (u32 i = 0; i < TEXELS; i++) pixels[i] |= 0xFFFFFF;
    if constexpr (FORMAT == DXTN)  // red lies in the alpha half
        for (u32 i = 0; i < TEXELS; i++)
            pixels[i] = 0xFF000000 | (pixels[i] >> 8 & 0xFF0000) | (pixels[i] & 0xFFFF);
}

template <GrFormat FORMAT>
void EncodeFromArgb(u8 * block, u32 pixels[TEXELS]) {
    if constexpr (FORMAT == DXTN)
        for (u32 i = 0; i < TEXELS; i++)
            pixels[i] = (pixels[i] & 0xFF0000) << 8 | 0x800000 | (pixels[i] & 0xFFFF);
    ImgDxtEncodeBlock(block, pixels, ImgDxtGetCoding(FORMAT));
}

template <class Visit>  // Visit(dest, source) with the addresses of a block's first byte or pixel
void ForEachBlock(const ImgConversion & c, u32 destStep, u32 sourceStep, u32 destRows, u32 sourceRows,
                  Visit visit) {
    for (u32 y = 0; y < BlocksAcross(c.dims.y); y++) {
        u8 * dest = c.destBits + y * destRows * c.destPitch;
        const u8 * source = c.sourceBits + y * sourceRows * c.sourcePitch;
        for (u32 x = 0; x < BlocksAcross(c.dims.x); x++, dest += destStep, source += sourceStep)
            visit(dest, source, Coord2u{std::min(c.dims.x - 4 * x, 4u), std::min(c.dims.y - 4 * y, 4u)});
    }
}

template <GrFormat DEST, GrFormat SOURCE>  // blocks to pixels
void Decode(const ImgConversion & c) {
    using Dest = ImgPixel<DEST>;
    ForEachBlock(
        c, 4 * Dest::BYTES, BlockBytes(SOURCE), 4, 1, [&](u8 * dest, const u8 * source, Coord2u covered) {
            u32 pixels[TEXELS];
            DecodeToArgb<SOURCE>(pixels, source);
            for (u32 y = 0; y < covered.y; y++)
                for (u32 x = 0; x < covered.x; x++)
                    Dest::Write(dest + y * c.destPitch + x * Dest::BYTES, pixels[4 * y + x], c.inverse);
        });
}

template <GrFormat SOURCE>  // the same, with whole blocks in groups
void DecodeWide(const ImgConversion & c) {
    u32 across = c.dims.x / 4;
    for (u32 y = 0; y < c.dims.y; y += 4) {
        ImgConversion row = c;
        row.destBits += y * c.destPitch;
        row.sourceBits += y / 4 * c.sourcePitch;
        row.dims.y = std::min(c.dims.y - y, 4u);
        if (row.dims.y == 4 && ImgWideDecodeDxt(SOURCE, row.destBits, c.destPitch, row.sourceBits, across)) {
            row.destBits += across * 16;
            row.sourceBits += across * BlockBytes(SOURCE);
            row.dims.x -= across * 4;
        }
        if (row.dims.x) Decode<ARGB, SOURCE>(row);
    }
}

// Beyond the edge of the image the last pixel before goes on, so that no foreign colour spoils the block.
template <GrFormat SOURCE>
void Gather(u32 pixels[TEXELS], const u8 * source, usize pitch, Coord2u covered) {
    u32 last = 0;
    for (u32 y = 0; y < 4; y++)
        for (u32 x = 0; x < 4; x++) {
            if (x < covered.x && y < covered.y)
                last = ImgPixel<SOURCE>::Read(source + y * pitch + x * ImgPixel<SOURCE>::BYTES, nullptr);
            pixels[4 * y + x] = last;
        }
}

template <GrFormat DEST, GrFormat SOURCE>  // pixels to blocks
void Encode(const ImgConversion & c) {
    ForEachBlock(c, BlockBytes(DEST), 4 * ImgPixel<SOURCE>::BYTES, 1, 4,
                 [&](u8 * dest, const u8 * source, Coord2u covered) {
                     u32 pixels[TEXELS];
                     Gather<SOURCE>(pixels, source, c.sourcePitch, covered);
                     EncodeFromArgb<DEST>(dest, pixels);
                 });
}

// ---- Mixing into what the destination holds ----

template <u32 FLAGS>
u32 Mix(u32 over, u32 under) {
    constexpr u32 RGB = 0x00FFFFFF;
    if constexpr (FLAGS == GR_BLT_ALPHA_BLEND) return ImgBlend(over, under);
    if constexpr (FLAGS == GR_BLT_PRESERVE_DEST_ALPHA) return (over & RGB) | (under & ~RGB);
    if constexpr (FLAGS == GR_BLT_PRESERVE_DEST_RGB) return (over & ~RGB) | (under & RGB);
    if constexpr (FLAGS == (GR_BLT_ALPHA_BLEND | GR_BLT_PRESERVE_DEST_ALPHA))
        return ImgBlendColor(over, under) | (under & ~RGB);
    if constexpr (FLAGS == (GR_BLT_ALPHA_BLEND | GR_BLT_PRESERVE_DEST_RGB))
        return std::max(over & ~RGB, under & ~RGB) | (under & RGB);
}

template <GrFormat DEST, GrFormat SOURCE, u32 FLAGS>
void MixPixels(const ImgConversion & c) {
    ForEachBlock(c, BlockBytes(DEST), 4 * ImgPixel<SOURCE>::BYTES, 1, 4,
                 [&](u8 * dest, const u8 * source, Coord2u covered) {
                     u32 pixels[TEXELS];
                     DecodeToArgb<DEST>(pixels, dest);
                     for (u32 y = 0; y < covered.y; y++)
                         for (u32 x = 0; x < covered.x; x++) {
                             const u8 * pixel = source + y * c.sourcePitch + x * ImgPixel<SOURCE>::BYTES;
                             u32 & under = pixels[4 * y + x];
                             under = Mix<FLAGS>(ImgPixel<SOURCE>::Read(pixel, nullptr), under);
                         }
                     EncodeFromArgb<DEST>(dest, pixels);
                 });
}

template <GrFormat DEST>  // the same for blends of ARGB 8888, with whole blocks in groups
void BlendWide(const ImgConversion & c) {
    constexpr u32 GROUP = 8;
    for (u32 y = 0; y < c.dims.y; y += 4) {
        ImgConversion row = c;
        row.destBits += y / 4 * c.destPitch;
        row.sourceBits += y * c.sourcePitch;
        row.dims.y = std::min(c.dims.y - y, 4u);
        while (row.dims.y == 4 && row.dims.x >= 4 * GROUP) {
            u32 texels[4][4 * GROUP];
            u8 * bits = reinterpret_cast<u8 *>(texels);
            if (!ImgWideDecodeDxt(DEST, bits, sizeof texels[0], row.destBits, GROUP)) break;
            for (u32 i = 0; i < 4; i++)
                ImgWideBlendArgb(bits + i * sizeof texels[0], row.sourceBits + i * c.sourcePitch, 4 * GROUP);
            for (u32 block = 0; block < GROUP; block++, row.destBits += BlockBytes(DEST)) {
                u32 tile[TEXELS];
                for (u32 i = 0; i < TEXELS; i++) tile[i] = texels[i / 4][block * 4 + i % 4];
                EncodeFromArgb<DEST>(row.destBits, tile);
            }
            row.sourceBits += 4 * GROUP * sizeof(u32);
            row.dims.x -= 4 * GROUP;
        }
        if (row.dims.x) MixPixels<DEST, ARGB, GR_BLT_ALPHA_BLEND>(row);
    }
}

template <GrFormat DEST>  // only the alpha half changes
void MixAlphaOfPixels(const ImgConversion & c) {
    ForEachBlock(
        c, BlockBytes(DEST), 4 * sizeof(u32), 1, 4, [&](u8 * dest, const u8 * source, Coord2u covered) {
            u32 pixels[TEXELS];
            Gather<ARGB>(pixels, source, c.sourcePitch, covered);
            MemStore(dest, HasExplicitAlpha(DEST) ? ImgDxtEncodeAlpha4(pixels) : ImgDxtEncodeAlpha8(pixels));
        });
}

// ---- Blocks to blocks ----

enum class Cover {
    NOTHING,
    SOME,
    EVERYTHING
};

// Whether a block is opaque or transparent as a whole: most are, and need no decoding.
template <GrFormat FORMAT>
Cover CoverOf(const u8 * block) {
    if constexpr (FORMAT == DXT1) {
        ImgDxtColorHalf half = LoadColors(block, DXT1);
        if (half.color0 > half.color1) return Cover::EVERYTHING;
        return half.indices == ALL_INDICES_3 ? Cover::NOTHING : Cover::SOME;
    }
    u64 half = MemLoad<u64>(block);
    if constexpr (HasExplicitAlpha(FORMAT))
        return half == 0 ? Cover::NOTHING : half == ALPHA4_OPAQUE ? Cover::EVERYTHING : Cover::SOME;
    u32 value = ImgDxtGetUniformAlpha(half);
    return value == 0 ? Cover::NOTHING : value == 255 ? Cover::EVERYTHING : Cover::SOME;
}

// Index 3 is a colour in 16-byte blocks and transparent in DXT1. In three-colour mode index 2 is the same
// colour without that meaning.
ImgDxtColorHalf ToDxt1(ImgDxtColorHalf half) {
    if (half.color0 <= half.color1) half.indices &= ~(half.indices >> 1 & 0x55555555);
    return half;
}

// The other way round: hardware knows no three-colour mode in 16-byte blocks, so the colours change places.
// Their middle has no index then; a block that shows it must be encoded again.
bool ToFourColors(ImgDxtColorHalf * half) {
    if (half->color0 > half->color1) return true;
    u32 high = half->indices >> 1 & 0x55555555;
    u32 low = half->indices & 0x55555555;
    bool showsMiddle = (high & ~low) != 0;
    if (half->color0 == half->color1) {
        half->indices = 0;
        return true;
    }
    if (showsMiddle) return false;
    std::swap(half->color0, half->color1);
    half->indices = ~(low | high) & 0x55555555;  // what was index 0; transparent pixels may show any colour
    return true;
}

template <GrFormat DEST, GrFormat SOURCE>
void Reencode(u8 * dest, const u8 * source) {
    u32 pixels[TEXELS];
    DecodeToArgb<SOURCE>(pixels, source);
    EncodeFromArgb<DEST>(dest, pixels);
}

template <GrFormat DEST>
void Dxt1ToAlphaFormat(u8 * dest, const u8 * source) {
    ImgDxtColorHalf half = LoadColors(source, DXT1);
    u64 alpha = HasExplicitAlpha(DEST) ? ALPHA4_OPAQUE : ALPHA8_OPAQUE;
    if (half.color0 <= half.color1) {
        if (!ToFourColors(&half)) return Reencode<DEST, DXT1>(dest, source);
        u32 pixels[TEXELS];
        DecodeToArgb<DXT1>(pixels, source);
        alpha = HasExplicitAlpha(DEST) ? ImgDxtEncodeAlpha4(pixels) : ImgDxtEncodeAlpha8(pixels);
    }
    MemStore(dest, alpha);
    StoreColors(dest, DEST, half);
}

void Dxt3ToDxt1(u8 * dest, const u8 * source) {
    ImgDxtColorHalf half = LoadColors(source, DXT3);
    switch (CoverOf<DXT3>(source)) {
    case Cover::NOTHING: return StoreColors(dest, DXT1, {half.color0, half.color0, ALL_INDICES_3});
    case Cover::EVERYTHING: return StoreColors(dest, DXT1, ToDxt1(half));
    case Cover::SOME: return Reencode<DXT1, DXT3>(dest, source);
    }
}

void DxtlToDxt1(u8 * dest, const u8 * source) {  // the alpha half is brightness
    constexpr ImgDxtColorHalf BLACK = {1, 0, 0x55555555};
    switch (CoverOf<DXTL>(source)) {
    case Cover::NOTHING: return StoreColors(dest, DXT1, BLACK);
    case Cover::EVERYTHING: return StoreColors(dest, DXT1, ToDxt1(LoadColors(source, DXTL)));
    case Cover::SOME: return Reencode<DXT1, DXTL>(dest, source);
    }
}

u64 Alpha8ToAlpha4(u64 half) {
    u32 pixels[TEXELS] = {};
    ImgDxtDecodeAlpha8(pixels, half);
    return ImgDxtEncodeAlpha4(pixels);
}

void Dxt5ToDxt3(u8 * dest, const u8 * source) {
    MemStore(dest, Alpha8ToAlpha4(MemLoad<u64>(source)));
    StoreColors(dest, DXT3, LoadColors(source, DXT5));
}

void DxtaToDxt5(u8 * dest, const u8 * source) {
    constexpr ImgDxtColorHalf WHITE = {0xFFFF, 0xFFFE, 0};
    MemStore(dest, MemLoad<u64>(source));
    StoreColors(dest, DXT5, WHITE);
}

void SetAlphaHalf(u8 * dest, const u8 * source) { MemStore(dest, MemLoad<u64>(source)); }
void SetAlpha4Half(u8 * dest, const u8 * source) { MemStore(dest, Alpha8ToAlpha4(MemLoad<u64>(source))); }

template <GrFormat DEST, GrFormat SOURCE, u32 FLAGS>
void MixDecoded(u8 * dest, const u8 * source) {
    u32 over[TEXELS];
    u32 under[TEXELS];
    DecodeToArgb<SOURCE>(over, source);
    DecodeToArgb<DEST>(under, dest);
    for (u32 i = 0; i < TEXELS; i++) under[i] = Mix<FLAGS>(over[i], under[i]);
    EncodeFromArgb<DEST>(dest, under);
}

// Writes an opaque source block into the half that the flags leave open, if that gives the pixels that
// mixing would give.
template <GrFormat DEST, GrFormat SOURCE, u32 FLAGS>
bool Overwrite(u8 * dest, const u8 * source) {
    constexpr bool KEEPS_ALPHA = FLAGS & GR_BLT_PRESERVE_DEST_ALPHA;
    constexpr bool KEEPS_COLOR = FLAGS & GR_BLT_PRESERVE_DEST_RGB;
    if constexpr (KEEPS_COLOR) {
        SetAlphaHalf(dest, source);
        return true;
    }
    // Here the colours depend on the alpha that stays.
    if constexpr (KEEPS_ALPHA && (DEST == DXT1 || IsPremultiplied(DEST)))
        if (CoverOf<DEST>(dest) != Cover::EVERYTHING) return false;
    if constexpr (!KEEPS_ALPHA && DEST != DXT1) SetAlphaHalf(dest, source);
    ImgDxtColorHalf half = LoadColors(source, SOURCE);
    StoreColors(dest, DEST, DEST == DXT1 ? ToDxt1(half) : half);
    return true;
}

template <GrFormat DEST, GrFormat SOURCE, u32 FLAGS>
void MixBlock(u8 * dest, const u8 * source) {
    Cover cover = CoverOf<SOURCE>(source);
    if (cover == Cover::NOTHING) return;
    if (cover == Cover::EVERYTHING && Overwrite<DEST, SOURCE, FLAGS>(dest, source)) return;
    MixDecoded<DEST, SOURCE, FLAGS>(dest, source);
}

void Dxt1AlphaToDxt1(u8 * dest, const u8 * source) {
    if (CoverOf<DXT1>(source) == Cover::EVERYTHING && CoverOf<DXT1>(dest) == Cover::EVERYTHING) return;
    MixDecoded<DXT1, DXT1, GR_BLT_PRESERVE_DEST_RGB>(dest, source);
}

// ---- The table ----

template <GrFormat DEST, GrFormat SOURCE, void (*CONVERT)(u8 *, const u8 *)>
void Blocks(const ImgConversion & c) {
    ForEachBlock(c, BlockBytes(DEST), BlockBytes(SOURCE), 1, 1,
                 [](u8 * dest, const u8 * source, Coord2u) { CONVERT(dest, source); });
}

template <GrFormat FORMAT>
void Copy(const ImgConversion & c) {
    ImgCopyRows(c, usize{BlocksAcross(c.dims.x)} * BlockBytes(FORMAT), BlocksAcross(c.dims.y));
}

constexpr u32 BLEND = GR_BLT_ALPHA_BLEND;
constexpr u32 BLEND_COLOR = GR_BLT_ALPHA_BLEND | GR_BLT_PRESERVE_DEST_ALPHA;
constexpr u32 BLEND_ALPHA = GR_BLT_ALPHA_BLEND | GR_BLT_PRESERVE_DEST_RGB;
constexpr u32 SET_COLOR = GR_BLT_PRESERVE_DEST_ALPHA;
constexpr u32 SET_ALPHA = GR_BLT_PRESERVE_DEST_RGB;

template <GrFormat F>
constexpr ImgConverter COPY = {F, F, 0, Copy<F>};
template <GrFormat D, GrFormat S>
constexpr ImgConverter DECODE = {D, S, 0, Decode<D, S>};
template <GrFormat D, GrFormat S>
constexpr ImgConverter ENCODE = {D, S, 0, Encode<D, S>};
template <GrFormat D, GrFormat S, u32 FLAGS>
constexpr ImgConverter MIX_PIXELS = {D, S, FLAGS, MixPixels<D, S, FLAGS>};
template <GrFormat D, GrFormat S, u32 FLAGS>
constexpr ImgConverter MIX_BLOCKS = {D, S, FLAGS, Blocks<D, S, MixBlock<D, S, FLAGS>>};

constexpr ImgConverter CONVERTERS[] = {
    COPY<DXT1>,
    COPY<DXT2>,
    COPY<DXT3>,
    COPY<DXT4>,
    COPY<DXT5>,
    COPY<DXTA>,
    COPY<DXTL>,
    COPY<DXTN>,
    {ARGB, DXT1, 0, DecodeWide<DXT1>},
    DECODE<ARGB, DXT2>,
    {ARGB, DXT3, 0, DecodeWide<DXT3>},
    DECODE<ARGB, DXT4>,
    {ARGB, DXT5, 0, DecodeWide<DXT5>},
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
    {DXT1, DXT3, 0, Blocks<DXT1, DXT3, Dxt3ToDxt1>},
    {DXT1, DXTL, 0, Blocks<DXT1, DXTL, DxtlToDxt1>},
    {DXT3, DXT1, 0, Blocks<DXT3, DXT1, Dxt1ToAlphaFormat<DXT3>>},
    {DXT3, DXT5, 0, Blocks<DXT3, DXT5, Dxt5ToDxt3>},
    {DXT5, DXT1, 0, Blocks<DXT5, DXT1, Dxt1ToAlphaFormat<DXT5>>},
    {DXT5, DXTA, 0, Blocks<DXT5, DXTA, DxtaToDxt5>},

    MIX_BLOCKS<DXT1, DXT1, BLEND>,
    MIX_BLOCKS<DXT2, DXT2, BLEND>,
    MIX_BLOCKS<DXT3, DXT3, BLEND>,
    MIX_BLOCKS<DXT4, DXT4, BLEND>,
    MIX_BLOCKS<DXT5, DXT5, BLEND>,
    {DXTA, DXTA, BLEND, Copy<DXTA>},
    {DXTL, DXTL, BLEND, Copy<DXTL>},
    {DXT1, ARGB, BLEND, BlendWide<DXT1>},
    MIX_PIXELS<DXT2, ARGB, BLEND>,
    {DXT3, ARGB, BLEND, BlendWide<DXT3>},
    MIX_PIXELS<DXT4, ARGB, BLEND>,
    {DXT5, ARGB, BLEND, BlendWide<DXT5>},
    MIX_PIXELS<DXTA, ARGB, BLEND>,
    MIX_PIXELS<DXTL, ARGB, BLEND>,
    MIX_PIXELS<DXT5, GR_FORMAT_ARGB4444, BLEND>,
    MIX_BLOCKS<DXT1, DXT2, BLEND>,
    MIX_BLOCKS<DXT1, DXT3, BLEND>,
    MIX_BLOCKS<DXT3, DXT2, BLEND>,

    MIX_PIXELS<DXT1, ARGB, SET_COLOR>,

    MIX_BLOCKS<DXT1, DXT1, BLEND_COLOR>,
    MIX_BLOCKS<DXT2, DXT2, BLEND_COLOR>,
    MIX_BLOCKS<DXT3, DXT3, BLEND_COLOR>,
    MIX_BLOCKS<DXT4, DXT4, BLEND_COLOR>,
    MIX_BLOCKS<DXT5, DXT5, BLEND_COLOR>,
    MIX_PIXELS<DXT1, ARGB, BLEND_COLOR>,
    MIX_PIXELS<DXT2, ARGB, BLEND_COLOR>,
    MIX_PIXELS<DXT3, ARGB, BLEND_COLOR>,
    MIX_PIXELS<DXT4, ARGB, BLEND_COLOR>,
    MIX_PIXELS<DXT5, ARGB, BLEND_COLOR>,
    MIX_PIXELS<DXTA, ARGB, BLEND_COLOR>,
    MIX_PIXELS<DXTL, ARGB, BLEND_COLOR>,
    MIX_BLOCKS<DXT1, DXT5, BLEND_COLOR>,
    MIX_BLOCKS<DXT3, DXT2, BLEND_COLOR>,

    {DXT1, DXT1, SET_ALPHA, Blocks<DXT1, DXT1, Dxt1AlphaToDxt1>},
    {DXT3, DXT3, SET_ALPHA, Blocks<DXT3, DXT3, SetAlphaHalf>},
    {DXT5, DXT5, SET_ALPHA, Blocks<DXT5, DXT5, SetAlphaHalf>},
    MIX_PIXELS<DXT1, ARGB, SET_ALPHA>,
    {DXT3, ARGB, SET_ALPHA, MixAlphaOfPixels<DXT3>},
    {DXT5, ARGB, SET_ALPHA, MixAlphaOfPixels<DXT5>},
    {DXT3, DXTA, SET_ALPHA, Blocks<DXT3, DXTA, SetAlpha4Half>},
    {DXT5, DXTA, SET_ALPHA, Blocks<DXT5, DXTA, SetAlphaHalf>},

    MIX_BLOCKS<DXT5, DXT5, BLEND_ALPHA>,
};

constexpr ImgConverterIndex INDEX(CONVERTERS);

}  // namespace

ImgConvertProc ImgFindBlockConverter(GrFormat destFormat, GrFormat sourceFormat, u32 bltFlags) {
    return INDEX.Find(destFormat, sourceFormat, bltFlags);
}
