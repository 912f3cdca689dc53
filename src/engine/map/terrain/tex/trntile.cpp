/*
 * Provides the image, the 16 blended pieces and the average colour of a tile type.
 * TrnTileArt::Load reads a converted file directly; any other file is first converted in memory by
 * TrnTileBloat, then goes through the same Read and is written back, so that the next load can
 * skip the conversion. If all of this fails, the art becomes white, so it is usable after Load in
 * each case. The conversion must build the mip levels first, because both the pieces and the
 * average colour are taken from them.
 */
#include "engine/map/terrain/tex/trntile.h"
#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "base/services/riff.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/img/imgflip.h"

// A converted file: the image, a chunk file with the pieces and the average colour, and a trailer with its offset.
enum Chunk : u32 {
    CHUNK_PIECES = 1,
    CHUNK_COLOR = 2,
};
// Stands at the very end of the file, where it can be found without parsing the image. The offset
// counts from the start of the file.
struct Trailer {
    u32 offset;
    u32 zero;
    u32 tag;
};
constexpr u32 TRAILER_TAG = 'Y' << 24 | 'T' << 16 | 'T' << 8 | 'X';

constexpr Coord2u IMAGE_DIMS = {TRN_TILE_TEX_SIDE, TRN_TILE_TEX_SIDE};
constexpr u32 PIECE_SIDE = 32;                                    // texels, at the largest mip level
constexpr Coord2u SHEET_DIMS = {4 * PIECE_SIDE, 4 * PIECE_SIDE};  // all pieces in one image, as stored
// Mip level of the image that pieces are made of: 64 x 64 texels, four pieces.
constexpr u32 PIECE_SOURCE_LEVEL = 2;

using ImageOwner = Owner<u8 *, [](u8 ** image) { MemFree(image); }>;

constexpr TrnQuadrant NONE = {-1, false};
constexpr TrnQuadrant Plain(i8 quadrant) { return {quadrant, false}; }
constexpr TrnQuadrant Rotated(i8 quadrant) { return {quadrant, true}; }
// The first entry is copied and the second, if there is one, is blended over it. Piece 7, for
// example, is quadrant 2 with quadrant 1 on top. Each piece has a first entry, so no part of the
// sheet stays unwritten.
const TrnQuadrant g_trnPieceQuadrants[TRN_PIECES][2] = {
    {Rotated(0), Plain(0)}, {Rotated(3), NONE},     {Plain(1), NONE},       {Rotated(0), NONE},
    {Rotated(1), NONE},     {Plain(2), NONE},       {Rotated(1), Plain(1)}, {Plain(2), Plain(1)},
    {Plain(3), NONE},       {Rotated(3), Plain(3)}, {Rotated(2), NONE},     {Rotated(0), Plain(3)},
    {Plain(0), NONE},       {Plain(0), Rotated(3)}, {Plain(0), Plain(1)},   {Rotated(2), Plain(2)},
};

// Index of a mip level's first block in TrnTileArt::m_pieces.
static constexpr u32 GetLevelOffset(u32 level) {
    u32 blockCount = 0;
    for (u32 i = 0; i < level; ++i)
        blockCount += TRN_PIECES * (TRN_PIECE_BLOCKS >> i) * (TRN_PIECE_BLOCKS >> i);
    return blockCount;
}

// Relies on the order that SortPieces produces, in which the blocks of a piece are contiguous at
// each level.
const TrnAlphaBlock * TrnTileArt::Piece(u32 piece, u32 level) const {
    return &m_pieces[GetLevelOffset(level) +
                     piece * (TRN_PIECE_BLOCKS >> level) * (TRN_PIECE_BLOCKS >> level)];
}

void TrnTileArt::MakeWhite() {
    // All codes are 0, so each texel takes the first colour, which is white, at full alpha.
    constexpr TrnAlphaBlock WHITE = {~0ull, {{0xFFFF, 0}, 0}};
    MemFree(m_image);
    m_image = ImgAlloc(GR_FORMAT_DXT3, IMAGE_DIMS, TRN_TILE_MIP_LEVELS);
    for (u32 level = 0; level < TRN_TILE_MIP_LEVELS; ++level) {
        const u64 bytes = ImgCalcFormatLevelSize(GR_FORMAT_DXT3, IMAGE_DIMS, level);
        for (u64 offset = 0; offset < bytes; offset += sizeof(WHITE))
            MemStore(m_image[level] + offset, WHITE);
    }
    m_pieces.SetCount(GetLevelOffset(TRN_PIECE_MIP_LEVELS));
    std::fill(m_pieces.begin(), m_pieces.end(), WHITE);
    m_color = 0xFFFF;  // 5:6:5
}

// --- Reading ----------------------------------------------------------------------------------------

bool TrnTileHasPieces(u32 bytes, const void * data) {
    // Must come first, because the subtractions below would wrap around for a shorter file.
    if (bytes < sizeof(Trailer)) return false;
    const auto trailer = MemLoad<Trailer>(static_cast<const u8 *>(data) + bytes - sizeof(Trailer));
    // In a file of 1000 bytes the 12 bytes of the trailer start at 988, so that is the largest
    // offset accepted. Only the trailer is checked here; Read can still reject the rest.
    return trailer.tag == TRAILER_TAG && !trailer.zero && trailer.offset <= bytes - sizeof(Trailer);
}

// Accepts only DXT3 in exactly the given size, with at least minLevels mip levels. An image that
// does not fit is freed by its owner, and the result is null.
static ImageOwner DecodeImage(u32 bytes, const void * data, Coord2u dims, u32 minLevels) {
    ImageOwner decoded;
    GrFormat format;
    u32 foundLevels;
    Coord2u foundDims;
    if (!GrImageDecode(data, bytes, decoded.Out(), IMG_NO_PALETTE, &format, &foundDims, &foundLevels) ||
        format != GR_FORMAT_DXT3 || foundDims != dims || foundLevels < minLevels)
        return nullptr;
    return decoded;
}

// Members are changed only after all parts have been found and decoded, so a failed call leaves
// the art as it was.
bool TrnTileArt::Read(u32 bytes, const void * data) {
    if (!TrnTileHasPieces(bytes, data)) return false;
    const u8 * file = static_cast<const u8 *>(data);
    const u32 end = bytes - sizeof(Trailer), begin = MemLoad<Trailer>(file + end).offset;
    if (RiffGetType(end - begin, file + begin) != RIFF_TYPE_TERRAIN_TEXTURE) return false;
    // Works directly on the caller's bytes, which therefore have to stay locked until Read
    // returns.
    const HandleOwner<HRiff> riff = RiffOpen(RIFF_OPEN_NO_COPY, end - begin, file + begin);
    u32 pieceBytes, colorBytes;
    const void * pieces = RiffLockChunk(riff, CHUNK_PIECES, &pieceBytes);
    const void * color = RiffLockChunk(riff, CHUNK_COLOR, &colorBytes);
    if (!pieces || !color || colorBytes != sizeof(m_color)) return false;
    const ImageOwner sheet = DecodeImage(pieceBytes, pieces, SHEET_DIMS, TRN_PIECE_MIP_LEVELS);
    // Gets the whole file, because the image is at its start; the decoder has to ignore the chunk
    // file and the trailer behind it.
    ImageOwner image = DecodeImage(bytes, data, IMAGE_DIMS, TRN_TILE_MIP_LEVELS);
    if (!sheet || !image) return false;

    // The sheet was stored after SortPieces, so a plain copy per level already gives the order
    // that Piece expects.
    m_pieces.SetCount(GetLevelOffset(TRN_PIECE_MIP_LEVELS));
    for (u32 level = 0; level < TRN_PIECE_MIP_LEVELS; ++level)
        MemCopy(&m_pieces[GetLevelOffset(level)], sheet[level],
                ImgCalcFormatLevelSize(GR_FORMAT_DXT3, SHEET_DIMS, level));
    MemFree(m_image);
    m_image = image.Take();
    m_color = MemLoad<u16>(color);
    return true;
}

void TrnTileArt::Load(const char16_t * file) {
    const u32 id = ExtractArchiveFileId(file);  // prevents writing to any other file
    TArray<u8> bloated;
    const HandleOwner<HFile> source = id ? FileOpen(file, FILE_OPEN_READ) : nullptr;
    if (source) {
        u32 bytes;
        const void * data = FileLock(source, &bytes);
        const bool hasPieces = TrnTileHasPieces(bytes, data);
        const bool isRead = hasPieces && Read(bytes, data);
        // A file with a trailer that Read rejects is not converted again; it ends up white. The
        // result of TrnTileBloat is not needed, since Read checks its output below.
        if (!hasPieces) {
            LogMsg(LOG_NOTICE, "Bloating terrain texture: '%#08x'", id);
            TrnTileBloat(bytes, data, &bloated);
        }
        // Both Read and TrnTileBloat use the locked bytes, so the lock can end only after them.
        FileUnlock(source, data);
        if (isRead) return;
    }
    // The array is filled only if the source could be opened, so source is not null inside this
    // branch.
    if (!bloated.IsEmpty() && Read(bloated.Count(), bloated.Data())) {
        // The pieces are usable in any case. If they cannot be stored, or the file was replaced meanwhile,
        // they are computed again next time.
        if (FileIsDeleted(source)) return;
        if (const HandleOwner<HFile> target = FileOpen(file, FILE_OPEN_READ | FILE_OPEN_WRITE))
            FileWrite(target, bloated.Data(), bloated.Count());
        return;
    }
    // Reached if the name has no file id, the file cannot be opened, or its content cannot be read
    // or converted.
    char16_t name[64];
    FileRefGetName(file, name, ArrayLength(name));
    LogMsgW(LOG_ERROR, u"Terrain texture '%s' failed to load.Solid texture substituted.", name);
    MakeWhite();
}

// --- Conversion -------------------------------------------------------------------------------------

// Reorders a sheet of 4 x 4 pieces, so that the blocks of each piece are contiguous.
static void SortPieces(ImgBits sheet) {
    TArray<u8> sorted;
    for (u32 level = 0; level < TRN_PIECE_MIP_LEVELS; ++level) {
        const u32 rowBytes = (TRN_PIECE_BLOCKS >> level) * sizeof(TrnAlphaBlock),
                  blocksPerSide = TRN_PIECE_BLOCKS >> level;
        sorted.Clear();
        // Each row of blocks in the sheet holds one row from each of four pieces. With 8 blocks
        // per side, rowBytes is 128, and piece 6 starts in block row 8 at the third position: (8 *
        // 4 + 2) * 128 = 4352. The rows are gathered in a second array because writing in place
        // would overwrite blocks that are still to be read.
        for (u32 piece = 0; piece < TRN_PIECES; ++piece)
            for (u32 y = 0; y < blocksPerSide; ++y)
                sorted.AddArray(sheet[level] + ((piece / 4 * blocksPerSide + y) * 4 + piece % 4) * rowBytes,
                                rowBytes);
        MemCopy(sheet[level], sorted.Data(), sorted.Count());
    }
}

static ImageOwner BuildPieces(ImgBits image) {
    constexpr Coord2u SOURCE_DIMS = {2 * PIECE_SIDE, 2 * PIECE_SIDE};
    constexpr i32 LAST_QUADRANT = 3;
    // Moves the start of the list of levels, so that level 0 of the source is level 2 of the
    // image. The mip levels must be complete by now.
    const ImgBits source = image + PIECE_SOURCE_LEVEL;
    // A separate copy, because the plain quadrants are still read from the unrotated source.
    const ImageOwner rotated = ImgAlloc(GR_FORMAT_DXT3, SOURCE_DIMS, TRN_PIECE_MIP_LEVELS);
    GrImageBlt(rotated, IMG_NO_PALETTE, GR_FORMAT_DXT3, source, IMG_NO_PALETTE, GR_FORMAT_DXT3, SOURCE_DIMS,
               TRN_PIECE_MIP_LEVELS);
    // Flipped in both directions, the image is rotated by 180 degrees.
    ImgFlip(rotated, GR_FORMAT_DXT3, SOURCE_DIMS, TRN_PIECE_MIP_LEVELS, true, true);
    ImageOwner sheet = ImgAlloc(GR_FORMAT_DXT3, SHEET_DIMS, TRN_PIECE_MIP_LEVELS);
    for (u32 i = 0; i < TRN_PIECES; ++i) {
        for (u32 layerIndex = 0; layerIndex < 2; ++layerIndex) {
            const TrnQuadrant & layer = g_trnPieceQuadrants[i][layerIndex];
            if (layer.index < 0) continue;
            // Rotation also swaps the quadrants' positions.
            const i32 quadrant = layer.isRotated ? LAST_QUADRANT - layer.index : layer.index;
            // Quadrants are numbered row by row. Rotated(0) becomes quadrant 3, read at x = 32, y
            // = 32 of the rotated copy, where the flip has put the upper left quarter.
            const u32 x = static_cast<u32>(quadrant % 2) * PIECE_SIDE,
                      y = static_cast<u32>(quadrant / 2) * PIECE_SIDE;
            GrImageBltRect(sheet, nullptr, GR_FORMAT_DXT3, {i % 4 * PIECE_SIDE, i / 4 * PIECE_SIDE},
                           SHEET_DIMS, layer.isRotated ? rotated.Get() : source, nullptr, GR_FORMAT_DXT3,
                           {x, y, x + PIECE_SIDE, y + PIECE_SIDE}, SOURCE_DIMS, TRN_PIECE_MIP_LEVELS,
                           layerIndex ? GR_BLT_ALPHA_BLEND : 0);
        }
    }
    // Has to be last: the copies above address the sheet as an ordinary picture, which it no
    // longer is after sorting.
    SortPieces(sheet);
    return sheet;
}

// Transparent texels count fully, because the lowest layer of a tile ignores alpha.
static void BuildMipLevels(ImgBits image) {
    const ImageOwner argb = ImgAlloc(GR_FORMAT_ARGB8888, IMAGE_DIMS, 1);
    GrImageBlt(argb, IMG_NO_PALETTE, GR_FORMAT_ARGB8888, image, IMG_NO_PALETTE, GR_FORMAT_DXT3, IMAGE_DIMS,
               1);
    u8 * data = argb[0];
    for (u32 level = 1; level < TRN_TILE_MIP_LEVELS; ++level) {
        const u32 side = TRN_TILE_TEX_SIDE >> level, rowBytes = 2 * side * 4;
        // Reading stays level with or ahead of writing, so no texel is overwritten before its last
        // use. With a side of 128, byte 517 is channel 1 of the second texel in row 1, and its
        // source starts at 2 * 1024 + 8 + 1 = 2057. Adding 2 before the division rounds to
        // nearest.
        for (u32 i = 0; i < side * side * 4; ++i) {  // in place, channel by channel
            const u8 * source = data + i / 4 / side * 2 * rowBytes + i / 4 % side * 8 + i % 4;
            data[i] =
                static_cast<u8>((source[0] + source[4] + source[rowBytes] + source[rowBytes + 4] + 2) / 4);
        }
        // Each level is compressed from the uncompressed means, so compression errors do not add
        // up from level to level.
        GrImageBlt(image + level, IMG_NO_PALETTE, GR_FORMAT_DXT3, argb, IMG_NO_PALETTE, GR_FORMAT_ARGB8888,
                   {side, side}, 1);
    }
}

static u16 GetAverageColor(ImgBits image) {  // decodes the first texel of the smallest mip level
    const auto block = MemLoad<TrnAlphaBlock>(image[TRN_TILE_MIP_LEVELS - 1]).color;
    const auto getChannel = [&](u32 shift, u32 bits) {
        const u32 mask = (1u << bits) - 1, color0 = block.colors[0] >> shift & mask,
                  color1 = block.colors[1] >> shift & mask;
        // The palette of four applies in any order of the colours, as the block is DXT3. Channel
        // values 31 and 0 give 31, 0, 21 and 10.
        const u32 palette[] = {color0, color1, (2 * color0 + color1 + 1) / 3, (color0 + 2 * color1 + 1) / 3};
        return palette[block.codes & 3] << shift;
    };
    return static_cast<u16>(getChannel(0, 5) | getChannel(5, 6) | getChannel(11, 5));
}

// Appends the image, the chunk file and the trailer to the output, in this order. The output can
// already contain data when the result is false.
bool TrnTileBloat(u32 bytes, const void * data, TArray<u8> * output) {
    const ImageOwner image = DecodeImage(bytes, data, IMAGE_DIMS, 1);
    if (!image) return false;
    BuildMipLevels(image);
    const u32 begin = output->Count();
    if (!GrImageEncode(output, u"yttx", image, IMG_NO_PALETTE, GR_FORMAT_DXT3, IMAGE_DIMS,
                       TRN_TILE_MIP_LEVELS))
        return false;

    // Taken before anything else is appended, so the size of the image is also the offset of the
    // chunk file. Subtracting begin keeps it relative to this file if the output was not empty.
    const Trailer trailer = {output->Count() - begin, 0, TRAILER_TAG};
    const HandleOwner<HRiff> riff = RiffCreate(RIFF_TYPE_TERRAIN_TEXTURE);
    const ImageOwner pieces = BuildPieces(image);
    TArray<u8> * chunk = RiffWriteChunkBegin(riff, CHUNK_PIECES);
    const bool isWritten = GrImageEncode(chunk, u"dds", pieces, IMG_NO_PALETTE, GR_FORMAT_DXT3, SHEET_DIMS,
                                         TRN_PIECE_MIP_LEVELS);
    RiffWriteChunkEnd(riff, CHUNK_PIECES);
    // Must follow BuildMipLevels, because the colour comes from the smallest level.
    MemStore(RiffWriteChunkBegin(riff, CHUNK_COLOR)->AddUninit(sizeof(u16)), GetAverageColor(image));
    RiffWriteChunkEnd(riff, CHUNK_COLOR);
    RiffSave(riff, output);
    MemStore(output->AddUninit(sizeof(trailer)), trailer);
    // The file is completed even if the pieces could not be encoded; only the result tells.
    return isWritten;
}
