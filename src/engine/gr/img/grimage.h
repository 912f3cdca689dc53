// grimage.h - image files in and out, and what else the renderer does with whole images.
//
// The one door between file bytes and image blocks (img.h): decoding knows a file by its content, not by
// its name; encoding goes by the name's ending. Image files are downloaded, so nothing in them is trusted:
// sides are at most IMG_MAX_SIDE and the whole image, in every format that it passes through, at most IMG_MAX_BYTES
// before anything is allocated; what a truncated file lacks reads as zeros.
//
//     read     ytex, yttx, dds, bmp, dcx, pcx, psd, tga
//     written  the same, rle (a packed bmp), raw and jpg
//
// Whoever receives an image frees it with GrImageFree. Functions that return a bool give false when they
// fail and leave nothing behind. "levels" of 0 mean the full chain. Any thread may call.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/mem.h"
#include "engine/gr/img/imgblt.h"

constexpr u32 IMG_MAX_SIDE = 16384;
constexpr u64 IMG_MAX_BYTES = u64{1} << 29;

inline ImgBits GrImageAlloc(GrFormat format, Coord2u dims, u32 levels, u32 ** palette) {
    return ImgAlloc(format, dims, levels, palette);
}
inline u32 GrImageCalcLevelCount(Coord2u dims) { return ImgCalcLevelCount(dims); }
inline void GrImageFree(ImgBits image) { MemFree(image); }
inline void GrImageFreeCube(ImgCubeBits cube) { MemFree(cube); }

// ---- Files ----

// Every out value may be null, but a palette is only given together with the bits. Without a palette asked
// for, a P 8 image comes as RGB 888, or as ARGB 8888 if its palette is not opaque. The image has room for
// its full chain; `levels` tells how many it holds. Unknown data gives false, GR_FORMATS and zeros.
bool GrImageDecode(const void * data, usize bytes, ImgBits * bits, u32 ** palette, GrFormat * format,
                   Coord2u * dims, u32 * levels);
bool GrImageLoad(const char16_t * fileName, ImgBits * bits, u32 ** palette, GrFormat * format, Coord2u * dims,
                 u32 * levels);
bool GrImageDecodeCube(const void * data, usize bytes, ImgCubeBits * faces, GrFormat * format, Coord2u * dims,
                       u32 * levels);

// The name may be an ending alone: u"picture.tga", u".tga" and u"tga" mean the same.
bool GrImageEncode(TArray<u8> * file, const char16_t * fileName, ImgBits bits, const u32 * palette,
                   GrFormat format, Coord2u dims, u32 levels);
bool GrImageSave(const char16_t * fileName, ImgBits bits, const u32 * palette, GrFormat format, Coord2u dims,
                 u32 levels);

// Gives a ytex file that holds its largest level alone the rest of its chain. With a job, each call does one
// step of the work and returns true until the last one, whose result is that of the whole and which clears
// the job; start with a null job. Without one everything is done at once.
struct ImgMipJob;
bool GrImageCompleteYtexMips(const void * data, usize bytes, TArray<u8> * file, ImgMipJob ** job);

// ---- Images ----

// Writes to the log that a conversion went the long way, by ARGB 8888, so that whoever made the images can choose
// formats that convert directly. Takes what ImgBlt or ImgBltRect returned.
void GrImageReportSlowBlt(const char * operation, u32 passes, GrFormat destFormat, GrFormat sourceFormat,
                          u32 bltFlags);

// Converts whole levels of the same size.
void GrImageBlt(ImgBits dest, const u32 * destPalette, GrFormat destFormat, ImgBits source,
                const u32 * sourcePalette, GrFormat sourceFormat, Coord2u dims, u32 levels, u32 bltFlags);

// Copies a rectangle of every level. All sides are powers of two, all edges lie on the destination's blocks.
void GrImageBltRect(ImgBits dest, const u32 * destPalette, GrFormat destFormat, Coord2u destPos,
                    Coord2u destDims, ImgBits source, const u32 * sourcePalette, GrFormat sourceFormat,
                    const GrRectu & sourceRect, Coord2u sourceDims, u32 levels, u32 bltFlags);

// Fills the levels from levelsProvided on with the filter of ImgScale; any dims will do.
void GrImageBuildMips(ImgBits bits, const u32 * palette, GrFormat format, Coord2u dims, u32 levelsProvided,
                      u32 levels, f32 sharpness);

// One level of any format into one level of another size.
void GrImageScale(u8 * dest, const u32 * destPalette, GrFormat destFormat, Coord2u destDims,
                  const u8 * source, const u32 * sourcePalette, GrFormat sourceFormat, Coord2u sourceDims,
                  f32 sharpness);
