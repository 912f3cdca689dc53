// imgpixel.h - reads and writes single pixels of the packed formats. Internal to the image module.
//
// Each format can be read as ARGB 8888 and written from it. All converters are composed of these two functions, so
// they treat field widths, luminance, palettes and blending in the same way.
#pragma once
#include "base/rtl/mem.h"
#include "engine/gr/img/imgpal.h"
#include "engine/gr/img/imgprec.h"
#include <algorithm>

// The fields are not masked, so each must fit in 8 bits. A larger one would spill into the channel
// above it.
constexpr u32 ImgArgb(u32 alpha, u32 red, u32 green, u32 blue) {
    return alpha << 24 | red << 16 | green << 8 | blue;
}
// The product copies the level into all three colours: 0x80 becomes 0x808080. A luminance above
// 255 would reach the alpha bits.
constexpr u32 ImgGrey(u32 alpha, u32 luminance) { return alpha << 24 | luminance * 0x010101; }

// The weights add up to 0x10101, so that the luminance of a grey equals its level.
constexpr u32 ImgLuminance(u32 pixel) {
    // The sum cannot overflow: for white it is 255 * 65793 = 0xFFFFFF, which the shift turns into
    // 255. Alpha is ignored.
    return ((pixel >> 16 & 0xFF) * 14443 + (pixel >> 8 & 0xFF) * 46649 + (pixel & 0xFF) * 4701) >> 16;
}

// Converts a bit field from FROM to TO bits.
template <u32 FROM, u32 TO>
constexpr u32 ImgConvertField(u32 field) {
    // From 5 to 8 bits, 16 becomes 16 << 3 | 16 >> 2 = 132, and 31 becomes 255. The field must
    // have no bits above FROM, since they would end up in a neighbouring channel.
    if constexpr (FROM < TO) return ImgPrecWiden(FROM, TO, field);
    // From 8 to 5 bits, 132 becomes (132 - 4 + 4) >> 3 = 16, the field it was widened from. The
    // subtraction keeps 255 in range: (255 - 7 + 4) >> 3 is 31, whereas 259 >> 3 would be 32.
    if constexpr (FROM > TO) return ImgPrecNarrow(FROM, TO, field);
    return field;
}

// The result is both a stored pixel and the index into ImgInversePalette::entries, so a change of
// this layout affects paletted destinations too. Alpha is dropped.
constexpr u32 ImgTo565(u32 pixel) {
    return ImgConvertField<8, 5>(pixel >> 16 & 0xFF) << 11 | ImgConvertField<8, 6>(pixel >> 8 & 0xFF) << 5 |
           ImgConvertField<8, 5>(pixel & 0xFF);
}

// Blending uses the source's alpha with 4 bits. Both products are rounded in the same way, so that blending a value
// with itself does not change it.
constexpr u32 ImgBlendWeight(u32 alpha) { return (alpha * 15 + 128) / 255; }
constexpr u32 ImgBlendChannel(u32 source, u32 dest, u32 weight) {
    // Starts from whichever colour has the larger share and moves it towards the other, so that
    // this weight is at most 7.
    u32 minorWeight = std::min(weight, 15 - weight);
    // The difference may be negative and then wraps. The unsigned addition or subtraction below
    // wraps back: source 100, dest 200 and weight 5 give 33 - 67, hence 200 - 34 = 166.
    u32 change = (source * minorWeight + 8) / 15 - (dest * minorWeight + 8) / 15;
    return weight < 8 ? dest + change : source - change;
}
constexpr u32 ImgBlendColor(u32 source, u32 dest) {  // result has alpha 0
    // An alpha of 127 gives 7 and 128 gives 8. Up to 8 the weight is 0 and dest is kept; from 247
    // it is 15 and source replaces it.
    u32 weight = ImgBlendWeight(source >> 24);
    u32 result = 0;
    // Stops before the alpha byte. Each blended channel stays within 0 to 255, so the shifted
    // results do not overlap.
    for (u32 shift = 0; shift < 24; shift += 8)
        result |= ImgBlendChannel(source >> shift & 0xFF, dest >> shift & 0xFF, weight) << shift;
    return result;
}
// An opaque dest stays opaque, whatever is drawn over it.
constexpr u32 ImgBlend(u32 source, u32 dest) {  // result has the larger alpha
    return ImgBlendColor(source, dest) | std::max(source >> 24, dest >> 24) << 24;
}

// Without a general definition, a format that has no specialization below fails to compile instead
// of being converted wrongly.
template <GrFormat FORMAT>
struct ImgPixel;  // BYTES; Read: returns a pixel as ARGB 8888; Write: stores one

template <u32 PIXEL_BYTES>
struct ImgPixelBytes {
    static constexpr u32 BYTES = PIXEL_BYTES;
};

template <>
struct ImgPixel<GR_FORMAT_ARGB8888> : ImgPixelBytes<4> {
    static u32 Read(const u8 * bits, const u32 *) { return MemLoad<u32>(bits); }
    static void Write(u8 * bits, u32 pixel, const ImgInversePalette *) { MemStore(bits, pixel); }
};

template <>
struct ImgPixel<GR_FORMAT_XRGB8888> : ImgPixelBytes<4> {
    // The stored fourth byte is replaced by full alpha here, but Write stores the pixel's alpha in
    // it unchanged. Blending as ARGB 8888 relies on that byte.
    static u32 Read(const u8 * bits, const u32 *) { return MemLoad<u32>(bits) | 0xFF000000; }
    static void Write(u8 * bits, u32 pixel, const ImgInversePalette *) { MemStore(bits, pixel); }
};

template <>
struct ImgPixel<GR_FORMAT_ARGB4444> : ImgPixelBytes<2> {
    static u32 Read(const u8 * bits, const u32 *) {
        u32 pixel = MemLoad<u16>(bits);
        // Moves each 4-bit field to the bottom of its own byte. Multiplying by 17 then repeats it
        // in the upper half without a carry: 0x8F3A becomes 0x88FF33AA.
        return ((pixel & 0xF000) << 12 | (pixel & 0xF00) << 8 | (pixel & 0xF0) << 4 | (pixel & 0xF)) * 17;
    }
    static void Write(u8 * bits, u32 pixel, const ImgInversePalette *) {
        MemStore(bits, static_cast<u16>(ImgConvertField<8, 4>(pixel >> 24) << 12 |
                                        ImgConvertField<8, 4>(pixel >> 16 & 0xFF) << 8 |
                                        ImgConvertField<8, 4>(pixel >> 8 & 0xFF) << 4 |
                                        ImgConvertField<8, 4>(pixel & 0xFF)));
    }
};

template <>
struct ImgPixel<GR_FORMAT_RGB555> : ImgPixelBytes<2> {
    // Bit 15 is ignored, so that ARGB 1555 can share this function and add its own alpha.
    static u32 ReadColor(u32 pixel) {  // alpha 0
        return ImgArgb(0, ImgConvertField<5, 8>(pixel >> 10 & 31), ImgConvertField<5, 8>(pixel >> 5 & 31),
                       ImgConvertField<5, 8>(pixel & 31));
    }
    // Leaves bit 15 clear, which lets ARGB 1555 put its alpha bit there.
    static u32 WriteColor(u32 pixel) {
        return ImgConvertField<8, 5>(pixel >> 16 & 0xFF) << 10 |
               ImgConvertField<8, 5>(pixel >> 8 & 0xFF) << 5 | ImgConvertField<8, 5>(pixel & 0xFF);
    }
    static u32 Read(const u8 * bits, const u32 *) { return ReadColor(MemLoad<u16>(bits)) | 0xFF000000; }
    static void Write(u8 * bits, u32 pixel, const ImgInversePalette *) {
        MemStore(bits, static_cast<u16>(WriteColor(pixel)));
    }
};

template <>
struct ImgPixel<GR_FORMAT_ARGB1555> : ImgPixelBytes<2> {
    static u32 Read(const u8 * bits, const u32 *) {
        u32 pixel = MemLoad<u16>(bits);
        // Subtracting the top bit from 0 gives either no bits or all bits, hence an alpha of 0 or
        // 255.
        return ImgPixel<GR_FORMAT_RGB555>::ReadColor(pixel) | (0 - (pixel >> 15)) << 24;
    }
    static void Write(u8 * bits, u32 pixel, const ImgInversePalette *) {
        // The top bit of alpha decides: 127 is stored as 0, 128 as 1.
        MemStore(bits, static_cast<u16>(ImgPixel<GR_FORMAT_RGB555>::WriteColor(pixel) | (pixel >> 31) << 15));
    }
};

template <>
struct ImgPixel<GR_FORMAT_RGB888> : ImgPixelBytes<3> {
    static u32 Read(const u8 * bits, const u32 *) { return ImgArgb(0xFF, bits[2], bits[1], bits[0]); }
    static void Write(u8 * bits, u32 pixel, const ImgInversePalette *) {
        // Two stores of 2 bytes and 1 byte, because a 4-byte store would overwrite the blue of the
        // next pixel.
        MemStore(bits, static_cast<u16>(pixel));
        bits[2] = static_cast<u8>(pixel >> 16);
    }
};

template <>
struct ImgPixel<GR_FORMAT_RGB565> : ImgPixelBytes<2> {
    static u32 Read(const u8 * bits, const u32 *) {
        u32 pixel = MemLoad<u16>(bits);
        return ImgArgb(0xFF, ImgConvertField<5, 8>(pixel >> 11), ImgConvertField<6, 8>(pixel >> 5 & 63),
                       ImgConvertField<5, 8>(pixel & 31));
    }
    static void Write(u8 * bits, u32 pixel, const ImgInversePalette *) {
        MemStore(bits, static_cast<u16>(ImgTo565(pixel)));
    }
};

template <>
struct ImgPixel<GR_FORMAT_R32F> : ImgPixelBytes<4> {  // not supported as a destination
    static u32 Read(const u8 * bits, const u32 *) {
        f32 value = MemLoad<f32>(bits);
        // The value is limited before the cast, since converting a float that does not fit into
        // u32 is undefined. The cast truncates: 0.5 gives 127.
        return ImgGrey(0xFF, value > 0 ? static_cast<u32>(255 * std::min(value, 1.0f)) : 0);  // also for NaN
    }
};

template <>
struct ImgPixel<GR_FORMAT_AL88> : ImgPixelBytes<2> {
    static u32 Read(const u8 * bits, const u32 *) { return ImgGrey(bits[1], bits[0]); }
    static void Write(u8 * bits, u32 pixel, const ImgInversePalette *) {
        bits[0] = static_cast<u8>(ImgLuminance(pixel));
        bits[1] = static_cast<u8>(pixel >> 24);
    }
};

template <>
struct ImgPixel<GR_FORMAT_AL44> : ImgPixelBytes<1> {
    // The upper half is alpha, the lower half luminance: 0x8F gives alpha 0x88 and luminance 0xFF.
    static u32 Read(const u8 * bits, const u32 *) { return ImgGrey((*bits >> 4) * 17u, (*bits & 15) * 17u); }
    static void Write(u8 * bits, u32 pixel, const ImgInversePalette *) {
        *bits = static_cast<u8>(ImgConvertField<8, 4>(pixel >> 24) << 4 |
                                ImgConvertField<8, 4>(ImgLuminance(pixel)));
    }
};

template <>
struct ImgPixel<GR_FORMAT_AL8> : ImgPixelBytes<1> {
    // The one byte serves as both alpha and luminance. Write stores the luminance, so the original
    // alpha is lost.
    static u32 Read(const u8 * bits, const u32 *) { return ImgGrey(*bits, *bits); }
    static void Write(u8 * bits, u32 pixel, const ImgInversePalette *) {
        *bits = static_cast<u8>(ImgLuminance(pixel));
    }
};

template <>
struct ImgPixel<GR_FORMAT_L8> : ImgPixelBytes<1> {
    static u32 Read(const u8 * bits, const u32 *) { return ImgGrey(0xFF, *bits); }
    static void Write(u8 * bits, u32 pixel, const ImgInversePalette *) {
        *bits = static_cast<u8>(ImgLuminance(pixel));
    }
};

template <>
struct ImgPixel<GR_FORMAT_A8> : ImgPixelBytes<1> {
    // Reads as white with the stored alpha. Write keeps just the alpha.
    static u32 Read(const u8 * bits, const u32 *) { return ImgGrey(*bits, 0xFF); }
    static void Write(u8 * bits, u32 pixel, const ImgInversePalette *) {
        *bits = static_cast<u8>(pixel >> 24);
    }
};

template <>
struct ImgPixel<GR_FORMAT_P8> : ImgPixelBytes<1> {
    // The palette is needed here, unlike in the other formats, and must cover every index that
    // occurs in the image.
    static u32 Read(const u8 * bits, const u32 * palette) { return palette[*bits]; }
    // Needs an inverse palette. Colours with an alpha below 128 all become the transparent index;
    // the others are looked up with their 565 value.
    static void Write(u8 * bits, u32 pixel, const ImgInversePalette * inverse) {
        *bits = pixel >> 31 ? inverse->entries[ImgTo565(pixel)] : inverse->transparent;
    }
};

// Signed slopes; the zero level is 128 in ARGB 8888.
template <>
struct ImgPixel<GR_FORMAT_VU88> : ImgPixelBytes<2> {
    // Flipping the top bit shifts the signed range: -128, 0 and 127 become 0, 128 and 255. The
    // first byte is read as red, the second as green.
    static u32 Read(const u8 * bits, const u32 *) {
        return ImgArgb(0xFF, bits[0] ^ 0x80, bits[1] ^ 0x80, 0xFF);
    }
    static void Write(u8 * bits, u32 pixel, const ImgInversePalette *) {
        // The same flip restores the signed value, and the cast drops the channels above it. Blue
        // and alpha are not stored.
        bits[0] = static_cast<u8>(pixel >> 16 ^ 0x80);
        bits[1] = static_cast<u8>(pixel >> 8 ^ 0x80);
    }
};
