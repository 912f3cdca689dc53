#include "base/os/system/exetime.h"
#include "engine/sound/device/snddevice.h"
#include "host/audio/audio.h"
#include "testlib/test.h"
#include <cstdlib>
#include <cstring>

static constexpr SndWaveFormat MONO = {SND_FORMAT_PCM, 1, 10000, 20000, 2, 16, 0};

static u32 s_now;

TEST(SndDevice, MuteDeviceSimulatesPlayback) {
    ExeTimeSource source = {};
    source.ms = [] { return s_now; };
    source.utc = [] { return u64{0}; };
    source.counter = [] { return u64{0}; };
    ExeTimeSetSource(&source);
    SndDevice & device = *SndMuteDevice();
    ASSERT_TRUE(device.Init());
    const struct {
        u32 flags, ms, position;
        bool playing;
    } cases[] = {{0, 50, 1000, true}, {0, 150, 1999, false}, {SND_FLAG_TIMED, 150, 1000, true}};
    for (const auto & [flags, ms, position, playing] : cases) {
        SndDeviceSound * const sound = device.CreateSound(flags, MONO, 2000, nullptr);
        device.PlaySound({}, MONO, sound);
        s_now += ms;
        device.Update();
        u32 at = 0;
        EXPECT_TRUE(device.GetPlayPosition(sound, &at));
        EXPECT_EQ(at, position);
        EXPECT_EQ(device.IsPlaying(sound), playing);
        SndRegions regions;
        ASSERT_TRUE(device.LockSound(sound, 1500, 1000, &regions));
        EXPECT_TRUE(regions.bytes1 == 500 && regions.bytes2 == 500);
        device.UnlockSound(sound, regions);
        device.ReleaseSound(sound);
    }
    ExeTimeSetSource(nullptr);
    EXPECT_FALSE(SndNullDevice()->CreateSound(0, MONO, 2000, nullptr));
}

// The listener faces +y with -z up, so +x is on the right.
static void PlayAround(SndDevice & device) {
    HostAudioSimulation simulation = {};
    HostAudioSimulate(&simulation);
    EXPECT_FALSE(device.Init()) << "no output device";
    const HostAudioDevice speakers = {"Loudspeakers", {48000, 2}};
    simulation = {{&speakers, nullptr}, {1, 0}, 0, false};
    ASSERT_TRUE(device.Init());
    device.Set3dSettings(1, 0.3f, 100, 1080);
    device.UpdateListener({100, 100, 0}, {0, 1, 0});
    const std::vector<i16> samples(10000, 8000);
    SndDeviceSound * const original =
        device.CreateSound(SND_FLAG_3D | SND_FLAG_LOOPING, MONO, 20000, samples.data());
    SndDeviceSound * const sound = device.DuplicateSound(original);
    device.ReleaseSound(original);
    SndPlayParams params;
    params.flags = SND_FLAG_3D | SND_FLAG_LOOPING;
    params.position = {200, 100, 0};
    device.PlaySound(params, MONO, sound);
    f32 frames[2 * 512];
    const auto plays = [&](f32 left, f32 right) {
        return TestUntil([&] {
            device.Update();
            HostAudioSimulatePlay(frames, 512, 2);
            return std::abs(frames[1022] - left) < 0.005f && std::abs(frames[1023] - right) < 0.005f;
        });
    };
    constexpr f32 FULL = 8000 / 32768.0f;
    EXPECT_TRUE(plays(0, FULL)) << frames[1022] << " " << frames[1023];
    device.SetPosition(sound, {0, 100, 0});
    EXPECT_TRUE(plays(FULL, 0)) << frames[1022] << " " << frames[1023];
    device.SetVolume(sound, -602);
    EXPECT_TRUE(plays(FULL / 2, 0)) << frames[1022] << " " << frames[1023];
    device.StopLooping(sound);
    EXPECT_TRUE(plays(0, 0));
    EXPECT_TRUE(TestUntil([&] {
        device.Update();
        HostAudioSimulatePlay(frames, 512, 2);
        return !device.IsPlaying(sound);
    }));
    device.ReleaseSound(sound);
    device.Shutdown();
    HostAudioSimulate(nullptr);
}
TEST(SndDevice, MixerDevicePositionsSounds) { PlayAround(*SndMixerDevice()); }
TEST(SndDevice, DirectDevicePositionsSounds) { PlayAround(*SndDirectSoundDevice()); }

// With forced stereo, sounds behind the listener play on the front speakers.
TEST(SndDevice, ForcedStereoUsesFrontSpeakers) {
    const HostAudioDevice speakers = {"Loudspeakers", {48000, 6}};
    const HostAudioSimulation simulation = {{&speakers, nullptr}, {1, 0}, 0, false};
    HostAudioSimulate(&simulation);
    for (SndDevice * const device : {SndMixerDevice(), SndDirectSoundDevice()})
        for (const bool forced : {false, true}) {
            device->SetForceStereo(forced);
            ASSERT_TRUE(device->Init());
            EXPECT_EQ(device->GetSpeakerMode(), 3u) << "reports the real speakers";
            device->Set3dSettings(1, 0.3f, 100, 1080);
            device->UpdateListener({}, {0, 1, 0});
            const std::vector<i16> samples(10000, 8000);
            SndDeviceSound * const sound =
                device->CreateSound(SND_FLAG_3D | SND_FLAG_LOOPING, MONO, 20000, samples.data());
            SndPlayParams params;
            params.flags = SND_FLAG_3D | SND_FLAG_LOOPING;
            params.position = {0, -100, 0};
            device->PlaySound(params, MONO, sound);
            f32 six[6 * 512] = {}, two[2 * 512] = {};
            EXPECT_TRUE(TestUntil([&] {
                device->Update();
                HostAudioSimulatePlay(six, 512, 6);
                HostAudioSimulatePlay(two, 512, 2);
                const bool front = six[511 * 6] > 0.1f || two[1022] > 0.1f, back = six[511 * 6 + 4] > 0.1f;
                return forced ? front && !back : back && !front;
            })) << forced;
            device->ReleaseSound(sound);
            device->Shutdown();
            device->SetForceStereo(false);
        }
    HostAudioSimulate(nullptr);
}

// Compares short noise without reverb, with reverb, and behind a wall.
TEST(SndDevice, DirectDeviceAppliesReverbAndOcclusion) {
    const HostAudioDevice speakers = {"Loudspeakers", {44100, 2}};
    const HostAudioSimulation simulation = {{&speakers, nullptr}, {1, 0}, 0, false};
    HostAudioSimulate(&simulation);
    SndSetHardware3d(true);
    SndDevice & device = *SndDirectSoundDevice();
    ASSERT_TRUE(device.Init());
    EXPECT_EQ(device.GetEaxVersion(), 3u);
    constexpr SndWaveFormat FORMAT = {SND_FORMAT_PCM, 1, 44100, 88200, 2, 16, 0};
    std::vector<i16> hiss(4410);
    TestRandom random;
    for (i16 & sample : hiss) sample = static_cast<i16>(random.Below(20000) - 10000);
    SndDeviceSound * const original = device.CreateSound(SND_FLAG_3D, FORMAT, 8820, hiss.data());
    struct Energy {
        f64 during = 0, after = 0;
    };
    const auto play = [&](i32 roomLevel, i32 occlusion) {
        SndRoomEnvironment room = {};
        room.fields[SND_ROOM_LEVEL] = static_cast<f32>(roomLevel);
        room.fields[SND_ROOM_DECAY_TIME] = 2;
        room.fields[SND_ROOM_DECAY_HIGH] = 1;
        device.SetEnvironment(room);
        SndDeviceSound * const sound = device.DuplicateSound(original);
        SndPlayParams params;
        params.flags = SND_FLAG_3D;
        device.SetSoundEnvironment(sound, {0, occlusion});
        device.PlaySound(params, FORMAT, sound);
        Energy energy;
        for (u32 block = 0; block < 40; ++block) {
            f32 frames[2 * 441];
            HostAudioSimulatePlay(frames, 441, 2);
            for (const f32 sample : frames)
                (block < 10 ? energy.during : energy.after) += f64{sample} * f64{sample};
        }
        device.ReleaseSound(sound);
        return energy;
    };
    const Energy open = play(-10000, 0), hall = play(0, 0), behindWall = play(-10000, -2000);
    EXPECT_GT(open.during, 1);
    EXPECT_EQ(open.after, 0);
    EXPECT_GT(hall.after, open.during / 100) << "reverb tail";
    EXPECT_LT(behindWall.during, open.during / 4);
    device.ReleaseSound(original);
    device.Shutdown();
    SndSetHardware3d(false);
    HostAudioSimulate(nullptr);
}
