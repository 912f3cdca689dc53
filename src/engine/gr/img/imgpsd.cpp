// Photoshop documents of 8 bits a channel: the merged picture, channel by channel. Numbers are big-endian.
// Also the writer of bare pixels.
#include "engine/gr/img/imgfile.h"
#include <algorithm>

namespace {

constexpr u32 SIGNATURE = ImgFourCc("8BPS");
constexpr u32 HEADER_BYTES = 26;
constexpr u32 PALETTE_BYTES = 3 * IMG_PALETTE_ENTRIES;
constexpr u32 MAX_CHANNELS = 4;  // that a pixel has room for

enum ColorMode : u16 {
    GREYS = 1,
    INDEXED = 2,
    RGB = 3
};
enum Compression : u16 {
    PLAIN = 0,
    PACK_BITS = 1
};

u16 Get16(const ImgFileData & file, u64 offset) { return __builtin_bswap16(file.Get<u16>(offset)); }
u32 Get32(const ImgFileData & file, u64 offset) { return __builtin_bswap32(file.Get<u32>(offset)); }

// Files have red first, pixels blue.
u32 ByteOfChannel(u32 channel, u32 pixelBytes) { return pixelBytes == 1 ? 0 : channel < 3 ? 2 - channel : 3; }

u32 FormatOf(u16 mode, u16 channels) {
    if (mode == GREYS && channels) return GR_FORMAT_L8;
    if (mode == INDEXED && channels == 1) return GR_FORMAT_P8;
    if (mode == RGB && channels == 3) return GR_FORMAT_RGB888;
    if (mode == RGB && channels > 3) return GR_FORMAT_ARGB8888;
    return GR_FORMATS;
}

void DecodePackedRow(const ImgFileData & row, u8 * dest, u32 width, u32 step) {
    constexpr u8 NOTHING = 128;
    u64          offset = 0;
    for (u32 x = 0; x < width && offset < row.Size();) {
        u8 head = row.Get<u8>(offset++);
        if (head == NOTHING) continue;
        bool literal = head < NOTHING;
        for (u32 count = literal ? head + 1 : 257 - head; count && x < width; count--) {
            dest[x++ * step] = row.Get<u8>(offset);
            offset += literal;
        }
        offset += !literal;
    }
}

}  // namespace

bool ImgPsdProbe(const ImgFileData & file, ImgFileInfo * info) {
    constexpr u16 VERSION = 1, DEPTH = 8;
    if (file.Size() < HEADER_BYTES || file.Get<u32>(0) != SIGNATURE) return false;
    if (Get16(file, 4) != VERSION || Get16(file, 22) != DEPTH) return false;
    *info = {FormatOf(Get16(file, 24), Get16(file, 12)), {Get32(file, 18), Get32(file, 14)}, 1};
    return info->format != GR_FORMATS;
}

void ImgPsdDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette) {
    u64 offset = HEADER_BYTES;
    if (palette)
        for (u32 i = 0; i < IMG_PALETTE_ENTRIES; i++) {
            u64 red = offset + 4 + i;
            palette[i] = 0xFF000000 | u32{file.Get<u8>(red)} << 16 |
                         u32{file.Get<u8>(red + IMG_PALETTE_ENTRIES)} << 8 |
                         file.Get<u8>(red + 2 * IMG_PALETTE_ENTRIES);
        }
    constexpr u32 SECTIONS = 3;  // palette, resources, layers
    for (u32 i = 0; i < SECTIONS; i++) offset += 4 + u64{Get32(file, offset)};
    u16 compression = Get16(file, offset);
    offset += 2;

    u32 stored = Get16(file, 12);
    u32 pixelBytes = ImgFmtGetBitCount(info.format) / 8;
    u32 channels = std::min({stored, pixelBytes, MAX_CHANNELS});
    u64 counts = offset;  // bytes of every row of every channel
    if (compression == PACK_BITS) offset += u64{stored} * info.dims.y * 2;
    for (u32 channel = 0; channel < channels; channel++)
        for (u32 y = 0; y < info.dims.y; y++) {
            if (offset >= file.Size()) return;
            u8 * dest = image[0] + usize{y} * info.dims.x * pixelBytes + ByteOfChannel(channel, pixelBytes);
            u64  bytes = info.dims.x;
            if (compression == PACK_BITS) {
                bytes = Get16(file, counts + (u64{channel} * info.dims.y + y) * 2);
                DecodePackedRow(file.Part(offset, bytes), dest, info.dims.x, pixelBytes);
            } else if (compression == PLAIN) {
                for (u32 x = 0; x < info.dims.x; x++) dest[x * pixelBytes] = file.Get<u8>(offset + x);
            }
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
    constexpr u32 EMPTY_SECTIONS_BYTES = 14;  // three lengths and the compression
    u32           channels = ImgFmtGetBitCount(image.format) / 8;
    u64           plane = u64{image.dims.x} * image.dims.y;
    u32           header = HEADER_BYTES + EMPTY_SECTIONS_BYTES + (mode == INDEXED ? PALETTE_BYTES : 0);
    if (image.levels != 1 || header + plane * channels >= MAX_ALLOC) return false;
    file->SetCount(0);
    file->SetCountZero(static_cast<u32>(header + plane * channels));

    u8 * out = file->Data();
    MemStore(out, SIGNATURE);
    MemStore(out + 4, __builtin_bswap16(1));
    MemStore(out + 12, __builtin_bswap16(static_cast<u16>(channels)));
    MemStore(out + 14, __builtin_bswap32(image.dims.y));
    MemStore(out + 18, __builtin_bswap32(image.dims.x));
    MemStore(out + 22, __builtin_bswap16(8));
    MemStore(out + 24, __builtin_bswap16(mode));
    if (mode == INDEXED) {
        MemStore(out + HEADER_BYTES, __builtin_bswap32(PALETTE_BYTES));
        u8 * red = out + HEADER_BYTES + 4;
        for (u32 i = 0; i < IMG_PALETTE_ENTRIES; i++)
            for (u32 channel = 0; channel < 3; channel++)
                red[channel * IMG_PALETTE_ENTRIES + i] =
                    static_cast<u8>(image.palette[i] >> (16 - 8 * channel));
    }
    out += header;
    for (u32 channel = 0; channel < channels; channel++) {
        const u8 * source = image.bits[0] + ByteOfChannel(channel, channels);
        for (u64 i = 0; i < plane; i++) *out++ = source[i * channels];
    }
    return true;
}

bool ImgRawWrite(const ImgFileImage & image, TArray<u8> * file) {
    u64 bytes = ImgCalcFormatLevelSize(image.format, image.dims, 0);
    if (image.levels != 1 || (ImgFmtClassify(image.format) & IMG_FMT_PALETTED) || bytes >= MAX_ALLOC)
        return false;
    file->SetCount(static_cast<u32>(bytes));
    MemCopy(file->Data(), image.bits[0], bytes);
    return true;
}
