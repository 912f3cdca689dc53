// imgfile.h - what the readers and writers of image files share.
//
// Inside the image module. Each kind of file has a probe, which looks at headers alone, a decoder and a
// writer; grimage.cpp lists them. Between probe and decoder stands the one gate for sizes: a decoder is only
// called with sides and levels that passed it, and with an image that is all zeros (but for readers that write
// all of it), so it may stop wherever the data ends. It still trusts no offset and no length in the file. A
// writer is given an empty file, and may leave anything in it when it fails.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/img/img.h"

class ImgFileData {  // reads that cannot leave the file: what is missing is zero
public:
    ImgFileData(const void * data, u64 bytes) : m_data(static_cast<const u8 *>(data)), m_bytes(bytes) {}

    u64 Size() const { return m_bytes; }

    template <class T>
    T Get(u64 offset) const {
        return Has(offset, sizeof(T)) ? MemLoad<T>(m_data + offset) : T{};
    }
    bool Has(u64 offset, u64 bytes) const { return offset <= m_bytes && bytes <= m_bytes - offset; }
    const u8 * At(u64 offset) const { return m_data + offset; }  // the caller asked Has

    u64 Copy(void * dest, u64 offset, u64 bytes) const {  // as much as there is
        if (offset >= m_bytes) return 0;
        bytes = std::min(bytes, m_bytes - offset);
        MemCopy(dest, m_data + offset, bytes);
        return bytes;
    }
    ImgFileData Part(u64 offset, u64 bytes) const {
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

struct ImgFileImage {  // to write
    u8 * const * bits;
    const u32 * palette;  // of P 8
    GrFormat format;
    Coord2u dims;
    u32 levels;

    bool HasSidesOf16Bits() const { return dims.x <= 0xFFFF && dims.y <= 0xFFFF; }
};

// The gate: whether a file may ask for the full chain of such an image, or of so many faces.
bool ImgFileFits(GrFormat format, Coord2u dims, u32 faces);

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

// The four characters that name a block format in files, 0 for another format; and back, GR_FORMATS for an
// unknown name.
u32 ImgFourCcOfFormat(GrFormat format);
GrFormat ImgFormatOfFourCc(u32 fourCc);

constexpr u32 ImgFourCc(const char (&name)[5]) {
    return static_cast<u32>(name[0] | name[1] << 8 | name[2] << 16 | name[3] << 24);
}
