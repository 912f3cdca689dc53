/*
 * Checks that samples decoded during playback sound like those decoded on loading. A small codec
 * stores 16-bit samples with inverted bits behind a header, and the mode given on creation decides
 * which of the two ways is used. The tests run the same actions on both variants and compare
 * positions and mixed output with a tolerance of one step. Further tests cover looping, resampling
 * and sequences of subsounds. The codec must be registered with each new system before a sound is
 * created.
 */
#include "qmix/system.h"
#include "testlib/mixer.h"

using namespace qmix;

// A test format that inverts all sample bits, and supports playback without decoding in advance.
class InvertingCodec : public Codec {
public:
    struct Header {
        u32 signature = 0x4E525554;
        u32 channels = 0;
        u32 frames = 0;
    };
    InvertingCodec() : Codec(&DESCRIPTION) {}
    // Goes back to the start first, as the header must be read from there. A failed read and a
    // foreign signature both give RESULT_BAD_FORMAT.
    AudioResult Open(u32 mode, const AudioExtraInfo *) override {
        Header header;
        u32 got = 0;
        file->Seek(0);
        if (file->Read(&header, sizeof(header), &got) || header.signature != Header().signature)
            return RESULT_BAD_FORMAT;
        // The compressed mode reports a stream format, which keeps the data packed until playback.
        // Otherwise the codec appears to deliver plain 16-bit samples.
        m_format.format = mode & AUDIO_COMPRESSED ? AUDIO_FORMAT_STREAM1 : AUDIO_FORMAT_PCM16;
        m_format.channels = header.channels;
        m_format.frequency = RATE;
        // Counted in frames, not in samples of all channels.
        m_format.length = header.frames;
        return RESULT_OK;
    }
    // Accepts a single value, so a test can tell that its call reached this codec.
    AudioResult Control(i32 wish) override { return wish == 7 ? RESULT_OK : RESULT_BAD_ARGUMENT; }

    static const CodecDescription DESCRIPTION;

    static std::vector<u8> Pack(const std::vector<i16> & samples, u32 channels) {
        const Header header = {Header().signature, channels, static_cast<u32>(samples.size()) / channels};
        std::vector<u8> packed(sizeof(header) + samples.size() * 2);
        std::memcpy(packed.data(), &header, sizeof(header));
        std::memcpy(packed.data() + sizeof(header), samples.data(), samples.size() * 2);
        // The header stays readable, because Open checks it without inverting anything.
        for (usize i = sizeof(header); i < packed.size(); ++i) packed[i] ^= 0xFF;
        return packed;
    }

protected:
    AudioResult OnRead(void * buffer, u32 bytes, u32 * bytesRead) override {
        const AudioResult result = file->Read(buffer, bytes, bytesRead);
        // Inverting twice restores the bytes, so this undoes Pack. Only the bytes that were really
        // read are touched, which also covers a short read at the end.
        for (u32 i = 0; i < *bytesRead; ++i) static_cast<u8 *>(buffer)[i] ^= 0xFF;
        return result;
    }
    AudioResult OnSetPosition(u32 samples) override {
        // The position is in frames of 16-bit samples behind the 12 bytes of the header. Frame 100
        // in stereo is at byte 12 + 100 * 2 * 2 = 412.
        return file->Seek(i64{sizeof(Header)} + samples * m_format.channels * 2);
    }
};
const CodecDescription InvertingCodec::DESCRIPTION = {"Turned", static_cast<CodecType>(99),
                                                      []() -> Codec * { return new InvertingCodec; }};

static SoundI * CreateInverted(Mixer & mixer, const std::vector<i16> & samples, u32 channels, u32 mode,
                               u32 subsounds = 0) {
    const std::vector<u8> file = InvertingCodec::Pack(samples, channels);
    AudioExtraInfo info;
    // Memory has no end of its own, so the size in bytes must be passed along.
    info.length = static_cast<u32>(file.size());
    info.subsounds = subsounds;
    SoundI * sound = nullptr;
    EXPECT_EQ(mixer.system->CreateSound(file.data(), AUDIO_MEMORY | AUDIO_SOFTWARE | mode, &info, &sound),
              RESULT_OK);
    return sound;
}

// A sample that is decoded during playback sounds like one decoded on loading, after any seeks and frequency changes.
TEST(CompressedSample, MatchesDecodedSample) {
    const std::vector<i16> noise = Noise(2 * 3000);
    for (u32 round = 0; round < 20; ++round) {
        std::vector<i16> outputs[2];
        for (const u32 packed : {0u, 1u}) {
            // Both variants start from the same seed and must draw the same numbers in the same
            // order. A draw that depended on the variant would make them do different things.
            TestRandom random(TestSeed() + round);
            Mixer mixer;
            ASSERT_EQ(mixer.system->codecs.Register(&InvertingCodec::DESCRIPTION), RESULT_OK);
            SoundI * const sound = CreateInverted(mixer, noise, 2, packed ? AUDIO_COMPRESSED : 0);
            EXPECT_EQ(sound->format, packed ? AUDIO_FORMAT_STREAM1 : AUDIO_FORMAT_PCM16);
            // The decoded sound holds 6000 samples in 12000 bytes. The packed one keeps its whole
            // file, with 12 bytes of header more.
            EXPECT_EQ(sound->lengthBytes, noise.size() * 2 + (packed ? sizeof(InvertingCodec::Header) : 0));
            EXPECT_EQ(sound->ControlCodec(7), RESULT_OK);
            EXPECT_EQ(sound->ControlCodec(7, 1), RESULT_BAD_FORMAT);
            if (random.OneIn(2)) {
                // The start is below 1000 and the end between 1500 and 2999, so the loop is valid
                // and lies within the 3000 frames.
                sound->SetLoopPoints(random.Below(1000), AUDIO_UNIT_PCM, 1500 + random.Below(1500),
                                     AUDIO_UNIT_PCM);
                sound->SetLoopCount(static_cast<i32>(random.Below(4)) - 1);
            }
            const AudioChannel channel = mixer.Play(sound);
            ChannelSlot * slot;
            ASSERT_EQ(ChannelFromHandle(channel, &slot), RESULT_OK);
            for (u32 step = 0; step < 12; ++step) {
                // Both numbers are drawn even when the action is 3, which changes nothing and just
                // lets the sound play on.
                const u32 what = random.Below(4), value = random.Below(1500);
                if (what == 0) slot->SetPosition(value, AUDIO_UNIT_PCM);
                if (what == 1) slot->SetFrequency(static_cast<f32>(RATE / 2 + value * 32));
                if (what == 2) slot->SetDelay(CHANNEL_DELAY_START, mixer.system->graph.GetClock() + value);
                mixer.MixBlocks(1 + random.Below(6));
                u32 position = 0;
                // No position is recorded once the call fails. If one variant ended earlier than
                // the other, the outputs would differ in size.
                if (!slot->GetPosition(&position, AUDIO_UNIT_PCM))
                    outputs[packed].push_back(static_cast<i16>(position));
            }
            sound->Release();
            const std::vector<i16> mixed = mixer.FinishAndRead();
            // The recorded positions come first and the mixed samples after them, so one
            // comparison covers both.
            outputs[packed].insert(outputs[packed].end(), mixed.begin(), mixed.end());
        }
        ASSERT_EQ(outputs[0].size(), outputs[1].size()) << "round " << round;
        for (usize i = 0; i < outputs[0].size(); ++i)
            ASSERT_NEAR(outputs[0][i], outputs[1][i], 1) << "round " << round << ", " << i;
    }
}

TEST(CompressedSample, LastLoopPlaysWhenEndingOnBlock) {
    const std::vector<i16> noise = Noise(2 * 2 * BLOCK);
    Mixer mixer;
    ASSERT_EQ(mixer.system->codecs.Register(&InvertingCodec::DESCRIPTION), RESULT_OK);
    SoundI * const sound = CreateInverted(mixer, noise, 2, AUDIO_COMPRESSED | AUDIO_LOOP_NORMAL);
    sound->SetLoopCount(1);
    mixer.Play(sound);
    // The sound is two blocks long and plays twice, which takes four blocks. The fifth runs past
    // the end.
    mixer.MixBlocks(5);
    sound->Release();
    const std::vector<i16> outputs = mixer.FinishAndRead();
    // The size of the noise is also the offset of the second pass in the output, as both are
    // stereo.
    for (usize i = 0; i < noise.size(); ++i) ASSERT_NEAR(outputs[i + noise.size()], outputs[i], 1) << i;
    // Without this, two silent passes would count as equal.
    EXPECT_NE(outputs[1], 0);
}

// The resampling method of the system also applies to compressed samples and units.
TEST(CompressedSample, AllSourcesResampleAlike) {
    struct Source {
        const std::vector<i16> samples = Noise(2 * 3000);
        // Counts single samples of both channels, and moves on with each read of the unit.
        u32 at = 0;
    };
    enum Kind : u32 {
        PLAIN,
        PACKED,
        UNIT
    };
    for (const ResampleMethod method : {RESAMPLE_NONE, RESAMPLE_LINEAR, RESAMPLE_CUBIC, RESAMPLE_SPLINE}) {
        std::vector<i16> outputs[3];
        for (const Kind kind : {PLAIN, PACKED, UNIT}) {
            // Declared before the mixer and thus destroyed after it, since the callback reads
            // through a pointer to it.
            Source source;
            DSPCallbacks callbacks;
            callbacks.channels = 2;
            callbacks.param = &source;
            callbacks.read = [](void * param, const DSPBlock &, const DSPBlock & out) {
                Source & from = *static_cast<Source *>(param);
                for (u32 i = 0; i < out.frames * 2; ++i)
                    out.samples[i] = static_cast<f32>(from.samples[from.at++]) / 32768;
            };
            Mixer mixer;
            mixer.system->codecs.Register(&InvertingCodec::DESCRIPTION);
            // Set before playback starts, so the whole output uses the method under test.
            mixer.system->settings.resample = method;
            SoundI * const sound =
                CreateInverted(mixer, source.samples, 2, kind == PACKED ? AUDIO_COMPRESSED : 0);
            DSPI * unit = nullptr;
            ASSERT_EQ(mixer.system->CreateDspShort(&callbacks, &unit), RESULT_OK);
            // Playback starts paused, so the frequency is in place before the first frame is
            // mixed. Otherwise the kinds could differ at their start.
            AudioChannel channel = AUDIO_NO_CHANNEL;
            ASSERT_EQ(kind == UNIT ? mixer.system->PlayDsp(AUDIO_ANY_CHANNEL, unit, true, &channel)
                                   : mixer.system->PlaySound(AUDIO_ANY_CHANNEL, sound, true, &channel),
                      RESULT_OK);
            AudioChannelSetFrequency(channel, RATE * 0.7f);
            AudioChannelSetPaused(channel, false);
            mixer.MixBlocks(5);
            // Changes from slower to faster than the original while playing. The nine blocks take
            // about 5 * 0.7 + 4 * 1.3 = 8.7 blocks of source frames.
            AudioChannelSetFrequency(channel, RATE * 1.3f);
            mixer.MixBlocks(4);
            sound->Release();
            // The unit must be stopped and detached before it is deleted, so that the mixer no
            // longer reads from it.
            mixer.system->StopDsp(unit);
            unit->Detach();
            delete unit;
            outputs[kind] = mixer.FinishAndRead();
        }
        for (const Kind kind : {PACKED, UNIT}) {
            ASSERT_EQ(outputs[kind].size(), outputs[PLAIN].size());
            for (usize i = 0; i < outputs[PLAIN].size(); ++i)
                ASSERT_NEAR(outputs[kind][i], outputs[PLAIN][i], 1) << method << ", " << kind << ", " << i;
        }
    }
}

TEST(CompressedSample, SubsoundsPlayInSequence) {
    Mixer mixer;
    mixer.system->codecs.Register(&InvertingCodec::DESCRIPTION);
    const std::vector<i16> first = Noise(700), second(300, 5000);
    SoundI * const parent = CreateInverted(mixer, first, 1, AUDIO_COMPRESSED, 2);
    SoundI * const parts[] = {CreateInverted(mixer, first, 1, AUDIO_COMPRESSED),
                              CreateInverted(mixer, second, 1, AUDIO_COMPRESSED)};
    SoundI * const plain = CreateInverted(mixer, second, 1, 0);
    EXPECT_EQ(parent->SetSubsound(0, parts[0]), RESULT_OK);
    EXPECT_EQ(parent->SetSubsound(1, parts[1]), RESULT_OK);
    // Plays 300 frames of the constant, 700 of noise and again 300 of the constant.
    const u32 order[] = {1, 0, 1};
    EXPECT_EQ(parent->SetSentence(order, 3), RESULT_OK);
    // A decoded sound does not fit a parent whose format is compressed.
    EXPECT_EQ(parent->SetSubsound(1, plain), RESULT_SUBSOUND_MISMATCH);
    const AudioChannel channel = mixer.Play(parent, true);
    // Fully to the left, so the left output holds the samples at their original level and can be
    // compared exactly.
    AudioChannelSetPan(channel, -1);
    AudioChannelSetPaused(channel, false);
    mixer.MixBlocks(3);
    parts[0]->Release();  // released while playing: the next one follows
    mixer.MixBlocks(5);
    for (SoundI * const sound : {parent, parts[1], plain}) sound->Release();
    const std::vector<i16> outputs = mixer.FinishAndRead();
    // The first frames are skipped because the volume still rises there. Frame 300 is the first
    // one of the noise, so the index is reduced by 300.
    for (u32 i = RAMP_FRAMES; i < 3 * BLOCK; ++i)
        ASSERT_EQ(outputs[i * 2], i < 300 ? 5000 : first[i - 300]) << i;
    u32 loud = 0;
    for (u32 i = 3 * BLOCK; i < outputs.size() / 2; ++i) loud += outputs[i * 2] == 5000;
    // The constant may be heard for one more part at most. A larger count would mean that the
    // sequence was repeated or stuck.
    EXPECT_LE(loud, 300u);
}
