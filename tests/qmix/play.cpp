#include "host/audio/audio.h"
#include "testlib/mixer.h"
#include <atomic>
#include <cmath>
#include <thread>

TEST(QMix, StereoOutputMatchesSource) {
    const std::vector<i16> noise = Noise(2 * 1000);
    for (const bool loops : {false, true}) {
        Mixer mixer;
        AudioSound * const sound = mixer.Create(noise, 2, loops ? AUDIO_LOOP_NORMAL : AUDIO_LOOP_OFF);
        const AudioChannel channel = mixer.Play(sound);
        mixer.MixBlocks(3);
        u32 position = 0;
        bool playing = false;
        EXPECT_EQ(AudioChannelGetPosition(channel, &position, AUDIO_UNIT_PCM_BYTES), RESULT_OK);
        EXPECT_EQ(position, 3 * BLOCK * 4);
        mixer.MixBlocks(5);
        EXPECT_EQ(AudioChannelIsPlaying(channel, &playing), loops ? RESULT_OK : RESULT_BAD_HANDLE)
            << "it has ended";
        EXPECT_EQ(playing, loops);
        EXPECT_EQ(AudioSoundRelease(sound), RESULT_OK);
        mixer.MixBlocks(1);
        const std::vector<i16> output = mixer.FinishAndRead();
        for (u32 i = 0; i < 9 * BLOCK * 2; ++i) {
            const bool silent = i >= 8 * BLOCK * 2 || (!loops && i >= noise.size());
            ASSERT_EQ(output[i], silent ? 0 : noise[i % noise.size()])
                << (loops ? "looping, " : "once, ") << i;
        }
    }
}

TEST(QMix, VolumePanAndPositionSetLevels) {
    const std::vector<i16> noise = Noise(RATE);
    const struct {
        const char * what;
        u32 mode;
        f32 volume, pan;
        Coord3f position;
        f64 left, right;  // levels relative to the source
        AudioSpeakerMode speakers = AUDIO_SPEAKERS_STEREO;
    } cases[] = {
        {"in the middle", AUDIO_2D, 1, 0, {}, 0.7071, 0.7071},
        {"on the left, softly", AUDIO_2D, 0.5f, -1, {}, 0.5, 0},
        {"beside the listener", AUDIO_3D, 1, 0, {1, 0, 0}, 0, 1},
        {"four times as far, on the left", AUDIO_3D, 1, 0, {-4, 0, 0}, 0.25, 0},
        {"in front", AUDIO_3D, 1, 0, {0, 0, 1}, 0.7071, 0.7071},
        {"in front, encoded", AUDIO_3D, 1, 0, {0, 0, 1}, 0.707, 0.707, AUDIO_SPEAKERS_ENCODED},
        {"behind, encoded", AUDIO_3D, 1, 0, {0, 0, -1}, 0.681, 0.681, AUDIO_SPEAKERS_ENCODED},
    };
    for (const auto & [what, mode, volume, pan, position, left, right, speakers] : cases) {
        Mixer mixer(8, 16, 0, speakers);
        AudioSound * const sound = mixer.Create(noise, 1, mode | AUDIO_LOOP_NORMAL);
        const AudioChannel channel = mixer.Play(sound, true);
        EXPECT_EQ(AudioChannelSetVolume(channel, volume), RESULT_OK);
        if (mode == AUDIO_2D) EXPECT_EQ(AudioChannelSetPan(channel, pan), RESULT_OK);
        EXPECT_EQ(AudioChannelSet3DAttributes(channel, &position, nullptr),
                  mode == AUDIO_3D ? RESULT_OK : RESULT_NOT_3D);
        mixer.MixBlocks(2);
        EXPECT_EQ(AudioChannelSetPaused(channel, false), RESULT_OK);
        mixer.MixBlocks(20);
        const std::vector<i16> output = mixer.FinishAndRead();
        EXPECT_EQ(Loudness({output.begin(), output.begin() + 2 * BLOCK * 2}, 0), 0)
            << what << ": it was paused";
        const f64 full = Loudness({noise.begin(), noise.begin() + 10000}, 0);
        EXPECT_NEAR(Loudness(output, 0, 4 * BLOCK) / full, left, 0.03) << what;
        EXPECT_NEAR(Loudness(output, 1, 4 * BLOCK) / full, right, 0.03) << what;
        AudioSoundRelease(sound);
    }
}

TEST(QMix, MonoPositionalSoundUsesSubwoofer) {
    constexpr u32 LEFT = 0, CENTRE = 2, BASS = 3;
    const std::vector<i16> noise = Noise(RATE);
    const f64 full = Loudness(noise, 0, 0, 1);
    const struct {
        AudioSpeakerMode speakers;
        u32 outputs, channels;  // speaker channels and sound channels
        f64 bass;
    } cases[] = {{AUDIO_SPEAKERS_5POINT1, 6, 1, 0.25},
                 {AUDIO_SPEAKERS_7POINT1, 8, 1, 0.25},
                 {AUDIO_SPEAKERS_7POINT1, 8, 2, 0}};
    for (const auto & [speakers, outputs, channels, bass] : cases) {
        Mixer mixer(8, 16, 0, speakers);
        AudioSound * const sound = mixer.Create(noise, channels, AUDIO_3D | AUDIO_LOOP_NORMAL);
        const AudioChannel channel = mixer.Play(sound, true);
        const Coord3f front = {0, 0, 4};
        AudioChannelSet3DAttributes(channel, &front, nullptr);
        AudioChannelSetPaused(channel, false);
        mixer.MixBlocks(20);
        const std::vector<i16> output = mixer.FinishAndRead();
        const auto loudness = [&](u32 speaker) { return Loudness(output, speaker, BLOCK, outputs) / full; };
        EXPECT_NEAR(loudness(LEFT), 0, 0.01) << outputs << " loudspeakers";
        EXPECT_GT(loudness(CENTRE), 0.2) << outputs << " loudspeakers";
        EXPECT_NEAR(loudness(BASS), bass, 0.02) << outputs << " loudspeakers, " << channels << " channels";
        AudioSoundRelease(sound);
    }
}

TEST(QMix, SoundsBehindListenerAreMuffled) {
    const std::vector<i16> noise = Noise(RATE);
    f64 output[2];
    for (const bool behind : {false, true}) {
        Mixer mixer(1, 16, AUDIO_INIT_REAR_LOWPASS);
        AudioSound * const sound = mixer.Create(noise, 1, AUDIO_3D | AUDIO_LOOP_NORMAL);
        const AudioChannel channel = mixer.Play(sound, true);
        const Coord3f position = {0, 0, behind ? -1.0f : 1.0f};
        AudioChannelSet3DAttributes(channel, &position, nullptr);
        AudioChannelSetPaused(channel, false);
        mixer.MixBlocks(20);
        AudioChannelStop(channel);
        AudioSound * const flat = mixer.Create(noise, 1, AUDIO_LOOP_NORMAL);  // reuses the voice
        mixer.Play(flat);
        mixer.MixBlocks(20);
        for (AudioSound * const each : {sound, flat}) AudioSoundRelease(each);
        const std::vector<i16> all = mixer.FinishAndRead();
        const auto middle = all.begin() + 20 * BLOCK * 2;
        output[behind] = Loudness({all.begin(), middle}, 0, BLOCK);
        EXPECT_GT(Loudness({middle, all.end()}, 0, BLOCK), 3500) << "a sound without a position";
    }
    EXPECT_GT(output[0], 3500);
    EXPECT_LT(output[1], output[0] / 2);
    EXPECT_GT(output[1], output[0] / 8);
}

TEST(QMix, LoudestChannelTakesTheVoice) {
    Mixer mixer(1, 2);
    AudioSound * const quiet = mixer.Create(std::vector<i16>(RATE, 1000), 1, AUDIO_LOOP_NORMAL);
    AudioSound * const loud = mixer.Create(std::vector<i16>(RATE, 8000), 1, AUDIO_LOOP_NORMAL);
    const AudioChannel first = mixer.Play(quiet);
    AudioChannelSetVolume(first, 0.5f);
    mixer.MixBlocks(2);
    const AudioChannel second = mixer.Play(loud);  // the only voice is taken
    mixer.MixBlocks(4);
    AudioChannelStop(second);
    EXPECT_EQ(AudioChannelSetVolume(second, 1), RESULT_BAD_HANDLE);
    mixer.MixBlocks(4);
    bool playing = false;
    EXPECT_EQ(AudioChannelIsPlaying(first, &playing), RESULT_OK);
    EXPECT_TRUE(playing) << "it went on in silence";
    // Another sound replaces the least important channel, and its handle reports that.
    mixer.Play(loud);
    mixer.Play(loud);
    EXPECT_EQ(AudioChannelSetVolume(first, 1), RESULT_CHANNEL_REUSED);
    const std::vector<i16> output = mixer.FinishAndRead();
    const auto at = [&](u32 block) { return output[(block * BLOCK + BLOCK / 2) * 2]; };
    EXPECT_NEAR(at(1), 353, 2);
    EXPECT_NEAR(at(5), 5656, 2) << "the loud one has the voice";
    EXPECT_NEAR(at(9), 353, 2) << "and gives it back";
    for (AudioSound * const sound : {quiet, loud}) AudioSoundRelease(sound);
}

TEST(QMix, InvalidArgumentsReturnErrors) {
    Mixer mixer;
    AudioSound * sound = nullptr;
    AudioExtraInfo info;
    const i16 samples[4] = {};
    EXPECT_EQ(AudioSystemCreateSound(mixer.system, samples, MODE, &info, &sound), RESULT_BAD_ARGUMENT);
    info.length = 8;
    info.channels = 100;
    info.frequency = RATE;
    info.format = AUDIO_FORMAT_PCM16;
    EXPECT_NE(AudioSystemCreateSound(mixer.system, samples, MODE, &info, &sound), RESULT_OK);
    EXPECT_EQ(AudioSystemPlaySound(mixer.system, AUDIO_ANY_CHANNEL, nullptr, false, nullptr),
              RESULT_BAD_ARGUMENT);
    EXPECT_EQ(AudioChannelStop(static_cast<AudioChannel>(0x70000001)), RESULT_BAD_HANDLE);
    EXPECT_EQ(AudioSystemSetMixBuffer(mixer.system, 1024, 4), RESULT_ALREADY_STARTED);
    AudioSound * const releasedSound = mixer.Create(Noise(100), 1, 0);
    EXPECT_EQ(AudioSoundRelease(releasedSound), RESULT_OK);
    EXPECT_EQ(AudioSoundRelease(releasedSound), RESULT_BAD_HANDLE);
    AudioSystem * const released = mixer.system;
    EXPECT_EQ(AudioSystemRelease(released), RESULT_OK);
    mixer.system = nullptr;
    EXPECT_EQ(AudioSystemUpdate(released), RESULT_BAD_HANDLE);
}

// Sounds that request hardware voices use software voices when the device has none.
TEST(QMix, HardwareSoundsFallBackToMixer) {
    Mixer mixer;
    const std::vector<i16> level(BLOCK, 8000);
    AudioExtraInfo info;
    info.length = BLOCK * 2;
    info.channels = 1;
    info.frequency = RATE;
    info.format = AUDIO_FORMAT_PCM16;
    for (const u32 kind : {AUDIO_HARDWARE, AUDIO_HARDWARE | AUDIO_STREAM, 0u}) {
        AudioSound * sound = nullptr;
        ASSERT_EQ(AudioSystemCreateSound(mixer.system, level.data(),
                                         AUDIO_RAW | AUDIO_MEMORY | AUDIO_LOOP_NORMAL | kind, &info, &sound),
                  RESULT_OK);
        mixer.Play(sound);
        mixer.MixBlocks(2);
        AudioSoundRelease(sound);
    }
    const std::vector<i16> output = mixer.FinishAndRead();
    for (u32 i = 0; i < 6; ++i) EXPECT_NEAR(output[(i * BLOCK + BLOCK / 2) * 2], 5656, 2) << i;
}

TEST(QMix, SoftwareSoundsFailWithoutMixer) {
    Mixer mixer(8, 16, AUDIO_INIT_NO_SOFTWARE);
    const i16 samples[4] = {};
    AudioExtraInfo info;
    info.length = 8;
    info.channels = 1;
    info.frequency = RATE;
    info.format = AUDIO_FORMAT_PCM16;
    for (const u32 kind : {0u, AUDIO_STREAM}) {
        AudioSound * sound = nullptr;
        EXPECT_EQ(AudioSystemCreateSound(mixer.system, samples, MODE | kind, &info, &sound),
                  RESULT_NO_SOFTWARE_MIXER);
        EXPECT_EQ(sound, nullptr);
    }
    mixer.MixBlocks(2);
}

TEST(QMix, SoundsEndInRealTimeWithoutDevice) {
    AudioSystem * system;
    ASSERT_EQ(AudioSystemCreate(&system), RESULT_OK);
    EXPECT_EQ(AudioSystemSelectOutput(system, AUDIO_OUTPUT_NO_SOUND), RESULT_OK);
    ASSERT_EQ(AudioSystemInit(system, 4, 0, nullptr), RESULT_OK);
    const std::vector<i16> noise = Noise(RATE / 10);
    AudioExtraInfo info;
    info.length = static_cast<u32>(noise.size() * 2);
    info.channels = 1;
    info.frequency = RATE;
    info.format = AUDIO_FORMAT_PCM16;
    AudioSound * sound = nullptr;
    AudioChannel channel;
    EXPECT_EQ(AudioSystemCreateSound(system, noise.data(), MODE, &info, &sound), RESULT_OK);
    EXPECT_EQ(AudioSystemPlaySound(system, AUDIO_ANY_CHANNEL, sound, true, &channel), RESULT_OK);
    bool playing = false;
    EXPECT_EQ(AudioChannelIsPlaying(channel, &playing), RESULT_OK);
    EXPECT_TRUE(playing);
    EXPECT_EQ(AudioChannelSetPaused(channel, false), RESULT_OK);  // starts the playing time
    EXPECT_TRUE(TestUntil([&] {
        AudioSystemUpdate(system);
        return AudioChannelIsPlaying(channel, &playing) == RESULT_BAD_HANDLE;
    }));
    AudioSoundRelease(sound);
    AudioSystemRelease(system);
}

// The device thread reads samples while the game thread plays, moves, writes and releases sounds.
TEST(QMix, ConcurrentPlaybackAndSoundChanges) {
    const HostAudioDevice device = {"Loudspeakers", {RATE, 2}};
    const HostAudioSimulation simulation = {{&device, nullptr}, {1, 0}, 0, false};
    HostAudioSimulate(&simulation);
    AudioSystem * system;
    ASSERT_EQ(AudioSystemCreate(&system), RESULT_OK);
    AudioSystemSetMixBuffer(system, BLOCK, 4);
    AudioSystemSetSoftwareChannels(system, 4);
    ASSERT_EQ(AudioSystemInit(system, 12, 0, nullptr), RESULT_OK);
    std::atomic<bool> done = false, output = false;
    std::thread player([&] {
        f32 frames[2 * 128];
        while (!done) {
            HostAudioSimulatePlay(frames, 128, 2);
            for (const f32 value : frames)
                if (value != 0) output = true;
            std::this_thread::yield();
        }
    });
    TestRandom random;
    std::vector<AudioSound *> sounds;
    std::vector<AudioChannel> channels;
    const std::vector<i16> noise = Noise(4000);
    for (u32 i = 0; i < 3000 || !output; ++i) {
        AudioExtraInfo info;
        info.length = 8000;
        info.channels = 1 + random.Below(2);
        info.frequency = 8000 + random.Below(60000);
        info.format = AUDIO_FORMAT_PCM16;
        AudioSound * sound = nullptr;
        AudioChannel channel = AUDIO_NO_CHANNEL;
        const u32 modes[] = {AUDIO_LOOP_OFF, AUDIO_LOOP_NORMAL, AUDIO_LOOP_PING_PONG,
                             AUDIO_STREAM | AUDIO_LOOP_NORMAL, AUDIO_STREAM};
        if (sounds.size() < 6 &&
            !AudioSystemCreateSound(system, noise.data(),
                                    MODE | modes[random.Below(5)] | (random.OneIn(2) ? AUDIO_3D : AUDIO_2D),
                                    &info, &sound))
            sounds.push_back(sound);
        if (!AudioSystemPlaySound(system, AUDIO_ANY_CHANNEL,
                                  sounds[random.Below(static_cast<u32>(sounds.size()))], random.OneIn(5),
                                  &channel))
            channels.push_back(channel);
        const AudioChannel any = channels[random.Below(static_cast<u32>(channels.size()))];
        const Coord3f position = {random.Unit() * 4 - 2, 0, random.Unit() * 4 - 2};
        void * data[2];
        u32 bytes[2];
        switch (random.Below(8)) {
        case 7:
            if (AudioSoundLock(sounds[0], random.Below(8000), 1000, &data[0], &data[1], &bytes[0], &bytes[1]))
                break;
            std::memset(data[0], static_cast<int>(i), bytes[0]);
            AudioSoundUnlock(sounds[0], data[0], data[1], bytes[0], bytes[1]);
            break;
        case 0: AudioChannelStop(any); break;
        case 1: AudioChannelSetVolume(any, random.Unit()); break;
        case 2: AudioChannelSetFrequency(any, (random.Unit() - 0.5f) * 200000); break;
        case 3: AudioChannelSet3DAttributes(any, &position, nullptr); break;
        case 4: AudioChannelSetPaused(any, random.OneIn(2)); break;
        case 5: AudioChannelSetLoopCount(any, static_cast<i32>(random.Below(3)) - 1); break;
        case 6:
            AudioSoundRelease(sounds.back());
            sounds.pop_back();
            break;
        }
        AudioSystemUpdate(system);
        if (sounds.empty()) continue;
    }
    for (AudioSound * const sound : sounds) AudioSoundRelease(sound);
    EXPECT_EQ(AudioSystemRelease(system), RESULT_OK);
    done = true;
    player.join();
    EXPECT_TRUE(output);
    HostAudioSimulate(nullptr);
}
