// Texture files of tile types, and their sixteen pieces.
#include "engine/map/terrain/tex/trntile.h"
#include "../tileart.h"
#include "testlib/fuzz.h"

// Runs generated tile textures through the steps from image file to pieces. TrnTileBloat turns a
// plain file into one with pieces, and TrnTileArt reads that and hands out blocks for each piece
// and mip level. The bits of a piece number name the corners it covers, which the first test
// checks in the alpha of its corner texels. The others feed both steps with damaged or arbitrary
// bytes.
TEST(TrnTile, PiecesCoverTheirCorners) {
    const std::vector<u8> file = MakeTileFile(0x4080C0, 0.2f);
    TArray<u8> bloated;
    ASSERT_FALSE(TrnTileHasPieces(static_cast<u32>(file.size()), file.data()));
    ASSERT_TRUE(TrnTileBloat(static_cast<u32>(file.size()), file.data(), &bloated));
    TrnTileArt art;
    ASSERT_TRUE(art.Read(bloated.Count(), bloated.Data()));
    // The colour is packed as 5-6-5 bits: red 0x40 becomes about 8 and blue 0xC0 about 24.
    EXPECT_NEAR(art.Color() >> 11, 0x40 / 8, 2);
    EXPECT_NEAR(art.Color() & 31, 0xC0 / 8, 2);

    std::vector<u32> sheet(128 * 128);
    // Leaves out 0 and 15, which cover no corner and all corners.
    for (u32 piece = 1; piece < 15; ++piece) {
        for (u32 level = 0; level < TRN_PIECE_MIP_LEVELS; ++level) {
            // side counts blocks, last is a texel: level 0 has 8 blocks and last = 31, level 1 has
            // 4 and 15.
            const u32 side = 8 >> level, last = side * 4 - 1;
            const TrnAlphaBlock * blocks = art.Piece(piece, level);
            const auto alphaAt = [&](u32 x, u32 y) {
                // With side 8, texel (5, 6) is in block 9, and its alpha starts at bit 36.
                return blocks[y / 4 * side + x / 4].alpha >> 4 * (y % 4 * 4 + x % 4) & 15;
            };
            if (level == 0)
                for (u32 i = 0; i < 1024; ++i)
                    sheet[(piece / 4 * 32 + i / 32) * 128 + piece % 4 * 32 + i % 32] =
                        static_cast<u32>(alphaAt(i % 32, i / 32)) * 0x111111 | 0xFF000000;
            // The corner texel is in the border, which mirrors the inside.
            for (u32 corner = 0; corner < TRN_CORNERS; ++corner) {
                const u64 alpha = alphaAt(corner % 2 ? last : 0, corner / 2 ? last : 0);
                // Piece 9 has bits 0 and 3, so it must be opaque at the upper left and lower right
                // and clear at the other two corners.
                if (piece >> corner & 1)
                    EXPECT_GE(alpha, 12u) << piece << " " << corner << " level " << level;
                else
                    EXPECT_LE(alpha, 3u) << piece << " " << corner << " level " << level;
            }
        }
    }
    TestWriteImage("terrain_pieces", sheet.data(), 128, 128);
}

TEST(TrnTile, InvalidFilesAreRejected) {
    const std::vector<u8> file = MakeTileFile(0x4080C0, 0.2f);
    TArray<u8> bloated;
    TrnTileArt art;
    EXPECT_FALSE(TrnTileBloat(0, nullptr, &bloated));
    EXPECT_FALSE(TrnTileBloat(100, file.data() + 100, &bloated));
    ImgBits small = GrImageAlloc(GR_FORMAT_DXT3, {128, 128}, 0, nullptr);
    // DXT3 takes 16 bytes for 4 x 4 texels, so one byte per texel clears the whole first level.
    MemZero(small[0], 128 * 128);
    GrImageBuildMips(small, nullptr, GR_FORMAT_DXT3, {128, 128}, 1, 0, 1);
    TArray<u8> other;
    ASSERT_TRUE(GrImageEncode(&other, u"dds", small, nullptr, GR_FORMAT_DXT3, {128, 128}, 8));
    GrImageFree(small);
    EXPECT_FALSE(TrnTileBloat(other.Count(), other.Data(), &bloated)) << "another size";

    bloated.Clear();
    ASSERT_TRUE(TrnTileBloat(static_cast<u32>(file.size()), file.data(), &bloated));
    // Adding 16 to this offset in 32 bits gives 0, so a bounds check that lets the sum wrap around
    // would accept it.
    MemStore(bloated.Data() + bloated.Count() - 12, 0xFFFFFFF0u);  // offset of the pieces
    EXPECT_FALSE(art.Read(bloated.Count(), bloated.Data()));
    // Must give usable pieces even after a failed Read.
    art.MakeWhite();
    EXPECT_EQ(art.Piece(15, 3)->alpha, ~0ull);
}

FUZZ_TARGET(TrnTileRead) {
    // Input that Read rejects is tried as a plain file, so both parsers see arbitrary bytes.
    TrnTileArt art;
    TArray<u8> bloated;
    if (!art.Read(static_cast<u32>(bytes), data)) TrnTileBloat(static_cast<u32>(bytes), data, &bloated);
}
