// imgconv.h - the converters between pixel formats, one for each pair and kind of blit.
//
// Inside the image module. A converter is found by its exact triple of destination, source and
// GR_BLT_* flags; imgrow.cpp holds those between formats without blocks, imgblock.cpp the others.
// Who calls them has checked formats, palettes and sizes.
#pragma once
#include "engine/gr/img/imgpal.h"

struct ImgConversion {  // one area of one level
    u8 * destBits;      // the first pixel or block
    const u32 * destPalette;
    const ImgInversePalette * inverse;  // of destPalette
    usize destPitch;                    // bytes from one row of blocks to the next
    const u8 * sourceBits;
    const u32 * sourcePalette;
    usize sourcePitch;
    Coord2u dims;  // pixels
};

using ImgConvertProc = void (*)(const ImgConversion & conversion);

struct ImgConverter {
    u8 destFormat;
    u8 sourceFormat;
    u8 bltFlags;
    ImgConvertProc convert;
};

// Null if there is none.
ImgConvertProc ImgFindRowConverter(GrFormat destFormat, GrFormat sourceFormat, u32 bltFlags);
ImgConvertProc ImgFindBlockConverter(GrFormat destFormat, GrFormat sourceFormat, u32 bltFlags);

void ImgCopyRows(const ImgConversion & conversion, usize rowBytes, u32 rows);

class ImgConverterIndex {  // finds a converter at once: many blits are of a few pixels
public:
    template <u32 COUNT>
    constexpr explicit ImgConverterIndex(const ImgConverter (&converters)[COUNT]) : m_converters(converters) {
        static_assert(COUNT < 255);
        u8 place = 0;
        for (const ImgConverter & converter : converters)
            m_places[converter.destFormat][converter.sourceFormat][converter.bltFlags] = ++place;
    }
    ImgConvertProc Find(u32 dest, u32 source, u32 flags) const {
        bool known = dest < GR_FORMATS && source < GR_FORMATS && flags < FLAGS;
        u32 place = known ? m_places[dest][source][flags] : 0;
        return place ? m_converters[place - 1].convert : nullptr;
    }

private:
    static constexpr u32 FLAGS = 8;

    const ImgConverter * m_converters;
    u8 m_places[GR_FORMATS][GR_FORMATS][FLAGS] = {};  // from 1
};
