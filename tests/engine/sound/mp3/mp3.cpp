#include "engine/sound/mp3/mp3api.h"
#include "engine/sound/mp3/mp3int.h"
#include "mp3writer.h"
#include "testlib/fuzz.h"
#include "testlib/mp3reference.h"
#include <algorithm>
#include <bit>
#include <cmath>

using Bytes = std::vector<u8>;

static std::vector<i16> Decode(const Bytes & data, SndWaveFormat * format = nullptr) {
    Mp3Startup();
    const auto stream = std::make_unique<Mp3Stream>();
    std::vector<i16> samples;
    if (!Mp3Open(stream.get(), data.data(), static_cast<u32>(data.size()), format)) return samples;
    for (;;) {
        u8 frame[MP3_MAX_FRAME_BYTES], *output = frame;
        u32 freeBytes = sizeof(frame);
        if (Mp3Decode(stream.get(), &output, &freeBytes) != MP3_DECODED) return samples;
        const i16 * const from = reinterpret_cast<const i16 *>(frame);
        samples.insert(samples.end(), from, from + (output - frame) / 2);
    }
}

// Compares with the reference decoder, clamped to 16 bits. The samples may differ by 2.
static void ExpectMatchesReference(const Bytes & data, const std::string & description) {
    const std::vector<i16> ours = Decode(data);
    const std::vector<f32> reference = Mp3ReferenceDecode(data);
    ASSERT_EQ(ours.size(), reference.size()) << description;
    ASSERT_FALSE(ours.empty()) << description;
    EXPECT_GT(*std::max_element(ours.begin(), ours.end()), 1000) << description << " is silent";
    f32 worst = 0;
    usize position = 0;
    for (usize i = 0; i < ours.size(); ++i) {
        const f32 distance = std::abs(ours[i] - std::clamp(reference[i] * 32767, -32768.0f, 32767.0f));
        if (distance > worst) worst = distance, position = i;
    }
    EXPECT_LE(worst, 2) << description << " at " << position << " of " << ours.size();

    Mp3SynthUseSimd(false);
    EXPECT_TRUE(Decode(data) == ours) << description << ": scalar and SIMD code differ";
    Mp3SynthUseSimd(true);
}

// A signal with clicks, noise and silence, so that encoders use long and short blocks and the bit reservoir.
static std::vector<f32> Tune(u32 rate, f32 pitch) {
    TestRandom random;
    std::vector<f32> samples(rate);
    for (u32 i = 0; i < rate; ++i) {
        const f32 time = static_cast<f32>(i) / static_cast<f32>(rate);
        samples[i] = 0.3f * std::sin(time * 6.2832f * pitch) * std::sin(time * 9) +
                     0.1f * std::sin(time * time * 12000 * pitch / 440);
        if (time > 0.6f && time < 0.7f) samples[i] += 0.3f * (random.Unit() - 0.5f);
        if (i % (rate / 7) < 3) samples[i] += 0.5f;
        if (time > 0.8f && time < 0.9f) samples[i] = 0;
    }
    return samples;
}

TEST(Mp3, MatchesReferenceForEncodedFiles) {
    for (const i32 rate : {44100, 48000, 32000, 22050, 24000, 16000, 11025, 12000, 8000}) {
        const std::vector<f32> left = Tune(static_cast<u32>(rate), 440),
                               right = Tune(static_cast<u32>(rate), 330);
        const i32 kbits = rate >= 32000 ? 128 : rate >= 16000 ? 64 : 32;
        const Mp3EncodeOptions cases[] = {
            {rate, 1, MONO, kbits / 2},
            {rate, 2, STEREO, kbits},
            {rate, 2, JOINT_STEREO, kbits, vbr_off, true},
            {rate, 2, JOINT_STEREO, kbits, vbr_mtrh},
        };
        for (const Mp3EncodeOptions & options : cases)
            ExpectMatchesReference(Mp3Encode(options, left, right),
                                   std::to_string(rate) + " Hz, case " + std::to_string(&options - cases));
    }
}

TEST(Mp3, MatchesReferenceForUnusualFrames) {
    TestRandom random;
    static constexpr u32 STEREO = 0, JOINT = 1, MONO = 3;
    static constexpr u32 MODES[][2] = {{MONO, 0}, {STEREO, 0}, {JOINT, 1}, {JOINT, 2}, {JOINT, 3}};
    for (u32 rate = 0; rate < 9; ++rate)
        for (const Mp3Blocks blocks : {MP3_BLOCKS_LONG, MP3_BLOCKS_SHORT, MP3_BLOCKS_MIXED, MP3_BLOCKS_ANY})
            for (const auto & [mode, extension] : MODES) {
                // Decoders disagree about mixed blocks in MPEG-2, and no encoder writes them.
                if (rate >= 3 && blocks >= MP3_BLOCKS_MIXED) continue;
                const Mp3FrameShape shape = {rate / 3, rate % 3, mode, extension, blocks};
                ExpectMatchesReference(Mp3WriteFrames(shape, 10, &random),
                                       std::to_string(MP3_RATES[rate / 3][rate % 3]) + " Hz, mode " +
                                           std::to_string(mode) + ", extension " + std::to_string(extension) +
                                           ", blocks " + std::to_string(blocks));
            }
}

static constexpr Mp3FrameShape MONO_SHAPE = {0, 0, 3, 0, MP3_BLOCKS_LONG};

// A channel with the value 1 in the given frequency lines, and silence elsewhere.
static Mp3Part Lines(const std::set<u32> & lines) {
    Mp3Part part = {};
    part.info.globalGain = 200;
    part.info.quadrupleTable = 1;
    for (u32 line = 0; !lines.empty() && line <= *lines.rbegin(); line += 4) {
        u32 ones = 0;
        for (u32 i = 0; i < 4; ++i) ones = ones << 1 | static_cast<u32>(lines.count(line + i));
        part.data.Write(~ones & 15, 4);
        part.data.Write(0, static_cast<u32>(std::popcount(ones)));
    }
    return part;
}

static Bytes Join(const std::vector<Bytes> & parts) {
    Bytes joined;
    for (const Bytes & part : parts) joined.insert(joined.end(), part.begin(), part.end());
    return joined;
}

static std::vector<i16> Channel(const std::vector<i16> & samples, u32 channel) {
    std::vector<i16> channelSamples;
    for (usize i = channel; i < samples.size(); i += 2) channelSamples.push_back(samples[i]);
    return channelSamples;
}

// With a silent right channel, only the lowest band is plain stereo. The other bands use intensity positions.
TEST(Mp3, IntensityStereoStartsAboveLowestBand) {
    const auto mono = [&](const std::set<u32> & lines) {
        const Mp3Part parts[2][2] = {{Lines(lines)}, {}};
        return Decode(Mp3WriteFrame(MONO_SHAPE, parts));
    };
    const Mp3Part parts[2][2] = {{Lines({1, 40}), {}}, {}};
    // Missing positions are 0, which is fully right.
    const std::vector<i16> mpeg1 = Decode(Mp3WriteFrame({0, 0, 1, 1, MP3_BLOCKS_LONG}, parts));
    EXPECT_TRUE(Channel(mpeg1, 0) == mono({1}));
    EXPECT_TRUE(Channel(mpeg1, 1) == mono({40}));
    // In MPEG-2, scale factors of 0 bits are no positions.
    const std::vector<i16> mpeg2 = Decode(Mp3WriteFrame({1, 0, 1, 1, MP3_BLOCKS_LONG}, parts));
    EXPECT_TRUE(Channel(mpeg2, 1) == std::vector<i16>(MP3_LINES));
    EXPECT_GT(*std::max_element(mpeg2.begin(), mpeg2.end()), 1000);
}

TEST(Mp3, ReservedTablesDecodeLikeNextTable) {
    for (const auto & [unused, neighbour] : {std::pair{4u, 5u}, {14u, 15u}}) {
        std::vector<i16> samples[2];
        for (const u32 table : {unused, neighbour}) {
            TestRandom random;  // same data for both tables
            Mp3Part parts[2][2] = {};
            parts[0][0].info = {.pairCount = 20, .globalGain = 180, .tables = {table, table, table}};
            for (u32 i = 0; i < 1000; ++i) parts[0][0].data.Write(random.Below(2), 1);
            samples[table == neighbour] = Decode(Mp3WriteFrame(MONO_SHAPE, parts));
        }
        EXPECT_GT(*std::max_element(samples[0].begin(), samples[0].end()), 100);
        EXPECT_TRUE(samples[0] == samples[1]) << unused;
    }
}

// The last values of a granule may read beyond its end. The next granule must still start at the stored length.
TEST(Mp3, GranuleLengthLimitsOverread) {
    constexpr u32 FOUR_ONES = 0b0000, SIGNS = 0b0011;
    std::vector<i16> samples[2];
    for (const u32 missing : {0u, 4u}) {  // sign bits, read from the next granule instead
        Mp3Part parts[2][2] = {};
        for (u32 granule = 0; granule < 2; ++granule)
            parts[granule][0].info = {.globalGain = 200, .quadrupleTable = 1};
        parts[0][0].data.Write(FOUR_ONES << 4, 8 - missing);
        parts[1][0].data.Write(FOUR_ONES << 4 | SIGNS, 8);
        samples[missing != 0] = Decode(Mp3WriteFrame(MONO_SHAPE, parts));
    }
    EXPECT_GT(*std::max_element(samples[0].begin(), samples[0].end()), 1000);
    EXPECT_TRUE(samples[0] == samples[1]);
}

// The MPEG-2 intensity bit changes the scale factors of the right channel, even without joint stereo.
TEST(Mp3, PlainStereoReadsIntensityScaleFactors) {
    constexpr u32 SIZES_2_1_1 = 2 * (36 * 2 + 6 * 1 + 1), BITS = 7 * (2 + 1 + 1);
    Mp3Part right = Lines({5, 40});
    const Mp3Part alone[2][2] = {{right}, {}};
    Mp3BitWriter data;
    data.Write(0, BITS);
    data.Append(right.data);
    right.data = data;
    right.info.scaleCompress = SIZES_2_1_1;
    const Mp3Part parts[2][2] = {{{}, right}, {}};
    EXPECT_TRUE(Channel(Decode(Mp3WriteFrame({1, 0, 0, 1, MP3_BLOCKS_LONG}, parts)), 1) ==
                Decode(Mp3WriteFrame({1, 0, 3, 0, MP3_BLOCKS_LONG}, alone)));
}

TEST(Mp3, FindsFramesBetweenOtherData) {
    const Mp3Part parts[2][2] = {{Lines({5}), Lines({9})}, {Lines({7}), {}}};
    const Bytes mono = Mp3WriteFrame(MONO_SHAPE, parts),
                stereo = Mp3WriteFrame({0, 0, 0, 0, MP3_BLOCKS_LONG}, parts);
    const Bytes otherRate = Mp3WriteFrame({0, 1, 3, 0, MP3_BLOCKS_LONG}, parts);
    const Bytes cut = Mp3WriteFrame(MONO_SHAPE, parts, 1);
    Bytes freeRate = mono;
    freeRate[2] &= 0x0F;
    const struct {
        const char * description;
        Bytes data;
        u32 samples;
    } cases[] = {
        {"nothing", {}, 0},
        {"half a header", Bytes(mono.begin(), mono.begin() + 3), 0},
        {"half the facts of a frame", Bytes(mono.begin(), mono.begin() + 12), 0},
        {"half a frame", Bytes(mono.begin(), mono.begin() + 200), 1152},
        {"a picture of 4000 bytes in front", Join({Bytes(4000, 0xFF), mono, mono}), 2304},
        {"one of 5000", Join({Bytes(5000, 0xFF), mono, mono}), 0},
        {"a frame of another rate between", Join({mono, otherRate, mono}), 2304},
        {"a frame whose data came earlier", Join({cut, mono}), 0},
        {"a frame of a free bit rate, which has no data", Join({freeRate, mono}), 2304},
        {"more channels than at first", Join({mono, stereo}), 2304},
        {"fewer channels", Join({stereo, mono}), 4608},
    };
    for (const auto & [description, data, samples] : cases)
        EXPECT_EQ(Decode(data).size(), samples) << description;

    SndWaveFormat format;
    Decode(stereo, &format);
    EXPECT_EQ(format.channels, 2);
    EXPECT_EQ(format.samplesPerSecond, 44100u);
    EXPECT_EQ(format.bytesPerSecond, 176400u);
    EXPECT_EQ(format.blockAlign, 4);
    EXPECT_EQ(Mp3GetFrameBytes(32000, 2, 2), 4608u);
    EXPECT_EQ(Mp3GetFrameBytes(24000, 1, 2), 1152u);
}

TEST(Mp3, SmallBufferLosesOnlyOneFrame) {
    const Mp3Part parts[2][2] = {{Lines({5})}, {Lines({7})}};
    const Bytes frame = Mp3WriteFrame(MONO_SHAPE, parts), data = Join({frame, frame});
    const auto stream = std::make_unique<Mp3Stream>();
    Mp3Startup();
    ASSERT_TRUE(Mp3Open(stream.get(), data.data(), static_cast<u32>(data.size()), nullptr));
    u8 samples[2304], *output = samples;
    u32 room = 2303;
    EXPECT_EQ(Mp3Decode(stream.get(), &output, &room), MP3_BUFFER_FULL);
    EXPECT_TRUE(output == samples && room == 2303);
    room = 2304;
    EXPECT_EQ(Mp3Decode(stream.get(), &output, &room), MP3_DECODED);
    EXPECT_TRUE(output == samples + 2304 && room == 0);
    const std::vector<i16> wholeSamples = Decode(data);
    EXPECT_EQ(std::memcmp(samples, wholeSamples.data() + 1152, sizeof(samples)), 0);
    EXPECT_EQ(Mp3Decode(stream.get(), &output, &room), MP3_END);
}

FUZZ_TARGET(Mp3Decode) { Decode(Bytes(data, data + bytes)); }
