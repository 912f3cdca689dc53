// Photoshop documents with 8 bits per channel: reads and writes the merged image, which is stored channel by channel.
// Numbers are big-endian. Also writes raw pixels.
#include "engine/gr/img/imgfile.h"
#include <algorithm>

namespace {

// Consists of bytes, so it has no alignment needs. Structures made of it have no padding and can
// be loaded from any file offset.
template <class T>
struct BigEndian {
    u8 bytes[sizeof(T)];

    operator T() const {
        T value = 0;
        // The first byte ends up on top: 01 02 is read as 0x0102.
        for (u8 byte : bytes) value = static_cast<T>(value << 8 | byte);
        return value;
    }
    void operator=(T value) {
        // Fills the bytes from last to first, taking the lowest 8 bits each time.
        for (usize i = sizeof(T); i--; value = static_cast<T>(value >> 8)) bytes[i] = static_cast<u8>(value);
    }
};
using Big16 = BigEndian<u16>;
using Big32 = BigEndian<u32>;

// Followed by three sections, each preceded by its length (palette, resources, layers), then by the compression type
// and the pixels.
struct Header {
    Big32 signature;
    Big16 version;
    u8 reserved[6];
    Big16 channels;
    Big32 height, width;
    Big16 depth;
    Big16 mode;
};
// Padding would shift every offset after it, as the sections are located from sizeof(Header).
static_assert(sizeof(Header) == 26);

constexpr u32 SIGNATURE = 0x38425053;  // "8BPS"
constexpr u16 VERSION = 1, DEPTH = 8;
constexpr u32 SECTIONS = 3;
// The palette is the content of the first section, so it starts after the header and that
// section's length, at byte 30.
constexpr u32 PALETTE_OFFSET = sizeof(Header) + sizeof(Big32);
constexpr u32 PALETTE_BYTES = 3 * IMG_PALETTE_ENTRIES;  // all reds, then greens, then blues

enum ColorMode : u16 {
    GREYS = 1,
    INDEXED = 2,
    RGB = 3
};
enum Compression : u16 {
    UNCOMPRESSED = 0,
    PACK_BITS = 1
};

u64 FindCompressionOffset(const ImgFileData & file) {
    u64 offset = sizeof(Header);
    // Each section is skipped by its own length. With three empty sections the result is 26 + 3 *
    // 4 = 38. The lengths come from the file and their sum can exceed 32 bits, hence the u64.
    for (u32 i = 0; i < SECTIONS; i++) offset += sizeof(Big32) + file.Get<Big32>(offset);
    return offset;
}

// Byte offset of a channel in a pixel. Files start with red, pixels with blue.
u32 GetChannelOffset(u32 channel, u32 pixelBytes) {
    // Red, green and blue go to bytes 2, 1 and 0, alpha to byte 3. Formats of one byte have just
    // offset 0.
    return pixelBytes == 1 ? 0 : channel < 3 ? 2 - channel : 3;
}

// Further channels of grey images are ignored; in RGB images the fourth becomes alpha. GR_FORMATS
// means that the combination is not supported.
GrFormat GetFormat(u16 mode, u16 channels) {
    if (mode == GREYS && channels) return GR_FORMAT_L8;
    if (mode == INDEXED && channels == 1) return GR_FORMAT_P8;
    if (mode == RGB && channels == 3) return GR_FORMAT_RGB888;
    if (mode == RGB && channels > 3) return GR_FORMAT_ARGB8888;
    return GR_FORMATS;
}

void DecodePackedRow(const ImgFileData & row, u8 * dest, u32 width, u32 pixelStride) {
    constexpr u8 NO_OPERATION = 128;
    u64 offset = 0;
    for (u32 x = 0; x < width && offset < row.Size();) {
        u8 control = row.Get<u8>(offset++);
        if (control == NO_OPERATION) continue;
        bool isLiteral = control < NO_OPERATION;  // else the next byte is repeated
        // A control byte of 2 copies the next 3 bytes; 254 repeats the next byte 257 - 254 = 3
        // times. Runs are cut off at the row's width, so a damaged file cannot write beyond it.
        for (u32 count = isLiteral ? control + 1 : 257 - control; count && x < width; count--) {
            dest[x++ * pixelStride] = row.Get<u8>(offset);
            // Literals advance by one byte per pixel. A repeated byte is passed once, after its
            // run.
            offset += isLiteral;
        }
        offset += !isLiteral;
    }
}

void ReadPalette(const ImgFileData & file, u32 * palette) {
    for (u32 i = 0; i < IMG_PALETTE_ENTRIES; i++) {
        // The three shifts below move this 0xFF up into the alpha byte, so every entry is opaque.
        palette[i] = 0xFF;
        for (u32 channel = 0; channel < 3; channel++)
            palette[i] = palette[i] << 8 | file.Get<u8>(PALETTE_OFFSET + channel * IMG_PALETTE_ENTRIES + i);
    }
}

// Reverses ReadPalette and drops the alpha. The file must already have room for the palette.
void WritePalette(const u32 * palette, u8 * file) {
    Big32 length;
    length = PALETTE_BYTES;
    MemStore(file + sizeof(Header), length);
    for (u32 i = 0; i < IMG_PALETTE_ENTRIES; i++)
        for (u32 channel = 0; channel < 3; channel++)
            file[PALETTE_OFFSET + channel * IMG_PALETTE_ENTRIES + i] =
                static_cast<u8>(palette[i] >> (16 - 8 * channel));
}

}  // namespace

bool ImgPsdProbe(const ImgFileData & file, ImgFileInfo * info) {
    const Header header = file.Get<Header>(0);  // all zeros if the file is truncated
    // The conversions to numbers happen in these comparisons, so they work on the file's values
    // and not on its byte order.
    if (header.signature != SIGNATURE || header.version != VERSION || header.depth != DEPTH) return false;
    // ReadPalette expects exactly this size, as its offsets to the greens and blues are fixed.
    if (header.mode == INDEXED && file.Get<Big32>(sizeof header) != PALETTE_BYTES) return false;
    if (file.Get<Big16>(FindCompressionOffset(file)) > PACK_BITS) return false;
    *info = {.format = GetFormat(header.mode, header.channels),
             .dims = {header.width, header.height},
             .levels = 1};
    // The information is filled in even if the format is rejected, so it is meaningful only when
    // the result is true.
    return info->format != GR_FORMATS;
}

// Expects information from a successful ImgPsdProbe. A null palette skips reading it. The rows of
// the image are written without padding.
void ImgPsdDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette) {
    if (palette) ReadPalette(file, palette);
    u64 offset = FindCompressionOffset(file);
    const bool isPacked = file.Get<Big16>(offset) == PACK_BITS;
    offset += sizeof(Big16);

    const u32 pixelBytes = ImgFmtGetBitCount(info.format) / 8;  // additional channels are ignored
    u64 rowLengthOffset = offset;  // if packed, the rows' lengths precede the pixels
    // Uses the file's channel count, as ignored channels have row lengths too: 5 channels of 100
    // rows take 1000 bytes.
    if (isPacked) offset += u64{file.Get<Header>(0).channels} * info.dims.y * sizeof(Big16);
    // Both offsets run on from one channel to the next. If the file ends early, the remaining
    // bytes of the image are left as they are.
    for (u32 channel = 0; channel < pixelBytes; channel++)
        for (u32 y = 0; y < info.dims.y && offset < file.Size(); y++, rowLengthOffset += sizeof(Big16)) {
            u8 * dest =
                image[0] + usize{y} * info.dims.x * pixelBytes + GetChannelOffset(channel, pixelBytes);
            u32 bytes = isPacked ? u32{file.Get<Big16>(rowLengthOffset)} : info.dims.x;
            if (isPacked)
                DecodePackedRow(file.SubRange(offset, bytes), dest, info.dims.x, pixelBytes);
            else
                for (u32 x = 0; x < info.dims.x; x++) dest[x * pixelBytes] = file.Get<u8>(offset + x);
            // Advances by the stored length, not by what the decoder used, so a damaged row does
            // not displace the next one.
            offset += bytes;
        }
}

bool ImgPsdWrite(const ImgFileImage & image, TArray<u8> * file) {
    ColorMode mode;
    switch (image.format) {
    case GR_FORMAT_ARGB8888:
    case GR_FORMAT_RGB888: mode = RGB; break;
    case GR_FORMAT_L8: mode = GREYS; break;
    case GR_FORMAT_P8: mode = INDEXED; break;
    default: return false;
    }
    const u32 channels = ImgFmtGetBitCount(image.format) / 8;
    const u64 channelBytes = u64{image.dims.x} * image.dims.y;
    // Without a palette this is 26 + 12 + 2 = 40 bytes.
    const u64 pixelOffset =
        sizeof(Header) + SECTIONS * sizeof(Big32) + sizeof(Big16) + (mode == INDEXED ? PALETTE_BYTES : 0);
    if (image.levels != 1 || pixelOffset + channelBytes * channels >= MAX_ALLOC) return false;
    // The lengths of the empty sections and the compression type are not written below. They
    // depend on the zeros from here, and 0 means UNCOMPRESSED.
    file->SetCountZero(static_cast<u32>(pixelOffset + channelBytes * channels));

    Header header = {};
    header.signature = SIGNATURE;
    header.version = VERSION;
    header.channels = static_cast<u16>(channels);
    header.height = image.dims.y;
    header.width = image.dims.x;
    header.depth = DEPTH;
    header.mode = mode;
    MemStore(file->Data(), header);
    if (mode == INDEXED) WritePalette(image.palette, file->Data());
    u8 * out = file->Data() + pixelOffset;
    // Writes whole channels one after the other, picking every channels-th byte of the pixels.
    for (u32 channel = 0; channel < channels; channel++) {
        const u8 * source = image.bits[0] + GetChannelOffset(channel, channels);
        for (u64 i = 0; i < channelBytes; i++) *out++ = source[i * channels];
    }
    return true;
}

bool ImgRawWrite(const ImgFileImage & image, TArray<u8> * file) {
    u64 bytes = ImgCalcFormatLevelSize(image.format, image.dims);
    // Paletted images are refused because the output has no place for their palette.
    if (image.levels != 1 || (ImgFmtClassify(image.format) & IMG_FMT_PALETTED) || bytes >= MAX_ALLOC)
        return false;
    file->SetCount(static_cast<u32>(bytes));
    MemCopy(file->Data(), image.bits[0], bytes);
    return true;
}
