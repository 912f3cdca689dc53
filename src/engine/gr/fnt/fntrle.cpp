#include "engine/gr/fnt/fntrle.h"
#include <bit>

static constexpr u32 UNIT_MAX = 15;
static constexpr u8 s_greys[UNIT_MAX + 1] = {0x00, 0x66, 0x79, 0x8D, 0x97, 0xA5, 0xAF, 0xBD,
                                             0xC6, 0xCE, 0xD6, 0xDE, 0xE7, 0xEF, 0xF7, 0xFF};

static constexpr bool IsRun(u32 unit) { return unit == 0 || unit == UNIT_MAX; }

// --- Checking ---------------------------------------------------------------------------------------

namespace {

class UnitReader {  // gives 0 from the end on, and remembers that it did
public:
    UnitReader(const u8 * data, u32 bytes, u32 offset)
        : m_data(data), m_end(u64{bytes} * 2), m_at(u64{offset} * 2) {}

    u32 Unit() {
        const u64 at = m_at++;
        return at < m_end ? m_data[at / 2] >> (at % 2 * 4) & UNIT_MAX : 0;
    }
    u32 SmallNumber() {
        const u32 low = Unit();
        return low < 8 ? low : (low & 7) + 8 * Unit();
    }
    u64 RunLength() {
        u64 length = 1;
        u32 unit;
        do length += unit = Unit();
        while (unit == UNIT_MAX);
        return length;
    }
    // Passes the pixels of a grey glyph but for the last few. True: it ends inside a run, whose length is to come.
    bool SkipGreys(u32 * pixels);

    u64 At() const { return m_at; }
    bool IsPastEnd() const { return m_at > m_end; }

private:
    const u8 * m_data;
    u64 m_end;
    u64 m_at;
};

// What a byte of a grey glyph amounts to: how many pixels, and IN_RUN if a run's length goes on behind it. The low
// half is for a byte that begins with a pixel, the one IN_RUN bits above it for one that goes on with a length.
struct GreySkips {
    static constexpr u32 IN_RUN = 16, MOST_PIXELS = 2 * UNIT_MAX;
    u32 bytes[256] = {};

    constexpr GreySkips() {
        for (u32 i = 0; i < 256; ++i) {
            for (const u32 start : {0u, IN_RUN}) {
                u32 pixels = 0, state = start;
                for (const u32 unit : {i & UNIT_MAX, i >> 4}) {
                    pixels += state ? unit : 1;
                    state = (state ? unit == UNIT_MAX : IsRun(unit)) ? IN_RUN : 0;
                }
                bytes[i] |= (pixels << 8 | state) << start;
            }
        }
    }
};
constexpr GreySkips s_skips;

// Whole fonts are gone through when their first letter is drawn.
bool UnitReader::SkipGreys(u32 * pixels) {
    u32 state = 0, remaining = *pixels;
    if (m_at % 2) {
        state = IsRun(Unit()) ? GreySkips::IN_RUN : 0;
        --remaining;
    }
    u64 at = m_at / 2;
    for (; remaining > GreySkips::MOST_PIXELS && at < m_end / 2; ++at) {
        const u32 step = s_skips.bytes[m_data[at]] >> state;
        state = step & GreySkips::IN_RUN;
        remaining -= step >> 8 & 0xFF;
    }
    m_at = at * 2;
    *pixels = remaining;
    return state;
}

}  // namespace

u32 FontRleParse(const u8 * data, u32 bytes, u32 offset, FontGlyph * glyph) {
    UnitReader units(data, bytes, offset);
    glyph->top = static_cast<u8>(units.SmallNumber());
    glyph->width = static_cast<u8>(units.SmallNumber() + 1);
    glyph->height = static_cast<u8>(units.SmallNumber() + 1);
    glyph->type = static_cast<u8>(units.Unit());
    if (glyph->type != FONT_RLE_GREY && !IsRun(glyph->type)) return 0;
    if (units.At() > ~0u) return 0;
    glyph->pixels = static_cast<u32>(units.At());
    u32 remaining = u32{glyph->width} * glyph->height;
    const bool isGrey = glyph->type == FONT_RLE_GREY;
    bool isInRun = isGrey && units.SkipGreys(&remaining);
    while ((remaining || isInRun) && !units.IsPastEnd()) {
        const u64 length = std::exchange(isInRun, false)    ? units.RunLength() - 1
                           : isGrey && !IsRun(units.Unit()) ? 1
                                                            : units.RunLength();
        if (length > remaining) return 0;
        remaining -= static_cast<u32>(length);
    }
    return units.IsPastEnd() ? 0 : static_cast<u32>((units.At() + 1) / 2);
}

// --- Decoding ---------------------------------------------------------------------------------------

namespace {

// What the next two units of a grey glyph mean. Sixteen pixels are written for them; how many of these count
// tells where the next ones go.
struct GreySteps {
    u8 bits[256] = {};  // used up; 0: a run that goes on in further units
    u8 counts[256] = {};
    u8 pixels[256][16] = {};

    constexpr GreySteps() {
        for (u32 i = 0; i < 256; ++i) {
            const u32 first = i & UNIT_MAX, second = i >> 4;
            const bool isRun = IsRun(first), isPair = !isRun && !IsRun(second);
            for (u8 & pixel : pixels[i]) pixel = s_greys[first];
            if (isPair) pixels[i][1] = s_greys[second];
            counts[i] = static_cast<u8>(isRun ? second + 1 : isPair ? 2 : 1);
            bits[i] = isRun && second == UNIT_MAX ? 0 : isRun || isPair ? 8 : 4;
        }
    }
};
constexpr GreySteps s_steps;

class UnitWindow {  // the next units in a word
public:
    UnitWindow(const u8 * data, u32 unit) : m_data(data), m_at(unit) {}

    u64 Load() const {  // 15 units at least
        u64 word;
        __builtin_memcpy(&word, m_data + m_at / 2, sizeof(word));
        return word >> (m_at % 2 * 4);
    }
    void Skip(u32 units) { m_at += units; }
    u32 RunLength() {
        u32 length = 1, unit;
        do {
            unit = m_data[m_at / 2] >> (m_at % 2 * 4) & UNIT_MAX;
            length += unit;
            ++m_at;
        } while (unit == UNIT_MAX);
        return length;
    }

private:
    const u8 * m_data;
    u64 m_at;
};

}  // namespace

static void DecodeGrey(UnitWindow units, u8 * pixels, const u8 * end) {
    static constexpr u32 STEPS = 7;  // that the units of a window suffice for
    while (pixels < end) {
        u64 word = units.Load();
        u32 used = 0;
        for (u32 i = 0; i < STEPS && pixels < end; ++i) {
            const u32 step = word & 0xFF;
            const u32 bits = s_steps.bits[step];
            if (!bits) [[unlikely]] {
                units.Skip(used / 4 + 1);
                const u32 length = units.RunLength();
                MemSet(pixels, s_steps.pixels[step][0], length);
                pixels += length;
                used = 0;
                break;
            }
            __builtin_memcpy(pixels, s_steps.pixels[step], sizeof(s_steps.pixels[step]));
            pixels += s_steps.counts[step];
            word >>= bits;
            used += bits;
        }
        units.Skip(used / 4);
    }
}

void FontRleDecode(const u8 * data, const FontGlyph & glyph, u8 * pixels) {
    const u8 * end = pixels + u32{glyph.width} * glyph.height;
    UnitWindow units(data, glyph.pixels);
    if (glyph.type == FONT_RLE_GREY) return DecodeGrey(units, pixels, end);
    for (u8 value = s_greys[glyph.type]; pixels < end; value = static_cast<u8>(~value)) {
        const u32 length = units.RunLength();
        MemSet(pixels, value, length);
        pixels += length;
    }
}

// --- Encoding ---------------------------------------------------------------------------------------

namespace {

class UnitWriter {
public:
    explicit UnitWriter(TArray<u8> * data) : m_data(data) {}

    void Unit(u32 unit) {
        if (m_isHalf)
            m_data->Top() |= static_cast<u8>(unit << 4);
        else
            m_data->Add(static_cast<u8>(unit));
        m_isHalf = !m_isHalf;
    }
    void SmallNumber(u32 value) {
        ASSERT(value < FONT_GLYPH_MAX_SIDE);
        Unit(value < 8 ? value : 8 | (value & 7));
        if (value >= 8) Unit(value / 8);
    }
    void RunLength(u32 length) {
        u32 rest = length - 1;
        for (; rest >= UNIT_MAX; rest -= UNIT_MAX) Unit(UNIT_MAX);
        Unit(rest);
    }

private:
    TArray<u8> * m_data;
    bool m_isHalf = false;
};

}  // namespace

static u32 NearestGrey(u32 value) {
    u32 best = 0;
    for (u32 i = 1; i <= UNIT_MAX; ++i) {
        const auto distance = [=](u32 unit) {
            return std::max<u32>(s_greys[unit], value) - std::min<u32>(s_greys[unit], value);
        };
        if (distance(i) < distance(best)) best = i;
    }
    return best;
}

void FontRleEncode(u32 top, u32 width, u32 height, const u8 * pixels, TArray<u8> * data) {
    TArray<u8> units;
    for (u32 i = 0; i < width * height; ++i) units.Add(static_cast<u8>(NearestGrey(pixels[i])));
    const bool isGrey = !std::all_of(units.begin(), units.end(), IsRun);

    UnitWriter writer(data);
    writer.SmallNumber(top);
    writer.SmallNumber(width - 1);
    writer.SmallNumber(height - 1);
    writer.Unit(isGrey ? u32{FONT_RLE_GREY} : units[0]);
    for (const u8 * unit = units.begin(); unit < units.end();) {
        const u8 * next = IsRun(*unit) ? std::find_if(unit, static_cast<const u8 *>(units.end()),
                                                      [=](u8 other) { return other != *unit; })
                                       : unit + 1;
        if (isGrey) writer.Unit(*unit);
        if (IsRun(*unit)) writer.RunLength(static_cast<u32>(next - unit));
        unit = next;
    }
}
