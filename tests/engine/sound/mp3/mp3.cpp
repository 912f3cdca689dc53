#include "engine/sound/mp3/mp3api.h"
#include "engine/sound/mp3/mp3int.h"
#include "testlib/fuzz.h"
#include "testlib/mp3judge.h"
#include <cmath>

using Bytes = std::vector<u8>;

static std::vector<i16> Decode(const Bytes & data, SndWaveFormat * format = nullptr) {
    Mp3Startup();
    const auto       stream = std::make_unique<Mp3Stream>();
    std::vector<i16> samples;
    if (!Mp3Open(stream.get(), data.data(), static_cast<u32>(data.size()), format)) return samples;
    for (;;) {
        u8  frame[MP3_MAX_FRAME_BYTES], *output = frame;
        u32 room = sizeof(frame);
        if (Mp3Decode(stream.get(), &output, &room) != MP3_DECODED) return samples;
        const i16 * const from = reinterpret_cast<const i16 *>(frame);
        samples.insert(samples.end(), from, from + (output - frame) / 2);
    }
}

// At most two steps of 16 bits lie between the two decoders, wherever the judge stays within the range.
static void ExpectAsJudged(const Bytes & data, const std::string & what) {
    const std::vector<i16> ours = Decode(data);
    const std::vector<f32> judged = Mp3JudgeDecode(data);
    ASSERT_EQ(ours.size(), judged.size()) << what;
    ASSERT_FALSE(ours.empty()) << what;
    EXPECT_GT(*std::max_element(ours.begin(), ours.end()), 3000) << what << " is silent";
    f32   worst = 0;
    usize at = 0;
    for (usize i = 0; i < ours.size(); ++i) {
        const f32 distance = std::abs(ours[i] - std::clamp(judged[i] * 32767, -32768.0f, 32767.0f));
        if (distance > worst) worst = distance, at = i;
    }
    EXPECT_LE(worst, 2) << what << " at " << at << " of " << ours.size();

    Mp3SynthUseVectors(false);
    EXPECT_TRUE(Decode(data) == ours) << what << ": the plain form differs";
    Mp3SynthUseVectors(true);
}

// A tune with clicks, hiss and silence: long and short blocks, and bits saved for later.
static std::vector<f32> Tune(u32 rate, f32 pitch) {
    TestRandom       random;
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

TEST(Mp3, DecodesWhatIsEncodedElsewhere) {
    for (const i32 rate : {44100, 48000, 32000, 22050, 24000, 16000, 11025, 12000, 8000}) {
        const std::vector<f32> left = Tune(static_cast<u32>(rate), 440),
                               right = Tune(static_cast<u32>(rate), 330);
        const i32              kbits = rate >= 32000 ? 128 : rate >= 16000 ? 64 : 32;
        const Mp3EncodeOptions cases[] = {
            {rate, 1, MONO, kbits / 2},
            {rate, 2, STEREO, kbits},
            {rate, 2, JOINT_STEREO, kbits, vbr_off, true},
            {rate, 2, JOINT_STEREO, kbits, vbr_mtrh},
        };
        for (const Mp3EncodeOptions & options : cases)
            ExpectAsJudged(Mp3Encode(options, left, right),
                           std::to_string(rate) + " Hz, case " + std::to_string(&options - cases));
    }
}
