/*
 * Checks the compressor from several sides: known inputs must give the exact bytes recorded here,
 * two decoders must restore what was packed, and invalid arguments and truncated streams must be
 * refused. `Compress` and `Decompress` wrap the raw buffers in vectors for the tests. Random files
 * and edited versions of them feed the round trip, the edited ones as the older copy for the delta
 * method. One test writes a stream by hand to reach codes that the encoder does not produce, and a
 * fuzz target feeds arbitrary bytes to the decompressor.
 */
#include "base/compress/cmp.h"
#include "base/compress/cmpformat.h"
#include "base/compress/cmphuff.h"
#include "base/compress/referencedecoder.h"
#include "testlib/fuzz.h"
#include <algorithm>
#include <cstdio>
#include <cstring>

using Bytes = std::vector<u8>;

// The buffer is as large as the source, because a result may not be larger: what does not shrink
// is stored as it is, with the same size. `bytes` starts with an impossible size, so a call that
// sets nothing does not pass for a result.
static Bytes Compress(const Bytes & source, const Bytes * older = nullptr) {
    Bytes packed(source.size());
    u32 bytes = ~0u;
    CmpCompress(packed.data(), &bytes, source.data(), static_cast<u32>(source.size()),
                older ? older->data() : nullptr, older ? static_cast<u32>(older->size()) : 0);
    packed.resize(bytes);
    return packed;
}

// `output` must already have the size of the original content. The stream does not contain it, and
// a packed size equal to it means stored bytes.
static bool Decompress(const Bytes & packed, Bytes * output, const Bytes * older = nullptr) {
    return CmpDecompress(output->data(), static_cast<u32>(output->size()), packed.data(),
                         static_cast<u32>(packed.size()), older ? older->data() : nullptr,
                         older ? static_cast<u32>(older->size()) : 0);
}

static std::string Hex(const Bytes & bytes) {
    std::string text;
    for (const u8 byte : bytes) {
        // Two digits and the terminating zero.
        char digits[3];
        std::snprintf(digits, sizeof(digits), "%02x", byte);
        text += digits;
    }
    return text;
}

static Bytes FromText(const std::string & text) { return {text.begin(), text.end()}; }

// Existing files contain exactly these bytes, so the output must never change.
TEST(Compression, KnownStreams) {
    EXPECT_EQ(Hex(Compress(Bytes(1000, 'a'))),
              "061d010210421ae44208218408218410218410428410d200104208210c0048840000cf83");
    std::string text;
    for (u32 i = 0; i < 8; ++i) text += "abracadabra ";
    EXPECT_EQ(Hex(Compress(FromText(text))),
              "3d16010221f424088410420810420821a0c70384a4010613104208211042e88122010e00f40e870900600135");

    // With an older copy: three bytes inserted, the end removed.
    std::string older =
        "The tower of Thalvenar stands where the two rivers meet, and nobody has ever seen it fall. ";
    // Now 182 bytes. The source below has 40 + 3 + 110 + 1 = 154 bytes, which is between half and
    // twice of that, so the delta method applies.
    older += older;
    const Bytes olderCopy = FromText(older);
    EXPECT_EQ(Hex(Compress(FromText(older.substr(0, 40) + "no " + older.substr(40, 110) + "!"), &olderCopy)),
              "4113501221f498e08410420810420821420821847580091084104208695001210024420802680000"
              "15400845007b89dc");
}

// Builds repetitive text from eight words, with a random byte after about one word in five. The
// loop may overshoot and the resize then cuts the last word, so the result has exactly `bytes`
// bytes.
static Bytes Words(TestRandom * random, usize bytes) {
    static constexpr const char * WORDS[] = {"the ",     "tower ", "of ",      "Thalvenar ",
                                             "stands, ", "and ",   "falls.\n", "0x1F"};
    Bytes text;
    while (text.size() < bytes) {
        const char * word = WORDS[random->Below(ArrayLength(WORDS))];
        text.insert(text.end(), word, word + std::strlen(word));
        if (random->OneIn(5)) text.push_back(static_cast<u8>(random->Next()));
    }
    text.resize(bytes);
    return text;
}

// Returns a random file of one of the kinds that archives contain: text, noise, runs, records.
static Bytes RandomFile(TestRandom * random) {
    // Three of four files stay below 600 bytes, and empty ones can occur. The others have up to
    // 69999 bytes.
    const u32 bytes = random->OneIn(4) ? random->Below(70000) : random->Below(600);
    Bytes file(bytes);
    switch (random->Below(4)) {
    case 0: return Words(random, bytes);
    case 1: random->Fill(file.data(), bytes); break;
    // Runs of one value, about 50 bytes long on average, each value one higher than the last.
    case 2:
        for (u32 i = 0, value = 0; i < bytes; ++i)
            file[i] = static_cast<u8>(random->OneIn(50) ? ++value : value);
        break;
    // Records of 12 bytes: the first 8 hold the record number shifted right by the position in the
    // record, the last 4 are random values from 0 to 3. Record 5 starts with 5, 2, 1, 0.
    case 3:
        for (u32 i = 0; i < bytes; ++i)
            file[i] = static_cast<u8>(i % 12 < 8 ? i / 12 >> i % 12 : random->Below(4));
        break;
    }
    return file;
}

// Returns a new version of a file, with changed, removed and inserted parts.
static Bytes Edited(TestRandom * random, Bytes file) {
    for (u32 edits = random->Below(6); edits && !file.empty(); --edits) {
        const u32 editOffset = random->Below(static_cast<u32>(file.size()));
        const Bytes insertedWords = Words(random, random->Below(200));
        // Limited to the bytes that are left, plus 1 because `Below` excludes its bound: at offset
        // 98 of 100 bytes, 0 to 2 bytes are removed. More would erase past the end.
        const u32 cut = random->Below(std::min<u32>(200, static_cast<u32>(file.size()) - editOffset + 1));
        file.erase(file.begin() + editOffset, file.begin() + editOffset + cut);
        file.insert(file.begin() + editOffset, insertedWords.begin(), insertedWords.end());
    }
    return file;
}

TEST(Compression, RoundTrip) {
    TestRandom random;
    for (u32 i = 0; i < 300; ++i) {
        // One older copy in eight is an unrelated file. The others are edits of the file and share
        // long parts with it.
        const Bytes file = RandomFile(&random),
                    older = random.OneIn(8) ? RandomFile(&random) : Edited(&random, file);
        for (const Bytes * olderCopy : {static_cast<const Bytes *>(nullptr), &older}) {
            const Bytes packed = Compress(file, olderCopy);
            // Packed data is either the stored file or whole words that save at least 4 bytes. A
            // file of 1003 bytes gives 1003 or at most 996 bytes, so a decoder can tell by the
            // size alone which it has.
            ASSERT_TRUE(packed.size() == file.size() ||
                        (packed.size() % 4 == 0 && packed.size() + 4 <= file.size()));
            Bytes unpacked(file.size());
            ASSERT_TRUE(Decompress(packed, &unpacked, olderCopy)) << i;
            ASSERT_TRUE(unpacked == file) << "round " << i << " delta " << (olderCopy != nullptr);
            // A second decoder catches a mistake about the format that compressor and decompressor
            // have in common.
            ASSERT_TRUE(ReferenceDecompress(packed, &unpacked, olderCopy) && unpacked == file)
                << "round " << i << " delta " << (olderCopy != nullptr);
        }
    }
}

// Writes a code with the longest possible codes: `rarest` has the lowest frequency, and each of the others is as
// frequent as the two before it together.
static HuffEncodeTable WriteFibonacciCode(u32 rarest, u32 others, u32 symbols, CmpBitWriter * writer) {
    u32 frequencies[HUFF_MAX_SYMBOLS] = {};
    frequencies[rarest] = 1;
    // The frequencies run 1, 2, 3, 5, 8 and so on, so each merge of the two rarest nodes adds a
    // level. With 38 others the tree would be 38 deep, and the builder has to limit the lengths.
    // The largest of these frequencies is 102334155, which fits in 32 bits.
    for (u32 symbol = 0, before = 1, frequency = 2; others; ++symbol) {
        if (symbol == rarest) continue;
        frequencies[symbol] = frequency;
        // `exchange` returns the older value and moves the current one into `before`: 1 and 2
        // become 2 and 3.
        frequency += std::exchange(before, frequency);
        --others;
    }
    HuffEncodeTable table;
    HuffBuild(&table, frequencies, symbols, writer);
    return table;
}

// Blocks of the encoder are too short for codes of maximum length, but the format allows them. With its extra bits,
// one symbol is longer than a word.
TEST(Compression, LongestCodes) {
    // Length code 27 stands for 1 + 224 + 21 = 246 bytes and distance code 14 for 1 + 128 + 45 =
    // 174. So 200 literals are enough for the first match to reach back into, and each match is
    // longer than its distance and copies bytes that it wrote itself.
    constexpr u32 LENGTH_CODE = 27, DISTANCE_CODE = 14, LITERALS = 200, KINDS = 38;
    constexpr u32 LENGTH_EXTRA = 21, DISTANCE_EXTRA = 45;
    for (u32 shift = 0; shift < 32; ++shift) {  // for each start position in a word
        Bytes packed(2000), expected;
        CmpBitWriter writer(packed.data(), static_cast<u32>(packed.size()));
        writer.Write(CMP_METHOD_DICT, 4);
        writer.Write(0, 4);  // minimum match length: 1
        // The tables must come in the order in which a decoder reads them: symbols, distances,
        // then the block size. The third table, for offsets, belongs to the delta method and is
        // left out.
        const HuffEncodeTable symbols =
            WriteFibonacciCode(CMP_FIRST_WINDOW_SYMBOL + LENGTH_CODE, KINDS, CMP_FIRST_DELTA_SYMBOL, &writer);
        const HuffEncodeTable distances =
            WriteFibonacciCode(DISTANCE_CODE, CMP_DISTANCE_CODES - 1, CMP_DISTANCE_CODES, &writer);
        // Makes sure that the test reaches the maximum length at all.
        ASSERT_EQ(symbols.codes[CMP_FIRST_WINDOW_SYMBOL + LENGTH_CODE].bitCount, HUFF_MAX_BITS);
        writer.Write(0, 4);  // the smallest block
        // At most 200 + 31 + 3 = 234 symbols follow, so one block of 4096 is enough. The literals
        // beyond 200 repeat the most frequent symbol, whose short code moves the start of the
        // matches on with each `shift`.
        for (u32 i = 0; i < LITERALS + shift; ++i) {
            expected.push_back(static_cast<u8>(i < LITERALS ? i % KINDS : KINDS - 1));
            HuffWriteSymbol(symbols, &writer, expected.back());
        }
        for (u32 match = 0; match < 3; ++match) {
            HuffWriteSymbol(symbols, &writer, CMP_FIRST_WINDOW_SYMBOL + LENGTH_CODE);
            writer.Write(LENGTH_EXTRA, CMP_LENGTH_EXTRA_BITS[LENGTH_CODE]);
            HuffWriteSymbol(distances, &writer, DISTANCE_CODE);
            writer.Write(DISTANCE_EXTRA, CmpDistanceExtraBits(DISTANCE_CODE));
            for (u32 remainingCount = 1 + CMP_LENGTH_BASE[LENGTH_CODE] + LENGTH_EXTRA; remainingCount;
                 --remainingCount)
                expected.push_back(*(expected.end() - (1 + CmpDistanceBase(DISTANCE_CODE) + DISTANCE_EXTRA)));
        }
        packed.resize(writer.Finish());
        Bytes unpacked(expected.size());
        ASSERT_TRUE(Decompress(packed, &unpacked) && unpacked == expected) << shift;
        ASSERT_TRUE(ReferenceDecompress(packed, &unpacked, nullptr) && unpacked == expected) << shift;
    }
}

// The delta method is used if the old copy has half to twice the size of the file. An unchanged file compresses to
// almost nothing.
TEST(Compression, OlderCopy) {
    TestRandom random;
    Bytes file(20000);
    random.Fill(file.data(), file.size());
    // Noise does not shrink, so it is stored with its own size. With the file itself as the older
    // copy, a few long matches replace it.
    EXPECT_EQ(Compress(file).size(), file.size());
    EXPECT_LT(Compress(file, &file).size(), 60u);

    // The method is in the first 4 bits of the stream. They are at the top of the fourth byte,
    // because the stream consists of little-endian words that are read from the highest bit. A
    // stored file would give 6 here, from 'a' = 0x61.
    const auto method = [&](u32 bytes) {
        const Bytes older(100, 'a');
        return Compress(Bytes(bytes, 'a'), &older)[3] >> 4;
    };
    EXPECT_EQ(method(201), 0);
    EXPECT_EQ(method(200), 1);
    EXPECT_EQ(method(50), 1);
    EXPECT_EQ(method(49), 0);
}

TEST(Compression, InvalidArguments) {
    u8 buffer[64] = {};
    u32 bytes;
    // The output covers bytes 0 to 19 and the source bytes 10 to 29. Such overlaps are refused for
    // the older copy and the packed data as well.
    EXPECT_ASSERT(CmpCompress(buffer, &bytes, buffer + 10, 20));
    EXPECT_ASSERT(CmpCompress(buffer, &bytes, buffer + 20, 20, buffer + 10, 20));
    EXPECT_ASSERT(CmpCompress(buffer, &bytes, buffer + 20, 20, nullptr, 0, 1));
    EXPECT_ASSERT(CmpDecompress(buffer, 20, buffer + 10, 16));
    // Packed data may not be larger than the content: here 16 bytes would unpack to 8.
    EXPECT_ASSERT(CmpDecompress(buffer, 8, buffer + 32, 16));
    // A null older copy must have size 0.
    EXPECT_ASSERT(CmpDecompress(buffer, 8, buffer + 32, 4, nullptr, 1));
    // Without any bytes, equal pointers do not count as an overlap.
    CmpCompress(buffer, &bytes, buffer, 0);
    EXPECT_EQ(bytes, 0u);
    EXPECT_TRUE(CmpDecompress(buffer, 0, buffer, 0));
}

// Truncated streams are always reported as damaged. Other damage may go undetected, but never causes accesses outside
// the buffers, which the fuzz target checks.
TEST(Compression, RejectsTruncatedStreams) {
    TestRandom random;
    const Bytes file = Words(&random, 50000);
    Bytes packed = Compress(file), unpacked(file.size());
    while (packed.size() >= 4) {
        // Removes whole words, 4 to 800 bytes at a time. The check follows the cut, so the last
        // round tests an empty stream.
        packed.resize(packed.size() - std::min<usize>(packed.size(), 4 * (1 + random.Below(200))));
        EXPECT_FALSE(Decompress(packed, &unpacked)) << packed.size();
    }
}

FUZZ_TARGET(CmpDecompress) {
    // The fixed seed gives the same older copy in each run, so an input that fails once can be
    // repeated.
    static const Bytes s_older = [] {
        TestRandom random(1);
        return Words(&random, 1000);
    }();
    if (bytes < 2) return;
    const u32 packedBytes = static_cast<u32>(bytes - 2);
    // The first two input bytes say how much larger the output is than the packed data: 0x10 and
    // 0x01 give 272 bytes more. A smaller output would be an invalid argument and assert before
    // any decoding. A difference of 0 tests stored data.
    Bytes output(packedBytes + (data[0] | data[1] << 8));
    CmpDecompress(output.data(), static_cast<u32>(output.size()), data + 2, packedBytes, s_older.data(),
                  1000);
}
