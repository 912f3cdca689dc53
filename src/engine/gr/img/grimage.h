// grimage.h - reads and writes image files; converts, scales and copies whole images.
//
// Decoding recognises a file by its content, not by its name; encoding chooses the file type by the extension. Image
// files are downloaded, so they are untrusted: before anything is allocated, each side is limited to IMG_MAX_SIDE,
// and the image to IMG_MAX_BYTES in every format that it passes through. The missing part of a truncated file reads
// as zeros.
//
//     read     ytex, yttx, dds, bmp, dcx, pcx, psd, tga
//     written  the same, rle (a run-length coded bmp), raw and jpg
//
// The caller frees images with GrImageFree. Functions that return a bool return false on failure, without any output.
// 0 levels stand for the full mip chain. Any thread may call.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/mem.h"
#include "engine/gr/img/imgblt.h"

constexpr u32 IMG_MAX_SIDE = 16384;
constexpr u64 IMG_MAX_BYTES = u64{1} << 29;

inline ImgBits GrImageAlloc(GrFormat format, Coord2u dims, u32 levelCount, u32 ** palette = nullptr) {
    return ImgAlloc(format, dims, levelCount, palette);
}
inline u32 GrImageCalcLevelCount(Coord2u dims) { return ImgCalcLevelCount(dims); }
inline void GrImageFree(ImgBits image) { MemFree(image); }
inline void GrImageFreeCube(ImgCubeBits cube) { MemFree(cube); }

// --- Files -------------------------------------------------------------------------------------------

// All outputs are optional, but a palette is only returned together with the bits. If no palette is requested, a P 8
// image is converted to RGB 888, or to ARGB 8888 if its palette has transparent entries. The image has memory for its
// full mip chain; `levelCount` is how many levels the file had. For unknown data: false, GR_FORMATS and zeros.
bool GrImageDecode(const void * data, usize bytes, ImgBits * bits, u32 ** palette = nullptr,
                   GrFormat * format = nullptr, Coord2u * dims = nullptr, u32 * levelCount = nullptr);
bool GrImageLoad(const char16_t * fileName, ImgBits * bits, u32 ** palette, GrFormat * format, Coord2u * dims,
                 u32 * levelCount);
bool GrImageDecodeCube(const void * data, usize bytes, ImgCubeBits * faces, GrFormat * format, Coord2u * dims,
                       u32 * levelCount);

// fileName may also be just an extension: u"picture.tga", u".tga" and u"tga" are equivalent.
bool GrImageEncode(TArray<u8> * file, const char16_t * fileName, ImgBits bits, const u32 * palette,
                   GrFormat format, Coord2u dims, u32 levelCount);
bool GrImageSave(const char16_t * fileName, ImgBits bits, const u32 * palette, GrFormat format, Coord2u dims,
                 u32 levelCount);

// Adds the missing mip levels to a ytex file that only has its largest level. With a job, each call does one step and
// returns true; start with a null job, which is null again after the last step. The last call returns whether the
// file was completed. Without a job, everything is done in one call.
struct ImgMipJob;
bool GrImageCompleteYtexMips(const void * data, usize bytes, TArray<u8> * file, ImgMipJob ** job);

// --- Images ------------------------------------------------------------------------------------------

// Logs a conversion that needed an intermediate ARGB 8888 image, so that artists can choose formats that convert
// directly. passCount: the result of ImgBlt or ImgBltRect.
void GrImageReportSlowBlt(const char * operation, u32 passCount, GrFormat destFormat, GrFormat sourceFormat,
                          u32 bltFlags = 0);

// Converts complete levels. Both images have the same size.
void GrImageBlt(ImgBits dest, const u32 * destPalette, GrFormat destFormat, ImgBits source,
                const u32 * sourcePalette, GrFormat sourceFormat, Coord2u dims, u32 levelCount,
                u32 bltFlags = 0);

// Copies a rectangle on every level. All image sides must be powers of two; all edges must be multiples of the
// destination's block size.
void GrImageBltRect(ImgBits dest, const u32 * destPalette, GrFormat destFormat, Coord2u destPos,
                    Coord2u destDims, ImgBits source, const u32 * sourcePalette, GrFormat sourceFormat,
                    const GrRectu & sourceRect, Coord2u sourceDims, u32 levelCount, u32 bltFlags);

// Builds the levels from levelsProvided on with ImgScale. Sides need not be powers of two.
void GrImageBuildMips(ImgBits bits, const u32 * palette, GrFormat format, Coord2u dims, u32 levelsProvided,
                      u32 levelCount, f32 sharpness);

// Scales one level of any format into one level of any format.
void GrImageScale(u8 * dest, const u32 * destPalette, GrFormat destFormat, Coord2u destDims,
                  const u8 * source, const u32 * sourcePalette, GrFormat sourceFormat, Coord2u sourceDims,
                  f32 sharpness);
