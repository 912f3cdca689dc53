#include "base/os/system/exetime.h"
#include "base/os/system/lock.h"
#include "base/rtl/list.h"
#include "engine/sound/device/snddevice.h"
#include <algorithm>
#include <vector>

struct MuteSound : SndDeviceSound {
    TLink link;
    SndWaveFormat format;
    bool playing = false;
    bool loops = false;
    u32 position = 0;
    std::vector<u8> samples;  // nobody hears them, but a stream writes them
};

class MuteDevice : public SndDevice {
public:
    bool Init() override {
        m_last = ExeTimeGetMs();
        return true;
    }

    SndDeviceSound * CreateSound(u32 flags, const SndWaveFormat & format, u32 bytes, const void *) override {
        if (!VERIFY(bytes)) return nullptr;
        MuteSound * const sound = new MuteSound;
        sound->format = format;
        sound->loops = flags & SND_LOOPING_MASK;
        sound->samples.resize(bytes);
        const CritSectGuard guard(&m_lock);
        m_sounds.LinkTail(sound);
        return sound;
    }

    SndDeviceSound * DuplicateSound(SndDeviceSound * sound) override {
        const MuteSound & from = *static_cast<MuteSound *>(sound);
        const CritSectGuard guard(&m_lock);
        return CreateSound(from.loops ? SND_FLAG_LOOPING : 0, from.format,
                           static_cast<u32>(from.samples.size()), nullptr);
    }

    void ReleaseSound(SndDeviceSound * sound) override {
        const CritSectGuard guard(&m_lock);
        if (!--sound->references) delete static_cast<MuteSound *>(sound);
    }

    bool LockSound(SndDeviceSound * sound, u32 offset, u32 bytes, SndRegions * regions) override {
        std::vector<u8> & samples = static_cast<MuteSound *>(sound)->samples;
        const u32 size = static_cast<u32>(samples.size());
        if (!VERIFY(offset < size && bytes <= size)) return false;
        const u32 first = std::min(bytes, size - offset);
        *regions = {samples.data() + offset, bytes > first ? samples.data() : nullptr, first, bytes - first};
        return true;
    }

    void PlaySound(const SndPlayParams &, const SndWaveFormat &, SndDeviceSound * sound) override {
        const CritSectGuard guard(&m_lock);
        static_cast<MuteSound *>(sound)->position = 0;
        static_cast<MuteSound *>(sound)->playing = true;
    }
    bool IsPlaying(SndDeviceSound * sound) override {
        const CritSectGuard guard(&m_lock);
        return static_cast<MuteSound *>(sound)->playing;
    }
    bool GetPlayPosition(SndDeviceSound * sound, u32 * bytes) override {
        const CritSectGuard guard(&m_lock);
        *bytes = static_cast<MuteSound *>(sound)->position;
        return true;
    }
    void StopLooping(SndDeviceSound * sound) override {
        const CritSectGuard guard(&m_lock);
        static_cast<MuteSound *>(sound)->loops = false;
    }

    void Update() override {
        const CritSectGuard guard(&m_lock);
        const u32 now = ExeTimeGetMs(), elapsed = static_cast<u32>(std::max(ExeTimeDiff(now, m_last), 0));
        m_last = now;
        for (MuteSound * const sound : m_sounds) {
            if (!sound->playing) continue;
            const u32 size = static_cast<u32>(sound->samples.size());
            const u64 align = std::max<u64>(sound->format.blockAlign, 1);
            const u64 position =
                sound->position + u64{sound->format.samplesPerSecond} * elapsed / 1000 * align;
            sound->playing = sound->loops || position < size;
            sound->position = static_cast<u32>(position < size ? position
                                               : sound->loops  ? position % size
                                                               : size - 1);
        }
    }

private:
    CritSect m_lock;
    TList<MuteSound, &MuteSound::link> m_sounds;
    u32 m_last = 0;
};

SndDevice * SndMuteDevice() {
    static MuteDevice device;
    return &device;
}
