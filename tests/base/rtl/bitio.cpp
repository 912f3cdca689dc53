/*
 * Checks that bit fields of 0 to 32 bits survive writing and reading, in which order bits fill the
 * bytes, and how the reader reports the end of its data.
 */
#include "base/rtl/bitio.h"
#include "testlib/test.h"

TEST(BitStream, RoundTrip) {
    struct Field {
        u32 bits;
        u32 value;
    };
    TestRandom random;
    std::vector<Field> fields(20000);
    TArray<u8> data;
    BitWriter writer;
    BitWriterInitArray(&writer, &data);
    for (Field & field : fields) {
        field.bits = random.Below(33);
        // The mask is computed in 64 bits because shifting a 32-bit 1 by 32 is undefined. A width
        // of 0 gives mask 0.
        field.value = static_cast<u32>(random.Next() & ((u64{1} << field.bits) - 1));
        BitWriterWrite(&writer, field.bits, field.value);
    }
    BitWriterFlush(&writer);

    BitReader reader;
    BitReaderInitArray(&reader, data);
    for (const Field & field : fields) ASSERT_EQ(BitReaderRead(&reader, field.bits), field.value);
    EXPECT_EQ(BitReaderBytesRead(reader), data.Count());
    EXPECT_FALSE(reader.error);
}

TEST(BitStream, LowestBitFirst) {
    TArray<u8> data;
    BitWriter writer;
    BitWriterInitArray(&writer, &data);
    BitWriterWrite(&writer, 3, 5);
    // The second field lands above the first: 5 | 0x2A << 3 is 0x155, stored as 0x55, 0x01.
    BitWriterWrite(&writer, 6, 0x2A);
    EXPECT_ASSERT(BitWriterWrite(&writer, 2, 4));
    BitWriterFlush(&writer);
    ASSERT_EQ(data.Count(), 2u);
    EXPECT_EQ(data[0], 0x55);
    EXPECT_EQ(data[1], 0x01);
}

TEST(BitStream, MissingBitsReadAsZeroAndSetError) {
    const u8 data[] = {1, 2, 3};
    BitReader reader;
    BitReaderInit(&reader, data, 3);
    EXPECT_EQ(BitReaderRead(&reader, 4), 1u);
    EXPECT_EQ(BitReaderBytesRead(reader), 1u);
    EXPECT_FALSE(reader.error);
    // After 4 bits, 20 of the 24 remain: 0x030201 >> 4 is 0x3020, and the 12 missing upper bits
    // are zero.
    EXPECT_EQ(BitReaderRead(&reader, 32), 0x3020u);
    EXPECT_TRUE(reader.error);
    EXPECT_TRUE(BitReaderAtEnd(reader));

    BitReaderInit(&reader, data, 0);
    EXPECT_EQ(BitReaderRead(&reader, 0), 0u);
    EXPECT_FALSE(reader.error);
    EXPECT_EQ(BitReaderRead(&reader, 1), 0u);
    EXPECT_TRUE(reader.error);
}
