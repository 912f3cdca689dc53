#include "engine/gr/fnt/fntrle.h"
#include <bit>

static constexpr u32 MAX_UNIT = 15;
static constexpr u8 s_greyLevels[MAX_UNIT + 1] = {0x00, 0x66, 0x79, 0x8D, 0x97, 0xA5, 0xAF, 0xBD,
                                                  0xC6, 0xCE, 0xD6, 0xDE, 0xE7, 0xEF, 0xF7, 0xFF};

static constexpr bool IsRun(u32 unit) { return unit == 0 || unit == MAX_UNIT; }

// --- Checking ----------------------------------------------------------------------------------------

namespace {

// Reads 4-bit units. Returns 0 after the end; IsPastEnd() tells that it happened.
class UnitReader {
public:
    UnitReader(const u8 * data, u32 bytes, u32 offset)
        : m_data(data), m_end(u64{bytes} * 2), m_unit(u64{offset} * 2) {}

    u32 ReadUnit() {
        const u64 unit = m_unit++;
        return unit < m_end ? m_data[unit / 2] >> (unit % 2 * 4) & MAX_UNIT : 0;
    }
    u32 ReadSmallNumber() {
        const u32 low = ReadUnit();
        return low < 8 ? low : (low & 7) + 8 * ReadUnit();
    }
    u64 ReadRunLength() {
        u64 length = 1;
        u32 unit;
        do length += unit = ReadUnit();
        while (unit == MAX_UNIT);
        return length;
    }
    // Skips most pixels of a grey glyph, and subtracts their number from *pixels. Returns true if it stopped inside a
    // run whose length continues.
    bool SkipGreyPixels(u32 * pixels);

    u64 UnitIndex() const { return m_unit; }
    bool IsPastEnd() const { return m_unit > m_end; }

private:
    const u8 * m_data;
    u64 m_end;
    u64 m_unit;
};

// For each byte of a grey glyph: how many pixels it stands for, and IN_RUN if a run's length continues in the next
// byte. The low half is for bytes that begin with a pixel; the bits from IN_RUN up are for bytes that continue a
// run's length.
struct GreySkipTable {
    static constexpr u32 IN_RUN = 16, MAX_PIXELS_PER_BYTE = 2 * MAX_UNIT;
    u32 bytes[256] = {};

    constexpr GreySkipTable() {
        for (u32 i = 0; i < 256; ++i) {
            for (const u32 start : {0u, IN_RUN}) {
                u32 pixels = 0, state = start;
                for (const u32 unit : {i & MAX_UNIT, i >> 4}) {
                    pixels += state ? unit : 1;
                    state = (state ? unit == MAX_UNIT : IsRun(unit)) ? IN_RUN : 0;
                }
                bytes[i] |= (pixels << 8 | state) << start;
            }
        }
    }
};
constexpr GreySkipTable s_skipTable;

// Optimised, because the complete font is parsed when its first letter is drawn.
bool UnitReader::SkipGreyPixels(u32 * pixels) {
    u32 state = 0, remaining = *pixels;
    if (m_unit % 2) {
        state = IsRun(ReadUnit()) ? GreySkipTable::IN_RUN : 0;
        --remaining;
    }
    u64 byteIndex = m_unit / 2;
    for (; remaining > GreySkipTable::MAX_PIXELS_PER_BYTE && byteIndex < m_end / 2; ++byteIndex) {
        const u32 step = s_skipTable.bytes[m_data[byteIndex]] >> state;
        state = step & GreySkipTable::IN_RUN;
        remaining -= step >> 8 & 0xFF;
    }
    m_unit = byteIndex * 2;
    *pixels = remaining;
    return state;
}

}  // namespace

u32 FontRleParse(const u8 * data, u32 bytes, u32 offset, FontGlyph * glyph) {
    UnitReader units(data, bytes, offset);
    glyph->top = static_cast<u8>(units.ReadSmallNumber());
    glyph->width = static_cast<u8>(units.ReadSmallNumber() + 1);
    glyph->height = static_cast<u8>(units.ReadSmallNumber() + 1);
    glyph->type = static_cast<u8>(units.ReadUnit());
    if (glyph->type != FONT_RLE_GREY && !IsRun(glyph->type)) return 0;
    if (units.UnitIndex() > ~0u) return 0;
    glyph->pixels = static_cast<u32>(units.UnitIndex());
    u32 remaining = u32{glyph->width} * glyph->height;
    const bool isGrey = glyph->type == FONT_RLE_GREY;
    bool isInRun = isGrey && units.SkipGreyPixels(&remaining);
    while ((remaining || isInRun) && !units.IsPastEnd()) {
        const u64 length = std::exchange(isInRun, false)        ? units.ReadRunLength() - 1
                           : isGrey && !IsRun(units.ReadUnit()) ? 1
                                                                : units.ReadRunLength();
        if (length > remaining) return 0;
        remaining -= static_cast<u32>(length);
    }
    return units.IsPastEnd() ? 0 : static_cast<u32>((units.UnitIndex() + 1) / 2);
}

// --- Decoding ----------------------------------------------------------------------------------------

namespace {

// For each pair of units of a grey glyph: the pixels that they stand for. The decoder always writes 16 pixels, then
// advances by `counts`.
struct GreyStepTable {
    u8 bits[256] = {};  // consumed bits; 0: a run that continues in further units
    u8 counts[256] = {};
    u8 pixels[256][16] = {};

    constexpr GreyStepTable() {
        for (u32 i = 0; i < 256; ++i) {
            const u32 first = i & MAX_UNIT, second = i >> 4;
            const bool isRun = IsRun(first), isPair = !isRun && !IsRun(second);
            for (u8 & pixel : pixels[i]) pixel = s_greyLevels[first];
            if (isPair) pixels[i][1] = s_greyLevels[second];
            counts[i] = static_cast<u8>(isRun ? second + 1 : isPair ? 2 : 1);
            bits[i] = isRun && second == MAX_UNIT ? 0 : isRun || isPair ? 8 : 4;
        }
    }
};
constexpr GreyStepTable s_stepTable;

// Reads units without bounds checks.
class UnitCursor {
public:
    UnitCursor(const u8 * data, u32 unit) : m_data(data), m_unit(unit) {}

    // Returns at least the next 15 units.
    u64 PeekWord() const {
        u64 word;
        __builtin_memcpy(&word, m_data + m_unit / 2, sizeof(word));
        return word >> (m_unit % 2 * 4);
    }
    void Skip(u32 units) { m_unit += units; }
    u32 ReadRunLength() {
        u32 length = 1, unit;
        do {
            unit = m_data[m_unit / 2] >> (m_unit % 2 * 4) & MAX_UNIT;
            length += unit;
            ++m_unit;
        } while (unit == MAX_UNIT);
        return length;
    }

private:
    const u8 * m_data;
    u64 m_unit;
};

}  // namespace

static void DecodeGrey(UnitCursor units, u8 * pixels, const u8 * end) {
    static constexpr u32 STEPS_PER_WORD = 7;  // two units each: fits into the 15 units of a word
    while (pixels < end) {
        u64 word = units.PeekWord();
        u32 usedBits = 0;
        for (u32 i = 0; i < STEPS_PER_WORD && pixels < end; ++i) {
            const u32 step = word & 0xFF;
            const u32 bits = s_stepTable.bits[step];
            if (!bits) [[unlikely]] {
                units.Skip(usedBits / 4 + 1);
                const u32 length = units.ReadRunLength();
                MemSet(pixels, s_stepTable.pixels[step][0], length);
                pixels += length;
                usedBits = 0;
                break;
            }
            __builtin_memcpy(pixels, s_stepTable.pixels[step], sizeof(s_stepTable.pixels[step]));
            pixels += s_stepTable.counts[step];
            word >>= bits;
            usedBits += bits;
        }
        units.Skip(usedBits / 4);
    }
}

void FontRleDecode(const u8 * data, const FontGlyph & glyph, u8 * pixels) {
    const u8 * end = pixels + u32{glyph.width} * glyph.height;
    UnitCursor units(data, glyph.pixels);
    if (glyph.type == FONT_RLE_GREY) return DecodeGrey(units, pixels, end);
    for (u8 value = s_greyLevels[glyph.type]; pixels < end; value = static_cast<u8>(~value)) {
        const u32 length = units.ReadRunLength();
        MemSet(pixels, value, length);
        pixels += length;
    }
}

// --- Encoding ----------------------------------------------------------------------------------------

namespace {

class UnitWriter {
public:
    explicit UnitWriter(TArray<u8> * data) : m_data(data) {}

    void WriteUnit(u32 unit) {
        if (m_hasLowHalf)
            m_data->Top() |= static_cast<u8>(unit << 4);
        else
            m_data->Add(static_cast<u8>(unit));
        m_hasLowHalf = !m_hasLowHalf;
    }
    void WriteSmallNumber(u32 value) {
        ASSERT(value < FONT_GLYPH_MAX_SIDE);
        WriteUnit(value < 8 ? value : 8 | (value & 7));
        if (value >= 8) WriteUnit(value / 8);
    }
    void WriteRunLength(u32 length) {
        u32 rest = length - 1;
        for (; rest >= MAX_UNIT; rest -= MAX_UNIT) WriteUnit(MAX_UNIT);
        WriteUnit(rest);
    }

private:
    TArray<u8> * m_data;
    bool m_hasLowHalf = false;
};

}  // namespace

static u32 FindNearestGrey(u32 value) {
    u32 nearest = 0;
    for (u32 i = 1; i <= MAX_UNIT; ++i) {
        const auto distance = [=](u32 unit) {
            return std::max<u32>(s_greyLevels[unit], value) - std::min<u32>(s_greyLevels[unit], value);
        };
        if (distance(i) < distance(nearest)) nearest = i;
    }
    return nearest;
}

void FontRleEncode(u32 top, u32 width, u32 height, const u8 * pixels, TArray<u8> * data) {
    TArray<u8> units;
    for (u32 i = 0; i < width * height; ++i) units.Add(static_cast<u8>(FindNearestGrey(pixels[i])));
    const bool isGrey = !std::all_of(units.begin(), units.end(), IsRun);

    UnitWriter writer(data);
    writer.WriteSmallNumber(top);
    writer.WriteSmallNumber(width - 1);
    writer.WriteSmallNumber(height - 1);
    writer.WriteUnit(isGrey ? u32{FONT_RLE_GREY} : units[0]);
    for (const u8 * unit = units.begin(); unit < units.end();) {
        const u8 * next = IsRun(*unit) ? std::find_if(unit, static_cast<const u8 *>(units.end()),
                                                      [=](u8 other) { return other != *unit; })
                                       : unit + 1;
        if (isGrey) writer.WriteUnit(*unit);
        if (IsRun(*unit)) writer.WriteRunLength(static_cast<u32>(next - unit));
        unit = next;
    }
}
