#include "base/os/system/exetime.h"
#include "base/os/system/lock.h"
#include "base/rtl/list.h"
#include "engine/sound/device/snddevice.h"
#include <algorithm>
#include <vector>

struct MuteSound : SndDeviceSound {
    TLink link;
    SndWaveFormat format;
    bool isPlaying = false;
    bool isLooping = false;
    u32 position = 0;
    std::vector<u8> samples;  // not audible, but streams write to them
};

class MuteDevice : public SndDevice {
public:
    bool Init() override {
        m_lastUpdateMs = ExeTimeGetMs();
        return true;
    }

    SndDeviceSound * CreateSound(u32 flags, const SndWaveFormat & format, u32 bytes, const void *) override {
        if (!VERIFY(bytes)) return nullptr;
        MuteSound * const sound = new MuteSound;
        sound->format = format;
        sound->isLooping = flags & SND_LOOPING_MASK;
        sound->samples.resize(bytes);
        const CritSectGuard guard(&m_lock);
        m_sounds.LinkTail(sound);
        return sound;
    }

    SndDeviceSound * DuplicateSound(SndDeviceSound * sound) override {
        const MuteSound & original = *static_cast<MuteSound *>(sound);
        const CritSectGuard guard(&m_lock);
        return CreateSound(original.isLooping ? SND_FLAG_LOOPING : 0, original.format,
                           static_cast<u32>(original.samples.size()), nullptr);
    }

    void ReleaseSound(SndDeviceSound * sound) override {
        const CritSectGuard guard(&m_lock);
        if (!--sound->references) delete static_cast<MuteSound *>(sound);
    }

    bool LockSound(SndDeviceSound * sound, u32 offset, u32 bytes, SndRegions * regions) override {
        std::vector<u8> & samples = static_cast<MuteSound *>(sound)->samples;
        const u32 sampleBytes = static_cast<u32>(samples.size());
        if (!VERIFY(offset < sampleBytes && bytes <= sampleBytes)) return false;
        const u32 firstBytes = std::min(bytes, sampleBytes - offset);
        *regions = {samples.data() + offset, bytes > firstBytes ? samples.data() : nullptr, firstBytes,
                    bytes - firstBytes};
        return true;
    }

    void PlaySound(const SndPlayParams &, const SndWaveFormat &, SndDeviceSound * sound) override {
        const CritSectGuard guard(&m_lock);
        static_cast<MuteSound *>(sound)->position = 0;
        static_cast<MuteSound *>(sound)->isPlaying = true;
    }
    bool IsPlaying(SndDeviceSound * sound) override {
        const CritSectGuard guard(&m_lock);
        return static_cast<MuteSound *>(sound)->isPlaying;
    }
    bool GetPlayPosition(SndDeviceSound * sound, u32 * positionBytes) override {
        const CritSectGuard guard(&m_lock);
        *positionBytes = static_cast<MuteSound *>(sound)->position;
        return true;
    }
    void StopLooping(SndDeviceSound * sound) override {
        const CritSectGuard guard(&m_lock);
        static_cast<MuteSound *>(sound)->isLooping = false;
    }

    void Update() override {
        const CritSectGuard guard(&m_lock);
        const u32 nowMs = ExeTimeGetMs(),
                  elapsedMs = static_cast<u32>(std::max(ExeTimeDiff(nowMs, m_lastUpdateMs), 0));
        m_lastUpdateMs = nowMs;
        for (MuteSound * const sound : m_sounds) {
            if (!sound->isPlaying) continue;
            const u32 sampleBytes = static_cast<u32>(sound->samples.size());
            const u64 blockBytes = std::max<u64>(sound->format.blockAlign, 1);
            const u64 position =
                sound->position + u64{sound->format.samplesPerSecond} * elapsedMs / 1000 * blockBytes;
            sound->isPlaying = sound->isLooping || position < sampleBytes;
            sound->position = static_cast<u32>(position < sampleBytes ? position
                                               : sound->isLooping     ? position % sampleBytes
                                                                      : sampleBytes - 1);
        }
    }

private:
    CritSect m_lock;
    TList<MuteSound, &MuteSound::link> m_sounds;
    u32 m_lastUpdateMs = 0;
};

SndDevice * SndMuteDevice() {
    static MuteDevice device;
    return &device;
}
