#include "qmix/dsound/dsoutput.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace qmix {

static AudioResult ToAudioResult(DsResult result, AudioResult failure = RESULT_DRIVER_CALL_FAILED) {
    return result ? failure : RESULT_OK;
}

// --- samples ----------------------------------------------------------------------------------------------

DsSample::~DsSample() {
    if (m_buffer) m_buffer->Release();
}

AudioResult DsSample::Init(SystemI * newSystem, const WaveFormat & wave, u32 newMode, void * inPlace) {
    if (inPlace) return RESULT_NOT_IN_PLACE;
    if (!FormatBits(wave.format) || !wave.channels || !wave.frequency) return RESULT_BAD_FORMAT;
    if (!wave.length) return RESULT_BAD_ARGUMENT;
    u32 bytes = 0;
    if (SamplesToBytes(wave.length, wave.channels, wave.format, &bytes) || bytes == ~0u)
        return RESULT_OUT_OF_MEMORY;
    u32 caps =
        DS_CAPS_EXACT_POSITION | DS_CAPS_FREQUENCY | DS_CAPS_VOLUME | DS_CAPS_GLOBAL_FOCUS | DS_CAPS_SOFTWARE;
    caps |= newMode & AUDIO_3D ? DS_CAPS_3D : DS_CAPS_PAN;
    const DsBufferDescription description = {
        caps, bytes, {wave.format, wave.channels, wave.frequency, wave.speakerMask}};
    if (!m_output->GetDevice() || m_output->GetDevice()->CreateBuffer(description, &m_buffer))
        return RESULT_DEVICE_BUSY;
    system = newSystem;
    format = wave.format;
    channels = wave.channels;
    mode = (newMode | AUDIO_HARDWARE) & ~AUDIO_SOFTWARE;
    length = loopLength = wave.length;
    lengthBytes = bytes;
    defaults.frequency = static_cast<f32>(wave.frequency);
    speakerMask = wave.speakerMask;
    return RESULT_OK;
}

AudioResult DsSample::Lock(u32 offset, u32 lockLength, void ** data1, void ** data2, u32 * length1,
                           u32 * length2) {
    if (!m_buffer) return RESULT_BAD_ARGUMENT;
    const DsResult result = m_buffer->Lock(offset, lockLength, data1, length1, data2, length2);
    return ToAudioResult(result, result == DS_INVALID ? RESULT_BAD_ARGUMENT : RESULT_DRIVER_CALL_FAILED);
}

AudioResult DsSample::Unlock(void * data1, void * data2, u32 length1, u32 length2) {
    return m_buffer ? ToAudioResult(m_buffer->Unlock(data1, length1, data2, length2)) : RESULT_BAD_ARGUMENT;
}

// --- voices -----------------------------------------------------------------------------------------------

AudioResult DsVoice::Init(u32 newIndex, SystemI * newSystem, Output * output) {
    m_output = static_cast<OutputDSound *>(output);
    return Voice::Init(newIndex, newSystem, output);
}

AudioResult DsVoice::AllocSound(SoundI * newSound) {
    const DsSample * const sample = dynamic_cast<DsSample *>(newSound);
    if (!sample || !sample->GetBuffer()) return RESULT_BAD_ARGUMENT;
    if (!m_output->GetDevice()) return RESULT_NOT_INITIALISED;
    if (m_output->GetDevice()->DuplicateBuffer(sample->GetBuffer(), &m_buffer))
        return RESULT_DRIVER_CALL_FAILED;
    BeginPlay();
    sound = newSound;
    minFrequency = 100;
    maxFrequency = 200000;
    m_reverb = {};
    return Is3D() ? Apply3DAttributes() : RESULT_OK;
}

u32 DsVoice::GetPlayFlags() const {
    return mode & (AUDIO_LOOP_NORMAL | AUDIO_LOOP_PING_PONG) && loopCount ? DS_PLAY_LOOPING : 0;
}

AudioResult DsVoice::Start() {
    if (!m_buffer) return RESULT_BAD_ARGUMENT;
    return flags & VOICE_PAUSED ? RESULT_OK : ToAudioResult(m_buffer->Play(GetPlayFlags()));
}

AudioResult DsVoice::Stop() {
    if (m_buffer) {
        m_buffer->Stop();
        std::exchange(m_buffer, nullptr)->Release();
    }
    return Voice::Stop();
}

AudioResult DsVoice::IsPlaying(bool * playing) {
    *playing = flags & (VOICE_ALLOCATED | VOICE_PAUSED);
    u32 status = 0;
    if (!*playing && m_buffer && m_buffer->GetStatus(&status)) return RESULT_DRIVER_CALL_FAILED;
    *playing |= status & DS_STATUS_PLAYING;
    if (!*playing) flags &= ~(VOICE_ALLOCATED | VOICE_STARTED);
    return RESULT_OK;
}

AudioResult DsVoice::SetPaused(bool paused) {
    if (!m_buffer) return RESULT_BAD_ARGUMENT;
    const bool isStarted = flags & VOICE_STARTED && !paused;
    AudioResult result = RESULT_OK;
    if (paused)
        m_buffer->Stop();
    else if (isStarted)
        result = ToAudioResult(m_buffer->Play(GetPlayFlags()));
    Voice::SetPaused(paused);
    return result;
}

AudioResult DsVoice::SetVolume(f32 volume) {
    if (!m_buffer || !channel) return RESULT_OK;
    constexpr i32 FLOAT_SILENCE = -8000;
    const f32 gain = VoiceGetGain(*channel, volume, !m_output->GetEax(), VoiceHasSoftwareRolloff(*this));
    const bool isFloat = sound && sound->format == AUDIO_FORMAT_FLOAT;
    return ToAudioResult(m_buffer->SetVolume(gain > 0
                                                 ? static_cast<i32>(std::min(GainToMillibels(gain), 0.0f))
                                             : isFloat ? FLOAT_SILENCE
                                                       : DS_VOLUME_MIN));
}

AudioResult DsVoice::SetFrequency(f32 hertz) {
    if (!m_buffer || !channel) return RESULT_OK;
    const f32 playbackRate = hertz * (channel->group ? channel->group->effectivePitch : 1);
    return ToAudioResult(
        m_buffer->SetFrequency(static_cast<u32>(std::clamp(playbackRate, minFrequency, maxFrequency))));
}

AudioResult DsVoice::SetPan(f32 pan) {
    if (Is3D()) return RESULT_BAD_FORMAT;
    if (!m_buffer) return RESULT_OK;
    const f32 farSideMillibels = GainToMillibels(std::min(1 - std::abs(pan), 1.0f));
    return ToAudioResult(m_buffer->SetPan(static_cast<i32>(pan > 0 ? -farSideMillibels : farSideMillibels)));
}

AudioResult DsVoice::SetPosition(u32 newPosition, AudioUnit unit) {
    if (!m_buffer || !sound) return RESULT_BAD_ARGUMENT;
    u32 samples = 0, bytes = 0;
    AudioResult result =
        UnitToSamples(newPosition, unit, sound->defaults.frequency, sound->channels, sound->format, &samples);
    if (!result) result = SamplesToBytes(samples, sound->channels, sound->format, &bytes);
    return result ? result : ToAudioResult(m_buffer->SetPosition(bytes));
}

AudioResult DsVoice::GetPosition(u32 * out, AudioUnit unit) {
    if (!m_buffer || !sound) return RESULT_BAD_ARGUMENT;
    u32 bytes = 0;
    if (m_buffer->GetPosition(&bytes, nullptr)) return RESULT_DRIVER_CALL_FAILED;
    if (const AudioResult result = BytesToSamples(bytes, sound->channels, sound->format, &position))
        return result;
    return Voice::GetPosition(out, unit);
}

AudioResult DsVoice::SetLoopCount(i32 count) {
    Voice::SetLoopCount(count);
    u32 status = 0;
    if (!m_buffer || m_buffer->GetStatus(&status) || !(status & DS_STATUS_PLAYING)) return RESULT_OK;
    // Only updates whether the buffer loops.
    return ToAudioResult(m_buffer->Play(GetPlayFlags()));
}

AudioResult DsVoice::SetMode(u32 newMode) {
    const AudioResult result = Voice::SetMode(newMode);
    return result || !Is3D() ? result : Apply3DAttributes();
}

// Applied immediately before the voice starts, later with the system's next update.
AudioResult DsVoice::Apply3DAttributes() {
    if (!Is3D() || !channel) return RESULT_OK;
    DsBuffer3D parameters;
    m_buffer->Get3DParameters(&parameters);
    const Voice3DPosition position = VoiceGet3DPosition(*this);
    parameters.headRelative = mode & AUDIO_HEAD_RELATIVE;
    parameters.position = position.position;
    parameters.minDistance = position.minDistance;
    parameters.maxDistance = position.maxDistance;
    parameters.velocity = system->listenerCount == 1 ? channel->velocity : Coord3f();
    if (system->flags & AUDIO_INIT_RIGHT_HANDED) {
        parameters.position.z = -parameters.position.z;
        parameters.velocity.z = -parameters.velocity.z;
    }
    const DsApply apply = flags & (VOICE_ALLOCATED | VOICE_PAUSED) ? DS_APPLY_NOW : DS_DEFERRED;
    const AudioResult result = ToAudioResult(m_buffer->Set3DParameters(parameters, apply));
    return result ? result : SetVolume(channel->muted ? 0 : channel->volume);
}

// A device with reverb also muffles occluded sounds; others only reduce their volume.
AudioResult DsVoice::SetOcclusion(f32 direct, f32 reverb) {
    if (!channel || !m_output->GetEax()) return Voice::SetOcclusion(direct, reverb);
    return SetReverbProperties(VoiceApplyOcclusion(*channel, direct, reverb, m_reverb));
}

AudioResult DsVoice::SetReverbProperties(const ReverbChannelProperties & properties) {
    m_reverb = properties;
    if (!Is3D() || !m_output->GetEax()) return Voice::SetReverbProperties(properties);
    DsResult result = DS_FAILED;
    switch (m_output->GetEax()) {
    case EAX_2: {
        const Eax2Buffer record = EaxToBuffer2(properties);
        result = m_buffer->SetProperty(EAX2_BUFFER, EAX_ALL, &record, sizeof(record));
        break;
    }
    case EAX_3: result = m_buffer->SetProperty(EAX3_BUFFER, EAX_ALL, &properties, sizeof(properties)); break;
    default: {
        // Flags of the three instances. A buffer can only use two of them.
        constexpr u32 INSTANCES = REVERB_CHANNEL_INSTANCE0 * 7;
        const u32 instances = properties.flags & INSTANCES;
        if (instances == INSTANCES) return RESULT_NO_CALLBACK;
        AudioGuid slots[2] = {};
        u32 count = 0;
        constexpr u32 SLOTS[] = {0, 2, 3};
        for (u32 i = 0; i < 3; ++i)
            if (instances & REVERB_CHANNEL_INSTANCE0 << i) slots[count++] = EAX4_SLOTS[SLOTS[i]];
        if (!count) slots[0] = EAX4_SLOTS[0];
        if (m_buffer->SetProperty(EAX4_SOURCE, EAX_SOURCE_ACTIVE_SLOTS, slots, sizeof(slots)))
            return RESULT_BAD_REVERB_INSTANCE;
        ReverbChannelProperties record = properties;
        record.flags &= ~instances;
        result = m_buffer->SetProperty(EAX4_SOURCE, EAX_ALL, &record, sizeof(record));
    }
    }
    return ToAudioResult(result, RESULT_BAD_ARGUMENT);
}

}  // namespace qmix
