// The mixer's time per frame, and the speed of resampling.
#include "bench.h"
#include "host/audio/audio.h"
#include "qmix/dsound/dsmodel.h"
#include "qmix/mix/resample.h"
#include "qmix/system.h"
#include <algorithm>
#include <chrono>
#include <samplerate.h>
#include <vector>

constexpr f64 FRAME_SECONDS = 0.016;

// Returns the seconds of the fastest round.
static f64 MeasureSeconds(const std::function<void()> & work) {
    using Clock = std::chrono::steady_clock;
    f64 best = 1;
    const auto start = Clock::now();
    while (std::chrono::duration<f64>(Clock::now() - start).count() < BenchMaxSeconds()) {
        const auto begin = Clock::now();
        work();
        best = std::min(best, std::chrono::duration<f64>(Clock::now() - begin).count());
    }
    return best;
}

// 128 sounds around the listener, with another sample rate than the device.
BENCH(Mixer) {
    constexpr u32 VOICES = 128, BLOCK = 1024;
    AudioSystem * system;
    AudioSystemCreate(&system);
    AudioSystemSelectOutput(system, AUDIO_OUTPUT_NO_SOUND_STEPPED);
    AudioSystemSetMixBuffer(system, BLOCK, 4);
    AudioSystemSetSoftwareChannels(system, VOICES);
    AudioSystemInit(system, VOICES, 0, nullptr);
    const std::vector<i16> samples(44100, 1000);
    AudioExtraInfo info;
    info.length = static_cast<u32>(samples.size() * 2);
    info.channels = 1;
    info.frequency = 44100;
    info.format = AUDIO_FORMAT_PCM16;
    AudioSound * sound;
    constexpr u32 MODE = AUDIO_RAW | AUDIO_MEMORY | AUDIO_SOFTWARE | AUDIO_3D | AUDIO_LOOP_NORMAL;
    AudioSystemCreateSound(system, samples.data(), MODE, &info, &sound);
    for (u32 i = 0; i < VOICES; ++i) {
        AudioChannel channel;
        const Coord3f position = {static_cast<f32>(i) - 64, 0, 10};
        AudioSystemPlaySound(system, AUDIO_ANY_CHANNEL, sound, false, &channel);
        AudioChannelSet3DAttributes(channel, &position, nullptr);
    }
    std::vector<i16> mixed(BLOCK * 2);
    f32 step = 0;
    const f64 mixSeconds = MeasureSeconds([&] { system->graph.Mix(mixed.data(), BLOCK); });
    const f64 updateAndMixSeconds =
        MeasureSeconds([&] {  // moving the listener updates all sounds; includes mixing one block
            const Coord3f position = {step += 0.01f, 0, 0};
            AudioSystemSet3DListener(system, 0, &position, nullptr, nullptr, nullptr);
            AudioSystemUpdate(system);
        });
    BenchReport("mixer_blocks_of_128_voices_per_s", 1 / mixSeconds, 1 / (0.05 * FRAME_SECONDS), 1);
    BenchReport("mixer_updates_of_128_channels_per_s", 1 / std::max(updateAndMixSeconds - mixSeconds, 1e-9),
                1 / (0.02 * FRAME_SECONDS), 1);
    AudioSoundRelease(sound);
    AudioSystemRelease(system);
}

BENCH(Resample) {
    constexpr u32 FRAMES = 4096;
    std::vector<i16> samples(2 * FRAMES);
    std::vector<f32> floatSamples(2 * FRAMES), output(4 * FRAMES);
    for (u32 i = 0; i < samples.size(); ++i) samples[i] = static_cast<i16>(i * 7919);
    SRC_STATE * const state = src_new(SRC_LINEAR, 2, nullptr);
    constexpr u32 COUNT = FRAMES - 8;
    BenchCompare(
        "resample_linear_stereo", 1.5,
        [&] {
            u64 position = 0;
            qmix::Resample(qmix::RESAMPLE_LINEAR, output.data(), COUNT, samples.data(), AUDIO_FORMAT_PCM16, 2,
                           &position, static_cast<i64>(qmix::RESAMPLE_ONE * 0.91875));
            DoNotOptimize(output[0]);
        },
        [&] {
            src_short_to_float_array(samples.data(), floatSamples.data(), 2 * FRAMES);
            SRC_DATA data = {};
            data.data_in = floatSamples.data();
            data.data_out = output.data();
            data.input_frames = FRAMES;
            data.output_frames = COUNT;
            data.src_ratio = 1 / 0.91875;
            src_reset(state);
            src_process(state, &data);
            DoNotOptimize(output[0]);
        });
    src_delete(state);
}

// Reverb, with input and during its tail.
BENCH(RoomReverb) {
    constexpr u32 BLOCK = 1024;
    AudioSystem * system;
    AudioSystemCreate(&system);
    AudioSystemSelectOutput(system, AUDIO_OUTPUT_NO_SOUND_STEPPED);
    AudioSystemInit(system, 1, 0, nullptr);
    qmix::DSPI * unit = nullptr;
    system->CreateDsp(qmix::DSP_SFX_REVERB, &unit);
    unit->SetParameter(1, 0);
    unit->SetParameter(4, 0.1f);
    std::vector<f32> in(BLOCK * 2), out(BLOCK * 2);
    for (u32 i = 0; i < in.size(); ++i) in[i] = static_cast<f32>(i % 97) / 97;
    const auto work = [&] { unit->Process({in.data(), BLOCK, 2}, {out.data(), BLOCK, 2}); };
    const f64 activeSeconds = MeasureSeconds(work);
    std::fill(in.begin(), in.end(), 0.0f);
    for (u32 i = 0; i < 1000; ++i) work();
    BenchReport("reverb_blocks_per_s", 1 / activeSeconds, 1 / (0.02 * FRAME_SECONDS), 1);
    BenchReport("reverb_blocks_of_a_tail_per_s", 1 / MeasureSeconds(work), 1 / (0.02 * FRAME_SECONDS), 1);
    delete unit;
    AudioSystemRelease(system);
}

// 60 sounds around the listener with reverb, on the device whose buffers play independently.
BENCH(RoomDevice) {
    using namespace qmix;
    constexpr u32 VOICES = 60, BLOCK = 1024, RATE = 44100;
    static constexpr HostAudioDevice DEVICE = {"Loudspeakers", {RATE, 2}};
    HostAudioSimulation host = {{&DEVICE, &DEVICE}, {1, 1}, 0, false};
    HostAudioSimulate(&host);
    DsDevice * const device = DsDevice::Open(nullptr);
    constexpr DsBufferDescription MONO = {
        DS_CAPS_VOLUME | DS_CAPS_3D | DS_CAPS_HARDWARE, RATE * 2, {AUDIO_FORMAT_PCM16, 1, RATE, 0}};
    std::vector<DsBuffer *> buffers(VOICES);
    for (u32 i = 0; i < VOICES; ++i) {
        void * data[2];
        u32 bytes[2];
        device->CreateBuffer(MONO, &buffers[i]);
        buffers[i]->Lock(0, MONO.bytes, &data[0], &bytes[0], &data[1], &bytes[1]);
        std::fill_n(static_cast<i16 *>(data[0]), bytes[0] / 2, i16{1000});
        buffers[i]->Unlock(data[0], bytes[0], data[1], bytes[1]);
        DsBuffer3D params;
        params.position = {static_cast<f32>(i) - 30, 0, 10};
        buffers[i]->Set3DParameters(params);
        buffers[i]->Play(DS_PLAY_LOOPING);
    }
    ReverbProperties properties;
    properties.environment = 1;
    properties.room = properties.roomHf = 0;
    const EaxReverb hall = EaxToReverb(properties);
    buffers[0]->SetProperty(EAX3_LISTENER, EAX_ALL, &hall, sizeof(hall));
    std::vector<f32> output(BLOCK * 2);
    const f64 blockSeconds = MeasureSeconds([&] { HostAudioSimulatePlay(output.data(), BLOCK, 2); });
    BenchReport("room_device_blocks_of_60_voices_per_s", 1 / blockSeconds, 1 / (0.08 * FRAME_SECONDS), 1);
    for (DsBuffer * const buffer : buffers) buffer->Release();
    device->Close();
    HostAudioSimulate(nullptr);
}
