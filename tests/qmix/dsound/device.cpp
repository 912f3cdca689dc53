/*
 * Tests playback and capture buffers on a simulated sound device, where time passes only when a
 * test asks for frames. Device installs the simulation, opens the device on it and undoes both at
 * the end; the simulation is set for the whole program, so only one Device may live at a time.
 * Create fills a buffer through Write, and Play returns interleaved floats to compare with levels
 * worked out by hand. Changes of level are interpolated, so the tests play some frames before they
 * measure a new one.
 */
#include "host/audio/audio.h"
#include "qmix/dsound/dsmodel.h"
#include "testlib/mixer.h"
#include <algorithm>

using namespace qmix;

// A simulated device that plays only on request.
class Device {
public:
    // The simulation must be in place before Open, so that the device is opened on it. The channel
    // count goes into m_speakers, to which m_host points.
    explicit Device(const DsSimulation & simulation = {}, u32 channels = 2) : m_channels(channels) {
        m_speakers.format.channels = channels;
        DsSimulate(simulation);
        HostAudioSimulate(&m_host);
        device = DsDevice::Open(nullptr);
    }
    // Closes the device while its simulation still exists, and detaches m_host before its memory
    // goes. A test that closes the device itself must set the pointer to null.
    ~Device() {
        if (device) device->Close();
        HostAudioSimulate(nullptr);
        DsSimulate({});
    }
    DsBuffer * Create(const std::vector<i16> & samples, u32 channels, u32 caps) {
        DsBuffer * buffer = nullptr;
        const DsBufferDescription description = {
            caps, static_cast<u32>(samples.size() * 2), {AUDIO_FORMAT_PCM16, channels, RATE, 0}};
        EXPECT_EQ(device->CreateBuffer(description, &buffer), DS_OK);
        Write(buffer, 0, samples);
        return buffer;
    }
    // A range that runs past the end of the buffer comes back from Lock in two parts, the second
    // at the start of the buffer. Without a wrap the second pointer is null. The function returns
    // void because ASSERT_EQ requires it.
    static void Write(DsBuffer * buffer, u32 offset, const std::vector<i16> & samples) {
        void * data[2];
        u32 bytes[2];
        ASSERT_EQ(buffer->Lock(offset, static_cast<u32>(samples.size() * 2), &data[0], &bytes[0], &data[1],
                               &bytes[1]),
                  DS_OK);
        std::memcpy(data[0], samples.data(), bytes[0]);
        if (data[1]) std::memcpy(data[1], reinterpret_cast<const u8 *>(samples.data()) + bytes[0], bytes[1]);
        EXPECT_EQ(buffer->Unlock(data[0], bytes[0], data[1], bytes[1]), DS_OK);
    }
    // Plays in steps of 100 frames with a shorter last one, so 250 frames become 100, 100 and 50.
    std::vector<f32> Play(u32 frames) {
        std::vector<f32> output(frames * m_channels);
        for (u32 at = 0; at < frames; at += 100)
            HostAudioSimulatePlay(output.data() + at * m_channels, std::min(100u, frames - at), m_channels);
        return output;
    }
    void Lose(bool lost) { m_host.lost = lost; }

    DsDevice * device;

private:
    u32 m_channels;
    HostAudioDevice m_speakers = {"Loudspeakers", {RATE, 2}};
    // This holds pointers to m_speakers, and the simulation holds one to this, so a Device has to
    // stay at its address.
    HostAudioSimulation m_host = {{&m_speakers, &m_speakers}, {1, 1}, 0, false};
};

// A 3D buffer goes without the pan flag, as its pan follows from its position.
constexpr u32 CAPS_2D = DS_CAPS_VOLUME | DS_CAPS_PAN | DS_CAPS_FREQUENCY,
              CAPS_3D = DS_CAPS_VOLUME | DS_CAPS_3D;

TEST(DsDevice, BuffersLoopAndDuplicate) {
    Device device;
    // These are 1000 stereo frames, or 4000 bytes.
    const std::vector<i16> noise = Noise(2 * 1000);
    DsBuffer * const buffer = device.Create(noise, 2, CAPS_2D);
    DsBuffer * copy = nullptr;
    ASSERT_EQ(device.device->DuplicateBuffer(buffer, &copy), DS_OK);
    EXPECT_EQ(buffer->Play(DS_PLAY_LOOPING), DS_OK);
    std::vector<f32> output = device.Play(2500);
    for (u32 i = 0; i < output.size(); ++i)
        ASSERT_NEAR(output[i], noise[i % noise.size()] / 32768.0, 1e-6) << i;
    u32 play = 0, write = 0, status = 0;
    EXPECT_EQ(buffer->GetPosition(&play, &write), DS_OK);
    // After 2500 frames, two and a half rounds, the play position is frame 500, or byte 2000. The
    // write position is 513 frames ahead and wraps: (2000 + 2052) % 4000 = 52.
    EXPECT_EQ(play, 500 * 4u);
    EXPECT_EQ(write, (play + 513 * 4) % 4000);
    // Play does not rewind a running buffer: it goes on from frame 500, so the last frame, 999,
    // comes out as frame 499, and silence follows.
    EXPECT_EQ(buffer->Play(0), DS_OK);  // without looping
    output = device.Play(600);
    EXPECT_NEAR(output[499 * 2], noise[999 * 2] / 32768.0, 1e-6);
    EXPECT_EQ(output[500 * 2], 0);
    EXPECT_EQ(buffer->GetStatus(&status), DS_OK);
    EXPECT_EQ(status, 0u);
    // The duplicate shares the samples, but has its own volume and pan.
    device.Write(buffer, 1000 * 4 - 8, {100, 200, 300, 400, 500, 600});
    // The 12 bytes written at 3992 wrap: 100 to 400 fill the last two frames, while 500 and 600
    // become frame 0, which the copy plays first. Volume counts in hundredths of a decibel, so
    // -602 halves the 600 on the right, and the pan silences the 500 on the left.
    EXPECT_EQ(copy->SetVolume(-602), DS_OK);
    EXPECT_EQ(copy->SetPan(DS_PAN_RIGHT), DS_OK);
    EXPECT_EQ(copy->Play(0), DS_OK);
    output = device.Play(2);
    EXPECT_NEAR(output[1], 600 / 32768.0 / 2, 1e-5);
    EXPECT_NEAR(output[0], 0, 1e-5);
    // Full volume is 0, and nothing above it is accepted.
    EXPECT_EQ(copy->SetVolume(1), DS_INVALID);
    EXPECT_EQ(copy->SetFrequency(50), DS_INVALID);
    EXPECT_EQ(buffer->Release(), 0u);
    EXPECT_EQ(copy->Release(), 0u);
}

// Deferred changes apply with the next commit.
TEST(DsDevice, PositionControlsLevelPanAndPitch) {
    Device device;
    // The tone is constant at half of full scale, so each output sample shows the gain times 0.5.
    const std::vector<i16> tone(RATE, 16384);
    DsBuffer * const buffer = device.Create(tone, 1, CAPS_3D | DS_CAPS_MUTE_BEYOND_MAX);
    buffer->Play(DS_PLAY_LOOPING);
    // Straight ahead, the 0.5 is split at constant power into 0.5 / sqrt(2) = 0.3536 for each
    // side. At distance 4 it falls to 0.5 / 4 = 0.125. At 50 it is beyond the maximum of 20 and
    // muted. At the listener itself it has no direction and counts as centred.
    const struct {
        Coord3f position;
        f64 left, right;
    } cases[] = {{{0, 0, 1}, 0.3536, 0.3536},
                 {{1, 0, 0}, 0, 0.5},
                 {{-4, 0, 0}, 0.125, 0},
                 {{0, 0, 50}, 0, 0},
                 {{0, 0, 0}, 0.3536, 0.3536}};
    DsBuffer3D params;
    params.maxDistance = 20;
    for (const auto & [position, left, right] : cases) {
        params.position = position;
        const std::vector<f32> oldOutput = device.Play(200);
        EXPECT_EQ(buffer->Set3DParameters(params, DS_DEFERRED), DS_OK);
        const std::vector<f32> still = device.Play(200);
        EXPECT_EQ(oldOutput.back(), still.back()) << "not yet";
        EXPECT_EQ(device.device->CommitDeferred(), DS_OK);
        // Lets the interpolation finish before the new level is measured.
        device.Play(200);
        const std::vector<f32> output = device.Play(100);
        EXPECT_NEAR(output[0], left, 0.001) << position.x << " " << position.z;
        EXPECT_NEAR(output[1], right, 0.001) << position.x << " " << position.z;
    }
    // The pan depends on the listener's direction, and an approaching sound has a higher pitch.
    DsListener listener;
    // Facing +x puts the sound at +z on the left. At distance 10, the left side gets 0.5 / 10 =
    // 0.05.
    listener.forward = {1, 0, 0};
    params.position = {0, 0, 10};
    params.velocity = {0, 0, -34};
    EXPECT_EQ(buffer->Set3DParameters(params), DS_OK);
    EXPECT_EQ(device.device->SetListener(listener), DS_OK);
    u32 from = 0, to = 0;
    buffer->GetPosition(&from, nullptr);
    const std::vector<f32> output = device.Play(9000);
    buffer->GetPosition(&to, nullptr);
    EXPECT_NEAR(output[16000], 0.05, 0.001);
    EXPECT_NEAR(output[16001], 0, 0.001);
    // The sound approaches at a tenth of the speed of sound, taken as 340, so its pitch rises by 1
    // / 0.9, and 9000 output frames use up 10000 of the buffer. Positions are in bytes, two for
    // each mono frame. The difference is valid only while the buffer does not loop in between.
    EXPECT_NEAR((to - from) / 2, 10000, 5);
    buffer->Release();
}

// A sound circling the listener passes each speaker in turn at constant power.
TEST(DsDevice, PanningCoversEverySpeaker) {
    // With 6 and 8 channels, channel 3 is the subwoofer. It has no direction, so the ring leaves
    // it out.
    const struct {
        u32 channels;
        AudioSpeakerMode speakers;
        std::vector<u32> ring;  // speaker channels clockwise from the front
    } cases[] = {{4, AUDIO_SPEAKERS_QUAD, {1, 3, 2, 0}},
                 {6, AUDIO_SPEAKERS_5POINT1, {2, 1, 5, 4, 0}},
                 {8, AUDIO_SPEAKERS_7POINT1, {2, 1, 7, 5, 4, 6, 0}}};
    for (const auto & [channels, speakers, ring] : cases) {
        Device device({}, channels);
        const std::vector<i16> tone(RATE, 16384);
        DsBuffer * const buffer = device.Create(tone, 1, CAPS_3D);
        EXPECT_EQ(device.device->GetSpeakers(), speakers);
        buffer->Play(DS_PLAY_LOOPING);
        std::vector<u32> passed;
        const auto hear = [&](f32 degrees) {
            DsBuffer3D params;
            params.position = {std::sin(degrees / 57.29578f), 0, std::cos(degrees / 57.29578f)};
            buffer->Set3DParameters(params);
            device.Play(200);
            const std::vector<f32> output = device.Play(1);
            f64 power = 0;
            for (const f32 level : output) power += f64{level} * level;
            EXPECT_NEAR(std::sqrt(power), 0.5, 0.001) << degrees;
            return output;
        };
        for (u32 degrees = 0; degrees < 360; degrees += 5) {
            const std::vector<f32> output = hear(static_cast<f32>(degrees));
            const u32 loudest =
                static_cast<u32>(std::max_element(output.begin(), output.end()) - output.begin());
            // Above 0.499 the sound comes from practically one speaker. Halfway between two, each
            // has only 0.3536, and nothing is added. The comparison with the ring thus also fails
            // if a speaker is missed or passed twice.
            if (output[loudest] > 0.499f) passed.push_back(loudest);
        }
        EXPECT_EQ(passed, ring);
        // In stereo there is no speaker behind, so a sound at 180 degrees is centred like one in
        // front.
        device.device->SetSpeakers(AUDIO_SPEAKERS_STEREO);
        const std::vector<f32> two = hear(180);
        EXPECT_NEAR(two[0], 0.3536, 0.001);
        EXPECT_NEAR(two[1], 0.3536, 0.001);
        buffer->Release();
    }
}

// Occlusion is interpolated like other levels.
TEST(DsDevice, OcclusionChangesWithoutClick) {
    Device device;
    const std::vector<i16> tone(RATE, 16384);
    DsBuffer * const buffer = device.Create(tone, 1, CAPS_3D | DS_CAPS_HARDWARE);
    buffer->Play(DS_PLAY_LOOPING);
    device.Play(300);
    ReverbChannelProperties wall;
    // This is -20 decibels, a factor of 0.1, which takes each side from 0.3536 to 0.03536.
    wall.direct = -2000;
    EXPECT_EQ(buffer->SetProperty(EAX3_BUFFER, EAX_ALL, &wall, sizeof(wall)), DS_OK);
    const std::vector<f32> output = device.Play(300);
    // Compares neighbouring frames of the left channel. The drop of 0.318 in steps below 0.01
    // needs at least 32 frames, and has to be over within the 300 played.
    for (u32 i = 1; i < 300; ++i) ASSERT_LT(std::abs(output[i * 2] - output[i * 2 - 2]), 0.01f) << i;
    EXPECT_NEAR(output[598], 0.03536, 0.001);
    buffer->Release();
}

TEST(DsDevice, ReverbAndOcclusionProperties) {
    Device device;
    const std::vector<i16> noise = Noise(2000);
    DsBuffer * const buffer = device.Create(noise, 1, CAPS_3D | DS_CAPS_HARDWARE);
    EXPECT_TRUE(buffer->HasProperty(EAX3_LISTENER, EAX_ALL));
    EXPECT_FALSE(buffer->HasProperty(EAX4_CONTEXT, EAX_ALL)) << "this device is older";
    ReverbProperties hall;
    hall.environment = 1;
    hall.room = 0;
    hall.roomHf = 0;
    hall.decayTime = 3;
    const EaxReverb record = EaxToReverb(hall);
    EaxReverb back;
    EXPECT_EQ(buffer->SetProperty(EAX3_LISTENER, EAX_ALL, &record, sizeof(record)), DS_OK);
    EXPECT_EQ(buffer->GetProperty(EAX3_LISTENER, EAX_ALL, &back, sizeof(back)), DS_OK);
    EXPECT_EQ(std::memcmp(&record, &back, sizeof(back)), 0);
    buffer->Play(0);
    // Each call plays on from where the last one stopped, so the order of the calls matters. The
    // sum covers both channels but is divided by frames, so the results are only good for
    // comparison with each other.
    const auto loudness = [&](u32 frames) {
        f64 sum = 0;
        for (const f32 value : device.Play(frames)) sum += f64{value} * value;
        return std::sqrt(sum / frames);
    };
    // These are consecutive stretches of time: the 2000 frames of the buffer itself, the half
    // second after it, and the second after that.
    const f64 direct = loudness(2000), tail = loudness(RATE / 2), later = loudness(RATE);
    EXPECT_GT(tail, direct / 200) << "the room goes on";
    EXPECT_LT(later, tail);
    const i32 silent = -10000;
    buffer->SetProperty(EAX3_LISTENER, EAX3_LISTENER_ROOM, &silent, sizeof(silent));
    buffer->Play(0);
    // These frames still hold the dry noise, so their level is ignored. After them nothing may
    // sound, neither a new echo nor the rest of the old one.
    loudness(2000);
    EXPECT_EQ(loudness(2000), 0);
    ReverbChannelProperties wall;
    // The room is still silent, so only the occluded direct sound is left to hear.
    wall.occlusion = -3000;
    EXPECT_EQ(buffer->SetProperty(EAX3_BUFFER, EAX_ALL, &wall, sizeof(wall)), DS_OK);
    buffer->Play(0);
    EXPECT_LT(loudness(2000), direct / 2);
    buffer->Release();
}

TEST(DsDevice, LimitsBuffersAndReportsLostDevice) {
    Device device({2, 1, 3, false, false});
    const DsBufferDescription hardware = {CAPS_3D | DS_CAPS_HARDWARE, 64, {AUDIO_FORMAT_PCM16, 1, RATE, 0}};
    DsBuffer * one = nullptr;
    DsBuffer * two = nullptr;
    EXPECT_EQ(device.device->CreateBuffer(hardware, &one), DS_OK);
    EXPECT_EQ(device.device->CreateBuffer(hardware, &two), DS_OUT_OF_MEMORY);
    DsDeviceCaps caps;
    EXPECT_EQ(device.device->GetCaps(&caps), DS_OK);
    // The one hardware buffer took the only 3D place, which is why the second failed, while both
    // 2D places are still free.
    EXPECT_TRUE(caps.freeBuffers2d == 2 && caps.freeBuffers3d == 0 && caps.maxBuffers3d == 1);
    device.Lose(true);
    void * data;
    u32 bytes;
    EXPECT_EQ(one->Play(0), DS_NO_DRIVER);
    EXPECT_EQ(one->Lock(0, 8, &data, &bytes, nullptr, nullptr), DS_NO_DRIVER);
    device.device->Close();
    // Keeps the destructor from closing the device a second time.
    device.device = nullptr;
    EXPECT_EQ(one->Play(0), DS_NO_DRIVER) << "it outlives its device";
    EXPECT_EQ(one->Release(), 0u);
}

TEST(DsDevice, CaptureReturnsRecordedSamples) {
    Device device;
    const std::vector<i16> noise = Noise(1000);
    std::vector<f32> fed(noise.size());
    for (u32 i = 0; i < fed.size(); ++i) fed[i] = noise[i] / 32768.0f;
    // The ring holds 700 samples, so the first 300 of the 1000 fed are overwritten.
    DsCapture * const capture = DsDevice::OpenCapture(nullptr, {AUDIO_FORMAT_PCM16, 1, RATE, 0}, 700 * 2);
    ASSERT_NE(capture, nullptr);
    EXPECT_EQ(capture->Start(), DS_OK);
    HostAudioSimulateCapture(fed.data(), 1000, 1);
    u32 position = 0, bytes[2];
    void * data[2];
    EXPECT_EQ(capture->GetPosition(&position), DS_OK);
    // The 1000 samples went once round and 300 further, to byte 600, where the oldest remaining
    // sample lies.
    EXPECT_EQ(position, 600u);
    // Locks the whole ring from the oldest sample on: 800 bytes up to its end with samples 300 to
    // 699, then 600 bytes from its start with samples 700 to 999.
    EXPECT_EQ(capture->Lock(600, 1400, &data[0], &bytes[0], &data[1], &bytes[1]), DS_OK);
    EXPECT_EQ(std::memcmp(data[0], noise.data() + 300, 800), 0) << "the oldest";
    EXPECT_EQ(std::memcmp(data[1], noise.data() + 700, 600), 0) << "the newest";
    EXPECT_EQ(capture->Stop(), DS_OK);
    capture->Close();
}
