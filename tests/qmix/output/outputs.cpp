#include "base/os/system/registry.h"
#include "host/audio/audio.h"
#include "qmix/dsound/dsmodel.h"
#include "qmix/output/asiodriver.h"
#include "qmix/system.h"
#include "testlib/mixer.h"
#include <cstdlib>

using namespace qmix;

static constexpr HostAudioDevice DEVICES[] = {
    {"Loudspeakers", {RATE, 2}}, {"Loudspeakers", {RATE, 2}}, {"Headphones", {44100, 2}}};
static constexpr AudioOutputType TYPES[] = {AUDIO_OUTPUT_WASAPI, AUDIO_OUTPUT_WINMM, AUDIO_OUTPUT_ASIO,
                                            AUDIO_OUTPUT_DSOUND};

class OutputTest : public testing::TestWithParam<AudioOutputType> {
protected:
    OutputTest() { HostAudioSimulate(&host); }
    ~OutputTest() override {
        if (system) AudioSystemRelease(system);
        HostAudioSimulate(nullptr);
    }
    AudioResult Start() {
        EXPECT_EQ(AudioSystemCreate(&system), RESULT_OK);
        EXPECT_EQ(AudioSystemSelectOutput(system, GetParam()), RESULT_OK);
        EXPECT_EQ(AudioSystemSetMixBuffer(system, 256, 4), RESULT_OK);
        return AudioSystemInit(system, 8, 0, nullptr);
    }
    // Plays until this many frames follow the first audible one. The device waits for the mixer, which fills a queue
    // ahead of it or a ring buffer behind it.
    std::vector<f32> GetOutput(u32 frames) {
        constexpr u32 STEP = 64;
        const i64 ahead = GetParam() == AUDIO_OUTPUT_WASAPI ? i64{STEP} : -i64{BLOCK};
        i64 played = 0;
        std::vector<f32> output;
        EXPECT_TRUE(TestUntil([&] {
            f32 block[2 * STEP];
            AudioSystemUpdate(system);
            if (static_cast<i64>(system->graph.GetClock()) < played + ahead) return false;
            HostAudioSimulatePlay(block, STEP, 2);
            played += STEP;
            for (const f32 value : block)
                if (value != 0 || !output.empty()) output.push_back(value);
            return output.size() >= frames * 2;
        }));
        return output;
    }
    SoundI * Create(const std::vector<i16> & samples) {
        AudioExtraInfo info;
        info.length = static_cast<u32>(samples.size() * 2);
        info.channels = 1;
        info.frequency = RATE;
        info.format = AUDIO_FORMAT_PCM16;
        AudioSound * sound = nullptr;
        EXPECT_EQ(AudioSystemCreateSound(system, samples.data(), MODE | AUDIO_LOOP_NORMAL, &info, &sound),
                  RESULT_OK);
        return sound;
    }

    HostAudioSimulation host = {{DEVICES, DEVICES}, {3, 1}, 0, false};
    AudioSystem * system = nullptr;
};

static std::vector<i16> Tone(u32 periods) {  // 48 samples each
    std::vector<i16> tone(48 * periods);
    for (u32 i = 0; i < tone.size(); ++i)
        tone[i] = static_cast<i16>(std::lround(16000 * std::sin(2 * M_PI * i / 48)));
    return tone;
}

TEST_P(OutputTest, PlaysTone) {
    ASSERT_EQ(Start(), RESULT_OK);
    u32 count = 0;
    EXPECT_EQ(AudioSystemGetDriverCount(system, &count), RESULT_OK);
    if (GetParam() != AUDIO_OUTPUT_DSOUND && GetParam() != AUDIO_OUTPUT_ASIO)
        EXPECT_EQ(count, 2u) << "none comes twice";
    SoundI * const sound = Create(Tone(10));
    EXPECT_EQ(AudioSystemPlaySound(system, AUDIO_ANY_CHANNEL, sound, false, nullptr), RESULT_OK);
    const std::vector<f32> output = GetOutput(RATE / 4);
    f64 sine = 0, cosine = 0, power = 0;
    const u32 frames = 48 * 20;
    for (u32 i = 0; i < frames; ++i) {
        const f64 value = output[(RAMP + i) * 2];
        sine += value * std::sin(2 * M_PI * i / 48) * 2 / frames;
        cosine += value * std::cos(2 * M_PI * i / 48) * 2 / frames;
        power += value * value * 2 / frames;
    }
    const f64 level = 16000 / 32768.0 * std::sqrt(0.5);
    EXPECT_NEAR(std::hypot(sine, cosine), level, 0.002);
    EXPECT_NEAR(std::sqrt(power), level, 0.002) << "nothing else is in it";
    AudioSoundRelease(sound);
}

// Records from the device into a sound, once or in a loop.
TEST_P(OutputTest, RecordsOnceAndLooped) {
    ASSERT_EQ(Start(), RESULT_OK);
    const u32 channels = GetParam() == AUDIO_OUTPUT_ASIO ? 2 : 1;
    for (const bool loop : {false, true}) {
        SoundI * const sound = Create(std::vector<i16>(3000, 0));
        ASSERT_EQ(system->StartRecording(0, sound, loop), RESULT_OK);
        u32 fed = 0, ended = 0;
        const auto ready = [&] {
            const CritSectGuard guard(&system->graph.lock);
            return !system->output->recordedSound;
        };
        EXPECT_TRUE(TestUntil([&] {
            f32 frames[64 * 2], output[64 * 2];
            for (u32 i = 0; i < 64; ++i, ++fed)
                for (u32 channel = 0; channel < channels; ++channel)
                    frames[i * channels + channel] = static_cast<f32>(fed + 1) / 32768;
            HostAudioSimulateCapture(frames, 64, channels);
            HostAudioSimulatePlay(output, 64, 2);
            AudioSystemUpdate(system);
            if (!loop) return ready();
            return ++ended > 400;
        }));
        EXPECT_EQ(system->StopRecording(), RESULT_OK);
        void * data[2];
        u32 bytes[2];
        std::vector<i16> recorded(3000);
        ASSERT_EQ(sound->Lock(0, 6000, &data[0], &data[1], &bytes[0], &bytes[1]), RESULT_OK);
        std::memcpy(recorded.data(), data[0], 6000);
        sound->Unlock(data[0], data[1], bytes[0], bytes[1]);
        u32 breaks = 0;
        for (u32 i = 1; i < recorded.size(); ++i)
            breaks += recorded[i - 1] && recorded[i] != recorded[i - 1] + 1;
        EXPECT_LE(breaks, loop ? 1u : 0u) << "loop " << loop << ", from " << recorded[0];
        if (loop) EXPECT_GT(recorded[0], 3000);
        AudioSoundRelease(sound);
    }
}

TEST_P(OutputTest, InitFailsWithoutDevice) {
    host.counts[0] = 0;
    EXPECT_NE(Start(), RESULT_OK);
    EXPECT_EQ(AudioSystemRelease(system), RESULT_OK);
    host.counts[0] = 1;
    host.failNthOpen = 1;
    EXPECT_NE(Start(), RESULT_OK);
    host.failNthOpen = 0;
    EXPECT_EQ(AudioSystemInit(system, 8, 0, nullptr), RESULT_OK) << "a second time it works";
}

INSTANTIATE_TEST_SUITE_P(All, OutputTest, testing::ValuesIn(TYPES));

// The device positions only mono buffers, so each channel of a 3D sound gets its own sample and voice.
TEST(DirectSound, MultichannelSoundUsesVoicePerChannel) {
    const HostAudioSimulation host = {{DEVICES, DEVICES}, {1, 0}, 0, false};
    HostAudioSimulate(&host);
    const struct {
        u32 voices, kind;
    } cases[] = {{64, 0}, {64, AUDIO_STREAM}, {0, 0}};
    for (const auto & [voices, kind] : cases) {
        DsSimulation device;
        device.buffers3d = voices;
        device.eaxVersion = 4;
        DsSimulate(device);
        SystemI * system = nullptr;
        AudioSystemCreate(&system);
        AudioSystemSelectOutput(system, AUDIO_OUTPUT_DSOUND);
        ASSERT_EQ(AudioSystemInit(system, 8, 0, nullptr), RESULT_OK);
        constexpr u32 CHANNELS = 4, FRAMES = 1000;
        std::vector<i16> samples(CHANNELS * FRAMES);
        for (u32 i = 0; i < samples.size(); ++i) samples[i] = static_cast<i16>(1000 << i % CHANNELS);
        AudioExtraInfo info;
        info.length = static_cast<u32>(samples.size() * 2);
        info.channels = CHANNELS;
        info.frequency = RATE;
        info.format = AUDIO_FORMAT_PCM16;
        SoundI * sound = nullptr;
        ASSERT_EQ(system->CreateSound(samples.data(),
                                      AUDIO_RAW | AUDIO_MEMORY | AUDIO_3D | AUDIO_LOOP_NORMAL | kind, &info,
                                      &sound),
                  RESULT_OK);
        AudioChannel channel = AUDIO_NO_CHANNEL;
        ChannelSlot * slot = nullptr;
        EXPECT_EQ(system->PlaySound(AUDIO_ANY_CHANNEL, sound, true, &channel), RESULT_OK);
        ASSERT_EQ(ChannelFromHandle(channel, &slot), RESULT_OK);
        EXPECT_EQ(slot->voiceCount, voices && !kind ? CHANNELS : 1);
        const Coord3f right = {1, 0, 0};
        slot->Set3DAttributes(&right, nullptr);
        slot->SetPosition(8 * CHANNELS, AUDIO_UNIT_PCM_BYTES);
        u32 position = 0;
        EXPECT_EQ(slot->GetPosition(&position, AUDIO_UNIT_PCM_BYTES), RESULT_OK);
        EXPECT_EQ(position, 8 * CHANNELS);
        slot->SetPaused(false);
        f32 block[2 * 64];
        EXPECT_TRUE(TestUntil([&] {
            AudioSystemUpdate(system);
            HostAudioSimulatePlay(block, 64, 2);
            return std::abs(block[127] - 15000 / 32768.0f) < 0.01f && std::abs(block[126]) < 0.01f;
        })) << voices
            << ": " << block[126] << " " << block[127];
        if (kind) {
            sound->Release();
            AudioSystemRelease(system);
            continue;
        }
        // Locking the sound returns interleaved channels.
        void * data[2];
        u32 bytes[2];
        ASSERT_EQ(sound->Lock(16, 24, &data[0], &data[1], &bytes[0], &bytes[1]), RESULT_OK);
        EXPECT_EQ(std::memcmp(data[0], samples.data() + 8, 24), 0);
        std::memset(data[0], 0, 24);
        EXPECT_EQ(sound->Unlock(data[0], data[1], bytes[0], bytes[1]), RESULT_OK);
        ASSERT_EQ(sound->Lock(8, 40, &data[0], &data[1], &bytes[0], &bytes[1]), RESULT_OK);
        const i16 * const values = static_cast<const i16 *>(data[0]);
        EXPECT_TRUE(values[3] == 8000 && values[4] == 0 && values[15] == 0 && values[16] == 1000);
        sound->Unlock(data[0], data[1], bytes[0], bytes[1]);

        // Another reverb instance loads the reverb effect into its slot.
        ReverbProperties room;
        room.instance = 1;
        EXPECT_EQ(system->output->SetReverb(room), RESULT_OK);
        DsBuffer * buffer = nullptr;
        EaxSlotEffect loaded = {};
        static_cast<DsDevice *>(system->output->GetHandle())
            ->CreateBuffer({DS_CAPS_3D, 64, {AUDIO_FORMAT_PCM16, 1, RATE, 0}}, &buffer);
        EXPECT_EQ(buffer->GetProperty(EAX4_SLOTS[2], EAX_SLOT_LOAD, &loaded, sizeof(loaded)), DS_OK);
        EXPECT_EQ(loaded.effect == EAX_REVERB_EFFECT, voices > 0) << "without such voices there are no rooms";
        buffer->Release();
        sound->Release();
        AudioSystemRelease(system);
    }
    DsSimulate({});
    HostAudioSimulate(nullptr);
}

// The device is lost during playback. The sound must still end.
TEST(LostDevice, SoundStillEnds) {
    HostAudioSimulation host = {{DEVICES, DEVICES}, {1, 0}, 0, false};
    HostAudioSimulate(&host);
    AudioSystem * system;
    AudioSystemCreate(&system);
    ASSERT_EQ(AudioSystemInit(system, 8, 0, nullptr), RESULT_OK);
    const std::vector<i16> noise = Noise(RATE / 20);
    AudioExtraInfo info;
    info.length = static_cast<u32>(noise.size() * 2);
    info.channels = 1;
    info.frequency = RATE;
    info.format = AUDIO_FORMAT_PCM16;
    AudioSound * sound = nullptr;
    AudioChannel channel;
    AudioSystemCreateSound(system, noise.data(), MODE, &info, &sound);
    host.lost = true;
    EXPECT_EQ(AudioSystemPlaySound(system, AUDIO_ANY_CHANNEL, sound, false, &channel), RESULT_OK);
    bool playing = true;
    EXPECT_TRUE(TestUntil([&] {
        AudioSystemUpdate(system);
        return AudioChannelIsPlaying(channel, &playing) == RESULT_BAD_HANDLE;
    }));
    AudioSoundRelease(sound);
    AudioSystemRelease(system);
    HostAudioSimulate(nullptr);
}

// An ASIO driver with a different sample format for each channel.
class MixedFormatDriver : public AsioDriver {
public:
    static inline MixedFormatDriver * instance = nullptr;
    MixedFormatDriver() { instance = this; }
    ~MixedFormatDriver() override { instance = nullptr; }
    bool Init(void *) override { return true; }
    AsioResult Start() override { return ASIO_OK; }
    AsioResult Stop() override { return ASIO_OK; }
    AsioResult GetChannels(u32 * inputs, u32 * outputs) override {
        return *inputs = 0, *outputs = 3, ASIO_OK;
    }
    AsioResult GetBufferSize(u32 * preferred) override { return *preferred = 32, ASIO_OK; }
    AsioResult GetSampleRate(f64 * rate) override { return *rate = RATE, ASIO_OK; }
    AsioResult GetChannelInfo(AsioChannelInfo * info) override {
        info->type = info->channel == 0 ? ASIO_PCM24_BIG : info->channel == 1 ? ASIO_FLOAT64 : ASIO_PCM16;
        return ASIO_OK;
    }
    AsioResult CreateBuffers(AsioBufferInfo * infos, u32 count, u32, BufferSwitch proc,
                             void * param) override {
        for (u32 i = 0; i < count; ++i)
            for (void *& buffer : infos[i].buffers) buffer = memory[i];
        m_proc = proc;
        m_param = param;
        return ASIO_OK;
    }
    AsioResult DisposeBuffers() override { return ASIO_OK; }
    void Switch() { m_proc(m_param, 0); }

    alignas(8) u8 memory[3][32 * 8] = {};

private:
    BufferSwitch m_proc = nullptr;
    void * m_param = nullptr;
};

TEST(Asio, FindsRegisteredDriversAndConvertsSamples) {
    const TestFolder folder;
    setenv("XDG_CONFIG_DIRS", folder.Path().c_str(), 1);
    const auto add = [](const char16_t * name, const char16_t * classId, const char16_t * description) {
        const HRegKey key = OsRegCreateKey(REG_LOCAL_MACHINE, name);
        ASSERT_NE(key, nullptr);
        OsRegSetString(key, u"clsid", classId);
        if (description) OsRegSetString(key, u"description", description);
        OsRegCloseKey(key);
    };
    add(u"Software\\ASIO\\Gone", u"{1}", u"Nobody has it");
    add(u"Software\\ASIO\\Odd Card", u"{2}", u"A card with a very long name");
    const HostAudioSimulation host = {{DEVICES, DEVICES}, {1, 0}, 0, false};
    HostAudioSimulate(&host);
    AsioRegisterFactory(u"{2}", []() -> AsioDriver * { return new MixedFormatDriver; });
    const AsioDriverList list;
    char name[16];
    EXPECT_EQ(list.GetCount(), 2u);
    EXPECT_EQ(list.GetName(1, name, sizeof(name)), ASIO_OK);
    EXPECT_STREQ(name, "A card with ...");
    EXPECT_EQ(list.GetName(2, name, sizeof(name)), ASIO_NO_SUCH_DRIVER);

    // Each channel is converted to its format. The third channel of the driver stays silent.
    qmix::SystemI * system = nullptr;
    AudioSystemCreate(&system);
    AudioSystemSelectOutput(system, AUDIO_OUTPUT_ASIO);
    system->settings.driver = 1;
    ASSERT_EQ(AudioSystemInit(system, 4, 0, nullptr), RESULT_OK);
    const std::vector<i16> level(64, 16384);
    AudioExtraInfo info;
    info.length = 128;
    info.channels = 2;
    info.frequency = RATE;
    info.format = AUDIO_FORMAT_PCM16;
    AudioSound * sound = nullptr;
    ASSERT_EQ(AudioSystemCreateSound(system, level.data(), MODE, &info, &sound), RESULT_OK);
    AudioSystemPlaySound(system, AUDIO_ANY_CHANNEL, sound, false, nullptr);
    std::memset(MixedFormatDriver::instance->memory, 1, sizeof(MixedFormatDriver::instance->memory));
    MixedFormatDriver::instance->Switch();
    const u8 big[] = {0x40, 0, 0};
    f64 value;
    std::memcpy(&value, MixedFormatDriver::instance->memory[1], 8);
    EXPECT_EQ(std::memcmp(MixedFormatDriver::instance->memory[0], big, 3), 0);
    EXPECT_EQ(value, 0.5);
    EXPECT_EQ(MixedFormatDriver::instance->memory[2][0], 0);
    AudioSoundRelease(sound);
    AudioSystemRelease(system);
    EXPECT_EQ(MixedFormatDriver::instance, nullptr);
    AsioRegisterFactory(u"{2}", nullptr);
    HostAudioSimulate(nullptr);
}
