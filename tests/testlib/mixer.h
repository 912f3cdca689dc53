// mixer.h - an audio system that writes its output to a file, so that tests can examine it.
#pragma once
#include "qmix/qmix.h"
#include "testlib/test.h"
#include <cmath>
#include <cstring>

constexpr u32 RATE = 48000, BLOCK = 256;
constexpr u32 RAMP = 64;  // frames until a new volume is reached, also at the start of a mono sound
constexpr u32 MODE = AUDIO_RAW | AUDIO_MEMORY | AUDIO_SOFTWARE;

class Mixer {
public:
    explicit Mixer(u32 voices = 8, u32 channels = 16, u32 flags = 0,
                   AudioSpeakerMode speakers = AUDIO_SPEAKERS_STEREO)
        : m_file(m_folder.File("mixed.wav")) {
        EXPECT_EQ(AudioSystemCreate(&system), RESULT_OK);
        EXPECT_EQ(AudioSystemSelectOutput(system, AUDIO_OUTPUT_WAV_WRITER_STEPPED), RESULT_OK);
        EXPECT_EQ(AudioSystemSetMixBuffer(system, BLOCK, 4), RESULT_OK);
        EXPECT_EQ(AudioSystemSetSoftwareChannels(system, voices), RESULT_OK);
        EXPECT_EQ(AudioSystemSetSpeakerMode(system, speakers), RESULT_OK);
        std::u16string path(m_file.begin(), m_file.end());
        EXPECT_EQ(AudioSystemInit(system, channels, flags, path.data()), RESULT_OK);
    }
    ~Mixer() {
        if (system) AudioSystemRelease(system);
    }

    AudioSound * Create(const std::vector<i16> & samples, u32 channels, u32 mode, u32 parts = 0) {
        AudioExtraInfo info;
        info.length = static_cast<u32>(samples.size() * 2);
        info.channels = channels;
        info.frequency = RATE;
        info.format = AUDIO_FORMAT_PCM16;
        info.subsounds = parts;
        AudioSound * sound = nullptr;
        EXPECT_EQ(AudioSystemCreateSound(system, samples.data(), MODE | mode, &info, &sound), RESULT_OK);
        return sound;
    }
    AudioChannel Play(AudioSound * sound, bool paused = false) {
        AudioChannel channel = AUDIO_NO_CHANNEL;
        EXPECT_EQ(AudioSystemPlaySound(system, AUDIO_ANY_CHANNEL, sound, paused, &channel), RESULT_OK);
        return channel;
    }
    void MixBlocks(u32 blocks) {
        for (; blocks; --blocks) EXPECT_EQ(AudioSystemUpdate(system), RESULT_OK);
    }
    std::vector<i16> FinishAndRead() {  // all output, with interleaved channels
        EXPECT_EQ(AudioSystemRelease(system), RESULT_OK);
        system = nullptr;
        const std::vector<u8> file = TestReadFile(m_file);
        u32 bytes = 0;
        std::memcpy(&bytes, file.data() + 64, 4);
        EXPECT_EQ(file.size(), bytes + 68);
        std::vector<i16> samples(bytes / 2);
        std::memcpy(samples.data(), file.data() + 68, bytes);
        return samples;
    }

    AudioSystem * system = nullptr;

private:
    TestFolder m_folder;
    std::string m_file;
};

inline std::vector<i16> Noise(u32 samples) {
    TestRandom random;
    std::vector<i16> noise(samples);
    for (i16 & value : noise) value = static_cast<i16>(random.Below(20000)) - 10000;
    return noise;
}

inline f64 Loudness(const std::vector<i16> & samples, u32 channel, u32 from = 0, u32 channels = 2) {
    f64 sum = 0;
    for (usize i = from * channels + channel; i < samples.size(); i += channels)
        sum += f64{1} * samples[i] * samples[i];
    return std::sqrt(sum / static_cast<f64>(samples.size() / channels - from));
}
