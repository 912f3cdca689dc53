#include "engine/gr/fnt/fntrle.h"
#include <bit>

static constexpr u32 MAX_NIBBLE = 15;
static constexpr u8 s_greyLevels[MAX_NIBBLE + 1] = {0x00, 0x66, 0x79, 0x8D, 0x97, 0xA5, 0xAF, 0xBD,
                                                    0xC6, 0xCE, 0xD6, 0xDE, 0xE7, 0xEF, 0xF7, 0xFF};

static constexpr bool IsRun(u32 nibble) { return nibble == 0 || nibble == MAX_NIBBLE; }

// --- Checking ----------------------------------------------------------------------------------------

namespace {

// Reads nibbles. Returns 0 after the end; IsPastEnd() is true from then on.
class NibbleReader {
public:
    NibbleReader(const u8 * data, u32 bytes, u32 offset)
        : m_data(data), m_end(u64{bytes} * 2), m_nibbleIndex(u64{offset} * 2) {}

    u32 ReadNibble() {
        const u64 nibble = m_nibbleIndex++;
        return nibble < m_end ? m_data[nibble / 2] >> (nibble % 2 * 4) & MAX_NIBBLE : 0;
    }
    u32 ReadSmallNumber() {
        const u32 low = ReadNibble();
        return low < 8 ? low : (low & 7) + 8 * ReadNibble();  // from 8 on, numbers take two nibbles
    }
    u64 ReadRunLength() {
        u64 length = 1;
        u32 nibble;
        do length += nibble = ReadNibble();
        while (nibble == MAX_NIBBLE);
        return length;
    }
    // Skips most pixels of a grey glyph, and subtracts their number from *pixels. Returns true if it stopped inside a
    // run whose length continues.
    bool SkipGreyPixels(u32 * pixels);

    u64 NibbleIndex() const { return m_nibbleIndex; }
    bool IsPastEnd() const { return m_nibbleIndex > m_end; }

private:
    const u8 * m_data;
    u64 m_end;
    u64 m_nibbleIndex;
};

// For each byte of a grey glyph: how many pixels it stands for, and IN_RUN if a run's length continues in the next
// byte. The low half is for bytes that begin with a pixel; the bits from IN_RUN up are for bytes that continue a
// run's length.
struct GreySkipTable {
    static constexpr u32 IN_RUN = 16, MAX_PIXELS_PER_BYTE = 2 * MAX_NIBBLE;
    u32 bytes[256] = {};

    constexpr GreySkipTable() {
        // For both states before a byte: how many pixels it completes, and the state after it.
        for (u32 i = 0; i < 256; ++i) {
            for (const u32 start : {0u, IN_RUN}) {
                u32 pixels = 0, state = start;
                for (const u32 nibble : {i & MAX_NIBBLE, i >> 4}) {
                    pixels += state ? nibble : 1;
                    state = (state ? nibble == MAX_NIBBLE : IsRun(nibble)) ? IN_RUN : 0;
                }
                bytes[i] |= (pixels << 8 | state) << start;  // each start has 16 bits
            }
        }
    }
};
constexpr GreySkipTable s_skipTable;

// Optimised, because the complete font is parsed when its first letter is drawn.
bool NibbleReader::SkipGreyPixels(u32 * pixels) {
    u32 state = 0, remaining = *pixels;
    if (m_nibbleIndex % 2) {
        state = IsRun(ReadNibble()) ? GreySkipTable::IN_RUN : 0;
        --remaining;
    }
    u64 byteIndex = m_nibbleIndex / 2;
    for (; remaining > GreySkipTable::MAX_PIXELS_PER_BYTE && byteIndex < m_end / 2; ++byteIndex) {
        const u32 step = s_skipTable.bytes[m_data[byteIndex]] >> state;
        state = step & GreySkipTable::IN_RUN;
        remaining -= step >> 8 & 0xFF;
    }
    m_nibbleIndex = byteIndex * 2;
    *pixels = remaining;
    return state;  // not 0: in the middle of a run
}

}  // namespace

u32 FontRleParse(const u8 * data, u32 bytes, u32 offset, FontGlyph * glyph) {
    NibbleReader nibbles(data, bytes, offset);
    glyph->top = static_cast<u8>(nibbles.ReadSmallNumber());
    glyph->width = static_cast<u8>(nibbles.ReadSmallNumber() + 1);
    glyph->height = static_cast<u8>(nibbles.ReadSmallNumber() + 1);
    glyph->type = static_cast<u8>(nibbles.ReadNibble());
    if (glyph->type != FONT_RLE_GREY && !IsRun(glyph->type)) return 0;
    if (nibbles.NibbleIndex() > ~0u) return 0;
    glyph->firstNibble = static_cast<u32>(nibbles.NibbleIndex());
    u32 remaining = u32{glyph->width} * glyph->height;
    const bool isGrey = glyph->type == FONT_RLE_GREY;
    bool isInRun = isGrey && nibbles.SkipGreyPixels(&remaining);
    while ((remaining || isInRun) && !nibbles.IsPastEnd()) {
        const u64 length = std::exchange(isInRun, false)            ? nibbles.ReadRunLength() - 1
                           : isGrey && !IsRun(nibbles.ReadNibble()) ? 1
                                                                    : nibbles.ReadRunLength();
        if (length > remaining) return 0;
        remaining -= static_cast<u32>(length);
    }
    return nibbles.IsPastEnd() ? 0 : static_cast<u32>((nibbles.NibbleIndex() + 1) / 2);
}

// --- Decoding ----------------------------------------------------------------------------------------

namespace {

// For each pair of nibbles of a grey glyph: the pixels that they stand for. The decoder always writes 16 pixels, then
// advances by `counts`.
struct GreyStepTable {
    u8 bits[256] = {};  // consumed bits; 0: a run that continues in further nibbles
    u8 counts[256] = {};
    u8 pixels[256][16] = {};

    constexpr GreyStepTable() {
        for (u32 i = 0; i < 256; ++i) {
            const u32 first = i & MAX_NIBBLE, second = i >> 4;
            const bool isRun = IsRun(first), isPair = !isRun && !IsRun(second);
            for (u8 & pixel : pixels[i]) pixel = s_greyLevels[first];
            if (isPair) pixels[i][1] = s_greyLevels[second];
            counts[i] = static_cast<u8>(isRun ? second + 1 : isPair ? 2 : 1);
            bits[i] = isRun && second == MAX_NIBBLE ? 0 : isRun || isPair ? 8 : 4;
        }
    }
};
constexpr GreyStepTable s_stepTable;

// Reads nibbles without bounds checks.
class NibbleCursor {
public:
    NibbleCursor(const u8 * data, u32 nibble) : m_data(data), m_nibbleIndex(nibble) {}

    // Returns at least the next 15 nibbles.
    u64 PeekWord() const {
        u64 word;
        __builtin_memcpy(&word, m_data + m_nibbleIndex / 2, sizeof(word));
        return word >> (m_nibbleIndex % 2 * 4);
    }
    void Skip(u32 nibbles) { m_nibbleIndex += nibbles; }
    u32 ReadRunLength() {
        u32 length = 1, nibble;
        do {
            nibble = m_data[m_nibbleIndex / 2] >> (m_nibbleIndex % 2 * 4) & MAX_NIBBLE;
            length += nibble;
            ++m_nibbleIndex;
        } while (nibble == MAX_NIBBLE);
        return length;
    }

private:
    const u8 * m_data;
    u64 m_nibbleIndex;
};

}  // namespace

static void DecodeGrey(NibbleCursor nibbles, u8 * pixels, const u8 * end) {
    static constexpr u32 STEPS_PER_WORD = 7;  // two nibbles each: fits into the 15 nibbles of a word
    while (pixels < end) {
        u64 word = nibbles.PeekWord();
        u32 usedBits = 0;
        for (u32 i = 0; i < STEPS_PER_WORD && pixels < end; ++i) {
            const u32 step = word & 0xFF;
            const u32 bits = s_stepTable.bits[step];
            if (!bits) [[unlikely]] {
                nibbles.Skip(usedBits / 4 + 1);
                const u32 length = nibbles.ReadRunLength();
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
        nibbles.Skip(usedBits / 4);
    }
}

void FontRleDecode(const u8 * data, const FontGlyph & glyph, u8 * pixels) {
    const u8 * end = pixels + u32{glyph.width} * glyph.height;
    NibbleCursor nibbles(data, glyph.firstNibble);
    if (glyph.type == FONT_RLE_GREY) return DecodeGrey(nibbles, pixels, end);
    for (u8 value = s_greyLevels[glyph.type]; pixels < end; value = static_cast<u8>(~value)) {
        const u32 length = nibbles.ReadRunLength();
        MemSet(pixels, value, length);
        pixels += length;
    }
}

// --- Encoding ----------------------------------------------------------------------------------------

namespace {

class NibbleWriter {
public:
    explicit NibbleWriter(TArray<u8> * data) : m_data(data) {}

    void WriteNibble(u32 nibble) {
        if (m_hasLowHalf)
            m_data->Top() |= static_cast<u8>(nibble << 4);
        else
            m_data->Add(static_cast<u8>(nibble));
        m_hasLowHalf = !m_hasLowHalf;
    }
    void WriteSmallNumber(u32 value) {
        ASSERT(value < FONT_GLYPH_MAX_SIDE);
        WriteNibble(value < 8 ? value : 8 | (value & 7));
        if (value >= 8) WriteNibble(value / 8);
    }
    void WriteRunLength(u32 length) {
        u32 remainingLength = length - 1;
        for (; remainingLength >= MAX_NIBBLE; remainingLength -= MAX_NIBBLE) WriteNibble(MAX_NIBBLE);
        WriteNibble(remainingLength);
    }

private:
    TArray<u8> * m_data;
    bool m_hasLowHalf = false;
};

}  // namespace

static u32 FindNearestGrey(u32 value) {
    u32 nearest = 0;
    for (u32 i = 1; i <= MAX_NIBBLE; ++i) {
        const auto distance = [=](u32 nibble) {
            return std::max<u32>(s_greyLevels[nibble], value) - std::min<u32>(s_greyLevels[nibble], value);
        };
        if (distance(i) < distance(nearest)) nearest = i;
    }
    return nearest;
}

void FontRleEncode(u32 top, u32 width, u32 height, const u8 * pixels, TArray<u8> * data) {
    TArray<u8> nibbles;
    for (u32 i = 0; i < width * height; ++i) nibbles.Add(static_cast<u8>(FindNearestGrey(pixels[i])));
    const bool isGrey = !std::all_of(nibbles.begin(), nibbles.end(), IsRun);

    NibbleWriter writer(data);
    writer.WriteSmallNumber(top);
    writer.WriteSmallNumber(width - 1);
    writer.WriteSmallNumber(height - 1);
    writer.WriteNibble(isGrey ? u32{FONT_RLE_GREY} : nibbles[0]);
    for (const u8 * nibble = nibbles.begin(); nibble < nibbles.end();) {
        const u8 * next = IsRun(*nibble) ? std::find_if(nibble, static_cast<const u8 *>(nibbles.end()),
                                                        [=](u8 other) { return other != *nibble; })
                                         : nibble + 1;
        if (isGrey) writer.WriteNibble(*nibble);
        if (IsRun(*nibble)) writer.WriteRunLength(static_cast<u32>(next - nibble));
        nibble = next;
    }
}
