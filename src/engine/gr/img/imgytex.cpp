// YTEX texture files: the DXT blocks of each level, without those that carry little information.
//
//     u32 magic   YTEX, or YTTX for terrain
//     u32 format  "DXT1" ... "DXTN"
//     u16 width, height
//     for each level, the largest first:
//         u32 bytes   size of the level, including this header
//         u32 flags   the passes that follow
//         a bit stream with the passes; the highest bit of each word comes first
//         words: all alpha halves, then the first and the second words of the colour halves
//
// A pass is a run-length code for block halves with the same content: transparent blocks, constant alpha, the most
// frequent solid colour. Only halves that no pass has coded are stored as words. Terrain textures also omit the
// blocks at the edges of their tiles, which mirror their neighbours.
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
// The header is copied to and from the file as raw bytes, so padding would change the file format.
static_assert(sizeof(FileHeader) == 12);

struct LevelHeader {
    // Also the distance to the header of the next level.
    u32 bytes;
    u32 flags;
};

enum PassFlag : u32 {
    PASS_TRANSPARENT = 1,
    PASS_EXPLICIT_ALPHA = 2,
    PASS_INTERPOLATED_ALPHA = 4,
    PASS_SOLID_COLOR = 8,
    // Not a pass: it tells the reader to mark the borders as done before the first pass and to
    // rebuild them at the end.
    BORDERS_OMITTED = 0x10,
    ALL_FLAGS = 0x1F
};

// The low 16 bits, 0xFFFE, are the first endpoint and 0xFFFF is the second. As the first is not
// greater, DXT1 takes index 3 as transparent.
constexpr u64 TRANSPARENT_HALF = 0xFFFFFFFF'FFFFFFFE;  // ascending endpoints, every index 3
// Multiplied by a 4-bit alpha, it repeats that alpha for all 16 texels: 0xA gives
// 0xAAAAAAAAAAAAAAAA.
constexpr u64 ONE_IN_EACH_NIBBLE = 0x1111111111111111;

// --- Block sets --------------------------------------------------------------------------------------

class BlockSet {
public:
    // A set bit means done. 70 blocks take two words, and the second starts as ~0 << 6, so that
    // only its lower 6 bits are pending.
    void Reset(u32 blockCount) {
        m_words.SetCount((blockCount + 63) / 64);
        MemZero(m_words.Data(), m_words.Count() * sizeof(u64));
        // Without this test, a count of 64 would shift by 0 and mark the whole last word as done.
        if (blockCount % 64)
            m_words.Top() = ~u64{0} << blockCount % 64;  // bits after the last block count as done
    }
    void Add(u32 block) { m_words.Data()[block / 64] |= u64{1} << block % 64; }
    void AddBlocks(u32 word, u64 blocks) { m_words.Data()[word] |= blocks; }
    const u64 * Words() const { return m_words.Data(); }
    u32 WordCount() const { return m_words.Count(); }

    // Needs no special case for the last word, since its surplus bits are set from the start.
    u32 CountPending() const {
        u32 pending = 0;
        for (u64 word : m_words) pending += static_cast<u32>(std::popcount(~word));
        return pending;
    }

private:
    TArray<u64> m_words;
};

// Iterates over the blocks that are not done yet. Blocks that it has passed may be marked as done meanwhile.
class PendingBlocks {
public:
    // Keeps an inverted copy of the current word. Blocks of that word can be marked as done
    // without changing what follows from here; the next words are read only when they are reached.
    // The set has to stay alive and must not be reset meanwhile.
    explicit PendingBlocks(const BlockSet & set)
        : m_words(set.Words()), m_count(set.WordCount()), m_pending(m_count ? ~m_words[0] : 0) {
        SkipDoneWords();
    }

    bool HasMore() const { return m_pending != 0; }
    u32 WordIndex() const { return m_word; }
    // Returns up to *maxBlocks blocks of the current word, and subtracts their number. The others follow with the
    // next call.
    u64 TakeNextBlocks(u32 * maxBlocks) {
        u64 remainingMask = m_pending;
        // Clears the lowest set bit in each round. With 0b10110 pending and *maxBlocks = 2,
        // 0b10000 remains, 0b00110 is returned and *maxBlocks becomes 0.
        for (; remainingMask && *maxBlocks; --*maxBlocks) remainingMask &= remainingMask - 1;
        u64 takenBlockMask = m_pending ^ remainingMask;
        // Does not move on to another word, so WordIndex still belongs to the returned mask until
        // SkipDoneWords is called.
        m_pending = remainingMask;
        return takenBlockMask;
    }
    // Stops at the last word even if nothing is pending there; m_pending is then 0, which HasMore
    // reports as the end.
    void SkipDoneWords() {
        while (!m_pending && m_word + 1 < m_count) m_pending = ~m_words[++m_word];
    }
    bool TakeNextBlock(u32 * block) {
        SkipDoneWords();
        *block = m_word * 64 + static_cast<u32>(std::countr_zero(m_pending));
        // At the end the result is false and *block is no valid block number.
        bool hasMore = m_pending != 0;
        m_pending &= m_pending - 1;
        return hasMore;
    }

private:
    const u64 * m_words;
    u32 m_count;
    u32 m_word = 0;
    u64 m_pending;
};

// The alpha or colour halves of all blocks.
class Halves {
public:
    Halves(u8 * first, usize step) : m_first(first), m_step(step) {}
    // The step is the size of a whole block, so the same block number finds both its alpha and its
    // colour half.
    u8 * operator[](u32 block) const { return m_first + block * m_step; }

private:
    u8 * m_first;
    usize m_step;
};

// --- One level ---------------------------------------------------------------------------------------

// The halves of a format's blocks.
struct BlockLayout {
    u32 blockBytes;
    ImgDxtAlpha alphaKind;
    bool hasAlphaHalf;
    bool hasColorHalf;
};

BlockLayout GetBlockLayout(GrFormat format) {
    ImgDxtCoding coding = ImgDxtGetCoding(format);
    // An alpha of 1 bit is part of the colour half and has no half of its own.
    bool hasAlphaHalf = coding.alpha != IMG_DXT_ALPHA_1BIT;
    bool hasColorHalf = coding.color != IMG_DXT_COLOR_NONE;
    return {hasAlphaHalf && hasColorHalf ? 16u : 8u, coding.alpha, hasAlphaHalf, hasColorHalf};
}

enum HalfKind : bool {
    ALPHA_HALVES,
    COLOR_HALVES,
};

struct Pass {
    PassFlag flag;
    // Size of the value at the start of the pass, an alpha or a colour; 0 if the replacement is
    // fixed.
    u32 parameterBits;
    u32 kindCount;  // 2: replaced or not; 3: two different replacements
    HalfKind halfKind;
};

// Reader and writer go through the passes in this order, and each pass codes only the halves that
// earlier ones have left pending. Another order would make existing files unreadable.
constexpr Pass PASSES[] = {
    {PASS_TRANSPARENT, 0, 2, COLOR_HALVES},
    {PASS_EXPLICIT_ALPHA, 4, 3, ALPHA_HALVES},
    {PASS_INTERPOLATED_ALPHA, 8, 3, ALPHA_HALVES},
    {PASS_SOLID_COLOR, 24, 2, COLOR_HALVES},
};

// Reader and writer both ask this, so they agree on the passes a format can have. A flag for any
// other pass has no effect on reading.
bool IsPassApplicable(const Pass & pass, GrFormat format, const BlockLayout & layout) {
    switch (pass.flag) {
    case PASS_TRANSPARENT: return format == GR_FORMAT_DXT1;
    case PASS_EXPLICIT_ALPHA: return layout.alphaKind == IMG_DXT_ALPHA_EXPLICIT;
    case PASS_INTERPOLATED_ALPHA:
        return layout.alphaKind == IMG_DXT_ALPHA_INTERPOLATED && format != GR_FORMAT_DXTN;
    default: return layout.hasColorHalf;
    }
}

// The block half that replaces those of each kind. Kind 0: not replaced.
struct Replacements {
    // Indexed by the kind from the stream. Alpha passes use 1 for alpha 0 and 2 for the parameter;
    // the other passes use 1 only.
    u64 halves[3];
};

Replacements MakeReplacements(const Pass & pass, u32 parameter, GrFormat format) {
    switch (pass.flag) {
    case PASS_TRANSPARENT: return {{0, TRANSPARENT_HALF, 0}};
    case PASS_EXPLICIT_ALPHA: return {{0, 0, parameter * ONE_IN_EACH_NIBBLE}};
    case PASS_INTERPOLATED_ALPHA: return {{0, 0, ImgDxtEncodeSolidAlpha(parameter)}};
    default: return {{0, std::bit_cast<u64>(ImgDxtEncodeSolid(parameter, format == GR_FORMAT_DXT1)), 0}};
    }
}

class Level {
public:
    // Starts a level, with no block halves done.
    void BeginLevel(GrFormat format, Coord2u dims, u8 * blocks) {
        m_format = format;
        m_layout = GetBlockLayout(format);
        m_blocks = blocks;
        // Rounds up to whole blocks: a level of 5 x 3 pixels has 2 columns and 1 row.
        m_columns = (dims.x + 3) / 4;
        u32 count = m_columns * ((dims.y + 3) / 4);
        // One Level serves all levels of a file in turn, so both sets have to be cleared and sized
        // anew.
        m_alphaDone.Reset(count);
        m_colorDone.Reset(count);
        // The border functions rely on this size: they visit 64 x 64 blocks without looking at the
        // real dimensions.
        m_isTerrain = dims == TERRAIN_DIMS && (format == GR_FORMAT_DXT2 || format == GR_FORMAT_DXT3);
    }

    GrFormat Format() const { return m_format; }
    const BlockLayout & Layout() const { return m_layout; }
    bool IsTerrain() const { return m_isTerrain; }
    const BlockSet & GetDoneBlocks(HalfKind kind) const {
        return kind == COLOR_HALVES ? m_colorDone : m_alphaDone;
    }

    // In blocks with both halves the alpha half comes first, and the colours start 8 bytes later.
    Halves GetHalves(HalfKind kind) const {
        return {m_blocks + (kind == COLOR_HALVES && m_layout.hasAlphaHalf ? 8 : 0), m_layout.blockBytes};
    }

    // blocks is a mask for the 64 blocks of the given word, as TakeNextBlocks returns it.
    void MarkDone(const Pass & pass, u32 word, u64 blocks) {
        if (pass.halfKind == COLOR_HALVES) m_colorDone.AddBlocks(word, blocks);
        if (pass.halfKind == ALPHA_HALVES || pass.flag == PASS_TRANSPARENT)
            m_alphaDone.AddBlocks(word, blocks);
    }

    // ---- Terrain: tiles of 32 x 32 blocks; the outer two blocks mirror the two inside of them ----

    void MarkBordersDone() {
        // Has to come before the passes, because their runs do not count border blocks.
        ForEachBorderBlock([&](u32 x, u32 y) {
            m_alphaDone.Add(y * m_columns + x);
            m_colorDone.Add(y * m_columns + x);
        });
    }

    // Copies finished halves, so it has to run after the passes and the stored halves have been
    // read.
    void RestoreBorders() {
        Halves alphas = GetHalves(ALPHA_HALVES), colors = GetHalves(COLOR_HALVES);
        ForEachBorderBlock([&](u32 x, u32 y) {
            // Borders repeat the blocks next to them, mirrored.
            bool flipX = IsBorder(x);
            bool flipY = IsBorder(y);
            // Within a tile, x ^ 3 maps 0, 1, 30, 31 to 3, 2, 29, 28. The source is thus never a
            // border block itself, not even in a corner, and the order of the visits does not
            // matter.
            u32 sourceBlock = (flipY ? y ^ 3 : y) * m_columns + (flipX ? x ^ 3 : x);
            u32 block = y * m_columns + x;
            u64 alpha = MemLoad<u64>(alphas[sourceBlock]);
            u64 color = MemLoad<u64>(colors[sourceBlock]);
            if (flipX) {
                // A row is 16 bits with a nibble for each texel: 0x3210 becomes 0x2301, then
                // 0x0123.
                alpha = SwapFields(SwapFields(alpha, 0x0F0F0F0F0F0F0F0F, 4), 0x00FF00FF00FF00FF, 8);
                // The endpoints stay in the lower half. In each byte of indices the texels are
                // reversed: 0xE4 becomes 0xB1, then 0x1B.
                color = (color & 0xFFFFFFFF) |
                        SwapFields(SwapFields(color >> 32, 0x33333333, 2), 0x0F0F0F0F, 4) << 32;
            }
            if (flipY) {
                // Alpha rows are 16 bits wide. Swapping neighbours and then pairs turns rows 0 1 2
                // 3 into 3 2 1 0; the colours do the same with rows of 8 bits.
                alpha = SwapFields(SwapFields(alpha, 0x0000FFFF0000FFFF, 16), 0x00000000FFFFFFFF, 32);
                color = (color & 0xFFFFFFFF) |
                        SwapFields(SwapFields(color >> 32, 0x00FF00FF, 8), 0x0000FFFF, 16) << 32;
            }
            MemStore(alphas[block], alpha);
            MemStore(colors[block], color);
        });
    }

private:
    static constexpr Coord2u TERRAIN_DIMS = {256, 256};
    static constexpr u32 BORDER_MASK = 0xC0000003;  // one bit for each of the 32 blocks in a row of a tile

    // The lower 5 bits are the place in the tile, so blocks 32 and 33 are borders just as 0 and 1
    // are.
    static bool IsBorder(u32 coordinate) { return BORDER_MASK >> (coordinate & 31) & 1; }
    // mask selects the lower field of each pair, and distance is the width of a field. Bits that
    // belong to no pair would be lost.
    static u64 SwapFields(u64 value, u64 mask, u32 distance) {
        return (value & mask) << distance | (value >> distance & mask);
    }
    // Only for levels with IsTerrain(); on a smaller one the block numbers would run past the end.
    template <class Visit>
    void ForEachBorderBlock(Visit visit) {
        for (u32 y = 0; y < TERRAIN_DIMS.y / 4; y++)
            for (u32 x = 0; x < TERRAIN_DIMS.x / 4; x++)
                if (IsBorder(x) || IsBorder(y)) visit(x, y);
    }

    GrFormat m_format = GR_FORMATS;
    BlockLayout m_layout = {};
    // Belongs to the caller. Reading stores the decoded blocks here, writing only loads from it.
    u8 * m_blocks = nullptr;
    u32 m_columns = 0;
    bool m_isTerrain = false;
    BlockSet m_alphaDone;
    BlockSet m_colorDone;
};

// --- Reading -----------------------------------------------------------------------------------------

// Reads the highest bits of each word first. Returns zeros after the end.
class BitReader {
public:
    explicit BitReader(const ImgFileData & words) : m_words(words) {}

    // Loads a word as soon as fewer than 32 bits are left, so that any request can be met. At most
    // 31 + 32 = 63 bits are held.
    u32 PeekBits(u32 bits) {  // bits: up to 32
        if (m_bitCount < 32) {
            // Places the new word directly below the bits that are left: with 5 of them it is
            // shifted by 27.
            m_bits |= u64{m_words.Get<u32>(u64{m_wordsRead} * 4)} << (32 - m_bitCount);
            m_bitCount += 32;
            m_wordsRead++;
        }
        // A shift by 64 is undefined, and passes without a parameter do ask for 0 bits.
        return bits ? static_cast<u32>(m_bits >> (64 - bits)) : 0;
    }
    // Takes only bits that a PeekBits before it has made available.
    void SkipBits(u32 bits) {
        m_bits <<= bits;
        m_bitCount -= bits;
    }
    u32 ReadBits(u32 bits) {
        u32 value = PeekBits(bits);
        SkipBits(bits);
        return value;
    }
    // Counts a word that has been begun, but not one that was only loaded ahead. After 31 bits
    // with two words loaded, 33 bits are left, and (64 - 33 + 31) / 32 is 1. The stored halves
    // start at this word.
    u32 WordsUsed() const { return (m_wordsRead * 32 - m_bitCount + 31) / 32; }

private:
    ImgFileData m_words;
    u64 m_bits = 0;  // next bits, left-aligned
    u32 m_bitCount = 0;
    u32 m_wordsRead = 0;
};

// The longest run with a code: the 6-bit codes cover 2 to 17, the short ones 1 and 18.
constexpr u32 MAX_RUN = 18;

// 1: one block; 01: MAX_RUN; 00 and 4 bits: MAX_RUN - 1 minus their value.
u32 ReadRunLength(BitReader * stream) {
    // Looks at 6 bits, the longest code, and then skips only those that belong to the code found.
    // From 32 on the first bit is 1, from 16 on the first two are 01.
    u32 code = stream->PeekBits(6);
    if (code >= 32) {
        stream->SkipBits(1);
        return 1;
    }
    if (code >= 16) {
        stream->SkipBits(2);
        return MAX_RUN;
    }
    stream->SkipBits(6);
    // The first two bits are 00 here, so code is at most 15: 000101 gives 17 - 5 = 12.
    return MAX_RUN - 1 - code;
}

// Codes: 0 and 1; or 0, 10 and 11.
u32 ReadReplacementKind(BitReader * stream, const Pass & pass) {
    if (!stream->ReadBits(1)) return 0;
    // The second bit is read only in passes with three kinds, where it tells 1 from 2.
    return pass.kindCount == 2 ? 1 : 1 + stream->ReadBits(1);
}

// Runs count only the halves that are still pending, in ascending order, and may extend over
// several words. Each run has at least one half, so the loop also ends for a damaged stream, which
// then supplies zeros.
void ReadPass(Level * level, const Pass & pass, BitReader * stream) {
    Replacements replacements = MakeReplacements(pass, stream->ReadBits(pass.parameterBits), level->Format());
    PendingBlocks pending(level->GetDoneBlocks(pass.halfKind));
    Halves halves = level->GetHalves(pass.halfKind);
    while (pending.HasMore()) {
        u32 length = ReadRunLength(stream);
        u32 kind = ReadReplacementKind(stream, pass);
        u64 replacement = replacements.halves[kind];
        while (length && pending.HasMore()) {
            u32 first = pending.WordIndex() * 64;
            u64 blockMask = pending.TakeNextBlocks(&length);
            // Halves of kind 0 are passed over but stay pending, for a later pass or for the
            // stored words.
            if (kind) {
                // Needs the word of blockMask, so SkipDoneWords may only follow after the stores.
                level->MarkDone(pass, pending.WordIndex(), blockMask);
                for (u64 remainingMask = blockMask; remainingMask; remainingMask &= remainingMask - 1)
                    MemStore(halves[first + static_cast<u32>(std::countr_zero(remainingMask))], replacement);
            }
            pending.SkipDoneWords();
        }
    }
}

// Visits all blocks that are not done, with a fast path for 64 pending blocks.
template <class Visit>
void ForEachPending(const BlockSet & set, Visit visit) {
    const u64 * words = set.Words();
    u32 blockCount = set.WordCount() * 64;
    for (u32 first = 0; first < blockCount; first += 64) {
        // Takes the word before any visit. The visits go in ascending order, on which the layout
        // of the stored halves depends.
        u64 pending = ~*words++;
        if (pending == ~u64{0}) {
            for (u32 i = 0; i < 64; i++) visit(first + i);
            continue;
        }
        for (; pending; pending &= pending - 1) visit(first + static_cast<u32>(std::countr_zero(pending)));
    }
}

void ReadPendingHalves(Level * level, const ImgFileData & stored) {
    const BlockLayout & layout = level->Layout();
    // The counts give the place of each part, since the file does not store them. They are right
    // only once all passes have been read.
    u64 alphaBlockCount = layout.hasAlphaHalf ? level->GetDoneBlocks(ALPHA_HALVES).CountPending() : 0;
    u64 colorBlockCount = layout.hasColorHalf ? level->GetDoneBlocks(COLOR_HALVES).CountPending() : 0;
    u64 bytes = (alphaBlockCount + colorBlockCount) * 8;
    TArray<u8> paddedWords;
    const u8 * words = stored.At(0);
    // From here on, words has at least the needed number of bytes, so the loads below do not have
    // to check.
    if (stored.Size() < bytes) {  // damaged level: fill up with zeros
        paddedWords.SetCountZero(static_cast<u32>(bytes));
        stored.Copy(paddedWords.Data(), 0, stored.Size() & ~u64{3});
        words = paddedWords.Data();
    }

    // The lambdas capture by value, so that the compiler can keep the pointers in registers.
    if (layout.hasAlphaHalf)
        ForEachPending(level->GetDoneBlocks(ALPHA_HALVES),
                       [halves = level->GetHalves(ALPHA_HALVES), next = words](u32 block) mutable {
                           MemStore(halves[block], MemLoad<u64>(next));
                           next += 8;
                       });
    words += alphaBlockCount * 8;
    if (layout.hasColorHalf)
        ForEachPending(
            level->GetDoneBlocks(COLOR_HALVES), [halves = level->GetHalves(COLOR_HALVES), next = words,
                                                 indicesOffset = colorBlockCount * 4](u32 block) mutable {
                // The first words of all pending halves, with the endpoints, precede all second
                // words, with the indices. For 3 halves the first words are at 0, 4 and 8, the
                // second at 12, 16 and 20.
                MemStore(halves[block], MemLoad<u32>(next) | u64{MemLoad<u32>(next + indicesOffset)} << 32);
                next += 4;
            });
}

void ReadLevel(Level * level, const ImgFileData & body, u32 flags) {
    // The flag counts only for levels with the terrain size and format, as the border loops fit no
    // others.
    bool omitsBorders = (flags & BORDERS_OMITTED) && level->IsTerrain();
    if (omitsBorders) level->MarkBordersDone();
    // The bit stream consists of whole words, so up to three bytes at the end are left out.
    BitReader stream(body.SubRange(0, body.Size() & ~u64{3}));
    for (const Pass & pass : PASSES)
        if ((flags & pass.flag) && IsPassApplicable(pass, level->Format(), level->Layout()))
            ReadPass(level, pass, &stream);
    // The stored halves start at the first word that the passes have not touched.
    ReadPendingHalves(level, body.SubRange(u64{stream.WordsUsed()} * 4, body.Size()));
    if (omitsBorders) level->RestoreBorders();
}

}  // namespace

u32 ImgFormatToFourCc(GrFormat format) {
    constexpr u32 NAMES[] = {ImgFourCc("DXT1"), ImgFourCc("DXT2"), ImgFourCc("DXT3"), ImgFourCc("DXT4"),
                             ImgFourCc("DXT5"), ImgFourCc("DXTA"), ImgFourCc("DXTL"), ImgFourCc("DXTN")};
    // The table follows the order of the enumeration from GR_FORMAT_DXT1 on; a new format has to
    // be added at the same place in both.
    return format >= GR_FORMAT_DXT1 && format < GR_FORMATS ? NAMES[format - GR_FORMAT_DXT1] : 0;
}

// The reverse of ImgFormatToFourCc, found by trying each format. GR_FORMATS means that the code is
// unknown.
GrFormat ImgFourCcToFormat(u32 fourCc) {
    for (const GrFormat format : {GR_FORMAT_DXT1, GR_FORMAT_DXT2, GR_FORMAT_DXT3, GR_FORMAT_DXT4,
                                  GR_FORMAT_DXT5, GR_FORMAT_DXTA, GR_FORMAT_DXTL, GR_FORMAT_DXTN})
        if (ImgFormatToFourCc(format) == fourCc) return format;
    return GR_FORMATS;
}

// Walks through the level headers without decoding and counts the levels. A chain that ends with
// the file before the smallest level is accepted, with info->levels as far as it goes.
bool ImgYtexProbe(const ImgFileData & file, ImgFileInfo * info) {
    FileHeader first = file.Get<FileHeader>(0);
    if (first.magic != MAGIC && first.magic != MAGIC_TERRAIN) return false;
    if (!file.Has(sizeof first, sizeof(LevelHeader))) return false;
    *info = {.format = ImgFourCcToFormat(first.fourCc), .dims = {first.width, first.height}, .levels = 0};
    if (info->format == GR_FORMATS || !info->dims.x || !info->dims.y) return false;

    u64 offset = sizeof(FileHeader);
    u32 fullCount = ImgCalcLevelCount(info->dims);
    for (; offset != file.Size() && info->levels < fullCount; info->levels++) {
        LevelHeader header = file.Get<LevelHeader>(offset);  // all zeros if the file is truncated
        // A level needs more than its header. This also catches the zeros of a truncated header,
        // which would otherwise keep offset where it is.
        if (header.bytes <= sizeof header || !file.Has(offset, header.bytes) || header.flags > ALL_FLAGS)
            // After the 1 x 1 level, any data may follow.
            return std::max(info->dims.x, info->dims.y) >> info->levels == 0;
        offset += header.bytes;
    }
    return true;
}

// info has to come from a successful ImgYtexProbe of the same file. The sizes of the levels are
// not checked again, and one below 8 would wrap around in the subtraction.
void ImgYtexDecode(const ImgFileData & file, const ImgFileInfo & info, ImgBits image, u32 * palette) {
    // These formats have no palette; if one is asked for, the image stays untouched.
    if (!VERIFY(!palette)) return;
    Level level;
    u64 offset = sizeof(FileHeader);
    for (u32 i = 0; i < info.levels; i++) {
        LevelHeader header = file.Get<LevelHeader>(offset);
        level.BeginLevel(info.format, ImgCalcLevelDims(info.dims, i), image[i]);
        ReadLevel(&level, file.SubRange(offset + sizeof header, header.bytes - sizeof header), header.flags);
        offset += header.bytes;
    }
}

// --- Writing -----------------------------------------------------------------------------------------

namespace {

// Appends complete words to a buffer that is large enough.
class BitWriter {
public:
    explicit BitWriter(u8 * words) : m_next(words) {}

    // value must fit into bits, or it would change codes written before. At most 31 bits wait
    // here, so 31 more still fit into m_bits.
    void WriteBits(u32 bits, u32 value) {  // bits: fewer than 32
        // With an empty buffer, 0 bits would mean a shift by 64.
        if (!bits) return;
        // Puts the value right below the waiting bits. With 30 waiting and 6 new ones the shift is
        // 28; Flush then writes 32 bits and keeps 4.
        m_bits |= u64{value} << (64 - m_bitCount - bits);
        m_bitCount += bits;
        if (m_bitCount >= 32) Flush();
    }
    // Fills the last word with zeros, so that the halves start at a whole word, where WordsUsed
    // expects them. Without any bits it writes nothing.
    u8 * Finish() {
        if (m_bitCount) Flush();
        return m_next;
    }

private:
    void Flush() {
        MemStore(m_next, static_cast<u32>(m_bits >> 32));
        m_next += 4;
        m_bits <<= 32;
        // Finish also calls this with fewer than 32 bits, where the subtraction would wrap around.
        m_bitCount = m_bitCount > 32 ? m_bitCount - 32 : 0;
    }

    u8 * m_next;
    u64 m_bits = 0;
    u32 m_bitCount = 0;
};

struct SolidColor {
    u32 color;  // ARGB 8888
    bool isSolid;
};

SolidColor FindSolidColor(const ImgDxtColorHalf & half) {
    // Solid means that all texels have the index of the first one. Only the indices are compared,
    // not the colours they select.
    if (half.indices != (half.indices & 3) * LOW_INDEX_BITS) return {0, false};
    u32 palette[4];
    ImgDxtGetPalette(palette, half);
    return {palette[half.indices & 3], true};
}

// Finds the most frequent value: of several, the one that reaches the count first.
class MostFrequent {
public:
    void Count(u32 value) {
        // The caller leaves out 0, so its count stays 0 and the first value counted replaces it.
        // For 7, 9, 9, 7 the result is 9, which is first to reach two. Values have to be below
        // 256.
        if (++m_counts[value] > m_counts[m_mostFrequent]) m_mostFrequent = value;
    }
    u32 Get() const { return m_mostFrequent; }

private:
    u32 m_counts[256] = {};
    u32 m_mostFrequent = 0;
};

// Returns IMG_DXT_MIXED_ALPHA if the pixels differ.
u32 FindUniformAlpha(const Pass & pass, u64 half) {
    if (pass.flag == PASS_INTERPOLATED_ALPHA) return ImgDxtGetUniformAlpha(half);
    // Repeats the lowest nibble 16 times and compares: the half is uniform only if nothing else
    // occurs in it.
    return half == (half & 15) * ONE_IN_EACH_NIBBLE ? half & 15 : IMG_DXT_MIXED_ALPHA;
}

u32 FindMostFrequentAlpha(const Level & level, const Pass & pass) {
    MostFrequent mostFrequent;
    PendingBlocks pending(level.GetDoneBlocks(ALPHA_HALVES));
    for (u32 block; pending.TakeNextBlock(&block);) {
        u32 value = FindUniformAlpha(pass, MemLoad<u64>(level.GetHalves(ALPHA_HALVES)[block]));
        // Alpha 0 has a kind of its own and needs no parameter, so it must not compete here.
        if (value != 0 && value != IMG_DXT_MIXED_ALPHA) mostFrequent.Count(value);
    }
    return mostFrequent.Get();
}

// Sorts by the lower three bytes.
void SortColors(TArray<u32> * colors) {
    TArray<u32> sortedColors;
    sortedColors.SetCount(colors->Count());
    // A radix sort from the lowest byte up. Each round keeps the order of equal bytes, so it
    // preserves the work of the rounds before.
    for (u32 shift = 0; shift < 24; shift += 8) {
        // Counting one place higher makes starts[b], after the summation, the number of colours
        // with a smaller byte, which is the first free place for b.
        u32 starts[257] = {};
        for (u32 color : *colors) starts[(color >> shift & 0xFF) + 1]++;
        for (u32 i = 0; i < 256; i++) starts[i + 1] += starts[i];
        for (u32 color : *colors) sortedColors.Data()[starts[color >> shift & 0xFF]++] = color;
        colors->Swap(sortedColors);
    }
}

// Most frequent solid colour, 0 if there is none.
u32 FindMostFrequentColor(const Level & level) {
    TArray<u32> colors;
    PendingBlocks pending(level.GetDoneBlocks(COLOR_HALVES));
    for (u32 block; pending.TakeNextBlock(&block);) {
        SolidColor solidColor =
            FindSolidColor(MemLoad<ImgDxtColorHalf>(level.GetHalves(COLOR_HALVES)[block]));
        // Colours with alpha 0 are left out, since the parameter has no room for an alpha.
        if (solidColor.isSolid && solidColor.color >> 24) colors.Add(solidColor.color);
    }
    SortColors(&colors);
    u32 mostFrequent = 0, longestRun = 0;
    for (u32 i = 0, run = 0; i < colors.Count(); i++) {
        run = i && colors.Data()[i] == colors.Data()[i - 1] ? run + 1 : 1;
        // Of several equally frequent colours the first in the sorted order is kept.
        if (run <= longestRun) continue;
        longestRun = run;
        mostFrequent = colors.Data()[i];
    }
    return mostFrequent;
}

// Encoding a solid colour may change it slightly. Repeats that until the colour no longer changes, so that readers
// get exactly the stored colour.
u32 FindStableColor(u32 color, bool threeColors) {
    constexpr u32 MAX_STEPS = 8;  // two are enough in practice
    for (u32 i = 0; i < MAX_STEPS; i++) {
        u32 reencodedColor = FindSolidColor(ImgDxtEncodeSolid(color, threeColors)).color;
        if (reencodedColor == color) break;
        color = reencodedColor;
    }
    // The parameter has 24 bits; alpha would spill into the codes before it.
    return color & 0xFFFFFF;
}

class PassWriter {
public:
    // Examines the halves that are pending now, so it has to be created after the earlier passes
    // have marked theirs. Blocks are compared with m_target, but m_parameter is what gets stored.
    PassWriter(Level * level, const Pass & pass) : m_level(level), m_pass(pass) {
        if (pass.flag == PASS_SOLID_COLOR) {
            m_target = FindMostFrequentColor(*level);
            m_parameter = FindStableColor(m_target, level->Format() == GR_FORMAT_DXT1);
        } else if (pass.flag != PASS_TRANSPARENT) {
            m_parameter = m_target = FindMostFrequentAlpha(*level, pass);
        }
    }

    // If 99 halves of other colours precede a single match, the solid colour pass takes 24 bits
    // for the colour, 5 * 3 for five runs of 18, 7 for one of 9 and 2 for the match. These 48 bits
    // are fewer than the 64 saved.
    bool IsWorthwhile() const {  // each coded half saves two words
        u32 bits = m_pass.parameterBits;
        u32 codedHalfCount = 0;
        ForEachRun([&](u32 length, u32 kind) {
            // The codes of the length and of the kind.
            bits += (length == 1 ? 1 : length == MAX_RUN ? 2 : 6) + (kind && m_pass.kindCount == 3 ? 2 : 1);
            if (kind) codedHalfCount += length;
        });
        return bits < u64{64} * codedHalfCount;
    }

    // Repeats the runs that IsWorthwhile has measured, which holds because nothing is marked as
    // done in between.
    void WritePass(BitWriter * bitWriter) const {
        bitWriter->WriteBits(m_pass.parameterBits, m_parameter);
        // Writes the codes that ReadRunLength and ReadReplacementKind expect.
        ForEachRun([&](u32 length, u32 kind) {
            if (length == 1)
                bitWriter->WriteBits(1, 1);
            else if (length == MAX_RUN)
                bitWriter->WriteBits(2, 1);
            else
                bitWriter->WriteBits(6, MAX_RUN - 1 - length);
            if (m_pass.kindCount == 3 && kind)
                bitWriter->WriteBits(2, 1 + kind);
            else
                bitWriter->WriteBits(1, kind);
        });
        // Marks the coded halves only after all runs are written, in a second walk over the same
        // pending blocks.
        PendingBlocks pending(m_level->GetDoneBlocks(m_pass.halfKind));
        for (u32 block; pending.TakeNextBlock(&block);)
            if (GetReplacementKind(block)) m_level->MarkDone(m_pass, block / 64, u64{1} << block % 64);
    }

private:
    u32 GetReplacementKind(u32 block) const {
        // An index in the table of replacements; 0: not replaced.
        u64 half = MemLoad<u64>(m_level->GetHalves(m_pass.halfKind)[block]);
        if (m_pass.halfKind == ALPHA_HALVES) {
            u32 value = FindUniformAlpha(m_pass, half);
            // Alpha 0 is tested first, so it gets kind 1 even if no other alpha was found and
            // m_target is 0 too.
            return value == 0 ? 1 : value == m_target ? 2 : 0;
        }
        ImgDxtColorHalf colors = std::bit_cast<ImgDxtColorHalf>(half);
        if (m_pass.flag == PASS_TRANSPARENT)
            return colors.color0 <= colors.color1 && colors.indices == IMG_DXT_ALL_INDICES_3;
        // Compares the decoded colour, so halves with different endpoints match as well if they
        // show the same colour.
        SolidColor solid = FindSolidColor(colors);
        return solid.isSolid && solid.color == m_target;
    }

    template <class Visit>
    void ForEachRun(Visit visit) const {
        PendingBlocks pending(m_level->GetDoneBlocks(m_pass.halfKind));
        u32 length = 0, kind = 0;
        for (u32 block; pending.TakeNextBlock(&block);) {
            u32 nextKind = GetReplacementKind(block);
            // A run ends when the kind changes or at the longest length with a code. Twenty halves
            // of kind 0 and one of kind 1 give the runs 18, 2 and 1.
            if (length && (nextKind != kind || length == MAX_RUN)) {
                visit(length, kind);
                length = 0;
            }
            kind = nextKind;
            length++;
        }
        // The loop reports a run only when the next one starts, so the last is still open here.
        if (length) visit(length, kind);
    }

    Level * m_level;
    const Pass & m_pass;
    u32 m_target = 0;  // the value that blocks are compared with
    u32 m_parameter = 0;
};

// Writes the halves in the order in which ReadPendingHalves takes them and returns the end of the
// data.
u8 * WritePendingHalves(const Level & level, u8 * words) {
    if (level.Layout().hasAlphaHalf)
        ForEachPending(level.GetDoneBlocks(ALPHA_HALVES), [&](u32 block) {
            MemStore(words, MemLoad<u64>(level.GetHalves(ALPHA_HALVES)[block]));
            words += 8;
        });
    if (level.Layout().hasColorHalf)
        for (u32 word = 0; word < 2; word++)
            ForEachPending(level.GetDoneBlocks(COLOR_HALVES), [&](u32 block) {
                MemStore(words, MemLoad<u32>(level.GetHalves(COLOR_HALVES)[block] + 4 * word));
                words += 4;
            });
    return words;
}

// Leaves room for the header and fills it in last, when the size and the passes are known. Returns
// where the next level starts.
u8 * WriteLevel(Level * level, bool omitBorders, u8 * out) {
    u32 flags = 0;
    if (omitBorders) {
        flags = BORDERS_OMITTED;
        // The passes must not see the borders, as the reader does not count them either.
        level->MarkBordersDone();
    }
    BitWriter bitWriter(out + sizeof(LevelHeader));
    for (const Pass & pass : PASSES) {
        if (!IsPassApplicable(pass, level->Format(), level->Layout())) continue;
        PassWriter writer(level, pass);
        // A pass that is left out marks nothing, so its halves stay pending for the later passes
        // and the stored words.
        if (!writer.IsWorthwhile()) continue;
        writer.WritePass(&bitWriter);
        flags |= pass.flag;
    }
    u8 * end = WritePendingHalves(*level, bitWriter.Finish());
    MemStore(out, LevelHeader{static_cast<u32>(end - out), flags});
    return end;
}

bool EncodeYtex(const ImgFileImage & image, u32 magic, TArray<u8> * file) {
    if (!(ImgFmtClassify(image.format) & IMG_FMT_COMPRESSED) || !image.levels) return false;
    // The header has only 16 bits for each side.
    if (!image.HasSidesOf16Bits()) return false;

    // Enough for any content: a pass is written only if it takes fewer bits than the halves it
    // replaces, and rounding up to a word cannot exceed that.
    u64 maxBytes = sizeof(FileHeader) + image.levels * sizeof(LevelHeader) +
                   ImgCalcChainSize(image.format, image.dims, image.levels);
    if (maxBytes >= MAX_ALLOC) return false;
    file->SetCount(static_cast<u32>(maxBytes));

    u8 * out = file->Data();
    MemStore(out, FileHeader{magic, ImgFormatToFourCc(image.format), static_cast<u16>(image.dims.x),
                             static_cast<u16>(image.dims.y)});
    out += sizeof(FileHeader);
    Level level;
    for (u32 i = 0; i < image.levels; i++) {
        level.BeginLevel(image.format, ImgCalcLevelDims(image.dims, i), image.bits[i]);
        // Only the largest level of a terrain file goes without its borders. Their own content is
        // not stored, so the reader gets mirrored neighbours whatever they held.
        out = WriteLevel(&level, magic == MAGIC_TERRAIN && i == 0 && level.IsTerrain(), out);
    }
    // Cuts off the space that the passes have saved.
    file->SetCount(static_cast<u32>(out - file->Data()));
    return true;
}

}  // namespace

bool ImgYtexWriteYtex(const ImgFileImage & image, TArray<u8> * file) {
    return EncodeYtex(image, MAGIC, file);
}
bool ImgYtexWriteYttx(const ImgFileImage & image, TArray<u8> * file) {
    return EncodeYtex(image, MAGIC_TERRAIN, file);
}
