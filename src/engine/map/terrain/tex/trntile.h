// trntile.h - the texture of a type of ground: a picture, and how it ends where another type begins.
//
// The file is a picture of 256 x 256 texels. Each quarter is one look of the same tile, so that the ground does not
// repeat itself; the alpha of each says where the type ends, toward one side or corner. From these come sixteen
// pieces, one for each set of corners that a type may hold of a tile.
//
// Pieces are computed once and stored behind the picture ("bloated"). A file that cannot be used is solid white.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/img/img.h"
#include "engine/map/terrain/tex/trnblock.h"
#include <utility>

constexpr u32 TRN_TILE_TEX_SIDE = 256;   // texels
constexpr u32 TRN_TILE_MIP_LEVELS = 9;   // of the picture
constexpr u32 TRN_PIECES = 16;           // bit i of a piece's number: corner i is its type's. See TrnCorner
constexpr u32 TRN_PIECE_MIP_LEVELS = 4;  // from 8 x 8 blocks down to one

enum TrnCorner : u32 {
    TRN_UPPER_LEFT,
    TRN_UPPER_RIGHT,
    TRN_LOWER_LEFT,
    TRN_LOWER_RIGHT,
    TRN_CORNERS,
};

// What a piece is made of: a quarter of the picture, as it is or turned by 180 degrees, and another one over it.
struct TrnQuarter {
    i8 quarter;  // TrnCorner; -1: none
    bool isTurned;
};
extern const TrnQuarter g_trnPieces[TRN_PIECES][2];

class TrnTileArt {
public:
    TrnTileArt() = default;
    ~TrnTileArt() { MemFree(m_picture); }
    TrnTileArt(const TrnTileArt &) = delete;

    void MakeSolid();
    bool Read(u32 bytes, const void * data);  // a file with pieces; false: it is damaged
    // A file of the archive, which gets its pieces where it lacks them. Solid when it is no use; the log tells.
    void Load(const char16_t * file);

    ImgBits TakeImage() { return std::exchange(m_picture, nullptr); }  // the caller frees it
    u16 Color() const { return m_color; }                              // the mean one, 5:6:5
    // 8 >> level blocks a side, row by row.
    const TrnAlphaBlock * Piece(u32 piece, u32 level) const;

private:
    ImgBits m_picture = nullptr;
    TArray<TrnAlphaBlock> m_pieces;
    u16 m_color = 0xFFFF;
};

bool TrnTileHasPieces(u32 bytes, const void * data);
bool TrnTileBloat(u32 bytes, const void * data, TArray<u8> * output);  // appends the whole file
