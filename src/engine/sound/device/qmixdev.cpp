#include "base/os/system/lock.h"
#include "base/rtl/log.h"
#include "engine/sound/device/snddevice.h"
#include "qmix/qmix.h"
#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>
#include <vector>

constexpr u32 MAX_CHANNELS = 128, BLOCK_SAMPLES = 1024;
constexpr f32 UNITS_PER_METRE = 0.0254f;  // the unit of the world is an inch

struct MixerSound : SndDeviceSound {
    std::shared_ptr<AudioSound> samples;  // shared with its duplicates
    AudioChannel channel = AUDIO_NO_CHANNEL;
};

static MixerSound & ToMixerSound(SndDeviceSound * sound) { return *static_cast<MixerSound *>(sound); }

class MixerDevice : public SndDevice {
public:
    bool Init() override {
        const CritSectGuard guard(&m_lock);
        if (AudioSystemCreate(&m_system) == RESULT_OK && InitSystem()) {
            u32 driverCount = 0;
            AudioSystemGetDriverCount(m_system, &driverCount);
            SndDeviceReport(*this, driverCount, nullptr);
            m_isErrorLogged = false;
            return true;
        }
        if (!std::exchange(m_isErrorLogged, true)) LogMsg(LOG_ERROR, "Unable to initialize QMix.");
        Shutdown();
        return false;
    }

    void Shutdown() override {
        const CritSectGuard guard(&m_lock);
        if (m_system) AudioSystemRelease(m_system);
        m_system = nullptr;
    }

    void Update() override {
        const CritSectGuard guard(&m_lock);
        m_isLost = m_system && AudioSystemUpdate(m_system) == RESULT_DRIVER_CALL_FAILED;
    }
    bool IsDeviceLost() override { return m_isLost; }
    void ClearDeviceLost() override { m_isLost = false; }

    SndDeviceSound * CreateSound(u32 flags, const SndWaveFormat & format, u32 bytes,
                                 const void * data) override {
        const CritSectGuard guard(&m_lock);
        if (!m_system) return nullptr;
        const std::vector<u8> silence(data ? 0 : bytes);
        AudioExtraInfo info;
        info.length = bytes;
        info.channels = format.channels;
        info.frequency = format.samplesPerSecond;
        info.format = AUDIO_FORMAT_PCM16;
        const u32 mode = AUDIO_RAW | AUDIO_MEMORY | AUDIO_SOFTWARE |
                         (flags & SND_FLAG_3D ? AUDIO_3D : AUDIO_2D) |
                         (flags & SND_LOOPING_MASK ? AUDIO_LOOP_NORMAL : AUDIO_LOOP_OFF);
        AudioSound * samples = nullptr;
        if (AudioSystemCreateSound(m_system, data ? data : silence.data(), mode, &info, &samples) !=
            RESULT_OK)
            return nullptr;
        MixerSound * const sound = new MixerSound;
        sound->samples.reset(samples, AudioSoundRelease);
        return sound;
    }

    SndDeviceSound * DuplicateSound(SndDeviceSound * original) override {
        const CritSectGuard guard(&m_lock);
        MixerSound * const duplicate = new MixerSound;
        duplicate->samples = ToMixerSound(original).samples;
        return duplicate;
    }

    void ReleaseSound(SndDeviceSound * sound) override {
        const CritSectGuard guard(&m_lock);
        if (--sound->references) return;
        if (ToMixerSound(sound).channel) AudioChannelStop(ToMixerSound(sound).channel);
        delete &ToMixerSound(sound);
    }

    bool LockSound(SndDeviceSound * sound, u32 offset, u32 bytes, SndRegions * regions) override {
        const CritSectGuard guard(&m_lock);
        return AudioSoundLock(ToMixerSound(sound).samples.get(), offset, bytes, &regions->data1,
                              &regions->data2, &regions->bytes1, &regions->bytes2) == RESULT_OK;
    }
    void UnlockSound(SndDeviceSound * sound, const SndRegions & regions) override {
        const CritSectGuard guard(&m_lock);
        AudioSoundUnlock(ToMixerSound(sound).samples.get(), regions.data1, regions.data2, regions.bytes1,
                         regions.bytes2);
    }

    void PlaySound(const SndPlayParams & params, const SndWaveFormat & format,
                   SndDeviceSound * sound) override {
        const CritSectGuard guard(&m_lock);
        AudioChannel & channel = ToMixerSound(sound).channel;
        if (!m_system) return;
        if (channel) AudioChannelStop(channel);
        // Starts paused, so that the settings below apply from the first sample on.
        if (AudioSystemPlaySound(m_system, AUDIO_ANY_CHANNEL, ToMixerSound(sound).samples.get(), true,
                                 &channel) != RESULT_OK)
            return;
        SetVolume(sound, params.effectiveVolume);
        if (params.flags & SND_LOOPING_MASK) AudioChannelSetLoopCount(channel, AUDIO_LOOP_FOREVER);
        if (params.flags & SND_FLAG_PAN) SetPan(sound, params.pan);
        if (params.flags & SND_FLAG_PITCH)
            AudioChannelSetFrequency(channel, static_cast<f32>(format.samplesPerSecond) * params.pitchScale);
        if (params.flags & SND_FLAG_3D) {
            const f32 scale = params.flags & SND_FLAG_SCALE ? params.distanceScale : m_defaultScale;
            AudioChannelSet3DMinMaxDistance(channel, m_minDistanceFactor * scale,
                                            m_maxDistanceFactor * scale);
            SetPosition(sound, params.position);
        }
        AudioChannelSetPaused(channel, false);
    }

    bool IsPlaying(SndDeviceSound * sound) override {
        const CritSectGuard guard(&m_lock);
        bool isPlaying = false;
        return ToMixerSound(sound).channel &&
               AudioChannelIsPlaying(ToMixerSound(sound).channel, &isPlaying) == RESULT_OK && isPlaying;
    }
    bool GetPlayPosition(SndDeviceSound * sound, u32 * positionBytes) override {
        const CritSectGuard guard(&m_lock);
        return ToMixerSound(sound).channel &&
               AudioChannelGetPosition(ToMixerSound(sound).channel, positionBytes, AUDIO_UNIT_PCM_BYTES) ==
                   RESULT_OK;
    }
    void StopLooping(SndDeviceSound * sound) override {
        const CritSectGuard guard(&m_lock);
        AudioChannelSetLoopCount(ToMixerSound(sound).channel, 0);
    }
    void SetVolume(SndDeviceSound * sound, i32 volume) override {
        const CritSectGuard guard(&m_lock);
        volume = std::clamp(volume, SND_SILENT, 0);  // millibels
        AudioChannelSetVolume(ToMixerSound(sound).channel,
                              volume > SND_SILENT ? std::pow(10.0f, static_cast<f32>(volume) / 2000) : 0);
    }
    void SetPan(SndDeviceSound * sound, f32 pan) override {
        const CritSectGuard guard(&m_lock);
        AudioChannelSetPan(ToMixerSound(sound).channel, pan);
    }
    void SetFrequency(SndDeviceSound * sound, u32 hertz) override {
        const CritSectGuard guard(&m_lock);
        AudioChannelSetFrequency(ToMixerSound(sound).channel, static_cast<f32>(hertz));
    }
    void SetPosition(SndDeviceSound * sound, const Coord3f & position) override {
        const CritSectGuard guard(&m_lock);
        const Coord3f noVelocity = {};
        AudioChannelSet3DAttributes(ToMixerSound(sound).channel, &position, &noVelocity);
    }

    void UpdateListener(const Coord3f & position, const Coord3f & forward) override {
        const CritSectGuard guard(&m_lock);
        constexpr u32 ONLY_LISTENER = 0;
        const Coord3f noVelocity = {}, up = {0, 0, -1};
        if (m_system)
            AudioSystemSet3DListener(m_system, ONLY_LISTENER, &position, &noVelocity, &forward, &up);
    }
    void Set3dSettings(f32 rolloff, f32 minDistanceFactor, f32 maxDistanceFactor, f32 defaultScale) override {
        const CritSectGuard guard(&m_lock);
        constexpr f32 DOPPLER_SCALE = 1;
        m_minDistanceFactor = minDistanceFactor;
        m_maxDistanceFactor = maxDistanceFactor;
        m_defaultScale = defaultScale;
        if (m_system) AudioSystemSet3DSettings(m_system, DOPPLER_SCALE, UNITS_PER_METRE, rolloff);
    }

    void SetForceStereo(bool isOn) override { m_forceStereo = isOn; }
    u32 Get2dChannelCount() override { return m_channels2d; }
    u32 Get3dChannelCount() override { return m_channels3d; }
    u32 GetSpeakerMode() override { return m_speakerMode; }

private:
    bool InitSystem() {
        constexpr u32 DEFAULT_DRIVER = 0;
        u32 caps = 0;
        AudioSpeakerMode speakers = AUDIO_SPEAKERS_STEREO;
        constexpr u32 MODE_OFFSET = u32{AUDIO_SPEAKERS_SURROUND} - u32{SND_SPEAKERS_SURROUND};
        if (SndGetGlobalVar(SND_VAR_WINMM))
            AudioSystemSelectOutput(m_system, AUDIO_OUTPUT_WINMM);  // the default is the system output
        else if (SndGetGlobalVar(SND_VAR_ASIO))
            AudioSystemSelectOutput(m_system, AUDIO_OUTPUT_ASIO);
        if (AudioSystemGetDriverCaps(m_system, DEFAULT_DRIVER, &caps, nullptr, nullptr, &speakers) !=
            RESULT_OK)
            return false;
        m_speakerMode = speakers >= AUDIO_SPEAKERS_SURROUND && speakers <= AUDIO_SPEAKERS_7POINT1
                            ? speakers - MODE_OFFSET
                            : u32{SND_SPEAKERS_STEREO};
        AudioSystemSetSoftwareChannels(m_system, MAX_CHANNELS);
        AudioSystemSetSpeakerMode(m_system, m_forceStereo ? AUDIO_SPEAKERS_STEREO : speakers);
        // A higher quality has a lower latency.
        static constexpr u32 BLOCK_COUNTS[SND_NUM_QUALITIES] = {8, 8, 6, 4, 4};
        constexpr u32 FAST_BLOCK_COUNT = 4, SAFE_BLOCK_COUNT = 10;
        u32 blocks = BLOCK_COUNTS[std::min(SndGetQuality(), SND_NUM_QUALITIES - 1)];
        if (SndGetGlobalVar(SND_VAR_FAST_BUFFER)) blocks = FAST_BLOCK_COUNT;
        if (caps & AUDIO_CAPS_EMULATED || SndGetGlobalVar(SND_VAR_WINMM)) blocks = SAFE_BLOCK_COUNT;
        AudioSystemSetMixBuffer(m_system, BLOCK_SAMPLES, blocks);
        // This device uses no streams of the mixer, so a thread for them would only wake the CPU needlessly.
        if (AudioSystemInit(m_system, MAX_CHANNELS, AUDIO_INIT_STREAMS_BY_UPDATE, nullptr) != RESULT_OK)
            return false;
        return AudioSystemGetHardwareChannels(m_system, &m_channels2d, &m_channels3d, nullptr) == RESULT_OK;
    }

    CritSect m_lock;
    AudioSystem * m_system = nullptr;
    f32 m_minDistanceFactor = 0.15f;
    f32 m_maxDistanceFactor = 15;
    f32 m_defaultScale = 600;
    bool m_isLost = false;
    bool m_isErrorLogged = false;
    bool m_forceStereo = false;
    u32 m_speakerMode = 0;
    u32 m_channels2d = 0;
    u32 m_channels3d = 0;
};

SndDevice * SndMixerDevice() {
    static MixerDevice device;
    return &device;
}
