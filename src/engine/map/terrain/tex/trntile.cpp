#include "engine/map/terrain/tex/trntile.h"
#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "base/services/riff.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/img/imgflip.h"

// A bloated file: the picture, a chunk file with the pieces and the mean colour, and where that begins.
enum Chunk : u32 {
    CHUNK_PIECES = 1,
    CHUNK_COLOR = 2,
};
struct Trailer {
    u32 offset;
    u32 zero;
    u32 tag;
};
constexpr u32 TRAILER_TAG = 'Y' << 24 | 'T' << 16 | 'T' << 8 | 'X';

constexpr Coord2u PICTURE = {TRN_TILE_TEX_SIDE, TRN_TILE_TEX_SIDE};
constexpr u32 CELL = 32;                         // texels of a piece on its largest level
constexpr Coord2u SHEET = {4 * CELL, 4 * CELL};  // all pieces, as they are stored
constexpr u32 PIECE_SOURCE_LEVEL = 2;            // of the picture: 64 x 64, four pieces

using ImageOwner = Owner<u8 *, [](u8 ** image) { MemFree(image); }>;

constexpr TrnQuarter NONE = {-1, false};
constexpr TrnQuarter Plain(i8 quarter) { return {quarter, false}; }
constexpr TrnQuarter Turned(i8 quarter) { return {quarter, true}; }
const TrnQuarter g_trnPieces[TRN_PIECES][2] = {
    {Turned(0), Plain(0)}, {Turned(3), NONE},     {Plain(1), NONE},      {Turned(0), NONE},
    {Turned(1), NONE},     {Plain(2), NONE},      {Turned(1), Plain(1)}, {Plain(2), Plain(1)},
    {Plain(3), NONE},      {Turned(3), Plain(3)}, {Turned(2), NONE},     {Turned(0), Plain(3)},
    {Plain(0), NONE},      {Plain(0), Turned(3)}, {Plain(0), Plain(1)},  {Turned(2), Plain(2)},
};

static constexpr u32 BlocksBefore(u32 level) {  // of all pieces, on the larger levels
    u32 blocks = 0;
    for (u32 i = 0; i < level; ++i) blocks += TRN_PIECES * (8 >> i) * (8 >> i);
    return blocks;
}

const TrnAlphaBlock * TrnTileArt::Piece(u32 piece, u32 level) const {
    return &m_pieces[BlocksBefore(level) + piece * (8 >> level) * (8 >> level)];
}

void TrnTileArt::MakeSolid() {
    constexpr TrnAlphaBlock WHITE = {~0ull, {{0xFFFF, 0}, 0}};
    MemFree(m_picture);
    m_picture = ImgAlloc(GR_FORMAT_DXT3, PICTURE, TRN_TILE_MIP_LEVELS, nullptr);
    for (u32 level = 0; level < TRN_TILE_MIP_LEVELS; ++level) {
        const u64 bytes = ImgCalcFormatLevelSize(GR_FORMAT_DXT3, PICTURE, level);
        for (u64 at = 0; at < bytes; at += sizeof(WHITE)) MemStore(m_picture[level] + at, WHITE);
    }
    m_pieces.SetCount(BlocksBefore(TRN_PIECE_MIP_LEVELS));
    std::fill(m_pieces.begin(), m_pieces.end(), WHITE);
    m_color = 0xFFFF;
}

// --- Reading ----------------------------------------------------------------------------------------

bool TrnTileHasPieces(u32 bytes, const void * data) {
    if (bytes < sizeof(Trailer)) return false;
    const auto trailer = MemLoad<Trailer>(static_cast<const u8 *>(data) + bytes - sizeof(Trailer));
    return trailer.tag == TRAILER_TAG && !trailer.zero && trailer.offset <= bytes - sizeof(Trailer);
}

static ImageOwner DecodePicture(u32 bytes, const void * data, Coord2u dims, u32 levels) {
    ImageOwner image;
    GrFormat format;
    u32 found;
    Coord2u size;
    if (!GrImageDecode(data, bytes, image.Out(), nullptr, &format, &size, &found) ||
        format != GR_FORMAT_DXT3 || size != dims || found < levels)
        return nullptr;
    return image;
}

bool TrnTileArt::Read(u32 bytes, const void * data) {
    if (!TrnTileHasPieces(bytes, data)) return false;
    const u8 * file = static_cast<const u8 *>(data);
    const u32 end = bytes - sizeof(Trailer), begin = MemLoad<Trailer>(file + end).offset;
    if (RiffGetType(end - begin, file + begin) != RIFF_TYPE_TERRAIN_TEXTURE) return false;
    const HandleOwner<HRiff> riff = RiffOpen(RIFF_OPEN_NO_COPY, end - begin, file + begin);
    u32 pieceBytes, colorBytes;
    const void * pieces = RiffLockChunk(riff, CHUNK_PIECES, &pieceBytes);
    const void * color = RiffLockChunk(riff, CHUNK_COLOR, &colorBytes);
    if (!pieces || !color || colorBytes != sizeof(m_color)) return false;
    const ImageOwner sheet = DecodePicture(pieceBytes, pieces, SHEET, TRN_PIECE_MIP_LEVELS);
    ImageOwner picture = DecodePicture(bytes, data, PICTURE, TRN_TILE_MIP_LEVELS);
    if (!sheet || !picture) return false;

    m_pieces.SetCount(BlocksBefore(TRN_PIECE_MIP_LEVELS));
    for (u32 level = 0; level < TRN_PIECE_MIP_LEVELS; ++level)
        MemCopy(&m_pieces[BlocksBefore(level)], sheet[level],
                ImgCalcFormatLevelSize(GR_FORMAT_DXT3, SHEET, level));
    MemFree(m_picture);
    m_picture = picture.Take();
    m_color = MemLoad<u16>(color);
    return true;
}

void TrnTileArt::Load(const char16_t * file) {
    const u32 id = ExtractArchiveFileId(file);  // no other name is ever written to
    TArray<u8> bloated;
    const HandleOwner<HFile> source = id ? FileOpen(file, FILE_OPEN_READ) : nullptr;
    if (source) {
        u32 bytes;
        const void * data = FileLock(source, &bytes);
        const bool isReady = TrnTileHasPieces(bytes, data);
        const bool isRead = isReady && Read(bytes, data);
        if (!isReady) {
            LogMsg(LOG_NOTICE, "Bloating terrain texture: '%#08x'", id);
            TrnTileBloat(bytes, data, &bloated);
        }
        FileUnlock(source, data);
        if (isRead) return;
    }
    if (!bloated.IsEmpty() && Read(bloated.Count(), bloated.Data())) {
        // It serves now in any case. Where it cannot be stored, or another one has come, it is made again next time.
        if (FileIsDeleted(source)) return;
        if (const HandleOwner<HFile> target = FileOpen(file, FILE_OPEN_READ | FILE_OPEN_WRITE))
            FileWrite(target, bloated.Data(), bloated.Count());
        return;
    }
    char16_t name[64];
    FileRefGetName(file, name, ArrayLength(name));
    LogMsgW(LOG_ERROR, u"Terrain texture '%s' failed to load.Solid texture substituted.", name);
    MakeSolid();
}

// --- Making the pieces ------------------------------------------------------------------------------

// From a sheet of 4 x 4 pieces to one behind the other, level by level.
static void SortPieces(ImgBits sheet) {
    TArray<u8> sorted;
    for (u32 level = 0; level < TRN_PIECE_MIP_LEVELS; ++level) {
        const u32 rowBytes = (8 >> level) * sizeof(TrnAlphaBlock), side = 8 >> level;
        sorted.Clear();
        for (u32 piece = 0; piece < TRN_PIECES; ++piece)
            for (u32 y = 0; y < side; ++y)
                sorted.AddArray(sheet[level] + ((piece / 4 * side + y) * 4 + piece % 4) * rowBytes, rowBytes);
        MemCopy(sheet[level], sorted.Data(), sorted.Count());
    }
}

static ImageOwner MakePieces(ImgBits picture) {
    constexpr Coord2u SOURCE = {2 * CELL, 2 * CELL};
    constexpr i32 LAST_QUARTER = 3;
    const ImgBits plain = picture + PIECE_SOURCE_LEVEL;
    const ImageOwner turned = ImgAlloc(GR_FORMAT_DXT3, SOURCE, TRN_PIECE_MIP_LEVELS, nullptr);
    GrImageBlt(turned, nullptr, GR_FORMAT_DXT3, plain, nullptr, GR_FORMAT_DXT3, SOURCE, TRN_PIECE_MIP_LEVELS,
               0);
    ImgFlip(turned, GR_FORMAT_DXT3, SOURCE, TRN_PIECE_MIP_LEVELS, true, true);
    ImageOwner sheet = ImgAlloc(GR_FORMAT_DXT3, SHEET, TRN_PIECE_MIP_LEVELS, nullptr);
    for (u32 i = 0; i < TRN_PIECES; ++i) {
        for (u32 n = 0; n < 2; ++n) {
            const TrnQuarter & part = g_trnPieces[i][n];
            if (part.quarter < 0) continue;
            // In the turned picture the quarters have changed places, too.
            const i32 quarter = part.isTurned ? LAST_QUARTER - part.quarter : part.quarter;
            const u32 x = static_cast<u32>(quarter % 2) * CELL, y = static_cast<u32>(quarter / 2) * CELL;
            GrImageBltRect(sheet, nullptr, GR_FORMAT_DXT3, {i % 4 * CELL, i / 4 * CELL}, SHEET,
                           part.isTurned ? turned.Get() : plain, nullptr, GR_FORMAT_DXT3,
                           {x, y, x + CELL, y + CELL}, SOURCE, TRN_PIECE_MIP_LEVELS,
                           n ? GR_BLT_ALPHA_BLEND : 0);
        }
    }
    SortPieces(sheet);
    return sheet;
}

// The smaller levels. Colours count in full also where the type ends: the lowest one of a tile ignores its alpha.
static void MakeLevels(ImgBits picture) {
    const ImageOwner texels = ImgAlloc(GR_FORMAT_ARGB8888, PICTURE, 1, nullptr);
    GrImageBlt(texels, nullptr, GR_FORMAT_ARGB8888, picture, nullptr, GR_FORMAT_DXT3, PICTURE, 1, 0);
    u8 * texel = texels[0];
    for (u32 level = 1; level < TRN_TILE_MIP_LEVELS; ++level) {
        const u32 side = TRN_TILE_TEX_SIDE >> level, row = 2 * side * 4;
        for (u32 i = 0; i < side * side * 4; ++i) {  // in place, a channel each
            const u8 * from = texel + i / 4 / side * 2 * row + i / 4 % side * 8 + i % 4;
            texel[i] = static_cast<u8>((from[0] + from[4] + from[row] + from[row + 4] + 2) / 4);
        }
        GrImageBlt(picture + level, nullptr, GR_FORMAT_DXT3, texels, nullptr, GR_FORMAT_ARGB8888,
                   {side, side}, 1, 0);
    }
}

static u16 FindMeanColor(ImgBits picture) {  // the first texel of the smallest level
    const auto block = MemLoad<TrnAlphaBlock>(picture[TRN_TILE_MIP_LEVELS - 1]).color;
    const auto mix = [&](u32 shift, u32 bits) {
        const u32 mask = (1u << bits) - 1, a = block.colors[0] >> shift & mask,
                  b = block.colors[1] >> shift & mask;
        const u32 palette[] = {a, b, (2 * a + b + 1) / 3, (a + 2 * b + 1) / 3};
        return palette[block.codes & 3] << shift;
    };
    return static_cast<u16>(mix(0, 5) | mix(5, 6) | mix(11, 5));
}

bool TrnTileBloat(u32 bytes, const void * data, TArray<u8> * output) {
    const ImageOwner picture = DecodePicture(bytes, data, PICTURE, 1);
    if (!picture) return false;
    MakeLevels(picture);
    const u32 begin = output->Count();
    if (!GrImageEncode(output, u"yttx", picture, nullptr, GR_FORMAT_DXT3, PICTURE, TRN_TILE_MIP_LEVELS))
        return false;

    const Trailer trailer = {output->Count() - begin, 0, TRAILER_TAG};
    const HandleOwner<HRiff> riff = RiffCreate(RIFF_TYPE_TERRAIN_TEXTURE);
    const ImageOwner pieces = MakePieces(picture);
    TArray<u8> * chunk = RiffWriteChunkBegin(riff, CHUNK_PIECES);
    const bool isWritten =
        GrImageEncode(chunk, u"dds", pieces, nullptr, GR_FORMAT_DXT3, SHEET, TRN_PIECE_MIP_LEVELS);
    RiffWriteChunkEnd(riff, CHUNK_PIECES);
    MemStore(RiffWriteChunkBegin(riff, CHUNK_COLOR)->AddUninit(sizeof(u16)), FindMeanColor(picture));
    RiffWriteChunkEnd(riff, CHUNK_COLOR);
    RiffSave(riff, output);
    MemStore(output->AddUninit(sizeof(trailer)), trailer);
    return isWritten;
}
