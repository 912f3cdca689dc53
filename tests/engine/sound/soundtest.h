// soundtest.h - fixture for sound engine tests: an archive of tones, a device that logs playback, and a test clock.
//
// Tone n lasts n * 10 frames of 1152 samples, so that the device can identify it by its length.
#pragma once
#include "base/archive/file.h"
#include "base/os/system/exetime.h"
#include "base/os/system/lock.h"
#include "base/rtl/owner.h"
#include "engine/sound/sndint.h"
#include "testlib/mp3reference.h"
#include "testlib/path.h"
#include "tools/compile/soundscript.h"
#include <atomic>
#include <cmath>
#include <set>

constexpr u32 TONES = 3, TONE_RATE = 44100, TONE_FRAMES = 10;
constexpr u32 FILE_TONE = 1000;  // tone n has the file ID FILE_TONE + n

struct RecordedSound : SndDeviceSound {
    u32 flags = 0;
    SndWaveFormat format = {};
    std::vector<u8> samples;
    SndPlayParams params;
    i32 volume = 0;
    u64 played = 0;  // bytes
    bool isPlaying = false;
    bool loops = false;
};

class RecordingDevice : public SndDevice {
public:
    bool Init() override {
        m_last = ExeTimeGetMs();  // sounds may start before the first update
        return !isFailing;
    }
    bool IsDeviceLost() override { return isLost; }
    void ClearDeviceLost() override { isLost = false; }
    void Update() override {
        const CritSectGuard guard(&lock);
        const u32 now = ExeTimeGetMs(), passed = now - m_last;
        m_last = now;
        for (RecordedSound * const sound : sounds)
            if (sound->isPlaying)
                Advance(sound,
                        u64{passed} * sound->format.samplesPerSecond / 1000 * sound->format.blockAlign);
    }
    SndDeviceSound * CreateSound(u32 flags, const SndWaveFormat & format, u32 bytes,
                                 const void * data) override {
        const CritSectGuard guard(&lock);
        auto * const sound = new RecordedSound;
        sound->flags = flags;
        sound->format = format;
        sound->samples.resize(bytes);
        if (data) std::memcpy(sound->samples.data(), data, bytes);
        ++created;
        sounds.insert(sound);
        return sound;
    }
    SndDeviceSound * DuplicateSound(SndDeviceSound * from) override {
        const CritSectGuard guard(&lock);
        const RecordedSound & original = *static_cast<RecordedSound *>(from);
        --created;
        return CreateSound(original.flags, original.format, static_cast<u32>(original.samples.size()),
                           original.samples.data());
    }
    void ReleaseSound(SndDeviceSound * sound) override {
        const CritSectGuard guard(&lock);
        if (--sound->references) return;
        sounds.erase(static_cast<RecordedSound *>(sound));
        delete sound;
    }
    bool LockSound(SndDeviceSound * sound, u32 offset, u32 bytes, SndRegions * regions) override {
        CritSectEnter(&lock);
        std::vector<u8> & samples = static_cast<RecordedSound *>(sound)->samples;
        const u32 first = std::min(bytes, static_cast<u32>(samples.size()) - offset);
        *regions = {samples.data() + offset, bytes > first ? samples.data() : nullptr, first, bytes - first};
        written += bytes;
        return true;
    }
    void UnlockSound(SndDeviceSound *, const SndRegions &) override { CritSectLeave(&lock); }
    void PlaySound(const SndPlayParams & params, const SndWaveFormat &, SndDeviceSound * sound) override {
        const CritSectGuard guard(&lock);
        RecordedSound & recorded = *static_cast<RecordedSound *>(sound);
        recorded.params = params;
        recorded.volume = params.effectiveVolume;
        recorded.played = 0;
        recorded.isPlaying = true;
        recorded.loops = params.flags & SND_LOOPING_MASK;
        plays += Describe(recorded) + "|";
    }
    bool IsPlaying(SndDeviceSound * sound) override {
        const CritSectGuard guard(&lock);
        return static_cast<RecordedSound *>(sound)->isPlaying;
    }
    bool GetPlayPosition(SndDeviceSound * sound, u32 * bytes) override {
        const CritSectGuard guard(&lock);
        const RecordedSound & recorded = *static_cast<RecordedSound *>(sound);
        *bytes = static_cast<u32>(recorded.played % recorded.samples.size());
        return true;
    }
    void StopLooping(SndDeviceSound * sound) override {
        const CritSectGuard guard(&lock);
        static_cast<RecordedSound *>(sound)->loops = false;
    }
    void SetSoundEnvironment(SndDeviceSound *, const SndSoundEnvironment & environment) override {
        occlusion = environment.occlusionLevel;
    }
    void SetVolume(SndDeviceSound * sound, i32 volume) override {
        const CritSectGuard guard(&lock);
        static_cast<RecordedSound *>(sound)->volume = std::max(volume, SND_SILENT);
    }

    static u32 GetTone(const RecordedSound & sound) {
        return static_cast<u32>((sound.samples.size() / 2304 + 2) / TONE_FRAMES);
    }
    // Example: "2 volume -602 pan -25 pitch 150 at 100 loop +30" for tone 2, started after 30 ms.
    std::string Describe(const RecordedSound & sound) const {
        const SndPlayParams & p = sound.params;
        std::string text = std::to_string(GetTone(sound));
        const auto add = [&](const char * name, f32 value) {
            text += std::string(" ") + name + " " + std::to_string(std::lround(value));
        };
        if (p.effectiveVolume) add("volume", static_cast<f32>(p.effectiveVolume));
        if (p.flags & SND_FLAG_PAN) add("pan", p.pan * 100);
        if (p.flags & SND_FLAG_PITCH) add("pitch", p.pitchScale * 100);
        if (p.flags & SND_FLAG_3D) add("at", p.position.x);
        if (p.flags & SND_FLAG_LOOPING) text += " loop";
        if (ExeTimeGetMs() != startMs) text += " +" + std::to_string(ExeTimeGetMs() - startMs);
        return text;
    }
    usize Count() {
        const CritSectGuard guard(&lock);
        return sounds.size();
    }
    // Returns the volume of each audible tone. Example: "1:0 2:-602 ".
    std::string GetAudible() {
        const CritSectGuard guard(&lock);
        std::set<std::string> soundNames;
        for (const RecordedSound * const sound : sounds)
            if (sound->isPlaying && sound->volume > SND_SILENT)
                soundNames.insert(std::to_string(GetTone(*sound)) + ":" + std::to_string(sound->volume) +
                                  " ");
        std::string text;
        for (const std::string & name : soundNames) text += name;
        return text;
    }

    CritSect lock;
    std::set<RecordedSound *> sounds;
    std::string plays;
    u32 startMs = 0;
    std::atomic<u32> created = 0;  // excluding duplicates
    std::atomic<u64> written = 0;
    std::vector<u8> playedSamples;  // samples of played streams
    bool isFailing = false;
    bool isLost = false;
    i32 occlusion = 0;  // last value set for any sound

private:
    void Advance(RecordedSound * sound, u64 bytes) {
        const u64 size = sound->samples.size();
        for (u64 end = sound->played + bytes; sound->played < end && sound->isPlaying;) {
            const u64 offset = sound->played % size, count = std::min(end - sound->played, size - offset);
            if (sound->params.flags & SND_FLAG_STREAMING)
                playedSamples.insert(playedSamples.end(), sound->samples.begin() + static_cast<i64>(offset),
                                     sound->samples.begin() + static_cast<i64>(offset + count));
            sound->played += count;
            if (offset + count == size) sound->isPlaying = sound->loops;
        }
    }
    u32 m_last = 0;
};

inline std::vector<u8> EncodeTone(f32 seconds, f32 pitch,
                                  Mp3EncodeOptions options = {44100, 1, MONO, 64, vbr_off, false}) {
    std::vector<f32> samples(static_cast<usize>(seconds * static_cast<f32>(options.rate)));
    for (usize i = 0; i < samples.size(); ++i)
        samples[i] = 0.5f * std::sin(static_cast<f32>(i) * pitch * 6.2832f / static_cast<f32>(options.rate));
    return Mp3Encode(options, samples, samples);
}

class SoundTest : public testing::Test {
protected:
    static inline RecordingDevice s_device;
    static inline std::atomic<u32> s_now = 1000;

    void SetUp() override {
        static const ExeTimeSource CLOCK = {[] { return s_now.load(); }, [] { return u64{1}; },
                                            [] { return u64{s_now}; }, 1000};
        ExeTimeSetSource(&CLOCK);
        m_archive =
            FileOpenArchive(ToProgramPath(m_folder.File("Qv.dat")).c_str(), FILE_OPEN_READ | FILE_OPEN_WRITE);
        ASSERT_NE(m_archive, nullptr);
        FileSetDefaultArchive(m_archive);
        for (u32 i = 1; i <= TONES; ++i) {
            const f32 frames = static_cast<f32>(i * TONE_FRAMES - 1);
            Write(FILE_TONE + i, EncodeTone(frames * 1152 / TONE_RATE, 440 * static_cast<f32>(i)));
        }
        for (u32 type = 0; type < SND_NUM_TYPES; ++type) SndSetVolume(static_cast<SndType>(type), 1);
    }
    void TearDown() override {
        SndDestroy();
        EXPECT_EQ(SndGetStat(SND_STAT_CACHE_BYTES), 0u);
        EXPECT_EQ(s_device.Count(), 0u) << "sounds of the device are left";
        s_device.plays.clear();
        s_device.playedSamples.clear();
        FileSetDefaultArchive(nullptr);
        HandleCloseSafe(m_archive);
        ExeTimeSetSource(nullptr);
    }

    void Start(const char * categories = "[default]\nMaxSounds=300\nMinSounds=300\n") {
        TestWriteFile(m_folder.File("categories.ini"), categories, strlen(categories));
        SndLoadCategories(ToProgramPath(m_folder.File("categories.ini")).c_str());
        SndSetDeviceType(m_deviceType);
        SndInit(1);
        s_device.startMs = ExeTimeGetMs();
    }

    void Write(u32 fileId, const std::vector<u8> & data) {
        const HandleOwner<HFile> file = FileOpenArchiveId(m_archive, fileId, 0, FILE_OPEN_WRITE);
        ASSERT_TRUE(FileWrite(file, data.data(), static_cast<u32>(data.size())));
    }
    void WriteScript(u32 fileId, const std::string & text) {
        std::string files;
        for (u32 i = 1; i <= TONES; ++i)
            files += "file tone" + std::to_string(i) + " " + std::to_string(FILE_TONE + i) + "\n";
        const SoundScript script = SoundScriptCompile(files + text);
        ASSERT_EQ(script.error, "");
        Write(fileId, script.image);
    }
    static std::u16string GetPath(u32 fileId) {
        char16_t path[FILE_ID_MAX_PATH];
        FileIdToPath(fileId, path);
        return path;
    }

    static void AdvanceTime(u32 ms, u32 step = 10) {
        for (u32 passed = 0; passed < ms; passed += step) {
            s_now += step;
            SndUpdate();
        }
    }
    // Updates until the condition holds. The test clock stands still meanwhile.
    static bool UpdateUntil(const std::function<bool()> & condition) {
        return TestUntil([&] {
            SndUpdate();
            return condition();
        });
    }
    // Decodes each tone in every variant, so that later sounds start without delay.
    void DecodeAll() {
        const u32 oldCreated = s_device.created;
        u32 count = 0;
        for (u32 tone = 1; tone <= TONES; ++tone)
            for (const u32 loop : {0u, SND_FLAG_LOOPING})
                for (const u32 pitch : {0u, SND_FLAG_PITCH})
                    for (const u32 placementFlag : {0u, SND_FLAG_PAN, SND_FLAG_3D}) {
                        SndPlayRequest request;
                        request.flags = SND_TYPE_DIALOG | loop | pitch | placementFlag;
                        m_decoding.push_back(SndPlayWithParams(GetPath(FILE_TONE + tone).c_str(), &request));
                        ++count;
                    }
        ASSERT_TRUE(UpdateUntil(
            [&] { return SndGetStat(SND_STAT_DECODES) == 0 && s_device.created >= oldCreated + count; }));
        for (const HSound sound : std::exchange(m_decoding, {})) {
            SndSoundStop(sound, 0);
            HandleClose(sound);
        }
        s_device.plays.clear();
        s_device.startMs = ExeTimeGetMs();
    }

    SndDeviceType m_deviceType = SND_DEVICE_MUTE;
    TestFolder m_folder;
    HArchive m_archive = nullptr;
    std::vector<HSound> m_decoding;
};
