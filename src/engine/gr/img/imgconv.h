// imgconv.h - table of converters between pixel formats. Internal to the image module.
//
// There is one converter per combination of destination format, source format and GR_BLT_* flags: imgrow.cpp has
// those between formats without blocks, imgblock.cpp all others. Callers must have checked formats, palettes and
// sizes.
#pragma once
#include "engine/gr/img/imgpal.h"

// A rectangle of one level to convert.
struct ImgConversion {
    u8 * destBits;  // first pixel or block of the destination
    const u32 * destPalette;
    const ImgInversePalette * inversePalette;  // inverse of destPalette
    usize destPitch;                           // bytes between rows of blocks
    const u8 * sourceBits;
    const u32 * sourcePalette;
    usize sourcePitch;
    Coord2u dims;  // size in pixels
};

using ImgConvertProc = void (*)(const ImgConversion & conversion);

struct ImgConverter {
    u8 destFormat;
    u8 sourceFormat;
    u8 bltFlags;
    ImgConvertProc convert;
};

// Both return null if there is none.
ImgConvertProc ImgFindRowConverter(GrFormat destFormat, GrFormat sourceFormat, u32 bltFlags);
ImgConvertProc ImgFindBlockConverter(GrFormat destFormat, GrFormat sourceFormat, u32 bltFlags);

void ImgCopyRows(const ImgConversion & conversion, usize rowBytes, u32 rowCount);

// Finds a converter in constant time, because many blits only copy a few pixels.
class ImgConverterIndex {
public:
    template <u32 COUNT>
    constexpr explicit ImgConverterIndex(const ImgConverter (&converters)[COUNT]) : m_converters(converters) {
        static_assert(COUNT < 255);
        u8 entry = 0;
        for (const ImgConverter & converter : converters)
            m_entries[converter.destFormat][converter.sourceFormat][converter.bltFlags] = ++entry;
    }
    ImgConvertProc Find(u32 destFormat, u32 sourceFormat, u32 flags) const {
        bool isInRange = destFormat < GR_FORMATS && sourceFormat < GR_FORMATS && flags < FLAGS;
        u32 entry = isInRange ? m_entries[destFormat][sourceFormat][flags] : 0;
        return entry ? m_converters[entry - 1].convert : nullptr;
    }

private:
    static constexpr u32 FLAGS = 8;

    const ImgConverter * m_converters;
    u8 m_entries[GR_FORMATS][GR_FORMATS][FLAGS] = {};  // index of the converter plus 1, or 0 for none
};
