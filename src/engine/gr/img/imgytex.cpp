// Texture files of the client: the blocks of every level, without those that say little.
//
//     u32 magic   YTEX, or YTTX for terrain
//     u32 format  "DXT1" ... "DXTN"
//     u16 width, height
//     for each level, the largest first:
//         u32 bytes   of the level, this header included
//         u32 flags   which passes follow
//         a stream of bits, highest first in each word, with the passes
//         words: the alpha halves, the first words of the colour halves, the second ones
//
// A pass walks over the blocks in runs and settles halves that many blocks share: transparent blocks,
// constant alpha, the most frequent solid colour. Only halves that no pass settled are stored as words.
// Terrain textures also leave out the blocks at the edges of their tiles, which mirror their neighbours.
#include "engine/gr/img/imgdxt.h"
#include "engine/gr/img/imgfile.h"
#include <algorithm>
#include <bit>

namespace {

constexpr u32 MAGIC = ImgFourCc("YTEX");
constexpr u32 MAGIC_TERRAIN = ImgFourCc("YTTX");

struct FileHeader {
    u32 magic;
    u32 fourCc;
    u16 width, height;
};
static_assert(sizeof(FileHeader) == 12);

struct LevelHeader {
    u32 bytes;
    u32 flags;
};

enum PassFlag : u32 {
    PASS_TRANSPARENT = 1,
    PASS_EXPLICIT_ALPHA = 2,
    PASS_INTERPOLATED_ALPHA = 4,
    PASS_SOLID_COLOR = 8,
    TERRAIN_BORDERS_LEFT_OUT = 0x10,
    ALL_FLAGS = 0x1F
};

constexpr u64 TRANSPARENT_HALF = 0xFFFFFFFF'FFFFFFFE;  // end colours in ascending order, every index 3
constexpr u32 ALL_INDICES_3 = 0xFFFFFFFF;
constexpr u64 ONE_IN_EACH_NIBBLE = 0x1111111111111111;

// ---- Which blocks are settled ----

class BlockSet {
public:
    void Reset(u32 blocks) {
        m_words.SetCount((blocks + 63) / 64);
        MemZero(m_words.Data(), m_words.Count() * sizeof(u64));
        if (blocks % 64) m_words.Top() = ~u64{0} << blocks % 64;  // behind the last block nothing is open
    }
    void Add(u32 block) { m_words.Data()[block / 64] |= u64{1} << block % 64; }
    void AddMany(u32 word, u64 blocks) { m_words.Data()[word] |= blocks; }
    const u64 * Words() const { return m_words.Data(); }
    u32 WordCount() const { return m_words.Count(); }

    u32 CountOpen() const {
        u32 open = 0;
        for (u64 word : m_words) open += static_cast<u32>(std::popcount(~word));
        return open;
    }

private:
    TArray<u64> m_words;
};

class OpenBlocks {  // walks over them in order; those behind the walker may be settled meanwhile
public:
    explicit OpenBlocks(const BlockSet & set)
        : m_words(set.Words()), m_count(set.WordCount()), m_open(m_count ? ~m_words[0] : 0) {
        SkipSettledWords();
    }

    bool More() const { return m_open != 0; }
    u32 Word() const { return m_word; }
    // The next blocks of the current word, `wanted` at most; the others are those of the next call.
    u64 Take(u32 * wanted) {
        u64 rest = m_open;
        for (; rest && *wanted; --*wanted) rest &= rest - 1;
        u64 taken = m_open ^ rest;
        m_open = rest;
        return taken;
    }
    void SkipSettledWords() {
        while (!m_open && m_word + 1 < m_count) m_open = ~m_words[++m_word];
    }
    bool Next(u32 * block) {
        SkipSettledWords();
        *block = m_word * 64 + static_cast<u32>(std::countr_zero(m_open));
        bool more = m_open != 0;
        m_open &= m_open - 1;
        return more;
    }

private:
    const u64 * m_words;
    u32 m_count;
    u32 m_word = 0;
    u64 m_open;
};

class Halves {  // of all blocks, alpha or colour
public:
    Halves(u8 * first, usize step) : m_first(first), m_step(step) {}
    u8 * operator[](u32 block) const { return m_first + block * m_step; }

private:
    u8 * m_first;
    usize m_step;
};

// ---- One level ----

struct Shape {  // what a format's blocks are made of
    u32 blockBytes;
    ImgDxtAlpha alphaKind;
    bool hasAlphaHalf;
    bool hasColorHalf;
};

Shape ShapeOf(GrFormat format) {
    ImgDxtCoding coding = ImgDxtGetCoding(format);
    bool hasAlphaHalf = coding.alpha != IMG_DXT_ALPHA_1BIT;
    bool hasColorHalf = coding.color != IMG_DXT_COLOR_NONE;
    return {hasAlphaHalf && hasColorHalf ? 16u : 8u, coding.alpha, hasAlphaHalf, hasColorHalf};
}

struct Pass {
    PassFlag flag;
    u32 parameterBits;
    u32 kinds;  // 2: hit or not; 3: also which of two replacements
    bool ofColor;
};

constexpr Pass PASSES[] = {
    {PASS_TRANSPARENT, 0, 2, true},
    {PASS_EXPLICIT_ALPHA, 4, 3, false},
    {PASS_INTERPOLATED_ALPHA, 8, 3, false},
    {PASS_SOLID_COLOR, 24, 2, true},
};

bool HasPass(const Pass & pass, GrFormat format, const Shape & shape) {
    switch (pass.flag) {
    case PASS_TRANSPARENT: return format == GR_FORMAT_DXT1;
    case PASS_EXPLICIT_ALPHA: return shape.alphaKind == IMG_DXT_ALPHA_EXPLICIT;
    case PASS_INTERPOLATED_ALPHA:
        return shape.alphaKind == IMG_DXT_ALPHA_INTERPOLATED && format != GR_FORMAT_DXTN;
    default: return shape.hasColorHalf;
    }
}

// The half that stands for each kind; kind 0 leaves a block alone.
struct Replacements {
    u64 halves[3];
};

Replacements MakeReplacements(const Pass & pass, u32 parameter, GrFormat format) {
    switch (pass.flag) {
    case PASS_TRANSPARENT: return {{0, TRANSPARENT_HALF, 0}};
    case PASS_EXPLICIT_ALPHA: return {{0, 0, parameter * ONE_IN_EACH_NIBBLE}};
    case PASS_INTERPOLATED_ALPHA: return {{0, 0, ImgDxtSolidAlpha(parameter)}};
    default: return {{0, std::bit_cast<u64>(ImgDxtEncodeSolid(parameter, format == GR_FORMAT_DXT1)), 0}};
    }
}

class Level {
public:
    // Blocks of one level, and which of their halves are settled.
    void Begin(GrFormat format, Coord2u dims, u8 * blocks) {
        m_format = format;
        m_shape = ShapeOf(format);
        m_blocks = blocks;
        m_across = (dims.x + 3) / 4;
        u32 count = m_across * ((dims.y + 3) / 4);
        m_alphaDone.Reset(count);
        m_colorDone.Reset(count);
        m_isTerrain = dims == TERRAIN_DIMS && (format == GR_FORMAT_DXT2 || format == GR_FORMAT_DXT3);
    }

    GrFormat Format() const { return m_format; }
    const Shape & GetShape() const { return m_shape; }
    bool IsTerrain() const { return m_isTerrain; }
    const BlockSet & Done(bool ofColor) const { return ofColor ? m_colorDone : m_alphaDone; }

    Halves GetHalves(bool ofColor) const {
        return {m_blocks + (ofColor && m_shape.hasAlphaHalf ? 8 : 0), m_shape.blockBytes};
    }

    void Settle(const Pass & pass, u32 word, u64 blocks) {
        if (pass.ofColor) m_colorDone.AddMany(word, blocks);
        if (!pass.ofColor || pass.flag == PASS_TRANSPARENT) m_alphaDone.AddMany(word, blocks);
    }

    // ---- Terrain: tiles of 32 x 32 blocks whose outer two blocks mirror the two inside of them ----

    void SettleBorders() {
        ForEachBorderBlock([&](u32 x, u32 y) {
            m_alphaDone.Add(y * m_across + x);
            m_colorDone.Add(y * m_across + x);
        });
    }

    void RebuildBorders() {
        Halves alphas = GetHalves(false), colors = GetHalves(true);
        ForEachBorderBlock([&](u32 x, u32 y) {
            bool flipX = IsBorder(x);
            bool flipY = IsBorder(y);
            u32 source = (flipY ? y ^ 3 : y) * m_across + (flipX ? x ^ 3 : x);
            u32 block = y * m_across + x;
            u64 alpha = MemLoad<u64>(alphas[source]);
            u64 color = MemLoad<u64>(colors[source]);
            if (flipX) {
                alpha = Exchange(Exchange(alpha, 0x0F0F0F0F0F0F0F0F, 4), 0x00FF00FF00FF00FF, 8);
                color = (color & 0xFFFFFFFF) | Exchange(Exchange(color >> 32, 0x33333333, 2), 0x0F0F0F0F, 4)
                                                   << 32;
            }
            if (flipY) {
                alpha = Exchange(Exchange(alpha, 0x0000FFFF0000FFFF, 16), 0x00000000FFFFFFFF, 32);
                color = (color & 0xFFFFFFFF) | Exchange(Exchange(color >> 32, 0x00FF00FF, 8), 0x0000FFFF, 16)
                                                   << 32;
            }
            MemStore(alphas[block], alpha);
            MemStore(colors[block], color);
        });
    }

private:
    static constexpr Coord2u TERRAIN_DIMS = {256, 256};
    static constexpr u32 TERRAIN_BORDERS = 0xC0000003;  // of 32 blocks in a row

    static bool IsBorder(u32 place) { return TERRAIN_BORDERS >> (place & 31) & 1; }
    static u64 Exchange(u64 value, u64 mask, u32 distance) {
        return (value & mask) << distance | (value >> distance & mask);
    }
    template <class Visit>
    void ForEachBorderBlock(Visit visit) {
        for (u32 y = 0; y < TERRAIN_DIMS.y / 4; y++)
            for (u32 x = 0; x < TERRAIN_DIMS.x / 4; x++)
                if (IsBorder(x) || IsBorder(y)) visit(x, y);
    }

    GrFormat m_format = GR_FORMATS;
    Shape m_shape = {};
    u8 * m_blocks = nullptr;
    u32 m_across = 0;
    bool m_isTerrain = false;
    BlockSet m_alphaDone;
    BlockSet m_colorDone;
};

// ---- Reading ----

class BitSource {  // highest bits first in each word; zeros behind the end
public:
    explicit BitSource(const ImgFileData & words) : m_words(words) {}

    u32 Peek(u32 bits) {  // up to 32
        if (m_held < 32) {
            m_rack |= u64{m_words.Get<u32>(u64{m_taken} * 4)} << (32 - m_held);
            m_held += 32;
            m_taken++;
        }
        return bits ? static_cast<u32>(m_rack >> (64 - bits)) : 0;
    }
    void Skip(u32 bits) {
        m_rack <<= bits;
        m_held -= bits;
    }
    u32 Read(u32 bits) {
        u32 value = Peek(bits);
        Skip(bits);
        return value;
    }
    u32 WordsUsed() const { return (m_taken * 32 - m_held + 31) / 32; }

private:
    ImgFileData m_words;
    u64 m_rack = 0;  // from the top
    u32 m_held = 0;
    u32 m_taken = 0;
};

constexpr u32 LONGEST_RUN = 18;

u32 ReadRunLength(BitSource * stream) {  // 1: one; 01: the longest; 00 and 4 bits: 17 less these
    u32 code = stream->Peek(6);
    if (code >= 32) {
        stream->Skip(1);
        return 1;
    }
    if (code >= 16) {
        stream->Skip(2);
        return LONGEST_RUN;
    }
    stream->Skip(6);
    return LONGEST_RUN - 1 - code;
}

u32 ReadKind(BitSource * stream, const Pass & pass) {  // 0, 1; or 0, 10, 11
    if (!stream->Read(1)) return 0;
    return pass.kinds == 2 ? 1 : 1 + stream->Read(1);
}

void ReadPass(Level * level, const Pass & pass, BitSource * stream) {
    Replacements replacements = MakeReplacements(pass, stream->Read(pass.parameterBits), level->Format());
    OpenBlocks open(level->Done(pass.ofColor));
    Halves halves = level->GetHalves(pass.ofColor);
    while (open.More()) {
        u32 length = ReadRunLength(stream);
        u32 kind = ReadKind(stream, pass);
        u64 replacement = replacements.halves[kind];
        while (length && open.More()) {
            u32 first = open.Word() * 64;
            u64 blocks = open.Take(&length);
            if (kind) {
                level->Settle(pass, open.Word(), blocks);
                for (u64 left = blocks; left; left &= left - 1)
                    MemStore(halves[first + static_cast<u32>(std::countr_zero(left))], replacement);
            }
            open.SkipSettledWords();
        }
    }
}

// Visits the halves that no pass settled; 64 at once where nothing was.
template <class Visit>
void ForEachOpen(const BlockSet & set, Visit visit) {
    const u64 * words = set.Words();
    u32 blocks = set.WordCount() * 64;
    for (u32 first = 0; first < blocks; first += 64) {
        u64 open = ~*words++;
        if (open == ~u64{0}) {
            for (u32 i = 0; i < 64; i++) visit(first + i);
            continue;
        }
        for (; open; open &= open - 1) visit(first + static_cast<u32>(std::countr_zero(open)));
    }
}

void ReadWords(Level * level, const ImgFileData & stored) {
    const Shape & shape = level->GetShape();
    u64 alphaBlocks = shape.hasAlphaHalf ? level->Done(false).CountOpen() : 0;
    u64 colorBlocks = shape.hasColorHalf ? level->Done(true).CountOpen() : 0;
    u64 bytes = (alphaBlocks + colorBlocks) * 8;
    TArray<u8> completed;
    const u8 * words = stored.At(0);
    if (stored.Size() < bytes) {  // a damaged level: zeros follow
        completed.SetCountZero(static_cast<u32>(bytes));
        stored.Copy(completed.Data(), 0, stored.Size() & ~u64{3});
        words = completed.Data();
    }

    // The compiler keeps what the lambdas own in registers, whatever they write.
    if (shape.hasAlphaHalf)
        ForEachOpen(level->Done(false), [halves = level->GetHalves(false), next = words](u32 block) mutable {
            MemStore(halves[block], MemLoad<u64>(next));
            next += 8;
        });
    words += alphaBlocks * 8;
    if (shape.hasColorHalf)
        ForEachOpen(level->Done(true), [halves = level->GetHalves(true), next = words,
                                        toIndices = colorBlocks * 4](u32 block) mutable {
            MemStore(halves[block], MemLoad<u32>(next) | u64{MemLoad<u32>(next + toIndices)} << 32);
            next += 4;
        });
}

void ReadLevel(Level * level, const ImgFileData & body, u32 flags) {
    bool leavesOutBorders = (flags & TERRAIN_BORDERS_LEFT_OUT) && level->IsTerrain();
    if (leavesOutBorders) level->SettleBorders();
    BitSource stream(body.Part(0, body.Size() & ~u64{3}));
    for (const Pass & pass : PASSES)
        if ((flags & pass.flag) && HasPass(pass, level->Format(), level->GetShape()))
            ReadPass(level, pass, &stream);
    ReadWords(level, body.Part(u64{stream.WordsUsed()} * 4, body.Size()));
    if (leavesOutBorders) level->RebuildBorders();
}

}  // namespace

u32 ImgFourCcOfFormat(GrFormat format) {
    constexpr u32 NAMES[] = {ImgFourCc("DXT1"), ImgFourCc("DXT2"), ImgFourCc("DXT3"), ImgFourCc("DXT4"),
                             ImgFourCc("DXT5"), ImgFourCc("DXTA"), ImgFourCc("DXTL"), ImgFourCc("DXTN")};
    return format >= GR_FORMAT_DXT1 && format < GR_FORMATS ? NAMES[format - GR_FORMAT_DXT1] : 0;
}

GrFormat ImgFormatOfFourCc(u32 fourCc) {
    for (const GrFormat format : {GR_FORMAT_DXT1, GR_FORMAT_DXT2, GR_FORMAT_DXT3, GR_FORMAT_DXT4,
                                  GR_FORMAT_DXT5, GR_FORMAT_DXTA, GR_FORMAT_DXTL, GR_FORMAT_DXTN})
        if (ImgFourCcOfFormat(format) == fourCc) return format;
    return GR_FORMATS;
}

bool ImgYtexProbe(const ImgFileData & file, ImgFileInfo * info) {
    FileHeader first = file.Get<FileHeader>(0);
    if (first.magic != MAGIC && first.magic != MAGIC_TERRAIN) return false;
    if (!file.Has(sizeof first, sizeof(LevelHeader))) return false;
    *info = {ImgFormatOfFourCc(first.fourCc), {first.width, first.height}, 0};
    if (info->format == GR_FORMATS || !info->dims.x || !info->dims.y) return false;

    u64 offset = sizeof(FileHeader);
    u32 all = ImgCalcLevelCount(info->dims);
    for (; offset != file.Size() && info->levels < all; info->levels++) {
        LevelHeader header = file.Get<LevelHeader>(offset);  // all zeros if it is cut
        if (header.bytes <= sizeof header || !file.Has(offset, header.bytes) || header.flags > ALL_FLAGS)
            // Behind 1 x 1 anything may follow.
            return std::max(info->dims.x, info->dims.y) >> info->levels == 0;
        offset += header.bytes;
    }
    return true;
}

void ImgYtexDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette) {
    if (!VERIFY(!palette)) return;
    Level level;
    u64 offset = sizeof(FileHeader);
    for (u32 i = 0; i < info.levels; i++) {
        LevelHeader header = file.Get<LevelHeader>(offset);
        level.Begin(info.format, ImgCalcLevelDims(info.dims, i), image[i]);
        ReadLevel(&level, file.Part(offset + sizeof header, header.bytes - sizeof header), header.flags);
        offset += header.bytes;
    }
}

// ---- Writing ----

namespace {

class BitSink {  // appends whole words to reserved space
public:
    explicit BitSink(u8 * words) : m_next(words) {}

    void Write(u32 bits, u32 value) {  // fewer than 32
        if (!bits) return;
        m_rack |= u64{value} << (64 - m_held - bits);
        m_held += bits;
        if (m_held >= 32) Flush();
    }
    u8 * Finish() {
        if (m_held) Flush();
        return m_next;
    }

private:
    void Flush() {
        MemStore(m_next, static_cast<u32>(m_rack >> 32));
        m_next += 4;
        m_rack <<= 32;
        m_held = m_held > 32 ? m_held - 32 : 0;
    }

    u8 * m_next;
    u64 m_rack = 0;
    u32 m_held = 0;
};

struct SolidColor {
    u32 color;  // ARGB 8888
    bool isSolid;
};

SolidColor SolidColorOf(const ImgDxtColorHalf & half) {
    constexpr u32 ONE_EACH = 0x55555555;
    if (half.indices != (half.indices & 3) * ONE_EACH) return {0, false};
    u32 palette[4];
    ImgDxtGetPalette(palette, half);
    return {palette[half.indices & 3], true};
}

// The value that reaches the highest count first.
class Leader {
public:
    void Count(u32 value) {
        if (++m_counts[value] > m_counts[m_leader]) m_leader = value;
    }
    u32 Get() const { return m_leader; }

private:
    u32 m_counts[256] = {};
    u32 m_leader = 0;
};

u32 AlphaValueOf(const Pass & pass, u64 half) {  // IMG_DXT_MIXED_ALPHA if the pixels differ
    if (pass.flag == PASS_INTERPOLATED_ALPHA) return ImgDxtGetUniformAlpha(half);
    return half == (half & 15) * ONE_IN_EACH_NIBBLE ? half & 15 : IMG_DXT_MIXED_ALPHA;
}

u32 FindBestAlpha(const Level & level, const Pass & pass) {
    Leader leader;
    OpenBlocks open(level.Done(false));
    for (u32 block; open.Next(&block);) {
        u32 value = AlphaValueOf(pass, MemLoad<u64>(level.GetHalves(false)[block]));
        if (value != 0 && value != IMG_DXT_MIXED_ALPHA) leader.Count(value);
    }
    return leader.Get();
}

void SortColors(TArray<u32> * colors) {  // by their lower three bytes
    TArray<u32> sorted;
    sorted.SetCount(colors->Count());
    for (u32 shift = 0; shift < 24; shift += 8) {
        u32 starts[257] = {};
        for (u32 color : *colors) starts[(color >> shift & 0xFF) + 1]++;
        for (u32 i = 0; i < 256; i++) starts[i + 1] += starts[i];
        for (u32 color : *colors) sorted.Data()[starts[color >> shift & 0xFF]++] = color;
        colors->Swap(sorted);
    }
}

u32 FindBestColor(const Level & level) {  // 0 if no block is solid
    TArray<u32> colors;
    OpenBlocks open(level.Done(true));
    for (u32 block; open.Next(&block);) {
        SolidColor solid = SolidColorOf(MemLoad<ImgDxtColorHalf>(level.GetHalves(true)[block]));
        if (solid.isSolid && solid.color >> 24) colors.Add(solid.color);
    }
    SortColors(&colors);
    u32 best = 0, longest = 0;
    for (u32 i = 0, run = 0; i < colors.Count(); i++) {
        run = i && colors.Data()[i] == colors.Data()[i - 1] ? run + 1 : 1;
        if (run <= longest) continue;
        longest = run;
        best = colors.Data()[i];
    }
    return best;
}

// The colour whose block is of that very colour: what the reader will make of it.
u32 SettleColor(u32 color, bool threeColors) {
    constexpr u32 ENOUGH = 8;  // two steps do in practice
    for (u32 i = 0; i < ENOUGH; i++) {
        u32 next = SolidColorOf(ImgDxtEncodeSolid(color, threeColors)).color;
        if (next == color) break;
        color = next;
    }
    return color & 0xFFFFFF;
}

class PassWriter {
public:
    PassWriter(Level * level, const Pass & pass) : m_level(level), m_pass(pass) {
        if (pass.flag == PASS_SOLID_COLOR) {
            m_best = FindBestColor(*level);
            m_parameter = SettleColor(m_best, level->Format() == GR_FORMAT_DXT1);
        } else if (pass.flag != PASS_TRANSPARENT) {
            m_parameter = m_best = FindBestAlpha(*level, pass);
        }
    }

    bool IsWorthwhile() const {  // a settled half saves its two words
        u32 bits = m_pass.parameterBits;
        u32 hits = 0;
        ForEachRun([&](u32 length, u32 kind) {
            bits += (length == 1 ? 1 : length == LONGEST_RUN ? 2 : 6) + (kind && m_pass.kinds == 3 ? 2 : 1);
            if (kind) hits += length;
        });
        return bits < u64{64} * hits;
    }

    void Write(BitSink * sink) const {
        sink->Write(m_pass.parameterBits, m_parameter);
        ForEachRun([&](u32 length, u32 kind) {
            if (length == 1)
                sink->Write(1, 1);
            else if (length == LONGEST_RUN)
                sink->Write(2, 1);
            else
                sink->Write(6, LONGEST_RUN - 1 - length);
            if (m_pass.kinds == 3 && kind)
                sink->Write(2, 1 + kind);
            else
                sink->Write(1, kind);
        });
        OpenBlocks open(m_level->Done(m_pass.ofColor));
        for (u32 block; open.Next(&block);)
            if (KindOf(block)) m_level->Settle(m_pass, block / 64, u64{1} << block % 64);
    }

private:
    u32 KindOf(u32 block) const {
        u64 half = MemLoad<u64>(m_level->GetHalves(m_pass.ofColor)[block]);
        if (!m_pass.ofColor) {
            u32 value = AlphaValueOf(m_pass, half);
            return value == 0 ? 1 : value == m_best ? 2 : 0;
        }
        ImgDxtColorHalf colors = std::bit_cast<ImgDxtColorHalf>(half);
        if (m_pass.flag == PASS_TRANSPARENT)
            return colors.color0 <= colors.color1 && colors.indices == ALL_INDICES_3;
        SolidColor solid = SolidColorOf(colors);
        return solid.isSolid && solid.color == m_best;
    }

    template <class Visit>
    void ForEachRun(Visit visit) const {
        OpenBlocks open(m_level->Done(m_pass.ofColor));
        u32 length = 0, kind = 0;
        for (u32 block; open.Next(&block);) {
            u32 next = KindOf(block);
            if (length && (next != kind || length == LONGEST_RUN)) {
                visit(length, kind);
                length = 0;
            }
            kind = next;
            length++;
        }
        if (length) visit(length, kind);
    }

    Level * m_level;
    const Pass & m_pass;
    u32 m_best = 0;  // what blocks are compared with
    u32 m_parameter = 0;
};

u8 * WriteWords(const Level & level, u8 * words) {
    if (level.GetShape().hasAlphaHalf)
        ForEachOpen(level.Done(false), [&](u32 block) {
            MemStore(words, MemLoad<u64>(level.GetHalves(false)[block]));
            words += 8;
        });
    if (level.GetShape().hasColorHalf)
        for (u32 word = 0; word < 2; word++)
            ForEachOpen(level.Done(true), [&](u32 block) {
                MemStore(words, MemLoad<u32>(level.GetHalves(true)[block] + 4 * word));
                words += 4;
            });
    return words;
}

u8 * WriteLevel(Level * level, bool leaveOutBorders, u8 * out) {
    u32 flags = 0;
    if (leaveOutBorders) {
        flags = TERRAIN_BORDERS_LEFT_OUT;
        level->SettleBorders();
    }
    BitSink sink(out + sizeof(LevelHeader));
    for (const Pass & pass : PASSES) {
        if (!HasPass(pass, level->Format(), level->GetShape())) continue;
        PassWriter writer(level, pass);
        if (!writer.IsWorthwhile()) continue;
        writer.Write(&sink);
        flags |= pass.flag;
    }
    u8 * end = WriteWords(*level, sink.Finish());
    MemStore(out, LevelHeader{static_cast<u32>(end - out), flags});
    return end;
}

bool ImgYtexEncode(const ImgFileImage & image, u32 magic, TArray<u8> * file) {
    if (!(ImgFmtClassify(image.format) & IMG_FMT_COMPRESSED) || !image.levels) return false;
    if (!image.HasSidesOf16Bits()) return false;

    u64 largest = sizeof(FileHeader) + image.levels * sizeof(LevelHeader) +
                  ImgCalcChainSize(image.format, image.dims, image.levels);
    if (largest >= MAX_ALLOC) return false;
    file->SetCount(static_cast<u32>(largest));

    u8 * out = file->Data();
    MemStore(out, FileHeader{magic, ImgFourCcOfFormat(image.format), static_cast<u16>(image.dims.x),
                             static_cast<u16>(image.dims.y)});
    out += sizeof(FileHeader);
    Level level;
    for (u32 i = 0; i < image.levels; i++) {
        level.Begin(image.format, ImgCalcLevelDims(image.dims, i), image.bits[i]);
        out = WriteLevel(&level, magic == MAGIC_TERRAIN && i == 0 && level.IsTerrain(), out);
    }
    file->SetCount(static_cast<u32>(out - file->Data()));
    return true;
}

}  // namespace

bool ImgYtexWriteYtex(const ImgFileImage & image, TArray<u8> * file) {
    return ImgYtexEncode(image, MAGIC, file);
}
bool ImgYtexWriteYttx(const ImgFileImage & image, TArray<u8> * file) {
    return ImgYtexEncode(image, MAGIC_TERRAIN, file);
}
