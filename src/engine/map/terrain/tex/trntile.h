// trntile.h - the texture of a tile type, and its transitions to other types.
//
// The file is an image of 256 x 256 texels. Its quadrants are four variants of the tile, to avoid visible repetition;
// their alpha fades toward different sides or corners. Sixteen pieces are composed from them, one for each
// combination of tile corners that the type can have.
//
// Pieces are computed once ("bloated") and stored after the image. A file that cannot be read is
// replaced by solid white.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/img/img.h"
#include "engine/map/terrain/tex/trnblock.h"
#include <utility>

constexpr u32 TRN_TILE_TEX_SIDE = 256;   // texels
constexpr u32 TRN_TILE_MIP_LEVELS = 9;   // of the image
constexpr u32 TRN_PIECES = 16;           // bit i of a piece's index: the type has TrnCorner i
constexpr u32 TRN_PIECE_MIP_LEVELS = 4;  // from 8 x 8 blocks to one
constexpr i32 TRN_PIECE_BLOCKS = 8;      // texture blocks per side, at level 0

enum TrnCorner : u32 {
    TRN_UPPER_LEFT,
    TRN_UPPER_RIGHT,
    TRN_LOWER_LEFT,
    TRN_LOWER_RIGHT,
    TRN_CORNERS,
};

// A piece has one or two quadrants of the image, the second on top. They may be rotated by 180 degrees.
struct TrnQuadrant {
    i8 index;  // TrnCorner; -1: none
    bool isRotated;
};
extern const TrnQuadrant g_trnPieceQuadrants[TRN_PIECES][2];

class TrnTileArt {
public:
    TrnTileArt() = default;
    ~TrnTileArt() { MemFree(m_image); }
    TrnTileArt(const TrnTileArt &) = delete;

    void MakeWhite();
    bool Read(u32 bytes, const void * data);  // only files with pieces; returns false if damaged
    // Loads an archive file. If it lacks pieces, computes and stores them. If it cannot be read,
    // logs this and uses solid white.
    void Load(const char16_t * file);

    ImgBits TakeImage() { return std::exchange(m_image, nullptr); }  // owned by the caller
    u16 Color() const { return m_color; }                            // average, 5:6:5
    // TRN_PIECE_BLOCKS >> level blocks per side, row by row.
    const TrnAlphaBlock * Piece(u32 piece, u32 level) const;

private:
    ImgBits m_image = nullptr;
    TArray<TrnAlphaBlock> m_pieces;
    u16 m_color = 0xFFFF;
};

bool TrnTileHasPieces(u32 bytes, const void * data);
bool TrnTileBloat(u32 bytes, const void * data, TArray<u8> * output);  // appends the converted file
