#include "engine/gr/img/imgblt.h"
#include "engine/gr/img/imgconv.h"
#include "engine/gr/img/imgpixel.h"
#include "engine/gr/img/imgwide.h"

namespace {

// Rows without padding are one long row.
ImgConversion JoinRows(const ImgConversion & c, u32 destBytes, u32 sourceBytes) {
    ImgConversion joined = c;
    bool tight = c.destPitch == usize{c.dims.x} * destBytes && c.sourcePitch == usize{c.dims.x} * sourceBytes;
    if (tight && u64{c.dims.x} * c.dims.y < 0xFFFFFFFF) joined.dims = {c.dims.x * c.dims.y, 1};
    return joined;
}

template <GrFormat FORMAT>
void Copy(const ImgConversion & c) {
    ImgCopyRows(c, usize{c.dims.x} * ImgPixel<FORMAT>::BYTES, c.dims.y);
}

template <GrFormat DEST, GrFormat SOURCE>
void Convert(const ImgConversion & conversion) {
    using Dest = ImgPixel<DEST>;
    using Source = ImgPixel<SOURCE>;
    const ImgConversion c = JoinRows(conversion, Dest::BYTES, Source::BYTES);
    for (u32 y = 0; y < c.dims.y; y++) {
        u8 * dest = c.destBits + y * c.destPitch;
        const u8 * source = c.sourceBits + y * c.sourcePitch;
        for (u32 x = ImgWideConvert<DEST, SOURCE>(dest, source, c.dims.x); x < c.dims.x; x++)
            Dest::Write(dest + usize{x} * Dest::BYTES,
                        Source::Read(source + usize{x} * Source::BYTES, c.sourcePalette), c.inverse);
    }
}

template <GrFormat DEST, GrFormat SOURCE>
void Blend(const ImgConversion & conversion) {
    using Dest = ImgPixel<DEST>;
    using Source = ImgPixel<SOURCE>;
    const ImgConversion c = JoinRows(conversion, Dest::BYTES, Source::BYTES);
    for (u32 y = 0; y < c.dims.y; y++) {
        u8 * dest = c.destBits + y * c.destPitch;
        const u8 * source = c.sourceBits + y * c.sourcePitch;
        for (u32 x = ImgWideBlend<DEST, SOURCE>(dest, source, c.dims.x); x < c.dims.x; x++) {
            u8 * pixel = dest + usize{x} * Dest::BYTES;
            u32 over = Source::Read(source + usize{x} * Source::BYTES, c.sourcePalette);
            Dest::Write(pixel, ImgBlend(over, Dest::Read(pixel, c.destPalette)), c.inverse);
        }
    }
}

// Palette entries are there or not: a mixture might be far from every entry.
void BlendPaletted(const ImgConversion & c) {
    for (u32 y = 0; y < c.dims.y; y++)
        for (u32 x = 0; x < c.dims.x; x++) {
            u8 * pixel = c.destBits + y * c.destPitch + x;
            u32 over = c.sourcePalette[c.sourceBits[y * c.sourcePitch + x]];
            ImgPixel<GR_FORMAT_P8>::Write(pixel, over >> 31 ? over : c.destPalette[*pixel], c.inverse);
        }
}

template <GrFormat F>
constexpr ImgConverter COPY = {F, F, 0, Copy<F>};
template <GrFormat F>
constexpr ImgConverter COPY_AS_BLEND = {F, F, GR_BLT_ALPHA_BLEND, Copy<F>};
template <GrFormat D, GrFormat S>
constexpr ImgConverter CONVERT = {D, S, 0, Convert<D, S>};
template <GrFormat D, GrFormat S>
constexpr ImgConverter BLEND = {D, S, GR_BLT_ALPHA_BLEND, Blend<D, S>};

constexpr GrFormat ARGB = GR_FORMAT_ARGB8888;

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
    {GR_FORMAT_XRGB8888, GR_FORMAT_XRGB8888, GR_BLT_ALPHA_BLEND, Blend<ARGB, ARGB>},  // by the unused byte
    {GR_FORMAT_XRGB8888, ARGB, GR_BLT_ALPHA_BLEND, Blend<ARGB, ARGB>},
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
    {GR_FORMAT_P8, GR_FORMAT_P8, GR_BLT_ALPHA_BLEND, BlendPaletted},
    BLEND<GR_FORMAT_P8, ARGB>,
    COPY_AS_BLEND<GR_FORMAT_RGB888>,
    COPY_AS_BLEND<GR_FORMAT_RGB565>,
    COPY_AS_BLEND<GR_FORMAT_RGB555>,
    COPY_AS_BLEND<GR_FORMAT_L8>,
    COPY_AS_BLEND<GR_FORMAT_VU88>,
};

constexpr ImgConverterIndex INDEX(CONVERTERS);

}  // namespace

ImgConvertProc ImgFindRowConverter(GrFormat destFormat, GrFormat sourceFormat, u32 bltFlags) {
    return INDEX.Find(destFormat, sourceFormat, bltFlags);
}

void ImgCopyRows(const ImgConversion & c, usize rowBytes, u32 rows) {
    if (c.destPitch == rowBytes && c.sourcePitch == rowBytes) {
        MemCopy(c.destBits, c.sourceBits, rowBytes * rows);
        return;
    }
    for (u32 y = 0; y < rows; y++)
        MemCopy(c.destBits + y * c.destPitch, c.sourceBits + y * c.sourcePitch, rowBytes);
}
