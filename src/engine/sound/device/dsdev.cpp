// The device that uses DirectSound buffers. It supports reverb and occlusion.
#include "base/rtl/log.h"
#include "engine/sound/sndint.h"
#include "qmix/dsound/dsmodel.h"
#include <algorithm>
#include <cstring>

using namespace qmix;

constexpr f32 UNITS_PER_METRE = 0.0254f;  // the unit of the world is an inch
constexpr u32 MAX_HARDWARE_SOUNDS = 256;

struct DirectSound : SndDeviceSound {
    explicit DirectSound(DsBuffer * newBuffer) : buffer(newBuffer) {}
    ~DirectSound() override { buffer->Release(); }
    bool HasCaps(u32 caps) const { return (buffer->GetDescription().caps & caps) == caps; }

    DsBuffer * buffer;
};

class DirectDevice : public SndDevice {
public:
    bool Init() override {
        m_device = DsDevice::Open(nullptr);  // the default device
        if (!m_device) return false;
        DsDeviceCaps caps = {};
        m_device->GetCaps(&caps);
        m_channels2d = caps.freeBuffers2d;
        m_channels3d = caps.freeBuffers3d;
        m_speakerMode =
            ToSpeakerMode(m_device->GetSpeakers());  // the system's setting, even if stereo is forced
        if (m_forceStereo) m_device->SetSpeakers(AUDIO_SPEAKERS_STEREO);
        DsDevice::GetName(HOST_AUDIO_PLAYBACK, 0, m_name, sizeof(m_name), nullptr);
        Set3dSettings(m_rolloff, m_minDistanceFactor, m_maxDistanceFactor, m_defaultScale);
        InitEax();
        SndDeviceReport(*this, DsDevice::GetCount(HOST_AUDIO_PLAYBACK), m_name);
        return true;
    }

    void Shutdown() override {
        if (m_reverbBuffer) m_reverbBuffer->Release();
        if (m_device) m_device->Close();
        m_reverbBuffer = nullptr;
        m_device = nullptr;
    }
    bool IsDeviceLost() override { return m_isLost; }
    void ClearDeviceLost() override { m_isLost = false; }

    SndDeviceSound * CreateSound(u32 flags, const SndWaveFormat & format, u32 bytes,
                                 const void * data) override {
        const bool isHardware = flags & SND_FLAG_STREAMING && SndGetHardwareMode() == SND_HARDWARE_FULL;
        u32 caps = DS_CAPS_GLOBAL_FOCUS | DS_CAPS_VOLUME | (isHardware ? DS_CAPS_HARDWARE : DS_CAPS_SOFTWARE);
        if (flags & SND_FLAG_STREAMING) caps |= DS_CAPS_EXACT_POSITION;
        if (flags & SND_FLAG_PITCH) caps |= DS_CAPS_FREQUENCY;
        if (flags & SND_FLAG_3D)
            caps |= DS_CAPS_3D | DS_CAPS_MUTE_BEYOND_MAX;
        else if (flags & SND_FLAG_PAN)
            caps |= DS_CAPS_PAN;
        DirectSound * const sound = CreateFromDescription(
            {caps, bytes, {AUDIO_FORMAT_PCM16, format.channels, format.samplesPerSecond, 0}});
        if (!sound || !data) return sound;
        SndRegions regions;
        if (!LockSound(sound, 0, bytes, &regions)) {
            ReleaseSound(sound);
            return nullptr;
        }
        std::memcpy(regions.data1, data, regions.bytes1);
        UnlockSound(sound, regions);
        return sound;
    }

    // Hardware buffers cannot share samples with software buffers, so the samples are copied.
    SndDeviceSound * DuplicateSound(SndDeviceSound * sound) override {
        const DirectSound & original = ToDirectSound(sound);
        const SndHardwareMode mode = SndGetHardwareMode();
        const bool useHardware =
            mode == SND_HARDWARE_FULL || (mode == SND_HARDWARE_PARTIAL && original.HasCaps(DS_CAPS_3D));
        if (useHardware && m_hardwareCount < MAX_HARDWARE_SOUNDS)
            if (SndDeviceSound * const copy = CopyToHardware(sound)) return copy;
        if (mode == SND_HARDWARE_FULL) return nullptr;
        DsBuffer * buffer = nullptr;
        return CheckResult(m_device->DuplicateBuffer(original.buffer, &buffer)) ? new DirectSound(buffer)
                                                                                : nullptr;
    }

    void ReleaseSound(SndDeviceSound * sound) override {
        if (--sound->references) return;
        if (ToDirectSound(sound).HasCaps(DS_CAPS_HARDWARE)) --m_hardwareCount;
        delete sound;
    }

    bool LockSound(SndDeviceSound * sound, u32 offset, u32 bytes, SndRegions * regions) override {
        DsBuffer & buffer = *ToDirectSound(sound).buffer;
        const auto tryLock = [&] {
            return buffer.Lock(offset, bytes, &regions->data1, &regions->bytes1, &regions->data2,
                               &regions->bytes2);
        };
        DsResult result = tryLock();
        if (result == DS_BUFFER_LOST && buffer.Restore() == DS_OK) result = tryLock();
        return CheckResult(result);
    }
    void UnlockSound(SndDeviceSound * sound, const SndRegions & regions) override {
        ToDirectSound(sound).buffer->Unlock(regions.data1, regions.bytes1, regions.data2, regions.bytes2);
    }

    void PlaySound(const SndPlayParams & params, const SndWaveFormat & format,
                   SndDeviceSound * sound) override {
        SetVolume(sound, params.effectiveVolume);
        if (params.flags & SND_FLAG_PAN) SetPan(sound, params.pan);
        if (params.flags & SND_FLAG_PITCH)
            SetFrequency(sound,
                         static_cast<u32>(static_cast<f32>(format.samplesPerSecond) * params.pitchScale));
        if (params.flags & SND_FLAG_3D) {
            const f32 scale = params.flags & SND_FLAG_SCALE ? params.distanceScale : m_defaultScale;
            DsBuffer3D buffer3d;
            buffer3d.position = params.position;
            buffer3d.minDistance = m_minDistanceFactor * scale;
            buffer3d.maxDistance = m_maxDistanceFactor * scale;
            ToDirectSound(sound).buffer->Set3DParameters(buffer3d);
        }
        CheckResult(ToDirectSound(sound).buffer->SetPosition(0));
        CheckResult(ToDirectSound(sound).buffer->Play(params.flags & SND_LOOPING_MASK ? DS_PLAY_LOOPING : 0));
    }
    bool IsPlaying(SndDeviceSound * sound) override {
        u32 status = 0;
        return CheckResult(ToDirectSound(sound).buffer->GetStatus(&status)) && status & DS_STATUS_PLAYING;
    }
    bool GetPlayPosition(SndDeviceSound * sound, u32 * positionBytes) override {
        return CheckResult(ToDirectSound(sound).buffer->GetPosition(positionBytes, nullptr));
    }
    void StopLooping(SndDeviceSound * sound) override { CheckResult(ToDirectSound(sound).buffer->Play(0)); }
    void SetVolume(SndDeviceSound * sound, i32 volume) override {
        ToDirectSound(sound).buffer->SetVolume(std::clamp(volume, SND_SILENT, 0));
    }
    void SetPan(SndDeviceSound * sound, f32 pan) override {
        ToDirectSound(sound).buffer->SetPan(static_cast<i32>(std::clamp(pan, -1.0f, 1.0f) * DS_PAN_RIGHT));
    }
    void SetFrequency(SndDeviceSound * sound, u32 hertz) override {
        ToDirectSound(sound).buffer->SetFrequency(hertz);
    }
    void SetPosition(SndDeviceSound * sound, const Coord3f & position) override {
        DsBuffer3D buffer3d;
        if (!ToDirectSound(sound).HasCaps(DS_CAPS_3D) ||
            ToDirectSound(sound).buffer->Get3DParameters(&buffer3d) != DS_OK)
            return;
        buffer3d.position = position;
        ToDirectSound(sound).buffer->Set3DParameters(buffer3d);
    }

    void UpdateListener(const Coord3f & position, const Coord3f & forward) override {
        DsListener listener;
        m_device->GetListener(&listener);
        listener.position = position;
        listener.forward = forward;
        listener.up = {0, 0, -1};
        CheckResult(m_device->SetListener(listener));
    }
    void Set3dSettings(f32 rolloff, f32 minDistanceFactor, f32 maxDistanceFactor, f32 defaultScale) override {
        m_rolloff = rolloff;
        m_minDistanceFactor = minDistanceFactor;
        m_maxDistanceFactor = maxDistanceFactor;
        m_defaultScale = defaultScale;
        DsListener listener;
        m_device->GetListener(&listener);
        listener.distanceFactor = UNITS_PER_METRE;
        listener.rolloffFactor = rolloff;
        m_device->SetListener(listener);
    }

    void SetEnvironment(const SndRoomEnvironment & environment) override;
    void SetSoundEnvironment(SndDeviceSound * sound, const SndSoundEnvironment & environment) override;

    u32 GetHardwareSoundCount() override { return m_hardwareCount; }
    u32 Get2dChannelCount() override { return m_channels2d; }
    u32 Get3dChannelCount() override { return m_channels3d; }
    u32 GetEaxVersion() override { return m_eaxVersion; }
    const char * GetDeviceName() override { return m_name; }
    void SetForceStereo(bool isOn) override { m_forceStereo = isOn; }
    u32 GetSpeakerMode() override { return m_speakerMode; }

private:
    static u32 ToSpeakerMode(AudioSpeakerMode speakers) {
        switch (speakers) {
        case AUDIO_SPEAKERS_QUAD: return SND_SPEAKERS_QUAD;
        case AUDIO_SPEAKERS_SURROUND: return SND_SPEAKERS_SURROUND;
        case AUDIO_SPEAKERS_5POINT1: return SND_SPEAKERS_5POINT1;
        case AUDIO_SPEAKERS_7POINT1: return SND_SPEAKERS_7POINT1;
        default: return SND_SPEAKERS_STEREO;
        }
    }
    static DirectSound & ToDirectSound(SndDeviceSound * sound) { return *static_cast<DirectSound *>(sound); }

    bool CheckResult(DsResult result) {
        if (result == DS_NO_DRIVER) m_isLost = true;
        return result == DS_OK;
    }

    DirectSound * CreateFromDescription(const DsBufferDescription & description) {
        DsBuffer * buffer = nullptr;
        const DsResult result = m_device ? m_device->CreateBuffer(description, &buffer) : DS_FAILED;
        if (!CheckResult(result)) {
            if (result != DS_OUT_OF_MEMORY)  // otherwise, all buffers of the device are in use
                LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "DsDevice::CreateSound() failed %#x", u32{result});
            return nullptr;
        }
        if (description.caps & DS_CAPS_HARDWARE) ++m_hardwareCount;
        return new DirectSound(buffer);
    }

    SndDeviceSound * CopyToHardware(SndDeviceSound * sound) {
        DsBufferDescription description = ToDirectSound(sound).buffer->GetDescription();
        description.caps = (description.caps & ~DS_CAPS_SOFTWARE) | DS_CAPS_HARDWARE;
        SndDeviceSound * const copy = CreateFromDescription(description);
        if (!copy) return nullptr;
        SndRegions source, dest;
        const bool isSourceLocked = LockSound(sound, 0, description.bytes, &source);
        const bool isDestLocked = LockSound(copy, 0, description.bytes, &dest);
        if (isSourceLocked && isDestLocked) std::memcpy(dest.data1, source.data1, description.bytes);
        if (isSourceLocked) UnlockSound(sound, source);
        if (isDestLocked) UnlockSound(copy, dest);
        if (isSourceLocked && isDestLocked) return copy;
        ReleaseSound(copy);
        return nullptr;
    }

    void InitEax();

    DsDevice * m_device = nullptr;
    DsBuffer * m_reverbBuffer = nullptr;  // silent; sets the reverb of the listener
    char m_name[128] = "Unknown Device";
    std::atomic<bool> m_isLost = false;
    std::atomic<u32> m_hardwareCount = 0;
    u32 m_channels2d = 0;
    u32 m_channels3d = 0;
    bool m_forceStereo = false;
    u32 m_speakerMode = 0;
    u32 m_eaxVersion = 0;
    u32 m_usedEaxVersion = 0;  // 0, 2 or 3
    f32 m_rolloff = 1;
    f32 m_minDistanceFactor = 0.15f;
    f32 m_maxDistanceFactor = 15;
    f32 m_defaultScale = 600;
};

// --- Reverb and occlusion -----------------------------------------------------------------------------

void DirectDevice::InitEax() {
    constexpr u32 MAX_USED_VERSION = 3, PROBE_BYTES = 16, RATE = 44100;
    const auto hasProperty = [&](const AudioGuid & set, u32 property = EAX_ALL) {
        return m_reverbBuffer->HasProperty(set, property);
    };
    const auto hasSlots = [&](const AudioGuid(&slots)[4]) {
        return std::all_of(std::begin(slots), std::end(slots),
                           [&](const AudioGuid & slot) { return hasProperty(slot, EAX_SLOT_LOAD); });
    };
    m_eaxVersion = m_usedEaxVersion = 0;
    const DsBufferDescription description = {
        DS_CAPS_3D | DS_CAPS_HARDWARE, PROBE_BYTES, {AUDIO_FORMAT_PCM16, 1, RATE, 0}};
    if (m_device->CreateBuffer(description, &m_reverbBuffer) != DS_OK) return;
    if (hasProperty(EAX5_CONTEXT) && hasSlots(EAX5_SLOTS) && hasProperty(EAX5_SOURCE))
        m_eaxVersion = 5;
    else if (hasProperty(EAX4_CONTEXT) && hasSlots(EAX4_SLOTS) && hasProperty(EAX4_SOURCE))
        m_eaxVersion = 4;
    else if (hasProperty(EAX3_LISTENER) && hasProperty(EAX3_BUFFER))
        m_eaxVersion = 3;
    else if (hasProperty(EAX2_LISTENER) && hasProperty(EAX2_BUFFER))
        m_eaxVersion = 2;
    m_usedEaxVersion = std::min(m_eaxVersion, MAX_USED_VERSION);
}

static ReverbProperties ToReverbProperties(const SndRoomEnvironment & environment) {
    constexpr u32 DECAY_HF_LIMIT_FLAG = 0x20;  // limits the decay time of high frequencies
    const auto & fields = environment.fields;
    const auto getLevel = [&](SndRoomField field) { return static_cast<i32>(fields[field]); };
    const auto getVector = [&](SndRoomField field) {
        return Coord3f{fields[field], fields[field + 1], fields[field + 2]};
    };
    ReverbProperties properties;
    properties.environment = 0;
    properties.environmentDiffusion = fields[SND_ROOM_DIFFUSION];
    properties.room = getLevel(SND_ROOM_LEVEL);
    properties.roomHf = getLevel(SND_ROOM_LEVEL_HIGH);
    properties.roomLf = getLevel(SND_ROOM_LEVEL_LOW);
    properties.decayTime = fields[SND_ROOM_DECAY_TIME];
    properties.decayHfRatio = fields[SND_ROOM_DECAY_HIGH];
    properties.decayLfRatio = fields[SND_ROOM_DECAY_LOW];
    properties.reflections = getLevel(SND_ROOM_REFLECTIONS);
    properties.reflectionsDelay = fields[SND_ROOM_REFLECTIONS_DELAY];
    properties.reflectionsPan = getVector(SND_ROOM_REFLECTIONS_PAN);
    properties.reverb = getLevel(SND_ROOM_REVERB);
    properties.reverbDelay = fields[SND_ROOM_REVERB_DELAY];
    properties.reverbPan = getVector(SND_ROOM_REVERB_PAN);
    properties.echoTime = fields[SND_ROOM_ECHO_TIME];
    properties.echoDepth = fields[SND_ROOM_ECHO_DEPTH];
    properties.modulationTime = fields[SND_ROOM_MODULATION_TIME];
    properties.modulationDepth = fields[SND_ROOM_MODULATION_DEPTH];
    properties.airAbsorptionHf = fields[SND_ROOM_AIR_ABSORPTION];
    properties.roomRolloffFactor = fields[SND_ROOM_ROLLOFF];
    properties.flags = DECAY_HF_LIMIT_FLAG;
    return properties;
}

void DirectDevice::SetEnvironment(const SndRoomEnvironment & environment) {
    const ReverbProperties properties = ToReverbProperties(environment);
    DsResult result = DS_OK;
    if (m_usedEaxVersion == 2) {
        const Eax2Listener eaxListener = EaxToListener2(properties);
        result = m_reverbBuffer->SetProperty(EAX2_LISTENER, EAX_ALL, &eaxListener, sizeof(eaxListener));
    } else if (m_usedEaxVersion) {
        const EaxReverb eaxListener = EaxToReverb(properties);
        result = m_reverbBuffer->SetProperty(EAX3_LISTENER, EAX_ALL, &eaxListener, sizeof(eaxListener));
    }
    if (!CheckResult(result)) m_usedEaxVersion = 0;  // the device does not support it after all
}

void DirectDevice::SetSoundEnvironment(SndDeviceSound * sound, const SndSoundEnvironment & environment) {
    constexpr u32 AUTO_ADJUST_FLAGS = 7;
    if (!m_usedEaxVersion || !ToDirectSound(sound).HasCaps(DS_CAPS_3D | DS_CAPS_HARDWARE)) return;
    ReverbChannelProperties properties;
    properties.room = properties.roomHf = environment.reverbLevel;
    properties.obstructionLfRatio = 0.25f;
    properties.occlusion = environment.occlusionLevel;
    properties.dopplerFactor = 1;
    properties.airAbsorptionFactor = 0;
    properties.flags = AUTO_ADJUST_FLAGS;
    DsBuffer & buffer = *ToDirectSound(sound).buffer;
    if (m_usedEaxVersion > 2) {
        buffer.SetProperty(EAX3_BUFFER, EAX_ALL, &properties, sizeof(properties));
        return;
    }
    properties.occlusionRoomRatio = EAX2_OCCLUSION_ROOM_RATIO;
    const Eax2Buffer eax2Buffer = EaxToBuffer2(properties);
    buffer.SetProperty(EAX2_BUFFER, EAX_ALL, &eax2Buffer, sizeof(eax2Buffer));
}

SndDevice * SndDirectSoundDevice() {
    static DirectDevice device;
    return &device;
}
