// Windows bitmaps. With 8 bits per pixel, they can be run-length coded. Rows are stored from bottom to top, padded to
// a multiple of 4 bytes.
#include "engine/gr/img/imgfile.h"
#include <algorithm>

namespace {

enum Compression : u32 {
    UNCOMPRESSED = 0,
    RLE8 = 1,
    BIT_FIELDS = 3
};

constexpr u32 ESCAPE = 0;      // RLE 8: instead of a run's length, before a command or a literal
constexpr u16 MAGIC = 0x4D42;  // "BM"
constexpr u32 FILE_HEADER_BYTES = 14;
constexpr u32 MIN_INFO_BYTES = 16;  // smallest info header, which ends after the bit count
constexpr u32 INFO_BYTES = 40;
constexpr u32 INFO_BYTES_WITH_ALPHA_MASK = 56;
constexpr u32 PALETTE_BYTES = IMG_PALETTE_ENTRIES * 4;

// Colour masks follow a short header. They are part of a longer one, where an alpha mask may come next.
struct Masks {
    u32 red, green, blue;
};

// The mask must be 64 bits wide: ~3u would be widened with zeros and clear the upper half of the
// sum. Lengths that are already multiples of 4 stay as they are, 5 becomes 8.
constexpr u64 PadRow(u64 bytes) { return (bytes + 3) & ~u64{3}; }

#pragma pack(push, 1)
// Copied byte for byte from and to the file, so it has to be packed: with normal alignment,
// fileBytes would move from offset 2 to 4 and shift everything after it.
struct Header {
    u16 magic;
    u32 fileBytes;
    u32 reserved;
    u32 pixelOffset;  // position of the pixel data in the file
    u32 infoBytes;    // size of the rest of the header
    u32 width, height;
    u16 planes;
    u16 bitCount;
    u32 compression;
    u32 dataBytes;
    u32 resolutionX, resolutionY;
    u32 colorsUsed, colorsImportant;

    // A header of 40 bytes has no room for the masks, so they lie between it and the palette: 14 +
    // 40 + 12 = 66. Longer headers already count them in infoBytes.
    u64 GetPaletteOffset() const {
        bool masksFollow = infoBytes == INFO_BYTES && compression == BIT_FIELDS;
        return u64{FILE_HEADER_BYTES} + infoBytes + (masksFollow ? sizeof(Masks) : 0);
    }
    // Size of a row in the file, padding included: 5 pixels of 24 bits take 15 bytes, padded to
    // 16.
    u64 RowBytes() const { return PadRow(u64{width} * bitCount / 8); }
};
#pragma pack(pop)
static_assert(sizeof(Header) == FILE_HEADER_BYTES + INFO_BYTES);

// Missing fields of a short header are zero.
Header ReadHeader(const ImgFileData & file) {
    Header header = {};
    // These 30 bytes end with bitCount. If infoBytes is below 40, nothing more is read, so
    // compression stays UNCOMPRESSED and colorsUsed 0.
    file.Copy(&header, 0, FILE_HEADER_BYTES + MIN_INFO_BYTES);
    if (header.infoBytes >= INFO_BYTES) file.Copy(&header, 0, sizeof header);
    return header;
}

// Rejects headers that the other functions cannot work with. They subtract GetPaletteOffset() from
// pixelOffset without checking, which would wrap around if the pixel data began before the
// palette.
bool IsValid(const Header & header, u64 fileBytes) {
    u32 bits = header.bitCount;
    bool isKnownDepth = bits == 8 || bits == 16 || bits == 24 || bits == 32;
    bool isKnownCompression = header.compression == UNCOMPRESSED || header.compression == BIT_FIELDS ||
                              (header.compression == RLE8 && bits == 8);
    return header.magic == MAGIC && header.fileBytes == fileBytes && header.reserved == 0 &&
           header.planes == 1 && isKnownDepth && isKnownCompression && header.infoBytes >= MIN_INFO_BYTES &&
           header.pixelOffset >= header.GetPaletteOffset() && header.pixelOffset <= fileBytes;
}

// Returns GR_FORMATS if the masks match no usable format. Without masks, the depth decides: 24 and
// 32 bits both become RGB 888, so the fourth byte of a 32-bit pixel is dropped when decoding.
GrFormat GetFormat(const ImgFileData & file, const Header & header) {
    if (header.compression != BIT_FIELDS || !file.Has(sizeof header, sizeof(Masks)))
        return header.bitCount == 8    ? GR_FORMAT_P8
               : header.bitCount == 16 ? GR_FORMAT_RGB555
                                       : GR_FORMAT_RGB888;
    // The masks are at byte 54 in either case, whether they follow a 40-byte header or are part of
    // a longer one.
    Masks colors = file.Get<Masks>(sizeof header);
    ImgMasks masks = {colors.blue, colors.green, colors.red, 0};
    // The alpha mask is at 54 + 12 = 66 and ends at 70, which is just where a header with
    // infoBytes = 56 ends (14 + 56).
    if (header.infoBytes >= INFO_BYTES_WITH_ALPHA_MASK)
        masks.alpha = file.Get<u32>(sizeof header + sizeof colors);
    if (header.bitCount == 8 && header.colorsUsed && masks == ImgMasks{}) return GR_FORMAT_P8;
    GrFormat format = ImgFmtFromMasks(masks);
    // A format may have fewer bits than the file's pixels, as ImgBmpDecode then copies only the
    // first bytes of each pixel. More bits would make it read into the next pixel.
    return format < GR_FORMATS && ImgFmtGetBitCount(format) <= header.bitCount ? format : GR_FORMATS;
}

// --- Run lengths -------------------------------------------------------------------------------------

// Second byte after a count of 0; larger values: number of literal bytes.
constexpr u8 END_OF_LINE = 0, END_OF_BITMAP = 1, DELTA = 2;

u32 PaddedLiteralBytes(u32 count) { return (count + 1) & ~1u; }

// Writes pixels from bottom to top and left to right, and ignores pixels beyond the image. codedWidth may exceed the
// image's width: the surplus is dropped.
class BottomUpWriter {
public:
    BottomUpWriter(u8 * bits, Coord2u dims, u32 codedWidth)
        : m_bits(bits), m_dims(dims), m_codedWidth(codedWidth) {}

    // WritePixels stops at the top row, so m_y never exceeds the height and comparing for equality
    // is enough.
    bool IsFull() const { return m_y == m_dims.y; }
    void Fill(u64 count, u8 value) {
        WritePixels(count, [=](u8 * dest, u64, u32 length) { MemSet(dest, value, length); });
    }
    void CopyPixels(const ImgFileData & file, u64 offset, u32 count) {
        WritePixels(count, [&](u8 * dest, u64 pixelsDone, u32 length) {
            file.Copy(dest, offset + pixelsDone, length);
        });
    }
    void EndLine(u8 fillIndex) {  // ignored if the row is already complete
        // A run that exactly completes a row already moves to the next one, and the end-of-line
        // code after it must not skip another. As the flag is cleared below, a second code in
        // succession does fill a whole row.
        if (m_x || !m_hasRowEnded) Fill(m_codedWidth - m_x, fillIndex);
        m_hasRowEnded = false;
    }

private:
    template <class Write>  // Write(dest, pixels already written, length), called for each row
    void WritePixels(u64 count, Write write) {
        // Pixels that do not fit in the current row continue in the one above. With a coded width
        // of 8 and m_x = 6, a count of 5 writes 2 pixels, then 3.
        for (u64 pixelsDone = 0; pixelsDone < count && !IsFull();) {
            u32 length = static_cast<u32>(std::min<u64>(count - pixelsDone, m_codedWidth - m_x));
            // Surplus pixels at x >= m_dims.x are not written, but still count as done, so that
            // the position in the codes and m_x stay in step.
            if (m_x < m_dims.x)
                write(m_bits + usize{m_dims.y - 1 - m_y} * m_dims.x + m_x, pixelsDone,
                      std::min(length, m_dims.x - m_x));
            pixelsDone += length;
            m_x += length;
            if (m_x < m_codedWidth) return;
            m_x = 0;
            m_y++;
            m_hasRowEnded = true;
        }
    }

    u8 * m_bits;
    Coord2u m_dims;
    u32 m_codedWidth;
    u32 m_x = 0;
    u32 m_y = 0;
    // Set when a row has been completed, until EndLine() clears it.
    bool m_hasRowEnded = false;
};

// Some encoders also code the padding of each row. Detects this from the length of the first line.
u32 FindCodedWidth(const ImgFileData & file, u64 offset, u32 width) {
    const u32 paddedWidth = static_cast<u32>(PadRow(width));
    for (u32 pixels = 0; pixels <= paddedWidth;) {
        u32 count = file.Get<u8>(offset), value = file.Get<u8>(offset + 1);
        if (!count && value <= DELTA)
            return pixels == paddedWidth && value == END_OF_LINE ? paddedWidth : width;
        pixels += count ? count : value;
        offset += 2 + (count ? 0 : PaddedLiteralBytes(value));
    }
    return width;
}

// Pixels the codes leave out still get a defined index: 0 if a delta skips them, FILL_INDEX if a
// line or the bitmap ends early.
void DecodeRle8(const ImgFileData & file, u64 offset, u8 * bits, Coord2u dims) {
    constexpr u8 FILL_INDEX = 255;
    const u32 codedWidth = FindCodedWidth(file, offset, dims.x);
    BottomUpWriter writer(bits, dims, codedWidth);
    while (!writer.IsFull() && offset < file.Size()) {
        u32 count = file.Get<u8>(offset);
        u8 value = file.Get<u8>(offset + 1);
        offset += 2;
        if (count) {
            writer.Fill(count, value);
        } else if (value == END_OF_LINE) {
            writer.EndLine(FILL_INDEX);
        } else if (value == END_OF_BITMAP) {
            break;
        } else if (value == DELTA) {
            // A delta holds the steps right and up. As pixels are written in sequence, both become
            // one count: 3 right and 2 up with a coded width of 8 skip 3 + 2 * 8 = 19 pixels.
            writer.Fill(file.Get<u8>(offset) + u64{file.Get<u8>(offset + 1)} * codedWidth, 0);
            offset += 2;
        } else {
            writer.CopyPixels(file, offset, value);
            offset += PaddedLiteralBytes(value);
        }
    }
    // The count is only an upper limit, as writing stops when the image is full. This also
    // completes images whose codes end too soon.
    writer.Fill(~u64{0}, FILL_INDEX);
}

// Writes run-length codes into a buffer of fixed size. HasSpace() is false if they did not fit.
class RleWriter {
public:
    RleWriter(u8 * out, usize bytes) : m_out(out), m_freeBytes(bytes) {}

    // Collects pixels in a literal until a run of at least MIN_RUN begins. The row 1 2 3 7 7 7 7 7
    // becomes the literal 0 3 1 2 3 0, with a padding byte, and the run 5 7. The caller has to add
    // the end-of-line code.
    void WriteRow(const u8 * row, u32 width) {
        // An even maximum spares full literals the padding byte. Shorter runs stay in the literal,
        // because interrupting it costs another two bytes to start the next one.
        constexpr u32 MAX_LITERAL = 254, MIN_RUN = 4;
        u32 literalStart = 0;  // x where the current literal begins
        u32 x = 0;
        while (x < width) {
            u32 runLength = 1;
            while (runLength < 255 && x + runLength < width && row[x + runLength] == row[x]) runLength++;
            if (runLength >= MIN_RUN) {
                WriteLiteral(row + literalStart, x - literalStart);
                WritePair(runLength, row[x]);
                x += runLength;
                literalStart = x;
            } else if (++x - literalStart == MAX_LITERAL) {
                WriteLiteral(row + literalStart, x - literalStart);
                literalStart = x;
            }
        }
        WriteLiteral(row + literalStart, x - literalStart);
    }
    void WritePair(u32 first, u32 second) {
        WriteByte(first);
        WriteByte(second);
    }
    bool HasSpace() const { return m_hasSpace; }
    u8 * End() const { return m_out; }

private:
    void WriteLiteral(const u8 * bytes, u32 count) {
        if (count <= 2) {  // literals of 1 or 2 bytes would be read as commands
            for (u32 i = 0; i < count; i++) WritePair(1, bytes[i]);
            return;
        }
        WritePair(ESCAPE, count);
        for (u32 i = 0; i < count; i++) WriteByte(bytes[i]);
        if (count % 2) WriteByte(0);
    }
    void WriteByte(u32 value) {
        // m_freeBytes never grows, so once a byte has been refused, this remains false. A buffer
        // filled to the last byte still counts as a success.
        m_hasSpace = m_freeBytes > 0;
        if (!m_hasSpace) return;
        *m_out++ = static_cast<u8>(value);
        m_freeBytes--;
    }

    u8 * m_out;
    usize m_freeBytes;
    bool m_hasSpace = true;
};

// --- Writing -----------------------------------------------------------------------------------------

struct Layout {
    bool hasPalette;
    bool hasMasks;
    u32 bitCount;
    u32 headerBytes;  // size of all headers, masks and the palette
    u32 pixelOffset;  // position of the pixel data if it is uncompressed
    u64 memoryRowBytes;
    u64 fileRowBytes;
};

// Returns false for images that cannot be stored: those with several levels, packed colours with
// alpha, formats that are neither packed colours nor paletted, and files that would reach
// MAX_ALLOC.
bool MakeLayout(const ImgFileImage & image, Layout * layout) {
    u32 formatFlags = ImgFmtClassify(image.format);
    bool isPackedColor = formatFlags & IMG_FMT_PACKED_COLOR;
    bool hasPalette = formatFlags & IMG_FMT_PALETTED;
    if (image.levels != 1 || !(isPackedColor || hasPalette) ||
        (isPackedColor && (formatFlags & IMG_FMT_ALPHA)))
        return false;

    layout->hasPalette = hasPalette;
    // These two formats are what GetFormat assumes when there are no masks, so they can do
    // without.
    layout->hasMasks = isPackedColor && image.format != GR_FORMAT_RGB888 && image.format != GR_FORMAT_RGB555;
    layout->bitCount = ImgFmtGetBitCount(image.format);
    layout->headerBytes = sizeof(Header);
    if (layout->hasMasks) layout->headerBytes += sizeof(Masks);
    if (hasPalette) layout->headerBytes += PALETTE_BYTES;
    // Rounded up to a multiple of 4: with a palette, 54 + 1024 = 1078 becomes 1080, with masks, 66
    // becomes 68.
    layout->pixelOffset = (layout->headerBytes + 3) & ~3u;
    layout->memoryRowBytes = u64{image.dims.x} * layout->bitCount / 8;
    layout->fileRowBytes = PadRow(layout->memoryRowBytes);
    return layout->pixelOffset + layout->fileRowBytes * image.dims.y < MAX_ALLOC;
}

// Row 0 is the last one in memory, where rows have no padding.
const u8 * GetRowFromBottom(const ImgFileImage & image, const Layout & layout, u32 row) {
    return image.bits[0] + (image.dims.y - 1 - row) * layout.memoryRowBytes;
}

void WriteMasksAndPalette(const ImgFileImage & image, const Layout & layout, u8 * out) {
    if (layout.hasMasks) {
        ImgMasks masks = ImgFmtGetMasks(image.format);
        MemStore(out, Masks{masks.red, masks.green, masks.blue});
    }
    // The top byte of an entry is unused in the file and written as 0, so alpha in the palette is
    // lost.
    for (u32 i = 0; layout.hasPalette && i < IMG_PALETTE_ENTRIES; i++)
        MemStore(out + 4 * i, image.palette[i] & 0xFFFFFF);
}

// Returns the number of bytes written. If they would exceed maxBytes, returns 0 and clears the buffer.
u64 WriteRleRows(const ImgFileImage & image, const Layout & layout, u8 * out, u64 maxBytes) {
    RleWriter rle(out, maxBytes);
    for (u32 y = 0; y < image.dims.y && rle.HasSpace(); y++) {
        rle.WriteRow(GetRowFromBottom(image, layout, y), image.dims.x);
        // The last row gets the end of the bitmap instead of an end of line, not both.
        rle.WritePair(ESCAPE, y + 1 < image.dims.y ? END_OF_LINE : END_OF_BITMAP);
    }
    if (rle.HasSpace()) return static_cast<u64>(rle.End() - out);
    // The caller then stores uncompressed rows here and copies no padding, so remains of the codes
    // would end up between the rows.
    MemZero(out, maxBytes);
    return 0;
}

void WriteHeader(const ImgFileImage & image, const Layout & layout, Compression compression, u32 pixelOffset,
                 u32 fileBytes, u8 * out) {
    Header header = {};
    header.magic = MAGIC;
    header.fileBytes = fileBytes;
    header.pixelOffset = pixelOffset;
    header.infoBytes = INFO_BYTES;
    header.width = image.dims.x;
    header.height = image.dims.y;
    header.planes = 1;
    header.bitCount = static_cast<u16>(layout.bitCount);
    header.compression = compression;
    header.dataBytes = fileBytes - pixelOffset;
    header.colorsUsed = layout.hasPalette ? IMG_PALETTE_ENTRIES : 0;
    header.colorsImportant = header.colorsUsed;
    MemStore(out, header);
}

// The buffer is sized for uncompressed data, and run-length coding is tried in place. The header
// comes last, since the compression, pixelOffset and file size are only known then.
bool WriteBmp(const ImgFileImage & image, bool isCompressed, TArray<u8> * file) {
    Layout layout;
    if (!MakeLayout(image, &layout)) return false;
    u64 dataBytes = layout.fileRowBytes * image.dims.y;
    file->SetCountZero(static_cast<u32>(layout.pixelOffset + dataBytes));
    u8 * out = file->Data();
    WriteMasksAndPalette(image, layout, out + sizeof(Header));

    // Allowing one byte less than the uncompressed data needs means that codes are only kept if
    // they save space.
    u64 rleBytes = isCompressed && layout.hasPalette
                       ? WriteRleRows(image, layout, out + layout.headerBytes, dataBytes - 1)
                       : 0;
    Compression compression = rleBytes ? RLE8 : layout.hasMasks ? BIT_FIELDS : UNCOMPRESSED;
    u32 pixelOffset = rleBytes ? layout.headerBytes : layout.pixelOffset;
    if (rleBytes)
        dataBytes = rleBytes;
    else
        for (u32 y = 0; y < image.dims.y; y++)
            MemCopy(out + pixelOffset + y * layout.fileRowBytes, GetRowFromBottom(image, layout, y),
                    layout.memoryRowBytes);
    u32 fileBytes = static_cast<u32>(pixelOffset + dataBytes);
    WriteHeader(image, layout, compression, pixelOffset, fileBytes, out);
    file->SetCount(fileBytes);
    return true;
}

}  // namespace

// If this returns false, info may already have been overwritten.
bool ImgBmpProbe(const ImgFileData & file, ImgFileInfo * info) {
    const Header header = ReadHeader(file);
    if (!IsValid(header, file.Size())) return false;
    *info = {.format = GetFormat(file, header), .dims = {header.width, header.height}, .levels = 1};
    if (info->format == GR_FORMATS) return false;
    if (info->format == GR_FORMAT_P8) {
        // colorsUsed may be 0, which passes here. ImgBmpDecode then takes as many entries as fit
        // before the pixel data.
        bool hasFullPalette = header.pixelOffset - header.GetPaletteOffset() >= u64{header.colorsUsed} * 4;
        if (header.infoBytes < INFO_BYTES || !hasFullPalette) return false;
    }
    if (!file.Has(header.pixelOffset, header.dataBytes)) return false;
    // The size of the codes cannot be checked against that of the image, and DecodeRle8 fills
    // whatever is missing.
    if (header.compression == RLE8) return true;
    // If dataBytes is 0, the data extends to the end of the file.
    u64 availableBytes = header.dataBytes ? header.dataBytes : file.Size() - header.pixelOffset;
    // Dividing avoids an overflow of height times row size. Negative heights, which mark images
    // stored from top to bottom, read as 2^31 or more and fail here.
    return header.height && availableBytes / header.height >= header.RowBytes();
}

// Requires a file that ImgBmpProbe has accepted, and its info. The palette may be null, in which
// case only the pixels are decoded.
void ImgBmpDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette) {
    const Header header = ReadHeader(file);
    if (palette) {
        u64 entryCount =
            std::min<u64>((header.pixelOffset - header.GetPaletteOffset()) / 4, IMG_PALETTE_ENTRIES);
        // Entries become opaque whatever their top byte holds, and those the file lacks become
        // black.
        for (u32 i = 0; i < IMG_PALETTE_ENTRIES; i++)
            palette[i] = 0xFF000000 |
                         (i < entryCount ? file.Get<u32>(header.GetPaletteOffset() + 4 * i) & 0xFFFFFF : 0);
    }
    if (header.compression == RLE8) return DecodeRle8(file, header.pixelOffset, image[0], info.dims);

    u32 sourceBytes = header.bitCount / 8;
    u32 destBytes = ImgFmtGetBitCount(info.format) / 8;
    for (u32 y = 0; y < info.dims.y; y++) {
        u8 * dest = image[0] + usize{info.dims.y - 1 - y} * info.dims.x * destBytes;
        u64 row = header.pixelOffset + y * header.RowBytes();
        // If the file ends early, the remaining rows, which are the upper ones of the image, are
        // left untouched.
        if (!file.Has(row, u64{info.dims.x} * sourceBytes)) return;
        const u8 * source = file.At(row);
        if (sourceBytes == destBytes)
            MemCopy(dest, source, usize{info.dims.x} * destBytes);
        else
            for (u32 x = 0; x < info.dims.x; x++)
                std::memcpy(dest + x * destBytes, source + x * sourceBytes, destBytes);
    }
}

bool ImgBmpWrite(const ImgFileImage & image, TArray<u8> * file) { return WriteBmp(image, false, file); }
// Images without a palette, and those that coding would not make smaller, are written
// uncompressed, which still counts as success.
bool ImgBmpWriteRle(const ImgFileImage & image, TArray<u8> * file) { return WriteBmp(image, true, file); }
