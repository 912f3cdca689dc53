// imgfile.h - interface of the image file formats. Internal to the image module.
//
// Each format has a probe, which only reads headers, a decoder and a writer; grimage.cpp lists them. The size that a
// probe returns is validated before the decoder is called, and the image is cleared first (unless the decoder fills
// it completely), so a decoder may stop where the data ends. It must still check every offset and length in the file.
// A writer starts with an empty file, and may leave incomplete data in it when it fails.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/img/img.h"

// Bounds-checked reads from a file. Missing data reads as zeros.
class ImgFileData {
public:
    ImgFileData(const void * data, u64 bytes) : m_data(static_cast<const u8 *>(data)), m_bytes(bytes) {}

    u64 Size() const { return m_bytes; }

    template <class T>
    T Get(u64 offset) const {
        return Has(offset, sizeof(T)) ? MemLoad<T>(m_data + offset) : T{};
    }
    bool Has(u64 offset, u64 bytes) const { return offset <= m_bytes && bytes <= m_bytes - offset; }
    const u8 * At(u64 offset) const { return m_data + offset; }  // check the range with Has first

    // Copies as many bytes as the file has, and returns their number.
    u64 Copy(void * dest, u64 offset, u64 bytes) const {
        if (offset >= m_bytes) return 0;
        bytes = std::min(bytes, m_bytes - offset);
        MemCopy(dest, m_data + offset, bytes);
        return bytes;
    }
    ImgFileData SubRange(u64 offset, u64 bytes) const {
        offset = std::min(offset, m_bytes);
        return {m_data + offset, std::min(bytes, m_bytes - offset)};
    }

private:
    const u8 * m_data;
    u64 m_bytes;
};

struct ImgFileInfo {
    GrFormat format = GR_FORMATS;
    Coord2u dims = {};
    u32 levels = 0;
};

// The image to write.
struct ImgFileImage {
    u8 * const * bits;
    const u32 * palette;  // only used for P 8
    GrFormat format;
    Coord2u dims;
    u32 levels;

    bool HasSidesOf16Bits() const { return dims.x <= 0xFFFF && dims.y <= 0xFFFF; }
};

// Whether an image of this size with its full mip chain, or a cube map of such faces, is within the limits.
bool ImgIsSizeAllowed(GrFormat format, Coord2u dims, u32 faces = 1);

bool ImgYtexProbe(const ImgFileData & file, ImgFileInfo * info);
void ImgYtexDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette);
bool ImgYtexWriteYtex(const ImgFileImage & image, TArray<u8> * file);
bool ImgYtexWriteYttx(const ImgFileImage & image, TArray<u8> * file);

bool ImgDdsProbe(const ImgFileData & file, ImgFileInfo * info);
void ImgDdsDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette);
bool ImgDdsWrite(const ImgFileImage & image, TArray<u8> * file);
bool ImgDdsProbeCube(const ImgFileData & file, ImgFileInfo * info);
void ImgDdsDecodeCube(const ImgFileData & file, const ImgFileInfo & info, ImgCubeBits cube);

bool ImgBmpProbe(const ImgFileData & file, ImgFileInfo * info);
void ImgBmpDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette);
bool ImgBmpWrite(const ImgFileImage & image, TArray<u8> * file);
bool ImgBmpWriteRle(const ImgFileImage & image, TArray<u8> * file);

bool ImgPcxProbe(const ImgFileData & file, ImgFileInfo * info);
void ImgPcxDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette);
bool ImgPcxWrite(const ImgFileImage & image, TArray<u8> * file);
bool ImgDcxProbe(const ImgFileData & file, ImgFileInfo * info);
void ImgDcxDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette);
bool ImgDcxWrite(const ImgFileImage & image, TArray<u8> * file);

bool ImgPsdProbe(const ImgFileData & file, ImgFileInfo * info);
void ImgPsdDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette);
bool ImgPsdWrite(const ImgFileImage & image, TArray<u8> * file);
bool ImgRawWrite(const ImgFileImage & image, TArray<u8> * file);

bool ImgTgaProbe(const ImgFileData & file, ImgFileInfo * info);
void ImgTgaDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette);
bool ImgTgaWrite(const ImgFileImage & image, TArray<u8> * file);

bool ImgJpegWrite(const ImgFileImage & image, TArray<u8> * file);

// FourCC code of a block format, 0 for other formats; and back, GR_FORMATS for unknown codes.
u32 ImgFormatToFourCc(GrFormat format);
GrFormat ImgFourCcToFormat(u32 fourCc);

constexpr u32 ImgFourCc(const char (&name)[5]) {
    return static_cast<u32>(name[0] | name[1] << 8 | name[2] << 16 | name[3] << 24);
}
