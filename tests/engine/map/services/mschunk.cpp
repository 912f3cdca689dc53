// The reader for map layers, which must not trust any length in a file.
#include "engine/map/services/mschunk.h"
#include "testlib/test.h"

TEST(MsChunk, NestedChunksRoundTrip) {
    TArray<u8> file;
    MsWrite(&file, u32{0x12345678});
    const u32 outer = MsChunkWriteBegin(&file, 7);
    MsWrite(&file, u16{5});
    MsChunkWrite(&file, 9, "abc", 3);
    MsChunkWriteEnd(&file, outer);
    MsChunkWrite(&file, MS_TAG_END, nullptr, 0);

    MsReader reader(file.Data(), file.Count()), body, inner;
    EXPECT_EQ(reader.Get<u32>(), 0x12345678u);
    EXPECT_FALSE(MsChunkRead(&reader, 8, &body)) << "another tag";
    ASSERT_TRUE(MsChunkRead(&reader, 7, &body)) << "the failed reading moved on";
    EXPECT_EQ(body.Get<u16>(), 5);
    ASSERT_TRUE(MsChunkRead(&body, 9, &inner));
    EXPECT_EQ(MemCmp(inner.ReadBytes(3), "abc", 3), 0);
    EXPECT_TRUE(body.IsAtEnd() && inner.IsAtEnd());
    u32 tag = 0;
    EXPECT_TRUE(MsChunkReadNext(&reader, &tag, &body));
    EXPECT_EQ(tag, MS_TAG_END);
    EXPECT_FALSE(MsChunkReadNext(&reader, &tag, &body)) << "nothing is left";
    EXPECT_TRUE(reader.IsGood()) << "to ask is no fault";
}

TEST(MsChunk, TruncatedChunksAreRejected) {
    TArray<u8> file;
    MsChunkWrite(&file, 3, "12345678", 8);
    for (u32 bytes = 0; bytes < file.Count(); ++bytes) {
        MsReader reader(file.Data(), bytes), body;
        EXPECT_FALSE(MsChunkRead(&reader, 3, &body)) << bytes;
        EXPECT_EQ(reader.RemainingBytes(), bytes);
    }
    MemStore(file.Data() + 1, ~0u);  // a length that overflows
    MsReader reader(file.Data(), file.Count()), body;
    EXPECT_FALSE(MsChunkRead(&reader, 3, &body));
}

TEST(MsReader, FailsAfterReadingPastTheEnd) {
    const u8 bytes[] = {1, 0, 2, 0, 3};
    MsReader reader(bytes, sizeof(bytes));
    TArray<u16> words;
    EXPECT_TRUE(reader.GetArray(&words, 2));
    EXPECT_EQ(words[1], 2);
    EXPECT_EQ(reader.Get<u16>(), 0) << "half a word";
    EXPECT_EQ(reader.Get<u8>(), 0) << "nothing more comes after a fault";
    EXPECT_FALSE(reader.IsGood());

    MsReader many(bytes, sizeof(bytes));
    EXPECT_FALSE(many.GetArray(&words, ~0ull / 2 + 1)) << "a count that wraps";
    EXPECT_EQ(words.Count(), 2u);

    const f32 floats[] = {1, -5, std::numeric_limits<f32>::quiet_NaN()};
    for (u32 i = 0; i < 3; ++i) {
        MsReader numbers(&floats[i], 4);
        numbers.GetFloat(0, 10);
        EXPECT_EQ(numbers.IsGood(), i == 0) << i;
    }
}
