/*
 * Copies, converts and blends rectangles of pixels between formats. The templates combine the
 * ImgPixel functions of two formats into a converter, and CONVERTERS lists the supported
 * combinations. ImgFindRowConverter looks one up by its formats and blend flag. The function it
 * returns then works on an ImgConversion, which carries the bits, pitches, dimensions and
 * palettes. The templated loops let the SIMD functions handle the start of a row and finish the
 * rest pixel by pixel.
 */
#include "engine/gr/img/imgblt.h"
#include "engine/gr/img/imgconv.h"
#include "engine/gr/img/imgpixel.h"
#include "engine/gr/img/imgsimd.h"

namespace {

// Treats an image without padding as one long row.
ImgConversion MergeUnpaddedRows(const ImgConversion & conversion, u32 destBytes, u32 sourceBytes) {
    ImgConversion merged = conversion;
    // Both pitches must match, since a merged row runs through source and destination alike.
    // Converting 64 x 32 pixels from ARGB 8888 to RGB 565 with pitches of 256 and 128 becomes one
    // row of 2048 pixels.
    bool hasNoPadding = conversion.destPitch == usize{conversion.dims.x} * destBytes &&
                        conversion.sourcePitch == usize{conversion.dims.x} * sourceBytes;
    // The product is tested with 64 bits because it has to fit into the 32-bit width. A height of
    // 0 gives a single row of width 0, which does nothing.
    if (hasNoPadding && u64{conversion.dims.x} * conversion.dims.y < 0xFFFFFFFF)
        merged.dims = {conversion.dims.x * conversion.dims.y, 1};
    return merged;
}

template <GrFormat FORMAT>
void Copy(const ImgConversion & conversion) {
    // The format matters just for its size, which is why the table can use the ARGB version for
    // XRGB destinations.
    ImgCopyRows(conversion, usize{conversion.dims.x} * ImgPixel<FORMAT>::BYTES, conversion.dims.y);
}

template <GrFormat DEST, GrFormat SOURCE>
void ConvertRows(const ImgConversion & conversion) {
    using Dest = ImgPixel<DEST>;
    using Source = ImgPixel<SOURCE>;
    // With merged rows the SIMD function is called once, and at most one remainder is left for the
    // slower loop.
    const ImgConversion rows = MergeUnpaddedRows(conversion, Dest::BYTES, Source::BYTES);
    for (u32 y = 0; y < rows.dims.y; y++) {
        u8 * dest = rows.destBits + y * rows.destPitch;
        const u8 * source = rows.sourceBits + y * rows.sourcePitch;
        // The SIMD function returns how many pixels it has done, and the loop continues from
        // there. Both must produce the same values, or the end of a row would look different from
        // its start.
        for (u32 x = ImgSimdConvert<DEST, SOURCE>(dest, source, rows.dims.x); x < rows.dims.x; x++)
            Dest::Write(dest + usize{x} * Dest::BYTES,
                        Source::Read(source + usize{x} * Source::BYTES, rows.sourcePalette),
                        rows.inversePalette);
    }
}

// Works like ConvertRows, but also reads the destination. A paletted destination therefore needs
// its palette for reading and the inverse palette for writing.
template <GrFormat DEST, GrFormat SOURCE>
void BlendRows(const ImgConversion & conversion) {
    using Dest = ImgPixel<DEST>;
    using Source = ImgPixel<SOURCE>;
    const ImgConversion rows = MergeUnpaddedRows(conversion, Dest::BYTES, Source::BYTES);
    for (u32 y = 0; y < rows.dims.y; y++) {
        u8 * dest = rows.destBits + y * rows.destPitch;
        const u8 * source = rows.sourceBits + y * rows.sourcePitch;
        // Starts after the pixels that the SIMD function has already blended. Blending those again
        // would apply the source twice.
        for (u32 x = ImgSimdBlend<DEST, SOURCE>(dest, source, rows.dims.x); x < rows.dims.x; x++) {
            u8 * pixel = dest + usize{x} * Dest::BYTES;
            u32 sourceColor = Source::Read(source + usize{x} * Source::BYTES, rows.sourcePalette);
            Dest::Write(pixel, ImgBlend(sourceColor, Dest::Read(pixel, rows.destPalette)),
                        rows.inversePalette);
        }
    }
}

// Pixels are either replaced or kept: a blended colour could be far from every palette entry.
void BlendPalettedRows(const ImgConversion & conversion) {
    for (u32 y = 0; y < conversion.dims.y; y++)
        for (u32 x = 0; x < conversion.dims.x; x++) {
            // A pixel is one byte, so x is the byte offset.
            u8 * pixel = conversion.destBits + y * conversion.destPitch + x;
            // The source index is turned into a colour first, because the same index can mean
            // another colour in the destination's palette.
            u32 sourceColor = conversion.sourcePalette[conversion.sourceBits[y * conversion.sourcePitch + x]];
            // Only colours with an alpha of at least one half replace the pixel.
            ImgPixel<GR_FORMAT_P8>::Write(pixel,
                                          sourceColor >> 31 ? sourceColor : conversion.destPalette[*pixel],
                                          conversion.inversePalette);
        }
}

// The members are the destination format, the source format, the flags and the function. Flags of
// 0 mean that the source replaces the destination.
template <GrFormat F>
constexpr ImgConverter COPY = {F, F, 0, Copy<F>};
// For formats that are read with an alpha of 255. Their blend weight is 15, which makes the result
// equal to the source, so copying does the same work faster.
template <GrFormat F>
constexpr ImgConverter COPY_AS_BLEND = {F, F, GR_BLT_ALPHA_BLEND, Copy<F>};
template <GrFormat D, GrFormat S>
constexpr ImgConverter CONVERT = {D, S, 0, ConvertRows<D, S>};
// May name the same formats as a CONVERT entry; the flag tells the two apart.
template <GrFormat D, GrFormat S>
constexpr ImgConverter BLEND = {D, S, GR_BLT_ALPHA_BLEND, BlendRows<D, S>};

constexpr GrFormat ARGB = GR_FORMAT_ARGB8888;

// Each other format has an entry to ARGB, and each except R32F one from it. A pair without its own
// entry can thus be converted in two steps through ARGB. The three pairs after these avoid the
// detour. A new format needs its entries here as well as a specialization of ImgPixel.
constexpr ImgConverter CONVERTERS[] = {
    COPY<GR_FORMAT_ARGB8888>,
    COPY<GR_FORMAT_XRGB8888>,
    COPY<GR_FORMAT_ARGB4444>,
    COPY<GR_FORMAT_ARGB1555>,
    COPY<GR_FORMAT_RGB888>,
    COPY<GR_FORMAT_RGB565>,
    COPY<GR_FORMAT_RGB555>,
    COPY<GR_FORMAT_R32F>,
    COPY<GR_FORMAT_AL88>,
    COPY<GR_FORMAT_AL44>,
    COPY<GR_FORMAT_AL8>,
    COPY<GR_FORMAT_L8>,
    COPY<GR_FORMAT_A8>,
    COPY<GR_FORMAT_P8>,
    COPY<GR_FORMAT_VU88>,

    CONVERT<ARGB, GR_FORMAT_XRGB8888>,
    CONVERT<ARGB, GR_FORMAT_ARGB4444>,
    CONVERT<ARGB, GR_FORMAT_ARGB1555>,
    CONVERT<ARGB, GR_FORMAT_RGB888>,
    CONVERT<ARGB, GR_FORMAT_RGB565>,
    CONVERT<ARGB, GR_FORMAT_RGB555>,
    CONVERT<ARGB, GR_FORMAT_R32F>,
    CONVERT<ARGB, GR_FORMAT_AL88>,
    CONVERT<ARGB, GR_FORMAT_AL44>,
    CONVERT<ARGB, GR_FORMAT_AL8>,
    CONVERT<ARGB, GR_FORMAT_L8>,
    CONVERT<ARGB, GR_FORMAT_A8>,
    CONVERT<ARGB, GR_FORMAT_P8>,
    CONVERT<ARGB, GR_FORMAT_VU88>,

    {GR_FORMAT_XRGB8888, ARGB, 0, Copy<ARGB>},
    CONVERT<GR_FORMAT_ARGB4444, ARGB>,
    CONVERT<GR_FORMAT_ARGB1555, ARGB>,
    CONVERT<GR_FORMAT_RGB888, ARGB>,
    CONVERT<GR_FORMAT_RGB565, ARGB>,
    CONVERT<GR_FORMAT_RGB555, ARGB>,
    CONVERT<GR_FORMAT_AL88, ARGB>,
    CONVERT<GR_FORMAT_AL44, ARGB>,
    CONVERT<GR_FORMAT_AL8, ARGB>,
    CONVERT<GR_FORMAT_L8, ARGB>,
    CONVERT<GR_FORMAT_A8, ARGB>,
    CONVERT<GR_FORMAT_P8, ARGB>,
    CONVERT<GR_FORMAT_VU88, ARGB>,

    CONVERT<GR_FORMAT_RGB888, GR_FORMAT_P8>,
    CONVERT<GR_FORMAT_RGB565, GR_FORMAT_L8>,
    CONVERT<GR_FORMAT_ARGB4444, GR_FORMAT_A8>,

    BLEND<ARGB, ARGB>,
    // The unused byte of XRGB 8888 is treated as alpha.
    {GR_FORMAT_XRGB8888, GR_FORMAT_XRGB8888, GR_BLT_ALPHA_BLEND, BlendRows<ARGB, ARGB>},
    {GR_FORMAT_XRGB8888, ARGB, GR_BLT_ALPHA_BLEND, BlendRows<ARGB, ARGB>},
    BLEND<GR_FORMAT_ARGB4444, GR_FORMAT_ARGB4444>,
    BLEND<GR_FORMAT_ARGB4444, ARGB>,
    BLEND<GR_FORMAT_ARGB1555, GR_FORMAT_ARGB1555>,
    BLEND<GR_FORMAT_ARGB1555, ARGB>,
    BLEND<GR_FORMAT_RGB888, ARGB>,
    BLEND<GR_FORMAT_RGB565, ARGB>,
    BLEND<GR_FORMAT_RGB555, ARGB>,
    BLEND<GR_FORMAT_AL88, GR_FORMAT_AL88>,
    BLEND<GR_FORMAT_AL88, ARGB>,
    BLEND<GR_FORMAT_AL44, GR_FORMAT_AL44>,
    BLEND<GR_FORMAT_AL44, ARGB>,
    BLEND<GR_FORMAT_AL8, GR_FORMAT_AL8>,
    BLEND<GR_FORMAT_AL8, ARGB>,
    BLEND<GR_FORMAT_L8, ARGB>,
    BLEND<GR_FORMAT_A8, GR_FORMAT_A8>,
    BLEND<GR_FORMAT_A8, ARGB>,
    {GR_FORMAT_P8, GR_FORMAT_P8, GR_BLT_ALPHA_BLEND, BlendPalettedRows},
    BLEND<GR_FORMAT_P8, ARGB>,
    COPY_AS_BLEND<GR_FORMAT_RGB888>,
    COPY_AS_BLEND<GR_FORMAT_RGB565>,
    COPY_AS_BLEND<GR_FORMAT_RGB555>,
    COPY_AS_BLEND<GR_FORMAT_L8>,
    COPY_AS_BLEND<GR_FORMAT_VU88>,
};

// Built at compile time, so nothing has to be set up before the first lookup.
constexpr ImgConverterIndex INDEX(CONVERTERS);

}  // namespace

// The flags are part of the key: entries have either 0 or GR_BLT_ALPHA_BLEND, and a pair may be
// listed for one and not for the other.
ImgConvertProc ImgFindRowConverter(GrFormat destFormat, GrFormat sourceFormat, u32 bltFlags) {
    return INDEX.Find(destFormat, sourceFormat, bltFlags);
}

// Takes the size of a row in bytes and the number of rows, and ignores the dimensions in the
// conversion. It therefore does not depend on the size of a pixel.
void ImgCopyRows(const ImgConversion & conversion, usize rowBytes, u32 rowCount) {
    // Both pitches have to equal the row size. Otherwise a single copy would include padding or
    // displace the rows.
    if (conversion.destPitch == rowBytes && conversion.sourcePitch == rowBytes) {
        MemCopy(conversion.destBits, conversion.sourceBits, rowBytes * rowCount);
        return;
    }
    // Bytes between the end of a row and the pitch are not touched. In a part of a larger image
    // they belong to neighbouring pixels.
    for (u32 y = 0; y < rowCount; y++)
        MemCopy(conversion.destBits + y * conversion.destPitch,
                conversion.sourceBits + y * conversion.sourcePitch, rowBytes);
}
