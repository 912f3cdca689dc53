// Targa images: paletted, true colour or grey, uncompressed or run-length coded. They have no signature at their
// start, so this format is probed last.
#include "engine/gr/img/imgfile.h"
#include "engine/gr/img/imgpal.h"
#include "engine/gr/img/imgprec.h"
#include <algorithm>

namespace {

#pragma pack(push, 1)
// Copied to and from files as raw bytes, so it must be packed: firstEntry lies at the odd offset
// 3, and padding would shift all that follows.
struct Header {
    u8 idBytes;
    u8 hasPalette;
    u8 type;
    u16 firstEntry;
    u16 entries;
    u8 entryBits;
    u16 originX, originY;
    u16 width, height;
    u8 bitCount;
    u8 descriptor;
};
// Optional, in the last 26 bytes of a file. An offset of 0 means that there is no such area.
struct Footer {
    u32 extensionOffset;
    u32 developerOffset;
    char signature[18];
};
#pragma pack(pop)
static_assert(sizeof(Header) == 18 && sizeof(Footer) == 26);

constexpr char SIGNATURE[18] = {'T', 'R', 'U', 'E', 'V', 'I', 'S', 'I', 'O',
                                'N', '-', 'X', 'F', 'I', 'L', 'E', '.', 0};

// RUN_LENGTHS is a flag on top of the other three: type 10 is true colour in packets.
constexpr u8 INDEXED = 1, TRUE_COLOR = 2, GREYS = 3, RUN_LENGTHS = 8;
// Parts of the descriptor. With neither direction bit set, rows run from left to right and start
// at the bottom.
constexpr u8 ALPHA_BITS = 0x0F, RIGHT_TO_LEFT = 0x10, TOP_TO_BOTTOM = 0x20;
// The low 7 bits of a control byte hold the length less 1.
constexpr u32 MAX_PACKET_PIXELS = 128;

u32 BitsToBytes(u32 bits) { return (bits + 7) / 8; }

// Does not depend on the image type: a true colour image can carry a palette too, which has to be
// skipped to reach the pixels.
u64 GetPaletteBytes(const Header & header) {
    return header.hasPalette & 1 ? u64{header.entries} * BitsToBytes(header.entryBits) : 0;
}
u64 GetPixelOffset(const Header & header) { return sizeof header + header.idBytes + GetPaletteBytes(header); }

bool IsValidDepth(u32 bits) { return bits == 15 || bits == 16 || bits == 24 || bits == 32; }

// Returns GR_FORMATS for whatever is not supported. Alpha bits tell formats of one depth apart: 8
// bits are A8 with 8 of them and else L8, 16 bits are ARGB1555 with one and else RGB555.
GrFormat GetFormat(const Header & header) {
    u32 alphaBits = header.descriptor & ALPHA_BITS;
    u32 maxAlphaBits = header.bitCount == 8 || header.bitCount == 32 ? 8 : 1;
    if (alphaBits > maxAlphaBits) return GR_FORMATS;
    u32 colorType = header.type & ~RUN_LENGTHS;
    if (colorType == INDEXED)
        return header.bitCount == 8 && (header.hasPalette & 1) ? GR_FORMAT_P8 : GR_FORMATS;
    if (colorType != TRUE_COLOR && (colorType != GREYS || header.bitCount != 8)) return GR_FORMATS;
    switch (header.bitCount) {
    case 8: return alphaBits == 8 ? GR_FORMAT_A8 : GR_FORMAT_L8;
    case 15: return GR_FORMAT_RGB555;
    case 16: return alphaBits ? GR_FORMAT_ARGB1555 : GR_FORMAT_RGB555;
    case 24: return GR_FORMAT_RGB888;
    case 32: return GR_FORMAT_ARGB8888;
    default: return GR_FORMATS;
    }
}

bool ReadFooter(const ImgFileData & file, Footer * footer) {
    // A footer needs something in front of it, so a file of just its size has none.
    if (file.Size() <= sizeof *footer) return false;
    *footer = file.Get<Footer>(file.Size() - sizeof *footer);
    return MemCmp(footer->signature, SIGNATURE, sizeof SIGNATURE) == 0;
}

// Pixels end at the extension area, the developer area, the footer or the end of the file,
// whichever comes first. This keeps packets from being read out of what follows them.
u64 FindPixelEnd(const ImgFileData & file) {
    Footer footer;
    if (!ReadFooter(file, &footer)) return file.Size();
    u64 end = file.Size() - sizeof footer;
    if (footer.extensionOffset && footer.extensionOffset < end) end = footer.extensionOffset;
    if (footer.developerOffset && footer.developerOffset < end) end = footer.developerOffset;
    return end;
}

u32 ReadPaletteEntry(const ImgFileData & file, u64 offset, u32 bits) {
    if (bits == 32) return file.Get<u32>(offset);
    // Blue comes first in the file, so the low 16 bits and the third byte together make 0xRRGGBB,
    // to which full alpha is added.
    if (bits == 24) return 0xFF000000 | file.Get<u16>(offset) | u32{file.Get<u8>(offset + 2)} << 16;
    u32 entry = file.Get<u16>(offset);
    auto to8Bits = [=](u32 shift) { return g_imgPrecTable[IMG_PREC_5_TO_8 + (entry >> shift & 31)]; };
    // The top bit is alpha only with 16 bits; entries of 15 bits are opaque whatever it holds.
    bool isOpaque = bits == 15 || entry >> 15;
    return (isOpaque ? 0xFF000000 : 0) | to8Bits(10) << 16 | to8Bits(5) << 8 | to8Bits(0);
}

// The first entry in the file belongs to index firstEntry. Indices that the file does not cover
// stay opaque black.
void ReadPalette(const ImgFileData & file, const Header & header, u32 palette[IMG_PALETTE_ENTRIES]) {
    std::fill_n(palette, IMG_PALETTE_ENTRIES, 0xFF000000);
    if (!(header.hasPalette & 1)) return;
    u64 offset = sizeof header + header.idBytes;
    for (u32 i = 0; i < header.entries && header.firstEntry + i < IMG_PALETTE_ENTRIES; i++)
        palette[header.firstEntry + i] =
            ReadPaletteEntry(file, offset + u64{i} * BitsToBytes(header.entryBits), header.entryBits);
}

// Writes the pixels of a file, whose rows and columns can be stored in any direction.
class PixelWriter {
public:
    PixelWriter(u8 * bits, Coord2u dims, u32 pixelBytes, u8 descriptor)
        : m_bits(bits), m_dims(dims), m_pixelBytes(pixelBytes), m_descriptor(descriptor) {}

    bool IsFull() const { return m_y == m_dims.y; }
    // Takes pixels in file order. In a 2 x 2 image with descriptor 0 the first one goes to x 0, y
    // 1, the bottom left. Must not be called once IsFull, as the row would lie outside of the
    // image.
    void WritePixel(const u8 * pixel) {
        u32 x = m_descriptor & RIGHT_TO_LEFT ? m_dims.x - 1 - m_x : m_x;
        u32 y = m_descriptor & TOP_TO_BOTTOM ? m_y : m_dims.y - 1 - m_y;
        std::memcpy(m_bits + (usize{y} * m_dims.x + x) * m_pixelBytes, pixel, m_pixelBytes);
        if (++m_x < m_dims.x) return;
        m_x = 0;
        m_y++;
    }

private:
    u8 * m_bits;
    Coord2u m_dims;
    u32 m_pixelBytes;
    u8 m_descriptor;
    u32 m_x = 0;
    u32 m_y = 0;
};

// If the data ends early, the remaining pixels are not written.
void DecodeUncompressed(const ImgFileData & pixels, PixelWriter * writer, u32 pixelBytes) {
    for (u64 offset = 0; !writer->IsFull() && pixels.Has(offset, pixelBytes); offset += pixelBytes)
        writer->WritePixel(pixels.At(offset));
}

// A packet may continue in the next row, since the writer keeps the position. Pixels beyond the
// image are dropped, and data that ends within a packet ends the decoding.
void DecodePackets(const ImgFileData & pixels, PixelWriter * writer, u32 pixelBytes) {
    for (u64 offset = 0; !writer->IsFull() && offset < pixels.Size();) {
        // Control 0x83 is a run, one pixel repeated 3 + 1 = 4 times; 0x03 is followed by 4
        // separate pixels.
        u8 control = pixels.Get<u8>(offset++);
        bool isRun = control & 0x80;
        for (u32 count = (control & 0x7F) + 1; count && !writer->IsFull(); count--) {
            if (!pixels.Has(offset, pixelBytes)) return;
            writer->WritePixel(pixels.At(offset));
            if (!isRun || count == 1) offset += pixelBytes;  // a run stores its pixel once
        }
    }
}

// --- Writing -----------------------------------------------------------------------------------------

// Writes run-length packets. Fails if they would be longer than uncompressed pixels.
class PacketWriter {
public:
    PacketWriter(u8 * out, u64 bytes) : m_out(out), m_freeBytes(bytes) {}

    // pixelAt(i): address of the i-th pixel in file order.
    template <class PixelAt>
    bool WritePackets(u64 count, u32 pixelBytes, PixelAt pixelAt) {
        // False for the last pixel, so pixelAt is not asked for one beyond the end.
        auto equalsNext = [&](u64 i) {
            return i + 1 < count && std::memcmp(pixelAt(i), pixelAt(i + 1), pixelBytes) == 0;
        };
        for (u64 i = 0; i < count;) {
            bool isRun = equalsNext(i);
            u32 length = 1;
            // A run grows while pixels repeat; separate pixels are collected up to the one that
            // starts a run. A B C C C becomes 0x01 A B and 0x82 C, which is 7 + 4 = 11 bytes
            // instead of 15 with 3 bytes a pixel.
            while (length < MAX_PACKET_PIXELS && i + length < count && equalsNext(i + length - 1) == isRun &&
                   (isRun || !equalsNext(i + length)))
                length++;
            u32 storedPixels = isRun ? 1 : length;
            // Tested for the whole packet before any of it is written, so the buffer is not
            // exceeded. Earlier packets stay in it after a failure.
            if (m_freeBytes < 1 + u64{storedPixels} * pixelBytes) return false;
            *m_out++ = static_cast<u8>((length - 1) | (isRun ? 0x80 : 0));
            for (u32 k = 0; k < storedPixels; k++, m_out += pixelBytes)
                std::memcpy(m_out, pixelAt(i + k), pixelBytes);
            m_freeBytes -= 1 + u64{storedPixels} * pixelBytes;
            i += length;
        }
        return true;
    }
    u8 * End() const { return m_out; }

private:
    u8 * m_out;
    u64 m_freeBytes;
};

bool CanWrite(GrFormat format) {
    switch (format) {
    case GR_FORMAT_ARGB8888:
    case GR_FORMAT_ARGB1555:
    case GR_FORMAT_RGB888:
    case GR_FORMAT_RGB555:
    case GR_FORMAT_L8:
    case GR_FORMAT_A8:
    case GR_FORMAT_P8: return true;
    default: return false;
    }
}

}  // namespace

// For want of a signature, a file is accepted if the header fields fit together and the file is
// long enough for them. `info` may have been filled even if the result is false.
bool ImgTgaProbe(const ImgFileData & file, ImgFileInfo * info) {
    if (file.Size() < sizeof(Header)) return false;
    Header header = file.Get<Header>(0);
    *info = {.format = GetFormat(header), .dims = {header.width, header.height}, .levels = 1};
    if (info->format == GR_FORMATS) return false;
    // Tested for images of every type that have a palette, as its size decides where the pixels
    // start.
    bool isPaletteValid = header.entries && header.firstEntry + header.entries <= i32{IMG_PALETTE_ENTRIES} &&
                          IsValidDepth(header.entryBits);
    if ((header.hasPalette & 1) && !isPaletteValid) return false;

    u64 minBytes = GetPixelOffset(header);
    // The length of packets is not known before decoding, so such files are checked only up to
    // their pixels. Otherwise 10 x 10 pixels of 24 bits need 18 + 300 = 318 bytes, or 344 with a
    // footer.
    if (!(header.type & RUN_LENGTHS))
        minBytes += u64{header.width} * header.height * BitsToBytes(header.bitCount);
    Footer footer;
    if (ReadFooter(file, &footer)) {
        for (u32 offset : {footer.extensionOffset, footer.developerOffset})
            if (offset && (offset < minBytes || offset >= file.Size())) return false;
        minBytes += sizeof footer;
    }
    return file.Size() >= minBytes;
}

// Expects a file that ImgTgaProbe has accepted, since depths and palette range are not checked
// again.
void ImgTgaDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette) {
    Header header = file.Get<Header>(0);
    if (palette) ReadPalette(file, header, palette);
    u32 pixelBytes = BitsToBytes(header.bitCount);
    u64 pixelOffset = GetPixelOffset(header);
    // Keeps the length on the next line from wrapping below 0.
    u64 end = std::max(FindPixelEnd(file), pixelOffset);
    ImgFileData pixels = file.SubRange(pixelOffset, end - pixelOffset);
    PixelWriter writer(image[0], info.dims, pixelBytes, header.descriptor);
    (header.type & RUN_LENGTHS ? DecodePackets : DecodeUncompressed)(pixels, &writer, pixelBytes);
}

bool ImgTgaWrite(const ImgFileImage & image, TArray<u8> * file) {
    if (image.levels != 1 || !CanWrite(image.format)) return false;
    if (!image.HasSidesOf16Bits()) return false;
    bool hasPalette = image.format == GR_FORMAT_P8;
    u32 pixelBytes = ImgFmtGetBitCount(image.format) / 8;
    Header header = {};
    header.width = static_cast<u16>(image.dims.x);
    header.height = static_cast<u16>(image.dims.y);
    header.bitCount = static_cast<u8>(pixelBytes * 8);
    header.type = hasPalette ? INDEXED : pixelBytes == 1 ? GREYS : TRUE_COLOR;
    // No direction bit is set, so rows must be stored from the bottom up. The alpha bits let
    // GetFormat tell A8 from L8 and ARGB1555 from RGB555 when the file is read again.
    header.descriptor = static_cast<u8>(hasPalette ? 8 : ImgFmtGetAlphaBits(image.format));
    if (hasPalette) {
        header.hasPalette = 1;
        header.entries = IMG_PALETTE_ENTRIES;
        header.entryBits = ImgPalHasAlpha(image.palette) ? 32 : 24;
    }
    u64 pixelOffset = GetPixelOffset(header);
    u64 count = u64{image.dims.x} * image.dims.y;
    // Reserves room for uncompressed pixels. The sum is made in 64 bits and tested before it is
    // cut to 32.
    if (pixelOffset + count * pixelBytes + sizeof(Footer) >= MAX_ALLOC) return false;
    file->SetCount(static_cast<u32>(pixelOffset + count * pixelBytes + sizeof(Footer)));

    for (u32 i = 0; i < header.entries; i++)
        std::memcpy(file->Data() + sizeof header + i * BitsToBytes(header.entryBits), image.palette + i,
                    BitsToBytes(header.entryBits));

    usize rowBytes = usize{image.dims.x} * pixelBytes;
    u8 * out = file->Data() + pixelOffset;
    // Row 0 is the bottom one, as it comes first in the file.
    auto rowAt = [&](u64 fromBottom) { return image.bits[0] + (image.dims.y - 1 - fromBottom) * rowBytes; };
    auto pixelAt = [&](u64 i) { return rowAt(i / image.dims.x) + i % image.dims.x * pixelBytes; };
    // One byte less than the uncompressed pixels take, so packets are used only if they save
    // something, and they fit into the room reserved. Without pixels the budget is 0 rather than
    // wrapping.
    PacketWriter packetWriter(out, count ? count * pixelBytes - 1 : 0);
    if (packetWriter.WritePackets(count, pixelBytes, pixelAt)) {
        header.type |= RUN_LENGTHS;
        out = packetWriter.End();
    } else {
        for (u32 y = 0; y < image.dims.y; y++, out += rowBytes) MemCopy(out, rowAt(y), rowBytes);
    }
    // Stored this late because the type depends on whether the packets fitted.
    MemStore(file->Data(), header);
    Footer footer = {};
    MemCopy(footer.signature, SIGNATURE, sizeof SIGNATURE);
    MemStore(out, footer);
    // Cuts off the bytes that the packets saved.
    file->SetCount(static_cast<u32>(out + sizeof footer - file->Data()));
    return true;
}
