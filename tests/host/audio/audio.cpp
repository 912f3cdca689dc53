#include "host/audio/audio.h"
#include "testlib/screen.h"
#include "testlib/test.h"
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>

// A signal whose samples identify their frame and channel.
struct TestSignal {
    u32 channels;
    std::atomic<u32> frames{0};

    static f32 Value(u32 frame, u32 channel) {
        return static_cast<f32>(frame % 1000) / 1000 + static_cast<f32>(channel) / 10000;
    }
    static void Fill(void * param, f32 * samples, u32 count) {
        TestSignal * const signal = static_cast<TestSignal *>(param);
        for (u32 i = 0; i < count; ++i)
            for (u32 channel = 0; channel < signal->channels; ++channel)
                samples[i * signal->channels + channel] = Value(signal->frames + i, channel);
        signal->frames += count;
    }
};

// SDL writes the output to a file, with the channels in the system's order.
TEST(HostAudio, DevicePlaysCallbackSamples) {
    TestUseOffscreenDriver();
    const TestFolder folder;
    const std::string file = folder.File("played");
    setenv("SDL_AUDIODRIVER", "disk", 1);
    setenv("SDL_DISKAUDIOFILE", file.c_str(), 1);
    setenv("SDL_DISKAUDIODELAY", "1", 1);
    ASSERT_GE(HostAudioGetDeviceCount(HOST_AUDIO_PLAYBACK), 1u);
    HostAudioDevice device;
    ASSERT_TRUE(HostAudioGetDevice(HOST_AUDIO_PLAYBACK, 0, &device));
    EXPECT_TRUE(*device.name && device.format.rate && device.format.channels) << device.name;
    EXPECT_FALSE(HostAudioGetDevice(HOST_AUDIO_PLAYBACK, 1000, &device));

    for (const u32 channels : {2u, 5u}) {
        TestSignal signal{channels};
        HostAudioStream * const stream =
            HostAudioOpen(HOST_AUDIO_PLAYBACK, 0, {48000, channels}, TestSignal::Fill, &signal);
        ASSERT_TRUE(stream);
        EXPECT_EQ(signal.frames, 0u) << "a new stream waits";
        HostAudioSetPaused(stream, false);
        EXPECT_TRUE(TestUntil([&] { return signal.frames > 4000; }));
        EXPECT_FALSE(HostAudioIsLost(stream));
        HostAudioClose(stream);

        const std::vector<u8> bytes = TestReadFile(file);
        std::vector<f32> played(bytes.size() / sizeof(f32));
        std::memcpy(played.data(), bytes.data(), played.size() * sizeof(f32));
        const auto first = std::ranges::find_if(played, [](f32 value) { return value != 0; });
        const u32 outputChannels = channels == 5 ? 6 : channels;
        // The very first sample is also 0.
        const usize start = static_cast<usize>(first - played.begin()) / outputChannels * outputChannels;
        ASSERT_GT(played.size(), start + 3000 * outputChannels);
        for (u32 i = 0; i < 3000 * outputChannels; ++i) {
            const u32 channel = i % outputChannels;
            const f32 expected = channels == 5 && channel == 3 ? 0
                                 : channels == 5 && channel > 3
                                     ? TestSignal::Value(i / outputChannels, channel - 1)
                                     : TestSignal::Value(i / outputChannels, channel);
            ASSERT_EQ(played[start + i], expected) << channels << " channels, sample " << i;
        }
    }
}

TEST(HostAudio, SimulatedDevicesPlayOnDemand) {
    const HostAudioDevice devices[] = {{"Loudspeakers", {44100, 2}}, {"Microphone", {16000, 1}}};
    HostAudioSimulation simulation = {{&devices[0], &devices[1]}, {1, 1}, 0, false};
    HostAudioSimulate(&simulation);
    HostAudioDevice device;
    ASSERT_TRUE(HostAudioGetDevice(HOST_AUDIO_CAPTURE, 0, &device));
    EXPECT_STREQ(device.name, "Microphone");

    TestSignal signals[2] = {{2}, {2}};
    HostAudioStream * streams[2];
    for (u32 i = 0; i < 2; ++i) {
        streams[i] = HostAudioOpen(HOST_AUDIO_PLAYBACK, 0, {44100, 2}, TestSignal::Fill, &signals[i]);
        HostAudioSetPaused(streams[i], false);
    }
    f32 frames[20];
    HostAudioSimulatePlay(frames, 10, 2);
    EXPECT_EQ(frames[19], 2 * TestSignal::Value(9, 1));
    HostAudioSetPaused(streams[0], true);
    HostAudioSimulatePlay(frames, 10, 2);
    EXPECT_EQ(frames[0], TestSignal::Value(10, 0));

    f32 loudness = 0;
    const auto listen = [](void * param, f32 * samples, u32 count) {
        *static_cast<f32 *>(param) = samples[count - 1];
    };
    HostAudioStream * const capture = HostAudioOpen(HOST_AUDIO_CAPTURE, 0, {16000, 1}, listen, &loudness);
    HostAudioSetPaused(capture, false);
    const f32 spoken[] = {0.25f, 0.5f};
    HostAudioSimulateCapture(spoken, 2, 1);
    EXPECT_EQ(loudness, 0.5f);

    simulation.failNthOpen = 1;
    EXPECT_FALSE(HostAudioOpen(HOST_AUDIO_PLAYBACK, 0, {44100, 2}, TestSignal::Fill, &signals[0]));
    EXPECT_FALSE(HostAudioIsLost(capture));
    simulation.lost = true;
    EXPECT_TRUE(HostAudioIsLost(capture));
    HostAudioSimulatePlay(frames, 10, 2);
    EXPECT_EQ(frames[0], 0) << "a lost device is silent";
    for (HostAudioStream * const stream : {streams[0], streams[1], capture}) HostAudioClose(stream);
    HostAudioSimulate(nullptr);
}
