// Terrain data: writing, conversion, reading, and damaged files.
#include "engine/map/terrain/data/trndata.h"
#include "engine/map/terrain/data/trnheight.h"
#include "engine/map/terrain/data/trnhuffman.h"
#include "testlib/fuzz.h"
#include <cmath>

constexpr Coord2u TILES = {64, 32};
constexpr Rect2f RECT = {-96, 96 - 32 * 96, 63 * 96, 96};

static void FillTerrain(TrnData * ground, TestRandom * random, f32 roughness) {
    ground->Create(TILES);
    for (u32 y = 0; y < TILES.y; ++y) {
        for (u32 x = 0; x < TILES.x; ++x) {
            const f32 hill = 700 * std::sin(static_cast<f32>(x) / 9) * std::cos(static_cast<f32>(y) / 7);
            ground->heights.At(x, y) = hill + roughness * (random->Unit() - 0.5f);
            ground->tileTypes.At(x, y) = static_cast<u8>(random->Below(3));
            ground->variants[(y * TILES.x + x) / 4] |= static_cast<u8>(random->Below(4) << x % 4 * 2);
        }
    }
    ground->heights.FillLastRowAndColumn();
    ground->tileTypes.FillLastRowAndColumn();
    for (const u8 priority : {4, 9, 77}) ground->priorities.Add(priority);
    for (const u32 kind : {0x2u, 0x7Cu, 0x40u}) ground->kinds.Add(kind);
    ground->viewDistance = 9 * MAP_CHUNK_SIZE;
    ground->sunAngle = 0.7853982f;
    ground->shadowColor = 0x1234;
    ground->shine = {1, 40, 500, 0.25f};
    for (u32 i = 0; i < 2; ++i) {
        TrnShadowBitmap bitmap = {};
        for (u32 n = random->Below(60); n--;) {  // boxes
            const u32 x = random->Below(250), y = random->Below(250);
            for (u32 k = 0; k < 400; ++k) bitmap.Set(x + k % 20, y + k / 20);
        }
        ground->shadows.Add(bitmap);
    }
}

TEST(TrnData, RoundTripsThroughBothForms) {
    TestRandom random;
    for (const f32 roughness : {0.0f, 40.0f, 9000.0f}) {  // the last range has more differences than symbols
        TrnData ground;
        FillTerrain(&ground, &random, roughness);
        ground.hasShine = roughness > 0;
        TrnGrid<f32> expected;
        expected.Create(TILES);
        for (u32 i = 0; i < TILES.x * TILES.y; ++i)
            expected.At(i % TILES.x, i / TILES.x) = ground.heights.At(i % TILES.x, i / TILES.x);
        TrnDataRoundHeights(&ground);

        TArray<u8> stripped, bloated;
        MapProgress progress;
        TrnData read;
        TrnDataWrite(ground, &stripped);
        ASSERT_TRUE(TrnDataBloat(RECT, {stripped.Data(), stripped.Count()}, &progress, &bloated));
        ASSERT_TRUE(TrnDataRead(RECT, {bloated.Data(), bloated.Count()}, &progress, &read));

        for (u32 y = 0; y <= TILES.y; ++y) {
            for (u32 x = 0; x <= TILES.x; ++x) {
                const u32 ownX = std::min(x, TILES.x - 1), ownY = std::min(y, TILES.y - 1);
                ASSERT_EQ(read.heights.At(x, y), ground.heights.At(ownX, ownY))
                    << "rounded heights change again";
                ASSERT_NEAR(read.heights.At(x, y), expected.At(ownX, ownY), 4.5f);
                ASSERT_EQ(read.tileTypes.At(x, y), ground.tileTypes.At(ownX, ownY));
                if (x < TILES.x && y < TILES.y) ASSERT_EQ(read.Variant(x, y), ground.Variant(x, y));
            }
        }
        EXPECT_EQ(read.priorities[2], 77);
        EXPECT_EQ(read.kinds[1], 0x7Cu);
        EXPECT_EQ(read.viewDistance, ground.viewDistance);
        EXPECT_NEAR(read.sunAngle, ground.sunAngle, 0.0001f);
        EXPECT_EQ(read.shadowColor, 0x1234);
        EXPECT_NEAR(read.diffuse, 0.7f, 0.005f);
        EXPECT_EQ(read.hasShine, ground.hasShine);
        if (ground.hasShine) EXPECT_EQ(read.shine.strength, 0.25f);
        for (u32 i = 0; i < 2; ++i) {
            TrnShadowBitmap a, b;
            ASSERT_TRUE(ground.shadows.Decode(i, &a) && read.shadows.Decode(i, &b));
            EXPECT_EQ(MemCmp(&a, &b, sizeof(a)), 0);
            EXPECT_EQ(MemCmp(&ground.shadows.Mask(i), &read.shadows.Mask(i), sizeof(TrnShadowMask)), 0);
        }
    }
}

TEST(TrnData, DamagedDataIsRejected) {
    TestRandom random;
    TrnData ground;
    FillTerrain(&ground, &random, 100);
    TArray<u8> stripped, bloated;
    MapProgress progress;
    TrnDataWrite(ground, &stripped);
    ASSERT_TRUE(TrnDataBloat(RECT, {stripped.Data(), stripped.Count()}, &progress, &bloated));

    const auto reads = [&](const Rect2f & rect) {
        TrnData read;
        return TrnDataRead(rect, {bloated.Data(), bloated.Count()}, &progress, &read);
    };
    const Rect2f wider = {RECT.x0, RECT.y0, RECT.x1 + 96, RECT.y1};
    EXPECT_TRUE(reads(RECT));
    EXPECT_FALSE(reads(wider)) << "another size than the map's";
    TArray<u8> output;
    EXPECT_FALSE(TrnDataBloat(wider, {stripped.Data(), stripped.Count()}, &progress, &output));

    // Byte offsets: the header, then the tag and length before each chunk's body.
    constexpr u32 PARAMETERS = 8 + 5, HEIGHTS = PARAMETERS + 26 + 5, IDS = HEIGHTS + 4 * 64 * 32 + 5;
    const f32 noNumber = std::numeric_limits<f32>::quiet_NaN();
    const struct {
        u32 offset;
        u32 bytes;
        const void * value;
        const char * what;
    } CASES[] = {
        {PARAMETERS, 1, "\x60", "tiles that do not fill the map"},
        {PARAMETERS + 8, 4, &noNumber, "no view distance"},
        {PARAMETERS + 12, 4, "\0\0\0\x40", "a sun behind the zenith"},
        {HEIGHTS + 400, 4, &noNumber, "a height that is no number"},
        {IDS + 77, 1, "\x03", "a type that does not exist"},
        {IDS + 64 * 32 + 5, 1, "\x04", "more types than priorities"},
    };
    for (const auto & each : CASES) {
        TArray<u8> intact;
        intact.AddArray(bloated.Data(), bloated.Count());
        MemCopy(bloated.Data() + each.offset, each.value, each.bytes);
        EXPECT_FALSE(reads(RECT)) << each.what;
        bloated.Swap(intact);
    }
    for (u32 bytes = 0; bytes < stripped.Count(); bytes += 1 + bytes / 50) {
        output.Clear();
        EXPECT_FALSE(TrnDataBloat(RECT, {stripped.Data(), bytes}, &progress, &output)) << bytes;
    }
}

TEST(TrnHeight, BlocksContainAMeanAndDifferences) {
    TArray<u8> coded;
    TrnBitWriter writer(&coded);
    // Means from 100 on, 4 bits; escapes from -5000 on, 13 bits. Symbols 512 (no difference), 522 (10) and the escape.
    for (const auto & [bits, value] :
         {std::pair{16u, 100u}, {4u, 3u}, {16u, 0x10000u - 5000}, {4u, 12u}, {0u, 0u}})
        writer.Write(bits, value);
    writer.Align();
    writer.Write(8, 1);
    for (u32 bits = 1; bits <= 18; ++bits) writer.Write(2, bits == 1 ? 1 : bits == 2 ? 2 : 0);
    for (const u32 symbol : {512u, 522u, 1023u}) writer.Write(10, symbol);
    for (u32 block = 0; block < 64; ++block) {
        writer.Write(4, block == 1 ? 9 : 0);
        for (u32 i = 1; i < 16; ++i) {
            if (block == 1 && i == 1)
                writer.Write(2, 2);  // 10: the right half is lower
            else if (block == 1 && i == 8)
                writer.Write(2 + 13, 3 << 13 | 5007);  // 7: within the upper half
            else
                writer.Write(1, 0);
        }
    }
    writer.Align();
    f32 heights[TRN_CHUNK_VERTICES];
    TrnBitReader reader(coded.Data(), coded.Count());
    ASSERT_TRUE(TrnHeightDecodeChunk(&reader, heights));
    EXPECT_EQ(reader.BytesRead(), coded.Count());
    EXPECT_EQ(heights[0], 100);
    const f32 rows[4][4] = {{92, 92, 112, 112}, {106, 106, 126, 126}, {99, 99, 119, 119}, {99, 99, 119, 119}};
    for (u32 i = 0; i < 16; ++i) EXPECT_EQ(heights[i / 4 * 32 + 4 + i % 4], rows[i / 4][i % 4]) << i;
}

TEST(TrnHuffman, RoundTripsCodesOfAllLengths) {
    for (const u32 kinds : {1u, 2u, 19u, 30u, 1024u}) {  // from 19 on, rare symbols need over 18 bits
        u32 counts[TRN_SYMBOLS] = {};
        for (u32 i = 0, a = 1, b = 1; i < kinds; ++i) {
            counts[i * 33 % TRN_SYMBOLS] = a;
            if (a < 1 << 29) a = std::exchange(b, a + b);
        }
        TArray<u8> coded;
        TrnBitWriter writer(&coded);
        TrnHuffmanEncoder encoder;
        encoder.BuildAndWriteTable(counts, &writer);
        for (u32 i = 0; i < kinds; ++i) encoder.Encode(i * 33 % TRN_SYMBOLS, &writer);
        writer.Align();
        TrnBitReader reader(coded.Data(), coded.Count());
        TrnHuffmanDecoder decoder;
        ASSERT_TRUE(decoder.ReadTable(&reader)) << kinds;
        for (u32 i = 0; i < kinds; ++i) ASSERT_EQ(decoder.Decode(&reader), i * 33 % TRN_SYMBOLS) << kinds;
    }
    // Invalid: three codes of one bit, and counts wider than a word.
    TArray<u8> wrong;
    TrnBitWriter writer(&wrong);
    writer.Write(8, 1);
    writer.Write(2, 3);
    for (u32 i = 0; i < 20; ++i) writer.Write(32, 0);
    TrnHuffmanDecoder decoder;
    TrnBitReader overfull(wrong.Data(), wrong.Count());
    EXPECT_FALSE(decoder.ReadTable(&overfull));
    wrong[0] = 31;
    TrnBitReader wide(wrong.Data(), wrong.Count());
    EXPECT_FALSE(decoder.ReadTable(&wide));
}

TEST(TrnShadow, RowsAreRunLengthEncoded) {
    TrnShadowBitmap bitmap = {};
    MemSet(bitmap.rows[1], 0xFF, TRN_SHADOW_ROW_BYTES);
    TArray<u8> coded;
    TrnShadowEncode(bitmap, &coded);
    const u8 rows[] = {255, 18, 0, 255, 18, 255, 18};
    EXPECT_EQ(MemCmp(coded.Data(), rows, sizeof(rows)), 0);
    EXPECT_TRUE(TrnShadowDecode(coded.Count(), coded.Data(), &bitmap));
    EXPECT_FALSE(TrnShadowDecode(coded.Count() - 1, coded.Data(), &bitmap));
    coded[1] = 19;
    EXPECT_FALSE(TrnShadowDecode(coded.Count(), coded.Data(), &bitmap)) << "a row that is too long";

    MemZero(&bitmap, sizeof(bitmap));
    for (u32 i = 0; i < 100; ++i) bitmap.Set(15 + i % 10, 23 + i / 10);
    const TrnShadowMask mask = TrnShadowFindShadowedTiles(bitmap);
    for (u32 i = 0; i < 1024; ++i) EXPECT_EQ(mask.Get(i % 32, i / 32), i == 1 + 2 * 32);
}

TEST(TrnLight, FollowsTheSlope) {
    TrnGrid<f32> heights;
    TrnGrid<u8> light;
    const auto calcLight = [&](f32 slope, f32 sunAngle) {
        heights.Create({32, 32});
        light.Create({32, 32});
        for (u32 i = 0; i < 33 * 33; ++i) heights.At(i % 33, i / 33) = slope * 96 * static_cast<f32>(i % 33);
        TrnCalcVertexLight(heights, sunAngle, {0, 0, 33, 33}, &light);
        return light.At(16, 16);
    };
    EXPECT_EQ(calcLight(0, 0.6981317f), 251);
    EXPECT_EQ(calcLight(-1, 0.7853982f), 255) << "toward the sun";
    EXPECT_EQ(calcLight(3, 0.3f), 0) << "away from it";
}

// Both forms with random data.
static void ReadIfValid(MsReader data, bool isBloated) {
    const Rect2f rect = {0, 0, 32 * 96, 32 * 96};
    MapProgress progress;
    TArray<u8> bloated;
    TrnData ground;
    if (!isBloated) {
        if (!TrnDataBloat(rect, data, &progress, &bloated)) return;
        data = MsReader(bloated.Data(), bloated.Count());
    }
    if (!TrnDataRead(rect, data, &progress, &ground)) return;
    TrnShadowBitmap bitmap;
    ground.shadows.Decode(0, &bitmap);
}
FUZZ_TARGET(TrnDataBloat) { ReadIfValid({data, static_cast<u32>(bytes)}, false); }
FUZZ_TARGET(TrnDataRead) { ReadIfValid({data, static_cast<u32>(bytes)}, true); }
