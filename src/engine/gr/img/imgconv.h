// imgconv.h - the converters between pixel formats, one for each pair and kind of blit.
//
// Inside the image module. A converter is found by its exact triple of destination, source and
// GR_BLT_* flags; imgrow.cpp holds those between formats without blocks, imgblock.cpp the others.
// Who calls them has checked formats, palettes and sizes.
#pragma once
#include "engine/gr/img/imgpal.h"

struct ImgConversion {            // one area of one level
    u8 *               destBits;  // the first pixel or block
    const u32 *        destPalette;
    const ImgInverse * inverse;    // of destPalette
    usize              destPitch;  // bytes from one row of blocks to the next
    const u8 *         sourceBits;
    const u32 *        sourcePalette;
    usize              sourcePitch;
    Coord2u            dims;  // pixels
};

using ImgConvertProc = void (*)(const ImgConversion & conversion);

struct ImgConverter {
    u8             destFormat;
    u8             sourceFormat;
    u8             bltFlags;
    ImgConvertProc convert;
};

// Null if there is none.
ImgConvertProc ImgFindRowConverter(u32 destFormat, u32 sourceFormat, u32 bltFlags);
ImgConvertProc ImgFindBlockConverter(u32 destFormat, u32 sourceFormat, u32 bltFlags);

void ImgCopyRows(const ImgConversion & conversion, usize rowBytes, u32 rows);

template <u32 COUNT>
ImgConvertProc ImgFindConverter(const ImgConverter (&converters)[COUNT], u32 dest, u32 source, u32 flags) {
    for (const ImgConverter & converter : converters)
        if (converter.destFormat == dest && converter.sourceFormat == source && converter.bltFlags == flags)
            return converter.convert;
    return nullptr;
}
