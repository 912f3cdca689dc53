// Windows bitmaps, of 8 bits a pixel also run-length coded. Rows lie from the bottom up, each filled to a
// multiple of 4 bytes.
#include "engine/gr/img/imgfile.h"
#include <algorithm>

namespace {

constexpr u16 MAGIC = 0x4D42;  // "BM"
constexpr u32 FILE_HEADER_BYTES = 14;
constexpr u32 INFO_HEADER_BYTES = 40;
constexpr u32 INFO_HEADER_WITH_ALPHA_MASK = 56;
constexpr u32 MASK_BYTES = 12;
constexpr u32 PALETTE_BYTES = IMG_PALETTE_ENTRIES * 4;
constexpr u32 MASKS_OFFSET = FILE_HEADER_BYTES + INFO_HEADER_BYTES;

enum Compression : u32 {
    PLAIN = 0,
    RLE8 = 1,
    BIT_FIELDS = 3
};

struct Header {
    u64 bytes;  // of the part behind the file header
    u64 offset;
    u32 width, height;
    u32 bitCount;
    u32 compression;
    u32 dataBytes;
    u32 colorsUsed;
    u64 maskBytes;  // that stand between header and palette

    u64 PaletteOffset() const { return FILE_HEADER_BYTES + bytes + maskBytes; }
    u64 RowBytes() const { return (u64{width} * bitCount / 8 + 3) & ~u64{3}; }
};

bool ReadHeader(const ImgFileData & file, Header * header) {
    constexpr u64 SMALLEST = 30;
    if (file.Size() < SMALLEST || file.Get<u16>(0) != MAGIC || file.Get<u32>(2) != file.Size()) return false;
    *header = {file.Get<u32>(14),
               file.Get<u32>(10),
               file.Get<u32>(18),
               file.Get<u32>(22),
               file.Get<u16>(28),
               PLAIN,
               0,
               0,
               0};
    if (header->bytes >= INFO_HEADER_BYTES) {
        header->compression = file.Get<u32>(30);
        header->dataBytes = file.Get<u32>(34);
        header->colorsUsed = file.Get<u32>(46);
    }
    if (header->bytes == INFO_HEADER_BYTES && header->compression == BIT_FIELDS)
        header->maskBytes = MASK_BYTES;

    u32  bits = header->bitCount;
    bool bitsKnown = bits == 8 || bits == 16 || bits == 24 || bits == 32;
    bool compressionKnown = header->compression == PLAIN || header->compression == BIT_FIELDS ||
                            (header->compression == RLE8 && bits == 8);
    constexpr u64 SMALLEST_HEADER = 16;
    return file.Get<u32>(6) == 0 && file.Get<u16>(26) == 1 && bitsKnown && compressionKnown &&
           header->bytes >= SMALLEST_HEADER && header->bytes <= file.Size() &&
           header->offset >= header->PaletteOffset() && header->offset <= file.Size();
}

u32 FormatOf(const ImgFileData & file, const Header & header) {
    if (header.compression != BIT_FIELDS || file.Size() <= MASKS_OFFSET + MASK_BYTES - 1)
        return header.bitCount == 8    ? GR_FORMAT_P8
               : header.bitCount == 16 ? GR_FORMAT_RGB555
                                       : GR_FORMAT_RGB888;
    ImgMasks masks = {file.Get<u32>(MASKS_OFFSET + 8), file.Get<u32>(MASKS_OFFSET + 4),
                      file.Get<u32>(MASKS_OFFSET),
                      header.bytes >= INFO_HEADER_WITH_ALPHA_MASK ? file.Get<u32>(MASKS_OFFSET + 12) : 0};
    if (header.bitCount == 8 && header.colorsUsed && masks == ImgMasks{}) return GR_FORMAT_P8;
    u32 format = ImgFmtFromMasks(masks, false);
    return format < GR_FORMATS && ImgFmtGetBitCount(format) <= header.bitCount ? format : GR_FORMATS;
}

// ---- Run lengths ----

// Writes pixels from the bottom row up, left to right, and stops with the image.
class Rows {
public:
    Rows(u8 * bits, Coord2u dims) : m_bits(bits), m_dims(dims) {}

    bool IsFull() const { return m_y == m_dims.y; }
    void Fill(u64 count, u8 value) {
        while (count && !IsFull()) {
            u32 length = static_cast<u32>(std::min<u64>(count, m_dims.x - m_x));
            MemSet(Here(), value, length);
            Advance(length);
            count -= length;
        }
    }
    void Copy(const ImgFileData & file, u64 offset, u32 count) {
        while (count && !IsFull()) {
            u32 length = std::min(count, m_dims.x - m_x);
            file.Copy(Here(), offset, length);
            Advance(length);
            offset += length;
            count -= length;
        }
    }
    void EndLine(u8 filling) {  // a row that was just filled needs no other end
        if (m_rowEnded && IsPadding())
            m_x = 0;
        else if (m_x || !m_rowEnded)
            Fill(m_dims.x - m_x, filling);
        m_rowEnded = false;
    }

private:
    // Some writers also code the bytes that fill a row to a multiple of 4.
    bool IsPadding() const { return m_x < 4 && (m_dims.x + m_x) % 4 == 0; }
    u8 * Here() { return m_bits + usize{m_dims.y - 1 - m_y} * m_dims.x + m_x; }
    void Advance(u32 length) {
        m_x += length;
        if (m_x < m_dims.x) return;
        m_x = 0;
        m_y++;
        m_rowEnded = true;
    }

    u8 *    m_bits;
    Coord2u m_dims;
    u32     m_x = 0;
    u32     m_y = 0;
    bool    m_rowEnded = false;
};

constexpr u8 END_OF_LINE = 0, END_OF_BITMAP = 1, DELTA = 2;

void DecodeRle8(const ImgFileData & file, u64 offset, u8 * bits, Coord2u dims) {
    constexpr u8 MISSING = 255;
    Rows         rows(bits, dims);
    while (!rows.IsFull() && offset < file.Size()) {
        u32 count = file.Get<u8>(offset);
        u8  value = file.Get<u8>(offset + 1);
        offset += 2;
        if (count) {
            rows.Fill(count, value);
        } else if (value == END_OF_LINE) {
            rows.EndLine(MISSING);
        } else if (value == END_OF_BITMAP) {
            break;
        } else if (value == DELTA) {
            rows.Fill(file.Get<u8>(offset) + u64{file.Get<u8>(offset + 1)} * dims.x, 0);
            offset += 2;
        } else {
            rows.Copy(file, offset, value);
            offset += (value + 1u) & ~1u;
        }
    }
    rows.Fill(~u64{0}, MISSING);
}

class RleWriter {  // into space that was reserved; what does not fit is counted only
public:
    RleWriter(u8 * out, usize bytes) : m_out(out), m_left(bytes) {}

    void WriteRow(const u8 * row, u32 width) {
        constexpr u32 LONGEST_LITERAL = 254, SHORTEST_RUN = 4;
        u32           literal = 0;  // where it begins
        u32           x = 0;
        while (x < width) {
            u32 run = 1;
            while (run < 255 && x + run < width && row[x + run] == row[x]) run++;
            if (run >= SHORTEST_RUN) {
                WriteLiteral(row + literal, x - literal);
                WritePair(run, row[x]);
                x += run;
                literal = x;
            } else if (++x - literal == LONGEST_LITERAL) {
                WriteLiteral(row + literal, x - literal);
                literal = x;
            }
        }
        WriteLiteral(row + literal, x - literal);
    }
    void WritePair(u32 first, u32 second) {
        WriteByte(first);
        WriteByte(second);
    }
    bool Fits() const { return m_fits; }
    u8 * End() const { return m_out; }

private:
    void WriteLiteral(const u8 * bytes, u32 count) {
        if (count <= 2) {  // shorter literals would be commands
            for (u32 i = 0; i < count; i++) WritePair(1, bytes[i]);
            return;
        }
        WritePair(0, count);
        for (u32 i = 0; i < count; i++) WriteByte(bytes[i]);
        if (count % 2) WriteByte(0);
    }
    void WriteByte(u32 value) {
        m_fits = m_left > 0;
        if (!m_fits) return;
        *m_out++ = static_cast<u8>(value);
        m_left--;
    }

    u8 *  m_out;
    usize m_left;
    bool  m_fits = true;
};

// ---- Writing ----

struct Layout {
    bool paletted;
    bool hasMasks;
    u32  bitCount;
    u32  headerBytes;  // with masks and palette
    u32  offset;       // of plain rows
    u64  pixelRow;     // bytes in memory
    u64  fileRow;
};

bool MakeLayout(const ImgFileImage & image, Layout * layout) {
    u32  kinds = ImgFmtClassify(image.format);
    bool packed = kinds & IMG_FMT_PACKED_COLOR;
    bool paletted = kinds & IMG_FMT_PALETTED;
    if (image.levels != 1 || !(packed || paletted) || (packed && (kinds & IMG_FMT_ALPHA))) return false;

    layout->paletted = paletted;
    layout->hasMasks = packed && image.format != GR_FORMAT_RGB888 && image.format != GR_FORMAT_RGB555;
    layout->bitCount = ImgFmtGetBitCount(image.format);
    layout->headerBytes = FILE_HEADER_BYTES + INFO_HEADER_BYTES + (layout->hasMasks ? MASK_BYTES : 0) +
                          (paletted ? PALETTE_BYTES : 0);
    layout->offset = (layout->headerBytes + 3) & ~3u;
    layout->pixelRow = u64{image.dims.x} * layout->bitCount / 8;
    layout->fileRow = (layout->pixelRow + 3) & ~u64{3};
    return layout->offset + layout->fileRow * image.dims.y < MAX_ALLOC;
}

const u8 * RowFromBottom(const ImgFileImage & image, const Layout & layout, u32 row) {
    return image.bits[0] + (image.dims.y - 1 - row) * layout.pixelRow;
}

void WriteMasksAndPalette(const ImgFileImage & image, const Layout & layout, u8 * out) {
    if (layout.hasMasks) {
        ImgMasks masks = ImgFmtGetMasks(image.format);
        MemStore(out, masks.red);
        MemStore(out + 4, masks.green);
        MemStore(out + 8, masks.blue);
    }
    for (u32 i = 0; layout.paletted && i < IMG_PALETTE_ENTRIES; i++)
        MemStore(out + 4 * i, image.palette[i] & 0xFFFFFF);
}

// Bytes written; 0, and zeros there, if they would be more than `mostBytes`.
u64 WritePackedRows(const ImgFileImage & image, const Layout & layout, u8 * out, u64 mostBytes) {
    RleWriter rle(out, mostBytes);
    for (u32 y = 0; y < image.dims.y && rle.Fits(); y++) {
        rle.WriteRow(RowFromBottom(image, layout, y), image.dims.x);
        rle.WritePair(0, y + 1 < image.dims.y ? END_OF_LINE : END_OF_BITMAP);
    }
    if (rle.Fits()) return static_cast<u64>(rle.End() - out);
    MemZero(out, mostBytes);
    return 0;
}

void WriteHeader(const ImgFileImage & image, const Layout & layout, Compression compression, u32 offset,
                 u32 fileBytes, u8 * out) {
    u32 colors = layout.paletted ? IMG_PALETTE_ENTRIES : 0;
    MemStore(out, MAGIC);
    MemStore(out + 2, fileBytes);
    MemStore(out + 10, offset);
    MemStore(out + 14, INFO_HEADER_BYTES);
    MemStore(out + 18, image.dims);
    MemStore(out + 26, u16{1});
    MemStore(out + 28, static_cast<u16>(layout.bitCount));
    MemStore(out + 30, u32{compression});
    MemStore(out + 34, fileBytes - offset);
    MemStore(out + 46, colors);
    MemStore(out + 50, colors);
}

bool WriteBmp(const ImgFileImage & image, bool compress, TArray<u8> * file) {
    Layout layout;
    if (!MakeLayout(image, &layout)) return false;
    u64 dataBytes = layout.fileRow * image.dims.y;
    file->SetCount(0);
    file->SetCountZero(static_cast<u32>(layout.offset + dataBytes));
    u8 * out = file->Data();
    WriteMasksAndPalette(image, layout, out + MASKS_OFFSET);

    u64         packedBytes = compress && layout.paletted
                                  ? WritePackedRows(image, layout, out + layout.headerBytes, dataBytes - 1)
                                  : 0;
    Compression compression = packedBytes ? RLE8 : layout.hasMasks ? BIT_FIELDS : PLAIN;
    u32         offset = packedBytes ? layout.headerBytes : layout.offset;
    if (packedBytes)
        dataBytes = packedBytes;
    else
        for (u32 y = 0; y < image.dims.y; y++)
            MemCopy(out + offset + y * layout.fileRow, RowFromBottom(image, layout, y), layout.pixelRow);
    u32 fileBytes = static_cast<u32>(offset + dataBytes);
    WriteHeader(image, layout, compression, offset, fileBytes, out);
    file->SetCount(fileBytes);
    return true;
}

}  // namespace

bool ImgBmpProbe(const ImgFileData & file, ImgFileInfo * info) {
    Header header;
    if (!ReadHeader(file, &header)) return false;
    *info = {FormatOf(file, header), {header.width, header.height}, 1};
    if (info->format == GR_FORMATS) return false;
    if (info->format == GR_FORMAT_P8) {
        bool fits = header.offset - header.PaletteOffset() >= u64{header.colorsUsed} * 4;
        if (header.bytes < INFO_HEADER_BYTES || !fits) return false;
    }
    if (!file.Has(header.offset, header.dataBytes)) return false;
    if (header.compression == RLE8) return true;
    u64 available = header.dataBytes ? header.dataBytes : file.Size() - header.offset;  // 0: all there is
    return header.height && available / header.height >= header.RowBytes();
}

void ImgBmpDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette) {
    Header header;
    if (!ReadHeader(file, &header)) return;
    if (palette) {
        u64 entries = std::min<u64>((header.offset - header.PaletteOffset()) / 4, IMG_PALETTE_ENTRIES);
        for (u32 i = 0; i < IMG_PALETTE_ENTRIES; i++)
            palette[i] =
                0xFF000000 | (i < entries ? file.Get<u32>(header.PaletteOffset() + 4 * i) & 0xFFFFFF : 0);
    }
    if (header.compression == RLE8) return DecodeRle8(file, header.offset, image[0], info.dims);

    u32 sourceBytes = header.bitCount / 8;
    u32 destBytes = ImgFmtGetBitCount(info.format) / 8;
    for (u32 y = 0; y < info.dims.y; y++) {
        u8 * dest = image[0] + usize{info.dims.y - 1 - y} * info.dims.x * destBytes;
        u64  row = header.offset + y * header.RowBytes();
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
bool ImgBmpWriteRle(const ImgFileImage & image, TArray<u8> * file) { return WriteBmp(image, true, file); }
