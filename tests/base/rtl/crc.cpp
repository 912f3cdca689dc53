/*
 * Compares Crc32 with a slow bit-by-bit reference and with fixed results. The first argument is
 * the checksum so far, so a buffer may be fed in pieces, and both routines must agree over varied
 * lengths, start offsets and split points.
 */
#include "base/rtl/crc.h"
#include "testlib/test.h"

static u32 CrcBitByBit(u32 crc, const u8 * data, usize bytes) {
    crc = ~crc;
    for (usize i = 0; i < bytes; ++i) {
        crc ^= data[i];
        for (u32 bit = 0; bit < 8; ++bit) crc = (crc >> 1) ^ (crc & 1 ? 0xEDB88320 : 0);
    }
    return ~crc;
}

TEST(Crc32, KnownValues) {
    EXPECT_EQ(Crc32(0, "123456789", 9), 0xCBF43926u);
    EXPECT_EQ(Crc32(0x12345678, nullptr, 0), 0x12345678u);
    EXPECT_ASSERT(Crc32(0, nullptr, 1));
}

TEST(Crc32, EveryAlignmentLengthAndSplit) {
    TestRandom random;
    std::vector<u8> data(4096 + 64);
    random.Fill(data.data(), data.size());
    for (u32 bytes = 0; bytes < 700; ++bytes) {
        const u8 * unalignedData = &data[bytes % 17];
        const u32 split = random.Below(bytes + 1);
        // The length doubles as the starting checksum, so nonzero starts are covered too, while
        // bytes % 17 moves the start through 17 neighbouring addresses.
        const u32 expected = CrcBitByBit(bytes, unalignedData, bytes);
        ASSERT_EQ(Crc32(bytes, unalignedData, bytes), expected) << bytes;
        ASSERT_EQ(Crc32(Crc32(bytes, unalignedData, split), unalignedData + split, bytes - split), expected)
            << bytes << " " << split;
    }
    EXPECT_EQ(Crc32(0, data.data(), data.size()), CrcBitByBit(0, data.data(), data.size()));
}
